#include "engine/pdf/text.h"

#include "engine/fitz/font_rules.h"
#include "engine/mupdf/letter_bounds.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/whole_page.h"
#include "engine/records/right_to_left.h"

#include <algorithm>
#include <cmath>
#include <utility>

static fz_point middleOf(fz_rect box) { return { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 }; }

kw_letters *kw_new_letters(fz_context *ctx, fz_page *page, fz_cookie *cookie, pdf_annot *annot, bool annots)
{
    auto *const letters = new kw_letters;
    letters->all.reserve(2000); // for most pages
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        device = kw_new_letter_device(ctx, letters);
        kw_reads_letters = pdf_page_from_fz_page(ctx, page);
        if (annot)
            pdf_run_annot(ctx, annot, device, fz_identity, cookie);
        else
            fz_run_page_contents(ctx, page, device, fz_identity, cookie);
        if (annots)
            fz_run_page_annots(ctx, page, device, fz_identity, cookie);
        fz_close_device(ctx, device);
        kw_reads_letters = false;
        if (cookie->incomplete)
            fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
        if (!annot && (cookie->errors & kw_content_lost || (cookie->errors && letters->all.empty())))
            fz_drop_display_list(ctx, kw_record_whole_page(ctx, page));
    }
    fz_always(ctx)
    {
        kw_reads_letters = false;
        fz_drop_device(ctx, device);
    }
    fz_catch(ctx)
    {
        delete letters;
        fz_rethrow(ctx);
    }
    return letters;
}

namespace {

// Of a page that becomes a picture elsewhere: those that it has there.
kw_letters *newLettersOfPicture(fz_context *ctx, fz_page *page, bool annots)
{
    auto *const letters = new kw_letters;
    fz_try(ctx) kw_with(ctx, kw_new_letter_device(ctx, letters), fz_drop_device, [=](fz_device *device) {
        kw_run_page_out(ctx, page, device, fz_identity, false, annots, true);
        fz_close_device(ctx, device);
    });
    fz_catch(ctx)
    {
        delete letters;
        fz_rethrow(ctx);
    }
    return letters;
}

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

bool isBlank(const kw_letter &letter) { return letter.code == ' '; }

// How far behind a place at a letter the next one stands, by its size.
float stepFrom(fz_point from, const kw_letter *letter, fz_point direction)
{
    const fz_point to = letter[1].from;
    return ((to.x - from.x) * direction.x + (to.y - from.y) * direction.y) / std::max(letter->size, 0.1f);
}

// The letter of a line that reaches furthest so far: marks above and below letters have no room of their own.
struct Furthest {
    const kw_letter *letter;

    void goOn(const kw_letter *next, fz_point direction)
    {
        if (!letter
            || (next->to.x - letter->to.x) * direction.x + (next->to.y - letter->to.y) * direction.y > 0)
            letter = next;
    }
};

float usualGap(const kw_letter *first, const kw_letter *last, fz_point direction)
{
    const long most = 1000; // are enough
    std::vector<float> gaps;
    gaps.reserve(size_t(std::min(last - first, most)));
    Furthest furthest = {};
    for (const kw_letter *letter = first; letter != last && letter != first + most; ++letter) {
        furthest.goOn(letter, direction);
        if (!ofd_tells_gap(letter->code, letter[1].code))
            continue;
        const float gap = stepFrom(furthest.letter->to, letter, direction);
        gaps.push_back(std::isnan(gap) ? 0 : gap); // between places that no page has; it has no order
    }
    return ofd_usual_gap(gaps);
}

// ---- letters that are drawn twice ----

// Letters of one sign that are read from the right share its room, so that their places tell their order.
class SharedSign {
public:
    fz_rect roomOf(const kwpw_text *text, const kw_letter *letter, const kw_letter *last, fz_rect box)
    {
        if (part + 1 < parts) {
            ++part;
        } else {
            part = 0;
            parts = 1;
            if (letter == last || !letter[1].further || ofd_reading_direction(letter->code) >= 0)
                return box;
            while (letter++ != last && letter->further && letter->to.x == letter[-1].to.x
                && letter->to.y == letter[-1].to.y)
                ++parts;
            sign = box;
        }
        return parts == 1 ? box : ofd_part_of_sign(text, sign, part, parts);
    }

private:
    fz_rect sign = {};
    int part = 0, parts = 1;
};

// Programs make them bold so, or give them a shadow.
class Strikes {
public:
    // Whether the letter was there before, but for a tenth of its size. Nobody reads the smallest.
    bool repeats(const kw_letter &letter)
    {
        const float smallest = 2, reach = std::min(letter.size / 10, 2.f);
        const fz_point at = letter.from;
        if (!(letter.size >= smallest) || !(std::fabs(at.x) < farthest && std::fabs(at.y) < farthest))
            return false;
        const float scale = cellsOfPoint(letter.size), x = (at.x + 2 * farthest) * scale,
                    y = (at.y + 2 * farthest) * scale, around = reach * scale;
        const unsigned left = unsigned(x - around), right = unsigned(x + around), top = unsigned(y - around),
                       bottom = unsigned(y + around);
        float nearest = reach;
        for (unsigned column = left; column <= right; ++column)
            for (unsigned row = top; row <= bottom; ++row)
                for (int i = latest[placeOf(hashOf(letter.code, column, row))]; i >= 0;
                     i = struck[size_t(i)].before) {
                    const Struck &other = struck[size_t(i)];
                    if (other.code == letter.code)
                        nearest = std::min(
                            nearest, std::max(std::fabs(other.at.x - at.x), std::fabs(other.at.y - at.y)));
                }
        if (nearest > reach / 2) // a shadow may have many steps
            add({ letter.code, hashOf(letter.code, unsigned(x), unsigned(y)), at, -1 });
        return nearest < reach;
    }

private:
    static constexpr float farthest = 1e5f; // no page reaches so far
    // A cell is so large that few letters reach into another one, and so small that it takes few of them.
    // Sizes that programs use are far from those where it changes.
    static float cellsOfPoint(float size) { return size < 3.7f ? 0.25f : size < 7.3f ? 0.125f : 0.0625f; }
    static unsigned hashOf(int code, unsigned x, unsigned y)
    {
        return unsigned(code) * 0x9e3779b1 ^ x * 0x85ebca6b ^ y * 0xc2b2ae35;
    }
    struct Struck {
        int code;
        unsigned hash; // of its cell
        fz_point at;
        int before; // in the same place of the table; -1: none
    };
    size_t placeOf(unsigned hash) const { return hash >> 8 & (latest.size() - 1); }
    void add(Struck letter)
    {
        if (struck.size() >= latest.size()) {
            latest.assign(latest.size() * 4, -1);
            for (size_t i = 0; i < struck.size(); ++i)
                struck[i].before = std::exchange(latest[placeOf(struck[i].hash)], int(i));
        }
        letter.before = std::exchange(latest[placeOf(letter.hash)], int(struck.size()));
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
    bool out, asPicture;
    fz_rect bounds;   // of the page
    fz_matrix matrix; // of the record, which only moves and enlarges
    kwpw_text *text;
    int id;

    // `place`: of the field or the annotation, which shows nothing beside it; `comb`: one that has a cell for
    // each letter; `shown`: no mask covers any of them.
    void add(
        const kw_letters *letters, fz_rect place = fz_empty_rect, bool comb = false, bool shown = false);
    void addLine(
        const kw_letters *letters, const kw_letter_line &line, fz_rect place, bool comb, bool shown);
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

void PageText::addLine(
    const kw_letters *letters, const kw_letter_line &line, fz_rect place, bool comb, bool shown)
{
    const kw_letter *const first = &letters->all[line.first], *const last = &letters->all[line.end - 1];
    // Where others read from the right, the letters' places tell of words (lines.h).
    const int firstHebrew = 0x590;
    const bool words = !line.vertical && !comb && std::none_of(first, last + 1, [](const kw_letter &letter) {
        return letter.code >= firstHebrew && ofd_reading_direction(letter.code) < 0;
    });
    const bool everywhere = fz_is_empty_rect(place);
    float usual = -1; // not asked for yet
    Furthest furthest = {};
    SharedSign sign;
    const auto endsWord = [&](const kw_letter *letter) {
        float gap = stepFrom(furthest.letter->to, letter, line.direction);
        if (gap > ofd_least_word_gap && letter + 1 != last && ofd_is_accent(letter[1].code))
            gap = std::min(gap, stepFrom(furthest.letter->to, letter + 1, line.direction)); // of its letter
        if (gap <= ofd_least_word_gap)
            return false;
        usual = usual < 0 ? usualGap(first, last, line.direction) : usual;
        return gap > ofd_word_gap(letter->code, letter[1].code, usual);
    };
    // A blank that takes no room marks where a word may be divided.
    const auto isDivision = [&](const kw_letter *letter) {
        return isBlank(*letter) && letter != last
            && std::fabs(stepFrom(letter->from, letter, line.direction)) < 0.05f;
    };
    bool repeated = false, inWord = false;
    for (const kw_letter *letter = first; letter <= last; ++letter) {
        const fz_rect box = sign.roomOf(text, letter, last, letter->box());
        furthest.goOn(letter, line.direction);
        if (isBeside(bounds, box) || (!shown && !masks.empty() && isCovered(masks, box, out))
            || (words && isDivision(letter))
            || !(everywhere || fz_is_point_inside_rect(middleOf(box), place)))
            continue;
        // Blanks that were drawn before belong to no word: forms are full of them.
        if (letter == first || !letter->further)
            repeated = strikes->repeats(*letter) && !(isBlank(*letter) && inWord);
        if (!repeated) {
            addLetter(letter->code, box, letter->from);
            inWord = !isBlank(*letter);
        }
        if (words && inWord && letter != last && !isBlank(*letter) && !isBlank(letter[1])
            && endsWord(letter)) {
            const kw_letter &before = *furthest.letter;
            addLetter(
                ' ', kw_letter{ ' ', false, 0, before.to, letter[1].from, before.reach }.box(), before.to);
            inWord = false;
        }
    }
}

void PageText::add(const kw_letters *letters, fz_rect place, bool comb, bool shown)
{
    const size_t count = text->chars.size() + letters->all.size() * 5 / 4; // some get a blank
    if (count > text->chars.capacity())
        text->chars.reserve(std::max(count, text->chars.size() * 2));
    bool goesOn = false;
    for (const kw_letter_line &line : letters->lines) {
        if (!goesOn) {
            ++id;
            ofd_begin_text_line(text, !line.vertical && line.direction.x > 0.999f, line.direction,
                fz_transform_rect(place, matrix));
        }
        addLine(letters, line, place, comb, shown);
        goesOn = comb;
    }
}

void PageText::addAnnots(
    fz_page *page, fz_cookie *cookie, pdf_annot *(*next)(fz_context *ctx, pdf_annot *annot), pdf_annot *first)
{
    for (pdf_annot *annot = first; annot; annot = next(ctx, annot)) {
        const fz_rect place = pdf_bound_annot(ctx, annot);
        const bool comb = pdf_field_flags(ctx, pdf_annot_obj(ctx, annot)) & PDF_TX_FIELD_IS_COMB;
        const kw_letters *letters = kw_new_letters(ctx, page, cookie, annot);
        add(letters, place, comb);
        delete letters;
    }
}

void PageText::addPage(fz_page *page, fz_cookie *cookie)
{
    pdf_page *const pdf = pdf_page_from_fz_page(ctx, page);
    const kw_letters *letters = asPicture ? newLettersOfPicture(ctx, page, !pdf || masks.empty())
                                          : kw_new_letters(ctx, page, cookie, nullptr, out && !pdf);
    add(letters, fz_empty_rect, false, asPicture);
    delete letters;
    pdf_annot *const field = pdf ? pdf_first_widget(ctx, pdf) : nullptr,
                     *const annot = pdf && out ? pdf_first_annot(ctx, pdf) : nullptr;
    if (field || annot)
        kw_pdf_fill_fields(ctx, page);
    addAnnots(page, cookie, pdf_next_widget, field);
    addAnnots(page, cookie, pdf_next_annot, annot);
}

kwpw_text *newText(fz_context *ctx, fz_page *page, bool out, bool as_picture)
{
    const fz_rect bounds = fz_bound_page(ctx, page);
    const fz_matrix matrix = fz_pre_translate(fz_scale(25.4f / 72, 25.4f / 72), -bounds.x0, -bounds.y0);
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    Strikes *strikes = new Strikes;
    PageText result = { ctx, *masks, strikes, out, out && (as_picture || !masks->empty()), bounds, matrix,
        new kwpw_text, -1 };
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

kwpw_text *kw_pdf_page_load_text(fz_context *ctx, fz_page *page) { return newText(ctx, page, false, false); }

kwpw_text *kw_page_text_out(fz_context *ctx, fz_page *page, bool as_picture)
{
    return newText(ctx, page, true, as_picture);
}
