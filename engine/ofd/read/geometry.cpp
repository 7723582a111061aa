/*
 * Turns the text of box attributes and elements into numbers and answers questions about a page's
 * size, rotation and watermarks. Boxes are in millimetres; the conversion to device units uses the
 * document's dpi. Page data is filled in on demand, so the functions that read a page's boxes,
 * rotation or matrix have ofd_complete_page run first. The watermark search instead follows the
 * annotation list to the file of each listed page until it finds one.
 */
#include "engine/ofd/read/geometry.h"

#include "engine/fitz/util.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"

#include <cmath>
#include <cstdio>
#include <cstring>

// Indexed by box kind, so the order must be that of the BOX_ constants; ofd_read_boxes relies on
// it.
const char *const ofd_box_names[4] = { "PhysicalBox", "ApplicationBox", "BleedBox", "ContentBox" };

static fz_rect scaled(fz_rect rect, float factor)
{
    return fz_make_rect(rect.x0 * factor, rect.y0 * factor, rect.x1 * factor, rect.y1 * factor);
}

// An inch has 25.4 mm: at 254 dpi, 10 mm become 100 units.
fz_rect ofd_rect_mm_to_px(const ofd_document *doc, fz_rect rect) { return scaled(rect, doc->dpi / 25.4f); }

// A side under a ten-thousandth of a millimetre counts as none, and one such side is enough.
bool ofd_box_is_empty(const ofd_box &box) { return std::fabs(box.w) < 1e-4f || std::fabs(box.h) < 1e-4f; }

int ofd_parse_numbers(const char *text, float *numbers, int count)
{
    const float limit = 1e7f; // a page of ten kilometres
    int found = 0;
    while (text && found < count) {
        text += strspn(text, " ,\t\r\n");
        const char *end;
        const float number = ofd_parse_float(text, &end);
        // Nothing could be read, so the rest is left alone: "10, 20 x 5" answers 2. Without this
        // stop the loop would stay at the same place for ever.
        if (end == text)
            break;
        numbers[found++] = fz_clamp(number, -limit, limit);
        text = end;
    }
    return found;
}

ofd_box ofd_parse_box(const char *text)
{
    // Stay in force for what the text leaves out: "5 7" gives a box of 1 by 1 at 5, 7.
    float numbers[4] = { 0, 0, 1, 1 };
    ofd_box box;
    if (!ofd_parse_numbers(text, numbers, 4))
        return box;
    // A negative size is turned round so that x and y are the smaller corner: "10 10 -4 5" becomes
    // x 6, y 10, w 4, h 5.
    box.w = std::fabs(numbers[2]);
    box.h = std::fabs(numbers[3]);
    box.x = fz_min(numbers[0], numbers[0] + numbers[2]);
    box.y = fz_min(numbers[1], numbers[1] + numbers[3]);
    return box;
}

fz_rect ofd_boundary_of(ofd_xml *element)
{
    return ofd_box_rect(ofd_parse_box(fz_xml_att(element, "Boundary")));
}

std::string ofd_box_text(const ofd_box &box)
{
    std::string text;
    for (const float number : { box.x, box.y, box.w, box.h }) {
        text += text.empty() ? "" : " ";
        // Calculated in double: 12.34567 becomes 12.3457, while -0.00001 rounds to minus zero,
        // which adding 0.0 makes plain zero.
        ofd_append_number(&text, std::round(double(number) * 1e4) / 1e4 + 0.0); // never "-0"
    }
    return text;
}

void ofd_read_boxes(ofd_xml *area, ofd_box boxes[4])
{
    for (int kind = BOX_PHYSICAL; kind <= BOX_CONTENT; ++kind)
        boxes[kind] = ofd_parse_box(kw_xml_get_text(fz_xml_find_down(area, ofd_box_names[kind])));
}

int ofd_get_page_box(fz_context *ctx, ofd_document *doc, int kind, int number, ofd_box *out)
{
    if (!doc || !out || kind < BOX_PHYSICAL || kind > BOX_CONTENT)
        return OFD_ERROR_ARGUMENT;
    static const ofd_box none[4];
    const ofd_box *defaults = doc->active ? doc->active->boxes : none;
    // For the document's own box the first page stands by, in case the default is empty.
    fixpage *fix = ofd_find_page(doc, number > 0 ? number : 1);
    // The document's box does not cost the loading of a page as long as its default has a size.
    const bool needsPage = number > 0 || ofd_box_is_empty(defaults[kind]);
    int code = 0;
    fz_var(code);
    if (fix && needsPage) {
        fz_try(ctx) ofd_complete_page(ctx, doc, fix);
        fz_catch(ctx) code = ofd_caught(ctx);
    }
    // A page that is missing or could not be completed leaves the defaults, so out is filled even
    // when an error code is returned.
    const ofd_box *boxes = fix && needsPage && !code ? fix->boxes : defaults;
    *out = !ofd_box_is_empty(boxes[kind]) ? boxes[kind] : boxes[BOX_PHYSICAL];
    return code;
}

float ofd_get_page_rotation(fz_context *ctx, ofd_document *doc, int number)
{
    fixpage *fix = ofd_find_page(doc, number);
    if (!fix)
        return 0;
    fz_try(ctx) ofd_complete_page(ctx, doc, fix);
    // A page that cannot be completed counts as not turned; the error goes no further.
    fz_catch(ctx) return 0;
    return fix->rotation;
}

int ofd_quarter_turns(fz_context *ctx, ofd_document *doc, int number)
{
    // Rounds to the nearest quarter and wraps: 450 degrees give 5 and so 1, and -90 give -1, whose
    // two lowest bits are 3.
    return int(std::lround(ofd_get_page_rotation(ctx, doc, number) / 90)) & 3;
}

int ofd_transform_page_rect(fz_context *ctx, ofd_document *doc, int number, fz_rect *rect)
{
    fixpage *fix = ofd_find_page(doc, number);
    if (!fix || !rect)
        return OFD_ERROR_GENERIC;
    ofd_get_page_rotation(ctx, doc, number); // completes the page
    *rect = fz_transform_rect(*rect, fix->matrix);
    return 0;
}

void ofd_rotated_extent(float width, float height, float scale, float degrees, float *dx, float *dy)
{
    // Measures the upright rectangle around the turned one: 100 by 50 at scale 2 and 90 degrees
    // gives 100 by 200.
    const fz_rect turned = fz_transform_rect(
        fz_make_rect(0, 0, width * scale, height * scale), fz_rotate(degrees));
    *dx = turned.x1 - turned.x0;
    *dy = turned.y1 - turned.y0;
}

static bool hasWatermark(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path);
    bool found = false;
    // Looks at the direct children of the root and stops at the first match; the comparison is
    // case sensitive.
    for (ofd_xml *node = entry ? fz_xml_down(entry->xml) : nullptr; node && !found;
         node = fz_xml_next(node)) {
        const char *type = fz_xml_att(node, "Type");
        found = type && !strcmp(type, "Watermark");
    }
    ofd_drop_entry(ctx, entry);
    return found;
}

int ofd_has_watermark(fz_context *ctx, ofd_document *doc)
{
    const std::string path = doc ? ofd_get_annotations_path(ctx, doc) : std::string();
    ofd_entry *entry = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
    bool found = false;
    // The location is resolved against the folder of the annotation list, not the package root.
    // The first page with a watermark ends the walk.
    for (ofd_xml *page = entry ? fz_xml_down(entry->xml) : nullptr; page && !found; page = fz_xml_next(page))
        if (const char *location = kw_xml_get_text(fz_xml_find_down(page, "FileLoc")))
            found = hasWatermark(ctx, doc, ofd_part_path(ctx, doc, ofd_path_folder(path), location).c_str());
    ofd_drop_entry(ctx, entry);
    return found;
}
