// MuPDF appends changes only to the bytes of the document's own file, which it first compares with what was
// written, in a time that goes with the size of the file. And it appends all of them, also what nothing leads
// to. Where a file has tables of both forms, it appends nothing at all. Can go once it does none of this.
#include "engine/mupdf/document_state.h"

namespace {

void swapTypes(fz_context *ctx, pdf_document *pdf, const std::vector<int> &numbers, std::vector<char> *types)
{
    for (size_t i = 0; i < numbers.size(); ++i)
        std::swap(pdf_get_xref_entry(ctx, pdf, numbers[i])->type, (*types)[i]);
}

void stayThere(fz_context *, void *, int64_t, int) { }
void cutNothing(fz_context *, void *) { }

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
    fz_try(ctx) pdf_write_document(ctx, pdf, out, &options);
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
