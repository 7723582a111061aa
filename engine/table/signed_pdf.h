// What signing and its withdrawal do to the handle of a PDF document.
#ifndef ENGINE_TABLE_SIGNED_PDF_H
#define ENGINE_TABLE_SIGNED_PDF_H

#include "engine/ofd/sign/sign.h"
#include "engine/table/handles.h"

// Puts another state of the same document under the handle, opened with its password: callers' pages stay
// valid. Takes the file over. 0, or an error code when it cannot be read: then nothing changes.
int kwpw_put_pdf(kwpw_document *doc, fz_stream *file);
// Signs, and puts the signed file under the handle: objects keep their numbers, so pages, outline entries and
// signatures that callers hold stay valid. Saving then writes these very bytes.
int kwpw_sign_pdf(kwpw_document *doc, ofd_provider *provider, const ofd_sign_request &request);
// The provider cancels the seal first; when it refuses, nothing changes.
int kwpw_cancel_pdf_signature(kwpw_document *doc, ofd_provider *provider, ofd_signature *signature);

#endif
