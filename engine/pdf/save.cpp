#include "engine/pdf/save.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/replace_file.h"

namespace {

void copyOriginal(fz_context *ctx, pdf_document *pdf, fz_output *out)
{
    unsigned char block[1 << 14];
    fz_seek(ctx, pdf->file, 0, SEEK_SET);
    while (const size_t length = fz_read(ctx, pdf->file, block, sizeof block))
        fz_write_data(ctx, out, block, length);
}

void write(fz_context *ctx, fz_output *out, void *user)
{
    auto pdf = static_cast<pdf_document *>(user);
    pdf_write_options options = pdf_default_write_options;
    if (pdf->file && !pdf_has_unsaved_changes(ctx, pdf))
        return copyOriginal(ctx, pdf, out);
    if (pdf->file && pdf_count_signatures(ctx, pdf) > 0) {
        if (!pdf_can_be_saved_incrementally(ctx, pdf))
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the signed document is damaged: saving would break its signatures");
        copyOriginal(ctx, pdf, out);
        options.do_incremental = options.do_snapshot = 1;
    } else {
        // Objects keep their numbers, for the document goes on being used.
        options.do_garbage = 1;
        options.do_compress = options.do_compress_images = options.do_compress_fonts = 1;
    }
    pdf_write_document(ctx, pdf, out, &options);
}

} // namespace

void pdf_replace_file(fz_context *ctx, pdf_document *pdf, const char *path)
{
    kw_replace_file(ctx, path, write, pdf);
}

fz_buffer *pdf_write_to_buffer(fz_context *ctx, pdf_document *pdf) { return kw_written_bytes(ctx, write, pdf); }
