/*
 * Saves OFD packages and looks at the files from outside: opens them afresh, compares bytes and
 * rights, and runs unzip on them. SavePackage builds a small package in the test folder; edit()
 * puts an attribute on Document.xml and savedMark() reads it from the file, which shows whose
 * state a file holds. A document stays open across its saves and goes on reading afterwards, so
 * edit and save can be repeated before close(). Several tests disturb a save on purpose, by a full
 * disk, a killed process, another writer or another user.
 */
#include "engine/fitz/zip_reader.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/write/save.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/package_builder.h"

#include <csignal>
#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>

namespace {

const std::string picture = "\x89PNG not compressible";

// A folder on a disk of 32 KB; without the right to mount one, a limit on the size of files.
class SmallDisk {
public:
    // Has to be made before the files it shall hold, because a mount hides what the folder had
    // before.
    explicit SmallDisk(const std::string &folder)
        : path(folder)
        , mounted(mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=32k") == 0)
    {
        getrlimit(RLIMIT_FSIZE, &old);
        // Only the soft limit is lowered, so grow() can raise it again without special rights. It
        // holds for every file the process writes, not just for this folder.
        const rlimit small = { 32768, old.rlim_max };
        // Writing beyond the limit raises SIGXFSZ, which by default ends the process; ignored, it
        // lets the write fail with an error instead.
        handler = signal(SIGXFSZ, SIG_IGN);
        if (!mounted)
            setrlimit(RLIMIT_FSIZE, &small);
    }
    void grow() const
    {
        if (mounted)
            EXPECT_EQ(mount("tmpfs", path.c_str(), "tmpfs", MS_REMOUNT, "size=10m"), 0);
        else
            setrlimit(RLIMIT_FSIZE, &old);
    }
    ~SmallDisk()
    {
        // Detaching works even while a file on the disk is still open, when a plain unmount would
        // fail as busy.
        if (mounted)
            umount2(path.c_str(), MNT_DETACH);
        setrlimit(RLIMIT_FSIZE, &old);
        signal(SIGXFSZ, handler);
    }
    SmallDisk(const SmallDisk &) = delete;
    SmallDisk &operator=(const SmallDisk &) = delete;

private:
    std::string path;
    bool mounted;
    rlimit old;
    sighandler_t handler;
};

class SavePackage : public testing::Test {
protected:
    std::string package(const std::string &name)
    {
        // Six parts: OFD.xml, Document.xml, two pages, and a.png and old.txt, to which no XML
        // refers.
        PackageBuilder builder;
        return builder.page("")
            .page("")
            .part("Doc_0/Res/a.png", picture)
            .part("Doc_0/old.txt", "old")
            .file(name);
    }
    ofd_document *open(const std::string &path)
    {
        ofd_document *doc = nullptr;
        // fz_try uses setjmp, so without fz_var the value of a local changed inside it is not
        // certain after an error.
        fz_var(doc);
        fz_try(ctx) doc = ofd_open_document(ctx, path.c_str());
        fz_catch(ctx) doc = nullptr;
        return doc;
    }
    void close(ofd_document *doc) { fz_drop_document(ctx, &doc->super); }
    // Sets an attribute of Document.xml.
    void edit(ofd_document *doc, const char *value)
    {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, "/Doc_0/Document.xml");
        kw_xml_set_attribute(ctx, entry->xml, "Mark", value);
        // Without this state the save copies the entry as it was; the first test relies on that
        // for a page it only reads.
        ofd_set_entry_state(entry, ENTRY_CHANGED);
        ofd_drop_entry(ctx, entry);
    }
    std::string mark(ofd_document *doc)
    {
        ofd_entry *entry = ofd_read_entry(ctx, doc, "/Doc_0/Document.xml");
        const char *value = entry ? fz_xml_att(entry->xml, "Mark") : nullptr;
        // A missing entry and a missing attribute both give an empty string. The text is copied
        // while the entry still holds its XML.
        const std::string text = value ? value : "";
        ofd_drop_entry(ctx, entry);
        return text;
    }
    std::string savedMark(const std::string &path)
    {
        ofd_document *doc = open(path);
        const std::string text = doc ? mark(doc) : "cannot be opened";
        if (doc)
            close(doc);
        return text;
    }
    std::string part(ofd_document *doc, const char *path)
    {
        return textOf(ctx, ofd_read_entry_buffer(ctx, doc, path));
    }
    std::string rawPart(const std::string &path, const char *name)
    {
        // Gives the bytes as they lie in the file, still packed, so that a comparison shows
        // whether a save has changed how a part is stored.
        fz_archive *archive = ofd_open_zip_archive(ctx, path.c_str());
        const ofd_zip_entry *entry = ofd_find_archive_entry(archive, name);
        int method = 0;
        const std::string raw = entry
            ? textOf(ctx, ofd_read_zip_entry_raw(ctx, archive, entry, &method)) + char('0' + method)
            : "missing";
        fz_drop_archive(ctx, archive);
        return raw;
    }
    std::vector<std::string> filesIn(const std::string &folder)
    {
        std::vector<std::string> names;
        for (const auto &file : std::filesystem::directory_iterator(folder))
            names.push_back(file.path().filename());
        return names;
    }

    TestContext ctx;
};

} // namespace

TEST_F(SavePackage, WritesWhatChangedAndCopiesTheRest)
{
    const std::string path = package("save.ofd");
    const std::string page = rawPart(path, "Doc_0/Pages/Page_0/Content.xml");
    ofd_document *doc = open(path);
    edit(doc, "1");
    ofd_drop_entry(ctx, ofd_read_entry_push(ctx, doc, nullptr, "/Doc_0/Pages/Page_0/Content.xml"));
    ofd_delete_entry(ctx, doc, "/Doc_0/old.txt");
    fz_buffer *added = fz_new_buffer_from_copied_data(ctx, reinterpret_cast<const unsigned char *>("new"), 3);
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, "/Doc_0/图.txt", added));
    const std::string digested = part(doc, "/Doc_0/Document.xml");
    ASSERT_EQ(ofd_save_document(ctx, doc), 0);

    const std::string bytes = readFile(path);
    // The zip's end record closes with its comment, here the length 4 in two bytes and then KWPW.
    // The 6 is given because of the zero byte inside.
    EXPECT_EQ(bytes.substr(bytes.size() - 6), std::string("\4\0KWPW", 6));
    EXPECT_EQ(rawPart(path, "Doc_0/Pages/Page_0/Content.xml"), page);
    EXPECT_EQ(rawPart(path, "Doc_0/old.txt"), "missing");
    // The document goes on working: it reads what was written, and saves again.
    EXPECT_EQ(part(doc, "/Doc_0/Document.xml"), digested);
    EXPECT_EQ(part(doc, "/Doc_0/图.txt"), "new");
    EXPECT_EQ(part(doc, "/Doc_0/Res/a.png"), picture);
    edit(doc, "2");
    ASSERT_EQ(ofd_save_document(ctx, doc), 0);
    close(doc);
    EXPECT_EQ(savedMark(path), "2");
    EXPECT_EQ(system(("unzip -tqq " + path).c_str()), 0);
}

// Parts that follow each other in the old file are copied at once.
TEST_F(SavePackage, CopiesNeighboursWhateverChangesBetweenThem)
{
    PackageBuilder builder;
    // Part i is 5000 * i times one letter, from nothing at 0 up to 295000 bytes at 59, so a copy
    // cut at the wrong place shows as a wrong length or letter.
    for (int i = 0; i < 60; ++i)
        builder.page("").part(
            "Doc_0/Res/" + std::to_string(i), std::string(size_t(5000 * i), char('a' + i % 26)));
    const std::string path = builder.file("neighbours.ofd");
    ofd_document *doc = open(path);
    edit(doc, "1");
    ASSERT_EQ(ofd_save_document(ctx, doc), 0); // from here on the file is one of ours
    // Each round takes one more part away and replaces 30 again, so the stretches that can be
    // copied in one go differ from round to round.
    for (const char *gone : { "/Doc_0/Res/7", "/Doc_0/Res/8", "/Doc_0/Res/59" }) {
        ofd_delete_entry(ctx, doc, gone);
        fz_buffer *changed = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>("new"), 3);
        ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, "/Doc_0/Res/30", changed));
        edit(doc, gone);
        ASSERT_EQ(ofd_save_document(ctx, doc), 0);
        EXPECT_EQ(system(("unzip -tqq " + path).c_str()), 0);
        for (int i : { 0, 6, 9, 29, 30, 31, 58 })
            EXPECT_EQ(part(doc, ("/Doc_0/Res/" + std::to_string(i)).c_str()),
                i == 30 ? "new" : std::string(size_t(5000 * i), char('a' + i % 26)));
    }
    close(doc);
    EXPECT_EQ(savedMark(path), "/Doc_0/Res/59");
}

// Strict readers compare the name in the directory with the one before the part's bytes.
static int refusedByOthers(const std::string &path)
{
    const char *const test = "python3 -c 'import sys, zipfile; zipfile.ZipFile(sys.argv[1]).testzip()' ";
    // The bitwise or runs both commands even if the first fails, and gives 0 only if both end with
    // 0.
    return system((test + path).c_str()) | system(("unzip -tqq " + path).c_str());
}

TEST_F(SavePackage, MendsNamesWithBackslashes)
{
    const std::string path = package("backslash.ofd");
    ofd_document *doc = open(path);
    edit(doc, "1");
    ASSERT_EQ(ofd_save_document(ctx, doc), 0); // from here on the file is one of ours
    close(doc);
    std::string bytes = readFile(path);
    // The name stands before the part and again in the directory. Indexes 5 and 9 are its two
    // slashes; the length stays the same, so the offsets in the file still hold.
    for (size_t at = 0; (at = bytes.find("Doc_0/Res/a.png", at)) != std::string::npos; ++at)
        bytes[at + 5] = bytes[at + 9] = '\\';
    writeFile("backslash.ofd", bytes);
    doc = open(path);
    EXPECT_EQ(part(doc, "/Doc_0/Res/a.png"), picture);
    edit(doc, "2");
    ASSERT_EQ(ofd_save_document(ctx, doc), 0);
    close(doc);
    EXPECT_EQ(refusedByOthers(path), 0);
}

TEST_F(SavePackage, CountsMoreThan65535Parts)
{
    const std::string path = testFolder() + "/many.zip";
    fz_output *out = fz_new_output_with_path(ctx, path.c_str(), 0);
    ofd_zip_writer *zip = ofd_new_zip_writer(ctx, out);
    fz_buffer *empty = fz_new_buffer(ctx, 1);
    // The classic directory has 16 bits for the count, in which 65540 would become 4.
    for (int i = 0; i < 65540; ++i)
        ofd_write_zip_entry(ctx, zip, std::to_string(i).c_str(), empty);
    ofd_close_zip_writer(ctx, zip, nullptr);
    ofd_drop_zip_writer(ctx, zip);
    fz_close_output(ctx, out);
    fz_drop_output(ctx, out);
    fz_drop_buffer(ctx, empty);
    EXPECT_EQ(refusedByOthers(path), 0);
    fz_archive *archive = ofd_open_zip_archive(ctx, path.c_str());
    EXPECT_EQ(fz_count_archive_entries(ctx, archive), 65540);
    fz_drop_archive(ctx, archive);
}

// Between the parts and the directory lies what an earlier save left behind.
TEST_F(SavePackage, OldContentGoesWithTheLastWindow)
{
    const std::string path = package("old.ofd"), old = "PK\3\4 the old wages", mark = "VMX_MULTI_DOC";
    std::string bytes = readFile(path);
    const size_t end = bytes.rfind("PK\5\6");
    ASSERT_NE(end, std::string::npos);
    // Without a comment the end record is 22 bytes long. Byte 20 starts the length of the comment,
    // 13 for mark, which is appended when the file is written.
    bytes.resize(end + 22);
    bytes[end + 20] = char(mark.size());
    uint32_t directory = 0;
    memcpy(&directory, &bytes[end + 16], 4);
    const uint32_t moved = directory + uint32_t(old.size());
    // old is 18 bytes long and so the directory begins 18 bytes later. This comes before the
    // insertion, which moves the record away from end.
    memcpy(&bytes[end + 16], &moved, 4);
    bytes.insert(directory, old);
    writeFile("old.ofd", bytes + mark);

    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    kwpw_document *windows[2] = {};
    for (kwpw_document *&window : windows)
        ASSERT_EQ(ops->open_document(path.c_str(), &window, 0), KWPW_OK);
    // No save is asked for. Closing one window must leave every byte alone, and closing the last
    // must drop both old and mark from the file.
    ops->close_document(windows[0]);
    EXPECT_EQ(readFile(path), bytes + mark) << "another window shows it";
    ops->close_document(windows[1]);
    EXPECT_EQ(readFile(path).find("wages"), std::string::npos);
    EXPECT_EQ(readFile(path).find(mark), std::string::npos);
    EXPECT_EQ(refusedByOthers(path), 0);
    ofd_document *doc = open(path);
    ASSERT_TRUE(doc);
    EXPECT_EQ(ofd_count_pages(ctx, doc), 2);
    EXPECT_EQ(part(doc, "/Doc_0/Res/a.png"), picture);
    close(doc);
}

TEST_F(SavePackage, KeepsModeAndFollowsLinks)
{
    std::filesystem::create_directories(testFolder() + "/links/real");
    const std::string target = package("links/real/a.ofd"), link = testFolder() + "/links/link.ofd";
    std::filesystem::create_symlink("real/a.ofd", link);
    chmod(target.c_str(), 0640);
    ofd_document *doc = open(link);
    edit(doc, "linked");
    EXPECT_EQ(ofd_save_document(ctx, doc), 0);
    close(doc);
    struct stat info;
    // lstat() sees the link itself, stat() the file behind it, so a link replaced by a file would
    // be noticed here.
    EXPECT_EQ(lstat(link.c_str(), &info), 0);
    EXPECT_TRUE(S_ISLNK(info.st_mode));
    EXPECT_EQ(stat(target.c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 07777, 0640u);
    EXPECT_EQ(savedMark(target), "linked");
    EXPECT_EQ(filesIn(testFolder() + "/links/real").size(), 1u);
}

TEST_F(SavePackage, ACopyLeavesTheDocumentWhereItWasAndSaveAsMovesIt)
{
    const std::string path = package("first.ofd"), copy = testFolder() + "/copy.ofd",
                      moved = testFolder() + "/moved.ofd";
    ofd_document *doc = open(path);
    edit(doc, "1");
    EXPECT_EQ(ofd_save_copy(ctx, doc, copy.c_str()), 0);
    EXPECT_EQ(savedMark(copy), "1");
    // The mark has to be there again: writing a copy must not count as the save that settles the
    // change.
    EXPECT_EQ(writeFile("bytes.ofd", textOf(ctx, ofd_write_document_to_buffer(ctx, doc))),
        testFolder() + "/bytes.ofd");
    EXPECT_EQ(savedMark(testFolder() + "/bytes.ofd"), "1");
    EXPECT_EQ(savedMark(path), "");
    EXPECT_EQ(ofd_save_document_as(ctx, doc, moved.c_str()), 0);
    // If a later save still went to the first path, it would create the file again and the check
    // below would fail.
    std::filesystem::remove(path);
    edit(doc, "2");
    EXPECT_EQ(ofd_save_document(ctx, doc), 0);
    EXPECT_EQ(savedMark(moved), "2");
    EXPECT_FALSE(std::filesystem::exists(path));
    close(doc);
}

TEST_F(SavePackage, AFullDiskLeavesTheOldFileAndTheChanges)
{
    std::filesystem::create_directories(testFolder() + "/full");
    const SmallDisk disk(testFolder() + "/full");
    const std::string path = package("full/a.ofd"), before = readFile(path);
    ofd_document *doc = open(path);
    edit(doc, "1");
    fz_buffer *big = fz_new_buffer(ctx, 100000);
    // Unsigned arithmetic wraps at 32 bits, and the byte above the lower 16 bits looks random, so
    // these 100000 bytes do not pack into the 32768 of the disk.
    for (unsigned i = 0, x = 1; i < 100000; ++i)
        fz_append_byte(ctx, big, int((x = x * 1103515245 + 12345) >> 16));
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, "/big", big));

    // A failed save must leave the old bytes, no second file and the changes still in doc, so that
    // the same call works once there is room.
    EXPECT_NE(ofd_save_document(ctx, doc), 0);
    EXPECT_EQ(readFile(path), before);
    EXPECT_EQ(filesIn(testFolder() + "/full").size(), 1u);
    disk.grow();
    EXPECT_EQ(ofd_save_document(ctx, doc), 0);
    close(doc);
    EXPECT_EQ(savedMark(path), "1");
}

TEST_F(SavePackage, AKilledProcessLeavesAWholeFile)
{
    std::filesystem::create_directories(testFolder() + "/killed");
    const std::string path = package("killed/a.ofd");
    for (int round = 0; round < 25; ++round) {
        int saved[2];
        // The parent waits on the pipe until the first save is done. From then on the file bears a
        // number, so an empty mark below counts as a loss.
        ASSERT_EQ(pipe(saved), 0);
        const pid_t child = fork();
        if (child == 0) {
            ofd_document *doc = open(path);
            for (int i = 0; doc; ++i) {
                edit(doc, std::to_string(i).c_str());
                ofd_save_document(ctx, doc);
                if (i == 0 && write(saved[1], "", 1) != 1)
                    break;
            }
            // Reached only if the document does not open or the pipe fails. _exit() keeps the
            // child from going on with the parent's part of the test.
            _exit(1);
        }
        ::close(saved[1]);
        char first;
        ASSERT_EQ(read(saved[0], &first, 1), 1); // it is really saving
        ::close(saved[0]);
        // From 0 to 24 * 700 = 16800 microseconds, so the kills fall at different moments.
        usleep(round * 700);
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        const std::string mark = savedMark(path);
        ASSERT_NE(mark, "cannot be opened");
        ASSERT_NE(mark, "");
    }
}

TEST_F(SavePackage, PartsBearTheDateOfTheirWriting)
{
    const std::string path = package("dated.ofd");
    ofd_document *doc = open(path);
    edit(doc, "new");
    EXPECT_EQ(ofd_save_document(ctx, doc), 0);
    const time_t now = time(nullptr);
    // The upper seven bits count years from 1980 and tm_year from 1900, hence 80: 2016 is stored
    // as 36 and gives 116.
    const auto yearOf = [](const ofd_zip_entry *entry) { return int(entry->modified >> 25) + 80; };
    EXPECT_EQ(yearOf(ofd_find_archive_entry(doc->archive, "OFD.xml")), localtime(&now)->tm_year);
    EXPECT_EQ(yearOf(ofd_find_archive_entry(doc->archive, "Doc_0/old.txt")), localtime(&now)->tm_year);
    close(doc);
}

TEST_F(SavePackage, ASortedCopyHasThePartsInReadingOrder)
{
    const std::string path = package("unsorted.ofd"), sorted = testFolder() + "/sorted.ofd";
    ofd_document *doc = open(path);
    ofd_begin_sorted(doc);
    // The second page is read first, so the order of reading differs from that of the page
    // numbers. The text is not needed; textOf() is there to drop the buffer.
    for (const char *read : { "/Doc_0/Pages/Page_1/Content.xml", "/Doc_0/Pages/Page_0/Content.xml" }) {
        textOf(ctx, ofd_read_entry_buffer(ctx, doc, read));
        textOf(ctx, ofd_read_entry_buffer(ctx, doc, "/Doc_0/Res/a.png"));
        ofd_zip_sorted_entry(doc);
    }
    EXPECT_EQ(kw_save_sorted(ctx, doc, sorted.c_str()), 0);
    ofd_end_sorted(doc);
    close(doc);

    const std::string bytes = readFile(sorted);
    // Bytes 10 to 13 are the time and date of the first part. The expected value is a constant, so
    // a sorted copy does not bear the time of its writing.
    EXPECT_EQ(bytes.substr(10, 4), "\x07\x93\x58\x56");
    fz_archive *archive = ofd_open_zip_archive(ctx, sorted.c_str());
    std::vector<std::string> names;
    for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i)
        names.push_back(fz_list_archive_entry(ctx, archive, i));
    fz_drop_archive(ctx, archive);
    const auto place = [&names](const char *name) {
        return std::find(names.begin(), names.end(), name) - names.begin();
    };
    EXPECT_EQ(names.size(), 6u);
    // The picture stands before the page it was read with, although the page was read first. It
    // was read with both pages but is stored once.
    EXPECT_LT(place("Doc_0/Res/a.png"), place("Doc_0/Pages/Page_1/Content.xml"));
    EXPECT_LT(place("OFD.xml"), place("Doc_0/Pages/Page_0/Content.xml"));
    EXPECT_LT(place("Doc_0/Pages/Page_1/Content.xml"), place("Doc_0/Pages/Page_0/Content.xml"));
    EXPECT_EQ(names.back(), "Doc_0/old.txt");
}

// Another program writes into the open file in place: a small one is in memory, for a larger one it waits.
TEST_F(SavePackage, AFileOverwrittenWhileItIsOpenCanBeReadAndSaved)
{
    for (const size_t size : { size_t(1000), size_t(3) << 20 }) {
        std::string large(size, ' ');
        for (unsigned i = 0, x = 1; i < size; ++i)
            large[i] = char((x = x * 1103515245 + 12345) >> 16);
        PackageBuilder builder;
        const std::string path = builder.page("").part("Doc_0/large", large).file("overwritten.ofd");
        ofd_document *doc = open(path);
        // The stream empties the same file and does not put a new one in its place, so the old
        // bytes are gone from it afterwards.
        std::ofstream(path, std::ios::binary) << "something else";
        edit(doc, "mine");
        // EXPECT_EQ would print up to 3 MiB on a failure.
        EXPECT_TRUE(part(doc, "/Doc_0/large") == large);
        ASSERT_EQ(ofd_save_document(ctx, doc), 0);
        EXPECT_TRUE(part(doc, "/Doc_0/large") == large);
        close(doc);
        EXPECT_EQ(savedMark(path), "mine");
        EXPECT_EQ(system(("unzip -tqq " + path).c_str()), 0);
    }
}

TEST_F(SavePackage, AnUnpackedPackageIsNotOverwritten)
{
    const std::string folder = testFolder() + "/unpacked";
    ASSERT_EQ(system(("unzip -qo " + package("packed.ofd") + " -d " + folder).c_str()), 0);
    const std::string root = readFile(folder + "/OFD.xml"), packed = testFolder() + "/repacked.ofd";
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document((folder + "/OFD.xml").c_str(), &doc, 0), KWPW_OK);
    // The document was opened from a folder, so there is no package file to replace; the save is
    // refused and OFD.xml keeps its bytes.
    EXPECT_EQ(ops->save_document(doc), KWPW_NOT_PROVIDED);
    EXPECT_EQ(readFile(folder + "/OFD.xml"), root);
    EXPECT_EQ(ops->save_document_as(doc, packed.c_str()), KWPW_OK);
    // Saving under a name moved the document to the packed file, so a plain save works now.
    EXPECT_EQ(ops->save_document(doc), KWPW_OK);
    ops->close_document(doc);
    EXPECT_EQ(savedMark(packed), "");
}

// Saved by somebody who can give away neither the file nor its group.
TEST_F(SavePackage, ASharedFileStaysOpenToThoseWhoHadItAndToNobodyElse)
{
    if (getuid() != 0)
        GTEST_SKIP() << "only an administrator can make files of other users";
    const std::string folder = testFolder() + "/shared";
    std::filesystem::create_directories(folder);
    const std::string made = package("shared/a.ofd");
    // All four must give 0. mkdtemp() lets only its user into the test folder, so the others need
    // 0755 to reach the file.
    ASSERT_EQ(chown(made.c_str(), 1001, 2001) | chmod(made.c_str(), 0664) | chmod(folder.c_str(), 0777)
            | chmod(testFolder().c_str(), 0755),
        0);
    const auto asUser = [&](uid_t user, gid_t group, const auto &run) {
        const pid_t child = fork();
        if (child == 0) {
            // Groups go first, since after setuid() the process may no longer change them. It
            // happens in a child because the test itself has to stay root.
            if (setgroups(0, nullptr) != 0 || setgid(group) != 0 || setuid(user) != 0)
                _exit(2);
            _exit(run() ? 0 : 1);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return WIFEXITED(status) && WEXITSTATUS(status) == 0;
    };
    const auto canWrite = [&made] { return ::access(made.c_str(), W_OK) == 0; };
    const auto save = [&] {
        ofd_document *doc = open(made);
        edit(doc, "shared");
        return ofd_save_document(ctx, doc) == 0;
    };
    EXPECT_FALSE(asUser(1002, 2002, save)) << "the folder's rights are not the file's";
    EXPECT_EQ(savedMark(made), "");
    const uint32_t all = 0xffffffff, may = 6 << 16, reads = 4 << 16; // the list names user 1002
    // After the version 2 come pairs: a tag with its rights in the upper half, then the user's
    // number, or all bits set where the tag names nobody.
    const uint32_t list[] = { 2, 1 | may, all, 2 | may, 1002, 4 | may, all, 16 | may, all, 32 | reads, all };
    ASSERT_EQ(setxattr(made.c_str(), "system.posix_acl_access", list, sizeof list, 0), 0);
    EXPECT_TRUE(asUser(1002, 2002, save));
    EXPECT_EQ(savedMark(made), "shared");
    // The other half of each pair is a stranger's, so each check rests on one right alone: 2003 is
    // no group of the file, 1003 not its owner.
    EXPECT_TRUE(asUser(1001, 2003, canWrite));  // the owner
    EXPECT_TRUE(asUser(1003, 2001, canWrite));  // the group
    EXPECT_FALSE(asUser(1003, 2002, canWrite)); // the group of him who saved
    struct stat shared;
    ASSERT_EQ(stat(made.c_str(), &shared), 0);
    EXPECT_EQ(shared.st_mode & 0777, 0664u) << "what copies have that keep no access list";
}

TEST_F(SavePackage, ClearsWhatAKilledSaveLeft)
{
    std::filesystem::create_directories(testFolder() + "/leftovers");
    const std::string path = package("leftovers/a.ofd");
    // Ends at once and is waited for, which leaves the number of a process that has ended.
    const pid_t ended = fork();
    if (ended == 0)
        _exit(0);
    waitpid(ended, nullptr, 0);
    const auto leave = [](pid_t process, int age) {
        const std::string file = writeFile(
            "leftovers/.kw-" + std::to_string(process) + "-" + std::to_string(age), "");
        const timespec times[2] = { { time(nullptr) - age, 0 }, { time(nullptr) - age, 0 } };
        utimensat(AT_FDCWD, file.c_str(), times, 0);
        return std::filesystem::path(file).filename().string();
    };
    // Only the first is both old, 90000 seconds or 25 hours, and from a process that has ended, so
    // only it may go.
    const std::string old = leave(ended, 90000), young = leave(ended, 0), living = leave(getpid(), 90000);
    ofd_document *doc = open(path);
    EXPECT_EQ(ofd_save_document(ctx, doc), 0);
    close(doc);
    std::vector<std::string> left = filesIn(testFolder() + "/leftovers"),
                             expected = { "a.ofd", young, living };
    std::sort(left.begin(), left.end());
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(left, expected);
}
