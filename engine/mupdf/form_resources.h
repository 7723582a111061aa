// A form may use what the page has (form_resources.cpp).
#ifndef ENGINE_MUPDF_FORM_RESOURCES_H
#define ENGINE_MUPDF_FORM_RESOURCES_H

#include "engine/fitz/mupdf.h"

// What content finds by name while it is read: its own resources, then those of the content that it stands
// in.
struct kw_found_resources {
    pdf_obj *all; // for MuPDF
    kw_found_resources *outer;
};

// Raises when there is no memory; else kw_end_resources ends it.
void kw_begin_resources(fz_context *ctx, kw_found_resources *found, pdf_obj *own);
void kw_end_resources(fz_context *ctx, kw_found_resources *found);
// What the content that is being read finds by such a name; null outside.
pdf_obj *kw_find_resource(fz_context *ctx, pdf_obj *kind, const char *name);

#endif
