// Pages that share an ID: what is put onto one of them would show on the others, too.
#ifndef ENGINE_OFD_WRITE_PAGE_IDS_H
#define ENGINE_OFD_WRITE_PAGE_IDS_H

#include "engine/ofd/package.h"

// Gives all but the first of them their own, unless a seal covers the list of pages.
void ofd_part_page_ids(fz_context *ctx, ofd_document *doc);

#endif
