#include "engine/ofd/edit/outline_edit.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

static PackageBuilder withTail(const std::string &tail)
{
    PackageBuilder package;
    package.page("").documentTail = tail;
    return package;
}

TEST(Permissions, FollowWhatTheDocumentForbids)
{
    const struct {
        const char *permissions;
        bool edit, printable;
        int copies;
    } cases[] = {
        { "", true, true, -1 },
        { "<ofd:Edit>True</ofd:Edit><ofd:Print Printable=\"true\" Copies=\"3\"/>", true, true, 3 },
        { "<ofd:Edit>yes</ofd:Edit><ofd:Print Printable=\"false\"/>", false, false, -1 },
        { "<ofd:Edit/><ofd:Print Copies=\"0\"/>", true, false, 0 },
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
    OpenPackage doc(withTail("<ofd:VPreferences><ofd:PageMode>UseAttachs</ofd:PageMode>"
                             "<ofd:PageLayout>Bogus</ofd:PageLayout><ofd:TabDisplay>DocTitle</ofd:TabDisplay>"
                             "<ofd:HideToolbar>false</ofd:HideToolbar><ofd:ZoomMode>FitWidth</ofd:ZoomMode>"
                             "<ofd:Zoom>1.5</ofd:Zoom></ofd:VPreferences>"));
    const ofd_vpreferences read = ofd_get_vpreferences(doc.ctx, doc);
    EXPECT_EQ(read.page_mode, 6);
    EXPECT_EQ(read.page_layout, 1);
    EXPECT_EQ(read.tab_display, 1);
    EXPECT_EQ(read.hide_toolbar, 0);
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
    EXPECT_EQ(ops->set_perm_valid_end(doc, "", 1), KWPW_OK);
    EXPECT_EQ(ops->get_perm_valid_start(doc, date, sizeof date), 0);

    // What one document exports another takes.
    char *xml = nullptr;
    int length = 0;
    EXPECT_EQ(ops->export_custom_data(doc, &xml, &length), KWPW_OK);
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
    EXPECT_EQ(ofd_set_doc_info(doc.ctx, doc, "Author", "a"), 0);
    EXPECT_EQ(ofd_set_doc_info(doc.ctx, doc, "DocUsage", "b"), 0);
    EXPECT_EQ(ofd_set_doc_info(doc.ctx, doc, "Subject", "c"), 0);
    EXPECT_EQ(childrenOf(doc, "/OFD.xml", "DocInfo"), "DocID Title Author Subject DocUsage");
    EXPECT_EQ(ofd_add_bookmark(doc.ctx, doc, 100, 0, 0, "b", nullptr), 0);
    EXPECT_EQ(ofd_set_permission(doc.ctx, doc, "Print", true, 1), 0);
    EXPECT_EQ(childrenOf(doc, "/Doc_0/Document.xml", "Document"),
        "CommonData Pages Permissions Bookmarks CustomTags Own");
    EXPECT_EQ(ofd_add_res_file(doc.ctx, doc, "DocumentRes", "/Doc_0/D.xml"), 0);
    EXPECT_EQ(ofd_add_res_file(doc.ctx, doc, "PublicRes", "/Doc_0/P.xml"), 0);
    EXPECT_EQ(childrenOf(doc, "/Doc_0/Document.xml", "CommonData"),
        "MaxUnitID PageArea PublicRes DocumentRes TemplatePage");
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
    EXPECT_STREQ(fz_xml_tag(doc->tag_index.at("001000000000012")), "B");
}
