/*
 * Builds small OFD packages, moves, copies, deletes, inserts or rotates their pages, and checks
 * both the open document and what saving writes. Pages are told apart by their width, so an order
 * reads as a string such as "2 3 1 4 5". The saved buffer is opened as a second package, which
 * shows what the files hold and not just what memory remembers. The operations count pages from 1,
 * while ofd_load_page counts from 0. An empty string from text() stands for a file that is gone.
 */
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/write/save.h"
#include "engine/ofd/write/page_area.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

// Pages 1 to n with the IDs 100 to 100 * n and the width 10 * n; each has an annotation file.
static PackageBuilder pages(int count)
{
    PackageBuilder package;
    std::string index = PackageBuilder::root("Annotations");
    for (int n = 1; n <= count; ++n) {
        // Digits are appended to the page number: page 2 has the ID 200, its layer 201, its plain
        // annotation 202 and the one with SignRef 92. Tests search for IDs with their quotes, so
        // that none is found inside a longer one.
        const std::string number = std::to_string(n), annots = "Annots/A" + number + ".xml";
        package.page("").part("Doc_0/Pages/Page_" + std::to_string(n - 1) + "/Content.xml",
            PackageBuilder::root("Page") + "<ofd:PageRes>Res.xml</ofd:PageRes><ofd:Area><ofd:PhysicalBox>0 0 "
                + number + "0 50</ofd:PhysicalBox></ofd:Area><ofd:Content><ofd:Layer ID=\"" + number
                + "01\"/></ofd:Content></ofd:Page>");
        package.part("Doc_0/Pages/Page_" + std::to_string(n - 1) + "/Res.xml",
            PackageBuilder::root("Res") + "</ofd:Res>");
        index += "<ofd:Page PageID=\"" + number + "00\"><ofd:FileLoc>" + annots + "</ofd:FileLoc></ofd:Page>";
        package.part("Doc_0/" + annots,
            PackageBuilder::root("PageAnnot") + "<ofd:Annot ID=\"" + number + "02\"/><ofd:Annot ID=\"9"
                + number
                + "\"><ofd:Parameters><ofd:Parameter Name=\"SignRef\">1</ofd:Parameter></ofd:Parameters>"
                  "</ofd:Annot></ofd:PageAnnot>");
    }
    package.part("Doc_0/Annotations.xml", index + "</ofd:Annotations>");
    package.documentTail = "<ofd:Annotations>Annotations.xml</ofd:Annotations>";
    return package;
}

// Names each page by its width in tens: page 3 of pages() stays "3" wherever it moves, and an
// inserted page 90 wide is "9". It also checks that ofd_find_page returns a page whose number
// matches its position, so numbers left stale by an operation fail here.
static std::string widths(fz_context *ctx, ofd_document *doc)
{
    std::string text;
    for (int n = 1; n <= ofd_count_pages(ctx, doc); ++n) {
        ofd_box box;
        ofd_get_page_box(ctx, doc, BOX_PHYSICAL, n, &box);
        EXPECT_EQ(ofd_find_page(doc, n)->number, n);
        text += (n > 1 ? " " : "") + std::to_string(int(box.w) / 10);
    }
    return text;
}

// After every operation the document, and what saving writes of it, show the same pages.
TEST(PageOps, KeepTheOrderInMemoryAndInThePackage)
{
    const ofd_box box = ofd_parse_box("0 0 90 50");
    const struct {
        const char *what;
        int (*run)(fz_context *ctx, ofd_document *doc, const ofd_box &box);
        // 0 is success, and a refused call must leave the order alone. A source page that does not
        // exist gives 6 and a move past the last page gives 2, whereas an insertion at 10 goes to
        // the end.
        int code;
        const char *order;
    } cases[] = {
        { "move 1 to 3",
            [](fz_context *c, ofd_document *d, const ofd_box &) { return ofd_move_page_to(c, d, 1, 3); }, 0,
            "2 3 1 4 5" },
        { "move 5 to 2",
            [](fz_context *c, ofd_document *d, const ofd_box &) { return ofd_move_page_to(c, d, 5, 2); }, 0,
            "1 5 2 3 4" },
        { "move 1 to 6",
            [](fz_context *c, ofd_document *d, const ofd_box &) { return ofd_move_page_to(c, d, 1, 6); }, 2,
            "1 2 3 4 5" },
        { "copy 2 to 1",
            [](fz_context *c, ofd_document *d, const ofd_box &) { return ofd_copy_page_to(c, d, 2, 1); }, 0,
            "2 1 2 3 4 5" },
        { "copy 6 to 1",
            [](fz_context *c, ofd_document *d, const ofd_box &) { return ofd_copy_page_to(c, d, 6, 1); }, 6,
            "1 2 3 4 5" },
        { "delete 2",
            [](fz_context *c, ofd_document *d, const ofd_box &) { return ofd_delete_page(c, d, 2); }, 0,
            "1 3 4 5" },
        { "delete 6",
            [](fz_context *c, ofd_document *d, const ofd_box &) { return ofd_delete_page(c, d, 6); }, 6,
            "1 2 3 4 5" },
        { "insert at 2",
            [](fz_context *c, ofd_document *d, const ofd_box &b) {
                return ofd_insert_empty_page(c, d, 2, b);
            },
            0, "1 9 2 3 4 5" },
        { "insert at 10",
            [](fz_context *c, ofd_document *d, const ofd_box &b) {
                return ofd_insert_empty_page(c, d, 10, b);
            },
            0, "1 2 3 4 5 9" },
    };
    for (const auto &each : cases) {
        OpenPackage doc(pages(5));
        EXPECT_EQ(each.run(doc.ctx, doc, box), each.code) << each.what;
        EXPECT_EQ(widths(doc.ctx, doc), each.order) << each.what;
        OpenPackage saved(textOf(doc.ctx, ofd_write_document_to_buffer(doc.ctx, doc)));
        EXPECT_EQ(widths(saved.ctx, saved), each.order) << each.what;
    }
}

TEST(PageOps, LeaveLoadedPagesWhatTheyAre)
{
    OpenPackage doc(pages(3));
    // These are pages 2 and 3. Moving 3 to 1 gives the order 3 1 2, so deleting page 3 then takes
    // the one held in second.
    ofd_page *second = ofd_load_page(doc.ctx, doc, 1), *third = ofd_load_page(doc.ctx, doc, 2);
    EXPECT_EQ(ofd_move_page_to(doc.ctx, doc, 3, 1), 0);
    EXPECT_EQ(third->fix->number, 1);
    EXPECT_EQ(ofd_delete_page(doc.ctx, doc, 3), 0);
    // A deleted page has the number 0, yet its holder can still ask for its size: 20 mm are 20 *
    // 72 / 25.4 = 56.7 points.
    EXPECT_EQ(second->fix->number, 0);
    EXPECT_NEAR(fz_bound_page(doc.ctx, &second->super).x1, 20 * 72 / 25.4, 0.01);
    // A page that is already open is handed out again, hence three drops for two objects.
    ofd_page *again = ofd_load_page(doc.ctx, doc, 0);
    EXPECT_EQ(again, third);
    fz_drop_page(doc.ctx, &again->super);
    fz_drop_page(doc.ctx, &second->super);
    fz_drop_page(doc.ctx, &third->super);
}

TEST(PageOps, CopyWithOwnIdsResourcesAndAnnotations)
{
    OpenPackage doc(pages(2));
    ASSERT_EQ(ofd_copy_page_to(doc.ctx, doc, 1, 3), 0);
    ofd_page *copy = ofd_load_page(doc.ctx, doc, 2);
    // The copy names the original's resource file instead of getting one of its own. That file
    // must therefore outlive the original page, which the last resource count below checks.
    EXPECT_EQ(copy->resources, std::vector<std::string>{ "/Doc_0/Pages/Page_0/Res.xml" });
    const std::string content = doc.text(copy->fix->path.c_str()),
                      annots = doc.text(copy->annotation_path.c_str());
    EXPECT_EQ(content.find("\"101\""), std::string::npos) << content;
    // The plain annotation is copied under a new ID; the one that carries SignRef is left out.
    EXPECT_NE(annots.find("<ofd:Annot "), std::string::npos) << annots;
    EXPECT_EQ(annots.find("\"102\""), std::string::npos) << annots;
    EXPECT_EQ(annots.find("SignRef"), std::string::npos) << annots;
    EXPECT_NE(doc.text("/Doc_0/Pages/Page_0/Content.xml").find("\"101\""), std::string::npos);
    fz_drop_page(doc.ctx, &copy->super);

    // Its original goes with its own files alone.
    EXPECT_EQ(ofd_delete_page(doc.ctx, doc, 1), 0);
    OpenPackage saved(textOf(doc.ctx, ofd_write_document_to_buffer(doc.ctx, doc)));
    EXPECT_EQ(saved.text("/Doc_0/Pages/Page_0/Content.xml"), "");
    EXPECT_EQ(saved.text("/Doc_0/Annots/A1.xml"), "");
    EXPECT_EQ(widths(saved.ctx, saved), "2 1");
    copy = ofd_load_page(saved.ctx, saved, 1);
    EXPECT_NE(copy->annotation_path, "");
    EXPECT_EQ(copy->resources.size(), 1u);
    fz_drop_page(saved.ctx, &copy->super);
}

TEST(PageOps, DeleteNoContentThatAnotherPageShows)
{
    // Both pages name one content file. Deleting the first may remove its entry but not the file,
    // from which the second still takes its width of 10.
    PackageBuilder package = pages(1);
    package.part("Doc_0/Document.xml",
        PackageBuilder::root("Document")
            + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"1\" BaseLoc=\"Pages/Page_0/Content.xml\"/>"
              "<ofd:Page ID=\"2\" BaseLoc=\"Pages/Page_0/Content.xml\"/></ofd:Pages></ofd:Document>");
    OpenPackage doc(package);
    EXPECT_EQ(ofd_delete_page(doc.ctx, doc, 1), 0);
    EXPECT_EQ(widths(doc.ctx, doc), "1");
}

TEST(PageOps, DeleteWhatTagsReferToOnThePage)
{
    // The two pages have the IDs 100 and 200. The tag file is reached in two steps, through
    // Tags.xml, and just the reference to the deleted page may go from it.
    PackageBuilder package;
    package.documentTail = "<ofd:CustomTags>Tags.xml</ofd:CustomTags>";
    package.page("").page("").part("Doc_0/Tags.xml",
        PackageBuilder::root("CustomTags")
            + "<ofd:CustomTag><ofd:FileLoc>Tag.xml</ofd:FileLoc></ofd:CustomTag></ofd:CustomTags>");
    package.part("Doc_0/Tag.xml",
        PackageBuilder::root("Tag")
            + "<ofd:A><ofd:ObjectRef PageRef=\"100\">5</ofd:ObjectRef><ofd:ObjectRef PageRef=\"200\">6"
              "</ofd:ObjectRef></ofd:A></ofd:Tag>");
    OpenPackage doc(package);
    EXPECT_EQ(ofd_delete_page(doc.ctx, doc, 1), 0);
    const std::string tags = doc.text("/Doc_0/Tag.xml");
    EXPECT_EQ(tags.find("\"100\""), tags.npos) << tags;
    EXPECT_NE(tags.find("\"200\""), tags.npos) << tags;
}

// Also one that nobody has looked at.
TEST(PageOps, ReachAPageHoweverItsFileIsNamed)
{
    // The parts stay where they are while Document.xml names them from the package root, with and
    // without a slash, in another letter case, and relative to itself.
    for (const char *folder : { "Doc_0/Pages", "/Doc_0/Pages", "pages", "Pages" }) {
        PackageParts parts = PackageBuilder().page("").page("").page("").parts();
        std::string &document = parts[1].second;
        // Going on one character further ends the loop even when folder is "Pages" and the
        // replacement changes nothing.
        for (size_t at = 0; (at = document.find("\"Pages/", at)) != std::string::npos; ++at)
            document.replace(at + 1, 5, folder);
        OpenPackage doc(zipOf(parts));
        // Pages 1 2 3 become 1 3 and then 3 1 3; the one that is turned is the original third
        // page, not its copy.
        EXPECT_EQ(ofd_delete_page(doc.ctx, doc, 2), 0) << folder;
        EXPECT_EQ(ofd_copy_page_to(doc.ctx, doc, 2, 1), 0) << folder;
        EXPECT_EQ(ofd_set_page_rotation(doc.ctx, doc, 3, 90), 0) << folder;
        OpenPackage saved(textOf(doc.ctx, ofd_write_document_to_buffer(doc.ctx, doc)));
        EXPECT_EQ(ofd_count_pages(saved.ctx, saved), 3) << folder;
        EXPECT_EQ(saved.text("/Doc_0/Pages/Page_1/Content.xml"), "") << folder << ": it was deleted";
        EXPECT_EQ(ofd_get_page_rotation(saved.ctx, saved, 3), 90) << folder;
    }
}

TEST(PageOps, DeleteWhatOnlyTheDeletedPageHadAndWhereItWasNamed)
{
    // The first page alone uses picture 11, font 21 and drawing 31, which in turn uses font 23.
    // Picture 12 and font 22 are shared with the second page. Picture 14 is listed in Own.xml,
    // which just the first page names. Picture 13 and drawing 32 with its font 24 are used by
    // neither.
    const auto image = [](int id) {
        return "<ofd:ImageObject ID=\"7" + std::to_string(id) + "\" Boundary=\"0 0 9 9\" ResourceID=\""
            + std::to_string(id) + "\"/>";
    };
    const auto media = [](int id) {
        return "<ofd:MultiMedia ID=\"" + std::to_string(id) + "\" Type=\"Image\"><ofd:MediaFile>"
            + std::to_string(id) + ".png</ofd:MediaFile></ofd:MultiMedia>";
    };
    const auto text = [](int font) {
        return "<ofd:TextObject ID=\"7" + std::to_string(font) + "\" Boundary=\"0 0 9 9\" Font=\""
            + std::to_string(font) + "\"><ofd:TextCode X=\"0\" Y=\"5\">x</ofd:TextCode></ofd:TextObject>";
    };
    const auto font = [](int id) {
        return "<ofd:Font ID=\"" + std::to_string(id) + "\" FontName=\"F\"><ofd:FontFile>"
            + std::to_string(id) + ".otf</ofd:FontFile></ofd:Font>";
    };
    PackageBuilder package;
    package.commonData = "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>";
    package.page(image(11) + image(12) + image(31) + text(21) + text(22)).page(image(12) + text(22));
    for (int id = 11; id < 15; ++id)
        package.part("Doc_0/" + std::to_string(id) + ".png", "picture");
    for (int id = 21; id < 25; ++id)
        package.part("Doc_0/" + std::to_string(id) + ".otf", "letters");
    const auto drawing = [&text](int id, int font) {
        return "<ofd:CompositeGraphicUnit ID=\"" + std::to_string(id)
            + "\" Width=\"9\" Height=\"9\"><ofd:Content>" + text(font)
            + "</ofd:Content></ofd:CompositeGraphicUnit>";
    };
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res") + "<ofd:Fonts>" + font(21) + font(22) + font(23) + font(24)
            + "</ofd:Fonts><ofd:MultiMedias>" + media(11) + media(12) + media(13)
            + "</ofd:MultiMedias><ofd:CompositeGraphicUnits>" + drawing(31, 23) + drawing(32, 24)
            + "</ofd:CompositeGraphicUnits></ofd:Res>");
    package.part("Doc_0/Own.xml",
        PackageBuilder::root("Res") + "<ofd:MultiMedias>" + media(14) + "</ofd:MultiMedias></ofd:Res>");
    PackageParts parts = package.parts();
    for (auto &[name, bytes] : parts)
        if (name == "Doc_0/Pages/Page_0/Content.xml")
            bytes.insert(bytes.find("<ofd:Content>"), "<ofd:PageRes>../../Own.xml</ofd:PageRes>");
    const auto entry = [](int page) {
        return "<ofd:OutlineElem Title=\"entry\"><ofd:Actions><ofd:Action "
               "Event=\"CLICK\"><ofd:Goto><ofd:Dest "
               "Type=\"XYZ\" PageID=\""
            + std::to_string(page)
            + "\"/></ofd:Goto></ofd:Action></ofd:Actions>"
              "</ofd:OutlineElem>";
    };
    parts[1].second.insert(parts[1].second.find("</ofd:Document>"),
        "<ofd:Outlines>" + entry(100) + entry(200)
            + "</ofd:Outlines><ofd:Bookmarks><ofd:Bookmark "
              "Name=\"b\"><ofd:Dest Type=\"XYZ\" PageID=\"100\"/></ofd:Bookmark></ofd:Bookmarks>");
    parts[0].second.insert(
        parts[0].second.find("</ofd:DocInfo>"), "<ofd:Cover>Doc_0/cover.png</ofd:Cover>"); // of that page
    parts.emplace_back("Doc_0/cover.png", "picture");
    OpenPackage doc(zipOf(parts));
    ASSERT_EQ(ofd_delete_page(doc.ctx, doc, 1), 0);

    OpenPackage saved(textOf(doc.ctx, ofd_write_document_to_buffer(doc.ctx, doc)));
    const std::string document = saved.text("/Doc_0/Document.xml");
    // The quoted ID stood in the page's entry, an outline entry and the bookmark, so one search
    // covers all three.
    EXPECT_EQ(document.find("\"100\""), std::string::npos) << document;
    // The search includes the attribute name because the second page's own entry also has the ID
    // 200 and would hide a lost outline entry.
    EXPECT_NE(document.find("PageID=\"200\""), std::string::npos) << document;
    EXPECT_EQ(saved.text("/OFD.xml").find("Cover"), std::string::npos);
    EXPECT_EQ(saved.text("/Doc_0/cover.png"), "");
    // 13 and 32 were nobody's before, so nobody knows what they are for.
    for (const char *name : { "/Doc_0/12.png", "/Doc_0/13.png" })
        EXPECT_EQ(saved.text(name), "picture") << name;
    for (const char *name : { "/Doc_0/22.otf", "/Doc_0/24.otf" })
        EXPECT_EQ(saved.text(name), "letters") << name;
    // 23.otf is reached through drawing 31, so deleting has to follow resources that name other
    // resources. 14.png goes with Own.xml although no object on the page draws it.
    for (const char *name :
        { "/Doc_0/11.png", "/Doc_0/14.png", "/Doc_0/Own.xml", "/Doc_0/21.otf", "/Doc_0/23.otf" })
        EXPECT_EQ(saved.text(name), "") << name;
    EXPECT_EQ(saved.text("/Doc_0/Res.xml").find("\"11\""), std::string::npos);
}

TEST(PageOps, GiveEveryNumberOnce)
{
    // The document gives 100 as its highest ID, but the page's resource file already has 500.
    // Counting on from 100 could run into it, so the copy's ID has to lie above what the files
    // really contain.
    PackageBuilder package = pages(1);
    package.part("Doc_0/Document.xml",
        PackageBuilder::root("Document")
            + "<ofd:CommonData><ofd:MaxUnitID>100</ofd:MaxUnitID></ofd:CommonData><ofd:Pages><ofd:Page "
              "ID=\"100\" "
              "BaseLoc=\"Pages/Page_0/Content.xml\"/></ofd:Pages></ofd:Document>");
    package.part("Doc_0/Pages/Page_0/Res.xml",
        PackageBuilder::root("Res")
            + "<ofd:DrawParams><ofd:DrawParam ID=\"500\"/></ofd:DrawParams></ofd:Res>");
    OpenPackage doc(package);
    ASSERT_EQ(ofd_copy_page_to(doc.ctx, doc, 1, 2), 0);
    EXPECT_GT(ofd_find_page(doc, 2)->id, 500);
}
