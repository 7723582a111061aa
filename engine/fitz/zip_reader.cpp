#include "engine/fitz/zip_reader.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/fitz/util.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <filesystem>
#include <libdeflate.h>
#include <unordered_map>
#include <zlib.h>

namespace {

enum : uint32_t {
    LOCAL_HEADER = 0x04034b50,
    CENTRAL_RECORD = 0x02014b50,
    END_RECORD = 0x06054b50,
    ZIP64_LOCATOR = 0x07064b50,
    ZIP64_END_RECORD = 0x06064b50,
};
enum { LOCAL_SIZE = 30, CENTRAL_SIZE = 46, END_SIZE = 22, PREFIX_LIMIT = 960 };
const uint64_t entryLimit = 0x7fffffff; // bytes of one part

// Names as MuPDF asks for them: it cleans "a/./b" and "a//b" before it looks a part up.
std::string keyOf(const char *name)
{
    while (*name == '/')
        ++name;
    std::string key = name;
    if (key.find("//") == std::string::npos && key.find("./") == std::string::npos
        && (key.empty() || key.back() != '.'))
        return key; // as nearly all are
    const bool folder = !key.empty() && key.back() == '/';
    if (!key.empty())
        key.resize(strlen(fz_cleanname(key.data())));
    return folder ? key + "/" : key;
}

std::string foldedKey(const char *name) { return kw_ascii_lower(keyOf(name)); }

// What an archive holds, by name. Entries stay where they are while others are added.
struct Index {
    std::deque<ofd_zip_entry> entries;
    std::unordered_map<std::string, size_t> names;
    std::unordered_map<std::string, size_t> folded; // of the first entries, as far as somebody needed it
    size_t foldedCount = 0;
    std::string comment;
    std::string folder;  // of a folder archive
    uint64_t length = 0; // of the file; of a download as far as its parts are taken up
    bool growing = false;

    const ofd_zip_entry *find(const char *name)
    {
        const std::string key = name ? keyOf(name) : "";
        const auto found = names.find(key);
        if (found == names.end())
            return nullptr;
        ofd_zip_entry *entry = &entries[found->second];
        entry->called_as_stored |= !entry->stored_name.empty() && key == keyOf(entry->stored_name.c_str());
        return entry;
    }
    const ofd_zip_entry *findFolded(const char *name)
    {
        for (; foldedCount < entries.size(); ++foldedCount)
            folded.emplace(foldedKey(entries[foldedCount].name.c_str()), foldedCount);
        const auto found = name ? folded.find(foldedKey(name)) : folded.end();
        return found == folded.end() ? nullptr : &entries[found->second];
    }
    void add(ofd_zip_entry entry)
    {
        if (entry.name.empty())
            return;
        names.emplace(
            keyOf(entry.name.c_str()), entries.size()); // of two parts with one name the first counts
        if (!entry.stored_name.empty())
            names.emplace(keyOf(entry.stored_name.c_str()), entries.size());
        entries.push_back(std::move(entry));
    }
};

struct Archive {
    fz_archive super;
    Index *index;
    bool borrows_index;
};

Index *indexOf(fz_archive *archive) { return reinterpret_cast<Archive *>(archive)->index; }

uint32_t get16(const unsigned char *at) { return at[0] | at[1] << 8; }
uint32_t get32(const unsigned char *at) { return get16(at) | get16(at + 2) << 16; }
uint64_t get64(const unsigned char *at) { return get32(at) | uint64_t(get32(at + 4)) << 32; }

// Names are UTF-8 or, by many Chinese programs, GBK without any mark. Two-byte sequences alone can be both:
// such an entry is found under either reading.
void setName(ofd_zip_entry *entry, std::string name, bool markedUtf8)
{
    name.erase(std::min(name.find('\0'), name.size())); // nobody can ask for more
    const bool utf8 = kw_is_utf8(name.data(), name.size());
    const auto isLong = [](unsigned char c) { return c >= 0xe0; };
    const auto isAscii = [](unsigned char c) { return c < 0x80; };
    const bool sure = utf8
        && (markedUtf8 || std::all_of(name.begin(), name.end(), isAscii)
            || std::any_of(name.begin(), name.end(), isLong));
    std::string converted;
    if (!sure && kw_to_utf8("GB18030", name.data(), name.size(), &converted)) {
        if (utf8)
            entry->stored_name = name.substr(std::min(name.find_first_not_of('/'), name.size()));
        name = std::move(converted);
    }
    std::replace(name.begin(), name.end(), '\\', '/');
    entry->name = name.substr(std::min(name.find_first_not_of('/'), name.size()));
}

struct Bytes {
    const unsigned char *at, *end;
};

Bytes findExtra(const unsigned char *extra, size_t length, uint32_t type)
{
    while (length >= 4) {
        const size_t size = std::min<size_t>(get16(extra + 2), length - 4);
        const unsigned char *at = extra + 4, *const end = at + size;
        if (get16(extra) == type)
            return { at, end };
        extra = end;
        length -= 4 + size;
    }
    return { nullptr, nullptr };
}

// Sizes and offset that do not fit 32 bits stand in an extra field, in this order.
void applyZip64(const unsigned char *extra, size_t length, ofd_zip_entry *entry, uint64_t *offset)
{
    Bytes field = findExtra(extra, length, 1);
    for (uint64_t *value : { &entry->size, &entry->compressed_size, offset })
        if (*value == 0xffffffff && field.end - field.at >= 8) {
            *value = get64(field.at);
            field.at += 8;
        }
}

// The name at `at`, with the extra fields behind it. One of them may say it in UTF-8, for the very bytes of
// whose CRC it speaks.
void readName(
    ofd_zip_entry *entry, const unsigned char *at, size_t length, size_t extraLength, uint32_t flags)
{
    const Bytes utf8 = findExtra(at + length, extraLength, 0x7075);
    const auto text = [](const unsigned char *from, const unsigned char *to) {
        return std::string(reinterpret_cast<const char *>(from), size_t(to - from));
    };
    const bool stated = utf8.end - utf8.at > 5 && utf8.at[0] == 1
        && get32(utf8.at + 1) == libdeflate_crc32(0, at, length);
    setName(entry, stated ? text(utf8.at + 5, utf8.end) : text(at, at + length), stated || flags & 0x800);
}

// Reads records for as long as there are any: the count in the end record is often wrong. One stray word
// before a record is passed over.
void readDirectory(Index *index, const unsigned char *at, size_t length, uint64_t base)
{
    while (length >= CENTRAL_SIZE) {
        if (get32(at) != CENTRAL_RECORD) {
            at += 4;
            length -= 4;
            if (length < CENTRAL_SIZE || get32(at) != CENTRAL_RECORD)
                return;
        }
        const size_t nameLength = get16(at + 28), extraLength = get16(at + 30),
                     commentLength = get16(at + 32);
        if (length - CENTRAL_SIZE < nameLength + extraLength)
            return;
        ofd_zip_entry entry = {};
        entry.flags = uint16_t(get16(at + 8));
        entry.method = uint16_t(get16(at + 10));
        entry.modified = get32(at + 12);
        entry.crc = get32(at + 16);
        entry.compressed_size = get32(at + 20);
        entry.size = get32(at + 24);
        uint64_t offset = get32(at + 42);
        const unsigned char *name = at + CENTRAL_SIZE;
        applyZip64(name + nameLength, extraLength, &entry, &offset);
        entry.offset = int64_t(std::min<uint64_t>(offset, INT64_MAX / 2) + base);
        readName(&entry, name, nameLength, extraLength, get16(at + 8));
        index->add(std::move(entry));
        const size_t size = std::min(length, CENTRAL_SIZE + nameLength + extraLength + commentLength);
        at += size;
        length -= size;
    }
}

void findCompact(Index *index, uint64_t directory)
{
    const size_t count = index->entries.size();
    for (size_t i = 0; i < count; ++i) {
        ofd_zip_entry &entry = index->entries[i];
        const uint64_t next = i + 1 < count ? uint64_t(index->entries[i + 1].offset) : directory;
        entry.compact = entry.stored_name.empty()
            && next == uint64_t(entry.offset) + LOCAL_SIZE + entry.name.size() + entry.compressed_size;
    }
}

// ---- archive functions ----

void dropArchive(fz_context *, fz_archive *archive)
{
    if (!reinterpret_cast<Archive *>(archive)->borrows_index)
        delete indexOf(archive);
}
bool isOurs(const fz_archive *archive) { return archive && archive->drop_archive == dropArchive; }
int countEntries(fz_context *, fz_archive *archive) { return int(indexOf(archive)->entries.size()); }

const char *listEntry(fz_context *, fz_archive *archive, int place)
{
    const Index *index = indexOf(archive);
    return place >= 0 && size_t(place) < index->entries.size() ? index->entries[place].name.c_str() : nullptr;
}

int hasEntry(fz_context *, fz_archive *archive, const char *name)
{
    return indexOf(archive)->find(name) != nullptr;
}

const ofd_zip_entry *findOrThrow(fz_context *ctx, fz_archive *archive, const char *name)
{
    const ofd_zip_entry *entry = indexOf(archive)->find(name);
    if (!entry)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find named zip archive entry");
    return entry;
}

// Making one takes longer than unpacking a small part.
libdeflate_decompressor *ownInflater()
{
    struct Inflater {
        libdeflate_decompressor *handle = libdeflate_alloc_decompressor();
        ~Inflater() { libdeflate_free_decompressor(handle); }
    };
    static thread_local const Inflater inflater;
    return inflater.handle;
}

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

fz_buffer *unpackEntry(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry)
{
    int method = 0;
    fz_buffer *packed = ofd_read_zip_entry_raw(ctx, archive, entry, &method), *result = nullptr;
    if (method == 0)
        return packed;
    fz_var(result);
    fz_try(ctx)
    {
        if (method != 8)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "unknown zip method: %d", method);
        result = inflate(ctx, packed, entry->size);
    }
    fz_always(ctx) fz_drop_buffer(ctx, packed);
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

fz_buffer *readZipEntry(fz_context *ctx, fz_archive *archive, const char *name)
{
    return unpackEntry(ctx, archive, findOrThrow(ctx, archive, name));
}

// From memory, so that two open entries do not move the file's position under each other.
fz_stream *openEntry(fz_context *ctx, fz_archive *archive, const char *name)
{
    fz_buffer *buffer = archive->read_entry(ctx, archive, name);
    fz_stream *stream = nullptr;
    fz_var(stream);
    fz_try(ctx) stream = fz_open_buffer(ctx, buffer);
    fz_always(ctx) fz_drop_buffer(ctx, buffer);
    fz_catch(ctx) fz_rethrow(ctx);
    return stream;
}

Archive *newArchive(fz_context *ctx, fz_stream *stream, const char *format)
{
    Archive *archive = fz_new_derived_archive(ctx, stream, Archive);
    archive->super.format = format;
    archive->super.drop_archive = dropArchive;
    archive->super.count_entries = countEntries;
    archive->super.list_entry = listEntry;
    archive->super.has_entry = hasEntry;
    archive->super.read_entry = readZipEntry;
    archive->super.open_entry = openEntry;
    archive->index = new Index;
    return archive;
}

// ---- opening zip files ----

int64_t findPrefix(fz_context *ctx, fz_stream *stream) // where the zip file begins, or -1
{
    unsigned char head[PREFIX_LIMIT];
    fz_seek(ctx, stream, 0, SEEK_SET);
    const size_t length = fz_read(ctx, stream, head, sizeof(head));
    fz_seek(ctx, stream, 0, SEEK_SET);
    for (size_t i = 0; length > 4 && i + 4 <= length && head[i]; ++i)
        if (get32(head + i) == LOCAL_HEADER)
            return int64_t(i);
    return -1;
}

size_t readAt(fz_context *ctx, fz_stream *stream, uint64_t offset, unsigned char *data, size_t length)
{
    fz_seek(ctx, stream, int64_t(offset), SEEK_SET);
    return fz_read(ctx, stream, data, length);
}

struct EndRecord {
    uint64_t place;     // of the record in the file
    uint64_t directory; // offset and size as it states them
    uint64_t size;
};

EndRecord readEndRecord(fz_context *ctx, fz_stream *stream, Index *index)
{
    const uint64_t fileSize = index->length;
    unsigned char tail[0xffff + END_SIZE];
    const size_t wanted = std::min<uint64_t>(fileSize, sizeof(tail));
    const size_t length = readAt(ctx, stream, fileSize - wanted, tail, wanted);
    size_t at = length < END_SIZE ? 0 : length - END_SIZE;
    while (at > 0 && get32(tail + at) != END_RECORD)
        --at;
    if (length < END_SIZE || get32(tail + at) != END_RECORD)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find end of central directory");
    EndRecord end = { fileSize - wanted + at, get32(tail + at + 16), get32(tail + at + 12) };
    const size_t comment = std::min<size_t>(get16(tail + at + 20), length - at - END_SIZE);
    index->comment.assign(reinterpret_cast<char *>(tail) + at + END_SIZE, comment);

    unsigned char record[56];
    if ((get16(tail + at + 10) == 0xffff || end.directory == 0xffffffff) && end.place >= 20
        && readAt(ctx, stream, end.place - 20, record, 20) == 20 && get32(record) == ZIP64_LOCATOR) {
        const uint64_t place = get64(record + 8);
        if (place > fileSize || readAt(ctx, stream, place, record, sizeof(record)) != sizeof(record)
            || get32(record) != ZIP64_END_RECORD)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "wrong zip64 end of central directory signature (0x%x)",
                get32(record));
        end = { place, get64(record + 48), get64(record + 40) };
    }
    return end;
}

// Offsets count from the beginning of the zip data or, when a program mended them, of the file.
bool findDirectory(fz_context *ctx, fz_stream *stream, const EndRecord &end, uint64_t prefix, uint64_t *base)
{
    const uint64_t shift = end.place - end.size - end.directory;
    const uint64_t candidates[] = { prefix, 0, shift };
    for (int stray = 0; stray <= 4; stray += 4)
        for (const uint64_t candidate : candidates) {
            unsigned char word[4];
            const uint64_t at = candidate + end.directory + stray;
            if (at < end.place && readAt(ctx, stream, at, word, 4) == 4 && get32(word) == CENTRAL_RECORD) {
                *base = candidate;
                return true;
            }
        }
    return false;
}

void loadDirectory(fz_context *ctx, fz_stream *stream, Index *index, uint64_t prefix)
{
    fz_seek(ctx, stream, 0, SEEK_END);
    index->length = uint64_t(fz_tell(ctx, stream));
    const EndRecord end = readEndRecord(ctx, stream, index);
    uint64_t base = 0;
    if (!findDirectory(ctx, stream, end, prefix, &base))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find the central directory");
    const uint64_t start = base + end.directory;
    const auto data = static_cast<unsigned char *>(fz_malloc(ctx, end.place - start));
    fz_try(ctx)
    {
        readDirectory(index, data, readAt(ctx, stream, start, data, end.place - start), base);
        findCompact(index, start);
    }
    fz_always(ctx) fz_free(ctx, data);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- downloads ----

// Writers that cannot go back in their output put the sizes behind the data, after a mark.
size_t findDescriptor(const unsigned char *data, size_t length, ofd_zip_entry *entry)
{
    const unsigned char mark[] = { 0x50, 0x4b, 0x07, 0x08 };
    for (const unsigned char *at = data; length - (at - data) >= 16; ++at) {
        at = static_cast<const unsigned char *>(memmem(at, length - (at - data), mark, sizeof(mark)));
        if (!at || length - (at - data) < 16)
            return 0;
        if (get32(at + 8) == size_t(at - data)) {
            entry->crc = get32(at + 4);
            entry->compressed_size = get32(at + 8);
            entry->size = get32(at + 12);
            return at - data + 16;
        }
    }
    return 0;
}

enum Arrival { TAKEN, INCOMPLETE, ENCRYPTED };

// Moves index->length behind each record that is there completely.
Arrival takeRecord(Index *index, const unsigned char *file, size_t received)
{
    const unsigned char *at = file + index->length;
    const size_t left = received - index->length;
    if (left < 4)
        return INCOMPLETE;
    if (get32(at) != LOCAL_HEADER) { // the directory and what may stand between records change nothing
        index->length += 1;
        return TAKEN;
    }
    if (left < LOCAL_SIZE)
        return INCOMPLETE;
    const uint32_t flags = get16(at + 6);
    if (flags & 1)
        return ENCRYPTED;
    const size_t nameLength = get16(at + 26), head = LOCAL_SIZE + nameLength + get16(at + 28);
    if (left < head)
        return INCOMPLETE;
    ofd_zip_entry entry = {};
    entry.crc = get32(at + 14);
    entry.compressed_size = get32(at + 18);
    entry.size = get32(at + 22);
    entry.offset = int64_t(index->length);
    size_t packed = entry.compressed_size;
    if ((flags & 8) && packed == 0) {
        packed = findDescriptor(at + head, left - head, &entry);
        if (packed == 0)
            return INCOMPLETE;
    }
    if (left - head < packed)
        return INCOMPLETE;
    readName(&entry, at + LOCAL_SIZE, nameLength, get16(at + 28), flags);
    index->add(std::move(entry));
    index->length += head + packed;
    return TAKEN;
}

// ---- folders ----

void listFolder(Index *index, const char *path)
{
    namespace fs = std::filesystem;
    index->folder = path;
    std::error_code error;
    const auto options = fs::directory_options::skip_permission_denied;
    for (fs::recursive_directory_iterator at(path, options, error), end; !error && at != end;
         at.increment(error)) {
        std::error_code ignored;
        if (at.depth() > 64)
            at.disable_recursion_pending();
        if (!fs::is_regular_file(at->symlink_status(ignored)))
            continue;
        ofd_zip_entry entry = {};
        entry.name = at->path().lexically_relative(path).generic_string();
        entry.size = at->file_size(ignored);
        index->add(std::move(entry));
    }
}

fz_buffer *readFolderEntry(fz_context *ctx, fz_archive *archive, const char *name)
{
    const ofd_zip_entry *entry = findOrThrow(ctx, archive, name);
    const char *folder = indexOf(archive)->folder.c_str();
    char *path = fz_asprintf(ctx, "%s/%s", folder, entry->name.c_str());
    fz_buffer *buffer = nullptr;
    fz_var(buffer);
    fz_try(ctx) buffer = fz_read_file(ctx, path);
    fz_always(ctx) fz_free(ctx, path);
    fz_catch(ctx) fz_rethrow(ctx);
    return buffer;
}

} // namespace

fz_archive *ofd_open_zip_archive_with_stream(fz_context *ctx, fz_stream *stream)
{
    const int64_t prefix = stream ? findPrefix(ctx, stream) : -1;
    if (prefix < 0)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot recognize zip archive");
    fz_archive *archive = &newArchive(ctx, stream, "zip")->super;
    fz_try(ctx) loadDirectory(ctx, stream, indexOf(archive), uint64_t(prefix));
    fz_catch(ctx)
    {
        fz_drop_archive(ctx, archive);
        fz_rethrow(ctx);
    }
    return archive;
}

fz_archive *ofd_open_zip_archive(fz_context *ctx, const char *path)
{
    fz_stream *stream = kw_open_steady_file(ctx, path);
    fz_archive *archive = nullptr;
    fz_var(archive);
    fz_try(ctx) archive = ofd_open_zip_archive_with_stream(ctx, stream);
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
    return archive;
}

fz_archive *ofd_open_folder_archive(fz_context *ctx, const char *path)
{
    if (!path || !fz_is_directory(ctx, path))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot open folder %s", path ? path : "");
    fz_archive *archive = &newArchive(ctx, nullptr, "dir")->super;
    archive->read_entry = readFolderEntry;
    listFolder(indexOf(archive), path);
    return archive;
}

fz_archive *ofd_open_progressive_zip(fz_context *ctx, fz_stream *stream)
{
    fz_archive *archive = &newArchive(ctx, stream, "zip")->super;
    indexOf(archive)->growing = true;
    fz_try(ctx) try_ensure_zip_entries(ctx, archive);
    fz_catch(ctx)
    {
        fz_drop_archive(ctx, archive);
        fz_rethrow(ctx);
    }
    return archive;
}

void try_ensure_zip_entries(fz_context *ctx, fz_archive *archive)
{
    Index *index = isOurs(archive) ? indexOf(archive) : nullptr;
    if (!index || !index->growing)
        return;
    const fz_stream *stream = archive->file;
    const auto received = size_t(stream->pos);
    Arrival arrival = TAKEN;
    while (arrival == TAKEN && index->length < received)
        arrival = takeRecord(index, stream->wp - received, received);
    if (arrival == ENCRYPTED)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "zip content is encrypted");
}

const ofd_zip_entry *ofd_find_archive_entry(fz_archive *archive, const char *name)
{
    return isOurs(archive) ? indexOf(archive)->find(name) : nullptr;
}

const ofd_zip_entry *ofd_find_archive_entry_folded(fz_archive *archive, const char *name)
{
    return isOurs(archive) ? indexOf(archive)->findFolded(name) : nullptr;
}

const ofd_zip_entry *ofd_archive_entry_at(fz_archive *archive, int place)
{
    const char *name = isOurs(archive) ? listEntry(nullptr, archive, place) : nullptr;
    const ofd_zip_entry *entry = name ? &indexOf(archive)->entries[place] : nullptr;
    return entry && indexOf(archive)->find(name) == entry ? entry : nullptr;
}

const ofd_zip_entry *ofd_hidden_archive_entry_at(fz_archive *archive, int place)
{
    const char *name = isOurs(archive) ? listEntry(nullptr, archive, place) : nullptr;
    return name && !ofd_archive_entry_at(archive, place) ? &indexOf(archive)->entries[place] : nullptr;
}

const char *ofd_zip_entry_name(const ofd_zip_entry *entry)
{
    return (entry->called_as_stored ? entry->stored_name : entry->name).c_str();
}

int64_t ofd_find_zip_data(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, int *method, size_t *length)
{
    unsigned char head[LOCAL_SIZE + 4];
    const size_t got = readAt(ctx, archive->file, entry->offset, head, sizeof(head));
    const int stray = got >= 8 && get32(head) != LOCAL_HEADER ? 4 : 0;
    const unsigned char *local = head + stray;
    if (got < size_t(LOCAL_SIZE + stray) || get32(local) != LOCAL_HEADER)
        ofd_throw(ctx, kw_is_steady(archive->file) ? OFD_ERROR_GENERIC : OFD_ERROR_FILE_CHANGED,
            "wrong zip local file signature (0x%x)", got < 8 ? 0 : get32(local));
    if (get16(local + 6) & 1)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "zip content is encrypted");
    *method = int(get16(local + 8));
    const int64_t start = entry->offset + stray + LOCAL_SIZE + get16(local + 26) + get16(local + 28);
    *length = *method == 0 ? entry->size : entry->compressed_size;
    const auto end = int64_t(indexOf(archive)->length);
    const uint64_t most = *method == 0 ? entry->size : (*length + 1) * 1032; // that deflate can ever yield
    if (entry->size > std::min(entryLimit, most) || start > end || *length > size_t(end - start))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "wrong size of zip archive entry");
    return start;
}

fz_buffer *ofd_read_zip_entry_raw(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, int *method)
{
    size_t length = 0;
    const int64_t start = ofd_find_zip_data(ctx, archive, entry, method, &length);
    const auto data = static_cast<unsigned char *>(fz_malloc(ctx, length + 1));
    fz_try(ctx)
    {
        if (readAt(ctx, archive->file, start, data, length) != length)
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

void ofd_check_zip_entry(fz_context *ctx, const ofd_zip_entry *entry, int method, fz_buffer *raw)
{
    fz_buffer *bytes = method == 8 ? inflate(ctx, raw, entry->size) : fz_keep_buffer(ctx, raw);
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, bytes, &data);
    const bool right = libdeflate_crc32(0, data, length) == entry->crc;
    fz_drop_buffer(ctx, bytes);
    if (!right)
        ofd_throw(ctx, OFD_ERROR_FILE_CHANGED, "another program has changed %s", entry->name.c_str());
}

static const size_t pieceSize = 1 << 18;

// One piece of packed bytes; answers whether more may follow.
static bool inflatePiece(
    fz_context *ctx, z_stream *inflater, unsigned char *room, ofd_take_bytes *take, void *user)
{
    int result = Z_OK;
    do {
        inflater->next_out = room;
        inflater->avail_out = pieceSize;
        result = ::inflate(inflater, Z_NO_FLUSH);
        if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "zlib inflate error: damaged data");
        take(user, room, pieceSize - inflater->avail_out);
    } while (result == Z_OK && inflater->avail_out == 0);
    return result != Z_STREAM_END;
}

static void streamLarge(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, ofd_take_bytes *take, void *user)
{
    int method = 0;
    size_t rest = 0;
    int64_t at = ofd_find_zip_data(ctx, archive, entry, &method, &rest);
    z_stream inflater = {};
    if ((method != 0 && method != 8) || inflateInit2(&inflater, -MAX_WBITS) != Z_OK)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "unknown zip method: %d", method);
    unsigned char *pieces = nullptr;
    fz_var(pieces);
    fz_try(ctx)
    {
        pieces = static_cast<unsigned char *>(fz_malloc(ctx, 2 * pieceSize));
        bool more = true;
        while (more && rest) {
            const size_t length = readAt(ctx, archive->file, at, pieces, std::min(rest, pieceSize));
            if (!length)
                ofd_throw(ctx, OFD_ERROR_GENERIC, "premature end of data in zip archive entry");
            inflater.next_in = pieces;
            inflater.avail_in = uInt(length);
            if (method == 0)
                take(user, pieces, length);
            else
                more = inflatePiece(ctx, &inflater, pieces + pieceSize, take, user);
            if (inflater.total_out > entry->size)
                ofd_throw(ctx, OFD_ERROR_GENERIC, "zlib inflate error: more data than stated");
            at += int64_t(length);
            rest -= length;
        }
        if (method != 0 && more) // readers of the whole part refuse it, too
            ofd_throw(ctx, OFD_ERROR_GENERIC, "zlib inflate error: unfinished data");
    }
    fz_always(ctx)
    {
        inflateEnd(&inflater);
        fz_free(ctx, pieces);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_stream_zip_entry(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, ofd_take_bytes *take, void *user)
{
    if (archive->file && entry->size > pieceSize) {
        streamLarge(ctx, archive, entry, take, user);
        return;
    }
    // By its place: another part may hide it under its name.
    fz_buffer *bytes = archive->file ? unpackEntry(ctx, archive, entry)
                                     : fz_read_archive_entry(ctx, archive, entry->name.c_str());
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, bytes, &data);
    take(user, data, length);
    fz_drop_buffer(ctx, bytes);
}

fz_buffer *ofd_read_zip_entry(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry)
{
    return unpackEntry(ctx, archive, entry);
}

fz_archive *ofd_open_second_reader(fz_context *ctx, fz_archive *archive)
{
    if (!isOurs(archive) || indexOf(archive)->growing)
        return nullptr;
    fz_stream *stream = nullptr;
    Archive *second = nullptr;
    fz_var(stream);
    fz_var(second);
    fz_try(ctx)
    {
        stream = kw_open_second_reader(ctx, archive->file);
        if (stream) {
            second = newArchive(ctx, stream, "zip");
            delete second->index;
            second->index = indexOf(archive);
            second->borrows_index = true;
        }
    }
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) second = nullptr;
    return second ? &second->super : nullptr;
}

const char *ofd_zip_comment(fz_archive *archive)
{
    return isOurs(archive) ? indexOf(archive)->comment.c_str() : "";
}
