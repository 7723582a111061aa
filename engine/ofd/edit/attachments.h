// Files attached to a package: a list of them (Attachments.xml), and the files beside it.
#ifndef ENGINE_OFD_EDIT_ATTACHMENTS_H
#define ENGINE_OFD_EDIT_ATTACHMENTS_H

#include "engine/ofd/package.h"

// One attached file, of a PDF document, too.
struct kwpw_attachment {
    std::string name, format; // the file's name up to its first point, and what follows it
    std::string created, modified, usage;
    int size = 0; // kilobytes
    bool visible = true;
    fz_buffer *content = nullptr; // null when the document lost the file
};

// From the last part of a path. Takes the content over.
kwpw_attachment *ofd_new_attachment(fz_context *ctx, const char *path, fz_buffer *content);
void ofd_drop_attachment(fz_context *ctx, kwpw_attachment *attachment);
std::string ofd_attachment_file_name(const kwpw_attachment *attachment);

enum ofd_attachment_conflict { ATTACHMENT_KEEP_OLD = 0, ATTACHMENT_REPLACE = 1, ATTACHMENT_RENAME = 2 };

// Positions count from 0. Operations answer 0 or an error code, after which nothing has changed.
int ofd_count_attachments(fz_context *ctx, ofd_document *doc);
// By its ID, or by position when that is below 0. New; null when there is none.
kwpw_attachment *ofd_get_attachment(fz_context *ctx, ofd_document *doc, int position, int id);
int ofd_attachment_id(fz_context *ctx, ofd_document *doc, int position); // 0 when there is none
// With ATTACHMENT_RENAME the attachment gets the name it was added under.
int ofd_add_attachment(fz_context *ctx, ofd_document *doc, kwpw_attachment *attachment, int conflict);
int ofd_remove_attachment(fz_context *ctx, ofd_document *doc, int position);
int ofd_set_attachment_visible(
    fz_context *ctx, ofd_document *doc, const kwpw_attachment *attachment, bool visible);

#endif
