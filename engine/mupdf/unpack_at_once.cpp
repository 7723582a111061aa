/*
 * Inflates a whole zlib stream in one go and hands the result back as a stream in memory. Each
 * thread keeps one note of where packed bytes lie in a file; the next request takes it, reads
 * those bytes and unpacks them into a growing buffer. Null means that nothing was unpacked.
 */
#include "engine/mupdf/unpack_at_once.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"

#include <libdeflate.h>
#include <memory>
#include <utility>

namespace {

struct Stored {
    const fz_stream *stream;
    fz_stream_next_fn *next; // another stream may stand in its place by now
    fz_stream *file;
    int64_t begin;
    size_t length;
};
thread_local Stored latest;

using Unpacker = std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)>;
thread_local const Unpacker unpacker{ libdeflate_alloc_decompressor(), libdeflate_free_decompressor };

// False unless all of it could be read.
bool unpack(fz_context *ctx, const fz_buffer *packed, fz_buffer *plain)
{
    const size_t most = 4 << 20;
    libdeflate_result code = LIBDEFLATE_INSUFFICIENT_SPACE;
    // Each try starts afresh with five times the room: 1000 packed bytes get 5999, 29995, 149975,
    // 749875 and at last 3749375. Any other fault ends it at once.
    for (size_t room = 5 * packed->len + 999; room < most && code == LIBDEFLATE_INSUFFICIENT_SPACE;
         room *= 5) {
        fz_resize_buffer(ctx, plain, room);
        code = libdeflate_zlib_decompress(
            unpacker.get(), packed->data, packed->len, plain->data, room, &plain->len);
        kw_spend(ctx, 16 + unsigned(room >> 8));
    }
    return code == LIBDEFLATE_SUCCESS;
}

} // namespace

void kw_note_stored(const fz_stream *stream, fz_stream *file, int64_t begin, size_t length)
{
    latest = { stream, stream->next, file, begin, length };
}

fz_stream *kw_unpack_at_once(fz_context *ctx, const fz_stream *stream)
{
    const size_t most = 1 << 20;
    // The note is gone even if it doesn't fit, so none serves twice.
    const Stored stored = std::exchange(latest, {});
    if (stored.stream != stream || stored.next != stream->next || !stored.length || stored.length > most
        || !unpacker)
        return nullptr;
    // This moves the file's position, also where null comes back later.
    fz_seek(ctx, stored.file, stored.begin, SEEK_SET);
    return kw_with(ctx, fz_new_buffer(ctx, stored.length), fz_drop_buffer, [=](fz_buffer *packed) {
        packed->len = fz_read(ctx, stored.file, packed->data, stored.length);
        return kw_with(ctx, fz_new_buffer(ctx, 1), fz_drop_buffer, [=](fz_buffer *plain) {
            if (!unpack(ctx, packed, plain))
                return (fz_stream *)nullptr;
            kw_note_sound(stored.file, stored.begin);
            // The stream keeps its own reference, so the bytes outlive the drop here.
            return fz_open_buffer(ctx, plain);
        });
    });
}
