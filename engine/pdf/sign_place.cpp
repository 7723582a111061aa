#include "engine/pdf/sign_place.h"

#include "engine/pdf/text.h"

static const float points = 72 / 25.4f; // a millimetre

// Its top left corner is the origin. Empty for a page that there is not.
static fz_rect shownPage(fz_context *ctx, pdf_document *pdf, int number)
{
    fz_rect shown = fz_empty_rect;
    fz_var(shown);
    fz_try(ctx)
    {
        fz_rect box;
        fz_matrix matrix;
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, number - 1);
        pdf_page_obj_transform(ctx, page, &box, &matrix);
        if (pdf_is_dict(ctx, page))
            shown = fz_transform_rect(box, matrix);
    }
    fz_catch(ctx) fz_warn(ctx, "no place on page %d: %s", number, fz_caught_message(ctx));
    return shown;
}

static kwpw_text *readText(fz_context *ctx, pdf_document *pdf, int number)
{
    fz_page *page = nullptr;
    kwpw_text *text = nullptr;
    fz_var(page);
    fz_var(text);
    fz_try(ctx)
    {
        page = fz_load_page(ctx, &pdf->super, number - 1);
        text = kw_pdf_page_load_text(ctx, page);
    }
    fz_always(ctx) fz_drop_page(ctx, page);
    fz_catch(ctx) fz_warn(ctx, "cannot search page %d: %s", number, fz_caught_message(ctx));
    return text;
}

ofd_sheets kw_pdf_sheets(fz_context *ctx, pdf_document *pdf)
{
    ofd_sheets sheets;
    fz_try(ctx) sheets.count = pdf_count_pages(ctx, pdf);
    fz_catch(ctx) sheets.count = 0;
    sheets.box = [=](int page, bool) {
        return fz_transform_rect(shownPage(ctx, pdf, page), fz_scale(1 / points, 1 / points));
    };
    sheets.stamp = [](int page, const ofd_box &place, bool) -> ofd_page_signature {
        const float width = place.w * points, height = place.h * points;
        return { nullptr, page, { place.x * points, place.y * points, width, height },
            { 0, 0, width, height } };
    };
    sheets.text = [=](int page) { return readText(ctx, pdf, page); };
    return sheets;
}
