// Document writers whose result lands in memory.
#ifndef ENGINE_FITZ_DOCUMENT_WRITER_H
#define ENGINE_FITZ_DOCUMENT_WRITER_H

#include "engine/fitz/mupdf.h"

// Format "ofd" or "pdf", with or without "." and in any case. The target is complete once the writer is
// closed.
fz_document_writer *fz_new_document_writer_to_buffer(
    fz_context *ctx, fz_buffer *target, const char *format, const char *options);

// Brought by the writer of new OFD packages; without it the format is unknown.
fz_document_writer *ofd_new_placeholder_writer(fz_context *ctx, fz_buffer *target, const char *options);

#endif
