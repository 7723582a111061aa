/*
 * Links, reads, edits, copies and frees the nodes of an XML tree whose siblings are doubly linked
 * and whose parents know their first and last child. A node made here is one block with its prefix
 * and its name or text behind it; nodes with a pool are not freed one by one, their pool goes when
 * its count of live nodes reaches zero. Flags on nodes and attributes tell which strings have an
 * allocation of their own: edits set them, freeing reads them. Insertion goes through ofd_xml_link
 * or linkBeside, which overwrite links of what they add, so a node with another place must pass
 * unlink first.
 */
#include "engine/fitz/budget.h"
#include "engine/fitz/xml_node.h"

#include "engine/fitz/errors.h"

#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <strings.h>

namespace {

// Frees the attribute and those chained behind it. To drop a single one, callers take it out of
// the chain and set its next to null first.
void freeAttributes(ofd_xml_attr *attribute)
{
    while (attribute) {
        ofd_xml_attr *next = attribute->next;
        // A value has its own allocation only after kw_xml_set_attribute replaced it; otherwise it
        // goes with the memory of its record.
        if (attribute->ownsValue)
            free(const_cast<char *>(attribute->value));
        if (!attribute->pooled)
            free(attribute);
        attribute = next;
    }
}

// Frees the node with its subtree, by recursion. The links of its parent and siblings are left
// alone, so a node in a living tree must be unlinked before.
void freeNode(ofd_xml *node)
{
    for (ofd_xml *child = node->down; child;) {
        ofd_xml *next = child->next;
        freeNode(child);
        child = next;
    }
    freeAttributes(node->attributes);
    // An owned string starts at the prefix, not at the name, so the pointer goes back over the
    // prefix and its terminator: 4 bytes for "ofd". Without a prefix it is the start already.
    if (node->ownsString)
        free(const_cast<char *>(node->string) - (node->prefixLength ? node->prefixLength + 1 : 0));
    // This comes last, because the final node of a pool releases memory that its own attributes
    // and strings may still need until here.
    ofd_xml_pool *pool = node->pool;
    if (!pool)
        free(node);
    else if (--pool->live == 0) {
        free(pool->text);
        free(pool);
    }
}

// Writes prefix, terminator, name, terminator; a null or empty prefix leaves out the first two.
// The answer is the length of the prefix without its terminator, which is what prefixLength holds.
size_t writeName(char *to, const char *prefix, const char *name)
{
    const size_t length = prefix ? strlen(prefix) : 0;
    if (length) {
        memcpy(to, prefix, length + 1);
        to += length + 1;
    }
    strcpy(to, name);
    return length;
}

// Must agree with writeName on the bytes needed: "ofd" and "Page" take 4 + 5 = 9, "Page" alone
// takes 5.
size_t nameSize(const char *prefix, const char *name)
{
    return (prefix && *prefix ? strlen(prefix) + 1 : 0) + strlen(name) + 1;
}

// The strings are copied, so the caller keeps its own. Zeroed memory gives null links, no pool and
// no owned string, which the linking and freeing routines rely on.
ofd_xml *newNode(const char *prefix, const char *string, bool isText)
{
    const auto node = static_cast<ofd_xml *>(calloc(1, sizeof(ofd_xml) + nameSize(prefix, string)));
    if (node) {
        const auto place = reinterpret_cast<char *>(node + 1);
        node->prefixLength = writeName(place, prefix, string);
        // The string points to the local name, past the prefix: with "ofd" and "Page" it is place
        // + 4, and kw_xml_prefix finds the prefix by going back 4.
        node->string = place + (node->prefixLength ? node->prefixLength + 1 : 0);
        node->isText = isText;
    }
    return node;
}

// Takes the node and its subtree out of its place. The ends of the parent are mended while the
// node's own links still tell its neighbours; for an only child both become null.
void unlink(ofd_xml *node)
{
    if (node->parent && node->parent->down == node)
        node->parent->down = node->next;
    if (node->parent && node->parent->last == node)
        node->parent->last = node->prev;
    if (node->prev)
        node->prev->next = node->next;
    if (node->next)
        node->next->prev = node->prev;
    node->parent = node->prev = node->next = nullptr;
}

// As a sibling of the node. The parent may be null.
void linkBeside(ofd_xml *node, ofd_xml *added, bool before)
{
    ofd_xml *const parent = node->parent;
    added->parent = parent;
    added->prev = before ? node->prev : node;
    added->next = before ? node : node->next;
    // Where there is no neighbour on one side, the added node is the new end on that side and the
    // parent must learn of it. Putting B behind A in A, C changes A's next and C's prev, and
    // neither end of the parent.
    if (added->prev)
        added->prev->next = added;
    else if (parent)
        parent->down = added;
    if (added->next)
        added->next->prev = added;
    else if (parent)
        parent->last = added;
}

// Finds by name without regard to case, for setting; fz_xml_att and kw_xml_remove_attribute want
// the exact name.
ofd_xml_attr *findAnyCase(ofd_xml *element, const char *name)
{
    ofd_xml_attr *at = element->attributes;
    while (at && strcasecmp(at->name, name) != 0)
        at = at->next;
    return at;
}

void appendAttribute(ofd_xml *element, ofd_xml_attr *attribute)
{
    ofd_xml_attr **tail = &element->attributes;
    while (*tail)
        tail = &(*tail)->next;
    *tail = attribute;
}

// Elements in the namespace of the copied root take the prefix of their new place, others keep theirs.
ofd_xml *copyNode(fz_context *ctx, ofd_xml *source, const char *from, const char *to, int *counter)
{
    // The copy gets its own memory even when the source belongs to a pool, so either tree can be
    // freed first.
    if (source->isText)
        return newNode(nullptr, source->string, true);
    const char *prefix = kw_xml_prefix(source);
    const bool same = strcmp(prefix ? prefix : "", from) == 0;
    // Only the prefix of elements is exchanged; attribute names are copied as they stand. A null
    // or empty new prefix leaves the element without one.
    ofd_xml *copy = newNode(same ? to : prefix, source->string, false);
    if (!copy)
        return nullptr;
    ofd_xml_attr **tail = &copy->attributes;
    for (ofd_xml_attr *at = source->attributes; at; at = at->next) {
        char number[16];
        const bool renumber = counter && strcasecmp(at->name, "ID") == 0;
        // Numbers are given in document order, a parent before its children: from 7 on, an element
        // with an ID and one child with an ID get 7 and 8, and the counter stays at 9.
        if (renumber)
            snprintf(number, sizeof(number), "%d", (*counter)++);
        *tail = kw_xml_new_attribute(ctx, at->name, renumber ? number : at->value);
        // The failed attribute left a null at the end of the chain, so the partial copy can be
        // freed like a whole one.
        if (!*tail) {
            freeNode(copy);
            return nullptr;
        }
        tail = &(*tail)->next;
    }
    for (ofd_xml *child = source->down; child; child = child->next) {
        ofd_xml *below = copyNode(ctx, child, from, to, counter);
        if (!below) {
            freeNode(copy);
            return nullptr;
        }
        ofd_xml_link(copy, below);
    }
    return copy;
}

} // namespace

// Adds the node as last child. Its next is not touched, so it must be null already, as it is after
// newNode or unlink.
void ofd_xml_link(ofd_xml *parent, ofd_xml *node)
{
    node->parent = parent;
    node->prev = parent->last;
    (parent->last ? parent->last->next : parent->down) = node;
    parent->last = node;
}

void kw_drop_xml_tree(fz_context *, ofd_xml *node)
{
    while (node) {
        ofd_xml *next = node->next;
        freeNode(node);
        node = next;
    }
}

ofd_xml *fz_xml_down(ofd_xml *node) { return node ? node->down : nullptr; }
ofd_xml *fz_xml_last(ofd_xml *node) { return node ? node->last : nullptr; }
// Loops that read the next field directly, as those in this code do, spend nothing;
// fz_xml_find_next spends once for a call, however many siblings it skips.
ofd_xml *fz_xml_next(ofd_xml *node)
{
    kw_spend(); // most loops over a package's elements pass here
    return node ? node->next : nullptr;
}
ofd_xml *fz_xml_prev(ofd_xml *node) { return node ? node->prev : nullptr; }
ofd_xml *fz_xml_up(ofd_xml *node) { return node ? node->parent : nullptr; }
const char *fz_xml_tag(ofd_xml *node) { return node && !node->isText ? node->string : nullptr; }

// Points into the node's own string memory, where the prefix has its own terminator. It may be
// gone after kw_xml_set_prefix or when the node is freed.
const char *kw_xml_prefix(ofd_xml *node)
{
    return node && node->prefixLength ? node->string - node->prefixLength - 1 : nullptr;
}

// For an element only the first child counts: when that is another element the answer is null,
// even if text follows it.
const char *kw_xml_get_text(ofd_xml *node)
{
    if (node && !node->isText)
        node = node->down;
    return node && node->isText ? node->string : nullptr;
}

const char *fz_xml_att(ofd_xml *node, const char *name)
{
    for (ofd_xml_attr *at = node && name ? node->attributes : nullptr; at; at = at->next)
        if (strcmp(at->name, name) == 0)
            return at->value;
    return nullptr;
}

// Compares the local name, with case; the prefix plays no part.
int fz_xml_is_tag(ofd_xml *node, const char *name)
{
    return node && name && !node->isText && strcmp(node->string, name) == 0;
}

ofd_xml *fz_xml_find(ofd_xml *node, const char *name)
{
    while (node && !fz_xml_is_tag(node, name))
        node = node->next;
    return node;
}

ofd_xml *fz_xml_find_next(ofd_xml *node, const char *name) { return fz_xml_find(fz_xml_next(node), name); }
ofd_xml *fz_xml_find_down(ofd_xml *node, const char *name) { return fz_xml_find(fz_xml_down(node), name); }
ofd_xml_attr *kw_xml_first_attribute(ofd_xml *node) { return node ? node->attributes : nullptr; }
ofd_xml_attr *kw_xml_next_attribute(ofd_xml_attr *attribute) { return attribute ? attribute->next : nullptr; }
const char *kw_xml_attribute_name(ofd_xml_attr *attribute) { return attribute ? attribute->name : nullptr; }
const char *kw_xml_attribute_value(ofd_xml_attr *attribute) { return attribute ? attribute->value : nullptr; }

// The attributes belong to the element from here on, and are freed when there is none, so the
// caller must not touch them after a null either.
ofd_xml *kw_xml_new_element(fz_context *, const char *prefix, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = name ? newNode(prefix, name, false) : nullptr;
    if (element)
        element->attributes = attributes;
    else
        freeAttributes(attributes);
    return element;
}

ofd_xml_attr *kw_xml_new_attribute(fz_context *, const char *name, const char *value)
{
    if (!name || !value)
        return nullptr;
    const size_t nameSize = strlen(name) + 1, valueSize = strlen(value) + 1;
    // One block holds the record, the name and the value: for "ID" and "12" that is the record
    // plus 3 + 3 bytes. Both flags stay false, as a single free is enough for it.
    const auto attribute = static_cast<ofd_xml_attr *>(malloc(sizeof(ofd_xml_attr) + nameSize + valueSize));
    if (attribute) {
        const auto text = reinterpret_cast<char *>(attribute + 1);
        memcpy(text, name, nameSize);
        memcpy(text + nameSize, value, valueSize);
        *attribute = { text, text + nameSize, nullptr, false, false };
    }
    return attribute;
}

// All or nothing: a null name or value, or lack of memory, frees the earlier pairs and gives null.
// A count of 0 gives null, too.
ofd_xml_attr *kw_xml_new_attribute_list(fz_context *ctx, int count, ...)
{
    ofd_xml_attr *first = nullptr, **tail = &first;
    va_list pairs;
    va_start(pairs, count);
    for (int i = 0; i < count; ++i) {
        const char *name = va_arg(pairs, const char *);
        const char *value = va_arg(pairs, const char *);
        *tail = kw_xml_new_attribute(ctx, name, value);
        if (!*tail) {
            freeAttributes(first);
            first = nullptr;
            break;
        }
        tail = &(*tail)->next;
    }
    va_end(pairs);
    return first;
}

ofd_xml *kw_xml_append_child(fz_context *ctx, ofd_xml *parent, const char *name, ofd_xml_attr *attributes)
{
    // Without a parent the name is passed as null, so that kw_xml_new_element fails and frees the
    // attributes. The new element takes its parent's prefix.
    ofd_xml *element = kw_xml_new_element(ctx, kw_xml_prefix(parent), parent ? name : nullptr, attributes);
    if (element)
        ofd_xml_link(parent, element);
    return element;
}

// The new element becomes a sibling and takes the prefix of the node beside it.
ofd_xml *kw_xml_insert_before(fz_context *ctx, ofd_xml *node, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = kw_xml_new_element(ctx, kw_xml_prefix(node), node ? name : nullptr, attributes);
    if (element)
        linkBeside(node, element, true);
    return element;
}

ofd_xml *kw_xml_insert_after(fz_context *ctx, ofd_xml *node, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = kw_xml_new_element(ctx, kw_xml_prefix(node), node ? name : nullptr, attributes);
    if (element)
        linkBeside(node, element, false);
    return element;
}

void kw_xml_attach(fz_context *, ofd_xml *parent, ofd_xml *element)
{
    if (!parent || !element)
        return;
    // Unlinking first makes this work for a child of the same parent, which then moves to the end.
    // The parent must not lie within the element.
    unlink(element);
    ofd_xml_link(parent, element);
}

void kw_xml_attach_behind(fz_context *ctx, ofd_xml *parent, ofd_xml *child, ofd_xml *element)
{
    // An element cannot stand behind itself; linking it so would make it its own neighbour.
    if (!parent || !element || child == element)
        return;
    // Must come before parent->down is read: when the element is the first child already, the next
    // one becomes the first, and the element goes before that again.
    unlink(element);
    if (child)
        linkBeside(child, element, false);
    else if (parent->down)
        linkBeside(parent->down, element, true);
    else
        kw_xml_attach(ctx, parent, element);
}

// Merges the chain into the element by name without regard to case and takes it over. A match is
// replaced in its place, the rest go to the end.
ofd_xml *kw_xml_add_attributes(fz_context *, ofd_xml *element, ofd_xml_attr *attributes)
{
    if (!element) {
        freeAttributes(attributes);
        return nullptr;
    }
    if (!element->attributes) {
        element->attributes = attributes;
        return element;
    }
    while (attributes) {
        ofd_xml_attr *added = attributes, **place = &element->attributes;
        attributes = added->next;
        while (*place && strcasecmp((*place)->name, added->name) != 0)
            place = &(*place)->next;
        ofd_xml_attr *old = *place;
        // With a, b, c on the element and B added, B stands in for b and points on to c. The old
        // one is then cut off, so that freeing it spares c.
        added->next = old ? old->next : nullptr;
        *place = added;
        if (old) {
            old->next = nullptr;
            freeAttributes(old);
        }
    }
    return element;
}

// An existing attribute keeps its place and the spelling of its name: setting "ID" where "Id"
// stands changes the value of "Id".
ofd_xml *kw_xml_set_attribute(fz_context *ctx, ofd_xml *element, const char *name, const char *value)
{
    if (!element || !name || !value)
        return element;
    ofd_xml_attr *attribute = findAnyCase(element, name);
    if (!attribute) {
        appendAttribute(element, kw_xml_new_attribute(ctx, name, value));
    } else if (char *copy = strdup(value)) {
        if (attribute->ownsValue)
            free(const_cast<char *>(attribute->value));
        attribute->value = copy;
        attribute->ownsValue = true;
    }
    return element;
}

void kw_xml_remove_attribute(fz_context *, ofd_xml *element, const char *name)
{
    for (ofd_xml_attr **place = element ? &element->attributes : nullptr; place && *place;
         place = &(*place)->next)
        if (strcmp((*place)->name, name) == 0) {
            ofd_xml_attr *old = *place;
            *place = old->next;
            old->next = nullptr;
            freeAttributes(old);
            return;
        }
}

// Replaces the text node itself or an element's first child where that is text; otherwise new text
// goes before all children. Other children stay. Answers 0, or -1 for null arguments and lack of
// memory, with the old text kept.
int kw_xml_set_text(fz_context *, ofd_xml *element, const char *text)
{
    if (!element || !text)
        return -1;
    ofd_xml *node = element->isText ? element : element->down;
    if (node && node->isText) {
        char *copy = strdup(text);
        if (!copy)
            return -1;
        if (node->ownsString)
            free(const_cast<char *>(node->string));
        node->string = copy;
        node->ownsString = true;
        return 0;
    }
    ofd_xml *added = newNode(nullptr, text, true);
    if (!added)
        return -1;
    if (node)
        linkBeside(node, added, true);
    else
        ofd_xml_link(element, added);
    return 0;
}

// Builds prefix and name anew in a block of their own; a null or empty prefix removes the old one.
// Without memory the element stays as it was.
void kw_xml_set_prefix(fz_context *, ofd_xml *element, const char *prefix)
{
    if (!element || element->isText)
        return;
    const auto place = static_cast<char *>(malloc(nameSize(prefix, element->string)));
    if (!place)
        return;
    const size_t length = writeName(place, prefix, element->string);
    // Needs the old prefixLength to find the start of the old block, so that field changes only
    // afterwards. The given prefix may come from this very block, as it has been copied by now.
    if (element->ownsString)
        free(const_cast<char *>(element->string) - (element->prefixLength ? element->prefixLength + 1 : 0));
    element->prefixLength = length;
    element->string = place + (length ? length + 1 : 0);
    element->ownsString = true;
}

void kw_xml_remove(fz_context *, ofd_xml *element)
{
    if (!element)
        return;
    unlink(element);
    freeNode(element);
}

// The element and its subtree stay alive and belong to the caller, who attaches or frees them.
void kw_xml_detach(fz_context *, ofd_xml *element)
{
    if (element)
        unlink(element);
}

// Text nodes count as well as elements.
int kw_xml_count_children(ofd_xml *element)
{
    int count = 0;
    for (ofd_xml *child = fz_xml_down(element); child; child = child->next)
        ++count;
    return count;
}

// The attribute's name must match exactly, its value without regard to case. Only direct children
// are looked at.
ofd_xml *kw_xml_find_child_by_attribute(ofd_xml *element, const char *name, const char *value)
{
    for (ofd_xml *child = name && value ? fz_xml_down(element) : nullptr; child; child = child->next) {
        const char *found = fz_xml_att(child, name);
        if (found && strcasecmp(found, value) == 0)
            return child;
    }
    return nullptr;
}

// Searches in document order, the node itself before what is below it. With siblings 0 the search
// stays within the node's subtree; the levels below are always searched along all siblings.
ofd_xml *kw_xml_find_deep(ofd_xml *node, const char *name, int siblings)
{
    for (; node; node = siblings ? node->next : nullptr) {
        if (fz_xml_is_tag(node, name))
            return node;
        if (ofd_xml *found = kw_xml_find_deep(node->down, name, 1))
            return found;
    }
    return nullptr;
}

ofd_xml *kw_xml_copy(fz_context *ctx, ofd_xml *parent, ofd_xml *source)
{
    return kw_xml_copy_renumbered(ctx, parent, source, nullptr, XML_APPEND);
}

ofd_xml *kw_xml_copy_renumbered(
    fz_context *ctx, ofd_xml *target, ofd_xml *source, int *counter, int placement)
{
    if (!source)
        return nullptr;
    // Without a target both prefixes are the same, so the copy keeps its names and is left
    // unlinked for the caller to place or free.
    const char *from = kw_xml_prefix(source), *to = target ? kw_xml_prefix(target) : from;
    ofd_xml *copy = copyNode(ctx, source, from ? from : "", to, counter);
    if (copy && target) {
        if (placement == XML_APPEND)
            ofd_xml_link(target, copy);
        else
            linkBeside(target, copy, placement == XML_BEFORE);
    }
    return copy;
}
