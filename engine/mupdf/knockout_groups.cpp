// In a group whose objects knock each other out MuPDF weakens the pictures of inner groups twice, and they
// turn gray, as on pages that the cairo library writes. There the objects lie over each other, as other
// readers show them. Can go once the pictures keep their colours.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>

KW_REDIRECT(pdf_xobject_knockout);

int __wrap_pdf_xobject_knockout(fz_context *ctx, pdf_obj *form)
{
    if (!__real_pdf_xobject_knockout(ctx, form))
        return 0;
    const int most = 100; // objects that are looked at
    pdf_obj *const objects = pdf_dict_getp(ctx, form, "Resources/XObject");
    for (int i = 0; i < std::min(pdf_dict_len(ctx, objects), most); ++i)
        if (pdf_dict_get(ctx, pdf_dict_get_val(ctx, objects, i), PDF_NAME(Group)))
            return 0;
    return 1;
}
