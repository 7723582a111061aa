// The graphic attributes that an object is drawn with: its own, over its draw parameter, over what it
// inherits.
#ifndef ENGINE_OFD_RUN_GRAPHIC_UNIT_H
#define ENGINE_OFD_RUN_GRAPHIC_UNIT_H

#include "engine/ofd/run/color.h"

struct ofd_draw_param {
    float line_width = 0.353f; // millimetres, as every length here
    fz_linejoin join = FZ_LINEJOIN_MITER;
    fz_linecap cap = FZ_LINECAP_BUTT;
    float miter_limit = 3.528f;
    float dash_offset = 0;
    const char *dash_pattern = nullptr; // belongs to the package part that it was read from
    ofd_color fill, stroke;             // kind COLOR_UNSET: none was given
};

// A plain value, like a colour.
struct ofd_graphic_unit {
    const char *name = nullptr;
    bool visible = true;
    int alpha = 255;
    ofd_draw_param param;
};

// Reads an object's attributes over what unit holds: start from the current state's unit.
void ofd_parse_graphic_unit(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, ofd_graphic_unit *unit);
// Reads a DrawParam element, with those it is relative to, or an object's own attributes.
void parse_draw_param(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, ofd_draw_param *param);

// The stroke of a path whose coordinates are millimetres; width replaces the draw parameter's. A null path is
// as small as letters are.
fz_stroke_state *ofd_new_stroke_state(
    fz_context *ctx, const ofd_draw_param *param, float width, const fz_path *path);
// Hairlines stay visible: the width with which a line of this width is drawn under the matrix. minimum is in
// device units.
float ofd_visible_width(float width, fz_matrix matrix, float minimum);

#endif
