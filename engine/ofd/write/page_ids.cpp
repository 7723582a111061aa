#include "engine/ofd/write/page_ids.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/write/annot_list.h"

void ofd_part_page_ids(fz_context *ctx, ofd_document *doc)
{
    const ofd_document_part document(ctx, doc);
    const std::vector<ofd_xml *> elements = ofd_page_elements(fz_xml_find_down(document.root(), "Pages"));
    const std::string annotations = ofd_get_annotations_path(ctx, doc);
    // Where the document could not be read to the end, it lists other pages.
    if (elements.size() != doc->pages.size()
        || ofd_is_sealed(ctx, doc, { doc->active->doc_root, annotations }))
        return;
    ofd_check_unit_ids(ctx, doc);
    for (fixpage *fix : doc->pages) {
        if (ofd_page_number_from_id(doc, fix->id) == fix->number)
            continue;
        const std::string annots = ofd_page_get_annot_path(ctx, doc, fix);
        fix->id = ofd_take_unit_id(ctx, doc);
        kw_xml_set_attribute(ctx, elements[size_t(fix->number) - 1], "ID", std::to_string(fix->id).c_str());
        if (!annots.empty())
            ofd_list_annot_file(ctx, doc, fix->id, annots);
    }
    document.changed();
    ofd_update_max_unit_id(ctx, doc);
}
