/*
 * Works out how an object is drawn and prepares its strokes for MuPDF. Each element is read into
 * an Overlay that marks which values it gives, and apply lays just those over the inherited ones.
 * References are followed to their far end first, so nearer elements override farther ones and the
 * object itself has the last word. The functions at the end turn the result into a stroke state
 * and keep thin lines visible.
 */
#include "engine/ofd/run/graphic_unit.h"

#include "engine/ofd/read/values.h"
#include "engine/ofd/run/resources.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

const int relativeLimit = 64; // draw parameters may refer to each other in a circle
const float nothing = 1.1920929e-7f;

// Bits of Overlay::given. A value may be given and still equal the default, so the value alone
// cannot tell whether to override.
enum { WIDTH = 1, JOIN = 2, CAP = 4, MITER = 8, OFFSET = 16, DASH = 32, FILL = 64, STROKE = 128 };

// What one element says; the rest stays as it was.
struct Overlay {
    int given = 0;
    float width_factor = 1; // for a width that is not given here
    const char *relative = nullptr;
    ofd_draw_param param;
};

int indexOf(const char *text, const char *const *names, int count)
{
    // Starts at 1 because unknown text gets 0 anyway, the same as the first name.
    for (int i = 1; i < count; ++i)
        if (!strcmp(text, names[i]))
            return i;
    return 0;
}

void readOverlay(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, Overlay *out)
{
    // The order of both lists must follow MuPDF's fz_linecap and fz_linejoin, as the index is cast
    // to them.
    static const char *const caps[] = { "Butt", "Round", "Square", "Triangle" };
    static const char *const joins[] = { "Miter", "Round", "Bevel" };
    ofd_draw_param &param = out->param;
    for (ofd_xml_attr *at = kw_xml_first_attribute(element); at; at = kw_xml_next_attribute(at)) {
        const char *name = kw_xml_attribute_name(at), *value = kw_xml_attribute_value(at);
        if (!strcmp(name, "LineWidth")) {
            if (!strcmp(value, "inf"))
                continue;
            const float width = ofd_parse_float(value, nullptr);
            // A width of zero or less is no width of its own but a third of the inherited one:
            // 0.36 becomes 0.12. WIDTH stays unset so that apply takes the inherited value.
            if (width <= nothing) {
                out->width_factor = 1 / 3.0f;
            } else {
                param.line_width = width;
                out->given |= WIDTH;
            }
        } else if (!strcmp(name, "Cap")) {
            param.cap = fz_linecap(indexOf(value, caps, 4));
            out->given |= CAP;
        } else if (!strcmp(name, "Join")) {
            param.join = fz_linejoin(indexOf(value, joins, 3));
            out->given |= JOIN;
        } else if (!strcmp(name, "MiterLimit")) {
            param.miter_limit = ofd_parse_float(value, nullptr);
            out->given |= MITER;
        } else if (!strcmp(name, "DashOffset")) {
            param.dash_offset = ofd_parse_float(value, nullptr);
            out->given |= OFFSET;
        } else if (!strcmp(name, "DashPattern")) {
            // This text and that of Relative still belong to the XML, so an overlay that is to
            // outlive it needs copies.
            param.dash_pattern = value;
            out->given |= DASH;
        } else if (!strcmp(name, "Relative")) {
            out->relative = value;
        }
    }
    for (ofd_xml *child = fz_xml_down(element); child; child = fz_xml_next(child)) {
        if (fz_xml_is_tag(child, "FillColor")) {
            ofd_parse_color(ctx, doc, page, child, &param.fill);
            out->given |= FILL;
        } else if (fz_xml_is_tag(child, "StrokeColor")) {
            ofd_parse_color(ctx, doc, page, child, &param.stroke);
            out->given |= STROKE;
        }
    }
}

void apply(const Overlay &from, ofd_draw_param *to)
{
    const ofd_draw_param &param = from.param;
    to->line_width = (from.given & WIDTH ? param.line_width : to->line_width) * from.width_factor;
    if (from.given & JOIN)
        to->join = param.join;
    if (from.given & CAP)
        to->cap = param.cap;
    if (from.given & MITER)
        to->miter_limit = param.miter_limit;
    if (from.given & OFFSET)
        to->dash_offset = param.dash_offset;
    if (from.given & DASH)
        to->dash_pattern = param.dash_pattern;
    if (from.given & FILL)
        to->fill = param.fill;
    if (from.given & STROKE)
        to->stroke = param.stroke;
}

// Draw parameters are read once for all objects that use them. One that holds elements of its resource file
// (a pattern, a shading) is not kept, for it would have to outlive that file.
void *buildOverlay(fz_context *ctx, ofd_document *doc, const ofd_res *res)
{
    Overlay read;
    readOverlay(ctx, doc, res->page, res->element, &read);
    // Null makes applyResource read the element afresh for each use.
    if (read.param.fill.element || read.param.stroke.element)
        return nullptr;
    const char *texts[2] = { read.param.dash_pattern, read.relative };
    const size_t lengths[2] = { texts[0] ? strlen(texts[0]) + 1 : 0, texts[1] ? strlen(texts[1]) + 1 : 0 };
    // Overlay and texts share one block, so that a single fz_free releases them all.
    char *block = static_cast<char *>(fz_malloc(ctx, sizeof(Overlay) + lengths[0] + lengths[1]));
    char *copies = block + sizeof(Overlay);
    if (lengths[0])
        read.param.dash_pattern = static_cast<char *>(memcpy(copies, texts[0], lengths[0]));
    if (lengths[1])
        read.relative = static_cast<char *>(memcpy(copies + lengths[0], texts[1], lengths[1]));
    // Copied only after both pointers were turned to the texts inside the block. Overlay must stay
    // a plain structure for this: no constructor or destructor runs for the copy.
    memcpy(static_cast<void *>(block), &read, sizeof read);
    return block;
}

const ofd_res_kind overlays = { "DrawParams", buildOverlay, fz_free, nullptr };

void applyResource(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id, ofd_draw_param *param, int depth)
{
    Overlay own;
    const Overlay *found = static_cast<const Overlay *>(ofd_load_res(ctx, doc, page, &overlays, id));
    // Nothing found may also mean that buildOverlay refused to keep it, so the element is looked
    // for before giving up.
    if (!found) {
        ofd_xml *element = ofd_load_draw_param(ctx, doc, page, id);
        if (!element)
            return;
        readOverlay(ctx, doc, page, element, &own);
        found = &own;
    }
    // The referred parameter goes first, so that this one can override it. In a circle the depth
    // ends the recursion, and what was read so far is still applied.
    if (found->relative && depth < relativeLimit)
        applyResource(ctx, doc, page, found->relative, param, depth + 1);
    apply(*found, param);
}

} // namespace

void parse_draw_param(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, ofd_draw_param *param)
{
    Overlay own;
    readOverlay(ctx, doc, page, element, &own);
    if (own.relative)
        applyResource(ctx, doc, page, own.relative, param, 1);
    apply(own, param);
}

void ofd_parse_graphic_unit(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element, ofd_graphic_unit *unit)
{
    if (const char *name = fz_xml_att(element, "Name"))
        unit->name = name;
    unit->visible = !ofd_is_false(fz_xml_att(element, "Visible"));
    // Without an Alpha the inherited value stays; one of 300 is cut to 255. Visible, in contrast,
    // is set anew for each element.
    unit->alpha = fz_clampi(ofd_int_attribute(element, "Alpha", unit->alpha), 0, 255);

    // A layer's draw parameter holds for its objects, also for those in blocks.
    const char *id = fz_xml_att(element, "DrawParam");
    // Climbs through nested blocks and stops after the first ancestor that is none, having read
    // its DrawParam too. An object's own DrawParam, even an empty one, keeps the loop from
    // starting.
    for (ofd_xml *at = fz_xml_up(element); !id && at; at = fz_xml_up(at)) {
        id = fz_xml_att(at, "DrawParam");
        if (!fz_xml_is_tag(at, "PageBlock"))
            break;
    }
    if (id && *id)
        applyResource(ctx, doc, page, id, &unit->param, 0);
    parse_draw_param(ctx, doc, page, element, &unit->param);
}

fz_stroke_state *ofd_new_stroke_state(
    fz_context *ctx, const ofd_draw_param *param, float width, const fz_path *path)
{
    float dashes[32], total = 0;
    int count = 0;
    for (const char *text = param->dash_pattern; text && count < 32;) {
        const char *end;
        const float dash = ofd_parse_float(text, &end);
        // Text that is no number ends the pattern; without this the loop would stay at the same
        // place.
        if (end == text)
            break;
        dashes[count] = std::fabs(dash);
        total += dashes[count++];
        text = *end == ',' ? end + 1 : end;
    }
    // An odd pattern means lines and gaps in turns: MuPDF forgets that when the offset is longer than it.
    if (count % 2 && count <= 16) {
        // Doubling must fit the 32 places, hence the limit of 16. total is not doubled, so the
        // phase below wraps at 2 * total: an offset of -1 with dashes of 3 in all becomes 5.
        std::copy_n(dashes, count, dashes + count);
        count *= 2;
    }
    // Dashes too short to be seen make a solid line, and no million of pieces.
    const fz_rect bounds = count && path ? fz_bound_path(ctx, path, nullptr, fz_identity) : fz_empty_rect;
    // With dashes of 1 in all, a path whose bounds measure more than 100000 across is drawn solid.
    // Without a pattern total is 0, which leads here too.
    if (total < 0.01f || std::hypot(bounds.x1 - bounds.x0, bounds.y1 - bounds.y0) > 1e5f * total)
        count = 0;
    // The dash list is sized by count, which must not change any more. The caller owns the result.
    fz_stroke_state *stroke = fz_new_stroke_state_with_dash_len(ctx, count);
    stroke->start_cap = stroke->dash_cap = stroke->end_cap = param->cap;
    stroke->linejoin = param->join;
    stroke->linewidth = width;
    stroke->miterlimit = param->miter_limit;
    // MuPDF draws a solid line where dashes begin before it.
    stroke->dash_phase = param->dash_offset < 0 ? std::fmod(param->dash_offset, 2 * total) + 2 * total
                                                : param->dash_offset;
    stroke->dash_len = count;
    memcpy(stroke->dash_list, dashes, size_t(count) * sizeof *dashes);
    return stroke;
}

float ofd_visible_width(float width, fz_matrix matrix, float minimum)
{
    const float expansion = fz_matrix_expansion(matrix), drawn = width * expansion;
    // minimum is in device units, the result in the object's own. A width of 0.1 at an expansion
    // of 2 draws as 0.2; for a minimum of 1 it becomes 0.5. The test of expansion avoids dividing
    // by zero for a collapsed matrix.
    return drawn < minimum - 0.01f && expansion > nothing ? minimum / expansion : width;
}
