// What annotations are and say.
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/color.h"
#include "engine/ofd/run/fonts.h"
#include "engine/ofd/run/image.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/run/resources.h"
#include "engine/pdf/masks.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/page_list.h"

#include <cmath>
#include <cstdio>
#include <ctime>

// Answers come from two places: the annotation's record, which holds flags, and its XML element,
// whose texts, numbers and colours are parsed when asked for. Page calls find the record in the
// page's list, and from a record the way leads back through its page to the document handle.
// Getters for objects of the appearance come in pairs around one reader, where ID 0 means the
// first that fits. Work that needs a MuPDF context runs inside kwpw_guard. Hiding and
// kwpw_annot_notify mark pages as stale through kwpw_show_anew, and the last part writes
// annotations out as XML.
kwpw_document *kwpw_owner(kwpw_annot *annot)
{
    return annot ? kwpw_record(annot)->page->doc->handle : nullptr;
}

// ---- the page's list ----

ofd_page *kwpw_annot_page(kwpw_page *page)
{
    // page->doc is followed only after kwpw_has, which turns away a null page and a kind of
    // document that has no annotation list.
    return kwpw_has(kwpw_owner(page), &kwpw_kind::annot_page) ? page->doc->kind->annot_page(page) : nullptr;
}

// The list an annotation lives in is either the OFD page itself or the sheet beside a PDF page, so
// both are compared. Null means that no page handle of the document has that list; callers must
// expect it.
kwpw_page *kwpw_page_of(ofd_annot *annot)
{
    for (kwpw_page *page : annot->page->doc->handle->pages)
        if (page->ofd == annot->page || page->sheet == annot->page)
            return page;
    return nullptr;
}

// For those who only look: a sheet for annotations costs more than a page that has none.
static ofd_page *listOf(kwpw_page *page)
{
    // Only a kind that can tell cheaply whether a page has annotations is asked. For the others
    // the list is fetched at once.
    const bool mayLack = kwpw_has(kwpw_owner(page), &kwpw_kind::has_annots);
    return mayLack && !page->doc->kind->has_annots(page) ? nullptr : kwpw_annot_page(page);
}

kwpw_annot *kwpw_page_first_annot(kwpw_page *page)
{
    const ofd_page *list = listOf(page);
    return list && !list->annots.empty() ? kwpw_handle(list->annots.front()) : nullptr;
}

int kwpw_page_count_annots(kwpw_page *page)
{
    const ofd_page *list = listOf(page);
    return list ? int(list->annots.size()) : 0;
}

static kwpw_annot *neighbour(kwpw_annot *annot, int step)
{
    if (!annot)
        return nullptr;
    const auto &all = kwpw_record(annot)->page->annots;
    // Stepping back from the first annotation gives -1, which is caught before the cast to size_t.
    // The index is looked up anew each time, so the handle stays usable when others are added or
    // removed.
    const int at = ofd_annot_index(kwpw_record(annot)) + step;
    return at >= 0 && size_t(at) < all.size() ? kwpw_handle(all[size_t(at)]) : nullptr;
}

kwpw_annot *kwpw_annot_next(kwpw_annot *annot) { return neighbour(annot, 1); }
kwpw_annot *kwpw_annot_prev(kwpw_annot *annot) { return neighbour(annot, -1); }

kwpw_annot *kwpw_page_annot_at_point(kwpw_page *page, float x, float y)
{
    ofd_page *list = listOf(page);
    if (!list)
        return nullptr;
    // The caller's point is in shown units, the list in those of the page. kwpw_annot_get_rect
    // multiplies by the same scale, so its results can be tested here.
    const float scale = kwpw_scale(page->doc);
    ofd_annot *found = nullptr;
    kwpw_guard(page->doc, __func__,
        [&](fz_context *ctx) { found = ofd_page_annot_at_point(ctx, list, x / scale, y / scale); });
    return kwpw_handle(found);
}

int kwpw_annot_hit_test(kwpw_annot *annot, float x, float y)
{
    // Stays false when the test cannot be made, so 0 also covers a null annotation and a failure.
    bool hit = false;
    kwpw_guard(kwpw_owner(annot), __func__, [&](fz_context *ctx) {
        const float scale = kwpw_scale(kwpw_owner(annot));
        hit = ofd_annot_contains_point(ctx, kwpw_record(annot), x / scale, y / scale);
    });
    return hit;
}

kwpw_result kwpw_annot_get_page_no(kwpw_annot *annot, int *page)
{
    if (!annot || !page)
        return KWPW_BAD_ARGUMENT;
    // Page numbers count from 1. When none is found, *page gets KWPW_BAD_ARGUMENT while the call
    // still answers KWPW_OK, so a caller has to look at both.
    const int number = kwpw_page_get_number(kwpw_page_of(kwpw_record(annot)));
    *page = number > 0 ? number : KWPW_BAD_ARGUMENT;
    return KWPW_OK;
}

void kwpw_show_anew(const kwpw_page *changed)
{
    // Several handles can share one fz_page, and all of them show the change. The |= keeps a mark
    // that was set earlier.
    for (kwpw_page *page : changed->doc->pages)
        page->stale |= page->page == changed->page;
}

kwpw_result kwpw_annot_notify(kwpw_annot *annot)
{
    kwpw_page *page = annot ? kwpw_page_of(kwpw_record(annot)) : nullptr;
    if (!page)
        return KWPW_BAD_ARGUMENT;
    // A kind without write_annot has nothing left to transfer, so this counts as success.
    if (!kwpw_has(page->doc, &kwpw_kind::write_annot))
        return KWPW_OK;
    // Marked before the write, so the page is drawn anew even if writing fails.
    kwpw_show_anew(page);
    return kwpw_run(page->doc, __func__, &kwpw_kind::write_annot, page, kwpw_record(annot));
}

int kwpw_document_has_screen_masks(kwpw_document *doc)
{
    return kwpw_ask(doc, __func__, 0, ofd_has_screen_masks);
}

int kwpw_document_has_masks(kwpw_document *doc)
{
    bool any = false;
    // A document without pages is not searched. As any stays false on an error, 0 does not prove
    // that there are no masks.
    if (kwpw_count_pages(doc) > 0)
        kwpw_guard(doc, __func__, [&](fz_context *ctx) { any = kw_any_masked(ctx, doc->doc, true); });
    return any;
}

// ---- flags ----

static kwpw_result setHidden(kwpw_annot *annot, bool hidden)
{
    if (!annot)
        return KWPW_BAD_ARGUMENT;
    const int kind = ofd_annot_get_kind(kwpw_record(annot));
    // Only hiding is refused for these kinds; showing them is allowed at any time.
    if (hidden && (kind == KWPW_ANNOT_SCREEN_MASK || kind == KWPW_ANNOT_RECTANGLE_DS))
        return KWPW_FAILED; // it would show what it covers
    // Changes the record and not the tree, so this is separate from the saved Visible flag. An
    // annotation whose page is not open can be hidden too; then there is nothing to mark.
    kwpw_record(annot)->hidden = hidden;
    if (const kwpw_page *page = kwpw_page_of(kwpw_record(annot)))
        kwpw_show_anew(page);
    return KWPW_OK;
}

// -1 stands for a null annotation, so it can be told from a flag that is off.
int kwpw_annot_is_hidden(kwpw_annot *annot) { return annot ? kwpw_record(annot)->hidden : -1; }
kwpw_result kwpw_annot_hide(kwpw_annot *annot) { return setHidden(annot, true); }
kwpw_result kwpw_annot_show(kwpw_annot *annot) { return setHidden(annot, false); }
int kwpw_annot_is_read_only(kwpw_annot *annot) { return annot ? kwpw_record(annot)->read_only : -1; }
int kwpw_annot_is_printable(kwpw_annot *annot) { return annot ? kwpw_record(annot)->print : -1; }
int kwpw_annot_is_visible(kwpw_annot *annot) { return annot ? kwpw_record(annot)->visible : -1; }

// ---- the annotation itself ----

static ofd_xml *elementOf(kwpw_annot *annot) { return annot ? kwpw_record(annot)->element : nullptr; }

// The text is not a copy but part of the tree, so setting a new creator may end it. Copy it to
// keep it.
const char *kwpw_annot_get_creator(kwpw_annot *annot) { return fz_xml_att(elementOf(annot), "Creator"); }

int64_t kwpw_annot_get_last_mod_date(kwpw_annot *annot)
{
    return annot ? ofd_annot_get_changed(kwpw_record(annot)) : 0;
}

const char *kwpw_annot_get_remark(kwpw_annot *annot)
{
    return kw_xml_get_text(fz_xml_find_down(elementOf(annot), "Remark"));
}

// Without the attribute the ID is -1, but the group below is 0, which is also what a stored group
// 0 gives.
int kwpw_annot_get_id(kwpw_annot *annot) { return ofd_int_attribute(elementOf(annot), "ID", -1); }
int kwpw_annot_get_group_id(kwpw_annot *annot) { return ofd_int_attribute(elementOf(annot), "Groupid", 0); }
int kwpw_annot_get_kind(kwpw_annot *annot) { return annot ? ofd_annot_get_kind(kwpw_record(annot)) : -1; }

int kwpw_annot_get_blend_mode(kwpw_annot *annot)
{
    return annot ? ofd_annot_get_blend_mode(kwpw_record(annot)) : -1;
}

const char *kwpw_annot_get_parameter(kwpw_annot *annot, const char *name)
{
    return annot && name ? ofd_annot_get_parameter(kwpw_record(annot), name) : nullptr;
}

kwpw_result kwpw_annot_get_rect(kwpw_annot *annot, float rect[4])
{
    if (!annot || !rect)
        return KWPW_BAD_ARGUMENT;
    const fz_rect place = ofd_annot_get_rect(kwpw_record(annot));
    // An annotation without an area fails here, and rect keeps what it held.
    if (fz_is_empty_rect(place))
        return KWPW_FAILED;
    const float scale = kwpw_scale(kwpw_owner(annot));
    rect[0] = place.x0 * scale;
    rect[1] = place.y0 * scale;
    rect[2] = place.x1 * scale;
    rect[3] = place.y1 * scale;
    return KWPW_OK;
}

int kwpw_annot_get_object_ids(kwpw_annot *annot, int *ids, int max)
{
    // Errors are negated, so that they cannot be taken for a number of objects.
    if (!annot)
        return -OFD_ERROR_ARGUMENT;
    const ofd_annot *record = kwpw_record(annot);
    int count = 0;
    for (ofd_xml *object = ofd_annot_next_object(record, nullptr); object;
         object = ofd_annot_next_object(record, object)) {
        // Without an array this counts all objects, even those that have no ID, so the answer is
        // an upper limit for the array. The filling call skips those and stops storing at max: for
        // objects 7, one without ID, and 9, the first call gives 3 and the second gives 2.
        if (!ids || max <= 0)
            ++count;
        else if (count < max && fz_xml_att(object, "ID"))
            ids[count++] = ofd_int_attribute(object, "ID", 0);
    }
    return count;
}

// ---- objects of the appearance ----

// Stands for the first fitting object. As an object's ID, a caller's 0 or less names none.
static const int anyObject = 0;

// The readers below rely on this for a null annotation: they go on with a null object.
static ofd_xml *objectOf(kwpw_annot *annot, int id, const char *tag)
{
    return annot ? ofd_annot_find_object(kwpw_record(annot), id, tag) : nullptr;
}

// Both forms of a getter: the plain one, and the one for an object.
#define OBJECT_GETTER(result, name, object_name, read, none)                                                 \
    result kwpw_annot_get_##name(kwpw_annot *annot) { return read(annot, anyObject); }                       \
    result kwpw_annot_get_object_##object_name(kwpw_annot *annot, int object_id)                             \
    {                                                                                                        \
        return object_id > 0 ? read(annot, object_id) : none;                                                \
    }

static float readAlpha(kwpw_annot *annot, int id)
{
    const int alpha = ofd_int_attribute(objectOf(annot, id, nullptr), "Alpha", -1);
    // -1 says that no alpha is written, which differs from 0, fully transparent. 51 gives 0.2, and
    // anything above 255 gives 1.
    return alpha < 0 ? -1 : float(fz_mini(alpha, 255)) / 255;
}

static const char *readText(kwpw_annot *annot, int id)
{
    // Takes the first TextCode of the object, so a text that is split over several is not joined
    // here.
    return kw_xml_get_text(fz_xml_find_down(objectOf(annot, id, "TextObject"), "TextCode"));
}

// The first object of the tag that has the attribute, from the given one on.
static const char *readAttribute(kwpw_annot *annot, int id, const char *tag, const char *name)
{
    for (ofd_xml *object = objectOf(annot, id, tag); object;
         object = ofd_annot_next_object(kwpw_record(annot), object)) {
        const char *value = fz_xml_is_tag(object, tag) ? fz_xml_att(object, name) : nullptr;
        // With an ID the one object decides, even if it lacks the attribute. Without one the
        // search goes on: if only the second text object has Weight 700, the plain getter gives
        // 700, but asking for the first by ID gives null.
        if (value || id)
            return value;
    }
    return nullptr;
}

static int readWeight(kwpw_annot *annot, int id)
{
    const char *weight = readAttribute(annot, id, "TextObject", "Weight");
    // 0 means that no weight is written.
    return weight ? fz_atoi(weight) : 0;
}

static int readItalic(kwpw_annot *annot, int id)
{
    // Looks at one text object only and does not search on for the attribute, as the weight does.
    return ofd_is_true(fz_xml_att(objectOf(annot, id, "TextObject"), "Italic"));
}

static float readLineWidth(kwpw_annot *annot, int id)
{
    const char *width = readAttribute(annot, id, "PathObject", "LineWidth");
    // Undoes toMillimetres of the setter: where a pixel is 0.25 mm, a stored 0.5 comes back as 2.
    // A width was found only if annot is not null, so it can be followed here.
    return width
        ? ofd_parse_float(width, nullptr) / fz_matrix_expansion(kwpw_px_to_page(kwpw_record(annot)->page))
        : 0;
}

static float readFontSize(kwpw_annot *annot, int id)
{
    ofd_xml *object = objectOf(annot, id, "TextObject");
    const fz_matrix matrix = ofd_parse_ctm(fz_xml_att(object, "CTM")); // many write texts of size 1, enlarged
    // The length of (c, d) is how much the matrix stretches upwards, and turning the text does not
    // alter it. Size 1 with the matrix 5 0 0 5 0 0 is 5 mm high, about 14.2 points.
    return ofd_float_attribute(object, "Size", 0) * std::hypot(matrix.c, matrix.d) * 72 / 25.4f;
}

static float readRotation(kwpw_annot *annot, int id)
{
    ofd_xml *object = objectOf(annot, id, nullptr);
    const char *ctm = fz_xml_att(object, "CTM");
    if (!ctm)
        return 0;
    const fz_matrix upright = ofd_annot_upright(kwpw_record(annot), object);
    // An object may have a matrix that already flips or scales it without being turned. Taking
    // that upright matrix out leaves the turn, which the arctangent then reads.
    const fz_matrix matrix = fz_concat(ofd_parse_ctm(ctm), fz_invert_matrix(upright));
    const float degrees = std::atan2(matrix.b, matrix.a) * 57.295776f;
    // The arctangent gives -180 to 180, and the caller gets 0 up to 360: -90 becomes 270.
    return degrees < 0 ? degrees + 360 : degrees;
}

static const char *readName(kwpw_annot *annot, int id)
{
    return fz_xml_att(objectOf(annot, id, nullptr), "Name");
}

static char *readPath(kwpw_annot *annot, int id)
{
    char *path = nullptr;
    kwpw_guard(kwpw_owner(annot), __func__, [&](fz_context *ctx) {
        // An intermediate text that has to be freed here; the path made from it is what the caller
        // receives.
        char *points = ofd_annot_get_path(ctx, kwpw_record(annot), id);
        const float scale = kwpw_scale(kwpw_owner(annot));
        fz_matrix shown = kwpw_record(annot)->page->fix->matrix; // of millimetres
        // Only the shift has a unit. It is brought from millimetres to points, 25.4 to 72, while
        // the four ratios stay as they are.
        shown.e *= 72 / 25.4f;
        shown.f *= 72 / 25.4f;
        fz_try(ctx) path = points ? path_transform(ctx, points, &shown, 0, 0, scale, true) : nullptr;
        // Runs whether or not the transform throws, so points is not lost on an error.
        fz_always(ctx) fz_free(ctx, points);
        fz_catch(ctx) fz_rethrow(ctx);
    });
    return path;
}

// The last argument is the answer for an ID of 0 or less. It matches what the reader gives when it
// finds nothing, such as -1 for alpha, where 0 would be a real value.
OBJECT_GETTER(float, alpha, alpha, readAlpha, -1)
OBJECT_GETTER(const char *, text, text, readText, nullptr)
OBJECT_GETTER(int, font_weight, font_weight, readWeight, 0)
OBJECT_GETTER(int, italic, italic, readItalic, 0)
OBJECT_GETTER(float, line_width, line_width, readLineWidth, 0)
OBJECT_GETTER(float, font_size, font_size, readFontSize, 0)
OBJECT_GETTER(float, rotation, rotation, readRotation, 0)
OBJECT_GETTER(const char *, name, name, readName, nullptr)
OBJECT_GETTER(char *, path, path, readPath, nullptr)

kwpw_font *kwpw_annot_get_font(kwpw_annot *annot)
{
    const char *id = fz_xml_att(objectOf(annot, anyObject, "TextObject"), "Font");
    kwpw_font *font = nullptr;
    // Without a text object or a Font attribute no lookup is made, and the answer is null.
    if (id)
        kwpw_guard(kwpw_owner(annot), __func__, [&](fz_context *ctx) {
            ofd_page *page = kwpw_record(annot)->page;
            font = ofd_load_font_res(ctx, page->doc, page, id);
        });
    return font;
}

char *kwpw_annot_get_lines(kwpw_annot *annot)
{
    char *lines = nullptr;
    kwpw_guard(kwpw_owner(annot), __func__,
        [&](fz_context *ctx) { lines = ofd_annot_get_lines(ctx, kwpw_record(annot)); });
    return lines;
}

// Texts are filled unless they say otherwise.
static bool isPainted(ofd_xml *object, const char *flag)
{
    const char *said = fz_xml_att(object, flag);
    // An object that does not say is filled only if it is a text, and is never stroked; a path has
    // to state Fill itself.
    return said ? ofd_is_true(said) : !strcmp(flag, "Fill") && fz_xml_is_tag(object, "TextObject");
}

// The colour of the first object that is painted so. 2 when there is none.
static kwpw_result readColor(
    kwpw_annot *annot, int id, const char *flag, const char *tag, float out[4], int *count)
{
    if (!annot || !out)
        return KWPW_BAD_ARGUMENT;
    // Passed through kwpw_guard as a result of its own, so that no colour is not confused with a
    // failure.
    const int notFound = 2;
    return kwpw_guard(kwpw_owner(annot), __func__, [&](fz_context *ctx) {
        ofd_page *page = kwpw_record(annot)->page;
        for (ofd_xml *object = objectOf(annot, id, nullptr); object;
             object = id ? nullptr : ofd_annot_next_object(kwpw_record(annot), object)) {
            ofd_xml *element = fz_xml_find_down(object, tag);
            // Both are needed: an object with a FillColor but Fill set to false does not show that
            // colour and is passed over.
            if (!element || !isPainted(object, flag))
                continue;
            ofd_color color;
            ofd_parse_color(ctx, page->doc, page, element, &color);
            // Gray has one value, which is repeated for red, green and blue, so out can be used as
            // RGB whatever count says.
            const bool gray = color.colorspace == fz_device_gray(ctx);
            for (int i = 0; i < 3; ++i)
                out[i] = color.value[gray ? 0 : i];
            out[3] = float(color.alpha) / 255;
            if (count)
                *count = gray ? 1 : color.alpha ? 4 : 3;
            return 0;
        }
        return notFound;
    });
}

kwpw_result kwpw_annot_get_stroke_color(kwpw_annot *annot, float color[4], int *count)
{
    return readColor(annot, anyObject, "Stroke", "StrokeColor", color, count);
}

kwpw_result kwpw_annot_get_object_stroke_color(kwpw_annot *annot, float color[4], int *count, int object_id)
{
    return object_id > 0 ? readColor(annot, object_id, "Stroke", "StrokeColor", color, count)
                         : KWPW_BAD_ARGUMENT;
}

kwpw_result kwpw_annot_get_fill_color(kwpw_annot *annot, float color[4], int *count)
{
    return readColor(annot, anyObject, "Fill", "FillColor", color, count);
}

kwpw_result kwpw_annot_get_object_fill_color(kwpw_annot *annot, float color[4], int *count, int object_id)
{
    return object_id > 0 ? readColor(annot, object_id, "Fill", "FillColor", color, count) : KWPW_BAD_ARGUMENT;
}

// The picture object of the appearance, or that of the composite unit it shows.
static ofd_xml *pictureOf(fz_context *ctx, ofd_annot *annot)
{
    if (ofd_xml *image = ofd_annot_find_object(annot, anyObject, "ImageObject"))
        return image;
    // The annotation may only refer to a shared unit by its resource ID, and the picture is then
    // within that unit's content.
    const char *id = fz_xml_att(ofd_annot_find_object(annot, anyObject, "CompositeObject"), "ResourceID");
    ofd_xml *unit = id ? ofd_load_composite_unit(ctx, annot->page->doc, annot->page, id) : nullptr;
    return kw_xml_find_deep(fz_xml_find_down(unit, "Content"), "ImageObject", 0);
}

static fz_pixmap *drawPicture(fz_context *ctx, const kwpw_document *doc, fz_image *image)
{
    fz_colorspace *colors = doc->rgb ? fz_device_rgb(ctx) : fz_device_bgr(ctx);
    // One pixel for each pixel of the picture, whatever its size on the page, and with an alpha
    // channel.
    fz_pixmap *pixmap = fz_new_pixmap(ctx, colors, image->w, image->h, nullptr, 1);
    fz_device *device = nullptr;
    // device is assigned inside fz_try and read in fz_always. Without fz_var its value would be
    // undefined after a throw.
    fz_var(device);
    fz_try(ctx)
    {
        // A new pixmap is not cleared by itself. This makes it transparent, so parts the picture
        // leaves open stay so.
        fz_clear_pixmap(ctx, pixmap);
        // MuPDF draws an image into the unit square, so the scale stretches it over the whole
        // pixmap.
        device = fz_new_draw_device(ctx, fz_scale(float(image->w), float(image->h)), pixmap);
        fz_fill_image(ctx, device, image, fz_identity, 1, fz_default_color_params);
        fz_close_device(ctx, device);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        // Dropped only on failure; otherwise the caller takes it over.
        fz_drop_pixmap(ctx, pixmap);
        fz_rethrow(ctx);
    }
    return pixmap;
}

kwpw_pixmap *kwpw_annot_get_image(kwpw_annot *annot)
{
    fz_pixmap *pixmap = nullptr;
    kwpw_guard(kwpw_owner(annot), __func__, [&](fz_context *ctx) {
        ofd_page *page = kwpw_record(annot)->page;
        ofd_xml *object = pictureOf(ctx, kwpw_record(annot));
        // An annotation without a picture leaves image null, and the null pixmap is then what the
        // caller gets. Dropping a null image does nothing.
        fz_image *image = object ? ofd_load_image(ctx, page->doc, page, nullptr, object) : nullptr;
        fz_try(ctx) pixmap = image ? drawPicture(ctx, kwpw_owner(annot), image) : nullptr;
        fz_always(ctx) fz_drop_image(ctx, image);
        fz_catch(ctx) fz_rethrow(ctx);
    });
    return kwpw_handle(pixmap);
}

// ---- export ----

// Hands out the tree as a text and drops it.
static void giveTree(fz_context *ctx, ofd_xml *tree, char **xml, int *length)
{
    fz_buffer *text = kw_xml_to_buffer(ctx, tree);
    kw_drop_xml_tree(ctx, tree);
    *length = kwpw_hand_out(ctx, text, xml);
}

kwpw_result kwpw_page_export_annots(kwpw_page *page, const char *, char **xml, int *length)
{
    if (!page || !xml || !length)
        return KWPW_BAD_ARGUMENT;
    *xml = nullptr;
    *length = 0;
    // Only a page that is an OFD page itself can be exported. The outputs were cleared before
    // this, so they are null and 0 here and not left unset.
    if (!page->ofd)
        return KWPW_NOT_PROVIDED;
    return kwpw_guard(page->doc, __func__,
        [&](fz_context *ctx) { giveTree(ctx, ofd_page_export_annots(ctx, page->ofd), xml, length); });
}

// Adds the annotations of one page, if it has any.
static void exportPage(fz_context *ctx, kwpw_document *doc, int number, ofd_xml *all)
{
    char text[16];
    snprintf(text, sizeof text, "%d", number);
    fz_page *page = kwpw_load_fz_page(ctx, doc, number);
    fz_try(ctx)
    {
        // The cast holds only for OFD pages. kwpw_document_export_annots makes sure of the kind of
        // document before it comes here.
        ofd_xml *annots = ofd_page_export_annots(ctx, reinterpret_cast<ofd_page *>(page));
        // Made after the export, so a page that throws there leaves no empty Annot element behind.
        ofd_xml *holder = kw_xml_append_child(ctx, all, "Annot", kw_xml_new_attribute(ctx, "pageno", text));
        kw_xml_attach(ctx, holder, annots);
    }
    // The page was loaded for this one export, and its reference is given back even after an
    // error.
    fz_always(ctx) fz_drop_page(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
}

kwpw_result kwpw_document_export_annots(
    kwpw_document *doc, const char *pages, const char *, char **xml, int *length)
{
    if (!doc || !xml || !length)
        return KWPW_BAD_ARGUMENT;
    *xml = nullptr;
    *length = 0;
    if (!kwpw_has(doc, ofd_page_export_annots))
        return KWPW_NOT_PROVIDED;
    ofd_xml *all = ofd_new_root(doc->ctx, "TQAnnots");
    kwpw_result last = KWPW_OK;
    // Each page has a guard of its own, so one that cannot be read does not stop those after it.
    for (int number : kwpw_parse_pages(pages, kwpw_count_pages(doc)))
        last = kwpw_guard(doc, __func__, [&](fz_context *ctx) { exportPage(ctx, doc, number, all); });
    // giveTree drops the tree as well, so all must not be touched from here on.
    const kwpw_result written = kwpw_guard(
        doc, __func__, [&](fz_context *ctx) { giveTree(ctx, all, xml, length); });
    // A failure to write the text outranks the result of the pages, since the caller then has no
    // text.
    return written == KWPW_OK ? last : written;
}
