// Pixmaps: their pixels, PNG files and the mosaic.
#include "engine/convert/pixels.h"
#include "engine/fitz/replace_file.h"
#include "engine/table/guard.h"

#include <algorithm>

// Gives callers the size and samples of a pixmap, turns it into PNG and makes an area of it
// coarse. kwpw_pixels leads from the handle to the Fitz pixmap, and kwpw_handle leads back. The
// getters answer null with 0 or null, while the other functions also need a document, whose
// context does the work.
int kwpw_pixmap_get_width(kwpw_pixmap *pixmap) { return pixmap ? kwpw_pixels(pixmap)->w : 0; }
int kwpw_pixmap_get_height(kwpw_pixmap *pixmap) { return pixmap ? kwpw_pixels(pixmap)->h : 0; }
int kwpw_pixmap_get_components(kwpw_pixmap *pixmap) { return pixmap ? kwpw_pixels(pixmap)->n : 0; }
// The pointer leads into the pixmap's own memory, so it must not be used once the pixmap has been
// freed.
const unsigned char *kwpw_pixmap_get_samples(kwpw_pixmap *pixmap)
{
    return pixmap ? kwpw_pixels(pixmap)->samples : nullptr;
}

kwpw_result kwpw_drop_pixmap(kwpw_document *doc, kwpw_pixmap *pixmap)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    fz_drop_pixmap(doc->ctx, kwpw_pixels(pixmap));
    return KWPW_OK;
}

kwpw_result kwpw_pixmap_save_png(kwpw_document *doc, kwpw_pixmap *pixmap, const char *path)
{
    if (!doc || !pixmap || !path)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // The PNG is complete in memory before the path is touched, so a failure to encode leaves
        // an existing file as it was.
        fz_buffer *png = kw_to_png(ctx, kwpw_pixels(pixmap));
        fz_try(ctx) kw_replace_file_with(ctx, path, png);
        fz_always(ctx) fz_drop_buffer(ctx, png);
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

kwpw_result kwpw_pixmap_to_png(kwpw_document *doc, kwpw_pixmap *pixmap, void **data, int *length)
{
    if (data)
        *data = nullptr;
    if (length)
        *length = 0;
    if (!doc || !pixmap || !data || !length)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__,
        [&](fz_context *ctx) { *length = kwpw_hand_out(ctx, kw_to_png(ctx, kwpw_pixels(pixmap)), data); });
}

kwpw_result kwpw_pixmap_mosaic(
    kwpw_document *doc, kwpw_pixmap *pixmap, const int *rect, int block, kwpw_pixmap **out)
{
    if (out)
        *out = nullptr;
    if (!doc || !pixmap || block < 1 || !out)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        fz_pixmap *rgb = kw_to_rgb(ctx, kwpw_pixels(pixmap));
        fz_irect area = fz_make_irect(0, 0, rgb->w, rgb->h);
        // The rectangle holds two corners, not a width and height. In a picture of 100 by 80, the
        // corners 90, 70, 120, 100 are cut to 90, 70, 100, 80. Without a rectangle the whole
        // picture is used.
        if (rect)
            area = fz_intersect_irect(area, fz_make_irect(rect[0], rect[1], rect[2], rect[3]));
        // A block larger than the longer side would cover no more of the picture, so 1000 becomes
        // 100 in a picture of 100 by 80.
        kw_pixelate(rgb, area, std::min(block, std::max(rgb->w, rgb->h)));
        *out = kwpw_handle(rgb);
    });
}
