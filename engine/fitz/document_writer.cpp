/*
 * Picks a writer by the name of the format, after dropping one leading dot; a missing, empty or
 * unknown name raises an error.
 */
#include "engine/fitz/document_writer.h"

#include "engine/fitz/errors.h"

#include <strings.h>

fz_document_writer *fz_new_document_writer_to_buffer(
    fz_context *ctx, fz_buffer *target, const char *format, const char *options)
{
    if (!format || !*format)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot detect document format");
    format += *format == '.';
    if (strcasecmp(format, "ofd") == 0)
        return ofd_new_placeholder_writer(ctx, target, options);
    if (strcasecmp(format, "pdf") != 0)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "unknown output document format: %s", format);
    return fz_new_pdf_writer_with_output(ctx, fz_new_output_with_buffer(ctx, target), options);
}

// Being weak, this gives way at link time to an ordinary definition of the same function, if the
// program has one.
__attribute__((weak)) fz_document_writer *ofd_new_placeholder_writer(
    fz_context *ctx, fz_buffer *, const char *)
{
    ofd_throw(ctx, OFD_ERROR_GENERIC, "unknown output document format: ofd");
}
