// The links of pages, as the same actions that the objects of a package have, and where links and outline
// entries of a PDF document lead.
#ifndef ENGINE_PDF_LINKS_H
#define ENGINE_PDF_LINKS_H

#include "engine/records/action.h"

struct ofd_document;

// The links to pages, addresses and attachments, of any kind of document: a new chain. A destination's
// page_id is the page's number from 1.
ofd_action *kw_link_actions(fz_context *ctx, fz_document *doc, fz_page *page);
// Such a destination for a place that a package names: where it stands on the page as shown.
ofd_dest kw_shown_dest(fz_context *ctx, ofd_document *doc, const ofd_dest &dest);
// Adds areas of the page (from 0) that carry out such actions on a click.
void kw_pdf_add_links(fz_context *ctx, pdf_document *pdf, int page, const ofd_action *first);

// One such area, which the caller drops; its place, in points of the page as shown; and where it leads.
pdf_obj *kw_pdf_add_link(fz_context *ctx, pdf_document *pdf, pdf_obj *page);
void kw_pdf_place_link(fz_context *ctx, pdf_obj *page, pdf_obj *link, fz_rect area);
void kw_pdf_aim_link(fz_context *ctx, pdf_document *pdf, pdf_obj *link, const ofd_action *action);
// An area of the page (from 0) that opens an attached file: PDF has no links to those.
void kw_pdf_pin_file(fz_context *ctx, pdf_document *pdf, int page, fz_rect area, pdf_obj *file);

// The destination that a link annotation or an outline entry names; null when it leads out of the document.
pdf_obj *kw_pdf_held_dest(fz_context *ctx, pdf_obj *holder);
// The page object it names; null when there is none.
pdf_obj *kw_pdf_dest_page(fz_context *ctx, pdf_document *pdf, pdf_obj *dest);
// The place in points of the page as shown. Its page is -1 when the document has none such.
fz_link_dest kw_pdf_read_dest(fz_context *ctx, pdf_document *pdf, pdf_obj *dest);
// Has the holder lead there, whatever it led to before.
void kw_pdf_put_dest(fz_context *ctx, pdf_document *pdf, pdf_obj *holder, fz_link_dest place);

#endif
