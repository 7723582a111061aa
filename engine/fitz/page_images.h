// The pictures that a page shows, as files.
#ifndef ENGINE_FITZ_PAGE_IMAGES_H
#define ENGINE_FITZ_PAGE_IMAGES_H

#include "engine/fitz/mupdf.h"

#include <vector>

// Adds the pictures of a recorded page to the list, with a reference to each; one that is there already is
// left out, and so is one that a mask (points of the page) touches.
void kw_list_page_images(fz_context *ctx, fz_display_list *page, const std::vector<fz_rect> &masks,
    std::vector<fz_image *> *images);
// The picture as the document stores it where that is a file of its own, else as PNG. `suffix` gets "jpg",
// "png" and so on.
fz_buffer *kw_image_to_file(fz_context *ctx, fz_image *image, const char **suffix);

#endif
