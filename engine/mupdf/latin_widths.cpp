// Letters and digits among Chinese ones, in fields and comments that MuPDF draws by itself, stand as far
// apart as Chinese: it leaves their widths out of the font. Can go once it writes them.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_add_cjk_font);

pdf_obj *__wrap_pdf_add_cjk_font(
    fz_context *ctx, pdf_document *doc, fz_font *source, int script, int wmode, int serif)
{
    pdf_obj *const font = __real_pdf_add_cjk_font(ctx, doc, source, script, wmode, serif);
    fz_try(ctx)
    {
        pdf_obj *const letters = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
        if (!pdf_dict_get(ctx, letters, PDF_NAME(W))) {
            pdf_obj *const widths = pdf_dict_put_array(ctx, letters, PDF_NAME(W), 2);
            pdf_array_push_int(ctx, widths, 1); // where all of these fonts begin with ASCII
            pdf_obj *const ascii = pdf_array_push_array(ctx, widths, '~' - ' ' + 1);
            for (int letter = ' '; letter <= '~'; ++letter)
                pdf_array_push_real(ctx, ascii,
                    double(
                        1000 * fz_advance_glyph(ctx, source, fz_encode_character(ctx, source, letter), 0)));
        }
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, font);
        fz_rethrow(ctx);
    }
    return font;
}
