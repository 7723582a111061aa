// Makes an OFD package out of the pages of other documents.
#ifndef ENGINE_PDF_MAKE_OFD_H
#define ENGINE_PDF_MAKE_OFD_H

#include "engine/ofd/write/package_writer.h"

enum ofd_making {
    MAKE_ALL = 0,
    MAKE_WITHOUT_FIELDS = 1, // form fields are left out
    MAKE_STAMPS_CONTENT = 2, // stamps and watermarks of a PDF page belong to the new one, as printing does
};

// Adds these pages (from 1) to the end, with their links and the outline entries that lead to them: all of
// them, or none when it raises. Answers how many objects had to be left out.
int ofd_make_pages(fz_context *ctx, ofd_package_writer *writer, fz_document *source,
    const std::vector<int> &pages, int what = MAKE_ALL);
// Title, author and the like.
void ofd_copy_information(fz_context *ctx, ofd_package_writer *writer, fz_document *source);

// A package of these pages alone, to take them over from. Raises.
ofd_document *ofd_new_document_of_pages(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, int what = MAKE_ALL);

#endif
