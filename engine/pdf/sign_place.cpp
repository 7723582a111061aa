#include "engine/pdf/sign_place.h"

#include "engine/pdf/text.h"

static const float points = 72 / 25.4f; // a millimetre

int kw_pdf_page_total(fz_context *ctx, pdf_document *pdf)
{
    int count = 0;
    fz_var(count);
    fz_try(ctx) count = pdf_count_pages(ctx, pdf);
    fz_catch(ctx) count = 0;
    return count;
}

// Its top left corner is the origin. False for a page that there is not.
static bool shownPage(fz_context *ctx, pdf_document *pdf, int number, fz_rect *shown)
{
    bool found = false;
    fz_var(found);
    fz_try(ctx)
    {
        fz_rect box;
        fz_matrix matrix;
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, number - 1);
        pdf_page_obj_transform(ctx, page, &box, &matrix);
        *shown = fz_transform_rect(box, matrix);
        found = pdf_is_dict(ctx, page);
    }
    fz_catch(ctx) fz_warn(ctx, "no place on page %d: %s", number, fz_caught_message(ctx));
    return found;
}

static ofd_page_signature stampAt(int page, float x, float y, const ofd_stamp_request &request)
{
    const float width = request.width * points, height = request.height * points;
    return { nullptr, page, { x, y, width, height }, { 0, 0, width, height } };
}

ofd_stamp_list kw_pdf_place_on_pages(
    fz_context *ctx, pdf_document *pdf, const ofd_stamp_request &request, const std::vector<int> &pages)
{
    ofd_stamp_list stamps;
    for (const int page : pages) {
        fz_rect shown;
        if (!shownPage(ctx, pdf, page, &shown))
            continue;
        const bool fraction = ofd_is_fraction(request);
        const float x = fraction ? shown.x1 * request.x : request.x * points;
        const float y = fraction ? shown.y1 * request.y : request.y * points;
        stamps.push_back(stampAt(page, ofd_clamped_start(x, request.width * points, shown.x1),
            ofd_clamped_start(y, request.height * points, shown.y1), request));
    }
    return stamps;
}

bool kw_pdf_place_cross_page(fz_context *ctx, pdf_document *pdf, const ofd_stamp_request &request,
    const ofd_cross_page &cross, ofd_stamp_list *stamps)
{
    std::vector<ofd_seal_part> parts;
    if (!ofd_cut_seal(cross, kw_pdf_page_total(ctx, pdf), &parts))
        return false;
    const float width = request.width * points, height = request.height * points;
    for (const ofd_seal_part &part : parts) {
        fz_rect shown;
        if (!shownPage(ctx, pdf, part.page, &shown))
            continue;
        const float centre = request.y > 0 && request.y < 1 ? shown.y1 * request.y : request.y * points;
        const float x = part.left ? -part.offset * width : shown.x1 - (part.offset + part.share) * width;
        ofd_page_signature stamp = stampAt(
            part.page, x, ofd_clamped_start(centre - height / 2, height, shown.y1), request);
        stamp.clip = { part.offset * width, 0, part.share * width, height };
        if (part.share > 0)
            stamps->push_back(stamp);
    }
    return true;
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

ofd_stamp_list kw_pdf_place_on_keyword(fz_context *ctx, pdf_document *pdf, const ofd_stamp_request &request,
    const std::string &keyword, const std::vector<int> &pages, bool first_only)
{
    ofd_stamp_list stamps;
    for (const int number : pages) {
        kwpw_text *text = readText(ctx, pdf, number);
        if (!text)
            continue;
        for (const ofd_text_match &match : ofd_find_in_text(text, keyword.c_str(), true, true)) {
            const fz_rect box = ofd_match_box(text, match);
            stamps.push_back(stampAt(number, ((box.x0 + box.x1) - request.width) / 2 * points,
                ((box.y0 + box.y1) - request.height) / 2 * points, request));
            if (first_only)
                break;
        }
        ofd_page_drop_text(text);
        if (first_only && !stamps.empty())
            break;
    }
    return stamps;
}
