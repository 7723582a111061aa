// The pictures of seals.
#ifndef ENGINE_OFD_SIGN_SEAL_PICTURE_H
#define ENGINE_OFD_SIGN_SEAL_PICTURE_H

#include "crypto/ses.h"
#include "engine/fitz/errors.h"
#include "engine/ofd/sign/signatures.h"

#include <utility>

// Belongs to the signature; null when its seal shows nothing that can be read, and when its own value says
// that it is wrong, or there is none: then it is crossed or doubtful.
fz_image *ofd_seal_picture(fz_context *ctx, ofd_document *doc, ofd_signature *signature);

// Runs `steps()` while the pages don't show what an earlier check has found.
template <class Steps> auto ofd_unmarked(fz_context *ctx, ofd_signature *signature, const Steps &steps)
{
    const bool crossed = std::exchange(signature->crossed, false),
               doubtful = std::exchange(signature->doubtful, false);
    const auto mark = [=](fz_context *, ofd_signature *one) {
        one->crossed = crossed;
        one->doubtful = doubtful;
    };
    return kw_with(ctx, signature, mark, [&](ofd_signature *) { return steps(); });
}

// The bytes of a picture file, or of a package whose first page is the picture. May raise.
fz_image *ofd_new_seal_picture(fz_context *ctx, der_bytes picture);

// ---- copies whose signatures are gone: what is taken out of a signed document fits none of them ----

// In such a copy of the judged document. 0 or an error code.
int ofd_keep_seal_pictures(fz_context *ctx, ofd_document *copy, const ofd_document *judged, bool gray);
// For reading, in gray. 0 or an error code; the document stays as it is.
int ofd_save_with_gray_seals(fz_context *ctx, ofd_document *doc, const char *path);

#endif
