// Inserting, deleting, copying and moving pages of the active body. Numbers count from 1. Each answers 0 or
// an error code; after an error the document is as before. A loaded page stays that page throughout; once it
// is deleted its number is 0.
#ifndef ENGINE_OFD_EDIT_PAGE_OPS_H
#define ENGINE_OFD_EDIT_PAGE_OPS_H

#include "engine/ofd/document.h"

int ofd_insert_empty_page(fz_context *ctx, ofd_document *doc, int position, const ofd_box &physical_box);
int ofd_delete_page(fz_context *ctx, ofd_document *doc, int number);
int ofd_copy_page_to(fz_context *ctx, ofd_document *doc, int source, int position);
int ofd_move_page_to(fz_context *ctx, ofd_document *doc, int from, int to);

#endif
