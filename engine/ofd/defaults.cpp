// What a document does while no file defines it. Weak, so that the real function wins at link time.

#include "engine/ofd/read/page.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"
#define WEAK __attribute__((weak)) void

WEAK ofd_drop_resources(fz_context *ctx, ofd_document *doc) { }
WEAK ofd_drop_history(fz_context *ctx, ofd_document *doc) { }
WEAK ofd_drop_page_actions(fz_context *ctx, ofd_page *page) { }
WEAK ofd_run_page_contents(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie)
{
}
WEAK ofd_run_page_annots(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie) { }
WEAK ofd_load_page_annots(fz_context *ctx, ofd_page *page) { }
WEAK ofd_drop_page_annots(fz_context *ctx, ofd_page *page) { }
