// Whether signatures show what they vouch for: somebody's own seal may be too small to be seen, above a
// picture of another's.
#ifndef ENGINE_OFD_SIGN_SEAL_LOOKS_H
#define ENGINE_OFD_SIGN_SEAL_LOOKS_H

#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/records/find_out.h"

// The annotation that shows a signature is known once its page is loaded: this loads them. It may raise.
void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature);
// Whether the page shows the seal, and whole. Also true where the signature shows nothing.
kw_finding<bool> ofd_shows_seal(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files);
// The same of a new one, before anybody signs.
bool ofd_would_show_seal(fz_context *ctx, ofd_document *doc, const ofd_sign_request &request);

#endif
