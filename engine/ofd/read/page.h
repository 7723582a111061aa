// Pages: from a descriptor to a loaded page.
#ifndef ENGINE_OFD_READ_PAGE_H
#define ENGINE_OFD_READ_PAGE_H

#include "engine/ofd/package.h"

// The page at that place (from 0) with a new reference, or null past the last page. While it is loaded,
// loading it again gives the same page. Raises when its content is no page, or has not arrived yet.
ofd_page *ofd_load_page(fz_context *ctx, ofd_document *doc, int index);
// Reads what a descriptor says of a page's boxes and rotation, once. Never raises for a missing Content.xml.
void ofd_complete_page(fz_context *ctx, ofd_document *doc, fixpage *fix);
// After a change of its content from outside: reads the boxes again and has a loaded page drawn anew.
void ofd_refresh_page(fz_context *ctx, ofd_document *doc, fixpage *fix);
// The page's Content.xml; the caller drops the entry. Null when missing.
ofd_entry *ofd_read_page_content(fz_context *ctx, ofd_page *page);
// The tree of a page up to its drawn content, which is nearly all of it. Null when the wanted element may
// stand behind that, and when the head cannot be told from the rest.
ofd_xml *ofd_parse_page_head(fz_context *ctx, const unsigned char *data, size_t size, const char *wanted);
void ofd_drop_fixpage(fixpage *fix);
// Other programs name a page's file in several ways: puts the descriptor's path right when nothing lies
// there.
void ofd_locate_page(fz_context *ctx, ofd_document *doc, fixpage *fix);
bool ofd_is_page_missing(fz_context *ctx, ofd_document *doc, fixpage *fix); // not when a password hides it

fixpage *ofd_find_page(ofd_document *doc, int number);  // from 1; null when there is none
int ofd_page_number_from_id(ofd_document *doc, int id); // 0 when none
int ofd_page_id_from_number(ofd_document *doc, int number);

// Whether nothing of the page's own content is to be seen: not on paper, nor in what is made of the page.
inline bool ofd_is_body_hidden(const ofd_page *page)
{
    return page->fix->body_hidden && !(page->doc->run_flags & RUN_HIDDEN);
}

fz_rect ofd_bound_page(fz_context *ctx, fz_page *page);
int ofd_reload_page_paths(fz_context *ctx, ofd_page *page); // resource files, annotation file and annotations

// Drawing (run/). Both are the callbacks of fz_page.
void ofd_run_page_contents(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie);
void ofd_run_page_annots(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie);
// The seals, which lie above all else.
void ofd_run_page_widgets(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie);
// Null for pages of other documents.
inline ofd_page *ofd_page_from_fz_page(fz_page *page)
{
    return page->run_page_contents == ofd_run_page_contents ? reinterpret_cast<ofd_page *>(page) : nullptr;
}
inline const ofd_page *ofd_page_from_fz_page(const fz_page *page)
{
    return ofd_page_from_fz_page(const_cast<fz_page *>(page));
}
// Fills and frees page->annots from page->annotation_path.
void ofd_load_page_annots(fz_context *ctx, ofd_page *page);
void ofd_drop_page_annots(fz_context *ctx, ofd_page *page);

#endif
