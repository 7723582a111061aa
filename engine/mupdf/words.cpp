// The words of a PDF file.
//
// Programs write some where none belong: operators among the letters of a line, "[(a) 0 Tc (b)] TJ", and
// blanks in the name of a font, "/FontName /Arial Bold". MuPDF gives up that line, or the whole object, and
// with it the text; all other programs leave the word out. So does everybody here who reads words. Can go
// once MuPDF does so, and reads whole numbers of 64 bits.
//
// Browsers write gradients as little programs. Where one says "true" or "false" MuPDF takes it for a value of
// a document, knows none in programs, and paints black.
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/odd_operators.h"
#include "engine/mupdf/redirect.h"

#include <cstdlib>
#include <cstring>

KW_REDIRECT(pdf_lex);
KW_REDIRECT(pdf_parse_ind_obj);
KW_REDIRECT(pdf_parse_stm_obj);
KW_REDIRECT(pdf_load_function);

namespace {

thread_local bool readsFunction = false;
thread_local int braces = 0; // that are open in its program

// In a file beyond 2 GB the places of older tables, and those of what was signed, are larger than the whole
// numbers that MuPDF reads, which have 32 bits.
pdf_token readWord(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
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

bool isWord(pdf_token token, const pdf_lexbuf *word, const char *wanted)
{
    return token == PDF_TOK_KEYWORD && !strcmp(word->scratch, wanted);
}

// ---- lines of text ----

void follow(kw_content_words *content, pdf_token token, const pdf_lexbuf *word)
{
    if (token == PDF_TOK_KEYWORD) { // its values have ended; those of a picture within the page begin
        content->dicts = isWord(token, word, "BI");
        content->in_text = isWord(token, word, "BT") || (content->in_text && !isWord(token, word, "ET"));
    }
    content->dicts += int(token == PDF_TOK_OPEN_DICT) - int(token == PDF_TOK_CLOSE_DICT);
    content->lists = token == PDF_TOK_OPEN_ARRAY && content->in_text && content->dicts <= 0;
}

bool isStrayInLine(kw_content_words *content, pdf_token token, const pdf_lexbuf *word)
{
    switch (token) {
    case PDF_TOK_OPEN_ARRAY:
    case PDF_TOK_OPEN_DICT:
        ++content->lists;
        return true;
    case PDF_TOK_CLOSE_DICT:
        content->lists -= content->lists > 1;
        return true;
    case PDF_TOK_CLOSE_ARRAY:
        return --content->lists > 0;
    case PDF_TOK_STRING:
    case PDF_TOK_INT:
    case PDF_TOK_REAL:
        return content->lists > 1;
    default:
        break;
    }
    // The list has no end: that costs one line, not all that follow.
    const bool ends = token == PDF_TOK_EOF || token == PDF_TOK_ENDSTREAM || isWord(token, word, "TJ")
        || isWord(token, word, "BT") || isWord(token, word, "ET");
    if (ends)
        content->lists = 0;
    return !ends;
}

void noteOperand(pdf_token token, const pdf_lexbuf *word)
{
    kw_operands &operands = kw_read_operands;
    const bool opens = token == PDF_TOK_OPEN_ARRAY || token == PDF_TOK_OPEN_DICT,
               closes = token == PDF_TOK_CLOSE_ARRAY || token == PDF_TOK_CLOSE_DICT,
               isValue = token == PDF_TOK_NAME || token == PDF_TOK_STRING || operands.nested,
               ends = token == PDF_TOK_KEYWORD || token == PDF_TOK_EOF || token == PDF_TOK_ENDSTREAM;
    if (token == PDF_TOK_INT || token == PDF_TOK_REAL)
        operands.add(token == PDF_TOK_INT ? float(word->i) : word->f);
    else if (ends || !(opens || isValue))
        operands.end(); // MuPDF forgets them, too, where a word makes no sense
    else
        operands.nested += int(opens) - int(closes);
}

pdf_token nextInContent(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word, kw_content_words *content)
{
    for (;;) {
        const pdf_token token = readWord(ctx, stream, word);
        if (!content->lists)
            follow(content, token, word);
        else if (isStrayInLine(content, token, word))
            continue;
        noteOperand(token, word);
        return token;
    }
}

// ---- objects ----

// Only what stands behind a name is left out: elsewhere programs may read several things, and the object
// stays a damaged one.

// What MuPDF makes of the next word in a list, or in a dictionary. Two numbers are a reference, or else the
// word behind them is lost.
enum Place : char { InList, Key, Value, BehindName, BehindNumber, BehindNumbers };

struct ObjectWords {
    static const int deepest = 64;
    Place open[deepest]; // lists and dictionaries
    int depth;

    bool isStray(pdf_token token);
};

thread_local ObjectWords *objectWords; // of the object that is read

bool mayBelongToName(pdf_token token)
{
    return token == PDF_TOK_KEYWORD || token == PDF_TOK_INT || token == PDF_TOK_REAL
        || token == PDF_TOK_STRING;
}

Place nextPlace(Place place, pdf_token token)
{
    switch (place) {
    case InList:
        return InList;
    case Value:
        return token == PDF_TOK_NAME ? BehindName : token == PDF_TOK_INT ? BehindNumber : Key;
    case BehindNumber:
        return token == PDF_TOK_INT ? BehindNumbers : token == PDF_TOK_NAME ? Value : Key;
    case BehindNumbers:
        return Key;
    default:
        return token == PDF_TOK_NAME ? Value : Key;
    }
}

bool ObjectWords::isStray(pdf_token token)
{
    const bool known = depth <= deepest, inside = known && depth;
    Place *const place = inside ? &open[depth - 1] : nullptr;
    if (inside && *place == BehindName && mayBelongToName(token))
        return true;
    const bool isLost = inside && (*place == BehindNumber || *place == BehindNumbers);
    const bool ends = inside
        && (*place == InList ? token == PDF_TOK_CLOSE_ARRAY
                             : token == PDF_TOK_CLOSE_DICT && *place != Value && *place != BehindNumbers);
    if (inside)
        *place = nextPlace(*place, token);
    if (ends)
        --depth;
    else if (known && !isLost && (token == PDF_TOK_OPEN_DICT || token == PDF_TOK_OPEN_ARRAY)) {
        if (depth < deepest)
            open[depth] = token == PDF_TOK_OPEN_DICT ? Key : InList;
        ++depth;
    }
    return false;
}

template <class Read> pdf_obj *readObject(fz_context *ctx, const Read &read)
{
    ObjectWords words = {}, *const before = objectWords;
    pdf_obj *object = nullptr;
    fz_var(object);
    objectWords = &words;
    fz_try(ctx) object = read();
    fz_always(ctx) objectWords = before;
    fz_catch(ctx) fz_rethrow(ctx);
    return object;
}

} // namespace

pdf_token __wrap_pdf_lex(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
{
    if (objectWords) {
        pdf_token token = readWord(ctx, stream, word);
        while (objectWords->isStray(token))
            token = readWord(ctx, stream, word);
        return token;
    }
    kw_content_words *const content = kw_pdf_content_words(stream);
    if (content)
        return nextInContent(ctx, stream, word, content);
    kw_read_operands.forget(); // nobody follows those of other streams
    return readWord(ctx, stream, word);
}

pdf_obj *__wrap_pdf_parse_ind_obj(fz_context *ctx, pdf_document *doc, fz_stream *file, int *number,
    int *generation, int64_t *stream, int *repair)
{
    return readObject(
        ctx, [=] { return __real_pdf_parse_ind_obj(ctx, doc, file, number, generation, stream, repair); });
}

pdf_obj *__wrap_pdf_parse_stm_obj(fz_context *ctx, pdf_document *doc, fz_stream *stream, pdf_lexbuf *word)
{
    return readObject(ctx, [=] { return __real_pdf_parse_stm_obj(ctx, doc, stream, word); });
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
