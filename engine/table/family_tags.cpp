// Custom tags of packages.
#include "engine/ofd/edit/custom_tags.h"
#include "engine/ofd/read/page.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"

#include <cstring>

namespace {

// All four ways of adding a tag end here. `tag` is the neighbour or parent that the place refers
// to, so it may be null only for OUTLINE_AT_END. An empty name is refused like a missing one, and
// any error while adding is answered as KWPW_FAILED.
kwpw_result add(kwpw_document *doc, kwpw_customtag *tag, const char *name, ofd_outline_place place,
    kwpw_customtag **out, const char *operation)
{
    if (out)
        *out = nullptr;
    if (!doc || !name || !*name || !out || (place != OUTLINE_AT_END && !tag))
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, ofd_new_customtag))
        return KWPW_NOT_PROVIDED;
    return kwpw_run(doc, operation, ofd_new_customtag, name, tag, place, out) == KWPW_OK ? KWPW_OK
                                                                                         : KWPW_FAILED;
}

void scale(float factor, float value, float *place)
{
    // Callers pass null for values they do not want.
    if (place)
        *place = value * factor;
}

} // namespace

kwpw_customtag *kwpw_customtag_first(kwpw_document *doc)
{
    // The type is spelled out because nullptr alone does not tell kwpw_ask what to answer. There
    // are two levels to test: no list at all, and a list without a first tag.
    kwpw_outline **first = kwpw_ask<kwpw_outline **>(doc, __func__, nullptr, ofd_load_customtags);
    return first ? *first : nullptr;
}

// With first_child this walks the tree: `next` leads to the following tag of the same level,
// `down` to the first one below. A null tag gives null, so loops need no test of their own.
kwpw_customtag *kwpw_customtag_next(kwpw_customtag *tag) { return tag ? tag->next : nullptr; }
kwpw_customtag *kwpw_customtag_first_child(kwpw_customtag *tag) { return tag ? tag->down : nullptr; }
// Points to the tag's own title, so it must not be freed and does not outlive the tag.
const char *kwpw_customtag_get_name(kwpw_customtag *tag) { return tag ? tag->title.c_str() : nullptr; }

kwpw_result kwpw_customtag_add(kwpw_document *doc, const char *name, kwpw_customtag **out)
{
    return add(doc, nullptr, name, OUTLINE_AT_END, out, __func__);
}

kwpw_result kwpw_customtag_add_prev(
    kwpw_document *doc, kwpw_customtag *tag, const char *name, kwpw_customtag **out)
{
    return add(doc, tag, name, OUTLINE_BEFORE, out, __func__);
}

kwpw_result kwpw_customtag_add_next(
    kwpw_document *doc, kwpw_customtag *tag, const char *name, kwpw_customtag **out)
{
    return add(doc, tag, name, OUTLINE_AFTER, out, __func__);
}

kwpw_result kwpw_customtag_add_down(
    kwpw_document *doc, kwpw_customtag *tag, const char *name, kwpw_customtag **out)
{
    return add(doc, tag, name, OUTLINE_AS_CHILD, out, __func__);
}

kwpw_result kwpw_customtag_remove(kwpw_document *doc, kwpw_customtag *tag)
{
    if (!kwpw_has(doc, ofd_del_customtag) || !tag)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, ofd_del_customtag, tag);
}

kwpw_result kwpw_customtag_get_text(kwpw_document *doc, kwpw_customtag *tag, char **text)
{
    // Cleared before anything is tested, so that the caller finds null and not an old pointer
    // after a refusal.
    if (text)
        *text = nullptr;
    if (!kwpw_has(doc, ofd_get_customtag_text) || !tag || !text)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        *text = kwpw_new_text(ofd_get_customtag_text(ctx, ofd, tag));
    });
}

kwpw_result kwpw_customtag_get_text_by_name(kwpw_document *doc, const char *name, char **text, int *length)
{
    if (text)
        *text = nullptr;
    if (length)
        *length = 0;
    if (!doc || !name || !text)
        return KWPW_BAD_ARGUMENT;
    kwpw_customtag *tag = ofd_find_customtag(kwpw_customtag_first(doc), name);
    // Tells apart a document that knows custom tags but has none of this name and one whose kind
    // has no custom tags at all.
    if (!tag)
        return kwpw_has(doc, ofd_load_customtags) ? int(OFD_ERROR_GENERIC) : KWPW_NOT_PROVIDED;
    const kwpw_result result = kwpw_customtag_get_text(doc, tag, text);
    // Counts bytes without the closing zero. If reading failed, the text is null and the length
    // stays 0.
    if (length && *text)
        *length = int(strlen(*text));
    return result;
}

kwpw_result kwpw_customtag_get_pos(
    kwpw_document *doc, kwpw_customtag *tag, int *page, int *x, int *y, kwpw_highlight **list)
{
    if (!kwpw_has(doc, ofd_get_customtag_pos) || !tag || !page || !x || !y)
        return KWPW_BAD_ARGUMENT;
    kwpw_highlight *all = kwpw_ask<kwpw_highlight *>(doc, __func__, nullptr, ofd_get_customtag_pos, tag);
    const kwpw_highlight *lowest = all;
    // Looks for the place on the lowest page. Only a strictly lower page replaces it, so the first
    // in the list wins a tie: with pages 4, 2, 2 it is the second entry.
    for (const kwpw_highlight *one = all; one; one = one->next) {
        if (one->page < lowest->page)
            lowest = one;
    }
    *page = lowest ? lowest->page : 0;
    *x = lowest ? int(kwpw_px(doc, lowest->x)) : 0;
    *y = lowest ? int(kwpw_px(doc, lowest->y)) : 0;
    // A caller who asks for the list owns it and has to free it with kwpw_highlight_free.
    // Otherwise it is freed here, which must come after page, x and y were taken from it.
    if (list)
        *list = all;
    else
        kwpw_highlight_free(all);
    // An empty list gives 103 with page, x and y at 0, so a caller has to look at the result: 0
    // alone could also be a real place.
    return lowest ? KWPW_OK : 103;
}

kwpw_result kwpw_highlight_get_rect(kwpw_document *doc, kwpw_highlight *highlight, int *page, int *page_id,
    int *object_id, float *x, float *y, float *width, float *height)
{
    if (!doc || !highlight)
        return KWPW_BAD_ARGUMENT;
    if (page)
        *page = highlight->page;
    if (page_id)
        *page_id = highlight->page_id;
    if (object_id)
        *object_id = highlight->object_id;
    // The px of one unit serve as the factor for all four values.
    const float factor = kwpw_px(doc, 1);
    scale(factor, highlight->x, x);
    scale(factor, highlight->y, y);
    scale(factor, highlight->width, width);
    scale(factor, highlight->height, height);
    return KWPW_OK;
}

kwpw_highlight *kwpw_highlight_next(kwpw_highlight *highlight)
{
    return highlight ? highlight->next : nullptr;
}

// Frees the given entry and all after it but none before, so it has to be given the head of the
// list. Null is allowed.
void kwpw_highlight_free(kwpw_highlight *list)
{
    while (list) {
        // Must be read before the entry is freed, as it lies within it.
        kwpw_highlight *next = list->next;
        free(list);
        list = next;
    }
}

kwpw_result kwpw_customtag_relate_object(
    kwpw_document *doc, kwpw_customtag *tag, int page, int object_id, int append)
{
    if (!kwpw_has(doc, ofd_set_customtag_ref) || !tag)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        // Callers count pages, while the reference names a page by its id. The number is
        // translated inside the run, where the opened package is at hand.
        const int id = ofd_page_id_from_number(ofd, page);
        // Only 1 means append; any other value, even another nonzero one, does not.
        return ofd_set_customtag_ref(ctx, ofd, tag, id, object_id, append == 1);
    });
}

kwpw_result kwpw_customtag_export_xml(kwpw_document *doc, char **xml, int *length)
{
    return kwpw_export_text(doc, __func__, ofd_export_customtag, OFD_ERROR_NO_PART, xml, length);
}

kwpw_result kwpw_customtag_import_xml(kwpw_document *doc, const char *xml, int length)
{
    // The length is passed along, so the xml need not end with a zero. It has to be above 0, or
    // the cast to size_t would make a negative one huge.
    if (!doc || !xml || length <= 0)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, ofd_import_customtag_xml, xml, size_t(length));
}
