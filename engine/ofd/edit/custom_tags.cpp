/*
 * Keeps the custom tags of a document: nested XML elements whose ObjectRef children name page
 * objects by page ID and object ID. Loading builds an outline in doc->active->tags whose items
 * point to elements of the cached trees, so making or deleting a tag changes element and item
 * together. Text and positions are found by following the references to the page, or to a template
 * that it shows. When objects are replaced or copied to another document the references are
 * rewritten, and tags that refer to nothing can be taken away.
 */
#include "engine/ofd/edit/custom_tags.h"

#include "engine/fitz/xml_characters.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"

#include <cstdlib>
#include <cstring>

namespace {

// Bounds the recursions here that count their depth, and the number of parts that withObject
// searches, so templates that show one another come to an end.
const int deepest = 64;

bool isRef(ofd_xml *element) { return fz_xml_is_tag(element, "ObjectRef"); }

// Makes an item for each element that is a tag, skipping references and text nodes. New items go
// behind those already there, so calling it for one file after another with the same `first` gives
// one joined list.
void readTags(ofd_xml *parentElement, kwpw_outline **first, kwpw_outline *parent, int depth)
{
    kwpw_outline *last = ofd_last_outline(parent ? parent->down : *first);
    for (ofd_xml *element = fz_xml_down(parentElement); element && depth < deepest;
         element = fz_xml_next(element)) {
        if (!fz_xml_tag(element) || isRef(element))
            continue;
        kwpw_outline *item = new kwpw_outline;
        item->title = fz_xml_tag(element);
        item->element = element;
        ofd_link_outline(first, parent, last, item);
        last = item;
        readTags(element, first, item, depth + 1);
    }
}

// The tag file that holds the element, in the cache; the caller drops it.
ofd_entry *fileOf(fz_context *ctx, ofd_document *doc, ofd_xml *element)
{
    // A file is known by its root element: the outline points into cached trees, so climbing to
    // the root and comparing pointers finds the entry. Entries that do not match are dropped on
    // the way.
    while (fz_xml_up(element))
        element = fz_xml_up(element);
    for (const std::string &path : ofd_customtag_files(ctx, doc)) {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
        if (entry && entry->xml == element)
            return entry;
        ofd_drop_entry(ctx, entry);
    }
    return nullptr;
}

// Tags are names of elements: others would make the file unreadable.
bool isElementName(const char *name)
{
    const char *at = name;
    for (int character; *at;) {
        // XML lets digits, hyphens and dots follow in a name but not begin it, hence the flag for
        // the first character. An empty name is refused because `at` has not moved.
        const bool first = at == name;
        at += fz_chartorune(&character, at);
        if (!kw_xml_allows_in_name(character, first))
            return false;
    }
    return at != name;
}

ofd_xml *findObject(ofd_xml *element, int id, int depth)
{
    for (; element && depth < deepest; element = fz_xml_next(element)) {
        // The default of -1 keeps elements without an ID from matching 0, which atoi gives for a
        // reference whose text is no number.
        if (ofd_int_attribute(element, "ID", -1) == id)
            return element;
        if (fz_xml_is_tag(element, "Layer") || fz_xml_is_tag(element, "PageBlock")
            || fz_xml_is_tag(element, "Content")) {
            if (ofd_xml *found = findObject(fz_xml_down(element), id, depth + 1))
                return found;
        }
    }
    return nullptr;
}

// Calls `use(fix, object)` for the object of the page, or of a template that it shows: a letter's head often
// stands there.
template <class Use> void withObject(fz_context *ctx, ofd_document *doc, fixpage *fix, int id, const Use &use)
{
    // A work list: the page comes first, so its own object wins over a template's with the same
    // ID, and each part searched adds the templates it shows. The first find ends the search.
    // `use` gets the page even when the object lies in a template.
    std::vector<std::string> parts = { fix->path };
    ofd_xml *object = nullptr;
    for (size_t i = 0; i < parts.size() && i < size_t(deepest) && !object; ++i) {
        ofd_entry *part = parts[i].empty() ? nullptr : ofd_read_entry(ctx, doc, parts[i].c_str());
        object = part ? findObject(fz_xml_down(part->xml), id, 0) : nullptr;
        if (object)
            use(fix, object);
        for (ofd_xml *shown = part ? fz_xml_find_down(part->xml, "Template") : nullptr; shown;
             shown = fz_xml_find_next(shown, "Template"))
            parts.push_back(ofd_template_path(ctx, doc, fz_xml_att(shown, "TemplateID")));
        // The object belongs to this part's tree, so the part is held until `use` has returned.
        ofd_drop_entry(ctx, part);
    }
}

// The same for each object that the references below the element name.
template <class Use> void eachObject(fz_context *ctx, ofd_document *doc, ofd_xml *element, const Use &use)
{
    // Takes the direct children only, in their order. A reference without text, to an unknown page
    // or to an object that is not found is passed over; page number 0 means none.
    for (ofd_xml *ref = fz_xml_down(element); ref; ref = fz_xml_next(ref)) {
        const char *id = isRef(ref) ? kw_xml_get_text(ref) : nullptr;
        const int page = id ? ofd_page_number_from_id(doc, ofd_int_attribute(ref, "PageRef", 0)) : 0;
        if (fixpage *fix = page ? ofd_find_page(doc, page) : nullptr)
            withObject(ctx, doc, fix, atoi(id), use);
    }
}

// What the page shows of it beside its masks.
std::string shownTextOf(fz_context *ctx, ofd_document *doc, const fixpage *fix, int object)
{
    std::string shown;
    kwpw_text *const text = ofd_read_text_of_page(ctx, doc, fix->number);
    for (size_t i = 0; text && i < text->chars.size(); ++i)
        if (text->chars[i].object_id == object) {
            char bytes[FZ_UTFMAX];
            // fz_runetochar writes no closing zero, so the number of bytes it answers sets the
            // length.
            shown.append(bytes, size_t(fz_runetochar(bytes, text->chars[i].code)));
        }
    ofd_page_drop_text(text);
    return shown;
}

std::string textOf(fz_context *ctx, ofd_document *doc, ofd_xml *element)
{
    std::string text;
    // With screen masks the text comes from what the page shows; otherwise the TextCode strings
    // are joined as they stand, so AB and CD give ABCD.
    const bool masked = ofd_has_screen_masks(ctx, doc);
    eachObject(ctx, doc, element, [&](const fixpage *fix, ofd_xml *object) {
        if (masked) {
            text += shownTextOf(ctx, doc, fix, ofd_int_attribute(object, "ID", 0));
            return;
        }
        for (ofd_xml *code = fz_xml_find_down(object, "TextCode"); code;
             code = fz_xml_find_next(code, "TextCode")) {
            const char *part = kw_xml_get_text(code);
            text += part ? part : "";
        }
    });
    return text;
}

// Who writes a page anew may give each text the whole page for its boundary: then its letters say where it
// is.
void narrow(fz_context *ctx, ofd_document *doc, const fixpage *fix, ofd_xml *object, fz_rect *box)
{
    const ofd_box &page = fix->boxes[BOX_PHYSICAL], own = ofd_parse_box(fz_xml_att(object, "Boundary"));
    const float nearly = 0.99f;
    // On a page of 210 by 297 a boundary counts as the whole page from 207.9 by 294.03 up. Both
    // sides must reach that, so a full-width line keeps its box.
    if (!fz_xml_is_tag(object, "TextObject") || own.w < nearly * page.w || own.h < nearly * page.h)
        return;
    kwpw_text *text = ofd_read_text_of_page(ctx, doc, fix->number);
    const int id = ofd_int_attribute(object, "ID", 0);
    fz_rect letters = fz_empty_rect;
    for (size_t i = 0; text && i < text->chars.size(); ++i)
        if (text->chars[i].object_id == id)
            letters = fz_union_rect(letters, ofd_box_rect(text->chars[i].box));
    ofd_page_drop_text(text);
    // A text without visible extent keeps the box it came with.
    if (!fz_is_empty_rect(letters))
        *box = letters;
}

// References are the standard's own elements. Where the file has a prefix for these, other programs look for
// no others.
void setRefPrefix(fz_context *ctx, ofd_xml *ref)
{
    for (ofd_xml *node = ref; node; node = fz_xml_up(node)) {
        for (ofd_xml_attr *each = kw_xml_first_attribute(node); each; each = kw_xml_next_attribute(each)) {
            const char *name = kw_xml_attribute_name(each);
            // The nearest declaration above the reference wins. Of xmlns:ofd the part after the
            // first 6 characters, ofd, becomes the prefix; without a declaration the reference
            // stays as it is.
            if (!strncmp(name, "xmlns:", 6) && !strcmp(kw_xml_attribute_value(each), OFD_NAMESPACE)) {
                kw_xml_set_prefix(ctx, ref, name + 6);
                return;
            }
        }
    }
}

void removeRefs(fz_context *ctx, ofd_xml *element)
{
    for (ofd_xml *ref = fz_xml_down(element); ref;) {
        ofd_xml *next = fz_xml_next(ref);
        if (isRef(ref))
            kw_xml_remove(ctx, ref);
        ref = next;
    }
}

// Answers whether there were references to the object below the element.
bool handOn(
    fz_context *ctx, ofd_xml *element, int page_id, int object_id, const int *heirs, int count, int depth)
{
    bool any = false;
    for (ofd_xml *child = fz_xml_down(element), *next; child && depth < deepest; child = next) {
        // Taken before the heirs go in ahead of the child, so they are not visited themselves.
        // Otherwise an heir with the old object's ID would be replaced again.
        next = fz_xml_next(child);
        if (!isRef(child)) {
            // With |= the call is made even when `any` is already true; a short circuit would
            // leave later tags unchanged.
            any |= handOn(ctx, child, page_id, object_id, heirs, count, depth + 1);
            continue;
        }
        const char *id = kw_xml_get_text(child);
        // An object_id of 0 matches each object of the page. A reference to 7 with heirs 8 and 9
        // becomes two references, 8 then 9, in its place; with a count of 0 it just goes.
        if (!id || (object_id && atoi(id) != object_id) || ofd_int_attribute(child, "PageRef", 0) != page_id)
            continue;
        for (int i = 0; i < count; ++i) {
            ofd_xml *ref = kw_xml_insert_before(ctx, child, "ObjectRef",
                kw_xml_new_attribute(ctx, "PageRef", std::to_string(page_id).c_str()));
            kw_xml_set_text(ctx, ref, std::to_string(heirs[i]).c_str());
        }
        kw_xml_remove(ctx, child);
        any = true;
    }
    return any;
}

// copy and element are the same tree; the texts are found through the second.
void replaceRefs(fz_context *ctx, ofd_document *doc, ofd_xml *copy, ofd_xml *element)
{
    // Both trees are walked in step, so the copy may lose children only below the pair at hand. A
    // tag with references gets their joined text instead and is not entered further; others are
    // searched downwards.
    for (; copy && element; copy = fz_xml_next(copy), element = fz_xml_next(element)) {
        if (!fz_xml_find_down(element, "ObjectRef")) {
            replaceRefs(ctx, doc, fz_xml_down(copy), fz_xml_down(element));
            continue;
        }
        removeRefs(ctx, copy);
        kw_xml_set_text(ctx, copy, textOf(ctx, doc, element).c_str());
    }
}

// Removes a tag file without tags, and with the last of them the list of the files.
void removeEmptyFile(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_delete_entry(ctx, doc, path.c_str());
    ofd_entry *index = ofd_read_entry_push(ctx, doc, nullptr, doc->active->custom_tags.c_str());
    ofd_xml *file = index ? fz_xml_find_down(index->xml, "CustomTag") : nullptr;
    for (ofd_xml *next; file; file = next) {
        next = fz_xml_find_next(file, "CustomTag");
        const char *location = kw_xml_get_text(fz_xml_find_down(file, "FileLoc"));
        // Locations in the list are relative to its folder and have to be resolved before they can
        // be compared with the path.
        if (location && ofd_part_path(ctx, doc, ofd_path_folder(doc->active->custom_tags), location) == path)
            kw_xml_remove(ctx, file);
    }
    ofd_set_entry_state(index, ENTRY_CHANGED);
    // The list's part, its path in memory and its element in the document go together, so none of
    // them names a list that is gone.
    if (index && !fz_xml_down(index->xml)) {
        ofd_delete_entry(ctx, doc, doc->active->custom_tags.c_str());
        doc->active->custom_tags.clear();
        const ofd_document_part document(ctx, doc);
        kw_xml_remove(ctx, fz_xml_find_down(document.root(), "CustomTags"));
        document.changed();
    }
    ofd_drop_entry(ctx, index);
}

bool refersToAny(ofd_xml *tag, int depth)
{
    for (ofd_xml *child = fz_xml_down(tag); child && depth < deepest; child = fz_xml_next(child))
        if (isRef(child) || refersToAny(child, depth + 1))
            return true;
    return false;
}

void removeIdle(fz_context *ctx, ofd_document *doc, kwpw_outline *item)
{
    for (kwpw_outline *next; item; item = next) {
        // Taken first, since deleting frees the item. A tag with no reference at any level
        // searched goes with all below it; one that has some stays, and its children are looked at
        // in turn.
        next = item->next;
        if (refersToAny(item->element, 0))
            removeIdle(ctx, doc, item->down);
        else
            ofd_del_customtag(ctx, doc, item);
    }
}

// `copy` was made of the tag. Gives it references to the objects in place of its own, and takes away what
// then refers to nothing. Answers whether any is left.
bool refer(fz_context *ctx, ofd_xml *copy, ofd_xml *tag, const std::vector<ofd_tagged_object> &objects,
    int depth = 0)
{
    // copy and tag are walked in step because the objects name elements of the source tree, not of
    // the copy. The first reference is kept as a pattern, further ones go, and a child tag stays
    // only if something below it still refers to an object.
    bool any = false;
    ofd_xml *old = nullptr; // the new ones are written as it is
    ofd_xml *own = fz_xml_down(tag);
    for (ofd_xml *child = fz_xml_down(copy), *next; child && own; child = next, own = fz_xml_next(own)) {
        next = fz_xml_next(child);
        if (isRef(own) && !old)
            old = child;
        else if (!isRef(own) && depth < deepest && refer(ctx, child, own, objects, depth + 1))
            any = true;
        else
            kw_xml_remove(ctx, child);
    }
    // A tag with references to 5 and 6, given object 40 on page 2, ends with one reference:
    // PageRef 2, text 40. A tag that had no reference has no pattern and gets none.
    for (const ofd_tagged_object &object : objects)
        if (old && object.tag == tag) {
            ofd_xml *added = kw_xml_copy(ctx, copy, old);
            kw_xml_set_attribute(ctx, added, "PageRef", std::to_string(object.page).c_str());
            kw_xml_set_text(ctx, added, std::to_string(object.object).c_str());
            any = true;
        }
    // The pattern still names an object of the source, so it must not stay.
    if (old)
        kw_xml_remove(ctx, old);
    return any;
}

} // namespace

kwpw_outline **ofd_load_customtags(fz_context *ctx, ofd_document *doc)
{
    if (!doc || !doc->active)
        return nullptr;
    // Built once and then kept. The address of the head is answered, so callers can change the
    // list; when no tags were found the head stays null and the next call looks again.
    if (!doc->active->tags) {
        for (const std::string &path : ofd_customtag_files(ctx, doc)) {
            // The cache keeps the elements that the tags stand for.
            ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
            if (entry)
                readTags(entry->xml, &doc->active->tags, nullptr, 0);
            ofd_drop_entry(ctx, entry);
        }
    }
    return &doc->active->tags;
}

kwpw_outline *ofd_find_customtag(kwpw_outline *first, const char *name)
{
    // A tag comes before its children and these before its next sibling, so of several with one
    // name the first in document order is found.
    for (; first; first = first->next) {
        if (first->title == name)
            return first;
        if (kwpw_outline *found = ofd_find_customtag(first->down, name))
            return found;
    }
    return nullptr;
}

int ofd_new_customtag(fz_context *ctx, ofd_document *doc, const char *name, kwpw_outline *item,
    ofd_outline_place place, kwpw_outline **out)
{
    kwpw_outline **const first = ofd_load_customtags(ctx, doc);
    if (!first || !isElementName(name) || (place != OUTLINE_AT_END && !item))
        return OFD_ERROR_ARGUMENT;
    // A tag holding references takes no child tags here, just as ofd_set_customtag_ref refuses
    // references to one that has child tags.
    if (place == OUTLINE_AS_CHILD && fz_xml_find_down(item->element, "ObjectRef"))
        return OFD_ERROR_GENERIC;
    ofd_entry *entry = item ? fileOf(ctx, doc, item->element) : ofd_ensure_customtag_file(ctx, doc);
    if (!entry)
        return OFD_ERROR_NO_PART;
    // The element comes first: if it cannot be made, the outline stays as it was and the two still
    // agree.
    ofd_xml *element = ofd_place_element(ctx, entry->xml, item, place, name, nullptr);
    if (element) {
        kwpw_outline *added = new kwpw_outline;
        added->title = name;
        added->element = element;
        ofd_place_outline(first, item, place, added);
        ofd_set_entry_state(entry, ENTRY_CHANGED);
        if (out)
            *out = added;
    }
    ofd_drop_entry(ctx, entry);
    return element ? 0 : int(OFD_ERROR_GENERIC);
}

int ofd_del_customtag(fz_context *ctx, ofd_document *doc, kwpw_outline *item)
{
    // Has to come before the removal, as the file is found by climbing from the element to its
    // root.
    ofd_entry *entry = fileOf(ctx, doc, item->element);
    if (!entry)
        return OFD_ERROR_NO_PART;
    doc->tag_index.clear(); // it points to elements
    kw_xml_remove(ctx, item->element);
    ofd_remove_outline(ctx, &doc->active->tags, item);
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    // The path is the entry's own string, so the entry may be dropped only after this call.
    if (!fz_xml_down(entry->xml))
        removeEmptyFile(ctx, doc, entry->path);
    ofd_drop_entry(ctx, entry);
    return 0;
}

void ofd_remove_idle_customtags(fz_context *ctx, ofd_document *doc)
{
    if (kwpw_outline **tags = ofd_load_customtags(ctx, doc))
        removeIdle(ctx, doc, *tags);
}

int ofd_set_customtag_ref(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, int page_id, int object_id, bool add)
{
    if (item->down)
        return OFD_ERROR_ARGUMENT;
    ofd_entry *entry = fileOf(ctx, doc, item->element);
    if (!entry)
        return OFD_ERROR_NO_PART;
    if (!add)
        removeRefs(ctx, item->element);
    const std::string page = std::to_string(page_id), object = std::to_string(object_id);
    ofd_xml *ref = kw_xml_append_child(
        ctx, item->element, "ObjectRef", kw_xml_new_attribute(ctx, "PageRef", page.c_str()));
    // Works only once the reference is in the tree, since the prefix is looked for among its
    // ancestors.
    setRefPrefix(ctx, ref);
    const int failed = !ref || kw_xml_set_text(ctx, ref, object.c_str());
    // Marked even after a failure, because the old references may already be gone.
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
    return failed ? int(OFD_ERROR_RESOURCE) : 0;
}

void ofd_hand_on_customtags(
    fz_context *ctx, ofd_document *doc, int page_id, int object_id, const int *heirs, int count)
{
    // Only references are exchanged, so the outline's items, which stand for tags, keep their
    // elements.
    for (const std::string &path : ofd_customtag_files(ctx, doc)) {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
        if (entry && handOn(ctx, entry->xml, page_id, object_id, heirs, count, 0)) {
            doc->tag_index.clear(); // it points to elements
            ofd_set_entry_state(entry, ENTRY_CHANGED);
        }
        ofd_drop_entry(ctx, entry);
    }
}

int ofd_import_customtag_xml(fz_context *ctx, ofd_document *doc, const char *xml, size_t length)
{
    if (!doc->active)
        return OFD_ERROR_ARGUMENT;
    ofd_xml *root = kw_parse_xml_tree(ctx, reinterpret_cast<const unsigned char *>(xml), length);
    ofd_entry *entry = ofd_ensure_customtag_file(ctx, doc);
    if (!entry) {
        kw_drop_xml_tree(ctx, root);
        return OFD_ERROR_NO_PART;
    }
    doc->tag_index.clear();
    // The items point into the tree that is about to be replaced, so they go before it. The next
    // ofd_load_customtags builds the outline from the new one.
    ofd_drop_outline(ctx, doc->active->tags);
    doc->active->tags = nullptr;
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, entry->path.c_str(), root));
    ofd_drop_entry(ctx, entry);
    return 0;
}

void ofd_append_customtags(fz_context *ctx, ofd_document *doc, ofd_xml *root)
{
    ofd_entry *to = ofd_ensure_customtag_file(ctx, doc);
    // The children are copied, not the root: the file has its own. The source tree stays with the
    // caller.
    for (ofd_xml *tag = to ? fz_xml_down(root) : nullptr; tag; tag = fz_xml_next(tag))
        kw_xml_copy(ctx, to->xml, tag);
    ofd_set_entry_state(to, ENTRY_CHANGED);
    ofd_drop_entry(ctx, to);
}

void ofd_copy_customtags(
    fz_context *ctx, ofd_document *doc, ofd_document *source, const std::vector<ofd_tagged_object> &objects)
{
    if (objects.empty())
        return;
    for (const std::string &path : ofd_customtag_files(ctx, source)) {
        ofd_entry *from = ofd_read_entry_push(ctx, source, nullptr, path.c_str());
        ofd_xml *copy = from ? kw_xml_copy(ctx, nullptr, from->xml) : nullptr;
        // The source entry is held meanwhile, as the objects' tags are compared with its elements.
        // A copy left without references adds nothing; the working copy is dropped either way,
        // since appending copies again.
        if (copy && refer(ctx, copy, from->xml, objects))
            ofd_append_customtags(ctx, doc, copy);
        kw_drop_xml_tree(ctx, copy);
        ofd_drop_entry(ctx, from);
    }
}

std::string ofd_get_customtag_text(fz_context *ctx, ofd_document *doc, const kwpw_outline *item)
{
    return textOf(ctx, doc, item->element);
}

kwpw_highlight *ofd_get_customtag_pos(fz_context *ctx, ofd_document *doc, const kwpw_outline *item)
{
    kwpw_highlight *first = nullptr, **end = &first;
    eachObject(ctx, doc, item->element, [&](fixpage *fix, ofd_xml *object) {
        fz_rect box = ofd_boundary_of(object);
        ofd_transform_page_rect(ctx, doc, fix->number, &box);
        narrow(ctx, doc, fix, object, &box);
        // Taken with malloc, so each one has to be released with free.
        auto highlight = static_cast<kwpw_highlight *>(malloc(sizeof(kwpw_highlight)));
        if (!highlight)
            return;
        *highlight = { fix->number, ofd_int_attribute(object, "ID", 0), fix->id, box.x0, box.y0,
            box.x1 - box.x0, box.y1 - box.y0, nullptr };
        *end = highlight;
        // Points to the last link, which keeps the highlights in the order of the references.
        end = &highlight->next;
    });
    return first;
}

fz_buffer *ofd_export_customtag(fz_context *ctx, ofd_document *doc)
{
    for (const std::string &path : ofd_customtag_files(ctx, doc)) {
        ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
        if (!entry)
            continue;
        // The texts go into a copy; written into the cached tree they would remove the references
        // and change the document's tags.
        ofd_xml *copy = kw_xml_copy(ctx, nullptr, entry->xml);
        replaceRefs(ctx, doc, copy, entry->xml);
        fz_buffer *bytes = kw_xml_to_buffer(ctx, copy);
        kw_drop_xml_tree(ctx, copy);
        ofd_drop_entry(ctx, entry);
        return bytes;
    }
    return nullptr;
}
