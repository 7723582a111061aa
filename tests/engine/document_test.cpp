/*
 * Checks how a package is opened and which of its documents is shown: paths, bodies, versions,
 * page sizes, new documents and missing namespaces. PackageBuilder gives a list of parts, which
 * some tests change before zipOf packs them and OpenPackage opens the result; they count on
 * OFD.xml being first and Document.xml second. Page numbers differ between the functions:
 * ofd_load_page counts from 0, while those for boxes, rotation, deleting and inserting count from
 * 1.
 */
#include "engine/fitz/identifiers.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/namespaces.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/write/save.h"
#include "engine/table/kwpw_ops.h"
#include "engine/ofd/write/page_area.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

// The root helper writes just the opening tag, so its caller has to close the element, as here.
static std::string pagePart(const std::string &content)
{
    return PackageBuilder::root("Page") + content + "</ofd:Page>";
}

TEST(Paths, StayInsideThePackage)
{
    // An absolute path can't climb above the package root, so the leading .. steps of the fourth
    // path vanish. A relative one keeps them, because only the folder it is resolved from can tell
    // where it leads. Backslashes count as slashes.
    const std::pair<const char *, const char *> cleaned[] = {
        { "/Doc_0/Pages/../Res/./a.png", "/Doc_0/Res/a.png" },
        { "a/..", "." },
        { "//Doc_0//a/", "/Doc_0/a" },
        { "/../../etc/passwd", "/etc/passwd" },
        { "..\\a\\b", "../a/b" },
    };
    for (const auto &[path, clean] : cleaned)
        EXPECT_EQ(ofd_clean_path(path), clean) << path;
    // White space around the path is dropped, and the .. step leaves Doc_0, which gives
    // /Doc_1/a.xml. A path that starts with a slash ignores the folder.
    EXPECT_EQ(ofd_resolve_path("/Doc_0/", " ../Doc_1\\a.xml\n"), "/Doc_1/a.xml");
    EXPECT_EQ(ofd_resolve_path("/Doc_0/", "/a.xml"), "/a.xml");
}

// Many programs write these packages; what the reader can find, it must find.
TEST(Open, TakesOddPathsAndMissingParts)
{
    // Each pair names the same two parts in another way. A page's path normally starts at the
    // folder of Document.xml; the last pair starts at the package root, where the usual reading
    // would give /Doc_0/Doc_0/Pages and find nothing.
    const std::pair<const char *, const char *> places[] = {
        { "Doc_0/Document.xml", "Pages/Page_0/Content.xml" },
        { "/Doc_0/Document.xml", "/Doc_0/Pages/Page_0/Content.xml" },
        { "./Doc_0/Document.xml", "./Pages/Page_0/Content.xml" },
        { "Doc_0\\Document.xml", "Pages\\Page_0\\Content.xml" },
        { "doc_0/document.XML", "pages/page_0/content.xml" },
        { "Doc_0/Document.xml", "Doc_0/Pages/Page_0/Content.xml" },
    };
    for (const auto &[root, page] : places) {
        PackageBuilder package;
        package.part("OFD.xml",
            PackageBuilder::root("OFD", " Version=\"1.1\"") + "<ofd:DocBody><ofd:DocRoot> " + root
                + "\n</ofd:DocRoot></ofd:DocBody></ofd:OFD>");
        package.part("Doc_0/Document.xml",
            PackageBuilder::root("Document") + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"7\" BaseLoc=\""
                + page + "\"/><ofd:Page ID=\"8\"/></ofd:Pages></ofd:Document>");
        package.part("Doc_0/Pages/Page_0/Content.xml",
            pagePart("<ofd:Area><ofd:PhysicalBox>0 0 100 50</ofd:PhysicalBox></ofd:Area>"));
        OpenPackage doc(package);
        // Page 8 has no BaseLoc and isn't counted, so 1 is left. The width of 100 below proves
        // that the content was really found, since a page without content still has a box, of a
        // default size.
        ASSERT_EQ(ofd_count_pages(doc.ctx, doc), 1) << root << " " << page;
        ofd_box box;
        EXPECT_EQ(ofd_get_page_box(doc.ctx, doc, BOX_PHYSICAL, 1, &box), 0);
        EXPECT_EQ(box.w, 100) << root << " " << page;
    }
}

TEST(Open, FindsTheRootPartInOtherLetters)
{
    PackageParts parts = PackageBuilder().page("").parts();
    parts[0].first = "ofd.XML";
    OpenPackage doc(zipOf(parts));
    EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 1);
    char *title = get_multi_doc_title(doc.ctx, doc, 0);
    EXPECT_STREQ(title, "Test");
    fz_free(doc.ctx, title);
}

TEST(Open, RefusesWhatIsNoPackage)
{
    // In order: no OFD.xml, a root with neither Version nor document root, a root without a body,
    // and a body that names no document root. OpenPackage reports the failed opening by throwing.
    const PackageParts faults[] = {
        { { "a.txt", "x" } },
        { { "OFD.xml", PackageBuilder::root("OFD") + "<ofd:DocBody/></ofd:OFD>" } },
        { { "OFD.xml", PackageBuilder::root("OFD", " Version=\"1.0\"") + "</ofd:OFD>" } },
        { { "OFD.xml", PackageBuilder::root("OFD", " Version=\"1.0\"") + "<ofd:DocBody/></ofd:OFD>" } },
    };
    for (const PackageParts &parts : faults)
        EXPECT_THROW(OpenPackage doc(zipOf(parts)), std::runtime_error);
}

TEST(Bodies, SwitchWithoutAnythingOfTheOldOne)
{
    PackageBuilder package;
    package.page("").page("").part("Doc_1/Document.xml",
        PackageBuilder::root("Document")
            + "<ofd:CommonData><ofd:TemplatePage ID=\"3\" BaseLoc=\"T.xml\"/></ofd:CommonData>"
              "<ofd:Pages><ofd:Page ID=\"5\" BaseLoc=\"P.xml\"/></ofd:Pages></ofd:Document>");
    PackageParts parts = package.parts();
    const std::string end = "</ofd:OFD>",
                      second = "<ofd:DocBody><ofd:DocRoot>Doc_1/Document.xml</ofd:DocRoot></ofd:DocBody>";
    // The second body goes in twice with the same root, yet the count below is 2: bodies that
    // share a root are listed once.
    parts[0].second.replace(parts[0].second.find(end), end.size(), second + second + end);
    OpenPackage doc(zipOf(parts));
    EXPECT_EQ(ofd_count_doc_bodies(doc), 2);
    // This page of the first body is held across the switches and has to keep its own number and
    // id until it is dropped.
    ofd_page *old = ofd_load_page(doc.ctx, doc, 0);

    // The second round switches to the body that is already active. Its one template must stay
    // one, so a switch has to replace the old list and not add to it.
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(set_active_doc(doc.ctx, doc, 1), 0);
        EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 1);
        EXPECT_EQ(ofd_page_id_from_number(doc, 1), 5);
        EXPECT_EQ(doc->templates.size(), 1u);
    }
    EXPECT_EQ(old->fix->number, 0);
    EXPECT_EQ(old->fix->id, 100);
    fz_drop_page(doc.ctx, &old->super);
    // An index that doesn't exist is answered with 0 and leaves the second body active, still with
    // 1 page.
    EXPECT_EQ(set_active_doc(doc.ctx, doc, 9), 0);
    EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 1);
    EXPECT_EQ(set_active_doc(doc.ctx, doc, 0), 0);
    EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 2);
}

TEST(Bodies, ShowTheirCurrentVersion)
{
    // Version 6 is the default although 7 has a higher index, so the Current mark decides and not
    // the number. TRUE in capitals counts as true.
    PackageBuilder package;
    package.page("").page("");
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"4\" BaseLoc=\"V4.xml\"/>"
                       "<ofd:Version ID=\"2\" Index=\"6\" Current=\"TRUE\" BaseLoc=\"V6.xml\"/>"
                       "<ofd:Version ID=\"3\" Index=\"7\" BaseLoc=\"V7.xml\"/></ofd:Versions>";
    const auto version = [](const std::string &root) {
        return PackageBuilder::root("DocVersion") + "<ofd:DocRoot>" + root
            + "</ofd:DocRoot></ofd:DocVersion>";
    };
    package.part("V4.xml", version("Doc_0/Document.xml"))
        .part("V6.xml", version("Doc_0/Newer.xml"))
        .part("V7.xml", version("V7.xml")) // names itself
        .part("Doc_0/Newer.xml",
            PackageBuilder::root("Document")
                + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"100\" "
                  "BaseLoc=\"Pages/Page_0/Content.xml\"/></ofd:Pages>"
                  "</ofd:Document>");
    OpenPackage doc(package);
    EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 1);
    int *indexes = nullptr;
    ASSERT_EQ(get_doc_versions(doc.ctx, doc, 0, &indexes), 3);
    EXPECT_EQ(indexes[1], 6);
    fz_free(doc.ctx, indexes);
    EXPECT_EQ(get_doc_default_version(doc, 0), 6);

    // Version 4 leads to Document.xml with 2 pages, 6 to Newer.xml with 1. Version 7 names itself
    // as its root, which has to end with 0 pages and not in an endless chain. The version is
    // chosen first, and set_active_doc then makes the body active with it.
    const std::pair<int, int> pages[] = { { 4, 2 }, { 7, 0 }, { 6, 1 } };
    for (const auto &[index, count] : pages) {
        EXPECT_EQ(set_active_version(doc, 0, index), 0);
        EXPECT_EQ(set_active_doc(doc.ctx, doc, 0), 0);
        EXPECT_EQ(ofd_count_pages(doc.ctx, doc), count) << index;
    }
}

TEST(Bodies, ListThePagesOfTheirVersion)
{
    PackageBuilder package;
    package.page("").page("");
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" Current=\"true\" BaseLoc=\"V.xml\"/>"
                       "</ofd:Versions>";
    package.part("V.xml",
        PackageBuilder::root("DocVersion", " ID=\"1\"")
            + "<ofd:FileList><ofd:File ID=\"1\">Doc_0/Document.xml</ofd:File><ofd:File "
              "ID=\"7\">Doc_0/Pages/Page_0/Content.xml</ofd:File><ofd:File "
              "ID=\"8\">Doc_0/Pages/Page_1/Content.xml</ofd:File></ofd:FileList>"
              "<ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocVersion>");
    OpenPackage doc(package);
    // Page 1 goes and a new one comes in at place 2, so it is the second in the list of pages. The
    // file list takes it with ID 9, one above the highest there, 8, and loses the entry of the
    // deleted page.
    ASSERT_EQ(ofd_delete_page(doc.ctx, doc, 1), 0);
    ASSERT_EQ(ofd_insert_empty_page(doc.ctx, doc, 2, { 0, 0, 50, 50 }), 0);
    const std::string list = doc.text("/V.xml");
    const std::string &added = doc->pages[1]->path;
    EXPECT_NE(list.find("<ofd:File ID=\"9\">" + added + "</ofd:File>"), std::string::npos) << list;
    EXPECT_EQ(list.find("Page_0"), std::string::npos) << list;
    EXPECT_NE(list.find("Page_1"), std::string::npos) << list;
}

TEST(Bodies, KeepThePagesOfOlderVersions)
{
    PackageBuilder package;
    package.page("").page("");
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" BaseLoc=\"V1.xml\"/><ofd:Version "
                       "ID=\"2\" Index=\"2\" Current=\"true\" BaseLoc=\"V2.xml\"/></ofd:Versions>";
    const auto version = [](const std::string &root) {
        return PackageBuilder::root("DocVersion")
            + "<ofd:FileList><ofd:File ID=\"1\">Doc_0/Pages/Page_0/Content.xml</ofd:File><ofd:File "
              "ID=\"2\">Doc_0/Pages/Page_1/Content.xml</ofd:File></ofd:FileList><ofd:DocRoot>"
            + root + "</ofd:DocRoot></ofd:DocVersion>";
    };
    package.part("V1.xml", version("Doc_0/Document.xml"))
        .part("V2.xml", version("Doc_0/Newer.xml"))
        .part("Doc_0/Newer.xml",
            PackageBuilder::root("Document")
                + "<ofd:CommonData/><ofd:Pages><ofd:Page ID=\"100\" BaseLoc=\"Pages/Page_0/Content.xml\"/>"
                  "<ofd:Page ID=\"200\" BaseLoc=\"Pages/Page_1/Content.xml\"/></ofd:Pages></ofd:Document>");
    OpenPackage doc(package);
    // The deletion happens in version 2, the current one, and takes the page from that list only.
    // Version 1 still lists the same part, so the part itself has to stay in the package.
    ASSERT_EQ(ofd_delete_page(doc.ctx, doc, 1), 0);
    EXPECT_TRUE(ofd_has_part(doc.ctx, doc, "/Doc_0/Pages/Page_0/Content.xml"));
    EXPECT_EQ(doc.text("/V2.xml").find("Page_0"), std::string::npos);
    EXPECT_NE(doc.text("/V1.xml").find("Page_0"), std::string::npos);
}

TEST(Bodies, ChangesOfOneVersionLeaveTheOthersAsTheyWere)
{
    // When both versions name Document.xml, a change to the current one needs a new document part.
    // With Newer.xml there is one already, but the pages and annotation parts are still shared.
    for (const std::string newer : { "Newer", "Document" }) { // with a list of its pages, or the same one
        PackageBuilder package;
        package.page("").page("");
        package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" BaseLoc=\"V1.xml\"/><ofd:Version "
                           "ID=\"2\" Index=\"2\" Current=\"true\" BaseLoc=\"V2.xml\"/></ofd:Versions>";
        const auto version = [](const std::string &root) {
            return PackageBuilder::root("DocVersion") + "<ofd:DocRoot>/Doc_0/" + root
                + ".xml</ofd:DocRoot></ofd:DocVersion>";
        };
        package.part("V1.xml", version("Document")).part("V2.xml", version(newer));
        package.documentTail = "<ofd:Annotations>Annots/Annotations.xml</ofd:Annotations>";
        package.part("Doc_0/Annots/Annotations.xml",
            PackageBuilder::root("Annotations")
                + "<ofd:Page "
                  "PageID=\"100\"><ofd:FileLoc>Page.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
        package.part("Doc_0/Annots/Page.xml", PackageBuilder::root("PageAnnot") + "</ofd:PageAnnot>");
        const PackageParts parts = package.parts();
        if (newer == "Newer")
            package.part("Doc_0/Newer.xml", parts[1].second);
        OpenPackage doc(package);
        const char *first = "/Doc_0/Pages/Page_0/Content.xml", *second = "/Doc_0/Pages/Page_1/Content.xml";
        const std::vector<std::string> shared = { first, "/Doc_0/Document.xml",
            "/Doc_0/Annots/Annotations.xml", "/Doc_0/Annots/Page.xml" };
        std::vector<std::string> before;
        for (const std::string &part : shared)
            before.push_back(doc.text(part.c_str()));
        ofd_page *shown = ofd_load_page(doc.ctx, doc, 0);
        // Two changes are made in the current version: an annotation on the first page and an
        // attribute in its content. The attribute is set on the bare tree, so the entry is marked
        // as changed separately.
        EXPECT_NE(ofd_create_annot(doc.ctx, shown, KWPW_ANNOT_RECTANGLE), nullptr);
        fz_drop_page(doc.ctx, &shown->super);
        ofd_entry *page = ofd_read_entry_push(doc.ctx, doc, nullptr, first);
        kw_xml_set_attribute(doc.ctx, page->xml, "Changed", "true");
        ofd_set_entry_state(page, ENTRY_CHANGED);
        ofd_drop_entry(doc.ctx, page);
        const OpenPackage saved(textOf(doc.ctx, ofd_write_document_to_buffer(doc.ctx, doc)));
        for (size_t i = 0; i < shared.size(); ++i)
            EXPECT_EQ(saved.text(shared[i].c_str()), before[i]) << newer << shared[i];
        ASSERT_EQ(saved->pages.size(), 2u) << newer;
        // The shared part was just found unchanged, so the changed page must now lie under another
        // path. The second page wasn't touched and keeps its old one.
        EXPECT_NE(saved.text(saved->pages[0]->path.c_str()).find("Changed"), std::string::npos) << newer;
        EXPECT_EQ(saved->pages[1]->path, second) << newer;
        shown = ofd_load_page(saved.ctx, saved, 0);
        EXPECT_EQ(shown->annots.size(), 1u) << newer;
        fz_drop_page(saved.ctx, &shown->super);
    }
}

// Its tab would name the version that was asked for, and show the pages of another one.
TEST(Bodies, DoNotOpenByAVersionThatIsLost)
{
    PackageBuilder package;
    package.page("");
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"4\" BaseLoc=\"V4.xml\"/>"
                       "<ofd:Version ID=\"2\" Index=\"6\" Current=\"1\" "
                       "BaseLoc=\"V6.xml\"/></ofd:Versions>";
    package.part("V6.xml",
        PackageBuilder::root("DocVersion")
            + "<ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocVersion>");
    const std::string path = package.file("versions.ofd");
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    // The package has no part V4.xml, so asking for version 4 has to fail rather than fall back to
    // the current version. Without a query the package opens.
    const std::pair<const char *, bool> names[] = { { "", true }, { "?docIndex=0&docVersion=6", true },
        { "?docIndex=0&docVersion=4", false } };
    for (const auto &[query, opens] : names) {
        kwpw_document *doc = nullptr;
        EXPECT_EQ(ops->open_document((path + query).c_str(), &doc, 0) == KWPW_OK, opens) << query;
        ops->close_document(doc);
    }
}

TEST(Bodies, AreFoundWhereOtherProgramsPutThem)
{
    // The version file says its root from its own folder, and a second body says none.
    PackageBuilder package;
    package.page("").part("Doc_0/V.xml",
        PackageBuilder::root("DocVersion") + "<ofd:DocRoot>Document.xml</ofd:DocRoot></ofd:DocVersion>");
    package.bodyTail = "<ofd:Versions><ofd:Version ID=\"1\" Index=\"1\" Current=\"true\" "
                       "BaseLoc=\"Doc_0/V.xml\"/></ofd:Versions>";
    PackageParts parts = package.parts();
    // The body without a root goes in front of the good one but must not take index 0: the title
    // found there is still that of the good body.
    parts[0].second.insert(
        parts[0].second.find("<ofd:DocBody>"), "<ofd:DocBody><ofd:DocInfo/></ofd:DocBody>");
    OpenPackage doc(zipOf(parts));
    EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 1);
    char *title = get_multi_doc_title(doc.ctx, doc, 0);
    EXPECT_STREQ(title, "Test");
    fz_free(doc.ctx, title);
}

TEST(UnitIds, AreAboveThoseInUse)
{
    // The font with ID 80 is above the stated maximum of 57, so the next id is 81. Without
    // MaxUnitID the next one is 1001, far above the 80 in use.
    const std::pair<const char *, int> cases[] = { { "<ofd:MaxUnitID>57</ofd:MaxUnitID>", 81 },
        { "", 1001 } };
    for (const auto &[common, next] : cases) {
        PackageBuilder package;
        package.part("Doc_0/PublicRes.xml",
            PackageBuilder::root("Res") + "<ofd:Fonts><ofd:Font ID=\"80\"/></ofd:Fonts></ofd:Res>");
        package.part("Doc_0/Document.xml",
            PackageBuilder::root("Document") + "<ofd:CommonData>" + common
                + "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes></ofd:CommonData><ofd:Pages/></ofd:Document>");
        OpenPackage doc(package);
        EXPECT_EQ(ofd_take_unit_id(doc.ctx, doc), next);
    }
}

// x0 y0 x1 y1 of the page as it is shown, in points, for what its Area says.
TEST(PageArea, GivesTheShownSize)
{
    // Sizes that are missing, zero or not finite fall back to 210 by 297. Commas separate as well
    // as spaces, and a turn by 90 swaps width and height. The CropBox is cut to the PhysicalBox:
    // it begins at 10 and is 90 high, but the page ends at 50, which leaves 40.
    const struct {
        const char *area;
        float width, height; // mm
    } cases[] = {
        { "", 210, 297 },
        { "<ofd:Area/>", 210, 297 },
        { "<ofd:Area><ofd:PhysicalBox>0 0 0 0</ofd:PhysicalBox></ofd:Area>", 210, 297 },
        { "<ofd:Area><ofd:PhysicalBox>10,20,100,50</ofd:PhysicalBox></ofd:Area>", 100, 50 },
        { "<ofd:Area><ofd:PhysicalBox>10 20 100 50</ofd:PhysicalBox><ofd:Rotate>90</ofd:Rotate></ofd:Area>",
            50, 100 },
        { "<ofd:Area><ofd:PhysicalBox>0 0 100 50</ofd:PhysicalBox><ofd:CropBox>10 10 30 "
          "90</ofd:CropBox></ofd:Area>",
            30, 40 },
        { "<ofd:Area><ofd:PhysicalBox>nan inf 1e99 5</ofd:PhysicalBox></ofd:Area>", 210, 297 },
    };
    for (const auto &each : cases) {
        OpenPackage doc(
            PackageBuilder().page("").part("Doc_0/Pages/Page_0/Content.xml", pagePart(each.area)));
        ofd_page *page = ofd_load_page(doc.ctx, doc, 0);
        const fz_rect shown = fz_bound_page(doc.ctx, &page->super);
        // The shown page begins at 0 even where its box starts at 10 20. Millimetres become points
        // by 72 / 25.4, so a width of 210 is about 595.28.
        EXPECT_EQ(shown.x0, 0);
        EXPECT_NEAR(shown.x1, each.width * 72 / 25.4, 0.01) << each.area;
        EXPECT_NEAR(shown.y1, each.height * 72 / 25.4, 0.01) << each.area;
        fz_drop_page(doc.ctx, &page->super);
    }
}

TEST(PageArea, IsWrittenAndReadAgain)
{
    OpenPackage doc(PackageBuilder().page("").page(""));
    ofd_page *page = ofd_load_page(doc.ctx, doc, 1);
    const ofd_box box = ofd_parse_box("0 0 100.5 50");
    EXPECT_EQ(ofd_write_page_area(doc.ctx, doc, BOX_PHYSICAL, 2, box), 0);
    EXPECT_EQ(ofd_set_page_rotation(doc.ctx, doc, 2, 90), 0);
    const std::string content = doc.text("/Doc_0/Pages/Page_1/Content.xml");
    EXPECT_NE(content.find("<ofd:PhysicalBox>0 0 100.5 50<"), std::string::npos) << content;
    EXPECT_NE(content.find("<ofd:BleedBox>0 0 210 297<"), std::string::npos) << content;
    EXPECT_NE(content.find("<ofd:Rotate>90.000000<"), std::string::npos) << content;
    // The page was loaded before both edits and has to show them without being loaded again:
    // turned by 90, its width is now the box height of 50 mm, about 141.73 points.
    EXPECT_NEAR(fz_bound_page(doc.ctx, &page->super).x1, 50 * 72 / 25.4, 0.01);
    EXPECT_TRUE(page->content_stale);
    fz_drop_page(doc.ctx, &page->super);

    // Page 0 is accepted and reaches page 1 as well. No content box was written for that page, yet
    // it comes out 30 wide like the new physical one. Page 3 of a document with 2 pages is an
    // error.
    EXPECT_EQ(ofd_write_page_area(doc.ctx, doc, BOX_PHYSICAL, 0, ofd_parse_box("0 0 30 40")), 0);
    ofd_box first;
    EXPECT_EQ(ofd_get_page_box(doc.ctx, doc, BOX_CONTENT, 1, &first), 0);
    EXPECT_EQ(first.w, 30);
    EXPECT_EQ(ofd_write_page_area(doc.ctx, doc, BOX_PHYSICAL, 3, box), int(OFD_ERROR_ARGUMENT));
}

TEST(Page, WithoutContentStillLoads)
{
    PackageParts parts = PackageBuilder().page("").parts();
    parts.pop_back();
    OpenPackage doc(zipOf(parts));
    ofd_page *page = ofd_load_page(doc.ctx, doc, 0);
    ASSERT_NE(page, nullptr);
    EXPECT_NEAR(fz_bound_page(doc.ctx, &page->super).x1, 210 * 72 / 25.4, 0.01);
    fz_drop_page(doc.ctx, &page->super);
    EXPECT_EQ(ofd_load_page(doc.ctx, doc, 1), nullptr);
}

TEST(Page, TakesItsSizeWhenItsContentArrives)
{
    PackageParts parts = PackageBuilder().page("").parts();
    parts.pop_back();
    OpenPackage doc(zipOf(parts));
    doc->progressive = true;
    ofd_box box;
    // Asked before the content is there, the box has the default width of 210. This answer must
    // not be kept, or the 100 of the content that arrives below would never show.
    EXPECT_EQ(ofd_get_page_box(doc.ctx, doc, BOX_PHYSICAL, 1, &box), 0);
    EXPECT_EQ(box.w, 210);
    const std::string late = pagePart("<ofd:Area><ofd:PhysicalBox>0 0 100 50</ofd:PhysicalBox></ofd:Area>");
    ofd_xml *root = kw_parse_xml_tree(
        doc.ctx, reinterpret_cast<const unsigned char *>(late.data()), late.size());
    ofd_drop_entry(
        doc.ctx, ofd_put_xml_entry(doc.ctx, doc, nullptr, "/Doc_0/Pages/Page_0/Content.xml", root));
    EXPECT_EQ(ofd_get_page_box(doc.ctx, doc, BOX_PHYSICAL, 1, &box), 0);
    EXPECT_EQ(box.w, 100);
}

TEST(NewDocument, HasOnePageOfThatSize)
{
    const TestContext ctx;
    // An empty size gives a page 297 mm high. The other is in points: 144 / 72 * 25.4 gives 50.8
    // mm.
    for (const fz_rect size : { fz_make_rect(0, 0, 0, 0), fz_make_rect(0, 0, 72, 144) }) {
        ofd_document *doc = ofd_new_document(ctx, &size);
        ofd_box box;
        ASSERT_EQ(ofd_count_pages(ctx, doc), 1);
        EXPECT_EQ(ofd_get_page_box(ctx, doc, BOX_PHYSICAL, 1, &box), 0);
        EXPECT_NEAR(box.h, size.y1 ? 50.8 : 297, 0.001);
        std::string maker;
        EXPECT_TRUE(ofd_get_doc_info(ctx, doc, "CreatorVersion", &maker));
        EXPECT_EQ(maker, ofd_engine_version);
        fz_drop_document(ctx, &doc->super);
    }
}

TEST(Namespaces, AreRepairedWhereTheyAreMissing)
{
    const std::string ofd = "xmlns:ofd=\"http://www.ofdspec.org/2016\"";
    // Elements without a prefix, bare or in the default namespace, get the ofd prefix. Elements of
    // a foreign namespace and a root outside the OFD namespace are left alone.
    const struct {
        std::string part;
        const char *repaired; // null: stays as it is
    } cases[] = {
        { "<ofd:Page " + ofd + "><ofd:Area/></ofd:Page>", nullptr },
        { "<ofd:Page " + ofd + "><Area><Rotate/></Area></ofd:Page>", "<ofd:Rotate>" },
        { "<Page xmlns=\"http://www.ofdspec.org/2016\"><Area/></Page>", "<ofd:Area>" },
        { "<ofd:Page " + ofd + "><x:Area xmlns:x=\"urn:x\"><x:y/></x:Area></ofd:Page>", nullptr },
        { "<Other><Area/></Other>", nullptr },
    };
    for (const auto &each : cases) {
        OpenPackage doc(PackageBuilder().page("").part("Doc_0/Pages/Page_0/Content.xml", each.part));
        // The first call only looks and gives 7 if something needs repair. The second does the
        // repair and gives 0, or 2 when there was nothing to do. After it the first has to find
        // nothing more.
        EXPECT_EQ(ofd_fixing_xml_namespace_(doc.ctx, doc), each.repaired ? 7 : 0) << each.part;
        EXPECT_EQ(ofd_fix_all_namespaces(doc.ctx, doc), each.repaired ? 0 : 2) << each.part;
        EXPECT_EQ(ofd_fixing_xml_namespace_(doc.ctx, doc), 0) << each.part;
        const std::string text = doc.text("/Doc_0/Pages/Page_0/Content.xml");
        if (each.repaired)
            EXPECT_NE(text.find(each.repaired), std::string::npos) << text;
        else
            EXPECT_EQ(text, each.part); // what is right keeps its bytes
    }
}
