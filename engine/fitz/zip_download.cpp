// Zip files that are still being downloaded, or have lost their directory, which comes last: parts are found
// by their own records.
#include "engine/fitz/errors.h"
#include "engine/fitz/zip_records.h"

#include <cstring>

namespace {

// Writers that cannot go back in their output put the sizes behind the data, after a mark. What was searched
// when less had arrived is not searched again.
size_t findDescriptor(const unsigned char *data, size_t length, size_t *searched, ofd_zip_entry *entry)
{
    const unsigned char mark[] = { 0x50, 0x4b, 0x07, 0x08 };
    for (const unsigned char *at = data + *searched; length - (at - data) >= 16; ++at) {
        at = static_cast<const unsigned char *>(memmem(at, length - (at - data), mark, sizeof(mark)));
        *searched = at ? size_t(at - data) : length - sizeof(mark) + 1;
        if (!at || length - (at - data) < 16)
            return 0;
        if (kw_le32(at + 8) == size_t(at - data)) {
            entry->crc = kw_le32(at + 4);
            entry->compressed_size = kw_le32(at + 8);
            entry->size = kw_le32(at + 12);
            return at - data + 16;
        }
    }
    return 0;
}

enum Arrival { TAKEN, INCOMPLETE, ENCRYPTED };

// Moves index->length behind each record that is there completely.
Arrival takeRecord(kw_archive_index *index, const unsigned char *file, size_t received)
{
    const unsigned char *at = file + index->length;
    const size_t left = received - index->length;
    if (left < 4)
        return INCOMPLETE;
    if (kw_le32(at) != LOCAL_HEADER) { // the directory and what may stand between records change nothing
        index->length += 1;
        return TAKEN;
    }
    ofd_zip_entry entry = {};
    const size_t head = kw_read_zip_record(&entry, at, left);
    if (!head)
        return INCOMPLETE;
    if (entry.flags & 1)
        return ENCRYPTED;
    entry.offset = int64_t(index->length);
    size_t packed = entry.compressed_size;
    if ((entry.flags & 8) && packed == 0) {
        packed = findDescriptor(at + head, left - head, &index->searched, &entry);
        if (packed == 0)
            return INCOMPLETE;
    }
    if (left - head < packed)
        return INCOMPLETE;
    index->add(std::move(entry));
    index->length += head + packed;
    index->searched = 0;
    return TAKEN;
}

} // namespace

fz_archive *ofd_open_progressive_zip(fz_context *ctx, fz_stream *stream)
{
    fz_archive *archive = kw_new_zip_archive(ctx, stream);
    kw_index_of(archive)->growing = true;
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
    kw_archive_index *index = kw_index_of(archive) ? kw_index_of(archive) : nullptr;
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

// Up to the first one that is not whole. Of several with one name the last counts: a program that changes a
// part may leave the old one in front.
static void listByRecords(kw_archive_index *index, const unsigned char *file, size_t length)
{
    kw_archive_index found;
    while (found.length < length && takeRecord(&found, file, length) == TAKEN) { }
    std::unordered_map<std::string_view, const ofd_zip_entry *> last;
    for (const ofd_zip_entry &entry : found.entries)
        last[entry.name] = &entry;
    for (const ofd_zip_entry &entry : found.entries)
        if (last[entry.name] == &entry)
            index->add(entry);
    index->length = length;
    index->rebuilt = true;
}

static fz_archive *rebuild(fz_context *ctx, fz_stream *stream)
{
    fz_archive *archive = kw_new_zip_archive(ctx, stream);
    fz_buffer *file = nullptr;
    fz_var(file);
    fz_try(ctx)
    {
        fz_seek(ctx, stream, 0, SEEK_END);
        const auto length = size_t(fz_tell(ctx, stream));
        fz_seek(ctx, stream, 0, SEEK_SET);
        file = fz_read_all(ctx, stream, length);
        listByRecords(kw_index_of(archive), file->data, file->len);
    }
    fz_always(ctx) fz_drop_buffer(ctx, file);
    fz_catch(ctx)
    {
        fz_drop_archive(ctx, archive);
        fz_rethrow(ctx);
    }
    return archive;
}

fz_archive *ofd_open_torn_zip(fz_context *ctx, fz_stream *stream)
{
    fz_archive *listed = nullptr, *rebuilt = nullptr;
    fz_var(listed);
    fz_var(rebuilt);
    fz_try(ctx) listed = ofd_open_zip_archive_with_stream(ctx, stream);
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        fz_warn(ctx, "the package is damaged: %s", fz_caught_message(ctx));
    }
    if (listed && !kw_index_of(listed)->torn && !kw_index_of(listed)->inner)
        return listed;
    fz_try(ctx) rebuilt = rebuild(ctx, stream);
    fz_catch(ctx)
    {
        fz_drop_archive(ctx, listed);
        fz_rethrow(ctx);
    }
    // A wrong count alone means nothing.
    const bool isMore = !listed || kw_index_of(listed)->inner
        || kw_index_of(rebuilt)->names.size() > kw_index_of(listed)->names.size();
    fz_drop_archive(ctx, isMore ? listed : rebuilt);
    return isMore ? rebuilt : listed;
}
