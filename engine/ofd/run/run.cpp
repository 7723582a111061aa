/*
 * Walks the element tree of a page and hands each object to the code that draws its kind.
 * ofd_run_content makes one pass for each place in the stacking order and runs the templates and
 * layers that belong there; both arrive at ofd_parse_element, which filters, tags and guards one
 * element before runElement looks up its kind. Blocks and composite objects lead back to
 * ofd_parse_children, so the walk is recursive. Matrix, clip and graphic unit travel in the state
 * of the run context, so every save has to be matched by a restore, also when something throws.
 * Without a device the walk collects click actions instead of drawing.
 */
#include "engine/ofd/run/run.h"

#include "engine/ofd/read/actions.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/as_picture.h"
#include "engine/ofd/run/image.h"
#include "engine/ofd/run/path.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/run/text.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <strings.h>

// ---- composite objects ----

static void runUnit(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *object, ofd_xml *unit)
{
    // Missing sizes count as 0. With neither given the rectangle is a single point, the clip
    // becomes empty and the content is skipped.
    const float width = ofd_float_attribute(unit, "Width", 0),
                height = ofd_float_attribute(unit, "Height", 0);
    ofd_graphic_unit inherited = ofd_state(run)->unit;
    ofd_parse_graphic_unit(ctx, doc, page, object, &inherited);
    int clips = 0;
    // Changed inside fz_try and read in fz_always: without fz_var the count could be lost when an
    // error jumps out. If ofd_push_clips itself throws, it is still 0 and nothing is popped.
    fz_var(clips);
    ofd_gsave(ctx, run);
    fz_try(ctx)
    {
        ofd_gstate *state = ofd_state(run);
        // The clip is the upright box round the transformed unit: a unit of 10 by 10 turned by 45
        // degrees is cut to a box about 14.1 wide, not to its slanted edges.
        state->clip = fz_intersect_rect(
            state->clip, fz_transform_rect(fz_make_rect(0, 0, width, height), state->matrix));
        if (!fz_is_empty_rect(state->clip)) {
            if (run->dev)
                clips = ofd_push_clips(ctx, doc, page, run, object);
            state->position = state->matrix;
            // Set after the clips are pushed, so ofd_push_clips still runs with the unit of the
            // surroundings.
            state->unit = inherited;
            ofd_parse_children(ctx, doc, page, run, fz_xml_find_down(unit, "Content"));
        }
    }
    fz_always(ctx)
    {
        while (clips-- > 0)
            ofd_pop_clip(ctx, run);
        ofd_grestore(ctx, run);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Runs after pushObjectState, so the clip already holds the Boundary and an object without one
// ends here. A unit may hold composite objects and lead back to this function; one that ofd_enter
// refuses is left out. ofd_leave is owed only after ofd_enter has said yes, and the early returns
// stand before fz_try because a return must not leave a try block.
static void runComposite(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    const char *id = fz_xml_att(element, "ResourceID");
    if (fz_is_empty_rect(ofd_state(run)->clip) || ofd_is_false(fz_xml_att(element, "Visible")) || !id)
        return;
    ofd_xml *unit = ofd_load_composite_unit(ctx, doc, page, id);
    if (!unit || !ofd_enter(ctx, run, unit))
        return;
    fz_try(ctx) runUnit(ctx, doc, page, run, element, unit);
    fz_always(ctx) ofd_leave(run);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- objects ----

typedef void RunObject(fz_context *, ofd_document *, ofd_page *, ofd_run_context *, ofd_xml *);

// Maps a tag, compared with its exact case, to the function that draws it. is_image marks the
// kinds whose content may be stretched over the Boundary.
static const struct {
    const char *name;
    RunObject *run;
    bool is_image;
} objects[] = {
    { "TextObject", ofd_run_text, false },
    { "PathObject", ofd_run_path_object, false },
    { "ImageObject", ofd_parse_image, true },
    { "CompositeObject", runComposite, false },
    { "VideoObject", ofd_parse_image, true },
    { "Vector3DObject", ofd_parse_image, true },
};

// Compares exactly, without tolerance: it holds for a matrix handed down unchanged and fails
// inside a composite that has moved or scaled its content.
static bool isRoot(const ofd_run_context *run, fz_matrix matrix)
{
    const fz_matrix &root = run->root;
    return matrix.a == root.a && matrix.b == root.b && matrix.c == root.c && matrix.d == root.d
        && matrix.e == root.e && matrix.f == root.f;
}

// Places an object: what it draws starts at the corner of its Boundary and is not seen outside of that.
static void pushObjectState(fz_context *ctx, ofd_run_context *run, ofd_xml *element, bool isImage)
{
    // On return the caller owes one ofd_grestore. The parent matrix is copied first because
    // state->matrix is overwritten below.
    ofd_gsave(ctx, run);
    ofd_gstate *state = ofd_state(run);
    const fz_matrix parent = state->matrix;
    const char *boundary = fz_xml_att(element, "Boundary"), *ctm = fz_xml_att(element, "CTM");
    fz_rect box = fz_empty_rect;
    if (boundary) {
        box = ofd_box_rect(ofd_parse_box(boundary));
        // Negated comparisons refuse NaN as well as a width or height of 0.
        if (!(box.x0 < box.x1) || !(box.y0 < box.y1)) {
            // The caller's fz_try has not begun yet, so its restore would not run: the state has
            // to be popped before the throw.
            ofd_grestore(ctx, run);
            ofd_throw(ctx, OFD_ERROR_ARGUMENT, "Invalid boundary info [%f-%f-%f-%f", double(box.x0),
                double(box.y0), double(box.x1), double(box.y1));
        }
        // The Boundary goes through the parent's matrix alone: a CTM changes what is drawn, not
        // the box that it is cut to.
        state->clip = fz_intersect_rect(fz_transform_rect(box, parent), state->clip);
    } else {
        state->clip = fz_empty_rect;
    }
    // The CTM applies first, then the corner of the Boundary, then the parent. With a corner at
    // 10,20, a parent that doubles and a CTM that triples, the point 1,1 becomes 3,3, then 13,23,
    // then 26,46.
    state->position = fz_pre_translate(parent, box.x0, box.y0);
    // An image that says nothing else fills its boundary.
    if (isImage && !ctm && isRoot(run, parent))
        state->matrix = fz_pre_scale(state->position, box.x1 - box.x0, box.y1 - box.y0);
    else
        state->matrix = fz_concat(ofd_parse_ctm(ctm), state->position);
}

// The ID is read as a number, so "007" and "7" find the same tag. Without a page or its fix the
// first half of the key is 0.
static ofd_xml *findTag(const ofd_document *doc, const ofd_page *page, const char *id)
{
    const auto it = doc->tag_index.find(ofd_object_key(page && page->fix ? page->fix->id : 0, fz_atoi(id)));
    return it == doc->tag_index.end() ? nullptr : it->second;
}

// A block pushes no state, so its children are placed as if they stood in the parent. A tag that
// is neither a block nor in the table does nothing.
static void runElement(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    const char *name = fz_xml_tag(element);
    if (!strcmp(name, "PageBlock")) {
        // Converted documents keep the masks of other formats as blocks: they are no content.
        if (doc->run_flags & RUN_UNBLENDED || !ofd_is_true(fz_xml_att(element, "TQMask")))
            ofd_parse_children(ctx, doc, page, run, element);
        return;
    }
    for (const auto &object : objects) {
        if (strcmp(name, object.name))
            continue;
        // Stands before fz_try because it restores the state itself when it throws; a restore in
        // fz_always would then pop one state too many.
        pushObjectState(ctx, run, element, object.is_image);
        fz_try(ctx)
        {
            if (run->dev && ofd_needs_picture(doc) && ofd_is_clipped_by_mask(element)) {
                // The same closure goes to ofd_drawn_area, whose result bounds the picture, and to
                // ofd_draw_as_picture, so it must be able to run more than once.
                const auto draw = [&] { object.run(ctx, doc, page, run, element); };
                ofd_draw_as_picture(ctx, doc, run, ofd_drawn_area(ctx, doc, run, draw), 1, draw);
                if (object.run == ofd_run_text)
                    ofd_run_unseen_text(ctx, doc, page, run, element);
            } else if (run->dev) {
                object.run(ctx, doc, page, run, element);
            } else {
                // Without a device nothing is drawn. Composites are still entered, since the
                // objects inside them may have actions of their own.
                ofd_collect_click_actions(ctx, doc, page, run, element);
                if (object.run == runComposite)
                    runComposite(ctx, doc, page, run, element);
            }
        }
        fz_always(ctx) ofd_grestore(ctx, run);
        fz_catch(ctx) fz_rethrow(ctx);
        return;
    }
}

// Programs write empty paragraphs, paths without data and places for pictures: where those cannot be drawn,
// nothing is lost. A film or a model may have no picture.
static bool couldPaint(ofd_xml *element)
{
    const auto hasAny = [element](const char *child, const auto &isDrawn) {
        for (ofd_xml *node = fz_xml_find_down(element, child); node; node = fz_xml_find_next(node, child))
            if (const char *text = kw_xml_get_text(node))
                if (isDrawn(text))
                    return true;
        return false;
    };
    if (ofd_is_false(fz_xml_att(element, "Visible")))
        return false;
    // Text of blanks and line breaks does not count: strspn then stops at the terminator.
    if (fz_xml_is_tag(element, "TextObject"))
        return fz_xml_find_down(element, "CGTransform")
            || hasAny("TextCode", [](const char *text) { return text[strspn(text, " \t\r\n")] != 0; });
    // Moves and closes alone leave no mark: "M 0 0 C" gives false, "M 0 0 L 5 5" gives true.
    if (fz_xml_is_tag(element, "PathObject"))
        return hasAny("AbbreviatedData", [](const char *data) { return strpbrk(data, "LlHhVvQqBbsAa"); });
    return fz_xml_att(element, "ResourceID") && !fz_xml_is_tag(element, "VideoObject")
        && !fz_xml_is_tag(element, "Vector3DObject");
}

// On the screen, that is: whoever writes the page elsewhere gets all of it.
static bool isConcealed(const ofd_document *doc, const ofd_page *page, const ofd_xml *element)
{
    // Elements are matched by address, not by ID. Any run flag switches the test off.
    return page && !page->concealed.empty() && !doc->run_flags
        && std::find(page->concealed.begin(), page->concealed.end(), element) != page->concealed.end();
}

// Errors are caught at the innermost element, so an object that fails inside a composite does not
// stop its siblings or the composite.
void ofd_parse_element(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    const char *name = fz_xml_tag(element);
    if (!name || (run->cookie && __atomic_load_n(&run->cookie->abort, __ATOMIC_RELAXED))) // set elsewhere
        return;
    if (!ofd_may_draw(run) || isConcealed(doc, page, element))
        return;

    // A device that writes a document asks for the custom tag of what it is given.
    const char *id = fz_xml_att(element, "ID");
    void *const user = fz_user_context(ctx);
    // The user context changes only when a tag is found, so an untagged object inside a tagged
    // composite keeps the composite's tag.
    ofd_xml *tag = id && !doc->tag_index.empty() ? findTag(doc, page, id) : nullptr;
    if (tag)
        fz_set_user_context(ctx, tag);
    fz_try(ctx) runElement(ctx, doc, page, run, element);
    fz_always(ctx)
    {
        if (tag)
            fz_set_user_context(ctx, user);
    }
    fz_catch(ctx)
    {
        // These two must get through: data that is still to come means the page has to be run
        // again, and an abort must end the whole walk.
        const int code = ofd_caught(ctx);
        if (code == OFD_ERROR_TRY_LATER || fz_caught(ctx) == FZ_ERROR_ABORT)
            fz_rethrow(ctx);
        fz_warn(ctx, "[OFD][ofd_parse_element] catch, element id: %s, code: %d, message: %s", id ? id : "",
            code, fz_caught_message(ctx));
        // A failed object counts as an error only if something would have been seen of it.
        if (run->cookie && couldPaint(element))
            ++run->cookie->errors;
    }
}

void ofd_parse_children(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *parent)
{
    // Document order is painting order: later children cover earlier ones.
    for (ofd_xml *child = fz_xml_down(parent); child; child = fz_xml_next(child))
        ofd_parse_element(ctx, doc, page, run, child);
}

// ---- layers and templates ----

static const char *const order[] = { "Background", "Body", "Foreground" };

// Gives the index in order, ignoring case; a missing or unknown word gives the fallback.
static int placeOf(ofd_xml *element, const char *attribute, int fallback)
{
    const char *text = fz_xml_att(element, attribute);
    for (int i = 0; text && i < 3; ++i)
        if (!strcasecmp(text, order[i]))
            return i;
    return fallback;
}

// A reference that says nothing takes the place that the template page has by default.
static int placeOfTemplate(const ofd_document *doc, ofd_xml *reference)
{
    const int id = ofd_int_attribute(reference, "TemplateID", 0);
    const bool inFront = std::any_of(doc->templates.begin(), doc->templates.end(),
        [id](const ofd_template_page &page) { return page.in_front && page.id == id; });
    return placeOf(reference, "ZOrder", inFront ? 2 : 0);
}

// The entry keeps root alive, so it is dropped last, after ofd_leave, and on every path. The
// template runs with both parts, whatever the caller asked for, so it may bring templates of its
// own.
static void runTemplate(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *reference)
{
    ofd_entry *entry = ofd_read_template(ctx, doc, reference);
    ofd_xml *root = entry ? entry->xml : nullptr;
    if (root && ofd_enter(ctx, run, root)) {
        fz_try(ctx) ofd_run_content(ctx, doc, page, run, root, PART_LAYERS | PART_TEMPLATES);
        fz_always(ctx)
        {
            ofd_leave(run);
            ofd_drop_entry(ctx, entry);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    } else {
        ofd_drop_entry(ctx, entry);
    }
}

// A layer without a known Type belongs to the body, which is place 1.
static void runLayers(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *content, int place)
{
    for (ofd_xml *layer = fz_xml_find_down(content, "Layer"); layer; layer = fz_xml_find_next(layer, "Layer"))
        if (placeOf(layer, "Type", 1) == place)
            ofd_parse_children(ctx, doc, page, run, layer);
}

// Within one place, document order decides. A template runs its own three passes inside the single
// pass it belongs to: the foreground layer of a background template still lies under the body of
// the page.
void ofd_run_content(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *root, int parts)
{
    for (int place = 0; place < 3; ++place) {
        for (ofd_xml *child = fz_xml_down(root); child; child = fz_xml_next(child)) {
            if (parts & PART_TEMPLATES && fz_xml_is_tag(child, "Template")
                && placeOfTemplate(doc, child) == place)
                runTemplate(ctx, doc, page, run, child);
            else if (parts & PART_LAYERS && fz_xml_is_tag(child, "Content"))
                runLayers(ctx, doc, page, run, child, place);
        }
    }
}
