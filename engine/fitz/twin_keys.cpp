#include "engine/fitz/twin_keys.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace {

struct entry { // where it stands in the text
    size_t key, value, end;
};

struct level { // a dictionary or a list that is still open
    bool is_dict, awaits_key;
    std::vector<entry> entries;
};

struct reading {
    pdf_lexbuf word;
    std::string text; // of the object, in one form however it was written
    std::vector<level> open;
    bool long_too, twins;
};

void closeEntry(reading *all)
{
    if (!all->open.empty() && !all->open.back().entries.empty())
        all->open.back().entries.back().end = all->text.size();
}

void addWord(reading *all, pdf_token token)
{
    const pdf_lexbuf &word = all->word;
    all->text += char(token);
    if (token == PDF_TOK_INT)
        all->text += std::to_string(word.i);
    else if (token == PDF_TOK_REAL)
        all->text += std::to_string(word.f);
    else if (token == PDF_TOK_STRING)
        all->text += std::to_string(word.len) + ':' + std::string(word.scratch, word.len);
    else if (token == PDF_TOK_NAME || token == PDF_TOK_KEYWORD)
        all->text += word.scratch;
    all->text += ' ';
}

bool hasTwins(const reading *all, std::vector<entry> &entries)
{
    const size_t longest = 127, besides = 2; // of a name; its token and a blank
    const std::string_view text = all->text;
    const auto keyOf = [&](const entry &one) { return text.substr(one.key, one.value - one.key); };
    const auto valueOf = [&](const entry &one) { return text.substr(one.value, one.end - one.value); };
    std::sort(
        entries.begin(), entries.end(), [&](const entry &a, const entry &b) { return keyOf(a) < keyOf(b); });
    return std::adjacent_find(entries.begin(), entries.end(), [&](const entry &a, const entry &b) {
        return keyOf(a) == keyOf(b) && valueOf(a) != valueOf(b)
            && (all->long_too || keyOf(a).size() < longest + besides);
    }) != entries.end();
}

void readWord(reading *all, pdf_token token)
{
    const bool ends = token == PDF_TOK_CLOSE_DICT || token == PDF_TOK_CLOSE_ARRAY;
    level *inside = all->open.empty() ? nullptr : &all->open.back();
    const size_t begin = all->text.size();
    if (ends && inside) {
        all->twins = all->twins || hasTwins(all, inside->entries);
        all->open.pop_back();
    }
    addWord(all, token);
    if (!ends && inside && inside->is_dict) {
        if (inside->awaits_key && token == PDF_TOK_NAME)
            inside->entries.push_back({ begin, all->text.size(), all->text.size() });
        inside->awaits_key = !inside->awaits_key || token != PDF_TOK_NAME;
    }
    closeEntry(all);
    if (token == PDF_TOK_OPEN_DICT || token == PDF_TOK_OPEN_ARRAY)
        all->open.push_back({ token == PDF_TOK_OPEN_DICT, true, {} });
    if (all->open.empty())
        all->text.clear();
}

void readAll(fz_context *ctx, fz_stream *stream, reading *all, bool in_first)
{
    int heads = 0;
    while (!all->twins) {
        const pdf_token token = pdf_lex(ctx, stream, &all->word);
        heads += token == PDF_TOK_OBJ;
        const bool ends = token == PDF_TOK_EOF || token == PDF_TOK_ERROR || token == PDF_TOK_ENDOBJ
            || token == PDF_TOK_STREAM || token == PDF_TOK_STARTXREF || heads > 1;
        if (ends)
            return;
        readWord(all, token);
        if (in_first && all->open.empty() && token == PDF_TOK_CLOSE_DICT)
            return;
    }
}

} // namespace

bool kw_pdf_has_twin_keys(fz_context *ctx, fz_stream *stream, bool in_first, bool long_too)
{
    const auto all = new reading{};
    all->long_too = long_too;
    bool twins = false;
    fz_var(twins);
    pdf_lexbuf_init(ctx, &all->word, PDF_LEXBUF_SMALL);
    fz_try(ctx)
    {
        readAll(ctx, stream, all, in_first);
        twins = all->twins;
    }
    fz_always(ctx)
    {
        pdf_lexbuf_fin(ctx, &all->word);
        delete all;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return twins;
}
