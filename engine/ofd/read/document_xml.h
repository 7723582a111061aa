// Document.xml: common data, the list of pages and the places of the body's other parts.
#ifndef ENGINE_OFD_READ_DOCUMENT_XML_H
#define ENGINE_OFD_READ_DOCUMENT_XML_H

#include "engine/ofd/package.h"

enum { OFD_MOST_RES_FILES = 500 }; // of one kind; each is searched for every resource

void ofd_parse_document_xml(fz_context *ctx, ofd_document *doc, ofd_xml *root, pagewell *body);

// The active body's Document.xml, kept in the cache; the caller drops the entry. Null when missing.
ofd_entry *ofd_read_document_xml(fz_context *ctx, ofd_document *doc);
// The same for the time of one operation.
struct ofd_document_part {
    ofd_document_part(fz_context *ctx, ofd_document *doc);
    ~ofd_document_part();
    ofd_document_part(const ofd_document_part &) = delete;
    ofd_document_part &operator=(const ofd_document_part &) = delete;
    ofd_xml *root() const; // null when missing
    void changed() const;

private:
    fz_context *ctx;
    ofd_entry *entry;
};

// Below Pages: those elements that are pages, as the descriptors count them.
std::vector<ofd_xml *> ofd_page_elements(ofd_xml *pages);

// A new object ID. The resource files are looked through for higher ones before the first is given.
int ofd_take_unit_id(fz_context *ctx, ofd_document *doc);
// The same for all parts, before many new IDs are given: some programs state a MaxUnitID that is too low.
void ofd_check_unit_ids(fz_context *ctx, ofd_document *doc);
int ofd_update_max_unit_id(fz_context *ctx, ofd_document *doc); // writes MaxUnitID back into Document.xml
int ofd_max_res_id(fz_context *ctx, ofd_document *doc, const char *path);

int ofd_get_background_templates(fz_context *ctx, ofd_document *doc, int **ids); // a new array (fz_malloc)
int ofd_get_foreground_templates(fz_context *ctx, ofd_document *doc, int **ids);
int ofd_set_template_hidden(ofd_document *doc, int id, int hidden);
// What the user hides of `doc`, `copy` hides, too: it was made of the same bytes.
void ofd_hide_same_layers(const ofd_document *doc, ofd_document *copy);
// The place of a template page's content, or "" for an unknown ID.
std::string ofd_template_path(fz_context *ctx, ofd_document *doc, const char *id);
// The content that a page's Template element shows, kept in the cache for the other pages that show it. Null
// when it is hidden or not listed; raises when it cannot be read. The caller drops the entry.
ofd_entry *ofd_read_template(fz_context *ctx, ofd_document *doc, ofd_xml *reference);
// Names a further resource file, which lies in the body's folder, as "PublicRes" or "DocumentRes".
int ofd_add_res_file(fz_context *ctx, ofd_document *doc, const char *kind, const std::string &path);
// Lists a template page in Document.xml under an ID from ofd_take_unit_id; z_order may be null. 0 or an error
// code.
int ofd_document_add_template_node(
    fz_context *ctx, ofd_document *doc, ofd_xml *root, int id, const char *location, const char *z_order);

#endif
