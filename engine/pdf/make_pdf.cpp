/*
 * Builds one PDF out of pages of other documents, with a kw_pdf_maker as the state that grows from
 * source to source. The pages of a PDF source are imported; every other page is recorded into a
 * display list, which is then run twice, once to learn its glyphs and once to write its content.
 * Links and outline entries wait until the pages of their source are there, and a source that
 * fails has its pages taken out again. Fonts go in whole with the pages and are cut down at the
 * end, when the glyphs of all pages are known. So kw_pdf_make_pages comes first, once for each
 * source, kw_pdf_add_bookmarks directly after it where wanted, then kw_pdf_finish, and
 * kw_pdf_drop_maker last.
 */
#include "engine/pdf/make_pdf.h"

#include "engine/fitz/cut_font.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/shelf.h"
#include "engine/fitz/text_map.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/time_limit.h"
#include "engine/mupdf/pdf_writer.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/outline.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/write/font_file.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/copy_outline.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/cut_fonts.h"
#include "engine/pdf/cut_masked.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/links.h"
#include "engine/pdf/make_ofd.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/outline.h"
#include "engine/pdf/page_edges.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/shared_images.h"
#include "engine/pdf/whole_page.h"
#include "engine/pdf/write_form.h"

#include <algorithm>
#include <cstring>
#include <ft2build.h>
#include <map>
#include FT_FREETYPE_H

namespace {

// The working copy of one font while it is cut. Only the TrueType branch of subsetFont fills the
// numbers and only rewriteFont fills the plan. The font pointer is borrowed from the maker's entry
// and is not dropped with this copy.
struct font_use : kw_pdf_font {
    std::vector<int> numbers; // of the glyphs in the file, where they have new ones: the old
    ofd_font_plan plan;       // of a font that has to be written anew
    std::string name;
};

// MuPDF only names its own Chinese fonts, and refuses others that stand in for a missing one, unless they
// look like any font.
void embedAllFonts(kw_pdf_maker *maker, bool embed)
{
    // emplace leaves an entry that exists as it is, so flags kept from an earlier page would win
    // over those of now. Clearing the map first makes the later call with false put back what this
    // page found.
    if (embed)
        maker->flags.clear();
    for (const auto &[font, shown] : maker->glyphs) {
        fz_font_flags_t *flags = fz_font_flags(font);
        if (embed) {
            maker->flags.emplace(font, *flags);
            flags->cjk = flags->ft_substitute = 0;
        } else if (maker->flags.count(font)) {
            *flags = maker->flags.at(font);
        }
    }
}

// What a glyph showed first is what its font says of it.
void addFonts(fz_context *ctx, kw_pdf_maker *maker)
{
    for (auto &[font, shown] : maker->glyphs) {
        // The glyphs of a Type 3 font are small drawings, not a font file, so there is nothing
        // here to embed or to cut.
        if (fz_font_t3_procs(ctx, font))
            continue;
        pdf_obj *const object = pdf_add_cid_font(ctx, maker->pdf, font);
        kw_pdf_font &known = maker->fonts[pdf_to_num(ctx, object)];
        pdf_drop_obj(ctx, object);
        // Several fonts in memory can get the same object number. The first one is kept and stands
        // for all of them when widths and outlines are read in subsetFont; the reference ends in
        // kw_pdf_drop_maker.
        if (!known.font)
            known.font = fz_keep_font(ctx, font);
        // The text map of a font has one text for each glyph number. If glyph 40 showed "A" on the
        // first page and another letter that looks the same on the second, the second page is
        // changed to say "A" as well. A glyph that had no text so far takes the first text that
        // comes.
        for (auto &[glyph, letters] : shown) {
            std::u32string &first = known.glyphs[glyph];
            if (first.empty())
                first = letters;
            letters = first;
        }
    }
}

// What `run` draws of the page. Those of OFD packages leave out what MuPDF's PDF device cannot write.
template <class Run> fz_display_list *record(fz_context *ctx, fz_page *page, fz_rect bounds, const Run &run)
{
    // The flags belong to the document, not to the page, so they have to be put back even when the
    // recording fails; otherwise later drawing of the same document would go on with
    // RUN_PLAIN_DEVICE. For a page that is not of an OFD package there is nothing to switch.
    ofd_document *ofd = ofd_page_from_fz_page(page) ? ofd_page_from_fz_page(page)->doc : nullptr;
    const int flags = ofd ? ofd->run_flags : 0;
    fz_display_list *list = nullptr;
    fz_var(list);
    if (ofd)
        ofd->run_flags |= RUN_PLAIN_DEVICE;
    fz_try(ctx) list = kw_record(ctx, bounds, run);
    fz_always(ctx)
    {
        if (ofd)
            ofd->run_flags = flags;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return list;
}

// Links become those of the page. What was printed on it, as it were, and what hides a part of it, nobody
// takes off again with one key.
bool isPartOfPage(const ofd_annot *annot, int making)
{
    // recordPage draws the annotations for which this is true, and copyAnnots copies those for
    // which it is false. Both have to ask with the same `making`, or an annotation would appear
    // twice or not at all. Stamps and watermarks count as part of the page only if the caller
    // wants that and they are to be printed.
    switch (ofd_annot_get_kind(annot)) {
    case KWPW_ANNOT_LINK:
    case KWPW_ANNOT_PICTURE_DS:
        return true;
    case KWPW_ANNOT_STAMP:
    case KWPW_ANNOT_TEXT_WATERMARK:
    case KWPW_ANNOT_PICTURE_WATERMARK:
    case KWPW_ANNOT_TILED_WATERMARK:
    case KWPW_ANNOT_OTHER_WATERMARK:
        return making & MAKE_STAMPS_CONTENT && annot->print;
    default:
        return false;
    }
}

// Of all annotations those that belong to the page. One with masks becomes a picture, with what they cover in
// part.
fz_display_list *recordPage(fz_context *ctx, fz_page *page, int making, bool masked)
{
    kw_pdf_fill_fields(ctx, page);
    ofd_page *const ofd = ofd_page_from_fz_page(page);
    fz_cookie cookie = {};
    fz_display_list *list = record(ctx, page, fz_bound_page(ctx, page), [&](fz_device *device) {
        // There are three ways through here. A page that is not OFD is drawn by kw_run_page_out
        // alone. An OFD page with masks gets its body from there and then its annotations. An OFD
        // page without masks is drawn in the order contents, annotations, widgets, so that later
        // ones lie on top.
        if (!ofd || masked)
            kw_run_page_out(ctx, page, device, fz_identity, true, !ofd, masked);
        if (!ofd)
            return;
        // A plain pointer, because MuPDF raises errors with longjmp, which runs no destructors: a
        // vector on the stack would leak. The same goes for the masks in copyAnnots and the action
        // in kw_pdf_add_bookmarks.
        const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
        fz_try(ctx) kw_run_in_time(
            ctx, &cookie, kw_longest_page,
            [&] {
                if (!masked)
                    fz_run_page_contents(ctx, page, device, fz_identity, &cookie);
                for (ofd_annot *annot : ofd->annots)
                    if (annot->visible && !annot->hidden && isPartOfPage(annot, making)
                        && kw_is_beside_masks(*masks, kw_pdf_annot_area(annot)))
                        ofd_run_page(ctx, ofd, device, fz_identity, &cookie, "View", 0, annot);
                if (!masked)
                    fz_run_page_widgets(ctx, page, device, fz_identity, &cookie);
            },
            kw_page_number(page));
        fz_always(ctx) delete masks;
        fz_catch(ctx) fz_rethrow(ctx);
    });
    // The cookie tells what went wrong while the page was run, so it can be judged only after the
    // recording. The list is already owned here and has to be dropped if the page is refused.
    fz_try(ctx) kw_check_readable(ctx, page, &cookie, list);
    fz_catch(ctx)
    {
        fz_drop_display_list(ctx, list);
        fz_rethrow(ctx);
    }
    return list;
}

// Draws one annotation by itself into a form and lets the new annotation of the PDF page show that
// form. One with an empty area leaves nothing behind. The list and the reference to the form are
// dropped here whether or not the copy succeeds.
void copyAnnot(fz_context *ctx, kw_pdf_maker *maker, pdf_page *page, ofd_annot *annot)
{
    const fz_rect area = kw_pdf_annot_area_with_lines(ctx, annot);
    if (fz_is_empty_rect(area))
        return;
    fz_display_list *list = record(ctx, &annot->page->super, area, [&](fz_device *device) {
        ofd_run_page(ctx, annot->page, device, fz_identity, nullptr, "View", 0, annot);
    });
    pdf_obj *looks = nullptr;
    fz_var(looks);
    fz_try(ctx)
    {
        looks = kw_pdf_add_drawn_form(ctx, maker, area, list);
        kw_pdf_share_images(ctx, maker->pdf, pdf_dict_get(ctx, looks, PDF_NAME(Resources)));
        kw_pdf_copy_annot(ctx, page, annot, looks);
    }
    fz_always(ctx)
    {
        fz_drop_display_list(ctx, list);
        pdf_drop_obj(ctx, looks);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Onto the last page, which was made of this one.
void copyAnnots(fz_context *ctx, kw_pdf_maker *maker, ofd_page *source)
{
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, &source->super);
    pdf_page *page = nullptr;
    fz_var(page);
    fz_try(ctx)
    {
        for (ofd_annot *annot : source->annots) {
            if (annot->hidden || !annot->visible || isPartOfPage(annot, maker->making)
                || !kw_is_beside_masks(*masks, kw_pdf_annot_area(annot)))
                continue;
            // Loaded only when the first annotation needs it, as many pages have none to copy. The
            // new page has to be in the page order by now, since it is found as the last one.
            if (!page)
                page = pdf_load_page(ctx, maker->pdf, pdf_count_pages(ctx, maker->pdf) - 1);
            copyAnnot(ctx, maker, page, annot);
        }
    }
    fz_always(ctx)
    {
        delete masks;
        if (page)
            fz_drop_page(ctx, &page->super);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Onto the page that was made of the form's.
void addFields(
    fz_context *ctx, kw_pdf_maker *maker, ofd_page *source, kw_pdf_field_copies *fields, pdf_obj *page)
{
    for (const kw_form_field &field : maker->form->fields) {
        // While stand_in is set, the source draws this instead of its own body, so each field is
        // recorded by itself and gets a form of its own. It is not put back here: drawPage clears
        // it at its end, also after an error.
        source->stand_in = field.looks;
        fz_display_list *list = record(ctx, &source->super, field.area, [&](fz_device *device) {
            ofd_run_page(ctx, source, device, fz_identity, nullptr, "View", PART_LAYERS);
        });
        pdf_obj *looks = nullptr;
        fz_var(looks);
        fz_try(ctx)
        {
            looks = kw_pdf_add_drawn_form(ctx, maker, field.area, list);
            kw_pdf_write_field(ctx, fields, maker->form, field, page, looks);
        }
        fz_always(ctx)
        {
            fz_drop_display_list(ctx, list);
            pdf_drop_obj(ctx, looks);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// Takes one page from its source to the end of the PDF: first the content, then the fields,
// annotations and paper masks, which need the page that was just added. The form of the page lives
// in the maker only as long as this call.
void drawPage(fz_context *ctx, kw_pdf_maker *maker, fz_page *page, kw_pdf_field_copies *fields)
{
    ofd_page *const package = ofd_page_from_fz_page(page);
    fz_display_list *list = nullptr;
    pdf_obj *added = nullptr;
    fz_var(list);
    fz_var(added);
    fz_try(ctx)
    {
        const bool masked = kw_is_masked(ctx, page)
            || kw_draws_covered(ctx, maker->covered, kw_page_number(page));
        // Nobody fills in what he does not see, as below a mask, or what somebody has put a seal to.
        maker->form = package && package->doc->signatures.empty() && !ofd_is_body_hidden(package) && !masked
            ? kw_open_page_form(ctx, package)
            : nullptr;
        // The body is drawn without what belongs to the fields; addFields puts that back as the
        // looks of real fields. With the whole body here, each field would be seen twice.
        if (maker->form)
            package->stand_in = maker->form->rest;
        list = recordPage(ctx, page, maker->making, masked);
        // Once set, this stays set for all later pages and sources, and makes kw_pdf_finish cut
        // the fonts by what the pages still show.
        maker->partial |= kw_draws_beyond_edge(ctx, list);
        added = kw_pdf_add_drawn_page(ctx, maker, fz_bound_page(ctx, page), list, kw_page_number(page));
        kw_pdf_share_images(ctx, maker->pdf, pdf_dict_get(ctx, added, PDF_NAME(Resources)));
        // The added page is only an object until now. It has to be inserted before copyAnnots and
        // the paper masks, which look for it at the last place.
        pdf_insert_page(ctx, maker->pdf, -1, added);
        if (maker->form)
            addFields(ctx, maker, package, fields, added);
        if (package)
            copyAnnots(ctx, maker, package);
        kw_pdf_copy_paper_masks(ctx, page, maker->pdf, pdf_count_pages(ctx, maker->pdf) - 1);
    }
    fz_always(ctx)
    {
        // Cleared before the form is dropped, because it was taken from the form and the page goes
        // on living after this call.
        if (package)
            package->stand_in = nullptr;
        kw_drop_page_form(ctx, maker->form);
        maker->form = nullptr;
        fz_drop_display_list(ctx, list);
        pdf_drop_obj(ctx, added);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// A page is worth more than its links: without them it is still there.
ofd_action *readLinks(fz_context *ctx, fz_document *source, fz_page *page)
{
    ofd_action *links = nullptr;
    fz_var(links);
    fz_try(ctx) links = kw_links_beside_masks(ctx, source, page);
    fz_catch(ctx)
    {
        // Running out of memory is not a fault of the links and has to stop the work. After other
        // errors the answer is null, which still takes its place in maker->links, so that the
        // lists and the pages keep the same numbering.
        if (fz_caught(ctx) == FZ_ERROR_MEMORY)
            fz_rethrow(ctx);
        fz_warn(ctx, "the links of a page were left out: %s", fz_caught_message(ctx));
    }
    return links;
}

// Puts the links onto their pages, now that those are there that they lead to.
void addLinks(fz_context *ctx, kw_pdf_maker *maker, const std::vector<int> &pages, int firstPage)
{
    for (size_t i = 0; i < maker->links.size(); ++i) {
        for (ofd_action *action = maker->links[i]; action; action = action->next) {
            // With pages 3, 5, 8 and firstPage 11, a link on page 3 that leads to page 8 is found
            // at place 2 and now leads to page 13; it is put onto the page with index 10. A link
            // to page 4 finds nothing and loses its action. If a page was asked for twice, links
            // lead to its first copy.
            const auto found = std::find(pages.begin(), pages.end(), action->dest.page_id);
            // The attachment is not in the PDF yet, so the area is only remembered as a pin, with
            // the index of the new page, and the link itself is switched off below.
            if (action->kind == KWPW_ACTION_GOTOA)
                maker->pins.push_back({ firstPage - 1 + int(i), action->area, action->attach_id });
            if (action->kind == KWPW_ACTION_GOTOA
                || (action->kind == KWPW_ACTION_GOTO && found == pages.end()))
                action->kind = KWPW_ACTION_NONE;
            action->dest.page_id = firstPage + int(found - pages.begin());
        }
        kw_pdf_add_links(ctx, maker->pdf, firstPage - 1 + int(i), maker->links[i]);
    }
}

// Runs after success and failure alike. Lists that stayed behind would move the links of the next
// source onto wrong pages, since addLinks takes their place in the vector as the page.
void dropLinks(fz_context *ctx, kw_pdf_maker *maker)
{
    for (ofd_action *links : maker->links)
        ofd_drop_actions(ctx, links);
    maker->links.clear();
}

// What is finished need not wait in memory until the document is written. Small streams may.
void layAside(fz_context *ctx, void *user)
{
    const auto maker = static_cast<kw_pdf_maker *>(user);
    const size_t large = 1 << 16, harmless = 32 << 20;
    if (!maker->shelf)
        return;
    const int end = pdf_xref_len(ctx, maker->pdf);
    const auto largeStream = [&](int number) {
        pdf_xref_entry *const entry = pdf_get_xref_entry(ctx, maker->pdf, number);
        return entry && entry->stm_buf && entry->stm_buf->len >= large ? &entry->stm_buf : nullptr;
    };
    // Only streams of 65536 bytes or more count. Two new ones of 12 MiB give 24 MiB and stay where
    // they are; a third makes 36 MiB, which is over the limit of 32 MiB, and then all three go to
    // the shelf and the sum starts again at 0.
    for (; maker->counted < end; ++maker->counted)
        if (fz_buffer **const stream = largeStream(maker->counted))
            maker->waiting += (*stream)->len;
    if (maker->waiting < harmless)
        return;
    for (; maker->in_memory < end; ++maker->in_memory)
        if (fz_buffer **const stream = largeStream(maker->in_memory))
            if (fz_buffer *const aside = kw_lay_on_shelf(ctx, maker->shelf, *stream)) {
                fz_drop_buffer(ctx, *stream);
                *stream = aside;
            }
    maker->waiting = 0;
}

// Draws all the pages in the order given, then does what needs them all: links, edges and covered
// text. The copies of fields are shared by the pages of one source and end with this call.
void drawPages(
    fz_context *ctx, kw_pdf_maker *maker, fz_document *source, const std::vector<int> &pages, int firstPage)
{
    kw_pdf_field_copies fields = { maker->pdf, nullptr };
    fz_try(ctx)
    {
        // Has to come before the first page, because drawPage asks maker->covered whether a page
        // draws something that is hidden.
        kw_find_covered_text(ctx, source, pages, &maker->covered);
        for (int number : pages) {
            // The lists of links serve as the count of finished pages, since each page adds
            // exactly one, even an empty one.
            kw_step(ctx, int(maker->links.size()), int(pages.size()));
            fz_page *page = fz_load_page(ctx, source, number - 1);
            fz_try(ctx)
            {
                drawPage(ctx, maker, page, &fields);
                maker->links.push_back(readLinks(ctx, source, page));
                layAside(ctx, maker);
            }
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        addLinks(ctx, maker, pages, firstPage);
        // A page may be asked for more than once. Pages 1, 1, 2 of a source with three are three
        // numbers but only two different pages, so the source is not whole. maker->partial has to
        // be settled before kw_pdf_cut_edges, which is told of it.
        const int different = int(std::set<int>(pages.begin(), pages.end()).size());
        const bool whole = different >= fz_count_pages(ctx, source) && !kw_any_masked(ctx, source);
        maker->partial |= !whole;
        kw_pdf_cut_edges(ctx, maker->pdf, firstPage - 1, int(pages.size()), !maker->partial);
        kw_pdf_forget_covered(
            ctx, maker->pdf, firstPage - 1, pages, maker->covered, pdf_xref_len(ctx, maker->pdf));
    }
    fz_always(ctx)
    {
        kw_pdf_drop_field_copies(ctx, &fields);
        dropLinks(ctx, maker);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// While an error is on its way, which a new one would take the place of.
void dropPagesFrom(fz_context *ctx, pdf_document *pdf, int first)
{
    if (pdf_count_pages(ctx, pdf) == first)
        return; // what is caught here would take the place of the error that is on its way
    // From the back, so that the indexes of those still to go do not move: with 7 pages and first
    // = 4 it deletes 6, 5 and 4.
    fz_try(ctx) for (int last = pdf_count_pages(ctx, pdf); last-- > first;) pdf_delete_page(ctx, pdf, last);
    fz_catch(ctx) fz_warn(ctx, "pages cannot be taken out again: %s", fz_caught_message(ctx));
}

// A document is worth more than its outline: without one the pages are still there.
void addOutline(
    fz_context *ctx, kw_pdf_maker *maker, fz_document *source, const std::vector<int> &pages, int firstPage)
{
    // Called for each entry that is to be copied. The place is an index into `pages`, so place 2
    // with firstPage 11 aims at page 13; a negative one gives an entry without a target, which can
    // still hold others below it. The item that is answered becomes the parent of what follows
    // under it.
    const auto add = [&](kwpw_outline *parent, const fz_outline *entry, int place) {
        kwpw_outline *item = kw_pdf_add_outline(ctx, maker->pdf, &maker->outline,
            entry->title ? entry->title : "", parent, parent ? OUTLINE_AS_CHILD : OUTLINE_AT_END);
        kw_copy_outline_entry(ctx, entry, item);
        if (place >= 0)
            kw_pdf_set_outline_dest(
                ctx, maker->pdf, item, firstPage + place, fz_make_point(entry->x, entry->y));
        return item;
    };
    fz_outline *outline = nullptr;
    fz_var(outline);
    fz_try(ctx)
    {
        // Read by way of maker->covered, which the making of the pages has filled, so this cannot
        // come before them.
        outline = kw_load_outline_beside(ctx, maker->covered);
        kw_copy_outline(ctx, source, outline, nullptr, pages, add);
    }
    fz_always(ctx) fz_drop_outline(ctx, outline);
    fz_catch(ctx) fz_warn(ctx, "the outline was left out: %s", fz_caught_message(ctx));
}

// Only the widths of shown glyphs: those of a whole Chinese font are larger than its shown part.
void putWidths(fz_context *ctx, pdf_document *pdf, pdf_obj *descendant, const font_use &use)
{
    // The array names the first glyph of each run and then lists the widths of the run, in
    // thousandths of the font size. Glyphs 3, 4 and 9 with 0.5, 0.6 and 0.25 become 3 [500 600] 9
    // [250]. The glyph map is sorted, which the runs rely on.
    pdf_obj *widths = pdf_new_array(ctx, pdf, int(use.glyphs.size()) * 2);
    pdf_dict_put_drop(ctx, descendant, PDF_NAME(W), widths);
    pdf_obj *run = nullptr;
    // Not -1: glyph 0 would then look like the next one of a run, while there is no run yet to add
    // it to.
    int last = -2;
    for (const auto &[glyph, characters] : use.glyphs) {
        if (glyph != last + 1) {
            pdf_array_push_int(ctx, widths, glyph);
            run = pdf_array_push_array(ctx, widths, 8);
        }
        pdf_array_push_int(ctx, run, int(fz_advance_glyph(ctx, use.font, glyph, 0) * 1000 + 0.5f));
        last = glyph;
    }
}

// Which characters the glyphs show, so that the text can be searched and copied.
void putCharacters(fz_context *ctx, pdf_document *pdf, pdf_obj *font, const font_use &use)
{
    const auto texts = [&](const auto &add) {
        for (const auto &[glyph, characters] : use.glyphs)
            add(glyph, characters);
    };
    kw_with(ctx, kw_pdf_new_text_map(ctx, true, texts), fz_drop_buffer, [=](fz_buffer *map) {
        if (pdf_obj *const stream = pdf_dict_get(ctx, font, PDF_NAME(ToUnicode)))
            pdf_update_stream(ctx, pdf, stream, map, 0);
        else // the font itself does not know its characters
            pdf_dict_put_drop(ctx, font, PDF_NAME(ToUnicode), pdf_add_stream(ctx, pdf, map, nullptr, 0));
    });
}

// Which glyph of the file each number in the text means.
void putGlyphNumbers(fz_context *ctx, pdf_document *pdf, pdf_obj *descendant, const font_use &use)
{
    // The text goes on using the old glyph numbers, so no page has to be written again; this table
    // leads them to the new ones, two bytes each, the higher first. With numbers 0, 5, 300 it has
    // 602 bytes: bytes 10 and 11 hold 0, 1 and bytes 600 and 601 hold 0, 2. Numbers without a
    // glyph stay 0, the sign for a missing one. `numbers` must not be empty.
    const size_t count = size_t(*std::max_element(use.numbers.begin(), use.numbers.end())) + 1;
    fz_buffer *map = fz_new_buffer(ctx, 2 * count);
    fz_try(ctx)
    {
        map->len = 2 * count;
        memset(map->data, 0, map->len);
        for (size_t i = 1; i < use.numbers.size(); ++i) {
            map->data[2 * use.numbers[i]] = (unsigned char)(i >> 8);
            map->data[2 * use.numbers[i] + 1] = (unsigned char)i;
        }
        pdf_dict_put_drop(ctx, descendant, PDF_NAME(CIDToGIDMap), pdf_add_stream(ctx, pdf, map, nullptr, 0));
    }
    fz_always(ctx) fz_drop_buffer(ctx, map);
    fz_catch(ctx) fz_rethrow(ctx);
}

// "ABCDEF+Name": programs that join files must not take one part of a font for another.
void putName(fz_context *ctx, pdf_obj *font, pdf_obj *descendant, pdf_obj *descriptor, font_use *use)
{
    // The six letters come from the numbers of the shown glyphs, so the same choice of glyphs
    // gives the same letters each time. A digest byte of 29 gives 29 % 26 = 3, which is D. The
    // font, its descendant and the descriptor all have to carry the same name.
    unsigned char digest[16];
    fz_md5 state;
    fz_md5_init(&state);
    for (const auto &[glyph, characters] : use->glyphs)
        fz_md5_update(&state, reinterpret_cast<const unsigned char *>(&glyph), sizeof glyph);
    fz_md5_final(&state, digest);
    use->name = "ABCDEF+" + kw_font_own_name(pdf_to_name(ctx, pdf_dict_get(ctx, font, PDF_NAME(BaseFont))));
    for (size_t i = 0; i < 6; ++i)
        use->name[i] = char('A' + digest[i] % 26);
    pdf_dict_put_name(ctx, font, PDF_NAME(BaseFont), use->name.c_str());
    pdf_dict_put_name(ctx, descendant, PDF_NAME(BaseFont), use->name.c_str());
    pdf_dict_put_name(ctx, descriptor, PDF_NAME(FontName), use->name.c_str());
}

// The shown part of a font in an old format, which cannot stand here. Its glyphs keep their numbers.
fz_buffer *rewriteFont(fz_context *ctx, font_use *use)
{
    // The place in the plan is the new number less one, and -1 keeps a place empty. If glyphs 2
    // and 4 are shown, the plan is -1, 2, -1, 4, so both keep their numbers and the text still
    // fits. The glyph map must not be empty, which subsetFont has checked.
    for (int glyph = 1; glyph <= use->glyphs.rbegin()->first; ++glyph)
        use->plan.glyphs.push_back(use->glyphs.count(glyph) ? glyph : -1);
    fz_buffer *file = ofd_new_font_file(ctx, use->font, fz_font_name(ctx, use->font), use->plan),
              *part = nullptr;
    fz_var(part);
    fz_try(ctx)
    {
        part = kw_subset_cff(ctx, file, 0, use->glyphs);
        if (!part) { // it has no others anyway
            // Only the bare CFF data can be embedded, not the font file around it. It is copied,
            // because the file is dropped below.
            const auto [from, length] = kw_find_cff(
                std::string(reinterpret_cast<const char *>(file->data), file->len));
            part = fz_new_buffer_from_copied_data(ctx, file->data + from, length);
        }
    }
    fz_always(ctx) fz_drop_buffer(ctx, file);
    fz_catch(ctx) fz_rethrow(ctx);
    return part;
}

// Replaces the embedded font file by its shown part, in the same object, and then makes widths,
// names and text map fit. If a font that is not in a collection cannot be cut, it stays whole with
// its name and widths, and only its text map is written. Fonts without an embedded file or without
// shown glyphs are left as they are.
void subsetFont(fz_context *ctx, pdf_document *pdf, pdf_obj *font, font_use *use)
{
    pdf_obj *descendant = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
    pdf_obj *descriptor = pdf_dict_get(ctx, descendant, PDF_NAME(FontDescriptor));
    pdf_obj *old = pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile));
    pdf_obj *trueType = pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile2));
    pdf_obj *file = old ? old : trueType ? trueType : pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile3));
    if (!file || use->glyphs.empty())
        return;
    const auto open = static_cast<FT_Face>(fz_font_ft_face(ctx, use->font));
    // FreeType keeps the number of the face in the lower 16 bits; the upper ones tell a named
    // instance of a variable font.
    const int face = open ? int(open->face_index & 0xffff) : 0; // within a collection
    fz_buffer *whole = pdf_load_stream(ctx, file), *part = nullptr;
    fz_var(part);
    fz_try(ctx)
    {
        part = old     ? rewriteFont(ctx, use)
            : trueType ? kw_subset_font(ctx, whole, face, use->glyphs, &use->numbers)
                       : kw_subset_cff(ctx, whole, face, use->glyphs);
        // Leaving the file whole will not do here: it would be the entire collection, and nothing
        // in the PDF says which of its faces is meant.
        if (!part && face > 0)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "a font cannot be taken out of its collection");
        if (part) {
            pdf_dict_put_int(ctx, file, PDF_NAME(Length1), int64_t(fz_buffer_storage(ctx, part, nullptr)));
            if (trueType)
                putGlyphNumbers(ctx, pdf, descendant, *use);
            else
                pdf_dict_put_name(ctx, file, PDF_NAME(Subtype), "CIDFontType0C");
            if (old) {
                // Put in its new place before it is deleted from the old one: `old` is only
                // borrowed from the descriptor, and it is the same object as `file`, which is
                // still written to below.
                pdf_dict_put(ctx, descriptor, PDF_NAME(FontFile3), old);
                pdf_dict_del(ctx, descriptor, PDF_NAME(FontFile));
            }
            pdf_update_stream(ctx, pdf, file, part, 0);
            putWidths(ctx, pdf, descendant, *use);
            putName(ctx, font, descendant, descriptor, use);
        }
        putCharacters(ctx, pdf, font, *use);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, part);
        fz_drop_buffer(ctx, whole);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

pdf_obj *kw_pdf_add_drawn_page(
    fz_context *ctx, kw_pdf_maker *maker, fz_rect bounds, fz_display_list *list, int number)
{
    fz_device *device = nullptr;
    pdf_obj *resources = nullptr, *added = nullptr;
    fz_buffer *content = nullptr;
    fz_cookie cookie = {};
    fz_var(device);
    fz_var(resources);
    fz_var(added);
    fz_var(content);
    fz_try(ctx)
    {
        // The first run draws nothing and only gathers the glyphs, because fonts have to be in the
        // document, with their flags changed, before the writing device asks for them. The device
        // is set to null after it is dropped, so that the clean-up below does not drop it again.
        device = kw_new_glyph_device(ctx, &maker->glyphs);
        fz_run_display_list(ctx, list, device, fz_identity, bounds, nullptr);
        fz_close_device(ctx, device);
        fz_drop_device(ctx, device);
        device = nullptr;

        embedAllFonts(maker, true);
        addFonts(ctx, maker);
        device = pdf_page_write(ctx, maker->pdf, bounds, &resources, &content);
        kw_pdf_complete_writer(device, &maker->glyphs);
        // The device takes for granted that a page begins with white, and leaves that colour out.
        fz_append_string(ctx, content, "1 g 1 G\n");
        kw_use_added_images(&maker->images);
        kw_run_in_time(
            ctx, &cookie, kw_longest_writing,
            [&] { fz_run_display_list(ctx, list, device, fz_identity, bounds, &cookie); }, number);
        fz_close_device(ctx, device);
        // Errors inside a display list are counted in the cookie and not raised, so without this
        // look an incomplete page would pass for a whole one. Pages have a number to name in the
        // refusal; forms come with 0.
        if (cookie.errors && number)
            kw_refuse_page(ctx, number);
        if (cookie.errors)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "a drawing cannot be written completely");
        kw_pdf_share_resources(ctx, maker->pdf, resources);
        added = pdf_add_page(ctx, maker->pdf, bounds, 0, resources, content);
    }
    fz_always(ctx)
    {
        kw_use_added_images(nullptr);
        fz_drop_device(ctx, device);
        // The flags are put back before the glyphs are dropped, because embedAllFonts finds the
        // fonts through maker->glyphs. This also runs after an error, since the same fonts serve
        // to draw on elsewhere.
        embedAllFonts(maker, false);
        kw_drop_shown_glyphs(ctx, &maker->glyphs);
        pdf_drop_obj(ctx, resources);
        fz_drop_buffer(ctx, content);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return added;
}

// Turns a content stream into a form that can be shown from elsewhere. The dictionary takes its
// own reference to the resources, so the caller keeps his.
void kw_pdf_make_form(fz_context *ctx, pdf_obj *stream, pdf_obj *resources, fz_rect box)
{
    pdf_dict_put(ctx, stream, PDF_NAME(Type), PDF_NAME(XObject));
    pdf_dict_put(ctx, stream, PDF_NAME(Subtype), PDF_NAME(Form));
    pdf_dict_put_rect(ctx, stream, PDF_NAME(BBox), box);
    pdf_dict_put(ctx, stream, PDF_NAME(Resources), resources);
}

pdf_obj *kw_pdf_add_drawn_form(fz_context *ctx, kw_pdf_maker *maker, fz_rect bounds, fz_display_list *list)
{
    // There is no separate way to write a form: the list is drawn as a page, whose content stream
    // then becomes the form. Bounds of 100, 200, 300, 260 give a box of 0, 0, 200, 60.
    pdf_obj *page = kw_pdf_add_drawn_page(ctx, maker, bounds, list), *form = nullptr;
    fz_var(form);
    fz_try(ctx)
    {
        form = pdf_keep_obj(ctx, pdf_dict_get(ctx, page, PDF_NAME(Contents)));
        kw_pdf_make_form(ctx, form, pdf_dict_get(ctx, page, PDF_NAME(Resources)),
            { 0, 0, bounds.x1 - bounds.x0, bounds.y1 - bounds.y0 });
        // Resources and content have been handed to the form before, with references of their own.
        // Deleting key 0 again and again empties the dictionary, as the others move up.
        while (pdf_dict_len(ctx, page) > 0) // only the form stays
            pdf_dict_del(ctx, page, pdf_dict_get_key(ctx, page, 0));
    }
    fz_always(ctx) pdf_drop_obj(ctx, page);
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, form);
        fz_rethrow(ctx);
    }
    return form;
}

// Without a size the document has no pages at all, which is how kw_pdf_make_pages starts one. If
// something fails on the way, the half-made document is dropped here and the caller gets only the
// error.
pdf_document *kw_pdf_create_document_with_page(fz_context *ctx, const fz_rect *page)
{
    pdf_document *pdf = pdf_create_document(ctx);
    fz_try(ctx)
    {
        pdf_obj *info = pdf_new_dict(ctx, pdf, 2);
        pdf_dict_put_drop(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Info), pdf_add_object_drop(ctx, pdf, info));
        pdf_dict_put_text_string(ctx, info, PDF_NAME(Creator), "QuorelReader");
        pdf_dict_put_text_string(ctx, info, PDF_NAME(Producer), "QuorelReader pdf creator");
        if (page)
            kw_pdf_insert_empty_page(ctx, pdf, 0, *page);
    }
    fz_catch(ctx)
    {
        pdf_drop_document(ctx, pdf);
        fz_rethrow(ctx);
    }
    return pdf;
}

// The document itself is made by the first kw_pdf_make_pages. The shelf is what makes layAside
// work for this maker.
kw_pdf_maker *kw_pdf_new_file_maker(int making)
{
    kw_pdf_maker *maker = new kw_pdf_maker;
    maker->making = making;
    maker->shelf = kw_new_shelf();
    return maker;
}

void kw_pdf_make_pages(
    fz_context *ctx, kw_pdf_maker *maker, fz_document *source, const std::vector<int> &pages)
{
    if (!maker->pdf)
        maker->pdf = kw_pdf_create_document_with_page(ctx, nullptr);
    // Counted from 1, so it is one more than the index at which the first new page goes in: with
    // 10 pages there already it is 11, and the index is 10.
    const int firstPage = pdf_count_pages(ctx, maker->pdf) + 1;
    maker->pins.clear();
    bool whole = false;
    fz_var(whole);
    fz_try(ctx)
    {
        if (pdf_document *pdf = pdf_document_from_fz_document(ctx, source)) {
            kw_pdf_import_pages(ctx, maker->pdf, firstPage - 1, pdf, pages, layAside, maker, &maker->covered);
        } else {
            drawPages(ctx, maker, source, pages, firstPage);
        }
        // Reached only if no error was raised, so fz_always can tell a finished source from a
        // broken one. The outline comes after this, because its own errors only leave it out and
        // must not cost the pages.
        whole = true;
    }
    fz_always(ctx)
    {
        if (!whole) // all of a source or nothing
            dropPagesFrom(ctx, maker->pdf, firstPage - 1);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    addOutline(ctx, maker, source, pages, firstPage);
}

void kw_pdf_add_bookmarks(
    fz_context *ctx, kw_pdf_maker *maker, fz_document *source, const std::vector<int> &pages)
{
    // Relies on the pages of this source being the last ones: with 10 pages in the document and 3
    // of the source, they begin at page 8. Another source in between would shift all targets.
    const int firstPage = pdf_count_pages(ctx, maker->pdf) - int(pages.size()) + 1;
    ofd_document *const package = ofd_document_from_fz_document(source);
    kwpw_outline *heading = nullptr;
    ofd_action *go = new ofd_action;
    fz_try(ctx)
    {
        kwpw_outline **const marks = ofd_get_bookmarks(ctx, package);
        go->kind = KWPW_ACTION_GOTO;
        for (const kwpw_outline *mark = marks ? *marks : nullptr; mark; mark = mark->next) {
            go->dest = kw_shown_dest(ctx, package, mark->dest);
            const auto found = std::find(pages.begin(), pages.end(), go->dest.page_id);
            if (found == pages.end())
                continue;
            // The page number of the source is kept before dest gets the new one, as the covered
            // text is known by the old numbers.
            const kw_text_pages page = { *found, *found };
            go->dest.page_id = firstPage + int(found - pages.begin());
            // Made only when the first bookmark leads to one of the pages, so that no heading
            // stands there with nothing below it.
            if (!heading)
                heading = kw_pdf_add_outline(
                    ctx, maker->pdf, &maker->outline, "书签", nullptr, OUTLINE_AT_END);
            // kw_hide_covered changes the text it gets, so it works on a copy and the bookmark of
            // the source keeps its title.
            kw_with(ctx, fz_strdup(ctx, mark->title.c_str()), fz_free, [&](char *title) {
                kw_hide_covered(ctx, maker->covered, page, title);
                const kwpw_outline *const added = kw_pdf_add_outline(
                    ctx, maker->pdf, &maker->outline, title, heading, OUTLINE_AS_CHILD);
                kw_pdf_aim_link(ctx, maker->pdf, added->object, go);
            });
        }
    }
    fz_always(ctx) delete go;
    fz_catch(ctx) fz_warn(ctx, "bookmarks were left out: %s", fz_caught_message(ctx));
}

void kw_pdf_subset_fonts(fz_context *ctx, kw_pdf_maker *maker)
{
    // Each font is changed in a copy, so maker->fonts still has the old glyph numbers when
    // kw_pdf_skips_letters looks at them afterwards.
    for (const auto &[number, shown] : maker->fonts)
        kw_with_new<font_use>(ctx, [&, number = number, &shown = shown](font_use *use) {
            static_cast<kw_pdf_font &>(*use) = shown;
            kw_with(ctx, pdf_load_object(ctx, maker->pdf, number), pdf_drop_obj,
                [&](pdf_obj *font) { subsetFont(ctx, maker->pdf, font, use); });
        });
    pdf_empty_store(ctx, maker->pdf); // who has read the pages already knows the fonts as they were
}

// Few texts need all that a keyboard has.
static bool isWholeFont(fz_context *ctx, fz_font *font)
{
    // Goes through the 94 signs from ! to ~ and stops at the first one for which the font has no
    // glyph.
    int sign = '!';
    while (sign <= '~' && fz_encode_character(ctx, font, sign) > 0)
        ++sign;
    return sign > '~';
}

bool kw_pdf_skips_letters(fz_context *ctx, const kw_pdf_maker *maker)
{
    return std::any_of(maker->fonts.begin(), maker->fonts.end(), [=](const auto &font) {
        const kw_glyph_map &glyphs = font.second.glyphs;
        // Glyphs 1, 2, 3 have a highest number of 3 and a count of 3, so nothing is missing
        // between them; 1, 2, 5 have 5 and 3, which leaves gaps. A font that has all the keyboard
        // signs does not count, as its gaps come from signs that a text simply did not need.
        return !glyphs.empty() && size_t(glyphs.rbegin()->first) > glyphs.size()
            && !isWholeFont(ctx, font.second.font);
    });
}

// The fonts known to the maker are cut first; kw_pdf_cut_fonts then goes over all pages of the
// result. Pages must not be drawn after this, since their fonts would have been cut already.
void kw_pdf_finish(fz_context *ctx, kw_pdf_maker *maker)
{
    kw_pdf_subset_fonts(ctx, maker);
    if (maker->partial || kw_pdf_skips_letters(ctx, maker))
        kw_pdf_cut_fonts(ctx, maker->pdf, 0, pdf_count_pages(ctx, maker->pdf));
}

// Ends what the maker owns but not the maker itself, and sets the pointers to null. The document
// goes before the shelf, because layAside may have given it streams that lie there.
void kw_pdf_drop_maker(fz_context *ctx, kw_pdf_maker *maker)
{
    ofd_drop_outline(ctx, maker->outline);
    maker->outline = nullptr;
    for (const auto &[number, shown] : maker->fonts)
        fz_drop_font(ctx, shown.font);
    maker->fonts.clear();
    kw_drop_added_images(ctx, &maker->images);
    pdf_drop_document(ctx, maker->pdf);
    maker->pdf = nullptr;
    kw_drop_shelf(maker->shelf);
    maker->shelf = nullptr;
}
