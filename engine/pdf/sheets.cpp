/*
 * Builds a PDF file sheet by sheet without holding all of it in memory. Forms and images become
 * objects of the document in maker and are placed by lines in the sheet's content. When a sheet
 * ends, its page and the new objects are written and deleted; fonts and the document's own objects
 * wait for kw_pdf_close_sheets, which also writes the table of offsets. Begin a sheet before
 * adding to it, close after the last one, and drop in any case. Imports come straight from their
 * document, or through a second one once resources have to be thinned out.
 */
#include "engine/pdf/sheets.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/packed_image.h"
#include "engine/mupdf/graft_map.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/asked_resources.h"
#include "engine/pdf/make_pdf.h"

#include <set>

// Owns what its pointers name. All of them start as null, so kw_pdf_drop_sheets can free it at any
// stage. The object numbers are those of maker.pdf.
struct kw_pdf_sheets {
    fz_output *out = nullptr;
    kw_pdf_maker maker;
    std::vector<int64_t> offsets; // in the file, by object number; 0: not written yet
    std::vector<int> pages;       // object numbers
    // Numbers below it are settled until the end: written, empty, held back, or the document's
    // own.
    int firstUnwritten = 1;
    std::set<int> fonts;              // all objects that belong to fonts: they wait for the last sheet
    pdf_graft_map *grafted = nullptr; // what was imported
    kw_pdf_part_walk walk;            // through that
    pdf_document *between = nullptr;  // where forms lose what they don't ask for
    pdf_graft_map *to_between = nullptr;
    fz_rect bounds = {};          // of the sheet
    pdf_obj *objects = nullptr;   // its forms and images
    fz_buffer *content = nullptr; // null before the first sheet
};

namespace {

const int64_t nowhere = -1; // an offset

// Collects the numbers of everything that the object leads to. A number that is known already ends
// the walk there, so circles end, too.
void holdBack(fz_context *ctx, kw_pdf_sheets *sheets, pdf_obj *object)
{
    if (pdf_is_indirect(ctx, object) && !sheets->fonts.insert(pdf_to_num(ctx, object)).second)
        return;
    for (int i = 0; pdf_is_dict(ctx, object) && i < pdf_dict_len(ctx, object); ++i)
        holdBack(ctx, sheets, pdf_dict_get_val(ctx, object, i));
    for (int i = 0; pdf_is_array(ctx, object) && i < pdf_array_len(ctx, object); ++i)
        holdBack(ctx, sheets, pdf_array_get(ctx, object, i));
}

// Data without a filter is packed here; other data goes out as it is. Length is set to what is
// really written, and the line end before endstream is not part of it.
void writeStream(fz_context *ctx, kw_pdf_sheets *sheets, int number, pdf_obj *object)
{
    fz_buffer *content = pdf_load_raw_stream_number(ctx, sheets->maker.pdf, number), *packed = nullptr;
    // Changed within the try and read after a possible jump out of it, so its value must not live
    // in a register.
    fz_var(packed);
    fz_try(ctx)
    {
        if (!pdf_dict_get(ctx, object, PDF_NAME(Filter))) {
            packed = kw_new_deflated(ctx, content->data, content->len);
            pdf_dict_put(ctx, object, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        }
        fz_buffer *written = packed ? packed : content;
        pdf_dict_put_int(ctx, object, PDF_NAME(Length), int64_t(fz_buffer_storage(ctx, written, nullptr)));
        pdf_print_obj(ctx, sheets->out, object, 1, 0);
        fz_write_string(ctx, sheets->out, "\nstream\n");
        fz_write_buffer(ctx, sheets->out, written);
        fz_write_string(ctx, sheets->out, "\nendstream");
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, packed);
        fz_drop_buffer(ctx, content);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// The offset is taken before the object's first line, because the table has to point there. It is
// not 0, which would mean not written: the file's header stands before it. Afterwards the object
// is deleted, so nothing can change it any more.
void writeObject(fz_context *ctx, kw_pdf_sheets *sheets, int number)
{
    pdf_obj *object = pdf_load_object(ctx, sheets->maker.pdf, number);
    const bool isStream = pdf_obj_num_is_stream(ctx, sheets->maker.pdf, number);
    fz_try(ctx)
    {
        sheets->offsets[size_t(number)] = fz_tell_output(ctx, sheets->out);
        fz_write_printf(ctx, sheets->out, "%d 0 obj\n", number);
        if (isStream)
            writeStream(ctx, sheets, number, object);
        else
            pdf_print_obj(ctx, sheets->out, object, 1, 0);
        fz_write_string(ctx, sheets->out, "\nendobj\n");
    }
    fz_always(ctx) pdf_drop_obj(ctx, object);
    fz_catch(ctx) fz_rethrow(ctx);
    pdf_delete_object(ctx, sheets->maker.pdf, number);
}

// The objects from this number on that are complete.
void writeObjects(fz_context *ctx, kw_pdf_sheets *sheets, int first)
{
    // Everything from first on must be finished, except what is held back. Held back objects keep
    // the offset 0, so they are met again when kw_pdf_close_sheets starts from 1.
    const int end = pdf_xref_len(ctx, sheets->maker.pdf);
    sheets->offsets.resize(size_t(end));
    for (int number = first; number < end; ++number) {
        if (sheets->offsets[size_t(number)] || sheets->fonts.count(number))
            continue;
        if (pdf_get_xref_entry_no_null(ctx, sheets->maker.pdf, number)->type == 'n')
            writeObject(ctx, sheets, number);
        else
            sheets->offsets[size_t(number)] = nowhere; // its document names it, but says nothing there
    }
}

// A borrowed reference, not to be dropped.
pdf_obj *pageTree(fz_context *ctx, pdf_document *pdf)
{
    return pdf_dict_get(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)), PDF_NAME(Pages));
}

// Null content means that no sheet is open: a second call, or endSheet, then does nothing.
void dropSheet(fz_context *ctx, kw_pdf_sheets *sheets)
{
    pdf_drop_obj(ctx, sheets->objects);
    fz_drop_buffer(ctx, sheets->content);
    sheets->objects = nullptr;
    sheets->content = nullptr;
}

void endSheet(fz_context *ctx, kw_pdf_sheets *sheets)
{
    if (!sheets->content)
        return;
    pdf_document *pdf = sheets->maker.pdf;
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 1), *page = nullptr;
    fz_var(page);
    fz_try(ctx)
    {
        pdf_dict_put(ctx, resources, PDF_NAME(XObject), sheets->objects);
        page = pdf_add_page(ctx, pdf, sheets->bounds, 0, resources, sheets->content);
        // pdf_add_page makes the page but does not put it into the tree. The parent has to be
        // named before the page is written below; the tree learns of its pages at the end, from
        // their numbers.
        pdf_dict_put(ctx, page, PDF_NAME(Parent), pageTree(ctx, pdf));
        sheets->pages.push_back(pdf_to_num(ctx, page));
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, page);
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    dropSheet(ctx, sheets);
    writeObjects(ctx, sheets, sheets->firstUnwritten);
    sheets->firstUnwritten = pdf_xref_len(ctx, pdf);
}

// Puts an object on the sheet; `matrix` and `clip` count from the top.
void addObject(fz_context *ctx, kw_pdf_sheets *sheets, pdf_obj *object, fz_matrix matrix, fz_rect clip)
{
    // Names go X0, X1 and so on by the count of entries. Nothing is taken out of a sheet's
    // objects, so no name comes twice.
    char name[16];
    fz_snprintf(name, sizeof name, "X%d", pdf_dict_len(ctx, sheets->objects));
    pdf_dict_puts(ctx, sheets->objects, name, object);
    const float height = sheets->bounds.y1;
    // PDF counts from the bottom, so the matrix gets a flip and the clip is converted: on a sheet
    // 800 high, one from (10, 20) to (110, 220) is written as "10 580 100 200 re". q and Q keep
    // matrix and clip to this object.
    const fz_matrix m = fz_concat(matrix, fz_make_matrix(1, 0, 0, -1, 0, height));
    fz_append_printf(ctx, sheets->content, "q\n%g %g %g %g re W n\n%g %g %g %g %g %g cm\n/%s Do\nQ\n",
        clip.x0, height - clip.y1, clip.x1 - clip.x0, clip.y1 - clip.y0, m.a, m.b, m.c, m.d, m.e, m.f, name);
}

void goBetween(fz_context *ctx, kw_pdf_sheets *sheets)
{
    // The change happens once and stays for all later pages.
    if (sheets->between)
        return;
    sheets->between = pdf_create_document(ctx);
    sheets->to_between = pdf_new_graft_map(ctx, sheets->between);
    sheets->walk = {};
    // A graft map serves one source document, and from now on that is between. What was imported
    // earlier is copied anew if it is needed again.
    pdf_drop_graft_map(ctx, sheets->grafted);
    sheets->grafted = nullptr;
}

// The resources without what the content does not ask for; a new reference.
pdf_obj *newAskedBetween(fz_context *ctx, kw_pdf_sheets *sheets, pdf_obj *resources, fz_buffer *content)
{
    pdf_obj *own = pdf_graft_mapped_object(ctx, sheets->to_between, resources), *form = nullptr,
            *asked = nullptr;
    fz_var(form);
    fz_var(asked);
    fz_try(ctx)
    {
        // A form for the moment, which joins content and resources so that kw_pdf_keep_asked can
        // compare them.
        form = pdf_add_stream(ctx, sheets->between, content, nullptr, 0);
        pdf_dict_put(ctx, form, PDF_NAME(Resources), own);
        kw_pdf_keep_asked(ctx, sheets->between, &sheets->walk, { form, KIND_DRAWING });
        // Read back from the form, whose entry may have changed, and kept, because the form is
        // deleted next.
        asked = pdf_keep_obj(ctx, pdf_dict_get(ctx, form, PDF_NAME(Resources)));
        pdf_delete_object(ctx, sheets->between, pdf_to_num(ctx, form));
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, form);
        pdf_drop_obj(ctx, own);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return asked;
}

// The object, as the sheets' document has it; a new reference.
pdf_obj *newImported(fz_context *ctx, kw_pdf_sheets *sheets, pdf_obj *object)
{
    // One map for the imports of all sheets: what several pages share is copied once. Later sheets
    // get a reference to its number, even if the object has been written and deleted.
    if (!sheets->grafted)
        sheets->grafted = pdf_new_graft_map(ctx, sheets->maker.pdf);
    kw_grow_graft_map(ctx, sheets->grafted);
    return pdf_graft_mapped_object(ctx, sheets->grafted, object);
}

// What the page's content asks for.
pdf_obj *importResources(fz_context *ctx, kw_pdf_sheets *sheets, pdf_page *page, fz_buffer *content)
{
    pdf_obj *resources = kw_pdf_new_asked_resources(ctx, page->doc, { page->obj, KIND_PAGE }),
            *asked = nullptr, *imported = nullptr;
    fz_var(asked);
    fz_var(imported);
    fz_try(ctx)
    {
        // The first page that lists more than it asks for starts the way through between, and
        // takes it itself.
        if (kw_pdf_lists_unasked(ctx, page->doc, &sheets->walk, { resources, KIND_RESOURCES }))
            goBetween(ctx, sheets);
        if (sheets->between && resources)
            asked = newAskedBetween(ctx, sheets, resources, content);
        imported = newImported(ctx, sheets, asked ? asked : resources);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, asked);
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return imported;
}

// super must stay the first member: the callbacks get a pointer to it and cast that back to
// probe_device.
struct probe_device {
    fz_device super;
    bool *fails;
};

void fail(fz_device *device) { *reinterpret_cast<probe_device *>(device)->fails = true; }

// One span is enough to fail: with a Type 3 font, or with one that MuPDF can't write.
void checkFonts(fz_context *ctx, fz_device *device, const fz_text *text)
{
    for (const fz_text_span *span = text->head; span; span = span->next) {
        if (fz_font_t3_procs(ctx, span->font) || !pdf_font_writing_supported(span->font))
            fail(device);
    }
}

} // namespace

kw_pdf_sheets *kw_pdf_new_sheets(fz_context *ctx, const char *path)
{
    kw_pdf_sheets *sheets = new kw_pdf_sheets;
    fz_try(ctx)
    {
        sheets->maker.pdf = kw_pdf_create_document_with_page(ctx, nullptr);
        sheets->firstUnwritten = pdf_xref_len(ctx, sheets->maker.pdf); // its own objects are complete last
        sheets->out = fz_new_output_with_path(ctx, path, 0);
        fz_write_string(ctx, sheets->out, "%PDF-1.7\n%\xe2\xe3\xcf\xd3\n");
    }
    fz_catch(ctx)
    {
        // Copes with a half-made object, as what was not reached is still null.
        kw_pdf_drop_sheets(ctx, sheets);
        fz_rethrow(ctx);
    }
    return sheets;
}

// Writes the sheet before, if there is one, so nothing can be added to that any more.
void kw_pdf_begin_sheet(fz_context *ctx, kw_pdf_sheets *sheets, float width, float height)
{
    endSheet(ctx, sheets);
    sheets->bounds = { 0, 0, width, height };
    sheets->objects = pdf_new_dict(ctx, sheets->maker.pdf, 4);
    sheets->content = fz_new_buffer(ctx, 256);
}

bool kw_pdf_has_sheet(const kw_pdf_sheets *sheets) { return sheets->content; }

// The form counts upwards from its lower left corner, and toPage leads back: with bounds from (10,
// 20) to (110, 220), its point (0, 0) lands at (10, 220). The caller drops the form.
pdf_obj *kw_pdf_draw_form(
    fz_context *ctx, kw_pdf_sheets *sheets, fz_display_list *list, fz_rect bounds, fz_matrix *toPage)
{
    *toPage = fz_make_matrix(1, 0, 0, -1, bounds.x0, bounds.y1);
    pdf_obj *form = kw_pdf_add_drawn_form(ctx, &sheets->maker, bounds, list);
    // Later sheets may use more letters of the same fonts, and these are cut down only at the end.
    // So their objects must not be written with this sheet.
    fz_try(ctx) for (const auto &font : sheets->maker.fonts) // also of drawings within it
        kw_with(ctx, pdf_new_indirect(ctx, sheets->maker.pdf, font.first, 0), pdf_drop_obj,
            [=](pdf_obj *object) { holdBack(ctx, sheets, object); });
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, form);
        fz_rethrow(ctx);
    }
    return form;
}

// Makes a form of the page's whole content with the resources it asks for. The caller drops it.
pdf_obj *kw_pdf_import_form(fz_context *ctx, kw_pdf_sheets *sheets, pdf_page *page, fz_matrix *toPage)
{
    fz_rect box;
    pdf_page_transform(ctx, page, &box, toPage);
    fz_buffer *content = nullptr;
    pdf_obj *resources = nullptr, *form = nullptr;
    fz_var(content);
    fz_var(resources);
    fz_var(form);
    fz_try(ctx)
    {
        content = kw_with(ctx, pdf_open_contents_stream(ctx, page->doc, pdf_page_contents(ctx, page)),
            fz_drop_stream, [=](fz_stream *stream) { return kw_read_drawing(ctx, stream); });
        resources = importResources(ctx, sheets, page, content);
        // Added without a filter; writeStream packs it when the sheet ends.
        form = pdf_add_stream(ctx, sheets->maker.pdf, content, nullptr, 0);
        kw_pdf_make_form(ctx, form, resources, box);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, content);
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return form;
}

// Looks that the document lacks are made up outside its own objects, under numbers that another annotation
// may have, too: so each of these is copied by itself.
static bool isMadeUp(fz_context *ctx, const pdf_document *pdf, pdf_obj *looks)
{
    // The table covers the numbers from start on, len of them, and an entry of type 0 is empty.
    const pdf_xref_subsec *const made = pdf->local_xref ? pdf->local_xref->subsec : nullptr;
    const int number = pdf_to_num(ctx, looks);
    return made && number >= made->start && number < made->start + made->len
        && made->table[number - made->start].type;
}

static pdf_obj *importLooks(fz_context *ctx, kw_pdf_sheets *sheets, pdf_obj *looks)
{
    // Once between is in use, it is the source of the map in newImported, which refuses objects of
    // another document. So the looks go there first and lose what they don't ask for.
    if (!sheets->between)
        return newImported(ctx, sheets, looks);
    pdf_obj *own = pdf_graft_mapped_object(ctx, sheets->to_between, looks), *form = nullptr;
    fz_var(form);
    fz_try(ctx)
    {
        kw_pdf_keep_asked(ctx, sheets->between, &sheets->walk, { own, KIND_DRAWING });
        form = newImported(ctx, sheets, own);
    }
    fz_always(ctx) pdf_drop_obj(ctx, own);
    fz_catch(ctx) fz_rethrow(ctx);
    return form;
}

// Null when the annotation has no stream for its looks, so the caller must check. toPage applies
// the annotation's own transform first, then that of the page.
pdf_obj *kw_pdf_import_annot(fz_context *ctx, kw_pdf_sheets *sheets, pdf_annot *annot, fz_matrix *toPage)
{
    pdf_document *const pdf = pdf_annot_page(ctx, annot)->doc;
    fz_rect box;
    pdf_page_transform(ctx, pdf_annot_page(ctx, annot), &box, toPage);
    pdf_obj *form = nullptr;
    fz_var(form);
    // Made-up looks can be found only while this table is in place. It has to be taken off after a
    // failure, too, hence the fz_always.
    pdf_annot_push_local_xref(ctx, annot);
    fz_try(ctx)
    {
        pdf_obj *looks = pdf_annot_ap(ctx, annot);
        *toPage = fz_concat(pdf_annot_transform(ctx, annot), *toPage);
        if (pdf_is_stream(ctx, looks))
            form = isMadeUp(ctx, pdf, looks) ? pdf_graft_object(ctx, sheets->maker.pdf, looks)
                                             : importLooks(ctx, sheets, looks);
        // Looks that an earlier sheet wrote come back as a reference to a deleted object, which is
        // no dictionary: they got this entry back then.
        if (pdf_is_dict(ctx, form)) // not written yet; as looks it need not say what it is
            pdf_dict_put(ctx, form, PDF_NAME(Subtype), PDF_NAME(Form));
    }
    fz_always(ctx) pdf_annot_pop_local_xref(ctx, annot);
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, form);
        fz_rethrow(ctx);
    }
    return form;
}

// The sheet takes a reference of its own; the caller still drops the form.
void kw_pdf_sheet_add_form(
    fz_context *ctx, kw_pdf_sheets *sheets, pdf_obj *form, fz_matrix toSheet, fz_rect clip)
{
    addObject(ctx, sheets, form, toSheet, clip);
}

// place counts from the top and is the clip as well. The matrix takes the image's corner (0, 0) to
// the lower left of place and (1, 1) to the upper right.
void kw_pdf_sheet_add_image(fz_context *ctx, kw_pdf_sheets *sheets, fz_image *image, fz_rect place)
{
    pdf_obj *object = pdf_add_image(ctx, sheets->maker.pdf, image);
    fz_try(ctx) addObject(ctx, sheets, object, // an image stands upright from its lower edge
        fz_make_matrix(place.x1 - place.x0, 0, 0, place.y0 - place.y1, place.x0, place.y1), place);
    fz_always(ctx) pdf_drop_obj(ctx, object);
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_close_sheets(fz_context *ctx, kw_pdf_sheets *sheets)
{
    endSheet(ctx, sheets);
    pdf_document *pdf = sheets->maker.pdf;
    // Only now are all letters known that the sheets use. The set is emptied afterwards, so that
    // writeObjects no longer passes over the fonts.
    kw_pdf_subset_fonts(ctx, &sheets->maker);
    sheets->fonts.clear();
    pdf_obj *tree = pageTree(ctx, pdf);
    // Kids and Count must be complete before writeObjects below, which writes the tree and deletes
    // it.
    pdf_obj *kids = pdf_dict_put_array(ctx, tree, PDF_NAME(Kids), int(sheets->pages.size()));
    for (int number : sheets->pages)
        pdf_array_push_drop(ctx, kids, pdf_new_indirect(ctx, pdf, number, 0));
    pdf_dict_put_int(ctx, tree, PDF_NAME(Count), int64_t(sheets->pages.size()));

    fz_output *out = sheets->out;
    const int root = pdf_to_num(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)));
    const int info = pdf_to_num(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info)));
    // Goes through all numbers again: what has an offset is skipped, which leaves the fonts and
    // the document's own objects. Number 0 is the head of the free entries and has its line below.
    writeObjects(ctx, sheets, 1);
    const int64_t xref = fz_tell_output(ctx, out);
    fz_write_printf(ctx, out, "xref\n0 %d\n0000000000 65535 f \n", int(sheets->offsets.size()));
    // Readers find an entry by its number, so each must be exactly 20 bytes: ten digits, five
    // digits and a letter with blanks between, then two bytes of line end. Empty numbers need
    // their line, too.
    for (size_t i = 1; i < sheets->offsets.size(); ++i)
        if (sheets->offsets[i] == nowhere)
            fz_write_string(ctx, out, "0000000000 65535 f \n");
        else
            fz_write_printf(ctx, out, "%010ld 00000 n \n", sheets->offsets[i]);
    fz_write_printf(ctx, out, "trailer\n<</Size %d/Root %d 0 R/Info %d 0 R>>\nstartxref\n%ld\n%%%%EOF\n",
        int(sheets->offsets.size()), root, info, xref);
    // Writes what is still buffered; dropping the output alone would not.
    fz_close_output(ctx, out);
}

bool kw_pdf_skips_letters(fz_context *ctx, const kw_pdf_sheets *sheets)
{
    return kw_pdf_skips_letters(ctx, &sheets->maker);
}

// Takes null, and sheets that were not closed; the file is then left incomplete.
void kw_pdf_drop_sheets(fz_context *ctx, kw_pdf_sheets *sheets)
{
    if (!sheets)
        return;
    dropSheet(ctx, sheets);
    pdf_drop_graft_map(ctx, sheets->grafted);
    pdf_drop_graft_map(ctx, sheets->to_between);
    pdf_drop_document(ctx, sheets->between);
    fz_drop_output(ctx, sheets->out);
    kw_pdf_drop_maker(ctx, &sheets->maker);
    delete sheets;
}

// Plays the list on a device that draws nothing and only notes what fails. Callbacks that are not
// set are passed over, so paths and plain images don't matter here.
bool kw_pdf_device_can_write(fz_context *ctx, fz_display_list *list)
{
    bool fails = false;
    probe_device *probe = fz_new_derived_device(ctx, probe_device);
    probe->fails = &fails;
    fz_device &device = probe->super;
    // Filled, stroked, clipping and hidden text is fine as long as its fonts can be written.
    device.fill_text = [](fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix, fz_colorspace *,
                           const float *, float, fz_color_params) { checkFonts(ctx, device, text); };
    device.stroke_text = [](fz_context *ctx, fz_device *device, const fz_text *text, const fz_stroke_state *,
                             fz_matrix, fz_colorspace *, const float *, float,
                             fz_color_params) { checkFonts(ctx, device, text); };
    device.clip_text = [](fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix, fz_rect) {
        checkFonts(ctx, device, text);
    };
    device.ignore_text = [](fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix) {
        checkFonts(ctx, device, text);
    };
    // From here on the kind alone fails, whatever it holds: shades, clips by stroked text or image
    // masks, and soft masks.
    device.fill_shade = [](fz_context *, fz_device *device, fz_shade *, fz_matrix, float, fz_color_params) {
        fail(device);
    };
    device.clip_stroke_text = [](fz_context *, fz_device *device, const fz_text *, const fz_stroke_state *,
                                  fz_matrix, fz_rect) { fail(device); };
    device.clip_image_mask = [](fz_context *, fz_device *device, fz_image *, fz_matrix, fz_rect) {
        fail(device);
    };
    device.begin_mask = [](fz_context *, fz_device *device, fz_rect, int, fz_colorspace *, const float *,
                            fz_color_params) { fail(device); };
    fz_try(ctx)
    {
        // The infinite area keeps anything from being skipped as out of sight.
        fz_run_display_list(ctx, list, &device, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, &device);
    }
    fz_always(ctx) fz_drop_device(ctx, &device);
    fz_catch(ctx) fz_rethrow(ctx);
    return !fails;
}
