// What protected pages show beside their own content: pictures and templates.
#ifndef ENGINE_OFD_PROTECT_PAGE_PICTURES_H
#define ENGINE_OFD_PROTECT_PAGE_PICTURES_H

#include "engine/ofd/package.h"

struct ofd_shown_files {
    std::unordered_set<std::string> own, shared; // with nothing else in the package, or with that, too
};

// Of the pages with these parts (contents and annotations). It takes a look at every part. Doesn't raise.
ofd_shown_files ofd_files_of_pages(
    fz_context *ctx, ofd_document *doc, const std::unordered_set<std::string> &parts);

#endif
