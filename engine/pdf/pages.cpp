#include "engine/pdf/pages.h"

#include "engine/fitz/errors.h"

#include <algorithm>

namespace {

// MuPDF answers a page that is still open by its number, so the numbers must follow every change.
void makeRoom(pdf_document *pdf, int at)
{
    for (fz_page *page = pdf->super.open; page; page = page->next)
        page->number += page->number >= at;
}

void closeGap(pdf_document *pdf, int at)
{
    for (fz_page *page = pdf->super.open; page; page = page->next) {
        if (page->number == at)
            page->number = -1;
        else
            page->number -= page->number > at;
    }
}

bool belongsToForm(fz_context *ctx, pdf_obj *annot)
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Widget));
}

// Gives the page copies of the annotations. Those of one document go through an empty one, because MuPDF only
// copies between two.
void copyAnnotations(fz_context *ctx, pdf_document *pdf, pdf_graft_map *map, pdf_obj *page, pdf_obj *annots)
{
    pdf_obj *list = nullptr, *copy = nullptr, *grafted = nullptr;
    fz_var(list);
    fz_var(copy);
    fz_var(grafted);
    fz_try(ctx)
    {
        const int count = pdf_array_len(ctx, annots);
        list = pdf_new_array(ctx, pdf, count);
        for (int i = 0; i < count; ++i) {
            pdf_obj *annot = pdf_array_get(ctx, annots, i);
            if (!pdf_is_dict(ctx, annot) || belongsToForm(ctx, annot))
                continue;
            copy = pdf_copy_dict(ctx, annot);
            // These lead to other annotations and pages, and through them to the whole document.
            for (pdf_obj *key :
                { PDF_NAME(P), PDF_NAME(Parent), PDF_NAME(Popup), PDF_NAME(IRT), PDF_NAME(Dest) })
                pdf_dict_del(ctx, copy, key);
            if (pdf_dict_getp(ctx, copy, "A/D"))
                pdf_dict_del(ctx, copy, PDF_NAME(A));
            grafted = pdf_graft_mapped_object(ctx, map, copy);
            pdf_dict_put(ctx, grafted, PDF_NAME(P), page);
            pdf_array_push_drop(ctx, list, pdf_add_object(ctx, pdf, grafted));
            pdf_drop_obj(ctx, grafted);
            pdf_drop_obj(ctx, copy);
            grafted = copy = nullptr;
        }
        pdf_dict_put(ctx, page, PDF_NAME(Annots), list);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, grafted);
        pdf_drop_obj(ctx, copy);
        pdf_drop_obj(ctx, list);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void pdf_insert_empty_page(fz_context *ctx, pdf_document *pdf, int at, fz_rect box)
{
    pdf_obj *page = pdf_add_page(ctx, pdf, box, 0, nullptr, nullptr);
    fz_try(ctx) pdf_insert_page(ctx, pdf, at, page);
    fz_always(ctx) pdf_drop_obj(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
    makeRoom(pdf, at);
}

void pdf_remove_page(fz_context *ctx, pdf_document *pdf, int at)
{
    if (pdf_count_pages(ctx, pdf) == 1)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "the last page cannot be deleted");
    pdf_delete_page(ctx, pdf, at);
    closeGap(pdf, at);
}

void pdf_move_page(fz_context *ctx, pdf_document *pdf, int from, int to)
{
    pdf_obj *page = pdf_keep_obj(ctx, pdf_lookup_page_obj(ctx, pdf, from));
    fz_try(ctx)
    {
        pdf_flatten_inheritable_page_items(ctx, page); // its next parent gives other ones
        pdf_delete_page(ctx, pdf, from);
        pdf_insert_page(ctx, pdf, to, page);
    }
    fz_always(ctx) pdf_drop_obj(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);

    fz_page *moved = pdf->super.open;
    while (moved && moved->number != from)
        moved = moved->next;
    closeGap(pdf, from);
    makeRoom(pdf, to);
    if (moved)
        moved->number = to;
}

void pdf_copy_page(fz_context *ctx, pdf_document *pdf, int from, int to)
{
    pdf_document *between = nullptr;
    pdf_graft_map *out = nullptr, *back = nullptr;
    pdf_obj *copy = nullptr, *page = nullptr, *annots = nullptr;
    fz_var(between);
    fz_var(out);
    fz_var(back);
    fz_var(copy);
    fz_var(page);
    fz_var(annots);
    fz_try(ctx)
    {
        pdf_obj *source = pdf_lookup_page_obj(ctx, pdf, from);
        pdf_flatten_inheritable_page_items(ctx, source);
        copy = pdf_copy_dict(ctx, source);
        for (pdf_obj *key : { PDF_NAME(Annots), PDF_NAME(StructParents), PDF_NAME(Parent) })
            pdf_dict_del(ctx, copy, key);
        page = pdf_add_object(ctx, pdf, copy);
        if (pdf_dict_get(ctx, source, PDF_NAME(Annots))) {
            between = pdf_create_document(ctx);
            out = pdf_new_graft_map(ctx, between);
            back = pdf_new_graft_map(ctx, pdf);
            annots = pdf_new_dict(ctx, between, 1);
            copyAnnotations(ctx, between, out, annots, pdf_dict_get(ctx, source, PDF_NAME(Annots)));
            pdf_obj *list = pdf_dict_get(ctx, annots, PDF_NAME(Annots));
            copyAnnotations(ctx, pdf, back, page, list);
        }
        pdf_insert_page(ctx, pdf, to, page);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, annots);
        pdf_drop_obj(ctx, page);
        pdf_drop_obj(ctx, copy);
        pdf_drop_graft_map(ctx, back);
        pdf_drop_graft_map(ctx, out);
        pdf_drop_document(ctx, between);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    makeRoom(pdf, to);
}

void pdf_import_page(
    fz_context *ctx, pdf_document *pdf, pdf_graft_map *map, int to, pdf_document *source, int from)
{
    pdf_graft_mapped_page(ctx, map, to, source, from);
    makeRoom(pdf, to);
    pdf_obj *annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, source, from), PDF_NAME(Annots));
    if (annots)
        copyAnnotations(ctx, pdf, map, pdf_lookup_page_obj(ctx, pdf, to), annots);
}
