// Watermarks: annotations that show a text or a picture once on a page, or all over it.
#ifndef ENGINE_OFD_EDIT_WATERMARK_H
#define ENGINE_OFD_EDIT_WATERMARK_H

#include "engine/ofd/read/annots.h"

// Lengths are millimetres of the page as shown.
struct ofd_watermark {
    const char *text = nullptr, *font = nullptr;
    float font_size = 0;
    int color[4] = {};            // alpha, red, green, blue
    fz_buffer *picture = nullptr; // without a text
    float width = 0, height = 0;  // of the picture
    int position = 0;             // 0 centre, 1 to 4 left, top, right, bottom, 5 to 8 the corners
    fz_point offset = {};         // from there
    float opacity = 1, scale = 1, rotation = 0;
    bool tiled = false, multiply = false;
    fz_point gap = {}; // between tiles
    const char *creator = nullptr;
};

// The new annotation; null when it cannot be made. shown: the page, in millimetres.
ofd_annot *ofd_add_watermark(fz_context *ctx, ofd_page *page, const ofd_watermark &mark, fz_rect shown);

#endif
