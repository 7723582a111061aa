// Shadings (AxialShd, RadialShd, GouraudShd, LaGouraudShd).
#ifndef ENGINE_OFD_RUN_SHADING_H
#define ENGINE_OFD_RUN_SHADING_H

#include "engine/ofd/run/context.h"

// Fills the current clip, which lies in area (device units), with the shading. Its points are millimetres
// from the corner of the object's Boundary; the object's own CTM does not move them.
void ofd_run_shading(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    ofd_xml *element, float alpha, fz_rect area);

#endif
