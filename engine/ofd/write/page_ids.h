#ifndef ENGINE_OFD_WRITE_PAGE_IDS_H
#define ENGINE_OFD_WRITE_PAGE_IDS_H

#include "engine/ofd/package.h"

// What is put onto one page must not show on others, for which somebody has named the same ID or the same
// file: all but the first get their own, unless a seal covers what names them.
void ofd_part_pages(fz_context *ctx, ofd_document *doc);
// The page's content, which is going to be changed on this page alone; the caller drops it.
ofd_entry *ofd_change_page_content(fz_context *ctx, ofd_document *doc, fixpage *fix);
// The layer above all others of a page's tree, made where there is none.
ofd_xml *ofd_top_layer(fz_context *ctx, ofd_document *doc, ofd_xml *page);

#endif
