// Links and outline entries lead to the right page wherever pages go, and none leads to a page that is gone.
#include "tests/engine/signed_document.h"

#include "engine/table/kwpw_ops.h"
#include <gtest/gtest.h>

namespace {

std::string link(int id, const std::string &action)
{
    return "<ofd:PathObject ID=\"" + std::to_string(id)
        + "\" Boundary=\"10 10 50 10\"><ofd:Actions><ofd:Action Event=\"CLICK\">" + action
        + "</ofd:Action></ofd:Actions><ofd:AbbreviatedData>M 0 0 L 50 10</ofd:AbbreviatedData>"
          "</ofd:PathObject>";
}

// Page IDs are the page's number times 100, so to(2) names page 200. The links, the outline
// entries and the bookmark in SetUp, which says 400 for page 4, all count on the pages of the
// package having these IDs.
std::string to(int page)
{
    return "<ofd:Goto><ofd:Dest Type=\"XYZ\" PageID=\"" + std::to_string(page * 100)
        + "\" Left=\"0\" Top=\"20\"/></ofd:Goto>";
}

std::string entry(const std::string &title, int page, const std::string &children = {})
{
    return "<ofd:OutlineElem Title=\"" + title + "\"><ofd:Actions><ofd:Action Event=\"CLICK\">" + to(page)
        + "</ofd:Action></ofd:Actions>" + children + "</ofd:OutlineElem>";
}

// Where the page's links lead: "2 3 web ". Those to pages that are gone lead nowhere.
std::string targets(const kwpw_ops *ops, kwpw_page *page)
{
    std::string text;
    kwpw_actions *const actions = ops->page_get_click_actions(page);
    for (kwpw_actions *action = actions; action; action = ops->actions_next(action)) {
        int to = 0;
        const bool leads = ops->action_get_goto(action, nullptr, &to, nullptr, nullptr, nullptr) == KWPW_OK;
        // A link whose page was deleted is still read as one that goes to a page, but its number
        // is 0, and it is left out. An action that goes to no page at all, such as a web address,
        // stays as "web".
        if (!leads || to)
            text += (leads ? std::to_string(to) : "web") + " ";
    }
    ops->document_release_actions(actions);
    return text;
}

// Each test runs on a package and on the PDF document made from it. source is the file to read,
// target a path of the same kind that a test may write. Both runs expect the same text, apart from
// how a bookmark is shown.
class Links : public ::testing::TestWithParam<const char *> {
protected:
    void SetUp() override
    {
        kwpw_load(&ops);
        // Page 1 leads to pages 2 and 3 and to the web, page 3 to page 1 and through the bookmark
        // m to page 4; pages 2 and 4 have no links. The expected texts below follow from this and
        // from the outline: A for page 1 with A1 for page 2 below it, B for 3, C for 4.
        PackageBuilder package;
        package.page(link(10, to(2)) + link(11, to(3)) + link(12, "<ofd:URI URI=\"http://x.org/\"/>"))
            .page("")
            .page(link(13, to(1)) + link(14, "<ofd:Goto><ofd:Bookmark Name=\"m\"/></ofd:Goto>"))
            .page("");
        package.documentTail = "<ofd:Outlines>" + entry("A", 1, entry("A1", 2)) + entry("B", 3)
            + entry("C", 4)
            + "</ofd:Outlines><ofd:Bookmarks><ofd:Bookmark Name=\"m\"><ofd:Dest Type=\"Fit\" "
              "PageID=\"400\"/></ofd:Bookmark></ofd:Bookmarks>";
        source = package.file("linked.ofd");
        if (GetParam() != std::string("ofd")) {
            const std::string pdf = testFolder() + "/linked.pdf";
            ASSERT_EQ(
                ops->document_convert_file(source.c_str(), pdf.c_str(), "", "pdf", 1, nullptr, 0), KWPW_OK);
            source = pdf;
        }
        target = testFolder() + "/target." + GetParam();
    }
    // Writes a blank, the title and the page of each entry, then the children in brackets without
    // their first blank. Heading A for page 1 with A1 for page 2 becomes " A1(A12)", to be read as
    // A leading to 1 and A1 leading to 2.
    std::string entries(kwpw_document *doc, kwpw_outline *item)
    {
        std::string text;
        for (; item; item = ops->outline_next(item)) {
            if (!strcmp(ops->outline_get_title(item), "书签")) // what a PDF document has in place of those
                continue;
            int page = 0, y = 0;
            ops->outline_get_dest(doc, item, &page, nullptr, &y);
            EXPECT_NEAR(y, 75, 2); // 20 mm
            const std::string below = entries(doc, ops->outline_first_child(item));
            text += " " + std::string(ops->outline_get_title(item)) + std::to_string(page)
                + (below.empty() ? "" : "(" + below.substr(1) + ")");
        }
        return text;
    }
    // "1>2" for a link from page 1 to page 2, then the outline.
    std::string describe(const std::string &file)
    {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document(file.c_str(), &doc, 0), KWPW_OK);
        std::string text;
        for (int number = 1; number <= ops->count_pages(doc); ++number) {
            kwpw_page *page = ops->load_page(doc, number);
            kwpw_actions *actions = ops->page_get_click_actions(page);
            for (kwpw_actions *action = actions; action; action = ops->actions_next(action)) {
                int to = 0, area[4];
                const char *bookmark = nullptr;
                const bool leads = ops->action_get_goto(action, nullptr, &to, nullptr, nullptr, &bookmark)
                    == KWPW_OK;
                // The bookmark is asked first, since a link through one is also read as leading to
                // a page: in a package this gives "3>m" and not "3>4".
                text += std::to_string(number) + ">"
                    + (bookmark     ? bookmark
                            : leads ? std::to_string(to)
                                    : "web")
                    + " ";
                // The area is left, top, right and bottom in pixels. Links of the source stand at
                // 10 10 50 10 mm, so the left is 37.8 pixels and the bottom, at 20 mm, is 75.6.
                ops->action_get_rect(action, area);
                EXPECT_NEAR(area[0], 38, 2);
                EXPECT_NEAR(area[3], 76, 2);
            }
            ops->document_release_actions(actions);
            ops->drop_page(page);
        }
        text += "|" + entries(doc, ops->outline_first(doc));
        ops->close_document(doc);
        return text;
    }
    // The bookmark's name stays in a package; a PDF document has its place.
    std::string bookmark(const std::string &place) const
    {
        return GetParam() == std::string("ofd") ? "m" : place;
    }

    kwpw_ops *ops = nullptr;
    std::string source, target;
};
INSTANTIATE_TEST_SUITE_P(
    , Links, ::testing::Values("ofd", "pdf"), [](const auto &kind) { return kind.param; });

} // namespace

TEST_P(Links, ComeWithTheirPages)
{
    EXPECT_EQ(describe(source), "1>2 1>3 1>web 3>1 3>" + bookmark("4") + " | A1(A12) B3 C4");
    for (const char *format : { "pdf", "ofd" }) { // as another document, of the chosen pages
        const std::string made = testFolder() + "/made." + format;
        kwpw_document *doc = nullptr;
        ASSERT_EQ(ops->open_document(source.c_str(), &doc, 0), KWPW_OK);
        if (std::string(format) != GetParam() || GetParam() != std::string("ofd")) {
            // Page 3 becomes page 1 and page 1 becomes page 2, so 3>1 turns into 1>2, and 1>3 into
            // 2>1. The links to pages 2 and 4 go, and so do A1 and C, because these pages were not
            // chosen.
            EXPECT_EQ(ops->document_convert_range(doc, made.c_str(), format, 1, "3,1", 0), KWPW_OK);
            EXPECT_EQ(describe(made), "1>2 2>1 2>web | A2 B1") << format;
        }
        ops->close_document(doc);
        const std::string files = source + '\0' + source + '\0'; // and joined
        ASSERT_EQ(
            ops->document_convert_files(made.c_str(), format, "", files.data(), int(files.size())), KWPW_OK);
        // The second copy is the first with 4 added to each page. In a joined package, too, the
        // link through the bookmark is shown by its page, as 3>4 and 7>8, and not by the name m.
        EXPECT_EQ(describe(made), "1>2 1>3 1>web 3>1 3>4 5>6 5>7 5>web 7>5 7>8 | A1(A12) B3 C4 A5(A16) B7 C8")
            << format;
    }
}

TEST_P(Links, GoWithThePagesThatTheyLedTo)
{
    ASSERT_EQ(ops->split_document(source.c_str(), target.c_str(), "", "1,3"), KWPW_OK);
    EXPECT_EQ(describe(target), "1>2 1>web 2>1 | A1 B2");

    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(source.c_str(), &doc, 0), KWPW_OK);
    ASSERT_TRUE(ops->outline_first(doc));
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    // Starts at the second entry: A has lost its page and stays only as the heading of A1, so it
    // has no place whose height entries() could check. Once the old page 2 is deleted as well, A1
    // and A both go.
    EXPECT_EQ(entries(doc, ops->outline_next(ops->outline_first(doc))), " B2 C3");
    ASSERT_EQ(ops->delete_page(doc, 1), KWPW_OK);
    EXPECT_EQ(entries(doc, ops->outline_first(doc)), " B1 C2") << "a heading without entries goes, too";
    ASSERT_EQ(ops->save_document_as(doc, target.c_str()), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(describe(target), "1>" + bookmark("2") + " | B1 C2");
}

TEST_P(Links, OfAnInsertedFileStandBetweenThoseOfTheDocument)
{
    for (const char *other : { "linked.ofd", "linked.pdf" }) {
        const std::string file = testFolder() + "/" + other;
        kwpw_document *doc = nullptr;
        if (access(file.c_str(), R_OK) != 0)
            continue;
        ASSERT_EQ(ops->open_document(source.c_str(), &doc, 0), KWPW_OK);
        ASSERT_EQ(ops->insert_page_from_file(doc, file.c_str(), "3-4", 3), KWPW_OK);
        ASSERT_EQ(ops->append_ofd(doc, file.c_str(), "1"), KWPW_OK);
        ASSERT_EQ(ops->save_document_as(doc, target.c_str()), KWPW_OK);
        ops->close_document(doc);
        const std::string shown = describe(target);
        EXPECT_EQ(shown.substr(shown.find('|')), "| A1(A12) B3 C4 B5 C6 A7") << other;
        // The inserted pages become 3 and 4, so the old page 3 is now 5 and the link 1>3 reads
        // 1>5. Nothing is compared after "3>", where the bookmark of the inserted page may stand
        // by its name or by its page.
        EXPECT_EQ(shown.find("1>2 1>5 1>web 3>"), 0u) << shown;
        if (GetParam() == std::string("pdf"))
            continue;
        for (const auto &[name, content] : partsOf(target))
            EXPECT_EQ(content.find("<ofd:Actions></ofd:Actions>"), std::string::npos)
                << name << " breaks the schema";
    }
}

TEST_P(Links, FollowTheirPagesWhileTheDocumentIsOpen)
{
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(source.c_str(), &doc, 0), KWPW_OK);
    kwpw_page *first = ops->load_page(doc, 1);
    EXPECT_EQ(targets(ops, first), "2 3 web ");
    ASSERT_EQ(ops->move_page_to(doc, 2, 4), KWPW_OK);
    // The page was loaded before the move and must answer anew. The old pages now stand as 1, 3,
    // 4, 2, so the links to 2 and 3 lead to 4 and 2. A new first page adds one to each, and
    // deleting page 3, the old page 3, removes that link.
    EXPECT_EQ(targets(ops, first), "4 2 web ");
    ops->drop_page(ops->insert_default_page(doc, 1));
    EXPECT_EQ(targets(ops, first), "5 3 web ");
    ASSERT_EQ(ops->delete_page(doc, 3), KWPW_OK);
    EXPECT_EQ(targets(ops, first), "4 web ");
    ops->drop_page(first);
    ops->close_document(doc);
}

TEST_P(Links, AreDrawnChangedAndDeleted)
{
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(source.c_str(), &doc, 0), KWPW_OK);
    kwpw_page *page = ops->load_page(doc, 2);
    kwpw_annot *drawn[2];
    for (int i = 0; i < 2; ++i) {
        drawn[i] = ops->page_create_annot(page, KWPW_ANNOT_LINK);
        EXPECT_EQ(ops->annot_set_rect(drawn[i], 38, 38, 226, 76), KWPW_OK);
        EXPECT_EQ(ops->annot_set_link_action(drawn[i], 1, 3, i ? "4" : "3"), KWPW_OK);
        EXPECT_EQ(ops->annot_notify(drawn[i]), KWPW_OK);
    }
    EXPECT_EQ(targets(ops, page), "3 4 ");
    EXPECT_EQ(ops->page_delete_annot(drawn[0]), KWPW_OK);
    EXPECT_EQ(targets(ops, page), "4 ");
    ASSERT_EQ(ops->move_page_to(doc, 4, 1), KWPW_OK);
    // The link was made for page 4, which has since become page 1. Changing only the rectangle
    // must not write the old number back.
    EXPECT_EQ(ops->annot_set_rect(drawn[1], 38, 40, 226, 76), KWPW_OK); // and nothing else
    EXPECT_EQ(ops->annot_notify(drawn[1]), KWPW_OK);
    EXPECT_EQ(targets(ops, page), "1 ");
    ASSERT_EQ(ops->save_document_as(doc, target.c_str()), KWPW_OK);
    ops->drop_page(page);
    ops->close_document(doc);

    ASSERT_EQ(ops->open_document(target.c_str(), &doc, 0), KWPW_OK);
    page = ops->load_page(doc, 3);
    EXPECT_EQ(targets(ops, page), "1 ");
    kwpw_annot *kept = ops->page_first_annot(page);
    ASSERT_TRUE(kept);
    EXPECT_EQ(ops->page_delete_annot(kept), KWPW_OK);
    EXPECT_EQ(targets(ops, page), "");
    ops->drop_page(page);
    ops->close_document(doc);
}
