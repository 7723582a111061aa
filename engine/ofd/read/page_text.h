// The characters of an OFD page.
#ifndef ENGINE_OFD_READ_PAGE_TEXT_H
#define ENGINE_OFD_READ_PAGE_TEXT_H

#include "engine/ofd/package.h"
#include "engine/records/text.h"

// A new record. Raises when the page cannot be read; a text object that cannot be read is left out.
kwpw_text *ofd_page_read_text(fz_context *ctx, ofd_page *page);

#endif
