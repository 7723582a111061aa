/*
 * Makes, imports, changes and deletes the annotations of a page by editing the XML of its
 * annotation part in place. A new or imported element is first put into that part, then loaded as
 * an ofd_annot and added to the page's list. The setters look up an object in the annotation's
 * Appearance by its ID, where 0 stands for one chosen by kind or tag. The Boundary of the
 * Appearance lies on the page, that of an object within the Appearance, and a CTM works inside the
 * object's box, so page coordinates pass through these in turn. The setters leave it to their
 * caller to report the edit with ofd_annot_changed.
 */
#include "engine/ofd/edit/annot_edit.h"

#include "engine/fitz/font_rules.h"
#include "engine/fitz/identifiers.h"
#include "engine/fitz/text_advances.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/move_colors.h"
#include "engine/ofd/edit/object_attrs.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/run/text.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/write/annot_list.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/page_ids.h"
#include "engine/records/action.h"

#include <cmath>
#include <cstring>
#include <ctime>
#include <unordered_map>
#include <unordered_set>

namespace {

// The page's annotation file, made when it has none; the caller drops it.
ofd_entry *annotationFile(fz_context *ctx, ofd_page *page)
{
    ofd_part_pages(ctx, page->doc);
    if (!page->annotation_path.empty())
        return ofd_read_entry_push(ctx, page->doc, page, page->annotation_path.c_str());
    // The path is kept in the page only after the list of annotation files has taken it. If that
    // fails, the page still counts as one without annotations, and the next call tries again.
    const int id = page->fix->id;
    const std::string path = ofd_free_part(ctx, page->doc, page->fix->folder + "Annotation.xml");
    if (!ofd_list_annot_file(ctx, page->doc, id, path))
        return nullptr;
    page->annotation_path = path;
    return ofd_put_xml_entry(ctx, page->doc, page, path.c_str(), ofd_new_root(ctx, "PageAnnot"));
}

// The document's own part says how far IDs are used. A seal that covers it may leave annotations open; then
// it stays as it is, and the parts themselves tell.
int noteUnitIds(fz_context *ctx, ofd_document *doc)
{
    const bool sealed = !doc->signatures.empty() && ofd_is_sealed(ctx, doc, { doc->active->doc_root });
    return sealed ? 0 : ofd_update_max_unit_id(ctx, doc);
}

// The font of that name that the body has, else its first one; -1 when it has none.
int knownFont(fz_context *ctx, ofd_document *doc, const char *family)
{
    // A font of the wanted name ends the search at once, even in a later file. Until then the
    // first ID found is remembered: with files that begin with fonts 5 and 9 and no match, the
    // result is 5.
    int first = -1;
    for (const std::string &file : doc->active->resource_files()) {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
        ofd_xml *fonts = entry ? fz_xml_find_down(entry->xml, "Fonts") : nullptr;
        ofd_drop_entry(ctx, entry); // the document keeps it
        if (ofd_xml *font = kw_xml_find_child_by_attribute(fonts, "FontName", family))
            return ofd_int_attribute(font, "ID", -1);
        first = first < 0 ? ofd_int_attribute(fz_xml_find_down(fonts, "Font"), "ID", -1) : first;
    }
    return first;
}

// Also a mark: ofd_annot_set_rect compares a text's Boundary with these very characters to tell
// one that was never placed. Whoever writes it in another form, such as "0 0 1.0 1.0", breaks that
// test.
const char newBox[] = "0 0 1 1"; // until the annotation has a place

// Takes a fresh ID from the document for each object, so the caller has to see to it afterwards
// that the highest ID is noted. A composite object starts without a Boundary.
ofd_xml *newObject(fz_context *ctx, ofd_document *doc, ofd_xml *parent, const char *tag)
{
    char id[16];
    snprintf(id, sizeof id, "%d", ofd_take_unit_id(ctx, doc));
    ofd_xml *object = kw_xml_append_child(ctx, parent, tag, kw_xml_new_attribute(ctx, "ID", id));
    if (object && strcmp(tag, "CompositeObject"))
        kw_xml_set_attribute(ctx, object, "Boundary", newBox);
    return object;
}

void newColor(fz_context *ctx, ofd_xml *object, const char *name, const char *value, const char *alpha)
{
    ofd_xml *color = ofd_add_element(ctx, object, name, kw_xml_new_attribute(ctx, "Value", value));
    if (color && alpha)
        kw_xml_set_attribute(ctx, color, "Alpha", alpha);
}

// Without a fill colour the path is marked as not filled and its Stroke is left unsaid; with one,
// Stroke is switched off. The outline data stays empty until ofd_annot_set_path writes it.
void newPath(fz_context *ctx, ofd_document *doc, ofd_xml *parent, const char *fill, const char *alpha)
{
    ofd_xml *object = newObject(ctx, doc, parent, "PathObject");
    kw_xml_set_attribute(ctx, object, "Fill", fill ? "true" : "false");
    if (fill) {
        kw_xml_set_attribute(ctx, object, "Stroke", "false");
        newColor(ctx, object, "FillColor", fill, alpha);
    }
    newColor(ctx, object, "StrokeColor", "0 0 0", nullptr);
    kw_xml_append_child(ctx, object, "AbbreviatedData", nullptr);
}

// What is clicked and not seen. It fills its annotation, whatever size that gets.
void newArea(fz_context *ctx, ofd_document *doc, ofd_xml *parent)
{
    // The outline is a unit square and the Appearance gets the same size, so that the first
    // ofd_annot_set_rect has a size to stretch from. Placed in a rectangle of 50 by 20, the corner
    // 1 1 of the path becomes 50 20.
    ofd_xml *object = newObject(ctx, doc, parent, "PathObject");
    kw_xml_set_attribute(ctx, object, "Stroke", "false");
    kw_xml_set_text(
        ctx, kw_xml_append_child(ctx, object, "AbbreviatedData", nullptr), "M 0 0 L 1 0 L 1 1 L 0 1 C");
    kw_xml_set_attribute(ctx, parent, "Boundary", "0 0 1 1");
}

void newText(fz_context *ctx, ofd_document *doc, ofd_xml *parent)
{
    const int font = ofd_annot_font(ctx, doc, "宋体");
    ofd_xml *object = newObject(ctx, doc, parent, "TextObject");
    kw_xml_set_attribute(ctx, object, "Font", std::to_string(font).c_str());
    kw_xml_set_attribute(ctx, object, "Size", "6.35");
    newColor(ctx, object, "FillColor", "0 0 0", nullptr);
}

// What a new annotation shows, by its type.
void newAppearance(fz_context *ctx, ofd_document *doc, ofd_xml *parent, const char *type, const char *subtype)
{
    // The order of the tests matters: the subtype "Stamp" asks for a picture and is tested before
    // the type "Stamp", which asks for a text. Both strings are compared with strcmp and must not
    // be null. A type that matches nothing keeps an empty Appearance.
    const auto is = [](const char *text, std::initializer_list<const char *> names) {
        for (const char *name : names) {
            if (!strcmp(text, name))
                return true;
        }
        return false;
    };
    if (is(type, { "Path" }) || is(subtype, { "Tablet" })) {
        // Ink is opaque, and a mask has no Alpha at all. The other shapes begin with a fill of
        // alpha 0 and no stroke, so they show nothing until they get a colour.
        if (is(subtype, { "Tablet" }))
            newPath(ctx, doc, parent, "255 0 0", "255");
        else if (is(subtype, { "RectMask" }))
            newPath(ctx, doc, parent, "255 255 255", nullptr);
        else
            newPath(ctx, doc, parent, is(subtype, { "Rectangle" }) ? "255 255 255" : "0 0 0", "0");
    } else if (is(type, { "Highlight", "Strikeout" })) {
        newPath(ctx, doc, parent, nullptr, nullptr);
    } else if (is(type, { "Link" })) {
        newArea(ctx, doc, parent);
    } else if (is(type, { "PreSeal" }) || is(subtype, { "Chapter", "Stamp", "affix", "PictureDS" })) {
        newObject(ctx, doc, parent, "ImageObject");
    } else if (is(type, { "Stamp" })) {
        newText(ctx, doc, parent);
    } else if (is(type, { "Watermark" })) {
        newObject(ctx, doc, parent, "CompositeObject");
    }
}

// The object that the annotation is about.
ofd_xml *mainObject(const ofd_annot *annot)
{
    // The order of the tags decides, not the order in the file. For a text annotation with a drawn
    // box, colours and places given for ID 0 therefore go to the text; for other types a path
    // comes before a text.
    const char *type = fz_xml_att(annot->element, "Type");
    const bool note = type && !strcmp(type, "Stamp"); // a text, maybe before a drawn box
    for (const char *tag : { note ? "TextObject" : "PathObject", note ? "PathObject" : "TextObject",
             "CompositeObject", "ImageObject" }) {
        if (ofd_xml *object = ofd_annot_find_object(annot, 0, tag))
            return object;
    }
    return nullptr;
}

ofd_xml *objectOf(const ofd_annot *annot, int id)
{
    return id ? ofd_annot_find_object(annot, id, nullptr) : mainObject(annot);
}

// Moves what the matrix shows of a rectangle of that size to the corner 0, 0.
fz_matrix toCorner(fz_matrix matrix, float width, float height, fz_rect *box)
{
    *box = fz_transform_rect(fz_make_rect(0, 0, width, height), matrix);
    // The matrix must be moved before the box is, since both moves use the old corner. A rectangle
    // of 40 by 10 under a quarter turn covers x from -10 to 0 and y from 0 to 40; the matrix then
    // gets an e of 10, and the box becomes 0 0 10 40.
    matrix = fz_concat(matrix, fz_translate(-box->x0, -box->y0));
    *box = fz_translate_rect(*box, -box->x0, -box->y0);
    return matrix;
}

// The size of a rectangle that was turned by the matrix and fills the box since.
fz_point unturnedSize(fz_rect box, fz_matrix matrix)
{
    // The sides of the box alone do not tell the size: at 45 degrees they are equal for any
    // rectangle. So e and f are used, which must be those that toCorner leaves. A rectangle of 40
    // by 10 turned by 30 degrees fills about 39.64 by 28.66 and has an e of 5: the height is 5 /
    // 0.5 = 10, the width (39.64 - 5) / 0.866 = 40.
    const float width = box.x1 - box.x0, height = box.y1 - box.y0;
    const float length = std::hypot(matrix.a, matrix.b);
    const float c = length > 0 ? matrix.a / length : 1, s = length > 0 ? matrix.b / length : 0;
    // Near a multiple of a quarter turn one of the divisions below would be by almost zero. There
    // the box has the sides of the rectangle, as they are or swapped. A matrix of length 0 counts
    // as not turned.
    if (std::fabs(s) < 1e-3f)
        return { width, height };
    if (std::fabs(c) < 1e-3f)
        return { height, width };
    if (s > 0)
        return c > 0 ? fz_make_point((width - matrix.e) / c, matrix.e / s)
                     : fz_make_point((height - matrix.f) / s, matrix.f / -c);
    return c < 0 ? fz_make_point(matrix.e / -c, (width - matrix.e) / -s)
                 : fz_make_point(matrix.f / -s, (height - matrix.f) / c);
}

// On a page that is shown turned, the text is turned back. One turned by the user stays so.
void layTextUpright(fz_context *ctx, const ofd_annot *annot, ofd_xml *object, fz_rect box)
{
    const char *ctm = fz_xml_att(object, "CTM");
    const fz_matrix upright = ofd_annot_upright(annot, object);
    // An a of 1 means that the page is shown unturned. Otherwise an existing CTM is replaced only
    // if its b agrees with the upright one: on a page with a quarter turn, where b is 1 or -1, a
    // text with a b of 0.5 was turned by the user.
    if (std::fabs(upright.a - 1) < 1e-3f || (ctm && std::fabs(ofd_parse_ctm(ctm).b - upright.b) > 1e-3f))
        return;
    // The text is laid out in the unturned size and then turned into the same box. With a quarter
    // turn, a box of 30 by 100 holds a text area of 100 by 30. The Boundary needs no change.
    const fz_point size = unturnedSize(box, upright);
    ofd_put_matrix(ctx, object, toCorner(upright, size.x, size.y, &box));
}

} // namespace

// Adding a font changes a resource file, which would break a seal over it. So if either file is
// sealed, a font already listed is taken, even one of another name. Only when there is none is the
// font added all the same.
int ofd_annot_font(fz_context *ctx, ofd_document *doc, const char *family)
{
    if (!doc->signatures.empty()
        && (ofd_is_sealed(ctx, doc, doc->active->document_res)
            || ofd_is_sealed(ctx, doc, doc->active->public_res))) {
        const int known = knownFont(ctx, doc, family);
        if (known > 0)
            return known;
    }
    return ofd_add_font_resource(ctx, doc, family, false, false);
}

ofd_annot *ofd_create_annot(fz_context *ctx, ofd_page *page, int kind)
{
    const char *type = nullptr, *subtype = nullptr;
    // In a signed document noteUnitIds may have left the stored highest ID as it was, so the IDs
    // are looked at before the first new one is taken.
    if (!page->doc->signatures.empty())
        ofd_check_unit_ids(ctx, page->doc);
    // The kind is looked up first, so that an unknown one does not leave an empty annotation file
    // behind.
    ofd_entry *file = ofd_annot_type_of_kind(kind, &type, &subtype) ? annotationFile(ctx, page) : nullptr;
    if (!file)
        return nullptr;
    const std::string id = std::to_string(ofd_take_unit_id(ctx, page->doc)),
                      date = ofd_format_time(time(nullptr));
    ofd_xml *element = kw_xml_append_child(ctx, file->xml, "Annot",
        kw_xml_new_attribute_list(ctx, 5, "ID", id.c_str(), "Type", type, "Subtype", subtype, "LastModDate",
            date.c_str(), "ReadOnly", "false"));
    ofd_drop_entry(ctx, file);
    ofd_xml *appearance = kw_xml_append_child(ctx, element, "Appearance", nullptr);
    newAppearance(ctx, page->doc, appearance, type, subtype);
    ofd_annot *annot = ofd_load_annot(ctx, page, element);
    if (annot)
        page->annots.push_back(annot);
    if (annot && kind == KWPW_ANNOT_TABLET) // ink covers what lies below, also where that is dark
        ofd_annot_set_parameter(ctx, annot, "BlendMode", "NORMAL");
    // Comes after the appearance is built, since the annotation and the object within it have each
    // taken an ID by then.
    noteUnitIds(ctx, page->doc);
    if (annot)
        ofd_annot_changed(ctx, annot);
    return annot;
}

// They are not given again.
static void keepIds(ofd_document *doc, ofd_xml *element)
{
    // A missing or negative ID counts as 0, and a huge one is cut so that adding 1 cannot
    // overflow. The highest ID only ever rises: with 100 noted, an imported ID of 120 makes it
    // 121, while one of 50 changes nothing.
    const int used = fz_clampi(ofd_int_attribute(element, "ID", 0), 0, 0x7effffff);
    doc->max_unit_id = fz_maxi(doc->max_unit_id, used + 1);
    for (ofd_xml *child = fz_xml_down(element); child; child = fz_xml_next(child))
        keepIds(doc, child);
}

// Takes over the element in either case: it is freed when the page can have no annotation file,
// and else belongs to the tree of that file. The caller must not free it.
ofd_annot *ofd_import_annot(fz_context *ctx, ofd_page *page, ofd_xml *element)
{
    ofd_entry *file = annotationFile(ctx, page);
    if (!file) {
        kw_drop_xml_tree(ctx, element);
        return nullptr;
    }
    kw_xml_attach(ctx, file->xml, element);
    ofd_drop_entry(ctx, file);
    // Must come before the fonts are looked up: a font that is added there needs an ID of its own,
    // which must not be one that the import brought along.
    keepIds(page->doc, element);
    ofd_xml *text = fz_xml_find_down(fz_xml_find_down(element, "Appearance"), "TextObject");
    for (; text; text = fz_xml_find_next(text, "TextObject")) {
        // In an imported element the Font attribute holds the name of a family, because an ID
        // would mean nothing in another document. It is exchanged here for the ID that the font
        // has in this one.
        const int font = ofd_annot_font(ctx, page->doc, fz_xml_att(text, "Font"));
        kw_xml_set_attribute(ctx, text, "Font", std::to_string(font).c_str());
    }
    ofd_annot *annot = ofd_load_annot(ctx, page, element);
    page->annots.push_back(annot);
    ofd_annot_changed(ctx, annot);
    return annot;
}

// The part is marked first, while the annotation can still be found in it, and a failure there
// leaves everything as it was. The notes about the element are taken before it is removed, and the
// place in the page's list is found before the annotation is dropped. After a result of 0 the
// pointer is no longer valid.
int ofd_delete_annot(fz_context *ctx, ofd_annot *annot)
{
    const int code = ofd_annot_changed(ctx, annot);
    if (code)
        return code;
    ofd_note_deleted_element(annot->page->doc, annot->element); // a stamp's picture goes with it
    annot->page->doc->idle_letters |= ofd_annot_is_revision(annot);
    kw_xml_remove(ctx, annot->element);
    annot->page->annots.erase(annot->page->annots.begin() + ofd_annot_index(annot));
    ofd_drop_annot(ctx, annot);
    return 0;
}

// Marks the annotation's part as changed and the page's content as stale. Creating, importing and
// deleting do this themselves; after the other setters it is up to the caller.
int ofd_annot_changed(fz_context *ctx, ofd_annot *annot)
{
    ofd_entry *entry = ofd_annot_read_entry(ctx, annot);
    if (!entry)
        return OFD_ERROR_NO_PART;
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
    annot->page->content_stale = true;
    return 0;
}

// An unknown name gives 0 as well and leaves *id untouched, so the caller should set it
// beforehand. The new ID is read from the last child of the Appearance, where newObject has just
// put the object.
int ofd_annot_append_object(fz_context *ctx, ofd_annot *annot, const char *name, int *id)
{
    ofd_xml *appearance = ofd_annot_appearance(annot);
    if (!appearance)
        return OFD_ERROR_NO_NODE;
    if (!strcmp(name, "PathObject"))
        newPath(ctx, annot->page->doc, appearance, "0 0 0", "0");
    else if (!strcmp(name, "TextObject"))
        newText(ctx, annot->page->doc, appearance);
    else if (!strcmp(name, "CompositeObject"))
        newObject(ctx, annot->page->doc, appearance, name);
    else
        return 0;
    *id = ofd_int_attribute(fz_xml_last(appearance), "ID", 0);
    return noteUnitIds(ctx, annot->page->doc) ? int(OFD_ERROR_GENERIC) : 0;
}

// Lines keep their width where nothing else stretches them, and the text of a box keeps its size.
static void stretchObject(fz_context *ctx, ofd_xml *object, fz_matrix stretch, bool isBoxText)
{
    const char *ctm = fz_xml_att(object, "CTM");
    ofd_xml *clips = fz_xml_find_down(object, "Clips");
    // A path without a CTM has its points stretched, so that its line width stays the same; a
    // picture without one follows its Boundary. Anything else takes the stretch into its CTM,
    // except the text of a box.
    const bool isPlainPath = fz_xml_is_tag(object, "PathObject") && !ctm,
               isPlainPicture = fz_xml_is_tag(object, "ImageObject") && !ctm; // it fills its box
    ofd_put_boundary(ctx, object, fz_transform_rect(ofd_boundary_of(object), stretch));
    // Where the stretch does not go into a CTM, the clips cannot get it from there and are moved
    // by themselves.
    if (isPlainPath || isPlainPicture || ofd_has_fixed_clips(clips))
        ofd_move_clips(ctx, clips, stretch);
    if (!isBoxText)
        ofd_move_colors(ctx, object, stretch);
    if (isBoxText) {
        // Only the shift is scaled, so that the letters keep their size while their start follows
        // the box. For a box twice as wide, "0 1 -1 0 10 0" becomes "0 1 -1 0 20 0".
        fz_matrix matrix = ofd_parse_ctm(ctm);
        matrix.e *= stretch.a;
        matrix.f *= stretch.d;
        if (ctm)
            ofd_put_matrix(ctx, object, matrix);
    } else if (isPlainPath) {
        ofd_xml *node = fz_xml_find_down(object, "AbbreviatedData");
        const char *data = kw_xml_get_text(node);
        char *text = data ? path_transform(ctx, data, &stretch, 0, 0, 1, true) : nullptr;
        if (text)
            kw_xml_set_text(ctx, node, text);
        fz_free(ctx, text);
    } else if (!isPlainPicture) {
        ofd_put_matrix(ctx, object, fz_concat(ofd_parse_ctm(ctm), stretch));
    }
}

static bool isAlike(fz_rect a, fz_rect b)
{
    return std::fabs(a.x0 - b.x0) + std::fabs(a.y0 - b.y0) + std::fabs(a.x1 - b.x1) + std::fabs(a.y1 - b.y1)
        < 0.01f;
}

// What is seen of the annotation comes to lie in the rectangle, and all else with it.
static void placeAnnot(fz_context *ctx, ofd_annot *annot, ofd_xml *appearance, fz_rect from, fz_rect to)
{
    // A change below a thousandth counts as none, so that a mere move gives the identity and does
    // not wear down the objects by rounding. From 100 to 100.05 the ratio is 1, from 100 to 150 it
    // is 1.5. The caller has ruled out empty rectangles, and with them a division by zero.
    const auto ratio = [](float before, float now) {
        return std::fabs(now - before) < 1e-3f * before ? 1 : now / before;
    };
    const fz_matrix stretch = fz_scale(
        ratio(from.x1 - from.x0, to.x1 - to.x0), ratio(from.y1 - from.y0, to.y1 - to.y0));
    // The drawn area can be larger than what is seen, so it is stretched about the corner of the
    // seen part. Seen 10 10 30 20, drawn 5 10 35 20, wanted 100 50 140 60: the ratios are 2 and 1,
    // and the Appearance comes to 90 50 150 60.
    const fz_rect area = ofd_annot_drawn_area(annot);
    const fz_rect left = fz_transform_rect(fz_translate_rect(area, -from.x0, -from.y0), stretch);
    ofd_put_boundary(ctx, appearance, fz_translate_rect(left, to.x0, to.y0));
    if (fz_is_identity(stretch))
        return;
    const fz_rect whole = fz_translate_rect(area, -area.x0, -area.y0);
    for (ofd_xml *object = ofd_annot_next_object(annot, nullptr); object;
         object = ofd_annot_next_object(annot, object)) {
        // A text whose box equals the whole drawn area counts as the text of a box and keeps its
        // letter size. Objects with an empty box are left alone.
        const fz_rect box = ofd_boundary_of(object);
        if (!fz_is_empty_rect(box))
            stretchObject(ctx, object, stretch, fz_xml_is_tag(object, "TextObject") && isAlike(box, whole));
    }
}

int ofd_annot_set_rect(fz_context *ctx, ofd_annot *annot, int id, fz_rect rect)
{
    ofd_xml *appearance = ofd_annot_appearance(annot), *object = objectOf(annot, id);
    if (!appearance)
        return OFD_ERROR_NO_NODE;
    // With ID 0 the whole annotation moves, contents included. If its old or new place is empty
    // there is no ratio to stretch by; then the Appearance gets the rectangle directly, and the
    // main object is fitted to it below.
    if (!id) {
        const fz_rect before = ofd_annot_get_place(annot);
        const char *box = fz_xml_att(object, "Boundary");
        // Has to be found out before placeAnnot runs, which writes both of the attributes tested
        // here.
        const bool isNewText = fz_xml_is_tag(object, "TextObject") && !fz_xml_att(appearance, "Boundary")
            && box && !strcmp(box, newBox);
        if (!fz_is_empty_rect(before) && !fz_is_empty_rect(rect)) {
            placeAnnot(ctx, annot, appearance, before, rect);
            if (isNewText)
                layTextUpright(ctx, annot, object, ofd_boundary_of(object));
            return 0;
        }
        ofd_put_boundary(ctx, appearance, rect);
    }
    if (!object)
        return 0;
    // The rectangle is on the page, the object's box within the Appearance. With the Appearance at
    // 10 10, the rectangle 15 12 25 22 becomes the box 5 2 15 12. For ID 0 the Appearance has just
    // got the same rectangle, so the box starts at 0 0.
    const fz_rect old = ofd_boundary_of(object), outer = ofd_boundary_of(appearance);
    const auto distance = [](float from, float to) { return std::fabs(to - from) < 1e-3f ? 0 : to - from; };
    const fz_rect box = fz_translate_rect({ 0, 0, rect.x1 - rect.x0, rect.y1 - rect.y0 },
        distance(outer.x0, rect.x0), distance(outer.y0, rect.y0));
    const char *ctm = fz_xml_is_tag(object, "ImageObject") ? fz_xml_att(object, "CTM") : nullptr;
    if (ctm && !fz_is_empty_rect(old)) // the picture fills the new box as it filled the old one
        ofd_put_matrix(ctx, object,
            fz_concat(ofd_parse_ctm(ctm),
                fz_scale((box.x1 - box.x0) / (old.x1 - old.x0), (box.y1 - box.y0) / (old.y1 - old.y0))));
    ofd_put_boundary(ctx, object, box);
    if (fz_xml_is_tag(object, "TextObject"))
        layTextUpright(ctx, annot, object, box);
    return 0;
}

int ofd_annot_clear_text(fz_context *ctx, ofd_annot *annot, fz_rect room)
{
    ofd_xml *appearance = ofd_annot_appearance(annot);
    if (!appearance)
        return OFD_ERROR_NO_NODE;
    const fz_rect area = ofd_annot_drawn_area(annot);
    // The Appearance only grows, and the remaining objects are shifted against its new corner to
    // stay where they are on the page. An area of 10 10 50 30 and a room of 5 10 60 40 give 5 10
    // 60 40, and each Boundary moves by 5 to the right.
    const fz_rect box = fz_is_empty_rect(area) ? room : fz_union_rect(area, room);
    ofd_xml *object = ofd_annot_next_object(annot, nullptr);
    while (object) {
        // Fetched before the object may be removed, as a removed one no longer leads to its
        // neighbour.
        ofd_xml *next = ofd_annot_next_object(annot, object);
        if (fz_xml_is_tag(object, "TextObject"))
            kw_xml_remove(ctx, object);
        else if (fz_xml_att(object, "Boundary"))
            ofd_put_boundary(
                ctx, object, fz_translate_rect(ofd_boundary_of(object), area.x0 - box.x0, area.y0 - box.y0));
        object = next;
    }
    ofd_put_boundary(ctx, appearance, box);
    return 0;
}

int ofd_annot_set_color(
    fz_context *ctx, ofd_annot *annot, int id, bool stroke, const float rgb[3], float alpha)
{
    ofd_xml *object = objectOf(annot, id);
    if (!object)
        return OFD_ERROR_NO_NODE;
    const char *subtype = fz_xml_att(annot->element, "Subtype");
    if (stroke && subtype && !strcmp(subtype, "Tablet"))
        alpha = 0; // handwriting is filled between its edges
    return ofd_set_color(ctx, object, stroke, { true, { rgb[0], rgb[1], rgb[2], alpha } });
}

int ofd_annot_set_path(fz_context *ctx, ofd_annot *annot, int id, const char *data, fz_matrix toPage)
{
    ofd_xml *object = ofd_annot_find_object(annot, id, "PathObject");
    if (!object)
        return OFD_ERROR_NO_NODE;
    const fz_rect outer = ofd_boundary_of(ofd_annot_appearance(annot)), inner = ofd_boundary_of(object);
    // Undoes what drawing does: first the corners of both boxes are taken off, then the CTM is
    // inverted. With the Appearance at 10 20, the object at 5 0 and no CTM, the page point 40 50
    // is written as 25 30. The boxes must therefore be set before the path.
    fz_matrix matrix = fz_concat(toPage, fz_translate(-outer.x0 - inner.x0, -outer.y0 - inner.y0));
    matrix = fz_concat(matrix, fz_invert_matrix(ofd_parse_ctm(fz_xml_att(object, "CTM"))));
    char *text = path_transform(ctx, data, &matrix, 0, 0, 1, true);
    const int failed = kw_xml_set_text(ctx, ofd_ensure_element(ctx, object, "AbbreviatedData"), text);
    fz_free(ctx, text);
    if (ofd_xml *clips = fz_xml_find_down(object, "Clips")) // made for the old outline
        kw_xml_remove(ctx, clips);
    return failed ? int(OFD_ERROR_TRY_LATER) : 0;
}

int ofd_annot_set_image(fz_context *ctx, ofd_annot *annot, fz_buffer *picture, float width, float height)
{
    ofd_xml *object = ofd_annot_find_object(annot, 0, "ImageObject");
    if (!ofd_annot_appearance(annot))
        return OFD_ERROR_NO_NODE;
    if (!object) // the kind shows a composite unit at first
        object = newObject(ctx, annot->page->doc, ofd_annot_appearance(annot), "ImageObject");
    if (ofd_xml *unused = ofd_annot_find_object(annot, 0, "CompositeObject"))
        kw_xml_remove(ctx, unused);
    fz_rect box;
    const fz_matrix place = ofd_place_picture(ctx, annot->page, picture, width, height, &box);
    const int id = ofd_add_image_resource(ctx, annot->page->doc, picture);
    if (id < 0)
        return OFD_ERROR_RESOURCE;
    kw_xml_set_attribute(ctx, object, "ResourceID", std::to_string(id).c_str());
    ofd_put_matrix(ctx, object, place);
    ofd_put_boundary(ctx, object, box);
    return 0;
}

int ofd_annot_set_rotation(fz_context *ctx, ofd_annot *annot, int id, float degrees)
{
    ofd_xml *object = objectOf(annot, id), *appearance = ofd_annot_appearance(annot);
    if (!object)
        return OFD_ERROR_NO_NODE;
    // The angle is absolute: of the old matrix only the size is used, so 30 degrees given twice
    // are still 30. For a picture the size is the length of the two axes: "0 40 -30 0 30 0" gives
    // 40 by 30.
    const fz_matrix old = ofd_parse_ctm(fz_xml_att(object, "CTM"));
    const bool picture = fz_xml_is_tag(object, "ImageObject"); // drawn in a unit square
    const fz_point size = picture ? fz_make_point(std::hypot(old.a, old.b), std::hypot(old.c, old.d))
                                  : unturnedSize(ofd_boundary_of(object), old);
    fz_matrix turn = fz_concat(picture ? fz_scale(size.x, size.y) : fz_identity, fz_rotate(degrees));
    turn = fz_concat(turn, ofd_annot_upright(annot, object));
    fz_rect box;
    ofd_put_matrix(ctx, object, toCorner(turn, picture ? 1 : size.x, picture ? 1 : size.y, &box));
    // About the centre of what was there.
    const fz_rect outer = ofd_boundary_of(appearance);
    // The new box starts at 0 0, so x1 and y1 are its size. An old place from 10 to 50 and a new
    // width of 20 give a start of (60 - 20) / 2 = 20, and the centre stays at 30.
    const float dx = (outer.x0 + outer.x1 - box.x1) / 2, dy = (outer.y0 + outer.y1 - box.y1) / 2;
    ofd_put_boundary(ctx, object, box);
    if (!id)
        ofd_put_boundary(ctx, appearance, fz_translate_rect(box, dx, dy));
    return 0;
}

int ofd_annot_set_remark(fz_context *ctx, ofd_annot *annot, const char *remark)
{
    return ofd_set_child_text(ctx, annot->element, "Remark", remark) ? 0 : int(OFD_ERROR_GENERIC);
}

int ofd_annot_set_parameter(fz_context *ctx, ofd_annot *annot, const char *name, const char *value)
{
    // A parameter that already has this name gets the new value, so setting it twice adds no
    // second one.
    ofd_xml *list = ofd_ensure_element(ctx, annot->element, "Parameters");
    ofd_xml *node = kw_xml_find_child_by_attribute(list, "Name", name);
    if (!node)
        node = kw_xml_append_child(ctx, list, "Parameter", kw_xml_new_attribute(ctx, "Name", name));
    return node && !kw_xml_set_text(ctx, node, value) ? 0 : int(OFD_ERROR_GENERIC);
}

int ofd_annot_set_text(fz_context *ctx, ofd_annot *annot, int id, const char *text, float size)
{
    ofd_xml *object = ofd_annot_find_object(annot, id, "TextObject");
    if (!object)
        return OFD_ERROR_ARGUMENT;
    const float before = ofd_float_attribute(object, "Size", 8);
    size = size > 0 ? size : before;
    ofd_xml *code = ofd_ensure_element(ctx, object, "TextCode");
    // The top of the letters stays in place, taken as 0.86 of the size above the baseline. Going
    // from size 10 to 20, a Y of 8.6 becomes 17.2. A null text keeps the words, and a size of 0 or
    // less keeps the size.
    const float baseline = ofd_float_attribute(code, "Y", 0.86f * before) + 0.86f * (size - before);
    if (text)
        kw_xml_set_text(ctx, code, text);
    if (!fz_xml_att(code, "X"))
        kw_xml_set_attribute(ctx, code, "X", "0");
    kw_xml_set_attribute(ctx, code, "Y", ofd_numbers_text({ baseline }).c_str());
    kw_xml_set_attribute(ctx, object, "Size", ofd_numbers_text({ size }).c_str());
    const ofd_res font = ofd_find_res(
        ctx, annot->page->doc, annot->page, "Fonts", fz_xml_att(object, "Font"));
    // Read back from the element, so that the distances are also worked out anew when only the
    // size changes. The widths are for size 1: one of 0.5 becomes 6 at size 12.
    const char *family = fz_xml_att(font.element, "FontName"), *written = kw_xml_get_text(code);
    std::string advances;
    for (float width :
        kw_text_advances(ctx, family ? family : "", written ? written : "", &annot->page->doc->typed_face))
        advances += (advances.empty() ? "" : " ") + ofd_numbers_text({ width * size });
    // Letters that change their shape beside others do not fit distances counted letter by letter,
    // and those of an earlier text must not stay either.
    if (written && kw_changes_shape(written))
        kw_xml_remove_attribute(ctx, code, "DeltaX");
    else if (!advances.empty())
        kw_xml_set_attribute(ctx, code, "DeltaX", advances.c_str());
    return 0;
}

int ofd_annot_set_text_position(
    fz_context *ctx, ofd_annot *annot, int id, fz_point place, const fz_point *end)
{
    ofd_xml *object = ofd_annot_find_object(annot, id, "TextObject");
    if (!object)
        return OFD_ERROR_ARGUMENT;
    ofd_xml *code = ofd_ensure_element(ctx, object, "TextCode");
    const fz_rect outer = ofd_boundary_of(ofd_annot_appearance(annot)), inner = ofd_boundary_of(object);
    const fz_matrix toObject = fz_concat(fz_translate(-outer.x0 - inner.x0, -outer.y0 - inner.y0),
        fz_invert_matrix(ofd_parse_ctm(fz_xml_att(object, "CTM"))));
    // With an end given, the text is pushed right until it stops there, but never starts left of
    // the place. From 10 to 100, a text 60 wide starts at 40, and one 120 wide at 10. The width is
    // that of the present text, so words and size have to be set before.
    place = fz_transform_point(place, toObject);
    if (end)
        place.x = std::max(place.x,
            fz_transform_point(*end, toObject).x
                - ofd_text_width(ctx, annot->page->doc, annot->page, object));
    // The place is the top of the line, while Y in TextCode is the baseline, hence one Size
    // further down.
    const float baseline = place.y + ofd_float_attribute(object, "Size", 0);
    kw_xml_set_attribute(ctx, code, "X", ofd_numbers_text({ place.x }).c_str());
    kw_xml_set_attribute(ctx, code, "Y", ofd_numbers_text({ baseline }).c_str());
    return 0;
}

int ofd_annot_set_link(
    fz_context *ctx, ofd_annot *annot, int id, int action, const char *event, const char *value)
{
    const bool link = ofd_annot_get_kind(annot) == KWPW_ANNOT_LINK;
    // Without an ID, a link annotation carries the action on its main object and any other kind on
    // its picture, failing if it has none.
    ofd_xml *object = id || link ? objectOf(annot, id) : ofd_annot_find_object(annot, 0, "ImageObject");
    if (!object)
        return OFD_ERROR_NO_NODE;
    // Actions that are there already stay, so a second call adds another one beside them.
    ofd_xml *node = kw_xml_append_child(ctx, ofd_ensure_element(ctx, object, "Actions"), "Action", nullptr);
    if (event)
        kw_xml_set_attribute(ctx, node, "Event", event);
    // The meaning of the value depends on the action: the ID of a page, the ID of an attachment,
    // an address, or the ID of a sound or film among the resources.
    if (action == KWPW_ACTION_GOTO) {
        ofd_xml *jump = kw_xml_append_child(ctx, node, "Goto", nullptr);
        kw_xml_append_child(
            ctx, jump, "Dest", kw_xml_new_attribute_list(ctx, 2, "PageID", value, "Type", "XYZ"));
    } else if (action == KWPW_ACTION_GOTOA) {
        kw_xml_append_child(
            ctx, node, "GotoA", kw_xml_new_attribute_list(ctx, 2, "AttachID", value, "NewWindow", "true"));
    } else if (action == KWPW_ACTION_URI) {
        kw_xml_append_child(ctx, node, "URI", kw_xml_new_attribute(ctx, "URI", value));
    } else if (action == KWPW_ACTION_SOUND || action == KWPW_ACTION_MOVIE) {
        const char *name = action == KWPW_ACTION_SOUND ? "Sound" : "Movie";
        kw_xml_append_child(ctx, node, name, kw_xml_new_attribute(ctx, "ResourceID", value));
    }
    annot->looks.clear(); // the same number may mean another page by now
    return 0;
}
