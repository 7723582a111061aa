/*
 * Reads the outline and the bookmarks of the active body into linked lists, resolves targets to
 * places on the shown page, and copies the outline for MuPDF. Both lists are built on first
 * request and kept in the body, which owns them. Bookmarks matter to the outline too, because an
 * entry may aim at a bookmark's name instead of a place; copyEntries therefore goes through
 * ofd_place_of before it works out page and position.
 */
#include "engine/ofd/read/outline.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"

#include <algorithm>

// Bounds the recursion of readEntries: the top level has depth 0, so entries down to depth 63 are
// read and deeper ones are left out.
static const int deepest = 64;

void ofd_drop_outlines(fz_context *ctx, pagewell *body)
{
    ofd_drop_outline(ctx, body->outline);
    ofd_drop_outline(ctx, body->bookmarks);
    ofd_drop_outline(ctx, body->tags);
    body->outline = body->bookmarks = body->tags = nullptr;
}

// An entry without title is left out with all that it holds.
static void readEntries(fz_context *ctx, ofd_document *doc, ofd_xml *elements, kwpw_outline **first,
    kwpw_outline *parent, int depth)
{
    kwpw_outline *last = nullptr;
    for (ofd_xml *element = fz_xml_down(elements); element && depth < deepest;
         element = fz_xml_next(element)) {
        const char *title = fz_xml_att(element, "Title"), *expanded = fz_xml_att(element, "Expanded");
        if (!fz_xml_is_tag(element, "OutlineElem") || !title)
            continue;
        kwpw_outline *item = new kwpw_outline;
        item->title = title;
        item->open = !expanded || ofd_is_true(expanded);
        item->element = element;
        // The item is linked before its actions are read, so it already belongs to the list if
        // that raises.
        ofd_link_outline(first, parent, last, item);
        last = item;
        if (ofd_xml *actions = fz_xml_find_down(element, "Actions"))
            item->actions = ofd_parse_actions(ctx, doc, nullptr, actions, "CLICK");
        // When several actions go to a place, the last one decides the target.
        for (const ofd_action *action = item->actions; action; action = action->next) {
            if (action->kind == KWPW_ACTION_GOTO)
                item->dest = action->dest;
        }
        readEntries(ctx, doc, element, first, item, depth + 1);
    }
}

// Dest has to be the first child. readBookmarks and ofd_find_bookmark_element share this test so
// that both count the same elements.
static bool isBookmark(ofd_xml *element)
{
    return fz_xml_is_tag(element, "Bookmark") && fz_xml_att(element, "Name")
        && fz_xml_is_tag(fz_xml_down(element), "Dest");
}

static void readBookmarks(const ofd_document *doc, ofd_xml *elements, kwpw_outline **first)
{
    kwpw_outline *last = nullptr;
    for (ofd_xml *element = fz_xml_down(elements); element; element = fz_xml_next(element)) {
        if (!isBookmark(element))
            continue;
        kwpw_outline *item = new kwpw_outline;
        item->title = fz_xml_att(element, "Name");
        item->dest = ofd_parse_dest(doc, fz_xml_down(element));
        ofd_link_outline(first, nullptr, last, item);
        last = item;
    }
}

// Answers the address of the list's head, so a caller can tell a document without active body
// (null) from one without outline (a pointer to null). An empty outline is not remembered as read:
// Document.xml is read again on the next call.
kwpw_outline **ofd_load_outline(fz_context *ctx, ofd_document *doc)
{
    if (!doc || !doc->active)
        return nullptr;
    pagewell *body = doc->active;
    ofd_entry *entry = body->outline ? nullptr : ofd_read_document_xml(ctx, doc);
    if (entry) {
        fz_try(ctx)
            readEntries(ctx, doc, fz_xml_find_down(entry->xml, "Outlines"), &body->outline, nullptr, 0);
        fz_always(ctx) ofd_drop_entry(ctx, entry);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    return &body->outline;
}

kwpw_outline **ofd_get_bookmarks(fz_context *ctx, ofd_document *doc)
{
    if (!doc || !doc->active)
        return nullptr;
    pagewell *body = doc->active;
    if (ofd_entry *entry = body->bookmarks ? nullptr : ofd_read_document_xml(ctx, doc)) {
        readBookmarks(doc, fz_xml_find_down(entry->xml, "Bookmarks"), &body->bookmarks);
        ofd_drop_entry(ctx, entry);
    }
    return &body->bookmarks;
}

// Bookmarks with the same name are told apart by their order. For the names A, B, A and the second
// A, before is 1: the first A uses it up, B fails on its name without touching the count, and the
// last A is the answer. The list must therefore still have the order of the elements.
ofd_xml *ofd_find_bookmark_element(ofd_xml *document, const kwpw_outline *mark)
{
    int before = 0;
    for (const kwpw_outline *other = mark->prev; other; other = other->prev)
        before += other->title == mark->title;
    ofd_xml *element = fz_xml_down(fz_xml_find_down(document, "Bookmarks"));
    while (element && (!isBookmark(element) || mark->title != fz_xml_att(element, "Name") || before-- > 0))
        element = fz_xml_next(element);
    return element;
}

// The first bookmark of that name wins. The answer is borrowed, either from the body's list or
// from dest itself, so dest must outlive it.
const ofd_dest *ofd_place_of(fz_context *ctx, ofd_document *doc, const ofd_dest &dest)
{
    kwpw_outline **marks = dest.bookmark.empty() ? nullptr : ofd_get_bookmarks(ctx, doc);
    for (const kwpw_outline *mark = marks ? *marks : nullptr; mark; mark = mark->next)
        if (mark->title == dest.bookmark)
            return &mark->dest;
    return &dest;
}

// In device units, from the page's coordinates to those of the page as it is shown.
static fz_matrix shownMatrix(fz_context *ctx, ofd_document *doc, int page_id)
{
    const fixpage *fix = ofd_find_page(doc, ofd_page_number_from_id(doc, page_id));
    if (!fix)
        return fz_identity;
    ofd_get_page_rotation(ctx, doc, fix->number); // completes the page
    fz_matrix matrix = fix->matrix;
    // The matrix of the page shifts by millimetres. Its turning part has no unit, so only the
    // shift is converted.
    matrix.e = ofd_mm_to_px(doc, matrix.e);
    matrix.f = ofd_mm_to_px(doc, matrix.f);
    return matrix;
}

fz_rect ofd_shown_place(fz_context *ctx, ofd_document *doc, const ofd_dest *dest)
{
    const fz_rect place = { dest->left, dest->top, dest->right, dest->bottom };
    const fz_matrix matrix = shownMatrix(ctx, doc, dest->page_id);
    if (dest->type == "FitR")
        return fz_transform_rect(place, matrix);
    if (!dest->left && !dest->top) // the page, wherever it begins
        return place;
    // A place that was cropped away moves to the edge: a corner that lands at y = -30 answers 0.
    // The right and lower edges are passed on unturned.
    const fz_point corner = fz_transform_point_xy(dest->left, dest->top, matrix);
    return { std::max(0.f, corner.x), std::max(0.f, corner.y), place.x1, place.y1 };
}

fz_point ofd_place_on_page(fz_context *ctx, ofd_document *doc, int page_id, fz_point shown)
{
    return fz_transform_point(shown, fz_invert_matrix(shownMatrix(ctx, doc, page_id)));
}

static char *addressOf(fz_context *ctx, const kwpw_outline *item)
{
    for (const ofd_action *action = item->actions; action; action = action->next)
        if (action->kind == KWPW_ACTION_URI)
            return fz_strdup(ctx, action->uri.c_str());
    return nullptr;
}

static fz_outline *copyEntries(fz_context *ctx, ofd_document *doc, const kwpw_outline *item)
{
    fz_outline *first = nullptr, **end = &first;
    fz_var(first);
    fz_try(ctx)
    {
        for (; item; item = item->next) {
            // Each copy is linked as soon as it exists, so the handler below can release all of
            // them through first.
            fz_outline *copy = *end = fz_new_outline(ctx);
            const ofd_dest *const place = ofd_place_of(ctx, doc, item->dest);
            const int page = ofd_page_number_from_id(doc, place->page_id);
            const fz_rect shown = ofd_shown_place(ctx, doc, place);
            copy->title = fz_strdup(ctx, item->title.c_str());
            // Page 3 becomes chapter 0, page 2. An entry without a known page gets -1 for both,
            // and its web address, if it has one, as the link.
            copy->page = fz_make_location(page ? 0 : -1, page - 1);
            copy->uri = page ? fz_asprintf(ctx, "#page=%d", page) : addressOf(ctx, item);
            copy->x = shown.x0;
            copy->y = shown.y0;
            copy->is_open = item->open;
            copy->down = copyEntries(ctx, doc, item->down);
            end = &copy->next;
        }
    }
    fz_catch(ctx)
    {
        fz_drop_outline(ctx, first);
        fz_rethrow(ctx);
    }
    return first;
}

fz_outline *ofd_load_outline_copy(fz_context *ctx, fz_document *super)
{
    ofd_document *doc = reinterpret_cast<ofd_document *>(super);
    kwpw_outline **first = ofd_load_outline(ctx, doc);
    return first ? copyEntries(ctx, doc, *first) : nullptr;
}
