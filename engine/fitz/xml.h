// The engine's own XML tree: it keeps namespace prefixes, can be edited and is written out in one exact
// form, which digests rely on. Reading functions bear the names of MuPDF's for its own tree and mean the
// same; null arguments give null or 0.
#ifndef ENGINE_FITZ_XML_H
#define ENGINE_FITZ_XML_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <string_view>
#include <vector>

struct ofd_xml;      // an element, or a text node (without tag)
struct ofd_xml_attr; // an attribute, in a chain

// What is larger is not read. Who writes a part asks first: its tree takes several times that, too.
const size_t KW_LARGEST_XML = 256 << 20; // bytes
bool kw_is_xml_too_large(const unsigned char *data, size_t length);
// Parses a whole part; raises OFD_ERROR_GENERIC with the parser's message. No entity is ever expanded from
// a document type. White space alone makes no text node. The result is the root element.
ofd_xml *kw_parse_xml_tree(fz_context *ctx, const unsigned char *data, size_t length);
// Whether a part can have an element of that name, at the price of a search in its bytes. When it cannot,
// nobody needs to parse it.
bool kw_xml_may_have(const unsigned char *data, size_t length, const char *name);
bool kw_xml_may_mention(const unsigned char *data, size_t length, const char *text); // the same of any words

// What an element is by its name, and whether it may stand there.
enum kw_xml_kind { XML_UNHEARD_OF = 0, XML_DESCRIBES = 1, XML_SHOWS = 2 };
struct kw_xml_place {
    int kind = XML_UNHEARD_OF; // with bits of XML_HAS_ANY, where somebody looks for the name
    bool fits = false;
    int once = 0; // its number among those that stand there once, below 64; 0: as often as it likes
    int type = 0; // what its own children are asked by
};
using kw_xml_values = std::vector<std::pair<std::string_view, std::string_view>>; // by name
struct kw_xml_schema {
    kw_xml_place (*place)(int parent, std::string_view name); // the parent's type; -1: a root
    // Of all its attributes, or of the element itself, under its own name.
    bool (*has_values)(std::string_view element, const kw_xml_values &values);
};
enum kw_xml_letter {
    XML_IMPROPER = 1,     // no XML, or other characters by its stated encoding: others refuse it, or read it
                          // otherwise
    XML_FOREIGN = 2,      // an element has the name of one that shows, and belongs to somebody else
    XML_UNKNOWN = 4,      // one belongs to the namespace, and nobody here knows it
    XML_MISPLACED = 8,    // one that shows stands where it may not, or twice: nobody says which one counts
    XML_MISWRITTEN = 16,  // a value is of another kind than its name asks for: some take it, others don't
    XML_HAS_ANY = 0xff00, // the bits of the names that were found; all of them where it is improper
};
// What a part is by the letter, where the schema's namespace begins so.
int kw_xml_by_the_letter(
    const unsigned char *data, size_t length, std::string_view own, const kw_xml_schema &schema);
// Whether it has the same characters by the encoding that it states (XML 1.0, 4.3.3) as in the tree. They are
// given where they don't stand in the bytes themselves.
bool kw_xml_says_its_encoding(const unsigned char *data, size_t length, std::string *characters);

void kw_drop_xml_tree(fz_context *ctx, ofd_xml *node); // with its subtree and its following siblings

ofd_xml *fz_xml_down(ofd_xml *node);
ofd_xml *fz_xml_last(ofd_xml *node); // below it
ofd_xml *fz_xml_next(ofd_xml *node);
ofd_xml *fz_xml_prev(ofd_xml *node);
ofd_xml *fz_xml_up(ofd_xml *node);
const char *fz_xml_tag(ofd_xml *node); // local name; null for a text node
const char *kw_xml_prefix(ofd_xml *node);
const char *kw_xml_get_text(ofd_xml *node);
const char *fz_xml_att(ofd_xml *node, const char *name); // exact name
int fz_xml_is_tag(ofd_xml *node, const char *name);
ofd_xml *fz_xml_find(ofd_xml *node, const char *name); // from the node itself along its siblings
ofd_xml *fz_xml_find_next(ofd_xml *node, const char *name);
ofd_xml *fz_xml_find_down(ofd_xml *node, const char *name);
// For loops over the elements below one, those of that name or all; the current one may be removed.
class kw_xml_children {
public:
    explicit kw_xml_children(ofd_xml *parent, const char *wanted = nullptr)
        : name(wanted)
        , first(name ? fz_xml_find_down(parent, name) : fz_xml_down(parent))
    {
    }
    struct iterator {
        const char *name;
        ofd_xml *node, *next;
        ofd_xml *operator*() const { return node; }
        bool operator!=(const iterator &other) const { return node != other.node; }
        iterator &operator++() { return *this = { name, next, after(name, next) }; }
    };
    iterator begin() const { return { name, first, after(name, first) }; }
    iterator end() const { return { name, nullptr, nullptr }; }

private:
    static ofd_xml *after(const char *name, ofd_xml *node)
    {
        return name ? fz_xml_find_next(node, name) : fz_xml_next(node);
    }
    const char *name;
    ofd_xml *first;
};
ofd_xml_attr *kw_xml_first_attribute(ofd_xml *node);
ofd_xml_attr *kw_xml_next_attribute(ofd_xml_attr *attribute);
const char *kw_xml_attribute_name(ofd_xml_attr *attribute);
const char *kw_xml_attribute_value(ofd_xml_attr *attribute);

// Building and editing. Creators take over the attribute chain and answer null on failure.
ofd_xml *kw_xml_new_element(fz_context *ctx, const char *prefix, const char *name, ofd_xml_attr *attributes);
ofd_xml_attr *kw_xml_new_attribute(fz_context *ctx, const char *name, const char *value);
// count name and value pairs, all const char *
ofd_xml_attr *kw_xml_new_attribute_list(fz_context *ctx, int count, ...);
ofd_xml *kw_xml_append_child(fz_context *ctx, ofd_xml *parent, const char *name, ofd_xml_attr *attributes);
ofd_xml *kw_xml_insert_before(fz_context *ctx, ofd_xml *node, const char *name, ofd_xml_attr *attributes);
ofd_xml *kw_xml_insert_after(fz_context *ctx, ofd_xml *node, const char *name, ofd_xml_attr *attributes);
void kw_xml_attach(fz_context *ctx, ofd_xml *parent, ofd_xml *element); // moves it there, as last child
// The same behind a child of the parent; null: before all.
void kw_xml_attach_behind(fz_context *ctx, ofd_xml *parent, ofd_xml *child, ofd_xml *element);
ofd_xml *kw_xml_add_attributes(fz_context *ctx, ofd_xml *element, ofd_xml_attr *attributes);
ofd_xml *kw_xml_set_attribute(fz_context *ctx, ofd_xml *element, const char *name, const char *value);
void kw_xml_remove_attribute(fz_context *ctx, ofd_xml *element, const char *name);
int kw_xml_set_text(fz_context *ctx, ofd_xml *element, const char *text);
void kw_xml_set_prefix(fz_context *ctx, ofd_xml *element, const char *prefix);
void kw_xml_remove(fz_context *ctx, ofd_xml *element);
void kw_xml_detach(fz_context *ctx, ofd_xml *element);
int kw_xml_count_children(ofd_xml *element);
ofd_xml *kw_xml_find_child_by_attribute(ofd_xml *element, const char *name, const char *value);
ofd_xml *kw_xml_find_deep(ofd_xml *node, const char *name, int siblings);
ofd_xml *kw_xml_copy(fz_context *ctx, ofd_xml *parent, ofd_xml *source);
enum { XML_APPEND = 0, XML_BEFORE = 1, XML_AFTER = 2 };
// Copies with new IDs from the counter on; the source keeps its own.
ofd_xml *kw_xml_copy_renumbered(
    fz_context *ctx, ofd_xml *target, ofd_xml *source, int *counter, int placement);

// Writing; null on failure.
fz_buffer *kw_xml_to_buffer(fz_context *ctx, ofd_xml *first);
fz_buffer *kw_xml_element_to_buffer(fz_context *ctx, ofd_xml *element);
void kw_xml_write_element(fz_context *ctx, fz_buffer *out, ofd_xml *element);
char *kw_xml_escape(fz_context *ctx, const char *text, size_t length);

#endif
