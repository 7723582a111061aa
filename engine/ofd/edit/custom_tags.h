// Custom tags: named pieces of a document (its title, its date and so on) that refer to objects on its pages.
// They are entries of read/outline.h; an entry that refers to objects has no entries below it.
#ifndef ENGINE_OFD_EDIT_CUSTOM_TAGS_H
#define ENGINE_OFD_EDIT_CUSTOM_TAGS_H

#include "engine/ofd/edit/outline_edit.h"
#include "engine/ofd/write/resource_writer.h"

// An object that a tag refers to. Lengths are millimetres of the page as shown.
struct kwpw_highlight {
    int page, object_id, page_id;
    float x, y, width, height;
    kwpw_highlight *next;
};

// The active body's tags, of all its tag files in turn; read when first asked for.
kwpw_outline **ofd_load_customtags(fz_context *ctx, ofd_document *doc);
kwpw_outline *ofd_find_customtag(
    kwpw_outline *first, const char *name); // the first of that name, at any depth

// These answer 0 or an error code, after which nothing has changed.
int ofd_new_customtag(fz_context *ctx, ofd_document *doc, const char *name, kwpw_outline *item,
    ofd_outline_place place, kwpw_outline **out);
int ofd_del_customtag(fz_context *ctx, ofd_document *doc, kwpw_outline *item);
void ofd_remove_idle_customtags(fz_context *ctx, ofd_document *doc); // those that refer to nothing
// Adds a reference, or puts it in place of those that are there.
int ofd_set_customtag_ref(
    fz_context *ctx, ofd_document *doc, kwpw_outline *item, int page_id, int object_id, bool add);
// What tags refer to as the first object is now the others, on the same page. 0 stands for all of the page.
void ofd_hand_on_customtags(
    fz_context *ctx, ofd_document *doc, int page_id, int object_id, const int *heirs, int count);
int ofd_import_customtag_xml(fz_context *ctx, ofd_document *doc, const char *xml, size_t length);

// Adds the tags below that root, which belongs to another tree, behind the document's own.
void ofd_append_customtags(fz_context *ctx, ofd_document *doc, ofd_xml *root);
// The same with those of another package that refer to what became these objects.
void ofd_copy_customtags(
    fz_context *ctx, ofd_document *doc, ofd_document *source, const std::vector<ofd_tagged_object> &objects);

// The texts that the tag refers to, joined.
std::string ofd_get_customtag_text(fz_context *ctx, ofd_document *doc, const kwpw_outline *item);
// One record for each object that is there, made with malloc; null for none.
kwpw_highlight *ofd_get_customtag_pos(fz_context *ctx, ofd_document *doc, const kwpw_outline *item);
// The first tag file with texts in place of its references; null without one.
fz_buffer *ofd_export_customtag(fz_context *ctx, ofd_document *doc);

#endif
