// Writes the boxes of pages and how they are turned.
#ifndef ENGINE_OFD_WRITE_PAGE_AREA_H
#define ENGINE_OFD_WRITE_PAGE_AREA_H

#include "engine/ofd/package.h"

// The Area element of a page's root. A new one gets the PhysicalBox, without which it would be invalid.
ofd_xml *ofd_ensure_page_area(fz_context *ctx, ofd_xml *page, const ofd_box &physical);
// Writes the box into the page's Area, or with a number of 0 or less into the document's PageArea.
int ofd_write_page_area(fz_context *ctx, ofd_document *doc, int kind, int number, const ofd_box &box);
// 0 also for a page that does not exist.
int ofd_set_page_rotation(fz_context *ctx, ofd_document *doc, int number, float degrees);

#endif
