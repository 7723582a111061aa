// Pages of another package.
#ifndef ENGINE_OFD_EDIT_IMPORT_PAGES_H
#define ENGINE_OFD_EDIT_IMPORT_PAGES_H

#include "engine/ofd/document.h"

// Copies the pages (numbers from 1) with the templates, resources, files and annotations they need, so that
// the first becomes the page `position`. Everything gets new IDs. With tags, what the source's custom tags
// say of these pages comes along. 0 or an error code, after which the document is as before.
int ofd_import_pages(fz_context *ctx, ofd_document *doc, ofd_document *source, const std::vector<int> &pages,
    int position, bool tags);

#endif
