// Writing a changed PDF document, as an incremental update or anew. The document in memory stays as it is and
// may be changed and written again.
#ifndef ENGINE_PDF_SAVE_H
#define ENGINE_PDF_SAVE_H

#include "engine/fitz/mupdf.h"

bool kw_pdf_is_signed(fz_context *ctx, pdf_document *pdf);

// For what is taken out of the document and must not stay in its file. False: signatures need the old bytes
// up to the end of the last one, and only what came behind that goes.
bool kw_pdf_delete_for_good(fz_context *ctx, pdf_document *pdf);
// The same for a page. Signatures of a state that had it are broken, and need no old bytes any more.
bool kw_pdf_delete_page_for_good(fz_context *ctx, pdf_document *pdf, pdf_obj *page);

// Over the file or into a new one. Changes stand behind the old bytes, which is quick and leaves what was
// signed readable. After something was deleted for good, or words of the file were replaced (replaced.h),
// only what is still used is written.
void kw_pdf_replace_file(fz_context *ctx, pdf_document *pdf, const char *path);
fz_buffer *kw_pdf_write_to_buffer(fz_context *ctx, pdf_document *pdf);
fz_stream *kw_pdf_write_to_stream(fz_context *ctx, pdf_document *pdf); // for files of any size
// Object by object, also where nothing was changed: a damaged file becomes a sound one. Signatures break.
fz_stream *kw_pdf_write_anew_to_stream(fz_context *ctx, pdf_document *pdf);
// Of a damaged document all that can still be read. Signatures need the old bytes: then it is the last state
// that was saved whole.
fz_stream *kw_pdf_write_mended_to_stream(fz_context *ctx, pdf_document *pdf);

// The same over a file that was just made, whose objects close up.
void kw_pdf_write_anew(fz_context *ctx, pdf_document *pdf, const char *path);

// Gives the stream these bytes, packed: not all roads into a file pack what was changed.
void kw_pdf_put_packed(fz_context *ctx, pdf_document *pdf, pdf_obj *stream, const fz_buffer *bytes);

// A kw_write_fn for the document of a kw_pdf_new_file_maker. Drawing takes numbers for objects that nothing
// needs in the end: where they are many, the others close up in the file.
void kw_pdf_write_made(fz_context *ctx, fz_output *out, void *maker);

#endif
