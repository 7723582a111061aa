#include "engine/ofd/write/page_area.h"

#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/write/page_ids.h"

#include <cstdio>

ofd_xml *ofd_ensure_page_area(fz_context *ctx, ofd_xml *page, const ofd_box &physical)
{
    ofd_xml *area = ofd_ensure_element(ctx, page, "Area");
    if (!fz_xml_find_down(area, "PhysicalBox"))
        ofd_set_child_text(ctx, area, "PhysicalBox", ofd_box_text(physical).c_str());
    return area;
}

int ofd_write_page_area(fz_context *ctx, ofd_document *doc, int kind, int number, const ofd_box &box)
{
    if (!doc || !doc->active || kind < BOX_PHYSICAL || kind > BOX_CONTENT)
        return OFD_ERROR_ARGUMENT;
    fixpage *fix = number > 0 ? ofd_find_page(doc, number) : nullptr;
    if (number > 0 && !fix)
        return OFD_ERROR_ARGUMENT;
    ofd_box previous;
    ofd_get_page_box(ctx, doc, BOX_PHYSICAL, number, &previous);

    ofd_entry *entry = fix ? ofd_change_page_content(ctx, doc, fix)
                           : ofd_read_entry_push(ctx, doc, nullptr, doc->active->doc_root.c_str());
    int code = entry && entry->xml ? 0 : int(OFD_ERROR_NO_PART);
    if (!code) {
        ofd_xml *area = fix
            ? ofd_ensure_page_area(ctx, entry->xml, previous)
            : ofd_ensure_element(ctx, ofd_ensure_element(ctx, entry->xml, "CommonData"), "PageArea");
        bool written = kind != BOX_PHYSICAL || fz_xml_find_down(area, "BleedBox")
            || ofd_set_child_text(ctx, area, "BleedBox", ofd_box_text(previous).c_str());
        written = written && ofd_set_child_text(ctx, area, ofd_box_names[kind], ofd_box_text(box).c_str());
        code = written ? 0 : int(OFD_ERROR_NO_NODE);
        ofd_set_entry_state(entry, ENTRY_CHANGED);
        if (!fix)
            ofd_read_boxes(area, doc->active->boxes);
    }
    ofd_drop_entry(ctx, entry);
    if (fix && !code)
        ofd_refresh_page(ctx, doc, fix);
    for (fixpage *page : doc->pages) // pages without boxes of their own follow the document's
        if (!fix && !code && page->completed)
            ofd_refresh_page(ctx, doc, page);
    return code;
}

int ofd_set_page_rotation(fz_context *ctx, ofd_document *doc, int number, float degrees)
{
    fixpage *fix = ofd_find_page(doc, number);
    if (!fix)
        return 0;
    ofd_entry *entry = ofd_change_page_content(ctx, doc, fix);
    int code = OFD_ERROR_NO_NODE;
    if (entry && entry->xml) {
        char text[32];
        snprintf(text, sizeof text, "%f", double(degrees));
        ofd_box physical;
        ofd_get_page_box(ctx, doc, BOX_PHYSICAL, number, &physical);
        if (ofd_set_child_text(ctx, ofd_ensure_page_area(ctx, entry->xml, physical), "Rotate", text)) {
            ofd_set_entry_state(entry, ENTRY_CHANGED);
            code = 0;
        }
    }
    ofd_drop_entry(ctx, entry);
    if (!code)
        ofd_refresh_page(ctx, doc, fix);
    return code;
}
