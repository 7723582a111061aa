// The words of a PDF file.
//
// Programs write some where none belong: operators among the letters of a line, "[(a) 0 Tc (b)] TJ", and
// blanks in the name of a font, "/FontName /Arial Bold". MuPDF gives up that line, or the whole object, and
// with it the text; all other programs leave the word out. So does everybody here who reads words. Can go
// once MuPDF does so, and reads whole numbers of 64 bits.
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

KW_REDIRECT(pdf_lex);
KW_REDIRECT(pdf_parse_ind_obj);
KW_REDIRECT(pdf_parse_stm_obj);

namespace {

// In a file beyond 2 GB the places of older tables, and those of what was signed, are larger than the whole
// numbers that MuPDF reads, which have 32 bits.
pdf_token readWord(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
{
    const pdf_token token = __real_pdf_lex(ctx, stream, word);
    const size_t digits = 10; // fewer always fit
    if (token == PDF_TOK_INT && strnlen(word->scratch, digits) == digits)
        word->i = strtoll(word->scratch, nullptr, 10);
    return token;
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

pdf_token nextInContent(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word, kw_content_words *content)
{
    for (;;) {
        const pdf_token token = readWord(ctx, stream, word);
        if (!content->lists)
            follow(content, token, word);
        else if (isStrayInLine(content, token, word))
            continue;
        return token;
    }
}

// ---- objects ----

// What stands next in a list, or in a dictionary. Behind a number a reference may go on.
enum Awaited : char { Anything, Key, Value, KeyBehindNumber };

struct ObjectWords {
    static const int deepest = 64;
    Awaited open[deepest]; // lists and dictionaries
    int depth;
    bool reference; // the R behind two numbers was read ahead

    pdf_token next(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word);
    void enter(Awaited first)
    {
        if (depth < deepest)
            open[depth] = first;
        ++depth;
    }
};

thread_local ObjectWords *objectWords; // of the object that is read

bool mayStandForKey(pdf_token token)
{
    static const pdf_token allowed[] = { PDF_TOK_NAME, PDF_TOK_CLOSE_DICT, PDF_TOK_EOF, PDF_TOK_OBJ,
        PDF_TOK_ENDOBJ, PDF_TOK_STREAM, PDF_TOK_ENDSTREAM, PDF_TOK_XREF, PDF_TOK_TRAILER, PDF_TOK_STARTXREF };
    return std::find(std::begin(allowed), std::end(allowed), token) != std::end(allowed);
}

pdf_token ObjectWords::next(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word)
{
    if (std::exchange(reference, false))
        return PDF_TOK_R;
    pdf_token token = readWord(ctx, stream, word);
    if (!depth || depth > deepest) {
        if (token == PDF_TOK_OPEN_DICT || token == PDF_TOK_OPEN_ARRAY)
            enter(token == PDF_TOK_OPEN_DICT ? Key : Anything);
        return token;
    }
    Awaited &awaited = open[depth - 1];
    if (awaited == KeyBehindNumber && token == PDF_TOK_INT) {
        const int64_t number = word->i;
        token = readWord(ctx, stream, word);
        if (token == PDF_TOK_R) {
            reference = true;
            awaited = Key;
            word->i = number;
            return PDF_TOK_INT;
        }
    }
    if (awaited == Key || awaited == KeyBehindNumber) {
        while (!mayStandForKey(token))
            token = readWord(ctx, stream, word);
        awaited = Value;
        depth -= token == PDF_TOK_CLOSE_DICT;
        return token;
    }
    if (awaited == Value)
        awaited = token == PDF_TOK_INT ? KeyBehindNumber : Key;
    if (token == PDF_TOK_OPEN_DICT || token == PDF_TOK_OPEN_ARRAY)
        enter(token == PDF_TOK_OPEN_DICT ? Key : Anything);
    else if (awaited == Anything)
        depth -= token == PDF_TOK_CLOSE_ARRAY;
    return token;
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
    if (objectWords)
        return objectWords->next(ctx, stream, word);
    kw_content_words *const content = kw_pdf_content_words(stream);
    return content ? nextInContent(ctx, stream, word, content) : readWord(ctx, stream, word);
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
