/*
 * Walks through the content of a PDF drawing and finds the strings that its text operators show,
 * either to compare them with a list or to write them in new codes. eachShown reads the words and
 * hands over each string with its place; Turns gives it a font by its position in the list alone.
 * So kw_pdf_has_strings should confirm the list before kw_pdf_new_recoded uses it, which does not
 * check this itself.
 */
#include "engine/pdf/new_codes.h"

#include "engine/fitz/errors.h"

#include <cstring>

namespace {

struct Piece { // of the drawing, with the marks round the string
    // `from` is the opening mark, `to` is just behind the closing one, and `text` has the escapes
    // resolved: (a\)b) at the start of a drawing gives 0, 6 and three bytes.
    size_t from, to;
    std::string text;
};

bool isBlank(unsigned char byte) { return byte <= ' ' && strchr(" \t\r\n\f", byte); } // and the zero byte

// Behind blanks and comments.
size_t nextWord(const fz_buffer *drawing, size_t at)
{
    bool comment = false;
    for (; at < drawing->len; ++at) {
        const unsigned char byte = drawing->data[at];
        // The end of the line ends the comment and is then skipped as a blank: for "% a", a line
        // feed and "(b)" the answer is 4.
        comment = comment ? byte != '\r' && byte != '\n' : byte == '%';
        if (!comment && !isBlank(byte))
            break;
    }
    return at;
}

// Behind the data of a picture, which may hold anything.
size_t endOfPicture(const fz_buffer *drawing, size_t at)
{
    const size_t telling = 12; // bytes that look like the words behind it
    for (++at; at + 2 < drawing->len; ++at) {
        const unsigned char *const end = drawing->data + at;
        // The letters EI may occur in the data by chance. They count only between blanks, or at
        // the end of the drawing, and if up to 12 bytes behind them are blanks or printable ASCII.
        // If none fit, the rest of the drawing is taken as data.
        if (!isBlank(end[0]) || end[1] != 'E' || end[2] != 'I')
            continue;
        size_t i = at + 3;
        bool words = i >= drawing->len || isBlank(drawing->data[i]);
        for (; words && i < drawing->len && i < at + 3 + telling; ++i)
            words = isBlank(drawing->data[i]) || (drawing->data[i] > ' ' && drawing->data[i] < 0x7f);
        if (words)
            return at + 3;
    }
    return drawing->len;
}

struct Reading {
    fz_stream *stream = nullptr;
    pdf_lexbuf word = {};
    std::vector<Piece> strings; // since the last operator
};

// Runs `use(piece)` on each string that is shown and says something, until it answers false.
template <class Use> void eachShown(fz_context *ctx, fz_buffer *drawing, const Use &use)
{
    kw_with_new<Reading>(ctx, [&](Reading *own) {
        pdf_lexbuf_init(ctx, &own->word, PDF_LEXBUF_SMALL);
        fz_try(ctx)
        {
            own->stream = fz_open_buffer(ctx, drawing);
            bool goesOn = true;
            while (goesOn) {
                // The lexer skips blanks and comments without telling where the word begins, so
                // that is found beforehand.
                const size_t from = nextWord(drawing, size_t(fz_tell(ctx, own->stream)));
                const pdf_token kind = pdf_lex(ctx, own->stream, &own->word);
                if (kind == PDF_TOK_EOF)
                    break;
                if (kind == PDF_TOK_STRING && own->word.len > 0)
                    own->strings.push_back({ from, size_t(fz_tell(ctx, own->stream)),
                        std::string(own->word.scratch, own->word.len) });
                if (kind != PDF_TOK_KEYWORD)
                    continue;
                const char *const name = own->word.scratch;
                const bool one = !strcmp(name, "Tj") || !strcmp(name, "'") || !strcmp(name, "\"");
                // These operators show one string, the last before them; TJ shows all those of its
                // array.
                if (one && own->strings.size() > 1)
                    own->strings.erase(own->strings.begin(), own->strings.end() - 1);
                if (one || !strcmp(name, "TJ"))
                    for (const Piece &piece : own->strings)
                        goesOn = goesOn && use(piece);
                if (!strcmp(name, "ID"))
                    fz_seek(ctx, own->stream,
                        int64_t(endOfPicture(drawing, size_t(fz_tell(ctx, own->stream)))), SEEK_SET);
                // Strings before any other operator are forgotten here, such as an ActualText in
                // front of BDC, which is not shown.
                own->strings.clear();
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

// The font of each string in its turn; -1 behind the last one.
struct Turns {
    const std::vector<kw_pdf_shown_strings> &strings;
    size_t row = 0;
    int done = 0;

    // Rows with a count of 0 are passed over: counts 2, 0, 1 with fonts 7, 8, 9 give 7, 7, 9, then
    // -1. After a call, `done` is 1 at the first string of a row.
    int next()
    {
        while (row < strings.size() && done >= strings[row].count) {
            ++row;
            done = 0;
        }
        ++done;
        return row < strings.size() ? strings[row].font : -1;
    }
};

void appendString(fz_context *ctx, fz_buffer *out, const std::string &text, const kw_pdf_new_codes &font)
{
    auto at = reinterpret_cast<unsigned char *>(const_cast<char *>(text.data())), end = at + text.size();
    fz_append_byte(ctx, out, '(');
    while (at < end) {
        unsigned code = 0;
        at += pdf_decode_cmap(font.font->encoding, at, end, &code);
        // A code without a new one becomes 0. The high byte goes first: with a length of 2, 0x0128
        // gives 0x01 and then 0x28, a parenthesis, which gets a backslash.
        const auto found = font.codes.find(code);
        for (int i = font.length; i-- > 0;) {
            const int byte = int(found == font.codes.end() ? 0 : found->second >> 8 * i & 0xff);
            if (byte == '\r') // it would become the other end of a line
                fz_append_string(ctx, out, "\\r");
            else if (byte == '(' || byte == ')' || byte == '\\')
                fz_append_printf(ctx, out, "\\%c", byte);
            else
                fz_append_byte(ctx, out, byte);
        }
    }
    fz_append_byte(ctx, out, ')');
}

} // namespace

bool kw_pdf_has_strings(fz_context *ctx, fz_buffer *drawing, const std::vector<kw_pdf_shown_strings> &strings)
{
    Turns turns = { strings };
    size_t length = 0; // of those in this row
    bool known = true;
    eachShown(ctx, drawing, [&](const Piece &piece) {
        known = turns.next() >= 0;
        // A row of 2 strings and 5 bytes accepts 2 and 3 bytes, but not 2 and 2. A string too many
        // makes `known` false before the row is used as an index; one too few shows in the last
        // line.
        length = turns.done == 1 ? piece.text.size() : length + piece.text.size();
        if (known && turns.done == strings[turns.row].count)
            known = length == strings[turns.row].length;
        return known;
    });
    return known && turns.next() < 0;
}

fz_buffer *kw_pdf_new_recoded(fz_context *ctx, fz_buffer *drawing,
    const std::vector<kw_pdf_shown_strings> &strings, const std::map<int, kw_pdf_new_codes> &fonts)
{
    Turns turns = { strings };
    fz_buffer *const out = fz_new_buffer(ctx, drawing->len + 64);
    size_t done = 0;
    fz_try(ctx)
    {
        eachShown(ctx, drawing, [&](const Piece &piece) {
            // The turn is taken for every string, also one that stays, or the following ones would
            // get the wrong font.
            const auto font = fonts.find(turns.next());
            if (font == fonts.end())
                return true;
            fz_append_data(ctx, out, drawing->data + done, piece.from - done);
            appendString(ctx, out, piece.text, font->second);
            done = piece.to;
            return true;
        });
        // `done` is how far the old drawing has been dealt with. It is 0 only if no string was
        // replaced; then the result is null.
        if (done)
            fz_append_data(ctx, out, drawing->data + done, drawing->len - done);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, out);
        fz_rethrow(ctx);
    }
    if (done)
        return out;
    fz_drop_buffer(ctx, out);
    return nullptr;
}
