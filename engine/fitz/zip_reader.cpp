/*
 * Opens a zip file, also one with other bytes in front, and reads its parts. Opening looks for the
 * first local header, then for the end record at the file's end and from there for the directory,
 * whose entries go into the archive's index with offsets turned into positions in the file.
 * Reading takes such an entry, goes through the part's own header to its bytes, unpacks them and
 * notes on the entry whether their sum was right. Failures are raised as MuPDF errors.
 */
#include "engine/fitz/zip_reader.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/fitz/zip_records.h"

#include <algorithm>
#include <libdeflate.h>

namespace {

const uint64_t entryLimit = 0x7fffffff; // bytes of one part
const size_t prefixLimit = 960;

} // namespace

// Adds entries until the bytes run out or no further record follows, so a directory damaged in the
// middle still yields the parts before the damage. They keep the directory's order, on which
// findCompact relies.
void kw_read_zip_directory(kw_archive_index *index, const unsigned char *at, size_t length, uint64_t base)
{
    index->names.reserve(length / (CENTRAL_SIZE + 32)); // about as many as there are
    while (length >= CENTRAL_SIZE) {
        // One stray word of four bytes is stepped over; if no record begins behind it either, the
        // directory ends here.
        if (kw_le32(at) != CENTRAL_RECORD) {
            at += 4;
            length -= 4;
            if (length < CENTRAL_SIZE || kw_le32(at) != CENTRAL_RECORD)
                return;
        }
        const size_t nameLength = kw_le16(at + 28), extraLength = kw_le16(at + 30),
                     commentLength = kw_le16(at + 32);
        // The comment's length is left out here and cut to what remains below, so an entry with a
        // truncated comment still counts.
        if (length - CENTRAL_SIZE < nameLength + extraLength)
            return;
        ofd_zip_entry entry = {};
        entry.flags = uint16_t(kw_le16(at + 8));
        entry.method = uint16_t(kw_le16(at + 10));
        entry.modified = kw_le32(at + 12);
        entry.crc = kw_le32(at + 16);
        entry.compressed_size = kw_le32(at + 20);
        entry.size = kw_le32(at + 24);
        uint64_t offset = kw_le32(at + 42);
        const unsigned char *name = at + CENTRAL_SIZE;
        kw_apply_zip64(name + nameLength, extraLength, &entry, &offset);
        // base can be a difference that wrapped below zero; the unsigned sum wraps back. The cap
        // leaves room in int64_t for adding a position in the file.
        entry.offset = int64_t(std::min<uint64_t>(offset, INT64_MAX / 2) + base);
        kw_read_zip_name(&entry, name, nameLength, extraLength, kw_le16(at + 8));
        index->add(std::move(entry));
        const size_t size = std::min(length, CENTRAL_SIZE + nameLength + extraLength + commentLength);
        at += size;
        length -= size;
    }
}

namespace {

// Compares each entry with the next in the index, the last one with the directory's start. At
// offset 200, with a name of 9 bytes and 100 packed ones, the next must begin at 309 + LOCAL_SIZE;
// an extra field or a gap breaks the sum.
void findCompact(kw_archive_index *index, uint64_t directory)
{
    const size_t count = index->entries.size();
    for (size_t i = 0; i < count; ++i) {
        ofd_zip_entry &entry = index->entries[i];
        const uint64_t next = i + 1 < count ? uint64_t(index->entries[i + 1].offset) : directory;
        entry.compact = entry.stored_name.empty()
            && next == uint64_t(entry.offset) + LOCAL_SIZE + entry.name.size() + entry.compressed_size;
    }
}

// Making one takes longer than unpacking a small part.
libdeflate_decompressor *ownInflater()
{
    struct Inflater {
        libdeflate_decompressor *handle = libdeflate_alloc_decompressor();
        ~Inflater() { libdeflate_free_decompressor(handle); }
    };
    // Threads must not share a decompressor while unpacking, so each has its own until it ends.
    static thread_local const Inflater inflater;
    return inflater.handle;
}

// Unpacks at most size bytes: more raise an error, fewer only warn and give a shorter buffer.
// Libdeflate accepts the latter because it can report the number in got. The additional byte holds
// a zero that the buffer's length leaves out.
fz_buffer *inflate(fz_context *ctx, fz_buffer *packed, size_t size)
{
    unsigned char *from = nullptr;
    const size_t length = fz_buffer_storage(ctx, packed, &from);
    const auto data = static_cast<unsigned char *>(fz_malloc(ctx, size + 1));
    size_t got = 0;
    libdeflate_decompressor *inflater = ownInflater();
    const libdeflate_result result = inflater
        ? libdeflate_deflate_decompress(inflater, from, length, data, size, &got)
        : LIBDEFLATE_BAD_DATA;
    if (result != LIBDEFLATE_SUCCESS) {
        fz_free(ctx, data);
        ofd_throw(ctx, OFD_ERROR_GENERIC, "zlib inflate error: %s",
            result == LIBDEFLATE_INSUFFICIENT_SPACE ? "more data than stated" : "damaged data");
    }
    if (got < size)
        fz_warn(ctx, "premature end of data in compressed archive entry");
    data[got] = 0;
    return fz_new_buffer_from_data(ctx, data, got);
}

fz_buffer *readZipEntry(fz_context *ctx, fz_archive *archive, const char *name)
{
    return ofd_read_zip_entry(ctx, archive, kw_demand_archive_entry(ctx, archive, name));
}

// Gives up at the first zero byte, so whatever stands before the header must be free of them. A
// file that begins with the header gives 0, one with three letters in front gives 3.
int64_t findPrefix(fz_context *ctx, fz_stream *stream) // where the zip file begins, or -1
{
    unsigned char head[prefixLimit];
    fz_seek(ctx, stream, 0, SEEK_SET);
    const size_t length = fz_read(ctx, stream, head, sizeof(head));
    fz_seek(ctx, stream, 0, SEEK_SET);
    for (size_t i = 0; length > 4 && i + 4 <= length && head[i]; ++i)
        if (kw_le32(head + i) == LOCAL_HEADER)
            return int64_t(i);
    return -1;
}

struct EndRecord {
    uint64_t place;     // of the record in the file
    uint64_t directory; // offset and size as it states them
    uint64_t size;
    uint64_t count; // of the parts, often wrong
};

// Needs index->length, from which it counts back, and leaves the zip file's comment in the index.
// Where the short record has no room for the numbers, the zip64 one supplies them.
EndRecord readEndRecord(fz_context *ctx, fz_stream *stream, kw_archive_index *index)
{
    const uint64_t fileSize = index->length;
    unsigned char tail[0xffff + END_SIZE];
    const size_t wanted = std::min<uint64_t>(fileSize, sizeof(tail));
    const size_t length = kw_read_at(ctx, stream, fileSize - wanted, tail, wanted);
    // Starts where a record without a comment would lie and goes back: a comment of five bytes
    // takes five steps. The loop stops at 0 without testing that place, hence the second look at
    // the mark.
    size_t at = length < END_SIZE ? 0 : length - END_SIZE;
    while (at > 0 && kw_le32(tail + at) != END_RECORD)
        --at;
    if (length < END_SIZE || kw_le32(tail + at) != END_RECORD)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find end of central directory");
    EndRecord end = { fileSize - wanted + at, kw_le32(tail + at + 16), kw_le32(tail + at + 12),
        kw_le16(tail + at + 10) };
    const size_t comment = std::min<size_t>(kw_le16(tail + at + 20), length - at - END_SIZE);
    index->comment.assign(reinterpret_cast<char *>(tail) + at + END_SIZE, comment);

    unsigned char record[56];
    if ((kw_le16(tail + at + 10) == 0xffff || end.directory == 0xffffffff) && end.place >= 20
        && kw_read_at(ctx, stream, end.place - 20, record, 20) == 20 && kw_le32(record) == ZIP64_LOCATOR) {
        const uint64_t place = kw_le64(record + 8);
        if (place > fileSize || kw_read_at(ctx, stream, place, record, sizeof(record)) != sizeof(record)
            || kw_le32(record) != ZIP64_END_RECORD)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "wrong zip64 end of central directory signature (0x%x)",
                kw_le32(record));
        // place moves to the longer record as well, because the directory has to lie before that
        // one.
        end = { place, kw_le64(record + 48), kw_le64(record + 40), kw_le64(record + 32) };
    }
    return end;
}

// Offsets count from the beginning of the zip data or, when a program mended them, of the file.
bool findDirectory(fz_context *ctx, fz_stream *stream, const EndRecord &end, uint64_t prefix, uint64_t *base)
{
    // The base that fits if the directory ends right at the end record. With the record at 1000, a
    // size of 200 and a stated offset of 700 this is 100, and the directory is looked for at 800.
    // For a stated 900 it wraps below zero, and adding 900 again still gives 800.
    const uint64_t shift = end.place - end.size - end.directory;
    const uint64_t candidates[] = { prefix, 0, shift };
    // All bases are tried exactly before any is tried with a stray word. The word is not added to
    // base, so kw_read_zip_directory meets it first and steps over it.
    for (int stray = 0; stray <= 4; stray += 4)
        for (const uint64_t candidate : candidates) {
            unsigned char word[4];
            const uint64_t at = candidate + end.directory + stray;
            if (at < end.place && kw_read_at(ctx, stream, at, word, 4) == 4
                && kw_le32(word) == CENTRAL_RECORD) {
                *base = candidate;
                return true;
            }
        }
    return false;
}

void loadDirectory(fz_context *ctx, fz_stream *stream, kw_archive_index *index, uint64_t prefix)
{
    fz_seek(ctx, stream, 0, SEEK_END);
    index->length = uint64_t(fz_tell(ctx, stream));
    const EndRecord end = readEndRecord(ctx, stream, index);
    uint64_t base = 0;
    if (!findDirectory(ctx, stream, end, prefix, &base))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find the central directory");
    const uint64_t start = base + end.directory;
    index->prefix = prefix;
    index->base = base;
    index->directory = start;
    index->directoryEnd = start + end.size;
    // Takes everything up to the end record, as the stated size may be wrong. The difference is
    // positive because findDirectory accepts only places before that record.
    const auto data = static_cast<unsigned char *>(fz_malloc(ctx, end.place - start));
    fz_try(ctx)
    {
        kw_read_zip_directory(index, data, kw_read_at(ctx, stream, start, data, end.place - start), base);
        findCompact(index, start);
        index->torn = index->entries.size() < end.count;
        const auto &all = index->entries;
        // The offsets count from neither usual place, and no entry begins at the header that
        // findPrefix met: the directory speaks of data further back.
        index->inner = base != 0 && base != prefix
            && std::all_of(all.begin(), all.end(),
                [&](const ofd_zip_entry &entry) { return entry.offset > int64_t(prefix); });
    }
    fz_always(ctx) fz_free(ctx, data);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

fz_archive *kw_new_zip_archive(fz_context *ctx, fz_stream *stream, kw_archive_index *shared)
{
    return kw_new_archive(ctx, stream, "zip", readZipEntry, shared);
}

fz_archive *ofd_open_zip_archive_with_stream(fz_context *ctx, fz_stream *stream)
{
    // Tested before anything is made, so that a null stream or a foreign file raises with nothing
    // to give back.
    const int64_t prefix = stream ? findPrefix(ctx, stream) : -1;
    if (prefix < 0)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot recognize zip archive");
    fz_archive *archive = kw_new_zip_archive(ctx, stream);
    fz_try(ctx) loadDirectory(ctx, stream, kw_index_of(archive), uint64_t(prefix));
    fz_catch(ctx)
    {
        fz_drop_archive(ctx, archive);
        fz_rethrow(ctx);
    }
    return archive;
}

fz_archive *ofd_open_zip_archive(fz_context *ctx, const char *path)
{
    return kw_with(ctx, kw_open_steady_file(ctx, path), fz_drop_stream,
        [=](fz_stream *stream) { return ofd_open_zip_archive_with_stream(ctx, stream); });
}

// Reads the part's own header, because its name and extra field can have other lengths there than
// in the directory. The method is taken from it too, but the sizes come from the entry, since the
// header may leave them out.
int64_t ofd_find_zip_data(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, int *method, size_t *length)
{
    unsigned char head[LOCAL_SIZE + 4];
    const size_t got = kw_read_at(ctx, archive->file, entry->offset, head, sizeof(head));
    // The mark behind a stray word can be read only if at least 8 bytes have arrived.
    const int stray = got >= 8 && kw_le32(head) != LOCAL_HEADER ? 4 : 0;
    const unsigned char *local = head + stray;
    if (got < size_t(LOCAL_SIZE + stray) || kw_le32(local) != LOCAL_HEADER)
        ofd_throw(ctx, kw_is_steady(archive->file) ? OFD_ERROR_DAMAGED : OFD_ERROR_FILE_CHANGED,
            "wrong zip local file signature (0x%x)", got < 8 ? 0 : kw_le32(local));
    if (kw_le16(local + 6) & 1)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "zip content is encrypted");
    *method = int(kw_le16(local + 8));
    const int64_t start = entry->offset + stray + LOCAL_SIZE + kw_le16(local + 26) + kw_le16(local + 28);
    *length = *method == 0 ? entry->size : entry->compressed_size;
    const auto end = int64_t(kw_index_of(archive)->length);
    // Ten packed bytes allow 11 * 1032 = 11352; a larger stated size is refused before inflate
    // asks for the memory.
    const uint64_t most = *method == 0 ? entry->size : (*length + 1) * 1032; // that deflate can ever yield
    if (entry->size > std::min(entryLimit, most) || start > end || *length > size_t(end - start))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "wrong size of zip archive entry");
    return start;
}

// Counts only a name of equal length that differs in more than letter case: "dob.xml" for
// "doc.xml" does, "Doc.xml" does not. Backslashes and bytes beyond ASCII are left out, since the
// entry's name may have been converted from them. An unreadable header gives false.
bool ofd_is_misnamed(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry)
{
    const std::string &name = entry->name;
    const auto isPlain = [](char sign) { return sign > 0 && sign != '\\'; };
    if (!archive->file || !std::all_of(name.begin(), name.end(), isPlain))
        return false;
    std::string local(LOCAL_SIZE + name.size(), '\0');
    const auto bytes = reinterpret_cast<unsigned char *>(&local[0]);
    bool other = false;
    fz_var(other);
    fz_try(ctx) other = kw_read_at(ctx, archive->file, entry->offset, bytes, local.size()) == local.size()
        && kw_le32(bytes) == LOCAL_HEADER && kw_le16(bytes + 26) == name.size()
        && strncasecmp(&local[LOCAL_SIZE], name.c_str(), name.size()) != 0
        && std::find(local.begin() + LOCAL_SIZE, local.end(), '\\') == local.end();
    fz_catch(ctx) fz_warn(ctx, "no name of %s can be read: %s", name.c_str(), fz_caught_message(ctx));
    return other;
}

fz_buffer *ofd_read_zip_entry_raw(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, int *method)
{
    size_t length = 0;
    const int64_t start = ofd_find_zip_data(ctx, archive, entry, method, &length);
    const auto data = static_cast<unsigned char *>(fz_malloc(ctx, length + 1));
    fz_try(ctx)
    {
        if (kw_read_at(ctx, archive->file, start, data, length) != length)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "premature end of data in zip archive entry");
        data[length] = 0;
    }
    fz_catch(ctx)
    {
        fz_free(ctx, data);
        fz_rethrow(ctx);
    }
    return fz_new_buffer_from_data(ctx, data, length);
}

// Some programs state no sum.
static bool hasItsSum(fz_context *ctx, const ofd_zip_entry *entry, fz_buffer *bytes)
{
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, bytes, &data);
    return !entry->crc || libdeflate_crc32(0, data, length) == entry->crc;
}

void ofd_check_zip_entry(fz_context *ctx, const ofd_zip_entry *entry, int method, fz_buffer *raw)
{
    fz_buffer *bytes = method == 8 ? inflate(ctx, raw, entry->size) : fz_keep_buffer(ctx, raw);
    const bool right = hasItsSum(ctx, entry, bytes);
    fz_drop_buffer(ctx, bytes);
    if (!right)
        ofd_throw(ctx, OFD_ERROR_FILE_CHANGED, "another program has changed %s", entry->name.c_str());
}

fz_buffer *ofd_read_zip_entry(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry)
{
    int method = 0;
    fz_buffer *packed = nullptr, *result = nullptr;
    // True until the sum has been compared, so that an error on the way is noted like a wrong sum.
    // The wrong sum itself does not raise: the caller gets the bytes and can ask ofd_is_torn.
    bool torn = true;
    fz_var(packed);
    fz_var(result);
    fz_var(torn);
    fz_try(ctx)
    {
        packed = ofd_read_zip_entry_raw(ctx, archive, entry, &method);
        if (method != 0 && method != 8)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "unknown zip method: %d", method);
        // Only 0 and 8 get here. A stored part gets a second reference, so packed can be dropped
        // either way.
        result = method ? inflate(ctx, packed, entry->size) : fz_keep_buffer(ctx, packed);
        torn = !hasItsSum(ctx, entry, result);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, packed);
        ofd_note_sum(entry, !torn);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

// Reading moves a stream's position, so another thread needs its own stream; the index is shared
// and not read again. A growing archive is refused because its index still changes. Errors end in
// null.
fz_archive *ofd_open_second_reader(fz_context *ctx, fz_archive *archive)
{
    if (!kw_index_of(archive) || kw_index_of(archive)->growing)
        return nullptr;
    fz_stream *stream = nullptr;
    fz_archive *second = nullptr;
    fz_var(stream);
    fz_var(second);
    fz_try(ctx)
    {
        stream = kw_open_second_reader(ctx, archive->file);
        if (stream)
            second = kw_new_zip_archive(ctx, stream, kw_index_of(archive));
    }
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) second = nullptr;
    return second;
}
