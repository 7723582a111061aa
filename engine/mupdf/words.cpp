// The words of a PDF file.
//
// Programs write some where none belong (ISO 32000-2, 7.3.6 and 7.3.7): an operator among the letters of a
// line,
// "[(a) 0 Tc (b)] TJ" (operator-in-TJ-array.pdf of pdf.js 2.14), and words behind the name of a font,
// "/FontName /Arial MS" (issue11549_reduced.pdf). MuPDF gives up that line, or the whole object, and with it
// the text. Here the word is left out, so the text shows, and stands in the file that is written anew before
// a seal. So is a stream that stands among the values of a page (Fpdf_FileAnnotations.pdf of gofpdf 2.17).
// Can go once MuPDF does so, and reads whole numbers of 64 bits.
//
// Browsers write gradients as little programs (7.10.5). Where one says "true" or "false" MuPDF takes it for a
// value of a document, knows none in programs, and paints black. And it ends a drawing at the word
// "endstream", which has no meaning there.
#include "engine/fitz/lost_pictures.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/redirect.h"

#include <cctype>
#include <cstdlib>
#include <cstring>

KW_REDIRECT(pdf_lex);
KW_REDIRECT(pdf_parse_ind_obj);
KW_REDIRECT(pdf_parse_stm_obj);
KW_REDIRECT(pdf_load_function);

namespace {

// In a file beyond 2 GB the places of older tables, and those of what was signed, are larger than the whole
// numbers that MuPDF reads, which have 32 bits.
pdf_token readWord(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
{
    const size_t tenth = 9; // digit: numbers that have fewer always fit
    word->scratch[tenth] = 0;
    const pdf_token token = __real_pdf_lex(ctx, stream, word);
    if (token == PDF_TOK_INT && word->scratch[tenth])
        word->i = strtoll(word->scratch, nullptr, 10);
    return token;
}

bool isWord(pdf_token token, const pdf_lexbuf *word, const char (&wanted)[3])
{
    return token == PDF_TOK_KEYWORD && !memcmp(word->scratch, wanted, sizeof wanted);
}

// ---- lines of text ----

void follow(kw_content_words *content, pdf_token token, const pdf_lexbuf *word)
{
    kw_operands &numbers = content->numbers;
    if (content->ended)
        numbers.count = 0;
    content->ended = token == PDF_TOK_KEYWORD;
    switch (token) {
    case PDF_TOK_INT:
    case PDF_TOK_REAL:
        if (content->nested <= 0 && numbers.count < kw_operands::most)
            numbers.all[numbers.count++] = token == PDF_TOK_INT ? float(word->i) : word->f;
        return;
    case PDF_TOK_NAME:
    case PDF_TOK_STRING:
        return;
    case PDF_TOK_KEYWORD: // its values have ended; those of a picture within the page begin
        kw_read_operands = &numbers;
        content->nested = 0;
        content->dicts = isWord(token, word, "BI");
        content->in_text = isWord(token, word, "BT") || (content->in_text && !isWord(token, word, "ET"));
        return;
    case PDF_TOK_OPEN_DICT:
        ++content->dicts;
        ++content->nested;
        return;
    case PDF_TOK_OPEN_ARRAY:
        content->lists = content->in_text && content->dicts <= 0;
        ++content->nested;
        return;
    case PDF_TOK_CLOSE_DICT:
    case PDF_TOK_CLOSE_ARRAY:
        content->dicts -= token == PDF_TOK_CLOSE_DICT;
        if (content->nested-- > 0)
            return;
        break;
    default:
        break;
    }
    if (content->nested <= 0) // the word makes no sense, and MuPDF forgets the numbers, too
        numbers.count = content->nested = 0;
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

pdf_token nextInContent(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word, kw_content_words *content)
{
    pdf_token token = readWord(ctx, stream, word);
    while (content->lists && isStrayInLine(content, token, word))
        token = readWord(ctx, stream, word);
    follow(content, token, word);
    return token == PDF_TOK_ENDSTREAM ? PDF_TOK_KEYWORD : token; // it ends nothing here (7.8.2)
}

// ---- objects ----

// Only what stands behind a name is left out: elsewhere it could be a value, and the object stays a damaged
// one.

// What MuPDF makes of the next word in a list, or in a dictionary. Two numbers are a reference, or else the
// word behind them is lost.
enum Place : char { InList, Key, Value, BehindName, BehindNumber, BehindNumbers };

struct ObjectWords {
    static const int deepest = 64;
    Place open[deepest]; // lists and dictionaries
    int depth;
    bool packed; // with others, without a word for its end
    bool within; // a stream that stands among the values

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
    if (within || (inside && token == PDF_TOK_STREAM)) {
        within = token != PDF_TOK_ENDSTREAM && token != PDF_TOK_EOF;
        return token != PDF_TOK_EOF;
    }
    Place *const place = inside ? &open[depth - 1] : nullptr;
    if (inside && *place == BehindName && mayBelongToName(token))
        return true;
    const bool isLost = inside && (*place == BehindNumber || *place == BehindNumbers);
    const bool ends = inside
        && (*place == InList ? token == PDF_TOK_CLOSE_ARRAY
                             : token == PDF_TOK_CLOSE_DICT && *place != Value && *place != BehindNumbers);
    // "7 0 B" for "7 0 R": no program writes that.
    kw_has_met_damage = kw_has_met_damage || (inside && *place == BehindNumbers && token == PDF_TOK_KEYWORD);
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

template <class Read> pdf_obj *readObject(fz_context *ctx, bool packed, const Read &read)
{
    ObjectWords words = {}, *const before = objectWords;
    pdf_obj *object = nullptr;
    words.packed = packed;
    fz_var(object);
    objectWords = &words;
    fz_try(ctx) object = read();
    fz_always(ctx) objectWords = before;
    fz_catch(ctx) fz_rethrow(ctx);
    return object;
}

// ---- functions ----

thread_local bool readsFunction = false;
thread_local int braces = 0; // that are open in its program

pdf_token asInFunction(pdf_token token)
{
    braces += (token == PDF_TOK_OPEN_BRACE) - (token == PDF_TOK_CLOSE_BRACE);
    return braces > 0 && (token == PDF_TOK_TRUE || token == PDF_TOK_FALSE) ? PDF_TOK_KEYWORD : token;
}

} // namespace

// Pages have many thousands of words, and memory of the thread takes as long to find as to read one.
pdf_token __wrap_pdf_lex(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
{
    if (kw_content_words *const content = kw_pdf_content_words(stream))
        return nextInContent(ctx, stream, word, content);
    pdf_token token = readWord(ctx, stream, word);
    if (ObjectWords *const object = objectWords) {
        while (object->isStray(token))
            token = readWord(ctx, stream, word);
        // ConTeXt writes "nil" for nothing.
        return object->packed && !object->depth && token == PDF_TOK_KEYWORD ? PDF_TOK_NULL : token;
    }
    kw_read_operands = nullptr; // nobody follows those of other streams
    return readsFunction ? asInFunction(token) : token;
}

// "2 0 obj" at the end of "22 0 obj": whoever named that place was wrong, and so are others of that file.
static bool isWithinNumber(fz_context *ctx, fz_stream *file)
{
    const int64_t place = fz_tell(ctx, file);
    if (place <= 0)
        return false;
    fz_seek(ctx, file, place - 1, SEEK_SET);
    return isdigit(fz_read_byte(ctx, file)) && isdigit(fz_peek_byte(ctx, file));
}

pdf_obj *__wrap_pdf_parse_ind_obj(fz_context *ctx, pdf_document *doc, fz_stream *file, int *number,
    int *generation, int64_t *stream, int *repair)
{
    if (isWithinNumber(ctx, file))
        fz_throw(ctx, FZ_ERROR_GENERIC, "no object begins there");
    return readObject(ctx, false,
        [=] { return __real_pdf_parse_ind_obj(ctx, doc, file, number, generation, stream, repair); });
}

pdf_obj *__wrap_pdf_parse_stm_obj(fz_context *ctx, pdf_document *doc, fz_stream *stream, pdf_lexbuf *word)
{
    return readObject(ctx, true, [=] { return __real_pdf_parse_stm_obj(ctx, doc, stream, word); });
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
