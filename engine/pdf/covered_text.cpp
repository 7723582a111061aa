#include "engine/pdf/covered_text.h"

#include "engine/fitz/font_rules.h"
#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/page.h"
#include "engine/pdf/copy_outline.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/text.h"
#include "engine/records/find.h"
#include "engine/records/right_to_left.h"

#include <algorithm>
#include <cctype>
#include <climits>

namespace {

struct Look {
    fz_device super;
    const std::vector<fz_rect> *masks;
    bool found;
};

void lookAtPicture(fz_device *super, fz_matrix ctm)
{
    Look *look = reinterpret_cast<Look *>(super);
    look->found |= !kw_is_beside_masks(*look->masks, fz_transform_rect(fz_unit_rect, ctm));
}

// What a scan says there need not be in its text, or stands elsewhere in that.
bool isPictureCovered(fz_context *ctx, fz_page *page, const std::vector<fz_rect> &masks, fz_cookie *cookie)
{
    Look *look = fz_new_derived_device(ctx, Look);
    look->masks = &masks;
    look->super.fill_image = [](fz_context *, fz_device *own, fz_image *, fz_matrix ctm, float,
                                 fz_color_params) { lookAtPicture(own, ctm); };
    look->super.fill_image_mask = [](fz_context *, fz_device *own, fz_image *, fz_matrix ctm, fz_colorspace *,
                                      const float *, float, fz_color_params) { lookAtPicture(own, ctm); };
    bool found = true;
    fz_var(found);
    fz_try(ctx)
    {
        fz_run_page_contents(ctx, page, &look->super, fz_identity, cookie);
        fz_close_device(ctx, &look->super);
        found = look->found;
    }
    fz_always(ctx) fz_drop_device(ctx, &look->super);
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
}

const char32_t blank = ' ', sign = ',', lineEnd = '\n';

// As letters are compared. Signs are all the same.
char32_t letterOf(int code)
{
    const int letter = ofd_folded_letter(code);
    const bool isSign = (letter < 0x80 && !isalnum(letter)) || (letter >= 0x2000 && letter < 0x2070)
        || (letter >= 0x3000 && letter < 0x3040);
    return !letter ? blank : isSign ? sign : char32_t(letter);
}

// One for each that the text has.
std::u32string lettersOf(const char *text)
{
    std::u32string letters;
    uint32_t typed[kw_most_typed_letters];
    for (int code; text && *text;) {
        text += fz_chartorune(&code, text);
        kw_typed_letters(code, typed);
        letters += letterOf(int(typed[0]));
    }
    return letters;
}

bool isLetter(char32_t letter) { return letter != blank && letter != sign && letter != lineEnd; }

bool isChinese(char32_t letter) { return letter >= 0x3000; }

// What is left can be looked for, line by line.
std::u32string onlyLetters(std::u32string text)
{
    text.erase(std::remove_if(text.begin(), text.end(),
                   [](char32_t letter) { return !isLetter(letter) && letter != lineEnd; }),
        text.end());
    return text;
}

// What words have in common that say the same: two or three Chinese letters, four or eight others, or a whole
// word that has fewer. One letter tells nothing, nor does a short number. What stands alone, such as a name,
// is another piece than the same letters within something longer.
struct Piece {
    uint64_t hash;
    size_t first, end;
    bool alone;

    uint64_t key() const { return alone ? ~hash : hash; }
};

enum Text {
    COVERED,
    READABLE, // each word stands alone
    SAID      // nobody knows here what does
};

template <class Use> void eachPiece(const std::u32string &text, Text kind, const Use &use)
{
    const size_t longest = 16;
    const auto letterAt = [&](size_t at) { return at < text.size() && isLetter(text[at]) ? text[at] : 0; };
    const auto isWide = [&](size_t at) { return isChinese(letterAt(at)); };
    for (size_t first = 0; first < text.size(); ++first) {
        if (!isLetter(text[first]))
            continue;
        const bool wide = isWide(first);
        bool number = true;
        size_t letters = 0;
        uint64_t hash = 0;
        for (size_t at = first; at < text.size() && text[at] != lineEnd && letters < longest; ++at) {
            if (!isLetter(text[at]))
                continue;
            if (isWide(at) != wide)
                break;
            hash = (hash ^ text[at]) * 0x100000001b3;
            number = number && text[at] < 0x80 && isdigit(int(text[at]));
            if (++letters < 2 || (number && letters < 4))
                continue;
            const bool joined = at + 1 == first + letters;
            const auto ends = [&](size_t beside) {
                return beside >= text.size() || text[beside] == sign || text[beside] == lineEnd
                    || ((wide || kind == READABLE) && joined && !letterAt(beside));
            };
            const auto isInWord = [&](size_t beside) { return letterAt(beside) && !isWide(beside); };
            if (wide ? letters < 4
                     : letters == 4 || letters == 8
                        || (letters < 4 && joined && !isInWord(first - 1) && !isInWord(at + 1)))
                use(Piece{ hash, first, at + 1, false });
            if (kind == SAID || (ends(first - 1) && ends(at + 1)))
                use(Piece{ hash, first, at + 1, true });
        }
    }
}

void addRun(
    const kw_letter *letter, const kw_letter *end, const std::vector<fz_rect> &masks, std::u32string *covered)
{
    const kw_letter *before = nullptr; // which is covered, too
    uint32_t typed[kw_most_typed_letters];
    for (; letter != end; ++letter) {
        const fz_rect box = letter->box();
        if (letter->code == ' ' && before)
            continue;
        if (!ofd_is_covered(masks, { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 })) {
            before = nullptr;
            *covered += lineEnd;
            continue;
        }
        if (before && std::max(box.x0 - before->box().x1, before->box().x0 - box.x1) > letter->size / 2)
            *covered += blank;
        for (int i = 0, count = kw_typed_letters(letter->code, typed); i < count; ++i)
            *covered += letterOf(int(typed[i]));
        before = letter;
    }
    *covered += lineEnd;
}

// Most programs draw from the left what is read from the right.
void addLine(
    const kw_letter *first, const kw_letter *end, const std::vector<fz_rect> &masks, std::u32string *covered)
{
    addRun(first, end, masks, covered);
    if (std::none_of(
            first, end, [](const kw_letter &letter) { return ofd_reading_direction(letter.code) < 0; }))
        return;
    std::vector<kw_letter> turned;
    for (const kw_letter *sign = end, *behind = end; sign != first; behind = sign) {
        while (--sign != first && sign->further) { }
        turned.insert(turned.end(), sign, behind);
    }
    addRun(turned.data(), turned.data() + turned.size(), masks, covered);
}

// What was read from a scan stands in the right line, but its letters not always over those that are seen.
bool isBeside(const ofd_text_line &line, const std::vector<fz_rect> &masks)
{
    const bool level = line.box.x1 - line.box.x0 >= line.box.y1 - line.box.y0;
    return std::none_of(masks.begin(), masks.end(), [&](const fz_rect &mask) {
        return level ? mask.y0 < line.box.y1 && mask.y1 > line.box.y0
                     : mask.x0 < line.box.x1 && mask.x1 > line.box.x0;
    });
}

// The letters of a page that stand in lines which no mask touches; the caller deletes them. `whole`: there is
// no mask, so that all of them go along, even those that nobody sees.
std::u32string *newReadableText(fz_context *ctx, fz_document *source, int number, bool *whole)
{
    fz_page *page = fz_load_page(ctx, source, number - 1);
    std::vector<fz_rect> *masks = nullptr;
    std::u32string *readable = new std::u32string;
    fz_var(masks);
    fz_try(ctx)
    {
        const fz_rect bounds = fz_bound_page(ctx, page);
        masks = kw_new_masks(ctx, page);
        *whole = masks->empty();
        for (fz_rect &mask : *masks)
            mask = fz_transform_rect(
                mask, fz_pre_translate(fz_scale(25.4f / 72, 25.4f / 72), -bounds.x0, -bounds.y0));
        kwpw_text *text = kw_page_text_out(ctx, page);
        for (const ofd_text_line &line : text->lines) {
            for (int i = 0; i < line.count && isBeside(line, *masks); ++i)
                *readable += letterOf(text->chars[size_t(line.first + i)].code);
            *readable += lineEnd;
        }
        ofd_page_drop_text(text);
    }
    fz_always(ctx)
    {
        fz_drop_page(ctx, page);
        delete masks;
    }
    fz_catch(ctx)
    {
        delete readable;
        fz_rethrow(ctx);
    }
    return readable;
}

// Titles may take several lines.
bool canBeRead(fz_context *ctx, fz_document *source, int number, const std::u32string &said, bool surely)
{
    if (number < 1)
        return false;
    bool whole = false;
    std::u32string *const readable = newReadableText(ctx, source, number, &whole);
    std::replace(readable->begin(), readable->end(), lineEnd, blank);
    const bool found = (whole || !surely) && onlyLetters(*readable).find(said) != std::u32string::npos;
    delete readable;
    return found;
}

// Answers whether there is a part of a picture, too.
bool addCovered(fz_context *ctx, fz_page *page, std::u32string *covered)
{
    bool picture = false;
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    fz_cookie cookie = {};
    const auto add = [&](pdf_annot *field) {
        const kw_letters *letters = kw_new_letters(ctx, page, &cookie, field);
        for (const kw_letter_line &line : letters->lines)
            addLine(&letters->all[line.first], letters->all.data() + line.end, *masks, covered);
        delete letters;
    };
    const auto addAll = [&] {
        pdf_page *const pdf = pdf_page_from_fz_page(ctx, page);
        pdf_annot *const first = pdf ? pdf_first_widget(ctx, pdf) : nullptr;
        add(nullptr);
        picture = isPictureCovered(ctx, page, *masks, &cookie);
        if (first)
            kw_pdf_fill_fields(ctx, page);
        for (pdf_annot *field = first; field; field = pdf_next_widget(ctx, field))
            add(field);
    };
    const ofd_page *const own = ofd_page_from_fz_page(page);
    const int flags = own ? own->doc->run_flags : 0;
    if (own)
        own->doc->run_flags |= RUN_UNSEEN_TEXT; // a scanned page says there what it shows
    fz_try(ctx)
    {
        if (!masks->empty())
            kw_run_in_time(ctx, &cookie, kw_longest_page, addAll);
    }
    fz_always(ctx)
    {
        if (own)
            own->doc->run_flags = flags;
        delete masks;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return picture;
}

const char everyday[] = "http https www mailto com cn 不同意 已阅 核对 修改 删除 增加 确认 补充 错误 "
                        "问题 意见 合同 金额 日期 时间 附件 签字 盖章 内容 需要 没有";

// Words that stand elsewhere, too, are no secret, nor are those that everybody writes into remarks.
void removeReadable(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, std::unordered_set<uint64_t> *pieces)
{
    const auto remove = [=](const std::u32string &text, bool whole) {
        eachPiece(text, READABLE, [=](const Piece &piece) {
            if (whole || !piece.alone)
                pieces->erase(piece.key());
        });
    };
    remove(lettersOf(everyday), false);
    for (size_t i = 0; i < pages.size() && !pieces->empty(); ++i) {
        fz_try(ctx)
        {
            bool whole = false;
            const std::u32string *const text = newReadableText(ctx, source, pages[i], &whole);
            remove(*text, whole);
            delete text;
        }
        fz_catch(ctx)
        {
            if (fz_caught(ctx) == FZ_ERROR_ABORT || fz_caught(ctx) == FZ_ERROR_MEMORY)
                fz_rethrow(ctx);
            fz_warn(ctx, "what page %d says is not known: %s", pages[i], fz_caught_message(ctx));
        }
    }
}

// What stands for a page in the outline, stands for those behind it.
void addUnknown(
    fz_context *ctx, fz_document *source, int page, const fz_outline *outline, kw_covered_text *to)
{
    int first = 1, last = INT_MAX;
    for (; outline; outline = outline->next) {
        const int begins = kw_outline_page(ctx, source, outline);
        if (begins <= page)
            first = std::max(first, begins);
        else
            last = std::min(last, begins - 1);
    }
    if (to->unknown.empty() || to->unknown.back() != std::pair(first, last))
        to->unknown.emplace_back(first, last);
}

bool isUnknown(const kw_covered_text &covered, int page)
{
    return std::any_of(covered.unknown.begin(), covered.unknown.end(),
        [=](const std::pair<int, int> &pages) { return pages.first <= page && page <= pages.second; });
}

// Runs `use(piece)` on those that masks cover. `least`: letters that count, but of Chinese any do.
template <class Use>
void eachCovered(const kw_covered_text &covered, const std::u32string &said, size_t least, const Use &use)
{
    eachPiece(said, SAID, [&](const Piece &piece) {
        if ((isChinese(said[piece.first]) || piece.end - piece.first >= least)
            && covered.pieces.count(piece.key()))
            use(piece);
    });
}

} // namespace

void kw_add_covered_text(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, kw_covered_text *covered)
{
    kw_covered_text *const added = new kw_covered_text;
    fz_outline *outline = nullptr;
    fz_var(outline);
    fz_try(ctx)
    {
        for (int number : pages) {
            if (!kw_may_be_masked(ctx, source, number))
                continue;
            fz_page *page = fz_load_page(ctx, source, number - 1);
            fz_try(ctx) if (addCovered(ctx, page, &added->runs))
            {
                outline = outline ? outline : fz_load_outline(ctx, source);
                addUnknown(ctx, source, number, outline, added);
            }
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        eachPiece(added->runs, COVERED, [=](const Piece &piece) { added->pieces.insert(piece.key()); });
        removeReadable(ctx, source, pages, &added->pieces);
        added->runs = onlyLetters(added->runs);
        covered->add(*added);
    }
    fz_always(ctx)
    {
        fz_drop_outline(ctx, outline);
        delete added;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

bool kw_tells_covered(
    fz_context *ctx, fz_document *source, int page, const kw_covered_text &covered, const char *title)
{
    const std::u32string *const letters = new std::u32string(lettersOf(title));
    const std::u32string *const said = new std::u32string(onlyLetters(*letters));
    bool tells = said->size() > 1
        && (covered.runs.find(*said) != std::u32string::npos
            || (page > 0 ? isUnknown(covered, page) : !covered.unknown.empty()));
    bool surely = false;
    eachCovered(covered, *letters, 2, [&](const Piece &piece) {
        tells = true;
        surely |= piece.alone;
    });
    fz_var(tells);
    fz_try(ctx) tells = tells && !canBeRead(ctx, source, page == kw_whole_document ? 1 : page, *said, surely);
    fz_catch(ctx) fz_warn(ctx, "a title stays behind: %s", fz_caught_message(ctx));
    delete said;
    delete letters;
    return tells;
}

bool kw_repeats_covered(const kw_covered_text &covered, const char *said, bool partly)
{
    bool any = false;
    eachCovered(covered, lettersOf(said), partly ? 4 : 8, [&](const Piece &) { any = true; });
    return any;
}

char *kw_new_remark_beside(fz_context *ctx, const kw_covered_text &covered, int page, const char *remark)
{
    if (isUnknown(covered, page))
        return fz_strdup(ctx, "");
    char *const beside = fz_strdup(ctx, remark), *to = beside;
    const std::u32string letters = lettersOf(remark);
    std::vector<bool> hidden(letters.size());
    bool any = false;
    eachCovered(covered, letters, 2, [&](const Piece &piece) {
        std::fill(hidden.begin() + long(piece.first), hidden.begin() + long(piece.end), true);
        any = true;
    });
    for (const bool isHidden : hidden) {
        int code = 0;
        const int length = fz_chartorune(&code, remark);
        if (isHidden)
            *to++ = '*';
        else
            to = std::copy(remark, remark + length, to);
        remark += length;
    }
    *to = 0;
    if (any)
        return beside;
    fz_free(ctx, beside);
    return nullptr;
}
