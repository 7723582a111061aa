/*
 * Keeps the gradients and patterns of an object in place on it when the object is moved by a
 * matrix. ofd_move_colors goes through what stands below the fill and stroke colours and picks a
 * function by tag from `placed`; that function rewrites the coordinates in the XML attributes.
 * Plain colours have no row there and stay as they are.
 */
#include "engine/ofd/edit/move_colors.h"

#include "engine/fitz/util.h"
#include "engine/ofd/edit/object_attrs.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/path_data.h"

#include <algorithm>
#include <cmath>

namespace {

fz_point pointOf(ofd_xml *element, const char *name)
{
    fz_point point = { 0, 0 };
    if (const char *text = fz_xml_att(element, name))
        ofd_parse_point(text, &point);
    return point;
}

void put(fz_context *ctx, ofd_xml *element, const char *name, std::initializer_list<float> numbers)
{
    kw_xml_set_attribute(ctx, element, name, ofd_numbers_text(numbers).c_str());
}

// A missing attribute stays missing, so its default is not turned into a written value.
void scale(fz_context *ctx, ofd_xml *element, const char *name, float by)
{
    if (fz_xml_att(element, name))
        put(ctx, element, name, { ofd_float_attribute(element, name, 0) * by });
}

// Its lines of one colour stay upright on the axis, which a slanting matrix therefore turns in its own way.
void moveAxial(fz_context *ctx, ofd_xml *shade, fz_matrix by)
{
    // `rise` is the direction and rate at which the colour changes after the move; the new axis is
    // rise / steepness. Slanting x by y turns the axis (0,0)-(10,0) into rise (0.1,-0.1),
    // steepness 0.02 and the end (5,-5), at right angles to the slanted lines.
    const fz_point start = pointOf(shade, "StartPoint"), end = pointOf(shade, "EndPoint");
    const float dx = end.x - start.x, dy = end.y - start.y, square = dx * dx + dy * dy;
    const fz_matrix back = fz_invert_matrix(by);
    const fz_point rise = { (back.a * dx + back.b * dy) / square, (back.c * dx + back.d * dy) / square };
    const float steepness = rise.x * rise.x + rise.y * rise.y;
    // Written as "not greater" so that the NaN of an axis without length is caught as well; the
    // shade then stays unchanged.
    if (!(square > 0) || !(steepness > 0))
        return;
    const fz_point from = fz_transform_point(start, by);
    put(ctx, shade, "StartPoint", { from.x, from.y });
    put(ctx, shade, "EndPoint", { from.x + rise.x / steepness, from.y + rise.y / steepness });
    // The factor is new length by old length, in the example 7.07 / 10.
    scale(ctx, shade, "MapUnit", 1 / std::sqrt(steepness * square));
}

void moveRadial(fz_context *ctx, ofd_xml *shade, fz_matrix by)
{
    for (const char *name : { "StartPoint", "EndPoint" }) {
        const fz_point point = fz_transform_point(pointOf(shade, name), by);
        put(ctx, shade, name, { point.x, point.y });
    }
    const float flatness = std::min(ofd_float_attribute(shade, "Eccentricity", 0), 1.f);
    // A ring whose long radius is 1: eccentricity 0.6 gives the short one 0.8. After the move its
    // long radius is the factor for the real radii.
    ofd_ellipse ring = { 1, std::sqrt(1 - flatness * flatness), ofd_float_attribute(shade, "Angle", 0) };
    ring = ofd_transform_ellipse(ring, by);
    // Eccentricity and angle are told from the long axis, so it must be rx.
    if (ring.rx < ring.ry) {
        std::swap(ring.rx, ring.ry);
        ring.rotation += 90;
    }
    for (const char *name : { "StartRadius", "EndRadius", "MapUnit" })
        scale(ctx, shade, name, ring.rx);
    // Nearly round counts as round, since the root enlarges rounding errors: a ratio of 0.99999
    // would give 0.0045.
    const float ratio = ring.ry / ring.rx, round = 0.9999f;
    put(ctx, shade, "Eccentricity", { ratio < round ? std::sqrt(1 - ratio * ratio) : 0 });
    put(ctx, shade, "Angle", { ring.rotation });
}

void moveMesh(fz_context *ctx, ofd_xml *shade, fz_matrix by)
{
    for (ofd_xml *node = fz_xml_find_down(shade, "Point"); node; node = fz_xml_find_next(node, "Point")) {
        const fz_point point = fz_transform_point_xy(
            ofd_float_attribute(node, "X", 0), ofd_float_attribute(node, "Y", 0), by);
        put(ctx, node, "X", { point.x });
        put(ctx, node, "Y", { point.y });
    }
}

void movePattern(fz_context *ctx, ofd_xml *pattern, fz_matrix by)
{
    // A pattern fixed to the page does not follow the object. For others the own matrix applies
    // first, then the move.
    if (!ofd_is_word(fz_xml_att(pattern, "RelativeTo"), "Page"))
        ofd_put_matrix(ctx, pattern, fz_concat(ofd_parse_ctm(fz_xml_att(pattern, "CTM")), by));
}

const struct {
    const char *tag;
    void (*move)(fz_context *, ofd_xml *, fz_matrix);
} placed[] = { { "AxialShd", moveAxial }, { "RadialShd", moveRadial }, { "GouraudShd", moveMesh },
    { "LaGouraudShd", moveMesh }, { "LaGourandShd", moveMesh }, { "Pattern", movePattern } };

} // namespace

void ofd_move_colors(fz_context *ctx, ofd_xml *object, fz_matrix by)
{
    // A matrix that flattens the plane has no usable inverse, which moveAxial needs.
    if (std::fabs(by.a * by.d - by.b * by.c) < 1e-9f)
        return;
    for (const char *name : { "FillColor", "StrokeColor" })
        for (ofd_xml *color = fz_xml_down(fz_xml_find_down(object, name)); color; color = fz_xml_next(color))
            for (const auto &kind : placed)
                if (fz_xml_is_tag(color, kind.tag))
                    kind.move(ctx, color, by);
}
