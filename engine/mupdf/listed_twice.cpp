/*
 * Tells whether one cross-reference section of a PDF gives two different places for the same
 * object number. kw_pdf_lists_twice goes from startxref along the Prev entries; for each section
 * readTable gathers rows from the plain table or table stream, then from the stream under XRefStm,
 * and hasTwins sorts and compares them. One table struct carries the rows and the lexer's buffer
 * through these steps. The readers seek in pdf->file and do not put its position back.
 */
#include "engine/mupdf/places.h"

#include <algorithm>
#include <vector>

namespace {

struct row {
    int number;
    bool hybrid;   // in a table that stands beside an older form of itself
    int64_t place; // in the file, or behind it in the object that packs this one; 0: free
};

struct table {
    std::vector<row> rows;
    pdf_lexbuf word;
};

bool readNumber(fz_context *ctx, pdf_document *pdf, pdf_lexbuf *word)
{
    return pdf_lex(ctx, pdf->file, word) == PDF_TOK_INT;
}

// False at the first word behind it.
bool readPart(fz_context *ctx, pdf_document *pdf, table *all)
{
    if (!readNumber(ctx, pdf, &all->word))
        return false;
    // Copied before the next word overwrites word.i. A heading "5 2" covers the numbers 5 and 6,
    // so `end` is 7.
    const int64_t first = all->word.i;
    if (!readNumber(ctx, pdf, &all->word))
        return false;
    const int64_t end = first + all->word.i;
    for (int64_t number = first; number < end; ++number) {
        if (!readNumber(ctx, pdf, &all->word))
            return false;
        const int64_t place = all->word.i;
        if (!readNumber(ctx, pdf, &all->word) || pdf_lex(ctx, pdf->file, &all->word) != PDF_TOK_KEYWORD)
            return false;
        all->rows.push_back({ int(number), false, all->word.scratch[0] == 'n' ? place : 0 });
    }
    return true;
}

// The highest byte comes first: 03 E8 gives 3 * 256 + 232 = 1000. A width of 0 yields `otherwise`,
// and bytes behind the stream's end count as 0.
int64_t readField(fz_context *ctx, fz_stream *stream, int bytes, int64_t otherwise)
{
    int64_t value = bytes ? 0 : otherwise;
    for (; bytes > 0; --bytes)
        value = int64_t(uint64_t(value) << 8 | uint64_t(std::max(fz_read_byte(ctx, stream), 0)));
    return value;
}

void readRows(
    fz_context *ctx, const pdf_document *pdf, fz_stream *stream, pdf_obj *dict, bool hybrid, table *all)
{
    pdf_obj *widths = pdf_dict_get(ctx, dict, PDF_NAME(W)), *parts = pdf_dict_get(ctx, dict, PDF_NAME(Index));
    int width[3];
    for (int i = 0; i < 3; ++i)
        width[i] = std::clamp(pdf_array_get_int(ctx, widths, i), 0, 8);
    const int wide = width[0] + width[1] + width[2];
    // Without Index there is one part, from 0 up to Size, because max raises the missing array's
    // length to 2. Rows of width 0 are left out: reading them would never bring the stream to its
    // end.
    for (int part = 0; wide && part < std::max(pdf_array_len(ctx, parts), 2); part += 2) {
        const int64_t first = pdf_array_get_int(ctx, parts, part),
                      count = parts ? pdf_array_get_int(ctx, parts, part + 1)
                                    : pdf_dict_get_int(ctx, dict, PDF_NAME(Size));
        for (int64_t number = first; number < first + count && !fz_is_eof(ctx, stream); ++number) {
            const int64_t type = readField(ctx, stream, width[0], 1),
                          place = readField(ctx, stream, width[1], 0);
            readField(ctx, stream, width[2], 0);
            // A packed object gets the file's size plus the number of the stream that holds it. In
            // a file of 5000 bytes, one in stream 12 gets 5012, which cannot be mistaken for an
            // offset.
            all->rows.push_back({ int(number), hybrid,
                type == 2       ? pdf->file_size + place
                    : type == 1 ? place
                                : 0 });
        }
    }
}

void readStream(fz_context *ctx, pdf_document *pdf, int64_t at, bool hybrid, table *all)
{
    int number = 0, generation = 0, lost = 0;
    int64_t place = 0;
    fz_stream *stream = nullptr;
    fz_seek(ctx, pdf->file, at, SEEK_SET);
    pdf_obj *dict = pdf_parse_ind_obj(ctx, pdf, pdf->file, &number, &generation, &place, &lost);
    fz_var(stream);
    fz_try(ctx)
    {
        // An object without a stream leaves `place` at 0 and adds no rows.
        stream = place ? pdf_open_stream_with_offset(ctx, pdf, number, dict, place) : nullptr;
        if (stream)
            readRows(ctx, pdf, stream, dict, hybrid, all);
    }
    fz_always(ctx)
    {
        fz_drop_stream(ctx, stream);
        pdf_drop_obj(ctx, dict);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void readTable(fz_context *ctx, pdf_document *pdf, int64_t at, bool hybrid, table *all)
{
    if (at <= 0 || at >= pdf->file_size)
        return;
    fz_seek(ctx, pdf->file, at, SEEK_SET);
    if (pdf_lex(ctx, pdf->file, &all->word) != PDF_TOK_XREF)
        readStream(ctx, pdf, at, hybrid, all);
    else
        while (readPart(ctx, pdf, all))
            ;
}

// What only new programs shall find is free in the table for the old ones.
bool hasTwins(std::vector<row> &rows)
{
    // Stable, so that for one number the plain table's rows stay before the hybrid ones, which
    // were read later. The comparison below relies on that order.
    std::stable_sort(
        rows.begin(), rows.end(), [](const row &a, const row &b) { return a.number < b.number; });
    // Number 7 at 500 and again at 900 is a twin. Free in the plain table and at 900 in the hybrid
    // stream it is none, since `a.place` is 0 and the flags differ.
    return std::adjacent_find(rows.begin(), rows.end(), [](const row &a, const row &b) {
        return a.number == b.number && a.place != b.place && (a.place || a.hybrid == b.hybrid);
    }) != rows.end();
}

} // namespace

bool kw_pdf_lists_twice(fz_context *ctx, pdf_document *pdf)
{
    // On the heap, because MuPDF's errors jump past C++ destructors; fz_always deletes it on
    // either way out.
    const auto all = new table{};
    bool twice = false;
    fz_var(twice);
    pdf_lexbuf_init(ctx, &all->word, PDF_LEXBUF_SMALL);
    fz_try(ctx)
    {
        int64_t at = pdf->startxref;
        for (int i = pdf->num_incremental_sections; i < pdf->num_xref_sections && !twice; ++i) {
            pdf_obj *trailer = pdf->xref_sections[i].trailer;
            // Rows are compared within one section only: a later section that lists a number again
            // is an ordinary update.
            all->rows.clear();
            readTable(ctx, pdf, at, false, all);
            readTable(ctx, pdf, pdf_to_int64(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(XRefStm))), true, all);
            twice = hasTwins(all->rows);
            at = pdf_to_int64(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Prev)));
        }
    }
    fz_always(ctx)
    {
        pdf_lexbuf_fin(ctx, &all->word);
        delete all;
    }
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY); // whoever cannot read a table reads the file anew
    return twice;
}
