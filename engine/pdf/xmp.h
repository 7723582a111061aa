// The XMP packet of a PDF document, which repeats what its information dictionary says. Many programs believe
// the packet first.
#ifndef ENGINE_PDF_XMP_H
#define ENGINE_PDF_XMP_H

#include "engine/fitz/mupdf.h"

// Lets the packet follow a change of "Title", "Author", "Subject", "Keywords" or "ModDate"; an empty value
// takes the property out. A packet that cannot be read goes: it must not keep what a user removed. Nothing
// happens without a packet.
void kw_pdf_set_xmp(fz_context *ctx, pdf_document *pdf, const char *name, const char *value);

#endif
