// With every page that is loaded MuPDF looks at all comments and fields of all open pages, twice, for those
// that lack their looks: thousands of open pages take a time that grows with the square of their number. Here
// it looks at the one page alone. Can go once MuPDF does.
//
// It also looks up where each link leads, which takes as long as reading half of the page's text. Here that
// waits until somebody asks for the links. And links to pages that are gone would lead to the first one. Can
// go once MuPDF waits, too, and leaves those out.
#include "engine/mupdf/open_pages.h"
#include "engine/mupdf/redirect.h"

extern "C" {
void __real_pdf_load_annots(fz_context *ctx, pdf_page *page, pdf_obj *annots);
void __wrap_pdf_load_annots(fz_context *ctx, pdf_page *page, pdf_obj *annots);
fz_link *__real_pdf_load_link_annots(
    fz_context *ctx, pdf_document *pdf, pdf_page *page, pdf_obj *annots, int number, fz_matrix matrix);
fz_link *__wrap_pdf_load_link_annots(
    fz_context *ctx, pdf_document *pdf, pdf_page *page, pdf_obj *annots, int number, fz_matrix matrix);
}
KW_REDIRECT(fz_process_opened_pages);
KW_REDIRECT(pdf_lookup_page_number);

static thread_local pdf_page *lookedAt = nullptr;

template <class Steps> static void lookAtOne(fz_context *ctx, pdf_page *page, const Steps &steps)
{
    pdf_page *const before = lookedAt;
    lookedAt = page;
    fz_try(ctx) steps();
    fz_always(ctx) lookedAt = before;
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_renew_looks(fz_context *ctx, pdf_page *page)
{
    pdf_annot *const field = pdf_first_widget(ctx, page), *any = field ? field : pdf_first_annot(ctx, page);
    if (!any)
        return;
    lookAtOne(ctx, page, [&] {
        page->doc->resynth_required = 1;
        pdf_update_annot(ctx, any); // and all others
    });
}

void kw_pdf_set_looks_aside(fz_context *ctx, pdf_document *pdf, pdf_xref **aside)
{
    if (*aside || !pdf->local_xref || pdf->local_xref_nesting > 0)
        return;
    pdf_purge_local_font_resources(ctx, pdf);
    pdf_purge_locals_from_store(ctx, pdf);
    *aside = pdf->local_xref;
    pdf->local_xref = nullptr;
    pdf->resynth_required = 1;
}

void kw_pdf_drop_looks(fz_context *ctx, pdf_xref **aside)
{
    pdf_drop_local_xref(ctx, *aside);
    *aside = nullptr;
}

static thread_local bool readsLinks = false;

int __wrap_pdf_lookup_page_number(fz_context *ctx, pdf_document *pdf, pdf_obj *page)
{
    const int number = __real_pdf_lookup_page_number(ctx, pdf, page);
    if (number < 0 && readsLinks)
        fz_throw(ctx, FZ_ERROR_GENERIC, "the page is gone");
    return number;
}

fz_link *kw_pdf_load_links(fz_context *ctx, pdf_page *page)
{
    fz_link *links = nullptr;
    fz_matrix shown;
    fz_var(links);
    pdf_page_transform(ctx, page, nullptr, &shown);
    pdf_load_page_tree(ctx, page->doc); // a table of contents leads to all pages
    // Its own number: looking it up would ask the page for its parent, which damaged files name wrongly.
    readsLinks = true;
    fz_try(ctx) links = __real_pdf_load_link_annots(
        ctx, page->doc, page, pdf_dict_get(ctx, page->obj, PDF_NAME(Annots)), page->super.number, shown);
    fz_always(ctx) readsLinks = false;
    fz_catch(ctx) fz_rethrow(ctx);
    return links;
}

fz_link *__wrap_pdf_load_link_annots(fz_context *, pdf_document *, pdf_page *, pdf_obj *, int, fz_matrix)
{
    return nullptr;
}

// MuPDF keeps the looks that it makes apart from the file's objects. A comment that has no number, but stands in
// the list of its page, would name them there, and show what gets their numbers later. Signed files stay as
// they are.
static void makeObjects(fz_context *ctx, pdf_document *pdf, pdf_obj *annots)
{
    const bool isSigned = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/SigFlags");
    for (int i = 0; i < pdf_array_len(ctx, annots) && !isSigned && pdf->local_xref_nesting == 0; ++i) {
        pdf_obj *const annot = pdf_array_get(ctx, annots, i);
        if (!pdf_is_indirect(ctx, annot) && pdf_is_dict(ctx, annot) && !pdf_dict_get(ctx, annot, PDF_NAME(AP))
            && pdf_dict_get(ctx, annot, PDF_NAME(Subtype)) != PDF_NAME(Link))
            pdf_array_put_drop(ctx, annots, i, pdf_add_object(ctx, pdf, annot));
    }
}

void __wrap_pdf_load_annots(fz_context *ctx, pdf_page *page, pdf_obj *annots)
{
    makeObjects(ctx, page->doc, annots);
    lookAtOne(ctx, page, [&] { __real_pdf_load_annots(ctx, page, annots); });
}

void *__wrap_fz_process_opened_pages(
    fz_context *ctx, fz_document *doc, fz_process_opened_page_fn *process, void *state)
{
    if (!lookedAt || &lookedAt->doc->super != doc)
        return __real_fz_process_opened_pages(ctx, doc, process, state);
    const bool isLoaded = lookedAt->super.prev; // else MuPDF looks at it besides
    return isLoaded ? process(ctx, &lookedAt->super, state) : nullptr;
}
