// Outlines written as AbbreviatedData: "M 0 0 L 10 0 ... C".
#ifndef ENGINE_OFD_RUN_PATH_DATA_H
#define ENGINE_OFD_RUN_PATH_DATA_H

#include "engine/fitz/mupdf.h"

// A new path in the data's own units. In clip paths a cubic curve without all its numbers is skipped;
// elsewhere it becomes a quadratic curve or a line. fill_rule may be null.
fz_path *ofd_parse_abbreviated_data(fz_context *ctx, const char *data, bool clip, int *fill_rule);
// An elliptical arc from the current point, as in SVG; rotation in degrees.
void ofd_path_arc(fz_context *ctx, fz_path *path, float rx, float ry, float rotation, bool large_arc,
    bool sweep, float x, float y);

struct ofd_ellipse {
    float rx, ry, rotation; // degrees
};
// An ellipse stays one wherever a matrix takes it, with other axes.
ofd_ellipse ofd_transform_ellipse(const ofd_ellipse &ellipse, const fz_matrix &map);

// Whether the point lies within the tolerance of the outline.
bool ofd_path_hit_test(fz_context *ctx, fz_point point, float tolerance, const char *data);
// Rewrites the data as a new text (fz_malloc). Forward, each pair goes through the matrix (null: none), is
// moved by dx, dy and scaled; backward undoes that.
char *path_transform(fz_context *ctx, const char *data, const fz_matrix *matrix, float dx, float dy,
    float scale, bool forward);

#endif
