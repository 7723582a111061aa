// MuPDF takes the pictures and style sheets that a web page or an e-book names from the current folder, and
// from any other that "../" leads to: a document from somewhere else would get this machine's files into its
// pages. Can go once MuPDF looks for none when it opens a stream.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(fz_open_directory);

fz_archive *__wrap_fz_open_directory(fz_context *ctx, const char *)
{
    return fz_new_tree_archive(ctx, nullptr);
}
