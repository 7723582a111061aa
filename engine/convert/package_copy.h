// Copies of OFD packages. The package itself stays as it is.
#ifndef ENGINE_CONVERT_PACKAGE_COPY_H
#define ENGINE_CONVERT_PACKAGE_COPY_H

#include "engine/ofd/package.h"

// A file with these pages (from 1) of the active body, which is number `body`, in this order; null: a copy of
// all that the package has. With `embed_fonts` the fonts come along that it takes from this machine. Answers
// a code of the table. Doesn't raise.
int ofd_copy_package(fz_context *ctx, ofd_document *doc, int body, const std::vector<int> *pages,
    bool embed_fonts, const char *path);

// To take pages from: of the seals, which have been judged, it has the pictures alone. May raise.
ofd_document *ofd_new_unsealed_copy(fz_context *ctx, ofd_document *doc);

// With its parts in the order in which showing the pages needs them. 0 or a code; may raise.
int ofd_copy_sorted(fz_context *ctx, ofd_document *doc, const char *path);

#endif
