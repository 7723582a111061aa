// Elements of a parsed part lie in one pool together with its text, which the parser cuts in place; elements
// made later are blocks of their own. A pool lives as long as one of its elements does, so elements may move
// between trees. The text of an element is always a text node below it.
#include "engine/fitz/xml.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/util.h"

#include <pugixml.hpp>

#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <strings.h>

namespace {

const int maximumDepth = 256;

struct Pool {
    size_t live; // elements in use
    char *text;
};

} // namespace

struct ofd_xml_attr {
    const char *name;
    const char *value;
    ofd_xml_attr *next;
    bool pooled; // lies in a pool
    bool ownsValue;
};

struct ofd_xml {
    ofd_xml *parent, *down, *last, *prev, *next;
    ofd_xml_attr *attributes;
    const char *string; // the name, with "prefix\0" before it; or the text of a text node
    Pool *pool;         // null: a block of its own
    unsigned prefixLength;
    bool isText;
    bool ownsString;
};

namespace {

// ---- parsing ----

std::string declaredEncoding(const char *data, size_t length)
{
    const std::string head(data, std::min<size_t>(length, 200));
    const size_t end = head.find("?>"), at = head.find("encoding");
    if (head.compare(0, 5, "<?xml") != 0 || end == std::string::npos || at > end)
        return {};
    const size_t open = head.find_first_of("\"'", at);
    const size_t close = open < end ? head.find(head[open], open + 1) : std::string::npos;
    const std::string name = close < end ? head.substr(open + 1, close - open - 1) : std::string();
    const bool plain = name.find_first_not_of(
                           "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_")
        == std::string::npos;
    return plain ? name : std::string();
}

// One damaged character does not make a part anything else than UTF-8.
bool isMostlyUtf8(const char *data, size_t length)
{
    size_t whole = 0, broken = 0;
    for (size_t i = 0; i < length;) {
        const unsigned char first = static_cast<unsigned char>(data[i]);
        const size_t size = first < 0x80 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
        const bool fits = size <= length - i && fz_is_utf8(data + i, size);
        if (first >= 0x80)
            ++(fits ? whole : broken);
        i += fits ? size : 1;
    }
    return broken * 10 <= whole;
}

// A copy of the part in UTF-8 that the parser may cut up. Many writers declare an encoding they do not use,
// so the declaration counts only when the bytes are no UTF-8.
char *copyAsUtf8(const char *data, size_t *length)
{
    std::string converted;
    const bool little = *length > 1 && data[1] == 0, big = *length > 1 && data[0] == 0;
    const bool mark = *length > 1 && (memcmp(data, "\xff\xfe", 2) == 0 || memcmp(data, "\xfe\xff", 2) == 0);
    if (mark || little || big) {
        fz_to_utf8(mark ? "UTF-16" : little ? "UTF-16LE" : "UTF-16BE", data, *length, &converted);
    } else if (!isMostlyUtf8(data, *length)) {
        // What calls itself GB2312 or GBK, or nothing, may hold any character of the largest of these sets.
        const std::string encoding = declaredEncoding(data, *length);
        const bool other = !encoding.empty() && strcasecmp(encoding.c_str(), "utf-8") != 0
            && strncasecmp(encoding.c_str(), "gb", 2) != 0;
        if (!other || !fz_to_utf8(encoding.c_str(), data, *length, &converted))
            fz_to_utf8("GB18030", data, *length, &converted);
    }
    if (!converted.empty()) {
        data = converted.data();
        *length = converted.size();
    }
    const auto copy = static_cast<char *>(malloc(*length + 1));
    if (copy) {
        memcpy(copy, data, *length);
        copy[*length] = 0;
    }
    return copy;
}

bool isText(const pugi::xml_node &node)
{
    return node.type() == pugi::node_pcdata || node.type() == pugi::node_cdata;
}

// Blanks alone mean something only as shown text.
bool isIndent(const pugi::xml_node &node, const ofd_xml *parent)
{
    return node.type() == pugi::node_pcdata && !node.value()[strspn(node.value(), " \t\r\n")]
        && (!parent->string || strcmp(parent->string, "TextCode") != 0);
}

// Half of a character beyond U+FFFF, or 0.
int surrogate(const char *at, int first)
{
    const int code = at[0] == '\xed' && at[1] && at[2] ? 0xd000 | (at[1] & 0x3f) << 6 | (at[2] & 0x3f) : 0;
    return code >= first && code < first + 0x400 ? code : 0;
}

// Some programs write rare characters, most often those of names, as two halves.
void joinSurrogates(char *text)
{
    char *to = strchr(text, '\xed');
    for (const char *from = to; from && *from;) {
        const int high = surrogate(from, 0xd800), low = high ? surrogate(from + 3, 0xdc00) : 0;
        if (low) {
            to += fz_runetochar(to, 0x10000 + (high - 0xd800) * 0x400 + low - 0xdc00);
            from += 6;
        } else {
            *to++ = *from++;
        }
    }
    if (to)
        *to = 0;
}

pugi::xml_node after(const pugi::xml_node &node, int *depth)
{
    if (pugi::xml_node child = node.first_child()) {
        ++*depth;
        return child;
    }
    pugi::xml_node at = node;
    while (at && !at.next_sibling()) {
        at = at.parent();
        --*depth;
    }
    return at.next_sibling();
}

void link(ofd_xml *parent, ofd_xml *node)
{
    node->parent = parent;
    node->prev = parent->last;
    (parent->last ? parent->last->next : parent->down) = node;
    parent->last = node;
}

// Gives back what was wrong, or null. Leaf: no engine error passes through here.
const char *parse(const unsigned char *data, size_t length, ofd_xml **root)
{
    char *text = copyAsUtf8(reinterpret_cast<const char *>(data), &length);
    if (!text)
        return "out of memory";
    pugi::xml_document document;
    const pugi::xml_parse_result result = document.load_buffer_inplace(text, length,
        pugi::parse_cdata | pugi::parse_escapes | pugi::parse_ws_pcdata_single, pugi::encoding_utf8);

    size_t nodes = 0, attributes = 0;
    const char *problem = result ? nullptr : result.description();
    int depth = 0;
    for (pugi::xml_node at = document.first_child(); at && !problem; at = after(at, &depth)) {
        ++nodes;
        for (pugi::xml_attribute attribute : at.attributes()) {
            (void)attribute;
            ++attributes;
        }
        if (depth >= maximumDepth)
            problem = "elements are nested too deeply";
    }
    const size_t size = sizeof(Pool) + nodes * sizeof(ofd_xml) + attributes * sizeof(ofd_xml_attr);
    const auto pool = problem ? nullptr : static_cast<Pool *>(calloc(1, size));
    if (!pool) {
        free(text);
        return problem ? problem : "out of memory";
    }
    pool->text = text;
    auto node = reinterpret_cast<ofd_xml *>(pool + 1);
    auto attribute = reinterpret_cast<ofd_xml_attr *>(node + nodes);

    ofd_xml top = {};
    ofd_xml *parent = &top;
    depth = 0;
    for (pugi::xml_node at = document.first_child(); at;) {
        if (isText(at) && parent->last && parent->last->isText) {
            // Cut apart by a comment or a CDATA mark; the gap between the two is free.
            const auto end = const_cast<char *>(parent->last->string) + strlen(parent->last->string);
            memmove(end, at.value(), strlen(at.value()) + 1);
        } else if (!isIndent(at, parent)) {
            node->pool = pool;
            node->isText = isText(at);
            node->string = node->isText ? at.value() : at.name();
            const char *colon = node->isText ? nullptr : strchr(node->string, ':');
            if (colon && colon != node->string && colon[1]) {
                node->prefixLength = colon - node->string;
                *const_cast<char *>(colon) = 0;
                node->string = colon + 1;
            }
            ofd_xml_attr **tail = &node->attributes;
            for (pugi::xml_attribute from : at.attributes()) {
                *attribute = { from.name(), from.value(), nullptr, true, false };
                *tail = attribute;
                tail = &attribute++->next;
            }
            if (node->isText)
                joinSurrogates(const_cast<char *>(node->string));
            link(parent, node);
            ++pool->live;
            ++node;
        }
        const int before = depth;
        at = after(at, &depth);
        if (depth > before)
            parent = parent->last;
        for (int level = before; level > depth && parent != &top; --level)
            parent = parent->parent;
    }
    for (ofd_xml *first = top.down; first; first = first->next)
        first->parent = nullptr;
    *root = top.down;
    return nullptr;
}

// ---- making and freeing ----

void freeAttributes(ofd_xml_attr *attribute)
{
    while (attribute) {
        ofd_xml_attr *next = attribute->next;
        if (attribute->ownsValue)
            free(const_cast<char *>(attribute->value));
        if (!attribute->pooled)
            free(attribute);
        attribute = next;
    }
}

void freeNode(ofd_xml *node)
{
    for (ofd_xml *child = node->down; child;) {
        ofd_xml *next = child->next;
        freeNode(child);
        child = next;
    }
    freeAttributes(node->attributes);
    if (node->ownsString)
        free(const_cast<char *>(node->string) - (node->prefixLength ? node->prefixLength + 1 : 0));
    Pool *pool = node->pool;
    if (!pool)
        free(node);
    else if (--pool->live == 0) {
        free(pool->text);
        free(pool);
    }
}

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

size_t nameSize(const char *prefix, const char *name)
{
    return (prefix && *prefix ? strlen(prefix) + 1 : 0) + strlen(name) + 1;
}

ofd_xml *newNode(const char *prefix, const char *string, bool isText)
{
    const auto node = static_cast<ofd_xml *>(calloc(1, sizeof(ofd_xml) + nameSize(prefix, string)));
    if (node) {
        const auto place = reinterpret_cast<char *>(node + 1);
        node->prefixLength = writeName(place, prefix, string);
        node->string = place + (node->prefixLength ? node->prefixLength + 1 : 0);
        node->isText = isText;
    }
    return node;
}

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
    if (added->prev)
        added->prev->next = added;
    else if (parent)
        parent->down = added;
    if (added->next)
        added->next->prev = added;
    else if (parent)
        parent->last = added;
}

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
    if (source->isText)
        return newNode(nullptr, source->string, true);
    const char *prefix = fz_xml_prefix(source);
    const bool same = strcmp(prefix ? prefix : "", from) == 0;
    ofd_xml *copy = newNode(same ? to : prefix, source->string, false);
    if (!copy)
        return nullptr;
    ofd_xml_attr **tail = &copy->attributes;
    for (ofd_xml_attr *at = source->attributes; at; at = at->next) {
        char number[16];
        const bool renumber = counter && strcasecmp(at->name, "ID") == 0;
        if (renumber)
            snprintf(number, sizeof(number), "%d", (*counter)++);
        *tail = fz_xml_new_attribute(ctx, at->name, renumber ? number : at->value);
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
        link(copy, below);
    }
    return copy;
}

// ---- writing ----

const char *entityOf(char c)
{
    switch (c) {
    case '"':
        return "&quot;";
    case '&':
        return "&amp;";
    case '\'':
        return "&apos;";
    case '<':
        return "&lt;";
    case '>':
        return "&gt;";
    default:
        return nullptr;
    }
}

void writeEscaped(fz_context *ctx, fz_buffer *out, const char *text)
{
    for (;;) {
        const size_t plain = strcspn(text, "\"&'<>");
        fz_append_data(ctx, out, text, plain);
        text += plain;
        if (!*text)
            return;
        fz_append_string(ctx, out, entityOf(*text++));
    }
}

void writeName(fz_context *ctx, fz_buffer *out, ofd_xml *element)
{
    if (const char *prefix = fz_xml_prefix(element)) {
        fz_append_data(ctx, out, prefix, element->prefixLength);
        fz_append_byte(ctx, out, ':');
    }
    fz_append_string(ctx, out, element->string);
}

void writeNode(fz_context *ctx, fz_buffer *out, ofd_xml *node)
{
    if (node->isText) {
        writeEscaped(ctx, out, node->string);
        return;
    }
    fz_append_byte(ctx, out, '<');
    writeName(ctx, out, node);
    for (ofd_xml_attr *at = node->attributes; at; at = at->next) {
        fz_append_byte(ctx, out, ' ');
        fz_append_string(ctx, out, at->name);
        fz_append_data(ctx, out, "=\"", 2);
        writeEscaped(ctx, out, at->value);
        fz_append_byte(ctx, out, '"');
    }
    fz_append_byte(ctx, out, '>');
    for (ofd_xml *child = node->down; child; child = child->next)
        writeNode(ctx, out, child);
    fz_append_data(ctx, out, "</", 2);
    writeName(ctx, out, node);
    fz_append_data(ctx, out, ">\n", 2);
}

fz_buffer *writeDocument(fz_context *ctx, ofd_xml *first, ofd_xml *end)
{
    if (!first)
        return nullptr;
    fz_buffer *out = nullptr;
    fz_var(out);
    fz_try(ctx)
    {
        out = fz_new_buffer(ctx, 4096);
        fz_append_string(ctx, out, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n");
        for (ofd_xml *node = first; node != end; node = node->next)
            writeNode(ctx, out, node);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, out);
        out = nullptr;
    }
    return out;
}

} // namespace

ofd_xml *fz_parse_xml_tree(fz_context *ctx, const unsigned char *data, size_t length)
{
    ofd_xml *root = nullptr;
    const char *problem = data ? parse(data, length, &root) : "no data";
    if (problem)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "%s", problem);
    return root;
}

void fz_drop_xml_tree(fz_context *, ofd_xml *node)
{
    while (node) {
        ofd_xml *next = node->next;
        freeNode(node);
        node = next;
    }
}

ofd_xml *fz_xml_down(ofd_xml *node) { return node ? node->down : nullptr; }
ofd_xml *fz_xml_next(ofd_xml *node) { return node ? node->next : nullptr; }
ofd_xml *fz_xml_prev(ofd_xml *node) { return node ? node->prev : nullptr; }
ofd_xml *fz_xml_up(ofd_xml *node) { return node ? node->parent : nullptr; }
const char *fz_xml_tag(ofd_xml *node) { return node && !node->isText ? node->string : nullptr; }

const char *fz_xml_prefix(ofd_xml *node)
{
    return node && node->prefixLength ? node->string - node->prefixLength - 1 : nullptr;
}

const char *fz_xml_get_text(ofd_xml *node)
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
ofd_xml_attr *fz_xml_first_attribute(ofd_xml *node) { return node ? node->attributes : nullptr; }
ofd_xml_attr *fz_xml_next_attribute(ofd_xml_attr *attribute) { return attribute ? attribute->next : nullptr; }
const char *fz_xml_attribute_name(ofd_xml_attr *attribute) { return attribute ? attribute->name : nullptr; }
const char *fz_xml_attribute_value(ofd_xml_attr *attribute) { return attribute ? attribute->value : nullptr; }

ofd_xml *fz_xml_new_element(fz_context *, const char *prefix, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = name ? newNode(prefix, name, false) : nullptr;
    if (element)
        element->attributes = attributes;
    else
        freeAttributes(attributes);
    return element;
}

ofd_xml_attr *fz_xml_new_attribute(fz_context *, const char *name, const char *value)
{
    if (!name || !value)
        return nullptr;
    const size_t nameSize = strlen(name) + 1, valueSize = strlen(value) + 1;
    const auto attribute = static_cast<ofd_xml_attr *>(malloc(sizeof(ofd_xml_attr) + nameSize + valueSize));
    if (attribute) {
        const auto text = reinterpret_cast<char *>(attribute + 1);
        memcpy(text, name, nameSize);
        memcpy(text + nameSize, value, valueSize);
        *attribute = { text, text + nameSize, nullptr, false, false };
    }
    return attribute;
}

ofd_xml_attr *fz_xml_new_attribute_list(fz_context *ctx, int count, ...)
{
    ofd_xml_attr *first = nullptr, **tail = &first;
    va_list pairs;
    va_start(pairs, count);
    for (int i = 0; i < count; ++i) {
        const char *name = va_arg(pairs, const char *);
        const char *value = va_arg(pairs, const char *);
        *tail = fz_xml_new_attribute(ctx, name, value);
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

ofd_xml *fz_xml_append_child(fz_context *ctx, ofd_xml *parent, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = fz_xml_new_element(ctx, fz_xml_prefix(parent), parent ? name : nullptr, attributes);
    if (element)
        link(parent, element);
    return element;
}

ofd_xml *fz_xml_insert_before(fz_context *ctx, ofd_xml *node, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = fz_xml_new_element(ctx, fz_xml_prefix(node), node ? name : nullptr, attributes);
    if (element)
        linkBeside(node, element, true);
    return element;
}

ofd_xml *fz_xml_insert_after(fz_context *ctx, ofd_xml *node, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = fz_xml_new_element(ctx, fz_xml_prefix(node), node ? name : nullptr, attributes);
    if (element)
        linkBeside(node, element, false);
    return element;
}

void fz_xml_attach(fz_context *, ofd_xml *parent, ofd_xml *element)
{
    if (!parent || !element)
        return;
    unlink(element);
    link(parent, element);
}

void fz_xml_attach_behind(fz_context *ctx, ofd_xml *parent, ofd_xml *child, ofd_xml *element)
{
    if (!parent || !element || child == element)
        return;
    unlink(element);
    if (child)
        linkBeside(child, element, false);
    else if (parent->down)
        linkBeside(parent->down, element, true);
    else
        fz_xml_attach(ctx, parent, element);
}

ofd_xml *fz_xml_add_attributes(fz_context *, ofd_xml *element, ofd_xml_attr *attributes)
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
        added->next = old ? old->next : nullptr;
        *place = added;
        if (old) {
            old->next = nullptr;
            freeAttributes(old);
        }
    }
    return element;
}

ofd_xml *fz_xml_set_attribute(fz_context *ctx, ofd_xml *element, const char *name, const char *value)
{
    if (!element || !name || !value)
        return element;
    ofd_xml_attr *attribute = findAnyCase(element, name);
    if (!attribute) {
        appendAttribute(element, fz_xml_new_attribute(ctx, name, value));
    } else if (char *copy = strdup(value)) {
        if (attribute->ownsValue)
            free(const_cast<char *>(attribute->value));
        attribute->value = copy;
        attribute->ownsValue = true;
    }
    return element;
}

void fz_xml_remove_attribute(fz_context *, ofd_xml *element, const char *name)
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

int fz_xml_set_text(fz_context *, ofd_xml *element, const char *text)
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
        link(element, added);
    return 0;
}

void fz_xml_set_prefix(fz_context *, ofd_xml *element, const char *prefix)
{
    if (!element || element->isText)
        return;
    const auto place = static_cast<char *>(malloc(nameSize(prefix, element->string)));
    if (!place)
        return;
    const size_t length = writeName(place, prefix, element->string);
    if (element->ownsString)
        free(const_cast<char *>(element->string) - (element->prefixLength ? element->prefixLength + 1 : 0));
    element->prefixLength = length;
    element->string = place + (length ? length + 1 : 0);
    element->ownsString = true;
}

void fz_xml_remove(fz_context *, ofd_xml *element)
{
    if (!element)
        return;
    unlink(element);
    freeNode(element);
}

void fz_xml_detach(fz_context *, ofd_xml *element)
{
    if (element)
        unlink(element);
}

void fz_xml_drop_attribute(fz_context *, ofd_xml_attr *attribute)
{
    if (attribute)
        attribute->next = nullptr;
    freeAttributes(attribute);
}

int fz_xml_count_children(ofd_xml *element)
{
    int count = 0;
    for (ofd_xml *child = fz_xml_down(element); child; child = child->next)
        ++count;
    return count;
}

ofd_xml *fz_xml_find_child_by_attribute(ofd_xml *element, const char *name, const char *value)
{
    for (ofd_xml *child = name && value ? fz_xml_down(element) : nullptr; child; child = child->next) {
        const char *found = fz_xml_att(child, name);
        if (found && strcasecmp(found, value) == 0)
            return child;
    }
    return nullptr;
}

ofd_xml *fz_xml_find_deep(ofd_xml *node, const char *name, int siblings)
{
    for (; node; node = siblings ? node->next : nullptr) {
        if (fz_xml_is_tag(node, name))
            return node;
        if (ofd_xml *found = fz_xml_find_deep(node->down, name, 1))
            return found;
    }
    return nullptr;
}

ofd_xml *fz_xml_copy(fz_context *ctx, ofd_xml *parent, ofd_xml *source)
{
    return fz_xml_copy_renumbered(ctx, parent, source, nullptr, XML_APPEND);
}

ofd_xml *fz_xml_copy_renumbered(
    fz_context *ctx, ofd_xml *target, ofd_xml *source, int *counter, int placement)
{
    if (!source)
        return nullptr;
    const char *from = fz_xml_prefix(source), *to = target ? fz_xml_prefix(target) : from;
    ofd_xml *copy = copyNode(ctx, source, from ? from : "", to, counter);
    if (copy && target) {
        if (placement == XML_APPEND)
            link(target, copy);
        else
            linkBeside(target, copy, placement == XML_BEFORE);
    }
    return copy;
}

fz_buffer *fz_xml_to_buffer(fz_context *ctx, ofd_xml *first) { return writeDocument(ctx, first, nullptr); }

fz_buffer *fz_xml_element_to_buffer(fz_context *ctx, ofd_xml *element)
{
    return writeDocument(ctx, element, fz_xml_next(element));
}

void fz_xml_write_element(fz_context *ctx, fz_buffer *out, ofd_xml *element)
{
    if (out && element)
        writeNode(ctx, out, element);
}

char *fz_xml_escape(fz_context *ctx, const char *text, size_t length)
{
    const size_t size = text ? strnlen(text, length) : 0;
    const auto result = static_cast<char *>(
        text && size < SIZE_MAX / 6 ? fz_malloc_no_throw(ctx, size * 6 + 1) : nullptr);
    if (!result) {
        fz_warn(ctx, "fz_xml_escape() ... catch!");
        return nullptr;
    }
    char *to = result;
    for (size_t i = 0; i < size; ++i) {
        const char *entity = entityOf(text[i]);
        if (entity)
            to = stpcpy(to, entity);
        else
            *to++ = text[i];
    }
    *to = 0;
    return result;
}
