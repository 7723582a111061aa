// Making and changing annotations through the operation table.
#include "tests/engine/file_content.h"
#include "tests/engine/table_test.h"

#include <cmath>

namespace {

// The table takes lengths in pixels at 96 to the inch, while the tests think in millimetres: 10 mm
// is 10 * px, about 37.8.
const float px = 96 / 25.4f; // of a millimetre

// The first page of a plain document of 50 x 50 mm, which may be saved and opened again.
class AnnotEdit : public TableTest {
protected:
    void SetUp() override
    {
        PackageBuilder builder;
        builder.size = "0 0 50 50";
        builder.page("");
        open(builder.file());
    }
    // Page belongs to the document just opened, so it is fetched anew here, and an annotation
    // taken from the earlier page must be looked up again as well. The fatal assertion works only
    // because the function returns void.
    void open(const std::string &name) override
    {
        TableTest::open(name);
        page = ops->load_page(doc, 1);
        ASSERT_TRUE(page);
    }
    // Of the place in millimetres.
    std::string colour(float x, float y) { return TableTest::colour(page, int(x * px), int(y * px)); }

    kwpw_page *page = nullptr;
    // Red, green, blue and alpha from 0 to 1. The setters take the count of numbers separately,
    // hence the 4 in the calls.
    const float red[4] = { 1, 0, 0, 1 };
};

} // namespace

TEST_F(AnnotEdit, ARectangleIsDrawnMovedAndSaved)
{
    // The order matters for what is checked: box first, then the path within it, then the colour,
    // and at last a new box that has to carry the path along.
    kwpw_annot *annot = ops->page_create_annot(page, 4);
    ASSERT_TRUE(annot);
    EXPECT_EQ(ops->annot_set_rect(annot, 30 * px, 10 * px, 10 * px, 20 * px), KWPW_OK); // any corners
    EXPECT_EQ(ops->annot_set_rectangle_path(annot, 10 * px, 10 * px, 30 * px, 20 * px), KWPW_OK);
    // The path alone paints nothing inside; the middle turns red only once a fill colour has been
    // given.
    EXPECT_EQ(colour(20, 15), "ffffff");
    EXPECT_EQ(ops->annot_set_fill_color(annot, red, 4), KWPW_OK);
    EXPECT_EQ(colour(20, 15), "ff0000");
    // 5 mm below the lower edge at 20 mm, so the fill is shown to stay within the path.
    EXPECT_EQ(colour(20, 25), "ffffff");
    // The path comes back as text in the same pixels in which it was set, so its first point is
    // near 37.8 37.8. The string belongs to the caller, who gives it back through the table's own
    // free.
    char *path = ops->annot_get_path(annot);
    float x = 0, y = 0;
    EXPECT_EQ(sscanf(path, "M %f %f", &x, &y), 2);
    EXPECT_NEAR(x, 10 * px, 0.01);
    EXPECT_NEAR(y, 10 * px, 0.01);
    ops->free(path);
    // Same size, 20 mm further down. The old place must turn white and, after saving, the middle
    // of the new one at 20 35 must be red.
    EXPECT_EQ(ops->annot_set_rect(annot, 10 * px, 30 * px, 30 * px, 40 * px), KWPW_OK);
    EXPECT_EQ(colour(20, 15), "ffffff");
    reopen();
    EXPECT_EQ(colour(20, 35), "ff0000");
    EXPECT_EQ(ops->annot_get_kind(ops->page_first_annot(page)), 4);
}

// A red square of 5 mm at 15 12, as different programs write it.
TEST_F(AnnotEdit, AnnotationsOfOthersMoveAndGrowWhole)
{
    const auto appearance = [](const std::string &boundary, const std::string &objects) {
        return "<ofd:Appearance Boundary=\"" + boundary + "\">" + objects + "</ofd:Appearance>";
    };
    // The square has its true size of 5 mm, while the unit path is 1 mm and needs a matrix of 5 to
    // look the same.
    const std::string fillColor = "<ofd:FillColor Value=\"255 0 0\"/>",
                      square = "<ofd:AbbreviatedData>M 0 0 L 5 0 L 5 5 L 0 5 C</ofd:AbbreviatedData>",
                      unit = "<ofd:AbbreviatedData>M 0 0 L 1 0 L 1 1 L 0 1 C</ofd:AbbreviatedData>",
                      fill = " Fill=\"true\" Stroke=\"false\">";
    const auto path = [&](const std::string &attributes, const std::string &data) {
        return "<ofd:PathObject ID=\"9\" " + attributes + fill + fillColor + data + "</ofd:PathObject>";
    };
    // An object over the whole 20 x 10 box that paints nothing: it is not stroked, and a path is
    // not filled unless it asks for it. It gives the annotation a second object without changing a
    // colour.
    const std::string ground = "<ofd:PathObject ID=\"8\" Boundary=\"0 0 20 10\" Stroke=\"false\"/>";
    // With clips, the path fills the whole 20 x 10 box and only the clip cuts out the square, so
    // the clip has to move and grow too. Without a boundary on the appearance, the object's own 15
    // 12 counts from the page. The text is a block of size 1 under a matrix of 9, its start at
    // -0.9 5.4 mm within a box of 5 mm.
    const struct {
        const char *name;
        std::string appearance;
    } cases[] = {
        { "a box of its own", appearance("10 10 20 10", path("Boundary=\"5 2 5 5\"", square) + ground) },
        { "a matrix",
            appearance("10 10 20 10", ground + path("Boundary=\"5 2 5 5\" CTM=\"5 0 0 5 0 0\"", unit)) },
        { "a block",
            appearance("10 10 20 10",
                ground + "<ofd:PageBlock ID=\"7\">" + path("Boundary=\"5 2 5 5\"", square)
                    + "</ofd:PageBlock>") },
        { "clips",
            appearance("10 10 20 10",
                ground
                    + path("Boundary=\"0 0 20 10\"",
                        "<ofd:Clips><ofd:Clip><ofd:Area><ofd:Path Boundary=\"5 2 5 5\">" + square
                            + "</ofd:Path></ofd:Area></ofd:Clip></ofd:Clips><ofd:AbbreviatedData>M 0 0 L 20 "
                              "0 L "
                              "20 10 L 0 10 C</ofd:AbbreviatedData>")) },
        { "no box around all",
            "<ofd:Appearance>" + path("Boundary=\"15 12 5 5\"", square) + "</ofd:Appearance>" },
        { "more room than it needs", appearance("0 0 50 50", path("Boundary=\"15 12 5 5\"", square)) },
        { "a text",
            appearance("10 10 20 10",
                ground
                    + "<ofd:TextObject ID=\"9\" Boundary=\"5 2 5 5\" Font=\"1\" Size=\"1\" CTM=\"9 0 0 9 0 "
                      "0\">"
                    + fillColor + "<ofd:TextCode X=\"-0.1\" Y=\"0.6\">█</ofd:TextCode></ofd:TextObject>") },
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        PackageBuilder builder;
        builder.size = "0 0 50 50";
        open(builder.page("")
                 .annotations("<ofd:Annot ID=\"2\" Type=\"Path\" Subtype=\"Rectangle\">" + one.appearance
                     + "</ofd:Annot>")
                 .file());
        kwpw_annot *annot = ops->page_first_annot(page);
        EXPECT_EQ(colour(17.5f, 14.5f), "ff0000");
        // Left, top, right and bottom in pixels. The values read here stay the base for both
        // changes below, even after the first has moved the annotation.
        float r[4] = {};
        ASSERT_EQ(ops->annot_get_rect(annot, r), KWPW_OK);
        const float by = 10 * px;
        // Both corners shift by the same 10 mm, so this is a pure move and the square must keep
        // its 5 mm.
        EXPECT_EQ(ops->annot_set_rect(annot, r[0] + by, r[1] + by, r[2] + by, r[3] + by), KWPW_OK);
        EXPECT_EQ(colour(17.5f, 14.5f), "ffffff");
        // The square now begins at 25 22. The three points run down its diagonal to half a
        // millimetre from either corner, so a square that moved but shrank would be noticed.
        for (float place : { 0.5f, 2.5f, 4.5f })
            EXPECT_EQ(colour(25 + place, 22 + place), "ff0000") << place;
        // The right edge becomes r[0] + 2 * (r[2] - r[0]), and the bottom likewise: twice the size
        // with the upper left corner back at its first place.
        EXPECT_EQ(ops->annot_set_rect(annot, r[0], r[1], 2 * r[2] - r[0], 2 * r[3] - r[1]), KWPW_OK);
        // Doubling about the corner r[0] takes 15 to r[0] + 2 * (15 - r[0]), which is 30 - r[0].
        // With a box at 10 10 the square begins at 20 14, with the box over the whole page at 30
        // 24.
        const float left = 2 * 15 - r[0] / px, top = 2 * 12 - r[1] / px;
        // The square should now measure 10 mm, so the points reach from 0.5 to 9.5.
        for (float place : { 0.5f, 5.f, 9.5f })
            EXPECT_EQ(colour(left + place, top + place), "ff0000") << place;
        // Outside the upper left corner nothing may be painted, or the square has grown from the
        // wrong point.
        EXPECT_EQ(colour(left - 4, top - 4), "ffffff");
    }
}

TEST_F(AnnotEdit, WhatIsSetIsRead)
{
    kwpw_annot *annot = ops->page_create_annot(page, 2);
    ASSERT_TRUE(annot);
    EXPECT_EQ(ops->annot_set_creator(annot, "张三"), KWPW_OK);
    // The sign in the middle has to be escaped in XML; written raw it would spoil the annotation
    // file on saving.
    EXPECT_EQ(ops->annot_set_remark(annot, "a < b"), KWPW_OK);
    EXPECT_EQ(ops->annot_set_last_mod_date(annot, 1714554303, 0), KWPW_OK);
    EXPECT_EQ(ops->annot_set_group_id(annot, 4), KWPW_OK);
    EXPECT_EQ(ops->annot_set_blend_mode(annot, 1), KWPW_OK);
    // A refused value must leave the former one in place: the loop below still expects blend mode
    // 1, and likewise alpha 0.2 after 1.5 and weight 900 after 450.
    EXPECT_EQ(ops->annot_set_blend_mode(annot, 2), 6u);
    EXPECT_EQ(ops->annot_set_alpha(annot, 0.2f), KWPW_OK);
    EXPECT_EQ(ops->annot_set_alpha(annot, 1.5f), KWPW_BAD_ARGUMENT);
    EXPECT_EQ(ops->annot_set_text(annot, "备注 1"), KWPW_OK);
    EXPECT_EQ(ops->annot_set_font_size(annot, 12), KWPW_OK);
    EXPECT_EQ(ops->annot_set_font_weight(annot, 900), KWPW_OK);
    EXPECT_EQ(ops->annot_set_font_weight(annot, 450), KWPW_BAD_ARGUMENT);
    EXPECT_EQ(ops->annot_set_italic(annot, 1), KWPW_OK);
    EXPECT_EQ(ops->annot_set_name(annot, "note"), KWPW_OK);
    EXPECT_EQ(ops->annot_set_invisible(annot), KWPW_OK);
    EXPECT_EQ(ops->annot_clear_print(annot), KWPW_OK);
    EXPECT_EQ(ops->annot_set_readonly_attr(annot), KWPW_OK);
    // The first round reads what was just set in memory, the second what has gone through a saved
    // file.
    for (int round = 0; round < 2; ++round) {
        EXPECT_STREQ(ops->annot_get_creator(annot), "张三");
        EXPECT_STREQ(ops->annot_get_remark(annot), "a < b");
        EXPECT_EQ(ops->annot_get_last_mod_date(annot), 1714554303);
        EXPECT_EQ(ops->annot_get_group_id(annot), 4);
        EXPECT_EQ(ops->annot_get_blend_mode(annot), 1);
        // A file counts alpha in steps of 1/255, about 0.004, so the tolerance leaves room for
        // rounding.
        EXPECT_NEAR(ops->annot_get_alpha(annot), 0.2, 0.01);
        EXPECT_STREQ(ops->annot_get_text(annot), "备注 1");
        // Points here, millimetres in the file: 12 points are stored as about 4.2333 mm and must
        // come back as 12.
        EXPECT_NEAR(ops->annot_get_font_size(annot), 12, 0.001);
        EXPECT_EQ(ops->annot_get_font_weight(annot), 900);
        EXPECT_EQ(ops->annot_get_italic(annot), 1);
        EXPECT_STREQ(ops->annot_get_name(annot), "note");
        EXPECT_EQ(ops->annot_is_visible(annot), 0);
        EXPECT_EQ(ops->annot_is_printable(annot), 0);
        EXPECT_EQ(ops->annot_is_read_only(annot), 1);
        reopen();
        // The old pointer belonged to the document as it was before reopening, so the next round
        // needs a fresh one.
        annot = ops->page_first_annot(page);
        ASSERT_TRUE(annot);
    }
}

TEST_F(AnnotEdit, EveryKindIsMadeAndDeleted)
{
    int made = 0;
    // Numbers without a kind that can be made give null and are skipped, so the range may be wider
    // than the kinds in use.
    for (int kind = 0; kind <= 50; ++kind) {
        kwpw_annot *annot = ops->page_create_annot(page, kind);
        if (!annot)
            continue;
        ++made;
        EXPECT_EQ(ops->annot_get_kind(annot), kind == 33 ? 34 : kind); // a mask for paper is made invisible
        // The new object reports its number through id, and the text calls below address it by
        // that number rather than the annotation as a whole.
        int id = 0;
        EXPECT_EQ(ops->annot_add_object(annot, "TextObject", &id), KWPW_OK);
        EXPECT_EQ(ops->annot_set_object_text(annot, "text", id), KWPW_OK);
        EXPECT_STREQ(ops->annot_get_object_text(annot, id), "text");
        // With no buffer and room for none, the call just tells how many objects there are. Some
        // kinds may begin with objects of their own, so the count is compared with itself less
        // one, not with zero.
        const int count = ops->annot_get_object_ids(annot, nullptr, 0);
        EXPECT_EQ(ops->annot_remove_object(annot, std::to_string(id).c_str()), KWPW_OK);
        EXPECT_EQ(ops->annot_get_object_ids(annot, nullptr, 0), count - 1);
    }
    // Whoever adds or removes a kind within the range has to change this number.
    EXPECT_EQ(made, 37);
    EXPECT_EQ(ops->page_count_annots(page), made);
    // Deleting the first one brings the next to the front. The assertion has to be a fatal one: a
    // deletion that failed would leave the same annotation first and the loop would not end.
    while (kwpw_annot *annot = ops->page_first_annot(page))
        ASSERT_EQ(ops->page_delete_annot(annot), KWPW_OK);
    reopen();
    EXPECT_EQ(ops->page_count_annots(page), 0);
}

TEST_F(AnnotEdit, InkCoversWhatIsDark)
{
    const float black[4] = { 0, 0, 0, 1 };
    // Both arrays decay to pointers in make_pair, which gives the two pairs one type to loop over.
    // The black rectangle is made first, so the red one lies on top of it.
    for (const auto &[kind, color] : { std::make_pair(4, black), std::make_pair(32, red) }) {
        kwpw_annot *annot = ops->page_create_annot(page, kind);
        EXPECT_EQ(ops->annot_set_rect(annot, 10 * px, 10 * px, 30 * px, 30 * px), KWPW_OK);
        EXPECT_EQ(ops->annot_set_rectangle_path(annot, 10 * px, 10 * px, 30 * px, 30 * px), KWPW_OK);
        EXPECT_EQ(ops->annot_set_fill_color(annot, color, 4), KWPW_OK);
    }
    // Multiplying red with the black below would give 000000; red here means that the upper
    // annotation covers the lower one.
    EXPECT_EQ(colour(20, 20), "ff0000");
}

TEST_F(AnnotEdit, TextStandsUprightOnATurnedPage)
{
    PackageBuilder builder;
    builder.size = "0 0 50 80";
    // The turn of 90 makes the sheet of 50 x 80 show as 80 wide and 50 high, and the places below
    // are of the page as it is seen.
    builder.page("").part("Doc_0/Pages/Page_0/Content.xml",
        PackageBuilder::root("Page")
            + "<ofd:Area><ofd:PhysicalBox>0 0 50 80</ofd:PhysicalBox><ofd:Rotate>90</ofd:Rotate></ofd:Area>"
              "</ofd:Page>");
    open(builder.file());
    kwpw_annot *annot = ops->page_create_annot(page, 2);
    // The size is given in points: 10 mm are about 28.35, so each block character is 10 mm wide.
    EXPECT_EQ(ops->annot_set_font_size(annot, 10 / 25.4f * 72), KWPW_OK);
    EXPECT_EQ(ops->annot_set_text(annot, "███"), KWPW_OK);
    EXPECT_EQ(ops->annot_set_rect(annot, 40 * px, 10 * px, 80 * px, 20 * px), KWPW_OK);
    EXPECT_NEAR(ops->annot_get_rotation(annot), 0, 0.01);
    // Three blocks of 10 mm fill 40 to 70 of the box from 40 to 80, so 43, 53 and 63 are black and
    // 77 is empty.
    for (int x : { 43, 53, 63 })
        EXPECT_EQ(colour(float(x), 15), "000000") << x;
    EXPECT_EQ(colour(77, 15), "ffffff");
    // The box turns about its middle at 60 15 and then stands upright, 10 mm wide from 55 to 65.
    // That frees 43 15 and covers 60 9, which was above the box before.
    EXPECT_EQ(ops->annot_set_rotation(annot, 90), KWPW_OK);
    EXPECT_NEAR(ops->annot_get_rotation(annot), 90, 0.01);
    EXPECT_EQ(colour(43, 15), "ffffff");
    EXPECT_EQ(colour(60, 9), "000000");

    // A line on the same turned page must give back its ends as seen and in the order set, not in
    // the coordinates of the unturned sheet.
    annot = ops->page_create_annot(page, 3);
    EXPECT_EQ(ops->annot_set_rect(annot, 100, 50, 200, 90), KWPW_OK);
    EXPECT_EQ(ops->annot_set_line(annot, 100, 50, 200, 90), KWPW_OK);
    char *path = ops->annot_get_path(annot);
    float x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    EXPECT_EQ(sscanf(path, "M %f %f L %f %f", &x1, &y1, &x2, &y2), 4) << path;
    ops->free(path);
    EXPECT_NEAR(x1, 100, 0.1);
    EXPECT_NEAR(y1, 50, 0.1);
    EXPECT_NEAR(x2, 200, 0.1);
    EXPECT_NEAR(y2, 90, 0.1);
}

TEST_F(AnnotEdit, APictureIsShownAtItsSizeAndTurned)
{
    const std::string png = rgbPicture(2, 2, { 0 });
    kwpw_annot *annot = ops->page_create_annot(page, 12);
    EXPECT_EQ(ops->annot_set_rect(annot, 10 * px, 20 * px, 40 * px, 30 * px), KWPW_OK);
    // A square picture of 2 x 2 dots is stretched to 30 x 10 mm; the point at 12 25 near the left
    // edge is black only if it fills that width.
    EXPECT_EQ(ops->annot_set_image(annot, png.data(), int(png.size()), 30 * px, 10 * px), KWPW_OK);
    EXPECT_EQ(colour(12, 25), "000000");
    EXPECT_EQ(colour(25, 12), "ffffff");
    // Turned about its middle at 25 25, the picture covers 20 to 30 across and 10 to 40 down, so
    // the two points change colours.
    EXPECT_EQ(ops->annot_set_rotation(annot, 90), KWPW_OK);
    EXPECT_EQ(colour(12, 25), "ffffff");
    EXPECT_EQ(colour(25, 12), "000000");
    EXPECT_NEAR(ops->annot_get_rotation(annot), 90, 0.01);
    // The angle is absolute and not added to the last one: 0 after 90 puts the picture back.
    EXPECT_EQ(ops->annot_set_rotation(annot, 0), KWPW_OK);
    EXPECT_EQ(colour(12, 25), "000000");

    const std::string stamped = testFolder() + "/stamped.ofd", bare = testFolder() + "/bare.ofd";
    ASSERT_EQ(ops->save_document_as(doc, stamped.c_str()), KWPW_OK);
    EXPECT_NE(contentOf(stamped).find("MultiMedia"), std::string::npos);
    ops->drop_page(page);
    open(stamped);
    EXPECT_EQ(ops->page_delete_annot(ops->page_first_annot(page)), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, bare.c_str()), KWPW_OK);
    // The space after the name matters: a list element whose name merely begins the same way may
    // stay behind without being taken for a picture.
    EXPECT_EQ(contentOf(bare).find("<ofd:MultiMedia "), std::string::npos) << "its picture goes with it";
}

TEST_F(AnnotEdit, WatermarksStandWhereTheyAreAsked)
{
    // A page list that matches nothing counts as success but leaves no watermark, while a missing
    // text, below, is an error.
    EXPECT_EQ(ops->add_text_watermark(
                  doc, 27, "█", nullptr, 40, 0, 0, 0, 1, 1, 0, "#FFFF0000", "9", nullptr, nullptr, 0),
        KWPW_OK); // no such page
    EXPECT_EQ(ops->document_has_watermark(doc), 0);
    EXPECT_EQ(ops->add_text_watermark(
                  doc, 27, nullptr, nullptr, 40, 0, 0, 0, 1, 1, 0, nullptr, "all", nullptr, nullptr, 0),
        KWPW_BAD_ARGUMENT);
    // Each place is the middle of a 10 mm picture lying against the edges of the 50 mm page, hence
    // 5, 25 or 45.
    const struct {
        int position;
        float x, y;
    } rows[] = { { 0, 25, 25 }, { 1, 5, 25 }, { 2, 25, 5 }, { 3, 45, 25 }, { 4, 25, 45 }, { 5, 5, 5 },
        { 6, 5, 45 }, { 7, 45, 5 }, { 8, 45, 45 } };
    const std::string png = rgbPicture(2, 2, { 0 });
    for (const auto &row : rows) {
        // White here also shows that the watermark of the row before has been deleted.
        EXPECT_EQ(colour(row.x, row.y), "ffffff") << row.position;
        const int id = ops->create_annot_picture_watermark(doc, png.data(), int(png.size()), int(10 * px),
            int(10 * px), row.position, 0, 0, 1, 1, 45, "all", "me");
        EXPECT_EQ(id, ops->annot_get_id(ops->page_first_annot(page)));
        EXPECT_EQ(colour(row.x, row.y), "000000") << row.position;
        // The point lies 4.5 mm off the middle in both directions. An upright picture of about 10
        // mm would cover it, but turned by 45 degrees its edge is only some 5 mm from the middle
        // along that diagonal, and the point is about 6.4 mm out.
        EXPECT_EQ(colour(row.x + (row.x < 25 ? 4.5f : -4.5f), row.y + (row.y < 25 ? 4.5f : -4.5f)), "ffffff");
        EXPECT_EQ(ops->page_delete_annot(ops->page_first_annot(page)), KWPW_OK);
    }
}

TEST_F(AnnotEdit, WatermarksCoverAPage)
{
    const std::string png = rgbPicture(2, 2, { 0 });
    const float gaps[2] = { 10, 10 };
    EXPECT_EQ(ops->add_picture_watermark(doc, 29, png.data(), int(png.size()), int(std::ceil(10 * px)),
                  int(std::ceil(10 * px)), 0, 0, 0, 0.5f, 1, 0, "1", gaps, nullptr, 0),
        KWPW_OK);
    reopen();
    EXPECT_EQ(ops->document_has_watermark(doc), 1);
    EXPECT_EQ(ops->annot_get_kind(ops->page_first_annot(page)), 29);
    // A picture of 10 mm and a gap of 10 repeat every 20 mm, so 5, 25 and 45 are covered while 15
    // and 35 stay white.
    for (int x = 5; x < 50; x += 10)
        EXPECT_EQ(colour(float(x), 45) == "ffffff", x / 10 % 2 == 1) << x;
    EXPECT_EQ(ops->add_text_watermark(
                  doc, 29, "机密", nullptr, 18, 0, 0, 0, 1, 1, 30, "#FFFF0000", "1", nullptr, nullptr, 1),
        KWPW_OK);
    // The last argument of 1 comes back as the blend mode. The second watermark follows the first
    // in the page's order.
    EXPECT_EQ(ops->annot_get_blend_mode(ops->annot_next(ops->page_first_annot(page))), 1);
}

TEST_F(AnnotEdit, WatermarksStandOnAllPagesOrOnNone)
{
    PackageBuilder builder;
    builder.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    // The annotation file of the second page is broken XML, so a watermark for both pages must
    // fail there.
    builder.page("").page("").part("Doc_0/Annotation.xml", "<no");
    builder.part("Doc_0/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page "
              "PageID=\"200\"><ofd:FileLoc>Annotation.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    open(builder.file());
    const auto add = [&](const char *pages, int x = 0) {
        return ops->add_text_watermark(
            doc, 27, "a", nullptr, 40, 0, x, 0, 1, 1, 0, nullptr, pages, nullptr, nullptr, 0);
    };
    // The first page could take the watermark, yet it must have none afterwards, as the count of 0
    // below checks for both refusals.
    EXPECT_NE(add("all"), KWPW_OK);
    EXPECT_NE(add("1", 5000), KWPW_OK) << "nobody would see it";
    EXPECT_EQ(ops->page_count_annots(page), 0);
    // Asked for the first page alone, the broken file of the second does not stand in the way.
    EXPECT_EQ(add("1"), KWPW_OK);
    EXPECT_EQ(ops->page_count_annots(page), 1);
}

TEST_F(AnnotEdit, WhatHasNoAppearanceIsLeftAlone)
{
    PackageBuilder builder;
    // The first annotation has no appearance at all, the second an empty one without a boundary.
    open(builder.page("")
             .annotations("<ofd:Annot/><ofd:Annot ID=\"8\" Type=\"Stamp\"><ofd:Appearance/></ofd:Annot>")
             .file());
    const std::string png = rgbPicture(2, 2, { 0 });
    const double place[2] = { 1, 2 };
    // Serves twice: its six numbers as a matrix, and the first three as a colour.
    const float numbers[6] = { 1, 0, 0, 1, 0, 0 };
    int id = 0;
    ASSERT_EQ(ops->page_count_annots(page), 2);
    kwpw_annot *annot = ops->page_first_annot(page);
    // These two are asked of the first annotation only; the loop puts its calls to both.
    EXPECT_NE(ops->annot_set_image(annot, png.data(), int(png.size()), 9, 9), KWPW_OK);
    EXPECT_NE(ops->annot_add_object(annot, "TextObject", &id), KWPW_OK);
    for (; annot; annot = ops->annot_next(annot)) {
        EXPECT_NE(ops->annot_set_text(annot, "a"), KWPW_OK);
        EXPECT_NE(ops->annot_set_text_position(annot, place, 2), KWPW_OK);
        EXPECT_NE(ops->annot_set_path(annot, "M 0 0"), KWPW_OK);
        EXPECT_NE(ops->annot_set_ctm(annot, numbers), KWPW_OK);
        EXPECT_NE(ops->annot_set_rotation(annot, 9), KWPW_OK);
        EXPECT_NE(ops->annot_set_fill_color(annot, numbers, 3), KWPW_OK);
        EXPECT_NE(ops->annot_set_link_action(annot, 3, 3, "http://localhost"), KWPW_OK);
        // Remarks and parameters need no appearance, so they must still work where drawing, text
        // and links are refused.
        EXPECT_EQ(ops->annot_set_remark(annot, "a"), KWPW_OK);
        EXPECT_EQ(ops->annot_set_parameter(annot, "a", "b"), KWPW_OK);
        EXPECT_STREQ(ops->annot_get_parameter(annot, "a"), "b");
    }
    EXPECT_EQ(ops->annot_set_text(nullptr, "a"), KWPW_BAD_ARGUMENT);
    EXPECT_EQ(ops->page_delete_annot(nullptr), KWPW_BAD_ARGUMENT);
    EXPECT_EQ(ops->page_create_annot(nullptr, 4), nullptr);
    EXPECT_EQ(ops->page_create_annot(page, 13), nullptr);
}

TEST_F(AnnotEdit, ALostAnnotationFileIsReplaced)
{
    PackageBuilder builder;
    // The index names a file for the page that the package does not hold. Creating an annotation
    // has to supply one that can be saved and read again.
    builder.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    builder.page("").part("Doc_0/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page PageID=\"100\"><ofd:FileLoc>Lost.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    open(builder.file());
    ASSERT_TRUE(ops->page_create_annot(page, 4));
    reopen();
    EXPECT_EQ(ops->page_count_annots(page), 1);
}

TEST_F(AnnotEdit, ALinkLeadsToItsPage)
{
    // A page without actions gives null rather than an empty list.
    EXPECT_FALSE(ops->page_get_click_actions(page));
    kwpw_annot *annot = ops->page_create_annot(page, 1);
    EXPECT_EQ(ops->annot_set_link_action(annot, 1, 3, "2"), 6u); // no such page
    EXPECT_EQ(ops->annot_set_link_action(annot, 1, 3, "1"), KWPW_OK);
    EXPECT_EQ(ops->annot_set_rect(annot, 10, 10, 50, 50), KWPW_OK);
    // The link must be found both in memory and, below, in the saved file. Each list is released
    // by the caller.
    kwpw_actions *actions = ops->page_get_click_actions(page);
    EXPECT_TRUE(actions);
    ops->document_release_actions(actions);
    reopen();
    actions = ops->page_get_click_actions(page);
    ASSERT_TRUE(actions);
    const char *type = nullptr, *bookmark = nullptr;
    int target = 0, rect[4];
    float zoom = 0;
    EXPECT_EQ(ops->action_get_type(actions), 1);
    EXPECT_EQ(ops->action_get_goto(actions, &type, &target, rect, &zoom, &bookmark), KWPW_OK);
    // Pages count from 1, so the target is the same number that was given as text.
    EXPECT_EQ(target, 1);
    ops->document_release_actions(actions);
}

TEST_F(AnnotEdit, ALinkLeadsToItsAttachment)
{
    PackageBuilder builder;
    builder.documentTail = "<ofd:Attachments>Files.xml</ofd:Attachments>";
    // The attachments have words as their IDs, though the table hands out numbers, so the number
    // from the action has to lead back to the right one.
    builder.page("").part("Doc_0/Files.xml",
        PackageBuilder::root("Attachments")
            + "<ofd:Attachment ID=\"first\" Name=\"a\"/><ofd:Attachment ID=\"second\" Name=\"b\"/>"
              "</ofd:Attachments>");
    open(builder.file());
    kwpw_annot *annot = ops->page_create_annot(page, 1);
    EXPECT_EQ(ops->annot_set_link_action(annot, 2, 3, "2"), 6u); // no such attachment
    // Attachments count from 0, unlike pages: "1" is the second one, named b, and "2" is already
    // past the end.
    EXPECT_EQ(ops->annot_set_link_action(annot, 2, 3, "1"), KWPW_OK);
    EXPECT_EQ(ops->annot_set_rect(annot, 10, 10, 50, 50), KWPW_OK);
    reopen();
    kwpw_actions *actions = ops->page_get_click_actions(page);
    int id = 0;
    EXPECT_EQ(ops->action_get_gotoa(actions, &id, nullptr), KWPW_OK);
    ops->document_release_actions(actions);
    kwpw_attachment *attachment = ops->document_get_attachment_by_id(doc, id);
    char *name = ops->attachment_get_name(doc, attachment);
    EXPECT_STREQ(name, "b");
    ops->free(name);
    ops->attachment_release(doc, attachment);
}
