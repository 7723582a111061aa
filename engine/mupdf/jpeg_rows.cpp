// MuPDF hands a photo on byte by byte, which takes nearly as long as unpacking it. Can go once it copies
// rows.
#include "engine/mupdf/redirect.h"

#include "engine/fitz/mupdf.h"

#include <atomic>

KW_REDIRECT(fz_open_dctd);

namespace {

// As its reader begins.
struct Reader {
    fz_stream *data, *tables, *current;
    fz_context *ctx;
    int transform, begun, length, factor;
    unsigned char *row, *at, *end;
};

std::atomic<fz_stream_next_fn *> readBytes; // MuPDF's; the same for all photos

int nextRow(fz_context *ctx, fz_stream *stream, size_t)
{
    const auto reader = static_cast<Reader *>(stream->state);
    const int first = readBytes.load(std::memory_order_relaxed)(ctx, stream, 1);
    if (first == EOF || reader->at == reader->end)
        return first;
    stream->rp = reader->at; // the rest of its row
    stream->wp = reader->end;
    stream->pos += reader->end - reader->at;
    reader->at = reader->end;
    return first;
}

} // namespace

fz_stream *__wrap_fz_open_dctd(fz_context *ctx, fz_stream *data, int transform, int factor, fz_stream *tables)
{
    fz_stream *const stream = __real_fz_open_dctd(ctx, data, transform, factor, tables);
    readBytes.store(stream->next, std::memory_order_relaxed);
    stream->next = nextRow;
    return stream;
}
