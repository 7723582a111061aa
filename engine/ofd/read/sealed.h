// What may not be changed without breaking a seal. Brought by the code for signatures.
#ifndef ENGINE_OFD_READ_SEALED_H
#define ENGINE_OFD_READ_SEALED_H

#include "engine/ofd/package.h"

// Whether a signature covers one of these parts as it is now, so that a change would break the signature.
bool ofd_is_sealed(fz_context *ctx, ofd_document *doc, const std::vector<std::string> &paths);
// The same of a signature that everything else it covers still fits: one that a change has broken holds nothing.
bool ofd_is_held(fz_context *ctx, ofd_document *doc, const std::vector<std::string> &paths);
bool ofd_are_annots_sealed(fz_context *ctx, ofd_document *doc); // the same of what a new annotation changes
// Whether nobody can sign after that signature without breaking it.
bool ofd_closes_document(fz_context *ctx, ofd_document *doc, const ofd_signature *signature);

#endif
