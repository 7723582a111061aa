/*
 * Carries the appearance streams that were drawn for the form fields of one document over into a
 * copy of it. kw_pdf_keep_looks goes page by page, keepPage through each page's widgets, and
 * keepLooks grafts a widget's stream into the field that has the same object number in the copy,
 * so the copy must keep the source's numbering.
 */
#include "engine/pdf/keep_looks.h"

#include "engine/pdf/fields.h"

namespace {

// Those that were drawn for the window alone; else the file has them.
void keepLooks(fz_context *ctx, pdf_annot *field, pdf_graft_map *map, pdf_document *copy)
{
    pdf_document *pdf = pdf_annot_page(ctx, field)->doc;
    const int number = pdf_to_num(ctx, pdf_annot_obj(ctx, field));
    // A field without a number can't be found in the copy: `own` stays null and fails the
    // dictionary test below.
    pdf_obj *own = number ? pdf_new_indirect(ctx, copy, number, 0) : nullptr;
    // Looks drawn for the window are seen only while this is pushed, so they are grafted before
    // the pop.
    pdf_annot_push_local_xref(ctx, field);
    fz_try(ctx)
    {
        pdf_obj *looks = pdf_dict_getp(ctx, pdf_annot_obj(ctx, field), "AP/N");
        if (pdf_is_dict(ctx, own) && pdf_is_stream(ctx, looks) && pdf_is_local_object(ctx, pdf, looks))
            pdf_dict_put_drop(ctx, pdf_dict_put_dict(ctx, own, PDF_NAME(AP), 1), PDF_NAME(N),
                pdf_graft_mapped_object(ctx, map, looks));
    }
    fz_always(ctx)
    {
        pdf_annot_pop_local_xref(ctx, field);
        pdf_drop_obj(ctx, own);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void keepPage(fz_context *ctx, pdf_document *pdf, int number, pdf_document *copy)
{
    fz_page *page = kw_pdf_load_filled_page(ctx, &pdf->super, number);
    pdf_graft_map *map = nullptr; // one a page: the next one's looks take the numbers of these
    fz_var(map);
    fz_try(ctx)
    {
        map = pdf_new_graft_map(ctx, copy);
        pdf_annot *field = pdf_first_widget(ctx, pdf_page_from_fz_page(ctx, page));
        for (; field; field = pdf_next_widget(ctx, field))
            if (pdf_widget_type(ctx, field) != PDF_WIDGET_TYPE_SIGNATURE)
                keepLooks(ctx, field, map, copy);
    }
    fz_always(ctx)
    {
        pdf_drop_graft_map(ctx, map);
        fz_drop_page(ctx, page);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void kw_pdf_keep_looks(fz_context *ctx, pdf_document *pdf, pdf_document *copy)
{
    pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, copy), "Root/AcroForm");
    if (!pdf_to_bool(ctx, pdf_dict_gets(ctx, form, "NeedAppearances")))
        return;
    for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i)
        keepPage(ctx, pdf, i, copy);
    // Comes last: when a page raises, the wish stays in the form.
    pdf_dict_dels(ctx, form, "NeedAppearances");
}
