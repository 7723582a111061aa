/*
 * Changes each outline entry or bookmark twice: as an element of Document.xml and as a
 * kwpw_outline in the tree built from it. A function first checks what it needs, then edits the
 * XML, then makes the same change in the tree, and last calls document.changed(), which the early
 * returns leave out. Outline entries lead to their XML through item->element, whereas bookmarks
 * have theirs looked up each time with ofd_find_bookmark_element. A place comes in as device
 * units, is turned into one on the page by moveDest, and is written in millimetres.
 */
#include "engine/ofd/edit/outline_edit.h"

#include "engine/fitz/util.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/geometry.h"

#include <cstring>

namespace {

// An ofd_dest keeps its lengths in device units and the XML has them in millimetres, so each
// length written to a Dest goes through here.
std::string millimetres(const ofd_document *doc, float value)
{
    return ofd_numbers_text({ ofd_px_to_mm(doc, value) });
}

// To a place on the page as it is shown. A rectangle that was shown there goes along as it is.
void moveDest(fz_context *ctx, ofd_document *doc, ofd_dest *dest, int page_id, float left, float top)
{
    const fz_point place = ofd_place_on_page(ctx, doc, page_id, { left, top });
    dest->page_id = page_id;
    // Right and bottom shift by as much as left and top do, so this has to come before those are
    // overwritten. With left 10 and right 110, a move to 40 gives right 140, and the width stays
    // 100.
    dest->right += place.x - dest->left;
    dest->bottom += place.y - dest->top;
    dest->left = place.x;
    dest->top = place.y;
}

} // namespace

ofd_xml *ofd_write_dest(fz_context *ctx, const ofd_document *doc, ofd_xml *parent, const ofd_dest &dest)
{
    const char *const type = dest.type.c_str();
    ofd_xml *element = kw_xml_append_child(ctx, parent, "Dest",
        kw_xml_new_attribute_list(ctx, 2, "PageID", std::to_string(dest.page_id).c_str(), "Type", type));
    // Each side names the types that carry it, and strstr looks for the type in that list: XYZ
    // gets Left and Top, FitH only Top, FitV only Left, FitR all four.
    const struct {
        const char *name, *types;
        float value;
    } sides[] = { { "Left", "XYZ FitV FitR", dest.left }, { "Top", "XYZ FitH FitR", dest.top },
        { "Right", "FitR", dest.right }, { "Bottom", "FitR", dest.bottom } };
    for (const auto &side : sides) {
        if (strstr(side.types, type))
            kw_xml_set_attribute(ctx, element, side.name, millimetres(doc, side.value).c_str());
    }
    // A factor, not a length, so it is not converted.
    if (dest.type == "XYZ")
        kw_xml_set_attribute(ctx, element, "Zoom", ofd_numbers_text({ dest.zoom }).c_str());
    return element;
}

// `top` is used only when the place is none of the three that refer to an item, and `item` only
// for those three. As a child, the element becomes the last one below the item's.
ofd_xml *ofd_place_element(fz_context *ctx, ofd_xml *top, const kwpw_outline *item, ofd_outline_place place,
    const char *name, ofd_xml_attr *attributes)
{
    if (place == OUTLINE_AFTER)
        return kw_xml_insert_after(ctx, item->element, name, attributes);
    if (place == OUTLINE_BEFORE)
        return kw_xml_insert_before(ctx, item->element, name, attributes);
    return kw_xml_append_child(ctx, place == OUTLINE_AS_CHILD ? item->element : top, name, attributes);
}

int ofd_add_outline(fz_context *ctx, ofd_document *doc, const char *title, kwpw_outline *item,
    ofd_outline_place place, kwpw_outline **out)
{
    kwpw_outline **const first = ofd_load_outline(ctx, doc);
    const ofd_document_part document(ctx, doc);
    if (!first || !document.root())
        return OFD_ERROR_NO_PART;
    // Every place but the end is found through the item's element. Without an item the argument is
    // wrong; an item that has no element cannot be edited in the XML.
    if (place != OUTLINE_AT_END && (!item || !item->element))
        return item ? OFD_ERROR_GENERIC : OFD_ERROR_ARGUMENT;
    // Expanded has to agree with added->open below: true for an entry put at the end, false
    // elsewhere.
    ofd_xml_attr *attributes = kw_xml_new_attribute_list(
        ctx, 2, "Title", title, "Expanded", place == OUTLINE_AT_END ? "true" : "false");
    // Only an entry at the end needs the Outlines element, which is made here if there is none
    // yet. For the other places the item already stands below it.
    ofd_xml *top = place == OUTLINE_AT_END ? ofd_ensure_element(ctx, document.root(), "Outlines") : nullptr;
    ofd_xml *element = ofd_place_element(ctx, top, item, place, "OutlineElem", attributes);
    // The tree has not been touched yet. The answer may be 1 as well as an error code, so callers
    // should test for anything but 0.
    if (!element)
        return place == OUTLINE_AT_END ? 1 : int(OFD_ERROR_GENERIC);
    kwpw_outline *added = new kwpw_outline;
    added->title = title;
    added->open = place == OUTLINE_AT_END;
    // Later edits of this entry reach the XML through this pointer; without it they answer
    // OFD_ERROR_GENERIC.
    added->element = element;
    ofd_place_outline(first, item, place, added);
    // The caller gets the entry that is linked into the tree, not a copy of its own.
    if (out)
        *out = added;
    document.changed();
    return 0;
}

int ofd_del_outline(fz_context *ctx, ofd_document *doc, kwpw_outline *item)
{
    kwpw_outline **const first = ofd_load_outline(ctx, doc);
    const ofd_document_part document(ctx, doc);
    if (!first || !document.root())
        return OFD_ERROR_NO_PART;
    if (!item->element)
        return OFD_ERROR_GENERIC;
    // The element goes first because it is reached through the item, which is not to be used after
    // ofd_remove_outline.
    ofd_remove_entry(ctx, item->element);
    ofd_remove_outline(ctx, first, item);
    document.changed();
    return 0;
}

int ofd_move_outline_to(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, kwpw_outline *parent, kwpw_outline *next)
{
    kwpw_outline **const first = ofd_load_outline(ctx, doc);
    const ofd_document_part document(ctx, doc);
    if (!first || !document.root())
        return OFD_ERROR_NO_PART;
    // Without a parent the entry moves to the first level, which lies directly in Outlines. `next`
    // has to be a child of that same holder, because its neighbour is used as a place there.
    ofd_xml *holder = parent ? parent->element : fz_xml_find_down(document.root(), "Outlines");
    if (!item->element || !holder || (next && !next->element))
        return OFD_ERROR_GENERIC;
    // Taken out before the neighbour of `next` is asked for, which may be the item itself. In A,
    // B, C, moving A before B finds nothing in front of B once A is out, so A goes first again.
    kw_xml_detach(ctx, item->element);
    if (next)
        kw_xml_attach_behind(ctx, holder, fz_xml_prev(next->element), item->element);
    else
        kw_xml_attach(ctx, holder, item->element);
    ofd_move_outline(first, item, parent, next);
    document.changed();
    return 0;
}

int ofd_rename_outline(fz_context *ctx, ofd_document *doc, kwpw_outline *item, const char *title)
{
    const ofd_document_part document(ctx, doc);
    if (!document.root())
        return OFD_ERROR_NO_PART;
    // The title in the tree follows only when the attribute could be set, so that both keep the
    // old one on failure.
    if (!item->element || !kw_xml_set_attribute(ctx, item->element, "Title", title))
        return OFD_ERROR_GENERIC;
    item->title = title;
    document.changed();
    return 0;
}

int ofd_set_outline_dest(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, int page_id, float left, float top)
{
    const ofd_document_part document(ctx, doc);
    if (!document.root())
        return OFD_ERROR_NO_PART;
    if (!item->element)
        return OFD_ERROR_GENERIC;
    ofd_xml *actions = fz_xml_find_down(item->element, "Actions"), *dest = nullptr;
    // Looks for an action whose Goto holds a Dest of its own. Actions of another kind, or a Goto
    // without Dest, leave `dest` null.
    for (ofd_xml *action = fz_xml_find_down(actions, "Action"); action;
         action = fz_xml_find_next(action, "Action"))
        if (ofd_xml *own = fz_xml_find_down(fz_xml_find_down(action, "Goto"), "Dest"))
            dest = own; // the last one counts
    // An entry without such a Dest loses its whole Actions element and gets a new one with a
    // single click action.
    if (!dest) {
        if (actions) // that lead to an address or a bookmark
            kw_xml_remove(ctx, actions);
        ofd_xml *action = kw_xml_append_child(ctx, ofd_ensure_element(ctx, item->element, "Actions"),
            "Action", kw_xml_new_attribute_list(ctx, 1, "Event", "CLICK"));
        // Only type and zoom matter here: page and place are overwritten below, on the same path
        // as for a Dest that was there before.
        ofd_dest made;
        made.type = "XYZ";
        made.zoom = 1;
        dest = ofd_write_dest(ctx, doc, kw_xml_append_child(ctx, action, "Goto", nullptr), made);
    }
    // Read back from the element, so that the type and the size of a rectangle survive the move.
    ofd_dest place = ofd_parse_dest(doc, dest);
    moveDest(ctx, doc, &place, page_id, left, top);
    kw_xml_set_attribute(ctx, dest, "PageID", std::to_string(page_id).c_str());
    kw_xml_set_attribute(ctx, dest, "Left", millimetres(doc, place.left).c_str());
    kw_xml_set_attribute(ctx, dest, "Top", millimetres(doc, place.top).c_str());
    // A rectangle was shifted as a whole, so its other two sides have to be written, too.
    if (place.type == "FitR") {
        kw_xml_set_attribute(ctx, dest, "Right", millimetres(doc, place.right).c_str());
        kw_xml_set_attribute(ctx, dest, "Bottom", millimetres(doc, place.bottom).c_str());
    }
    // The item still holds what was parsed from the old XML. That is dropped and parsed again from
    // the elements just written, so that tree and file say the same.
    ofd_drop_actions(ctx, item->actions);
    item->actions = ofd_parse_actions(ctx, doc, nullptr, fz_xml_find_down(item->element, "Actions"), "CLICK");
    item->dest = ofd_parse_dest(doc, dest);
    document.changed();
    return 0;
}

int ofd_add_bookmark(fz_context *ctx, ofd_document *doc, int page_id, float left, float top, const char *name,
    kwpw_outline **out)
{
    kwpw_outline **const first = ofd_get_bookmarks(ctx, doc);
    const ofd_document_part document(ctx, doc);
    if (!first || !document.root())
        return OFD_ERROR_NO_PART;
    ofd_dest dest;
    dest.type = "XYZ";
    moveDest(ctx, doc, &dest, page_id, left, top);
    // Bookmarks have no levels: a new one goes to the end of the list here, and behind the last
    // entry of the tree below.
    ofd_xml *element = kw_xml_append_child(ctx, ofd_ensure_element(ctx, document.root(), "Bookmarks"),
        "Bookmark", kw_xml_new_attribute_list(ctx, 1, "Name", name));
    if (!element || !ofd_write_dest(ctx, doc, element, dest))
        return OFD_ERROR_GENERIC;
    // No element is stored in the entry, which is why the other bookmark functions search for it.
    kwpw_outline *added = new kwpw_outline;
    added->title = name;
    added->dest = dest;
    ofd_link_outline(first, nullptr, ofd_last_outline(*first), added);
    if (out)
        *out = added;
    document.changed();
    return 0;
}

int ofd_del_bookmark(fz_context *ctx, ofd_document *doc, kwpw_outline *item)
{
    const ofd_document_part document(ctx, doc);
    // Looked up while the item is still in the tree, since the search needs it.
    ofd_xml *element = ofd_find_bookmark_element(document.root(), item);
    if (!element)
        return OFD_ERROR_NO_NODE;
    ofd_remove_entry(ctx, element);
    ofd_remove_outline(ctx, ofd_get_bookmarks(ctx, doc), item);
    document.changed();
    return 0;
}

int ofd_rename_bookmark(fz_context *ctx, ofd_document *doc, kwpw_outline *item, const char *name)
{
    const ofd_document_part document(ctx, doc);
    ofd_xml *element = ofd_find_bookmark_element(document.root(), item);
    if (!element)
        return OFD_ERROR_NO_NODE;
    if (!kw_xml_set_attribute(ctx, element, "Name", name))
        return OFD_ERROR_GENERIC;
    item->title = name;
    document.changed();
    return 0;
}

int ofd_set_bookmark_dest(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, int page_id, float left, float top)
{
    const ofd_document_part document(ctx, doc);
    ofd_xml *element = ofd_find_bookmark_element(document.root(), item);
    if (!element)
        return OFD_ERROR_NO_NODE;
    // A copy, so that the item keeps its old destination if writing fails. Type, zoom and the size
    // of a rectangle are taken over from it.
    ofd_dest dest = item->dest;
    moveDest(ctx, doc, &dest, page_id, left, top);
    // The first child is remembered before the new Dest is appended behind it, and removed only
    // after that has worked. A failure thus leaves the old one in place.
    ofd_xml *old = fz_xml_down(element);
    if (!ofd_write_dest(ctx, doc, element, dest))
        return OFD_ERROR_GENERIC;
    kw_xml_remove(ctx, old);
    item->dest = dest;
    document.changed();
    return 0;
}
