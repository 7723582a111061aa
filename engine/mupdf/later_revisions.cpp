// Incremental updates that came after a signature: what they say now can be written as one, so that nothing
// stays in the file that was taken away since.
#include "engine/fitz/errors.h"
#include "engine/mupdf/document_state.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <set>

namespace {

// Where the table stands that the revision's last words name; 0: they name none.
int64_t tableBefore(fz_context *ctx, const pdf_document *pdf, int64_t end)
{
    const char mark[] = "startxref";
    // The last byte stays zero even after a full read, so strtoll ends inside the array.
    char tail[1024 + 1] = {};
    // With an end of 5000 this begins at 3976; with one of 300 it begins at 0 and reads 300 bytes.
    const int64_t begin = std::max<int64_t>(end - int64_t(sizeof tail - 1), 0);
    fz_seek(ctx, pdf->file, begin, SEEK_SET);
    const size_t count = fz_read(
        ctx, pdf->file, reinterpret_cast<unsigned char *>(tail), size_t(end - begin));
    // The last mark counts, since the tail of a short update may also hold that of the revision
    // before.
    const char *found = std::find_end(tail, tail + count, mark, mark + strlen(mark));
    return found == tail + count ? 0 : strtoll(found + strlen(mark), nullptr, 10);
}

// The first one that this revision had already; the number of all when there is none.
int sectionAt(fz_context *ctx, const pdf_document *pdf, int64_t place)
{
    // Sections run from new to old, and each trailer's Prev gives the place of the next. With no
    // incremental sections, startxref 900 and a first Prev of 500, looking for 500 gives section
    // 1.
    int64_t at = pdf->startxref;
    int section = pdf->num_incremental_sections;
    for (; section < pdf->num_xref_sections && at != place; ++section)
        at = pdf_to_int64(ctx, pdf_dict_get(ctx, pdf->xref_sections[section].trailer, PDF_NAME(Prev)));
    return section;
}

// The same for the revision that ends there.
int sectionBefore(fz_context *ctx, const pdf_document *pdf, int64_t end, int64_t *place)
{
    *place = tableBefore(ctx, pdf, end);
    return *place > 0 ? sectionAt(ctx, pdf, *place) : pdf->num_xref_sections;
}

// Type 0 marks a number that this section says nothing about; freed numbers are taken along.
void addNumbers(const pdf_xref &section, std::set<int> *numbers)
{
    for (const pdf_xref_subsec *part = section.subsec; part; part = part->next)
        for (int i = 0; i < part->len; ++i)
            if (part->table[i].type)
                numbers->insert(part->start + i);
}

// Brings the object's present state into the incremental section; a freed number has no object to
// copy, so only its entry is marked.
void count(fz_context *ctx, pdf_document *pdf, int number)
{
    if (pdf_get_xref_entry_no_null(ctx, pdf, number)->type == 'f')
        pdf_get_incremental_xref_entry(ctx, pdf, number)->type = 'f';
    else
        pdf_xref_ensure_incremental_object(ctx, pdf, number);
}

// Whether it says what it said in that revision. Of streams that is not told.
bool isSame(fz_context *ctx, pdf_document *pdf, int number, int section)
{
    // Lookups begin at xref_base, so moving it to the older section loads the object as it was
    // then. It must be put back even when loading throws, or later lookups would miss the newer
    // sections.
    const int base = pdf->xref_base;
    pdf_obj *old = nullptr, *now = nullptr;
    bool same = false;
    fz_var(old);
    fz_var(now);
    fz_var(same);
    fz_try(ctx)
    {
        now = pdf_load_object(ctx, pdf, number);
        pdf->xref_base = section;
        old = pdf_load_object(ctx, pdf, number);
        same = !pdf_objcmp(ctx, old, now) && !pdf_obj_num_is_stream(ctx, pdf, number); // then
        pdf->xref_base = base;
        same = same && !pdf_obj_num_is_stream(ctx, pdf, number);
    }
    fz_always(ctx)
    {
        pdf->xref_base = base;
        pdf_drop_obj(ctx, old);
        pdf_drop_obj(ctx, now);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return same;
}

void countUntil(fz_context *ctx, pdf_document *pdf, int section, int length, std::vector<int> *same)
{
    // Counted from the oldest end, because count() may put a new section in front and shift the
    // indexes: of 5 sections, section 2 leaves 3, and with 6 it is found again at 6 - 3 = 3.
    const int known = pdf->num_xref_sections - section;
    kw_with_new<std::set<int>>(ctx, [=](std::set<int> *numbers) {
        for (int i = pdf->num_incremental_sections; i < section; ++i)
            addNumbers(pdf->xref_sections[i], numbers);
        // Number 0 heads the list of free entries and is no object.
        numbers->erase(0);
        for (const int number : *numbers)
            count(ctx, pdf, number);
        for (const int number : *numbers)
            if (number < length && isSame(ctx, pdf, number, pdf->num_xref_sections - known))
                same->push_back(number);
    });
}

} // namespace

// Returns the place of the old revision's table, or 0 when it is not found; length and same are
// then left alone. Otherwise numbers from length on are new since, and same gains those below it
// that are unchanged.
int64_t kw_pdf_change_since(
    fz_context *ctx, pdf_document *pdf, int64_t end, int *length, std::vector<int> *same)
{
    int64_t place = 0;
    const int section = sectionBefore(ctx, pdf, end, &place);
    if (section == pdf->num_xref_sections)
        return 0;
    *length = 0;
    for (int i = section; i < pdf->num_xref_sections; ++i)
        *length = std::max(*length, pdf->xref_sections[i].num_objects);
    countUntil(ctx, pdf, section, *length, same);
    return place;
}

// The newest entry within that revision decides, so an object freed by then counts as absent even
// if older sections list it. An unknown revision gives false.
bool kw_pdf_had_object(fz_context *ctx, const pdf_document *pdf, int64_t end, int number)
{
    int64_t place = 0;
    for (int i = sectionBefore(ctx, pdf, end, &place); i < pdf->num_xref_sections; ++i)
        for (const pdf_xref_subsec *part = pdf->xref_sections[i].subsec; part; part = part->next) {
            const int at = number - part->start;
            const char type = at >= 0 && at < part->len ? part->table[at].type : 0;
            if (type)
                return type != 'f';
        }
    return false;
}
