// What deleted pages and objects would leave behind: pictures that could still be taken out of the file, and
// links and entries that lead nowhere.
#ifndef ENGINE_OFD_WRITE_DELETED_PAGE_H
#define ENGINE_OFD_WRITE_DELETED_PAGE_H

#include "engine/ofd/package.h"

// Before the page is deleted: remembers what it uses.
void ofd_note_deleted_page(fz_context *ctx, ofd_document *doc, const fixpage *fix);
// The same for an object or annotation, for one that names this picture, and for all that a part shows. Null:
// none.
void ofd_note_deleted_element(ofd_document *doc, ofd_xml *element);
void ofd_note_deleted_medium(ofd_document *doc, const char *id);
// The same for a drawing that a resource file lists.
void ofd_note_deleted_unit(ofd_document *doc, const char *id, const std::string &file);
void ofd_note_deleted_content(fz_context *ctx, ofd_document *doc, const std::string &part);
// The same for all that the document lists, whoever used it: a part of it needs only what its pages show.
void ofd_note_all_resources(fz_context *ctx, ofd_document *doc);
// Outline entries that lead to the page go, with their records. So do its bookmarks, whose records stay.
void ofd_forget_places_on_page(fz_context *ctx, ofd_document *doc, int page_id);
// The small picture of the first page, which many files have.
void ofd_remove_cover(fz_context *ctx, ofd_document *doc);
// The file of something that is gone stays when anything else in the document names it, or another version
// may.
void ofd_delete_unless_used(fz_context *ctx, ofd_document *doc, const std::string &path);
// Before the package is written: deletes what they alone have used, and links to them. That takes a
// look at every part, so it is done once for all of them.
void ofd_delete_unused_parts(fz_context *ctx, ofd_document *doc);
// Afterwards: what pages may need again, when something is taken back, returns to the open document, which
// must not go on with what was written then.
void ofd_put_back_left_out(fz_context *ctx, ofd_document *doc);
// Whether the archive has more words in the part, of fonts that the package brings along.
bool ofd_loses_words(fz_context *ctx, ofd_document *doc, const ofd_entry &entry);
// Whether a text that was stored is gone, or shown in another font, so that its old font tells of it.
bool ofd_has_lost_words(fz_context *ctx, ofd_document *doc);
// What there may be uses in: all parts by the names that the document reads them by, also where they are
// stored encrypted, but for those that only other documents and versions of the package show.
std::vector<std::string> ofd_readable_parts(fz_context *ctx, ofd_document *doc);

#endif
