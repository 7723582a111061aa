// What is still of use in a document's file after something was deleted for good.
#ifndef ENGINE_PDF_LEFTOVER_H
#define ENGINE_PDF_LEFTOVER_H

#include "engine/fitz/mupdf.h"

#include <vector>

// Writes the document without anything that nothing leads to any more. Objects that nobody changed keep the
// bytes that they have in its file; the changed ones stand behind them. False, with nothing written, when the
// file is not in good order or more than a little was added: then it is to be written anew.
bool kw_pdf_write_leftover(fz_context *ctx, pdf_document *pdf, fz_output *out);

// Copies bytes of the document's file.
void kw_pdf_copy_bytes(fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t offset, int64_t length);

// Notes the objects from `first` on that this one names: in `used`, and in `open` when they are new there.
void kw_pdf_follow(
    fz_context *ctx, pdf_obj *object, int first, std::vector<bool> *used, std::vector<int> *open);

#endif
