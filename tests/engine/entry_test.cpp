/*
 * Reads entries of an OFD package through an open document: when two reads share one object, which
 * parts become an XML tree, and whether bytes come from the archive or from a changed entry. Each
 * test gets a new four-part package from the fixture and must drop the entries it holds before the
 * fixture drops the document.
 */
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

namespace {

class Entry : public testing::Test {
protected:
    Entry()
        : doc(ofd_open_document(ctx,
            PackageBuilder()
                .part("a.xml", "<a><b/></a>")
                .part("Upper.XML", "<a/>")
                .part("broken.xml", "<a>")
                .part("pic", "png")
                .file("entries.ofd")
                .c_str()))
    {
    }
    ~Entry() override { fz_drop_document(ctx, &doc->super); }
    std::string bytes(const char *path) { return textOf(ctx, ofd_read_entry_buffer(ctx, doc, path)); }

    // Stands before doc, because members are built in this order and doc needs the context.
    TestContext ctx;
    ofd_document *doc;
};

} // namespace

TEST_F(Entry, IsReadOnceItIsPushed)
{
    ofd_entry *plain = ofd_read_entry(ctx, doc, "a.xml"), *other = ofd_read_entry(ctx, doc, "/a.xml");
    EXPECT_EQ(plain->path, "/a.xml");
    EXPECT_NE(plain, other);
    ofd_entry *pushed = ofd_read_entry_push(ctx, doc, nullptr, "a.xml");
    ofd_entry *again = ofd_read_entry_push(ctx, doc, nullptr, "/a.xml");
    EXPECT_EQ(pushed, again);
    EXPECT_EQ(std::count(doc->entries.begin(), doc->entries.end(), pushed), 1);
    // Two of the four pointers are equal, yet each call handed out a reference that has to be
    // dropped.
    for (ofd_entry *entry : { plain, other, pushed, again })
        ofd_drop_entry(ctx, entry);
    EXPECT_TRUE(ofd_cache_has_entry(doc, "a.xml"));
}

TEST_F(Entry, HoldsATreeOnlyForSoundXml)
{
    ofd_entry *upper = ofd_read_entry(ctx, doc, "Upper.XML"), *picture = ofd_read_entry(ctx, doc, "pic");
    EXPECT_NE(upper->xml, nullptr);
    EXPECT_NE(picture->bytes, nullptr);
    // A part that exists but does not parse gives null, just like a part that is missing.
    EXPECT_EQ(ofd_read_entry(ctx, doc, "broken.xml"), nullptr);
    EXPECT_EQ(ofd_read_entry(ctx, doc, "missing"), nullptr);
    ofd_drop_entry(ctx, upper);
    ofd_drop_entry(ctx, picture);
}

TEST_F(Entry, GivesTheArchiveBytesUntilItIsChanged)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, "a.xml");
    EXPECT_EQ(bytes("a.xml"), "<a><b/></a>");
    kw_xml_set_attribute(ctx, entry->xml, "c", "1");
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    // Written from the tree now: there is a declaration, and the archive's <b/> has become
    // <b></b>.
    EXPECT_EQ(bytes("a.xml"), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<a c=\"1\"><b></b>\n</a>\n");
    ofd_drop_entry(ctx, entry);

    ofd_delete_entry(ctx, doc, "pic");
    EXPECT_EQ(ofd_read_entry(ctx, doc, "pic"), nullptr);
    EXPECT_EQ(bytes("pic"), "");
    // The archive still holds "png" under this name, so "jpg" can only come from the entry put in.
    fz_buffer *data = fz_new_buffer_from_copied_data(ctx, reinterpret_cast<const unsigned char *>("jpg"), 3);
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, "/pic", data));
    EXPECT_EQ(bytes("pic"), "jpg");
}
