// A stream has the length that it states (ISO 32000-2, 7.3.8), and ends with the word "endstream". MuPDF
// reads one whose length is too great on through the objects behind it, and into what was appended to a
// signed file since. Where the length does not lead to that word, all up to the first one belongs to the
// stream, as elsewhere. Can go once MuPDF does so.
#include "engine/fitz/pdf_walk.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/unpack_at_once.h"

#include "engine/fitz/mupdf.h"

KW_REDIRECT(fz_open_endstream_filter);

fz_stream *__wrap_fz_open_endstream_filter(fz_context *ctx, fz_stream *file, uint64_t length, int64_t begin)
{
    char text[16] = {};
    fz_seek(ctx, file, begin + int64_t(length), SEEK_SET);
    const size_t count = fz_read(ctx, file, reinterpret_cast<unsigned char *>(text), sizeof text);
    const bool ends = kw_pdf_ends_stream({ text, count });
    fz_stream *const stream = __real_fz_open_endstream_filter(ctx, file, ends ? length : 0, begin);
    kw_note_stored(stream, file, begin, ends ? size_t(length) : 0);
    return stream;
}
