#include "engine/ofd/read/annots.h"

#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/run/resources.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <strings.h>

// ---- kinds ----

namespace {

struct Kind {
    int kind;
    const char *type, *subtype; // null: any that no other row names
    bool made;                  // false: such annotations are only read
    bool outlined;              // a point must lie on its path
};

const Kind kinds[] = {
    { 1, "Link", "Link", true, false },
    { 1, "Link", nullptr, false, false },
    { 2, "Stamp", "FreeText", true, false },
    { 3, "Path", "Line", true, true },
    { 4, "Path", "Rectangle", true, true },
    { 5, "Path", "Ellipse", true, true },
    { 5, "Path", "Circle", false, true },
    { 6, "Path", "Polygon", true, true },
    { 7, "Path", "PolyLine", true, true },
    { 8, "Highlight", "Highlight", true, false },
    { 9, "Highlight", "Underline", true, false },
    { 10, "Highlight", "Squiggly", true, false },
    { 11, "Highlight", "Strikeout", true, false },
    { 12, "Stamp", "Stamp", true, false },
    { 14, "Path", "Pencil", true, true },
    { 27, "Watermark", "FreeText", true, false },
    { 28, "Watermark", "Picture", true, false },
    { 28, "MultiMedia", "Image", false, false },
    { 29, "Watermark", "Pattern", true, false },
    { 30, "Path", "Arrow", true, true },
    { 31, "Stamp", "NoteBox", true, false },
    { 32, "Stamp", "Tablet", true, false },
    { 34, "Path", "RectMask", true, true },
    { 35, "Path", "Cloud", true, true },
    { 36, "Path", "IncreaseSpace", true, false },
    { 37, "Path", "ReduceSpace", true, false },
    { 38, "Path", "MoveBack", true, false },
    { 39, "Path", "MoveForward", true, false },
    { 40, "Highlight", "AddRevisions", true, false },
    { 41, "Strikeout", "DelRevisions", true, false },
    { 42, "Path", "InsertLine", true, false },
    { 43, "Strikeout", "Replace", true, false },
    { 44, "Path", "Movedout", true, false },
    { 45, "Path", "MovedIn", true, false },
    { 46, "Stamp", "Chapter", true, false },
    { 47, "PreSeal", "None", true, false },
    { 47, "PreSeal", nullptr, false, false },
    { 48, "Stamp", "affix", true, false },
    { 49, "Path", "RectangleDS", true, true },
    { 50, "Watermark", "PictureDS", true, false },
    { 7, "Path", "", false, true },
    { 8, "Highlight", nullptr, false, false },
    { 12, "Stamp", nullptr, false, false },
    { 23, "Watermark", nullptr, false, false },
};

const int screenMask = 34, paperMask = 33;

const Kind *findKind(const ofd_annot *annot)
{
    const char *type = fz_xml_att(annot->element, "Type"), *subtype = fz_xml_att(annot->element, "Subtype");
    for (const Kind &row : kinds) {
        if (!type || strcmp(type, row.type))
            continue;
        // "" stands for a subtype that is there but unknown.
        if (!row.subtype || (subtype && (!*row.subtype || !strcmp(subtype, row.subtype))))
            return &row;
    }
    return nullptr;
}

ofd_xml *appearanceOf(const ofd_annot *annot) { return fz_xml_find_down(annot->element, "Appearance"); }

// Comparisons of a visible size: thinner is empty.
bool isThin(fz_rect r) { return std::fabs(r.x1 - r.x0) < 1e-4f || std::fabs(r.y1 - r.y0) < 1e-4f; }

fz_rect moved(fz_rect r, float x, float y) { return fz_make_rect(r.x0 + x, r.y0 + y, r.x1 + x, r.y1 + y); }

// The Boundary of the appearance or of the annotation itself; thin when neither has one.
fz_rect ownBoundary(const ofd_annot *annot)
{
    const char *text = fz_xml_att(appearanceOf(annot), "Boundary");
    return ofd_box_rect(ofd_parse_box(text ? text : fz_xml_att(annot->element, "Boundary")));
}

void include(fz_rect *all, fz_rect rect)
{
    if (rect.x0 < rect.x1 && rect.y0 < rect.y1)
        *all = isThin(*all) ? rect : fz_union_rect(*all, rect);
}

// What the objects cover, those of blocks included.
fz_rect childrenBoundary(ofd_xml *parent, bool firstOnly)
{
    fz_rect all = { 0, 0, 0, 0 };
    for (ofd_xml *child = fz_xml_down(parent); child; child = firstOnly ? nullptr : fz_xml_next(child)) {
        const char *boundary = fz_xml_att(child, "Boundary");
        include(&all, boundary ? ofd_box_rect(ofd_parse_box(boundary)) : childrenBoundary(child, false));
    }
    return all;
}

} // namespace

int ofd_annot_get_kind(const ofd_annot *annot)
{
    const Kind *row = annot ? findKind(annot) : nullptr;
    if (!row)
        return -1;
    return row->kind == screenMask && !annot->visible ? paperMask : row->kind;
}

bool ofd_annot_type_of_kind(int kind, const char **type, const char **subtype)
{
    for (const Kind &row : kinds) {
        if (row.made && row.kind == (kind == paperMask ? screenMask : kind)) {
            *type = row.type;
            *subtype = row.subtype;
            return true;
        }
    }
    return false;
}

// ---- the page's list ----

static ofd_annot *newAnnot() { return new ofd_annot; }

ofd_annot *ofd_load_annot(fz_context *ctx, ofd_page *page, ofd_xml *element)
{
    if (!page || !element)
        return nullptr;
    for (const char *name : { "ID", "Type" })
        if (!fz_xml_att(element, name))
            fz_warn(ctx, "[OFD][ofd_load_annot] %s attribute missing", name);
    const auto isOn = [&](const char *name) { return !ofd_is_false(fz_xml_att(element, name)); };
    ofd_annot *annot = newAnnot();
    annot->page = page;
    annot->element = element;
    annot->id = ofd_int_attribute(element, "ID", 0);
    annot->visible = isOn("Visible");
    annot->print = isOn("Print");
    annot->read_only = isOn("ReadOnly");
    return annot;
}

void ofd_drop_annot(fz_context *ctx, ofd_annot *annot)
{
    if (annot)
        fz_drop_image(ctx, annot->seal);
    delete annot;
}

void ofd_load_page_annots(fz_context *ctx, ofd_page *page)
{
    ofd_drop_page_annots(ctx, page);
    if (page->annotation_path.empty())
        return;
    // The page holds the entry for as long as annotations point into it.
    ofd_entry *entry = ofd_read_entry_push(ctx, page->doc, page, page->annotation_path.c_str());
    for (ofd_xml *node = entry ? fz_xml_down(entry->xml) : nullptr; node; node = fz_xml_next(node))
        if (fz_xml_tag(node))
            page->annots.push_back(ofd_load_annot(ctx, page, node));
    ofd_drop_entry(ctx, entry);
}

void ofd_drop_page_annots(fz_context *ctx, ofd_page *page)
{
    for (ofd_annot *annot : page->annots)
        ofd_drop_annot(ctx, annot);
    page->annots.clear();
}

ofd_entry *ofd_annot_read_entry(fz_context *ctx, ofd_annot *annot)
{
    return ofd_read_entry_push(ctx, annot->page->doc, annot->page, annot->page->annotation_path.c_str());
}

int ofd_annot_index(const ofd_annot *annot)
{
    const auto &all = annot->page->annots;
    const auto it = std::find(all.begin(), all.end(), annot);
    return it == all.end() ? -1 : int(it - all.begin());
}

// ---- places ----

fz_rect ofd_annot_get_boundary(const ofd_annot *annot, bool children)
{
    const fz_rect own = ownBoundary(annot);
    if (!children)
        return own;
    const char *type = fz_xml_att(annot->element, "Type"), *subtype = fz_xml_att(annot->element, "Subtype");
    const bool deleted = type && subtype && !strcmp(type, "Strikeout") && !strcmp(subtype, "DelRevisions");
    const fz_rect covered = moved(childrenBoundary(appearanceOf(annot), deleted), own.x0, own.y0);
    return isThin(own) || isThin(covered) ? covered : fz_intersect_rect(covered, own);
}

fz_rect ofd_annot_get_rect(const ofd_annot *annot)
{
    const ofd_page *page = annot->page;
    const fz_rect rect = fz_intersect_rect(
        ofd_annot_get_boundary(annot, true), ofd_box_rect(page->fix->boxes[BOX_PHYSICAL]));
    if (isThin(rect) || fz_is_empty_rect(rect))
        return fz_make_rect(0, 0, 0, 0);
    return fz_transform_rect(rect, ofd_page_to_device(page, fz_identity));
}

ofd_annot *ofd_page_annot_at_point(fz_context *ctx, ofd_page *page, float x, float y)
{
    ofd_annot *found = nullptr;
    for (ofd_annot *annot : page->annots) {
        const fz_rect rect = ofd_annot_get_rect(annot);
        if (x < rect.x0 || x > rect.x1 || y < rect.y0 || y > rect.y1
            || !ofd_annot_contains_point(ctx, annot, x, y))
            continue;
        const char *type = fz_xml_att(annot->element, "Type");
        if (type && !strcmp(type, "Path"))
            return annot;
        found = annot;
    }
    return found;
}

bool ofd_annot_contains_point(fz_context *ctx, ofd_annot *annot, float x, float y)
{
    const float tolerance = 5;
    const Kind *kind = findKind(annot);
    if (!kind || !kind->outlined)
        return kind && kind->kind != 23 && kind->kind != 50;
    char *path = nullptr;
    bool hit = false;
    fz_var(path);
    fz_var(hit);
    fz_try(ctx)
    {
        // To the unturned page, where the path lies.
        const ofd_page *page = annot->page;
        const float scale = ofd_mm_to_px(page->doc, 1);
        const fz_matrix turned = fz_invert_matrix(ofd_page_to_device(page, fz_identity));
        const fz_point point = fz_transform_point(
            fz_make_point(x, y), fz_concat(turned, fz_scale(scale, scale)));
        path = ofd_annot_get_path(ctx, annot, 0);
        hit = path && ofd_path_hit_test(ctx, point, tolerance, path);
    }
    fz_always(ctx) fz_free(ctx, path);
    fz_catch(ctx) fz_warn(ctx, "ofd annot point in line exception");
    return hit;
}

// ---- contents ----

const char *ofd_annot_get_parameter(const ofd_annot *annot, const char *name)
{
    ofd_xml *list = fz_xml_find_down(annot->element, "Parameters");
    for (ofd_xml *node = fz_xml_down(list); node; node = fz_xml_next(node)) {
        const char *own = fz_xml_att(node, "Name");
        if (own && name && !strcmp(own, name))
            return fz_xml_get_text(node);
    }
    return nullptr;
}

int ofd_annot_get_blend_mode(const ofd_annot *annot)
{
    const char *text = ofd_annot_get_parameter(annot, "BlendMode");
    return !text ? -1 : !strcasecmp(text, "NORMAL") ? 0 : !strcasecmp(text, "MULTIPLY") ? 1 : -1;
}

ofd_xml *ofd_annot_find_object(const ofd_annot *annot, int id, const char *tag)
{
    for (ofd_xml *node = fz_xml_down(appearanceOf(annot)); node; node = fz_xml_next(node))
        if ((!id || ofd_int_attribute(node, "ID", 0) == id) && (!tag || fz_xml_is_tag(node, tag)))
            return node;
    return nullptr;
}

fz_matrix ofd_annot_upright(const ofd_annot *annot, ofd_xml *object)
{
    if (!fz_xml_is_tag(object, "TextObject") && !fz_xml_is_tag(object, "ImageObject"))
        return fz_identity;
    fz_matrix turn = fz_invert_matrix(annot->page->fix->matrix);
    turn.e = turn.f = 0;
    return turn;
}

char *ofd_annot_get_path(fz_context *ctx, const ofd_annot *annot, int object_id)
{
    ofd_xml *object = ofd_annot_find_object(annot, object_id, "PathObject");
    const char *data = fz_xml_get_text(fz_xml_find_down(object, "AbbreviatedData"));
    if (!data)
        return nullptr;
    const fz_rect outer = ownBoundary(annot);
    const char *boundary = fz_xml_att(object, "Boundary");
    const ofd_box inner = boundary ? ofd_parse_box(boundary) : ofd_box();
    const fz_matrix matrix = ofd_parse_ctm(fz_xml_att(object, "CTM"));
    return path_transform(
        ctx, data, &matrix, outer.x0 + inner.x, outer.y0 + inner.y, ofd_mm_to_px(annot->page->doc, 1), true);
}

// ---- drawing ----

bool ofd_annot_is_shown(const ofd_annot *annot, const char *usage, int parts)
{
    const bool shown = !ofd_is_false(fz_xml_att(annot->element, "Visible"));
    if (annot->hidden)
        return false;
    if (strcmp(usage, "Print"))
        return shown;
    const char *subtype = fz_xml_att(annot->element, "Subtype");
    if (subtype && !strcmp(subtype, "RectMask"))
        return parts & PART_PRINT_MASKS && !shown;
    return parts & PART_ANNOTS && shown && annot->print;
}

// Marks on text and stamps let the page shine through unless they say otherwise.
static int blendOf(const ofd_annot *annot)
{
    const int own = annot->page->doc->run_flags & RUN_CONVERT ? -1 : ofd_annot_get_blend_mode(annot);
    const char *type = fz_xml_att(annot->element, "Type"), *subtype = fz_xml_att(annot->element, "Subtype");
    if (own >= 0 || !type)
        return own == 1 ? FZ_BLEND_MULTIPLY : FZ_BLEND_NORMAL;
    ofd_xml *first = fz_xml_down(appearanceOf(annot));
    bool multiply = !strcasecmp(type, "Highlight");
    if (!strcasecmp(type, "Watermark"))
        multiply = !subtype || strcmp(subtype, "None");
    else if (!strcasecmp(type, "Stamp"))
        multiply = !subtype
            || !((!strcmp(subtype, "None") && fz_xml_is_tag(first, "TextObject"))
                || (!strcmp(subtype, "PDFWidgetSign") && fz_xml_is_tag(first, "CompositeObject")));
    return multiply ? FZ_BLEND_MULTIPLY : FZ_BLEND_NORMAL;
}

void ofd_run_annot(fz_context *ctx, ofd_annot *annot, ofd_run_context *run)
{
    ofd_xml *appearance = appearanceOf(annot);
    fz_rect area = ownBoundary(annot);
    if (isThin(area)) {
        const fz_rect covered = childrenBoundary(appearance, false);
        area = fz_make_rect(0, 0, covered.x1, covered.y1);
    }
    if (!appearance || fz_is_empty_rect(area))
        return;

    const fz_matrix page = run->root;
    fz_image *const seal = run->seal;
    ofd_gsave(ctx, run);
    fz_try(ctx)
    {
        ofd_gstate *state = ofd_state(run);
        run->root = fz_pre_translate(page, area.x0, area.y0);
        run->seal = annot->seal;
        state->matrix = state->position = run->root;
        state->clip = fz_transform_rect(area, page);
        state->blend = blendOf(annot);
        ofd_parse_children(ctx, annot->page->doc, annot->page, run, appearance);
    }
    fz_always(ctx)
    {
        run->root = page;
        run->seal = seal;
        ofd_grestore(ctx, run);
    }
    fz_catch(ctx)
    {
        if (ofd_caught(ctx) == OFD_ERROR_TRY_LATER)
            fz_rethrow(ctx);
        fz_warn(ctx, "[ofd_run_annot_with_usage] error:%s", fz_caught_message(ctx));
    }
}

// ---- export ----

static void nameFonts(fz_context *ctx, ofd_page *page, ofd_xml *annot)
{
    const char *subtype = fz_xml_att(annot, "Subtype");
    if (!subtype || (strcmp(subtype, "FreeText") && strcmp(subtype, "NoteBox")))
        return;
    ofd_xml *text = fz_xml_find_down(fz_xml_find_down(annot, "Appearance"), "TextObject");
    for (; text; text = fz_xml_find_next(text, "TextObject")) {
        const ofd_res font = ofd_find_res(ctx, page->doc, page, "Fonts", fz_xml_att(text, "Font"));
        if (const char *name = fz_xml_att(font.element, "FontName"))
            fz_xml_set_attribute(ctx, text, "Font", name);
    }
}

ofd_xml *ofd_page_export_annots(fz_context *ctx, ofd_page *page)
{
    ofd_entry *entry = ofd_read_entry(ctx, page->doc, page->annotation_path.c_str());
    ofd_xml *copy = entry ? fz_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    ofd_drop_entry(ctx, entry);
    if (!copy)
        ofd_throw(ctx, OFD_ERROR_NO_PART, "page->annot_uri: %s is not exist", page->annotation_path.c_str());
    for (ofd_xml *annot = fz_xml_down(copy), *next; annot; annot = next) {
        next = fz_xml_next(annot);
        const char *type = fz_xml_att(annot, "Type");
        if (type && !strcmp(type, "Watermark"))
            fz_xml_remove(ctx, annot);
        else
            nameFonts(ctx, page, annot);
    }
    return copy;
}
