// Inserting, deleting, copying and moving pages of the active body. Numbers count from 1. Each answers 0 or
// an error code; after an error the document is as before. A loaded page stays that page throughout; once it
// is deleted its number is 0.
#ifndef ENGINE_OFD_EDIT_PAGE_OPS_H
#define ENGINE_OFD_EDIT_PAGE_OPS_H

#include "engine/ofd/package.h"

int ofd_insert_empty_page(fz_context *ctx, ofd_document *doc, int position, const ofd_box &physical_box);
int ofd_delete_page(fz_context *ctx, ofd_document *doc, int number);
int ofd_copy_page_to(fz_context *ctx, ofd_document *doc, int source, int position);
int ofd_move_page_to(fz_context *ctx, ofd_document *doc, int from, int to);

// Adds a page whose Content.xml and annotation file (or null) the caller has built; takes both trees over. A
// position past the end appends.
int ofd_add_page(fz_context *ctx, ofd_document *doc, ofd_xml *content, ofd_xml *annots, int id, int position);
// Gives a page without annotation file this one; takes the tree over.
int ofd_add_page_annots(fz_context *ctx, ofd_document *doc, int number, ofd_xml *annots);
// A seal's annotation belongs to the page that was signed, and to no copy of it.
void ofd_remove_seal_annots(fz_context *ctx, ofd_xml *annots);

#endif
