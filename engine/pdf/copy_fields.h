// Form fields whose pages come into another document: they are fields of its form, too.
#ifndef ENGINE_PDF_COPY_FIELDS_H
#define ENGINE_PDF_COPY_FIELDS_H

#include "engine/fitz/mupdf.h"

// The fields of the document's form, and the dictionary or array under a key, which the owner keeps. Made
// when missing: a reference to an object that the file does not have stands for none, but MuPDF takes it for
// one.
pdf_obj *kw_pdf_form_fields(fz_context *ctx, pdf_document *pdf);
pdf_obj *kw_pdf_ensure_dict(fz_context *ctx, pdf_obj *owner, pdf_obj *key);
pdf_obj *kw_pdf_ensure_array(fz_context *ctx, pdf_obj *owner, pdf_obj *key);

// What the fields of one source share. The map is that of their pages.
struct kw_pdf_field_copies {
    pdf_document *pdf;
    pdf_graft_map *map;
    pdf_obj *made = nullptr;  // fields and their groups, by the numbers that they have in the source
    pdf_obj *names = nullptr; // of the form
};

// The new field, which belongs to `copies`: without its looks, and on no page. Null when it was copied
// before.
pdf_obj *kw_pdf_copy_field(fz_context *ctx, kw_pdf_field_copies *copies, pdf_obj *field);
// A new field, which the form takes up under a name of its own. The caller drops it.
pdf_obj *kw_pdf_add_field(fz_context *ctx, kw_pdf_field_copies *copies, pdf_obj *field);
void kw_pdf_drop_field_copies(fz_context *ctx, kw_pdf_field_copies *copies);

#endif
