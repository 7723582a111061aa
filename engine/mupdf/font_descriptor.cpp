// Some programs write Chinese fonts without a descriptor. MuPDF then reads the text with a Latin font, as
// other letters than there are. Can go once it does without a descriptor.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <atomic>

KW_REDIRECT(pdf_load_font);

// A copy of the font with an empty descriptor; null where it has one or needs none.
static pdf_obj *newDescribed(fz_context *ctx, pdf_obj *font)
{
    pdf_obj *const letters = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
    if (!pdf_is_dict(ctx, letters) || pdf_dict_get(ctx, letters, PDF_NAME(FontDescriptor)))
        return nullptr;
    pdf_obj *copy = pdf_copy_dict(ctx, font), *described = nullptr;
    fz_var(described);
    fz_try(ctx)
    {
        described = pdf_copy_dict(ctx, letters);
        pdf_obj *const name = pdf_dict_get(ctx, letters, PDF_NAME(BaseFont));
        if (!name)
            pdf_dict_put(ctx, described, PDF_NAME(BaseFont), pdf_dict_get(ctx, font, PDF_NAME(BaseFont)));
        pdf_dict_put_dict(ctx, described, PDF_NAME(FontDescriptor), 1);
        pdf_array_push(ctx, pdf_dict_put_array(ctx, copy, PDF_NAME(DescendantFonts), 1), described);
    }
    fz_always(ctx) pdf_drop_obj(ctx, described);
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, copy);
        fz_rethrow(ctx);
    }
    return copy;
}

pdf_font_desc *__wrap_pdf_load_font(fz_context *ctx, pdf_document *doc, pdf_obj *resources, pdf_obj *font)
{
    static std::atomic<fz_store_drop_fn *> drop; // by which the store finds fonts
    auto *loaded = static_cast<pdf_font_desc *>(drop ? pdf_find_item(ctx, drop, font) : nullptr);
    if (loaded)
        return loaded;
    pdf_obj *const described = newDescribed(ctx, font);
    fz_var(loaded);
    fz_try(ctx)
    {
        loaded = __real_pdf_load_font(ctx, doc, resources, described ? described : font);
        drop = loaded->storable.drop;
        if (described)
            pdf_store_item(ctx, font, loaded, loaded->size);
    }
    fz_always(ctx) pdf_drop_obj(ctx, described);
    fz_catch(ctx)
    {
        pdf_drop_font(ctx, loaded);
        fz_rethrow(ctx);
    }
    return loaded;
}
