// Pages of another package.
#ifndef ENGINE_OFD_EDIT_IMPORT_PAGES_H
#define ENGINE_OFD_EDIT_IMPORT_PAGES_H

#include "engine/ofd/package.h"

enum ofd_import_flags {
    IMPORT_TAGS = 1,    // with what the source's custom tags say of these pages
    IMPORT_COMBINE = 2, // onto the pages from `position` on, as long as there are any
};

// Copies the pages (numbers from 1) with the templates, resources, files and annotations they need, so that
// the first becomes the page `position`. Everything gets new IDs. 0 or an error code, after which the
// document is as before; so it is when a page cannot be read, which raises.
int ofd_import_pages(fz_context *ctx, ofd_document *doc, ofd_document *source, const std::vector<int> &pages,
    int position, int flags);

#endif
