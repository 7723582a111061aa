// What people see of signed pages, which no digest tells.
#ifndef ENGINE_OFD_SIGN_SEEN_PAGES_H
#define ENGINE_OFD_SIGN_SEEN_PAGES_H

#include "engine/ofd/sign/sign.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/records/find_out.h"

// Adds to the signature's findings where annotations that it leaves open, or masks of this program, hide
// content, and the first page that has two faces.
void ofd_judge_looks(fz_context *ctx, ofd_document *doc, ofd_signature *signature);
// The first page, from 1, that says something else on paper than on the screen; 0 without one. Annotations
// that the signature leaves open don't count; without one all of them do.
kw_finding<int> ofd_find_two_faced_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature);

// The annotation that shows a signature is known once its page is loaded: this loads them. It may raise.
void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature);

#endif
