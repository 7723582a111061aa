// Files attached to a package: a list of them (Attachments.xml), and the files beside it.
#ifndef ENGINE_OFD_EDIT_ATTACHMENTS_H
#define ENGINE_OFD_EDIT_ATTACHMENTS_H

#include "engine/ofd/package.h"
#include "engine/records/attachment.h"

// Positions count from 0. Operations answer 0 or an error code, after which nothing has changed.
int ofd_count_attachments(fz_context *ctx, ofd_document *doc);
// By its ID, or by position when that is below 0. New; null when there is none.
kwpw_attachment *ofd_get_attachment(fz_context *ctx, ofd_document *doc, int position, int id);
// Leaves the text as it is when there is none.
void ofd_attachment_id(fz_context *ctx, ofd_document *doc, int position, char *id, size_t size);
// With ATTACHMENT_RENAME the attachment gets the name it was added under.
int ofd_add_attachment(fz_context *ctx, ofd_document *doc, kwpw_attachment *attachment, int conflict);
int ofd_remove_attachment(fz_context *ctx, ofd_document *doc, int position);
int ofd_set_attachment_visible(
    fz_context *ctx, ofd_document *doc, const kwpw_attachment *attachment, bool visible);

#endif
