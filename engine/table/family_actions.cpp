// Actions of documents, pages, objects and outline entries, read one after the other.
#include "engine/ofd/read/actions.h"
#include "engine/ofd/read/outline.h"
#include "engine/ofd/read/page.h"
#include "engine/table/kind.h"

// Action lists are cursors over a linked chain. A document, a page or an outline entry supplies
// the first action, and newList wraps it together with the document it belongs to.
// kwpw_actions_next moves that same list one step on, and the getters read the action it stands
// on; those for one kind refuse an action of another. Texts and media bytes are handed out as
// pointers into the action, so they must be used before the list is released. Release also drops
// the chain, unless an outline entry keeps it.
struct kwpw_actions {
    kwpw_document *doc;
    ofd_action *owned; // the chain, when it ends with the list
    // Null once kwpw_actions_next has passed the last action. The list itself is still there then
    // and has to be released.
    ofd_action *current;
};

kwpw_document *kwpw_owner(kwpw_actions *actions) { return actions ? actions->doc : nullptr; }

// A chain without a first action gives null, so no list starts out empty.
static kwpw_actions *newList(kwpw_document *doc, ofd_action *first, bool owned)
{
    return first ? new kwpw_actions{ doc, owned ? first : nullptr, first } : nullptr;
}

// The current action when it has that kind, else null.
static ofd_action *current(const kwpw_actions *actions, int kind)
{
    return actions && actions->current && actions->current->kind == kind ? actions->current : nullptr;
}

// An empty text and an absent one are both null to the caller. The pointer leads into the string
// that was passed, so never pass a temporary.
static const char *orNull(const std::string &text) { return text.empty() ? nullptr : text.c_str(); }

// A null out means that the caller does not want this value.
template <class T> static void give(T *out, T value)
{
    if (out)
        *out = value;
}

// The casts cut towards zero: with a scale of 2, an edge at 10.7 gives 21 and one at -10.7 gives
// -21.
static void giveRect(const kwpw_document *doc, fz_rect rect, int out[4])
{
    const float scale = kwpw_scale(doc);
    out[0] = int(rect.x0 * scale);
    out[1] = int(rect.y0 * scale);
    out[2] = int(rect.x1 * scale);
    out[3] = int(rect.y1 * scale);
}

// Drops the chain from its first action, wherever the list stands by now. It needs the document's
// context, so the list has to go before the document does.
kwpw_result kwpw_document_release_actions(kwpw_actions *actions)
{
    if (actions)
        ofd_drop_actions(actions->doc->ctx, actions->owned);
    delete actions;
    return KWPW_OK;
}

kwpw_actions *kwpw_document_get_do_actions(kwpw_document *doc)
{
    return newList(doc, kwpw_ask<ofd_action *>(doc, __func__, nullptr, ofd_get_DO_actions), true);
}

kwpw_actions *kwpw_page_get_open_actions(kwpw_page *page)
{
    ofd_action *first = nullptr;
    // A page without an OFD page, or a throw while reading, leaves first at null and so gives no
    // list.
    if (page && page->ofd)
        kwpw_guard(page->doc, __func__, [&](fz_context *ctx) { first = ofd_page_PO_action(ctx, page->ofd); });
    return newList(kwpw_owner(page), first, true);
}

kwpw_actions *kwpw_page_get_click_actions(kwpw_page *page)
{
    kwpw_document *doc = kwpw_owner(page);
    return newList(
        doc, kwpw_ask<ofd_action *>(doc, __func__, nullptr, &kwpw_kind::click_actions, page), true);
}

kwpw_actions *kwpw_outline_get_actions(kwpw_document *doc, kwpw_outline *item)
{
    // The entry keeps its chain: with owned false, release frees the list alone.
    return doc && item ? newList(doc, item->actions, false) : nullptr;
}

kwpw_actions *kwpw_actions_next(kwpw_actions *actions)
{
    if (!actions || !actions->current)
        return nullptr;
    // The returned pointer is the list that came in, so there is nothing more to release. A caller
    // that loops with it must keep a copy of the pointer, because the last step answers null.
    actions->current = actions->current->next;
    return actions->current ? actions : nullptr;
}

int kwpw_action_get_type(kwpw_actions *actions)
{
    return actions && actions->current ? actions->current->kind : int(KWPW_ACTION_MISSING);
}

kwpw_result kwpw_action_get_goto(
    kwpw_actions *actions, const char **type, int *page, int rect[4], float *zoom, const char **bookmark)
{
    const ofd_action *action = current(actions, KWPW_ACTION_GOTO);
    if (!action)
        return KWPW_BAD_ARGUMENT;
    const ofd_dest &dest = action->dest;
    give(type, orNull(dest.type));
    // The destination names its page by ID, and the caller gets a number. The first dest.page_id
    // is the answer to fall back on, the second is the one looked up.
    give(page, kwpw_ask(actions->doc, __func__, dest.page_id, ofd_page_number_from_id, dest.page_id));
    const fz_rect place = { dest.left, dest.top, dest.right, dest.bottom };
    // The place is four numbers and not one value, so give cannot skip it; a null rect also saves
    // the lookup.
    if (rect)
        giveRect(actions->doc, kwpw_ask(actions->doc, __func__, place, ofd_shown_place, &dest), rect);
    give(zoom, dest.zoom);
    give(bookmark, orNull(dest.bookmark));
    return KWPW_OK;
}

kwpw_result kwpw_action_get_uri(kwpw_actions *actions, const char **uri)
{
    const ofd_action *action = current(actions, KWPW_ACTION_URI);
    if (!action)
        return KWPW_BAD_ARGUMENT;
    give(uri, orNull(action->uri));
    return KWPW_OK;
}

// Reads the file that the action plays or shows, when its bytes are asked for.
static kwpw_result giveMedia(
    kwpw_actions *actions, ofd_action *action, const void **data, int *length, const char **name)
{
    // Cleared first, so that a media file that cannot be read leaves no old pointer or length with
    // the caller.
    give<const void *>(data, nullptr);
    give(length, 0);
    const kwpw_result result = kwpw_run(actions->doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        if (!ofd_fetch_media(ctx, ofd, action))
            ofd_throw(ctx, OFD_ERROR_NO_PART, "the media file is missing");
        unsigned char *bytes = nullptr;
        // No copy is made: data points into action->media, which belongs to the action. The caller
        // must not free it.
        const size_t size = fz_buffer_storage(ctx, action->media, &bytes);
        give<const void *>(data, bytes);
        give(length, int(size));
    });
    // Given after a failure too, so the caller can tell which file was missing.
    give(name, orNull(action->location));
    return result;
}

kwpw_result kwpw_action_get_sound(kwpw_actions *actions, const void **data, int *length, int *volume,
    int *repeat, int *synchronous, const char **name)
{
    ofd_action *action = current(actions, KWPW_ACTION_SOUND);
    if (!action)
        return KWPW_BAD_ARGUMENT;
    // These do not depend on the file and are set even when reading it fails.
    give(volume, action->volume);
    give(repeat, int(action->repeat));
    give(synchronous, int(action->synchronous));
    return giveMedia(actions, action, data, length, name);
}

kwpw_result kwpw_action_get_movie(
    kwpw_actions *actions, const void **data, int *length, const char **play_operator, const char **name)
{
    ofd_action *action = current(actions, KWPW_ACTION_MOVIE);
    if (!action)
        return KWPW_BAD_ARGUMENT;
    give(play_operator, orNull(action->play_operator));
    return giveMedia(actions, action, data, length, name);
}

kwpw_result kwpw_action_get_vector3d(
    kwpw_actions *actions, const void **data, int *length, const char **text, const char **name)
{
    ofd_action *action = current(actions, KWPW_ACTION_VECTOR3D);
    if (!action)
        return KWPW_BAD_ARGUMENT;
    give<const char *>(text, nullptr);
    return giveMedia(actions, action, data, length, name);
}

kwpw_result kwpw_action_unzip_vector3d(kwpw_actions *actions, const char *folder, char name[260])
{
    ofd_action *action = current(actions, KWPW_ACTION_VECTOR3D);
    if (!action || !folder)
        return KWPW_BAD_ARGUMENT;
    // The callee gets 260 as the size of name. The language does not check the bound in the
    // parameter, so the caller has to provide that much room.
    return kwpw_ask(actions->doc, __func__, false, ofd_unzip_vector3d, action, folder, name, size_t(260))
        ? KWPW_OK
        : KWPW_FAILED;
}

kwpw_result kwpw_action_get_gotoa(kwpw_actions *actions, int *attach_id, int *new_window)
{
    const ofd_action *action = current(actions, KWPW_ACTION_GOTOA);
    if (!action)
        return KWPW_BAD_ARGUMENT;
    give(attach_id, action->attach_id);
    give(new_window, int(action->new_window));
    return KWPW_OK;
}

kwpw_result kwpw_action_get_rect(kwpw_actions *actions, int rect[4])
{
    if (!actions || !actions->current || !rect)
        return KWPW_BAD_ARGUMENT;
    // The area is read whatever the kind of the action is, so only its presence was checked.
    giveRect(actions->doc, actions->current->area, rect);
    return KWPW_OK;
}

kwpw_result kwpw_action_area_count(kwpw_actions *actions, int *count)
{
    if (!actions || !actions->current || !count)
        return KWPW_BAD_ARGUMENT;
    *count = int(actions->current->regions.size());
    return KWPW_OK;
}

kwpw_result kwpw_action_area_get(kwpw_actions *actions, int index, int rect[4])
{
    // The index counts from 0: with three regions 0 to 2 pass, and 3 or -1 is refused.
    if (!actions || !actions->current || !rect || index < 0
        || size_t(index) >= actions->current->regions.size())
        return KWPW_BAD_ARGUMENT;
    giveRect(actions->doc, actions->current->regions[size_t(index)], rect);
    return KWPW_OK;
}
