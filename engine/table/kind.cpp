/*
 * Chooses the record of functions that serves a document, and holds the functions for pages that
 * MuPDF merely shows. kwpw_find_kind sets doc->kind, through which the others here and the
 * templates of kind.h then reach the document. The functions for shown pages are the defaults of
 * kwpw_kind, so a record that names no others gets these.
 */
#include "engine/table/kind.h"

#include "engine/pdf/fields.h"
#include "engine/table/print_job.h"

#include <algorithm>

// What MuPDF can only show, and what still lacks its password.
const kwpw_kind kwpw_shown_kind = {};

static const kwpw_kind *const kinds[] = { &kwpw_ofd_kind, &kwpw_pdf_kind };

// `take` also prepares the handle, so the search stops at the first kind that accepts; later ones
// are not asked.
void kwpw_find_kind(kwpw_document *doc)
{
    const auto found = std::find_if(
        std::begin(kinds), std::end(kinds), [doc](const kwpw_kind *kind) { return kind->take(doc); });
    doc->kind = found == std::end(kinds) ? &kwpw_shown_kind : *found;
}

kw_source kwpw_source(kwpw_document *doc)
{
    const kwpw_rights rights = kwpw_has(doc, &kwpw_kind::rights) ? doc->kind->rights(doc) : kwpw_rights();
    struct kw_source source = { doc->doc, doc->kind->load_page, doc->kind->get_attachment,
        doc->kind->read_attachment, !rights.edit, !rights.annot, !rights.printable, {}, {} };
    // `rights` ends with this function, so the dates are copied, cut to the size of the field if
    // need be.
    snprintf(source.start_date, sizeof source.start_date, "%s", rights.start_date.c_str());
    snprintf(source.end_date, sizeof source.end_date, "%s", rights.end_date.c_str());
    return source;
}

bool kwpw_is_locked(kwpw_document *doc)
{
    // The answer for what is no package. A picture is not editable either, but needs no password
    // and so does not wait.
    const bool waits = !kwpw_is_editable(doc) && doc->needs_password;
    return kwpw_ask(doc, __func__, waits, [](const ofd_document *ofd) {
        return ofd->encryption_state != KWPW_UNPROTECTED && !ofd->encryption;
    });
}

fz_page *kwpw_shown_page(fz_context *ctx, fz_document *doc, int page)
{
    return kw_pdf_load_filled_page(ctx, doc, page - 1);
}

// Of 5 pages, 5 gives 4, 0 gives 0 and 6 raises. The test for no pages catches page 0 of an empty
// document.
int kwpw_page_index(fz_context *ctx, kwpw_document *doc, int page)
{
    const int count = fz_count_pages(ctx, doc->doc);
    if (page > count || count == 0)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "there is no page %d", page);
    return std::max(page, 1) - 1;
}

// The kind of box makes no difference here. Points become millimetres: a width of 595 gives about
// 210.
fz_rect kwpw_shown_page_box(fz_context *ctx, kwpw_document *doc, int page, int)
{
    fz_page *loaded = fz_load_page(ctx, doc->doc, kwpw_page_index(ctx, doc, page));
    fz_rect bounds;
    fz_try(ctx) bounds = fz_bound_page(ctx, loaded);
    fz_always(ctx) fz_drop_page(ctx, loaded);
    fz_catch(ctx) fz_rethrow(ctx);
    return fz_transform_rect(bounds, fz_scale(25.4f / 72, 25.4f / 72));
}

// Nothing is cut, so both boxes are the same; asking the record respects a kind with its own
// page_box.
int kwpw_shown_crop(fz_context *ctx, kwpw_document *doc, int page, kwpw_crop *crop)
{
    crop->whole = crop->shown = doc->kind->page_box(ctx, doc, page, BOX_PHYSICAL);
    crop->turns = 0;
    return 0;
}

// Annotations run second, to lie on top of the content.
void kwpw_print_shown_page(
    fz_context *ctx, const print_job *job, fz_device *device, unsigned flags, fz_cookie *cookie)
{
    if (flags & PRINT_CONTENT)
        fz_run_page_contents(ctx, job->page, device, fz_identity, cookie);
    if (flags & PRINT_ANNOTS)
        fz_run_page_annots(ctx, job->page, device, fz_identity, cookie);
}
