// What people see of signed pages, which no digest tells.
#ifndef ENGINE_OFD_SIGN_SEEN_PAGES_H
#define ENGINE_OFD_SIGN_SEEN_PAGES_H

#include "engine/ofd/sign/signatures.h"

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

#endif
