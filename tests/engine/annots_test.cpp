// Annotations and actions through the operation table.
#include "engine/table/kwpw_ops.h"
#include "tests/engine/picture.h"

#include <gtest/gtest.h>

namespace {

std::string appearance(const std::string &boundary, const std::string &objects)
{
    return "<ofd:Appearance Boundary=\"" + boundary + "\">" + objects + "</ofd:Appearance>";
}

// A path of 20 x 10 mm with both colours given. The attributes decide what is painted: with none
// of them only the outline is drawn, since a path is stroked but not filled by default.
std::string box(const std::string &id, const std::string &attributes, const std::string &color)
{
    return "<ofd:PathObject ID=\"" + id + "\" Boundary=\"0 0 20 10\" " + attributes
        + "><ofd:FillColor Value=\"" + color + "\"/><ofd:StrokeColor Value=\"" + color
        + "\"/><ofd:AbbreviatedData>M 0 0 L 20 0 L 20 10 L 0 10 C</ofd:AbbreviatedData></ofd:PathObject>";
}

// One page of 50 x 50 mm with the given annotations on it and, if wanted, objects of its own. It
// is returned by value, so callers may keep it beyond this function.
PackageBuilder package(const std::string &annots, const std::string &objects = {})
{
    PackageBuilder builder;
    builder.size = "0 0 50 50";
    return builder.page(objects).annotations(annots);
}

// The first page of a package behind the table.
class OpenPage {
public:
    // The table has to be loaded first, since the calls after it go through it. Nothing is checked
    // here; a failure shows in the test that uses the page.
    explicit OpenPage(const PackageBuilder &builder)
    {
        kwpw_load(&ops);
        ops->open_document(builder.file().c_str(), &doc, 0);
        page = ops->load_page(doc, 1);
    }
    // The page goes before the document it came from.
    ~OpenPage()
    {
        ops->drop_page(page);
        ops->close_document(doc);
    }
    // Lets a test write open->call(...) for a function of the table, while open.page and open.doc
    // are the members passed to it.
    kwpw_ops *operator->() const { return ops; }

    kwpw_ops *ops = nullptr;
    kwpw_document *doc = nullptr;
    kwpw_page *page = nullptr;
};

const float px = 96 / 25.4f; // of a millimetre

} // namespace

TEST(Annotations, AreDrawnWhereTheyAreMeantToShow)
{
    // The same yellow box serves four annotations in strips of 10 mm, one below the other, so what
    // a row shows depends only on its kind and its flags.
    const std::string yellow = box("11", "Fill=\"true\" Stroke=\"false\"", "255 255 0");
    const PackageBuilder builder = package("<ofd:Annot ID=\"1\" Type=\"Highlight\">"
            + appearance("0 0 20 10", yellow)
            + "</ofd:Annot>"
              "<ofd:Annot ID=\"2\" Type=\"Path\" Subtype=\"Line\" Print=\"false\">"
            + appearance("0 10 20 10", yellow)
            + "</ofd:Annot>"
              "<ofd:Annot ID=\"3\" Type=\"Path\" Subtype=\"Line\" Visible=\"false\">"
            + appearance("0 20 20 10", yellow)
            + "</ofd:Annot>"
              "<ofd:Annot ID=\"4\" Type=\"Path\" Subtype=\"RectMask\" Visible=\"false\">"
            + appearance("0 30 20 10", yellow) + "</ofd:Annot>",
        box("10", "Fill=\"true\"", "0 0 255"));
    // The same package is drawn three times: as on screen, as the page and annotations for print,
    // and as the print masks alone.
    const Picture screen(builder), paper(builder, "Print", PART_LAYERS | PART_ANNOTS),
        masks(builder, "Print", PART_PRINT_MASKS);
    // Each y is the middle of a strip, and each digit stands for one channel with 9 as full, so
    // 990 is yellow. In the first strip the highlight multiplies with the blue of the page: yellow
    // times blue leaves no channel, hence 000. The last annotation is marked invisible, yet shows
    // among the masks.
    const struct {
        const char *what;
        double y;
        const char *screen, *paper, *masks;
    } rows[] = {
        { "a highlight lets the page shine through", 5, "000", "000", "999" },
        { "not printed", 15, "990", "999", "999" },
        { "invisible", 25, "999", "999", "999" },
        { "a mask for paper", 35, "999", "999", "990" },
    };
    for (const auto &row : rows) {
        EXPECT_EQ(screen.at(5, row.y), row.screen) << row.what;
        EXPECT_EQ(paper.at(5, row.y), row.paper) << row.what;
        EXPECT_EQ(masks.at(5, row.y), row.masks) << row.what;
    }
}

TEST(Annotations, MasksLeaveNoTextInPrintedFiles)
{
    // Prints the page into a PDF, opens that file through the same table and counts the characters
    // that can be read from it. Looking at the picture would not do, for text under a black box
    // could still be there.
    const auto printedCharacters = [](const std::string &annots) {
        const PackageBuilder builder = package(annots,
            "<ofd:TextObject ID=\"10\" Boundary=\"0 0 40 10\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\">"
            "abc</ofd:TextCode></ofd:TextObject>");
        const OpenPage open(builder);
        const std::string path = builder.file() + ".pdf";
        // The first rectangle is the whole page in pixels, the second the place on a sheet of 200
        // x 200 that it fills.
        const float page[4] = { 0, 0, 50 * px, 50 * px }, place[4] = { 0, 0, 200, 200 };
        kwpw_sheets *sheets = open->new_sheets(open.doc, path.c_str());
        EXPECT_EQ(open->sheets_begin(sheets, 200, 200), KWPW_OK);
        EXPECT_EQ(open->sheets_add_page(sheets, 1, 0, page, place, 0x207, 96), KWPW_OK);
        // The sheets must be ended before the file is opened for reading.
        EXPECT_EQ(open->sheets_end(sheets, true), KWPW_OK);

        kwpw_document *printed = nullptr;
        EXPECT_EQ(open->open_document(path.c_str(), &printed, 0), KWPW_OK);
        kwpw_page *sheet = open->load_page(printed, 1);
        kwpw_text *text = nullptr;
        open->page_load_text(sheet, &text);
        // Text stays null if the page yields none, which counts as no characters.
        const int characters = text ? open->text_count_glyphs(sheet, text) : 0;
        open->page_drop_text(sheet, text);
        open->drop_page(sheet);
        open->close_document(printed);
        remove(path.c_str());
        return characters;
    };
    // Without a mask the three letters must be there, or the 0 below would prove nothing.
    EXPECT_GE(printedCharacters(""), 3);
    EXPECT_EQ(printedCharacters("<ofd:Annot ID=\"4\" Type=\"Path\" Subtype=\"RectMask\" Visible=\"false\">"
                  + appearance("0 0 40 10", box("11", "Fill=\"true\"", "0 0 0")) + "</ofd:Annot>"),
        0);
}

TEST(Annotations, AreFoundUnderThePoint)
{
    // The first two annotations share one box, the invisible third covers it and more, and the
    // filled mask lies apart from them at 10 25.
    const OpenPage open(package("<ofd:Annot ID=\"1\" Type=\"Path\" Subtype=\"Rectangle\">"
        + appearance("10 10 20 10", box("11", "", "255 0 0"))
        + "</ofd:Annot><ofd:Annot ID=\"2\" Type=\"Highlight\">"
        + appearance("10 10 20 10", box("12", "", "255 0 0"))
        + "</ofd:Annot><ofd:Annot ID=\"3\" Type=\"Highlight\" Visible=\"false\">"
        + appearance("10 10 30 10", box("13", "", "255 0 0"))
        + "</ofd:Annot><ofd:Annot ID=\"4\" Type=\"Path\" Subtype=\"RectMask\">"
        + appearance("10 25 20 10", box("14", "Fill=\"true\"", "0 0 0")) + "</ofd:Annot>"));
    // Takes millimetres and gives the ID of what is hit; where nothing is, the two calls together
    // give -1.
    const auto found = [&](float x, float y) {
        return open->annot_get_id(open->page_annot_at_point(open.page, x * px, y * px));
    };
    // The left edge is at 10 mm, so the point is 0.2 mm or about 0.8 pixel beside it. The
    // highlight made later covers this point too, but the outline wins.
    EXPECT_EQ(found(10.2f, 15), 1); // on its outline
    EXPECT_EQ(found(20, 15), 2);    // within it only the highlight counts, which is seen
    EXPECT_EQ(found(20, 30), 4);    // a mask shows no outline
    EXPECT_EQ(found(40, 40), -1);
}

TEST(Annotations, TextIsReadInLinesHoweverItIsCut)
{
    const auto text = [](const std::string &attributes, const std::string &codes) {
        return "<ofd:TextObject ID=\"9\" Font=\"1\" " + attributes + ">" + codes + "</ofd:TextObject>";
    };
    // The pieces stand on the page in another order than in the file. Baselines lie at 4 mm for
    // left (1 under a matrix of 4) and at 4.2 for right, close enough for one line; the others at
    // 9.2 and 14 make lines of their own.
    const std::string low = text("Boundary=\"0 10 40 5\" Size=\"4\"",
                          "<ofd:TextCode X=\"0\" Y=\"4\">末行</ofd:TextCode>"),
                      left = text("Boundary=\"0 0 8 5\" Size=\"1\" CTM=\"4 0 0 4 0 0\"",
                          "<ofd:TextCode X=\"0\" Y=\"1\" DeltaX=\"1\">合同</ofd:TextCode>"),
                      right = text("Boundary=\"8 0.2 30 5\" Size=\"4\"",
                          "<ofd:TextCode X=\"0\" Y=\"4\" DeltaX=\"4\">条款</ofd:TextCode>"
                          "<ofd:TextCode X=\"12\" Y=\"4\">一</ofd:TextCode>"
                          "<ofd:TextCode X=\"0\" Y=\"9\">二</ofd:TextCode>");
    const OpenPage page(package("<ofd:Annot ID=\"2\" Type=\"Stamp\" Subtype=\"FreeText\">"
        + appearance("5 5 40 20", low + "<ofd:PageBlock ID=\"6\">" + right + left + "</ofd:PageBlock>")
        + "</ofd:Annot>"));
    kwpw_annot *annot = page->page_first_annot(page.page);
    char *lines = page->annot_get_lines(annot);
    // Left ends at 8 mm where right begins, so no space comes between them. The two characters of
    // right end at 16, and the next one starts at 20: that gap of 4 mm is read as a space.
    EXPECT_STREQ(lines, "合同条款 一\n二\n末行");
    page->free(lines);
    // Lettering of 4 mm is about 11.34 points, whether the size says so directly or only together
    // with the matrix.
    EXPECT_NEAR(page->annot_get_font_size(annot), 4 * 72 / 25.4, 0.01);
}

// Who goes on typing in one gets its letters back as he typed them.
TEST(Annotations, KeepTextThatIsReadFromTheRight)
{
    // One annotation with an empty appearance serves for the three texts in turn.
    const OpenPage page(package("<ofd:Annot ID=\"2\" Type=\"Stamp\" Subtype=\"FreeText\">"
        + appearance("5 5 90 20", "") + "</ofd:Annot>"));
    kwpw_annot *annot = page->page_first_annot(page.page);
    // Start and end of the baseline in pixels, inside the area that is cleared before each text.
    const double line[] = { 30, 30, 300, 30 };
    // The first text mixes letters that run from the right with a number that runs from the left,
    // and the last holds the invisible U+180E. Both must return in the order typed, with nothing
    // dropped.
    for (const char *typed : { "ئالىم (2026) 同意", "རིགས་རྒྱུད", "ᠨᠡᠷ\u180eᠡ" }) {
        int object = 0;
        // Without clearing, the text of the round before would be read along with the new one.
        ASSERT_EQ(page->annot_clear_text(annot, 20, 20, 320, 80), KWPW_OK);
        ASSERT_EQ(page->annot_add_object(annot, "TextObject", &object), KWPW_OK);
        ASSERT_EQ(page->annot_set_object_text(annot, typed, object), KWPW_OK);
        ASSERT_EQ(page->annot_set_object_text_position(annot, line, 4, object), KWPW_OK);
        char *lines = page->annot_get_lines(annot);
        EXPECT_STREQ(lines, typed);
        page->free(lines);
    }
}

TEST(Annotations, TellWhatTheyAre)
{
    // 4.233333 mm are 12 points, the size expected below.
    const std::string text = "<ofd:TextObject ID=\"12\" Boundary=\"0 0 9 9\" Size=\"4.233333\" "
                             "Weight=\"700\" Italic=\"true\">"
                             "<ofd:TextCode>备注</ofd:TextCode></ofd:TextObject>";
    // The matrix 0 2 -2 0 doubles the box and turns it by 90 degrees. The second annotation has a
    // subtype that nobody knows and no content.
    const OpenPage open(package(
        "<ofd:Annot ID=\"7\" Type=\"Stamp\" Subtype=\"FreeText\" Creator=\"张三\" LastModDate=\"2024-05-01 "
        "9:05:03\" "
        "ReadOnly=\"false\" Groupid=\"3\"><ofd:Remark>说明</ofd:Remark><ofd:Parameters><ofd:Parameter "
        "Name=\"BlendMode\">"
        "multiply</ofd:Parameter></ofd:Parameters>"
        + appearance("10 10 20 10",
            box("11", "Fill=\"true\" Alpha=\"51\" LineWidth=\"1\" CTM=\"0 2 -2 0 0 0\"", "255 51 0") + text)
        + "</ofd:Annot><ofd:Annot ID=\"8\" Type=\"Path\" Subtype=\"Unheard\"/>"));
    kwpw_annot *annot = open->page_first_annot(open.page);
    ASSERT_NE(annot, nullptr);
    EXPECT_EQ(open->annot_get_kind(annot), 2);
    EXPECT_STREQ(open->annot_get_creator(annot), "张三");
    EXPECT_STREQ(open->annot_get_remark(annot), "说明");
    // The date in the file names no time zone and is taken as local time. Turning it back with
    // localtime makes the check hold in whatever zone the machine is set to.
    const time_t time = time_t(open->annot_get_last_mod_date(annot));
    char date[32];
    strftime(date, sizeof date, "%F %T", localtime(&time));
    EXPECT_STREQ(date, "2024-05-01 09:05:03");
    EXPECT_EQ(open->annot_is_read_only(annot), 0);
    EXPECT_EQ(open->annot_get_group_id(annot), 3);
    EXPECT_EQ(open->annot_get_blend_mode(annot), 1);
    EXPECT_STREQ(open->annot_get_text(annot), "备注");
    // Object 11 is a path, so it has no text to give.
    EXPECT_EQ(open->annot_get_object_text(annot, 11), nullptr);
    EXPECT_NEAR(open->annot_get_font_size(annot), 12, 1e-4);
    EXPECT_EQ(open->annot_get_font_weight(annot), 700);
    EXPECT_EQ(open->annot_get_italic(annot), 1);
    // Alpha runs to 255 in the file, and 51 / 255 is 0.2; the green part of the colour below is
    // derived in the same way.
    EXPECT_NEAR(open->annot_get_alpha(annot), 0.2, 1e-4);
    // 1 mm is reported as about 3.78 pixels; the doubling by the matrix is not counted in.
    EXPECT_NEAR(open->annot_get_line_width(annot), px, 1e-4);
    EXPECT_NEAR(open->annot_get_rotation(annot), 90, 1e-3);
    float color[4], rect[4];
    int count = 0, ids[8];
    EXPECT_EQ(open->annot_get_fill_color(annot, color, &count), KWPW_OK);
    EXPECT_EQ(count, 4);
    EXPECT_NEAR(color[1], 0.2, 1e-4);
    EXPECT_EQ(open->annot_get_stroke_color(annot, color, &count), 2); // Stroke is not switched on
    EXPECT_EQ(open->annot_get_rect(annot, rect), KWPW_OK);
    // The right edge: the box begins at 10 mm and is 20 mm wide.
    EXPECT_NEAR(rect[2], 30 * px, 0.01);
    EXPECT_EQ(open->annot_get_object_ids(annot, ids, 8), 2);
    EXPECT_EQ(ids[1], 12);
    // An unknown subtype still gets a kind from its type, and the annotation keeps its place in
    // the order.
    EXPECT_EQ(open->annot_get_kind(open->annot_next(annot)), 7);
    EXPECT_EQ(open->annot_next(open->annot_next(annot)), nullptr);
}

TEST(Annotations, AreExportedWithoutWatermarks)
{
    const OpenPage open(
        package("<ofd:Annot ID=\"1\" Type=\"Watermark\"/><ofd:Annot ID=\"2\" Type=\"Stamp\"/>"));
    char *xml = nullptr;
    int length = 0;
    // The list also names a page 9 that does not exist; it is passed over without an error.
    EXPECT_EQ(open->document_export_annots(open.doc, "1;9", nullptr, &xml, &length), KWPW_OK);
    // The length goes along with the text, so no closing zero is relied upon, and a null result
    // becomes an empty string that fails the checks below instead of crashing.
    const std::string text(xml ? xml : "", size_t(length));
    open->free(xml);
    EXPECT_NE(text.find("<ofd:TQAnnots"), std::string::npos);
    EXPECT_NE(text.find("pageno=\"1\""), std::string::npos);
    EXPECT_NE(text.find("Type=\"Stamp\""), std::string::npos);
    EXPECT_EQ(text.find("Watermark"), std::string::npos);
}

TEST(Actions, TellWhereTheyLeadAndWhereToClick)
{
    // Of these five actions three should be found: the first, the web address without an event and
    // the last. The one whose Goto has no target and the one for the event PO are left out.
    const std::string actions
        = "<ofd:Actions><ofd:Action Event=\"click\"><ofd:Region><ofd:Area Start=\"0 0\"><ofd:Line Point1=\"5 "
          "5\"/></ofd:Area>"
          "<ofd:Area><ofd:Line Point1=\"5 5\"/></ofd:Area></ofd:Region><ofd:Goto><ofd:Dest Type=\"XYZ\" "
          "PageID=\"100\" "
          "Left=\"0\" Top=\"25.4\" Zoom=\"1.5\"/></ofd:Goto></ofd:Action><ofd:Action><ofd:Goto/></ofd:Action>"
          "<ofd:Action Event=\"PO\"><ofd:URI URI=\"x\"/></ofd:Action><ofd:Action><ofd:URI "
          "URI=\"http://a.example\"/></ofd:Action>"
          "<ofd:Action><ofd:GotoA AttachID=\"5\" NewWindow=\"false\"/></ofd:Action></ofd:Actions>";
    const OpenPage open(package("",
        "<ofd:PathObject ID=\"10\" Boundary=\"10 10 20 10\">" + actions
            + "<ofd:AbbreviatedData>M 0 0 L 9 9</ofd:AbbreviatedData></ofd:PathObject>"));
    kwpw_actions *list = open->page_get_click_actions(open.page);
    ASSERT_NE(list, nullptr);
    const char *text = nullptr;
    int page = 0, rect[4], count = 0;
    float zoom = 0;
    // Top is 25.4 mm, just one inch, so 96 pixels; the page ID 100 is turned into the page number
    // 1. Results that are not wanted, such as the bookmark, may be null.
    EXPECT_EQ(open->action_get_goto(list, &text, &page, rect, &zoom, nullptr), KWPW_OK);
    EXPECT_STREQ(text, "XYZ");
    EXPECT_EQ(page, 1);
    EXPECT_EQ(rect[1], 96);
    EXPECT_EQ(zoom, 1.5f);
    // Asking an action for what belongs to another type is an error, not an empty answer.
    EXPECT_EQ(open->action_get_uri(list, &text), KWPW_BAD_ARGUMENT);
    EXPECT_EQ(open->action_get_rect(list, rect), KWPW_OK);
    EXPECT_EQ(rect[0], int(10 * px));
    EXPECT_EQ(open->action_area_count(list, &count), KWPW_OK);
    // The region has two areas, but the second names no start and is dropped, so index 1 is out of
    // range below.
    EXPECT_EQ(count, 1);
    EXPECT_EQ(open->action_area_get(list, 0, rect), KWPW_OK);
    // Areas count from the object's corner: 10 mm plus 5 mm is 15, about 56.7 pixels, cut to 56.
    EXPECT_EQ(rect[2], int(15 * px));
    EXPECT_EQ(open->action_area_get(list, 1, rect), KWPW_BAD_ARGUMENT);

    // The list is its own cursor: moving on returns the same pointer, now showing the next action.
    // So there is one list to release, however far it has been moved.
    ASSERT_EQ(open->actions_next(list), list);
    EXPECT_EQ(open->action_get_uri(list, &text), KWPW_OK);
    EXPECT_STREQ(text, "http://a.example");
    ASSERT_EQ(open->actions_next(list), list);
    int id = 0, newWindow = 1;
    EXPECT_EQ(open->action_get_gotoa(list, &id, &newWindow), KWPW_OK);
    EXPECT_EQ(id, 5);
    EXPECT_EQ(newWindow, 0);
    // At the end null is returned but the list stays on its last action, which can still be read.
    // Keep the old pointer, as it is needed for the release.
    EXPECT_EQ(open->actions_next(list), nullptr);
    EXPECT_EQ(open->action_get_type(list), 7);
    open->document_release_actions(list);
}
