/*
 * Checks what a document tells about itself: permissions, viewer preferences, title and author,
 * custom data and custom tags. The package tests build a small package in memory, open it and
 * compare what the reader returns or an edit leaves in the XML. Two tests go through the function
 * table on a real file instead: they change it, save and close it, and open it again, so the
 * values compared come from the file and not from memory.
 */
#include "engine/ofd/edit/outline_edit.h"
#include "engine/ofd/edit/custom_tags.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/open_package.h"
#include "tests/engine/pdf_file.h"

#include <gtest/gtest.h>

static PackageBuilder withTail(const std::string &tail)
{
    PackageBuilder package;
    package.page("").documentTail = tail;
    return package;
}

TEST(Permissions, FollowWhatTheDocumentForbids)
{
    // A copies value of -1 means no usable count: it comes out when Copies is missing and also for
    // -2. Zero copies turn printable off even without Printable. An empty Edit still allows
    // editing, while a word that is no boolean, such as yes, forbids it.
    const struct {
        const char *permissions;
        bool edit, printable;
        int copies;
    } cases[] = {
        { "", true, true, -1 },
        { "<ofd:Edit>True</ofd:Edit><ofd:Print Printable=\"true\" Copies=\"3\"/>", true, true, 3 },
        { "<ofd:Edit>yes</ofd:Edit><ofd:Print Printable=\"false\"/>", false, false, -1 },
        { "<ofd:Edit/><ofd:Print Copies=\"0\"/>", true, false, 0 },
        { "<ofd:Edit>0</ofd:Edit><ofd:Print Printable=\"1\"/>", false, true, -1 }, // also xs:boolean
        { "<ofd:Edit>\n  true\n</ofd:Edit><ofd:Annot>\n</ofd:Annot>", true, true, -1 },
        { "<ofd:Print Copies=\"-2\"/>", true, true, -1 },
    };
    for (const auto &each : cases) {
        OpenPackage doc(withTail(std::string("<ofd:Permissions>") + each.permissions + "</ofd:Permissions>"));
        const ofd_permissions read = ofd_get_permissions(doc.ctx, doc);
        EXPECT_EQ(read.edit, each.edit) << each.permissions;
        EXPECT_EQ(read.printable, each.printable) << each.permissions;
        EXPECT_EQ(read.copies, each.copies) << each.permissions;
    }
}

TEST(VPreferences, AreReadAsNumbers)
{
    // UseAttachs gives 6, DocTitle 1 and FitWidth 2. An unknown PageLayout gives 1 and doesn't
    // stop the elements after it from being read. Flags may be words or digits.
    OpenPackage doc(withTail("<ofd:VPreferences><ofd:PageMode>UseAttachs</ofd:PageMode>"
                             "<ofd:PageLayout>Bogus</ofd:PageLayout><ofd:TabDisplay>DocTitle</ofd:TabDisplay>"
                             "<ofd:HideToolbar>false</ofd:HideToolbar><ofd:HideMenubar>0</ofd:HideMenubar>"
                             "<ofd:HideWindowUI>1</ofd:HideWindowUI><ofd:ZoomMode>FitWidth</ofd:ZoomMode>"
                             "<ofd:Zoom>1.5</ofd:Zoom></ofd:VPreferences>"));
    const ofd_vpreferences read = ofd_get_vpreferences(doc.ctx, doc);
    EXPECT_EQ(read.page_mode, 6);
    EXPECT_EQ(read.page_layout, 1);
    EXPECT_EQ(read.tab_display, 1);
    EXPECT_EQ(read.hide_toolbar, 0);
    EXPECT_EQ(read.hide_menubar, 0);
    EXPECT_EQ(read.hide_window_ui, 1);
    EXPECT_EQ(read.zoom_mode, 2);
    EXPECT_EQ(read.zoom, 1.5f);
}

// Through the table, into the file and back.
TEST(DocInfo, SurvivesSaving)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    const std::string path = withTail("").file("docinfo.ofd");
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(path.c_str(), &doc, 0), KWPW_OK);
    EXPECT_EQ(ops->get_author(doc), nullptr);
    EXPECT_EQ(ops->set_title(doc, "合同 <1>"), KWPW_OK);
    EXPECT_EQ(ops->set_keywords(doc, ",a,,b"), KWPW_OK);
    // Author is a field of the information itself: get_author returns this value after reopening,
    // and it isn't among the two custom entries counted there. Setting the same again gives 2.
    EXPECT_EQ(ops->set_custom_data(doc, "Author", "某人"), KWPW_OK);
    EXPECT_EQ(ops->set_custom_data(doc, "Author", "某人"), 2);
    EXPECT_EQ(ops->set_custom_data(doc, "部门", "x"), KWPW_OK);
    EXPECT_EQ(ops->set_custom_data(doc, "CustomDatas", "y"), KWPW_OK);
    EXPECT_EQ(ops->set_perm_print(doc, 1, 5), KWPW_OK);
    EXPECT_EQ(ops->set_perm_edit(doc, 0), KWPW_OK);
    EXPECT_EQ(ops->set_perm_valid_start(doc, "2026-01-01", 1), KWPW_OK);
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);

    ASSERT_EQ(ops->open_document(path.c_str(), &doc, 0), KWPW_OK);
    EXPECT_STREQ(ops->get_title(doc), "合同 <1>");
    EXPECT_STREQ(ops->get_keywords(doc), "a,b");
    EXPECT_STREQ(ops->get_author(doc), "某人");
    EXPECT_EQ(ops->get_custom_data_count(doc), 2);
    const char *value = nullptr;
    EXPECT_EQ(ops->get_custom_data(doc, "部门", &value), KWPW_OK);
    EXPECT_STREQ(value, "x");
    EXPECT_EQ(ops->get_perm_print_count(doc), 5);
    EXPECT_EQ(ops->get_perm_edit(doc), 0);
    char date[30];
    EXPECT_EQ(ops->get_perm_valid_start(doc, date, sizeof date), 10);
    // Dates with slashes or without separators get dashes and two digits, so 2027/1/5 becomes
    // 2027-01-05. A time is kept, and text that is no date is stored as given.
    const struct {
        const char *written, *read;
    } ends[] = { { "2027/1/5", "2027-01-05" }, { "20270105", "2027-01-05" },
        { "2027-01-05T08:00:00", "2027-01-05T08:00:00" }, { "never", "never" } };
    for (const auto &end : ends) {
        EXPECT_EQ(ops->set_perm_valid_end(doc, end.written, 1), KWPW_OK);
        ops->get_perm_valid_end(doc, date, sizeof date);
        EXPECT_STREQ(date, end.read);
    }
    // An empty end takes the start away too: the start that had 10 characters above now has length
    // 0.
    EXPECT_EQ(ops->set_perm_valid_end(doc, "", 1), KWPW_OK);
    EXPECT_EQ(ops->get_perm_valid_start(doc, date, sizeof date), 0);

    // What one document exports another takes.
    char *xml = nullptr;
    int length = 0;
    EXPECT_EQ(ops->export_custom_data(doc, &xml, &length), KWPW_OK);
    // Entry 0 is 部门, the first one set, so deleting it by name right after finds nothing and gives
    // 2. The import brings the count back to 2, because CustomDatas, which is still there, isn't
    // added twice.
    EXPECT_EQ(ops->delete_custom_data_at(doc, 0), KWPW_OK);
    EXPECT_EQ(ops->delete_custom_data(doc, "部门"), 2);
    EXPECT_EQ(ops->import_custom_data(doc, xml, length), KWPW_OK);
    EXPECT_EQ(ops->get_custom_data_count(doc), 2);
    EXPECT_EQ(ops->import_custom_data(doc, "<a Name=\"b\"/>", 13), KWPW_OK);
    EXPECT_EQ(ops->get_custom_data_count(doc), 2);
    EXPECT_NE(ops->import_custom_data(doc, "<a", 2), KWPW_OK);
    ops->free(xml);
    ops->close_document(doc);
    kwpw_unload();
}

// Whoever removes a name has removed it: also from the packet that repeats the information, and from the
// file.
TEST(DocInfo, LeavesNothingOfAnOldNameInAPdfFile)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    const std::string spaces = "xmlns:dc='http://purl.org/dc/elements/1.1/' "
                               "xmlns:pdf='http://ns.adobe.com/pdf/1.3/'";
    // The first packet holds the name as an attribute and as an element, next to a rights entry
    // that has to stay. The second can't be parsed, so nothing in it can be edited singly.
    const std::string packets[] = {
        "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF "
        "xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
        "<rdf:Description rdf:about='' "
            + spaces
            + " pdf:Keywords='Smith'><dc:creator><rdf:Seq><rdf:li>Smith</rdf:li></rdf:Seq></dc:creator>"
              "<dc:rights>ours</dc:rights></rdf:Description></rdf:RDF></x:xmpmeta>",
        "<broken Smith",
    };
    for (const std::string &packet : packets) {
        const PdfFile file({ "1 0 0 rg" }, 50, 50, "/Metadata 9 0 R");
        std::string text = readFile(file.name);
        // Objects 8 and 9 go in front of a cross-reference table that was written without them, so
        // opening relies on the reader finding objects by scanning the file.
        text.insert(text.find("xref\n"),
            "9 0 obj\n<</Type/Metadata/Subtype/XML/Length " + std::to_string(packet.size()) + ">>stream\n"
                + packet + "\nendstream\nendobj\n8 0 obj\n<</Author(Smith)/Keywords(Smith)>>\nendobj\n");
        text.replace(text.find("trailer<<"), 9, "trailer<</Info 8 0 R");
        const std::string path = writeFile("named.pdf", text);
        kwpw_document *doc = nullptr;
        ASSERT_EQ(ops->open_document(path.c_str(), &doc, 0), KWPW_OK);
        EXPECT_EQ(ops->set_author(doc, ""), KWPW_OK);
        EXPECT_EQ(ops->set_keywords(doc, "新"), KWPW_OK);
        EXPECT_EQ(ops->save_document(doc), KWPW_OK);
        ops->close_document(doc);

        const TestContext ctx;
        pdf_document *saved = pdf_open_document(ctx, path.c_str());
        std::string found;
        // Object 0 heads the free list, so the loop starts at 1. Decoded streams are collected
        // too, since a name in a compressed stream would not show in the raw bytes searched below.
        for (int i = 1; i < pdf_count_objects(ctx, saved); ++i) {
            pdf_obj *object = pdf_load_object(ctx, saved, i);
            size_t length = 0;
            char *words = pdf_sprint_obj(ctx, nullptr, 0, &length, object, 1, 0);
            found += words;
            if (pdf_obj_num_is_stream(ctx, saved, i))
                found += textOf(ctx, pdf_load_stream_number(ctx, saved, i));
            fz_free(ctx, words);
            pdf_drop_obj(ctx, object);
        }
        pdf_drop_document(ctx, saved);
        EXPECT_EQ(found.find("Smith"), std::string::npos) << found;
        EXPECT_EQ(readFile(path).find("Smith"), std::string::npos);
        // The second character tells the packets apart: x for the readable one, b for the broken
        // one. Only the readable one can keep its rights entry and take the new keywords.
        EXPECT_EQ(found.find("<pdf:Keywords>新<") == std::string::npos, packet[1] == 'b') << found;
        EXPECT_EQ(found.find("ours") == std::string::npos, packet[1] == 'b');
    }
}

// Joins the tags of an element's children in their order. They are copied into the string before
// the entry that owns the tree is dropped.
static std::string childrenOf(const OpenPackage &doc, const char *path, const char *name)
{
    ofd_entry *entry = ofd_read_entry(doc.ctx, doc, path);
    ofd_xml *parent = kw_xml_find_deep(entry->xml, name, 0);
    std::string names;
    for (ofd_xml *child = fz_xml_down(parent); child; child = fz_xml_next(child))
        names += (names.empty() ? "" : " ") + std::string(fz_xml_tag(child));
    ofd_drop_entry(doc.ctx, entry);
    return names;
}

TEST(NewElements, StandWhereTheSchemaWantsThem)
{
    PackageBuilder package = withTail("<ofd:CustomTags>Tags.xml</ofd:CustomTags><ofd:Own/>");
    package.commonData = "<ofd:TemplatePage ID=\"7\" BaseLoc=\"T.xml\"/>";
    const OpenPackage doc(package);
    // The order of these calls differs from the expected one: Subject is set last but has to stand
    // before DocUsage.
    EXPECT_EQ(ofd_set_doc_info(doc.ctx, doc, "Author", "a"), 0);
    EXPECT_EQ(ofd_set_doc_info(doc.ctx, doc, "DocUsage", "b"), 0);
    EXPECT_EQ(ofd_set_doc_info(doc.ctx, doc, "Subject", "c"), 0);
    EXPECT_EQ(childrenOf(doc, "/OFD.xml", "DocInfo"), "DocID Title Author Subject DocUsage");
    // The bookmark is added first, yet Permissions must come before it and both before the
    // CustomTags already there. The unknown element Own stays last.
    EXPECT_EQ(ofd_add_bookmark(doc.ctx, doc, 100, 0, 0, "b", nullptr), 0);
    EXPECT_EQ(ofd_set_permission(doc.ctx, doc, "Print", true, 1), 0);
    EXPECT_EQ(childrenOf(doc, "/Doc_0/Document.xml", "Document"),
        "CommonData Pages Permissions Bookmarks CustomTags Own");
    // Here too the later PublicRes goes in front, and both stand before the existing TemplatePage.
    EXPECT_EQ(ofd_add_res_file(doc.ctx, doc, "DocumentRes", "/Doc_0/D.xml"), 0);
    EXPECT_EQ(ofd_add_res_file(doc.ctx, doc, "PublicRes", "/Doc_0/P.xml"), 0);
    EXPECT_EQ(childrenOf(doc, "/Doc_0/Document.xml", "CommonData"),
        "MaxUnitID PageArea PublicRes DocumentRes TemplatePage");
}

// One that XML doesn't allow makes all tags unreadable for others.
TEST(CustomTags, HaveNamesThatXmlAllows)
{
    PackageBuilder package = withTail("");
    OpenPackage doc(package);
    // Digits, dashes and dots may follow the first character but not begin a name, and a colon
    // would split off a prefix. The bracket 〔 is U+3014 and allowed; the wide space U+3000 lies
    // just below that range. The last name is half of a surrogate pair, which is no character.
    const std::pair<const char *, bool> names[] = { { "标题", true }, { "a-1.b", true },
        { "文号〔2027〕", true }, { "“标题”", false }, { "一—二", false }, { "①", false },
        { "标\u3000题", false }, { "1a", false }, { "", false }, { "a:b", false },
        { "\xed\xa0\xbd", false } };
    for (const auto &[name, good] : names)
        EXPECT_EQ(ofd_new_customtag(doc.ctx, doc, name, nullptr, OUTLINE_AT_END, nullptr) == 0, good) << name;
}

TEST(CustomTags, AreFoundByTheirObjects)
{
    PackageBuilder package = withTail("<ofd:CustomTags>Tags/CustomTags.xml</ofd:CustomTags>");
    package.part("Doc_0/Tags/CustomTags.xml",
        PackageBuilder::root("CustomTags")
            + "<ofd:CustomTag "
              "TypeId=\"od\"><ofd:FileLoc>Tag.xml</ofd:FileLoc></ofd:CustomTag></ofd:CustomTags>");
    package.part("Doc_0/Tags/Tag.xml",
        PackageBuilder::root("Root")
            + "<ofd:A><ofd:B><ofd:ObjectRef PageRef=\"100\">12</ofd:ObjectRef></ofd:B></ofd:A></ofd:Root>");
    OpenPackage doc(package);
    EXPECT_EQ(ofd_customtag_hash(doc.ctx, doc), 0);
    ASSERT_EQ(doc->tag_index.size(), 1u);
    // The key is the page reference in 5 digits followed by the object id in 10, so 100 and 12
    // give 00100 and 0000000012. The value is the element around the ObjectRef, not the reference
    // itself.
    EXPECT_STREQ(fz_xml_tag(doc->tag_index.at("001000000000012")), "B");
}
