/*
 * Turns elements back into UTF-8 text. writeDocument puts a declaration before a run of siblings
 * and answers an error with null, while kw_xml_write_element appends one element to the caller's
 * buffer and lets errors pass. Both rely on writeNode, which calls itself for the children and
 * sends text and attribute values through writeEscaped. kw_xml_escape shares only the entities
 * with them: it works on plain memory and leaves no character out.
 */
#include "engine/fitz/xml_node.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/xml_characters.h"

#include <cstring>

namespace {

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

// Pasted text may hold what no XML may: control characters, or one half of an emoji.
void writeEscaped(fz_context *ctx, fz_buffer *out, const char *text)
{
    // Runs of harmless characters are appended in one go. For "a<b", a control character and "c",
    // the pieces are "a", "&lt;", "b" and "c"; the control character is dropped without a
    // substitute.
    const char *plain = text; // not yet written
    while (*text) {
        int character;
        const int length = fz_chartorune(&character, text);
        const char *entity = length == 1 ? entityOf(*text) : nullptr;
        // For a broken sequence fz_chartorune takes one byte and reports U+FFFD, which XML allows,
        // so only the length shows the damage.
        const bool broken = length == 1 && (unsigned char)*text >= 0x80;
        if (!entity && !broken && kw_xml_allows(character)) {
            text += length;
            continue;
        }
        fz_append_data(ctx, out, plain, size_t(text - plain));
        if (entity)
            fz_append_string(ctx, out, entity);
        plain = text += length;
    }
    fz_append_data(ctx, out, plain, size_t(text - plain));
}

void writeName(fz_context *ctx, fz_buffer *out, ofd_xml *element)
{
    if (const char *prefix = kw_xml_prefix(element)) {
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
    // The line break stands behind the end tag, so an element holding only text gains no blanks.
    fz_append_data(ctx, out, ">\n", 2);
}

// Writes up to but not including end; null means through the last sibling. The caller drops the
// buffer.
fz_buffer *writeDocument(fz_context *ctx, ofd_xml *first, ofd_xml *end)
{
    if (!first)
        return nullptr;
    fz_buffer *out = nullptr;
    // out changes inside fz_try and is read after a longjmp, so it must not stay in a register.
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

fz_buffer *kw_xml_to_buffer(fz_context *ctx, ofd_xml *first) { return writeDocument(ctx, first, nullptr); }

fz_buffer *kw_xml_element_to_buffer(fz_context *ctx, ofd_xml *element)
{
    return writeDocument(ctx, element, fz_xml_next(element));
}

void kw_xml_write_element(fz_context *ctx, fz_buffer *out, ofd_xml *element)
{
    if (out && element)
        writeNode(ctx, out, element);
}

char *kw_xml_escape(fz_context *ctx, const char *text, size_t length)
{
    // The text ends at its zero or at length, whichever comes first.
    const size_t size = text ? strnlen(text, length) : 0;
    // The longest entities have six characters, so size * 6 + 1 always suffices, and the bound on
    // size keeps the product from overflowing. "a&b" gets 19 bytes and uses 8.
    const auto result = static_cast<char *>(
        text && size < SIZE_MAX / 6 ? fz_malloc_no_throw(ctx, size * 6 + 1) : nullptr);
    if (!result) {
        fz_warn(ctx, "kw_xml_escape() ... catch!");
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
