#ifndef ENGINE_OFD_SIGN_OTHER_READINGS_H
#define ENGINE_OFD_SIGN_OTHER_READINGS_H

#include "engine/ofd/package.h"
#include "engine/records/findings.h"

// Where other programs may read something else in the package than is shown here.
kw_findings ofd_find_other_readings(fz_context *ctx, ofd_document *doc);
// Why a seal would leave a doubt from its first moment, in words for the user; null when it would not.
const char *ofd_sealing_doubt(fz_context *ctx, ofd_document *doc);

#endif
