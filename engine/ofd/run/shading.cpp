#include "engine/ofd/run/shading.h"

#include "engine/ofd/read/values.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <strings.h>

namespace {

const float nothing = 1.1920929e-7f;
const float pi = 3.14159265f;
const int periodLimit = 64; // of a repeated gradient beyond its ends

// ---- colours along an axis ----

struct Stop {
    float position;
    float color[4]; // red, green, blue, alpha
};

enum Map { DIRECT, REPEAT, REFLECT };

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
    const bool gray = color.colorspace == fz_device_gray(ctx);
    for (int i = 0; i < 3; ++i)
        out[i] = color.value[gray ? 0 : i];
    out[3] = float(color.alpha) / 255;
}

// Positions may be missing: then the colours are spread evenly.
void mendPositions(Stop *stops, int count)
{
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
    while (stop < last && stop[1].position <= t)
        ++stop;
    const float length = stop < last ? stop[1].position - stop->position : 0;
    const float part = length > 0 ? std::clamp((t - stop->position) / length, 0.0f, 1.0f) : 0;
    for (int i = 0; i < 4; ++i)
        out[i] = stop->color[i] + (stop < last ? (stop[1].color[i] - stop->color[i]) * part : 0);
}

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

Circle between(const Circle &a, const Circle &b, float t)
{
    return { { a.centre.x + (b.centre.x - a.centre.x) * t, a.centre.y + (b.centre.y - a.centre.y) * t },
        a.radius + (b.radius - a.radius) * t };
}

// A repeated gradient goes on beyond its ends for as far as the area needs it.
void extendAxial(Gradient *gradient, const Circle ends[2], fz_rect area)
{
    const float dx = ends[1].centre.x - ends[0].centre.x, dy = ends[1].centre.y - ends[0].centre.y;
    const float square = dx * dx + dy * dy;
    for (const float x : { area.x0, area.x1 }) {
        for (const float y : { area.y0, area.y1 }) {
            const float t = ((x - ends[0].centre.x) * dx + (y - ends[0].centre.y) * dy) / square;
            if (gradient->extend[0])
                gradient->from = std::min(gradient->from, std::max(t, -periodLimit * gradient->period));
            if (gradient->extend[1])
                gradient->to = std::max(gradient->to, std::min(t, 1 + periodLimit * gradient->period));
        }
    }
}

bool covers(const Circle &circle, fz_rect area)
{
    const float x = std::max(std::fabs(area.x0 - circle.centre.x), std::fabs(area.x1 - circle.centre.x));
    const float y = std::max(std::fabs(area.y0 - circle.centre.y), std::fabs(area.y1 - circle.centre.y));
    return std::hypot(x, y) <= circle.radius;
}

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

fz_shade *buildGradient(fz_context *ctx, ofd_xml *element, Gradient *gradient, Circle ends[2], fz_rect area)
{
    const bool radial = fz_xml_is_tag(element, "RadialShd");
    const char *map = fz_xml_att(element, "MapType");
    gradient->map = map && !strcasecmp(map, "Repeat") ? REPEAT
        : map && !strcasecmp(map, "Reflect")          ? REFLECT
                                                      : DIRECT;
    const int extend = ofd_int_attribute(element, "Extend", 0);
    gradient->extend[0] = extend & 1;
    gradient->extend[1] = extend & 2;
    gradient->from = 0;
    gradient->to = 1;

    float length = std::hypot(ends[1].centre.x - ends[0].centre.x, ends[1].centre.y - ends[0].centre.y);
    if (radial && length <= nothing) // rings round one point
        length = std::fabs(ends[1].radius - ends[0].radius);
    if (length <= nothing)
        return nullptr;
    const float unit = ofd_float_attribute(element, "MapUnit", length);
    gradient->period = unit / length;
    if (unit < nothing || gradient->period < 1e-4f)
        gradient->map = DIRECT;
    if (gradient->map != DIRECT)
        (radial ? extendRadial : extendAxial)(gradient, ends, area);

    fz_shade *shade = newShade(ctx, radial ? FZ_RADIAL : FZ_LINEAR);
    for (int i = 0; i < 2; ++i) {
        const Circle end = between(ends[0], ends[1], i ? gradient->to : gradient->from);
        shade->u.l_or_r.coords[i][0] = end.centre.x;
        shade->u.l_or_r.coords[i][1] = end.centre.y;
        shade->u.l_or_r.coords[i][2] = radial ? std::max(end.radius, 0.0f) : 0;
        shade->u.l_or_r.extend[i] = gradient->extend[i];
    }
    shade->use_function = 1;
    for (int i = 0; i < 256; ++i)
        colorAt(*gradient, gradient->from + (gradient->to - gradient->from) * (float(i) + 0.5f) / 256,
            shade->function[i]);
    return shade;
}

// The ellipses of a radial shading are circles in a space that is squeezed along their short axes.
fz_matrix ellipseSpace(ofd_xml *element)
{
    const float e = ofd_float_attribute(element, "Eccentricity", 0);
    if (e <= nothing || e >= 0.9999999f)
        return fz_identity;
    return fz_concat(fz_scale(1, std::sqrt(1 - e * e)), fz_rotate(ofd_float_attribute(element, "Angle", 0)));
}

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
        ends[i].centre = fz_transform_point(ends[i].centre, fz_invert_matrix(space));
        ends[i].radius = ofd_float_attribute(element, i ? "EndRadius" : "StartRadius", 0);
    }

    Gradient gradient = {};
    gradient.stops = readStops(ctx, doc, page, element, &gradient.count);
    if (!gradient.stops)
        return;
    fz_shade *shade = nullptr;
    fz_var(shade);
    fz_try(ctx)
    {
        shade = buildGradient(
            ctx, element, &gradient, ends, fz_transform_rect(area, fz_invert_matrix(matrix)));
        if (shade)
            fz_fill_shade(ctx, run->dev, shade, matrix, alpha, fz_default_color_params);
    }
    fz_always(ctx)
    {
        fz_drop_shade(ctx, shade);
        fz_free(ctx, gradient.stops);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- triangle meshes ----

const int coordinateBits = 24, componentBits = 8;

// Packs the points of the mesh; components are red, green and blue, or the alpha alone. Answers whether a
// point is transparent.
bool packPoints(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, fz_rect box,
    bool lattice, bool alphas, fz_buffer *out)
{
    bool transparent = false;
    int corner = 0; // of a triangle that has points of its own
    for (ofd_xml *point = fz_xml_find_down(element, "Point"); point;
         point = fz_xml_find_next(point, "Point")) {
        float color[4];
        readColor(ctx, doc, page, fz_xml_find_down(point, "Color"), color);
        transparent = transparent || color[3] < 1;
        int flag = 0;
        if (!lattice) {
            if (corner == 0)
                flag = fz_clampi(ofd_int_attribute(point, "EdgeFlag", 0), 0, 2);
            corner = flag ? 0 : (corner + 1) % 3;
            fz_append_byte(ctx, out, flag);
        }
        const float x = (ofd_float_attribute(point, "X", 0) - box.x0) / (box.x1 - box.x0);
        const float y = (ofd_float_attribute(point, "Y", 0) - box.y0) / (box.y1 - box.y0);
        fz_append_bits(ctx, out, int(x * ((1 << coordinateBits) - 1)), coordinateBits);
        fz_append_bits(ctx, out, int(y * ((1 << coordinateBits) - 1)), coordinateBits);
        for (int i = alphas ? 3 : 0; i < (alphas ? 4 : 3); ++i)
            fz_append_byte(ctx, out, int(std::clamp(color[i], 0.0f, 1.0f) * 255 + 0.5f));
    }
    return transparent;
}

fz_rect pointsBox(ofd_xml *element)
{
    fz_rect box = { 1e9f, 1e9f, -1e9f, -1e9f };
    for (ofd_xml *point = fz_xml_find_down(element, "Point"); point;
         point = fz_xml_find_next(point, "Point")) {
        const float x = ofd_float_attribute(point, "X", 0), y = ofd_float_attribute(point, "Y", 0);
        box = { std::min(box.x0, x), std::min(box.y0, y), std::max(box.x1, x), std::max(box.y1, y) };
    }
    return box;
}

fz_shade *buildMesh(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, bool alphas, bool *transparent)
{
    const bool lattice = fz_xml_is_tag(element, "LaGouraudShd");
    const int row = ofd_int_attribute(element, "VerticesPerRow", 0);
    const fz_rect box = pointsBox(element);
    if ((lattice && row < 2) || fz_is_empty_rect(box))
        return nullptr;
    fz_shade *shade = newShade(ctx, lattice ? FZ_MESH_TYPE5 : FZ_MESH_TYPE4);
    fz_try(ctx)
    {
        if (alphas) {
            fz_drop_colorspace(ctx, shade->colorspace);
            shade->colorspace = fz_keep_colorspace(ctx, fz_device_gray(ctx));
        }
        shade->u.m.vprow = row;
        shade->u.m.bpflag = 8;
        shade->u.m.bpcoord = coordinateBits;
        shade->u.m.bpcomp = componentBits;
        shade->u.m.x0 = box.x0;
        shade->u.m.x1 = box.x1;
        shade->u.m.y0 = box.y0;
        shade->u.m.y1 = box.y1;
        std::fill(shade->u.m.c1, shade->u.m.c1 + 4, 1.0f);
        shade->buffer = fz_malloc_struct(ctx, fz_compressed_buffer);
        shade->buffer->params.type = FZ_IMAGE_RAW;
        shade->buffer->buffer = fz_new_buffer(ctx, 1024);
        *transparent = packPoints(ctx, doc, page, element, box, lattice, alphas, shade->buffer->buffer);
        if (ofd_int_attribute(element, "Extend", 0) > 0) {
            ofd_xml *back = fz_xml_find_down(element, "BackColor");
            float color[4] = { 0, 0, 0, 1 };
            if (back)
                readColor(ctx, doc, page, back, color);
            shade->use_background = back != nullptr;
            std::copy(alphas ? color + 3 : color, alphas ? color + 4 : color + 3, shade->background);
        }
    }
    fz_catch(ctx)
    {
        fz_drop_shade(ctx, shade);
        fz_rethrow(ctx);
    }
    return shade;
}

void runMesh(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element,
    float alpha, fz_rect area)
{
    const fz_matrix matrix = ofd_state(run)->position;
    fz_shade *colors = nullptr, *alphas = nullptr;
    bool transparent = false, masked = false;
    fz_var(colors);
    fz_var(alphas);
    fz_var(masked);
    fz_try(ctx)
    {
        colors = buildMesh(ctx, doc, page, element, false, &transparent);
        if (colors && transparent) {
            alphas = buildMesh(ctx, doc, page, element, true, &transparent);
            const float black = 0;
            fz_begin_mask(ctx, run->dev, area, 1, fz_device_gray(ctx), &black, fz_default_color_params);
            fz_fill_shade(ctx, run->dev, alphas, matrix, 1, fz_default_color_params);
            fz_end_mask(ctx, run->dev);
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

typedef void RunShading(
    fz_context *, ofd_document *, ofd_page *, ofd_run_context *, ofd_xml *, float alpha, fz_rect area);

// Draws the shading as a picture, for a device that knows only those.
void runAsPicture(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element,
    float alpha, fz_rect area, RunShading *draw)
{
    const float finest = 300.0f / 72, largest = 2000; // pixels a unit, pixels a side
    const float width = area.x1 - area.x0, height = area.y1 - area.y0;
    const float scale = std::min(finest, largest / std::max(width, height));
    fz_device *const device = run->dev;
    fz_pixmap *pixels = nullptr;
    fz_image *image = nullptr;
    fz_var(pixels);
    fz_var(image);
    fz_try(ctx)
    {
        pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), std::max(1, int(width * scale)),
            std::max(1, int(height * scale)), nullptr, 1);
        fz_clear_pixmap(ctx, pixels);
        const fz_matrix place = fz_make_matrix(width, 0, 0, height, area.x0, area.y0);
        run->dev = fz_new_draw_device(
            ctx, fz_concat(fz_invert_matrix(place), fz_scale(float(pixels->w), float(pixels->h))), pixels);
        draw(ctx, doc, page, run, element, 1, area);
        fz_close_device(ctx, run->dev);
        image = fz_new_image_from_pixmap(ctx, pixels, nullptr);
        fz_fill_image(ctx, device, image, place, alpha, fz_default_color_params);
    }
    fz_always(ctx)
    {
        if (run->dev != device)
            fz_drop_device(ctx, run->dev);
        run->dev = device;
        fz_drop_image(ctx, image);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void ofd_run_shading(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    ofd_xml *element, float alpha, fz_rect area)
{
    const char *name = fz_xml_tag(element);
    RunShading *draw = nullptr;
    if (!strcmp(name, "AxialShd") || !strcmp(name, "RadialShd"))
        draw = runGradient;
    else if (!strcmp(name, "GouraudShd") || !strcmp(name, "LaGouraudShd"))
        draw = runMesh;
    if (!draw || fz_is_empty_rect(area))
        return;
    if (doc->run_flags & RUN_PLAIN_DEVICE)
        runAsPicture(ctx, doc, page, run, element, alpha, area, draw);
    else
        draw(ctx, doc, page, run, element, alpha, area);
}
