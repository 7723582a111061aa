// The objects of a page's content, for editing them in place.
#include "engine/fitz/font_rules.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/custom_tags.h"
#include "engine/ofd/edit/cut_picture.h"
#include "engine/ofd/edit/hidden_parts.h"
#include "engine/ofd/edit/history.h"
#include "engine/ofd/edit/object_attrs.h"
#include "engine/ofd/edit/retype.h"
#include "engine/ofd/edit/unit_objects.h"
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/fonts.h"
#include "engine/ofd/run/resources.h"
#include "engine/records/right_to_left.h"
#include "engine/table/guard.h"
#include "engine/table/handle_life.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <unordered_map>

namespace {

// Takes a box in page units and gives left, top, right, bottom in px. The copy relies on the four
// floats of fz_rect lying in a row from x0.
void putPixels(const ofd_page *page, fz_rect box, float rect[4])
{
    box = fz_transform_rect(box, fz_invert_matrix(kwpw_px_to_page(page)));
    std::copy_n(&box.x0, 4, rect);
}

// The corners may come in any order: left 50 and right 10 give x from 10 to 50. Without the
// sorting, fitz would take such a rectangle as invalid.
fz_rect fromPixels(const ofd_page *page, float left, float top, float right, float bottom)
{
    const fz_rect pixels = { std::min(left, right), std::min(top, bottom), std::max(left, right),
        std::max(top, bottom) };
    return fz_transform_rect(pixels, kwpw_px_to_page(page));
}

// Null means no page, a page that is not OFD, or a failed reading. Callers treat all three as a
// page without objects.
ofd_page_objects *objectsOf(kwpw_page *page, const char *operation)
{
    ofd_page_objects *objects = nullptr;
    if (page && page->ofd)
        kwpw_guard(
            page->doc, operation, [&](fz_context *ctx) { objects = ofd_page_load_objects(ctx, page->ofd); });
    return objects;
}

// The next or previous one of a list, null beyond its ends. Who goes through all of them begins where the
// last answer lies.
template <class T> T *beside(const std::vector<T *> &list, size_t *last, const T *item, int step)
{
    // *last is only a hint: when it lies outside the list or on another item, the item is searched
    // for. A walk in order therefore finds its place at once, and a jump costs one search.
    if (*last >= list.size() || list[*last] != item)
        *last = size_t(std::find(list.begin(), list.end(), item) - list.begin());
    *last += size_t(step);
    // A step of -1 from place 0 wraps to the largest size_t, so this one comparison catches both
    // ends. The hint is then out of range and the next call searches again.
    return *last < list.size() ? list[*last] : nullptr;
}

// Runs an edit of the object as `steps(ctx)`.
template <class Steps> kwpw_result edit(kwpw_object *object, const char *operation, const Steps &steps)
{
    return object ? kwpw_guard(kwpw_owner(object), operation, steps) : KWPW_BAD_ARGUMENT;
}

// The same for steps that change the object.
template <class Steps> kwpw_result change(kwpw_object *object, const char *operation, const Steps &steps)
{
    return edit(object, operation, [&](fz_context *ctx) {
        // The steps must come after this, so that they meet the object with a unit of its own.
        // Both run in one guard, and an error thrown here keeps the steps from running.
        ofd_use_own_unit(ctx, object);
        return steps(ctx);
    });
}

// The same on every object of a block. `steps` gets the object, too, and may delete it.
template <class Steps> kwpw_result editAll(kwpw_block *block, const char *operation, const Steps &steps)
{
    if (!block)
        return KWPW_BAD_ARGUMENT;
    // A copy, because a step that deletes its object would otherwise alter the list under the
    // loop.
    const std::vector<kwpw_object *> objects = block->objects;
    kwpw_result result = KWPW_OK;
    // Stops at the first failure; objects handled before it stay changed.
    for (size_t i = 0; i < objects.size() && result == KWPW_OK; ++i)
        result = change(objects[i], operation, [&](fz_context *ctx) { return steps(ctx, objects[i]); });
    return result;
}

kwpw_result setAttribute(kwpw_object *object, const char *name, const char *value, const char *operation)
{
    return change(object, operation,
        [&](fz_context *ctx) { return ofd_object_set_attribute(ctx, object, name, value); });
}

kwpw_result setNumber(kwpw_object *object, const char *name, float value, const char *operation)
{
    std::string text;
    ofd_append_number(&text, value);
    return setAttribute(object, name, text.c_str(), operation);
}

kwpw_result setTextAttribute(kwpw_object *object, const char *name, const char *value, const char *operation)
{
    // A null object passes this test and gets KWPW_BAD_ARGUMENT further down, while an object of
    // another kind gets OFD_ERROR_ARGUMENT.
    if (object && object->kind != KWPW_OBJECT_TEXT)
        return OFD_ERROR_ARGUMENT;
    return setAttribute(object, name, value, operation);
}

kwpw_result setColor(
    kwpw_object *object, bool stroke, int used, const float *color, int count, const char *operation)
{
    if (!object || !color || count < 1)
        return KWPW_BAD_ARGUMENT;
    // One number means grey: 0.5 becomes 0.5, 0.5, 0.5, 1. Further numbers overwrite this from the
    // front, so three leave the fourth at 1, and those after the fourth are ignored.
    ofd_object_color wanted = { used != 0, { color[0], color[0], color[0], 1 } };
    if (count > 1)
        std::copy_n(color, std::min(count, 4), wanted.value);
    return change(object, operation,
        [&](fz_context *ctx) { return ofd_object_set_color(ctx, object, stroke, wanted); });
}

kwpw_result getColor(
    kwpw_object *object, bool stroke, int *used, float color[4], int *count, const char *operation)
{
    // Goes through edit and not change, as reading must not give the object a unit of its own.
    return edit(object, operation, [&](fz_context *ctx) {
        const ofd_object_color found = ofd_object_get_color(ctx, object, stroke);
        if (used)
            *used = found.used;
        if (color)
            std::copy_n(found.value, 4, color);
        if (count)
            *count = 4;
    });
}

// Millimetres of the page for the px of its numbers.
std::string scaleNumbers(const ofd_page *page, const char *text)
{
    std::string scaled;
    for (const char *end; text && *text; text = end) {
        const float value = ofd_parse_float(text, &end);
        // No progress means that no number stands here. Without this the loop would never end; the
        // numbers before it are kept, so "10 20 x 30" gives two. A null text gives an empty
        // result.
        if (end == text)
            break;
        scaled += scaled.empty() ? "" : " ";
        ofd_append_number(&scaled, kwpw_mm(page->doc->handle, value));
    }
    return scaled;
}

} // namespace

kwpw_document *kwpw_owner(kwpw_block *block) { return block ? block->page->doc->handle : nullptr; }
kwpw_document *kwpw_owner(kwpw_object *object) { return object ? object->page->doc->handle : nullptr; }

// ---- blocks ----

kwpw_block *kwpw_page_first_object(kwpw_page *page)
{
    const ofd_page_objects *objects = objectsOf(page, __func__);
    return objects && !objects->blocks.empty() ? objects->blocks.front() : nullptr;
}

kwpw_block *kwpw_object_next(kwpw_block *block)
{
    return block ? beside(block->page->objects->blocks, &block->page->objects->last, block, 1) : nullptr;
}

kwpw_block *kwpw_object_prev(kwpw_block *block)
{
    return block ? beside(block->page->objects->blocks, &block->page->objects->last, block, -1) : nullptr;
}

int kwpw_page_object_count(kwpw_page *page)
{
    const ofd_page_objects *objects = objectsOf(page, __func__);
    return objects ? int(objects->blocks.size()) : 0;
}

int kwpw_page_child_count(kwpw_page *page)
{
    int count = 0;
    if (const ofd_page_objects *objects = objectsOf(page, __func__)) {
        for (const kwpw_block *block : objects->blocks)
            count += int(block->objects.size());
    }
    return count;
}

kwpw_result kwpw_object_bounds(kwpw_block *block, float rect[4])
{
    if (!block || !rect)
        return KWPW_BAD_ARGUMENT;
    // Uniting this with a box gives that box, so the start does not pull the result towards the
    // origin.
    fz_rect box = fz_empty_rect;
    for (const kwpw_object *object : block->objects)
        box = fz_union_rect(box, object->seen);
    // A block that shows nothing has no place; rect is left as it was.
    if (fz_is_empty_rect(box))
        return KWPW_FAILED;
    putPixels(block->page, box, rect);
    return KWPW_OK;
}

kwpw_result kwpw_object_set_visible(kwpw_block *block, int visible)
{
    return editAll(block, __func__, [&](fz_context *ctx, kwpw_object *object) {
        // Hiding writes an attribute and deletes nothing, so a later call can show the block
        // again.
        return ofd_object_set_attribute(ctx, object, "Visible", visible ? "true" : "false");
    });
}

kwpw_result kwpw_object_clear(kwpw_block *block)
{
    return editAll(
        block, __func__, [](fz_context *ctx, kwpw_object *object) { return ofd_delete_object(ctx, object); });
}

kwpw_result kwpw_object_move(kwpw_block *block, float dx, float dy)
{
    if (!block || !std::isfinite(dx + dy))
        return KWPW_BAD_ARGUMENT;
    // A distance is turned as a vector: it takes the scale and rotation of the matrix but not its
    // shift, which would add the page's origin to each move.
    const fz_point by = fz_transform_vector(fz_make_point(dx, dy), kwpw_px_to_page(block->page));
    return editAll(block, __func__,
        [&](fz_context *ctx, kwpw_object *object) { return ofd_object_move(ctx, object, by); });
}

// ---- objects ----

kwpw_object *kwpw_object_first_child(kwpw_block *block) { return block ? block->objects.front() : nullptr; }

kwpw_object *kwpw_object_next_child(kwpw_object *object)
{
    // An object that stands in no block has no neighbours. The hint belongs to the block, so walks
    // through different blocks do not disturb each other.
    return object && object->block ? beside(object->block->objects, &object->block->last, object, 1)
                                   : nullptr;
}

// Where several objects of the block share an ID, the first one is found. A null block gives null.
kwpw_object *kwpw_object_find_child(kwpw_block *block, int object_id)
{
    kwpw_object *object = kwpw_object_first_child(block);
    while (object && object->id != object_id)
        object = kwpw_object_next_child(object);
    return object;
}

int kwpw_object_kind(kwpw_object *object) { return object ? object->kind : 0; }
int kwpw_object_id(kwpw_object *object) { return object ? object->id : -1; }

// 0 as long as nobody has read them.
long long kwpw_page_objects_state(kwpw_page *page)
{
    // Does not read the objects, unlike the calls around it, so it is cheap enough to ask often.
    ofd_page_objects *objects = page && page->ofd ? page->ofd->objects : nullptr;
    if (!objects)
        return 0;
    const fz_matrix now = kwpw_px_to_page(page->ofd);
    // A changed matrix moves everything in px, although no object was edited. Places that a caller
    // kept are out of date, so this counts as a change. The comparison is bit by bit, which can at
    // most report one change too many.
    if (memcmp(&now, &objects->px_to_page, sizeof now) != 0)
        ofd_note_objects_changed(objects);
    objects->px_to_page = now;
    return objects->state;
}

kwpw_result kwpw_page_list_objects(
    kwpw_page *page, void (*listed)(void *user, const kwpw_listed_object *object), void *user)
{
    const ofd_page_objects *objects = listed ? objectsOf(page, __func__) : nullptr;
    if (!objects)
        return KWPW_BAD_ARGUMENT;
    kwpw_listed_object object = {};
    // Walks the page's own list, so the callback must not add or delete objects.
    for (kwpw_block *block : objects->blocks) {
        object.first = block->objects.front();
        object.kind = object.first->kind;
        object.vertical = block->vertical;
        object.rotation = kwpw_object_get_rotation(object.first);
        // The callback gets the address of one variable that is filled anew for each block, so it
        // has to copy what it wants to keep. Blocks on a template and blocks that show nothing are
        // left out.
        if (!kwpw_object_on_template(object.first) && kwpw_object_bounds(block, object.rect) == KWPW_OK)
            listed(user, &object);
        // Counts the blocks left out, too: if the second of three lies on a template, the callback
        // sees the indexes 0 and 2. The index is thus the place in the page's list.
        ++object.index;
    }
    return KWPW_OK;
}

kwpw_object *kwpw_page_create_object(kwpw_page *page, int kind)
{
    kwpw_object *object = nullptr;
    if (page && page->ofd)
        kwpw_guard(
            page->doc, __func__, [&](fz_context *ctx) { object = ofd_create_object(ctx, page->ofd, kind); });
    return object;
}

kwpw_object *kwpw_object_copy(kwpw_object *object, kwpw_object *behind)
{
    kwpw_object *copy = nullptr;
    // The code is dropped; a null copy is the only sign of a failure.
    change(object, __func__, [&](fz_context *ctx) { copy = ofd_copy_object(ctx, object, behind); });
    return copy;
}

int kwpw_object_on_template(kwpw_object *object)
{
    // The object is the page's own if the part that shows it is the page's part, and on a template
    // otherwise. A null object gives 0.
    return object && ofd_showing_part(object) != object->page->fix->path;
}

kwpw_result kwpw_page_conceal(kwpw_page *page, kwpw_block *block)
{
    // A null block is allowed and passed on; a block of another page is refused.
    if (!page || !page->ofd || (block && block->page != page->ofd))
        return KWPW_BAD_ARGUMENT;
    ofd_conceal(page->ofd, block);
    return KWPW_OK;
}

kwpw_result kwpw_page_keep_content(kwpw_page *page)
{
    if (!page || !page->ofd)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(page->doc, __func__, [&](fz_context *ctx) { ofd_keep_content(ctx, page->ofd); });
}

kwpw_result kwpw_page_end_content(kwpw_page *page, int restore)
{
    if (!page || !page->ofd)
        return KWPW_BAD_ARGUMENT;
    // Acts on the whole document; the page serves only to find it.
    return kwpw_guard(page->doc, __func__,
        [&](fz_context *ctx) { return ofd_end_content(ctx, page->ofd->doc, restore != 0); });
}

kwpw_result kwpw_object_hand_on_tags(kwpw_object *object, const int *heirs, int count)
{
    // Uses edit because the object itself stays as it is: only the tags that name its ID on this
    // page pass to the heirs.
    return edit(object, __func__, [&](fz_context *ctx) {
        ofd_hand_on_customtags(ctx, object->page->doc, object->page->fix->id, object->id, heirs, count);
    });
}

kwpw_result kwpw_object_delete(kwpw_object *object)
{
    return change(object, __func__, [&](fz_context *ctx) { return ofd_delete_object(ctx, object); });
}

kwpw_object *kwpw_page_object_at(kwpw_page *page, float x, float y)
{
    kwpw_object *object = nullptr;
    if (page && page->ofd)
        kwpw_guard(page->doc, __func__, [&](fz_context *ctx) {
            const fz_point point = fz_transform_point_xy(x, y, kwpw_px_to_page(page->ofd));
            object = ofd_object_at_point(ctx, page->ofd, point);
        });
    return object;
}

// The object of the block that shows a character there: until it is changed, as the one it was copied from.
// Careless programs give many objects one ID.
static const kwpw_object *holderOf(const kwpw_block *block, int character_id, fz_rect box)
{
    // The middle decides, so a letter that juts out of its object still belongs to it.
    const fz_point middle = { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 };
    for (const kwpw_object *object : block->objects) {
        // A copy whose unit is not yet used is still drawn from the element it came from, and the
        // page's text carries that element's ID, not the copy's own.
        const bool copied = object->unit && !object->unit->used;
        const int id = copied ? ofd_int_attribute(object->drawn, "ID", 0) : object->id;
        // The ID and the place must both fit, because neither is enough where IDs repeat. The
        // small margin keeps letters on the very edge and in boxes of no height.
        if (id == character_id && fz_is_point_inside_rect(middle, fz_expand_rect(object->seen, 0.01f)))
            return object;
    }
    return nullptr;
}

// What may stand beside the object that it belongs to (page_text.cpp).
static bool goesWithLetterBefore(const kwpw_char &one)
{
    // Blanks, marks and boxes without area may lie outside their object, so they stay with the
    // holder of the letter before them.
    return one.code == ' ' || one.box.w <= 0 || one.box.h <= 0 || ofd_kind_of(one.code) == MARK;
}

// The letter that says where an object stands which begins with blanks.
static const kwpw_char &firstSeen(const std::vector<kwpw_char> &chars, const kwpw_char &first)
{
    const kwpw_char *seen = &first;
    // The test for the last character comes before seen[1] is read. The search ends where the
    // object ID changes: for "  A" it finds the A, and for nothing but blanks the answer is the
    // first one again.
    while (seen->code == ' ' && seen != &chars.back() && seen[1].object_id == first.object_id)
        ++seen;
    return seen->code == ' ' ? first : *seen;
}

// Reads the text of the whole page, keeps the characters that the block's objects hold, puts them
// in reading order and stores them back in the same kwpw_text. The caller walks them with
// kwpw_object_next_char and ends the list with kwpw_object_drop_chars.
kwpw_char *kwpw_object_chars(kwpw_block *block)
{
    kwpw_text *text = nullptr;
    if (block)
        kwpw_guard(kwpw_owner(block), __func__,
            [&](fz_context *ctx) { text = ofd_page_read_text(ctx, block->page, true); });
    if (!text)
        return nullptr;
    std::vector<kwpw_char> &chars = text->chars;
    std::vector<std::pair<float, kwpw_char>> held;          // along the line
    std::unordered_map<const kwpw_object *, float> reached; // an object's own letters keep their order
    const fz_matrix toPage = fz_invert_matrix(block->page->fix->matrix); // which may be shown turned
    const kwpw_object *holder = nullptr;
    for (const kwpw_char &one : chars) {
        const fz_rect box = fz_transform_rect(ofd_box_rect(one.box), toPage);
        // Looks the holder up anew where the ID changes, using the first letter that is no blank,
        // since leading blanks say little about the place. The first character is tested before
        // the one in front of it is read.
        if (&one == chars.data() || one.object_id != (&one)[-1].object_id)
            holder = holderOf(
                block, one.object_id, fz_transform_rect(ofd_box_rect(firstSeen(chars, one).box), toPage));
        else if (!goesWithLetterBefore(one))
            holder = holderOf(block, one.object_id, box);
        if (holder) {
            // The box is turned level with its object first, so that the left edge measures along
            // the line even for turned text.
            const float place = ofd_level_rect(box, ofd_object_turn(holder)).x0;
            float &furthest = reached.emplace(holder, place).first->second;
            // Within one object the place never falls: 5, 9, 7 becomes 5, 9, 9. The stable sort
            // below then cannot swap the letters of an object, even where they overlap or run
            // back.
            furthest = std::max(furthest, place);
            held.emplace_back(furthest, one);
            // The character may carry the ID of the element that its object was copied from, so it
            // gets that of the holder.
            held.back().second.object_id = holder->id;
        }
    }
    // The page lists its text as the document writes it, a block from left to right; what is read from the
    // right stands in that order.
    const bool fromRight = std::any_of(
        held.begin(), held.end(), [](const auto &one) { return ofd_reading_direction(one.second.code) < 0; });
    // Stable, so characters at the same place keep the order in which the page lists them.
    if (!fromRight && block->objects.size() > 1) // one may have several lines
        std::stable_sort(held.begin(), held.end(),
            [](const auto &one, const auto &other) { return one.first < other.first; });
    chars.clear();
    for (const auto &one : held)
        chars.push_back(one.second);
    // The numbers still count through the whole page's text; kwpw_object_next_char needs them to
    // be places in the shortened list.
    for (size_t i = 0; i < chars.size(); ++i)
        chars[i].index = int(i);
    if (!chars.empty())
        return chars.data();
    // Without a character the caller would have no pointer through which to drop the text.
    ofd_page_drop_text(text);
    return nullptr;
}

// Goes from the character to the text that owns it, so the whole list ends, and pointers to its
// other characters end with it.
kwpw_result kwpw_object_drop_chars(kwpw_char *list)
{
    if (list)
        ofd_page_drop_text(list->text);
    return KWPW_OK;
}

kwpw_char *kwpw_object_next_char(kwpw_char *character)
{
    if (!character || size_t(character->index) + 1 >= character->text->chars.size())
        return nullptr;
    return &character->text->chars[size_t(character->index) + 1];
}

// ---- place ----

kwpw_result kwpw_object_set_boundary(kwpw_object *object, float left, float top, float right, float bottom)
{
    if (!object || !std::isfinite(left + top + right + bottom))
        return KWPW_BAD_ARGUMENT;
    // The edges are px of the shown page and may come in any order.
    const fz_rect box = fromPixels(object->page, left, top, right, bottom);
    return change(
        object, __func__, [&](fz_context *ctx) { return ofd_object_set_boundary(ctx, object, box); });
}

kwpw_result kwpw_object_get_boundary(kwpw_object *object, float rect[4])
{
    if (!object || !rect)
        return KWPW_BAD_ARGUMENT;
    putPixels(object->page, object->box, rect);
    return KWPW_OK;
}

kwpw_result kwpw_object_rotate(kwpw_object *object, float degrees)
{
    if (!std::isfinite(degrees))
        return KWPW_BAD_ARGUMENT;
    return change(object, __func__, [&](fz_context *ctx) { return ofd_object_rotate(ctx, object, degrees); });
}

// As the page is shown.
float kwpw_object_get_rotation(kwpw_object *object)
{
    if (!object)
        return 0;
    const fz_matrix &page = object->page->fix->matrix;
    // The page's own turn is read from its matrix: a 0 and b 1 give 90 degrees.
    const float turned = std::atan2(page.b, page.a) * 180 / FZ_PI;
    // fmod keeps the sign, so 360 is added first: an object at -90 on an upright page gives 270,
    // and one at 300 on a page turned by 90 gives 30.
    return std::fmod(object->turned + turned + 360, 360.f);
}

// The rotation at which a photo stands as its camera was held.
float kwpw_object_get_upright(kwpw_object *object)
{
    // Stays 0 for a null object, for anything but an image, for a missing picture and after a
    // failure.
    float degrees = 0;
    edit(object, __func__, [&](fz_context *ctx) {
        const char *id = fz_xml_att(object->element, "ResourceID");
        fz_image *image = id && object->kind == KWPW_OBJECT_IMAGE
            ? ofd_load_image_res(ctx, object->page->doc, object->page, id)
            : nullptr;
        degrees = image ? float(ofd_upright_turn(ctx, image)) : 0;
    });
    return degrees;
}

kwpw_result kwpw_object_mirror(kwpw_object *object, int vertical)
{
    return change(
        object, __func__, [&](fz_context *ctx) { return ofd_object_mirror(ctx, object, vertical); });
}

kwpw_result kwpw_object_layer_up(kwpw_object *object)
{
    return change(
        object, __func__, [&](fz_context *ctx) { return ofd_object_change_layer(ctx, object, true); });
}

kwpw_result kwpw_object_layer_down(kwpw_object *object)
{
    return change(
        object, __func__, [&](fz_context *ctx) { return ofd_object_change_layer(ctx, object, false); });
}

kwpw_result kwpw_page_find_hidden(
    kwpw_page *page, void (*found)(void *user, kwpw_object *object, const float rect[4]), void *user)
{
    if (!page || !page->ofd || !found)
        return KWPW_BAD_ARGUMENT;
    ofd_hidden_parts parts;
    const kwpw_result result = kwpw_guard(
        page->doc, __func__, [&](fz_context *ctx) { ofd_find_hidden_parts(ctx, page->ofd, &parts); });
    // The callback runs after the guard has ended. Parts found before a failure are still
    // reported, so the result has to be looked at as well.
    for (const ofd_hidden_part &part : parts.found) {
        float rect[4];
        putPixels(page->ofd, part.place, rect);
        found(user, part.object, rect);
    }
    return result;
}

// ---- look ----

kwpw_result kwpw_object_set_fill_color(kwpw_object *object, int used, const float *color, int count)
{
    return setColor(object, false, used, color, count, __func__);
}

kwpw_result kwpw_object_get_fill_color(kwpw_object *object, int *used, float color[4], int *count)
{
    return getColor(object, false, used, color, count, __func__);
}

kwpw_result kwpw_object_set_stroke_color(kwpw_object *object, int used, const float *color, int count)
{
    return setColor(object, true, used, color, count, __func__);
}

kwpw_result kwpw_object_get_stroke_color(kwpw_object *object, int *used, float color[4], int *count)
{
    return getColor(object, true, used, color, count, __func__);
}

kwpw_result kwpw_object_set_alpha(kwpw_object *object, float alpha)
{
    // Written as a negation so that NaN is refused, too.
    if (!(alpha >= 0 && alpha <= 1))
        return KWPW_BAD_ARGUMENT;
    // The attribute runs from 0 to 255 and the fraction is cut: 0.5 is stored as 127 and read back
    // as about 0.498.
    return setAttribute(object, "Alpha", std::to_string(int(alpha * 255)).c_str(), __func__);
}

float kwpw_object_get_alpha(kwpw_object *object)
{
    // An object without the attribute counts as opaque, 255 / 255 = 1.
    return object ? float(ofd_int_attribute(object->element, "Alpha", 255)) / 255 : 1;
}

kwpw_result kwpw_object_set_line_width(kwpw_object *object, float width)
{
    if (!object || !(width >= 0) || !std::isfinite(width))
        return KWPW_BAD_ARGUMENT;
    // The caller's width is px, the attribute millimetres; kwpw_object_get_line_width turns it
    // back.
    return setNumber(object, "LineWidth", kwpw_mm(kwpw_owner(object), width), __func__);
}

float kwpw_object_get_line_width(kwpw_object *object)
{
    float width = 0;
    edit(object, __func__, [&](fz_context *ctx) { width = ofd_object_get_line_width(ctx, object); });
    return object ? kwpw_px(kwpw_owner(object), width) : 0;
}

kwpw_result kwpw_object_set_dash(kwpw_object *object, float offset, float dash, float gap)
{
    if (!object)
        return KWPW_BAD_ARGUMENT;
    // The negation refuses NaN and also dashes or gaps of practically no length. Text takes no
    // dashes here.
    if (object->kind == KWPW_OBJECT_TEXT || !(dash >= 0.0001f && gap >= 0.0001f))
        return OFD_ERROR_ARGUMENT;
    std::string pattern;
    ofd_append_number(&pattern, dash);
    pattern += " ";
    ofd_append_number(&pattern, gap);
    // Two separate edits: if the pattern fails after this, the new offset remains.
    const kwpw_result result = setNumber(object, "DashOffset", offset, __func__);
    return result == KWPW_OK ? setAttribute(object, "DashPattern", pattern.c_str(), __func__) : result;
}

char *kwpw_object_get_dash(kwpw_object *object)
{
    const char *pattern = object ? fz_xml_att(object->element, "DashPattern") : nullptr;
    if (!pattern || object->kind == KWPW_OBJECT_TEXT)
        return nullptr;
    std::string text;
    ofd_append_number(&text, ofd_float_attribute(object->element, "DashOffset", 0));
    // The offset goes in front of the pattern: 0 and "3 1" give "0 3 1". The caller frees the
    // copy.
    return strdup((text + " " + pattern).c_str());
}

// ---- text, pictures and paths ----

kwpw_result kwpw_object_set_font(
    kwpw_object *object, const char *family, const char *style, int bold, int italic)
{
    if (!family || !*family)
        return KWPW_BAD_ARGUMENT;
    return change(object, __func__,
        [&](fz_context *ctx) { return ofd_object_set_font(ctx, object, family, style, bold, italic); });
}

// Null for a null object, for one that is no text, and when loading fails.
kwpw_font *kwpw_object_get_font(kwpw_object *object)
{
    kwpw_font *font = nullptr;
    if (object && object->kind == KWPW_OBJECT_TEXT)
        edit(object, __func__, [&](fz_context *ctx) {
            font = ofd_load_font_res(
                ctx, object->page->doc, object->page, fz_xml_att(object->element, "Font"));
        });
    return font;
}

kwpw_result kwpw_object_set_font_size(kwpw_object *object, float points)
{
    if (!object || !(points > 0) || !std::isfinite(points))
        return KWPW_BAD_ARGUMENT;
    if (object->kind != KWPW_OBJECT_TEXT)
        return OFD_ERROR_ARGUMENT;
    const float scale = fz_matrix_expansion(ofd_parse_ctm(fz_xml_att(object->element, "CTM")));
    // Points become millimetres, and the enlargement by the CTM is divided out: 36 points are 12.7
    // mm, and under a CTM that doubles, 6.35 is written. A CTM of scale 0 is treated as 1 to avoid
    // the division by zero.
    const float size = points * 25.4f / 72 / (scale > 0 ? scale : 1);
    const float before = ofd_float_attribute(object->element, "Size", 0); // below 0: upside down
    // The new size keeps the sign of the old one, so the text does not turn over.
    return setNumber(object, "Size", std::copysign(size, before), __func__);
}

float kwpw_object_get_font_size(kwpw_object *object)
{
    if (!object || object->kind != KWPW_OBJECT_TEXT)
        return 0;
    const float scale = fz_matrix_expansion(ofd_parse_ctm(fz_xml_att(object->element, "CTM")));
    // Reverses kwpw_object_set_font_size without the sign: a Size of 6.35 under a CTM that doubles
    // gives 36 points.
    return std::fabs(ofd_float_attribute(object->element, "Size", 0)) * scale * 72 / 25.4f;
}

kwpw_result kwpw_object_set_italic(kwpw_object *object, int italic)
{
    return setTextAttribute(object, "Italic", italic ? "true" : "false", __func__);
}

int kwpw_object_get_italic(kwpw_object *object)
{
    return object && ofd_is_true(fz_xml_att(object->element, "Italic"));
}

// Many programs make text bold by a line round its letters, in the colour of these.
static bool isBoldByLine(fz_context *ctx, const kwpw_object *object)
{
    const ofd_object_color fill = ofd_object_get_color(ctx, object, false),
                           line = ofd_object_get_color(ctx, object, true);
    // Only the first three values are compared, so a different opacity does not matter.
    return object->kind == KWPW_OBJECT_TEXT && fill.used && line.used
        && std::equal(fill.value, fill.value + 3, line.value);
}

kwpw_result kwpw_object_set_weight(kwpw_object *object, int weight)
{
    // The line goes first, because it would thicken the letters in addition to the new weight.
    const kwpw_result result = change(object, __func__, [&](fz_context *ctx) {
        return isBoldByLine(ctx, object) ? ofd_object_set_attribute(ctx, object, "Stroke", "false") : 0;
    });
    return result == KWPW_OK ? setTextAttribute(object, "Weight", std::to_string(weight).c_str(), __func__)
                             : result;
}

int kwpw_object_get_weight(kwpw_object *object)
{
    // An attribute of 0 counts like a missing one: the weight is then sought in the font and after
    // that in the line round the letters.
    int weight = object ? ofd_int_attribute(object->element, "Weight", 0) : 400;
    if (weight)
        return weight;
    const kwpw_font *const font = kwpw_object_get_font(object);
    if (font && (font->bold || ofd_font_weight_from_name(font->name.c_str()) >= 600))
        return 700;
    weight = 400;
    edit(object, __func__, [&](fz_context *ctx) {
        const float usual = 6.80861f, step = 0.1176f; // a text's size, and the line that makes it 100 heavier
        const float size = ofd_float_attribute(object->element, "Size", usual);
        // The line is measured against the size of the text. At the usual size a line of 0.1176
        // gives 1 step and the weight 500; at twice that size it takes 0.2352. The steps end at 3,
        // so the weight ends at 700.
        if (isBoldByLine(ctx, object) && size > 0)
            weight += 100
                * int(
                    std::lround(std::min(ofd_object_get_line_width(ctx, object) * usual / size / step, 3.f)));
    });
    return weight;
}

kwpw_result kwpw_object_set_text(
    kwpw_object *object, const char *text, const char *advances, int, const float baseline[2])
{
    if (!object || !text || !baseline || !std::isfinite(baseline[0] + baseline[1]))
        return KWPW_BAD_ARGUMENT;
    // The factor for one px, applied to both coordinates of the baseline below.
    const float mm = kwpw_mm(kwpw_owner(object), 1);
    // Null advances give an empty text, not an error.
    const std::string offsets = scaleNumbers(object->page, advances);
    return change(object, __func__, [&](fz_context *ctx) {
        const fz_point start = { baseline[0] * mm, baseline[1] * mm };
        return ofd_object_set_text(ctx, object, text, offsets.c_str(), start);
    });
}

// origins: two numbers a character, px.
kwpw_result kwpw_object_set_glyphs(kwpw_object *object, const char *text, const float *origins)
{
    if (!object || !text || !origins)
        return KWPW_BAD_ARGUMENT;
    std::vector<fz_point> places;
    const fz_matrix toPage = kwpw_px_to_page(object->page);
    // fz_utflen counts characters and not bytes, so a Chinese character followed by "A" needs two
    // pairs of numbers, though it takes four bytes.
    for (int i = 0, length = fz_utflen(text); i < length; ++i) {
        // All places are checked before the object is touched; a bad one in the middle changes
        // nothing.
        if (!std::isfinite(origins[2 * i] + origins[2 * i + 1]))
            return KWPW_BAD_ARGUMENT;
        places.push_back(fz_transform_point_xy(origins[2 * i], origins[2 * i + 1], toPage));
    }
    // The lambda takes this pointer by value. It stays good because the edit runs before places
    // goes out of scope.
    const fz_point *first = places.data();
    return change(
        object, __func__, [=](fz_context *ctx) { return ofd_object_retype(ctx, object, text, first); });
}

// Null means either that nothing is lacking or that the check could not be made. A text that is
// returned belongs to the caller.
char *kwpw_object_lacks(kwpw_object *object, const char *text)
{
    char *lacking = nullptr;
    if (text)
        edit(object, __func__, [&](fz_context *ctx) {
            if (fz_buffer *characters = ofd_object_lacks(ctx, object, text))
                kwpw_hand_out(ctx, characters, &lacking);
        });
    return lacking;
}

kwpw_result kwpw_object_font_file(kwpw_object *object, const char *name, void **data, int *length)
{
    if (!name || !data || !length)
        return KWPW_BAD_ARGUMENT;
    *data = nullptr;
    *length = 0;
    return edit(object, __func__, [&](fz_context *ctx) {
        // No such file is not an error: the code is that of a success, with data null and length
        // 0.
        if (fz_buffer *file = ofd_object_font_file(ctx, object, name))
            *length = kwpw_hand_out(ctx, file, data);
    });
}

kwpw_result kwpw_object_set_image(
    kwpw_object *object, const void *data, int length, float width, float height)
{
    if (!object || !data || length <= 0 || !(width > 0 && height > 0) || !std::isfinite(width + height))
        return KWPW_BAD_ARGUMENT;
    const float mm = kwpw_mm(kwpw_owner(object), 1);
    return change(object, __func__, [&](fz_context *ctx) {
        // The bytes are copied, so the caller may free its own as soon as the call returns.
        fz_buffer *picture = fz_new_buffer_from_copied_data(
            ctx, static_cast<const unsigned char *>(data), size_t(length));
        const int code = ofd_object_set_image(ctx, object, picture, width * mm, height * mm);
        fz_drop_buffer(ctx, picture);
        return code;
    });
}

kwpw_result kwpw_object_set_path(kwpw_object *object, const char *path)
{
    if (!path)
        return KWPW_BAD_ARGUMENT;
    return change(object, __func__, [&](fz_context *ctx) {
        // The matrix goes along because the path is written in px of the shown page.
        return ofd_object_set_path(ctx, object, path, kwpw_px_to_page(object->page));
    });
}

// The clip that comes back has to be ended with kwpw_path_finish. Null stands for a null path, a
// null object or a failure.
kwpw_object *kwpw_object_add_path(kwpw_object *object, const char *path)
{
    kwpw_object *clip = nullptr;
    if (path)
        change(object, __func__, [&](fz_context *ctx) {
            clip = ofd_object_add_clip(ctx, object, path, kwpw_px_to_page(object->page));
        });
    return clip;
}

kwpw_result kwpw_path_finish(kwpw_object *path)
{
    // Only clips are deleted here. Other objects stand in the lists of their page, which would
    // keep a pointer to freed memory.
    if (!path || path->kind != KWPW_OBJECT_CLIP)
        return KWPW_BAD_ARGUMENT;
    delete path;
    return KWPW_OK;
}
