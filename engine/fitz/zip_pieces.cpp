// Reading large parts of zip files piece by piece.
#include "engine/fitz/errors.h"
#include "engine/fitz/zip_records.h"

#include <algorithm>
#include <libdeflate.h>
#include <zlib.h>

namespace {

// 262,144 bytes; also the size up to which an entry is read whole instead.
const size_t pieceSize = 1 << 18;

// Stands between the unpacking and the receiver of the caller. sum has to start at 0 and sees the
// bytes in their order.
struct Summing {
    ofd_take_bytes *take;
    void *user;
    uint32_t sum;
};

void addToSum(void *user, const unsigned char *data, size_t length)
{
    const auto summing = static_cast<Summing *>(user);
    summing->sum = libdeflate_crc32(summing->sum, data, length);
    summing->take(summing->user, data, length);
}

// One piece of packed bytes; answers whether more may follow. Who asks zlib for more than these hold seems to
// have a torn file (mupdf/wrong_sums.cpp): what is left over comes with the next piece.
bool inflatePiece(
    fz_context *ctx, z_stream *inflater, bool isLast, unsigned char *room, ofd_take_bytes *take, void *user)
{
    int result = Z_OK;
    do {
        inflater->next_out = room;
        inflater->avail_out = pieceSize;
        result = ::inflate(inflater, Z_NO_FLUSH);
        // Z_BUF_ERROR only says that zlib could not go on with what it has, so it ends the round
        // without being an error.
        if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "zlib inflate error: damaged data");
        // A full room may mean that more output waits, so another round follows if input is left
        // or no piece will come after this one. A room not filled shows that the input is used up.
        take(user, room, pieceSize - inflater->avail_out);
    } while (result == Z_OK && inflater->avail_out == 0 && (isLast || inflater->avail_in));
    return result != Z_STREAM_END;
}

void streamLarge(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, ofd_take_bytes *take, void *user)
{
    int method = 0;
    size_t rest = 0;
    int64_t at = ofd_find_zip_data(ctx, archive, entry, &method, &rest);
    z_stream inflater = {};
    // Negative window bits mean raw deflate, as zip files hold it, without zlib's header. The
    // inflater is set up for stored data too, so inflateEnd fits both methods.
    if ((method != 0 && method != 8) || inflateInit2(&inflater, -MAX_WBITS) != Z_OK)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "unknown zip method: %d", method);
    unsigned char *pieces = nullptr;
    fz_var(pieces);
    fz_try(ctx)
    {
        // The first half takes the packed bytes, the second is the room for unpacked ones.
        pieces = static_cast<unsigned char *>(fz_malloc(ctx, 2 * pieceSize));
        bool more = true;
        while (more && rest) {
            const size_t length = kw_read_at(ctx, archive->file, at, pieces, std::min(rest, pieceSize));
            if (!length)
                ofd_throw(ctx, OFD_ERROR_GENERIC, "premature end of data in zip archive entry");
            inflater.next_in = pieces;
            inflater.avail_in = uInt(length);
            if (method == 0)
                take(user, pieces, length);
            else
                more = inflatePiece(ctx, &inflater, length == rest, pieces + pieceSize, take, user);
            // Checked after each piece, when its bytes have already gone to take. For stored data
            // total_out stays 0.
            if (inflater.total_out > entry->size)
                ofd_throw(ctx, OFD_ERROR_GENERIC, "zlib inflate error: more data than stated");
            at += int64_t(length);
            rest -= length;
        }
        // The packed bytes ran out before deflate's own end mark. Stored data has no such mark and
        // is complete when rest is 0.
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

} // namespace

// Hands the bytes of an entry to take in order: large ones in pieces, others in a single call. An
// error can come after some pieces were delivered. A wrong sum raises none and is only noted
// through ofd_note_sum.
void ofd_stream_zip_entry(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, ofd_take_bytes *take, void *user)
{
    if (archive->file && entry->size > pieceSize) {
        Summing summing = { take, user, 0 };
        // Starts as true so that an error on the way is noted as a bad sum, too.
        bool torn = true;
        fz_var(torn);
        fz_try(ctx)
        {
            streamLarge(ctx, archive, entry, addToSum, &summing);
            torn = entry->crc && entry->crc != summing.sum; // some programs state none
        }
        fz_always(ctx) ofd_note_sum(entry, !torn);
        fz_catch(ctx) fz_rethrow(ctx);
        return;
    }
    // By its place: another part may hide it under its name.
    fz_buffer *bytes = archive->file ? ofd_read_zip_entry(ctx, archive, entry)
                                     : fz_read_archive_entry(ctx, archive, entry->name.c_str());
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, bytes, &data);
    take(user, data, length);
    // The data goes with the buffer, so take may use it only during the call.
    fz_drop_buffer(ctx, bytes);
}

// At most the first 65,536 unpacked bytes, in a buffer the caller drops. Null means that the entry
// has no more than 262,144 bytes or the archive no file, and the head is not read separately.
fz_buffer *ofd_read_zip_entry_head(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry)
{
    const size_t most = 1 << 16, packed = 2 * most; // these hold so many for certain
    if (!archive->file || entry->size <= 2 * packed)
        return nullptr;
    int method = 0;
    size_t length = 0;
    const int64_t start = ofd_find_zip_data(ctx, archive, entry, &method, &length);
    fz_buffer *raw = fz_new_buffer(ctx, packed), *head = nullptr;
    fz_stream *stream = nullptr, *plain = nullptr;
    fz_var(head);
    fz_var(stream);
    fz_var(plain);
    fz_try(ctx)
    {
        raw->len = kw_read_at(ctx, archive->file, start, raw->data, std::min(length, packed));
        stream = fz_open_buffer(ctx, raw);
        // Stored data needs no filter, but the additional reference lets both streams be dropped
        // alike below. -15 again stands for raw deflate.
        plain = method == 0 ? fz_keep_stream(ctx, stream) : fz_open_flated(ctx, stream, -15);
        head = fz_new_buffer(ctx, most);
        // fz_read may give fewer bytes than asked for, so the length is taken from its answer.
        head->len = fz_read(ctx, plain, head->data, most);
    }
    fz_always(ctx)
    {
        fz_drop_stream(ctx, plain);
        fz_drop_stream(ctx, stream);
        fz_drop_buffer(ctx, raw);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, head);
        fz_rethrow(ctx);
    }
    return head;
}
