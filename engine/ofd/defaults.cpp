// What a document does while no file defines it. Weak, so that the real function wins at link time.

#include "engine/ofd/read/integrity.h"
#include "engine/ofd/read/page.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"
#define WEAK __attribute__((weak)) void

WEAK ofd_drop_signatures(fz_context *ctx, ofd_document *doc) { }
WEAK ofd_drop_resources(fz_context *ctx, ofd_document *doc) { }
WEAK ofd_drop_history(fz_context *ctx, ofd_document *doc) { }
WEAK ofd_drop_page_actions(fz_context *ctx, ofd_page *page) { }
WEAK ofd_drop_page_objects(fz_context *ctx, ofd_page *page) { }
WEAK ofd_parse_signatures_xml(fz_context *ctx, ofd_document *doc, const char *path) { }
WEAK ofd_run_page_contents(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie)
{
}
WEAK ofd_run_page_annots(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie) { }
WEAK ofd_load_page_annots(fz_context *ctx, ofd_page *page) { }
WEAK ofd_drop_page_annots(fz_context *ctx, ofd_page *page) { }

#define WEAK_ANSWER(type) __attribute__((weak)) type

WEAK_ANSWER(int)
ofd_sign_part(fz_context *ctx, ofd_document *doc, const ofd_sign_interface *provider, const char *cert_id,
    int cert_id_length, ofd_entry *entry, const char *signed_value_path)
{
    return OFD_ERROR_GENERIC;
}
WEAK_ANSWER(int)
ofd_verify_signed_value_35275(fz_context *ctx, ofd_document *doc, const ofd_sign_interface *provider,
    ofd_entry *entry, const char *method, int method_length, int online)
{
    return OFD_ERROR_GENERIC;
}
