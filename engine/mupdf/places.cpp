#include "engine/mupdf/places.h"

#include "engine/fitz/below.h"
#include "engine/fitz/twin_keys.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/stored_streams.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>

namespace {

const char mark[] = "endstream";
const size_t markLength = sizeof mark - 1;

struct reading {
    pdf_document *pdf;
    kw_pdf_places *places;
    std::map<int64_t, int64_t> marks; // where one ends, and from where it was the next
    int64_t parsed;                   // bytes
    std::set<int> packing;            // objects, by number
    std::vector<pdf_obj *> open;      // parts of an object, still to be looked at
    bool has_generations;             // other than 0
    bool repaired;
};

// Where the next such word ends; behind the file's end when there is none, 0 when none begins before
// `enough`.
int64_t findWord(
    fz_context *ctx, pdf_document *pdf, const char *word, int64_t from, int64_t enough = INT64_MAX)
{
    const size_t length = strlen(word);
    unsigned char bytes[1 << 12];
    for (size_t size = 32; from < enough; size = sizeof bytes) { // mostly it stands there
        fz_seek(ctx, pdf->file, from, SEEK_SET);
        const size_t count = fz_read(ctx, pdf->file, bytes, size);
        const auto found = std::search(bytes, bytes + count, word, word + length);
        if (found != bytes + count)
            return from + (found - bytes) + int64_t(length);
        if (count < size)
            return pdf->file_size + int64_t(length);
        from += int64_t(count - std::min(count, length - 1));
    }
    return 0;
}

// MuPDF reads a stream on to the next such mark, whatever length it states.
int64_t findMark(fz_context *ctx, reading *all, int64_t from)
{
    const auto known = all->marks.lower_bound(from + int64_t(markLength));
    if (known != all->marks.end() && known->second <= from)
        return known->first;
    const int64_t found = findWord(
                      ctx, all->pdf, mark, from, known == all->marks.end() ? INT64_MAX : known->second),
                  end = found ? found : known->first;
    all->marks[end] = from;
    return end;
}

bool isLineEnd(fz_context *ctx, pdf_document *pdf, int64_t begin, int64_t end) // or nothing
{
    unsigned char bytes[2];
    if (end - begin > 2)
        return false;
    fz_seek(ctx, pdf->file, begin, SEEK_SET);
    const size_t count = fz_read(ctx, pdf->file, bytes, size_t(std::max<int64_t>(end - begin, 0)));
    return std::all_of(bytes, bytes + count, [](int byte) { return byte == '\r' || byte == '\n'; });
}

// Who misses the mark where it should stand looks for it from the stream's beginning, or for the last one
// before the next object.
bool hasOtherEnd(fz_context *ctx, reading *all, int64_t stream, int64_t stated, int64_t end)
{
    if (end > all->pdf->file_size || isLineEnd(ctx, all->pdf, stated, end - int64_t(markLength)))
        return false;
    const int64_t next = findMark(ctx, all, end);
    return findMark(ctx, all, stream) != end
        || (next <= all->pdf->file_size && findWord(ctx, all->pdf, " obj", end) > next);
}

void findTwins(fz_context *ctx, reading *all, int64_t at)
{
    if (all->places->ambiguous)
        return;
    fz_stream *file = all->pdf->file;
    fz_try(ctx)
    {
        fz_seek(ctx, file, at, SEEK_SET);
        if (kw_pdf_glance_at(ctx, file, true) == KW_GLANCE_UNCLEAR) {
            fz_seek(ctx, file, at, SEEK_SET);
            all->places->ambiguous = kw_pdf_has_twin_keys(ctx, file, true);
        }
    }
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY); // what is damaged is nothing to anybody
    all->parsed += fz_tell(ctx, all->pdf->file) - at;
}

bool readNumber(fz_context *ctx, fz_stream *stream, pdf_lexbuf *word, int *number)
{
    const bool is = pdf_lex(ctx, stream, word) == PDF_TOK_INT;
    *number = is ? int(word->i) : 0;
    return is;
}

// Most objects are nothing but a dictionary: these need not be parsed.
kw_pdf_glance glanceAt(fz_context *ctx, const reading *all, int64_t at, int *number, int *generation)
{
    pdf_document *pdf = all->pdf;
    if (all->has_generations)
        return KW_GLANCE_UNCLEAR;
    pdf_lexbuf *word = &pdf->lexbuf.base;
    fz_seek(ctx, pdf->file, at, SEEK_SET);
    return readNumber(ctx, pdf->file, word, number) && readNumber(ctx, pdf->file, word, generation)
            && pdf_lex(ctx, pdf->file, word) == PDF_TOK_OBJ
        ? kw_pdf_glance_at(ctx, pdf->file, true)
        : KW_GLANCE_UNCLEAR;
}

// For some programs a reference of another generation leads nowhere.
void checkReferences(fz_context *ctx, reading *all, pdf_obj *object)
{
    pdf_document *pdf = all->pdf;
    all->open.assign(1, object);
    while (!all->open.empty() && !all->places->ambiguous) {
        pdf_obj *part = all->open.back();
        all->open.pop_back();
        if (pdf_is_indirect(ctx, part)) {
            const int number = pdf_to_num(ctx, part), generation = pdf_to_gen(ctx, part);
            const pdf_xref_entry *entry = number > 0 && number < pdf_xref_len(ctx, pdf)
                ? pdf_get_xref_entry(ctx, pdf, number)
                : nullptr;
            all->places->ambiguous = entry
                && ((entry->type == 'n' && entry->gen != generation) || (entry->type == 'o' && generation));
            continue;
        }
        for (int i = 0; i < pdf_dict_len(ctx, part); ++i)
            all->open.push_back(pdf_dict_get_val(ctx, part, i));
        for (int i = 0; i < pdf_array_len(ctx, part); ++i)
            all->open.push_back(pdf_array_get(ctx, part, i));
    }
}

// False when no object stands there, or another one.
bool addObject(fz_context *ctx, reading *all, int64_t at, int number, int generation)
{
    pdf_document *pdf = all->pdf;
    int foundNumber = number, foundGeneration = generation, lost = 0;
    int64_t stream = 0, end = at;
    kw_pdf_glance look = KW_GLANCE_UNCLEAR;
    pdf_obj *object = nullptr;
    fz_var(look);
    fz_var(object);
    fz_var(end);
    fz_try(ctx)
    {
        look = glanceAt(ctx, all, at, &foundNumber, &foundGeneration);
        if (look != KW_GLANCE_PLAIN) {
            foundNumber = number;
            foundGeneration = generation;
            fz_seek(ctx, pdf->file, at, SEEK_SET);
            object = pdf_parse_ind_obj(ctx, pdf, pdf->file, &foundNumber, &foundGeneration, &stream, &lost);
        }
        end = fz_tell(ctx, pdf->file);
        all->parsed += end - at;
        checkReferences(ctx, all, object);
        if (stream) {
            const int64_t length = pdf_to_int64(ctx, pdf_dict_get(ctx, object, PDF_NAME(Length)));
            const int64_t stated = stream + std::clamp<int64_t>(length, 0, pdf->file_size);
            end = findMark(ctx, all, stated);
            // By that entry the content stands in another file, or is packed, or nothing is said at all.
            all->places->ambiguous = all->places->ambiguous || pdf_dict_get(ctx, object, PDF_NAME(F))
                || hasOtherEnd(ctx, all, stream, stated, end);
        }
    }
    fz_always(ctx) pdf_drop_obj(ctx, object);
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        end = std::max(end, fz_tell(ctx, pdf->file)); // what is damaged inside stays so
        all->parsed += end - at;
    }
    if (lost)
        return false;
    if (look == KW_GLANCE_UNCLEAR)
        findTwins(ctx, all, at);
    all->places->stretches.push_back({ at, end });
    all->places->has_ends = all->places->has_ends && end <= pdf->file_size;
    all->places->ambiguous = all->places->ambiguous || (number && foundGeneration != generation);
    return foundNumber == number;
}

void addTable(fz_context *ctx, reading *all, int64_t at)
{
    if (at <= 0 || at >= all->pdf->file_size)
        return;
    fz_seek(ctx, all->pdf->file, at, SEEK_SET);
    if (fz_peek_byte(ctx, all->pdf->file) != 'x') // those of old are no objects
        addObject(ctx, all, at, 0, 0);
    else
        findTwins(ctx, all, at);
}

bool isChanged(const pdf_document *pdf, int number) // and in memory
{
    for (int i = 0; i < pdf->num_incremental_sections; ++i)
        for (const pdf_xref_subsec *part = pdf->xref_sections[i].subsec; part; part = part->next)
            if (number >= part->start && number < part->start + part->len
                && part->table[number - part->start].type)
                return true;
    return false;
}

void readPackedObject(fz_context *ctx, reading *all, fz_stream *stream, int64_t place, pdf_lexbuf *word)
{
    fz_seek(ctx, stream, place, SEEK_SET);
    pdf_obj *object = pdf_parse_stm_obj(ctx, all->pdf, stream, word);
    fz_try(ctx) checkReferences(ctx, all, object);
    fz_always(ctx) pdf_drop_obj(ctx, object);
    fz_catch(ctx) fz_rethrow(ctx);
}

// An object that packs others begins with their numbers and places.
void readPacked(fz_context *ctx, reading *all, int packing)
{
    pdf_document *pdf = all->pdf;
    fz_buffer *bytes = nullptr;
    fz_stream *stream = nullptr;
    pdf_lexbuf word;
    int number = 0, place = 0;
    const auto known = new std::set<int>, places = new std::set<int>;
    fz_var(bytes);
    fz_var(stream);
    pdf_lexbuf_init(ctx, &word, PDF_LEXBUF_SMALL);
    fz_try(ctx)
    {
        bytes = pdf_load_stream_number(ctx, pdf, packing);
        stream = fz_open_buffer(ctx, bytes);
        pdf_obj *object = pdf_get_xref_entry_no_null(ctx, pdf, packing)->obj;
        for (int left = pdf_dict_get_int(ctx, object, PDF_NAME(N)); left > 0; --left) {
            if (!readNumber(ctx, stream, &word, &number) || !readNumber(ctx, stream, &word, &place))
                break;
            const pdf_xref_entry *entry = number > 0 && number < pdf_xref_len(ctx, pdf)
                ? pdf_get_xref_entry(ctx, pdf, number)
                : nullptr;
            if (!entry || entry->type != 'o' || entry->ofs != packing)
                continue;
            all->places->ambiguous = all->places->ambiguous || !known->insert(number).second;
            places->insert(place);
        }
        const int64_t begin = fz_tell(ctx, stream);
        if (!all->places->ambiguous && kw_pdf_glance_at(ctx, stream, false) == KW_GLANCE_UNCLEAR) {
            fz_seek(ctx, stream, begin, SEEK_SET);
            all->places->ambiguous = kw_pdf_has_twin_keys(ctx, stream, false);
        }
        const int first = pdf_dict_get_int(ctx, object, PDF_NAME(First));
        for (const int each : *places)
            readPackedObject(ctx, all, stream, int64_t(first) + each, &word);
    }
    fz_always(ctx)
    {
        pdf_lexbuf_fin(ctx, &word);
        fz_drop_stream(ctx, stream);
        fz_drop_buffer(ctx, bytes);
        delete known;
        delete places;
    }
    fz_catch(ctx) fz_rethrow_if(ctx, FZ_ERROR_MEMORY); // then nobody reads what it packs
}

struct packs {
    struct heading {
        size_t first, count; // where the objects begin, and how many there are
    };
    std::vector<int> numbers;
    std::vector<heading> headings;
    std::vector<kw_pdf_stored_text> texts;
    std::vector<size_t> unusual;
};

// Whether it packs each object once, and none of them needs a closer look.
bool isUsualPack(std::string_view text, packs::heading heading)
{
    std::vector<size_t> known[2], begins; // numbers and places
    size_t at = 0;
    for (size_t i = 0; i < 2 * heading.count; ++i) {
        at = text.find_first_not_of(" \r\n", at);
        size_t value = 0, digits = 0;
        for (; at < text.size() && text[at] >= '0' && text[at] <= '9' && digits < 10; ++at, ++digits)
            value = value * 10 + size_t(text[at] - '0');
        if (!digits || at > heading.first)
            return false;
        known[i % 2].push_back(value);
    }
    if (heading.first > text.size() || text.find_first_not_of(" \r\n", at) < heading.first
        || kw_pdf_glance_over(text.substr(heading.first), &begins) == KW_GLANCE_UNCLEAR)
        return false;
    for (std::vector<size_t> &each : known)
        std::sort(each.begin(), each.end());
    return std::adjacent_find(known[0].begin(), known[0].end()) == known[0].end()
        && std::includes(begins.begin(), begins.end(), known[1].begin(), known[1].end());
}

void addPack(fz_context *ctx, const reading *all, int number, packs *found)
{
    pdf_obj *stream = pdf_new_indirect(ctx, all->pdf, number, 0);
    found->numbers.push_back(number);
    found->texts.emplace_back();
    fz_try(ctx)
    {
        const int first = pdf_dict_get_int(ctx, stream, PDF_NAME(First)),
                  count = pdf_dict_get_int(ctx, stream, PDF_NAME(N));
        found->headings.push_back({ size_t(std::max(first, 0)), size_t(std::max(count, 0)) });
        if (first <= 0 || count <= 0 || !kw_pdf_add_stored(ctx, all->pdf, stream, &found->texts.back()))
            found->headings.back().first = SIZE_MAX; // readPacked reads it
    }
    fz_always(ctx) pdf_drop_obj(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
}

void readPacks(fz_context *ctx, reading *all)
{
    const auto found = new packs;
    fz_try(ctx)
    {
        for (const int number : all->packing)
            addPack(ctx, all, number, found);
        found->unusual = kw_pdf_find_unusual(
            all->pdf->file, found->texts, [=](size_t i, std::string_view text) {
                return !all->has_generations && isUsualPack(text, found->headings[i]);
            });
        for (const size_t i : found->unusual)
            readPacked(ctx, all, found->numbers[i]);
    }
    fz_always(ctx) delete found;
    fz_catch(ctx) fz_rethrow(ctx);
}

void readAll(fz_context *ctx, reading *all)
{
    pdf_document *pdf = all->pdf;
    const int64_t most = 16 * pdf->file_size; // many objects can say that they stand at one place
    for (int number = 1; number < pdf_xref_len(ctx, pdf) && !all->has_generations; ++number) {
        const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
        all->has_generations = entry && entry->type == 'n' && entry->gen;
    }
    addTable(ctx, all, pdf->startxref);
    for (int i = pdf->num_incremental_sections; i < pdf->num_xref_sections; ++i)
        for (pdf_obj *key : { PDF_NAME(Prev), PDF_NAME(XRefStm) })
            addTable(ctx, all, pdf_to_int64(ctx, pdf_dict_get(ctx, pdf->xref_sections[i].trailer, key)));
    for (int number = 1; number < pdf_xref_len(ctx, pdf); ++number) {
        const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
        if (entry && entry->type == 'o' && entry->ofs > 0 && entry->ofs < pdf_xref_len(ctx, pdf))
            all->packing.insert(int(entry->ofs));
        if (entry && entry->type == 'n' && entry->ofs > 0
            && (all->parsed > most || !addObject(ctx, all, entry->ofs, number, entry->gen))
            && !isChanged(pdf, number))
            all->places->lost = number;
    }
    checkReferences(ctx, all, pdf_trailer(ctx, pdf));
    readPacks(ctx, all);
    all->places->ambiguous = all->places->ambiguous || kw_pdf_begins_twice(ctx, pdf)
        || kw_pdf_lists_twice(ctx, pdf) || kw_pdf_is_searched_otherwise(ctx, pdf, all->repaired);
}

} // namespace

int kw_pdf_places::count_readers(int64_t begin, int64_t end) const
{
    return int(std::count_if(stretches.begin(), stretches.end(),
        [&](const kw_pdf_stretch &stretch) { return stretch.begin < end && stretch.end > begin; }));
}

void kw_pdf_read_places(fz_context *ctx, pdf_document *pdf, kw_pdf_places *places)
{
    const auto all = new reading{ pdf, places, {}, 0, {}, {}, false, pdf->repair_attempted != 0 };
    const int base = pdf->xref_base;
    *places = kw_pdf_places();
    fz_try(ctx)
    {
        pdf->xref_base = pdf->num_incremental_sections;
        kw_pdf_run_unrepaired(ctx, pdf, [&] { readAll(ctx, all); });
    }
    fz_always(ctx)
    {
        pdf->xref_base = base;
        delete all;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_settle(fz_context *ctx, pdf_document *pdf, kw_pdf_places *places)
{
    kw_pdf_read_places(ctx, pdf, places);
    if (!places->lost || pdf->repair_attempted)
        return;
    // MuPDF does it as soon as it misses the object. But perhaps nothing leads there.
    kw_pdf_is_below(ctx, pdf_trailer(ctx, pdf), [](pdf_obj *) { return false; });
    if (pdf->repair_attempted)
        kw_pdf_read_places(ctx, pdf, places);
}

bool kw_pdf_is_steady(fz_context *ctx, pdf_document *pdf)
{
    const auto places = new kw_pdf_places;
    bool steady = false;
    fz_var(steady);
    fz_try(ctx)
    {
        kw_pdf_settle(ctx, pdf, places);
        steady = places->has_ends && !places->ambiguous && !pdf->repair_attempted;
    }
    fz_always(ctx) delete places;
    fz_catch(ctx) fz_rethrow(ctx);
    return steady;
}
