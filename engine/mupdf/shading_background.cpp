// A shading has a background only where it fills other shapes as a pattern. MuPDF paints that of every
// shading over all that is there. Can go once it leaves it out.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_load_shading);

fz_shade *__wrap_pdf_load_shading(fz_context *ctx, pdf_document *doc, pdf_obj *dict)
{
    fz_shade *shade = __real_pdf_load_shading(ctx, doc, dict);
    if (!pdf_dict_get(ctx, dict, PDF_NAME(PatternType)))
        shade->use_background = 0;
    return shade;
}
