// Makes an OFD package out of the pages of other documents.
#ifndef ENGINE_PDF_MAKE_OFD_H
#define ENGINE_PDF_MAKE_OFD_H

#include "engine/ofd/write/package_writer.h"

// Adds these pages (from 1) to the end, with their links and the outline entries that lead to them. Answers
// how many objects had to be left out.
int ofd_make_pages(
    fz_context *ctx, ofd_package_writer *writer, fz_document *source, const std::vector<int> &pages);
// Title, author and the like.
void ofd_copy_information(fz_context *ctx, ofd_package_writer *writer, fz_document *source);

#endif
