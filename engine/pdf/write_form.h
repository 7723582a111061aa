// Pages of packages that are forms: on PDF pages their fields are fields, too.
#ifndef ENGINE_PDF_WRITE_FORM_H
#define ENGINE_PDF_WRITE_FORM_H

#include "engine/ofd/package.h"
#include "engine/pdf/copy_fields.h"

#include <map>

struct kw_form_field {
    ofd_xml *field; // of the form file
    ofd_xml *looks; // what it shows, as a page of its own; a box or button as when it is on
    fz_rect area;   // in points of the shown page
};

struct kw_page_form {
    ofd_entry *file;
    ofd_xml *rest; // of the page, without what its fields show
    std::vector<kw_form_field> fields;
    std::map<std::string, pdf_obj *> choices; // of which one button is on, by their name
};

// Null for other pages.
kw_page_form *kw_open_page_form(fz_context *ctx, ofd_page *page);
void kw_drop_page_form(fz_context *ctx, kw_page_form *form);

// Puts a field onto the page that was made of the form's. `looks` is its picture.
void kw_pdf_write_field(fz_context *ctx, kw_pdf_field_copies *to, kw_page_form *form,
    const kw_form_field &field, pdf_obj *page, pdf_obj *looks);

#endif
