// Pages as picture files.
#ifndef ENGINE_CONVERT_PAGE_PICTURE_H
#define ENGINE_CONVERT_PAGE_PICTURE_H

#include "engine/fitz/mupdf.h"

// A new file: "png", "jpeg", "pnm", "gray" (a pnm without colours), "pam", "pbm" (black dots), "pkm" (dots of
// four inks) or "svg", which has no resolution. Raises.
fz_buffer *kw_page_picture(fz_context *ctx, fz_page *page, const char *format, float dpi);

#endif
