// MuPDF reads whole numbers of 32 bits. In a file beyond 2 GB the places of older tables, and those of what
// was signed, are larger. Can go once it reads 64.
//
// Browsers write gradients as little programs. Where one says "true" or "false" MuPDF takes it for a value of
// a document, knows none in programs, and paints black. Can go once it does.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <cstdlib>
#include <cstring>

KW_REDIRECT(pdf_lex);
KW_REDIRECT(pdf_load_function);

static thread_local bool readsFunction = false;
static thread_local int braces = 0; // that are open in its program

pdf_token __wrap_pdf_lex(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
{
    const pdf_token token = __real_pdf_lex(ctx, stream, word);
    const size_t digits = 10; // fewer always fit
    if (token == PDF_TOK_INT && strnlen(word->scratch, digits) == digits)
        word->i = strtoll(word->scratch, nullptr, 10);
    if (!readsFunction)
        return token;
    braces += (token == PDF_TOK_OPEN_BRACE) - (token == PDF_TOK_CLOSE_BRACE);
    return braces > 0 && (token == PDF_TOK_TRUE || token == PDF_TOK_FALSE) ? PDF_TOK_KEYWORD : token;
}

pdf_function *__wrap_pdf_load_function(fz_context *ctx, pdf_obj *dict, int in, int out)
{
    pdf_function *function = nullptr;
    fz_var(function);
    readsFunction = true;
    braces = 0;
    fz_try(ctx) function = __real_pdf_load_function(ctx, dict, in, out);
    fz_always(ctx) readsFunction = false;
    fz_catch(ctx) fz_rethrow(ctx);
    return function;
}
