#include "engine/pdf/own_letters.h"

#include "engine/mupdf/recording.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/asked_resources.h"
#include "engine/pdf/sheets.h"

#include <map>

namespace {

bool hasFile(fz_context *ctx, pdf_obj *font)
{
    pdf_obj *descendant = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
    pdf_obj *descriptor = pdf_dict_get(ctx, descendant ? descendant : font, PDF_NAME(FontDescriptor));
    return pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile))
        || pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile2))
        || pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile3));
}

// What MuPDF's PDF device does not write: how thin lines are drawn, and which inks lie over others.
bool isSpecial(fz_context *ctx, pdf_obj *state)
{
    return pdf_to_bool(ctx, pdf_dict_gets(ctx, state, "SA")) || pdf_dict_get_bool(ctx, state, PDF_NAME(OP))
        || pdf_dict_get_bool(ctx, state, PDF_NAME(op));
}

// Whether the page itself draws with fonts of its document, and in no special way.
bool showsOwnFonts(fz_context *ctx, pdf_page *page)
{
    pdf_obj *resources = kw_pdf_new_asked_resources(ctx, page->doc, { page->obj, KIND_PAGE });
    kw_pdf_part_walk *walk = new kw_pdf_part_walk;
    bool found = false, special = false;
    fz_var(found);
    fz_var(special);
    fz_try(ctx)
    {
        walk->open.push_back({ resources, KIND_RESOURCES });
        special = kw_pdf_find_part(ctx, walk, [&](const kw_pdf_part &part) {
            found = found || (part.kind == KIND_FONT && hasFile(ctx, part.object));
            return part.kind == KIND_STATE && isSpecial(ctx, part.object);
        });
    }
    fz_always(ctx)
    {
        delete walk;
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return found && !special;
}

// Text behind a scan is not seen, but found.
void fillUnseen(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm)
{
    const float black = 0;
    fz_fill_text(ctx, device, text, ctm, fz_device_gray(ctx), &black, 0, fz_default_color_params);
}

struct letters_device {
    fz_device super;
    std::map<std::pair<fz_font *, int>, int> *letters;
    bool mixed;
};

// Fonts of such text may have one glyph for all letters: in a new font it could mean but one. And some
// programs draw thin lines paler within a group, which MuPDF makes of a whole page.
bool suffers(fz_context *ctx, fz_display_list *list)
{
    letters_device *device = fz_new_derived_device(ctx, letters_device);
    device->super.fill_text = [](fz_context *, fz_device *own, const fz_text *text, fz_matrix,
                                  fz_colorspace *, const float *, float, fz_color_params) {
        letters_device *self = reinterpret_cast<letters_device *>(own);
        for (const fz_text_span *span = text->head; span; span = span->next)
            for (int i = 0; i < span->len; ++i)
                if (span->items[i].gid >= 0 && span->items[i].ucs > ' ')
                    self->mixed |= self->letters
                                       ->try_emplace({ span->font, span->items[i].gid }, span->items[i].ucs)
                                       .first->second
                        != span->items[i].ucs;
    };
    device->super.begin_group = [](fz_context *, fz_device *own, fz_rect, fz_colorspace *, int, int, int,
                                    float) { reinterpret_cast<letters_device *>(own)->mixed = true; };
    bool mixed = true;
    fz_var(mixed);
    fz_try(ctx)
    {
        device->letters = new std::map<std::pair<fz_font *, int>, int>;
        fz_run_display_list(ctx, list, &device->super, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, &device->super);
        mixed = device->mixed;
    }
    fz_always(ctx)
    {
        delete device->letters;
        fz_drop_device(ctx, &device->super);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return mixed;
}

} // namespace

bool kw_pdf_has_layers(fz_context *ctx, pdf_document *pdf)
{
    return pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/OCProperties");
}

fz_display_list *kw_pdf_record_own_letters(fz_context *ctx, pdf_page *page, const char *layers)
{
    if (kw_pdf_has_layers(ctx, page->doc) || !showsOwnFonts(ctx, page))
        return nullptr;
    fz_cookie cookie = {};
    fz_display_list *list = kw_record(ctx, pdf_bound_page(ctx, page), [&](fz_device *device) {
        device->ignore_text = fillUnseen;
        kw_run_in_time(ctx, &cookie, kw_longest_page,
            [&] { pdf_run_page_contents_with_usage(ctx, page, device, fz_identity, layers, &cookie); });
    });
    bool fits = false;
    fz_var(fits);
    fz_try(ctx) fits = !cookie.errors && kw_pdf_device_can_write(ctx, list) && !suffers(ctx, list);
    fz_catch(ctx)
    {
        fz_drop_display_list(ctx, list);
        fz_rethrow(ctx);
    }
    if (fits)
        return list;
    fz_drop_display_list(ctx, list);
    return nullptr;
}
