// The outline and the bookmarks of documents.
#include "engine/ofd/edit/outline_edit.h"
#include "engine/ofd/read/page.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"

#include <cstring>

namespace {

// px to device units, and back.
float units(const kwpw_document *doc, int px) { return float(px) / kwpw_scale(doc); }
void putPixels(const kwpw_document *doc, int *place, float value)
{
    if (place)
        *place = int(value * kwpw_scale(doc));
}

kwpw_outline *firstOf(kwpw_outline **tree) { return tree ? *tree : nullptr; }

kwpw_result add(kwpw_document *doc, const char *title, kwpw_outline *item, ofd_outline_place place,
    kwpw_outline **out, const char *operation)
{
    if (out)
        *out = nullptr;
    if (!doc || !title)
        return KWPW_BAD_ARGUMENT;
    if (place != OUTLINE_AT_END && !item)
        return kwpw_why_not_edit(doc);
    return kwpw_run(doc, operation, &kwpw_kind::add_outline, title, item, place, out);
}

fz_rect placeOf(kwpw_document *doc, const kwpw_bookmark *bookmark)
{
    return kwpw_ask(doc, __func__, fz_empty_rect, ofd_shown_place, &bookmark->dest);
}

kwpw_outline *firstBookmark(kwpw_document *doc)
{
    return firstOf(kwpw_ask<kwpw_outline **>(doc, __func__, nullptr, ofd_get_bookmarks));
}

} // namespace

kwpw_outline *kwpw_outline_first(kwpw_document *doc)
{
    return firstOf(kwpw_ask<kwpw_outline **>(doc, __func__, nullptr, &kwpw_kind::outline));
}

kwpw_outline *kwpw_outline_next(kwpw_outline *item) { return item ? item->next : nullptr; }
kwpw_outline *kwpw_outline_first_child(kwpw_outline *item) { return item ? item->down : nullptr; }
const char *kwpw_outline_get_title(kwpw_outline *item) { return item ? item->title.c_str() : nullptr; }
int kwpw_outline_is_expanded(kwpw_outline *item) { return !item || item->open; }

kwpw_result kwpw_outline_get_dest(kwpw_document *doc, kwpw_outline *item, int *page, int *x, int *y)
{
    if (!kwpw_has(doc, &kwpw_kind::outline_page) || !item)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        fz_point point = { item->dest.left, item->dest.top };
        const int number = doc->kind->outline_page(ctx, doc, item, &point);
        if (page)
            *page = number;
        putPixels(doc, x, point.x);
        putPixels(doc, y, point.y);
    });
}

kwpw_result kwpw_outline_add(kwpw_document *doc, const char *title, kwpw_outline **out)
{
    return add(doc, title, nullptr, OUTLINE_AT_END, out, __func__);
}

kwpw_result kwpw_outline_insert_before(
    kwpw_document *doc, const char *title, kwpw_outline *sibling, kwpw_outline **out)
{
    return add(doc, title, sibling, OUTLINE_BEFORE, out, __func__);
}

kwpw_result kwpw_outline_insert_after(
    kwpw_document *doc, const char *title, kwpw_outline *sibling, kwpw_outline **out)
{
    return add(doc, title, sibling, OUTLINE_AFTER, out, __func__);
}

kwpw_result kwpw_outline_add_child(
    kwpw_document *doc, const char *title, kwpw_outline *parent, kwpw_outline **out)
{
    return add(doc, title, parent, OUTLINE_AS_CHILD, out, __func__);
}

kwpw_result kwpw_outline_delete(kwpw_document *doc, kwpw_outline *item)
{
    if (!kwpw_has(doc, &kwpw_kind::delete_outline) || !item)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, &kwpw_kind::delete_outline, item);
}

// Below parent (null: at the top), before next (null: as the last one there).
kwpw_result kwpw_outline_move(
    kwpw_document *doc, kwpw_outline *item, kwpw_outline *parent, kwpw_outline *next)
{
    if (!kwpw_has(doc, &kwpw_kind::move_outline) || !item || !ofd_can_move_outline(item, parent, next))
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, &kwpw_kind::move_outline, item, parent, next);
}

kwpw_result kwpw_outline_rename(kwpw_document *doc, const char *title, kwpw_outline *item)
{
    if (!kwpw_has(doc, &kwpw_kind::rename_outline) || !item || !title)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, &kwpw_kind::rename_outline, item, title);
}

kwpw_result kwpw_outline_relocate(kwpw_document *doc, kwpw_outline *item, int page, int x, int y)
{
    if (!kwpw_has(doc, &kwpw_kind::set_outline_dest) || !item || page < 0 || page > kwpw_count_pages(doc))
        return KWPW_BAD_ARGUMENT;
    const fz_point point = { units(doc, x), units(doc, y) };
    return kwpw_run(doc, __func__, &kwpw_kind::set_outline_dest, item, page, point);
}

kwpw_result kwpw_document_add_bookmark(
    kwpw_document *doc, int page, int x, int y, const char *name, kwpw_bookmark **out)
{
    if (out)
        *out = nullptr;
    if (!doc || !name || page < 1 || page > kwpw_count_pages(doc))
        return KWPW_BAD_ARGUMENT;
    kwpw_bookmark *found = kwpw_document_find_bookmark(doc, name);
    if (found && out)
        *out = found;
    if (found)
        return KWPW_OK;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        const int id = ofd_page_id_from_number(ofd, page);
        return ofd_add_bookmark(ctx, ofd, id, units(doc, x), units(doc, y), name, out);
    });
}

kwpw_result kwpw_document_delete_bookmark(kwpw_document *doc, kwpw_bookmark *bookmark)
{
    if (!kwpw_has(doc, ofd_del_bookmark) || !bookmark)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, ofd_del_bookmark, bookmark);
}

kwpw_result kwpw_bookmark_rename(kwpw_document *doc, kwpw_bookmark *bookmark, const char *name)
{
    if (!kwpw_has(doc, ofd_rename_bookmark) || !bookmark || !name)
        return KWPW_BAD_ARGUMENT;
    if (bookmark->title == name)
        return KWPW_OK;
    if (kwpw_document_find_bookmark(doc, name))
        return KWPW_NAME_EXISTS;
    return kwpw_run(doc, __func__, ofd_rename_bookmark, bookmark, name);
}

kwpw_result kwpw_bookmark_set_dest(kwpw_document *doc, kwpw_bookmark *bookmark, int page, int x, int y)
{
    if (!kwpw_has(doc, ofd_set_bookmark_dest) || !bookmark || page < 1 || page > kwpw_count_pages(doc))
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        const int id = ofd_page_id_from_number(ofd, page);
        return ofd_set_bookmark_dest(ctx, ofd, bookmark, id, units(doc, x), units(doc, y));
    });
}

int kwpw_document_count_bookmarks(kwpw_document *doc)
{
    int count = 0;
    for (const kwpw_outline *item = firstBookmark(doc); item; item = item->next)
        ++count;
    return count;
}

kwpw_bookmark *kwpw_document_get_bookmark(kwpw_document *doc, int index)
{
    kwpw_outline *item = index < 0 ? nullptr : firstBookmark(doc);
    for (; item && index > 0; --index)
        item = item->next;
    return item;
}

kwpw_bookmark *kwpw_document_find_bookmark(kwpw_document *doc, const char *name)
{
    kwpw_outline *item = name ? firstBookmark(doc) : nullptr;
    while (item && item->title != name)
        item = item->next;
    return item;
}

char *kwpw_bookmark_get_name(kwpw_document *, kwpw_bookmark *bookmark)
{
    return bookmark ? strdup(bookmark->title.c_str()) : nullptr;
}

char *kwpw_bookmark_get_dest_type(kwpw_document *, kwpw_bookmark *bookmark)
{
    return bookmark ? kwpw_new_text(bookmark->dest.type) : nullptr;
}

kwpw_result kwpw_bookmark_get_dest(
    kwpw_document *doc, kwpw_bookmark *bookmark, int *page, int *left, int *top)
{
    if (!kwpw_has(doc, ofd_page_number_from_id) || !bookmark)
        return KWPW_BAD_ARGUMENT;
    if (page)
        *page = kwpw_ask(doc, __func__, 0, ofd_page_number_from_id, bookmark->dest.page_id);
    const fz_rect place = placeOf(doc, bookmark);
    putPixels(doc, left, place.x0);
    putPixels(doc, top, place.y0);
    return KWPW_OK;
}

kwpw_result kwpw_bookmark_get_dest_extent(
    kwpw_document *doc, kwpw_bookmark *bookmark, float *zoom, int *right, int *bottom)
{
    if (!doc || !bookmark)
        return KWPW_BAD_ARGUMENT;
    if (zoom)
        *zoom = bookmark->dest.zoom;
    const fz_rect place = placeOf(doc, bookmark);
    putPixels(doc, right, place.x1);
    putPixels(doc, bottom, place.y1);
    return KWPW_OK;
}
