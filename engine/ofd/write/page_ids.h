#ifndef ENGINE_OFD_WRITE_PAGE_IDS_H
#define ENGINE_OFD_WRITE_PAGE_IDS_H

#include "engine/ofd/package.h"

// Where several pages share an ID, all but the first get their own, unless a seal covers the list of pages:
// else what is put onto one of them shows on the others, too.
void ofd_part_page_ids(fz_context *ctx, ofd_document *doc);

#endif
