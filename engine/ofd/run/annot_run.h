// Drawing annotations.
#ifndef ENGINE_OFD_RUN_ANNOT_RUN_H
#define ENGINE_OFD_RUN_ANNOT_RUN_H

#include "engine/ofd/read/annots.h"

// Whether it is drawn for that use ("View", "Print"); parts as in page_run.h.
bool ofd_annot_is_shown(const ofd_annot *annot, const char *usage, int parts);
// Draws it into the page that run draws.
void ofd_run_annot(fz_context *ctx, ofd_annot *annot, ofd_run_context *run);

#endif
