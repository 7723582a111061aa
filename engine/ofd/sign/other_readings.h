#ifndef ENGINE_OFD_SIGN_OTHER_READINGS_H
#define ENGINE_OFD_SIGN_OTHER_READINGS_H

#include "engine/ofd/package.h"

// Whether other programs may read something else in the package than is shown here: nobody knows what the
// signer saw.
bool ofd_has_other_reading(fz_context *ctx, ofd_document *doc);

#endif
