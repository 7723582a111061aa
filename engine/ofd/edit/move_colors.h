#ifndef ENGINE_OFD_EDIT_MOVE_COLORS_H
#define ENGINE_OFD_EDIT_MOVE_COLORS_H

#include "engine/ofd/package.h"

// Shadings and patterns lie in the space of the object's boundary, whatever its matrix: who changes that
// takes them along.
void ofd_move_colors(fz_context *ctx, ofd_xml *object, fz_matrix by);

#endif
