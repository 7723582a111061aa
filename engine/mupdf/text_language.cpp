// For text boxes and fields without a drawing of their own MuPDF takes Chinese characters for Japanese ones,
// unless the document says otherwise, and leaves out what Japanese fonts lack. Can go once it looks at them.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_annot_language);

fz_text_language __wrap_pdf_annot_language(fz_context *ctx, pdf_annot *annot)
{
    const fz_text_language language = __real_pdf_annot_language(ctx, annot);
    switch (language) {
    case FZ_LANG_ja:
    case FZ_LANG_ko:
    case FZ_LANG_zh_Hant:
    case FZ_LANG_ur: // has letters of its own
    case FZ_LANG_urd:
        return language;
    default:
        return FZ_LANG_zh_Hans;
    }
}
