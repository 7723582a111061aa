// Which kind of document a file is, and who opens it. The table of kinds stands in handlers.cpp.
#ifndef ENGINE_TABLE_HANDLERS_H
#define ENGINE_TABLE_HANDLERS_H

#include "engine/fitz/mupdf.h"

// As the table's document_get_type answers it; an OFD package says itself which of its kinds it is.
enum kw_document_type {
    TYPE_UNKNOWN = 0,
    TYPE_OFD = 1,
    TYPE_OFD_TEMPLATE = 3, // with form fields to fill in
    TYPE_OFD_A = 4,
    TYPE_PDF = 5,
    TYPE_IMAGE = 7,
    TYPE_OTHER = 8
};

// Opens the file by its content, and by its name where the content tells nothing. Raises when nobody can.
fz_document *kw_open_document(fz_context *ctx, const char *path, kw_document_type *type);
// The same from bytes. `progressive`: the end of the stream may still be on its way.
fz_document *kw_open_stream(
    fz_context *ctx, fz_stream *stream, const char *name, bool progressive, kw_document_type *type);

#endif
