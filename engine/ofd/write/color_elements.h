// Writes the colours of page objects: FillColor and StrokeColor.
#ifndef ENGINE_OFD_WRITE_COLOR_ELEMENTS_H
#define ENGINE_OFD_WRITE_COLOR_ELEMENTS_H

#include "engine/ofd/package.h"

// Adds a plain colour. color is a text of alpha, red, green and blue; a negative alpha takes the first of
// them.
void ofd_write_color(fz_context *ctx, ofd_xml *parent, const char *color, bool stroke, int alpha);

struct ofd_axial_stop {
    double position; // 0 to 1
    float color[4];  // red, green and blue, or the four of CMYK, 0 to 255
};

struct ofd_axial_shading {
    fz_point start, end;  // millimetres from the corner of the object's Boundary
    int extend;           // 0 none, 1 at the start, 2 at the end, 3 both
    const char *map_type; // "Direct", "Repeat", "Reflect"
    double period;        // of the last two
    int components;       // 3 or 4
    int count;
    const ofd_axial_stop *stops;
};

// Adds a colour that runs along an axis.
void ofd_write_axial_shading(fz_context *ctx, ofd_xml *parent, const ofd_axial_shading *shading, bool stroke);

#endif
