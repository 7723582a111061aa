#include "engine/pdf/new_codes.h"

#include "engine/fitz/errors.h"
#include "engine/pdf/drawing_words.h"

#include <cstring>

namespace {

struct Piece { // of the drawing, with the marks round the string
    size_t from, to;
    std::string text;
};

// Runs `use(piece)` on each string that is shown and says something, until it answers false.
template <class Use> void eachShown(fz_context *ctx, fz_buffer *drawing, const Use &use)
{
    kw_with_new<std::vector<Piece>>(ctx, [&](std::vector<Piece> *strings) { // since the last operator
        kw_pdf_each_word(ctx, drawing, [&](pdf_token kind, const pdf_lexbuf &word, size_t from, size_t to) {
            if (kind == PDF_TOK_STRING && word.len > 0)
                strings->push_back({ from, to, std::string(word.scratch, word.len) });
            if (kind != PDF_TOK_KEYWORD)
                return true;
            bool goesOn = true;
            const char *const name = word.scratch;
            const bool one = !strcmp(name, "Tj") || !strcmp(name, "'") || !strcmp(name, "\"");
            if (one && strings->size() > 1)
                strings->erase(strings->begin(), strings->end() - 1);
            if (one || !strcmp(name, "TJ"))
                for (const Piece &piece : *strings)
                    goesOn = goesOn && use(piece);
            strings->clear();
            return goesOn;
        });
    });
}

// The font of each string in its turn; -1 behind the last one.
struct Turns {
    const std::vector<kw_pdf_shown_strings> &strings;
    size_t row = 0;
    int done = 0;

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
            const auto font = fonts.find(turns.next());
            if (font == fonts.end())
                return true;
            fz_append_data(ctx, out, drawing->data + done, piece.from - done);
            appendString(ctx, out, piece.text, font->second);
            done = piece.to;
            return true;
        });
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
