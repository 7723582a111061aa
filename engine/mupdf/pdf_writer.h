// MuPDF's device that writes PDF drawings draws the cell of a pattern once, and no copies; the lines of
// letters in whatever width the last line had; text that nobody sees like any other; and what follows a
// stencil with its colour. It leaves what letters a sign shows to the sign's font.
#ifndef ENGINE_MUPDF_PDF_WRITER_H
#define ENGINE_MUPDF_PDF_WRITER_H

#include "engine/fitz/font_subset.h"

// Has a new one of these write them all. Letters that are filled, and then lined, stand there once. Can go
// once it does so by itself. `letters`: what the fonts will say of their signs. A font may have one for
// several letters, as for the blank and a mark in Mongolian words: a text says what it means by it.
void kw_pdf_complete_writer(fz_device *device, const kw_shown_glyphs *letters = nullptr);

// That device also writes forms which use the resources of the page without saying so: most programs then
// miss them. Gives them to its forms and patterns, once it is closed.
void kw_pdf_share_resources(fz_context *ctx, pdf_document *pdf, pdf_obj *resources);

#endif
