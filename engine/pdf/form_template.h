// The fields of PDF forms as those of OFD form templates.
#ifndef ENGINE_PDF_FORM_TEMPLATE_H
#define ENGINE_PDF_FORM_TEMPLATE_H

#include "engine/ofd/package.h"

// Whether it has fields to fill in. Nobody fills in what somebody has put a seal to.
bool kw_pdf_is_form(fz_context *ctx, pdf_document *pdf);
// A package of these pages (from 1). Pages with fields become form pages: the fields keep their values.
// `making` as in ofd_making. Raises.
ofd_document *kw_pdf_new_form_template(
    fz_context *ctx, pdf_document *pdf, const std::vector<int> &pages, int making = 0);

#endif
