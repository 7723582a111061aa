#include "engine/ofd/write/package_writer.h"

#include "engine/fitz/identifiers.h"
#include "engine/fitz/util.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/write/annot_list.h"
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"

#include <cstring>
#include <ctime>

struct ofd_package_writer {
    ofd_zip_writer *zip = nullptr;
    ofd_resource_writer *resources = nullptr;
    ofd_document *document = nullptr;
    int pages = 0, parts = 0; // in the document, in the file
    kw_covered_text covered;
    // The page that is being written.
    fz_buffer *content = nullptr, *units = nullptr, *annots = nullptr;
    fz_device *device = nullptr, *annot_device = nullptr;
    size_t annot_start = 0, annot_content = 0; // of the one that is being written
    float width = 0, height = 0;
    int id = 0;
};

namespace {

const char declaration[] = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
const char emptyPage[] = "/Doc_0/Pages/Page_0/Content.xml", resourceFile[] = "/Doc_0/PublicRes.xml";

// A new document comes with a page, which the first written one replaces.
void removePages(fz_context *ctx, ofd_document *doc)
{
    const ofd_document_part document(ctx, doc);
    ofd_xml *pages = fz_xml_find_down(document.root(), "Pages");
    while (ofd_xml *page = fz_xml_down(pages))
        kw_xml_remove(ctx, page);
    document.changed();
}

void listPage(fz_context *ctx, ofd_package_writer *writer, const char *location)
{
    const ofd_document_part document(ctx, writer->document);
    ofd_xml *pages = fz_xml_find_down(document.root(), "Pages");
    const std::string id = std::to_string(writer->id);
    kw_xml_append_child(
        ctx, pages, "Page", kw_xml_new_attribute_list(ctx, 2, "ID", id.c_str(), "BaseLoc", location));
    if (writer->pages == 0) {
        ofd_xml *area = fz_xml_find_down(fz_xml_find_down(document.root(), "CommonData"), "PageArea");
        ofd_set_child_text(
            ctx, area, "PhysicalBox", ofd_box_text({ 0, 0, writer->width, writer->height }).c_str());
    }
}

void putDestination(fz_context *ctx, fz_buffer *out, const ofd_dest &dest)
{
    fz_append_string(ctx, out, "<ofd:Goto><ofd:Dest Type=\"");
    ofd_put_escaped(ctx, out, dest.type.c_str());
    fz_append_byte(ctx, out, '"');
    ofd_put_attribute(ctx, out, "PageID", dest.page_id);
    const struct {
        const char *name;
        float value;
    } places[] = { { "Left", dest.left }, { "Top", dest.top }, { "Right", dest.right },
        { "Bottom", dest.bottom } };
    for (const auto &place : places)
        if (place.value != 0 || place.name[0] == 'T')
            ofd_put_attribute(ctx, out, place.name, { place.value * OFD_MM });
    if (dest.zoom > 0.01f)
        ofd_put_attribute(ctx, out, "Zoom", { dest.zoom });
    fz_append_string(ctx, out, "></ofd:Dest>\n</ofd:Goto>\n");
}

// What stands in the document besides its pages and resources.
void writeOtherParts(fz_context *ctx, ofd_package_writer *writer)
{
    ofd_document *doc = writer->document;
    const std::vector<std::string> *names = nullptr;
    fz_buffer *bytes = nullptr;
    fz_var(names);
    fz_var(bytes);
    fz_try(ctx)
    {
        std::vector<std::string> *all = new std::vector<std::string>(ofd_archive_parts(ctx, doc));
        names = all;
        for (const ofd_entry *entry : doc->entries)
            if (entry->state == ENTRY_ADDED)
                all->push_back(entry->path);
        for (size_t i = 0; i < all->size(); ++i) {
            const char *name = (*all)[i].c_str();
            if (!strcmp(name, emptyPage) || !strcmp(name, resourceFile))
                continue;
            bytes = ofd_read_entry_buffer(ctx, doc, name);
            if (!bytes)
                ofd_throw(ctx, OFD_ERROR_RESOURCE, "cannot write %s", name);
            ofd_write_zip_entry(ctx, writer->zip, name, bytes);
            fz_drop_buffer(ctx, bytes);
            bytes = nullptr;
        }
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        delete names;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// The page's own resource file, which its content names before all else.
void writeUnits(fz_context *ctx, ofd_package_writer *writer, int part)
{
    static const char reference[] = "<ofd:PageRes>PageRes.xml</ofd:PageRes>\n", area[] = "<ofd:Area>";
    fz_buffer *content = writer->content, *file = fz_new_buffer(ctx, writer->units->len + 256);
    fz_try(ctx)
    {
        fz_append_printf(ctx, file,
            "%s<ofd:Res xmlns:ofd=\"" OFD_NAMESPACE "\" BaseLoc=\".\"><ofd:CompositeGraphicUnits>",
            declaration);
        fz_append_buffer(ctx, file, writer->units);
        fz_append_string(ctx, file, "</ofd:CompositeGraphicUnits>\n</ofd:Res>\n");
        char path[64];
        snprintf(path, sizeof path, "Doc_0/Pages/Page_%d/PageRes.xml", part);
        ofd_write_zip_entry(ctx, writer->zip, path, file);

        const size_t length = sizeof reference - 1;
        fz_append_string(ctx, content, reference); // makes room
        unsigned char *at = static_cast<unsigned char *>(
            memmem(content->data, content->len, area, sizeof area - 1));
        memmove(at + length, at, size_t(content->data + content->len - at) - length);
        memcpy(at, reference, length);
    }
    fz_always(ctx) fz_drop_buffer(ctx, file);
    fz_catch(ctx) fz_rethrow(ctx);
}

void writeAnnots(fz_context *ctx, ofd_package_writer *writer, int part)
{
    fz_buffer *file = fz_new_buffer(ctx, writer->annots->len + 256);
    fz_try(ctx)
    {
        fz_append_printf(ctx, file, "%s<ofd:PageAnnot xmlns:ofd=\"" OFD_NAMESPACE "\">", declaration);
        fz_append_buffer(ctx, file, writer->annots);
        fz_append_string(ctx, file, "</ofd:PageAnnot>\n");
        char path[64];
        snprintf(path, sizeof path, "/Doc_0/Pages/Page_%d/Annotation.xml", part);
        ofd_write_zip_entry(ctx, writer->zip, path, file);
        if (!ofd_list_annot_file(ctx, writer->document, writer->id, path))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "annotations cannot be listed");
    }
    fz_always(ctx) fz_drop_buffer(ctx, file);
    fz_catch(ctx) fz_rethrow(ctx);
}

// It draws on the backdrop of the page, which keeps it.
void dropAnnotDevice(fz_context *ctx, ofd_package_writer *writer)
{
    if (writer->annot_device)
        reinterpret_cast<ofd_page_device *>(writer->annot_device)->backdrop = nullptr;
    fz_drop_device(ctx, writer->annot_device);
    writer->annot_device = nullptr;
}

void writeResources(fz_context *ctx, ofd_package_writer *writer)
{
    ofd_write_fonts(ctx, writer->resources);
    fz_buffer *out = writer->content;
    fz_clear_buffer(ctx, out);
    fz_append_printf(ctx, out, "%s<ofd:Res xmlns:ofd=\"" OFD_NAMESPACE "\" BaseLoc=\"Res\">", declaration);
    ofd_put_resources(ctx, writer->resources, out);
    fz_append_string(ctx, out, "</ofd:Res>\n");
    ofd_write_zip_entry(ctx, writer->zip, resourceFile, out);
}

} // namespace

ofd_package_writer *ofd_new_package_writer(fz_context *ctx, fz_output *out, bool embed_installed)
{
    ofd_package_writer *writer = new ofd_package_writer;
    fz_try(ctx)
    {
        writer->zip = ofd_new_zip_writer(ctx, out);
        ofd_pack_zip_tighter(writer->zip);
        writer->content = fz_new_buffer(ctx, 1 << 16);
        writer->units = fz_new_buffer(ctx, 256);
        writer->annots = fz_new_buffer(ctx, 256);
        writer->document = ofd_new_document(ctx, nullptr);
        removePages(ctx, writer->document);
        ofd_resource_writer *resources = writer->resources = new ofd_resource_writer{};
        resources->zip = writer->zip;
        resources->folder = "Doc_0/Res/";
        resources->embed_installed = embed_installed;
        writer->document->max_unit_id = 1;
        resources->next_id = &writer->document->max_unit_id;
    }
    fz_catch(ctx)
    {
        ofd_drop_package_writer(ctx, writer);
        fz_rethrow(ctx);
    }
    return writer;
}

void ofd_drop_package_writer(fz_context *ctx, ofd_package_writer *writer)
{
    if (!writer)
        return;
    dropAnnotDevice(ctx, writer);
    fz_drop_device(ctx, writer->device);
    if (writer->resources)
        ofd_drop_resource_writer(ctx, writer->resources);
    fz_drop_buffer(ctx, writer->content);
    fz_drop_buffer(ctx, writer->units);
    fz_drop_buffer(ctx, writer->annots);
    if (writer->document)
        fz_drop_document(ctx, &writer->document->super);
    ofd_drop_zip_writer(ctx, writer->zip);
    delete writer;
}

void ofd_expect_lossy_pictures(ofd_package_writer *writer, bool expected)
{
    writer->resources->lossy_pixels = expected;
}

std::vector<ofd_tagged_object> &ofd_tagged_objects(ofd_package_writer *writer)
{
    return writer->resources->tagged;
}

std::vector<ofd_written_font *> &ofd_written_fonts(ofd_package_writer *writer)
{
    return writer->resources->fonts;
}

kw_covered_text &ofd_covered_text(ofd_package_writer *writer) { return writer->covered; }

int ofd_take_page_id(ofd_package_writer *writer) { return ofd_new_id(writer->resources); }

fz_device *ofd_begin_page(
    fz_context *ctx, ofd_package_writer *writer, float width, float height, int id, bool with_backdrop)
{
    dropAnnotDevice(ctx, writer);
    fz_drop_device(ctx, writer->device);
    writer->device = nullptr;
    writer->width = width;
    writer->height = height;
    writer->id = id;
    writer->resources->page = id;
    std::vector<ofd_tagged_object> &tagged = writer->resources->tagged; // it may have been begun before
    while (!tagged.empty() && tagged.back().page == id)
        tagged.pop_back();
    fz_buffer *out = writer->content;
    fz_clear_buffer(ctx, out);
    fz_clear_buffer(ctx, writer->units);
    fz_clear_buffer(ctx, writer->annots);
    fz_append_printf(
        ctx, out, "%s<ofd:Page xmlns:ofd=\"" OFD_NAMESPACE "\"><ofd:Area><ofd:PhysicalBox>0 0 ", declaration);
    ofd_put_numbers(ctx, out, { width, height }, 4);
    --out->len;
    fz_append_printf(ctx, out, "</ofd:PhysicalBox>\n</ofd:Area>\n<ofd:Content><ofd:Layer ID=\"%d\">",
        ofd_new_id(writer->resources));
    writer->device = ofd_new_page_device(
        ctx, writer->resources, out, writer->units, width, height, with_backdrop);
    return writer->device;
}

bool ofd_page_wants_backdrop(const ofd_package_writer *writer)
{
    return writer->device && reinterpret_cast<ofd_page_device *>(writer->device)->wants_backdrop;
}

void ofd_add_page_action(fz_context *ctx, ofd_package_writer *writer, const ofd_action &action)
{
    fz_buffer *out = writer->content;
    const fz_rect area = fz_transform_rect(action.area, fz_scale(OFD_MM, OFD_MM));
    const float width = area.x1 - area.x0, height = area.y1 - area.y0;
    if (!(width > 0) || !(height > 0))
        return;
    fz_append_string(ctx, out, "<ofd:PathObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_id(writer->resources));
    ofd_put_attribute(ctx, out, "Boundary", { area.x0, area.y0, width, height });
    fz_append_string(ctx, out, " Fill=\"false\" Stroke=\"false\"><ofd:Actions><ofd:Action Event=\"CLICK\">");
    if (action.kind == KWPW_ACTION_GOTO) {
        putDestination(ctx, out, action.dest);
    } else {
        fz_append_string(ctx, out, "<ofd:URI URI=\"");
        ofd_put_escaped(ctx, out, action.uri.c_str());
        fz_append_string(ctx, out, "\"></ofd:URI>\n");
    }
    fz_append_string(ctx, out, "</ofd:Action>\n</ofd:Actions>\n<ofd:AbbreviatedData>");
    ofd_put_rectangle(ctx, out, { 0, 0, width, height });
    fz_append_string(ctx, out, "</ofd:AbbreviatedData>\n</ofd:PathObject>\n");
}

fz_device *ofd_begin_annot(fz_context *ctx, ofd_package_writer *writer, const ofd_written_annot &annot)
{
    const char *type = "Stamp", *subtype = "Stamp";
    if (!ofd_annot_type_of_kind(annot.kind, &type, &subtype) && annot.kind == KWPW_ANNOT_OTHER_WATERMARK) {
        type = "Watermark";
        subtype = "None";
    }
    fz_buffer *out = writer->annots;
    writer->annot_start = out->len;
    char date[32];
    snprintf(
        date, sizeof date, "%s", ofd_format_time(annot.changed > 0 ? annot.changed : time(nullptr)).c_str());
    fz_append_printf(ctx, out, "<ofd:Annot ID=\"%d\" Type=\"%s\" Subtype=\"%s\" Creator=\"",
        ofd_new_id(writer->resources), type, subtype);
    ofd_put_escaped(ctx, out, annot.creator && *annot.creator ? annot.creator : "Admin");
    fz_append_printf(ctx, out, "\" LastModDate=\"%s\"%s%s ReadOnly=\"false\">", date,
        annot.print ? "" : " Print=\"false\"",
        annot.kind == KWPW_ANNOT_PAPER_MASK ? " Visible=\"false\"" : "");
    if (annot.remark && *annot.remark) {
        fz_append_string(ctx, out, "<ofd:Remark>");
        ofd_put_escaped(ctx, out, annot.remark);
        fz_append_string(ctx, out, "</ofd:Remark>\n");
    }
    fz_append_printf(ctx, out, "<ofd:Parameters><ofd:Parameter Name=\"BlendMode\">%s</ofd:Parameter>\n",
        annot.multiply ? "MULTIPLY" : "NORMAL");
    if (annot.seal_id) {
        fz_append_string(ctx, out, "<ofd:Parameter Name=\"name\">");
        ofd_put_escaped(ctx, out, annot.seal_name ? annot.seal_name : "");
        fz_append_string(ctx, out, "</ofd:Parameter>\n<ofd:Parameter Name=\"sealID\">");
        ofd_put_escaped(ctx, out, annot.seal_id);
        fz_append_string(ctx, out, "</ofd:Parameter>\n");
    }
    fz_append_string(ctx, out, "</ofd:Parameters>\n");
    const fz_rect &box = annot.box;
    fz_append_string(ctx, out, "<ofd:Appearance");
    ofd_put_attribute(ctx, out, "Boundary", { box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 });
    fz_append_byte(ctx, out, '>');
    writer->annot_content = out->len;
    writer->annot_device = ofd_new_page_device(
        ctx, writer->resources, out, writer->units, writer->width, writer->height, false);
    ofd_page_device *device = reinterpret_cast<ofd_page_device *>(writer->annot_device);
    device->origin = fz_make_point(box.x0, box.y0);
    device->backdrop = reinterpret_cast<ofd_page_device *>(writer->device)->backdrop;
    device->own_blend = annot.multiply ? FZ_BLEND_MULTIPLY : FZ_BLEND_NORMAL;
    return writer->annot_device;
}

void ofd_end_annot(fz_context *ctx, ofd_package_writer *writer)
{
    const ofd_page_device *device = reinterpret_cast<ofd_page_device *>(writer->annot_device);
    ofd_page_device *page = reinterpret_cast<ofd_page_device *>(writer->device);
    page->lost += device->lost;
    page->error = device->error ? device->error : page->error;
    page->wants_backdrop |= device->wants_backdrop;
    dropAnnotDevice(ctx, writer);
    if (writer->annots->len == writer->annot_content) // nothing to be seen
        writer->annots->len = writer->annot_start;
    else
        fz_append_string(ctx, writer->annots, "</ofd:Appearance>\n</ofd:Annot>\n");
}

int ofd_end_page(fz_context *ctx, ofd_package_writer *writer, int number)
{
    const ofd_page_device *device = reinterpret_cast<ofd_page_device *>(writer->device);
    const int lost = device->lost;
    if (device->error)
        fz_throw(ctx, device->error, "a page cannot be written");
    fz_drop_device(ctx, writer->device);
    writer->device = nullptr;
    fz_append_string(ctx, writer->content, "</ofd:Layer>\n</ofd:Content>\n</ofd:Page>\n");
    for (const fz_buffer *xml : { writer->content, writer->units, writer->annots })
        if (kw_is_xml_too_large(xml->data, xml->len))
            kw_refuse_large_page(ctx, number); // nobody could read it again
    const int part = writer->parts++;
    if (writer->units->len > 0)
        writeUnits(ctx, writer, part);
    if (writer->annots->len > 0)
        writeAnnots(ctx, writer, part);
    char path[64];
    snprintf(path, sizeof path, "Doc_0/Pages/Page_%d/Content.xml", part);
    ofd_write_zip_entry(ctx, writer->zip, path, writer->content);
    listPage(ctx, writer, path + 6);
    ++writer->pages;
    return lost;
}

int ofd_count_written_pages(const ofd_package_writer *writer) { return writer->pages; }

void ofd_leave_out_pages(fz_context *ctx, ofd_package_writer *writer, int count)
{
    const ofd_document_part document(ctx, writer->document);
    ofd_xml *pages = fz_xml_find_down(document.root(), "Pages"), *last = fz_xml_down(pages);
    for (; writer->pages > count; --writer->pages) {
        while (fz_xml_next(last))
            last = fz_xml_next(last);
        ofd_xml *before = fz_xml_prev(last);
        kw_xml_remove(ctx, last);
        last = before;
    }
}

ofd_document *ofd_written_document(ofd_package_writer *writer) { return writer->document; }

void ofd_close_package_writer(fz_context *ctx, ofd_package_writer *writer)
{
    if (writer->pages == 0)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "a package needs a page");
    writeResources(ctx, writer);
    ofd_update_max_unit_id(ctx, ofd_written_document(writer));
    writeOtherParts(ctx, writer);
    ofd_close_zip_writer(ctx, writer->zip, nullptr);
}
