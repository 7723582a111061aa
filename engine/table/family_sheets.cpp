// Pages on sheets of paper, as a PDF file that a printer or a reader takes. Plain pages of PDF documents go
// there as they are, all others are drawn: in letters and lines where the PDF device can write all of a page,
// else as a picture.
#include "engine/convert/read_back.h"
#include "engine/fitz/packed_image.h"
#include "engine/mupdf/layer_rules.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/fonts.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/plain.h"
#include "engine/pdf/page_edges.h"
#include "engine/pdf/sheets.h"
#include "engine/pdf/struck_seals.h"
#include "engine/pdf/whole_page.h"
#include "engine/table/kind.h"
#include "engine/table/print_job.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <unistd.h>
#include <vector>

struct sheet_form {
    pdf_obj *form;
    fz_matrix toPage;
};

struct kwpw_sheets {
    kwpw_document *doc; // whose pages these are
    bool ownsDoc;       // none: there are only pictures
    kw_pdf_sheets *sheets;
    std::string path;
    bool reaches;                             // some pages may draw beyond their edge
    bool covers;                              // some have masks
    std::unique_ptr<kw_covered_text> covered; // by masks for paper; null: nobody has asked

    std::map<int, bool> plain; // pages that were looked at
    int ahead = 1;             // how many are looked at next
    std::vector<int> put;      // pages that stand on the sheets

    // The page that was put last is read once, however many pieces of it follow.
    int page;
    unsigned flags;
    float dpi;
    bool
        hasForms; // the page stands in the file as these, else they are below its picture, drawn from the job
    std::vector<sheet_form> forms;
    print_job job;
};

kwpw_document *kwpw_owner(kwpw_sheets *sheets) { return sheets ? sheets->doc : nullptr; }

namespace {

const int piecePixels = 1 << 24; // drawn at once

void addAsPicture(fz_context *ctx, kwpw_sheets *sheets, const print_job *job, fz_rect place)
{
    const int width = job->box.x1, height = job->box.y1;
    const int rows = std::max(1, piecePixels / std::max(1, width));
    const float across = (place.x1 - place.x0) / float(width), down = (place.y1 - place.y0) / float(height);
    for (int top = 0; top < height; top += rows) {
        // Each piece reaches a little below the next one: no reader shows a seam.
        const fz_irect box = { 0, top, width, std::min(top + rows + 2, height) };
        fz_pixmap *pixmap = drawPart(ctx, job, box);
        fz_image *image = nullptr;
        fz_var(image);
        fz_try(ctx)
        {
            // A sheet keeps all its pictures until it ends.
            image = kw_new_packed_image(ctx, pixmap);
            kw_pdf_sheet_add_image(ctx, sheets->sheets, image,
                { place.x0, place.y0 + float(box.y0) * down, place.x0 + float(width) * across,
                    place.y0 + float(box.y1) * down });
        }
        fz_always(ctx)
        {
            fz_drop_image(ctx, image);
            fz_drop_pixmap(ctx, pixmap);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

void forgetPage(fz_context *ctx, kwpw_sheets *sheets)
{
    for (const sheet_form &own : sheets->forms)
        pdf_drop_obj(ctx, own.form);
    sheets->forms.clear();
    sheets->hasForms = false;
    dropJob(ctx, &sheets->job);
    sheets->job = {};
    sheets->page = 0;
}

void addForms(fz_context *ctx, kwpw_sheets *sheets, const print_job *job, fz_rect place)
{
    const fz_matrix toPlace = { (place.x1 - place.x0) / float(job->box.x1), 0, 0,
        (place.y1 - place.y0) / float(job->box.y1), place.x0, place.y0 };
    for (const sheet_form &own : sheets->forms)
        kw_pdf_sheet_add_form(
            ctx, sheets->sheets, own.form, fz_concat(fz_concat(own.toPage, job->matrix), toPlace), place);
}

void importAnnot(fz_context *ctx, kwpw_sheets *sheets, unsigned flags, pdf_annot *annot)
{
    fz_matrix toPage;
    pdf_obj *form = isPrinted(ctx, annot, flags) ? kw_pdf_import_annot(ctx, sheets->sheets, annot, &toPage)
                                                 : nullptr;
    if (form)
        sheets->forms.push_back({ form, toPage });
}

bool hasGraySeals(fz_context *ctx, pdf_page *page)
{
    pdf_annot *widget = pdf_first_widget(ctx, page);
    while (widget && kw_pdf_seal_printing(ctx, widget) != SEAL_PRINTED_GRAY)
        widget = pdf_next_widget(ctx, widget);
    return widget;
}

bool isPlain(fz_context *ctx, kwpw_sheets *sheets, int page)
{
    pdf_document *const pdf = sheets->doc->pdf;
    std::map<int, bool> &plain = sheets->plain;
    if (!plain.count(page)) {
        const int more = sheets->ahead - 1, first = plain.count(page + 1) ? std::max(page - more, 1) : page,
                  last = std::min(first == page ? page + more : page, pdf_count_pages(ctx, pdf));
        kw_with_new<kw_pdf_oddities>(ctx, [&](kw_pdf_oddities *odd) {
            kw_pdf_find_odd(ctx, pdf, odd, first, last);
            for (int i = first; i <= last; ++i)
                plain.emplace(i, true);
            for (const kw_pdf_odd &one : *odd)
                if (one.drawing)
                    plain[one.page] = false;
        });
        sheets->ahead = 4 * (last - first + 1);
    }
    return plain[page] && !kw_pdf_count_layers(ctx, pdf);
}

// Whether the page has, where nobody sees it, what a mask for paper covers on another one.
bool drawsCovered(fz_context *ctx, kwpw_sheets *sheets)
{
    fz_document *const doc = sheets->doc->doc;
    if (!sheets->covered) {
        sheets->covered.reset(new kw_covered_text);
        if (kw_any_masked(ctx, doc, true))
            kw_with_new<std::vector<int>>(ctx, [=](std::vector<int> *pages) {
                for (int page = 1; page <= fz_count_pages(ctx, doc); ++page)
                    pages->push_back(page);
                kw_find_covered_text(ctx, doc, *pages, sheets->covered.get(), true);
            });
    }
    return kw_draws_covered(ctx, *sheets->covered, sheets->page);
}

// False when the page can only be drawn.
bool importPage(fz_context *ctx, kwpw_sheets *sheets, const print_job *job, unsigned flags)
{
    fz_matrix toPage;
    pdf_page *page = pdf_page_from_fz_page(ctx, job->page);
    if (!isPlain(ctx, sheets, sheets->page) || kw_has_masks(ctx, job->page)
        || kw_pdf_fill_fields(ctx, job->page) || hasGraySeals(ctx, page)
        || kw_pdf_lacks_fonts(ctx, page->obj) // a printer would take others
        || drawsCovered(ctx, sheets))
        return false;
    sheets->reaches |= kw_pdf_may_reach_far(ctx, page->obj);
    if (flags & PRINT_CONTENT) {
        kw_check_printed(ctx, page);
        pdf_obj *form = kw_pdf_import_form(ctx, sheets->sheets, page, &toPage);
        sheets->forms.push_back({ form, toPage });
    }
    pdf_update_page(ctx, page); // gives annotations without looks some
    const auto import = [&](pdf_annot *annot) { importAnnot(ctx, sheets, flags, annot); };
    kw_pdf_use_fields(ctx, page, true, true, import);
    for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot))
        import(annot);
    kw_pdf_use_fields(ctx, page, true, false, import);
    return true;
}

// What was not printed does not go along either.
void cutLeftOut(fz_context *ctx, const kwpw_sheets *sheets)
{
    if (!sheets->doc->doc)
        return;
    const bool partial = sheets->covers || !kw_are_all_pages(ctx, sheets->doc->doc, sheets->put)
        || kw_pdf_skips_letters(ctx, sheets->sheets);
    if (partial || sheets->reaches)
        kw_pdf_cut_sheets(ctx, sheets->path.c_str(), partial);
}

// What masks cover on paper is in no part of the file.
void readBack(fz_context *ctx, const kwpw_sheets *sheets)
{
    if (!sheets->doc->doc)
        return;
    kw_with_new<kw_secrets>(ctx, [=](kw_secrets *secrets) {
        kw_add_secrets(ctx, sheets->doc->doc, sheets->put, secrets, true);
        if (!secrets->empty())
            kw_with(ctx, fz_open_file(ctx, sheets->path.c_str()), fz_drop_stream,
                [=](fz_stream *file) { kw_read_back(ctx, file, *secrets); });
    });
}

// What becomes a picture has its letters below that, and can be searched.
bool drawPage(fz_context *ctx, kwpw_sheets *sheets, const print_job *job)
{
    const auto add = [=](fz_display_list *list) {
        fz_matrix toPage;
        pdf_obj *form = kw_pdf_draw_form(ctx, sheets->sheets, list, job->bounds, &toPage);
        sheets->forms.push_back({ form, toPage });
    };
    const bool isCovered = kw_has_masks(ctx, job->page),
               isWhole = !isCovered && kw_pdf_device_can_write(ctx, job->list) && !drawsCovered(ctx, sheets);
    sheets->covers = sheets->covers || isCovered;
    if (isWhole) {
        sheets->reaches = sheets->reaches || kw_draws_beyond_edge(ctx, job->page);
        add(job->list);
    } else {
        kw_with(ctx, kw_letters_beside_masks(ctx, job->page, job->list), fz_drop_display_list,
            [=](fz_display_list *letters) {
                if (kw_pdf_device_can_write(ctx, letters))
                    add(letters);
            });
    }
    return isWhole;
}

// Where that fails, the page can still be drawn.
void makeForms(kwpw_sheets *sheets)
{
    for (const bool import : { true, false }) { // for that nothing needs to be recorded
        const auto make = [&](fz_context *ctx, print_job *job) {
            sheets->hasForms = import ? importPage(ctx, sheets, job, sheets->flags)
                                      : drawPage(ctx, sheets, job);
        };
        if (!sheets->hasForms && (!import || sheets->doc->kind->has_pdf_pages))
            withJob(sheets->doc, sheets->page, import ? 0 : sheets->flags, sheets->dpi, __func__, make, true);
    }
}

} // namespace

kwpw_sheets *kwpw_new_sheets(kwpw_document *doc, const char *path)
{
    kwpw_document *owner = doc ? doc : kwpw_new_handle();
    if (!path || !owner)
        return nullptr;
    auto sheets = new kwpw_sheets{};
    sheets->doc = owner;
    sheets->ownsDoc = !doc;
    sheets->path = path;
    if (kwpw_guard(owner, __func__, [&](fz_context *ctx) { sheets->sheets = kw_pdf_new_sheets(ctx, path); })
        == KWPW_OK)
        return sheets;
    kwpw_sheets_end(sheets, 0);
    return nullptr;
}

kwpw_result kwpw_sheets_begin(kwpw_sheets *sheets, float width, float height)
{
    if (!sheets || !(width > 0) || !(height > 0))
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(sheets->doc, __func__,
        [&](fz_context *ctx) { kw_pdf_begin_sheet(ctx, sheets->sheets, width, height); });
}

kwpw_result kwpw_sheets_add_page(kwpw_sheets *sheets, int page, int rotation, const float rect[4],
    const float place[4], unsigned flags, float dpi)
{
    if (!sheets || !sheets->doc->doc || !rect || !place || !kw_pdf_has_sheet(sheets->sheets) || !(dpi > 0))
        return KWPW_BAD_ARGUMENT;
    const fz_rect to = toRect(place), from = toPoints(sheets->doc, toRect(rect));
    if (fz_is_empty_rect(to) || fz_is_empty_rect(from))
        return KWPW_OK;
    if (sheets->page != page || sheets->flags != flags || sheets->dpi != dpi) {
        forgetPage(sheets->doc->ctx, sheets);
        sheets->page = page;
        sheets->flags = flags;
        sheets->dpi = dpi;
        if (!(flags & (PRINT_GRAY | PRINT_AS_PICTURE)))
            makeForms(sheets);
    }
    const int turn = turnOf(rotation, flags);
    const float resolution = dpi * (to.x1 - to.x0) / (turn % 180 ? from.y1 - from.y0 : from.x1 - from.x0);
    const kwpw_result result = kwpw_guard(sheets->doc, __func__, [&](fz_context *ctx) {
        print_job *job = &sheets->job;
        if (!sheets->hasForms && !job->list) {
            job->doc = sheets->doc;
            job->finest = dpi;
            loadJob(ctx, job, page, flags);
        }
        ::place(job, from, resolution, turn);
        addForms(ctx, sheets, job, to);
        if (!sheets->hasForms)
            addAsPicture(ctx, sheets, job, to);
    });
    if (result != KWPW_OK)
        forgetPage(sheets->doc->ctx, sheets);
    else if (sheets->put.empty() || sheets->put.back() != page)
        sheets->put.push_back(page);
    return result;
}

// Readers that smooth a picture mix the colours of its transparent pixels into the edge: usually black.
static fz_image *newSheetPicture(fz_context *ctx, fz_buffer *file)
{
    fz_image *image = fz_new_image_from_buffer(ctx, file);
    const fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    if (stored && stored->params.type == FZ_IMAGE_JPEG)
        return image;
    fz_pixmap *pixmap = nullptr;
    fz_image *packed = nullptr;
    fz_var(pixmap);
    fz_var(packed);
    fz_try(ctx)
    {
        pixmap = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
        packed = pixmap->alpha ? kw_new_packed_image(ctx, pixmap) : fz_keep_image(ctx, image);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, pixmap);
        fz_drop_image(ctx, image);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return packed;
}

kwpw_result kwpw_sheets_add_picture(kwpw_sheets *sheets, const void *data, int length, const float place[4])
{
    if (!sheets || !data || length <= 0 || !place || !kw_pdf_has_sheet(sheets->sheets))
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(sheets->doc, __func__, [&](fz_context *ctx) {
        fz_buffer *file = fz_new_buffer_from_copied_data(
            ctx, static_cast<const unsigned char *>(data), size_t(length));
        fz_image *image = nullptr;
        fz_var(image);
        fz_try(ctx)
        {
            image = newSheetPicture(ctx, file);
            kw_pdf_sheet_add_image(ctx, sheets->sheets, image, toRect(place));
        }
        fz_always(ctx)
        {
            fz_drop_image(ctx, image);
            fz_drop_buffer(ctx, file);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

kwpw_result kwpw_sheets_end(kwpw_sheets *sheets, int complete)
{
    if (!sheets)
        return KWPW_BAD_ARGUMENT;
    kwpw_result result = KWPW_OK;
    {
        kwpw_lock lock(sheets->doc);
        if (complete)
            result = kwpw_guard(sheets->doc, __func__, [&](fz_context *ctx) {
                kw_pdf_close_sheets(ctx, sheets->sheets);
                cutLeftOut(ctx, sheets);
                readBack(ctx, sheets);
            });
        if (complete && result != KWPW_OK) // nobody gets a part of it
            unlink(sheets->path.c_str());
        if (complete && result == KWPW_OK)
            result = kwpw_tell_damage(sheets->doc, sheets->put);
        forgetPage(sheets->doc->ctx, sheets);
        kw_pdf_drop_sheets(sheets->doc->ctx, sheets->sheets);
    }
    if (sheets->ownsDoc)
        kwpw_close_document(sheets->doc);
    delete sheets;
    return result;
}
