// Annotations.xml: which page has which annotation file.
#ifndef ENGINE_OFD_WRITE_ANNOT_LIST_H
#define ENGINE_OFD_WRITE_ANNOT_LIST_H

#include "engine/ofd/package.h"

// Names the file as that of the page. The list is made when the document has none; false without memory.
bool ofd_list_annot_file(fz_context *ctx, ofd_document *doc, int page_id, const std::string &path);
// Takes a deleted page out of the list, and removes its file unless another page has the same.
void ofd_unlist_annot_file(fz_context *ctx, ofd_document *doc, const fixpage *fix);

#endif
