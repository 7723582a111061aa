// The names that a drawing asks for its resources by.
#ifndef ENGINE_PDF_NAMES_IN_DRAWING_H
#define ENGINE_PDF_NAMES_IN_DRAWING_H

#include "engine/fitz/mupdf.h"

#include <algorithm>
#include <string>
#include <unordered_set>

using kw_pdf_names = std::unordered_set<std::string>;

// Calls `is(name)` for all that follows a slash, also in data that are no words of the drawing, until it
// answers true; whether it did. It may raise.
template <class Is> bool kw_pdf_find_names(fz_context *ctx, fz_buffer *drawing, const Is &is)
{
    const auto from = reinterpret_cast<const char *>(drawing->data), end = from + drawing->len;
    fz_stream *stream = fz_open_buffer(ctx, drawing);
    pdf_lexbuf word;
    bool found = false;
    fz_var(found);
    pdf_lexbuf_init(ctx, &word, PDF_LEXBUF_SMALL);
    fz_try(ctx) for (auto at = std::find(from, end, '/'); at < end && !found;
                     at = std::find(at + 1, end, '/'))
    {
        fz_seek(ctx, stream, at - from, SEEK_SET);
        found = pdf_lex(ctx, stream, &word) == PDF_TOK_NAME && is(word.scratch);
    }
    fz_always(ctx)
    {
        pdf_lexbuf_fin(ctx, &word);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
}

#endif
