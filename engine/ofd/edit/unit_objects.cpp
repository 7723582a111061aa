/*
 * Lets objects inside a composite unit be edited without touching the other places that show the
 * same unit. The unit is copied, and the copy's objects are moved to page coordinates and cut to
 * what was visible. Until it is used, the copy hangs in no file and belongs to its ofd_own_unit.
 * Using it adds it to the resource file of the original and points the composite object at it,
 * with the units around it done first.
 */
#include "engine/ofd/edit/unit_objects.h"

#include "engine/fitz/util.h"
#include "engine/ofd/edit/object_attrs.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/write/deleted_page.h"

#include <cmath>

namespace {

// The resource file that lists the unit.
std::string partOf(fz_context *ctx, const ofd_page *page, ofd_xml *unit)
{
    // Finds the file by comparing root nodes as pointers, so it works for the unit as loaded and
    // not for its detached copy. Empty when none of the lists has it.
    ofd_xml *root = unit;
    while (ofd_xml *above = fz_xml_up(root))
        root = above;
    const pagewell *body = page->doc->active;
    for (const auto *files : { &page->resources, &body->public_res, &body->document_res })
        for (const std::string &file : *files) {
            ofd_entry *entry = ofd_lookup_entry(page->doc, file.c_str());
            const bool found = entry && entry->xml == root;
            ofd_drop_entry(ctx, entry);
            if (found)
                return file;
        }
    return {};
}

// From the unit's millimetres to those of the page.
fz_matrix placeOf(ofd_xml *composite)
{
    // The CTM applies first, then the shift to the boundary's corner: with a scale of 2 and a
    // boundary at 10, 10 the unit's point 2, 3 lands on 14, 16.
    const fz_rect box = ofd_boundary_of(composite);
    return fz_concat(ofd_parse_ctm(fz_xml_att(composite, "CTM")), fz_translate(box.x0, box.y0));
}

bool isWithin(fz_rect inner, fz_rect outer)
{
    // An object may stick out by this much on each side before it gets a clip.
    const float unseen = 0.1f;
    return inner.x0 >= outer.x0 - unseen && inner.y0 >= outer.y0 - unseen && inner.x1 <= outer.x1 + unseen
        && inner.y1 <= outer.y1 + unseen;
}

bool isIdentity(fz_matrix m)
{
    const float unseen = 1e-4f;
    return std::fabs(m.a - 1) < unseen && std::fabs(m.b) < unseen && std::fabs(m.c) < unseen
        && std::fabs(m.d - 1) < unseen && std::fabs(m.e) < unseen && std::fabs(m.f) < unseen;
}

// Answers the object's new boundary.
fz_rect placeObject(fz_context *ctx, ofd_xml *object, fz_matrix matrix)
{
    const fz_rect box = ofd_boundary_of(object), placed = fz_transform_rect(box, matrix);
    // The same matrix, but from the object's old corner to its new one. A mere shift leaves the
    // identity here, so only the boundary changes; a scale of 2 leaves that scale without a shift.
    const fz_matrix by = fz_concat(
        fz_concat(fz_translate(box.x0, box.y0), matrix), fz_translate(-placed.x0, -placed.y0));
    const char *const own = fz_xml_att(object, "CTM");
    // A picture without a matrix fills its boundary, but not in a unit that lies elsewhere than the page.
    if (!isIdentity(by) || (!own && !isIdentity(matrix) && fz_xml_is_tag(object, "ImageObject")))
        ofd_put_matrix(ctx, object, fz_concat(ofd_parse_ctm(own), by));
    if (!isIdentity(by))
        ofd_move_fixed(ctx, object, by);
    ofd_put_boundary(ctx, object, placed);
    return placed;
}

// Its part outside of what is seen stays unseen, wherever the object goes.
void cutTo(fz_context *ctx, ofd_xml *object, fz_rect placed, fz_rect seen)
{
    ofd_xml *const path = ofd_new_clip_path(ctx, object);
    const std::string right = ofd_numbers_text({ seen.x1 - seen.x0 }),
                      bottom = ofd_numbers_text({ seen.y1 - seen.y0 });
    // The clip's boundary counts from the object's corner. With an object placed at 0, 5 and 10,
    // 10 to 60, 40 seen, it starts at 10, 5 and the path is 50 by 30.
    ofd_put_boundary(ctx, path, fz_translate_rect(seen, -placed.x0, -placed.y0));
    kw_xml_set_attribute(ctx, path, "Stroke", "false");
    kw_xml_set_attribute(ctx, path, "Fill", "true");
    ofd_set_child_text(ctx, path, "AbbreviatedData",
        ("M 0 0 L " + right + " 0 L " + right + " " + bottom + " L 0 " + bottom + " C").c_str());
}

// Moves what stands in the unit to its place on the page.
void place(fz_context *ctx, ofd_xml *parent, fz_matrix matrix, fz_rect seen)
{
    for (ofd_xml *child = fz_xml_down(parent); child; child = fz_xml_next(child)) {
        // A block has no place of its own here: its children get the same matrix, and the block
        // itself is not moved.
        if (fz_xml_is_tag(child, "PageBlock"))
            place(ctx, child, matrix, seen);
        if (fz_xml_is_tag(child, "PageBlock") || !fz_xml_att(child, "Boundary"))
            continue;
        const fz_rect placed = placeObject(ctx, child, matrix);
        if (!isWithin(placed, seen))
            cutTo(ctx, child, placed, seen);
    }
}

// Null also when its file has not arrived.
ofd_xml *findUnit(fz_context *ctx, ofd_page *page, ofd_xml *composite)
{
    const char *id = fz_xml_att(composite, "ResourceID");
    ofd_xml *unit = nullptr;
    fz_var(unit);
    fz_try(ctx)
    {
        if (id && !ofd_is_false(fz_xml_att(composite, "Visible")))
            unit = ofd_load_composite_unit(ctx, page->doc, page, id);
        if (unit) // the copy's objects get IDs of their own from here on
            page->doc->max_unit_id = ofd_take_unit_id(ctx, page->doc);
    }
    // An error ends here as a warning, so one broken unit doesn't stop the caller.
    fz_catch(ctx) fz_warn(ctx, "objects cannot be edited: %s", fz_caught_message(ctx));
    return unit;
}

} // namespace

ofd_own_unit *ofd_new_own_unit(fz_context *ctx, ofd_page *page, ofd_xml *composite,
    const std::string &composite_part, ofd_own_unit *outer)
{
    ofd_xml *const unit = findUnit(ctx, page, composite);
    // A unit that contains itself, directly or through others, would be copied without end. The
    // originals are compared, since each copy is a new tree.
    for (const ofd_own_unit *around = outer; around && unit; around = around->outer)
        if (around->original == unit) // it shows itself
            return nullptr;
    if (!unit)
        return nullptr;
    const fz_matrix matrix = placeOf(composite);
    const fz_rect size = { 0, 0, ofd_float_attribute(unit, "Width", 0),
        ofd_float_attribute(unit, "Height", 0) };
    // What is seen lies within the unit's size, the composite's boundary and whatever the outer
    // unit shows. The last is in page millimetres, so a nested composite must already have been
    // placed on the page.
    fz_rect seen = fz_intersect_rect(fz_transform_rect(size, matrix), ofd_boundary_of(composite));
    if (outer)
        seen = fz_intersect_rect(seen, outer->seen);
    ofd_own_unit *own = new ofd_own_unit{ composite, composite_part,
        kw_xml_copy_renumbered(ctx, nullptr, unit, &page->doc->max_unit_id, XML_APPEND),
        partOf(ctx, page, unit), unit, seen, outer };
    // Checked once the object exists, so that dropping it frees the copied tree as well.
    if (own->part.empty() || fz_is_empty_rect(seen)) {
        ofd_drop_own_unit(own);
        return nullptr;
    }
    place(ctx, fz_xml_find_down(own->element, "Content"), matrix, seen);
    return own;
}

void ofd_drop_own_unit(ofd_own_unit *unit)
{
    // Once used, the tree is part of the resource file and must not be freed here. The outer unit
    // is left alone.
    if (!unit->used)
        kw_drop_xml_tree(nullptr, unit->element);
    delete unit;
}

const std::string &ofd_showing_part(const kwpw_object *object)
{
    const ofd_own_unit *unit = object->unit;
    // For an object in a unit within another unit, this is the part that holds the outermost
    // composite.
    while (unit && unit->outer)
        unit = unit->outer;
    return unit ? unit->holder_part : object->part;
}

// Those round it come first: they have the place that this one takes.
static void use(fz_context *ctx, ofd_page *shown, ofd_own_unit *unit)
{
    if (!unit || unit->used)
        return;
    // The holder of a nested unit stands in the copy of the outer one, which has to be attached
    // before changes to that holder can count.
    use(ctx, shown, unit->outer);
    ofd_document *const doc = shown->doc;
    ofd_xml *const holder = unit->holder;
    // The original's parent, to which the copy is added. It is looked up by the holder's
    // ResourceID and so has to come before that is replaced.
    ofd_xml *const list = fz_xml_up(
        ofd_load_composite_unit(ctx, doc, shown, fz_xml_att(holder, "ResourceID")));
    ofd_entry *const page = ofd_read_entry_push(ctx, doc, nullptr, unit->holder_part.c_str());
    ofd_entry *const file = ofd_read_entry_push(ctx, doc, nullptr, unit->part.c_str());
    // If one of the three is missing nothing is changed, and used stays false.
    if (page && file && list) {
        const ofd_box &sheet = shown->fix->boxes[BOX_PHYSICAL];
        // The copy counts from the page's 0, 0, so it has to reach the far edge: a sheet at x 5
        // that is 210 wide needs 215.
        const float width = sheet.x + sheet.w, height = sheet.y + sheet.h;
        kw_xml_set_attribute(ctx, unit->element, "Width", ofd_numbers_text({ width }).c_str());
        kw_xml_set_attribute(ctx, unit->element, "Height", ofd_numbers_text({ height }).c_str());
        kw_xml_attach(ctx, list, unit->element);
        ofd_xml *const clips = fz_xml_find_down(holder, "Clips");
        const fz_rect box = ofd_boundary_of(holder);
        // Has to run while the holder still has its old CTM and boundary, from which the move is
        // computed. Fixed clips are only shifted to the corner.
        ofd_move_clips(
            ctx, clips, ofd_has_fixed_clips(clips) ? fz_translate(box.x0, box.y0) : placeOf(holder));
        kw_xml_remove_attribute(ctx, holder, "CTM");
        // Without a CTM and with its corner at 0, 0 the holder shows the copy one to one, as its
        // objects are already in page coordinates.
        ofd_put_boundary(ctx, holder, { 0, 0, width, height });
        // Noted before the next step overwrites the old ID.
        ofd_note_deleted_unit(doc, fz_xml_att(holder, "ResourceID"), unit->part);
        kw_xml_set_attribute(ctx, holder, "ResourceID", fz_xml_att(unit->element, "ID"));
        ofd_update_max_unit_id(ctx, doc);
        file->resources.clear(); // the list of what it has
        // Both files have changed: one holds the composite, the other the new unit.
        ofd_set_entry_state(page, ENTRY_CHANGED);
        ofd_set_entry_state(file, ENTRY_CHANGED);
        unit->used = true;
    }
    ofd_drop_entry(ctx, page);
    ofd_drop_entry(ctx, file);
}

// An object that stands in no unit, or whose unit is already in use, is left as it is.
void ofd_use_own_unit(fz_context *ctx, const kwpw_object *object) { use(ctx, object->page, object->unit); }
