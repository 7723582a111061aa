/*
 * Exercises custom tags through the ops function table: they form a tree of named nodes, and a
 * node can point at an object on a page. The fixture opens a small package before each test. Tests
 * then add or import tags, relate them to a text object, and check the names, text and position
 * that come back. Several tests save or join files and reopen the result, so they check what was
 * written and not only what is in memory. Handles are looked up again after a reopen, because doc
 * then stands for another document.
 */
#include "tests/engine/table_test.h"

namespace {

class Tags : public TableTest {
protected:
    void SetUp() override
    {
        // Page 1 is empty and page 2 holds object 50, so a reference that resolves to the wrong
        // page finds no text. The text is split over two TextCode pieces, to show that a tag
        // returns both joined.
        PackageBuilder package;
        package.page("").page(
            "<ofd:TextObject ID=\"50\" Boundary=\"25.4 50.8 50 9\" Font=\"1\" Size=\"5\">"
            "<ofd:TextCode X=\"0\" Y=\"5\">关于</ofd:TextCode><ofd:TextCode X=\"9\" Y=\"5\">通知"
            "</ofd:TextCode></ofd:TextObject>");
        open(package.file("tags.ofd"));
    }
    // Walks siblings in a loop and children by recursion. Siblings are parted by a blank and
    // children stand in parentheses, so a root "a" with children "b" and "c" followed by "d" gives
    // "a(b c) d". A null tag gives an empty string.
    std::string describe(kwpw_customtag *tag)
    {
        std::string text;
        for (; tag; tag = ops->customtag_next(tag)) {
            text += (text.empty() ? "" : " ") + std::string(ops->customtag_get_name(tag));
            if (kwpw_customtag *child = ops->customtag_first_child(tag))
                text += "(" + describe(child) + ")";
        }
        return text;
    }
    std::string tags() { return describe(ops->customtag_first(doc)); }
    const std::string copy = testFolder() + "/tags-copy.ofd";
};

} // namespace

TEST_F(Tags, NamePiecesOfTheDocument)
{
    kwpw_customtag *head = nullptr, *title = nullptr, *other = nullptr;
    EXPECT_EQ(ops->customtag_first(doc), nullptr);
    // Names serve as XML element names, which can hold neither blanks nor angle brackets.
    EXPECT_EQ(ops->customtag_add(doc, "no <name>", &head), KWPW_FAILED);
    ASSERT_EQ(ops->customtag_add(doc, "公文头", &head), KWPW_OK);
    ASSERT_EQ(ops->customtag_add_down(doc, head, "标题", &title), KWPW_OK);
    // Goes before its sibling, so it becomes the first child of head although it was added later.
    EXPECT_EQ(ops->customtag_add_prev(doc, title, "密级", &other), KWPW_OK);
    EXPECT_EQ(ops->customtag_add_next(doc, head, "公文尾", &other), KWPW_OK);
    EXPECT_EQ(ops->customtag_relate_object(doc, title, 2, 50, 0), KWPW_OK);
    // The title now refers to an object, and such a tag takes no children. The same call under
    // head succeeded above.
    EXPECT_EQ(ops->customtag_add_down(doc, title, "无", &other), KWPW_FAILED);
    EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);

    open(copy);
    EXPECT_EQ(tags(), "公文头(密级 标题) 公文尾");
    char *text = nullptr;
    int length = 0, page = 0, x = 0, y = 0;
    EXPECT_EQ(ops->customtag_get_text_by_name(doc, "标题", &text, &length), KWPW_OK);
    EXPECT_STREQ(text, "关于通知");
    ops->free(text);
    // The title is the second child, behind the one that was put before it.
    title = ops->customtag_next(ops->customtag_first_child(ops->customtag_first(doc)));
    kwpw_highlight *list = nullptr;
    EXPECT_EQ(ops->customtag_get_pos(doc, title, &page, &x, &y, &list), KWPW_OK);
    // The Boundary starts at 25.4 and 50.8 mm, which is 1 and 2 inches, or 96 and 192 at 96 units
    // an inch.
    EXPECT_EQ(std::vector<int>({ page, x, y }), std::vector<int>({ 2, 96, 192 }));
    EXPECT_EQ(ops->highlight_next(list), nullptr);
    ops->highlight_free(list);
    // The head refers to no object itself, and the position of its child is not taken in its
    // place.
    EXPECT_EQ(ops->customtag_get_pos(doc, ops->customtag_first(doc), &page, &x, &y, nullptr), 103);

    // What a mask covers they don't hand out.
    kwpw_page *masked = ops->load_page(doc, 2);
    kwpw_annot *mask = ops->page_create_annot(masked, KWPW_ANNOT_SCREEN_MASK);
    const float white[] = { 1, 1, 1, 1 };
    // The second TextCode starts at 25.4 + 9 = 34.4 mm, which is about 130 units. A mask from 129
    // on therefore covers the second piece and leaves the first one readable.
    EXPECT_EQ(ops->annot_set_rect(mask, 129, 190, 200, 250), KWPW_OK);
    EXPECT_EQ(ops->annot_set_rectangle_path(mask, 129, 190, 200, 250), KWPW_OK);
    EXPECT_EQ(ops->annot_set_fill_color(mask, white, 4), KWPW_OK);
    EXPECT_EQ(ops->annot_notify(mask), KWPW_OK);
    ops->drop_page(masked);
    EXPECT_EQ(ops->customtag_get_text_by_name(doc, "标题", &text, &length), KWPW_OK);
    EXPECT_STREQ(text, "关于");
    ops->free(text);
}

TEST_F(Tags, NameWhatATemplateShows)
{
    // Object 50 exists only in the template, and the page has no content of its own. The tag still
    // names page 1, so the lookup has to go on into the templates of that page.
    PackageBuilder package;
    package.commonData = "<ofd:TemplatePage ID=\"7\" BaseLoc=\"Head.xml\"/>";
    package.page("").part("Doc_0/Pages/Page_0/Content.xml",
        PackageBuilder::root("Page") + "<ofd:Template TemplateID=\"7\"/><ofd:Content/></ofd:Page>");
    package.part("Doc_0/Head.xml",
        PackageBuilder::root("Page")
            + "<ofd:Content><ofd:Layer><ofd:TextObject ID=\"50\" Boundary=\"25.4 50.8 50 9\" Font=\"1\" "
              "Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\">某机关</ofd:TextCode></ofd:TextObject></ofd:Layer>"
              "</ofd:Content></ofd:Page>");
    open(package.file("head.ofd"));
    kwpw_customtag *tag = nullptr;
    ASSERT_EQ(ops->customtag_add(doc, "发文机关", &tag), KWPW_OK);
    EXPECT_EQ(ops->customtag_relate_object(doc, tag, 1, 50, 0), KWPW_OK);
    char *text = nullptr;
    EXPECT_EQ(ops->customtag_get_text(doc, tag, &text), KWPW_OK);
    EXPECT_STREQ(text, "某机关");
    ops->free(text);
    int page = 0, x = 0, y = 0;
    EXPECT_EQ(ops->customtag_get_pos(doc, tag, &page, &x, &y, nullptr), KWPW_OK);
    EXPECT_EQ(std::vector<int>({ page, x, y }), std::vector<int>({ 1, 96, 192 }));
}

TEST_F(Tags, LeaveNothingBehindAndComeFromXml)
{
    kwpw_customtag *tag = nullptr;
    ASSERT_EQ(ops->customtag_add(doc, "a", &tag), KWPW_OK);
    EXPECT_EQ(ops->customtag_remove(doc, tag), KWPW_OK);
    EXPECT_EQ(tags(), "");
    const std::string xml = "<od:x xmlns:od=\"u\"><od:b><od:ObjectRef "
                            "PageRef=\"200\">50</od:ObjectRef></od:b></od:x>";
    // The element is never closed. The failed import must leave no tag, as the next one is
    // expected to yield "b" alone.
    EXPECT_NE(ops->customtag_import_xml(doc, "<x>", 3), KWPW_OK);
    EXPECT_EQ(ops->customtag_import_xml(doc, xml.data(), int(xml.size())), KWPW_OK);
    // The root element of the XML does not become a tag; only what is inside it does.
    EXPECT_EQ(tags(), "b");
    char *out = nullptr;
    int length = 0;
    EXPECT_EQ(ops->customtag_export_xml(doc, &out, &length), KWPW_OK);
    // The export holds the text that the reference leads to, in place of the reference.
    EXPECT_NE(std::string(out).find("<od:b>关于通知</od:b>"), std::string::npos) << out;
    ops->free(out);
}

TEST_F(Tags, MayReferToWhatIsNoPage)
{
    // The page's root element is "Other" instead of "Page". The tags are reached from the document
    // by way of Tags.xml, which names Tag.xml.
    PackageBuilder package;
    package.documentTail = "<ofd:CustomTags>Tags.xml</ofd:CustomTags>";
    package.page("").part("Doc_0/Pages/Page_0/Content.xml",
        PackageBuilder::root("Other")
            + "<ofd:Content><ofd:Layer><ofd:TextObject ID=\"5\"/></ofd:Layer></ofd:Content></ofd:Other>");
    package.part("Doc_0/Tags.xml",
        PackageBuilder::root("CustomTags")
            + "<ofd:CustomTag><ofd:FileLoc>Tag.xml</ofd:FileLoc></ofd:CustomTag></ofd:CustomTags>");
    package.part("Doc_0/Tag.xml",
        "<t:Tag xmlns:t=\"http://h/tags\" xmlns:ofd=\"http://www.ofdspec.org/2016\"><t:A>"
        "<ofd:ObjectRef PageRef=\"100\">5</ofd:ObjectRef></t:A></t:Tag>");
    open(package.file("no-page.ofd"));
    int page = 0, x = 0, y = 0;
    EXPECT_EQ(ops->customtag_get_pos(doc, ops->customtag_first(doc), &page, &x, &y, nullptr), KWPW_OK);
    EXPECT_EQ(page, 1);

    // New references are written as the file has them.
    EXPECT_EQ(ops->customtag_relate_object(doc, ops->customtag_first(doc), 1, 6, 1), KWPW_OK);
    EXPECT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    const TestContext ctx;
    fz_archive *zip = fz_open_zip_archive(ctx, copy.c_str());
    // Read from the saved package itself, since the spelling matters here: the ofd prefix, not the
    // t of the tags around it, and the page's ID 100 instead of its number 1.
    const std::string file = textOf(ctx, fz_read_archive_entry(ctx, zip, "Doc_0/Tag.xml"));
    fz_drop_archive(ctx, zip);
    EXPECT_NE(file.find("<ofd:ObjectRef PageRef=\"100\">6<"), std::string::npos) << file;
}

TEST_F(Tags, ComeAlongWhenFilesAreJoined)
{
    kwpw_customtag *head = nullptr, *title = nullptr, *empty = nullptr;
    ASSERT_EQ(ops->customtag_add(doc, "公文头", &head), KWPW_OK);
    ASSERT_EQ(ops->customtag_add_down(doc, head, "标题", &title), KWPW_OK);
    ASSERT_EQ(ops->customtag_add(doc, "公文尾", &empty), KWPW_OK);
    ASSERT_EQ(ops->customtag_relate_object(doc, title, 2, 50, 0), KWPW_OK);
    ASSERT_EQ(ops->save_document_as(doc, copy.c_str()), KWPW_OK);
    // The list of files is one buffer in which each name ends with a zero byte, so its length has
    // to be passed along.
    const std::string joined = testFolder() + "/tags-joined.ofd", files = copy + '\0' + copy + '\0';
    ASSERT_EQ(
        ops->document_convert_files(joined.c_str(), "ofd", "", files.data(), int(files.size())), KWPW_OK);
    open(joined);
    EXPECT_EQ(tags(), "公文头(标题) 公文头(标题)") << "one without anything to show stays behind";
    // Each copy has two pages with the object on the second, so the references must lead to pages
    // 2 and 4 once the files are joined.
    int number = 2;
    for (kwpw_customtag *tag = ops->customtag_first(doc); tag; tag = ops->customtag_next(tag)) {
        int page = 0, x = 0, y = 0;
        kwpw_highlight *list = nullptr;
        EXPECT_EQ(
            ops->customtag_get_pos(doc, ops->customtag_first_child(tag), &page, &x, &y, &list), KWPW_OK);
        EXPECT_EQ(page, number);
        EXPECT_NEAR(x, 96, 3);
        EXPECT_NEAR(y, 192, 12);
        ops->highlight_free(list);
        number += 2;
    }
    char *text = nullptr;
    int length = 0;
    // Two tags bear this name now, yet the text comes back once and not doubled.
    EXPECT_EQ(ops->customtag_get_text_by_name(doc, "标题", &text, &length), KWPW_OK);
    EXPECT_STREQ(text, "关于通知");
    ops->free(text);
}
