// What signatures of PDF documents show: the file holds that apart from their values, and in any form.
#ifndef ENGINE_PDF_SIGN_LOOKS_H
#define ENGINE_PDF_SIGN_LOOKS_H

#include "engine/pdf/sign_records.h"
#include "engine/records/find_out.h"

// The first page (from 1) where the signature's picture hides what lies below; 0 when there is none. As ink
// it hides nothing.
kw_finding<int> kw_pdf_hides_content(fz_context *ctx, pdf_document *pdf, ofd_signature *signature);
// Whether these annotations or fields, by object number, lie over what the page shows otherwise; with
// another state of the document, over what can be seen in that. The page counts from 0. It may raise.
bool kw_pdf_is_covered_by(fz_context *ctx, pdf_document *pdf, int page, const std::vector<int> &annots,
    pdf_document *other = nullptr);
// Whether these fields of the page say the same in both documents, letter by letter. It may raise.
bool kw_pdf_fields_say_the_same(
    fz_context *ctx, pdf_document *one, pdf_document *other, int page, const std::vector<int> &fields);
// Whether anything is seen of the page's annotation: programs that empty a field leave blank looks behind.
// The page counts from 0. It may raise.
bool kw_pdf_is_seen(fz_context *ctx, pdf_document *pdf, int page, pdf_obj *annotation);

#endif
