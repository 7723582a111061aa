// Where the signs of a font don't tell their letters, as in Tibetan, Uyghur and Mongolian, browsers and
// office programs state these beside them (ActualText, ISO 32000-2, 14.9.4). MuPDF passes over it, and such
// words are neither found nor copied. Can go once its texts hold them.
#include "engine/mupdf/actual_text.h"

#include "engine/fitz/font_rules.h"
#include "engine/mupdf/drawer.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <mupdf/ucdn.h>
#include <utility>
#include <vector>

KW_REDIRECT(pdf_tos_get_text);

namespace {

struct Letter {
    int code;
    size_t sign; // that shows it
};

// What is stated of the signs that are being drawn. Of statements within each other the outer one counts.
struct Statement {
    pdf_processor *drawer; // null: nothing is stated
    int tags;              // that are open within it
    std::vector<int> letters;
    fz_text_span *span; // where its signs begin; null: with the text
    int first;
    std::vector<fz_text_item> signs; // these keep their memory
    std::vector<Letter> shown, told;
};

thread_local Statement statement;
thread_local bool isLeftOut = false;

// Which sign shows which of the stated letters: those that their font knows stay, the others stand between.
// Answers whether that tells anything new of single signs, and not what a whole paragraph says.
bool spread(const std::vector<int> &letters, const std::vector<Letter> &shown, std::vector<Letter> *told)
{
    const size_t most = 20, least = std::min(letters.size(), shown.size());
    size_t before = 0, behind = 0;
    while (before < least && letters[before] == shown[before].code)
        ++before;
    while (behind < least - before
        && letters[letters.size() - 1 - behind] == shown[shown.size() - 1 - behind].code)
        ++behind;
    const size_t unknown = letters.size() - before - behind, other = shown.size() - before - behind;
    const size_t first = shown[other ? before : before - (before > 0)].sign;
    const size_t signs = other ? shown[before + other - 1].sign + 1 - first : 1;
    if (unknown + other == 0 || unknown > most * signs)
        return false;
    told->assign(shown.begin(), shown.begin() + long(before));
    for (size_t i = 0; i < unknown; ++i)
        told->push_back({ letters[before + i], first + i * signs / unknown });
    told->insert(told->end(), shown.end() - long(behind), shown.end());
    return true;
}

// Browsers draw what is read from the right as it is seen: the marks of a letter, which take no room, before
// it.
bool spreadMarks(fz_context *ctx, const fz_text_span *span)
{
    const std::vector<int> &letters = statement.letters;
    const std::vector<fz_text_item> &signs = statement.signs;
    const auto isOf = [](int code, std::initializer_list<int> classes) {
        return std::find(classes.begin(), classes.end(), ucdn_get_bidi_class(uint32_t(code)))
            != classes.end();
    };
    const auto isMark = [&](int code) { return isOf(code, { UCDN_BIDI_CLASS_NSM }); };
    const auto isLetter = [&](const fz_text_item &sign) {
        return !isMark(sign.ucs) && fz_advance_glyph(ctx, span->font, sign.gid, int(span->wmode)) > 0;
    };
    const size_t last = signs.size() - 1;
    if (!isOf(letters.front(), { UCDN_BIDI_CLASS_R, UCDN_BIDI_CLASS_AL }) || !isLetter(signs.back())
        || std::any_of(signs.begin(), signs.end() - 1, isLetter) || last == 0)
        return false;
    statement.told.clear();
    for (size_t i = letters.size(); i-- > 0;)
        if (isMark(letters[i]))
            statement.told.push_back({ letters[i], std::min(statement.told.size(), last - 1) });
    for (const int code : letters)
        if (!isMark(code))
            statement.told.push_back({ code, last });
    return true;
}

// Signs have their letters as MuPDF does it: the first with the sign, the others behind it without one.
void tell(fz_context *ctx, fz_text *text, fz_text_span *span, int from)
{
    std::vector<fz_text_item> &signs = statement.signs;
    std::vector<Letter> &shown = statement.shown, &told = statement.told;
    signs.clear();
    shown.clear();
    for (int i = from; i < span->len; ++i) {
        const fz_text_item &item = span->items[i];
        if (item.gid >= 0 || signs.empty())
            signs.push_back(item);
        if (item.ucs != -1)
            shown.push_back({ item.ucs, signs.size() - 1 });
    }
    if (shown.empty() || (!spreadMarks(ctx, span) && !spread(statement.letters, shown, &told)))
        return;
    const size_t length = size_t(span->len);
    for (size_t room = length - size_t(from); room < told.size() + signs.size(); ++room) {
        fz_matrix at = span->trm;
        at.e = signs.back().x;
        at.f = signs.back().y;
        fz_show_glyph(ctx, text, span->font, at, -1, ' ', int(span->wmode), int(span->bidi_level),
            fz_bidi_direction(span->markup_dir), fz_text_language(span->language));
    }
    fz_text_item *out = span->items + from;
    auto letter = told.cbegin();
    for (size_t sign = 0; sign < signs.size(); ++sign) {
        fz_text_item item = signs[sign];
        item.ucs = kw_no_letter;
        do {
            if (letter != told.cend() && letter->sign == sign)
                item.ucs = letter++->code;
            *out++ = item;
            item.gid = -1;
        } while (letter != told.cend() && letter->sign == sign);
    }
    span->len = int(out - span->items);
}

// A statement goes with the signs of one font in one text: it can tell no more of others.
void tellSigns(fz_context *ctx, fz_text *text)
{
    fz_text_span *span = statement.span ? statement.span : text ? text->head : nullptr;
    int from = statement.first;
    statement.span = nullptr;
    statement.first = 0;
    if (statement.letters.empty() || !span)
        return;
    if (from == span->len) {
        span = span->next;
        from = 0;
    }
    if (!span) // what stands before it ends here
        return;
    if (!span->next)
        tell(ctx, text, span, from);
    statement.letters.clear();
}

void begin(fz_context *ctx, pdf_processor *own, pdf_obj *properties)
{
    if (statement.drawer) {
        statement.tags += statement.drawer == own;
        return;
    }
    pdf_obj *const stated = pdf_dict_get(ctx, properties, PDF_NAME(ActualText));
    if (!pdf_is_string(ctx, stated))
        return;
    const size_t longest = 4000; // what is longer tells of no single signs, and may stand there again and
                                 // again
    statement.letters.clear();
    for (const char *at = pdf_to_text_string(ctx, stated); *at && statement.letters.size() <= longest;) {
        int code = 0;
        at += fz_chartorune(&code, at);
        statement.letters.push_back(code);
    }
    if (statement.letters.size() > longest)
        statement.letters.clear();
    const fz_text *const text = kw_drawer_of(own)->text.text;
    statement.span = text ? text->tail : nullptr;
    statement.first = statement.span ? statement.span->len : 0;
    statement.tags = 0;
    statement.drawer = own;
}

void end(fz_context *ctx, pdf_processor *own)
{
    if (statement.drawer != own || statement.tags-- > 0)
        return;
    tellSigns(ctx, kw_drawer_of(own)->text.text);
    statement.drawer = nullptr;
}

} // namespace

bool kw_leave_out_actual_text(bool on) { return std::exchange(isLeftOut, on); }

void kw_read_actual_text(pdf_processor *processor)
{
    if (isLeftOut)
        return;
    static const auto beginTag = processor->op_BMC;
    static const auto beginStated = processor->op_BDC;
    static const auto endTag = processor->op_EMC;
    static const auto drop = processor->drop_processor;
    processor->op_BMC = [](fz_context *ctx, pdf_processor *own, const char *tag) {
        beginTag(ctx, own, tag);
        begin(ctx, own, nullptr);
    };
    processor->op_BDC = [](fz_context *ctx, pdf_processor *own, const char *tag, pdf_obj *raw,
                            pdf_obj *properties) {
        beginStated(ctx, own, tag, raw, properties);
        begin(ctx, own, properties);
    };
    processor->op_EMC = [](fz_context *ctx, pdf_processor *own) {
        end(ctx, own);
        endTag(ctx, own);
    };
    processor->drop_processor = [](fz_context *ctx, pdf_processor *own) {
        if (statement.drawer == own)
            statement.drawer = nullptr;
        drop(ctx, own);
    };
}

fz_text *__wrap_pdf_tos_get_text(fz_context *ctx, pdf_text_object_state *state)
{
    if (state->text && statement.drawer && &kw_drawer_of(statement.drawer)->text == state)
        tellSigns(ctx, state->text);
    return __real_pdf_tos_get_text(ctx, state);
}
