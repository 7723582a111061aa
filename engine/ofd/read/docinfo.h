// What a document says of itself: its DocInfo in OFD.xml, its permissions and viewer preferences in
// Document.xml. Setters answer 0 or an error code and mark the part changed. None of these raises.
#ifndef ENGINE_OFD_READ_DOCINFO_H
#define ENGINE_OFD_READ_DOCINFO_H

#include "engine/ofd/package.h"

// OFD.xml with the DocInfo element of the active body, for the time of one operation.
struct ofd_docinfo {
    ofd_docinfo(fz_context *ctx, ofd_document *doc);
    ~ofd_docinfo();
    ofd_docinfo(const ofd_docinfo &) = delete;
    ofd_docinfo &operator=(const ofd_docinfo &) = delete;
    ofd_xml *create(); // DocInfo, made when missing
    void changed() const;

    fz_context *ctx;
    ofd_entry *entry;
    ofd_xml *body, *info; // null when missing
};

// "Title", "Author", ...; "Keywords" are joined with ",". False when the document says nothing.
bool ofd_get_doc_info(fz_context *ctx, ofd_document *doc, const char *name, std::string *value);
int ofd_set_doc_info(fz_context *ctx, ofd_document *doc, const char *name, const char *value);
// To be called before saving: a package that was changed says when, unless that would break a signature.
void ofd_renew_mod_date(fz_context *ctx, ofd_document *doc);

struct ofd_permissions {
    bool edit = true, annot = true, export_ = true, signature = true, watermark = true, print_screen = true;
    bool printable = true;
    int copies = -1;                  // no limit
    std::string start_date, end_date; // empty: unlimited
};
ofd_permissions ofd_get_permissions(fz_context *ctx, ofd_document *doc);
// name is the element's: "Edit", "Annot", "Export", "Signature", "Watermark", "PrintScreen" or "Print", which
// alone counts copies.
int ofd_set_permission(fz_context *ctx, ofd_document *doc, const char *name, bool allowed, int copies = 0);
// attribute is "StartDate" or "EndDate". An empty date removes the whole period.
int ofd_set_valid_period(fz_context *ctx, ofd_document *doc, const char *attribute, const char *date);

// Numbers as the table lists them.
struct ofd_vpreferences {
    int page_mode = 0, page_layout = 1, tab_display = 0;
    int hide_toolbar = 0, hide_menubar = 0, hide_window_ui = 0;
    int zoom_mode = 0;
    float zoom = 0;
};
ofd_vpreferences ofd_get_vpreferences(fz_context *ctx, ofd_document *doc);

#endif
