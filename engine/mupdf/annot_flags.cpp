// "Invisible" is said of annotations whose kind a reader does not know. MuPDF hides all kinds for it, which
// other readers show. It also prints no signs of attached files, whatever they say. Can go once it asks for
// the kind, and for the flag.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_process_annot);
KW_REDIRECT(pdf_dict_get_int);
KW_REDIRECT(pdf_annot_type);

static thread_local pdf_obj *shown = nullptr; // whatever that flag says

void __wrap_pdf_process_annot(fz_context *ctx, pdf_processor *processor, pdf_annot *annot, fz_cookie *cookie)
{
    pdf_obj *const before = shown;
    shown = __real_pdf_annot_type(ctx, annot) == PDF_ANNOT_UNKNOWN ? nullptr : pdf_annot_obj(ctx, annot);
    fz_try(ctx) __real_pdf_process_annot(ctx, processor, annot, cookie);
    fz_always(ctx) shown = before;
    fz_catch(ctx) fz_rethrow(ctx);
}

int __wrap_pdf_dict_get_int(fz_context *ctx, pdf_obj *dict, pdf_obj *key)
{
    const int value = __real_pdf_dict_get_int(ctx, dict, key);
    return shown && dict == shown && key == PDF_NAME(F) ? value & ~PDF_ANNOT_IS_INVISIBLE : value;
}

enum pdf_annot_type __wrap_pdf_annot_type(fz_context *ctx, pdf_annot *annot)
{
    const auto type = __real_pdf_annot_type(ctx, annot);
    return type == PDF_ANNOT_FILE_ATTACHMENT && shown && pdf_annot_obj(ctx, annot) == shown ? PDF_ANNOT_STAMP
                                                                                            : type;
}
