#include "engine/pdf/make_ofd.h"

#include "engine/fitz/util.h"
#include "engine/ofd/read/actions.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/write/device.h"
#include "engine/pdf/links.h"

#include <algorithm>
#include <cmath>

namespace {

// One run of ofd_make_pages.
struct Making {
    ofd_package_writer *writer;
    fz_document *source;
    const std::vector<int> *pages;
    std::vector<int> ids; // of the new pages

    // The new page's ID, or 0 when the page is left out.
    int idOf(int number) const
    {
        const auto found = std::find(pages->begin(), pages->end(), number);
        return found == pages->end() ? 0 : ids[size_t(found - pages->begin())];
    }
};

void runPage(fz_context *ctx, const Making &making, fz_page *page, int id)
{
    const fz_rect bounds = fz_bound_page(ctx, page);
    const fz_matrix ctm = fz_concat(fz_translate(-bounds.x0, -bounds.y0), fz_scale(OFD_MM, OFD_MM));
    const float width = (bounds.x1 - bounds.x0) * OFD_MM, height = (bounds.y1 - bounds.y0) * OFD_MM;
    for (const bool backdrop : { false, true }) {
        fz_device *device = ofd_begin_page(ctx, making.writer, width, height, id, backdrop);
        fz_run_page(ctx, page, device, ctm, nullptr);
        fz_close_device(ctx, device);
        if (!ofd_page_wants_backdrop(making.writer))
            return;
    }
}

void addLinks(fz_context *ctx, const Making &making, fz_page *page)
{
    ofd_action *first = nullptr;
    fz_var(first);
    fz_try(ctx)
    {
        first = pdf_link_actions(ctx, making.source, page);
        for (ofd_action *action = first; action; action = action->next) {
            if (action->kind == ACTION_GOTO)
                action->dest.page_id = making.idOf(action->dest.page_id);
            if (action->kind == ACTION_URI || action->dest.page_id)
                ofd_add_page_action(ctx, making.writer, *action);
        }
    }
    fz_always(ctx) ofd_drop_actions(ctx, first);
    fz_catch(ctx)
    {
        if (fz_caught(ctx) == FZ_ERROR_MEMORY)
            fz_rethrow(ctx);
        fz_warn(ctx, "the links of a page were left out: %s", fz_caught_message(ctx));
    }
}

// ---- outline ----

ofd_xml *addAction(fz_context *ctx, ofd_xml *element)
{
    ofd_xml *actions = fz_xml_append_child(ctx, element, "Actions", nullptr);
    return fz_xml_append_child(ctx, actions, "Action", fz_xml_new_attribute(ctx, "Event", "CLICK"));
}

// Entries that lead nowhere and hold none that does are left out again.
void addEntries(fz_context *ctx, const Making &making, ofd_xml *parent, const fz_outline *entry, int depth)
{
    for (; entry && depth < 64; entry = entry->next) {
        const int number = fz_page_number_from_location(ctx, making.source, entry->page) + 1;
        const int id = number > 0 ? making.idOf(number) : 0;
        ofd_xml *element = fz_xml_append_child(ctx, parent, "OutlineElem",
            fz_xml_new_attribute_list(ctx, 2, "Title", entry->title ? entry->title : "", "Expanded",
                entry->is_open ? "true" : "false"));
        const auto millimetres = [](float points) {
            return ofd_numbers_text(
                { std::isfinite(points) ? std::round(points * OFD_MM * 1000) / 1000 : 0 });
        };
        if (id) {
            ofd_xml *go = fz_xml_append_child(ctx, addAction(ctx, element), "Goto", nullptr);
            fz_xml_append_child(ctx, go, "Dest",
                fz_xml_new_attribute_list(ctx, 5, "Type", "XYZ", "PageID", std::to_string(id).c_str(), "Left",
                    millimetres(entry->x).c_str(), "Top", millimetres(entry->y).c_str(), "Zoom", "0"));
        } else if (number < 1 && entry->uri && fz_is_external_link(ctx, entry->uri)) {
            fz_xml_append_child(
                ctx, addAction(ctx, element), "URI", fz_xml_new_attribute(ctx, "URI", entry->uri));
        }
        const bool leads = fz_xml_down(element);
        addEntries(ctx, making, element, entry->down, depth + 1);
        if (!leads && !fz_xml_down(element))
            fz_xml_remove(ctx, element);
    }
}

// A document is worth more than its outline: without one the pages are still there.
void addOutline(fz_context *ctx, const Making &making)
{
    fz_outline *outline = nullptr;
    fz_var(outline);
    fz_try(ctx)
    {
        outline = fz_load_outline(ctx, making.source);
        if (outline) {
            const ofd_document_part document(ctx, ofd_written_document(making.writer));
            ofd_xml *outlines = ofd_ensure_element(ctx, document.root(), "Outlines");
            addEntries(ctx, making, outlines, outline, 0);
            if (!fz_xml_down(outlines))
                fz_xml_remove(ctx, outlines);
        }
    }
    fz_always(ctx) fz_drop_outline(ctx, outline);
    fz_catch(ctx) fz_warn(ctx, "the outline was left out: %s", fz_caught_message(ctx));
}

} // namespace

int ofd_make_pages(
    fz_context *ctx, ofd_package_writer *writer, fz_document *source, const std::vector<int> &pages)
{
    Making *making = new Making{ writer, source, &pages, {} };
    int lost = 0;
    fz_var(lost);
    fz_try(ctx)
    {
        for (size_t i = 0; i < pages.size(); ++i)
            making->ids.push_back(ofd_take_page_id(writer));
        for (size_t i = 0; i < pages.size(); ++i) {
            fz_page *page = fz_load_page(ctx, source, pages[i] - 1);
            fz_try(ctx)
            {
                runPage(ctx, *making, page, making->ids[i]);
                addLinks(ctx, *making, page);
                const int missing = ofd_end_page(ctx, writer);
                if (missing)
                    fz_warn(ctx, "page %d lacks %d objects", pages[i], missing);
                lost += missing;
            }
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        addOutline(ctx, *making);
    }
    fz_always(ctx) delete making;
    fz_catch(ctx) fz_rethrow(ctx);
    return lost;
}

void ofd_copy_information(fz_context *ctx, ofd_package_writer *writer, fz_document *source)
{
    static const struct {
        const char *from, *to;
    } texts[] = { { FZ_META_INFO_TITLE, "Title" }, { FZ_META_INFO_AUTHOR, "Author" },
        { FZ_META_INFO_SUBJECT, "Subject" }, { FZ_META_INFO_KEYWORDS, "Keywords" } };
    for (const auto &text : texts) {
        char value[4096] = "";
        if (fz_lookup_metadata(ctx, source, text.from, value, sizeof value) > 1 && *value)
            ofd_set_doc_info(ctx, ofd_written_document(writer), text.to, value);
    }
}
