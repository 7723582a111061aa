// "Invisible" is said of annotations whose kind a reader does not know. MuPDF hides all kinds for it, which
// other readers show. Can go once it asks for the kind.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_process_annot);
KW_REDIRECT(pdf_dict_get_int);

static thread_local pdf_obj *shown = nullptr; // whatever that flag says

void __wrap_pdf_process_annot(fz_context *ctx, pdf_processor *processor, pdf_annot *annot, fz_cookie *cookie)
{
    pdf_obj *const before = shown;
    shown = pdf_annot_type(ctx, annot) == PDF_ANNOT_UNKNOWN ? nullptr : pdf_annot_obj(ctx, annot);
    fz_try(ctx) __real_pdf_process_annot(ctx, processor, annot, cookie);
    fz_always(ctx) shown = before;
    fz_catch(ctx) fz_rethrow(ctx);
}

int __wrap_pdf_dict_get_int(fz_context *ctx, pdf_obj *dict, pdf_obj *key)
{
    const int value = __real_pdf_dict_get_int(ctx, dict, key);
    return shown && dict == shown && key == PDF_NAME(F) ? value & ~PDF_ANNOT_IS_INVISIBLE : value;
}
