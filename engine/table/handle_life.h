// The life of a document handle, shared by the operations that open, replace or make documents.
#ifndef ENGINE_TABLE_HANDLE_LIFE_H
#define ENGINE_TABLE_HANDLE_LIFE_H

#include "engine/table/handles.h"

// A handle with a context and no document; null without memory. kwpw_close_document frees it.
kwpw_document *kwpw_new_handle();
// Gives the handle a document in place of the one it has, with its pages; takes over the reference.
void kwpw_set_document(kwpw_document *doc, fz_document *opened, kwpw_document_type type);
void kwpw_drop_stream(kwpw_document *doc); // what was downloaded
// Frees the pages that callers still hold, before what they stand for goes away.
void kwpw_drop_pages(kwpw_document *doc);
// Makes the chosen body and version of a package active.
kwpw_result kwpw_activate_body(kwpw_document *doc);
// Reads docIndex and docVersion from the query of a name and cuts it off; a file that has that very name
// keeps it.
void kwpw_read_query(kwpw_document *doc, std::string *name);
void kwpw_drop_recording(kwpw_page *page);
// Every page is recorded anew before it is drawn again.
void kwpw_forget_drawings(kwpw_document *doc);

// What a window has found of its seals goes over to the copy that stands in for it; it may be the same.
void kwpw_take_verdicts(kwpw_document *doc, kwpw_document *copy);
// Before pages are drawn for others, where nobody has seen to that.
void kwpw_judge_seals_for_others(kwpw_document *doc);

// The page (from 1) as it is now, with a reference. Raises when there is none.
fz_page *kwpw_load_fz_page(fz_context *ctx, kwpw_document *doc, int page);
// mm to px of the handle, and back.
inline float kwpw_px(const kwpw_document *doc, float mm) { return mm * doc->dpi / 25.4f; }
inline float kwpw_mm(const kwpw_document *doc, float px) { return px * 25.4f / doc->dpi; }
ofd_page *kwpw_annot_page(kwpw_page *page);    // that has the annotations; null when they cannot be edited
kwpw_page *kwpw_page_of(ofd_annot *annot);     // one of the handles of its page, or null
void kwpw_show_anew(const kwpw_page *changed); // by all handles of the page
// From px of a page as it is shown to millimetres of the page itself.
fz_matrix kwpw_px_to_page(const ofd_page *page);
// A new text for the caller; null for an empty one.
char *kwpw_new_text(const std::string &text);
// Hands out what `make` writes of a package; `missing` is the answer when that is nothing.
kwpw_result kwpw_export_text(kwpw_document *doc, const char *operation,
    fz_buffer *(*make)(fz_context *ctx, ofd_document *doc), int missing, char **text, int *length);

#endif
