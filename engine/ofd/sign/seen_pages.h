// What people see of signed pages, which no digest tells.
#ifndef ENGINE_OFD_SIGN_SEEN_PAGES_H
#define ENGINE_OFD_SIGN_SEEN_PAGES_H

#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/records/find_out.h"

struct ofd_found_page {
    int number = 0;               // from 1; 0 when there is none
    const char *untold = nullptr; // why nobody can tell of it, as in kw_finding
};
// The first page where annotations that the signature leaves open lie over content like a sheet of
// paper, on the screen or in print. Lines and marks in colour hide nothing.
ofd_found_page ofd_find_covered_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature);
// The first page that says something else on paper than on the screen. Annotations that
// the signature leaves open don't count; without one all of them do.
ofd_found_page ofd_find_two_faced_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature);

// Whether signatures show what they vouch for: somebody's own seal may be too small to be seen, above a
// picture of another's.

// The annotation that shows a signature is known once its page is loaded: this loads them. It may raise.
void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature);
// Whether the page shows the seal, and whole. Also true where the signature shows nothing.
kw_finding<bool> ofd_shows_seal(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files);
// The same of a new one, before anybody signs.
bool ofd_would_show_seal(fz_context *ctx, ofd_document *doc, const ofd_sign_request &request);

#endif
