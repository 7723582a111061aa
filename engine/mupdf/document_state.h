// What MuPDF remembers of an open PDF document and gives no function for. Can go once there are some.
#ifndef ENGINE_MUPDF_DOCUMENT_STATE_H
#define ENGINE_MUPDF_DOCUMENT_STATE_H

#include "engine/fitz/mupdf.h"

// It reads the layers once; after this call, again.
inline void kw_pdf_forget_layers(fz_context *ctx, pdf_document *pdf)
{
    pdf_drop_ocg(ctx, pdf);
    pdf->ocg = nullptr;
}

// That something was taken out of it: the old bytes must not stand before the new ones, so it cannot be saved
// by appending.
inline void kw_pdf_set_redacted(pdf_document *pdf) { pdf->redacted = 1; }
inline bool kw_pdf_is_redacted(const pdf_document *pdf) { return pdf->redacted; }

inline pdf_crypt *kw_pdf_crypt(const pdf_document *pdf) { return pdf->crypt; } // null: it is not protected

#endif
