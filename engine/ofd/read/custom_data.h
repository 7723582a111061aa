// Free name and value pairs in the DocInfo of the active body, and the index of objects that custom tags
// refer to. Answers are 0 or an error code; none of these raises.
#ifndef ENGINE_OFD_READ_CUSTOM_DATA_H
#define ENGINE_OFD_READ_CUSTOM_DATA_H

#include "engine/ofd/package.h"

int ofd_count_custom_data(fz_context *ctx, ofd_document *doc);
bool ofd_get_custom_data(fz_context *ctx, ofd_document *doc, const char *name, std::string *value);
bool ofd_get_custom_data_at(
    fz_context *ctx, ofd_document *doc, int index, std::string *name, std::string *value);
// The name of a DocInfo field sets that field; 2 when it has the value already.
int ofd_set_custom_data(fz_context *ctx, ofd_document *doc, const char *name, const char *value);
int ofd_remove_custom_data(fz_context *ctx, ofd_document *doc, const char *name); // 2 when there is none
int ofd_remove_custom_data_at(fz_context *ctx, ofd_document *doc, int index);
fz_buffer *ofd_export_custom_data(fz_context *ctx, ofd_document *doc); // null when there is none
int ofd_import_custom_data(fz_context *ctx, ofd_document *doc, const char *xml, int length);

// ---- custom tags ----

std::vector<std::string> ofd_customtag_files(fz_context *ctx, ofd_document *doc);
// The tag file that new tags go to, made when the document has none. The caller drops the entry.
ofd_entry *ofd_ensure_customtag_file(fz_context *ctx, ofd_document *doc);
std::string ofd_object_key(int page_id, int object_id);
// Fills tag_index: which tag refers to an object of a page.
int ofd_customtag_hash(fz_context *ctx, ofd_document *doc);

#endif
