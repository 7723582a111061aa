// Which kind of document a file is, and who opens it. The table of kinds stands in handlers.cpp.
#ifndef ENGINE_TABLE_HANDLERS_H
#define ENGINE_TABLE_HANDLERS_H

#include "engine/fitz/mupdf.h"
#include "engine/table/kwpw_ops.h"

// Opens the file by its content, and by its name where the content tells nothing. Raises when nobody can.
fz_document *kw_open_document(fz_context *ctx, const char *path, kwpw_document_type *type);
// The same from bytes. `progressive`: the end of the stream may still be on its way.
fz_document *kw_open_stream(
    fz_context *ctx, fz_stream *stream, const char *name, bool progressive, kwpw_document_type *type);

#endif
