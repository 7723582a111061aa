/*
 * Tests bringing pages from one document into another and rearranging them within one. The first
 * tests call ofd_import_pages on packages whose IDs clash, then follow the references of an
 * imported page to its picture, draw parameters, template, annotations and custom tags. The later
 * ones go through the function table: one runs the same edits on OFD and PDF files and reads the
 * page order from a saved copy, the other checks that a page with broken content is refused.
 */
#include "engine/ofd/edit/import_pages.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/write/save.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/open_package.h"

#include <functional>
#include <gtest/gtest.h>

// A package in which everything that a page can name has the ID that means something else in the other one.
static PackageBuilder sourcePackage()
{
    // Draw parameters 1 and 2 name each other as Relative, so a copy that follows references has
    // to stop at what it has already taken. The picture has a blank in its file name and lies in
    // the folder that BaseLoc names. Font 4 is listed only in the template's own resource part.
    // Annotations and tags are tied to pages by ID, 100 for the first and 200 for the second, and
    // both pages have an object 10, so an object ID alone does not tell which one a tag means.
    PackageBuilder package;
    package.size = "0 0 70 50";
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes><ofd:TemplatePage ID=\"5\" "
                         "BaseLoc=\"Tpls/T.xml\" ZOrder=\"Foreground\"/>";
    package.part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res", " BaseLoc=\"Res\"")
            + "<ofd:DrawParams><ofd:DrawParam ID=\"1\" Relative=\"2\"/><ofd:DrawParam ID=\"2\" "
              "Relative=\"1\" "
              "LineWidth=\"3\"/></ofd:DrawParams><ofd:MultiMedias><ofd:MultiMedia ID=\"3\" Type=\"Image\">"
              "<ofd:MediaFile>a b.png</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias></ofd:Res>");
    package.part("Doc_0/Res/a b.png", "picture of the source");
    package.part("Doc_0/Tpls/T.xml",
        PackageBuilder::root("Page")
            + "<ofd:PageRes>TRes.xml</ofd:PageRes><ofd:Content><ofd:Layer ID=\"6\">"
              "<ofd:TextObject ID=\"8\" Font=\"4\"/></ofd:Layer></ofd:Content></ofd:Page>");
    package.part("Doc_0/Tpls/TRes.xml",
        PackageBuilder::root("Res")
            + "<ofd:Fonts><ofd:Font ID=\"4\" FontName=\"宋体\"/></ofd:Fonts></ofd:Res>");
    package.page("<ofd:PathObject ID=\"10\"/>");
    package.page("<ofd:ImageObject ID=\"10\" ResourceID=\"3\" DrawParam=\"1\"/>");
    package.part("Doc_0/Pages/Page_1/Content.xml",
        PackageBuilder::root("Page")
            + "<ofd:Template TemplateID=\"5\"/><ofd:Content><ofd:Layer ID=\"9\"><ofd:ImageObject ID=\"10\" "
              "ResourceID=\"3\" DrawParam=\"1\"/></ofd:Layer></ofd:Content></ofd:Page>");
    package.part("Doc_0/Annots.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page PageID=\"200\"><ofd:FileLoc>A.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    package.part("Doc_0/A.xml",
        PackageBuilder::root("PageAnnot")
            + "<ofd:Annot ID=\"11\" Type=\"Stamp\"><ofd:Appearance><ofd:ImageObject ID=\"12\" "
              "ResourceID=\"3\"/>"
              "</ofd:Appearance></ofd:Annot></ofd:PageAnnot>");
    package.part("Doc_0/Tags/CustomTags.xml",
        PackageBuilder::root("CustomTags")
            + "<ofd:CustomTag><ofd:FileLoc>Tag.xml</ofd:FileLoc></ofd:CustomTag></ofd:CustomTags>");
    package.part("Doc_0/Tags/Tag.xml",
        PackageBuilder::root("Root")
            + "<ofd:one><ofd:ObjectRef PageRef=\"100\">10</ofd:ObjectRef></ofd:one>"
              "<ofd:two><ofd:ObjectRef PageRef=\"200\">10</ofd:ObjectRef></ofd:two></ofd:Root>");
    package.documentTail = "<ofd:Annotations>Annots.xml</ofd:Annotations><ofd:CustomTags>Tags/CustomTags.xml"
                           "</ofd:CustomTags>";
    return package;
}

TEST(ImportPages, BringAllTheyNeedUnderNewIds)
{
    // The target has a MultiMedia 3 of its own, without a file. An import that kept the ID of the
    // source would leave two entries with the same ID, and the picture could not be told from this
    // one.
    PackageBuilder target;
    target.page("").page("").commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    target.part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res")
            + "<ofd:MultiMedias><ofd:MultiMedia ID=\"3\"/></ofd:MultiMedias></ofd:Res>");
    OpenPackage into(target);
    {
        OpenPackage source(sourcePackage());
        // The three pages become numbers 2, 3 and 4 and the old second page becomes 5. Source page
        // 2 is taken twice, so pages 2 and 4 show the same things but need different page IDs, as
        // checked below.
        ASSERT_EQ(ofd_import_pages(into.ctx, into, source, { 2, 1, 2 }, 2, IMPORT_TAGS), 0);
        // The source has two pages, so 3 is out of range. The count of 5 further down also shows
        // that this call added nothing.
        EXPECT_EQ(ofd_import_pages(into.ctx, into, source, { 3 }, 2, IMPORT_TAGS), int(OFD_ERROR_ARGUMENT));
    }
    // Read again from what saving writes, without the source.
    OpenPackage doc(textOf(into.ctx, ofd_write_document_to_buffer(into.ctx, into)));
    ASSERT_EQ(ofd_count_pages(doc.ctx, doc), 5);
    ofd_box box;
    ofd_get_page_box(doc.ctx, doc, BOX_PHYSICAL, 2, &box);
    EXPECT_EQ(box.w, 70);
    EXPECT_NE(ofd_page_id_from_number(doc, 2), ofd_page_id_from_number(doc, 4));

    // ofd_load_page counts from 0, while the calls with page numbers count from 1: index 1 is page
    // 2, the first copy of source page 2.
    ofd_page *page = ofd_load_page(doc.ctx, doc, 1);
    ofd_entry *content = ofd_read_page_content(doc.ctx, page);
    ofd_xml *image = kw_xml_find_deep(content->xml, "ImageObject", 1);
    // Looks the picture up by the ID it carries now and reads the file from the base of the part
    // that lists it, so the reference, the entry and the copied file must all fit together.
    const ofd_res media = ofd_find_res(doc.ctx, doc, page, "MultiMedias", fz_xml_att(image, "ResourceID"));
    fz_buffer *bytes = ofd_read_res_file(
        doc.ctx, doc, media.base, kw_xml_get_text(fz_xml_find_down(media.element, "MediaFile")));
    EXPECT_EQ(textOf(doc.ctx, bytes), "picture of the source");
    // The picture leads to the copy of draw parameter 1, and its Relative to the copy of 2, the
    // one with LineWidth 3. Both the reference in the page and the one between the resources must
    // have been renumbered alike.
    const ofd_res first = ofd_find_res(doc.ctx, doc, page, "DrawParams", fz_xml_att(image, "DrawParam"));
    const ofd_res second = ofd_find_res(
        doc.ctx, doc, page, "DrawParams", fz_xml_att(first.element, "Relative"));
    EXPECT_STREQ(fz_xml_att(second.element, "LineWidth"), "3");

    // Both copies of source page 2 use the template, yet it is brought in once.
    ASSERT_EQ(doc->templates.size(), 1u);
    EXPECT_TRUE(doc->templates[0].in_front);
    const std::string id = std::to_string(doc->templates[0].id);
    EXPECT_EQ(fz_xml_att(fz_xml_find_down(content->xml, "Template"), "TemplateID"), id);
    const std::string part = doc.text(("/Doc_0/" + doc->templates[0].base_loc).c_str());
    EXPECT_NE(part.find("TextObject"), std::string::npos) << part;
    // The template's text object must name its font by a new ID; the old number would mean nothing
    // certain in this document.
    EXPECT_EQ(part.find("Font=\"4\""), std::string::npos) << part;
    EXPECT_NE(page->annotation_path, "");

    const std::string tags = doc.text("/Doc_0/Tags/Tag_OfficeDoc.xml");
    // The tag must point to the new ID of the page and the new ID of the picture. In the source
    // this was object 10 of page 200.
    const std::string reference = "<od:ObjectRef PageRef=\"" + std::to_string(page->fix->id) + "\">"
        + fz_xml_att(image, "ID") + "<";
    EXPECT_NE(tags.find(reference), std::string::npos) << tags << reference;
    // The picture element belongs to this entry's tree, so the entry is dropped only after the
    // last look at its attributes.
    ofd_drop_entry(doc.ctx, content);
    fz_drop_page(doc.ctx, &page->super);
}

TEST(ImportPages, CombineWithThePagesThatAreThere)
{
    OpenPackage into(PackageBuilder().page("").page("<ofd:PathObject ID=\"10\"/>"));
    OpenPackage source(sourcePackage());
    // Combining starts at page 2: source page 2 is laid onto it, and source page 1 finds no page
    // left and is added as the third. The target's page 2 keeps its ID 200, which is why the tags
    // below still name 200.
    ASSERT_EQ(ofd_import_pages(into.ctx, into, source, { 2, 1 }, 2, IMPORT_COMBINE | IMPORT_TAGS), 0);
    ASSERT_EQ(ofd_count_pages(into.ctx, into), 3);
    ofd_page *page = ofd_load_page(into.ctx, into, 1);
    const std::string content = into.text(page->fix->path.c_str());
    for (const char *part : { "<ofd:PathObject ID=\"10\"", "<ofd:ImageObject", "<ofd:Template " })
        EXPECT_NE(content.find(part), std::string::npos) << content;
    EXPECT_NE(into.text(page->annotation_path.c_str()).find("<ofd:Annot "), std::string::npos);
    EXPECT_NE(into.text("/Doc_0/Tags/Tag_OfficeDoc.xml").find("PageRef=\"200\""), std::string::npos);
    fz_drop_page(into.ctx, &page->super);
}

// 1 to 9 name pages of that width in cm; the order is read back from the saved file.
static std::string orderAfter(
    kwpw_ops *ops, const std::string &path, const std::function<int(kwpw_document *)> &edit)
{
    kwpw_document *doc = nullptr;
    EXPECT_EQ(ops->open_document(path.c_str(), &doc, 0), KWPW_OK);
    EXPECT_EQ(edit(doc), KWPW_OK);
    // The copy goes beside the original, as in edit.ofd.saved.ofd, and keeps the suffix. The file
    // at path stays as it was, so each edit starts from the same order 12345.
    const std::string saved = path + ".saved" + path.substr(path.rfind('.'));
    EXPECT_EQ(ops->save_document_as(doc, saved.c_str()), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(ops->open_document(saved.c_str(), &doc, 0), KWPW_OK);
    std::string order;
    for (int number = 1; number <= ops->count_pages(doc); ++number) {
        float width = 0;
        ops->get_page_physical_size_mm(doc, number, nullptr, nullptr, &width, nullptr);
        // The half rounds to the nearest centimetre: a page read back as 39.99 mm gives 4, where
        // plain cutting would give 3.
        order += std::to_string(int(width / 10 + 0.5f));
    }
    ops->close_document(doc);
    return order;
}

TEST(PagesEdit, MoveCopyAndInsertThroughTheTable)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    // The same steps on both kinds of documents.
    for (const int type : { 0, 1 }) {
        const std::string suffix = type ? ".pdf" : ".ofd", path = testFolder() + "/edit" + suffix,
                          other = testFolder() + "/other" + suffix;
        for (const int width : { 50, 80 }) {
            kwpw_document *doc = nullptr;
            ASSERT_EQ(ops->create_document(&doc, type, 0, 0, width, 100), KWPW_OK);
            if (width == 50) {
                // The document starts with the page 50 mm wide. Inserting 40, 30, 20 and 10 at the
                // front, one after another, gives the order 12345.
                for (int number = 4; number > 0; --number)
                    ops->drop_page(ops->insert_page(doc, 1, 0, 0, float(number * 10), 100));
            }
            ASSERT_EQ(ops->save_document_as(doc, (width == 50 ? path : other).c_str()), KWPW_OK);
            ops->close_document(doc);
        }
        const auto order = [&](const std::function<int(kwpw_document *)> &edit) {
            return orderAfter(ops, path, edit);
        };
        // The target is the place in the finished order: page 1 ends up third.
        EXPECT_EQ(order([&](kwpw_document *doc) { return ops->move_page_to(doc, 1, 3); }), "23145");
        EXPECT_EQ(order([&](kwpw_document *doc) { return ops->copy_pages_to(doc, "2,3", 1); }), "2312345");
        // The copies stand together from place 3 on, in the order of the list, and the old page 3
        // moves behind them: 12, then 15, then 345.
        EXPECT_EQ(order([&](kwpw_document *doc) { return ops->copy_pages_to(doc, "1,5", 3); }), "1215345");
        // Without a list of pages the whole file comes in, here the single page 8.
        EXPECT_EQ(order([&](kwpw_document *doc) {
            return ops->insert_page_from_file(doc, other.c_str(), nullptr, 2);
        }),
            "182345");
        EXPECT_EQ(
            order([&](kwpw_document *doc) { return ops->append_ofd(doc, other.c_str(), "1"); }), "123458");
        kwpw_document *doc = nullptr;
        ASSERT_EQ(ops->open_document(path.c_str(), &doc, 0), KWPW_OK);
        // Neither a file that does not exist nor a page number past the end may alter the
        // document, so five pages must remain.
        EXPECT_EQ(ops->insert_page_from_file(doc, "/nowhere", nullptr, 1), KWPW_FAILED);
        EXPECT_EQ(ops->move_page_to(doc, 6, 1), KWPW_FAILED);
        EXPECT_EQ(ops->count_pages(doc), 5);
        ops->close_document(doc);
    }
    kwpw_unload();
}

// A blank page in its place would pass for what stood there.
TEST(ImportPages, RefusesAPageThatCannotBeRead)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    PackageBuilder source, target;
    // The content of the second page breaks off in the middle of its XML.
    source.page("").page("").part("Doc_0/Pages/Page_1/Content.xml", "<ofd:Page><ofd:Content>");
    target.page("");
    const std::string from = source.file("unreadable.ofd");
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(target.file("whole.ofd").c_str(), &doc, 0), KWPW_OK);
    // Without a list both pages are wanted, and the broken one makes the whole call fail, so the
    // readable first page is not left behind either. Asked for alone, that page comes in.
    EXPECT_NE(ops->insert_page_from_file(doc, from.c_str(), nullptr, 1), KWPW_OK);
    EXPECT_EQ(ops->count_pages(doc), 1);
    EXPECT_EQ(ops->insert_page_from_file(doc, from.c_str(), "1", 1), KWPW_OK);
    EXPECT_EQ(ops->count_pages(doc), 2);
    ops->close_document(doc);
    kwpw_unload();
}
