// MuPDF reads a damaged file anew from its first byte to its last, often only when a later page is shown.
// This mends five things about that.
//
// It forgets what was changed before, and tells nobody: the changed objects are put back. It takes the last
// object of each number, wherever that stands, so pages would suddenly show what no table lists: all that the
// old table still finds stays as it was, and only the rest comes from the repair. Of an object that stands in
// the file and is packed, too, the later one counts. And where the repair fails,
// nothing is left of a document that was shown before: it goes on as it was. And one object whose text or
// list has no end takes all that follow it along: it ends with its "endobj" instead. Can go once MuPDF keeps
// all that.
#include "engine/fitz/errors.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <utility>

KW_REDIRECT(pdf_repair_xref);
KW_REDIRECT(pdf_repair_obj_stms);
KW_REDIRECT(pdf_parse_dict);

namespace {

struct Place {
    char type; // as in MuPDF's table: 'n' in the file, 'o' packed into another object, 0 nowhere
    int generation;
    int64_t at; // or the number of that object
};
using Places = std::vector<Place>; // by an object's number

void notePlaces(fz_context *ctx, pdf_document *pdf, Places *places)
{
    for (int number = 1; number < pdf_xref_len(ctx, pdf); ++number) {
        const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
        const bool listed = entry && entry->ofs > 0 && (entry->type == 'n' || entry->type == 'o');
        places->resize(size_t(number) + 1);
        if (listed)
            places->back() = { entry->type, entry->gen, entry->ofs };
    }
}

struct Changed {
    int number;
    pdf_xref_entry entry; // holds its object and stream
};

struct Changes {
    std::vector<Changed> objects;
    pdf_obj *trailer = nullptr;
};

void noteChanges(fz_context *ctx, pdf_document *pdf, Changes *changes)
{
    for (int number = 1; number < pdf_xref_len(ctx, pdf); ++number) {
        if (!pdf_xref_is_incremental(ctx, pdf, number))
            continue;
        const pdf_xref_entry entry = *pdf_get_xref_entry(ctx, pdf, number);
        changes->objects.push_back({ number, entry });
        pdf_keep_obj(ctx, entry.obj);
        fz_keep_buffer(ctx, entry.stm_buf);
    }
    changes->trailer = pdf_copy_dict(ctx, pdf_trailer(ctx, pdf));
}

void putBackChanges(fz_context *ctx, pdf_document *pdf, Changes *changes)
{
    for (Changed &changed : changes->objects) {
        pdf_xref_entry *entry = pdf_get_incremental_xref_entry(ctx, pdf, changed.number);
        std::swap(*entry, changed.entry);
    }
    for (pdf_obj *key : { PDF_NAME(Root), PDF_NAME(Info) })
        if (pdf_obj *value = pdf_dict_get(ctx, changes->trailer, key))
            pdf_dict_put(ctx, pdf_trailer(ctx, pdf), key, value);
}

void dropChanges(fz_context *ctx, Changes *changes)
{
    for (const Changed &changed : changes->objects) {
        pdf_drop_obj(ctx, changed.entry.obj);
        fz_drop_buffer(ctx, changed.entry.stm_buf);
    }
    pdf_drop_obj(ctx, changes->trailer);
    delete changes;
}

// A file may be beyond repair, and most of it readable all the same: by the tables that it was opened with.
struct Tables {
    pdf_xref *sections;
    int count, incremental, base;
    int64_t start;
};

// False when they are gone.
bool putBack(pdf_document *pdf, const Tables &tables)
{
    if (!tables.sections || pdf->saved_xref_sections != tables.sections)
        return pdf->xref_sections == tables.sections;
    std::swap(pdf->xref_sections, pdf->saved_xref_sections);
    std::swap(pdf->num_xref_sections, pdf->saved_num_xref_sections);
    pdf->num_incremental_sections = tables.incremental;
    pdf->xref_base = tables.base;
    pdf->startxref = tables.start;
    std::fill_n(pdf->xref_index, pdf->max_xref_len, 0);
    return pdf->num_xref_sections == tables.count;
}

// False when something else stands there.
bool readAt(fz_context *ctx, pdf_document *pdf, int number, int64_t place, pdf_xref_entry *found)
{
    int readNumber = 0, generation = 0, isDamaged = 0;
    int64_t stream = 0;
    bool read = false;
    fz_var(read);
    fz_try(ctx)
    {
        fz_seek(ctx, pdf->file, place, SEEK_SET);
        pdf_drop_obj(
            ctx, pdf_parse_ind_obj(ctx, pdf, pdf->file, &readNumber, &generation, &stream, &isDamaged));
        read = readNumber == number;
    }
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        read = false;
    }
    found->type = 'n';
    found->gen = static_cast<unsigned short>(generation);
    found->num = number;
    found->ofs = place;
    found->stm_ofs = stream;
    return read;
}

void put(fz_context *ctx, pdf_document *pdf, int number, const pdf_xref_entry &found)
{
    pdf_xref_entry *entry = pdf_get_populating_xref_entry(ctx, pdf, number);
    pdf_drop_obj(ctx, entry->obj);
    fz_drop_buffer(ctx, entry->stm_buf);
    *entry = found;
}

void putBackPlaces(fz_context *ctx, pdf_document *pdf, const Places &places)
{
    int64_t left = 16 * pdf->file_size; // bytes to read: many may be said to stand at one place
    for (int number = 1; number < int(places.size()) && left > 0; ++number) {
        const pdf_xref_entry *entry = number < pdf_xref_len(ctx, pdf) ? pdf_get_xref_entry(ctx, pdf, number)
                                                                      : nullptr;
        const Place &place = places[size_t(number)];
        pdf_xref_entry found = {};
        if (place.type == 'n' && !(entry && entry->type == 'n' && entry->ofs == place.at)
            && readAt(ctx, pdf, number, place.at, &found) && found.gen == place.generation)
            put(ctx, pdf, number, found);
        if (found.ofs)
            left -= std::max<int64_t>(fz_tell(ctx, pdf->file) - place.at, 0);
    }
    if (int(places.size()) > pdf_xref_len(ctx, pdf)) // no new object may take the number of a lost one
        pdf_get_populating_xref_entry(ctx, pdf, int(places.size()) - 1)->type = 'f';
    pdf_dict_put_int(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Size), pdf_xref_len(ctx, pdf));
}

// Those whose packing object is there.
void putBackPacked(fz_context *ctx, pdf_document *pdf, const Places &places)
{
    for (int number = 1; number < int(places.size()); ++number) {
        const Place &place = places[size_t(number)];
        if (place.type != 'o' || place.at >= pdf_xref_len(ctx, pdf)
            || pdf_get_xref_entry_no_null(ctx, pdf, int(place.at))->type != 'n')
            continue;
        pdf_xref_entry packed = {};
        packed.type = 'o';
        packed.gen = static_cast<unsigned short>(place.generation);
        packed.num = number;
        packed.ofs = place.at;
        put(ctx, pdf, number, packed);
    }
}

// Objects that stand behind the one that packs them, too: an update has replaced them, such as a seal.
void putBackLater(fz_context *ctx, pdf_document *pdf, const Places &places)
{
    for (int number = 1; number < int(places.size()); ++number) {
        const Place &place = places[size_t(number)];
        const pdf_xref_entry now = *pdf_get_xref_entry_no_null(ctx, pdf, number);
        pdf_xref_entry found = {};
        if (place.type == 'n' && now.type == 'o' && size_t(now.ofs) < places.size()
            && places[size_t(now.ofs)].at < place.at && readAt(ctx, pdf, number, place.at, &found))
            put(ctx, pdf, number, found);
    }
}

// The repair takes the last root that it meets.
void putBackRoot(fz_context *ctx, pdf_document *pdf, pdf_obj *root)
{
    if (pdf_is_dict(ctx, root))
        pdf_dict_put(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root), root);
}

thread_local int64_t bytesToReadAgain = 0; // in the repair that is under way: every object may lack its end

void skipObject(fz_context *ctx, fz_stream *file)
{
    static const char end[] = "endobj";
    for (size_t found = 0; end[found];) {
        const int next = fz_read_byte(ctx, file);
        if (next == EOF)
            return;
        found = next == end[found] ? found + 1 : next == end[0];
    }
}

// The older tables that the last one names were not read, because it leads back to a newer one or to no
// place, and none of the others has all objects.
bool isCutOff(fz_context *ctx, pdf_document *pdf)
{
    if (pdf->repair_attempted || !pdf->num_xref_sections
        || !pdf_dict_get(ctx, pdf->xref_sections[pdf->num_xref_sections - 1].trailer, PDF_NAME(Prev)))
        return false;
    for (int number = 1; number < pdf_xref_len(ctx, pdf); ++number)
        if (!pdf_get_xref_entry_no_null(ctx, pdf, number)->type)
            return true;
    return false;
}

} // namespace

void kw_pdf_find_cut_off(fz_context *ctx, pdf_document *pdf)
{
    if (!isCutOff(ctx, pdf))
        return;
    pdf_repair_xref(ctx, pdf);
    std::fill_n(pdf->xref_index, pdf->max_xref_len, 0); // one table is left
    pdf_repair_trailer(ctx, pdf);
}

void __wrap_pdf_repair_xref(fz_context *ctx, pdf_document *pdf)
{
    const bool isLate = !pdf->repair_attempted && pdf_has_unsaved_changes(ctx, pdf);
    const Tables tables = { pdf->xref_sections, pdf->num_xref_sections, pdf->num_incremental_sections,
        pdf->xref_base, pdf->startxref };
    const auto places = new Places;
    const auto changes = new Changes;
    pdf_obj *root = nullptr;
    bool repaired = false, whole = false;
    fz_var(root);
    fz_var(repaired);
    fz_var(whole);
    fz_try(ctx)
    {
        if (!pdf->repair_attempted) {
            notePlaces(ctx, pdf, places);
            root = pdf_keep_obj(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)));
        }
        if (isLate)
            noteChanges(ctx, pdf, changes);
        bytesToReadAgain = 16 * pdf->file_size;
        __real_pdf_repair_xref(ctx, pdf);
        repaired = true;
        putBackPlaces(ctx, pdf, *places);
        putBackPacked(ctx, pdf, *places);
        putBackRoot(ctx, pdf, root);
        if (isLate)
            putBackChanges(ctx, pdf, changes);
        whole = tables.incremental == 1; // changes of changes are not noted
    }
    fz_always(ctx)
    {
        bytesToReadAgain = 0;
        delete places;
        dropChanges(ctx, changes);
        pdf_drop_obj(ctx, root);
        if (!repaired)
            whole = putBack(pdf, tables);
        if (isLate && !whole)
            pdf->repair_attempted = kw_pdf_mixed_up;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Of what several objects pack, this takes the one with the highest number, and what is packed before an
// object that stands by itself farther behind.
void __wrap_pdf_repair_obj_stms(fz_context *ctx, pdf_document *pdf)
{
    kw_with_new<Places>(ctx, [=](Places *places) {
        notePlaces(ctx, pdf, places);
        __real_pdf_repair_obj_stms(ctx, pdf);
        for (int number = 1; number < int(places->size()); ++number) {
            const pdf_xref_entry *entry = pdf_get_xref_entry_no_null(ctx, pdf, number);
            Place &own = (*places)[size_t(number)];
            if (entry->type == 'o' && own.type == 'n'
                && own.at < pdf_get_xref_entry_no_null(ctx, pdf, int(entry->ofs))->ofs)
                own.type = 0;
        }
        putBackPlaces(ctx, pdf, *places);
        putBackPacked(ctx, pdf, *places);
        putBackLater(ctx, pdf, *places);
    });
}

pdf_obj *__wrap_pdf_parse_dict(fz_context *ctx, pdf_document *pdf, fz_stream *file, pdf_lexbuf *word)
{
    const int64_t start = bytesToReadAgain > 0 ? fz_tell(ctx, file) : 0;
    pdf_obj *dict = nullptr;
    fz_var(dict);
    fz_try(ctx) dict = __real_pdf_parse_dict(ctx, pdf, file, word);
    fz_catch(ctx)
    {
        if (bytesToReadAgain > 0 && file->eof) {
            bytesToReadAgain -= fz_tell(ctx, file) - start;
            fz_seek(ctx, file, start, SEEK_SET);
            skipObject(ctx, file);
        }
        fz_rethrow(ctx);
    }
    return dict;
}
