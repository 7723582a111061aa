// What the signatures of a PDF document let others do with it afterwards (DocMDP, FieldMDP).
#ifndef ENGINE_PDF_SIGN_RIGHTS_H
#define ENGINE_PDF_SIGN_RIGHTS_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <vector>

struct kw_pdf_sign_rights {
    bool certifies = false;     // it says what may follow
    bool closes = false;        // nothing may, not even a signature that shows
    bool takes_comments = true; // else fields may be filled in, and signatures added

    struct lock {
        std::string action; // for these fields, or all others, or simply all
        std::vector<std::string> fields;
    };
    std::vector<lock> locks;
    bool locks_field(const std::string &name) const; // by its whole name
};
// It may raise.
void kw_pdf_read_sign_rights(fz_context *ctx, pdf_document *pdf, int id, kw_pdf_sign_rights *rights);

// In words for the user, when a signature closes the document; else null. It may raise.
const char *kw_pdf_why_not_sign(fz_context *ctx, pdf_document *pdf);
// Whether this signature is an author's who lets others fill in the form. It may raise.
bool kw_pdf_opens_form(fz_context *ctx, pdf_document *pdf, int id);

#endif
