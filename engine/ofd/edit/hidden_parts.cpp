/*
 * Finds the places where texts and pictures of a page are hidden by opaque pictures or filled
 * rectangles drawn after them. The page's elements are first numbered in drawing order, then the
 * objects that may cover something are sorted into horizontal strips of the page. Each text or
 * picture is compared just with the covers in the strips it reaches. Costly questions, such as
 * whether a picture is opaque, wait until the boxes are known to overlap, and their answers are
 * kept. The result struct also holds the working tables, so it should come in empty.
 */
#include "engine/ofd/edit/hidden_parts.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/letter_shape.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/object_attrs.h"
#include "engine/ofd/edit/unit_objects.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/write/device.h"
#include "engine/ofd/run/image.h"
#include "engine/ofd/run/path_data.h"

#include <algorithm>

namespace {

// In this order: the strips of a page, the places noted for one object, and the levels of nesting
// that are followed.
const int rowCount = 64, mostPlaces = 32, deepest = 64;

// Many pictures have an alpha channel and make no use of it.
bool isOpaque(fz_context *ctx, fz_image *image)
{
    if (!image || image->mask || image->imagemask || image->use_colorkey)
        return false;
    const fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    // JPEG has no alpha channel, so the picture need not be decoded to know.
    if (stored && stored->params.type == FZ_IMAGE_JPEG)
        return true;
    fz_pixmap *pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
    const bool opaque = kw_is_opaque(pixels);
    fz_drop_pixmap(ctx, pixels);
    return opaque;
}

bool hasOpaquePicture(fz_context *ctx, kwpw_object *object)
{
    // A negative value means not yet known. It is set to 0 before loading, so a picture that
    // raises an error counts as not opaque the next time and is not loaded again.
    if (object->opaque >= 0)
        return object->opaque;
    object->opaque = 0;
    fz_image *image = ofd_load_image(ctx, object->page->doc, object->page, nullptr, object->element);
    fz_try(ctx) object->opaque = isOpaque(ctx, image);
    fz_always(ctx) fz_drop_image(ctx, image);
    fz_catch(ctx) fz_rethrow(ctx);
    return object->opaque;
}

fz_rect filledRectangle(fz_context *ctx, const kwpw_object *object, fz_matrix matrix)
{
    const char *data = kw_xml_get_text(fz_xml_find_down(object->element, "AbbreviatedData"));
    return kw_with(ctx, ofd_parse_abbreviated_data(ctx, data ? data : "", false, nullptr), fz_drop_path,
        [=](const fz_path *path) {
            // Bounded without a stroke, since only the filled area counts. A shape that is no
            // rectangle gives the empty one and so hides nothing.
            return kw_is_rectangle(ctx, path, matrix) ? fz_bound_path(ctx, path, nullptr, matrix)
                                                      : fz_empty_rect;
        });
}

// By what its element says.
bool saysToCover(const kwpw_object *object)
{
    ofd_xml *element = object->element;
    // Whatever lets something shine through or cuts the object rules it out, and a BlendMode does
    // so whatever its value.
    if (ofd_int_attribute(element, "Alpha", 255) < 255 || fz_xml_att(element, "BlendMode")
        || fz_xml_find_down(element, "Clips"))
        return false;
    // A picture passes on its attributes alone; its pixels are looked at later, in coveredBy.
    if (object->kind != KWPW_OBJECT_PATH)
        return object->kind == KWPW_OBJECT_IMAGE;
    ofd_xml *color = fz_xml_find_down(element, "FillColor");
    return ofd_is_true(fz_xml_att(element, "Fill")) && color && !fz_xml_down(color) // no pattern
        && ofd_int_attribute(color, "Alpha", 255) == 255;
}

bool mayCover(kwpw_object *object)
{
    // Negative until first asked. The answer stays with the object, so it holds only while the
    // element is unchanged.
    if (object->covers < 0)
        object->covers = saysToCover(object);
    return object->covers;
}

fz_rect coveredBy(fz_context *ctx, kwpw_object *object)
{
    // The object's own matrix applies first, then the shift to the corner of its box.
    const fz_matrix matrix = fz_concat(
        ofd_object_matrix(object), fz_translate(object->box.x0, object->box.y0));
    fz_rect place = fz_empty_rect;
    if (object->kind == KWPW_OBJECT_PATH)
        place = filledRectangle(ctx, object, matrix);
    else if (fz_is_rectilinear(matrix) && hasOpaquePicture(ctx, object))
        place = fz_transform_rect(fz_unit_rect, matrix);
    // Nothing is drawn outside the box. With a box from (10, 10) to (60, 40) and no matrix of its
    // own, a rectangle of 100 by 20 at the origin lands on (10, 10) to (110, 30) and covers (10,
    // 10) to (60, 30).
    return fz_intersect_rect(place, object->box);
}

// Those in layers of that place.
void numberObjects(ofd_xml *parent, int wanted, int place, int depth, ofd_hidden_parts *parts)
{
    for (ofd_xml *element = fz_xml_down(parent); element && depth < deepest; element = fz_xml_next(element)) {
        // A layer sets the place for what is in it, while a block inherits the one around it. An
        // element that shows a unit gets no number itself; the unit's objects are numbered where
        // it stands.
        if (fz_xml_is_tag(element, "Layer"))
            numberObjects(element, wanted, ofd_layer_place(element), depth + 1, parts);
        else if (fz_xml_is_tag(element, "PageBlock"))
            numberObjects(element, wanted, place, depth + 1, parts);
        else if (parts->units.count(element) && place == wanted) // its objects are among the page's
            numberObjects(
                fz_xml_find_down(parts->units[element], "Content"), wanted, place, depth + 1, parts);
        else if (place == wanted)
            parts->order.emplace(element, int(parts->order.size()));
    }
}

int rowAt(const ofd_page *page, float y)
{
    const ofd_box &sheet = page->fix->boxes[BOX_PHYSICAL];
    // On a sheet from 0 to 320 a strip is 5 high: y = 12 gives 2.4 and so row 2, y = 400 is held
    // at row 63, and what lies above the sheet falls into row 0.
    const float row = (y - sheet.y) / std::max(sheet.h, 1.f) * rowCount;
    return row > 0 ? int(std::min(row, float(rowCount - 1))) : 0;
}

void collectCovers(const ofd_page *page, ofd_hidden_parts *parts)
{
    parts->rows.resize(rowCount);
    for (const kwpw_block *block : page->objects->blocks) {
        kwpw_object *object = block->objects.front();
        const auto order = parts->order.find(object->element);
        if (order == parts->order.end() || !mayCover(object))
            continue;
        const int first = rowAt(page, object->box.y0), last = rowAt(page, object->box.y1);
        // Rows hold positions and not pointers, because covers may move in memory as it grows. The
        // size before the push is the position that this one gets.
        for (int row = first; row <= last; ++row)
            parts->rows[size_t(row)].push_back(parts->covers.size());
        parts->covers.push_back({ object, order->second, first, false, fz_empty_rect });
    }
}

void findParts(fz_context *ctx, ofd_hidden_parts *parts, kwpw_object *object, int order)
{
    const int first = rowAt(object->page, object->seen.y0), last = rowAt(object->page, object->seen.y1);
    const size_t before = parts->found.size();
    for (int row = first; row <= last; ++row)
        for (const size_t number : parts->rows[size_t(row)]) {
            ofd_hidden_parts::cover &cover = parts->covers[number];
            // What is seen in the place of a text that shows nothing is the scanned page below it.
            const bool isSeen = object->unseen && cover.object->kind == KWPW_OBJECT_IMAGE;
            // A cover hides only what was drawn before it, which also keeps an object from hiding
            // itself. One that spans rows 3 to 9 meets a text in rows 5 to 7 at row 5 and is
            // skipped in 6 and 7.
            if ((cover.order <= order && !isSeen)
                || std::max(cover.first_row, first) != row // it was met in an earlier one
                || fz_is_empty_rect(fz_intersect_rect(cover.object->box, object->seen)))
                continue;
            if (!cover.known) {
                cover.known = true;
                cover.place = coveredBy(ctx, cover.object);
            }
            const fz_rect place = isSeen ? cover.object->seen : cover.place;
            if (fz_is_empty_rect(fz_intersect_rect(place, object->seen)))
                continue;
            const bool whole = fz_contains_rect(place, object->seen);
            // One cover that hides the whole object makes the partial places found so far
            // needless, so they are taken back and the search ends.
            if (whole)
                parts->found.resize(before);
            parts->found.push_back({ object, place });
            if (whole || parts->found.size() == before + mostPlaces)
                return;
        }
}

} // namespace

void ofd_find_hidden_parts(fz_context *ctx, ofd_page *page, ofd_hidden_parts *parts)
{
    // Without a possible cover the page's tree need not be read or numbered.
    const std::vector<kwpw_block *> &blocks = ofd_page_load_objects(ctx, page)->blocks;
    if (std::none_of(blocks.begin(), blocks.end(),
            [](const kwpw_block *block) { return mayCover(block->objects.front()); }))
        return;
    parts->order.reserve(blocks.size());
    for (const ofd_own_unit *unit : page->objects->units)
        parts->units.emplace(unit->holder, unit->element);
    ofd_entry *entry = ofd_read_entry_push(ctx, page->doc, nullptr, page->fix->path.c_str());
    // One pass for each place numbers objects of a lower place first, wherever their layers stand
    // in the file.
    for (int place = 0; place < 3; ++place)
        for (ofd_xml *node = fz_xml_down(entry ? entry->xml : nullptr); node; node = fz_xml_next(node))
            if (fz_xml_is_tag(node, "Content"))
                numberObjects(node, place, ofd_layer_place(nullptr), 0, parts);
    ofd_drop_entry(ctx, entry);
    collectCovers(page, parts);
    for (const kwpw_block *block : blocks) {
        kwpw_object *object = block->objects.front();
        const auto order = parts->order.find(object->element);
        if (order != parts->order.end()
            && (object->kind == KWPW_OBJECT_TEXT || object->kind == KWPW_OBJECT_IMAGE))
            findParts(ctx, parts, object, order->second);
    }
}
