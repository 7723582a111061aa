// The links of a PDF page, as the same actions that the objects of a package have.
#ifndef ENGINE_PDF_LINKS_H
#define ENGINE_PDF_LINKS_H

#include "engine/records/action.h"

// A new chain; a destination's page_id is the page's number from 1.
ofd_action *pdf_link_actions(fz_context *ctx, fz_document *doc, fz_page *page);

#endif
