// Two things about cross-reference streams (xref) that MuPDF reads otherwise. A table of the old form marks
// as free what only new programs shall find, and names a stream beside itself that has it (ISO
// 32000-2, 7.5.8.4): MuPDF takes such objects for free. And they may list millions of objects in a few bytes,
// and many incremental updates may share one: MuPDF keeps a table for each, so a file of 400 KB took 20 GB.
// One that lists more than any program writes counts as damaged. Can go once MuPDF does both.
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

int partsOf(const pdf_xref &section)
{
    int count = 0;
    for (const pdf_xref_subsec *part = section.subsec; part; part = part->next)
        ++count;
    return count;
}

void open(const pdf_xref &section, int64_t first, int64_t count)
{
    for (const pdf_xref_subsec *part = section.subsec; part; part = part->next) {
        const int64_t end = std::min(first + count, int64_t(part->start) + part->len);
        for (int64_t number = std::max<int64_t>(first, part->start); number < end; ++number)
            if (part->table[number - part->start].type == 'f')
                part->table[number - part->start].type = 0;
    }
}

// The table beside which it stands was read into the same section.
void openHidden(fz_context *ctx, const pdf_xref &section, pdf_obj *table)
{
    pdf_obj *parts = pdf_dict_get(ctx, table, PDF_NAME(Index));
    if (int64_t(pdf_array_len(ctx, parts)) * partsOf(section) > 1 << 22)
        fz_throw(ctx, FZ_ERROR_GENERIC, "the file's tables have too many parts");
    if (!parts)
        open(section, 0, pdf_dict_get_int(ctx, table, PDF_NAME(Size)));
    for (int i = 0; i < pdf_array_len(ctx, parts); i += 2)
        open(section, pdf_array_get_int(ctx, parts, i), pdf_array_get_int(ctx, parts, i + 1));
}

} // namespace

fz_stream *__wrap_pdf_open_stream_with_offset(
    fz_context *ctx, pdf_document *pdf, int number, pdf_obj *table, int64_t place)
{
    const int64_t always = 1 << 20,
                  perByte = 4; // packed tables of honest files take about a byte for each object
    if (countListed(ctx, table) + countKnown(pdf) > always + perByte * pdf->file_size)
        fz_throw(ctx, FZ_ERROR_GENERIC, "the file's tables list too much");
    if (pdf->num_xref_sections)
        openHidden(ctx, pdf->xref_sections[pdf->num_xref_sections - 1], table);
    return __real_pdf_open_stream_with_offset(ctx, pdf, number, table, place);
}
