// When MuPDF writes a stream in hexadecimal digits anew, it takes their filter from a copy of the dictionary
// that still has the list of filters in common with the original: the open document can no longer read the
// stream, and the next save loses it. It also fails where fewer parameters than filters are stated, which all
// others read as none. Here a copy gets lists of its own, of one length. Can go once MuPDF copies them.
#include "engine/mupdf/redirect.h"

#include "engine/fitz/mupdf.h"

KW_REDIRECT(pdf_copy_dict);

static void ownList(fz_context *ctx, pdf_obj *dict, pdf_obj *key, int length)
{
    pdf_obj *const shared = pdf_dict_get(ctx, dict, key);
    if (!pdf_is_array(ctx, shared))
        return;
    pdf_obj *own = pdf_copy_array(ctx, shared);
    fz_try(ctx)
    {
        while (pdf_array_len(ctx, own) < length)
            pdf_array_push(ctx, own, PDF_NULL);
        pdf_dict_put(ctx, dict, key, own);
    }
    fz_always(ctx) pdf_drop_obj(ctx, own);
    fz_catch(ctx) fz_rethrow(ctx);
}

pdf_obj *__wrap_pdf_copy_dict(fz_context *ctx, pdf_obj *dict)
{
    pdf_obj *copy = __real_pdf_copy_dict(ctx, dict);
    fz_try(ctx)
    {
        ownList(ctx, copy, PDF_NAME(Filter), 0);
        ownList(
            ctx, copy, PDF_NAME(DecodeParms), pdf_array_len(ctx, pdf_dict_get(ctx, copy, PDF_NAME(Filter))));
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, copy);
        fz_rethrow(ctx);
    }
    return copy;
}
