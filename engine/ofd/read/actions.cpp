/*
 * Turns Actions elements into linked chains of ofd_action records, for the opening of a document
 * or page and for clicks. ofd_parse_actions does the reading for all of them: it keeps the
 * children with the wanted event, takes their regions and then the first element that gives a
 * kind. Clicks are gathered while a page is run: ofd_page_actions hangs a chain on the page for
 * that time, and ofd_collect_click_actions appends to it and does nothing when there is none.
 * Media are loaded only on request and then stay with the action.
 */
#include "engine/ofd/read/actions.h"

#include "engine/fitz/zip_writer.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/context.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/run/resources.h"

#include <cmath>
#include <cstdio>
#include <cstring>
#include <strings.h>

// These flags are on unless they say "false".
static bool isSet(ofd_xml *element, const char *name)
{
    // A missing attribute counts as off; one that is there is on with any value but "false", in
    // upper or lower case.
    const char *text = fz_xml_att(element, name);
    return text && strcasecmp(text, "false");
}

// ---- regions ----

namespace {

// How the coordinates of an Area become those of the page, and the rectangle that its result is
// cut to.
struct Space {
    fz_matrix matrix;
    fz_rect clip;
};

// Without the attribute `out` is left unset, so callers must look at the answer before they use
// the point.
bool point(ofd_xml *element, const char *name, fz_point *out)
{
    const char *text = fz_xml_att(element, name);
    if (text)
        ofd_parse_point(text, out);
    return text != nullptr;
}

// Answers whether the step gives the area an extent.
bool addStep(fz_context *ctx, fz_path *path, ofd_xml *step)
{
    fz_point a, b, c;
    if (fz_xml_is_tag(step, "Move") && point(step, "Point1", &a)) {
        fz_moveto(ctx, path, a.x, a.y);
    } else if (fz_xml_is_tag(step, "Line") && point(step, "Point1", &a)) {
        fz_lineto(ctx, path, a.x, a.y);
    } else if (fz_xml_is_tag(step, "QuadraticBezier") && point(step, "Point1", &a)
        && point(step, "Point2", &b)) {
        fz_quadto(ctx, path, a.x, a.y, b.x, b.y);
    } else if (fz_xml_is_tag(step, "CubicBezier") && point(step, "Point1", &a) && point(step, "Point2", &b)
        && point(step, "Point3", &c)) {
        fz_curveto(ctx, path, a.x, a.y, b.x, b.y, c.x, c.y);
    } else if (fz_xml_is_tag(step, "Arc") && point(step, "EndPoint", &a) && point(step, "EllipseSize", &b)) {
        const char *large = fz_xml_att(step, "LargeArc"), *sweep = fz_xml_att(step, "SweepDirection");
        // The angle is brought within one turn and keeps its sign: 450 becomes 90, and -450
        // becomes -90.
        ofd_path_arc(ctx, path, b.x, b.y, std::fmod(ofd_float_attribute(step, "RotationAngle", 0), 360.0f),
            ofd_is_true(large), ofd_is_true(sweep), a.x, a.y);
    } else {
        // An unknown step, or one that lacks a point, adds nothing to the path; the steps after it
        // go on from the same place.
        return false;
    }
    return true;
}

// An area is reduced to the rectangle around its outline, so a triangle takes clicks in its
// corners, too. False without a Start or without a usable step; `out` then holds nothing to rely
// on.
bool readArea(fz_context *ctx, ofd_xml *area, const Space &space, fz_rect *out)
{
    fz_point start;
    if (!point(area, "Start", &start))
        return false;
    bool drawn = false;
    fz_var(drawn);
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_moveto(ctx, path, start.x, start.y);
        for (ofd_xml *step = fz_xml_down(area); step; step = fz_xml_next(step))
            drawn |= addStep(ctx, path, step);
        *out = fz_intersect_rect(fz_bound_path(ctx, path, nullptr, space.matrix), space.clip);
    }
    // The path is dropped on both ways out. An error goes on to readAction, which gives up that
    // one action.
    fz_always(ctx) fz_drop_path(ctx, path);
    fz_catch(ctx) fz_rethrow(ctx);
    return drawn;
}

void readRegion(fz_context *ctx, ofd_xml *region, const Space &space, ofd_action *action)
{
    // A later Region replaces an earlier one. Reading stops at the first child that isn't an Area,
    // and an area that draws nothing is left out.
    action->regions.clear();
    for (ofd_xml *area = fz_xml_down(region); fz_xml_is_tag(area, "Area"); area = fz_xml_next(area)) {
        fz_rect rect;
        if (readArea(ctx, area, space, &rect))
            action->regions.push_back(rect);
    }
}

// ---- actions ----

// With what it is relative to.
std::string addressOf(ofd_xml *node)
{
    const std::string address = ofd_text(fz_xml_att(node, "URI")), base = ofd_text(fz_xml_att(node, "Base"));
    if (base.empty() || address.find("://") != std::string::npos)
        return address;
    // One slash is put between the two when neither side brings it: "docs" and "a.html" give
    // "docs/a.html", as do "docs/" and "a.html". An address that has a scheme of its own never
    // gets here.
    return base + (base.back() == '/' || address[0] == '/' ? "" : "/") + address;
}

// False for an action that leads nowhere.
bool readKind(const ofd_document *doc, ofd_xml *node, ofd_action *action)
{
    if (fz_xml_is_tag(node, "Goto")) {
        ofd_xml *dest = fz_xml_find_down(node, "Dest"), *bookmark = fz_xml_find_down(node, "Bookmark");
        if (!dest && !bookmark)
            return false;
        // When both are there, Dest wins and the bookmark is not looked at.
        if (dest)
            action->dest = ofd_parse_dest(doc, dest);
        else
            action->dest.bookmark = ofd_text(fz_xml_att(bookmark, "Name"));
        action->kind = KWPW_ACTION_GOTO;
    } else if (fz_xml_is_tag(node, "GotoA")) {
        const char *window = fz_xml_att(node, "NewWindow");
        action->attach_id = ofd_name_number(fz_xml_att(node, "AttachID"));
        // Unlike the flags of a Sound, a missing NewWindow means yes.
        action->new_window = !window || ofd_is_true(window);
        action->kind = KWPW_ACTION_GOTOA;
    } else if (fz_xml_is_tag(node, "URI")) {
        action->uri = addressOf(node);
        action->kind = KWPW_ACTION_URI;
    } else if (fz_xml_is_tag(node, "Sound")) {
        action->volume = ofd_int_attribute(node, "Volume", 100);
        action->repeat = isSet(node, "Repeat");
        action->synchronous = isSet(node, "Synchronous");
        action->kind = KWPW_ACTION_SOUND;
    } else if (fz_xml_is_tag(node, "Movie")) {
        action->play_operator = ofd_text(fz_xml_att(node, "Operator"));
        action->kind = KWPW_ACTION_MOVIE;
    } else if (fz_xml_is_tag(node, "Vector3D")) {
        action->kind = KWPW_ACTION_VECTOR3D;
    }
    // An unknown element gets here with the kind still zero, so the caller goes on to the next
    // one.
    action->resource_id = ofd_int_attribute(node, "ResourceID", 0);
    return true;
}

ofd_action *newAction() { return new ofd_action; }

ofd_action *readAction(
    fz_context *ctx, const ofd_document *doc, ofd_xml *element, const Space &space, const char *wanted)
{
    const char *event = fz_xml_att(element, "Event");
    // An action that names no event is a click.
    if (!event)
        event = "CLICK";
    // Nodes without a tag, such as plain text between elements, are passed over here.
    if (!fz_xml_tag(element) || strcasecmp(event, wanted))
        return nullptr;
    ofd_action *action = newAction();
    action->event = !strcasecmp(event, "CLICK") ? KWPW_EVENT_CLICK
        : !strcasecmp(event, "DO")              ? KWPW_EVENT_DO
        : !strcasecmp(event, "PO")              ? KWPW_EVENT_PO
                                                : KWPW_EVENT_OTHER;
    bool valid = true;
    // `valid` changes inside the try block and is read after it; fz_var keeps its value right when
    // an error jumps out.
    fz_var(valid);
    fz_try(ctx)
    {
        // The first element that sets a kind ends the loop, so a Region counts only when it stands
        // before it. This needs the kind of a new action to be zero.
        for (ofd_xml *node = fz_xml_down(element); node && valid && !action->kind; node = fz_xml_next(node)) {
            if (fz_xml_is_tag(node, "Region"))
                readRegion(ctx, node, space, action);
            else
                valid = readKind(doc, node, action);
        }
    }
    // An error costs only this action: it is deleted below, and the rest of the chain is still
    // read.
    fz_catch(ctx) valid = false;
    if (!valid) {
        delete action;
        return nullptr;
    }
    return action;
}

// The root's Actions child.
ofd_action *readEntryActions(fz_context *ctx, ofd_document *doc, ofd_entry *entry, const char *event)
{
    ofd_action *first = entry
        ? ofd_parse_actions(ctx, doc, nullptr, fz_xml_find_down(entry->xml, "Actions"), event)
        : nullptr;
    ofd_drop_entry(ctx, entry);
    return first;
}

} // namespace

ofd_dest ofd_parse_dest(const ofd_document *doc, ofd_xml *element)
{
    // The four edges are converted from millimetres to pixels; the zoom is a factor and stays as
    // it is.
    const auto length = [&](const char *name) {
        return ofd_mm_to_px(doc, ofd_float_attribute(element, name, 0));
    };
    ofd_dest dest;
    dest.type = ofd_text(fz_xml_att(element, "Type"));
    dest.page_id = ofd_int_attribute(element, "PageID", 0);
    dest.left = length("Left");
    dest.top = length("Top");
    dest.right = length("Right");
    dest.bottom = length("Bottom");
    dest.zoom = ofd_float_attribute(element, "Zoom", 0);
    return dest;
}

ofd_action *ofd_parse_actions(
    fz_context *ctx, ofd_document *doc, ofd_run_context *run, ofd_xml *actions, const char *event)
{
    const float scale = ofd_mm_to_px(doc, 1);
    // Without a run, areas are only scaled from millimetres to pixels and are not cut. During a
    // run, the object's current matrix and clip take the place of both.
    Space space = { fz_scale(scale, scale), fz_infinite_rect };
    if (run)
        space = { ofd_state(run)->matrix, ofd_state(run)->clip };
    // `end` points to the link to be filled next. When an action is left out, null is written
    // there and `end` stays, so the next one fills the same link and the order is kept.
    ofd_action *first = nullptr, **end = &first;
    for (ofd_xml *node = fz_xml_down(actions); node; node = fz_xml_next(node)) {
        *end = readAction(ctx, doc, node, space, event ? event : "CLICK");
        if (*end)
            end = &(*end)->next;
    }
    return first;
}

ofd_action *ofd_get_DO_actions(fz_context *ctx, ofd_document *doc)
{
    return readEntryActions(ctx, doc, ofd_read_document_xml(ctx, doc), "DO");
}

ofd_action *ofd_page_PO_action(fz_context *ctx, ofd_page *page)
{
    // The flag spares reading the page's content when it has no actions.
    if (!page->fix->has_actions)
        return nullptr;
    ofd_action *first = readEntryActions(ctx, page->doc, ofd_read_page_content(ctx, page), "PO");
    for (ofd_action *action = first; action; action = action->next)
        action->page = page;
    return first;
}

// ---- click actions of a page ----

ofd_action *ofd_page_actions(fz_context *ctx, ofd_page *page)
{
    // The chain's ends live on this stack frame, so page->actions must be cleared on every way
    // out, or it would point to a dead variable.
    ofd_actions_chain found;
    page->actions = &found;
    fz_try(ctx) ofd_run_page_actions(ctx, page);
    fz_always(ctx) page->actions = nullptr;
    fz_catch(ctx)
    {
        // The caller gets no chain after an error, so what was gathered so far is dropped here.
        ofd_drop_actions(ctx, found.first);
        fz_rethrow(ctx);
    }
    return found.first;
}

void ofd_collect_click_actions(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    ofd_xml *actions = fz_xml_find_down(element, "Actions");
    if (!actions || !page->actions)
        return;
    fz_rect area = ofd_state(run)->clip;
    if (fz_is_empty_rect(area) && fz_xml_att(element, "Boundary"))
        return; // it stands beyond the edge
    // Without a Boundary, an empty clip says nothing about the place, so the whole page takes the
    // click.
    if (fz_is_empty_rect(area))
        area = ofd_bound_page(ctx, &page->super);
    ofd_actions_chain &chain = *page->actions;
    // The new actions are already linked to each other. Joining the first to the chain does the
    // work; for the others the same link is written again while `last` moves to the end.
    for (ofd_action *found = ofd_parse_actions(ctx, doc, run, actions, "CLICK"); found; found = found->next) {
        found->page = page;
        found->area = area;
        (chain.last ? chain.last->next : chain.first) = found;
        chain.last = found;
    }
}

// ---- media ----

bool ofd_fetch_media(fz_context *ctx, ofd_document *doc, ofd_action *action)
{
    // Loaded once and kept in the action. After a failure media is still null, so a later call
    // tries again.
    if (!action->media) {
        char id[16], name[1024] = "";
        snprintf(id, sizeof id, "%d", action->resource_id);
        action->media = ofd_load_multimedia(ctx, doc, action->page, id, name, sizeof name);
        action->location = name;
    }
    return action->media != nullptr;
}

static bool hasEnding(const std::string &text, const char *ending)
{
    const size_t length = strlen(ending);
    // The length is tested first; a text shorter than the ending would put the pointer before its
    // start.
    return text.size() >= length && !strcasecmp(text.c_str() + text.size() - length, ending);
}

// The extension with its point; "" for one that could lead out of the folder.
static std::string extensionOf(const std::string &location)
{
    // "res/model.obj" gives ".obj". In "a.b/model" the last point belongs to a folder, and the
    // slash behind it makes the result empty.
    const size_t point = location.rfind('.');
    const std::string extension = point == std::string::npos ? "" : location.substr(point);
    return extension.find_first_of("/\\") == std::string::npos ? extension : "";
}

bool ofd_unzip_vector3d(
    fz_context *ctx, ofd_document *doc, ofd_action *action, const char *folder, char *name, size_t size)
{
    if (!folder || !ofd_fetch_media(ctx, doc, action))
        return false;
    const bool zip = hasEnding(action->location, ".zip");
    char target[4096], own[300];
    // The name is made from the resource ID, not from the package's own file name: resource 12
    // becomes the folder "12" for a zip file and "12.obj" for "model.obj".
    snprintf(own, sizeof own, "%d%s", action->resource_id, zip ? "" : extensionOf(action->location).c_str());
    // snprintf returns the length it would have needed, so a path that was cut short is refused. A
    // negative result becomes a huge size_t and is refused as well.
    if (size_t(snprintf(target, sizeof target, "%s/%s", folder, own)) >= sizeof target)
        return false;
    bool done = true;
    fz_var(done);
    fz_try(ctx)
    {
        // An archive from which no file was unpacked counts as a failure.
        if (zip)
            done = ofd_unzip_to_folder(ctx, action->media, target) > 0;
        else
            fz_save_buffer(ctx, action->media, target);
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "[ofd_unzip_vector3d] error %s", fz_caught_message(ctx));
        done = false;
    }
    // The name is given only on success, and without the folder in front; a caller that doesn't
    // want it passes null.
    if (done && name)
        fz_strlcpy(name, own, size);
    return done;
}
