// The pictures that a page shows, as files.
#ifndef ENGINE_FITZ_PAGE_IMAGES_H
#define ENGINE_FITZ_PAGE_IMAGES_H

#include "engine/fitz/mupdf.h"

#include <vector>

// References to the pictures of some pages.
struct kw_page_images {
    std::vector<fz_image *> covered, shown;
};

// Adds those of a recorded page. One that a mask (points of the page) touches is covered on all pages: they
// may show parts of it.
void kw_list_page_images(
    fz_context *ctx, fz_display_list *page, const std::vector<fz_rect> &masks, kw_page_images *images);
void kw_drop_page_images(fz_context *ctx, kw_page_images *images);
// The picture as the document stores it where that is a file of its own, else as PNG. `suffix` gets "jpg",
// "png" and so on.
fz_buffer *kw_image_to_file(fz_context *ctx, fz_image *image, const char **suffix);

#endif
