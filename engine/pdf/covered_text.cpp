#include "engine/pdf/covered_text.h"

#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/page.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/text.h"
#include "engine/records/find.h"
#include "engine/records/right_to_left.h"

#include <algorithm>

namespace {

const char anything = '\1'; // nobody knows what was covered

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

// One letter tells nothing.
bool isWord(const std::string &text)
{
    return std::count_if(text.begin(), text.end(), [](char byte) { return (byte & 0xc0) != 0x80; }) > 1;
}

void addRun(
    const kw_letter *letter, const kw_letter *end, const std::vector<fz_rect> &masks, std::string *covered)
{
    for (; letter != end; ++letter) {
        const fz_rect box = letter->box();
        if (letter->code == ' ')
            continue;
        if (ofd_is_covered(masks, { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 }))
            ofd_add_folded_letter(covered, letter->code);
        else if (!covered->empty() && covered->back() != '\n')
            *covered += '\n';
    }
    *covered += '\n';
}

// Most programs draw from the left what is read from the right.
void addLine(
    const kw_letter *first, const kw_letter *end, const std::vector<fz_rect> &masks, std::string *covered)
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

bool repeats(const std::string &covered, const std::string &said)
{
    for (size_t at = 0, end; (end = covered.find('\n', at)) != std::string::npos; at = end + 1) {
        const std::string word = covered.substr(at, end - at);
        if ((isWord(word) && said.find(word) != std::string::npos)
            || (isWord(said) && word.find(said) != std::string::npos))
            return true;
    }
    return false;
}

// What words have in common that say the same.
template <class Use> void eachPiece(const std::string &letters, const Use &use)
{
    const auto next = [&letters](size_t at) {
        while (++at < letters.size() && (letters[at] & 0xc0) == 0x80) { }
        return at;
    };
    for (size_t at = 0; at < letters.size(); at = next(at)) {
        int left = static_cast<unsigned char>(letters[at]) >= 0xe3 ? 2 : 4; // from U+3000 on
        size_t end = at;
        for (; left && end < letters.size() && letters[end] != '\n'; --left)
            end = next(end);
        if (!left)
            use(letters.substr(at, end - at));
    }
}

bool sharesPiece(const kw_covered_text &covered, const std::string &said)
{
    bool shares = false;
    eachPiece(said, [&](const std::string &piece) { shares = shares || covered.pieces.count(piece); });
    return shares;
}

std::string lettersOf(const char *text)
{
    std::string letters;
    for (int code; text && *text;) {
        text += fz_chartorune(&code, text);
        ofd_add_folded_letter(&letters, code);
    }
    return letters;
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

// The letters of a page that stand in lines which no mask touches; the caller deletes them.
std::string *newReadableText(fz_context *ctx, fz_document *source, int number)
{
    fz_page *page = fz_load_page(ctx, source, number - 1);
    std::vector<fz_rect> *masks = nullptr;
    std::string *readable = new std::string;
    fz_var(masks);
    fz_try(ctx)
    {
        const fz_rect bounds = fz_bound_page(ctx, page);
        masks = kw_new_masks(ctx, page);
        for (fz_rect &mask : *masks)
            mask = fz_transform_rect(
                mask, fz_pre_translate(fz_scale(25.4f / 72, 25.4f / 72), -bounds.x0, -bounds.y0));
        kwpw_text *text = kw_page_text_out(ctx, page);
        for (const ofd_text_line &line : text->lines) {
            for (int i = 0; i < line.count && isBeside(line, *masks); ++i)
                ofd_add_folded_letter(readable, text->chars[size_t(line.first + i)].code);
            *readable += '\n';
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
bool canBeRead(fz_context *ctx, fz_document *source, int number, const std::string &said)
{
    if (number < 1)
        return false;
    std::string *const readable = newReadableText(ctx, source, number);
    readable->erase(std::remove(readable->begin(), readable->end(), '\n'), readable->end());
    const bool found = readable->find(said) != std::string::npos;
    delete readable;
    return found;
}

void addCovered(fz_context *ctx, fz_page *page, std::string *covered)
{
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
        if (isPictureCovered(ctx, page, *masks, &cookie))
            *covered += { anything, '\n' };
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
}

// Words that stand elsewhere, too, are no secret.
void removeReadable(fz_context *ctx, fz_document *source, const std::vector<int> &pages,
    std::unordered_set<std::string> *pieces)
{
    eachPiece("http://https://www.mailto:.com.cn", [=](const std::string &piece) { pieces->erase(piece); });
    for (size_t i = 0; i < pages.size() && !pieces->empty(); ++i) {
        fz_try(ctx)
        {
            const std::string *const text = newReadableText(ctx, source, pages[i]);
            eachPiece(*text, [=](const std::string &piece) { pieces->erase(piece); });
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

} // namespace

void kw_add_covered_text(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, kw_covered_text *covered)
{
    kw_covered_text *const added = new kw_covered_text;
    fz_try(ctx)
    {
        for (int number : pages) {
            if (!kw_may_be_masked(ctx, source, number))
                continue;
            fz_page *page = fz_load_page(ctx, source, number - 1);
            fz_try(ctx) addCovered(ctx, page, &added->runs);
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        eachPiece(added->runs, [=](const std::string &piece) { added->pieces.insert(piece); });
        removeReadable(ctx, source, pages, &added->pieces);
        covered->add(*added);
    }
    fz_always(ctx) delete added;
    fz_catch(ctx) fz_rethrow(ctx);
}

bool kw_tells_covered(
    fz_context *ctx, fz_document *source, int page, const kw_covered_text &covered, const char *title)
{
    const std::string *said = new std::string(lettersOf(title));
    bool tells = repeats(covered.runs, *said) || sharesPiece(covered, *said);
    fz_var(tells);
    fz_try(ctx)
    {
        if (!tells && !said->empty() && covered.runs.find(anything) != std::string::npos)
            tells = !canBeRead(ctx, source, page, *said);
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "a title stays behind: %s", fz_caught_message(ctx));
        tells = true;
    }
    delete said;
    return tells;
}

bool kw_repeats_covered(const kw_covered_text &covered, const char *said, bool partly)
{
    const std::string letters = lettersOf(said);
    return repeats(covered.runs, letters) || (partly && sharesPiece(covered, letters));
}
