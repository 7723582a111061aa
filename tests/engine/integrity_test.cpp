/*
 * Checks the list of parts that shows whether an OFD package was altered. The first two tests fill
 * a list from a one-page package and hold it against the open document, where 0 means that they
 * agree and 2 is the answer to an added or a changed part. The edits count before they are saved.
 * The last test asks for the integrity of a document that has no signature.
 */
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/sign/provider.h"
#include "engine/ofd/write/save.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

TEST(Integrity, TheListNamesEveryPartOnceAndShowsAddedOnes)
{
    const TestContext ctx;
    const std::string path = PackageBuilder().page("").file("integrity.ofd");
    ofd_document *doc = ofd_open_document(ctx, path.c_str());
    ofd_xml *root = ofd_new_filelist(ctx);
    ofd_fill_filelist(ctx, doc, root);
    // Filling a second time must replace the first entries: the count stays at 5 and there is one
    // FileList.
    ofd_fill_filelist(ctx, doc, root);
    ofd_xml *files = fz_xml_find_down(root, "FileList");
    EXPECT_EQ(kw_xml_count_children(files), 5); // three parts, the list and its signed value
    EXPECT_EQ(fz_xml_find_next(files, "FileList"), nullptr);
    EXPECT_STREQ(fz_xml_att(fz_xml_down(files), "ID"), "2");
    EXPECT_EQ(ofd_verify_filelist(ctx, doc, root), 0);
    for (ofd_xml *file = fz_xml_down(files); file;
         file = fz_xml_next(file)) // other writers leave the "/" away
        kw_xml_set_attribute(ctx, file, "FileLoc", std::string(fz_xml_att(file, "FileLoc") + 1).c_str());
    EXPECT_EQ(ofd_verify_filelist(ctx, doc, root), 0);

    fz_buffer *added = fz_new_buffer(ctx, 1);
    // Dropping the returned entry gives up only this reference; the part stays in the document, as
    // the next check shows.
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, "/Doc_0/evil.xml", added));
    EXPECT_EQ(ofd_verify_filelist(ctx, doc, root), 2);
    kw_drop_xml_tree(ctx, root);
    fz_drop_document(ctx, &doc->super);
}

TEST(Integrity, TheListTellsAChangedPartFromTheOneThatWasSaved)
{
    const TestContext ctx;
    const std::string path = PackageBuilder().page("").file("digests.ofd");
    ofd_document *doc = ofd_open_document(ctx, path.c_str());
    ofd_xml *root = ofd_new_filelist(ctx);
    // The list is put into the document while still empty. The entry holds this same tree, so what
    // is filled in next is what saving writes.
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, "/OFDEntries.xml", root));
    ofd_fill_filelist(ctx, doc, root);
    ASSERT_EQ(ofd_save_document(ctx, doc), 0);
    fz_drop_document(ctx, &doc->super);

    doc = ofd_open_document(ctx, path.c_str());
    ofd_entry *list = ofd_read_entry_push(ctx, doc, nullptr, "/OFDEntries.xml");
    ASSERT_NE(list, nullptr);
    EXPECT_EQ(ofd_verify_filelist(ctx, doc, list->xml), 0);
    ofd_entry *page = ofd_read_entry_push(ctx, doc, nullptr, "/Doc_0/Pages/Page_0/Content.xml");
    kw_xml_set_attribute(ctx, page->xml, "Changed", "true");
    ofd_set_entry_state(page, ENTRY_CHANGED);
    EXPECT_EQ(ofd_verify_filelist(ctx, doc, list->xml), 2);
    ofd_drop_entry(ctx, page);
    ofd_drop_entry(ctx, list);
    fz_drop_document(ctx, &doc->super);
}

TEST(Integrity, WithoutASignatureNothingIsIntactAndNothingStays)
{
    const TestContext ctx;
    const std::string path = PackageBuilder().page("").file("unsigned.ofd");
    ofd_document *doc = ofd_open_document(ctx, path.c_str());
    ofd_provider none(nullptr);
    EXPECT_EQ(ofd_verify_integrity(ctx, doc, &none), 9);
    EXPECT_NE(ofd_do_integrity(ctx, doc, &none, ""), 0);
    // An integrity run that fails must not leave its list in the document.
    EXPECT_EQ(ofd_read_entry(ctx, doc, "/OFDEntries.xml"), nullptr);
    ofd_xml *root = ofd_new_filelist(ctx);
    ofd_fill_filelist(ctx, doc, root);
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, "/OFDEntries.xml", root));
    // Even a list that fits the document does not pass without a signature.
    EXPECT_NE(ofd_verify_integrity(ctx, doc, &none), 0);
    fz_drop_document(ctx, &doc->super);
}
