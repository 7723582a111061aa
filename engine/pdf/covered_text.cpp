#include "engine/pdf/covered_text.h"

#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/page.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/text.h"
#include "engine/records/text.h"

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

void addLine(
    const kw_letter *letter, const kw_letter *end, const std::vector<fz_rect> &masks, std::string *covered)
{
    for (; letter != end; ++letter) {
        const fz_rect box = letter->box();
        char bytes[8];
        if (letter->code == ' ')
            continue;
        if (ofd_is_covered(masks, { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 }))
            covered->append(bytes, size_t(fz_runetochar(bytes, letter->code)));
        else if (!covered->empty() && covered->back() != '\n')
            *covered += '\n';
    }
    *covered += '\n';
}

} // namespace

void kw_add_covered_text(fz_context *ctx, fz_page *page, std::string *covered)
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
            *covered += anything;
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

void kw_add_covered_text(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, std::string *covered)
{
    for (int number : pages) {
        fz_page *page = fz_load_page(ctx, source, number - 1);
        fz_try(ctx) kw_add_covered_text(ctx, page, covered);
        fz_always(ctx) fz_drop_page(ctx, page);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

bool kw_repeats_covered(const std::string &covered, const char *text)
{
    std::string said = text ? text : "";
    said.erase(std::remove(said.begin(), said.end(), ' '), said.end());
    if (covered.find(anything) != std::string::npos)
        return !said.empty();
    for (size_t at = 0, end; (end = covered.find('\n', at)) != std::string::npos; at = end + 1) {
        const std::string word = covered.substr(at, end - at);
        if ((isWord(word) && said.find(word) != std::string::npos)
            || (isWord(said) && word.find(said) != std::string::npos))
            return true;
    }
    return false;
}
