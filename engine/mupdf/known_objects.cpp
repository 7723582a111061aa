// MuPDF's table of the fonts that a document has got also takes other objects, and ends with the document.
// Can go once it has one for those.
#include "engine/mupdf/document_state.h"

#include <cstring>

static pdf_font_resource_key keyOf(const unsigned char digest[16])
{
    pdf_font_resource_key key;
    memset(&key, 0, sizeof key); // its gaps count, too
    memcpy(key.digest, digest, sizeof key.digest);
    key.type = -1; // no font has it
    return key;
}

pdf_obj *kw_pdf_known_object(fz_context *ctx, const pdf_document *pdf, const unsigned char digest[16])
{
    const pdf_font_resource_key key = keyOf(digest);
    void *const found = pdf->resources.fonts ? fz_hash_find(ctx, pdf->resources.fonts, &key) : nullptr;
    return pdf_is_stream(ctx, static_cast<pdf_obj *>(found)) ? static_cast<pdf_obj *>(found) : nullptr;
}

void kw_pdf_remember_object(
    fz_context *ctx, pdf_document *pdf, const unsigned char digest[16], pdf_obj *object)
{
    const pdf_font_resource_key key = keyOf(digest);
    const auto drop = [](fz_context *c, void *value) { pdf_drop_obj(c, static_cast<pdf_obj *>(value)); };
    if (!pdf->resources.fonts)
        pdf->resources.fonts = fz_new_hash_table(ctx, 4096, sizeof key, -1, drop);
    if (void *const gone = fz_hash_find(ctx, pdf->resources.fonts, &key)) {
        fz_hash_remove(ctx, pdf->resources.fonts, &key);
        drop(ctx, gone);
    }
    fz_hash_insert(ctx, pdf->resources.fonts, &key, pdf_keep_obj(ctx, object));
}
