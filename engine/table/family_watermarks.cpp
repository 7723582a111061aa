// Watermarks on the pages of documents.
#include "engine/ofd/edit/watermark.h"
#include "engine/pdf/annots.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/page_list.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {

// What both kinds of watermarks are placed by.
void place(const kwpw_document *doc, ofd_watermark *mark, int position, int x, int y, float opacity,
    float scale, float rotation, const float *spacing, const char *creator)
{
    mark->position = position;
    // x and y are measures at the document's display scale, so kwpw_mm turns them into
    // millimetres; the spacing below is stored just as it comes.
    mark->offset = { kwpw_mm(doc, float(x)), kwpw_mm(doc, float(y)) };
    mark->opacity = opacity;
    mark->scale = scale;
    mark->rotation = rotation;
    // With a null spacing the mark keeps the gap it was constructed with. Otherwise two floats are
    // read from it.
    if (spacing)
        mark->gap = { spacing[0], spacing[1] };
    // Only a null creator becomes "Admin"; an empty string stays empty.
    mark->creator = creator ? creator : "Admin";
}

// Deletes those with the IDs from the pages of these numbers.
void takeBack(kwpw_document *doc, const std::vector<std::pair<int, int>> &made)
{
    // Watermarks are remembered by page number and ID, not by pointer, because add() drops each
    // page before it goes on to the next.
    for (const auto &[number, id] : made) {
        kwpw_page *page = kwpw_load_page(doc, number);
        kwpw_annot *annot = kwpw_page_first_annot(page);
        while (annot && kwpw_annot_get_id(annot) != id)
            annot = kwpw_annot_next(annot);
        // annot is null here when the list ended without a match, and then nothing is deleted.
        if (annot)
            kwpw_page_delete_annot(annot);
        kwpw_drop_page(page);
    }
}

// On each of the pages, or on none, as when it would show on none of them; *id gets that of the last one.
kwpw_result add(
    kwpw_document *doc, const ofd_watermark &mark, const char *pages, int *id, const char *operation)
{
    // Document kinds that have no annot_page function cannot take watermarks at all.
    if (!kwpw_has(doc, &kwpw_kind::annot_page))
        return KWPW_NOT_PROVIDED;
    // Written as !(scale > 0) so that a NaN scale is refused along with zero and negative ones.
    // The sum is finite only if all three numbers are, so one test covers them.
    if (!(mark.scale > 0) || !std::isfinite(mark.scale + mark.rotation + mark.opacity))
        return KWPW_BAD_ARGUMENT;
    kwpw_result result = KWPW_OK;
    // A page count below zero is an error code, and counts as no pages.
    const std::vector<int> numbers = kwpw_parse_pages(pages, std::max(0, kwpw_count_pages(doc)));
    std::vector<std::pair<int, int>> all;
    kw_pdf_common_looks looks;
    // An empty list of numbers counts as shown: the loop does not run, the answer is KWPW_OK and
    // *id stays as the caller set it.
    bool shows = numbers.empty();
    for (size_t i = 0; i < numbers.size() && result == KWPW_OK; ++i) {
        kwpw_page *page = kwpw_load_page(doc, numbers[i]);
        ofd_page *list = kwpw_annot_page(page);
        ofd_annot *made = nullptr;
        result = !list ? KWPW_FAILED : kwpw_guard(doc, operation, [&](fz_context *ctx) {
            // The page's bounds are in points, 72 to the inch, while the mark is laid out in
            // millimetres. A page 595 points wide gives 595 * 25.4 / 72, about 209.9 mm.
            const fz_rect shown = fz_bound_page(ctx, page->page);
            made = ofd_add_watermark(
                ctx, list, mark, fz_transform_rect(shown, fz_scale(25.4f / 72, 25.4f / 72)));
            return made ? 0 : int(OFD_ERROR_RESOURCE);
        });
        if (result == KWPW_OK) {
            *id = made->id;
            // Noted before the notification below, so that a watermark whose notification fails is
            // also taken back.
            all.emplace_back(numbers[i], made->id);
            // One page on which the mark has a place that is not empty is enough for the whole
            // call.
            shows = shows || !fz_is_empty_rect(ofd_annot_get_place(made));
            // The same looks serve each page of this call. They live on this stack, so the
            // annotation may point to them only while it is being notified.
            made->common = &looks;
            result = kwpw_annot_notify(kwpw_handle(made));
            made->common = nullptr;
        }
        kwpw_drop_page(page);
    }
    // The form, if the notifications left one in looks, is released once after the last page;
    // pdf_drop_obj accepts null.
    pdf_drop_obj(doc->ctx, looks.form);
    // Marks that were made but lie outside every page asked for count as a bad argument, and are
    // removed below like those of a failed call.
    if (result == KWPW_OK && !shows)
        result = KWPW_BAD_ARGUMENT;
    if (result != KWPW_OK)
        takeBack(doc, all);
    return result;
}

} // namespace

kwpw_result kwpw_add_text_watermark(kwpw_document *doc, int kind, const char *text, const char *font,
    int font_size, int position, int x, int y, float opacity, float scale, float rotation, const char *color,
    const char *pages, const float *spacing, const char *creator, int under_content)
{
    if (!doc || !text || !*text || !pages)
        return KWPW_BAD_ARGUMENT;
    ofd_watermark mark;
    place(doc, &mark, position, x, y, opacity, scale, rotation, spacing, creator);
    mark.tiled = kind == KWPW_ANNOT_TILED_WATERMARK;
    mark.multiply = under_content != 0;
    mark.text = text;
    mark.font = font && *font ? font : "宋体";
    // Sizes below 2 are replaced by 18 points, which is 18 * 25.4 / 72 = 6.35 mm.
    mark.font_size = float(font_size < 2 ? 18 : font_size) * 25.4f / 72;
    int *const parts = mark.color;
    // Eight digits fill all four parts in order: "#80FF0000" gives 128, 255, 0, 0. With six digits
    // only three parts are read, so the text is scanned again below.
    if (!color || sscanf(color, "#%2x%2x%2x%2x", parts, parts + 1, parts + 2, parts + 3) != 4) {
        parts[0] = 255;
        // Six digits go to the last three parts, behind a first one of 255: "#FF0000" gives 255,
        // 255, 0, 0. This overwrites what the first scan left there. Null or unreadable text makes
        // all four 255.
        if (!color || sscanf(color, "#%2x%2x%2x", parts + 1, parts + 2, parts + 3) != 3)
            parts[1] = parts[2] = parts[3] = 255;
    }
    int id = 0;
    return add(doc, mark, pages, &id, __func__);
}

static kwpw_result addPicture(kwpw_document *doc, ofd_watermark *mark, const void *data, int length,
    int width, int height, const char *pages, int *id)
{
    // doc is not checked here: the callers have done so, since place() needs it before this runs.
    if (!data || length < 1 || width < 1 || height < 1 || !pages)
        return KWPW_BAD_ARGUMENT;
    mark->width = kwpw_mm(doc, float(width));
    mark->height = kwpw_mm(doc, float(height));
    // Copying may raise for lack of memory, so it runs under the guard, and add() is called only
    // when it worked.
    const kwpw_result read = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        mark->picture = fz_new_buffer_from_copied_data(
            ctx, static_cast<const unsigned char *>(data), size_t(length));
    });
    const kwpw_result result = read == KWPW_OK ? add(doc, *mark, pages, id, __func__) : read;
    // The reference taken above is given up here whether or not add() succeeded, so callers must
    // not use mark->picture afterwards.
    fz_drop_buffer(doc->ctx, mark->picture);
    return result;
}

kwpw_result kwpw_add_picture_watermark(kwpw_document *doc, int kind, const void *data, int length, int width,
    int height, int position, int x, int y, float opacity, float scale, float rotation, const char *pages,
    const float *spacing, const char *creator, int under_content)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    ofd_watermark mark;
    place(doc, &mark, position, x, y, opacity, scale, rotation, spacing, creator);
    mark.tiled = kind == KWPW_ANNOT_TILED_WATERMARK;
    mark.multiply = under_content != 0;
    int id = 0;
    return addPicture(doc, &mark, data, length, width, height, pages, &id);
}

int kwpw_create_annot_picture_watermark(kwpw_document *doc, const void *data, int length, int width,
    int height, int position, int x, int y, float opacity, float scale, float rotation, const char *pages,
    const char *creator)
{
    if (!doc)
        return 0;
    ofd_watermark mark;
    // No spacing is passed, and tiled and multiply keep the values that the mark was constructed
    // with.
    place(doc, &mark, position, x, y, opacity, scale, rotation, nullptr, creator);
    int id = 0;
    // The ID is that of the mark on the last page. 0 stands for failure, and also for a page list
    // that names no page.
    return addPicture(doc, &mark, data, length, width, height, pages, &id) == KWPW_OK ? id : 0;
}
