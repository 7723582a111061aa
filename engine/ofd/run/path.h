// PathObject elements.
#ifndef ENGINE_OFD_RUN_PATH_H
#define ENGINE_OFD_RUN_PATH_H

#include "engine/ofd/run/context.h"

// Draws the object with the current state.
void ofd_run_path_object(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element);
// What a PathObject covers, in the millimetres of the space that holds it.
fz_rect ofd_path_object_bbox(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element);

bool ofd_is_even_odd(ofd_xml *element);
// A path's stroke is drawn unless the attribute says otherwise, a text's only when it says so.
bool ofd_is_stroked(ofd_xml *element, bool fallback);

#endif
