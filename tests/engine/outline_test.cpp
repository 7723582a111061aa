/*
 * Reads and edits outlines and bookmarks of small OFD packages and PDF files through the engine's
 * ops table, and compares the results with short strings and numbers. A test builds a file, opens
 * it into doc, reads or changes it, and often saves or reopens it to see what lasted. describe()
 * flattens a whole outline into one string, and edit() makes the same changes on both kinds of
 * document. The XML gives millimetres and the engine whole pixels, 96 to the inch, so 25.4 is read
 * as 96 and 50.8 as 192.
 */
#include "tests/engine/pdf_file.h"
#include "tests/engine/table_test.h"

namespace {

class Outline : public TableTest {
protected:
    // "title>page@x,y(children)" with "-" before a closed entry.
    std::string describe(kwpw_outline *item)
    {
        // Siblings are walked in a loop and children by recursion, so this ends only if the engine
        // cuts links that run in a circle.
        std::string text;
        for (; item; item = ops->outline_next(item)) {
            // Pages count from 1, so a page that is still 0 means an entry that leads nowhere; the
            // call is expected to succeed for it too.
            int page = 0, x = 0, y = 0;
            EXPECT_EQ(ops->outline_get_dest(doc, item, &page, &x, &y), KWPW_OK);
            text += text.empty() ? "" : " ";
            text += ops->outline_is_expanded(item) ? "" : "-";
            text += ops->outline_get_title(item);
            if (page)
                text += ">" + std::to_string(page) + "@" + std::to_string(x) + "," + std::to_string(y);
            if (kwpw_outline *child = ops->outline_first_child(item))
                text += "(" + describe(child) + ")";
        }
        return text;
    }
    std::string outline() { return describe(ops->outline_first(doc)); }

    // The same edits on every kind of document.
    void edit()
    {
        // The top level grows to 一 二 三 四, then 三 and 一 go again, which leaves 二(a B>2@48,96) 四.
        // The document needs two pages, because B is sent to page 2.
        kwpw_outline *second = nullptr, *first = nullptr, *third = nullptr, *child = nullptr;
        EXPECT_EQ(ops->outline_add(doc, "二", &second), KWPW_OK);
        EXPECT_EQ(ops->outline_insert_before(doc, "一", second, &first), KWPW_OK);
        // 四 goes in before 三 yet ends up behind it: both are put directly after 二, so the later
        // one pushes the earlier one on.
        EXPECT_EQ(ops->outline_insert_after(doc, "四", second, nullptr), KWPW_OK);
        EXPECT_EQ(ops->outline_insert_after(doc, "三", second, &third), KWPW_OK);
        EXPECT_EQ(ops->outline_add_child(doc, "a", second, nullptr), KWPW_OK);
        EXPECT_EQ(ops->outline_add_child(doc, "b", second, &child), KWPW_OK);
        EXPECT_EQ(ops->outline_rename(doc, "B", child), KWPW_OK);
        EXPECT_EQ(ops->outline_relocate(doc, child, 2, 48, 96), KWPW_OK);
        EXPECT_EQ(ops->outline_delete(doc, third), KWPW_OK);
        EXPECT_EQ(ops->outline_delete(doc, first), KWPW_OK);
    }
    const std::string copy = testFolder() + "/outline";
};

} // namespace

// Entries without a title are left out with all below them, so "lost" never shows up.
TEST_F(Outline, OfAPackageIsReadEditedAndSaved)
{
    PackageBuilder package;
    package.page("").page("");
    package.documentTail
        = "<ofd:Outlines><ofd:OutlineElem Title=\"x\" Expanded=\"false\"><ofd:Actions><ofd:Action "
          "Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"XYZ\" PageID=\"200\" Left=\"25.4\" "
          "Top=\"50.8\"/></ofd:Goto></ofd:Action></ofd:Actions><ofd:OutlineElem Title=\"y\"/>"
          "<ofd:OutlineElem/></ofd:OutlineElem><ofd:OutlineElem><ofd:OutlineElem Title=\"lost\"/>"
          "</ofd:OutlineElem></ofd:Outlines>";
    open(package.file("outline.ofd"));
    EXPECT_EQ(outline(), "-x>2@96,192(y)");
    ASSERT_EQ(ops->move_page_to(doc, 2, 1), KWPW_OK);
    EXPECT_EQ(outline(), "-x>1@96,192(y)");
    edit();
    EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    open(copy);
    // In a package the new entries without children come back closed, hence the dashes at a, B and
    // 四 but not at 二. The PDF test expects none.
    EXPECT_EQ(outline(), "-x>1@96,192(y) 二(-a -B>2@48,96) -四");

    // A PDF of some pages keeps what leads there.
    ASSERT_EQ(ops->document_convert_range(doc, copy.c_str(), "pdf", 0, "2", 0), KWPW_OK);
    open(copy);
    // x leads to page 1, which is not in the range, and goes; a and 四 lead nowhere and go too. 二
    // stays to hold B, whose page 2 is now the only one and so page 1.
    EXPECT_EQ(outline(), "二(B>1@48,96)");
}

TEST_F(Outline, EntriesLeadElsewhereWhateverTheyDid)
{
    PackageBuilder package;
    package.page("").page("");
    const std::string jump = "<ofd:Action Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"XYZ\" "
                             "PageID=\"100\"/></ofd:Goto></ofd:Action>";
    package.documentTail = "<ofd:Outlines><ofd:OutlineElem Title=\"a\"><ofd:Actions><ofd:Action "
                           "Event=\"CLICK\"><ofd:URI URI=\"http://localhost\"/></ofd:Action></ofd:Actions>"
                           "</ofd:OutlineElem><ofd:OutlineElem Title=\"b\"><ofd:Actions>"
        + jump + jump + "</ofd:Actions></ofd:OutlineElem></ofd:Outlines>";
    open(package.file("elsewhere.ofd"));
    for (kwpw_outline *item = ops->outline_first(doc); item; item = ops->outline_next(item)) {
        EXPECT_EQ(ops->outline_relocate(doc, item, 2, 48, 96), KWPW_OK);
        // Refused after the accepted call, so the 2@48,96 below also shows that a failure leaves
        // the place alone.
        EXPECT_NE(ops->outline_relocate(doc, item, 3, 0, 0), KWPW_OK) << "there is no such page";
    }
    EXPECT_EQ(outline(), "a>2@48,96 b>2@48,96");
    reopen();
    EXPECT_EQ(outline(), "a>2@48,96 b>2@48,96");
}

TEST_F(Outline, OfAPdfIsReadEditedAndSaved)
{
    const PdfFile file({ "1 0 0 rg", "0 1 0 rg" }, 100, 100);
    open(file.name);
    EXPECT_EQ(outline(), "");
    edit();
    EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    open(copy);
    EXPECT_EQ(outline(), "二(a B>2@48,96) 四");
}

TEST_F(Outline, OfADamagedPdfEnds)
{
    const PdfFile file({ "1 0 0 rg" }, 100, 100, "/Outlines 5 0 R");
    std::string text = readFile(file.name);
    // Entry a is its own first child, b is followed by a again, and b's first child is the root.
    // The insertion also pushes the cross-reference table on while startxref keeps the old offset,
    // so the reader must cope with that too.
    text.insert(text.rfind("xref\n0"),
        "5 0 obj<</First 6 0 R>>endobj 6 0 obj<</Title(a)/Next 7 0 R/First 6 0 R>>endobj "
        "7 0 obj<</Title(b)/Next 6 0 R/First 5 0 R>>endobj\n");
    open(writeFile("circle.pdf", text));
    // The walk has to end at all, and b, reached only by the Next of a, must not be lost.
    EXPECT_NE(outline().find("b"), std::string::npos);
}

// Entry a names a bookmark, through which it must lead to page 2 (ID 200) at 96. Entry b has an
// address in two halves that are read as one.
TEST_F(Outline, EntriesMayLeadToBookmarksAndAddresses)
{
    PackageBuilder package;
    package.page("").page("");
    package.documentTail = "<ofd:Outlines><ofd:OutlineElem Title=\"a\"><ofd:Actions><ofd:Action "
                           "Event=\"CLICK\">"
                           "<ofd:Goto><ofd:Bookmark Name=\"mark\"/></ofd:Goto></ofd:Action></ofd:Actions>"
                           "</ofd:OutlineElem><ofd:OutlineElem Title=\"b\"><ofd:Actions><ofd:Action "
                           "Event=\"CLICK\"><ofd:URI URI=\"c.html\" Base=\"http://h/\"/></ofd:Action>"
                           "</ofd:Actions></ofd:OutlineElem></ofd:Outlines>"
                           "<ofd:Bookmarks><ofd:Bookmark Name=\"mark\">"
                           "<ofd:Dest Type=\"XYZ\" PageID=\"200\" Left=\"0\" Top=\"25.4\"/></ofd:Bookmark>"
                           "</ofd:Bookmarks>";
    const std::string source = package.file(), pdf = testFolder() + "/marks.pdf";
    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    for (const std::string &file : { source, pdf }) {
        open(file);
        int page = 0, x = 0, y = 0;
        EXPECT_EQ(ops->outline_get_dest(doc, ops->outline_first(doc), &page, &x, &y), KWPW_OK);
        EXPECT_EQ(page, 2) << file;
        EXPECT_EQ(y, 96) << file;
        const char *address = "";
        kwpw_actions *actions = ops->outline_get_actions(doc, ops->outline_next(ops->outline_first(doc)));
        EXPECT_EQ(ops->action_get_uri(actions, &address), KWPW_OK) << file;
        EXPECT_STREQ(address, "http://h/c.html") << file;
        ops->document_release_actions(actions);
    }
    const std::string twice = source + '\0' + source + '\0', joined = testFolder() + "/marks.ofd";
    ASSERT_EQ(
        ops->document_convert_files(joined.c_str(), "ofd", "", twice.data(), int(twice.size())), KWPW_OK);
    open(joined);
    int page = 0, y = 0;
    EXPECT_TRUE(ops->document_find_bookmark(doc, "mark"));
    // Joining the file with itself brings two bookmarks of one name. The second becomes "mark_2",
    // and its page 2 follows the first copy's two pages: 2 + 2 = 4.
    EXPECT_EQ(
        ops->bookmark_get_dest(doc, ops->document_find_bookmark(doc, "mark_2"), &page, nullptr, &y), KWPW_OK);
    EXPECT_EQ(page, 4);
    EXPECT_EQ(y, 96);

    open(source);
    // The bookmark goes with its page, and so does entry a, which led only there; b leads to an
    // address and stays.
    EXPECT_EQ(ops->delete_page(doc, 2), KWPW_OK);
    EXPECT_EQ(outline(), "b") << "the bookmark is gone";
}

TEST_F(Outline, PlacesStandWhereTheirTurnedOrCroppedPageShowsThem)
{
    const auto page = [](const std::string &area) {
        return PackageBuilder::root("Page") + "<ofd:Area>" + area + "</ofd:Area></ofd:Page>";
    };
    const auto entry = [](const std::string &title, const std::string &id) {
        return "<ofd:OutlineElem Title=\"" + title
            + "\"><ofd:Actions><ofd:Action Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"XYZ\" PageID=\"" + id
            + "\" Left=\"35.5\" Top=\"71\"/></ofd:Goto></ofd:Action></ofd:Actions></ofd:OutlineElem>";
    };
    PackageBuilder package;
    package.page("").page("");
    package.part("Doc_0/Pages/Page_0/Content.xml", page("<ofd:PhysicalBox>10 20 100 100</ofd:PhysicalBox>"));
    package.part("Doc_0/Pages/Page_1/Content.xml",
        page("<ofd:PhysicalBox>0 0 100 200</ofd:PhysicalBox><ofd:Rotate>90</ofd:Rotate>"));
    package.documentTail = "<ofd:Outlines>" + entry("a", "100") + entry("b", "200") + "</ofd:Outlines>";
    const std::string source = package.file(), pdf = testFolder() + "/turned.pdf";
    ASSERT_EQ(ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
    for (const std::string &file : { source, pdf }) {
        open(file);
        // Both entries stand at 35.5, 71 mm. Page 1 begins at 10, 20, which leaves 25.5, 51 mm or
        // 96.4, 192.8 pixels, cut to 96, 192. Page 2 is 200 mm high and turned by 90 degrees, so x
        // is 200 - 71 = 129 mm or 487.6 pixels, and y is 35.5 mm or 134.2.
        EXPECT_EQ(outline(), "a>1@96,192 b>2@487,134") << file;
    }
    open(source);
    kwpw_bookmark *mark = nullptr;
    EXPECT_EQ(ops->outline_relocate(doc, ops->outline_first(doc), 2, 300, 200), KWPW_OK);
    EXPECT_EQ(ops->document_add_bookmark(doc, 2, 300, 200, "mark", &mark), KWPW_OK);
    reopen();
    int number = 0, x = 0, y = 0;
    EXPECT_EQ(ops->outline_get_dest(doc, ops->outline_first(doc), &number, &x, &y), KWPW_OK);
    EXPECT_EQ(number, 2);
    // The turn has to be undone for storing: 300, 200 pixels are 79.4, 52.9 mm, so Left is 52.9
    // and Top is 200 - 79.4 = 120.6. The way to millimetres and back may cost a pixel.
    EXPECT_NEAR(x, 300, 1);
    EXPECT_NEAR(y, 200, 1);
    EXPECT_EQ(
        ops->bookmark_get_dest(doc, ops->document_find_bookmark(doc, "mark"), nullptr, &x, &y), KWPW_OK);
    EXPECT_NEAR(x, 300, 1);
    EXPECT_NEAR(y, 200, 1);
}

TEST_F(Outline, RectanglesMoveAsAWhole)
{
    const std::string rectangle = "<ofd:Dest Type=\"FitR\" PageID=\"100\" Left=\"25.4\" Top=\"25.4\" "
                                  "Right=\"76.2\" Bottom=\"50.8\"/>";
    PackageBuilder package;
    package.page("").page("");
    package.documentTail = "<ofd:Outlines><ofd:OutlineElem Title=\"a\"><ofd:Actions><ofd:Action "
                           "Event=\"CLICK\"><ofd:Goto>"
        + rectangle
        + "</ofd:Goto></ofd:Action></ofd:Actions></ofd:OutlineElem></ofd:Outlines>"
          "<ofd:Bookmarks><ofd:Bookmark Name=\"b\">"
        + rectangle + "</ofd:Bookmark></ofd:Bookmarks>";
    open(package.file("rectangles.ofd"));
    // Only the upper left corner is given. The rectangle from 96, 96 to 288, 192 is 192 wide and
    // 96 high, so at 192, 288 it must end at 384, 384.
    EXPECT_EQ(ops->outline_relocate(doc, ops->outline_first(doc), 2, 192, 288), KWPW_OK);
    EXPECT_EQ(ops->bookmark_set_dest(doc, ops->document_find_bookmark(doc, "b"), 2, 192, 288), KWPW_OK);
    reopen();
    int page = 0, rect[4], right = 0, bottom = 0;
    kwpw_actions *actions = ops->outline_get_actions(doc, ops->outline_first(doc));
    EXPECT_EQ(ops->action_get_goto(actions, nullptr, &page, rect, nullptr, nullptr), KWPW_OK);
    ops->document_release_actions(actions);
    EXPECT_EQ(page, 2);
    EXPECT_EQ(std::vector<int>(rect, rect + 4), (std::vector<int>{ 192, 288, 384, 384 }));
    EXPECT_EQ(
        ops->bookmark_get_dest_extent(doc, ops->document_find_bookmark(doc, "b"), nullptr, &right, &bottom),
        KWPW_OK);
    EXPECT_EQ(right, 384);
    EXPECT_EQ(bottom, 384);
}

TEST_F(Outline, BookmarksHaveNamesOfTheirOwn)
{
    PackageBuilder package;
    package.page("").page("");
    package.documentTail = "<ofd:Bookmarks><ofd:Bookmark Name=\"old\"><ofd:Dest Type=\"Fit\" PageID=\"100\"/>"
                           "</ofd:Bookmark><ofd:Bookmark/></ofd:Bookmarks>";
    open(package.file("bookmarks.ofd"));
    // The second Bookmark has neither name nor place and is not counted.
    EXPECT_EQ(ops->document_count_bookmarks(doc), 1);
    kwpw_bookmark *added = nullptr, *again = nullptr;
    ASSERT_EQ(ops->document_add_bookmark(doc, 2, 96, 192, "new", &added), KWPW_OK);
    // An existing name gives back the old bookmark and does not move it: at the end it still
    // stands on page 2.
    EXPECT_EQ(ops->document_add_bookmark(doc, 1, 0, 0, "new", &again), KWPW_OK);
    EXPECT_EQ(added, again);
    EXPECT_EQ(ops->bookmark_rename(doc, added, "old"), KWPW_NAME_EXISTS);
    EXPECT_EQ(ops->bookmark_rename(doc, added, "newer"), KWPW_OK);
    EXPECT_EQ(ops->document_delete_bookmark(doc, ops->document_find_bookmark(doc, "old")), KWPW_OK);
    EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);

    open(copy);
    int page = 0, left = 0, top = 0;
    EXPECT_EQ(ops->document_count_bookmarks(doc), 1);
    EXPECT_EQ(
        ops->bookmark_get_dest(doc, ops->document_find_bookmark(doc, "newer"), &page, &left, &top), KWPW_OK);
    EXPECT_EQ(page, 2);
    EXPECT_EQ(left, 96);
    EXPECT_EQ(top, 192);
}

// The engine makes no such documents, others do.
TEST_F(Outline, BookmarksOfOneNameAreToldApart)
{
    PackageBuilder package;
    package.page("").page("").page("");
    const auto mark = [](const char *page) {
        return std::string("<ofd:Bookmark Name=\"same\"><ofd:Dest Type=\"Fit\" PageID=\"") + page
            + "\"/></ofd:Bookmark>";
    };
    package.documentTail = "<ofd:Bookmarks><ofd:Bookmark Name=\"same\"/>" + mark("100") + mark("200")
        + mark("300") + "</ofd:Bookmarks>";
    open(package.file("same.ofd"));
    // The Bookmark without a place is not counted, so index 0 is on page 1, 1 on page 2 and 2 on
    // page 3. With one name for all, an edit that looked its bookmark up by name could hit the
    // wrong one.
    EXPECT_EQ(ops->bookmark_rename(doc, ops->document_get_bookmark(doc, 1), "other"), KWPW_OK);
    EXPECT_EQ(ops->document_delete_bookmark(doc, ops->document_get_bookmark(doc, 2)), KWPW_OK);
    reopen();
    std::string left;
    for (int i = 0; i < ops->document_count_bookmarks(doc); ++i) {
        int page = 0;
        kwpw_bookmark *bookmark = ops->document_get_bookmark(doc, i);
        char *name = ops->bookmark_get_name(doc, bookmark);
        EXPECT_EQ(ops->bookmark_get_dest(doc, bookmark, &page, nullptr, nullptr), KWPW_OK);
        left += name + std::to_string(page);
        ops->free(name);
    }
    EXPECT_EQ(left, "same1other2");
}
