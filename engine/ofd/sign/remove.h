// Takes signatures out of the package again.
#ifndef ENGINE_OFD_SIGN_REMOVE_H
#define ENGINE_OFD_SIGN_REMOVE_H

#include "engine/ofd/sign/signatures.h"

// The provider cancels the seal first; when it refuses, nothing changes. Frees the signature.
int ofd_cancel_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature);
// All signatures of the active document, without asking a provider.
int ofd_clear_signatures(fz_context *ctx, ofd_document *doc);

#endif
