#ifndef ENGINE_OFD_SIGN_OTHER_READINGS_H
#define ENGINE_OFD_SIGN_OTHER_READINGS_H

#include "engine/ofd/package.h"

// Whether other programs may read something else in the package than is shown here: nobody knows what the
// signer saw.
bool ofd_has_other_reading(fz_context *ctx, ofd_document *doc);
// The same of what saving does not mend.
bool ofd_has_other_parts(fz_context *ctx, ofd_document *doc);
// Why a seal would leave a doubt from its first moment, in words for the user; null when it would not.
const char *ofd_sealing_doubt(fz_context *ctx, ofd_document *doc);

#endif
