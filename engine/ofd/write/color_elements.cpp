/*
 * Turns colours into XML below a page object: a plain one into a single element with a Value, a
 * shading into an AxialShd with one Segment for each stop. Both go through addElement, which
 * raises an error when an element cannot be made, so the writers use its result without a test.
 */
#include "engine/ofd/write/color_elements.h"

#include "engine/ofd/run/color.h"

#include <cstdio>
#include <cstring>

static ofd_xml *addElement(fz_context *ctx, ofd_xml *parent, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = kw_xml_append_child(ctx, parent, name, attributes);
    if (!element)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "point %s is null", name);
    return element;
}

// A format with one placeholder ignores b, which is why single numbers can go this way, too.
static void setText(
    fz_context *ctx, ofd_xml *element, const char *name, const char *format, double a, double b = 0)
{
    char text[64];
    snprintf(text, sizeof text, format, a, b);
    kw_xml_set_attribute(ctx, element, name, text);
}

static const char *colorName(bool stroke) { return stroke ? "StrokeColor" : "FillColor"; }

void ofd_write_color(fz_context *ctx, ofd_xml *parent, const char *color, bool stroke, int alpha)
{
    float v[4] = { 0, 0, 0, 0 };
    // Values missing from the text stay 0. "255 200 10 0" with alpha -1 gives Value "200 10 0" and
    // no Alpha, since 255 is left out; with alpha 128 the first number is ignored and Alpha is
    // "128".
    ofd_parse_color_values(color, v, 4);
    if (alpha < 0)
        alpha = int(v[0]);
    char value[64];
    snprintf(value, sizeof value, "%d %d %d", int(v[1]), int(v[2]), int(v[3]));
    ofd_xml *element = addElement(ctx, parent, colorName(stroke), kw_xml_new_attribute(ctx, "Value", value));
    if (alpha != 255)
        setText(ctx, element, "Alpha", "%.0f", alpha);
}

void ofd_write_axial_shading(fz_context *ctx, ofd_xml *parent, const ofd_axial_shading *shading, bool stroke)
{
    ofd_xml *color = addElement(ctx, parent, colorName(stroke), nullptr);
    ofd_xml *axis = addElement(ctx, color, "AxialShd", nullptr);
    setText(ctx, axis, "StartPoint", "%.2f %.2f", shading->start.x, shading->start.y);
    setText(ctx, axis, "EndPoint", "%.2f %.2f", shading->end.x, shading->end.y);
    if (shading->extend > 0)
        setText(ctx, axis, "Extend", "%.0f", shading->extend);
    if (shading->map_type && strcmp(shading->map_type, "Direct")) {
        kw_xml_set_attribute(ctx, axis, "MapType", shading->map_type);
        setText(ctx, axis, "MapUnit", "%f", shading->period);
    }
    for (int i = 0; i < shading->count; ++i) {
        const float *v = shading->stops[i].color;
        char value[64];
        // With three components the format leaves the fourth value unread. Two decimals are kept,
        // so a position of 0.333 becomes "0.33".
        snprintf(value, sizeof value, shading->components == 4 ? "%.2f %.2f %.2f %.2f" : "%.2f %.2f %.2f",
            double(v[0]), double(v[1]), double(v[2]), double(v[3]));
        ofd_xml *segment = addElement(ctx, axis, "Segment", nullptr);
        setText(ctx, segment, "Position", "%.2f", shading->stops[i].position);
        addElement(ctx, segment, "Color", kw_xml_new_attribute(ctx, "Value", value));
    }
}
