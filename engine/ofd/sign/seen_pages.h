// What people see of signed pages, which no digest tells.
#ifndef ENGINE_OFD_SIGN_SEEN_PAGES_H
#define ENGINE_OFD_SIGN_SEEN_PAGES_H

#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/records/find_out.h"

// Pages count from 1; 0 when there is none.

// The first page where annotations that the signature leaves open lie over content like a sheet of
// paper, on the screen or in print. Lines and marks in colour hide nothing. `masks`: where this program's own
// masks do so, which say nothing themselves; else they don't count.
kw_finding<int> ofd_find_covered_page(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, bool masks = false);
// The first page that says something else on paper than on the screen. Annotations that
// the signature leaves open don't count; without one all of them do.
kw_finding<int> ofd_find_two_faced_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature);

// The annotation that shows a signature is known once its page is loaded: this loads them. It may raise.
void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature);
// Whether nobody sees it.
kw_finding<bool> ofd_lacks_seal(fz_context *ctx, ofd_document *doc, ofd_signature *signature);
// Whether a new one would be seen, before anybody signs.
bool ofd_would_show_seal(fz_context *ctx, ofd_document *doc, const ofd_sign_request &request);

#endif
