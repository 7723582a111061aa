#include "engine/pdf/two_faces.h"

#include "engine/fitz/below.h"
#include "engine/pdf/far_drawings.h"
#include "engine/pdf/odd_looks.h"
#include "engine/pdf/sign_looks.h"

#include <cstring>

namespace {

// Some programs show such a layer at some sizes of the page alone, or to some people.
bool comesAndGoes(fz_context *ctx, pdf_document *pdf, pdf_obj *layer)
{
    pdf_obj *usage = pdf_dict_gets(ctx, layer, "Usage"),
            *events = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/OCProperties/D/AS");
    for (int i = 0; i < pdf_array_len(ctx, events); ++i) {
        pdf_obj *event = pdf_array_get(ctx, events, i), *reasons = pdf_dict_gets(ctx, event, "Category");
        if (!pdf_array_contains(ctx, pdf_dict_get(ctx, event, PDF_NAME(OCGs)), layer))
            continue;
        for (int k = 0; k < pdf_array_len(ctx, reasons); ++k)
            for (const char *reason : { "Zoom", "Language", "User" })
                if (!strcmp(pdf_array_get_name(ctx, reasons, k), reason) && pdf_dict_gets(ctx, usage, reason))
                    return true;
    }
    return false;
}

bool isTwoFacedLayer(fz_context *ctx, pdf_document *pdf, pdf_obj *layer)
{
    return comesAndGoes(ctx, pdf, layer)
        || pdf_is_ocg_hidden(ctx, pdf, nullptr, "View", layer)
        != pdf_is_ocg_hidden(ctx, pdf, nullptr, "Print", layer);
}

bool hasTwoFacedLayers(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *layers = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/OCProperties/OCGs");
    for (int i = 0; i < pdf_array_len(ctx, layers); ++i)
        if (isTwoFacedLayer(ctx, pdf, pdf_array_get(ctx, layers, i)))
            return true;
    return false;
}

bool showsOrHides(fz_context *ctx, pdf_obj *action, int *left)
{
    for (; pdf_is_dict(ctx, action); action = pdf_dict_get(ctx, action, PDF_NAME(Next))) {
        const char *kind = pdf_dict_get_name(ctx, action, PDF_NAME(S));
        if (--*left < 0 || !strcmp(kind, "Hide") || !strcmp(kind, "SetOCGState"))
            return true;
        pdf_obj *next = pdf_dict_get(ctx, action, PDF_NAME(Next));
        for (int i = 0; i < pdf_array_len(ctx, next); ++i)
            if (showsOrHides(ctx, pdf_array_get(ctx, next, i), left))
                return true;
    }
    return false;
}

// Other programs do so when the page or the document opens, closes or is printed.
bool changesByItself(fz_context *ctx, pdf_obj *object)
{
    pdf_obj *events = pdf_dict_get(ctx, object, PDF_NAME(AA));
    for (int i = 0; i < pdf_dict_len(ctx, events); ++i)
        if (kw_pdf_shows_or_hides(ctx, pdf_dict_get_val(ctx, events, i)))
            return true;
    return kw_pdf_shows_or_hides(ctx, pdf_dict_gets(ctx, object, "OpenAction"));
}

// Pictures that printers get in place of others.
bool hasPrintedPicture(fz_context *ctx, pdf_obj *page)
{
    pdf_obj *resources = pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)),
            *pictures = pdf_dict_get(ctx, resources, PDF_NAME(XObject));
    for (int i = 0; i < pdf_dict_len(ctx, pictures); ++i) {
        pdf_obj *others = pdf_dict_gets(ctx, pdf_dict_get_val(ctx, pictures, i), "Alternates");
        for (int k = 0; k < pdf_array_len(ctx, others); ++k)
            if (pdf_to_bool(ctx, pdf_dict_gets(ctx, pdf_array_get(ctx, others, k), "DefaultForPrinting")))
                return true;
    }
    return false;
}

bool isOnPaperAlone(fz_context *ctx, pdf_obj *annot)
{
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F));
    const bool seen = !(flags & (PDF_ANNOT_IS_NO_VIEW | PDF_ANNOT_IS_TOGGLE_NO_VIEW));
    return (flags & PDF_ANNOT_IS_PRINT) && !(flags & PDF_ANNOT_IS_HIDDEN) && !seen
        && !fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect)));
}

// What has no looks of its own, programs draw as if with a marker, or in thin lines.
bool isTransparent(fz_context *ctx, pdf_obj *annot, int type)
{
    const bool isOutline = type == PDF_ANNOT_SQUARE || type == PDF_ANNOT_CIRCLE || type == PDF_ANNOT_INK;
    const auto has = [&](pdf_obj *key) { return pdf_dict_get(ctx, annot, key); };
    return !has(PDF_NAME(AP))
        && (type == PDF_ANNOT_HIGHLIGHT
            || (isOutline && !has(PDF_NAME(IC)) && !has(PDF_NAME(BS)) && !has(PDF_NAME(Border))));
}

// A sheet over the text, but for the notes and signs that reviewers leave.
bool isOnScreenAlone(fz_context *ctx, pdf_obj *annot)
{
    const int unseen = PDF_ANNOT_IS_PRINT | PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW;
    const int type = pdf_annot_type_from_string(ctx, pdf_dict_get_name(ctx, annot, PDF_NAME(Subtype)));
    switch (type) {
    case PDF_ANNOT_TEXT:
    case PDF_ANNOT_LINK:
    case PDF_ANNOT_POPUP:
    case PDF_ANNOT_FILE_ATTACHMENT:
        return false;
    default:
        return pdf_to_num(ctx, annot) && !(pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & unseen)
            && !isTransparent(ctx, annot, type);
    }
}

bool hidesText(fz_context *ctx, pdf_document *pdf, int number, pdf_obj *annots)
{
    const auto sheets = new std::vector<int>;
    bool hides = false;
    fz_var(hides);
    fz_try(ctx)
    {
        for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
            if (isOnScreenAlone(ctx, pdf_array_get(ctx, annots, i)))
                sheets->push_back(pdf_to_num(ctx, pdf_array_get(ctx, annots, i)));
        hides = !sheets->empty() && kw_pdf_is_covered_by(ctx, pdf, number, *sheets);
    }
    fz_always(ctx) delete sheets;
    fz_catch(ctx) fz_rethrow(ctx);
    return hides;
}

bool hasTwoFaces(fz_context *ctx, pdf_document *pdf, int number, bool layers)
{
    const auto differs = [&](pdf_obj *object) {
        pdf_obj *type = pdf_dict_get(ctx, object, PDF_NAME(Type));
        return (pdf_name_eq(ctx, type, PDF_NAME(OCG)) || pdf_name_eq(ctx, type, PDF_NAME(OCMD)))
            && isTwoFacedLayer(ctx, pdf, object);
    };
    pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, number),
            *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
        pdf_obj *annot = pdf_array_get(ctx, annots, i);
        if (isOnPaperAlone(ctx, annot)
            || (layers
                && (kw_pdf_is_below(ctx, pdf_dict_get(ctx, annot, PDF_NAME(OC)), differs)
                    || kw_pdf_is_below(ctx, pdf_dict_get(ctx, annot, PDF_NAME(AP)), differs))))
            return true;
    }
    return changesByItself(ctx, page) || hasPrintedPicture(ctx, page)
        || (layers && kw_pdf_is_below(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), differs))
        || hidesText(ctx, pdf, number, annots);
}

} // namespace

bool kw_pdf_shows_or_hides(fz_context *ctx, pdf_obj *action)
{
    int left = 100; // actions may follow themselves
    return showsOrHides(ctx, action, &left);
}

int kw_pdf_find_two_faced_page(fz_context *ctx, pdf_document *pdf)
{
    if (const int far = kw_pdf_find_far_page(ctx, pdf))
        return far;
    const bool layers = hasTwoFacedLayers(ctx, pdf);
    if (changesByItself(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root))))
        return 1;
    const auto seen = new std::set<int>;
    int found = 0;
    fz_var(found);
    fz_try(ctx)
    {
        for (int i = 0; i < pdf_count_pages(ctx, pdf) && !found; ++i)
            if (hasTwoFaces(ctx, pdf, i, layers) || kw_pdf_has_odd_looks(ctx, pdf, i, seen))
                found = i + 1;
    }
    fz_always(ctx) delete seen;
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
}
