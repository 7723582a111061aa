// What was changed in a PDF document since it was signed (DocMDP, incremental updates).
#ifndef ENGINE_PDF_SIGN_CHANGES_H
#define ENGINE_PDF_SIGN_CHANGES_H

#include "engine/fitz/mupdf.h"

#include <functional>
#include <vector>

enum kw_pdf_change {
    PDF_PAGES_CHANGED = 1, // or what belongs to them; then only this is told
    PDF_COMMENTED = 2,
    PDF_FILLED_IN = 4,
    PDF_CHANGED_OTHERWISE = 8, // nobody knows whether that shows
    PDF_CERTIFIED = 16,        // the signer says what may be done, and that was kept to
    PDF_ATTACHED = 32,         // files, or taken some away
    PDF_MASKED = 64,           // by masks of this program, which say nothing themselves
};

// Where the state of the file ends that this signature's value signs; 0 when it is not good, or what it shows
// was changed since. Doesn't raise.
using kw_pdf_value_judge = std::function<int64_t(int id)>;

// Whatever was done since signature `id` was made, at the end of the file's first `end` bytes, apart from
// further signatures that are good. `pages`: the first one that is another now, else all with new comments.
// Raises when that cannot be told.
int kw_pdf_changed_since(fz_context *ctx, pdf_document *pdf, const char *password, int id, int64_t end,
    const kw_pdf_value_judge &judge, std::vector<int> *pages);

// In words for the user, when a signature closes the document; else null. It may raise.
const char *kw_pdf_why_not_sign(fz_context *ctx, pdf_document *pdf);
// Whether this signature is an author's who lets others fill in the form. It may raise.
bool kw_pdf_opens_form(fz_context *ctx, pdf_document *pdf, int id);

#endif
