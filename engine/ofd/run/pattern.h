// Patterns: a cell of page content, repeated.
#ifndef ENGINE_OFD_RUN_PATTERN_H
#define ENGINE_OFD_RUN_PATTERN_H

#include "engine/ofd/run/context.h"

// Fills the current clip, which lies in area (device units), with the cells of the Pattern element.
void ofd_run_pattern(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    ofd_xml *element, float alpha, fz_rect area);

#endif
