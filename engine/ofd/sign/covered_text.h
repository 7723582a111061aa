// What annotations hide of a page.
#ifndef ENGINE_OFD_SIGN_COVERED_TEXT_H
#define ENGINE_OFD_SIGN_COVERED_TEXT_H

#include "engine/ofd/sign/signatures.h"

// The first page (from 1) where annotations that the signature leaves open lie over content like a sheet of
// paper, on the screen or in print; 0 when there is none. Lines and marks in colour hide nothing.
int ofd_find_covered_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature);

#endif
