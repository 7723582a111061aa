// Page boxes: in px and mm, of documents, of pages by number and of loaded pages.
#include "engine/ofd/read/geometry.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/ofd/write/page_area.h"

#include <algorithm>
#include <cmath>

// Shared by the getters below. The box is emptied first and filled only if page_box() returns, so
// after an error the callers can still write out their numbers, which are then zeros. Page 0 is
// let through, for the document getters ask with it.
static kwpw_result boxOf(kwpw_document *doc, int page, int kind, const char *operation, fz_rect *box)
{
    *box = fz_make_rect(0, 0, 0, 0);
    if (!doc || !doc->doc || page < 0 || kind < 0 || kind > 3)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(
        doc, operation, [&](fz_context *ctx) { *box = doc->kind->page_box(ctx, doc, page, kind); });
}

// The box in px at the origin, widened to whole ones.
static void putPixelBox(const kwpw_document *doc, fz_rect box, int rect[4])
{
    // Without a document there is no scale to turn the box into px, and the four numbers stay as
    // they were.
    if (!doc)
        return;
    const fz_rect size = { 0, 0, kwpw_px(doc, box.x1 - box.x0), kwpw_px(doc, box.y1 - box.y0) };
    // fz_round_rect() rounds outwards but forgives a thousandth: a width of 793.7 px becomes 794,
    // while 96.0005 stays 96.
    const fz_irect pixels = fz_round_rect(size);
    rect[0] = pixels.x0;
    rect[1] = pixels.y0;
    rect[2] = pixels.x1;
    rect[3] = pixels.y1;
}

// Unlike putPixelBox() this cuts the fraction off: 793.7 gives 793, and just a value within a
// thousandth below a whole number, such as 95.9995, is lifted to it.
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
    // The place of the box is not told in px: x and y are 0 even if it starts elsewhere. The mm
    // variant below gives its real corner.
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
    // Page 0 stands for the document as a whole; the pages themselves count from 1.
    return kwpw_get_page_physical_size(doc, 0, x, y, width, height);
}

kwpw_result kwpw_get_doc_physical_size_mm(kwpw_document *doc, float *x, float *y, float *width, float *height)
{
    return kwpw_get_page_physical_size_mm(doc, 0, x, y, width, height);
}

kwpw_result kwpw_get_page_box(kwpw_document *doc, int page, int kind, int rect[4])
{
    fz_rect box;
    // Page 0 would be let through by boxOf(), so it is turned away here. This way out leaves rect
    // untouched, while an error in boxOf() fills it with zeros.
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

kwpw_result kwpw_set_page_area(kwpw_document *doc, int page, float x, float y, float width, float height)
{
    // Written as a negated comparison, the size test also catches NaN, for which each comparison
    // is false. One infinite or NaN number spoils the sum, so a single isfinite() covers all four.
    if (!doc || !doc->doc || page < 0 || !(width > 0 && height > 0) || !std::isfinite(x + y + width + height))
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, ofd_write_page_area))
        return KWPW_FAILED;
    return kwpw_run(
        doc, __func__, ofd_write_page_area, int(BOX_PHYSICAL), page, ofd_box{ x, y, width, height });
}

// Sides of a page are left, top, right, bottom. Turned by a quarter, the left one shows at the top.
kwpw_result kwpw_get_page_crop(kwpw_document *doc, int page, float *width, float *height, float margins[4])
{
    if (!doc || !doc->doc || page < 0)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) -> int {
        kwpw_crop crop;
        if (const int code = doc->kind->get_crop(ctx, doc, page, &crop))
            return code;
        const auto &[whole, shown, turns] = crop;
        // With an odd number of quarter turns the sides change places: a page of 210 x 297 turned
        // once is told as 297 wide and 210 high.
        const float size[2] = { whole.x1 - whole.x0, whole.y1 - whole.y0 };
        put(width, size[turns & 1]);
        put(height, size[~turns & 1]);
        const float sides[4] = { shown.x0 - whole.x0, shown.y0 - whole.y0, whole.x1 - shown.x1,
            whole.y1 - shown.y1 };
        // sides is in the order of the unturned page, margins in the order seen. With one turn the
        // left side, i = 0, lands in margins[1], the top; with three turns it lands in margins[3],
        // the bottom.
        for (int i = 0; i < 4 && margins; ++i)
            margins[(i + turns) & 3] = sides[i];
        return 0;
    });
}

kwpw_result kwpw_set_page_crop(
    kwpw_document *doc, int page, float width, float height, float left, float top, float right, float bottom)
{
    if (!doc || !doc->doc || page < 0 || !std::isfinite(width + height + left + top + right + bottom))
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) -> int {
        const int turns = ofd_quarter_turns(ctx, ofd, page);
        const float shown[4] = { left, top, right, bottom }, size[2] = { width, height };
        float sides[4];
        // The reverse of the shift in kwpw_get_page_crop(): with one turn the unturned left side
        // takes shown[1], the top margin as seen. Both must change together, or a crop that is
        // read and set again would move.
        for (int i = 0; i < 4; ++i)
            sides[i] = shown[(i + turns) & 3];
        ofd_box now;
        if (const int code = ofd_get_page_box(ctx, ofd, BOX_BLEED, page, &now))
            return code;
        // The paper can grow but not shrink: if it is 210 wide and 200 is asked for, it stays 210,
        // and the margins then count from the edges of the 210.
        const ofd_box whole = { now.x, now.y, std::max(now.w, size[turns & 1]),
            std::max(now.h, size[~turns & 1]) };
        const ofd_box inner = { whole.x + sides[0], whole.y + sides[1], whole.w - sides[0] - sides[2],
            whole.h - sides[1] - sides[3] };
        // Margins that meet or cross leave no page: 110 on both sides of 210 gives a width of -10.
        // This is tested before the first write, so a refused crop changes neither box.
        if (ofd_box_is_empty(inner) || inner.w < 0 || inner.h < 0)
            return KWPW_BAD_ARGUMENT;
        const int code = ofd_write_page_area(ctx, ofd, BOX_BLEED, page, whole);
        // The inner box is written only once the outer one has been, and the first code other than
        // 0 is the answer.
        return code ? code : ofd_write_page_area(ctx, ofd, BOX_PHYSICAL, page, inner);
    });
}
