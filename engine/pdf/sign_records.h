// The signatures of a PDF document, as its signature fields tell them. They are records like those of
// packages (ofd/sign/signatures.h): the ID is the object number of the value, or of the field that holds it
// directly; page_id is the object number of a page; boxes are in the page's own units.
#ifndef ENGINE_PDF_SIGN_RECORDS_H
#define ENGINE_PDF_SIGN_RECORDS_H

#include "engine/ofd/sign/signatures.h"
#include "engine/records/find_out.h"

using kw_pdf_signature_list = std::vector<ofd_signature *>;

// Brings the list up to date, the earliest signature first. Records of signatures that are still there stay.
// The document keeps the place of the list, for its pages show which signatures are wrong: it lives as long.
void kw_pdf_read_signatures(fz_context *ctx, pdf_document *pdf, kw_pdf_signature_list *signatures);
const kw_pdf_signature_list &kw_pdf_listed_signatures(fz_context *ctx, pdf_document *pdf); // at that place
void kw_pdf_drop_signatures(fz_context *ctx, kw_pdf_signature_list *signatures);

// 0 when it is no signature field with a value. It may raise.
int kw_pdf_signature_field_id(fz_context *ctx, pdf_obj *field);
// Also when its value was taken away. It may raise.
bool kw_pdf_is_field_of(fz_context *ctx, pdf_obj *field, const ofd_signature *signature);

struct kw_pdf_signature_value {
    std::string sub_filter, certificate, stated_signer;
    std::string contents;   // the whole string
    int64_t range[4] = {};  // offset and length, twice
    bool has_range = false; // of four numbers
    int64_t end() const { return range[2] + range[3]; }
};
// False without a value.
bool kw_pdf_read_signature_value(fz_context *ctx, pdf_document *pdf, int id, kw_pdf_signature_value *value);
std::string kw_pdf_hexadecimal(der_bytes bytes); // as values are written, in small letters
bool kw_pdf_is_seal_filter(const std::string &sub_filter);
// The seal in the value, and the value without the zeros that fill it up.
ofd_signature_files kw_pdf_signature_files(fz_context *ctx, pdf_document *pdf, int id);

int kw_pdf_stamp_page(
    fz_context *ctx, pdf_document *pdf, const ofd_page_signature *stamp); // 0 when it is gone
// From the page's own units to points of the page as it is shown.
fz_matrix kw_pdf_shown_matrix(fz_context *ctx, pdf_document *pdf, int page);
// Takes the signature's fields and stamps out of the document. Alone here it may raise.
void kw_pdf_remove_signature(fz_context *ctx, pdf_document *pdf, int id);

// ---- what they show: the file holds that apart from their values, and in any form ----

// The page whose content was drawn last: a plan with thirty seals is read once for all of them.
struct kw_pdf_drawn_page {
    int number = 0;
    fz_display_list *content = nullptr; // a reference
};
// The first page (from 1) where the signature's picture hides what lies below; 0 when there is none. As ink
// it hides nothing.
kw_finding<int> kw_pdf_hides_content(
    fz_context *ctx, pdf_document *pdf, ofd_signature *signature, kw_pdf_drawn_page *drawn);
// Whether anything is seen of the page's annotation: programs that empty a field leave blank looks behind.
// The page counts from 0. It may raise.
bool kw_pdf_is_seen(fz_context *ctx, pdf_document *pdf, int page, pdf_obj *annotation);

#endif
