// Signatures whose files lie in the package though no list names them.
#ifndef ENGINE_OFD_SIGN_UNLISTED_H
#define ENGINE_OFD_SIGN_UNLISTED_H

#include "engine/ofd/package.h"

// Somebody may have taken them out of the list, so that nobody checks them. Some programs also leave the
// files of revoked signatures behind.
int ofd_count_unlisted_signatures(fz_context *ctx, ofd_document *doc);

// Whether OFD.xml names a list of signatures, or this one a signature, that is not there: then nobody can tell
// whether the document was sealed.
bool ofd_lacks_signatures(fz_context *ctx, ofd_document *doc);

#endif
