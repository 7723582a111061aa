#include "engine/mupdf/places.h"

extern "C" {
void __real_pdf_repair_xref(fz_context *ctx, pdf_document *pdf);
void __real_pdf_repair_obj_stms(fz_context *ctx, pdf_document *pdf);
}

namespace {

int64_t placeOf(fz_context *ctx, pdf_document *pdf, int number) // in the file; 0: nowhere
{
    const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
    if (!entry || entry->ofs <= 0)
        return 0;
    if (entry->type == 'o' && entry->ofs < pdf_xref_len(ctx, pdf)) // packed into that object
        entry = pdf_get_xref_entry(ctx, pdf, int(entry->ofs));
    return entry && entry->type == 'n' ? entry->ofs : 0;
}

// The repair notes where it began to look for an object: blanks and comments may stand before its number.
int64_t endOfNumber(fz_context *ctx, pdf_document *pdf, int64_t place)
{
    pdf_lexbuf word;
    pdf_lexbuf_init(ctx, &word, PDF_LEXBUF_SMALL);
    fz_try(ctx)
    {
        fz_seek(ctx, pdf->file, place, SEEK_SET);
        pdf_lex(ctx, pdf->file, &word);
    }
    fz_always(ctx) pdf_lexbuf_fin(ctx, &word);
    fz_catch(ctx) fz_rethrow(ctx);
    return fz_tell(ctx, pdf->file);
}

// What was taken away since stands in the table of its time.
bool wasListed(const pdf_document *pdf, int number, int64_t begin, int64_t end)
{
    for (int i = 0; i < pdf->num_xref_sections; ++i)
        for (const pdf_xref_subsec *part = pdf->xref_sections[i].subsec; part; part = part->next)
            if (number >= part->start && number < part->start + part->len
                && part->table[number - part->start].ofs >= begin
                && part->table[number - part->start].ofs < end)
                return true;
    return false;
}

bool isTable(fz_context *ctx, pdf_document *pdf, int number) // which lists itself or not
{
    pdf_obj *object = pdf_load_object(ctx, pdf, number);
    const bool is = pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Type)), PDF_NAME(XRef));
    pdf_drop_obj(ctx, object);
    return is;
}

} // namespace

bool kw_pdf_hides_objects(fz_context *ctx, pdf_document *pdf, pdf_document *other, int64_t from)
{
    __real_pdf_repair_xref(ctx, other);
    __real_pdf_repair_obj_stms(ctx, other);
    for (int number = 1; number < pdf_xref_len(ctx, other); ++number) {
        const int64_t begin = placeOf(ctx, other, number),
                      place = number < pdf_xref_len(ctx, pdf) ? placeOf(ctx, pdf, number) : 0;
        if (!begin || place >= begin)
            continue;
        const int64_t end = endOfNumber(ctx, other, begin);
        const bool packed = pdf_get_xref_entry(ctx, other, number)->type == 'o';
        if (end > from && (place || !(packed || wasListed(pdf, number, begin, end)))
            && !isTable(ctx, other, number))
            return true;
    }
    return false;
}
