// Colour elements (FillColor, StrokeColor, Color): a plain colour, a pattern or a shading.
#ifndef ENGINE_OFD_RUN_COLOR_H
#define ENGINE_OFD_RUN_COLOR_H

#include "engine/ofd/package.h"

enum ofd_color_kind { COLOR_UNSET = 0, COLOR_PLAIN = 1, COLOR_PATTERN = 2, COLOR_SHADING = 3 };

// A plain value: copying it copies the colour, nothing is to be freed.
struct ofd_color {
    int kind = COLOR_UNSET;
    int alpha = 255;
    float value[4] = { 0, 0, 0, 0 };     // 0 to 1, in colorspace
    fz_colorspace *colorspace = nullptr; // device gray or RGB; the context's own
    ofd_xml *element = nullptr;          // the Pattern or the shading; belongs to its package part
};

ofd_color ofd_black(fz_context *ctx);
// Reads a colour element; replaces what color held.
void ofd_parse_color(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, ofd_color *color);

// The numbers of a Value, as written: decimal, or two hexadecimal digits each after "#". Answers their count.
int ofd_parse_color_values(const char *text, float *values, int count);
// Divides by the largest value of that many bits; one value out of range makes the colour black.
void ofd_normalize_color(float *values, int count, int bits);

#endif
