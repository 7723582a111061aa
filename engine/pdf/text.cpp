#include "engine/pdf/text.h"

#include "engine/fitz/font_rules.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/whole_page.h"
#include "engine/records/right_to_left.h"

#include <algorithm>
#include <cmath>
#include <utility>

// Fonts state how far their letters reach, many for the tallest that they have. A letter's box is no higher
// than the font's size, else it would reach into the lines above and below.
struct FontReach {
    fz_font *font;
    float top, bottom;
};

static fz_quad boxOf(fz_context *ctx, const fz_stext_char *character, int wmode, FontReach *latest)
{
    fz_quad box = character->quad;
    if (latest->font != character->font)
        *latest = { character->font, fz_font_ascender(ctx, character->font),
            fz_font_descender(ctx, character->font) };
    const float top = latest->top, bottom = latest->bottom;
    if (wmode != 0 || top - bottom <= 1)
        return box;
    const auto move = [&](fz_point *upper, fz_point *lower) {
        const fz_point em = { (upper->x - lower->x) / (top - bottom),
            (upper->y - lower->y) / (top - bottom) };
        const fz_point base = { lower->x - em.x * bottom, lower->y - em.y * bottom };
        *upper = { base.x + em.x * ofd_letter_top, base.y + em.y * ofd_letter_top };
        *lower = { base.x + em.x * ofd_letter_bottom, base.y + em.y * ofd_letter_bottom };
    };
    move(&box.ul, &box.ll);
    move(&box.ur, &box.lr);
    return box;
}

static fz_point middleOf(fz_rect box) { return { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 }; }

template <class Use> static void forEachLine(const fz_stext_page *page, const Use &use)
{
    for (const fz_stext_block *block = page->first_block; block; block = block->next)
        if (block->type == FZ_STEXT_BLOCK_TEXT)
            for (const fz_stext_line *line = block->u.t.first_line; line; line = line->next)
                use(line);
}

fz_stext_page *kw_new_structured_text(
    fz_context *ctx, fz_page *page, fz_cookie *cookie, pdf_annot *annot, bool annots)
{
    const fz_stext_options options = { FZ_STEXT_INHIBIT_SPACES, 0 };
    fz_stext_page *text = fz_new_stext_page(ctx, fz_bound_page(ctx, page));
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        device = fz_new_stext_device(ctx, text, &options);
        if (annot)
            pdf_run_annot(ctx, annot, device, fz_identity, cookie);
        else
            fz_run_page_contents(ctx, page, device, fz_identity, cookie);
        if (annots)
            fz_run_page_annots(ctx, page, device, fz_identity, cookie);
        fz_close_device(ctx, device);
        if (cookie->incomplete)
            fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
        if (!annot && (cookie->errors & kw_content_lost || (cookie->errors && !text->first_block)))
            fz_drop_display_list(ctx, kw_record_whole_page(ctx, page));
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        fz_drop_stext_page(ctx, text);
        fz_rethrow(ctx);
    }
    return text;
}

namespace {

// Letters that a mask covers: those that lie below it, or, in a file for others, all that it touches.
bool isCovered(const std::vector<fz_rect> &masks, fz_rect letter, bool out)
{
    return out ? !kw_is_beside_masks(masks, letter) : ofd_is_covered(masks, middleOf(letter));
}

// Nobody sees such a letter. MuPDF would look at the shape of each to find out.
bool isBeside(fz_rect page, fz_rect letter)
{
    return letter.x1 < page.x0 || letter.x0 > page.x1 || letter.y1 < page.y0 || letter.y0 > page.y1;
}

// ---- blanks that are only room ----

bool isBlank(const fz_stext_char *letter) { return letter->c == ' '; }

// How far behind a place at a letter the next one stands, by its size.
float stepFrom(fz_point from, const fz_stext_char *letter, fz_point direction)
{
    const fz_point to = letter->next->origin; // slanted letters have slanted corners
    return ((to.x - from.x) * direction.x + (to.y - from.y) * direction.y) / std::max(letter->size, 0.1f);
}

// The letter of a line that reaches furthest so far: marks above and below letters have no room of their own.
struct Furthest {
    const fz_stext_char *letter;
    fz_point end;

    void goOn(const fz_stext_char *next, fz_point direction)
    {
        const fz_point left = next->quad.ll, right = next->quad.lr, at = next->origin;
        const fz_point to = { at.x + right.x - left.x, at.y + right.y - left.y };
        if (!letter || (to.x - end.x) * direction.x + (to.y - end.y) * direction.y > 0)
            *this = { next, to };
    }
};

// One that takes no room marks where a word may be divided.
bool isDivision(const fz_stext_char *letter, fz_point direction)
{
    return isBlank(letter) && letter->next && std::fabs(stepFrom(letter->origin, letter, direction)) < 0.05f;
}

// Titles have room between all of their letters, and so have lines that fill a column.
float usualGap(const fz_stext_line *line)
{
    const size_t most = 1000; // are enough
    std::vector<float> gaps;
    Furthest furthest = {};
    for (const fz_stext_char *letter = line->first_char; letter && letter->next && gaps.size() < most;
         letter = letter->next) {
        furthest.goOn(letter, line->dir);
        gaps.push_back(stepFrom(furthest.end, letter, line->dir));
    }
    if (gaps.empty())
        return 0;
    const auto middle = gaps.begin() + long(gaps.size() / 2);
    std::nth_element(gaps.begin(), middle, gaps.end());
    return std::max(*middle, 0.f);
}

fz_stext_char blankBetween(const fz_stext_char *letter, const fz_stext_char *next)
{
    const fz_point from = letter->quad.lr, to = next->quad.ll;
    const fz_matrix room = fz_translate(to.x - from.x, to.y - from.y);
    fz_stext_char blank = *letter;
    blank.quad = { letter->quad.ur, fz_transform_point(letter->quad.ur, room), from, to };
    blank.origin = { letter->origin.x + from.x - letter->quad.ll.x,
        letter->origin.y + from.y - letter->quad.ll.y };
    return blank;
}

// ---- letters that are drawn twice ----

// One sign may stand for many letters, such as III: all but the first have no room, and the same place.
bool belongsToSign(const fz_stext_char *letter)
{
    return letter->quad.ll.x == letter->quad.lr.x && letter->quad.ll.y == letter->quad.lr.y;
}

// Letters of one sign that are read from the right share its room, so that their places tell their order.
class SharedSign {
public:
    fz_rect roomOf(const fz_stext_char *letter, fz_rect box)
    {
        if (part + 1 < parts) {
            ++part;
        } else {
            part = 0;
            parts = 1;
            if (ofd_reading_direction(letter->c) >= 0 || !letter->next || !belongsToSign(letter->next))
                return box;
            for (const fz_stext_char *next = letter->next; next && belongsToSign(next)
                 && next->quad.ll.x == letter->quad.lr.x && next->quad.ll.y == letter->quad.lr.y;
                 next = next->next)
                ++parts;
            sign = box;
        }
        return parts == 1 ? box : ofd_part_of_sign(sign, part, parts);
    }

private:
    fz_rect sign = {};
    int part = 0, parts = 1;
};

// Programs make them bold so, or give them a shadow.
class Strikes {
public:
    // Whether the letter was there before, but for a tenth of its size. Nobody reads the smallest.
    bool repeats(const fz_stext_char *letter)
    {
        const float smallest = 2, reach = std::min(letter->size / 10, 2.f);
        const fz_point at = letter->origin;
        if (letter->size < smallest || !(std::fabs(at.x) < farthest && std::fabs(at.y) < farthest))
            return false;
        const float scale = cellsOfPoint(letter->size);
        const auto cell = [=](float place) { return int((place + 2 * farthest) * scale); };
        const int left = cell(at.x - reach), right = cell(at.x + reach), top = cell(at.y - reach),
                  bottom = cell(at.y + reach);
        float nearest = reach;
        for (int x = left; x <= right; ++x)
            for (int y = top; y <= bottom; ++y) {
                const uint64_t wanted = key(letter->c, x, y);
                for (int i = latest[placeOf(wanted)]; i >= 0; i = struck[size_t(i)].before) {
                    const Struck &other = struck[size_t(i)];
                    if (other.key == wanted)
                        nearest = std::min(
                            nearest, std::max(std::fabs(other.at.x - at.x), std::fabs(other.at.y - at.y)));
                }
            }
        if (nearest > reach / 2) // a shadow may have many steps
            add({ key(letter->c, cell(at.x), cell(at.y)), at, -1 });
        return nearest < reach;
    }

private:
    static constexpr float farthest = 1e5f; // no page reaches so far
    // A cell is so large that few letters reach into another one, and so small that it takes few of them.
    // Sizes that programs use are far from those where it changes.
    static float cellsOfPoint(float size) { return size < 3.7f ? 0.5f : size < 7.3f ? 0.25f : 0.125f; }
    static uint64_t key(int code, int x, int y)
    {
        return uint64_t(code) << 42 ^ uint64_t(x & 0x1fffff) << 21 ^ uint64_t(y & 0x1fffff);
    }
    struct Struck {
        uint64_t key;
        fz_point at;
        int before; // in the same place of the table; -1: none
    };
    size_t placeOf(uint64_t key) const { return key * 0x9e3779b97f4a7c15 >> 32 & (latest.size() - 1); }
    void add(Struck letter)
    {
        if (struck.size() >= latest.size()) {
            latest.assign(latest.size() * 4, -1);
            for (size_t i = 0; i < struck.size(); ++i)
                struck[i].before = std::exchange(latest[placeOf(struck[i].key)], int(i));
        }
        letter.before = std::exchange(latest[placeOf(letter.key)], int(struck.size()));
        struck.push_back(letter);
    }
    // A table of its own: the library's asks for memory at each letter.
    std::vector<Struck> struck;
    std::vector<int> latest = std::vector<int>(1 << 12, -1);
};

struct PageText {
    fz_context *ctx;
    const std::vector<fz_rect> &masks;
    Strikes *strikes;
    bool out;
    fz_rect bounds;   // of the page
    fz_matrix matrix; // of the record, which only moves and enlarges
    kwpw_text *text;
    int id;
    FontReach font; // of the latest letter

    // `place`: of the field or the annotation, which shows nothing beside it; `comb`: one that has a cell for
    // each letter.
    void add(const fz_stext_page *source, fz_rect place = fz_empty_rect, bool comb = false);
    void addLine(const fz_stext_line *line, fz_rect place, bool comb);
    void addLetter(int code, fz_rect place, fz_point origin)
    {
        ofd_add_text_char(text, code, id,
            { toRecord(place.x0, matrix.e), toRecord(place.y0, matrix.f), toRecord(place.x1, matrix.e),
                toRecord(place.y1, matrix.f) },
            { toRecord(origin.x, matrix.e), toRecord(origin.y, matrix.f) });
    }
    float toRecord(float at, float corner) const { return at * matrix.a + corner; }
    void addAnnots(fz_page *page, fz_cookie *cookie, pdf_annot *(*next)(fz_context *ctx, pdf_annot *annot),
        pdf_annot *first);
    void addPage(fz_page *page, fz_cookie *cookie);
};

void PageText::addLine(const fz_stext_line *line, fz_rect place, bool comb)
{
    // Where others read from the right, the letters' places tell of words (right_to_left.h).
    const int firstHebrew = 0x590;
    bool words = line->wmode == 0 && !comb;
    for (const fz_stext_char *letter = line->first_char; letter && words; letter = letter->next)
        words = letter->c < firstHebrew || ofd_reading_direction(letter->c) >= 0;
    const bool everywhere = fz_is_empty_rect(place);
    float usual = -1; // not asked for yet
    Furthest furthest = {};
    SharedSign sign;
    const auto endsWord = [&](const fz_stext_char *letter) {
        const float gap = stepFrom(furthest.end, letter, line->dir);
        if (gap <= ofd_least_word_gap)
            return false;
        usual = usual < 0 ? usualGap(line) : usual;
        return gap > ofd_word_gap(letter->c, letter->next->c, usual);
    };
    bool repeated = false, inWord = false;
    for (const fz_stext_char *letter = line->first_char; letter; letter = letter->next) {
        const fz_rect box = sign.roomOf(letter, fz_rect_from_quad(boxOf(ctx, letter, line->wmode, &font)));
        furthest.goOn(letter, line->dir);
        if (isBeside(bounds, box) || (!masks.empty() && isCovered(masks, box, out))
            || (words && isDivision(letter, line->dir))
            || !(everywhere || fz_is_point_inside_rect(middleOf(box), place)))
            continue;
        if (letter == line->first_char || !belongsToSign(letter))
            repeated = strikes->repeats(letter);
        if (!repeated) {
            addLetter(letter->c, box, letter->origin);
            inWord = !isBlank(letter);
        }
        if (words && inWord && letter->next && !isBlank(letter) && !isBlank(letter->next)
            && endsWord(letter)) {
            const fz_stext_char blank = blankBetween(furthest.letter, letter->next);
            addLetter(' ', fz_rect_from_quad(boxOf(ctx, &blank, line->wmode, &font)), blank.origin);
            inWord = false;
        }
    }
}

void PageText::add(const fz_stext_page *source, fz_rect place, bool comb)
{
    size_t count = text->chars.size();
    forEachLine(source, [&](const fz_stext_line *line) {
        for (const fz_stext_char *character = line->first_char; character; character = character->next)
            ++count;
    });
    if (count > text->chars.capacity())
        text->chars.reserve(std::max(count, text->chars.size() * 2));
    bool goesOn = false;
    forEachLine(source, [&](const fz_stext_line *line) {
        if (!goesOn) {
            ++id;
            ofd_begin_text_line(
                text, line->wmode == 0 && line->dir.x > 0.999f, fz_transform_rect(place, matrix));
        }
        addLine(line, place, comb);
        goesOn = comb;
    });
}

void PageText::addAnnots(
    fz_page *page, fz_cookie *cookie, pdf_annot *(*next)(fz_context *ctx, pdf_annot *annot), pdf_annot *first)
{
    for (pdf_annot *annot = first; annot; annot = next(ctx, annot)) {
        fz_stext_page *source = kw_new_structured_text(ctx, page, cookie, annot);
        add(source, pdf_bound_annot(ctx, annot),
            pdf_field_flags(ctx, pdf_annot_obj(ctx, annot)) & PDF_TX_FIELD_IS_COMB);
        fz_drop_stext_page(ctx, source);
    }
}

void PageText::addPage(fz_page *page, fz_cookie *cookie)
{
    pdf_page *const pdf = pdf_page_from_fz_page(ctx, page);
    fz_stext_page *source = kw_new_structured_text(ctx, page, cookie, nullptr, out && !pdf);
    add(source);
    fz_drop_stext_page(ctx, source);
    pdf_annot *const field = pdf ? pdf_first_widget(ctx, pdf) : nullptr,
                     *const annot = pdf && out ? pdf_first_annot(ctx, pdf) : nullptr;
    if (field || annot)
        kw_pdf_fill_fields(ctx, page);
    addAnnots(page, cookie, pdf_next_widget, field);
    addAnnots(page, cookie, pdf_next_annot, annot);
}

kwpw_text *newText(fz_context *ctx, fz_page *page, bool out)
{
    const fz_rect bounds = fz_bound_page(ctx, page);
    const fz_matrix matrix = fz_pre_translate(fz_scale(25.4f / 72, 25.4f / 72), -bounds.x0, -bounds.y0);
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    Strikes *strikes = new Strikes;
    PageText result = { ctx, *masks, strikes, out, bounds, matrix, new kwpw_text, -1, {} };
    fz_cookie cookie = {};
    fz_try(ctx) kw_run_in_time(ctx, &cookie, kw_longest_page, [&] { result.addPage(page, &cookie); });
    fz_always(ctx)
    {
        delete masks;
        delete strikes;
    }
    fz_catch(ctx)
    {
        ofd_page_drop_text(result.text);
        fz_rethrow(ctx);
    }
    ofd_finish_text(result.text, true);
    return result.text;
}

} // namespace

kwpw_text *kw_pdf_page_load_text(fz_context *ctx, fz_page *page) { return newText(ctx, page, false); }

kwpw_text *kw_page_text_out(fz_context *ctx, fz_page *page) { return newText(ctx, page, true); }
