// A name may have no letters: "/ 9 0 R" is such a key and its value. MuPDF writes that as "/9 0 R", a key
// that is called 9. Here what has such names is written with blanks everywhere. Can go once MuPDF writes one
// there.
#include "engine/mupdf/redirect.h"

#include "engine/fitz/mupdf.h"

KW_REDIRECT(pdf_print_obj);
KW_REDIRECT(pdf_print_encrypted_obj);

static bool isEmptyName(fz_context *ctx, pdf_obj *object)
{
    return !pdf_is_indirect(ctx, object) && pdf_is_name(ctx, object) && !*pdf_to_name(ctx, object);
}

static bool hasEmptyName(fz_context *ctx, pdf_obj *object)
{
    if (pdf_is_indirect(ctx, object))
        return false;
    for (int i = pdf_is_array(ctx, object) ? pdf_array_len(ctx, object) : 0; i-- > 0;)
        if (hasEmptyName(ctx, pdf_array_get(ctx, object, i)))
            return true;
    for (int i = pdf_is_dict(ctx, object) ? pdf_dict_len(ctx, object) : 0; i-- > 0;)
        if (isEmptyName(ctx, pdf_dict_get_key(ctx, object, i))
            || hasEmptyName(ctx, pdf_dict_get_val(ctx, object, i)))
            return true;
    return isEmptyName(ctx, object);
}

void __wrap_pdf_print_obj(fz_context *ctx, fz_output *out, pdf_obj *object, int tight, int ascii)
{
    __real_pdf_print_obj(ctx, out, object, tight && !hasEmptyName(ctx, object), ascii);
}

void __wrap_pdf_print_encrypted_obj(fz_context *ctx, fz_output *out, pdf_obj *object, int tight, int ascii,
    pdf_crypt *crypt, int number, int generation)
{
    __real_pdf_print_encrypted_obj(
        ctx, out, object, tight && !hasEmptyName(ctx, object), ascii, crypt, number, generation);
}
