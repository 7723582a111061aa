/*
 * Builds small OFD packages, opens them through the engine's ops table, edits their page objects
 * and checks the outcome mainly by the colour of single pixels. The fixture keeps one open page,
 * which open() loads again for a new document. Most checks come in pairs, one pixel where the
 * object must now be and one where it must no longer be. Where an edit has to survive saving,
 * reopen() stands between the edit and a second look. Sizes in the packages are millimetres, while
 * the ops calls that place objects take pixels, so 25.4 in the XML is 96 in a call.
 */
#include "tests/engine/signed_document.h"
#include "tests/engine/table_test.h"

#include <functional>

namespace {

// Editing page objects, looked at in the page's picture. 96 px are 25.4 mm.
class Objects : public TableTest {
protected:
    // The red path fills only the upper half of its box: the box runs from 96 to 192 px, the red
    // ends at 25.4 + 12.7 mm, which is 144 px. That makes a flip or a turn visible. Texts 11 and
    // 12 share a line, and the one written later stands further left, so file order and reading
    // order differ.
    void SetUp() override
    {
        PackageBuilder package;
        package.size = "0 0 101.6 101.6"; // 384 px
        const auto text = [](const char *id, const char *box, const char *content) {
            return std::string("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + box
                + "\" Font=\"1\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\">" + content
                + "</ofd:TextCode></ofd:TextObject>";
        };
        package.page(text("11", "60 70 20 8", "后") + text("12", "30 70 28 8", "先")
            + text("13", "30 90 9 8", "末")
            + "<ofd:PathObject ID=\"14\" Boundary=\"25.4 25.4 25.4 25.4\" Fill=\"true\" "
              "Stroke=\"false\"><ofd:FillColor "
              "Value=\"255 0 0\"/><ofd:AbbreviatedData>M 0 0 L 25.4 0 L 25.4 12.7 L 0 12.7 "
              "C</ofd:AbbreviatedData>"
              "</ofd:PathObject>");
        open(package.file("objects.ofd"));
    }
    // Tests go on using page right after opening another package or calling reopen(), so the page
    // has to be loaded anew with the document; a pointer into the previous document would be of no
    // use.
    void open(const std::string &name) override
    {
        TableTest::open(name);
        page = ops->load_page(doc, 1);
    }
    // Hides the base's form that takes a page. Tests that look at a second page have to name
    // TableTest::colour to reach it.
    std::string colour(int x, int y) { return TableTest::colour(page, x, y); }
    // colour() reads this page. A test that wants another one drops it and stores the new page
    // here, otherwise it would go on looking at the old picture.
    kwpw_page *page = nullptr;
    const char *const red = "ff0000", *const white = "ffffff", *const blue = "0000ff";
};

} // namespace

TEST_F(Objects, AreListedAsLinesInReadingOrder)
{
    // Two levels are walked: the outer loop goes over the lines, the inner one over the objects
    // within a line. The bars mark where a line ends, so the string shows both the order and the
    // grouping.
    std::string all;
    for (kwpw_block *block = ops->page_first_object(page); block; block = ops->object_next(block)) {
        for (kwpw_object *object = ops->object_first_child(block); object;
             object = ops->object_next_child(object))
            all += std::to_string(ops->object_id(object)) + " ";
        all += "| ";
    }
    EXPECT_EQ(all, "14 | 12 11 | 13 | ");
    EXPECT_EQ(ops->page_child_count(page), 4);
    // The point lies inside the path's box but below its red half, which ends at 144 px. An object
    // is thus found by the area it takes up, even where it paints nothing.
    kwpw_object *path = ops->page_object_at(page, 150, 150);
    EXPECT_EQ(ops->object_id(path), 14);
    EXPECT_EQ(ops->object_kind(path), 3);
    // The second block is the line made of texts 12 and 11. Its second letter must be 后, U+540E,
    // which comes from text 11 although that is first in the file.
    kwpw_block *line = ops->object_next(ops->page_first_object(page));
    kwpw_char *first = ops->object_chars(line), *second = ops->object_next_char(first);
    int code = 0;
    EXPECT_EQ(
        ops->text_glyph_geometry(page, second, &code, nullptr, nullptr, nullptr, nullptr, nullptr), KWPW_OK);
    EXPECT_EQ(code, 0x540e);
    EXPECT_EQ(ops->object_next_char(second), nullptr);
    // Dropping the first letter gives back the whole list, so it comes after the last use of
    // second.
    ops->object_drop_chars(first);
}

// Converted pages give each text the whole page as its boundary, and a blank alone is a text.
TEST_F(Objects, ThatAreBlankLeaveTheRestOfThePageFree)
{
    PackageBuilder package;
    package.page("<ofd:TextObject ID=\"11\" Boundary=\"0 0 210 297\" Font=\"1\" Size=\"5\"><ofd:TextCode "
                 "X=\"50\" Y=\"50\"> </ofd:TextCode></ofd:TextObject>");
    // The blank stands near 50 mm, about 189 px, while (400, 400) is about 106 mm: inside the
    // text's boundary but far from its only letter. If the boundary alone counted, this text would
    // catch clicks meant for other places.
    open(package.file("blank.ofd"));
    EXPECT_EQ(ops->page_object_at(page, 400, 400), nullptr);
}

TEST_F(Objects, MoveTurnScaleAndMirrorWhatTheyShow)
{
    // The path is looked up afresh for each step. The point stays inside its box throughout: the
    // mirror and the turn keep the square in place, and the new boundary only widens it to the
    // right.
    const auto path = [&] { return ops->page_object_at(page, 150, 150); };
    EXPECT_EQ(colour(150, 120), red);
    EXPECT_EQ(colour(150, 170), white);
    // Mirrored top to bottom, the red moves from 96..144 to 144..192 px down the page.
    EXPECT_EQ(ops->object_mirror(path(), 1), KWPW_OK);
    EXPECT_EQ(colour(150, 120), white);
    EXPECT_EQ(colour(150, 170), red);
    EXPECT_EQ(ops->object_rotate(path(), 90), KWPW_OK); // what was below is now at the left
    EXPECT_FLOAT_EQ(ops->object_get_rotation(path()), 90);
    EXPECT_EQ(colour(120, 150), red);
    EXPECT_EQ(colour(170, 150), white);
    // The box doubles in width, from 96..192 to 96..288 px, and the red left half grows along with
    // it to 96..192. So 180 is red and 200 is not.
    EXPECT_EQ(ops->object_set_boundary(path(), 96, 96, 288, 192), KWPW_OK);
    EXPECT_EQ(colour(180, 150), red);
    EXPECT_EQ(colour(200, 150), white);
    // Moved by 48 px, the red covers 144..240: 120 has become white and 230 red. After reopening,
    // 250 is checked as well, since it is inside the box but beyond the red.
    EXPECT_EQ(ops->object_move(ops->page_first_object(page), 48, 0), KWPW_OK);
    EXPECT_EQ(colour(120, 150), white);
    EXPECT_EQ(colour(230, 150), red);
    reopen();
    EXPECT_EQ(colour(230, 150), red);
    EXPECT_EQ(colour(250, 150), white);
}

// Stretched and then turned, every place has the colour that it had.
TEST_F(Objects, TakeTheirShadingsAndPatternsAlong)
{
    const std::string ends = "<ofd:Segment Position=\"0\"><ofd:Color Value=\"255 0 0\"/></ofd:Segment>"
                             "<ofd:Segment Position=\"1\"><ofd:Color Value=\"0 0 255\"/></ofd:Segment>";
    const auto corner = [](const char *place, const char *colour) {
        return std::string("<ofd:Point ") + place + "><ofd:Color Value=\"" + colour + "\"/></ofd:Point>";
    };
    // The cases are a plain and a repeating linear shading, a radial one with an ellipse, a
    // triangle of three colours and a tiled pattern. The triangle's legs are 60 mm long, so it
    // covers the whole 25.4 mm square, whose far corner has x + y = 50.8. The pattern's cell is 48
    // px wide with its left 24 px blue, which puts x = 12 and 60 on blue and x = 36 and 84 between
    // the stripes.
    const std::string shades[] = {
        "<ofd:AxialShd StartPoint=\"0 0\" EndPoint=\"25.4 12.7\" Extend=\"3\">" + ends + "</ofd:AxialShd>",
        "<ofd:AxialShd StartPoint=\"0 0\" EndPoint=\"9 0\" MapType=\"Reflect\" MapUnit=\"12.7\" "
        "Extend=\"3\">"
            + ends + "</ofd:AxialShd>",
        "<ofd:RadialShd StartPoint=\"9 9\" EndPoint=\"12 12\" StartRadius=\"2\" EndRadius=\"25\" "
        "Eccentricity=\"0.6\" Angle=\"30\" Extend=\"3\">"
            + ends + "</ofd:RadialShd>",
        "<ofd:GouraudShd>" + corner("X=\"0\" Y=\"0\"", "255 0 0") + corner("X=\"60\" Y=\"0\"", "0 255 0")
            + corner("X=\"0\" Y=\"60\"", "0 0 255") + "</ofd:GouraudShd>",
        "<ofd:Pattern Width=\"12.7\" Height=\"25.4\"><ofd:CellContent><ofd:PathObject ID=\"9\" "
        "Boundary=\"0 0 6.35 25.4\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor Value=\"0 0 255\"/>"
        "<ofd:AbbreviatedData>M 0 0 L 7 0 L 7 26 L 0 26 C</ofd:AbbreviatedData></ofd:PathObject>"
        "</ofd:CellContent></ofd:Pattern>",
    };
    for (const std::string &shade : shades) {
        PackageBuilder package;
        package.size = "0 0 101.6 101.6";
        package.page("<ofd:PathObject ID=\"14\" Boundary=\"25.4 25.4 25.4 25.4\" Fill=\"true\" "
                     "Stroke=\"false\"><ofd:FillColor>"
            + shade
            + "</ofd:FillColor><ofd:AbbreviatedData>M 0 0 L 25.4 0 L 25.4 25.4 L 0 25.4 C"
              "</ofd:AbbreviatedData></ofd:PathObject>");
        open(package.file("shade.ofd"));
        const int places[][2] = { { 12, 20 }, { 36, 70 }, { 60, 40 }, { 84, 84 } };
        std::vector<std::string> before;
        for (const auto &[x, y] : places)
            before.push_back(colour(96 + x, 96 + y));
        // Guards the comparison below: a filling that is not drawn at all would look the same
        // before and after, and the test would pass without having shown anything.
        EXPECT_NE(before[0], before[1]) << shade;
        kwpw_object *path = ops->page_object_at(page, 150, 150);
        // The order matters for the formula below. Stretching first doubles the distance along x,
        // and the turn then happens about the centre of the wide box, (192, 144).
        ASSERT_EQ(ops->object_set_boundary(path, 96, 96, 288, 192), KWPW_OK);
        ASSERT_EQ(ops->object_rotate(path, 90), KWPW_OK);
        for (size_t i = 0; i < before.size(); ++i) {
            // A place (x, y) in the square goes to (96 + 2x, 96 + y) by the stretch and then to
            // (240 - y, 48 + 2x) by the clockwise quarter turn. For example (12, 20) is first at
            // (120, 116) and ends at (220, 72).
            const std::string now = colour(240 - places[i][1], 48 + 2 * places[i][0]);
            // Red, green and blue are two hex digits each and are compared one by one. A
            // difference of up to 12 is allowed because the shading is sampled at slightly
            // different points after the stretch.
            for (size_t part = 0; part < 6; part += 2)
                EXPECT_NEAR(std::stoi(now.substr(part, 2), nullptr, 16),
                    std::stoi(before[i].substr(part, 2), nullptr, 16), 12)
                    << before[i] << " became " << now << " in " << shade;
        }
    }
}

TEST_F(Objects, TakeColoursAndAreDeleted)
{
    kwpw_object *path = ops->page_object_at(page, 150, 150);
    const float wanted[4] = { 0, 0, 1, 1 };
    float color[4] = {};
    int used = 0, count = 0;
    EXPECT_EQ(ops->object_get_fill_color(path, &used, color, &count), KWPW_OK);
    EXPECT_EQ(std::vector<float>(color, color + 4), std::vector<float>({ 1, 0, 0, 1 }));
    EXPECT_EQ(ops->object_set_fill_color(path, 1, wanted, 4), KWPW_OK);
    EXPECT_EQ(colour(150, 120), blue);
    // An opacity above 1 is refused, and the colour checks further down show that the path still
    // paints opaque blue.
    EXPECT_EQ(ops->object_set_alpha(path, 2), KWPW_BAD_ARGUMENT);
    EXPECT_EQ(ops->object_set_dash(path, 0, 0, 1), 6);
    EXPECT_EQ(ops->object_layer_up(path), KWPW_OK);
    EXPECT_EQ(colour(150, 120), blue);
    EXPECT_EQ(ops->object_delete(path), KWPW_OK);
    EXPECT_EQ(colour(150, 120), white);
    reopen();
    // Three texts are left, yet the count is 2: this call counts lines, and texts 12 and 11 share
    // one. page_child_count is the one that counts single objects.
    EXPECT_EQ(ops->page_object_count(page), 2);
}

TEST_F(Objects, AreMadeOfPathsTextAndPictures)
{
    kwpw_object *path = ops->page_create_object(page, 3);
    const float fill[4] = { 0, 0, 1, 1 };
    // The boundary comes before the path, and the outline is given in pixels of the page, not
    // relative to the box. It starts at 210 while the box starts at 200, so 205 is inside the box
    // but stays white.
    EXPECT_EQ(ops->object_set_boundary(path, 200, 0, 300, 90), KWPW_OK);
    EXPECT_EQ(ops->object_set_path(path, "M 210 10 L 290 10 L 290 80 L 210 80 C"), KWPW_OK);
    EXPECT_EQ(ops->object_set_fill_color(path, 1, fill, 4), KWPW_OK);
    EXPECT_EQ(colour(250, 40), blue);
    EXPECT_EQ(colour(205, 40), white);
    // A path added to an object cuts what it shows once path_finish is called. Only 210..250 of
    // the blue stays, so 270, which was blue before, turns white.
    kwpw_object *clip = ops->object_add_path(path, "M 210 10 L 250 10 L 250 80 L 210 80 C");
    EXPECT_EQ(ops->path_finish(clip), KWPW_OK);
    EXPECT_EQ(colour(230, 40), blue);
    EXPECT_EQ(colour(270, 40), white);

    const std::string png = rgbPicture(2, 2, { 0 });
    kwpw_object *image = ops->page_create_object(page, 2);
    EXPECT_EQ(ops->object_set_boundary(image, 10, 10, 60, 60), KWPW_OK);
    EXPECT_EQ(ops->object_set_image(image, png.data(), int(png.size()), 50, 50), KWPW_OK);
    EXPECT_EQ(colour(30, 30), "000000");

    kwpw_object *text = ops->page_create_object(page, 1);
    const float baseline[2] = { 0, 20 };
    EXPECT_EQ(ops->object_set_font(text, "宋体", "", 0, 0), KWPW_OK);
    EXPECT_EQ(ops->object_set_font_size(text, 12), KWPW_OK);
    EXPECT_NEAR(ops->object_get_font_size(text), 12, 0.01);
    EXPECT_EQ(ops->object_set_boundary(text, 0, 300, 90, 330), KWPW_OK);
    EXPECT_EQ(ops->object_set_text(text, "新字", "16", 0, baseline), KWPW_OK);
    // Kinds 1, 2 and 3 were made above as text, picture and path; 5 is none that can be created,
    // and the answer is null rather than an object.
    EXPECT_EQ(ops->page_create_object(page, 5), nullptr);
    reopen();
    EXPECT_EQ(colour(30, 30), "000000");
    // Finding the words in the reopened file shows that they were stored as letters and not merely
    // drawn. The hits are dropped before the text record they were found in.
    kwpw_text *record = nullptr;
    ASSERT_EQ(ops->page_load_text(page, &record), KWPW_OK);
    kwpw_hit *hit = ops->search_text(doc, record, "新字", 0, 0, 0);
    EXPECT_TRUE(hit);
    ops->search_drop_hits(doc, hit);
    ops->page_drop_text(page, record);
}

// The left half is green, the right one red.
TEST_F(Objects, KeepNothingOfAPictureThatWasCroppedAway)
{
    std::vector<int> pixels;
    for (int x = 0; x < 80; ++x)
        pixels.insert(pixels.end(), { x < 40 ? 0 : 255, x < 40 ? 255 : 0, 0 });
    const std::string png = rgbPicture(80, 60, pixels);
    const std::string saved = testFolder() + "/cropped.ofd";
    for (const int turn : { 0, 30 }) {
        // Each round starts from the fixture's own page, because the round before left a cropped
        // picture in the open document.
        SetUp();
        kwpw_object *image = ops->page_create_object(page, 2);
        // The box has the picture's own size, 80 by 60, so one picture pixel falls on one page
        // pixel and the seam between green and red is at x = 240.
        ASSERT_EQ(ops->object_set_boundary(image, 200, 200, 280, 260), KWPW_OK);
        ASSERT_EQ(ops->object_set_image(image, png.data(), int(png.size()), 80, 60), KWPW_OK);
        ASSERT_EQ(ops->object_rotate(image, float(turn)), KWPW_OK);
        // Saved and opened again, so that the crop works on a picture read from a package and not
        // on the bytes just handed over.
        ASSERT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
        open(saved);
        image = ops->page_object_at(page, 215, 225);
        // The cut is a square of 20 px in page coordinates. It stays within the green also when
        // the picture is turned by 30 degrees about (240, 230): its nearest corner, (230, 230), is
        // then still 8.7 px from the seam.
        ASSERT_EQ(ops->path_finish(ops->object_add_path(image, "M 210 210 L 230 210 L 230 230 L 210 230 C")),
            KWPW_OK);
        EXPECT_EQ(colour(220, 220), "00ff00");
        // This place was green before the cut when the picture is not turned, so white here comes
        // from the crop.
        EXPECT_EQ(colour(235, 220), white);
        reopen();
        EXPECT_EQ(colour(220, 220), "00ff00") << turn;
        EXPECT_EQ(colour(212, 228), "00ff00") << turn;

        int pictures = 0;
        // Looks into the saved package itself, since a picture that only hides its cropped parts
        // would pass the colour checks above.
        for (const auto &[name, bytes] : partsOf(testFolder() + "/reopened.ofd")) {
            if (name.find("/Res/") == name.npos)
                continue;
            ++pictures;
            const TestContext ctx;
            fz_buffer *file = fz_new_buffer_from_copied_data(
                ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size());
            fz_image *left = fz_new_image_from_buffer(ctx, file);
            fz_pixmap *pixmap = fz_get_pixmap_from_image(ctx, left, nullptr, nullptr, nullptr, nullptr);
            // Straight, the cut needs 20 by 20 pixels, with one more allowed for rounding. Turned
            // by 30 degrees, the upright frame round it in the picture's own directions is 20 *
            // (cos 30 + sin 30) = 27.3 wide and high, hence the limit of 30.
            EXPECT_LE(pixmap->w * pixmap->h, turn ? 30 * 30 : 21 * 21);
            // The first sample is the red part of the top left pixel. Straight, that pixel is
            // green and gives 0; turned, it lies outside the slanted cut and must be white, 255,
            // so nothing of the original remains in the corners.
            EXPECT_EQ(pixmap->samples[0], turn ? 255 : 0) << "hidden corners are blank";
            // A pixel counts as red when it has red but no green. Green has no red and the white
            // of the corners has both, so neither is taken for it.
            for (int i = 0; i < pixmap->w * pixmap->h; ++i)
                ASSERT_FALSE(pixmap->samples[i * pixmap->n] && !pixmap->samples[i * pixmap->n + 1])
                    << "red is still there";
            fz_drop_pixmap(ctx, pixmap);
            fz_drop_image(ctx, left);
            fz_drop_buffer(ctx, file);
        }
        // A second picture would mean that the full one was kept in the package beside the cropped
        // one.
        EXPECT_EQ(pictures, 1) << turn;
    }
}

// Other pages may show the same unit.
TEST_F(Objects, WithinAUnitChangeOnOnePageOnly)
{
    // The matrix doubles the unit, so its 20 mm fill the 40 mm box from 20 to 60. A square at 10
    // inside the unit appears at 20 + 2 * 10 = 40 mm and is 10 mm wide.
    const std::string shown = "<ofd:CompositeObject ID=\"10\" Boundary=\"20 20 40 40\" CTM=\"2 0 0 2 0 0\" "
                              "ResourceID=\"50\"/>";
    const auto square = [](const char *id, const char *box, const char *colour) {
        return std::string("<ofd:PathObject ID=\"") + id + "\" Boundary=\"" + box
            + "\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor Value=\"" + colour
            + "\"/><ofd:AbbreviatedData>M 0 0 L 5 0 L 5 5 L 0 5 C</ofd:AbbreviatedData></ofd:PathObject>";
    };
    PackageBuilder package;
    package.size = "0 0 101.6 101.6";
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.page(shown).page(shown).part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res")
            + "<ofd:CompositeGraphicUnits><ofd:CompositeGraphicUnit ID=\"50\" Width=\"20\" Height=\"20\">"
              "<ofd:Content>"
            + square("51", "0 0 5 5", "255 0 0") + square("52", "10 0 5 5", "0 0 255")
            + square("53", "18 15 5 5", "0 255 0") // reaches out of the unit
            + "</ofd:Content></ofd:CompositeGraphicUnit></ofd:CompositeGraphicUnits></ofd:Res>");
    open(package.file("units.ofd"));
    // Loads the page again, so it also shows whether an edit reached the document. Objects taken
    // from the page before must not be used after it; blue is therefore fetched again below.
    const auto look = [&](int number) { // at 25, 45 and 75 mm
        ops->drop_page(page);
        page = ops->load_page(doc, number);
        return colour(94, 94) + " " + colour(170, 94) + " " + colour(283, 94);
    };
    EXPECT_EQ(look(1), "ff0000 0000ff ffffff");
    // The green square would reach from 56 to 66 mm, but the unit ends at 60: 58 is green and 63
    // is cut off.
    const auto edge = [&] { return colour(219, 208) + " " + colour(238, 208); }; // at 58 and 63 mm
    EXPECT_EQ(edge(), "00ff00 ffffff");
    // The three squares are counted, not the one composite object that shows them.
    EXPECT_EQ(ops->page_child_count(page), 3);
    kwpw_object *blue = ops->page_object_at(page, 170, 94);
    // Higher than the ids in the package, of which 53 is the largest: the square on the page is
    // not given the id 52 that it has in the shared unit.
    EXPECT_GT(ops->object_id(blue), 53) << "the unit's own";
    float place[4];
    ASSERT_EQ(ops->object_get_boundary(blue, place), KWPW_OK);
    EXPECT_NEAR(place[0], 151, 1); // 40 mm
    EXPECT_NEAR(place[2], 189, 1);
    EXPECT_EQ(look(1), "ff0000 0000ff ffffff") << "nothing has changed yet";
    // Concealing takes the blue square out of the picture, and null brings it back; the document
    // is not meant to change by it.
    ASSERT_EQ(ops->page_conceal(page, ops->object_next(ops->page_first_object(page))), KWPW_OK);
    EXPECT_EQ(colour(170, 94), white);
    ASSERT_EQ(ops->page_conceal(page, nullptr), KWPW_OK);
    blue = ops->page_object_at(page, 170, 94);
    // 113 px are about 30 mm, so the square goes from 40 to 70 mm. That is beyond the unit's edge
    // at 60, yet it has to be seen there whole instead of being cut like the green one.
    ASSERT_EQ(ops->object_set_boundary(blue, place[0] + 113, place[1], place[2] + 113, place[3]), KWPW_OK);
    EXPECT_EQ(look(1), "ff0000 ffffff 0000ff");
    EXPECT_EQ(edge(), "00ff00 ffffff") << "what the unit cuts stays cut";
    EXPECT_EQ(look(2), "ff0000 0000ff ffffff");
    reopen();
    EXPECT_EQ(look(1), "ff0000 ffffff 0000ff");
    EXPECT_EQ(look(2), "ff0000 0000ff ffffff");
    // look(2) has left page 2 in place, so this deletes the blue square there. Page 1 had its own
    // change before, and with both pages changed the shared unit 50 has no user left.
    ASSERT_EQ(ops->object_delete(ops->page_object_at(page, 170, 94)), KWPW_OK);
    reopen();
    EXPECT_EQ(look(2), "ff0000 ffffff ffffff");
    // The parts are searched as text, and the unit must be gone from whichever one held it.
    for (const auto &[name, content] : partsOf(testFolder() + "/reopened.ofd"))
        EXPECT_EQ(content.find("Unit ID=\"50\""), std::string::npos) << "nobody shows it any more";
}

TEST_F(Objects, WithinAUnitOfAUnitAreChangedOneByOne)
{
    const auto shows = [](const char *id, const char *unit, const char *place) {
        return std::string("<ofd:CompositeObject ID=\"") + id + "\" ResourceID=\"" + unit + "\" " + place
            + "/>";
    };
    const auto square = [](const char *id, const char *box, const char *colour) {
        return std::string("<ofd:PathObject ID=\"") + id + "\" Boundary=\"" + box
            + "\" Fill=\"true\" Stroke=\"false\"><ofd:FillColor Value=\"" + colour
            + "\"/><ofd:AbbreviatedData>M 0 0 L 5 0 L 5 5 L 0 5 C</ofd:AbbreviatedData></ofd:PathObject>";
    };
    const auto unit = [](const char *id, const std::string &content) {
        return std::string("<ofd:CompositeGraphicUnit ID=\"") + id
            + "\" Width=\"20\" Height=\"20\"><ofd:Content>" + content
            + "</ofd:Content></ofd:CompositeGraphicUnit>";
    };
    PackageBuilder package;
    package.size = "0 0 101.6 101.6";
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.page(shows("10", "50", "Boundary=\"20 20 40 40\" CTM=\"2 0 0 2 0 0\""))
        .part("Doc_0/PublicRes.xml",
            PackageBuilder::root("Res") + "<ofd:CompositeGraphicUnits>"
                + unit("50",
                    square("51", "0 0 5 5", "255 0 0") + shows("52", "60", "Boundary=\"10 0 10 10\"")
                        + shows("53", "60", "Boundary=\"10 10 10 10\"")
                        + shows("54", "50", "Boundary=\"0 0 9 9\""))
                + unit("60", square("61", "0 0 5 5", "0 0 255") + square("62", "5 0 5 5", "0 255 0"))
                + "</ofd:CompositeGraphicUnits></ofd:Res>");
    open(package.file("nested.ofd"));
    const auto look = [&] { // at 25, 45 and 55 mm, and 20 mm below the latter two
        std::string all = colour(94, 94);
        for (int y : { 94, 170 })
            all += " " + colour(170, y) + " " + colour(208, y);
        return all;
    };
    EXPECT_EQ(look(), "ff0000 0000ff 00ff00 0000ff 00ff00");
    // One red square and twice a blue and a green one. The unit shown within itself adds nothing.
    EXPECT_EQ(ops->page_child_count(page), 5);
    kwpw_object *blue = ops->page_object_at(page, 170, 94);
    ASSERT_TRUE(blue);
    EXPECT_FALSE(ops->object_on_template(blue));
    // The blue square belongs to the upper showing of unit 60. The lower one uses the same
    // definition, so the deletion must not touch the definition they share.
    ASSERT_EQ(ops->object_delete(blue), KWPW_OK);
    EXPECT_EQ(look(), "ff0000 ffffff 00ff00 0000ff 00ff00") << "the same unit below stays";
    ASSERT_EQ(ops->object_delete(ops->page_object_at(page, 208, 170)), KWPW_OK);
    reopen();
    EXPECT_EQ(look(), "ff0000 ffffff 00ff00 0000ff ffffff");
}

TEST_F(Objects, OfTextAreBoldByALineRoundTheirLetters)
{
    PackageBuilder package;
    package.page("<ofd:TextObject ID=\"11\" Boundary=\"10 10 50 20\" Font=\"1\" Size=\"7\" Stroke=\"true\" "
                 "LineWidth=\"0.4\"><ofd:TextCode X=\"0\" Y=\"7\">题</ofd:TextCode></ofd:TextObject>");
    open(package.file("bold.ofd"));
    kwpw_object *text = ops->object_first_child(ops->page_first_object(page));
    EXPECT_EQ(ops->object_get_weight(text), 700);
    // The weight came from the stroke round the letters, so going back to 400 has to switch that
    // stroke off. line starts as 1 so that the zero must come from the call.
    EXPECT_EQ(ops->object_set_weight(text, 400), KWPW_OK);
    int line = 1;
    EXPECT_EQ(ops->object_get_stroke_color(text, &line, nullptr, nullptr), KWPW_OK);
    EXPECT_FALSE(line) << "else it would still look bold";
    EXPECT_EQ(ops->object_get_weight(text), 400);
}

// Who types beside them writes letters that their font may lack.
TEST_F(Objects, OfTextAreAsBoldAsTheirFont)
{
    const struct {
        const char *font;
        int weight;
    } cases[] = { { "Song", 400 }, { "Song\" Bold=\"true", 700 }, { "TimesNewRomanPS-BoldMT", 700 },
        { "SongCJK-Bold-VKana", 700 }, { "SongCJK-Regular-VKana", 400 } };
    for (const auto &one : cases) {
        PackageBuilder package;
        package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
        package.part("Doc_0/PublicRes.xml",
            package.root("Res") + "<ofd:Fonts><ofd:Font ID=\"1\" FontName=\"" + one.font
                + "\"/></ofd:Fonts></ofd:Res>");
        open(package
                 .page("<ofd:TextObject ID=\"11\" Boundary=\"10 10 50 20\" Font=\"1\" Size=\"7\">"
                       "<ofd:TextCode X=\"0\" Y=\"7\">题</ofd:TextCode></ofd:TextObject>")
                 .file("font.ofd"));
        EXPECT_EQ(ops->object_get_weight(ops->object_first_child(ops->page_first_object(page))), one.weight)
            << one.font;
    }
}

// What hides a text is drawn after it, opaque, and as wide as it says.
TEST_F(Objects, TellWhatOthersHideOfThem)
{
    // The path is 20 mm wide in a box of 30, so it covers 10..30 by 10..40 mm. The value of fill
    // brings its own closing quote, which lets a case append an Alpha attribute to the colour.
    const auto rectangle = [](const std::string &id, const std::string &more, const std::string &fill) {
        return "<ofd:PathObject ID=\"" + id + "\" Boundary=\"10 10 30 30\" Fill=\"true\"" + more
            + "><ofd:FillColor Value=\"" + fill
            + "/><ofd:AbbreviatedData>M 0 0 L 20 0 L 20 30 L 0 30 C</ofd:AbbreviatedData></ofd:PathObject>";
    };
    const std::string text = "<ofd:TextObject ID=\"1\" Boundary=\"20 20 9 9\" Font=\"1\" "
                             "Size=\"5\"><ofd:TextCode X=\"0\" "
                             "Y=\"5\">甲</ofd:TextCode></ofd:TextObject>",
                      unseen = std::string(text).insert(text.find(" ID"), " Fill=\"false\""),
                      picture = "<ofd:ImageObject ID=\"2\" Boundary=\"10 10 20 30\"/>",
                      nextLayer = "</ofd:Layer><ofd:Layer ID=\"99\" Type=\"Background\">", plain = "1 2 3\"";
    const struct {
        const char *what;
        std::string objects;
        bool hides;
    } cases[] = {
        { "above", text + rectangle("2", "", plain), true },
        { "below", rectangle("2", "", plain) + text, false },
        { "in a group", text + "<ofd:PageBlock ID=\"7\">" + rectangle("2", "", plain) + "</ofd:PageBlock>",
            true },
        { "behind all", text + nextLayer + rectangle("2", "", plain), false },
        { "pale", text + rectangle("2", " Alpha=\"99\"", plain), false },
        { "pale inside", text + rectangle("2", "", plain + " Alpha=\"99\""), false },
        { "the second of two", text + rectangle("2", "", plain) + rectangle("3", "", plain), true },
        { "a stamp that is written on", picture + text, false },
        { "a scanned page with its words", picture + unseen, true },
    };
    for (const auto &one : cases) {
        PackageBuilder package;
        open(package.page(one.objects).file("hidden.ofd"));
        std::string found;
        // The callback has to be a plain function pointer, so the lambda captures nothing and gets
        // the string through the first argument. The entries are joined without a separator, so a
        // text reported twice would break the comparison.
        const auto add = [](void *all, kwpw_object *object, const float rect[4]) {
            char line[60];
            snprintf(line, sizeof line, "%d: %.0f %.0f %.0f %.0f", kwpw_object_id(object), rect[0], rect[1],
                rect[2], rect[3]);
            *static_cast<std::string *>(all) += line;
        };
        EXPECT_EQ(ops->page_find_hidden(page, add, &found), KWPW_OK);
        // 10, 30 and 40 mm are 38, 113 and 151 px. The right edge is 113 and not 151, which shows
        // that the painted outline is reported and not the wider boundary.
        EXPECT_EQ(found, one.hides ? "1: 38 38 113 151" : "") << one.what;
    }
}

// Whoever still holds the page: its content goes for good when the document is saved.
TEST_F(Objects, OfDeletedPagesAreGone)
{
    // A second page is added first, so that the document still has one after page 1 is deleted.
    // Only the new page is dropped; the handle of page 1 is kept on purpose.
    ops->drop_page(ops->insert_default_page(doc, 2));
    ASSERT_NE(ops->page_first_object(page), nullptr);
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    EXPECT_EQ(ops->page_first_object(page), nullptr);
    // Asked again after saving, because that is when the content is finally removed and the held
    // handle must still answer with nothing.
    ASSERT_EQ(ops->save_document_as(doc, (testFolder() + "/shorter.ofd").c_str()), KWPW_OK);
    EXPECT_EQ(ops->page_first_object(page), nullptr);
    EXPECT_EQ(ops->page_object_at(page, 150, 150), nullptr);
}

// Who keeps the list of a page's objects asks whether it still holds.
TEST_F(Objects, TellWhenTheyAreOthers)
{
    PackageBuilder package;
    package.page("<ofd:PathObject ID=\"11\" Boundary=\"10 10 50 20\"><ofd:AbbreviatedData>M 0 0 L 50 20"
                 "</ofd:AbbreviatedData></ofd:PathObject>");
    open(package.file("state.ofd"));
    EXPECT_EQ(ops->page_objects_state(page), 0) << "nobody has read them";
    const struct {
        const char *what;
        std::function<void()> step;
        bool changes;
    } steps[] = {
        { "read", [&] { ops->page_object_count(page); }, true },
        { "read again", [&] { ops->page_object_count(page); }, false },
        { "moved", [&] { ops->object_move(ops->page_first_object(page), 5, 5); }, true },
        { "the page turned", [&] { ops->document_set_page_rotation(doc, 1, 90); }, true },
        { "a new one", [&] { ops->page_create_object(page, KWPW_OBJECT_PATH); }, true },
        { "deleted", [&] { ops->object_clear(ops->page_first_object(page)); }, true },
    };
    long long before = 0;
    for (const auto &one : steps) {
        one.step();
        const long long state = ops->page_objects_state(page);
        EXPECT_EQ(state != before, one.changes) << one.what;
        before = state;
    }
}

// Careless programs list one file for two pages.
TEST_F(Objects, ChangeOnTheirOwnPageOnly)
{
    const std::string square
        = "<ofd:PathObject ID=\"11\" Boundary=\"10 10 50 50\" Fill=\"true\" Stroke=\"false\">"
          "<ofd:FillColor Value=\"255 0 0\"/><ofd:AbbreviatedData>M 0 0 L 50 0 L 50 50 L 0 50 C"
          "</ofd:AbbreviatedData></ofd:PathObject>";
    const struct {
        const char *what;
        std::function<void()> step;
    } steps[] = {
        { "deleted", [&] { ops->object_clear(ops->page_first_object(page)); } },
        { "turned", [&] { ops->document_set_page_rotation(doc, 2, 90); } },
        { "cropped", [&] { ops->set_page_crop(doc, 2, 210, 297, 60, 60, 0, 0); } },
    };
    for (const auto &one : steps) {
        PackageParts parts = PackageBuilder().page(square).page("").parts();
        std::string &document = parts[1].second;
        // Makes the second page's entry point to the first page's content file, so both pages show
        // the same square.
        document.replace(document.find("Page_1"), 6, "Page_0");
        open(writeFile("shared-content.ofd", zipOf(parts)));
        ops->drop_page(page);
        page = ops->load_page(doc, 2);
        one.step();
        // The page is dropped before saving, then page 1 is checked for the square and page 2 for
        // its change. For the crop, 60 mm is just where the square ends, so nothing of it remains
        // on page 2.
        ops->drop_page(page);
        reopen();
        EXPECT_EQ(colour(100, 100), red) << one.what;
        kwpw_page *second = ops->load_page(doc, 2);
        EXPECT_EQ(TableTest::colour(second, 100, 100), white) << one.what;
        ops->drop_page(second);
    }
}

TEST_F(Objects, OfOneIdHaveTheLettersThatStandInThem)
{
    const auto line = [](const char *top, const char *text) {
        return std::string("<ofd:TextObject ID=\"11\" Boundary=\"10 ") + top
            + " 60 8\" Font=\"1\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"5 5\">" + text
            + "</ofd:TextCode></ofd:TextObject>";
    };
    PackageBuilder package;
    // Two texts carry the id 11. Letters collected by id alone would be mixed up; they have to be
    // told apart by where they stand.
    open(package.page(line("10", "甲 乙") + line("30", "丙丁")).file("one-id.ofd"));
    for (const int turn : { 0, 90 }) {
        ops->document_set_page_rotation(doc, 1, turn);
        std::string counts;
        for (kwpw_block *block = ops->page_first_object(page); block; block = ops->object_next(block)) {
            int count = 0;
            kwpw_char *const first = ops->object_chars(block);
            for (kwpw_char *one = first; one; one = ops->object_next_char(one))
                ++count;
            ops->object_drop_chars(first);
            counts += std::to_string(count) + " ";
        }
        // The blank between the first two letters counts as one, which makes 3. The quarter turn
        // changes where the letters stand but must not change which text they belong to.
        EXPECT_EQ(counts, "3 2 ") << turn;
    }
}

// Also where the page's coordinates don't begin at its corner.
TEST_F(Objects, StayWhereTheirPageIsCropped)
{
    PackageBuilder package;
    package.size = "10 20 100 100";
    open(package
             .page(
                 "<ofd:PathObject ID=\"11\" Boundary=\"30 40 20 20\" Fill=\"true\" "
                 "Stroke=\"false\"><ofd:FillColor "
                 "Value=\"255 0 0\"/><ofd:AbbreviatedData>M 0 0 L 20 0 L 20 20 L 0 20 C</ofd:AbbreviatedData>"
                 "</ofd:PathObject>")
             .file("corner.ofd"));
    // The page begins at (10, 20), so a square at (30, 40) is 20 mm from the corner on both axes
    // and covers 76..151 px.
    EXPECT_EQ(colour(85, 85), red);
    ASSERT_EQ(ops->set_page_crop(doc, 1, 100, 100, 10, 10, 10, 10), KWPW_OK);
    reopen();
    // With 10 mm cut off, the square starts at 10 mm and covers 38..113 px. So 47 is inside, while
    // 30 and 120 lie just outside on either side.
    EXPECT_EQ(colour(47, 47), red);
    EXPECT_EQ(colour(30, 30), white);
    EXPECT_EQ(colour(120, 120), white);
}
