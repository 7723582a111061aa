/*
 * Draws gradients on the device, as a mesh of coloured points or as a radial shade of MuPDF.
 * ofd_run_shading chooses by tag: runMesh reads the points of a mesh from the document, while
 * runGradient reads ends, repetition and stops into a Gradient, which drawAxial cuts into strips
 * and drawRadial samples 256 times. Strips and document meshes both end in drawMesh, which keeps
 * the point total of the run and masks by alpha where points are transparent. Coordinates are
 * mapped through the position of the current state, which has to be set before. Stops and points
 * are fz_malloc blocks, freed by the function that holds the Gradient or Mesh.
 */
#include "engine/ofd/run/shading.h"

#include "engine/ofd/read/values.h"
#include "engine/ofd/run/as_picture.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <strings.h>

namespace {

// An absolute threshold: lengths, positions and eccentricities up to about this size are treated
// as zero.
const float nothing = 1.1920929e-7f;
const float pi = 3.14159265f;
const int periodLimit = 64; // of a repeated gradient beyond its ends

// ---- colours along an axis ----

struct Stop {
    float position;
    float color[4]; // red, green, blue, alpha
};

enum Map { DIRECT, REPEAT, REFLECT };

// readGradient fills everything but stops and count, which come from readStops. from and to serve
// radial shadings; axial ones keep their range in Strips.
struct Gradient {
    Stop *stops;
    int count;
    Map map;
    float period;   // of t, which is 0 at the start point and 1 at the end point
    float from, to; // the part of t that the 256 samples cover
    bool extend[2];
};

void readColor(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, float out[4])
{
    ofd_color color;
    ofd_parse_color(ctx, doc, page, element, &color);
    // A gray colour has one value, which is repeated for red, green and blue.
    const bool gray = color.colorspace == fz_device_gray(ctx);
    for (int i = 0; i < 3; ++i)
        out[i] = color.value[gray ? 0 : i];
    out[3] = float(color.alpha) / 255;
}

// Positions may be missing: then the colours are spread evenly.
void mendPositions(Stop *stops, int count)
{
    // A missing position was read as 0, so a 0 after the first stop is taken as missing. Four
    // stops without positions become 0, 1/3, 2/3 and 1. The maximum keeps them from falling: 0,
    // 0.6, missing, 1 first gives 1/3 for the third, which is then raised to 0.6. colorAt and
    // addStrips rely on this order.
    for (int i = 1, mended = 0; i < count; ++i) {
        if (std::fabs(stops[i].position) < nothing)
            stops[i].position = i + 1 == count ? 1 : float(++mended) / float(count - 1);
        stops[i].position = std::max(stops[i].position, stops[i - 1].position);
    }
}

// New stops (fz_malloc), or null when the shading has none that can be drawn.
Stop *readStops(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, int *count)
{
    *count = 0;
    // Each child must be a Segment whose first child is an element without children; a single
    // exception rejects the whole shading. count then holds the number seen so far, so callers
    // have to test the pointer.
    for (ofd_xml *node = fz_xml_down(element); node; node = fz_xml_next(node), ++*count)
        if (!fz_xml_is_tag(node, "Segment") || !fz_xml_tag(fz_xml_down(node))
            || fz_xml_down(fz_xml_down(node)))
            return nullptr;
    if (!*count)
        return nullptr;
    Stop *stops = static_cast<Stop *>(fz_calloc(ctx, size_t(*count), sizeof(Stop)));
    fz_try(ctx)
    {
        Stop *stop = stops;
        for (ofd_xml *node = fz_xml_down(element); node; node = fz_xml_next(node), ++stop) {
            stop->position = ofd_float_attribute(node, "Position", 0);
            readColor(ctx, doc, page, fz_xml_down(node), stop->color);
        }
    }
    // The caller has no pointer yet, so the block must be freed here before the error goes on.
    fz_catch(ctx)
    {
        fz_free(ctx, stops);
        fz_rethrow(ctx);
    }
    mendPositions(stops, *count);
    return stops;
}

void colorAt(const Gradient &gradient, float t, float *out)
{
    if (gradient.map != DIRECT) {
        const float turns = t / gradient.period, whole = std::floor(turns);
        t = turns - whole;
        if (gradient.map == REFLECT && std::fmod(std::fabs(whole), 2.0f) > 0.5f)
            t = 1 - t;
    }
    const Stop *stop = gradient.stops, *last = stop + gradient.count - 1;
    // Of several stops at one place the last one wins from there on, which gives a hard edge.
    // Before the first stop the clamp below yields the first colour, and after the last stop
    // nothing is blended.
    while (stop < last && stop[1].position <= t)
        ++stop;
    const float length = stop < last ? stop[1].position - stop->position : 0;
    const float part = length > 0 ? std::clamp((t - stop->position) / length, 0.0f, 1.0f) : 0;
    for (int i = 0; i < 4; ++i)
        out[i] = stop->color[i] + (stop < last ? (stop[1].color[i] - stop->color[i]) * part : 0);
}

// The caller owns the one reference. The colour space is kept separately, so newMeshShade can drop
// it and put another in its place.
fz_shade *newShade(fz_context *ctx, int type)
{
    fz_shade *shade = fz_malloc_struct(ctx, fz_shade);
    FZ_INIT_STORABLE(shade, 1, fz_drop_shade_imp);
    shade->type = type;
    shade->bbox = fz_infinite_rect;
    shade->matrix = fz_identity;
    shade->colorspace = fz_keep_colorspace(ctx, fz_device_rgb(ctx));
    return shade;
}

// ---- axial and radial ----

struct Circle {
    fz_point centre;
    float radius;
};

// t may lie outside 0 to 1; the radius can then turn negative, and callers have to deal with that.
Circle between(const Circle &a, const Circle &b, float t)
{
    return { { a.centre.x + (b.centre.x - a.centre.x) * t, a.centre.y + (b.centre.y - a.centre.y) * t },
        a.radius + (b.radius - a.radius) * t };
}

// A circle holds a rectangle when it holds the corner farthest from its centre, wherever that
// centre lies.
bool covers(const Circle &circle, fz_rect area)
{
    const float x = std::max(std::fabs(area.x0 - circle.centre.x), std::fabs(area.x1 - circle.centre.x));
    const float y = std::max(std::fabs(area.y0 - circle.centre.y), std::fabs(area.y1 - circle.centre.y));
    return std::hypot(x, y) <= circle.radius;
}

// Widens from and to by whole periods until the circle at that end covers the area. A shrinking
// end may never do so, hence the limit of 64 steps. Then the range is cut where the radius reaches
// 0: radii 10 and 30 grow by 20, so from stops at -10 / 20 = -0.5; radii 30 and 10 give 1.5 as the
// limit of to.
void extendRadial(Gradient *gradient, const Circle ends[2], fz_rect area)
{
    const float growth = ends[1].radius - ends[0].radius;
    const float vanish = growth != 0 ? -ends[0].radius / growth : 0; // where the circle is a point
    for (int i = 0; i < periodLimit; ++i) {
        if (gradient->extend[0] && !covers(between(ends[0], ends[1], gradient->from), area))
            gradient->from -= gradient->period;
        if (gradient->extend[1] && !covers(between(ends[0], ends[1], gradient->to), area))
            gradient->to += gradient->period;
    }
    if (growth > 0)
        gradient->from = std::max(gradient->from, vanish);
    else if (growth < 0)
        gradient->to = std::min(gradient->to, vanish);
}

// False when the shading covers nothing.
bool readGradient(ofd_xml *element, Gradient *gradient, const Circle ends[2])
{
    // The ends must already be in the space where the ellipses are circles, since length is
    // measured between them.
    const char *map = fz_xml_att(element, "MapType");
    gradient->map = map && !strcasecmp(map, "Repeat") ? REPEAT
        : map && !strcasecmp(map, "Reflect")          ? REFLECT
                                                      : DIRECT;
    // Bit 1 extends before the start, bit 2 beyond the end, 3 does both.
    const int extend = ofd_int_attribute(element, "Extend", 0);
    gradient->extend[0] = extend & 1;
    gradient->extend[1] = extend & 2;
    gradient->from = 0;
    gradient->to = 1;

    float length = std::hypot(ends[1].centre.x - ends[0].centre.x, ends[1].centre.y - ends[0].centre.y);
    if (fz_xml_is_tag(element, "RadialShd") && length <= nothing) // rings round one point
        length = std::fabs(ends[1].radius - ends[0].radius);
    if (length <= nothing)
        return false;
    const float unit = ofd_float_attribute(element, "MapUnit", length);
    // An axis of 100 with a MapUnit of 25 has a period of 0.25 and shows its colours four times
    // between the ends; without MapUnit the period is 1. Units that are negative or next to
    // nothing fall back to a plain gradient, which keeps colorAt and drawAxial from dividing by
    // them.
    gradient->period = unit / length;
    if (unit < nothing || gradient->period < 1e-4f)
        gradient->map = DIRECT;
    return true;
}

// Changes from and to of a repeated gradient. The end circles are taken at the widened range, and
// the samples below cover just that range, so both have to use the same from and to.
fz_shade *newRadialShade(fz_context *ctx, Gradient *gradient, const Circle ends[2], fz_rect area)
{
    if (gradient->map != DIRECT)
        extendRadial(gradient, ends, area);
    fz_shade *shade = newShade(ctx, FZ_RADIAL);
    for (int i = 0; i < 2; ++i) {
        const Circle end = between(ends[0], ends[1], i ? gradient->to : gradient->from);
        shade->u.l_or_r.coords[i][0] = end.centre.x;
        shade->u.l_or_r.coords[i][1] = end.centre.y;
        // Rounding near the place where the circle vanishes may leave a radius slightly below 0.
        shade->u.l_or_r.coords[i][2] = std::max(end.radius, 0.0f);
        shade->u.l_or_r.extend[i] = gradient->extend[i];
    }
    shade->use_function = 1;
    // Samples sit in the middle of their 256 steps: from 0 to 1 the first is at about 0.002 and
    // the last at about 0.998. Repeats share the table, so a range of 8 periods leaves 32 samples
    // for each.
    for (int i = 0; i < 256; ++i)
        colorAt(*gradient, gradient->from + (gradient->to - gradient->from) * (float(i) + 0.5f) / 256,
            shade->function[i]);
    return shade;
}

// The ellipses of a radial shading are circles in a space that is squeezed along their short axes.
fz_matrix ellipseSpace(ofd_xml *element)
{
    // An eccentricity of 0.8 scales y by sqrt(1 - 0.64) = 0.6, so a circle of radius 10 becomes an
    // ellipse of 10 by 6, which is then turned by Angle. Near 1 the scale would be 0 and the
    // matrix could not be inverted, as runGradient needs. Near 0 the angle makes no difference.
    const float e = ofd_float_attribute(element, "Eccentricity", 0);
    if (e <= nothing || e >= 0.9999999f)
        return fz_identity;
    return fz_concat(fz_scale(1, std::sqrt(1 - e * e)), fz_rotate(ofd_float_attribute(element, "Angle", 0)));
}

// ---- meshes ----

const int coordinateBits = 24, componentBits = 16;
const size_t mostMeshPoints = 10000000; // of one page: its recording keeps them
const int mostStrips = 10000;           // of an axial gradient

struct MeshPoint {
    float x, y, color[4];
    int edge_flag;
};

// A zeroed Mesh is a valid empty one: addPoint allocates on the first point. Whoever declares it
// frees points.
struct Mesh {
    MeshPoint *points; // fz_malloc
    int count, capacity;
    int row; // points in each row of a lattice; 0: free triangles
    bool has_back;
    float back[4];
};

// Room grows 64, 128, 256 and so on. Pointer and capacity change after fz_realloc has succeeded,
// so on an error the mesh still owns its old block. point must not refer into the mesh itself,
// because growing may move the block.
void addPoint(fz_context *ctx, Mesh *mesh, const MeshPoint &point)
{
    if (mesh->count == mesh->capacity) {
        const int capacity = std::max(64, mesh->capacity * 2);
        mesh->points = static_cast<MeshPoint *>(
            fz_realloc(ctx, mesh->points, size_t(capacity) * sizeof(MeshPoint)));
        mesh->capacity = capacity;
    }
    mesh->points[mesh->count++] = point;
}

// The colours of the points, or their alpha alone as shades of gray. Null for a mesh without an area.
fz_shade *newMeshShade(fz_context *ctx, const Mesh &mesh, bool alphas)
{
    // Starts inside out, so a mesh without points stays empty. Refusing empty boxes also keeps the
    // divisions by width and height below from dividing by zero.
    fz_rect box = { 1e9f, 1e9f, -1e9f, -1e9f };
    for (const MeshPoint *point = mesh.points; point < mesh.points + mesh.count; ++point)
        box = { std::min(box.x0, point->x), std::min(box.y0, point->y), std::max(box.x1, point->x),
            std::max(box.y1, point->y) };
    if (fz_is_empty_rect(box))
        return nullptr;
    fz_shade *shade = newShade(ctx, mesh.row ? FZ_MESH_TYPE5 : FZ_MESH_TYPE4);
    fz_try(ctx)
    {
        if (alphas) {
            fz_drop_colorspace(ctx, shade->colorspace);
            shade->colorspace = fz_keep_colorspace(ctx, fz_device_gray(ctx));
        }
        shade->u.m.vprow = mesh.row;
        shade->u.m.bpflag = 8;
        shade->u.m.bpcoord = coordinateBits;
        shade->u.m.bpcomp = componentBits;
        shade->u.m.x0 = box.x0;
        shade->u.m.x1 = box.x1;
        shade->u.m.y0 = box.y0;
        shade->u.m.y1 = box.y1;
        // Components run from 0 to 1; the lower ends are already 0 because the struct comes
        // zeroed.
        std::fill(shade->u.m.c1, shade->u.m.c1 + 4, 1.0f);
        shade->use_background = mesh.has_back;
        std::copy(mesh.back + (alphas ? 3 : 0), mesh.back + (alphas ? 4 : 3), shade->background);

        // Hung on the shade at once, so that dropping the shade after an error frees the buffer as
        // well.
        shade->buffer = fz_malloc_struct(ctx, fz_compressed_buffer);
        shade->buffer->params.type = FZ_IMAGE_RAW;
        // Up to 13 bytes a point: 1 for the flag, 3 for each coordinate, 2 for each of three
        // colours. Lattices have no flag and alpha meshes have one component, so they take less.
        fz_buffer *out = shade->buffer->buffer = fz_new_buffer(ctx, size_t(mesh.count) * 13);
        const float finest = float((1 << coordinateBits) - 1), deepest = float((1 << componentBits) - 1);
        for (const MeshPoint *point = mesh.points; point < mesh.points + mesh.count; ++point) {
            if (!mesh.row)
                fz_append_byte(ctx, out, point->edge_flag);
            // Coordinates are stored as fractions of the box: halfway across becomes 8388607 of
            // 16777215. Each field fills whole bytes, so points need no padding between them.
            fz_append_bits(ctx, out, int((point->x - box.x0) / (box.x1 - box.x0) * finest), coordinateBits);
            fz_append_bits(ctx, out, int((point->y - box.y0) / (box.y1 - box.y0) * finest), coordinateBits);
            for (int i = alphas ? 3 : 0; i < (alphas ? 4 : 3); ++i)
                fz_append_bits(
                    ctx, out, int(std::clamp(point->color[i], 0.0f, 1.0f) * deepest + 0.5f), componentBits);
        }
    }
    fz_catch(ctx)
    {
        fz_drop_shade(ctx, shade);
        fz_rethrow(ctx);
    }
    return shade;
}

// The vertex data carries no alpha, so transparent points need a second shade: their alpha is
// drawn as gray into a mask, and the colours are filled through it. A point with alpha 0.25 gives
// gray 0.25 and lets a quarter through, while black outside the mesh hides everything. The mask
// must be ended before the colours are drawn and popped after them.
void drawMesh(
    fz_context *ctx, ofd_run_context *run, const Mesh &mesh, fz_matrix matrix, float alpha, fz_rect area)
{
    // The total is never lowered here, so it adds up over all meshes and strips of the run. A mesh
    // counts even when it has no area and is not drawn.
    run->mesh_points += size_t(mesh.count);
    if (run->mesh_points > mostMeshPoints)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the page has too many gradients");
    const bool transparent = std::any_of(
        mesh.points, mesh.points + mesh.count, [](const MeshPoint &point) { return point.color[3] < 1; });
    fz_shade *colors = nullptr, *alphas = nullptr;
    bool masked = false;
    fz_var(colors);
    fz_var(alphas);
    fz_var(masked);
    fz_try(ctx)
    {
        colors = newMeshShade(ctx, mesh, false);
        if (colors && transparent) {
            alphas = newMeshShade(ctx, mesh, true);
            const float black = 0;
            fz_begin_mask(ctx, run->dev, area, 1, fz_device_gray(ctx), &black, fz_default_color_params);
            fz_fill_shade(ctx, run->dev, alphas, matrix, 1, fz_default_color_params);
            fz_end_mask(ctx, run->dev);
            // From here on a pop is owed, also if filling the colours fails.
            masked = true;
        }
        if (colors)
            fz_fill_shade(ctx, run->dev, colors, matrix, alpha, fz_default_color_params);
    }
    fz_always(ctx)
    {
        if (masked)
            ofd_pop_clip(ctx, run);
        fz_drop_shade(ctx, alphas);
        fz_drop_shade(ctx, colors);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void readMesh(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, Mesh *mesh)
{
    int corner = 0; // of a triangle that has points of its own
    for (ofd_xml *node = fz_xml_find_down(element, "Point"); node; node = fz_xml_find_next(node, "Point")) {
        MeshPoint point = {};
        readColor(ctx, doc, page, fz_xml_find_down(node, "Color"), point.color);
        if (!mesh->row) {
            // The flag is read at the first corner only; the other two corners keep 0. A point
            // with flag 1 or 2 completes a triangle with an edge of the one before, so the next
            // point reads a flag again. With flags 0, -, -, 1, 0 the first three points form a
            // triangle, the fourth adds another and the fifth starts a new one.
            if (corner == 0)
                point.edge_flag = fz_clampi(ofd_int_attribute(node, "EdgeFlag", 0), 0, 2);
            corner = point.edge_flag ? 0 : (corner + 1) % 3;
        }
        point.x = ofd_float_attribute(node, "X", 0);
        point.y = ofd_float_attribute(node, "Y", 0);
        addPoint(ctx, mesh, point);
    }
    ofd_xml *back = fz_xml_find_down(element, "BackColor");
    // The background colour is used only when Extend is above 0.
    mesh->has_back = back && ofd_int_attribute(element, "Extend", 0) > 0;
    if (mesh->has_back)
        readColor(ctx, doc, page, back, mesh->back);
}

// A GouraudShd keeps row at 0 and is read as free triangles. The other kinds are lattices and need
// at least 2 points in a row to have any area.
void runMesh(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element,
    float alpha, fz_rect area)
{
    Mesh mesh = {};
    fz_var(mesh);
    if (!fz_xml_is_tag(element, "GouraudShd")) {
        mesh.row = ofd_int_attribute(element, "VerticesPerRow", 0);
        if (mesh.row < 2)
            return;
    }
    fz_try(ctx)
    {
        readMesh(ctx, doc, page, element, &mesh);
        drawMesh(ctx, run, mesh, ofd_state(run)->position, alpha, area);
    }
    fz_always(ctx) fz_free(ctx, mesh.points);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- axial gradients as strips ----

// A strip between two places on the axis, as long as the area needs it.
struct Strips {
    // A lattice with two points in a row, one on each side of the axis.
    Mesh mesh;
    fz_point start, along; // the place of t is start + along * t
    fz_point aside;        // from the axis to the end of a strip
    float from, to;        // the part of t that shows
};

// Where the area lies along the axis and how far it reaches to the sides.
void fitStrips(const Gradient &gradient, const Circle ends[2], fz_rect area, Strips *strips)
{
    // Projects the corners of the area onto the axis; t is linear, so corners are enough. The area
    // must be in the gradient's own space. With an axis from 0,0 to 100,0 and an area of x -50 to
    // 150, y 0 to 40, t runs from -0.5 to 1.5 and reach is 4000 / 10000 = 0.4, so aside is 0,40.
    // square is not 0 because readGradient has refused ends that coincide.
    const fz_point start = ends[0].centre;
    const float dx = ends[1].centre.x - start.x, dy = ends[1].centre.y - start.y;
    const float square = dx * dx + dy * dy;
    float from = 1e9f, to = -1e9f, reach = 0;
    for (const float x : { area.x0, area.x1 }) {
        for (const float y : { area.y0, area.y1 }) {
            const float t = ((x - start.x) * dx + (y - start.y) * dy) / square;
            from = std::min(from, t);
            to = std::max(to, t);
            reach = std::max(reach, std::fabs((y - start.y) * dx - (x - start.x) * dy) / square);
        }
    }
    strips->start = start;
    strips->along = { dx, dy };
    strips->aside = { -dy * reach, dx * reach };
    // Without extension the range stops at the ends. An area that lies wholly before the start
    // gives from above to, and addStrip then adds nothing.
    strips->from = gradient.extend[0] ? from : std::max(from, 0.0f);
    strips->to = gradient.extend[1] ? to : std::min(to, 1.0f);
}

// Cuts the strip to the part that shows and blends the colours at the cuts: black to white over 0
// to 1, cut at 0.25, begins with a quarter of white. A strip between two stops at one place has
// from equal to to and is skipped, so b - a is never 0 below.
void addStrip(fz_context *ctx, Strips *strips, float a, const float *colorA, float b, const float *colorB)
{
    const float from = std::max(a, strips->from), to = std::min(b, strips->to);
    if (from >= to)
        return;
    for (const float t : { from, to }) {
        MeshPoint point = {};
        const float part = (t - a) / (b - a);
        for (int i = 0; i < 4; ++i)
            point.color[i] = colorA[i] + (colorB[i] - colorA[i]) * part;
        for (const float side : { -1.0f, 1.0f }) {
            point.x = strips->start.x + strips->along.x * t + strips->aside.x * side;
            point.y = strips->start.y + strips->along.y * t + strips->aside.y * side;
            addPoint(ctx, &strips->mesh, point);
        }
    }
}

// The strips of one period, which begins at t, or those of the whole gradient.
void addStrips(fz_context *ctx, const Gradient &gradient, Strips *strips, float t, float length, bool back)
{
    // Adds strips in rising t, also when mirrored, because the lattice joins the end of each strip
    // to the start of the next; both lie at the same place, so the joint has no width and may
    // change colour sharply. Stops at 0.2 and 0.8 give a plain strip up to 0.2, a blend and a
    // plain strip from 0.8.
    const Stop *first = gradient.stops, *last = first + gradient.count - 1;
    const auto place = [&](float position) { return t + length * (back ? 1 - position : position); };
    const auto add = [&](float a, const Stop *one, float b, const Stop *other) {
        if (back)
            addStrip(ctx, strips, place(b), other->color, place(a), one->color);
        else
            addStrip(ctx, strips, place(a), one->color, place(b), other->color);
    };
    // In a plain gradient the outer strips reach as far as the area shows; in a repeated one they
    // end with the period.
    const float start = gradient.map == DIRECT ? std::min(strips->from, 0.0f) : 0;
    const float end = gradient.map == DIRECT ? std::max(strips->to, 1.0f) : 1;
    // Mirrored, the last stop has the lowest t, so its plain strip comes first.
    if (back)
        add(last->position, last, end, last);
    else
        add(start, first, first->position, first);
    for (int i = 1; i < gradient.count; ++i) {
        // Mirrored, the pairs are taken from the end: with three stops the second and third, then
        // the first and second.
        const Stop *stop = back ? last - i : first + i - 1;
        add(stop->position, stop, stop[1].position, stop + 1);
    }
    if (back)
        add(start, first, first->position, first);
    else
        add(last->position, last, end, last);
}

// Strips show every colour between two stops, however wide the gradient is.
void drawAxial(fz_context *ctx, ofd_run_context *run, const Gradient &gradient, const Circle ends[2],
    fz_matrix matrix, float alpha, fz_rect area)
{
    // The area is brought back through the inverse matrix, because strips are measured in the
    // gradient's space and mapped forward again when they are drawn.
    Strips strips = {};
    fz_var(strips);
    fitStrips(gradient, ends, fz_transform_rect(area, fz_invert_matrix(matrix)), &strips);
    strips.mesh.row = 2;
    fz_try(ctx)
    {
        if (gradient.map == DIRECT) {
            addStrips(ctx, gradient, &strips, 0, 1, false);
        } else {
            // Periods that nobody can tell apart become longer ones.
            const int most = std::max(mostStrips / (gradient.count + 1), 1);
            // A period makes count + 1 strips, so three stops allow 2500 periods; a range that
            // needs more gets longer ones.
            const float length = std::max(gradient.period, (strips.to - strips.from) / float(most));
            // The period that holds the left edge: from = -0.3 with a length of 0.25 gives -2,
            // which begins at -0.5. Places are computed from the index, so rounding errors do not
            // add up.
            const float first = std::floor(strips.from / length);
            for (int i = 0; i <= most && (first + float(i)) * length < strips.to; ++i) {
                const float period = first + float(i);
                const bool back = gradient.map == REFLECT && std::fmod(std::fabs(period), 2.0f) > 0.5f;
                addStrips(ctx, gradient, &strips, period * length, length, back);
            }
        }
        drawMesh(ctx, run, strips.mesh, matrix, alpha, area);
    }
    fz_always(ctx) fz_free(ctx, strips.mesh.points);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Needs no mask as meshes do: the samples in the shade carry their own alpha.
void drawRadial(fz_context *ctx, ofd_run_context *run, Gradient *gradient, const Circle ends[2],
    fz_matrix matrix, float alpha, fz_rect area)
{
    fz_shade *shade = newRadialShade(ctx, gradient, ends, fz_transform_rect(area, fz_invert_matrix(matrix)));
    fz_try(ctx) fz_fill_shade(ctx, run->dev, shade, matrix, alpha, fz_default_color_params);
    fz_always(ctx) fz_drop_shade(ctx, shade);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Checks everything that can end the work early before the stops are allocated, so those returns
// leave nothing to free.
void runGradient(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element,
    float alpha, fz_rect area)
{
    const bool radial = fz_xml_is_tag(element, "RadialShd");
    const char *points[2] = { fz_xml_att(element, "StartPoint"), fz_xml_att(element, "EndPoint") };
    if (!points[0] || !points[1])
        return;
    if (radial
        && (!fz_xml_att(element, "EndRadius")
            || ofd_float_attribute(element, "Eccentricity", 0) >= 0.9999999f))
        return;

    const fz_matrix space = radial ? ellipseSpace(element) : fz_identity;
    const fz_matrix matrix = fz_concat(space, ofd_state(run)->position);
    Circle ends[2];
    for (int i = 0; i < 2; ++i) {
        ofd_parse_point(points[i], &ends[i].centre);
        // Takes the centres back through the ellipse space, so that the matrix returns them to
        // where the document puts them. With an eccentricity of 0.8 and no angle, 50,30 becomes
        // 50,50 here and is squeezed to 50,30 again. Radii stay as given and measure the long
        // axis.
        ends[i].centre = fz_transform_point(ends[i].centre, fz_invert_matrix(space));
        ends[i].radius = ofd_float_attribute(element, i ? "EndRadius" : "StartRadius", 0);
    }

    Gradient gradient = {};
    if (!readGradient(element, &gradient, ends))
        return;
    gradient.stops = readStops(ctx, doc, page, element, &gradient.count);
    if (!gradient.stops)
        return;
    fz_try(ctx)
    {
        if (radial)
            drawRadial(ctx, run, &gradient, ends, matrix, alpha, area);
        else
            drawAxial(ctx, run, gradient, ends, matrix, alpha, area);
    }
    fz_always(ctx) fz_free(ctx, gradient.stops);
    fz_catch(ctx) fz_rethrow(ctx);
}

typedef void RunShading(
    fz_context *, ofd_document *, ofd_page *, ofd_run_context *, ofd_xml *, float alpha, fz_rect area);

} // namespace

// An unknown tag draws nothing. ofd_may_draw is asked last, so unknown kinds and empty areas are
// not put to it at all.
void ofd_run_shading(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    ofd_xml *element, float alpha, fz_rect area)
{
    const char *name = fz_xml_tag(element);
    RunShading *draw = nullptr;
    if (!strcmp(name, "AxialShd") || !strcmp(name, "RadialShd"))
        draw = runGradient;
    else if (!strcmp(name, "GouraudShd") || !strcmp(name, "LaGouraudShd") || !strcmp(name, "LaGourandShd"))
        draw = runMesh;  // programs write both names of the last kind
    const int cost = 20; // objects
    if (!draw || fz_is_empty_rect(area) || !ofd_may_draw(run, cost))
        return;
    // The picture takes the alpha as a whole, so the shading inside it is drawn with 1; otherwise
    // the alpha would apply twice.
    if (ofd_needs_picture(doc))
        ofd_draw_as_picture(ctx, doc, run, area, alpha, [&] { draw(ctx, doc, page, run, element, 1, area); });
    else
        draw(ctx, doc, page, run, element, alpha, area);
}
