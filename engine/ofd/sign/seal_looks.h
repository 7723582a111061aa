// Whether signatures show what they vouch for: somebody's own seal may be too small to be seen, above a
// picture of another's.
#ifndef ENGINE_OFD_SIGN_SEAL_LOOKS_H
#define ENGINE_OFD_SIGN_SEAL_LOOKS_H

#include "engine/ofd/sign/signatures.h"

// The annotation that shows a signature is known once its page is loaded: this loads them. It may raise.
void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature);
enum ofd_seal_look {
    SEAL_SHOWN,  // or nothing at all
    SEAL_OTHER,  // the page shows something else, or a part of it
    SEAL_UNSEEN, // its picture or its page cannot be drawn here
};
ofd_seal_look ofd_look_at_seal(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files);

#endif
