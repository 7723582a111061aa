// Page boxes: in px and mm, of documents, of pages by number and of loaded pages.
#include "engine/table/document.h"
#include "engine/table/guard.h"

#include <algorithm>
#include <cmath>

fz_rect kwpw_page_box(fz_context *ctx, kwpw_document *doc, int page, int)
{
    const int count = fz_count_pages(ctx, doc->doc);
    if (page > count || count == 0)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "there is no page %d", page);
    const int index = std::max(page, 1) - 1;
    fz_rect bounds;
    if (doc->pdf) {
        fz_matrix matrix;
        pdf_page_obj_transform(ctx, pdf_lookup_page_obj(ctx, doc->pdf, index), &bounds, &matrix);
        bounds = fz_transform_rect(bounds, matrix);
    } else {
        fz_page *loaded = fz_load_page(ctx, doc->doc, index);
        fz_try(ctx) bounds = fz_bound_page(ctx, loaded);
        fz_always(ctx) fz_drop_page(ctx, loaded);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    return fz_transform_rect(bounds, fz_scale(25.4f / 72, 25.4f / 72));
}

static kwpw_result boxOf(kwpw_document *doc, int page, int kind, const char *operation, fz_rect *box)
{
    *box = fz_make_rect(0, 0, 0, 0);
    if (!doc || !doc->doc || page < 0 || kind < 0 || kind > 3)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, operation, [&](fz_context *ctx) { *box = kwpw_page_box(ctx, doc, page, kind); });
}

// The box in px at the origin, widened to whole ones.
static void putPixelBox(const kwpw_document *doc, fz_rect box, int rect[4])
{
    if (!doc)
        return;
    const fz_rect size = { 0, 0, kwpw_px(doc, box.x1 - box.x0), kwpw_px(doc, box.y1 - box.y0) };
    const fz_irect pixels = fz_round_rect(size);
    rect[0] = pixels.x0;
    rect[1] = pixels.y0;
    rect[2] = pixels.x1;
    rect[3] = pixels.y1;
}

static void put(int *place, float value)
{
    if (place)
        *place = int(value + 0.001f); // 96 px must not come out as 95
}
static void put(float *place, float value)
{
    if (place)
        *place = value;
}

kwpw_result kwpw_get_page_physical_size(kwpw_document *doc, int page, int *x, int *y, int *width, int *height)
{
    fz_rect box;
    const kwpw_result result = boxOf(doc, page, 0, __func__, &box);
    put(x, 0);
    put(y, 0);
    put(width, doc ? kwpw_px(doc, box.x1 - box.x0) : 0);
    put(height, doc ? kwpw_px(doc, box.y1 - box.y0) : 0);
    return result;
}

kwpw_result kwpw_get_page_physical_size_mm(
    kwpw_document *doc, int page, float *x, float *y, float *width, float *height)
{
    fz_rect box;
    const kwpw_result result = boxOf(doc, page, 0, __func__, &box);
    put(x, box.x0);
    put(y, box.y0);
    put(width, box.x1 - box.x0);
    put(height, box.y1 - box.y0);
    return result;
}

kwpw_result kwpw_get_doc_physical_size(kwpw_document *doc, int *x, int *y, int *width, int *height)
{
    return kwpw_get_page_physical_size(doc, 0, x, y, width, height);
}

kwpw_result kwpw_get_doc_physical_size_mm(kwpw_document *doc, float *x, float *y, float *width, float *height)
{
    return kwpw_get_page_physical_size_mm(doc, 0, x, y, width, height);
}

kwpw_result kwpw_get_page_box(kwpw_document *doc, int page, int kind, int rect[4])
{
    fz_rect box;
    if (page < 1 || !rect)
        return KWPW_BAD_ARGUMENT;
    const kwpw_result result = boxOf(doc, page, kind, __func__, &box);
    putPixelBox(doc, box, rect);
    return result;
}

kwpw_result kwpw_get_page_box_mm(kwpw_document *doc, int page, int kind, float rect[4])
{
    fz_rect box;
    if (page < 1 || !rect)
        return KWPW_BAD_ARGUMENT;
    const kwpw_result result = boxOf(doc, page, kind, __func__, &box);
    rect[0] = box.x0;
    rect[1] = box.y0;
    rect[2] = box.x1;
    rect[3] = box.y1;
    return result;
}
