/*
 * Rewrites one property in the XMP metadata stream of a PDF. kw_pdf_set_xmp loads the stream;
 * changed parses it, strips the old property from the RDF descriptions, adds the new value in a
 * description of its own and wraps the result as a packet. One table tells both removal and adding
 * where a name belongs. An error on the way ends in kw_pdf_set_xmp, which rethrows it if memory
 * ran out and otherwise warns.
 */
#include "engine/pdf/xmp.h"

#include "engine/fitz/xml.h"
#include "engine/mupdf/document_state.h"

#include <cstring>

namespace {

// One row for each place of a property, so a name may occur twice, as "Keywords" does.
const struct Property {
    const char *name, *prefix, *tag;
    // Null puts the text straight into the element.
    const char *list; // that holds the value
    const char *uri;  // of the prefix
} properties[] = {
    { "Title", "dc", "title", "Alt", "http://purl.org/dc/elements/1.1/" },
    { "Author", "dc", "creator", "Seq", "http://purl.org/dc/elements/1.1/" },
    { "Subject", "dc", "description", "Alt", "http://purl.org/dc/elements/1.1/" },
    { "Keywords", "pdf", "Keywords", nullptr, "http://ns.adobe.com/pdf/1.3/" },
    { "Keywords", "dc", "subject", "Bag", "http://purl.org/dc/elements/1.1/" },
    { "ModDate", "xmp", "ModifyDate", nullptr, "http://ns.adobe.com/xap/1.0/" },
};

// Short properties may stand as attributes, all others as elements.
void removeProperty(fz_context *ctx, ofd_xml *description, const Property &property)
{
    char attribute[40];
    snprintf(attribute, sizeof attribute, "%s:%s", property.prefix, property.tag);
    kw_xml_remove_attribute(ctx, description, attribute);
    // The next sibling is fetched first, because the child may be gone after the removal.
    for (ofd_xml *child = fz_xml_down(description), *next; child; child = next) {
        next = fz_xml_next(child);
        const char *prefix = kw_xml_prefix(child);
        if (fz_xml_is_tag(child, property.tag) && prefix && !strcmp(prefix, property.prefix))
            kw_xml_remove(ctx, child);
    }
}

// The new description declares the prefix itself, so it does not depend on what the packet
// declares elsewhere. A list gets the whole value as one item: "a, b" for "Keywords" makes a
// single "li" in the "Bag".
void addProperty(fz_context *ctx, ofd_xml *rdf, const Property &property, const char *value)
{
    char space[24];
    snprintf(space, sizeof space, "xmlns:%s", property.prefix);
    ofd_xml *description = kw_xml_append_child(
        ctx, rdf, "Description", kw_xml_new_attribute_list(ctx, 2, "rdf:about", "", space, property.uri));
    ofd_xml *element = kw_xml_append_child(ctx, description, property.tag, nullptr);
    if (property.list) {
        ofd_xml *list = kw_xml_append_child(ctx, element, property.list, nullptr);
        ofd_xml *item = kw_xml_append_child(ctx, list, "li", nullptr);
        // "Alt" holds one text in several languages, and its default entry is marked so.
        if (!strcmp(property.list, "Alt"))
            kw_xml_set_attribute(ctx, item, "xml:lang", "x-default");
        kw_xml_set_text(ctx, item, value);
    } else {
        kw_xml_set_text(ctx, element, value);
    }
    kw_xml_set_prefix(ctx, element, property.prefix);
}

fz_buffer *changed(fz_context *ctx, fz_buffer *packet, const char *name, const char *value)
{
    ofd_xml *root = kw_parse_xml_tree(ctx, packet->data, packet->len);
    fz_buffer *text = nullptr, *out = nullptr;
    // Both are set inside fz_try, which rests on setjmp: without fz_var the cleanup could see
    // stale pointers.
    fz_var(text);
    fz_var(out);
    fz_try(ctx)
    {
        ofd_xml *rdf = kw_xml_find_deep(root, "RDF", 0);
        if (!rdf)
            fz_throw(ctx, FZ_ERROR_GENERIC, "no RDF");
        // The loop goes on after a match, so that "Keywords" reaches both of its rows.
        for (const Property &property : properties) {
            if (strcmp(property.name, name))
                continue;
            // The old value may stand in any description, so all are searched before one is added;
            // otherwise two values could remain.
            for (ofd_xml *part = fz_xml_find_down(rdf, "Description"); part;
                 part = fz_xml_find_next(part, "Description"))
                removeProperty(ctx, part, property);
            if (*value)
                addProperty(ctx, rdf, property, value);
        }
        text = kw_xml_element_to_buffer(ctx, root);
        const char *bytes = fz_string_from_buffer(ctx, text);
        if (!strncmp(bytes, "<?xml", 5)) // the packet has its own beginning
            bytes = strchr(bytes, '>') + 1;
        // The wrapper adds 73 bytes, which the spare 128 cover.
        out = fz_new_buffer(ctx, text->len + 128);
        fz_append_printf(ctx, out,
            "<?xpacket begin=\"\xef\xbb\xbf\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>%s\n<?xpacket end=\"w\"?>",
            bytes);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, text);
        kw_drop_xml_tree(ctx, root);
    }
    fz_catch(ctx)
    {
        // Dropped on failure only; otherwise the caller owns it.
        fz_drop_buffer(ctx, out);
        fz_rethrow(ctx);
    }
    return out;
}

} // namespace

void kw_pdf_set_xmp(fz_context *ctx, pdf_document *pdf, const char *name, const char *value)
{
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    pdf_obj *stream = pdf_dict_get(ctx, root, PDF_NAME(Metadata));
    fz_buffer *before = nullptr, *after = nullptr;
    fz_var(before);
    fz_var(after);
    if (!stream)
        return;
    fz_try(ctx)
    {
        kw_pdf_run_unrepaired(ctx, pdf, [&] { before = pdf_load_stream(ctx, stream); });
        if (!before)
            fz_throw(ctx, FZ_ERROR_GENERIC, "it is no stream");
        after = changed(ctx, before, name, value);
        // The 0 says that the bytes are not compressed. The document keeps its own reference, so
        // the buffer can be dropped below.
        pdf_update_stream(ctx, pdf, stream, after, 0);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, before);
        fz_drop_buffer(ctx, after);
    }
    fz_catch(ctx)
    {
        if (fz_caught(ctx) == FZ_ERROR_MEMORY)
            fz_rethrow(ctx);
        fz_warn(ctx, "the XMP packet cannot be changed: %s", fz_caught_message(ctx));
        // After a failed "ModDate" the packet stays, with its old date; for other names the
        // catalog loses its entry.
        if (strcmp(name, "ModDate"))
            pdf_dict_del(ctx, root, PDF_NAME(Metadata));
    }
}
