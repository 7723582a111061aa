#include "engine/ofd/read/outline.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"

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
        ofd_link_outline(first, parent, last, item);
        last = item;
        if (ofd_xml *actions = fz_xml_find_down(element, "Actions"))
            item->actions = ofd_parse_actions(ctx, doc, nullptr, actions, "CLICK");
        for (const ofd_action *action = item->actions; action; action = action->next) {
            if (action->kind == KWPW_ACTION_GOTO)
                item->dest = action->dest;
        }
        readEntries(ctx, doc, element, first, item, depth + 1);
    }
}

static void readBookmarks(const ofd_document *doc, ofd_xml *elements, kwpw_outline **first)
{
    kwpw_outline *last = nullptr;
    for (ofd_xml *element = fz_xml_down(elements); element; element = fz_xml_next(element)) {
        const char *name = fz_xml_att(element, "Name");
        ofd_xml *dest = fz_xml_down(element);
        if (!fz_xml_is_tag(element, "Bookmark") || !name || !fz_xml_is_tag(dest, "Dest"))
            continue;
        kwpw_outline *item = new kwpw_outline;
        item->title = name;
        item->dest = ofd_parse_dest(doc, dest);
        ofd_link_outline(first, nullptr, last, item);
        last = item;
    }
}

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

const ofd_dest *ofd_place_of(fz_context *ctx, ofd_document *doc, const ofd_dest &dest)
{
    kwpw_outline **marks = dest.bookmark.empty() ? nullptr : ofd_get_bookmarks(ctx, doc);
    for (const kwpw_outline *mark = marks ? *marks : nullptr; mark; mark = mark->next)
        if (mark->title == dest.bookmark)
            return &mark->dest;
    return &dest;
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
            fz_outline *copy = *end = fz_new_outline(ctx);
            const ofd_dest *const place = ofd_place_of(ctx, doc, item->dest);
            const int page = ofd_page_number_from_id(doc, place->page_id);
            copy->title = fz_strdup(ctx, item->title.c_str());
            copy->page = fz_make_location(page ? 0 : -1, page - 1);
            copy->uri = page ? fz_asprintf(ctx, "#page=%d", page) : addressOf(ctx, item);
            copy->x = place->left;
            copy->y = place->top;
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
