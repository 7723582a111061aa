/*
 * Builds a zip file front to back: each entry's local header and bytes go to the output, while the
 * central directory grows in memory and is written last. New data and parts of folders are
 * deflated; entries of another zip file keep their packed bytes. Where such entries lie side by
 * side in a steady file, their whole range, headers included, is gathered and copied in one go.
 * Entries are listed before their bytes are written, so a gathered range has to go out before
 * anything else does and before closing. Unpacking a buffer into a folder checks the whole list of
 * entries before it makes the first file.
 */
#include "engine/fitz/zip_writer.h"

#include "engine/fitz/ascii.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/steady_file.h"
#include "engine/fitz/zip_records.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <libdeflate.h>
#include <unistd.h>

struct ofd_zip_writer {
    fz_output *out;
    // The first is cleared and filled again for each header written here. The second collects
    // directory records until closing, when the end records are put behind them.
    fz_buffer *local, *central;
    libdeflate_compressor *deflater;
    // Where the next local header will stand, counted from the writer's first byte. It includes
    // neighbours not yet written and is not asked of the output, so an entry must take exactly the
    // bytes that list() adds for it.
    uint64_t position;
    uint32_t now;
    int count;
    // Listed and not yet written: neighbours of another file, which are copied at once.
    fz_stream *neighbours;
    // The range in that stream, its end exclusive. No reference to the stream is taken, so it has
    // to stay open until the range is written, at the latest on closing.
    int64_t neighbours_begin, neighbours_end;
    bool stamped, closed;
};

static const uint64_t fileLimit = 0xffffffff; // offsets have 32 bits
// For the stated sizes of all entries of one archive together: 2 GiB.
static const uint64_t unpackLimit = uint64_t(1) << 31;
static const size_t copiedByKernel = 1 << 16;
static const int utf8Name = 0x800;
static const uint32_t sortedStamp = 0x56589307;

// What both headers say of an entry.
struct Facts {
    const char *name;
    int flags, method;
    uint32_t modified, crc;
    size_t compressed_size, size;
};

// Points into the given string and drops every leading slash: "//a/b" becomes "a/b".
static const char *withoutSlash(const char *name)
{
    while (*name == '/')
        ++name;
    return name;
}

static int flagsFor(const char *name) { return kw_is_ascii(name) ? 0 : utf8Name; }

// The 26 bytes that both headers share. With the mark before them they make the 30 of a local
// header; the directory record has 20 more around them. The time is passed separately because a
// stamped entry has another one in its local header than in the directory.
static void append(fz_context *ctx, fz_buffer *to, const Facts &entry, uint32_t modified)
{
    fz_append_int16_le(ctx, to, 20);
    fz_append_int16_le(ctx, to, entry.flags);
    fz_append_int16_le(ctx, to, entry.method);
    fz_append_int32_le(ctx, to, int(modified));
    fz_append_int32_le(ctx, to, int(entry.crc));
    fz_append_int32_le(ctx, to, int(entry.compressed_size));
    fz_append_int32_le(ctx, to, int(entry.size));
    fz_append_int16_le(ctx, to, int(strlen(entry.name)));
    // No extra fields: sizes of headers are reckoned as the fixed part and the name alone.
    fz_append_int16_le(ctx, to, 0);
}

// Into the directory, as the next one in the file.
static void list(fz_context *ctx, ofd_zip_writer *zip, const Facts &entry)
{
    // Both limits are checked before the first append, so an entry that is refused leaves
    // directory and position as they were. The name's length has a field of 16 bits.
    const size_t nameLength = strlen(entry.name);
    if (nameLength > 0xffff || zip->position + entry.compressed_size + nameLength + LOCAL_SIZE > fileLimit)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "package is too large");
    fz_append_int32_le(ctx, zip->central, CENTRAL_RECORD);
    fz_append_int16_le(ctx, zip->central, 0);
    append(ctx, zip->central, entry, entry.modified);
    fz_append_int16_le(ctx, zip->central, 0); // comment length
    fz_append_int32_le(ctx, zip->central, 0); // disk number, internal attributes
    fz_append_int32_le(ctx, zip->central, 0); // external attributes
    // Still the offset of this entry's local header; only afterwards does the position move behind
    // its data.
    fz_append_int32_le(ctx, zip->central, int(zip->position));
    fz_append_data(ctx, zip->central, entry.name, nameLength);
    zip->position += LOCAL_SIZE + nameLength + entry.compressed_size;
    ++zip->count;
}

// What is small passes through the buffers of both files, so that much of it costs few system calls.
static void copyData(fz_context *ctx, fz_output *out, fz_stream *from, int64_t offset, size_t length)
{
    const int file = kw_steady_descriptor(from);
    if (file >= 0 && length > copiedByKernel)
        return kw_write_from_file(ctx, out, file, offset, length);
    fz_seek(ctx, from, offset, SEEK_SET);
    while (length > 0) {
        // More may be buffered than was asked for, hence the minimum. The bytes are taken straight
        // from the stream's buffer, and moving rp is what consumes them. Nothing available means
        // that the file ended too early.
        const size_t got = std::min(length, fz_available(ctx, from, length));
        if (got == 0)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "premature end of data in zip archive entry");
        fz_write_data(ctx, out, from->rp, got);
        from->rp += got;
        length -= got;
    }
}

static void writeNeighbours(fz_context *ctx, ofd_zip_writer *zip)
{
    fz_stream *from = zip->neighbours;
    if (!from)
        return;
    // Forgotten before the copying, so that closing after a failure does not copy the range a
    // second time.
    zip->neighbours = nullptr;
    copyData(ctx, zip->out, from, zip->neighbours_begin, size_t(zip->neighbours_end - zip->neighbours_begin));
    // Asked after the copying, to notice a change that came while it went on. The bytes are in the
    // output by then, so the package cannot be used after this error.
    if (!kw_is_steady(from))
        ofd_throw(ctx, OFD_ERROR_FILE_CHANGED, "another program has changed the file");
}

// Whether the header before the entry's bytes calls it what the directory will.
static bool isCalledSo(fz_context *ctx, fz_stream *from, const ofd_zip_entry *entry)
{
    // Room for names up to 256 bytes. Entries with longer ones are not taken as neighbours and get
    // a new header instead.
    unsigned char header[LOCAL_SIZE + 256];
    const size_t length = entry->name.size(), all = LOCAL_SIZE + length;
    return length <= 256 && kw_read_at(ctx, from, uint64_t(entry->offset), header, all) == all
        && kw_le16(header + 26) == length && memcmp(header + LOCAL_SIZE, entry->name.data(), length) == 0;
}

// False when it is not written as it would be written here, or when this one has to look different.
static bool addNeighbour(fz_context *ctx, ofd_zip_writer *zip, fz_stream *from, const ofd_zip_entry *entry)
{
    const char *name = entry->name.c_str();
    // The old header is copied as it stands, so its flags must be those that would be written
    // here, and it needs a time, since a missing one is replaced by the current. The first entry
    // always gets a new header, which lets a stamp set before it take effect. A refusal here
    // changes nothing in the writer.
    if (!entry->compact || entry->flags != flagsFor(name) || !entry->modified || zip->count == 0
        || kw_steady_descriptor(from) < 0 || !isCalledSo(ctx, from, entry))
        return false;
    // A range grows only while the next entry begins exactly where it ends. With 100 to 350
    // gathered, an entry at 350 extends it; one at 400 has it written and begins another.
    if (zip->neighbours != from || zip->neighbours_end != entry->offset) {
        writeNeighbours(ctx, zip);
        zip->neighbours_begin = entry->offset;
    }
    zip->neighbours = from;
    // For an entry at 100 with a name of 5 bytes and 215 packed bytes: 100 + 30 + 5 + 215 = 350.
    zip->neighbours_end = entry->offset + int64_t(LOCAL_SIZE + entry->name.size() + entry->compressed_size);
    list(ctx, zip,
        { name, entry->flags, entry->method, entry->modified, entry->crc, entry->compressed_size,
            entry->size });
    return true;
}

// Writes the header; the caller writes the data behind it.
static void beginEntry(fz_context *ctx, ofd_zip_writer *zip, const Facts &entry)
{
    // The gathered range is already counted in the position, so it must be in the output before
    // this header, or the listed offsets would be wrong.
    writeNeighbours(ctx, zip);
    list(ctx, zip, entry);
    fz_clear_buffer(ctx, zip->local);
    fz_append_int32_le(ctx, zip->local, LOCAL_HEADER);
    // Only the local header carries the stamp; the directory keeps the entry's own time.
    append(ctx, zip->local, entry, zip->stamped ? sortedStamp : entry.modified);
    fz_append_data(ctx, zip->local, entry.name, strlen(entry.name));
    fz_write_buffer(ctx, zip->out, zip->local);
    zip->stamped = false;
}

// The local time as zip files have it, in steps of two seconds from 1980 on.
static uint32_t zipTime(time_t seconds)
{
    tm at = {};
    localtime_r(&seconds, &at);
    // Years count from 1900 in tm, so 80 is 1980; years outside 1980 to 2107 become the nearest of
    // these. The date fills the upper 16 bits, the time the lower: 14:30:20 gives 14 << 11 | 30 <<
    // 5 | 10, which is 0x73ca.
    return uint32_t(std::clamp(at.tm_year - 80, 0, 127) << 25 | (at.tm_mon + 1) << 21 | at.tm_mday << 16
        | at.tm_hour << 11 | at.tm_min << 5 | at.tm_sec / 2);
}

ofd_zip_writer *ofd_new_zip_writer(fz_context *ctx, fz_output *out)
{
    // The memory comes zeroed: position and count begin at 0, and the buffers are null for the
    // cleanup below if an allocation fails. The compressor is made last, so there is none to free
    // there.
    ofd_zip_writer *zip = fz_malloc_struct(ctx, ofd_zip_writer);
    fz_try(ctx)
    {
        zip->out = out;
        zip->now = zipTime(time(nullptr));
        zip->local = fz_new_buffer(ctx, 256);
        zip->central = fz_new_buffer(ctx, 4096);
        zip->deflater = libdeflate_alloc_compressor(6);
        if (!zip->deflater)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "new zip writer failed");
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, zip->central);
        fz_drop_buffer(ctx, zip->local);
        fz_free(ctx, zip);
        fz_rethrow(ctx);
    }
    return zip;
}

void ofd_pack_zip_tighter(ofd_zip_writer *zip)
{
    // Without memory for the new one the old compressor stays, and packing goes on as before.
    if (libdeflate_compressor *tighter = libdeflate_alloc_compressor(7)) {
        libdeflate_free_compressor(zip->deflater);
        zip->deflater = tighter;
    }
}

void ofd_stamp_next_zip_entry(ofd_zip_writer *zip) { zip->stamped = true; }

void ofd_write_zip_entry(fz_context *ctx, ofd_zip_writer *zip, const char *name, fz_buffer *bytes)
{
    unsigned char *data = nullptr;
    const size_t size = fz_buffer_storage(ctx, bytes, &data);
    const size_t room = libdeflate_deflate_compress_bound(zip->deflater, size);
    const auto packed = static_cast<unsigned char *>(fz_malloc(ctx, room));
    fz_try(ctx)
    {
        name = withoutSlash(name);
        // Packed completely before the header is written, since that states the packed length and
        // the checksum of the unpacked bytes. The room is the bound for this size, so 0 is not
        // expected even for empty input.
        const size_t length = libdeflate_deflate_compress(zip->deflater, data, size, packed, room);
        if (length == 0)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot deflate %s", name);
        beginEntry(
            ctx, zip, { name, flagsFor(name), 8, zip->now, libdeflate_crc32(0, data, size), length, size });
        fz_write_data(ctx, zip->out, packed, length);
    }
    fz_always(ctx) fz_free(ctx, packed);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Another program was faster than our private copy of the file: what is no longer whole must not be copied.
static void copyChecked(
    fz_context *ctx, ofd_zip_writer *zip, fz_archive *source, const ofd_zip_entry *entry, const Facts &facts)
{
    int method = 0;
    fz_buffer *bytes = ofd_read_zip_entry_raw(ctx, source, entry, &method);
    fz_try(ctx)
    {
        // Raises before anything is listed or written, so a damaged entry leaves no trace in the
        // package.
        ofd_check_zip_entry(ctx, entry, method, bytes);
        beginEntry(ctx, zip, facts);
        fz_write_buffer(ctx, zip->out, bytes);
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Such a part is read unpacked and goes through the deflating path, so it gets the writer's time
// and not one of its own.
static void copyFromFolder(
    fz_context *ctx, ofd_zip_writer *zip, fz_archive *source, const ofd_zip_entry *entry)
{
    fz_buffer *bytes = fz_read_archive_entry(ctx, source, entry->name.c_str());
    fz_try(ctx) ofd_write_zip_entry(ctx, zip, entry->name.c_str(), bytes);
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_copy_zip_entry_raw(
    fz_context *ctx, ofd_zip_writer *zip, fz_archive *source, const ofd_zip_entry *entry)
{
    if (strcmp(fz_archive_format(ctx, source), "zip") != 0)
        return copyFromFolder(ctx, zip, source, entry);
    const bool steady = kw_is_steady(source->file);
    if (steady && addNeighbour(ctx, zip, source->file, entry))
        return;
    const char *name = ofd_zip_entry_name(entry);
    // The two zeros are filled in by ofd_find_zip_data, which runs before the header is begun: if
    // it raises, no header without data is left behind.
    Facts facts = { name, flagsFor(name), 0, entry->modified ? entry->modified : zip->now, entry->crc, 0,
        entry->size };
    const int64_t offset = ofd_find_zip_data(ctx, source, entry, &facts.method, &facts.compressed_size);
    if (!steady)
        return copyChecked(ctx, zip, source, entry, facts);
    beginEntry(ctx, zip, facts);
    copyData(ctx, zip->out, source->file, offset, facts.compressed_size);
}

static void appendLong(fz_context *ctx, fz_buffer *to, uint64_t value)
{
    fz_append_int32_le(ctx, to, int(value));
    fz_append_int32_le(ctx, to, int(value >> 32));
}

static void appendLargeEnd(fz_context *ctx, ofd_zip_writer *zip, size_t directorySize)
{
    fz_append_int32_le(ctx, zip->central, ZIP64_END_RECORD);
    // Two versions of 2 bytes, two disk numbers of 4, and four values of 8: 4 + 8 + 32 = 44.
    appendLong(ctx, zip->central, 44); // bytes that follow
    fz_append_int16_le(ctx, zip->central, 45);
    fz_append_int16_le(ctx, zip->central, 45);
    appendLong(ctx, zip->central, 0); // disks
    appendLong(ctx, zip->central, uint64_t(zip->count));
    appendLong(ctx, zip->central, uint64_t(zip->count));
    appendLong(ctx, zip->central, directorySize);
    appendLong(ctx, zip->central, zip->position);
    fz_append_int32_le(ctx, zip->central, ZIP64_LOCATOR);
    fz_append_int32_le(ctx, zip->central, 0); // the disk of that record
    // The large end record stands directly behind the directory, in the same buffer.
    appendLong(ctx, zip->central, zip->position + directorySize);
    fz_append_int32_le(ctx, zip->central, 1); // disks
}

void ofd_close_zip_writer(fz_context *ctx, ofd_zip_writer *zip, const char *comment)
{
    writeNeighbours(ctx, zip);
    unsigned char *directory = nullptr;
    // Taken before the end records are appended to the same buffer, as they do not count as part
    // of the directory.
    const size_t size = fz_buffer_storage(ctx, zip->central, &directory);
    if (!comment)
        comment = "KWPW";
    if (zip->position + size > fileLimit)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "package is too large");
    // 0xffff in the small field sends readers to the large record, so exactly 65535 entries need
    // that one too. For 70000 the small field says 65535.
    const int count = std::min(zip->count, 0xffff); // the real one stands in a record of its own
    if (count == 0xffff)
        appendLargeEnd(ctx, zip, size);
    fz_append_int32_le(ctx, zip->central, END_RECORD);
    fz_append_int32_le(ctx, zip->central, 0); // disks
    fz_append_int16_le(ctx, zip->central, count);
    fz_append_int16_le(ctx, zip->central, count);
    fz_append_int32_le(ctx, zip->central, int(size));
    fz_append_int32_le(ctx, zip->central, int(zip->position));
    fz_append_int16_le(ctx, zip->central, int(strlen(comment)));
    fz_append_string(ctx, zip->central, comment);
    fz_write_buffer(ctx, zip->out, zip->central);
    zip->closed = true;
}

void ofd_drop_zip_writer(fz_context *ctx, ofd_zip_writer *zip)
{
    if (!zip)
        return;
    // Happens when an error ended the writing early. Neighbours still waiting are not written
    // then, and the output is left to its owner.
    if (!zip->closed)
        fz_warn(ctx, "dropping unclosed zip writer");
    libdeflate_free_compressor(zip->deflater);
    fz_drop_buffer(ctx, zip->central);
    fz_drop_buffer(ctx, zip->local);
    fz_free(ctx, zip);
}

fz_buffer *ofd_zip_directory_to_buffer(fz_context *ctx, const char *folder)
{
    // The folder's archive encloses the whole writing, so it is dropped only after the package has
    // been closed.
    return kw_with(ctx, ofd_open_folder_archive(ctx, folder), fz_drop_archive, [=](fz_archive *source) {
        return kw_new_zip(ctx, [=](ofd_zip_writer *zip) {
            for (int i = 0; i < fz_count_archive_entries(ctx, source); ++i)
                ofd_copy_zip_entry_raw(ctx, zip, source, ofd_archive_entry_at(source, i));
        });
    });
}

// Follows the name part by part, without looking at the disk. "a/../b" goes 1, 0, 1 and passes;
// "a/../../b" reaches -1 and is refused, as are "", "." and "a/..", which end at 0. A leading "/"
// would count as a part of its own and needs its own test.
static bool staysInside(const char *name)
{
    int depth = 0;
    for (const auto &part : std::filesystem::path(name))
        if ((depth += part == ".." ? -1 : part != ".") < 0)
            return false;
    return *name != '/' && depth > 0;
}

static bool makeFolderOf(const char *file)
{
    std::error_code error;
    // Folders that exist already are no error. With the error code nothing is thrown, and the
    // caller can raise in the way of the context.
    std::filesystem::create_directories(std::filesystem::path(file).parent_path(), error);
    return !error;
}

static size_t unpack(fz_context *ctx, fz_archive *archive, int place, const char *folder)
{
    const char *name = ofd_archive_entry_at(archive, place)->name.c_str();
    fz_buffer *bytes = fz_read_archive_entry(ctx, archive, name);
    size_t size = 0;
    char *path = nullptr;
    // Both change inside the try, and the path is freed after a jump out of it.
    fz_var(path);
    fz_var(size);
    fz_try(ctx)
    {
        path = fz_asprintf(ctx, "%s/%s", folder, name);
        if (!makeFolderOf(path))
            ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot make a folder for %s", path);
        fz_save_buffer(ctx, bytes, path);
        size = fz_buffer_storage(ctx, bytes, nullptr);
    }
    fz_always(ctx)
    {
        fz_free(ctx, path);
        fz_drop_buffer(ctx, bytes);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return size;
}

size_t ofd_unzip_to_folder(fz_context *ctx, fz_buffer *zip, const char *folder)
{
    fz_stream *stream = fz_open_buffer(ctx, zip);
    fz_archive *archive = nullptr;
    size_t total = 0;
    fz_var(archive);
    fz_var(total);
    fz_try(ctx)
    {
        archive = ofd_open_zip_archive_with_stream(ctx, stream);
        const int count = fz_count_archive_entries(ctx, archive);
        uint64_t stated = 0;
        // A pass of its own over all names and stated sizes, so that a bad last entry is found
        // before the first file is written. Exactly 2 GiB still passes; one byte more is refused.
        for (int i = 0; i < count; ++i) {
            const ofd_zip_entry *entry = ofd_archive_entry_at(archive, i);
            if (entry && (!staysInside(entry->name.c_str()) || (stated += entry->size) > unpackLimit))
                ofd_throw(ctx, OFD_ERROR_GENERIC, "refused to unpack %s", entry->name.c_str());
        }
        for (int i = 0; i < count; ++i) {
            const ofd_zip_entry *entry = ofd_archive_entry_at(archive, i);
            // Names are not empty here, as the first pass refuses those. Entries for folders are
            // skipped: a folder is made only when a file needs it.
            if (entry && entry->name.back() != '/')
                total += unpack(ctx, archive, i, folder);
        }
    }
    fz_always(ctx)
    {
        fz_drop_archive(ctx, archive);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return total;
}
