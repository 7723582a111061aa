// Whether a page shows the picture that it claims to show.
#ifndef ENGINE_FITZ_ALIKE_H
#define ENGINE_FITZ_ALIKE_H

#include "engine/fitz/mupdf.h"

// Pixels of the longer side of what is compared: enough to tell one letter from another.
const float kw_alike_side = 288;

bool kw_is_alike(const fz_pixmap *a, const fz_pixmap *b); // of one size
// Stricter, for pages: every dot of one is on the other, too.
bool kw_says_the_same(const fz_pixmap *a, const fz_pixmap *b);
// Whether that is the picture, turned or not, or a part of its width: a seal across several pages shows one
// on each. The ratio is that of its width to its height. It may raise.
bool kw_shows_picture(fz_context *ctx, const fz_pixmap *shown, fz_image *picture, float ratio);

#endif
