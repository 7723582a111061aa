#include "engine/pdf/revisions.h"

#include <algorithm>
#include <cstring>

bool kw_pdf_is_cut_off(fz_context *ctx, pdf_document *pdf)
{
    if (!pdf->file || pdf->file->progressive) // it is not there yet
        return false;
    const char mark[] = "%%EOF";
    unsigned char end[1024]; // where MuPDF looks for it, too
    fz_seek(ctx, pdf->file, std::max<int64_t>(pdf->file_size - int64_t(sizeof end), 0), SEEK_SET);
    const size_t length = fz_read(ctx, pdf->file, end, sizeof end);
    return std::search(end, end + length, mark, mark + strlen(mark)) == end + length;
}
