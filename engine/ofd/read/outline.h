// The outline and the bookmarks of a document: trees of entries that lead to places in it.
#ifndef ENGINE_OFD_READ_OUTLINE_H
#define ENGINE_OFD_READ_OUTLINE_H

#include "engine/ofd/read/actions.h"

// One entry. A PDF document's entry has an object, a package's an element; a bookmark has neither and is
// found by its title.
struct kwpw_outline {
    std::string title;
    ofd_dest dest; // of a package: its page is an ID, so it stays right when pages move
    bool open = true;
    kwpw_outline *parent = nullptr, *prev = nullptr, *next = nullptr, *down = nullptr;
    ofd_xml *element = nullptr;    // in the cached Document.xml
    ofd_action *actions = nullptr; // on a click
    pdf_obj *object = nullptr;
};

// Trees are held by their first entry, in a place that follows when another becomes the first.
kwpw_outline *ofd_last_outline(kwpw_outline *first);
// Behind prev, or as the first one below parent (null: at the top).
void ofd_link_outline(kwpw_outline **first, kwpw_outline *parent, kwpw_outline *prev, kwpw_outline *item);
void ofd_remove_outline(fz_context *ctx, kwpw_outline **first, kwpw_outline *item); // frees its subtree, too
void ofd_drop_outline(fz_context *ctx, kwpw_outline *first);                        // with all that follow

// The active body's; they are read from Document.xml when first asked for and belong to the body.
kwpw_outline **ofd_load_outline(fz_context *ctx, ofd_document *doc);
kwpw_outline **ofd_get_bookmarks(fz_context *ctx, ofd_document *doc);
// The outline as MuPDF's functions know it: the callback of fz_document.
fz_outline *ofd_load_outline_copy(fz_context *ctx, fz_document *doc);

#endif
