// MuPDF appends changes only to the bytes of the document's own file, which it first compares with what was
// written, in a time that goes with the size of the file. And it appends all of them, also what nothing leads
// to. Where a file has tables of both forms, it appends nothing at all. Can go once it does none of this.
#include "engine/fitz/errors.h"
#include "engine/mupdf/document_state.h"

#include <algorithm>
#include <climits>
#include <cstring>

namespace {

void swapTypes(fz_context *ctx, pdf_document *pdf, const std::vector<int> &numbers, std::vector<char> *types)
{
    for (size_t i = 0; i < numbers.size(); ++i)
        std::swap(pdf_get_xref_entry(ctx, pdf, numbers[i])->type, (*types)[i]);
}

void stayThere(fz_context *, void *, int64_t, int) { }
void cutNothing(fz_context *, void *) { }

// MuPDF writes numbers of 32 bits, and the older table of a large file stands beyond them. So this one takes
// its place, with as many digits, until the rest is written.
const int farTable = 1987654321;
const char farEntry[] = "/Prev 1987654321";

struct Tail {
    fz_buffer *bytes;
    int64_t start; // where they come to stand
};

void collect(fz_context *ctx, void *tail, const void *data, size_t length)
{
    fz_append_data(ctx, static_cast<Tail *>(tail)->bytes, data, length);
}

fz_stream *readNothing(fz_context *ctx, void *) { return fz_open_memory(ctx, nullptr, 0); }

int64_t tellEnd(fz_context *, void *tail)
{
    return static_cast<Tail *>(tail)->start + int64_t(static_cast<Tail *>(tail)->bytes->len);
}

void writeWithFarTable(
    fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t table, const pdf_write_options *options)
{
    Tail tail = { fz_new_buffer(ctx, 1 << 16), fz_tell_output(ctx, out) };
    fz_output *collector = nullptr;
    fz_var(collector);
    pdf->startxref = farTable;
    fz_try(ctx)
    {
        collector = fz_new_output(ctx, 0, &tail, collect, nullptr, nullptr);
        collector->tell = tellEnd;
        collector->seek = stayThere;
        collector->truncate = cutNothing;
        collector->as_stream = readNothing;
        pdf_write_document(ctx, pdf, collector, options);
        fz_close_output(ctx, collector);
        char number[24];
        fz_snprintf(number, sizeof number, "%010ld", table);
        const size_t digits = strlen(number), length = sizeof farEntry - 1;
        unsigned char *const begin = tail.bytes->data, *const end = begin + tail.bytes->len;
        unsigned char *const entry = std::find_end(begin, end, farEntry, farEntry + length);
        if (entry == end || digits != 10)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the file is too large to be changed");
        memcpy(entry + length - digits, number, digits);
        fz_write_buffer(ctx, out, tail.bytes);
    }
    fz_always(ctx)
    {
        fz_drop_output(ctx, collector);
        fz_drop_buffer(ctx, tail.bytes);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void kw_pdf_append_changes(
    fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t table, const std::vector<bool> *used)
{
    // The new table has the form of the latest one, and names no second one beside itself: that is older than
    // what was changed in between.
    pdf_obj *const trailer = pdf_trailer(ctx, pdf);
    const bool asStream = pdf_name_eq(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Type)), PDF_NAME(XRef));
    pdf_dict_dels(ctx, trailer, "XRefStm");
    const auto unused = new std::vector<int>;
    for (int number = 1; used && number < int(used->size()); ++number)
        if (!(*used)[size_t(number)] && pdf_xref_is_incremental(ctx, pdf, number))
            unused->push_back(number);
    const auto types = new std::vector<char>(unused->size(), 'f');
    const int64_t oldTable = pdf->startxref, size = pdf->file_size;
    const int redacted = pdf->redacted, packed = pdf->has_xref_streams, plain = pdf->has_old_style_xrefs;
    const auto seek = out->seek;
    const auto truncate = out->truncate;
    pdf_write_options options = pdf_default_write_options;
    options.do_incremental = options.do_snapshot = 1;
    swapTypes(ctx, pdf, *unused, types);
    pdf->has_xref_streams = asStream;
    pdf->has_old_style_xrefs = !asStream;
    pdf->startxref = table;
    pdf->redacted = 0;
    pdf->file_size = 0; // so much it would look for in the output, and go to its end
    out->seek = stayThere;
    out->truncate = cutNothing;
    fz_try(ctx)
    {
        if (table > INT_MAX)
            writeWithFarTable(ctx, pdf, out, table, &options);
        else
            pdf_write_document(ctx, pdf, out, &options);
    }
    fz_always(ctx)
    {
        out->truncate = truncate;
        out->seek = seek;
        pdf->file_size = size;
        pdf->redacted = redacted;
        pdf->has_old_style_xrefs = plain;
        pdf->has_xref_streams = packed;
        pdf->startxref = oldTable;
        swapTypes(ctx, pdf, *unused, types);
        delete types;
        delete unused;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
