/*
 * Checks zip files on disk, folders and child programs against real files in the test folder. A
 * zip is opened to a handle, read and changed through it, saved and closed, then opened again to
 * see what reached the disk. Unpacking is tried with good and bad entry names, and programs are
 * started from a list of arguments.
 */
#include "engine/fitz/platform.h"
#include "engine/fitz/zip_writer.h"
#include "engine/table/kwpw_functions.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>

namespace {

// Null means that there is no such entry. An empty entry must give a pointer with length 0, or the
// emptied b below would read as missing.
std::string read(kwpw_zip *zip, const char *name)
{
    int length = 0;
    const void *data = kwpw_zip_read_entry(zip, name, &length);
    return data ? std::string(static_cast<const char *>(data), length) : "missing";
}

bool unpacks(fz_context *ctx, const std::string &zip, const std::string &folder)
{
    fz_buffer *bytes = fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(zip.data()), zip.size());
    bool done = true;
    fz_var(done);
    fz_try(ctx) ofd_unzip_to_folder(ctx, bytes, folder.c_str());
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) done = false;
    return done;
}

} // namespace

TEST(ZipFamily, ReadsReplacesAddsAndSavesEntries)
{
    const std::string path = writeFile("any.zip", zipOf({ { "a", "1" }, { "b", "2" } }));
    EXPECT_EQ(kwpw_zip_open(writeFile("no.zip", "text").c_str()), nullptr);
    kwpw_zip *zip = kwpw_zip_open(path.c_str());
    ASSERT_NE(zip, nullptr);
    EXPECT_EQ(kwpw_zip_put_entry(zip, "/a", "changed", 7), KWPW_OK);
    EXPECT_EQ(kwpw_zip_put_entry(zip, "new/c", "3", 1), KWPW_OK);
    EXPECT_EQ(read(zip, "b"), "2");
    EXPECT_EQ(read(zip, "d"), "missing");
    EXPECT_EQ(kwpw_save_zip(zip), KWPW_OK);
    EXPECT_EQ(kwpw_zip_put_entry(zip, "b", "", 0), KWPW_OK);
    // A failed save must leave the handle usable: the next one still writes to the path it was
    // opened from, now with b emptied.
    EXPECT_EQ(kwpw_save_zip_as(zip, (testFolder() + "/nowhere/x.zip").c_str()), 2);
    EXPECT_EQ(kwpw_save_zip(zip), KWPW_OK);
    kwpw_zip_close(zip);

    zip = kwpw_zip_open(path.c_str());
    EXPECT_EQ(read(zip, "a") + "," + read(zip, "b") + "," + read(zip, "/new/c"), "changed,,3");
    kwpw_zip_close(zip);
}

TEST(ZipFamily, NamesThePartsThatFailACheck)
{
    const std::string path = writeFile("check.zip",
        zipOf({ { "OFD.xml", "<?xml version='1.0'?>\n<!-- x --><ofd:OFD/>" }, { "b.XML", "<Page" },
            { "c.xml", "<else/>" }, { "d.txt", "" } }));
    kwpw_zip *zip = kwpw_zip_open(path.c_str());
    std::string seen;
    // Without captures the lambda can serve as a plain function pointer, so its notes travel
    // through user. The root comes without its prefix, or as null for c.xml.
    const auto check = [](const char *, int length, const char *root, const char *entry, void *user) {
        *static_cast<std::string *>(user) += std::string(entry) + "=" + (root ? root : "-") + " ";
        // Any result but 0 puts the entry on the list: b.XML has 5 bytes and c.xml 7, both below
        // 10.
        return length < 10 ? 1 : 0;
    };
    EXPECT_STREQ(kwpw_zip_check_schema(zip, check, &seen), "b.XML;c.xml;");
    EXPECT_EQ(seen, "OFD.xml=OFD b.XML=Page c.xml=- ");
    kwpw_zip_close(zip);
}

TEST(ZipFolders, ArePackedAndUnpackedButNeverBeyondTheTarget)
{
    const TestContext ctx;
    const std::string source = testFolder() + "/pack", target = testFolder() + "/unpack";
    EXPECT_EQ(ofd_make_folder((source + "/sub").c_str()), 0);
    writeFile("pack/a", "1");
    writeFile("pack/sub/中", "22");
    fz_buffer *zip = ofd_zip_directory_to_buffer(ctx, source.c_str());
    // 3 is one more than the two files, so a folder counts, too.
    EXPECT_EQ(ofd_unzip_to_folder(ctx, zip, target.c_str()), 3u);
    EXPECT_EQ(readFile(target + "/sub/中"), "22");
    fz_drop_buffer(ctx, zip);
    // One bad name fails the whole call, although a good entry lies in front. The second name goes
    // down one level and up two, which ends beside the target, and a backslash counts as a
    // separator.
    for (const char *name : { "../evil", "x/../../evil", "..\\evil" })
        EXPECT_FALSE(unpacks(ctx, zipOf({ { "good", "1" }, { name, "2" } }), target)) << name;
    EXPECT_FALSE(std::filesystem::exists(testFolder() + "/evil"));
    EXPECT_EQ(ofd_remove_folder(target.c_str()), 0);
    EXPECT_EQ(ofd_remove_folder(target.c_str()), -1);
}

TEST(Process, RunsWithoutAShellAndNoLongerThanAllowed)
{
    // A shell would split this name at the blank and take c for a second command.
    const std::string file = testFolder() + "/a b;c";
    const char *const touch[] = { "touch", file.c_str(), nullptr },
                      *const code[] = { "sh", "-c", "exit 3", nullptr };
    const char *const slow[] = { "sleep", "10", nullptr }, *const missing[] = { "/no/such/program", nullptr };
    EXPECT_EQ(ofd_run_process(touch, 0), 0);
    EXPECT_TRUE(std::filesystem::exists(file));
    EXPECT_EQ(ofd_run_process(code, 5000000), 3);
    // -1 stands both for a program that outlasts its limit and for one that cannot be started.
    EXPECT_EQ(ofd_run_process(slow, 10), -1);
    EXPECT_EQ(ofd_run_process(missing, 0), -1);
}
