/*
 * Checks the reading of zip archives, mostly on files put together byte by byte, so that headers
 * can contradict the data or each other. RawZip lays out parts, directory and end record, and the
 * fixture opens the bytes from memory and reads parts as text, with a refusal turned into null or
 * the word error. Parts are read as a whole, in pieces, while bytes still arrive, with a torn
 * directory and from a folder. Other tests compare what a reader finds from the first byte on with
 * what the directory says.
 */
#include "engine/fitz/errors.h"
#include "engine/fitz/zip_reader.h"
#include "engine/fitz/zip_writer.h"
#include "engine/mupdf/wrong_sums.h"
#include "tests/engine/package_builder.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace {

// Writes the lowest byte first, as zip has it: 0x1234 in two bytes gives 34 12. Bits beyond the
// width are cut off.
void put(std::string *out, uint64_t number, int bytes)
{
    for (; bytes > 0; --bytes, number >>= 8)
        *out += char(number);
}

// A zip file made by hand, for what an honest writer never writes.
struct RawZip {
    // In flags, 1 marks an encrypted part and 8 one whose sizes follow its data. Method 0 is
    // stored and 8 is deflated, but nothing gets packed here: bytes go into the file as they are
    // given.
    struct Entry {
        std::string name, bytes;
        int flags = 0, method = 0;
        uint32_t size = 0; // stated, when not 0
    };
    std::vector<Entry> entries;
    int count = -1; // stated, when not -1
    std::string strayWord, comment;

    std::string bytes() const
    {
        std::string file, directory;
        for (const Entry &entry : entries) {
            const uint32_t size = entry.size ? entry.size : entry.bytes.size();
            std::string common;
            put(&common, entry.flags, 2);
            put(&common, entry.method, 2);
            // Time, date and checksum. The sum is thus 0 whatever the part holds.
            put(&common, 0, 8);
            // A streamed part has 0 for both sizes in front of its data; they follow behind it and
            // stand in the directory.
            const bool streamed = entry.flags & 8;
            std::string local = common, central = common;
            put(&local, streamed ? 0 : entry.bytes.size(), 4);
            put(&local, streamed ? 0 : size, 4);
            put(&central, entry.bytes.size(), 4);
            put(&central, size, 4);
            for (std::string *to : { &local, &central })
                put(to, entry.name.size(), 4); // and an extra length of 0
            directory += strayWord + "PK\1\2" + std::string("\0\0\24\0", 4) + central;
            put(&directory, 0, 10);
            // The length of file is the offset of this part only until the part is added, so this
            // must come before file grows.
            put(&directory, file.size(), 4);
            directory += entry.name;
            file += "PK\3\4" + std::string("\24\0", 2) + local + entry.name + entry.bytes;
            if (streamed) {
                file += "PK\7\10";
                put(&file, 0, 4);
                put(&file, entry.bytes.size(), 4);
                put(&file, size, 4);
            }
        }
        std::string end = "PK\5\6";
        put(&end, 0, 4);
        // A stated count changes both totals, while size and offset of the directory stay true,
        // stray words included.
        put(&end, count < 0 ? entries.size() : count, 2);
        put(&end, count < 0 ? entries.size() : count, 2);
        put(&end, directory.size(), 4);
        put(&end, file.size(), 4);
        put(&end, comment.size(), 2);
        return file + directory + end + comment;
    }
};

// Packs as raw deflate, without the zlib header, in a single call, for which the output gets 99
// bytes to spare. Z_FINISH writes the last block; a flush leaves the stream open at a byte
// boundary.
std::string pack(const std::string &content, int ending)
{
    std::string packed(content.size() + 99, '\0');
    z_stream deflater = {};
    deflateInit2(&deflater, 9, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    deflater.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(content.data()));
    deflater.avail_in = uInt(content.size());
    deflater.next_out = reinterpret_cast<Bytef *>(packed.data());
    deflater.avail_out = uInt(packed.size());
    deflate(&deflater, ending);
    packed.resize(deflater.total_out);
    deflateEnd(&deflater);
    return packed;
}

class ZipReader : public testing::Test {
protected:
    // fz_open_memory does not copy, so the caller's string must live as long as the archive, hence
    // the named strings in the tests. The stream can be dropped at once because the archive holds
    // on to it.
    fz_archive *open(const std::string &bytes)
    {
        fz_archive *archive = nullptr;
        fz_stream *stream = nullptr;
        fz_var(archive);
        fz_var(stream);
        fz_try(ctx)
        {
            stream = fz_open_memory(ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size());
            archive = ofd_open_zip_archive_with_stream(ctx, stream);
        }
        fz_always(ctx) fz_drop_stream(ctx, stream);
        fz_catch(ctx) message = fz_caught_message(ctx);
        return archive;
    }
    std::string read(fz_archive *archive, const char *name)
    {
        fz_buffer *buffer = nullptr;
        fz_var(buffer);
        fz_try(ctx) buffer = fz_read_archive_entry(ctx, archive, name);
        fz_catch(ctx)
        {
            message = fz_caught_message(ctx);
            return "error";
        }
        return textOf(ctx, buffer);
    }

    TestContext ctx;
    std::string message;
};

const std::string gbkName = "\xd6\xd0.xml"; // 中.xml

} // namespace

TEST_F(ZipReader, FindsPartsHoweverTheirNamesAreWritten)
{
    RawZip zip;
    zip.entries = { { "/Doc_0/Document.xml", "one" }, { gbkName, "two" }, { "图.png", "three" },
        { "a\\b.xml", "four" }, { "\xc4\xa3.txt", "five" }, { "Doc_0/Document.xml", "shadowed" },
        { "./x//y", "six" }, { "", "nameless" } };
    // The end record says 3, yet all eight records are gone through. Without the nameless one that
    // makes 7. The shadowed part counts, but the first of its name is read.
    zip.count = 3;
    zip.strayWord = "junk";
    const std::string bytes = zip.bytes();
    fz_archive *archive = open(bytes);
    ASSERT_NE(archive, nullptr) << message;
    EXPECT_EQ(fz_count_archive_entries(ctx, archive), 7);
    // The bytes c4 a3 are 模 in GBK and valid UTF-8 as well, so that part answers to both names.
    const std::pair<const char *, const char *> parts[] = { { "Doc_0/Document.xml", "one" },
        { "/Doc_0/Document.xml", "one" }, { "中.xml", "two" }, { "图.png", "three" }, { "a/b.xml", "four" },
        { "模.txt", "five" }, { "\xc4\xa3.txt", "five" }, { "x/y", "six" }, { "./x//y", "six" },
        { "doc_0/document.xml", "error" } };
    for (const auto &[name, text] : parts)
        EXPECT_EQ(read(archive, name), text) << name;
    fz_drop_archive(ctx, archive);
}

TEST_F(ZipReader, OpensFilesWithTextInFront)
{
    const std::string zip = zipOf({ { "OFD.xml", "hello" } });
    // The offsets in the directory do not include the front, so the reader has to shift them by
    // 100 or 950.
    for (const std::string &front : { std::string(100, 'x'), std::string(950, 'x') }) {
        const std::string bytes = front + zip;
        fz_archive *archive = open(bytes);
        ASSERT_NE(archive, nullptr) << message;
        EXPECT_EQ(read(archive, "OFD.xml"), "hello");
        fz_drop_archive(ctx, archive);
    }
    // Zero bytes in front do not pass as text, and 960 bytes are too many where 950 were not.
    for (const std::string &bytes :
        { std::string(50, 'x') + std::string(50, '\0') + zip, std::string(960, 'x') + zip,
            std::string("PK\3\4"), std::string(), zip.substr(0, zip.size() / 2) })
        EXPECT_EQ(open(bytes), nullptr);
}

TEST_F(ZipReader, RefusesEncryptedAndAbsurdParts)
{
    RawZip zip;
    // One byte of data stands against a stated size of nearly 2 GB, once packed and once stored.
    // The archive must open all the same, since its good part is readable.
    zip.entries = { { "secret", "x", 1 }, { "huge", "\3", 0, 8, 0x7ffffff0 },
        { "beyond", "x", 0, 0, 0x7ffffff0 }, { "broken", "no deflate data", 0, 8 }, { "odd", "x", 0, 12 },
        { "good", "fine" } };
    const std::string bytes = zip.bytes();
    fz_archive *archive = open(bytes);
    ASSERT_NE(archive, nullptr) << message;
    // The odd part has to be read last, because message keeps the latest failure and is compared
    // below.
    for (const char *name : { "secret", "huge", "beyond", "broken", "odd" })
        EXPECT_EQ(read(archive, name), "error") << name;
    EXPECT_EQ(message, "unknown zip method: 12");
    EXPECT_EQ(read(archive, "good"), "fine");
    fz_drop_archive(ctx, archive);
}

// A digest taken piece by piece must not stand for a part that nobody can read as a whole.
TEST_F(ZipReader, PiecesAreRefusedWhereTheWholeIs)
{
    // More than the 262144 bytes that the next test gives as one piece, so this content takes more
    // than one.
    const std::string content(300000, 'x');
    // A sync flush puts out all the bytes but no last block, and 0x70000000 is far more than comes
    // out. Both ways of reading must refuse these.
    const struct {
        int ending;
        uint32_t size; // stated
        bool good;
    } cases[] = { { Z_FINISH, 300000, true }, { Z_SYNC_FLUSH, 300000, false },
        { Z_FINISH, 0x70000000, false } };
    for (const auto &[ending, size, good] : cases) {
        const std::string packed = pack(content, ending);
        RawZip zip;
        zip.entries = { { "part", packed, 0, 8, size } };
        const std::string bytes = zip.bytes();
        fz_archive *archive = open(bytes);
        ASSERT_NE(archive, nullptr) << message;
        const auto take = [](void *user, const unsigned char *data, size_t length) {
            static_cast<std::string *>(user)->append(reinterpret_cast<const char *>(data), length);
        };
        std::string pieces;
        bool done = true;
        fz_var(done);
        fz_try(ctx)
            ofd_stream_zip_entry(ctx, archive, ofd_find_archive_entry(archive, "part"), take, &pieces);
        fz_catch(ctx) done = false;
        EXPECT_EQ(done, good) << size;
        EXPECT_EQ(read(archive, "part"), good ? content : "error");
        fz_drop_archive(ctx, archive);
    }
}

// Packed and unpacked, as many bytes as one piece has: nothing is missing where zlib has no more to give.
TEST_F(ZipReader, APieceMayEndWhereItsBytesDo)
{
    // The first 262144 packed bytes shall unpack to exactly 262144 bytes. A stored block costs 5
    // bytes of head, so the part starts 20 bytes ahead of its packed form and four heads use that
    // up. Within the data of the fourth block both run level, and there the piece ends: the output
    // is full, but zlib holds nothing back.
    const size_t piece = 1 << 18, block = 65535, head = 5;
    std::string packed, part;
    // Each turn adds one letter, which hardly lengthens the packed form, until the lead is 20. The
    // full flush ends on a whole byte, so blocks can be added by hand.
    do {
        part += 'a';
        packed = pack(part, Z_FULL_FLUSH);
    } while (part.size() != packed.size() + 4 * head);
    for (int i = 0; i < 5; ++i) {
        // In the head of a stored block a 1 marks the last block. The length and its complement
        // follow, here 65535 and 0.
        packed += char(i == 4);
        put(&packed, block, 2);
        put(&packed, ~block, 2);
        packed += std::string(block, 'b');
        part += std::string(block, 'b');
    }
    ASSERT_GT(packed.size(), piece);
    RawZip zip;
    zip.entries = { { "part", packed, 0, 8, uint32_t(part.size()) } };
    const std::string bytes = zip.bytes();
    fz_archive *archive = open(bytes);
    ASSERT_NE(archive, nullptr) << message;
    std::string read;
    // Clears a report left by an earlier read, so that the check below speaks of this part alone.
    kw_take_wrong_sum();
    ofd_stream_zip_entry(
        ctx, archive, ofd_find_archive_entry(archive, "part"),
        [](void *to, const unsigned char *bytes, size_t length) {
            static_cast<std::string *>(to)->append(reinterpret_cast<const char *>(bytes), length);
        },
        &read);
    EXPECT_EQ(read, part);
    EXPECT_FALSE(kw_take_wrong_sum());
    fz_drop_archive(ctx, archive);
}

TEST_F(ZipReader, TakesUpPartsAsTheyArrive)
{
    RawZip zip;
    zip.entries = { { "OFD.xml", "root" }, { gbkName, "PK\7\10 streamed", 8 },
        { "last", std::string(500, 'z') } };
    const std::string bytes = zip.bytes();
    auto data = reinterpret_cast<unsigned char *>(const_cast<char *>(bytes.data()));
    fz_stream *stream = fz_open_memory(ctx, data, 20);
    fz_archive *archive = ofd_open_progressive_zip(ctx, stream);
    std::vector<int> counts;
    // One more byte arrives in each round. pos is the position that belongs to wp, so the two must
    // move together.
    for (size_t received = 20; received <= bytes.size(); ++received) {
        stream->wp = data + received;
        stream->pos = received;
        try_ensure_zip_entries(ctx, archive);
        const int count = fz_count_archive_entries(ctx, archive);
        // Only changes are noted, so 0, 1, 2, 3 means that parts turn up one by one and that the
        // directory, arriving last, adds none.
        if (counts.empty() || counts.back() != count)
            counts.push_back(count);
    }
    EXPECT_EQ(counts, (std::vector<int>{ 0, 1, 2, 3 }));
    // 4 + 9 bytes: the signature within the content must not be taken for the end of the part.
    EXPECT_EQ(ofd_find_archive_entry(archive, "/中.xml")->size, 13u);
    fz_drop_archive(ctx, archive);
    fz_drop_stream(ctx, stream);
}

// Also where the file ends within the directory or within a part, and where an older part lies in front.
TEST_F(ZipReader, FindsThePartsOfATornFile)
{
    RawZip zip;
    const std::string inner = zipOf({ { "OFD.xml", "of an attached package" } });
    zip.entries = { { "OFD.xml", "old" }, { "OFD.xml", "root" }, { gbkName, "PK\7\10 streamed", 8 },
        { "inner.ofd", inner }, { "last", "end" } };
    const std::string whole = zip.bytes();
    // inner.ofd has a directory of its own, so the search begins behind the name of the last part.
    const size_t directory = whole.find("PK\1\2", whole.find("last"));
    std::string torn = whole;
    torn.replace(whole.rfind("PK\1\2"), 46, 46, '?'); // the last record of the directory
    // Here inner is only a mark: a first letter e means error, anything else the whole attached
    // package, whose zero bytes rule out a C string. The first directory record has 46 + 7 bytes,
    // so a cut at 60 falls into the second.
    const struct {
        std::string file;
        const char *inner, *last;
        bool rebuilt;
    } cases[] = { { whole, inner.c_str(), "end", false }, { torn, "", "end", true },
        { whole.substr(0, directory + 60), "", "end", true }, { whole.substr(0, directory), "", "end", true },
        { whole.substr(0, whole.find("attached")), "error", "error", true } };
    for (const auto &one : cases) {
        fz_stream *stream = fz_open_memory(
            ctx, reinterpret_cast<const unsigned char *>(one.file.data()), one.file.size());
        fz_archive *archive = ofd_open_torn_zip(ctx, stream);
        fz_drop_stream(ctx, stream);
        EXPECT_EQ(ofd_archive_is_rebuilt(archive), one.rebuilt);
        // By the directory the first part of a name counts; in a rebuilt one it is the last in the
        // file, which lies behind the older one.
        EXPECT_EQ(read(archive, "OFD.xml"), one.rebuilt ? "root" : "old");
        EXPECT_EQ(read(archive, "中.xml"), "PK\7\10 streamed");
        EXPECT_EQ(read(archive, "inner.ofd"), *one.inner == 'e' ? "error" : inner);
        EXPECT_EQ(read(archive, "last"), one.last);
        fz_drop_archive(ctx, archive);
    }
}

TEST_F(ZipReader, ReadsFoldersButNothingOutsideThem)
{
    std::filesystem::create_directories(testFolder() + "/package/Doc_0");
    writeFile("outside", "secret");
    writeFile("package/Doc_0/a.xml", "inside");
    // The target is resolved from the package folder, so the link leads to the same file as the
    // name ../outside.
    std::filesystem::create_symlink("../outside", testFolder() + "/package/link");
    fz_archive *archive = ofd_open_folder_archive(ctx, (testFolder() + "/package").c_str());
    EXPECT_EQ(fz_count_archive_entries(ctx, archive), 1);
    EXPECT_EQ(read(archive, "/Doc_0/a.xml"), "inside");
    for (const char *name : { "../outside", "link", "Doc_0" })
        EXPECT_EQ(read(archive, name), "error");
    fz_drop_archive(ctx, archive);
}

// Who reads a file from its first byte on finds the next part where a packed one ends, or where a field says
// so.
TEST_F(ZipReader, EachByteBelongsToOnePart)
{
    RawZip other, zip;
    other.entries = { { "OFD.xml", "other" } };
    // The part alone, without a directory: 30 + 7 + 5 = 42 bytes.
    const std::string record = other.bytes().substr(0, other.bytes().find("PK\1\2"));
    const std::string packed("\x03\x00", 2); // nothing
    const auto isProper = [&](const std::string &bytes) {
        fz_archive *archive = open(bytes);
        const bool proper = archive && ofd_walk_zip(ctx, archive).proper;
        fz_drop_archive(ctx, archive);
        return proper;
    };
    zip.entries = { { "OFD.xml", "root" }, { "a", packed, 0, 8 } };
    EXPECT_TRUE(isProper(zip.bytes()));
    EXPECT_TRUE(isProper(zip.bytes() + std::string(512, '\0'))) << "as tapes are filled";
    EXPECT_FALSE(isProper(zip.bytes() + record));
    // The directory now gives 44 bytes to this part, but its deflate data end after 2, and there a
    // reader from the front meets a second OFD.xml.
    zip.entries[1].bytes += record;
    EXPECT_FALSE(isProper(zip.bytes()));

    // Stored, the record lies within the stated length and is plain content.
    zip.entries[1] = { "a", record };
    std::string large = zip.bytes();
    EXPECT_TRUE(isProper(large)) << "an attached package";
    const size_t at = large.find("PK\3\4", 4), end = large.rfind("PK\5\6");
    // The field put in below moves the directory by 20 bytes. It starts at 41 + 73 = 114, so 134
    // still fits into the lowest byte.
    large[end + 16] = char(large[end + 16] + 20);
    // Sizes of all ff say that the real ones stand in the extra field, whose length is set at 28.
    large.replace(at + 18, 8, 8, '\xff');
    large[at + 28] = 20;
    std::string field("\1\0\20\0", 4); // both sizes
    put(&field, 0, 8);
    put(&field, 0, 8);
    field[4] = field[12] = char(record.size());
    // The field goes behind 30 bytes of header and a name of one letter. It goes into a copy, as
    // large is used once more.
    EXPECT_TRUE(isProper(std::string(large).insert(at + 31, field)));
    // By this field the part ends after one byte, while the directory still says 42.
    field[4] = field[12] = 1;
    EXPECT_FALSE(isProper(large.insert(at + 31, field)));
}

// 图.png in GBK reads as UTF-8, too. Other programs find it under one name only.
TEST_F(ZipReader, WritesNamesThatCanBeReadInOneWay)
{
    const std::string gbk = "\xcd\xbc.png";
    RawZip zip;
    zip.entries = { { gbk, "picture" }, { "a\\\xc3\xa9.png", "other" } };
    const std::string bytes = zip.bytes();
    fz_archive *archive = open(bytes);
    ASSERT_NE(archive, nullptr) << message;
    EXPECT_EQ(read(archive, "a/é.png"), "other"); // so it is called
    fz_buffer *written = fz_new_buffer(ctx, 1000);
    fz_output *out = fz_new_output_with_buffer(ctx, written);
    ofd_zip_writer *writer = ofd_new_zip_writer(ctx, out);
    for (int i = 0; i < 2; ++i)
        ofd_copy_zip_entry_raw(ctx, writer, archive, ofd_archive_entry_at(archive, i));
    // Closing the writer and then the output must come before the buffer is read, so that all of
    // the file is in it.
    ofd_close_zip_writer(ctx, writer, nullptr);
    ofd_drop_zip_writer(ctx, writer);
    fz_close_output(ctx, out);
    fz_drop_output(ctx, out);
    fz_drop_archive(ctx, archive);
    const std::string saved = textOf(ctx, written);
    EXPECT_EQ(saved.substr(6, 2), std::string("\0\x08", 2)); // the flag that says UTF-8
    // The name follows 30 bytes of header, with three bytes for 图 and four for the ending: GBK was
    // turned into UTF-8.
    EXPECT_EQ(saved.substr(30, 7), "图.png");
    EXPECT_NE(saved.find("a/é.png"), std::string::npos);
}

// Whoever reads the file from its first byte on, as a download, finds the parts that its directory names.
TEST_F(ZipReader, SaysTheSameFromItsFirstByteOnAsByItsDirectory)
{
    const auto zip = [](const std::vector<RawZip::Entry> &entries, const std::string &comment = "") {
        RawZip zip;
        zip.entries = entries;
        zip.comment = comment;
        return zip.bytes();
    };
    // good and evil differ in four letters only, so their offsets are equal. part is the first
    // record of evil, 41 bytes.
    const std::string good = zip({ { "OFD.xml", "good" }, { "a/b.xml", "streamed", 8 } }),
                      evil = zip({ { "OFD.xml", "evil" }, { "a/b.xml", "streamed", 8 } }),
                      part = evil.substr(0, 30 + 7 + 4), empty("\3\0", 2); // no bytes, deflated
    // An empty found means not proper. Places 22 and 14 hold the unpacked size and the sum in the
    // first record, so the directory keeps other values. In the packed case it counts 2 + 16 + 41
    // = 59 bytes, but deflate ends after 2, a descriptor follows and then evil. An older OFD.xml
    // in front passes and is reported, since the directory names that part; c.xml is not in it. A
    // repeated name makes twins only where the contents differ.
    const struct {
        const char *what;
        std::string file, found;
    } cases[] = {
        { "one reading", good, "proper " },
        { "a package within", zip({ { "OFD.xml", "good" }, { "last", evil } }, "comment"), "proper " },
        { "text in front", "text" + good, "proper " },
        { "another kind of file", zip({ { "a.pdf", "%PDF-1.7" }, { "OFD.xml", "good" } }), "" },
        { "two directories at one distance", good + evil, "" },
        { "a part behind the others", good + part, "" },
        { "an older part in front", part + good, "proper OFD.xml " },
        { "an unknown part in front", zip({ { "c.xml", "evil" } }).substr(0, 30 + 5 + 4) + good, "" },
        { "another size before the part", zip({ { "OFD.xml", "good", 0, 0, 3 } }).replace(22, 1, "\4"), "" },
        { "another sum before the part", std::string(good).replace(14, 4, "else"), "" },
        { "another part behind the end of a packed one",
            zip({ { "OFD.xml", empty + "PK\7\10" + std::string(12, '\0') + part, 8, 8 } }), "" },
        { "one part twice", zip({ { "a", "1" }, { "b", "2" }, { "a", "1" } }), "proper " },
        { "two parts of one name", zip({ { "a", "1" }, { "b", "2" }, { "a", "2" } }), "proper twins " },
    };
    for (const auto &one : cases) {
        fz_archive *archive = open(one.file);
        ASSERT_NE(archive, nullptr) << message;
        const ofd_zip_walk walk = ofd_walk_zip(ctx, archive);
        fz_drop_archive(ctx, archive);
        std::string found = std::string(walk.proper ? "proper " : "") + (walk.twins ? "twins " : "");
        // Names of older parts are listed only for a proper file.
        for (const std::string &name : walk.proper ? walk.older : std::set<std::string>())
            found += name + " ";
        EXPECT_EQ(found, one.found) << one.what;
    }
}
