// Copies whose seals are pictures of the pages, and whose signatures are gone: what is taken out of a signed
// document fits none of them.
#ifndef ENGINE_OFD_SIGN_GRAY_SEALS_H
#define ENGINE_OFD_SIGN_GRAY_SEALS_H

#include "engine/ofd/package.h"

// In such a copy of the judged document. 0 or an error code.
int ofd_keep_seal_pictures(fz_context *ctx, ofd_document *copy, const ofd_document *judged, bool gray);
// For reading, in gray. 0 or an error code; the document stays as it is.
int ofd_save_with_gray_seals(fz_context *ctx, ofd_document *doc, const char *path);

#endif
