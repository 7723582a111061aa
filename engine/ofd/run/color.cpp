/*
 * Turns a colour element into an ofd_color. It starts from opaque black, and a child element makes
 * it a pattern or a shading that is only remembered for later. Otherwise a colour space is chosen,
 * and the Value or a palette entry is brought to the range 0 to 1 and stored as gray or RGB. What
 * cannot be resolved leaves the black in place.
 */
#include "engine/ofd/run/color.h"

#include "engine/ofd/read/values.h"
#include "engine/ofd/run/resources.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

ofd_color ofd_black(fz_context *ctx)
{
    ofd_color color;
    color.kind = COLOR_PLAIN;
    color.colorspace = fz_device_rgb(ctx);
    return color;
}

int ofd_parse_color_values(const char *text, float *values, int count)
{
    int found = 0;
    const char *p = text ? text : "";
    const auto isHex = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f');
    };
    while (*p && found < count) {
        if (!isHex(*p) && *p != '.') {
            ++p;
            continue;
        }
        // Only digits right behind "#" are read in pairs: "#FF8000" gives 255, 128 and 0, and a
        // single digit left at the end counts by itself, so "#F" gives 15. In "#FF 80" the 80 is
        // decimal again.
        if (p > text && p[-1] == '#') {
            while (isHex(*p) && found < count) {
                const char digits[3] = { *p, isHex(p[1]) ? p[1] : '\0', '\0' };
                values[found++] = float(strtol(digits, nullptr, 16));
                p += digits[1] ? 2 : 1;
            }
        } else {
            values[found++] = ofd_parse_float(p, nullptr);
        }
        // Passes the number just read, and whatever is left of a run of digits when the array is
        // full.
        while (isHex(*p) || *p == '.')
            ++p;
    }
    return found;
}

void ofd_normalize_color(float *values, int count, int bits)
{
    // With 8 bits this is 255, so 128 becomes about 0.5.
    const float largest = float((1 << bits) - 1);
    bool valid = true;
    for (int i = 0; i < count; ++i) {
        valid = valid && values[i] >= 0 && values[i] <= largest;
        values[i] /= largest;
    }
    if (!valid) {
        // One bad value discards the others too. With four values black is the last one at full,
        // since all zeros would be white.
        std::fill(values, values + count, 0.0f);
        if (count == 4)
            values[3] = 1;
    }
}

// Nothing that draws knows a device's inks, so CMYK is turned into RGB at once.
static void setComponents(fz_context *ctx, ofd_color *color, const float *v, int components)
{
    if (components == 4) {
        // The black ink is added to each of the others: 0.2 and 0.5 make 0.7 of ink, which leaves
        // 0.3 of light.
        for (int i = 0; i < 3; ++i)
            color->value[i] = 1 - std::min(1.0f, v[i] + v[3]);
    } else {
        // Three values are copied even for gray, which uses the first, so v must hold at least
        // three.
        std::copy(v, v + 3, color->value);
    }
    color->colorspace = components == 1 ? fz_device_gray(ctx) : fz_device_rgb(ctx);
}

// What a colour with a wrong number of values means depends on where it stands.
static void mendComponents(
    ofd_xml *element, ofd_color *color, float *v, int given, const ofd_colorspace &space)
{
    ofd_xml *object = fz_xml_up(element);
    const bool fill = fz_xml_is_tag(element, "FillColor"), stroke = fz_xml_is_tag(element, "StrokeColor");
    const bool path = fz_xml_is_tag(object, "PathObject"), text = fz_xml_is_tag(object, "TextObject");
    // A wrong count hides the fill of a path and the stroke of a text: alpha 0 makes them fully
    // transparent.
    if ((fill && path) || (stroke && text)) {
        color->alpha = 0;
    } else if ((fill && text) || (stroke && path) || space.components >= given) {
        static const float richBlack[4] = { 75, 67, 68, 90 };
        for (int i = 0; i < 4; ++i)
            v[i] = space.components == 4 ? richBlack[i] / float((1 << space.bits) - 1) : 0;
    } else {
        // Too many values: the first ones stand and the surplus is cleared. Four values in a space
        // of three keep their first three.
        std::fill(v + space.components, v + 4, 0.0f);
    }
}

void ofd_parse_color(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, ofd_color *color)
{
    static const ofd_colorspace rgb;
    *color = ofd_black(ctx);
    // Set before the child is looked at, so it holds for patterns and shadings as well.
    color->alpha = std::clamp(ofd_int_attribute(element, "Alpha", 255), 0, 255);

    ofd_xml *child = fz_xml_down(element);
    // A text node has no tag and does not count as a child here. Any element other than a Pattern
    // is taken for a shading.
    if (child && fz_xml_tag(child)) {
        color->kind = fz_xml_is_tag(child, "Pattern") ? COLOR_PATTERN : COLOR_SHADING;
        color->element = child;
        return;
    }

    const char *id = fz_xml_att(element, "ColorSpace"), *index = fz_xml_att(element, "Index");
    const ofd_colorspace *space = nullptr;
    // A ColorSpace that is named but not found does not fall back to the document's default; it
    // ends at the built-in space below.
    if (id) {
        space = ofd_load_colorspace(ctx, doc, page, id);
    } else if (doc->default_colorspace >= 0) {
        char number[16];
        snprintf(number, sizeof number, "%d", doc->default_colorspace);
        space = ofd_load_colorspace(ctx, doc, page, number);
    }
    // An index into no palette is meant for whichever palette has it.
    if (!id && index && (!space || space->palette_size <= fz_atoi(index)))
        space = ofd_load_palette_colorspace(ctx, doc, fz_atoi(index));
    if (!space)
        space = &rgb;

    float v[4] = { 0, 0, 0, 0 };
    // Value goes before Index when both are there.
    if (const char *value = fz_xml_att(element, "Value")) {
        const int given = ofd_parse_color_values(value, v, 4);
        ofd_normalize_color(v, given, space->bits);
        if (given != space->components)
            mendComponents(element, color, v, given, *space);
        setComponents(ctx, color, v, space->components);
    } else if (index) {
        const int entry = fz_atoi(index);
        // An entry outside the palette leaves the black from the start.
        if (entry >= 0 && entry < space->palette_size)
            setComponents(ctx, color, space->palette[entry], space->components);
    }
}
