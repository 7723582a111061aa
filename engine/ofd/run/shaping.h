// Scripts whose letters change with their neighbours, are put above each other, or are read from the right.
#ifndef ENGINE_OFD_RUN_SHAPING_H
#define ENGINE_OFD_RUN_SHAPING_H

#include "engine/ofd/run/text.h"

// Where the document names characters alone, their font says how they join and which way they run. Each glyph
// has its font already; those that were shaped get their places, too.
void ofd_shape_letters(fz_context *ctx, ofd_text_layout *layout);

#endif
