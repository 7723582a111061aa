/*
 * Carries the viewing wishes of a package or a PDF document over to a document of either format.
 * One table pairs what the two formats say. read() turns the source into a bit for each row that
 * holds, and the two kw_copy_view_preferences write the rows of the set bits in the way of their
 * target. A wish without a row, or a switch that is off, is not carried over, and the target keeps
 * what it had there.
 */
#include "engine/pdf/view_preferences.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"

#include <iterator>
#include <strings.h>

namespace {

// An element of VPreferences with its text, and the key of a PDF document's root with its name. Without a
// name it is a switch of the root's ViewerPreferences.
const struct {
    const char *element, *text, *key, *name;
} preferences[] = {
    { "PageMode", "FullScreen", "PageMode", "FullScreen" },
    { "PageMode", "UseOutlines", "PageMode", "UseOutlines" },
    { "PageMode", "UseThumbs", "PageMode", "UseThumbs" },
    { "PageMode", "UseLayers", "PageMode", "UseOC" },
    { "PageMode", "UseAttatchs", "PageMode", "UseAttachments" }, // so the standard spells it
    { "PageLayout", "OnePage", "PageLayout", "SinglePage" },
    { "PageLayout", "OneColumn", "PageLayout", "OneColumn" },
    { "PageLayout", "TwoPageL", "PageLayout", "TwoPageLeft" },
    { "PageLayout", "TwoColumnL", "PageLayout", "TwoColumnLeft" },
    { "PageLayout", "TwoPageR", "PageLayout", "TwoPageRight" },
    { "PageLayout", "TwoColumnR", "PageLayout", "TwoColumnRight" },
    { "TabDisplay", "DocTitle", "DisplayDocTitle", nullptr },
    { "HideToolbar", "true", "HideToolbar", nullptr },
    { "HideMenubar", "true", "HideMenubar", nullptr },
    { "HideWindowUI", "true", "HideWindowUI", nullptr },
};

const char switches[] = "ViewerPreferences";

pdf_obj *rootOf(fz_context *ctx, pdf_document *pdf)
{
    return pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
}

// The rows that hold for the document, as bits.
unsigned read(fz_context *ctx, fz_document *source)
{
    // The lookups below also run with a null list or root, which is how one loop serves both
    // formats.
    ofd_document *const package = ofd_document_from_fz_document(source);
    pdf_document *const pdf = pdf_document_from_fz_document(ctx, source);
    ofd_entry *const entry = package ? ofd_read_document_xml(ctx, package) : nullptr;
    ofd_xml *const list = entry ? fz_xml_find_down(entry->xml, "VPreferences") : nullptr;
    pdf_obj *const root = pdf ? rootOf(ctx, pdf) : nullptr;
    unsigned found = 0;
    for (size_t i = 0; i < std::size(preferences); ++i) {
        const auto &row = preferences[i];
        const char *text = kw_xml_get_text(fz_xml_find_down(list, row.element));
        pdf_obj *const value = pdf_dict_gets(
            ctx, row.name ? root : pdf_dict_gets(ctx, root, switches), row.key);
        // Text is compared without regard to case, names exactly. A PDF root with PageMode UseOC
        // meets row 3, counted from 0: that sets bit 3, and a package then gets PageMode
        // UseLayers.
        const bool holds = (text && !strcasecmp(text, row.text))
            || (row.name ? !strcmp(pdf_to_name(ctx, value), row.name) : pdf_to_bool(ctx, value));
        found |= unsigned(holds) << i;
    }
    ofd_drop_entry(ctx, entry);
    return found;
}

} // namespace

void kw_copy_view_preferences(fz_context *ctx, fz_document *source, pdf_document *to)
{
    const unsigned found = read(ctx, source);
    pdf_obj *const root = rootOf(ctx, to);
    for (size_t i = 0; i < std::size(preferences); ++i) {
        const auto &row = preferences[i];
        if (!(found >> i & 1))
            continue;
        if (row.name) {
            pdf_dict_puts_drop(ctx, root, row.key, pdf_new_name(ctx, row.name));
            continue;
        }
        // Made for the first switch that holds; later ones find it, and a document without
        // switches gets no such dictionary.
        if (!pdf_dict_gets(ctx, root, switches))
            pdf_dict_puts_drop(ctx, root, switches, pdf_new_dict(ctx, to, 4));
        pdf_dict_puts(ctx, pdf_dict_gets(ctx, root, switches), row.key, PDF_TRUE);
    }
}

void kw_copy_view_preferences(fz_context *ctx, fz_document *source, ofd_document *to)
{
    const unsigned found = read(ctx, source);
    // Nothing to say leaves the package as it is, without an empty VPreferences and not marked as
    // changed.
    if (!found)
        return;
    const ofd_document_part document(ctx, to);
    ofd_xml *const list = ofd_ensure_element(ctx, document.root(), "VPreferences");
    // Rows of the same element ask for different values, so for a source of one format no second
    // row overwrites the text of the first.
    for (size_t i = 0; i < std::size(preferences); ++i)
        if (found >> i & 1)
            ofd_set_child_text(ctx, list, preferences[i].element, preferences[i].text);
    document.changed();
}
