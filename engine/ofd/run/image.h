// ImageObject elements, and videos and 3D models, which show as pictures.
#ifndef ENGINE_OFD_RUN_IMAGE_H
#define ENGINE_OFD_RUN_IMAGE_H

#include "engine/ofd/run/context.h"

void ofd_parse_image(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element);
// The object's picture with its mask, or null; the caller drops it. run may be null outside a drawing.
// Raises only when the part has not arrived yet.
fz_image *ofd_load_image(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element);

#endif
