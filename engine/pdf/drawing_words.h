// The words of a drawing with their places, for who writes some of them anew.
#ifndef ENGINE_PDF_DRAWING_WORDS_H
#define ENGINE_PDF_DRAWING_WORDS_H

#include "engine/fitz/errors.h"
#include "engine/fitz/mupdf.h"

#include <cstring>

size_t kw_pdf_next_word(const fz_buffer *drawing, size_t at); // behind blanks and comments
size_t kw_pdf_end_of_picture(
    const fz_buffer *drawing, size_t at); // behind the data of one, which are no words

struct kw_pdf_reading {
    fz_stream *stream = nullptr;
    pdf_lexbuf word = {};
};

// Runs `use(kind, word, from, to)` on each until it answers false. It may raise.
template <class Use> void kw_pdf_each_word(fz_context *ctx, fz_buffer *drawing, const Use &use)
{
    kw_with_new<kw_pdf_reading>(ctx, [&](kw_pdf_reading *own) {
        pdf_lexbuf_init(ctx, &own->word, PDF_LEXBUF_SMALL);
        fz_try(ctx)
        {
            own->stream = fz_open_buffer(ctx, drawing);
            for (bool goesOn = true; goesOn;) {
                const size_t from = kw_pdf_next_word(drawing, size_t(fz_tell(ctx, own->stream)));
                const pdf_token kind = pdf_lex(ctx, own->stream, &own->word);
                if (kind == PDF_TOK_EOF)
                    break;
                const size_t to = size_t(fz_tell(ctx, own->stream));
                goesOn = use(kind, own->word, from, to);
                if (kind == PDF_TOK_KEYWORD && !strcmp(own->word.scratch, "ID"))
                    fz_seek(ctx, own->stream, int64_t(kw_pdf_end_of_picture(drawing, to)), SEEK_SET);
            }
        }
        fz_always(ctx)
        {
            fz_drop_stream(ctx, own->stream);
            pdf_lexbuf_fin(ctx, &own->word);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

#endif
