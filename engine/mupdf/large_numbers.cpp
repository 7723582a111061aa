// MuPDF reads whole numbers of 32 bits. In a file beyond 2 GB the places of older tables, and those of what
// was signed, are larger. Can go once it reads 64.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <cstdlib>
#include <cstring>

KW_REDIRECT(pdf_lex);

pdf_token __wrap_pdf_lex(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
{
    const pdf_token token = __real_pdf_lex(ctx, stream, word);
    const size_t digits = 10; // fewer always fit
    if (token == PDF_TOK_INT && strnlen(word->scratch, digits) == digits)
        word->i = strtoll(word->scratch, nullptr, 10);
    return token;
}
