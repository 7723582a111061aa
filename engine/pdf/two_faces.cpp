#include "engine/pdf/two_faces.h"

#include "engine/fitz/below.h"
#include "engine/pdf/sign_looks.h"

namespace {

bool isTwoFacedLayer(fz_context *ctx, pdf_document *pdf, pdf_obj *layer)
{
    return pdf_is_ocg_hidden(ctx, pdf, nullptr, "View", layer)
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
    return (layers && kw_pdf_is_below(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), differs))
        || hidesText(ctx, pdf, number, annots);
}

} // namespace

int kw_pdf_find_two_faced_page(fz_context *ctx, pdf_document *pdf)
{
    const bool layers = hasTwoFacedLayers(ctx, pdf);
    for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i)
        if (hasTwoFaces(ctx, pdf, i, layers))
            return i + 1;
    return 0;
}
