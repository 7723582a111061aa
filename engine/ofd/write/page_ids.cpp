#include "engine/ofd/write/page_ids.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/write/annot_list.h"

// The next element that is a page, as the descriptors count them.
static ofd_xml *pageFrom(ofd_xml *node)
{
    while (node && !(fz_xml_att(node, "ID") && fz_xml_att(node, "BaseLoc")))
        node = fz_xml_find_next(node, "Page");
    return node;
}

void ofd_part_page_ids(fz_context *ctx, ofd_document *doc)
{
    const ofd_document_part document(ctx, doc);
    ofd_xml *node = pageFrom(fz_xml_find_down(fz_xml_find_down(document.root(), "Pages"), "Page"));
    if (!node || ofd_is_sealed(ctx, doc, { doc->active->doc_root, ofd_get_annotations_path(ctx, doc) }))
        return;
    ofd_check_unit_ids(ctx, doc);
    for (size_t i = 0; i < doc->pages.size() && node; ++i, node = pageFrom(fz_xml_find_next(node, "Page"))) {
        fixpage *fix = doc->pages[i];
        if (ofd_page_number_from_id(doc, fix->id) == fix->number)
            continue;
        const std::string annots = ofd_page_get_annot_path(ctx, doc, fix);
        fix->id = ofd_take_unit_id(ctx, doc);
        kw_xml_set_attribute(ctx, node, "ID", std::to_string(fix->id).c_str());
        if (!annots.empty())
            ofd_list_annot_file(ctx, doc, fix->id, annots);
    }
    document.changed();
    ofd_update_max_unit_id(ctx, doc);
}
