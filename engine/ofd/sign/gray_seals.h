// Copies for reading: the seals become gray pictures of the pages, the signatures are gone.
#ifndef ENGINE_OFD_SIGN_GRAY_SEALS_H
#define ENGINE_OFD_SIGN_GRAY_SEALS_H

#include "engine/ofd/package.h"

// 0 or an error code; the document stays as it is.
int ofd_save_with_gray_seals(fz_context *ctx, ofd_document *doc, const char *path);

#endif
