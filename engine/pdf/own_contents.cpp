/*
 * Gives a page contents, resources and forms of its own, and takes the strings out of the
 * properties of marked content that the masks touch. It goes through the contents twice.
 * findTelling first runs them on a device that only measures letters and images, and gathers the
 * properties concerned in `pieces`. Then newOwnContents writes the contents anew, for the page and
 * for each form it reaches, and looks up there which properties lose their strings. `pieces` is
 * set only while kw_pdf_take_own_contents runs.
 */
#include "engine/pdf/own_contents.h"

#include "engine/fitz/take_text.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/written_drawing.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace {

// Words that accompany a piece of content, for those who copy or hear it, tell what a mask covers of that. A
// single letter goes with its words or stays with them: programs say so what a joined one stands for.
struct Piece {
    // A reference of its own, which closePiece passes on to `telling` or drops.
    pdf_obj *properties; // null: without words
    // A letter counts 1, an image 2, and a piece inside this one at most 2.
    int parts;
    bool covered; // some of them
};

struct Pieces {
    const std::vector<fz_rect> *masks;
    std::vector<Piece> open;
    std::vector<pdf_obj *> telling; // their properties
};

thread_local Pieces *pieces; // of the content that is run: its processor has no room for them

// Any string counts, whatever its key. Null has no entries and gives false.
bool hasWords(fz_context *ctx, pdf_obj *properties)
{
    for (int i = 0; i < pdf_dict_len(ctx, properties); ++i)
        if (pdf_is_string(ctx, pdf_dict_get_val(ctx, properties, i)))
            return true;
    return false;
}

// Goes to the innermost open piece; closePiece hands it on to the outer ones. What is drawn
// outside of all pieces is not counted.
void notePart(int parts, bool covered)
{
    if (pieces->open.empty())
        return;
    pieces->open.back().parts += parts;
    pieces->open.back().covered |= covered;
}

void notePart(fz_rect area, int parts)
{
    if (!pieces->open.empty())
        notePart(parts, !kw_is_beside_masks(*pieces->masks, area));
}

void noteLetters(fz_context *ctx, fz_device *, const fz_text *text, fz_matrix ctm)
{
    for (const fz_text_span *span = text->head; span; span = span->next)
        for (int i = 0; i < span->len; ++i) {
            // The matrix of a span has no position for its letters: each item brings its own.
            // Items without a glyph draw nothing and are skipped.
            fz_matrix place = span->trm;
            place.e = span->items[i].x;
            place.f = span->items[i].y;
            if (span->items[i].gid >= 0)
                notePart(fz_bound_glyph(ctx, span->font, span->items[i].gid, fz_concat(place, ctm)), 1);
        }
}

void openPiece(fz_context *ctx, pdf_processor *runner, const char *tag, pdf_obj *, pdf_obj *properties)
{
    // Without this, letters shown before the tag would reach the device later and be counted in
    // the new piece.
    runner->op_ET(ctx, runner); // letters wait for it to be drawn
    const bool speaks = strcmp(tag, "OC") != 0 && hasWords(ctx, properties); // layers have names
    // A piece without words is pushed too, so that each end finds its own beginning and the parts
    // inside still reach the outer piece.
    pieces->open.push_back({ speaks ? pdf_keep_obj(ctx, properties) : nullptr, 0, false });
}

void closePiece(fz_context *ctx, pdf_processor *runner)
{
    runner->op_ET(ctx, runner);
    // An end without a beginning is ignored.
    if (pieces->open.empty())
        return;
    const Piece piece = pieces->open.back();
    pieces->open.pop_back();
    // More than one part is all that matters, so 2 is enough. A word of five letters, one of them
    // covered, loses its words and gives the outer piece 2 covered parts, so that one's words go
    // as well. A single covered letter keeps its words and gives 1.
    notePart(std::min(piece.parts, 2), piece.covered); // it is part of another one
    if (piece.covered && piece.parts > 1 && piece.properties)
        pieces->telling.push_back(piece.properties);
    else
        pdf_drop_obj(ctx, piece.properties);
}

void findTelling(fz_context *ctx, pdf_page *page)
{
    // A bare device: only the calls set below do something, other drawing is passed over.
    fz_device *device = fz_new_device_of_size(ctx, sizeof(fz_device));
    pdf_processor *runner = nullptr;
    fz_var(runner);
    kw_take_text<noteLetters>(device);
    device->fill_image = [](fz_context *, fz_device *, fz_image *, fz_matrix ctm, float, fz_color_params) {
        // Two parts at once, so a single covered image is enough for the words that go with it.
        notePart(fz_transform_rect(fz_unit_rect, ctm), 2);
    };
    fz_try(ctx)
    {
        // With the identity matrix, areas come out in the document's units, as the masks are.
        runner = pdf_new_run_processor(ctx, device, fz_identity, "View", nullptr, nullptr, nullptr);
        runner->op_BDC = openPiece; // whether it belongs to a hidden layer or not
        runner->op_BMC = [](fz_context *c, pdf_processor *own, const char *tag) {
            openPiece(c, own, tag, nullptr, nullptr);
        };
        runner->op_EMC = closePiece;
        pdf_process_contents(ctx, runner, page->doc, pdf_page_resources(ctx, page),
            pdf_dict_get(ctx, page->obj, PDF_NAME(Contents)), nullptr);
        // Contents may end with pieces still open. They are closed while the processor is there,
        // as closePiece calls it.
        while (!pieces->open.empty())
            closePiece(ctx, runner);
        pdf_close_processor(ctx, runner);
        fz_close_device(ctx, device);
    }
    fz_always(ctx)
    {
        pdf_drop_processor(ctx, runner);
        fz_drop_device(ctx, device);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

bool isTelling(fz_context *ctx, pdf_obj *properties)
{
    // Compared by content, since properties written within the contents are parsed anew in the
    // second pass. Pieces with equal properties are therefore treated alike.
    return std::any_of(pieces->telling.begin(), pieces->telling.end(),
        [&](pdf_obj *one) { return !pdf_objcmp(ctx, one, properties); });
}

pdf_obj *newWithoutWords(fz_context *ctx, pdf_obj *properties)
{
    pdf_obj *rest = pdf_copy_dict(ctx, properties);
    // Backwards, because deleting an entry moves those behind it. Values that are no strings, such
    // as numbers, stay.
    for (int i = pdf_dict_len(ctx, rest) - 1; i >= 0; --i)
        if (pdf_is_string(ctx, pdf_dict_get_val(ctx, rest, i)))
            pdf_dict_del(ctx, rest, pdf_dict_get_key(ctx, rest, i));
    return rest;
}

fz_buffer *newOwnContents(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, pdf_obj *contents)
{
    return kw_pdf_write_drawing(
        ctx, pdf, { contents, resources, kw_pdf_drawing::Form }, [](pdf_processor *writer) {
            // A lambda without captures can reach a static variable. It is set once, from the
            // first writer, and so relies on all writers having the same function here.
            static const auto writeTag = writer->op_BDC;
            writer->op_BDC = [](fz_context *c, pdf_processor *own, const char *tag, pdf_obj *raw,
                                 pdf_obj *properties) {
                // The changed copy takes the place of `raw` as well, which may be just a name that
                // leads to the full properties in the resources.
                pdf_obj *rest = isTelling(c, properties) ? newWithoutWords(c, properties) : nullptr;
                fz_try(c) writeTag(c, own, tag, rest ? rest : raw, rest ? rest : properties);
                fz_always(c) pdf_drop_obj(c, rest);
                fz_catch(c) fz_rethrow(c);
            };
            writer->op_DP = nullptr; // it belongs to no content
        });
}

using Forms = std::map<int, pdf_obj *>; // the copies of drawn forms by the numbers of these

// Calls itself through ownForm, as forms may draw other forms.
pdf_obj *newOwnResources(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, Forms *forms);

pdf_obj *ownForm(fz_context *ctx, pdf_document *pdf, pdf_obj *form, pdf_obj *outer, Forms *forms)
{
    // The reference stays valid while the recursion adds more forms, as a std::map doesn't move
    // its elements. The map owns the copies; callers get borrowed ones.
    pdf_obj *&copy = (*forms)[pdf_to_num(ctx, form)];
    if (copy) // perhaps it draws itself
        return copy;
    pdf_obj *dict = pdf_copy_dict(ctx, form), *own = pdf_dict_get(ctx, form, PDF_NAME(Resources));
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        for (const char *key : { "PieceInfo", "Metadata" }) // what its maker knows of it
            pdf_dict_dels(ctx, dict, key);
        // The copy is entered before contents and resources are worked on. A form that leads back
        // to itself then finds it, and the recursion ends.
        copy = pdf_add_object(ctx, pdf, dict);
        // A form without resources of its own is read with those of what draws it, and its copy
        // gets none either.
        bytes = newOwnContents(ctx, pdf, own ? own : outer, form);
        pdf_update_stream(ctx, pdf, copy, bytes, 0);
        if (own)
            pdf_dict_put_drop(ctx, copy, PDF_NAME(Resources), newOwnResources(ctx, pdf, own, forms));
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        pdf_drop_obj(ctx, dict);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return copy;
}

pdf_obj *newOwnResources(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, Forms *forms)
{
    // A shallow copy: fonts, images and the rest remain shared. Only the dictionary of drawn
    // objects is replaced, with forms exchanged for their copies.
    pdf_obj *copy = pdf_copy_dict(ctx, resources), *objects = nullptr;
    fz_var(objects);
    fz_try(ctx)
    {
        if (pdf_obj *drawn = pdf_dict_get(ctx, resources, PDF_NAME(XObject))) {
            objects = pdf_copy_dict(ctx, drawn);
            for (int i = 0; i < pdf_dict_len(ctx, objects); ++i) {
                pdf_obj *object = pdf_dict_get_val(ctx, objects, i);
                if (pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Subtype)), PDF_NAME(Form)))
                    pdf_dict_put(ctx, objects, pdf_dict_get_key(ctx, objects, i),
                        ownForm(ctx, pdf, object, resources, forms));
            }
            pdf_dict_put(ctx, copy, PDF_NAME(XObject), objects);
        }
    }
    fz_always(ctx) pdf_drop_obj(ctx, objects);
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, copy);
        fz_rethrow(ctx);
    }
    return copy;
}

} // namespace

void kw_pdf_take_own_contents(fz_context *ctx, pdf_page *page, const std::vector<fz_rect> *masks)
{
    // On the heap, because a raise jumps past destructors. The block that always runs deletes
    // them.
    Forms *forms = new Forms;
    pieces = new Pieces{ masks, {}, {} };
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        // Has to come first: it needs the old contents, and the writing below asks for its result.
        findTelling(ctx, page);
        pdf_obj *resources = pdf_page_resources(ctx, page);
        bytes = newOwnContents(ctx, page->doc, resources, pdf_dict_get(ctx, page->obj, PDF_NAME(Contents)));
        pdf_dict_put_drop(
            ctx, page->obj, PDF_NAME(Contents), pdf_add_stream(ctx, page->doc, bytes, nullptr, 0));
        // Put into the page itself even if they were inherited, so that other pages keep theirs.
        if (resources)
            pdf_dict_put_drop(
                ctx, page->obj, PDF_NAME(Resources), newOwnResources(ctx, page->doc, resources, forms));
    }
    fz_always(ctx)
    {
        // The document refers to the copies by now; these are only the map's own references.
        for (const auto &form : *forms)
            pdf_drop_obj(ctx, form.second);
        for (const Piece &piece : pieces->open)
            pdf_drop_obj(ctx, piece.properties);
        for (pdf_obj *properties : pieces->telling)
            pdf_drop_obj(ctx, properties);
        delete pieces;
        pieces = nullptr;
        delete forms;
        fz_drop_buffer(ctx, bytes);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
