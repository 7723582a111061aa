// Picture objects, and shadings as the colour of a path.
#include "engine/fitz/xml.h"
#include "engine/ofd/write/color_elements.h"
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"

#include <algorithm>
#include <cmath>

void ofd_write_image(
    fz_context *ctx, ofd_page_device *device, int resource, int mask, fz_matrix ctm, float alpha)
{
    fz_buffer *out = device->out;
    fz_rect box = fz_transform_rect(fz_unit_rect, ctm);
    const float least = 0.01f; // a Boundary without width shows nothing
    box.x1 = std::max(box.x1, box.x0 + least);
    box.y1 = std::max(box.y1, box.y0 + least);
    fz_append_string(ctx, out, "<ofd:ImageObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_object_id(ctx, device->resources));
    // Within an object, coordinates count from the Boundary's corner. A matrix of {20, 0, 0, 10,
    // 30, 40} is written as 20 0 0 10 0 0, and with an origin of 0 the Boundary as 30 40 20 10.
    ofd_put_attribute(ctx, out, "CTM", { ctm.a, ctm.b, ctm.c, ctm.d, ctm.e - box.x0, ctm.f - box.y0 }, 4);
    const fz_point &origin = device->origin;
    ofd_put_attribute(
        ctx, out, "Boundary", { box.x0 - origin.x, box.y0 - origin.y, box.x1 - box.x0, box.y1 - box.y0 }, 4);
    const int opacity = int(std::lround(std::clamp(alpha * device->alpha, 0.f, 1.f) * 255));
    if (opacity < 255)
        ofd_put_attribute(ctx, out, "Alpha", opacity);
    ofd_put_attribute(ctx, out, "ResourceID", resource);
    if (mask)
        ofd_put_attribute(ctx, out, "ImageMask", mask);
    fz_append_byte(ctx, out, '>');
    // The clips are in page coordinates, so the box's corner goes along to shift them.
    ofd_put_clips(ctx, device, box, box.x0, box.y0);
    fz_append_string(ctx, out, "</ofd:ImageObject>\n");
}

namespace {

// ---- shadings along an axis ----

typedef ofd_axial_stop Stops[256];

// As few stops as show the same colours. A shading's function has 256 samples.
int readStops(fz_context *ctx, const fz_shade *shade, fz_color_params params, Stops stops)
{
    float colors[256][3];
    for (int i = 0; i < 256; ++i) {
        fz_convert_color(
            ctx, shade->colorspace, shade->function[i], fz_device_rgb(ctx), colors[i], nullptr, params);
        for (float &value : colors[i])
            value = std::clamp(value, 0.f, 1.f) * 255;
    }
    // True when no sample between the two is more than 1.5 of 255 off the straight line, in any
    // channel.
    const auto straight = [&](int from, int to) {
        for (int i = from + 1; i < to; ++i)
            for (int c = 0; c < 3; ++c) {
                const float part = float(i - from) / float(to - from);
                if (std::fabs(colors[from][c] + (colors[to][c] - colors[from][c]) * part - colors[i][c])
                    > 1.5f)
                    return false;
            }
        return true;
    };
    int count = 0;
    for (int at = 0; at < 256;) {
        stops[count++] = { at / 255.0, { colors[at][0], colors[at][1], colors[at][2], 0 } };
        int next = at + 1;
        // Halving steps look for a far stop in eight tries. An even run of colour goes from 1 to
        // 129, 193 and on to 255, so two stops are enough. Sample 255 always becomes the last
        // stop, as no step may pass it.
        for (int step = 128; step > 0; step /= 2)
            if (next + step < 256 && straight(at, next + step))
                next += step;
        at = next;
    }
    return count;
}

// The axis on the page. A matrix that is no turn and no zoom would lean the lines of equal colour: the end
// moves to where the colours run square to the axis again.
void readAxis(const fz_shade *shade, fz_matrix ctm, fz_point ends[2])
{
    const fz_matrix matrix = fz_concat(shade->matrix, ctm), back = fz_invert_matrix(matrix);
    const float(*coords)[3] = shade->u.l_or_r.coords;
    const float dx = coords[1][0] - coords[0][0], dy = coords[1][1] - coords[0][1];
    // The lower limits here and below keep an axis of no length from dividing by zero; its end
    // then falls on its start.
    const float square = std::max(dx * dx + dy * dy, 1e-12f);
    // How the place along the axis grows with x and y of the page.
    const float gx = (back.a * dx + back.b * dy) / square, gy = (back.c * dx + back.d * dy) / square;
    const float growth = std::max(gx * gx + gy * gy, 1e-12f);
    ends[0] = fz_transform_point_xy(coords[0][0], coords[0][1], matrix);
    // The end lies where the place along the axis has grown by 1. For an axis from (0, 0) to (10,
    // 0) at scale 2, gx is 0.05 and growth 0.0025, so the end is 20 from the start.
    ends[1] = fz_make_point(ends[0].x + gx / growth, ends[0].y + gy / growth);
}

void putAxis(fz_context *ctx, fz_buffer *out, const fz_shade *shade, fz_matrix ctm, fz_color_params params)
{
    Stops stops;
    ofd_axial_shading axis = {};
    fz_point ends[2];
    readAxis(shade, ctm, ends);
    axis.start = ends[0];
    axis.end = ends[1];
    // 1 extends the colours before the start, 2 beyond the end, 3 both ways.
    axis.extend = (shade->u.l_or_r.extend[0] ? 1 : 0) + (shade->u.l_or_r.extend[1] ? 2 : 0);
    axis.components = 3;
    axis.count = readStops(ctx, shade, params, stops);
    axis.stops = stops;
    // The element only holds the shading made below it: the child alone is written, and the whole
    // tree dropped.
    ofd_xml *parent = kw_xml_new_element(ctx, "ofd", "PathObject", nullptr);
    fz_try(ctx)
    {
        ofd_write_axial_shading(ctx, parent, &axis, false);
        kw_xml_write_element(ctx, out, fz_xml_down(parent));
    }
    fz_always(ctx) kw_drop_xml_tree(ctx, parent);
    fz_catch(ctx) fz_rethrow(ctx);
}

struct Shading {
    fz_shade *shade;
    fz_matrix ctm;
    fz_color_params params;
};

void drawShading(fz_context *ctx, fz_device *to, const void *what)
{
    const Shading *shading = static_cast<const Shading *>(what);
    // Alpha is 1 here, as ofd_write_shade hands it to ofd_write_picture: given in both places, 0.5
    // would count as 0.25.
    fz_fill_shade(ctx, to, shading->shade, shading->ctm, 1, shading->params);
}

} // namespace

void ofd_write_shade(fz_context *ctx, ofd_page_device *device, fz_shade *shade, fz_matrix ctm, float alpha,
    fz_color_params params)
{
    // An extended shading may reach on without end; the clip's bounds make it a rectangle that can
    // be written as the path below.
    const fz_rect area = fz_intersect_rect(fz_bound_shade(ctx, shade, ctm), ofd_top_clip(device)->bounds);
    if (fz_is_empty_rect(area))
        return;
    // putAxis writes neither alpha nor a background, and reads the colours from the samples along
    // an axis: whatever needs more becomes a picture. The device's alpha counts, too, so an opaque
    // shading within a group at 0.5 is not plain.
    const bool plain = shade->type == FZ_LINEAR && shade->use_function && !shade->use_background
        && alpha * device->alpha >= 1;
    if (!plain) {
        const Shading shading = { shade, ctm, params };
        ofd_write_picture(ctx, device, area, 100, drawShading, &shading, alpha);
        return;
    }
    fz_buffer *out = device->out;
    fz_append_string(ctx, out, "<ofd:PathObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_object_id(ctx, device->resources));
    ofd_put_boundary(ctx, device);
    fz_append_string(ctx, out, " Fill=\"true\" Stroke=\"false\">");
    ofd_put_clips(ctx, device, area);
    putAxis(ctx, out, shade, ctm, params);
    fz_append_string(ctx, out, "<ofd:AbbreviatedData>");
    ofd_put_rectangle(ctx, out, area);
    fz_append_string(ctx, out, "</ofd:AbbreviatedData>\n</ofd:PathObject>\n");
}
