// Cross-reference streams (xref) may list millions of objects in a few bytes, and many incremental updates
// may share one: MuPDF keeps a table for each, so a file of 400 KB took 20 GB. One that lists more than any
// program writes counts as damaged. Can go once MuPDF has such a limit.
#include "engine/mupdf/redirect.h"

#include "engine/fitz/mupdf.h"

#include <algorithm>

KW_REDIRECT(pdf_open_stream_with_offset);

namespace {

int64_t countListed(fz_context *ctx, pdf_obj *table)
{
    pdf_obj *parts = pdf_dict_get(ctx, table, PDF_NAME(Index));
    int64_t count = parts ? 0 : pdf_dict_get_int(ctx, table, PDF_NAME(Size));
    for (int i = 1; i < pdf_array_len(ctx, parts); i += 2)
        count += std::max(pdf_array_get_int(ctx, parts, i), 0);
    return count;
}

int64_t countKnown(const pdf_document *pdf)
{
    int64_t count = 0;
    for (int i = 0; i < pdf->num_xref_sections; ++i)
        for (const pdf_xref_subsec *part = pdf->xref_sections[i].subsec; part; part = part->next)
            count += part->len;
    return count;
}

} // namespace

fz_stream *__wrap_pdf_open_stream_with_offset(
    fz_context *ctx, pdf_document *pdf, int number, pdf_obj *table, int64_t place)
{
    const int64_t always = 1 << 20,
                  perByte = 4; // packed tables of honest files take about a byte for each object
    if (countListed(ctx, table) + countKnown(pdf) > always + perByte * pdf->file_size)
        fz_throw(ctx, FZ_ERROR_GENERIC, "the file's tables list too much");
    return __real_pdf_open_stream_with_offset(ctx, pdf, number, table, place);
}
