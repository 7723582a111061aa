// Checks signatures: the digests of all that they cover, then their signed value.
#ifndef ENGINE_OFD_SIGN_VERIFY_H
#define ENGINE_OFD_SIGN_VERIFY_H

#include "engine/ofd/sign/signatures.h"

enum {
    PART_CHANGED = 101,
    NO_SIGNED_VALUE = 201,
};

// 0 when the signature is valid, else a code that ofd_verify_text or provider->message explains. Time, signer
// and timestamp are filled in every case.
int ofd_verify_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature, int online);

const char *ofd_verify_text(int code); // what users read; "" for codes of other operations

#endif
