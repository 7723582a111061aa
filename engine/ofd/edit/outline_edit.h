// Changing the outline and the bookmarks of a package, in Document.xml and in the trees of read/outline.h at
// once. Each answers 0 or an error code, after which both are as before. Places are in device units.
#ifndef ENGINE_OFD_EDIT_OUTLINE_EDIT_H
#define ENGINE_OFD_EDIT_OUTLINE_EDIT_H

#include "engine/ofd/read/outline.h"

// Puts a new element into an XML tree whose `top` holds the first level, at the same place that
// ofd_place_outline would give it.
ofd_xml *ofd_place_element(fz_context *ctx, ofd_xml *top, const kwpw_outline *item, ofd_outline_place place,
    const char *name, ofd_xml_attr *attributes);

// The Dest element of the destination, with what its type needs.
ofd_xml *ofd_write_dest(fz_context *ctx, const ofd_document *doc, ofd_xml *parent, const ofd_dest &dest);

// item is the entry that the place refers to; null for OUTLINE_AT_END.
int ofd_add_outline(fz_context *ctx, ofd_document *doc, const char *title, kwpw_outline *item,
    ofd_outline_place place, kwpw_outline **out);
int ofd_del_outline(fz_context *ctx, ofd_document *doc, kwpw_outline *item);
int ofd_move_outline_to(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, kwpw_outline *parent, kwpw_outline *next);
int ofd_rename_outline(fz_context *ctx, ofd_document *doc, kwpw_outline *item, const char *title);
// Nothing changes for an entry that does something else than going to a place.
int ofd_set_outline_dest(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, int page_id, float left, float top);

int ofd_add_bookmark(fz_context *ctx, ofd_document *doc, int page_id, float left, float top, const char *name,
    kwpw_outline **out);
int ofd_del_bookmark(fz_context *ctx, ofd_document *doc, kwpw_outline *item);
int ofd_rename_bookmark(fz_context *ctx, ofd_document *doc, kwpw_outline *item, const char *name);
int ofd_set_bookmark_dest(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, int page_id, float left, float top);

#endif
