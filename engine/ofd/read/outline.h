// The outline and the bookmarks of a package.
#ifndef ENGINE_OFD_READ_OUTLINE_H
#define ENGINE_OFD_READ_OUTLINE_H

#include "engine/ofd/read/actions.h"
#include "engine/records/outline.h"

// The active body's; they are read from Document.xml when first asked for and belong to the body.
kwpw_outline **ofd_load_outline(fz_context *ctx, ofd_document *doc);
kwpw_outline **ofd_get_bookmarks(fz_context *ctx, ofd_document *doc);
// The bookmark's element in Document.xml; others may have the same name.
ofd_xml *ofd_find_bookmark_element(ofd_xml *document, const kwpw_outline *mark);
// A target may name a bookmark, which has the place.
const ofd_dest *ofd_place_of(fz_context *ctx, ofd_document *doc, const ofd_dest &dest);
// Places are written in the coordinates of their page, which may be turned or cropped. Answers where a place
// stands on the page as it is shown; only what is shown as a rectangle has a right and a lower edge there.
fz_rect ofd_shown_place(fz_context *ctx, ofd_document *doc, const ofd_dest *dest);
fz_point ofd_place_on_page(fz_context *ctx, ofd_document *doc, int page_id, fz_point shown); // and back
// The outline as MuPDF's functions know it: the callback of fz_document.
fz_outline *ofd_load_outline_copy(fz_context *ctx, fz_document *doc);

#endif
