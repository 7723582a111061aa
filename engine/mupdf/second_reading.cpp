/*
 * Tells whether a PDF file can be read in more than one way. One test looks at the start: whether
 * places counted from the header, or the table behind the first object, lead elsewhere than
 * `startxref`. The other repairs a second document, which finds objects by going through the file,
 * and compares where each number lies with what the first document's tables say. Both documents
 * must stand for the same bytes, as their offsets are compared. The helpers move the read position
 * of the file, so each seeks before it reads.
 */
#include "engine/mupdf/places.h"

#include "engine/fitz/twin_keys.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstring>

// Called below by their __real_ names, which lead past the wrappers.
KW_REDIRECT(pdf_repair_xref);
KW_REDIRECT(pdf_repair_obj_stms);

namespace {

// The repair notes where it began to look for an object: blanks and comments may stand before its number.
int64_t endOfNumber(fz_context *ctx, pdf_document *pdf, int64_t place)
{
    // Reading one word skips the blanks and comments. If the repair noted 100 and the number 12
    // stands at 102, the result is 104, and a table that says 102 falls between the two.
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
    // Goes through the tables of all sections, not just the newest. `end` itself is outside the
    // range.
    for (int i = 0; i < pdf->num_xref_sections; ++i)
        for (const pdf_xref_subsec *part = pdf->xref_sections[i].subsec; part; part = part->next)
            if (number >= part->start && number < part->start + part->len
                && part->table[number - part->start].ofs >= begin
                && part->table[number - part->start].ofs < end)
                return true;
    return false;
}

bool hasType(fz_context *ctx, pdf_document *pdf, int number, pdf_obj *type)
{
    pdf_obj *object = pdf_load_object(ctx, pdf, number);
    const bool has = pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Type)), type);
    pdf_drop_obj(ctx, object);
    return has;
}

// No program adds lists of styles to what is signed.
bool hasTwins(fz_context *ctx, pdf_document *pdf, int number, int64_t place)
{
    // An object that packs others is searched in its unpacked content, from the start; everything
    // else in the file itself, from `place`. Either way there is one reference to drop: a new
    // stream, or one more on the file's.
    const bool packs = hasType(ctx, pdf, number, PDF_NAME(ObjStm));
    fz_stream *stream = packs ? pdf_open_stream_number(ctx, pdf, number) : fz_keep_stream(ctx, pdf->file);
    bool has = false;
    fz_var(has);
    fz_try(ctx)
    {
        if (!packs)
            fz_seek(ctx, stream, place, SEEK_SET);
        has = kw_pdf_has_twin_keys(ctx, stream, !packs, true);
    }
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
    return has;
}

// ---- where programs begin to read ----

const size_t beginning = 1024; // of the file, where they look for a mark

// Where it ends; -1: it is not there.
int64_t endOfMark(fz_context *ctx, pdf_document *pdf, const char *mark)
{
    char bytes[beginning];
    fz_seek(ctx, pdf->file, 0, SEEK_SET);
    const size_t count = fz_read(ctx, pdf->file, reinterpret_cast<unsigned char *>(bytes), sizeof bytes);
    // The mark has to lie wholly within the bytes read; one that crosses their end is not found.
    const char *found = std::search(bytes, bytes + count, mark, mark + strlen(mark));
    return found == bytes + count ? -1 : found - bytes + int64_t(strlen(mark));
}

int64_t skipBlanks(fz_context *ctx, pdf_document *pdf, int64_t place)
{
    fz_seek(ctx, pdf->file, place, SEEK_SET);
    // Zero bytes and control characters count as blanks. At the end of the file the byte is
    // negative, which ends the loop.
    for (int byte = fz_peek_byte(ctx, pdf->file); byte >= 0 && byte <= ' '; ++place) {
        fz_read_byte(ctx, pdf->file);
        byte = fz_peek_byte(ctx, pdf->file);
    }
    return place;
}

// Nearly all files that begin with something else count their places from the first byte, or all from there.
bool hasTableAt(fz_context *ctx, pdf_document *pdf, int64_t place)
{
    pdf_lexbuf word;
    bool has = false;
    fz_var(has);
    pdf_lexbuf_init(ctx, &word, PDF_LEXBUF_SMALL);
    fz_try(ctx)
    {
        fz_seek(ctx, pdf->file, place, SEEK_SET);
        const pdf_token first = pdf_lex(ctx, pdf->file, &word);
        // Either the word xref or the head of an object such as "12 0 obj", since a table may be
        // stored as a stream. The words are read in turn, so the order of the tests matters.
        has = first == PDF_TOK_XREF
            || (first == PDF_TOK_INT && pdf_lex(ctx, pdf->file, &word) == PDF_TOK_INT
                && pdf_lex(ctx, pdf->file, &word) == PDF_TOK_OBJ);
    }
    fz_always(ctx) pdf_lexbuf_fin(ctx, &word);
    // Other errors mean that no table can be read there, and `has` is still false.
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
    return has;
}

// Such a file says how long it is. While that is true, programs take the table behind its first object.
bool isForTheWeb(fz_context *ctx, pdf_document *pdf, int64_t header, int64_t *end)
{
    int number = 0, generation = 0, lost = 0;
    int64_t stream = 0, length = 0;
    pdf_obj *first = nullptr;
    fz_var(first);
    fz_var(length);
    fz_try(ctx)
    {
        fz_seek(ctx, pdf->file, header, SEEK_SET);
        first = pdf_parse_ind_obj(ctx, pdf, pdf->file, &number, &generation, &stream, &lost);
        *end = fz_tell(ctx, pdf->file);
        // `length` stays 0 without this key or when the object cannot be parsed, and the answer is
        // then no. An update that adds 300 bytes to a file of 5000 makes it no as well: 5000 is
        // not 5300. `*end` counts only after a yes.
        if (pdf_dict_gets(ctx, first, "Linearized"))
            length = pdf_to_int64(ctx, pdf_dict_get(ctx, first, PDF_NAME(L)));
    }
    fz_always(ctx) pdf_drop_obj(ctx, first);
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
    return length > 0 && (length == pdf->file_size || length == pdf->file_size - header);
}

} // namespace

int64_t kw_pdf_place_of(fz_context *ctx, pdf_document *pdf, int number)
{
    const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
    if (!entry || entry->ofs <= 0)
        return 0;
    // For a packed object `ofs` is the number of the object that holds it, so a second look gives
    // the place: if 12 is packed into 7 and 7 lies at 4096, the result is 4096. 0 stands for free,
    // unknown or not to be resolved.
    if (entry->type == 'o' && entry->ofs < pdf_xref_len(ctx, pdf)) // packed into that object
        entry = pdf_get_xref_entry(ctx, pdf, int(entry->ofs));
    return entry && entry->type == 'n' ? entry->ofs : 0;
}

bool kw_pdf_begins_twice(fz_context *ctx, pdf_document *pdf)
{
    const char mark[] = "%PDF-";
    // Where the mark begins; 0 if it stands at the very start or is not found. With 10 bytes
    // before it, 15 - 5 = 10.
    const int64_t header = std::max<int64_t>(endOfMark(ctx, pdf, mark) - int64_t(strlen(mark)), 0);
    if (header && hasTableAt(ctx, pdf, header + pdf->startxref))
        return true;
    int64_t end = 0;
    if (!isForTheWeb(ctx, pdf, header, &end))
        return false;
    const int64_t table = skipBlanks(ctx, pdf, pdf->startxref);
    // The end of the first object is found in two ways, by parsing it and by the first "endobj" in
    // the bytes. Unless both lead to the table that `startxref` names, there are two beginnings.
    return skipBlanks(ctx, pdf, end) != table || skipBlanks(ctx, pdf, endOfMark(ctx, pdf, "endobj")) != table;
}

bool kw_pdf_hides_objects(fz_context *ctx, pdf_document *pdf, pdf_document *other, int64_t from)
{
    // Objects that pack others have to be found before their content can be listed, hence this
    // order. `other` has its table rebuilt by this.
    __real_pdf_repair_xref(ctx, other);
    __real_pdf_repair_obj_stms(ctx, other);
    for (int number = 1; number < pdf_xref_len(ctx, other); ++number) {
        // A `place` of 0 means that `pdf` does not know the number. An older place counts as
        // hiding: 900 in `pdf` against 5000 here. One slightly behind `begin` does not, as blanks
        // may stand between.
        const int64_t begin = kw_pdf_place_of(ctx, other, number),
                      place = number < pdf_xref_len(ctx, pdf) ? kw_pdf_place_of(ctx, pdf, number) : 0;
        if (!begin)
            continue;
        const int64_t end = endOfNumber(ctx, other, begin);
        // Objects whose number ends at or before `from` are not looked at.
        if (end <= from)
            continue;
        // Packed objects need no search for twins of their own: it covers them when the number of
        // the object that holds them comes up. If `pdf` does not know them, that alone does not
        // count as hiding.
        const bool packed = pdf_get_xref_entry(ctx, other, number)->type == 'o';
        if (!packed && hasTwins(ctx, other, number, begin))
            return true;
        // Tables list themselves or not.
        if (place < begin && (place || !(packed || wasListed(pdf, number, begin, end)))
            && !hasType(ctx, other, number, PDF_NAME(XRef)))
            return true;
    }
    return false;
}
