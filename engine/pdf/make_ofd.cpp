/*
 * Writes pages of a document into an OFD package, with their annotations, links and pinned files,
 * then the outline, bookmarks, tags and information. ofd_make_pages first finds the text that
 * masks cover and takes the IDs of all new pages, so that links can lead to pages still to come;
 * then it makes page after page, and last what refers to them. Whatever puts words into the
 * package asks the writer's covered text, so ofd_copy_information has to run after the pages. A
 * Making carries what one run shares.
 */
#include "engine/pdf/make_ofd.h"

#include "engine/fitz/covered.h"
#include "engine/fitz/on_paint.h"
#include "engine/fitz/paper.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/identifiers.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/util.h"
#include "engine/mupdf/annot_borders.h"
#include "engine/mupdf/time_limit.h"
#include "engine/mupdf/stored_jpx.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/ofd/edit/custom_tags.h"
#include "engine/ofd/read/actions.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/outline.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/write/device.h"
#include "engine/pdf/attachments.h"
#include "engine/pdf/copy_outline.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/docinfo.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/links.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/view_preferences.h"
#include "engine/pdf/whole_page.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>

namespace {

// One run of ofd_make_pages.
struct Making {
    ofd_package_writer *writer;
    fz_document *source;
    const std::vector<int> *pages;
    int what;             // of ofd_making
    // In the order of `pages`, and complete before the first page is made.
    std::vector<int> ids; // of the new pages
    int page;             // of the source, that is being made

    // The new page's ID, or 0 when the page is left out.
    int idOf(int number) const
    {
        // A page that is listed twice is found at its first place: with pages 5, 2, 5 and IDs 11,
        // 12, 13, page 5 gives 11, page 2 gives 12 and page 3 gives 0.
        const auto found = std::find(pages->begin(), pages->end(), number);
        return found == pages->end() ? 0 : ids[size_t(found - pages->begin())];
    }
};

// Four Bézier curves, one for each quarter; handles of 0.5523 times the radius come very close to
// a circle. It is the largest circle that fits the middle of the box: one of 20 by 10 gives radius
// 5.
void addCircle(fz_context *ctx, fz_path *path, fz_rect box)
{
    const float x = (box.x0 + box.x1) / 2, y = (box.y0 + box.y1) / 2;
    const float r = std::min(box.x1 - box.x0, box.y1 - box.y0) / 2, c = r * 0.5523f;
    fz_moveto(ctx, path, x + r, y);
    fz_curveto(ctx, path, x + r, y + c, x + c, y + r, x, y + r);
    fz_curveto(ctx, path, x - c, y + r, x - r, y + c, x - r, y);
    fz_curveto(ctx, path, x - r, y - c, x - c, y - r, x, y - r);
    fz_curveto(ctx, path, x + c, y - r, x + r, y - c, x + r, y);
    fz_closepath(ctx, path);
}

// The frames of form fields belong to the paper, what is in them does not.
void drawFrames(fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm)
{
    // Used when the fields themselves are left out. Signatures, and filled buttons and turned
    // fields, are drawn whole; of the other filled ones only the ground and the border; the rest
    // not at all.
    for (pdf_annot *field = pdf_first_widget(ctx, page); field; field = pdf_next_widget(ctx, field)) {
        const bool filled = kw_pdf_is_filled_in(ctx, field);
        const int type = pdf_widget_type(ctx, field);
        // Nobody fills in a seal or a button with words on it, and fields of packages know only upright text.
        if (type == PDF_WIDGET_TYPE_SIGNATURE || (filled && type == PDF_WIDGET_TYPE_BUTTON)
            || (filled && kw_pdf_is_turned(ctx, field))) {
            pdf_run_annot(ctx, field, device, ctm, nullptr);
            continue;
        }
        if (!filled)
            continue;
        const float width = pdf_annot_border(ctx, field);
        // A line is drawn half to each side of its path. Moving the path inwards by half the
        // width, such as 1 for a width of 2, keeps the border within the field.
        const fz_rect box = fz_expand_rect(pdf_bound_widget(ctx, field), -width / 2);
        float ground[3], line[3];
        fz_path *path = fz_new_path(ctx);
        fz_stroke_state *stroke = nullptr;
        fz_var(stroke);
        fz_try(ctx)
        {
            if (type == PDF_WIDGET_TYPE_RADIOBUTTON)
                addCircle(ctx, path, box);
            else
                fz_rectto(ctx, path, box.x0, box.y0, box.x1, box.y1);
            stroke = fz_new_stroke_state(ctx);
            stroke->linewidth = width;
            // The ground goes first, or it would cover the inner half of the border. Either is
            // left out when the field names no colour for it.
            if (pdf_annot_MK_BG_rgb(ctx, field, ground))
                fz_fill_path(
                    ctx, device, path, 0, ctm, fz_device_rgb(ctx), ground, 1, fz_default_color_params);
            if (width > 0 && pdf_annot_MK_BC_rgb(ctx, field, line))
                fz_stroke_path(
                    ctx, device, path, stroke, ctm, fz_device_rgb(ctx), line, 1, fz_default_color_params);
        }
        fz_always(ctx)
        {
            fz_drop_stroke_state(ctx, stroke);
            fz_drop_path(ctx, path);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// MuPDF leaves out what it cannot draw, also when that is for want of memory: then the page is no good.
struct MemoryWatch {
    // What was set before: it still gets each message, and runWatched puts it back.
    fz_error_cb *before;
    void *user;
    bool ranOut;
};

void watch(void *user, const char *message)
{
    MemoryWatch *memory = static_cast<MemoryWatch *>(user);
    // Both words have to occur, so that other failures don't count. Once set, the flag stays set
    // for the rest of the page.
    memory->ranOut |= strstr(message, "alloc") && strstr(message, "failed"); // "malloc of 9 bytes failed"
    if (memory->before)
        memory->before(memory->user, message);
}

// All that matters of some annotations is what they say.
int kindOf(fz_context *ctx, pdf_annot *annot)
{
    // Watermarks become stamps even if the table has a row for them, and so do types that it
    // doesn't have.
    const int type = pdf_annot_type(ctx, annot);
    if (type == PDF_ANNOT_CARET || type == PDF_ANNOT_FILE_ATTACHMENT)
        return KWPW_ANNOT_NOTE_BOX;
    for (const auto &row : kw_pdf_annot_kinds)
        if (row.type == type && type != PDF_ANNOT_WATERMARK)
            return row.kind;
    return KWPW_ANNOT_STAMP;
}

// Looks at how an annotation lies on the page.
struct BlendProbe {
    // Has to stay the first member, as probeOf casts the device to the probe.
    fz_device super;
    // `multiplied` is the depth of the outermost open group that multiplies, or 0. What is drawn
    // meanwhile counts as multiplying, at any depth below it.
    int depth, multiplied; // groups that are open; the one that multiplies
    bool multiplies, covers;
};

BlendProbe *probeOf(fz_device *device) { return reinterpret_cast<BlendProbe *>(device); }

void noteDrawn(fz_device *device)
{
    (probeOf(device)->multiplied ? probeOf(device)->multiplies : probeOf(device)->covers) = true;
}

fz_device *newBlendProbe(fz_context *ctx)
{
    fz_device *device = &fz_new_derived_device(ctx, BlendProbe)->super;
    device->begin_group = [](fz_context *, fz_device *device, fz_rect, fz_colorspace *, int, int, int blend,
                              float) {
        BlendProbe *probe = probeOf(device);
        ++probe->depth;
        // A second multiplying group inside the first changes nothing. With a normal group at
        // depth 1 and multiplying ones at 2 and 3, `multiplied` stays 2 until the group at depth 2
        // ends.
        if (!probe->multiplied && blend == FZ_BLEND_MULTIPLY)
            probe->multiplied = probe->depth;
    };
    device->end_group = [](fz_context *, fz_device *device) {
        BlendProbe *probe = probeOf(device);
        // Compared before the depth goes down, since the group that ends is still counted.
        if (probe->multiplied == probe->depth)
            probe->multiplied = 0;
        --probe->depth;
    };
    kw_on_paint<noteDrawn>(device);
    return device;
}

// The creator and the remark are copied because kw_hide_covered changes text in place, and these
// strings belong to the source. Each copy is freed after ofd_begin_annot has returned.
fz_device *beginAnnot(fz_context *ctx, const Making &making, ofd_written_annot annot)
{
    const auto copy = [=](const char *text) { return text ? fz_strdup(ctx, text) : nullptr; };
    const auto hide = [&](char *text) {
        kw_hide_covered(ctx, ofd_covered_text(making.writer), { making.page, making.page }, text);
        return text;
    };
    return kw_with(ctx, copy(annot.remark), fz_free, [&](char *remark) {
        annot.remark = hide(remark);
        return kw_with(ctx, copy(annot.creator), fz_free, [&](char *creator) {
            annot.creator = hide(creator);
            return ofd_begin_annot(ctx, making.writer, annot);
        });
    });
}

// `run` draws the annotation. What multiplies with the page as a whole is written as such an annotation, all
// else covers what it covers.
template <class Run>
void writeAnnot(fz_context *ctx, const Making &making, ofd_written_annot annot, const Run &run)
{
    // `run` is called twice, first for the probe and then for the package, so it has to draw the
    // same both times and change nothing. The probe comes first because ofd_begin_annot must
    // already know whether the annotation multiplies.
    fz_device *probe = newBlendProbe(ctx);
    fz_try(ctx)
    {
        run(probe);
        fz_close_device(ctx, probe);
        // A highlight drawn wholly in multiplying groups qualifies. One with a plain border as
        // well doesn't, nor does an annotation that draws nothing.
        annot.multiply = probeOf(probe)->multiplies && !probeOf(probe)->covers;
    }
    fz_always(ctx) fz_drop_device(ctx, probe);
    fz_catch(ctx) fz_rethrow(ctx);
    fz_device *device = beginAnnot(ctx, making, annot);
    run(device);
    fz_close_device(ctx, device);
    ofd_end_annot(ctx, making.writer);
}

// What people printed on the page, as it were. Nobody takes that off again with one key.
bool isPartOfPage(fz_context *ctx, const Making &making, pdf_annot *annot)
{
    const int type = pdf_annot_type(ctx, annot);
    // Only stamps and watermarks that are printed, and only when the caller asked for it. runAnnot
    // rules out seals before it asks.
    return making.what & MAKE_STAMPS_CONTENT && (type == PDF_ANNOT_STAMP || type == PDF_ANNOT_WATERMARK)
        && pdf_annot_flags(ctx, annot) & PDF_ANNOT_IS_PRINT;
}

// The words that this system has put into a document are no proof of what that shows.
bool showsTheSame(fz_context *ctx, pdf_annot *annot, ofd_annot *text)
{
    // Draws the annotation's appearance and the text box with the same matrix on two papers of the
    // same size, and compares them. When they differ, the caller keeps to the appearance.
    const fz_rect box = pdf_bound_annot(ctx, annot);
    if (fz_is_empty_rect(box))
        return false;
    // Two pixels to a point, within limits: a box 30 points long gets 100 pixels, one of 300 gets
    // 600, one of 1500 gets 2000.
    const float side = std::clamp(2 * std::max(box.x1 - box.x0, box.y1 - box.y0), 100.f, 2000.f);
    int width = 0, height = 0;
    const fz_matrix place = kw_paper_matrix(box, side, &width, &height);
    fz_pixmap *shown = nullptr, *said = nullptr;
    bool same = false;
    fz_var(shown);
    fz_var(said);
    fz_try(ctx)
    {
        shown = kw_new_paper(ctx, width, height);
        said = kw_new_paper(ctx, width, height);
        kw_draw_on(ctx, shown, [&](fz_device *to) { pdf_run_annot(ctx, annot, to, place, nullptr); });
        kw_draw_on(ctx, said,
            [&](fz_device *to) { ofd_run_page(ctx, text->page, to, place, nullptr, "View", 0, text); });
        same = kw_says_the_same(shown, said);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, shown);
        fz_drop_pixmap(ctx, said);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return same;
}

// Text boxes that were made here are drawn in the document as the shapes of their letters, and have their
// text on the sheet, which is made for the first of them. It has all annotations in the same order.
struct TextBoxes {
    ofd_page *sheet;
    size_t next; // where the search goes on
};

ofd_annot *textBoxOf(fz_context *ctx, pdf_page *page, pdf_annot *annot, ofd_xml *own, TextBoxes *boxes)
{
    // Most of the work is put off: the sheet is made only when an annotation's own words contain
    // text, and then kept for the rest of the page.
    if (!kw_xml_find_deep(own, "TextObject", 0))
        return nullptr;
    if (!boxes->sheet) {
        boxes->sheet = kw_pdf_new_annot_sheet(ctx, page, nullptr);
        boxes->sheet->doc->run_flags = RUN_MILLIMETRES;
    }
    // The search doesn't go back, so annotations have to be asked for in the order of the page.
    // The boxes it passes are not looked at again.
    while (boxes->next < boxes->sheet->annots.size()) {
        ofd_annot *const box = boxes->sheet->annots[boxes->next++];
        // The right box is still refused when it bears the foreign mark or no longer looks like
        // what the document shows; the annotation is then drawn from its appearance.
        if (box->twin == annot)
            return !fz_xml_att(box->element, foreign_annot_mark) && showsTheSame(ctx, annot, box) ? box
                                                                                                  : nullptr;
    }
    return nullptr;
}

// What comments say that were answered, with the answers; by the numbers of their objects.
using Threads = std::map<int, std::string>;

// Packages know no answers. Those that a page doesn't show are read below the comment alone: so they are here.
void addAnswer(fz_context *ctx, pdf_annot *answer, Threads *threads)
{
    const int longest = 100;
    pdf_obj *comment = nullptr, *next = pdf_dict_get(ctx, pdf_annot_obj(ctx, answer), PDF_NAME(IRT));
    // Climbs to the comment that began the thread: from an answer to an answer, `comment` is first
    // the answer between, then the beginning. The limit ends chains that lead in a circle.
    for (int i = 0; next && i < longest; ++i) {
        comment = next;
        next = pdf_dict_get(ctx, comment, PDF_NAME(IRT));
    }
    const char *words = pdf_annot_contents(ctx, answer),
               *author = pdf_dict_get_text_string(ctx, pdf_annot_obj(ctx, answer), PDF_NAME(T)),
               *first = pdf_dict_get_text_string(ctx, comment, PDF_NAME(Contents));
    if (!comment || !*words)
        return;
    // The first answer starts the thread with the comment's own words. Each answer then adds a
    // line of its author, a colon and its words; the line break is left out while the thread is
    // empty, and the colon when there is no author.
    std::string &thread = (*threads)[pdf_to_num(ctx, comment)];
    if (thread.empty())
        thread = first;
    thread.append(thread.empty() ? "" : "\n").append(author).append(*author ? "：" : "").append(words);
}

const char *remarkOf(fz_context *ctx, pdf_annot *annot, const Threads &threads)
{
    // The result points into `threads` or the annotation, so both have to outlive its use, and all
    // answers have to be collected before.
    const auto thread = threads.find(pdf_to_num(ctx, pdf_annot_obj(ctx, annot)));
    return thread == threads.end() ? pdf_annot_contents(ctx, annot) : thread->second.c_str();
}

// `own`: what the annotation says of itself in this system's words, or null. `text`: the text box, if it is
// one.
void runAnnot(fz_context *ctx, const Making &making, pdf_annot *annot, const char *remark, ofd_xml *own,
    ofd_annot *text, fz_device *page, fz_matrix ctm)
{
    const auto parameter = [own](const char *name) {
        return kw_xml_get_text(
            kw_xml_find_child_by_attribute(fz_xml_find_down(own, "Parameters"), "Name", name));
    };
    const auto run = [&](fz_device *to) {
        if (text)
            ofd_run_page(ctx, text->page, to, ctm, nullptr, "View", 0, text);
        else
            pdf_run_annot(ctx, annot, to, ctm, nullptr);
    };
    // An annotation that names a seal in its own words stays an annotation of that kind, even when
    // stamps are to become content.
    const char *seal = parameter("sealID");
    if (!seal && isPartOfPage(ctx, making, annot)) {
        run(page);
        return;
    }
    // In millimetres of the new page, as `ctm` has the scale in it, with half a millimetre of room
    // on every side.
    const fz_rect box = fz_expand_rect(fz_transform_rect(pdf_bound_annot(ctx, annot), ctm), 0.5f);
    // MuPDF raises an error when asked for the author of a type that can't have one, hence the
    // question before. `multiply` is a placeholder that writeAnnot fills in.
    writeAnnot(ctx, making,
        { seal ? int(KWPW_ANNOT_PRE_SEAL) : kindOf(ctx, annot), box,
            pdf_annot_has_author(ctx, annot) ? pdf_annot_author(ctx, annot) : nullptr,
            remark, pdf_annot_modification_date(ctx, annot),
            (pdf_annot_flags(ctx, annot) & PDF_ANNOT_IS_PRINT) != 0, false, seal, parameter("name") },
        run);
}

void runAnnot(fz_context *ctx, const Making &making, pdf_page *page, pdf_annot *annot, const char *remark,
    TextBoxes *boxes, fz_device *device, fz_matrix ctm)
{
    // The seal's ID and name are read from this tree, so it is dropped only after the annotation
    // is written.
    ofd_xml *own = kw_pdf_own_words(ctx, pdf_annot_obj(ctx, annot));
    fz_try(ctx)
        runAnnot(ctx, making, annot, remark, own, textBoxOf(ctx, page, annot, own, boxes), device, ctm);
    fz_always(ctx) kw_drop_xml_tree(ctx, own);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A filled shape that fields stand on. Fields become a part of the page: it has to be one, too, or it hides
// them.
bool isGroundOfFields(fz_context *ctx, pdf_page *page, pdf_annot *annot)
{
    const int type = pdf_annot_type(ctx, annot);
    const bool shape = type == PDF_ANNOT_SQUARE || type == PDF_ANNOT_CIRCLE || type == PDF_ANNOT_POLYGON;
    pdf_obj *const object = pdf_annot_obj(ctx, annot);
    // Shapes keep the colour of their inside in IC, text boxes that of their ground in C. A
    // missing or empty array means that nothing is filled and fields below stay visible.
    pdf_obj *const color = shape      ? pdf_dict_get(ctx, object, PDF_NAME(IC))
        : type == PDF_ANNOT_FREE_TEXT ? pdf_dict_get(ctx, object, PDF_NAME(C))
                                      : nullptr;
    if (!pdf_array_len(ctx, color)
        || pdf_annot_flags(ctx, annot) & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW))
        return false;
    const fz_rect place = pdf_bound_annot(ctx, annot);
    for (pdf_annot *field = pdf_first_widget(ctx, page); field; field = pdf_next_widget(ctx, field))
        if (!fz_is_empty_rect(fz_intersect_rect(pdf_bound_widget(ctx, field), place)))
            return true;
    return false;
}

void runGroundsOfFields(fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm)
{
    // The page is null for documents other than PDF, and nothing is drawn. runAnnots leaves out
    // the same annotations when there are no masks; the two conditions have to agree, or a ground
    // is drawn twice or not at all.
    for (pdf_annot *annot = page ? pdf_first_annot(ctx, page) : nullptr; annot;
         annot = pdf_next_annot(ctx, annot))
        if (isGroundOfFields(ctx, page, annot))
            pdf_run_annot(ctx, annot, device, ctm, nullptr);
}

// Annotations stay what they are, unless a mask covers a part of them, or all but remarks are `drawn` already;
// links are actions of the page.
void runAnnots(
    fz_context *ctx, const Making &making, pdf_page *page, fz_device *device, fz_matrix ctm, bool drawn)
{
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, &page->super);
    Threads *const threads = new Threads;
    TextBoxes boxes = {};
    fz_try(ctx)
    {
        // A pass of its own, because an answer may stand before or after its comment in the list.
        // An answer that a mask touches is not passed on.
        for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot))
            if (pdf_annot_flags(ctx, annot) & PDF_ANNOT_IS_HIDDEN
                && kw_is_beside_masks(*masks, pdf_bound_annot(ctx, annot)))
                addAnswer(ctx, annot, threads);
        for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot)) {
            const int type = pdf_annot_type(ctx, annot);
            // When `drawn` is set the page run has already put the others into the content, and
            // only the remarks are left to write. Anything that a mask touches is left out whole.
            if (type == PDF_ANNOT_LINK || type == PDF_ANNOT_POPUP || (drawn && type != PDF_ANNOT_TEXT)
                || !kw_is_beside_masks(*masks, pdf_bound_annot(ctx, annot))
                || (masks->empty() && isGroundOfFields(ctx, page, annot)))
                continue;
            runAnnot(ctx, making, page, annot, remarkOf(ctx, annot, *threads), &boxes, device, ctm);
        }
    }
    fz_always(ctx)
    {
        // The text boxes point into the sheet, so it goes after the last annotation.
        if (boxes.sheet)
            fz_drop_page(ctx, &boxes.sheet->super);
        delete threads;
        delete masks;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void runAnnot(fz_context *ctx, const Making &making, ofd_annot *annot, fz_matrix ctm)
{
    const fz_rect box = fz_expand_rect(fz_transform_rect(ofd_annot_get_rect(annot), ctm), 0.5f);
    writeAnnot(ctx, making,
        { ofd_annot_get_kind(annot), box, fz_xml_att(annot->element, "Creator"),
            kw_xml_get_text(fz_xml_find_down(annot->element, "Remark")), ofd_annot_get_changed(annot),
            annot->print, false, ofd_annot_get_parameter(annot, "sealID"),
            ofd_annot_get_parameter(annot, "name") },
        [&](fz_device *to) { ofd_run_page(ctx, annot->page, to, ctm, nullptr, "View", 0, annot); });
}

void runAnnots(fz_context *ctx, const Making &making, ofd_page *page, fz_matrix ctm)
{
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, &page->super);
    // Masks for paper go in any case unless hidden; they would otherwise be lost where another
    // mask lies. Others have to be visible and clear of all masks.
    const auto goes = [masks](const ofd_annot *annot) {
        return !annot->hidden
            && (ofd_annot_get_kind(annot) == KWPW_ANNOT_PAPER_MASK
                || (annot->visible && kw_is_beside_masks(*masks, kw_pdf_annot_area(annot))));
    };
    fz_try(ctx)
    {
        for (ofd_annot *annot : page->annots)
            if (goes(annot))
                runAnnot(ctx, making, annot, ctm);
    }
    fz_always(ctx) delete masks;
    fz_catch(ctx) fz_rethrow(ctx);
}

// Those of a PDF page: they hide nothing until the new one is printed.
void writePaperMasks(fz_context *ctx, const Making &making, fz_page *page, fz_matrix ctm)
{
    // runAnnots has already written those of a package's page.
    if (ofd_page_from_fz_page(page))
        return;
    // `masks` includes those that only count on paper, `seen` is without them.
    const std::vector<fz_rect> *const masks = kw_new_masks(ctx, page, true), *seen = nullptr;
    fz_path *path = nullptr;
    fz_var(seen);
    fz_var(path);
    fz_try(ctx)
    {
        seen = kw_new_masks(ctx, page);
        for (const fz_rect &mask : *masks) {
            if (std::any_of(seen->begin(), seen->end(),
                    [&](const fz_rect &one) { return fz_contains_rect(one, mask); }))
                continue; // nothing is left below
            path = fz_new_path(ctx);
            fz_rectto(ctx, path, mask.x0, mask.y0, mask.x1, mask.y1);
            const float white = 1;
            // The mask becomes a white rectangle with the print flag set.
            writeAnnot(ctx, making,
                { KWPW_ANNOT_PAPER_MASK, fz_transform_rect(mask, ctm), nullptr, nullptr, 0, true, false,
                    nullptr, nullptr },
                [&](fz_device *to) {
                    fz_fill_path(
                        ctx, to, path, 0, ctm, fz_device_gray(ctx), &white, 1, fz_default_color_params);
                });
            fz_drop_path(ctx, path);
            // Cleared, or the fz_always below would drop the path a second time when a later mask
            // fails.
            path = nullptr;
        }
    }
    fz_always(ctx)
    {
        fz_drop_path(ctx, path);
        delete seen;
        delete masks;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void runPage(fz_context *ctx, const Making &making, fz_page *page, int id, fz_cookie *cookie)
{
    // Before anything is measured or drawn, so that both rounds below find the fields filled.
    kw_pdf_fill_fields(ctx, page);
    const bool tells = kw_draws_covered(ctx, ofd_covered_text(making.writer), making.page),
               masked = tells || kw_is_masked(ctx, page);
    const fz_rect bounds = fz_bound_page(ctx, page);
    // Moves the page's corner to 0, 0 and turns points into millimetres: 595 by 842 points become
    // about 210 by 297.
    const fz_matrix ctm = fz_concat(fz_translate(-bounds.x0, -bounds.y0), fz_scale(OFD_MM, OFD_MM));
    const float width = (bounds.x1 - bounds.x0) * OFD_MM, height = (bounds.y1 - bounds.y0) * OFD_MM;
    // The first round draws without a backdrop. Only if the writer then asks for one is the whole
    // page begun anew under the same ID and drawn again, annotations included, so nothing in here
    // may depend on being run once.
    for (const bool backdrop : { false, true }) {
        fz_device *device = ofd_begin_page(ctx, making.writer, width, height, id, backdrop);
        pdf_page *pdf = pdf_page_from_fz_page(ctx, page);
        const bool package = ofd_page_from_fz_page(page);
        const bool fields = !(making.what & MAKE_WITHOUT_FIELDS);
        // A masked page goes through kw_run_page_out, which is also told whether to draw the
        // fields. So the widgets are not run again below, and runAnnots learns from `tells` that
        // the annotations are drawn.
        if (masked)
            kw_run_page_out(ctx, page, device, ctm, fields, tells && pdf, true);
        else {
            fz_run_page_contents(ctx, page, device, ctm, cookie);
            runGroundsOfFields(ctx, pdf, device, ctm);
        }
        if (!fields)
            drawFrames(ctx, pdf, device, ctm);
        else if (!masked)
            fz_run_page_widgets(ctx, page, device, ctm, cookie);
        if (package)
            runAnnots(ctx, making, reinterpret_cast<ofd_page *>(page), ctm);
        else if (pdf) {
            if (!masked) // what a package's page shows is printed, too
                kw_pdf_run_link_borders(ctx, pdf, device, ctm, "Print");
            runAnnots(ctx, making, pdf, device, ctm, tells);
        } else
            fz_run_page_annots(ctx, page, device, ctm, cookie);
        // Last, so that the masks lie above all other annotations.
        writePaperMasks(ctx, making, page, ctm);
        fz_close_device(ctx, device);
        if (!ofd_page_wants_backdrop(making.writer))
            return;
    }
}

void runWatched(fz_context *ctx, const Making &making, fz_page *page, int id)
{
    MemoryWatch memory = {};
    memory.before = fz_error_callback(ctx, &memory.user);
    // `memory` lives in this call only, so the callback has to be set back on every way out.
    fz_set_error_callback(ctx, watch, &memory);
    fz_cookie cookie = {};
    fz_try(ctx)
    {
        kw_run_in_time(
            ctx, &cookie, kw_longest_writing, [&] { runPage(ctx, making, page, id, &cookie); },
            kw_page_number(page));
        if (cookie.errors || cookie.incomplete) // raises when there is nothing to show
            fz_drop_display_list(ctx, kw_record_whole_page(ctx, page));
    }
    fz_always(ctx) fz_set_error_callback(ctx, memory.before, memory.user);
    fz_catch(ctx) fz_rethrow(ctx);
    // Asked after the callback is restored, and even if the page ran without an error: MuPDF only
    // warns about what it skipped, and the page would be kept with gaps.
    if (memory.ranOut)
        fz_throw(ctx, FZ_ERROR_MEMORY, "no memory for a page");
}

void addLinks(fz_context *ctx, const Making &making, fz_page *page)
{
    ofd_action *first = nullptr;
    fz_var(first);
    fz_try(ctx)
    {
        first = kw_links_beside_masks(ctx, making.source, page);
        for (ofd_action *action = first; action; action = action->next) {
            // From the number in the source to the ID of the new page, which is 0 if that page
            // isn't taken along.
            if (action->kind == KWPW_ACTION_GOTO)
                action->dest.page_id = making.idOf(action->dest.page_id);
            // Addresses are kept unless they tell what a mask covers; other actions need a page
            // among the new ones. When pages 3 and 4 are made, a link to 4 stays and one to 7
            // goes.
            if (action->kind == KWPW_ACTION_URI ? !kw_tells_covered(
                    ctx, ofd_covered_text(making.writer), kw_for_programs, action->uri.c_str())
                                                : action->dest.page_id != 0)
                ofd_add_page_action(ctx, making.writer, *action);
        }
    }
    fz_always(ctx) ofd_drop_actions(ctx, first);
    fz_catch(ctx)
    {
        // Without memory the whole run is to fail; any other error costs only the links that were
        // not yet added.
        if (fz_caught(ctx) == FZ_ERROR_MEMORY)
            fz_rethrow(ctx);
        fz_warn(ctx, "the links of a page were left out: %s", fz_caught_message(ctx));
    }
}

// Files that are pinned to the page. They may have what a mask covers there.
void addFiles(fz_context *ctx, const Making &making, fz_page *page)
{
    // On a masked page, or one that isn't PDF, the loop has nothing to go through.
    pdf_page *const pdf = kw_is_masked(ctx, page) ? nullptr : pdf_page_from_fz_page(ctx, page);
    for (pdf_annot *pin = pdf ? pdf_first_annot(ctx, pdf) : nullptr; pin; pin = pdf_next_annot(ctx, pin)) {
        pdf_obj *const file = pdf_dict_get(ctx, pdf_annot_obj(ctx, pin), PDF_NAME(FS));
        // Hidden pins are skipped, and so are files that the document has in its own list.
        if (pdf_annot_type(ctx, pin) != PDF_ANNOT_FILE_ATTACHMENT || !pdf_is_embedded_file(ctx, file)
            || pdf_annot_flags(ctx, pin) & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW)
            || kw_pdf_lists_file(ctx, pdf->doc, file))
            continue;
        kwpw_attachment *attachment = kw_pdf_new_attachment(ctx, file);
        fz_try(ctx)
        {
            attachment->content = pdf_load_embedded_file_contents(ctx, file);
            // Anything but 0 is a failure, and ends the run instead of losing the file silently.
            if (ofd_add_attachment(ctx, ofd_written_document(making.writer), attachment, ATTACHMENT_RENAME))
                ofd_throw(ctx, OFD_ERROR_RESOURCE, "an attachment cannot be written");
        }
        fz_always(ctx) ofd_drop_attachment(ctx, attachment);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// ---- outline ----

void addPlace(fz_context *ctx, ofd_xml *parent, int id, float x, float y) // in points
{
    // Rounded to three decimals: 100 points give 35.278. A coordinate that the entry leaves open
    // becomes 0.
    const auto millimetres = [](float points) {
        return ofd_numbers_text({ std::isfinite(points) ? std::round(points * OFD_MM * 1000) / 1000 : 0 });
    };
    // The count has to match the pairs that follow. Zoom 0 leaves the reader's zoom as it is.
    kw_xml_append_child(ctx, parent, "Dest",
        kw_xml_new_attribute_list(ctx, 5, "Type", "XYZ", "PageID", std::to_string(id).c_str(), "Left",
            millimetres(x).c_str(), "Top", millimetres(y).c_str(), "Zoom", "0"));
}

void addEntries(fz_context *ctx, const Making &making, ofd_xml *parent, const fz_outline *entry, int depth)
{
    // Neighbours are taken in the loop, children by recursion; what lies 64 levels down or deeper
    // is left out.
    for (; entry && depth < 64; entry = entry->next) {
        // Skips the entry with everything below it, as the recursion comes later in the loop.
        if (!kw_outline_stays(ctx, making.source, entry, *making.pages))
            continue;
        ofd_xml *element = kw_xml_append_child(
            ctx, parent, "OutlineElem", kw_xml_new_attribute(ctx, "Title", entry->title ? entry->title : ""));
        kw_copy_outline_element(ctx, entry, element);
        // An entry whose page has no new ID gets no action, but stays as a heading for those below
        // it.
        if (const int id = making.idOf(kw_outline_page(ctx, making.source, entry))) {
            ofd_xml *actions = kw_xml_append_child(ctx, element, "Actions", nullptr);
            ofd_xml *action = kw_xml_append_child(
                ctx, actions, "Action", kw_xml_new_attribute(ctx, "Event", "CLICK"));
            ofd_xml *go = kw_xml_append_child(ctx, action, "Goto", nullptr);
            addPlace(ctx, go, id, entry->x, entry->y);
        }
        addEntries(ctx, making, element, entry->down, depth + 1);
    }
}

// A document is worth more than its outline: without one the pages are still there.
void addOutline(fz_context *ctx, const Making &making)
{
    fz_outline *outline = nullptr;
    fz_var(outline);
    fz_try(ctx)
    {
        outline = kw_load_outline_beside(ctx, ofd_covered_text(making.writer));
        if (outline) {
            const ofd_document_part document(ctx, ofd_written_document(making.writer));
            ofd_xml *outlines = ofd_ensure_element(ctx, document.root(), "Outlines");
            addEntries(ctx, making, outlines, outline, 0);
            // ofd_ensure_element has made the list before it was known whether any entry stays.
            if (!fz_xml_down(outlines))
                kw_xml_remove(ctx, outlines);
        }
    }
    fz_always(ctx) fz_drop_outline(ctx, outline);
    // No error is passed on from here, and entries that were added before it remain.
    fz_catch(ctx) fz_warn(ctx, "the outline was left out: %s", fz_caught_message(ctx));
}

// Those of a package that lead to the new pages, each under a name of its own.
void addBookmark(fz_context *ctx, const Making &making, const char *title, const ofd_dest &dest)
{
    ofd_document *const doc = ofd_written_document(making.writer);
    const ofd_document_part document(ctx, doc);
    ofd_xml *const list = ofd_ensure_element(ctx, document.root(), "Bookmarks");
    std::string name = title;
    // With "Intro" taken, the next is "Intro_2", then "Intro_3". The title itself stays the base,
    // so the numbers don't pile up.
    for (int number = 2; kw_xml_find_child_by_attribute(list, "Name", name.c_str()); ++number)
        name = title + ("_" + std::to_string(number));
    ofd_xml *const added = kw_xml_append_child(
        ctx, list, "Bookmark", kw_xml_new_attribute(ctx, "Name", name.c_str()));
    ofd_dest place = kw_shown_dest(ctx, ofd_document_from_fz_document(making.source), dest);
    // Has to follow kw_shown_dest, which gives the page's number in the source; idOf expects that
    // and not the source's ID.
    place.page_id = making.idOf(place.page_id);
    ofd_write_dest(ctx, doc, added, place);
}

void addBookmarks(fz_context *ctx, const Making &making)
{
    ofd_document *const source = ofd_document_from_fz_document(making.source);
    kwpw_outline **const marks = ofd_get_bookmarks(ctx, source);
    for (const kwpw_outline *mark = marks ? *marks : nullptr; mark; mark = mark->next) {
        // The number from 1, needed both to see whether the page is taken along and to hide in the
        // title what is covered on it.
        const int page = kw_shown_dest(ctx, source, mark->dest).page_id;
        if (making.idOf(page))
            kw_with(ctx, fz_strdup(ctx, mark->title.c_str()), fz_free, [&](char *title) {
                kw_hide_covered(ctx, ofd_covered_text(making.writer), { page, page }, title);
                addBookmark(ctx, making, title, mark->dest);
            });
    }
}

} // namespace

// Returns how many objects the new pages lack. On an error the pages that this call has added are
// taken out again, and the writer stays the caller's.
int ofd_make_pages(
    fz_context *ctx, ofd_package_writer *writer, fz_document *source, const std::vector<int> &pages, int what)
{
    ofd_expect_lossy_pictures(writer, pdf_document_from_fz_document(ctx, source));
    // On the heap, so that the IDs and the page number keep their values when an error jumps out
    // of fz_try.
    Making *making = new Making{ writer, source, &pages, what, {}, 0 };
    ofd_document *const package = ofd_document_from_fz_document(source);
    const int before = ofd_count_written_pages(writer);
    // They keep what is only hidden, as when saved, and the text of scanned pages.
    const int ofPackages = RUN_MILLIMETRES | RUN_HIDDEN | RUN_UNSEEN_TEXT;
    int lost = 0;
    fz_var(lost);
    // Holds beyond this call until it is switched off, which the fz_always below does on success
    // and failure.
    kw_keep_jpx_bytes(true);
    // A writer can serve several runs; the tags copied at the end are to find objects of this
    // source alone.
    ofd_tagged_objects(writer).clear();
    if (package) {
        package->run_flags |= ofPackages;
        ofd_customtag_hash(ctx, package); // so that a run tells what the tags refer to
    }
    fz_try(ctx)
    {
        kw_find_covered_text(ctx, source, pages, &ofd_covered_text(writer));
        // All IDs before the first page, since a link on page 1 may lead to the last.
        for (size_t i = 0; i < pages.size(); ++i)
            making->ids.push_back(ofd_take_page_id(writer));
        for (size_t i = 0; i < pages.size(); ++i) {
            kw_step(ctx, int(i), int(pages.size()));
            making->page = pages[i];
            fz_page *page = fz_load_page(ctx, source, pages[i] - 1);
            fz_try(ctx)
            {
                runWatched(ctx, *making, page, making->ids[i]);
                // Actions go to the page that the writer has open, so this stands between the run
                // and ofd_end_page.
                addLinks(ctx, *making, page);
                const int missing = ofd_end_page(ctx, writer, pages[i]);
                if (missing)
                    fz_warn(ctx, "page %d lacks %d objects", pages[i], missing);
                lost += missing;
                addFiles(ctx, *making, page);
            }
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        // A font's name may contain words that a mask covers. An embedded font can take a neutral
        // name made of its ID; the others need theirs to be found.
        for (ofd_written_font *font : ofd_written_fonts(writer)) // others are found by their names
            if (font->embed
                && kw_tells_covered(ctx, ofd_covered_text(writer), kw_for_programs, font->name.c_str()))
                font->name = "Font" + std::to_string(font->id);
        // Only now, when every new page exists.
        addOutline(ctx, *making);
        addBookmarks(ctx, *making);
        if (package)
            ofd_copy_customtags(ctx, ofd_written_document(writer), package, ofd_tagged_objects(writer));
    }
    fz_always(ctx)
    {
        if (package) {
            package->run_flags &= ~ofPackages;
            package->tag_index.clear();
        }
        kw_keep_jpx_bytes(false);
        delete making;
    }
    fz_catch(ctx)
    {
        // Back to the count from the start, so pages of earlier runs remain.
        ofd_leave_out_pages(ctx, writer, before);
        fz_rethrow(ctx);
    }
    return lost;
}

ofd_document *ofd_new_document_of_pages(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, int what)
{
    // The callback is a plain function and can't capture, so its arguments travel through this
    // struct.
    struct Work {
        fz_document *source;
        const std::vector<int> *pages;
        int what;
    } work = { source, &pages, what };
    const auto write = [](fz_context *ctx, fz_output *out, void *user) {
        const Work *work = static_cast<const Work *>(user);
        ofd_package_writer *writer = ofd_new_package_writer(ctx, out, true);
        fz_try(ctx)
        {
            ofd_make_pages(ctx, writer, work->source, *work->pages, work->what);
            // After the pages, because only ofd_make_pages finds out what is covered, and before
            // the writer is closed.
            ofd_copy_information(ctx, writer, work->source);
            kw_copy_view_preferences(ctx, work->source, ofd_written_document(writer));
            ofd_close_package_writer(ctx, writer);
        }
        fz_always(ctx) ofd_drop_package_writer(ctx, writer);
        fz_catch(ctx) fz_rethrow(ctx);
    };
    return kw_with(ctx, kw_written_bytes(ctx, write, &work), fz_drop_buffer,
        [=](fz_buffer *bytes) { return ofd_open_document_with_buffer(ctx, bytes); });
}

void ofd_copy_information(fz_context *ctx, ofd_package_writer *writer, fz_document *source)
{
    static const struct {
        const char *from, *to;
    } texts[] = { { FZ_META_INFO_TITLE, "Title" }, { FZ_META_INFO_AUTHOR, "Author" },
        { FZ_META_INFO_SUBJECT, "Subject" }, { FZ_META_INFO_KEYWORDS, "Keywords" } };
    // Values that don't fit, with their closing zero, are cut.
    char value[4096] = "";
    for (const auto &text : texts)
        if (fz_lookup_metadata(ctx, source, text.from, value, sizeof value) > 1 && *value) {
            kw_hide_covered(ctx, ofd_covered_text(writer), kw_whole_document, value);
            ofd_set_doc_info(ctx, ofd_written_document(writer), text.to, value);
        }
    const auto addCustom = [](fz_context *ctx, void *user, const char *name, const char *value) {
        ofd_package_writer *const writer = static_cast<ofd_package_writer *>(user);
        // Unlike the titles above, such a value is dropped whole when it tells something covered.
        if (!kw_tells_covered(ctx, ofd_covered_text(writer), kw_whole_document, value))
            ofd_set_custom_data(ctx, ofd_written_document(writer), name, value);
    };
    kw_each_custom_info(ctx, source, addCustom, writer);
    if (fz_lookup_metadata(ctx, source, FZ_META_INFO_CREATIONDATE, value, sizeof value) < 2
        || !ofd_covered_text(writer).masked.empty()) // what is covered may be that day
        return;
    // PDF dates begin with "D:", those of packages don't. A date that can't be read, or isn't
    // after the epoch, is left out.
    const int64_t date = *value == 'D' ? pdf_parse_date(ctx, value) : ofd_parse_time(value);
    if (date > 0)
        ofd_set_doc_info(ctx, ofd_written_document(writer), "CreationDate", ofd_format_date(date).c_str());
}
