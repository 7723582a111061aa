/*
 * Gathers how a PDF file is built, and tells from it whether the file can be read in one way only.
 * MuPDF's cross-reference sections become one table of objects, the file is walked with it, and
 * then the streams that pack objects are walked too, the unusual ones by way of MuPDF. All of this
 * meets in one Reading, whose results go to the caller's kw_pdf_places. The order matters: the
 * walk needs the tables and may itself turn up further packs. If MuPDF repairs the document
 * meanwhile, kw_pdf_settle reads once more.
 */
#include "engine/mupdf/places.h"

#include "engine/fitz/below.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/stored_streams.h"

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <unistd.h>

namespace {

// The same index means the same stream in packs and in packed, and unusual holds such indices.
// Neither list may grow while packs are being walked.
struct Reading {
    kw_pdf_tables tables;
    kw_pdf_findings findings;
    std::vector<kw_pdf_pack> packs;
    std::vector<kw_pdf_stored_text> packed; // what they hold
    std::vector<size_t> unusual;
    std::vector<bool> isKnown; // packs, by number
    std::mutex guard;
    bool strict = true, failed = false;

    void walkPack(size_t i, std::string_view text)
    {
        // Walks into findings of its own and takes the lock only to merge them, so that several
        // threads can walk packs at once. Flags add up; of the named numbers the highest stays.
        kw_pdf_findings found;
        kw_pdf_walk_pack(text, packs[i], tables, &found);
        const std::lock_guard<std::mutex> lock(guard);
        for (const kw_pdf_doubt &one : found.doubts)
            findings.doubt(one.rule, one.object);
        findings.long_names = findings.long_names || found.long_names;
        findings.named = std::max(findings.named, found.named);
        findings.careless = findings.careless || found.careless;
    }
};

// ---- tables ----

void addSection(const pdf_xref &section, std::vector<bool> *known, kw_pdf_tables *tables)
{
    for (const pdf_xref_subsec *part = section.subsec; part; part = part->next)
        for (int i = 0; i < part->len; ++i) {
            const pdf_xref_entry &entry = part->table[i];
            const size_t number = size_t(part->start + i);
            if (!entry.type)
                continue;
            if (number >= known->size()) {
                known->resize(number + 1);
                tables->objects.resize(number + 1);
            }
            kw_pdf_listed &object = tables->objects[number];
            const bool isThere = (entry.type == 'n' || entry.type == 'o') && entry.ofs > 0;
            // The first section that mentions a number decides, and the newest comes first: an
            // object freed by an update stays free although an older table still gives its place.
            // For a packed object ofs is the number of its stream, which stands as the place only
            // until readTables puts the stream's own there.
            if (!(*known)[number] && isThere)
                object = { entry.ofs, entry.type == 'o' ? int(entry.ofs) : 0, entry.gen };
            object.is_free = !object.place;
            (*known)[number] = true;
        }
}

void addPlace(fz_context *ctx, pdf_obj *trailer, pdf_obj *key, kw_pdf_tables *tables)
{
    const int64_t place = pdf_to_int64(ctx, pdf_dict_get(ctx, trailer, key));
    if (place > 0)
        tables->places.push_back(place);
}

void readTables(fz_context *ctx, const pdf_document *pdf, kw_pdf_tables *tables)
{
    kw_with_new<std::vector<bool>>(ctx, [=](std::vector<bool> *known) {
        tables->start = pdf->startxref;
        if (!tables->repaired)
            tables->places.push_back(pdf->startxref);
        // The sections before this index hold changes made in memory, not what the file says.
        for (int i = pdf->num_incremental_sections; i < pdf->num_xref_sections; ++i) {
            addSection(pdf->xref_sections[i], known, tables);
            for (pdf_obj *key : { PDF_NAME(Prev), PDF_NAME(XRefStm) })
                if (!tables->repaired)
                    addPlace(ctx, pdf->xref_sections[i].trailer, key, tables);
        }
        // If object 7 is packed in stream 4, which stands at 900, then 7 gets 900 as well. A
        // stream number beyond the table gives 0, on which prepare relies before it uses the
        // number as an index.
        for (kw_pdf_listed &object : tables->objects)
            if (object.pack)
                object.place = object.pack < int(tables->objects.size())
                    ? tables->objects[size_t(object.pack)].place
                    : 0;
        std::sort(tables->places.begin(), tables->places.end());
        tables->places.erase(std::unique(tables->places.begin(), tables->places.end()), tables->places.end());
    });
}

// Whether the entries behind each table are what 7.5.5 asks for. Behind a signature they have to be, or
// others may do without the table.
void checkTrailers(fz_context *ctx, const pdf_document *pdf, Reading *all)
{
    int64_t place = pdf->startxref;
    for (int i = pdf->num_incremental_sections; i < pdf->num_xref_sections; ++i) {
        pdf_obj *trailer = pdf->xref_sections[i].trailer, *root = pdf_dict_get(ctx, trailer, PDF_NAME(Root)),
                *protection = pdf_dict_get(ctx, trailer, PDF_NAME(Encrypt));
        const bool strict = (!protection || pdf_is_dict(ctx, protection)) && pdf_is_indirect(ctx, root)
            && pdf_is_dict(ctx, root)
            && pdf_dict_get_int(ctx, trailer, PDF_NAME(Size)) >= pdf->xref_sections[i].num_objects;
        // A table that falls short, say with a Size of 10 for 12 objects, costs strictness
        // wherever it stands, but becomes a doubt only where it is late. An XRefStm costs
        // strictness alone.
        all->strict = all->strict && strict && !pdf_dict_get(ctx, trailer, PDF_NAME(XRefStm));
        if (!strict && all->tables.is_late(place))
            all->findings.doubt("签章之后追加的交叉引用表不合标准", 0);
        place = pdf_to_int64(ctx, pdf_dict_get(ctx, trailer, PDF_NAME(Prev)));
    }
}

// ---- the file ----

int64_t readBytes(fz_context *ctx, fz_stream *file, int64_t place, unsigned char *bytes, size_t length)
{
    const int descriptor = kw_steady_descriptor(file);
    int64_t count = -1;
    if (descriptor >= 0) {
        do
            count = pread(descriptor, bytes, length, place);
        while (count < 0 && errno == EINTR);
        return count;
    }
    fz_var(count);
    // An error ends here as -1 instead of jumping out through the walk that asked. Unlike pread,
    // this way moves the position of MuPDF's stream.
    fz_try(ctx)
    {
        fz_seek(ctx, file, place, SEEK_SET);
        count = int64_t(fz_read(ctx, file, bytes, length));
    }
    fz_catch(ctx) fz_warn(ctx, "cannot read the file: %s", fz_caught_message(ctx));
    return count;
}

void addPack(fz_context *ctx, pdf_document *pdf, int number, Reading *all)
{
    // Both lists grow by one even if the stream cannot be added: it then gets a placeholder, so
    // that the indices still match.
    all->packed.emplace_back();
    pdf_obj *stream = pdf_new_indirect(ctx, pdf, number, 0);
    fz_try(ctx)
    {
        all->packs.push_back({ number, pdf_dict_get_int(ctx, stream, PDF_NAME(N)),
            pdf_dict_get_int(ctx, stream, PDF_NAME(First)) });
        if (!kw_pdf_add_stored(ctx, pdf, stream, &all->packed.back()))
            all->packed.back().assign(1, { -1, 1, false }); // which nobody reads there
    }
    fz_always(ctx) pdf_drop_obj(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
}

void readPack(fz_context *ctx, pdf_document *pdf, size_t i, Reading *all)
{
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        bytes = pdf_load_stream_number(ctx, pdf, all->packs[i].number);
        unsigned char *begin = nullptr;
        const size_t length = fz_buffer_storage(ctx, bytes, &begin);
        all->walkPack(i, { reinterpret_cast<char *>(begin), length });
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY); // then nobody reads what it packs
}

void readPacks(const pdf_document *pdf, Reading *all)
{
    all->unusual = kw_pdf_find_unusual(pdf->file, all->packed, [all](size_t i, std::string_view text) {
        all->walkPack(i, text);
        return true;
    });
}

void prepare(fz_context *ctx, pdf_document *pdf, Reading *all)
{
    readTables(ctx, pdf, &all->tables);
    checkTrailers(ctx, pdf, all);
    std::vector<bool> *const known = &all->isKnown;
    known->resize(all->tables.objects.size());
    // Each stream is taken once: objects 5, 6 and 7 in stream 4 make a single pack.
    for (const kw_pdf_listed &object : all->tables.objects)
        if (object.pack && object.place && !(*known)[size_t(object.pack)]) {
            (*known)[size_t(object.pack)] = true;
            addPack(ctx, pdf, object.pack, all);
        }
}

// Without MuPDF, as long as the file has a descriptor.
bool walk(fz_context *ctx, const pdf_document *pdf, const kw_pdf_tables &tables, kw_pdf_findings *findings)
{
    const kw_pdf_read read = [=](int64_t place, unsigned char *bytes, size_t length) {
        return readBytes(ctx, pdf->file, place, bytes, length);
    };
    return kw_pdf_walk_file(read, pdf->file_size, tables, findings);
}

void readPlaces(fz_context *ctx, pdf_document *pdf, kw_pdf_places *places)
{
    // On the heap, because fz_rethrow jumps past destructors. It also carries the caller's signed
    // ends over the reset below, which would wipe them.
    const auto all = new Reading;
    all->tables.ends = places->signed_ends;
    *places = kw_pdf_places();
    places->signed_ends = all->tables.ends;
    all->tables.repaired = pdf->repair_attempted;
    fz_try(ctx)
    {
        kw_pdf_run_unrepaired(ctx, pdf, [=] { prepare(ctx, pdf, all); });
        all->failed = !walk(ctx, pdf, all->tables, &all->findings);
        kw_pdf_run_unrepaired(ctx, pdf, [=] { // those of which no table names anything
            for (const int number : all->findings.late_packs)
                if (!all->isKnown[size_t(number)])
                    addPack(ctx, pdf, number, all);
        });
        readPacks(pdf, all);
        if (all->failed)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "a part of the file cannot be read");
        kw_pdf_run_unrepaired(ctx, pdf, [=] {
            for (const size_t i : all->unusual)
                readPack(ctx, pdf, i, all);
        });
        // Set only when all steps are through. If one raises before, the caller keeps an empty
        // result that claims to know nothing, with the signed ends still in it.
        places->known = true;
        places->doubts.swap(all->findings.doubts);
        places->lost = all->findings.lost;
        places->long_names = all->findings.long_names;
        places->named = all->findings.named;
        places->careless = all->findings.careless || !all->strict;
        places->strings.swap(all->findings.strings);
    }
    fz_always(ctx) delete all;
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

// Both ends have to match a string that was found: with one from 100 to 140, asking for 100 to 139
// gives no. Where nothing is known, the answer is yes.
bool kw_pdf_places::is_string(int64_t begin, int64_t end) const
{
    return !known || std::count(strings.begin(), strings.end(), std::pair(begin, end));
}

void kw_pdf_settle(fz_context *ctx, pdf_document *pdf, kw_pdf_places *places)
{
    // A repair, during the first reading or set off by the visit from the trailer below, gives
    // MuPDF new tables. What was gathered from the old ones no longer fits them.
    const int repaired = pdf->repair_attempted;
    readPlaces(ctx, pdf, places);
    // MuPDF reads the file anew as soon as it misses the object. But perhaps nothing leads there.
    if (places->lost && !pdf->repair_attempted)
        kw_pdf_is_below(ctx, pdf_trailer(ctx, pdf), [](pdf_obj *) { return false; });
    if (pdf->repair_attempted != repaired)
        readPlaces(ctx, pdf, places);
}

void kw_pdf_walk_through(fz_context *ctx, pdf_document *pdf, kw_pdf_findings *findings)
{
    kw_with_new<kw_pdf_tables>(ctx, [=](kw_pdf_tables *tables) {
        tables->repaired = pdf->repair_attempted;
        kw_pdf_run_unrepaired(ctx, pdf, [=] { readTables(ctx, pdf, tables); });
        // What half a walk has found could be taken for the result of a whole one.
        if (!walk(ctx, pdf, *tables, findings))
            *findings = {};
    });
}

bool kw_pdf_make_steady(fz_context *ctx, pdf_document *pdf, bool by_the_letter)
{
    const int64_t most = 100000; // numbers that are left out
    return kw_with_new<kw_pdf_places>(ctx, [=](kw_pdf_places *places) {
        kw_pdf_settle(ctx, pdf, places);
        bool steady = places->doubts.empty() && !places->long_names && !pdf->repair_attempted
            && !(by_the_letter && places->careless);
        // A new object could get a number that is already named somewhere, and the old reference
        // would suddenly lead to it. With 50 entries and 60 named, entry 60 is made, so that the
        // next object gets 61. If the distance is 100000 or more, no entry is made and the file
        // does not count as steady.
        const int64_t first = pdf_xref_len(ctx, pdf), last = places->named;
        if (steady && last >= first) {
            steady = last - first < most;
            if (steady)
                pdf_get_incremental_xref_entry(ctx, pdf, int(last)); // the next one comes behind it
        }
        return steady;
    });
}
