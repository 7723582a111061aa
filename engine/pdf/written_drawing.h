// What MuPDF has read of a drawing, in its own words: proper ones (proper_drawing.h), whatever stood there.
#ifndef ENGINE_PDF_WRITTEN_DRAWING_H
#define ENGINE_PDF_WRITTEN_DRAWING_H

#include "engine/fitz/mupdf.h"

struct kw_pdf_drawing {
    pdf_obj *content, *resources;    // borrowed
    enum { Page, Form, Glyph } kind; // the latter of a Type 3 font
    const char *usage = nullptr;     // "View", "Print": then nothing is written that layers hide from it
};

// `change(writer)` may put functions of its own in place of the writer's, the same each time. Raises where
// there are no such words.
fz_buffer *kw_pdf_write_drawing(fz_context *ctx, pdf_document *pdf, const kw_pdf_drawing &drawing,
    void (*change)(pdf_processor *writer) = nullptr);

#endif
