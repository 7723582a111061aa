/*
 * Finds the drawings of a document, that is the contents of pages, forms and glyphs, that fail a
 * given test, and can write them anew. withUnusual is the core: addDrawings gathers them,
 * findUnusual tests them as they are stored in the file and asks MuPDF only about those that fail
 * or are not found there, and the caller's function gets what remains. kw_pdf_clear_drawings notes
 * how the affected pages look before it changes a drawing; kw_pdf_find_changed_look later compares
 * these notes with the written document.
 */
#include "engine/pdf/clear_drawings.h"

#include "engine/fitz/below.h"
#include "engine/fitz/far_places.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/stored_streams.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/entries.h"
#include "engine/pdf/far_drawings.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/proper_drawing.h"
#include "engine/pdf/whole_page.h"
#include "engine/pdf/written_drawing.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

struct Drawing {
    kw_pdf_drawing drawing;
    pdf_obj *page; // null: it is no page's own
};

// Else it is drawn like any form, whatever it calls itself.
bool isPicture(fz_context *ctx, pdf_obj *object)
{
    const auto get = [=](pdf_obj *key) { return pdf_dict_get(ctx, object, key); };
    // A bounding box or pattern type outweighs the rest: a stream with both Width and BBox is
    // gathered and tested as a form.
    return !get(PDF_NAME(BBox)) && !get(PDF_NAME(PatternType))
        && (get(PDF_NAME(Width)) || pdf_name_eq(ctx, get(PDF_NAME(Subtype)), PDF_NAME(Image)));
}

void addDrawings(fz_context *ctx, pdf_document *pdf, kw_pdf_part_walk *walk, std::vector<Drawing> *drawings)
{
    for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i) {
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, i),
                *contents = pdf_dict_get(ctx, page, PDF_NAME(Contents)),
                *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots)),
                *resources = pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources));
        // A page without contents still has its resources and the looks of its annotations
        // searched.
        if (contents)
            drawings->push_back({ { contents, resources, kw_pdf_drawing::Page }, page });
        walk->open.assign(1, { resources, KIND_RESOURCES, resources });
        for (int k = 0; k < pdf_array_len(ctx, annots); ++k)
            walk->open.push_back(
                { pdf_dict_get(ctx, pdf_array_get(ctx, annots, k), PDF_NAME(AP)), KIND_LOOKS, resources });
        kw_pdf_find_part(ctx, walk, [=](const kw_pdf_part &part) {
            const bool isLetter = part.kind == KIND_LETTER;
            if (pdf_is_stream(ctx, part.object)
                && (isLetter || (part.kind == KIND_DRAWING && !isPicture(ctx, part.object))))
                drawings->push_back({ { part.object, part.resources,
                                          isLetter ? kw_pdf_drawing::Glyph : kw_pdf_drawing::Form },
                    nullptr });
            return false;
        });
    }
}

using Streams = std::vector<kw_pdf_stored_stream>;

bool addKnown(fz_context *ctx, const Streams *known, pdf_obj *stream, kw_pdf_stored_text *text)
{
    // A direct object has no number and is treated as number 0. An entry without `begin` means
    // that the stream's place is not known, and the caller has to look for it.
    const size_t number = pdf_is_indirect(ctx, stream) ? size_t(pdf_to_num(ctx, stream)) : 0;
    if (!known || number >= known->size() || !(*known)[number].begin)
        return false;
    text->push_back((*known)[number]);
    return true;
}

bool addStored(
    fz_context *ctx, pdf_document *pdf, const Streams *known, pdf_obj *content, kw_pdf_stored_text *text)
{
    if (addKnown(ctx, known, content, text))
        return true;
    if (!pdf_is_array(ctx, content))
        return kw_pdf_add_stored(ctx, pdf, content, text);
    for (int i = 0; i < pdf_array_len(ctx, content); ++i) {
        pdf_obj *const part = pdf_array_get(ctx, content, i);
        // One part that is not found spoils the whole, since a drawing may go on from one stream
        // into the next. The parts added so far stay in `text`; findUnusual throws them away with
        // it.
        if (!addKnown(ctx, known, part, text) && !kw_pdf_add_stored(ctx, pdf, part, text))
            return false;
    }
    return true;
}

// Null when it cannot be read.
fz_buffer *load(fz_context *ctx, pdf_document *pdf, const Drawing &drawing)
{
    fz_stream *stream = nullptr;
    fz_buffer *bytes = nullptr;
    fz_var(stream);
    fz_var(bytes);
    fz_try(ctx)
    {
        // The contents of a page may be an array of streams, which pdf_open_contents_stream reads
        // as one; forms and glyphs are single streams.
        stream = drawing.page ? pdf_open_contents_stream(ctx, pdf, drawing.drawing.content)
                              : pdf_open_stream(ctx, drawing.drawing.content);
        bytes = kw_read_drawing(ctx, stream);
    }
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx)
    {
        // Lack of memory and OFD_ERROR_RESOURCE say nothing about the drawing and are raised.
        // Anything else becomes a warning and null, which isUsual takes for usual unless something
        // was lost.
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        if (ofd_caught(ctx) == OFD_ERROR_RESOURCE) // others may have the patience
            fz_rethrow(ctx);
        fz_warn(ctx, "a drawing cannot be read: %s", fz_caught_message(ctx));
        bytes = nullptr;
    }
    return bytes;
}

using IsUsual = bool (*)(std::string_view text, bool is_page);

bool isUsual(fz_context *ctx, pdf_document *pdf, const Drawing &drawing, IsUsual is)
{
    // Called for its effect: what earlier reads lost must not count against this drawing. The
    // second call has to come after `load`.
    kw_pdf_take_lost();
    fz_buffer *bytes = load(ctx, pdf, drawing);
    // Others may show what is lost here.
    const bool usual = !kw_pdf_take_lost()
        && (!bytes || is({ reinterpret_cast<const char *>(bytes->data), bytes->len }, drawing.page));
    fz_drop_buffer(ctx, bytes);
    return usual;
}

struct Search {
    kw_pdf_part_walk walk;
    std::vector<Drawing> drawings;
    // `texts` and `stored` grow together: texts[k] belongs to drawings[stored[k]]. If of drawings
    // 0 to 3 only 1 is not found in the file, `stored` is 0, 2, 3, and the suspect 1 is drawing 2.
    std::vector<kw_pdf_stored_text> texts;
    std::vector<size_t> suspects;        // by their places there
    std::vector<size_t> stored, unusual; // by their places among the drawings
};

// Those that `is(text, is_page)` does not hold for.
void findUnusual(fz_context *ctx, pdf_document *pdf, const Streams *known, IsUsual is, Search *all)
{
    addDrawings(ctx, pdf, &all->walk, &all->drawings);
    const std::vector<Drawing> &drawings = all->drawings;
    for (size_t i = 0; i < drawings.size(); ++i) {
        all->texts.emplace_back();
        if (addStored(ctx, pdf, known, drawings[i].drawing.content, &all->texts.back())) {
            all->stored.push_back(i);
            continue;
        }
        all->texts.pop_back();
        if (!isUsual(ctx, pdf, drawings[i], is))
            all->unusual.push_back(i);
    }
    all->suspects = kw_pdf_find_unusual(pdf->file, all->texts,
        [=](size_t i, std::string_view text) { return is(text, all->drawings[all->stored[i]].page); });
    for (const size_t i : all->suspects) // perhaps only MuPDF can read it
        if (!isUsual(ctx, pdf, drawings[all->stored[i]], is))
            all->unusual.push_back(all->stored[i]);
}

template <class Use>
void withUnusual(fz_context *ctx, pdf_document *pdf, const Streams *known, IsUsual is, const Use &use)
{
    // The search lives only while `use` runs, so callers bring their results out through
    // references, like `clear` and `doubts`.
    kw_with_new<Search>(ctx, [=, &use](Search *all) {
        findUnusual(ctx, pdf, known, is, all);
        use(*all);
    });
}

bool isProper(std::string_view text, bool is_page) { return !kw_pdf_fault_in_drawing(text, is_page); }

// A page gets a new stream, while a form or glyph is updated under its old number, so that
// whatever refers to it shows the new bytes. The 0 says that these are not compressed.
void put(fz_context *ctx, pdf_document *pdf, const Drawing &drawing)
{
    fz_buffer *bytes = kw_pdf_write_drawing(ctx, pdf, drawing.drawing);
    fz_try(ctx)
    {
        if (drawing.page) // other pages may have parts of it
            pdf_dict_put_drop(
                ctx, drawing.page, PDF_NAME(Contents), pdf_add_stream(ctx, pdf, bytes, nullptr, 0));
        else
            pdf_update_stream(ctx, pdf, drawing.drawing.content, bytes, 0);
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- what pages look like ----

// Nothing but zeros when the page cannot be drawn, or not all of it: then nobody has seen it.
void noteLook(fz_context *ctx, pdf_document *pdf, int number, unsigned char (&digest)[16])
{
    fz_page *page = nullptr;
    fz_display_list *list = nullptr;
    fz_pixmap *pixels = nullptr;
    fz_var(page);
    fz_var(list);
    fz_var(pixels);
    fz_try(ctx)
    {
        page = kw_pdf_load_filled_page(ctx, &pdf->super, number);
        const fz_rect bounds = fz_bound_page(ctx, page);
        list = kw_record_whole_page(ctx, page);
        // A page of 612 by 792 points would allow a zoom of 2.03 and gets the usual 4/3, so 816 by
        // 1056 pixels. One of 2000 by 4000 gets 0.5, so 1000 by 2000, the 2 million allowed. An
        // area below 1 counts as 1, so that an empty page does not divide by zero.
        const float most = 2e6f, usual = 4.f / 3,
                    area = std::max(1.f, (bounds.x1 - bounds.x0) * (bounds.y1 - bounds.y0)),
                    zoom = std::min(usual, std::sqrt(most / area));
        pixels = fz_new_pixmap_from_display_list(ctx, list, fz_scale(zoom, zoom), fz_device_rgb(ctx), 0);
        fz_md5_pixmap(ctx, pixels, digest);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, pixels);
        fz_drop_display_list(ctx, list);
        fz_drop_page(ctx, page);
    }
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        // Zeros compare as equal, so a page that fails both times counts as unchanged, and one
        // that fails only once as changed.
        memset(digest, 0, sizeof digest);
    }
}

// Whether the page has one of these.
bool shows(fz_context *ctx, pdf_obj *page, const Search &all)
{
    const std::vector<Drawing> &drawings = all.drawings;
    const auto isOne = [&](pdf_obj *object) {
        return pdf_is_stream(ctx, object)
            && std::any_of(all.unusual.begin(), all.unusual.end(), [&](size_t i) {
                   return !drawings[i].page && !pdf_objcmp(ctx, drawings[i].drawing.content, object);
               });
    };
    // The page's own contents are asked first, as this needs no search. Resources and annotations
    // are walked only when a form or glyph is among the unusual ones.
    bool found = std::any_of(
             all.unusual.begin(), all.unusual.end(), [&](size_t i) { return drawings[i].page == page; }),
         others = std::any_of(
             all.unusual.begin(), all.unusual.end(), [&](size_t i) { return !drawings[i].page; });
    if (found || !others)
        return found;
    pdf_obj *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    found = kw_pdf_is_below(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), isOne);
    for (int i = 0; i < pdf_array_len(ctx, annots) && !found; ++i)
        found = kw_pdf_is_below(ctx, pdf_dict_get(ctx, pdf_array_get(ctx, annots, i), PDF_NAME(AP)), isOne);
    return found;
}

} // namespace

kw_pdf_drawing_doubts kw_pdf_doubt_drawings(fz_context *ctx, pdf_document *pdf, const Streams *known)
{
    // Both hold for a drawing that raises no doubt, so the joint test below gathers what fails
    // either, and `is` then asks each question by itself.
    static const IsUsual endsLate = [](std::string_view text,
                                        bool) { return !kw_pdf_ends_drawing_early(text); },
                         isNear = [](std::string_view text, bool) { return !kw_pdf_names_far_places(text); };
    const int most = 100; // pages that are looked at closely: few programs write such numbers
    kw_pdf_drawing_doubts doubts = {};
    withUnusual(
        ctx, pdf, known,
        [](std::string_view text, bool is_page) { return endsLate(text, is_page) && isNear(text, is_page); },
        [&](Search &all) {
            const auto is = [&](size_t i, IsUsual usual) {
                return isUsual(ctx, pdf, all.drawings[i], usual);
            };
            std::vector<size_t> &far = all.unusual;
            for (const size_t i : far)
                doubts.end_early = doubts.end_early || !is(i, endsLate);
            // This comes after the loop above, which still needs the drawings that only end early.
            // What stays names far places, and `shows` looks for just these, since `far` is the
            // search's own list.
            far.erase(
                std::remove_if(far.begin(), far.end(), [&](size_t i) { return is(i, isNear); }), far.end());
            int looks = 0;
            for (int i = 0; i < pdf_count_pages(ctx, pdf) && !far.empty() && !doubts.far_page; ++i) {
                pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, i);
                // Only pages that show such a drawing count towards the limit. After 100 of them
                // without a find, the next is reported as far without a closer look.
                if (shows(ctx, page, all) && (++looks > most || kw_pdf_draws_from_far(ctx, pdf, page)))
                    doubts.far_page = i + 1;
            }
        });
    return doubts;
}

bool kw_pdf_has_clear_drawings(fz_context *ctx, pdf_document *pdf)
{
    bool clear = false;
    // A drawing that cannot be read counts as clear, as long as nothing was lost in reading it.
    withUnusual(ctx, pdf, nullptr, isProper, [&](const Search &all) { clear = all.unusual.empty(); });
    return clear;
}

void kw_pdf_clear_drawings(fz_context *ctx, pdf_document *pdf, kw_pdf_page_looks *looks)
{
    withUnusual(ctx, pdf, nullptr, isProper, [&](const Search &all) {
        // MuPDF takes an entry that leads nowhere for an empty one. In a file that is written anew there is
        // none, as the standard has it (7.3.10).
        const bool lacks = kw_pdf_is_below(ctx, pdf_trailer(ctx, pdf),
            [=](pdf_obj *object) { return pdf_is_indirect(ctx, object) && pdf_is_null(ctx, object); });
        // This has to run before any drawing is put: afterwards the pages would be drawn from the
        // new streams, and there would be nothing to compare with.
        for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i)
            if (lacks || shows(ctx, pdf_lookup_page_obj(ctx, pdf, i), all)) {
                looks->push_back({ i, {} });
                noteLook(ctx, pdf, i, looks->back().digest);
            }
        for (const size_t i : all.unusual)
            put(ctx, pdf, all.drawings[i]);
    });
}

int kw_pdf_find_changed_look(fz_context *ctx, pdf_document *pdf, const kw_pdf_page_looks &looks)
{
    if (!looks.empty())
        fz_empty_store(ctx); // it finds a font without a number by its entries, in whatever document
    // The looks were noted in rising order, so the first difference is on the lowest page. A page
    // that is no longer there gives zeros and so differs from any look that was drawn.
    for (const kw_pdf_page_look &look : looks) {
        unsigned char digest[sizeof look.digest];
        noteLook(ctx, pdf, look.page, digest);
        if (memcmp(digest, look.digest, sizeof digest) != 0)
            return look.page + 1;
    }
    return 0;
}
