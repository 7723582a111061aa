/*
 * Opens a PDF document from the first `end` bytes of a file. A stream of its own hands MuPDF these
 * bytes in blocks, stops at `end` and counts seeks from the end of the file from there, so
 * whatever lies behind stays unseen. The state belongs to that stream and holds a reference to the
 * file.
 */
#include "engine/pdf/beginning.h"

namespace {

struct beginning {
    fz_stream *file;
    // `position` is the place in the file behind the last byte in the buffer, not that of the next
    // byte to be read.
    int64_t end, position;
    unsigned char bytes[1 << 14];
};

int nextBytes(fz_context *ctx, fz_stream *stream, size_t)
{
    auto *state = static_cast<beginning *>(stream->state);
    const int64_t left = state->end - state->position;
    if (left <= 0)
        return EOF;
    // The whole document reads from the same file.
    fz_seek(ctx, state->file, state->position, SEEK_SET);
    const size_t wanted = left < int64_t(sizeof state->bytes) ? size_t(left) : sizeof state->bytes;
    const size_t count = fz_read(ctx, state->file, state->bytes, wanted);
    if (!count)
        return EOF;
    stream->rp = state->bytes;
    stream->wp = state->bytes + count;
    state->position += int64_t(count);
    stream->pos = state->position;
    return *stream->rp++;
}

void seekTo(fz_context *, fz_stream *stream, int64_t offset, int whence)
{
    auto *state = static_cast<beginning *>(stream->state);
    if (whence == SEEK_END)
        offset += state->end;
    offset = offset < 0 ? 0 : offset > state->end ? state->end : offset;
    // With `position` at 20000 and 16384 bytes in the buffer, it starts at 3616; a seek to 5000
    // then only moves the read pointer to byte 1384.
    const int64_t start = state->position - (stream->wp - state->bytes);
    if (offset >= start && offset <= state->position) { // still in the buffer: objects stand close together
        stream->rp = state->bytes + (offset - start);
        return;
    }
    state->position = offset;
    stream->pos = state->position;
    // An empty buffer makes the next read call nextBytes.
    stream->rp = stream->wp = state->bytes;
}

void dropBeginning(fz_context *ctx, void *opaque)
{
    auto *state = static_cast<beginning *>(opaque);
    fz_drop_stream(ctx, state->file);
    fz_free(ctx, state);
}

} // namespace

pdf_document *kw_pdf_open_beginning(fz_context *ctx, fz_stream *file, int64_t end, const char *password)
{
    auto *state = static_cast<beginning *>(fz_calloc(ctx, 1, sizeof(beginning)));
    state->file = fz_keep_stream(ctx, file);
    state->end = end;
    fz_stream *stream = fz_new_stream(ctx, state, nextBytes, dropBeginning); // frees the state if it fails
    stream->seek = seekTo;
    stream->rp = stream->wp = state->bytes;
    pdf_document *pdf = nullptr;
    fz_var(pdf);
    fz_try(ctx)
    {
        pdf = pdf_open_document_with_stream(ctx, stream);
        if (pdf_needs_password(ctx, pdf))
            pdf_authenticate_password(ctx, pdf, password);
    }
    // The document holds the stream by a reference of its own.
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx)
    {
        pdf_drop_document(ctx, pdf);
        fz_rethrow(ctx);
    }
    return pdf;
}
