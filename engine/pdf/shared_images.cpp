/*
 * Replaces images in a resource dictionary by equal ones that the document already has, and
 * deletes the copies. Equal means the same MD5 digest of the printed dictionary and the packed
 * data; the first image with a digest is remembered and stands for the later ones.
 */
#include "engine/pdf/shared_images.h"

#include "engine/mupdf/document_state.h"

namespace {

void addText(fz_context *ctx, fz_md5 *state, pdf_obj *object)
{
    size_t length = 0;
    char *text = pdf_sprint_obj(ctx, nullptr, 0, &length, pdf_resolve_indirect(ctx, object), 1, 0);
    fz_md5_update(state, reinterpret_cast<unsigned char *>(text), length);
    fz_free(ctx, text);
}

// Either the object, which is forgotten then, or the older one that is the same.
void shareImage(fz_context *ctx, pdf_document *pdf, pdf_obj *owner, pdf_obj *key)
{
    pdf_obj *const image = pdf_dict_get(ctx, owner, key);
    if (!pdf_name_eq(ctx, pdf_dict_get(ctx, image, PDF_NAME(Subtype)), PDF_NAME(Image)))
        return;
    // The mask comes first: the image's dictionary is printed with the object number of its mask,
    // so two equal images match only once they share one mask.
    shareImage(ctx, pdf, image, PDF_NAME(SMask));
    unsigned char digest[16];
    fz_md5 state;
    fz_md5_init(&state);
    addText(ctx, &state, image);
    fz_buffer *const data = pdf_load_raw_stream(ctx, image);
    fz_md5_update(&state, data->data, data->len);
    fz_drop_buffer(ctx, data);
    fz_md5_final(&state, digest);
    pdf_obj *const known = kw_pdf_known_object(ctx, pdf, digest);
    // Read before the put below, which may free the borrowed image.
    const int number = pdf_to_num(ctx, image);
    if (!known) {
        kw_pdf_remember_object(ctx, pdf, digest, image);
    } else if (pdf_to_num(ctx, known) != number) {
        pdf_dict_put(ctx, owner, key, known);
        pdf_delete_object(ctx, pdf, number);
    }
}

} // namespace

void kw_pdf_share_images(fz_context *ctx, pdf_document *pdf, pdf_obj *resources)
{
    pdf_obj *objects = pdf_dict_get(ctx, resources, PDF_NAME(XObject));
    for (int i = 0; i < pdf_dict_len(ctx, objects); ++i)
        shareImage(ctx, pdf, objects, pdf_dict_get_key(ctx, objects, i));
}
