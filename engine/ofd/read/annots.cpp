/*
 * Reads the annotations of a page from their XML elements and answers what kind they are, where
 * they lie and which one is under a point. Loading makes one ofd_annot per element; ID and flags
 * are copied then, while names, boxes and objects are looked up in the element at each call. Kinds
 * come from one table that serves both reading and writing. Places begin as boxes in millimetres,
 * are cut to the page and then turned into device units, and the hit test builds on these. Masks
 * use the uncut boxes. Exports work on detached copies, so the page's own tree stays as it is.
 */
#include "engine/ofd/read/annots.h"

#include "engine/fitz/identifiers.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/run/resources.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <strings.h>

// ---- kinds ----

namespace {

// Ties a pair of names to a kind. Reading searches by the names, writing by the kind among the
// rows with made set.
struct Kind {
    kwpw_annot_kind kind;
    const char *type, *subtype; // null: any that no other row names
    bool made;                  // false: such annotations are only read
    bool outlined;              // a point must lie on its path
};

// The order matters, since findKind takes the first row that fits: full names must stand before
// the "" and null rows of their type. Highlight with Squiggly finds its own row, while Highlight
// with an unlisted subtype falls through to the null row and becomes a plain highlight. A kind has
// at most one row with made set, which decides how it is written.
const Kind kinds[] = {
    { KWPW_ANNOT_LINK, "Link", "Link", true, false },
    { KWPW_ANNOT_LINK, "Link", nullptr, false, false },
    { KWPW_ANNOT_FREE_TEXT, "Stamp", "FreeText", true, false },
    { KWPW_ANNOT_LINE, "Path", "Line", true, true },
    { KWPW_ANNOT_RECTANGLE, "Path", "Rectangle", true, true },
    { KWPW_ANNOT_ELLIPSE, "Path", "Ellipse", true, true },
    { KWPW_ANNOT_ELLIPSE, "Path", "Circle", false, true },
    { KWPW_ANNOT_POLYGON, "Path", "Polygon", true, true },
    { KWPW_ANNOT_POLY_LINE, "Path", "PolyLine", true, true },
    { KWPW_ANNOT_HIGHLIGHT, "Highlight", "Highlight", true, false },
    { KWPW_ANNOT_UNDERLINE, "Highlight", "Underline", true, false },
    { KWPW_ANNOT_SQUIGGLY, "Highlight", "Squiggly", true, false },
    { KWPW_ANNOT_STRIKE_OUT, "Highlight", "Strikeout", true, false },
    { KWPW_ANNOT_STAMP, "Stamp", "Stamp", true, false },
    { KWPW_ANNOT_PENCIL, "Path", "Pencil", true, true },
    { KWPW_ANNOT_TEXT_WATERMARK, "Watermark", "FreeText", true, false },
    { KWPW_ANNOT_PICTURE_WATERMARK, "Watermark", "Picture", true, false },
    { KWPW_ANNOT_PICTURE_WATERMARK, "MultiMedia", "Image", false, false },
    { KWPW_ANNOT_TILED_WATERMARK, "Watermark", "Pattern", true, false },
    { KWPW_ANNOT_ARROW, "Path", "Arrow", true, true },
    { KWPW_ANNOT_NOTE_BOX, "Stamp", "NoteBox", true, false },
    { KWPW_ANNOT_TABLET, "Stamp", "Tablet", true, false },
    { KWPW_ANNOT_SCREEN_MASK, "Path", "RectMask", true, false },
    { KWPW_ANNOT_CLOUD, "Path", "Cloud", true, true },
    { KWPW_ANNOT_INCREASE_SPACE, "Path", "IncreaseSpace", true, false },
    { KWPW_ANNOT_REDUCE_SPACE, "Path", "ReduceSpace", true, false },
    { KWPW_ANNOT_MOVE_BACK, "Path", "MoveBack", true, false },
    { KWPW_ANNOT_MOVE_FORWARD, "Path", "MoveForward", true, false },
    { KWPW_ANNOT_ADD_REVISION, "Highlight", "AddRevisions", true, false },
    { KWPW_ANNOT_DELETE_REVISION, "Strikeout", "DelRevisions", true, false },
    { KWPW_ANNOT_INSERT_LINE, "Path", "InsertLine", true, false },
    { KWPW_ANNOT_REPLACE, "Strikeout", "Replace", true, false },
    { KWPW_ANNOT_MOVED_OUT, "Path", "Movedout", true, false },
    { KWPW_ANNOT_MOVED_IN, "Path", "MovedIn", true, false },
    { KWPW_ANNOT_CHAPTER, "Stamp", "Chapter", true, false },
    { KWPW_ANNOT_PRE_SEAL, "PreSeal", "None", true, false },
    { KWPW_ANNOT_PRE_SEAL, "PreSeal", nullptr, false, false },
    { KWPW_ANNOT_AFFIX, "Stamp", "affix", true, false },
    { KWPW_ANNOT_RECTANGLE_DS, "Path", "RectangleDS", true, false },
    { KWPW_ANNOT_PICTURE_DS, "Watermark", "PictureDS", true, false },
    // As PDF documents name what no package has.
    { KWPW_ANNOT_FILE, "FileAttachment", nullptr, false, false },
    { KWPW_ANNOT_SOUND, "Sound", nullptr, false, false },
    { KWPW_ANNOT_FILM, "Movie", nullptr, false, false },
    { KWPW_ANNOT_FILM, "RichMedia", nullptr, false, false },
    { KWPW_ANNOT_FILM, "Screen", nullptr, false, false },
    { KWPW_ANNOT_POLY_LINE, "Path", "", false, true },
    { KWPW_ANNOT_HIGHLIGHT, "Highlight", nullptr, false, false },
    { KWPW_ANNOT_STAMP, "Stamp", nullptr, false, false },
    { KWPW_ANNOT_OTHER_WATERMARK, "Watermark", nullptr, false, false },
};

// Names are compared with their case, and without a Type nothing fits. Path with an unlisted
// Subtype becomes a poly line through the "" row, but Path with no Subtype at all gives null,
// because that row needs the attribute to be there. Stamp without a Subtype is still a stamp, as
// its last row has null.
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

// Comparisons of a visible size: thinner is empty.
bool isThin(fz_rect r) { return std::fabs(r.x1 - r.x0) < 1e-4f || std::fabs(r.y1 - r.y0) < 1e-4f; }

fz_rect moved(fz_rect r, float x, float y) { return fz_make_rect(r.x0 + x, r.y0 + y, r.x1 + x, r.y1 + y); }

// The Boundary of the appearance or of the annotation itself; thin when neither has one.
fz_rect ownBoundary(const ofd_annot *annot)
{
    const char *text = fz_xml_att(ofd_annot_appearance(annot), "Boundary");
    return ofd_box_rect(ofd_parse_box(text ? text : fz_xml_att(annot->element, "Boundary")));
}

// Grows the area by a rectangle, ignoring one that is empty or reversed. A thin area is replaced
// rather than united, which keeps the zero start value out of the result: after 10, 10 to 20, 20
// the area is just that, and does not reach back to 0, 0.
void include(fz_rect *all, fz_rect rect)
{
    if (rect.x0 < rect.x1 && rect.y0 < rect.y1)
        *all = isThin(*all) ? rect : fz_union_rect(*all, rect);
}

// What the objects cover, those of blocks included.
fz_rect childrenBoundary(ofd_xml *parent, bool firstOnly)
{
    // An object with a Boundary counts as that box and is not entered; one without it, such as a
    // block, counts as what its children cover. firstOnly holds for this level alone, so a first
    // child that is a block is still measured whole.
    fz_rect all = { 0, 0, 0, 0 };
    for (ofd_xml *child = fz_xml_down(parent); child; child = firstOnly ? nullptr : fz_xml_next(child)) {
        const char *boundary = fz_xml_att(child, "Boundary");
        include(&all, boundary ? ofd_box_rect(ofd_parse_box(boundary)) : childrenBoundary(child, false));
    }
    return all;
}

} // namespace

ofd_xml *ofd_annot_appearance(const ofd_annot *annot)
{
    return fz_xml_find_down(annot->element, "Appearance");
}

int ofd_annot_get_kind(const ofd_annot *annot)
{
    // A null annotation and names without a row both end as unknown.
    const Kind *row = annot ? findKind(annot) : nullptr;
    if (!row)
        return KWPW_ANNOT_UNKNOWN;
    // Both masks are written as Path with RectMask, so the visible flag alone tells them apart:
    // one that is not visible is meant for paper.
    return row->kind == KWPW_ANNOT_SCREEN_MASK && !annot->visible ? KWPW_ANNOT_PAPER_MASK : row->kind;
}

bool ofd_annot_is_mask(const ofd_annot *annot)
{
    const int kind = ofd_annot_get_kind(annot);
    return kind == KWPW_ANNOT_PAPER_MASK || kind == KWPW_ANNOT_SCREEN_MASK || kind == KWPW_ANNOT_RECTANGLE_DS;
}

bool ofd_annot_is_revision(const ofd_annot *annot)
{
    const int kind = ofd_annot_get_kind(annot);
    // Relies on the numbering of the kinds: those of revisions must stay together between these
    // two, and a kind inserted there would count as a revision too.
    return kind >= KWPW_ANNOT_INCREASE_SPACE && kind <= KWPW_ANNOT_MOVED_IN;
}

bool ofd_annot_type_of_kind(int kind, const char **type, const char **subtype)
{
    for (const Kind &row : kinds) {
        // A paper mask has no row of its own and takes the names of the screen mask. It reads back
        // as a paper mask only if the annotation is also made invisible.
        if (row.made && row.kind == (kind == KWPW_ANNOT_PAPER_MASK ? KWPW_ANNOT_SCREEN_MASK : kind)) {
            *type = row.type;
            *subtype = row.subtype;
            return true;
        }
    }
    // The caller's two pointers are left untouched here.
    return false;
}

// ---- the page's list ----

static ofd_annot *newAnnot() { return new ofd_annot; }

// The element is borrowed, so its tree must outlive the annotation. A missing ID or Type only
// brings a warning, and the annotation is made all the same, with id 0 or an unknown kind. The
// place is not set here; that is left to numberAnnots.
ofd_annot *ofd_load_annot(fz_context *ctx, ofd_page *page, ofd_xml *element)
{
    if (!page || !element)
        return nullptr;
    for (const char *name : { "ID", "Type" })
        if (!fz_xml_att(element, name))
            fz_warn(ctx, "[OFD][ofd_load_annot] %s attribute missing", name);
    // What ofd_is_false does not take for false counts as on.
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
    // Gives back what the annotation holds itself. The page, the element and the common looks are
    // not its own and are left alone.
    if (annot) {
        fz_drop_image(ctx, annot->seal);
        pdf_drop_annot(ctx, annot->twin);
        pdf_drop_obj(ctx, annot->link);
    }
    delete annot;
}

static void numberAnnots(ofd_page *page)
{
    for (size_t i = 0; i < page->annots.size(); ++i)
        page->annots[i]->place = i;
}

void ofd_load_page_annots(fz_context *ctx, ofd_page *page)
{
    // Makes a repeated call start afresh. Pointers to the annotations loaded before are dead from
    // here on.
    ofd_drop_page_annots(ctx, page);
    if (page->annotation_path.empty())
        return;
    // The page holds the entry for as long as annotations point into it.
    ofd_entry *entry = ofd_read_entry_push(ctx, page->doc, page, page->annotation_path.c_str());
    // Text between the elements has no tag and is passed over. A file that cannot be read leaves
    // the list empty.
    for (ofd_xml *node = entry ? fz_xml_down(entry->xml) : nullptr; node; node = fz_xml_next(node))
        if (fz_xml_tag(node))
            page->annots.push_back(ofd_load_annot(ctx, page, node));
    numberAnnots(page);
    for (const ofd_annot *annot : page->annots)
        ofd_stamp_by_annot(ctx, annot);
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

// The remembered place is only a hint, checked against the list before use. After a removal it may
// be stale: with A, B, C and A gone, C still says 2 while the list has two members, so all are
// numbered again and C answers 1. As long as the list stays unchanged, a listed annotation is
// found without a search.
int ofd_annot_index(ofd_annot *annot)
{
    const auto &all = annot->page->annots;
    const auto isThere = [&] { return annot->place < all.size() && all[annot->place] == annot; };
    if (!isThere())
        numberAnnots(annot->page);
    return isThere() ? int(annot->place) : -1;
}

// ---- places ----

fz_rect ofd_annot_get_boundary(const ofd_annot *annot, bool children)
{
    const fz_rect own = ownBoundary(annot);
    // This may be thin, and it is not cut to anything.
    if (!children)
        return own;
    const char *type = fz_xml_att(annot->element, "Type"), *subtype = fz_xml_att(annot->element, "Subtype");
    // The stamps and notes that others put on PDF pages are drawn by these alone. Their marks on text must
    // not be moved away from it.
    if (annot->twin && !fz_xml_down(ofd_annot_appearance(annot)) && type && strcmp(type, "Highlight"))
        return own;
    // Of a deletion mark only the first object counts for the place; the others do not widen it.
    const bool deleted = type && subtype && !strcmp(type, "Strikeout") && !strcmp(subtype, "DelRevisions");
    // The boxes of objects are counted from the corner of the annotation's Boundary, so they are
    // shifted before both are compared. With an own box of 10, 20 to 60, 40, an object at 5, 5 to
    // 100, 10 becomes 15, 25 to 110, 30 and is cut to 15, 25 to 60, 30.
    const fz_rect covered = moved(childrenBoundary(ofd_annot_appearance(annot), deleted), own.x0, own.y0);
    // Without a Boundary there is nothing to cut with. Without objects the thin rectangle is
    // passed on, so a Boundary alone gives no place here.
    return isThin(own) || isThin(covered) ? covered : fz_intersect_rect(covered, own);
}

fz_rect ofd_annot_drawn_area(const ofd_annot *annot)
{
    // Unlike ofd_annot_get_boundary with children, this gives the whole Boundary, however little
    // of it the objects fill.
    const fz_rect own = ownBoundary(annot);
    if (!isThin(own))
        return own;
    const fz_rect covered = childrenBoundary(ofd_annot_appearance(annot), false);
    // The area starts at 0, 0 and not at the first object: objects covering 10, 10 to 30, 20 give
    // 0, 0 to 30, 20.
    return fz_make_rect(0, 0, covered.x1, covered.y1);
}

static fz_rect onPage(const ofd_annot *annot, fz_rect boundary)
{
    const fz_rect rect = fz_intersect_rect(boundary, ofd_box_rect(annot->page->fix->boxes[BOX_PHYSICAL]));
    // Whatever has no visible part on the page becomes the one zero rectangle. Both tests are
    // needed: isThin looks at the absolute difference of the edges and would let a reversed
    // rectangle pass, as boxes that do not meet can give.
    return isThin(rect) || fz_is_empty_rect(rect) ? fz_make_rect(0, 0, 0, 0) : rect;
}

fz_rect ofd_annot_get_place(const ofd_annot *annot)
{
    return onPage(annot, ofd_annot_get_boundary(annot, true));
}

static fz_rect shownRect(const ofd_annot *annot, fz_rect boundary)
{
    const fz_rect rect = onPage(annot, boundary);
    // A zero rectangle is not transformed, since the offset of the matrix could move it away from
    // zero.
    return isThin(rect) ? rect : fz_transform_rect(rect, ofd_page_to_device(annot->page, fz_identity));
}

fz_rect ofd_annot_get_rect(const ofd_annot *annot)
{
    return shownRect(annot, ofd_annot_get_boundary(annot, true));
}

// Paper masks drop out here, because a mask of that kind is by definition not visible.
static bool coversOnScreen(const ofd_annot *annot) { return annot->visible && ofd_annot_is_mask(annot); }

void ofd_add_masks(const ofd_page *page, std::vector<fz_rect> *places, bool paper)
{
    // With paper set, the masks for the screen are not added, and the other way round. The boxes
    // are not cut at the page's edges.
    for (const ofd_annot *annot : page->annots)
        if (paper ? ofd_annot_get_kind(annot) == KWPW_ANNOT_PAPER_MASK : coversOnScreen(annot))
            places->push_back(fz_transform_rect(ofd_annot_get_boundary(annot, true), page->fix->matrix));
}

int ofd_has_screen_masks(fz_context *ctx, ofd_document *doc)
{
    // Goes from the list of annotation files to each page's own file and stops at the first mask.
    // Any of these may be absent, which counts as having none.
    const std::string index = ofd_get_annotations_path(ctx, doc);
    ofd_entry *list = index.empty() ? nullptr : ofd_read_entry(ctx, doc, index.c_str());
    bool found = false;
    for (ofd_xml *page = fz_xml_find_down(list ? list->xml : nullptr, "Page"); page && !found;
         page = fz_xml_find_next(page, "Page")) {
        ofd_entry *file = ofd_read_entry(ctx, doc, ofd_listed_page_file(ctx, doc, index, page).c_str());
        for (ofd_xml *node = fz_xml_down(file ? file->xml : nullptr); node && !found;
             node = fz_xml_next(node)) {
            // A stand-alone annotation with just the two fields that coversOnScreen needs. It has
            // no page, so nothing that asks for a place on the page may be called with it.
            ofd_annot annot;
            annot.element = node;
            annot.visible = !ofd_is_false(fz_xml_att(node, "Visible"));
            found = coversOnScreen(&annot);
        }
        ofd_drop_entry(ctx, file);
    }
    ofd_drop_entry(ctx, list);
    return found;
}

// Goes through the list once. The first visible Path that is hit wins at once; otherwise the last
// other visible one does, and an unseen one is given only when nothing else was hit. With stamps
// S1 and S2 under the point the answer is S2, but a Path anywhere in the list beats both.
ofd_annot *ofd_page_annot_at_point(fz_context *ctx, ofd_page *page, float x, float y)
{
    ofd_annot *found = nullptr, *unseen = nullptr; // such as the replies that lie over a note
    for (ofd_annot *annot : page->annots) {
        fz_rect rect = ofd_annot_get_rect(annot);
        if (annot->twin && fz_is_empty_rect(rect)) // it cannot be moved, but has something to say
            rect = shownRect(annot, ownBoundary(annot));
        // The rectangle is tested first, which spares building the outline for most points. It
        // also means that the tolerance of the outline test does not reach beyond the rectangle.
        if (x < rect.x0 || x > rect.x1 || y < rect.y0 || y > rect.y1
            || !ofd_annot_contains_point(ctx, annot, x, y))
            continue;
        const char *type = fz_xml_att(annot->element, "Type");
        // A paper mask is invisible by its nature and so is not put back for that, though it is
        // when hidden.
        if (annot->hidden || (!annot->visible && ofd_annot_get_kind(annot) != KWPW_ANNOT_PAPER_MASK))
            unseen = annot;
        else if (type && !strcmp(type, "Path"))
            return annot;
        else
            found = annot;
    }
    return found ? found : unseen;
}

bool ofd_annot_contains_point(fz_context *ctx, ofd_annot *annot, float x, float y)
{
    const float tolerance = 5;
    const Kind *kind = findKind(annot);
    // Kinds without an outline count as hit whatever the point is, so the caller must have tested
    // the rectangle before. Unknown kinds and the two named here are not hit at all.
    if (!kind || !kind->outlined)
        return kind && kind->kind != KWPW_ANNOT_OTHER_WATERMARK && kind->kind != KWPW_ANNOT_PICTURE_DS;
    char *path = nullptr;
    bool hit = false;
    // fz_try is built on setjmp, and without fz_var changes to these locals could be lost when an
    // error jumps out.
    fz_var(path);
    fz_var(hit);
    fz_try(ctx)
    {
        // To the unturned page, where the path lies.
        const ofd_page *page = annot->page;
        // The inverse matrix leads from device units back to millimetres, and the scale leads from
        // there to the unit of ofd_annot_get_path. If a millimetre were 4 pixels, a point at 3, 5
        // mm would be tested at 12, 20. The tolerance is in that same unit, so it does not follow
        // the zoom.
        const float scale = ofd_mm_to_px(page->doc, 1);
        const fz_matrix turned = fz_invert_matrix(ofd_page_to_device(page, fz_identity));
        const fz_point point = fz_transform_point(
            fz_make_point(x, y), fz_concat(turned, fz_scale(scale, scale)));
        // Id 0 asks for the first path object; further ones are not tested.
        path = ofd_annot_get_path(ctx, annot, 0);
        hit = path && ofd_path_hit_test(ctx, point, tolerance, path);
    }
    fz_always(ctx) fz_free(ctx, path);
    // An error ends here and counts as a miss.
    fz_catch(ctx) fz_warn(ctx, "ofd annot point in line exception");
    return hit;
}

// ---- contents ----

const char *ofd_annot_get_parameter(const ofd_annot *annot, const char *name)
{
    // The first parameter of that name wins, and a null name matches none.
    ofd_xml *list = fz_xml_find_down(annot->element, "Parameters");
    for (ofd_xml *node = fz_xml_down(list); node; node = fz_xml_next(node)) {
        const char *own = fz_xml_att(node, "Name");
        if (own && name && !strcmp(own, name))
            return kw_xml_get_text(node);
    }
    return nullptr;
}

int ofd_annot_get_blend_mode(const ofd_annot *annot)
{
    const char *text = ofd_annot_get_parameter(annot, "BlendMode");
    // An unknown mode answers the same as a missing one.
    return !text ? -1 : !strcasecmp(text, "NORMAL") ? 0 : !strcasecmp(text, "MULTIPLY") ? 1 : -1;
}

// Walks the tree in document order without a stack, using the links to the parents. The given
// object must still be in the appearance, so ask for the next one before removing it.
ofd_xml *ofd_annot_next_object(const ofd_annot *annot, ofd_xml *object)
{
    ofd_xml *const appearance = ofd_annot_appearance(annot);
    ofd_xml *parent = object ? fz_xml_up(object) : appearance;
    ofd_xml *next = object ? fz_xml_next(object) : fz_xml_down(appearance);
    // Blocks are entered and not handed out. For A, a PageBlock holding B, then C: after A the
    // block is entered and gives B; after B nothing follows, so the walk climbs to the block and
    // goes on with C. An empty block is left the same way, and running out at the appearance
    // itself ends the walk.
    while (parent && (!next || fz_xml_is_tag(next, "PageBlock"))) {
        if (next) {
            parent = next;
            next = fz_xml_down(next);
        } else if (parent == appearance) {
            return nullptr;
        } else {
            next = fz_xml_next(parent);
            parent = fz_xml_up(parent);
        }
    }
    return next;
}

ofd_xml *ofd_annot_find_object(const ofd_annot *annot, int id, const char *tag)
{
    // Who adds line after line always asks for the last.
    ofd_xml *const latest = id ? fz_xml_last(ofd_annot_appearance(annot)) : nullptr;
    // Only for a given ID; with id 0 the first object is wanted, which this shortcut would miss.
    // Should two objects share an ID, the last one at the top level is preferred.
    if (latest && ofd_int_attribute(latest, "ID", 0) == id && (!tag || fz_xml_is_tag(latest, tag)))
        return latest;
    for (ofd_xml *node = ofd_annot_next_object(annot, nullptr); node;
         node = ofd_annot_next_object(annot, node))
        if ((!id || ofd_int_attribute(node, "ID", 0) == id) && (!tag || fz_xml_is_tag(node, tag)))
            return node;
    return nullptr;
}

fz_matrix ofd_upright_on(const ofd_page *page)
{
    const fz_matrix &shown = page->fix->matrix;
    const float larger = fz_matrix_expansion(shown); // a unit of the page
    // Dividing by the expansion takes the zoom out, and the zero offset takes the position out, so
    // only the turn is left to be undone. A quarter turn at scale 4, { 0, 4, -4, 0 }, becomes { 0,
    // 1, -1, 0 }, whose inverse is { 0, -1, 1, 0 }.
    return fz_invert_matrix({ shown.a / larger, shown.b / larger, shown.c / larger, shown.d / larger, 0, 0 });
}

fz_matrix ofd_annot_upright(const ofd_annot *annot, ofd_xml *object)
{
    return fz_xml_is_tag(object, "TextObject") || fz_xml_is_tag(object, "ImageObject")
        ? ofd_upright_on(annot->page)
        : fz_identity;
}

char *ofd_annot_get_path(fz_context *ctx, const ofd_annot *annot, int object_id)
{
    // Each step passes a missing element on as null, so one test of the data covers them all.
    ofd_xml *object = ofd_annot_find_object(annot, object_id, "PathObject");
    const char *data = kw_xml_get_text(fz_xml_find_down(object, "AbbreviatedData"));
    if (!data)
        return nullptr;
    const fz_rect outer = ownBoundary(annot);
    const char *boundary = fz_xml_att(object, "Boundary");
    const ofd_box inner = boundary ? ofd_parse_box(boundary) : ofd_box();
    const fz_matrix matrix = ofd_parse_ctm(fz_xml_att(object, "CTM"));
    // Two corners add up, that of the annotation and that of the object in it: 10 mm and 2 mm
    // shift the path by 12 mm. The caller frees the text with fz_free.
    return path_transform(
        ctx, data, &matrix, outer.x0 + inner.x, outer.y0 + inner.y, ofd_mm_to_px(annot->page->doc, 1), true);
}

// ---- export ----

static void nameFonts(fz_context *ctx, ofd_page *page, ofd_xml *annot)
{
    // Writes into the element it is given, so it must be called with a copy. The ID of a font
    // resource means nothing outside the package, hence the name takes its place.
    const char *subtype = fz_xml_att(annot, "Subtype");
    if (!subtype || (strcmp(subtype, "FreeText") && strcmp(subtype, "NoteBox")))
        return;
    ofd_xml *text = fz_xml_find_down(fz_xml_find_down(annot, "Appearance"), "TextObject");
    for (; text; text = fz_xml_find_next(text, "TextObject")) {
        const ofd_res font = ofd_find_res(ctx, page->doc, page, "Fonts", fz_xml_att(text, "Font"));
        // Where the resource is not found or has no name, the text keeps its Font as it was.
        if (const char *name = fz_xml_att(font.element, "FontName"))
            kw_xml_set_attribute(ctx, text, "Font", name);
    }
}

ofd_xml *ofd_export_annot(fz_context *ctx, const ofd_annot *annot)
{
    ofd_xml *copy = kw_xml_copy(ctx, nullptr, annot->element);
    nameFonts(ctx, annot->page, copy);
    return copy;
}

ofd_xml *ofd_page_export_annots(fz_context *ctx, ofd_page *page)
{
    ofd_entry *entry = ofd_read_entry(ctx, page->doc, page->annotation_path.c_str());
    ofd_xml *copy = entry ? kw_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    // Dropped before the check, since ofd_throw does not return and the entry would otherwise stay
    // held. The copy does not depend on it.
    ofd_drop_entry(ctx, entry);
    if (!copy)
        ofd_throw(ctx, OFD_ERROR_NO_PART, "page->annot_uri: %s is not exist", page->annotation_path.c_str());
    for (ofd_xml *annot = fz_xml_down(copy), *next; annot; annot = next) {
        // Taken before the annotation may be removed, after which it no longer leads to its
        // neighbour.
        next = fz_xml_next(annot);
        const char *type = fz_xml_att(annot, "Type");
        // The Type decides and not the kind: a MultiMedia Image is read as a picture watermark,
        // yet it stays in the copy.
        if (type && !strcmp(type, "Watermark"))
            kw_xml_remove(ctx, annot);
        else
            nameFonts(ctx, page, annot);
    }
    return copy;
}

int64_t ofd_annot_get_changed(const ofd_annot *annot)
{
    return ofd_parse_time(fz_xml_att(annot->element, "LastModDate"));
}
