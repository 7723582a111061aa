// The annotations of a loaded page: reading and hit test.
#ifndef ENGINE_OFD_READ_ANNOTS_H
#define ENGINE_OFD_READ_ANNOTS_H

#include "engine/ofd/package.h"

struct kw_pdf_common_looks; // pdf/annots.h

// One Annot element of the page's annotation file.
struct ofd_annot {
    ofd_page *page = nullptr; // not kept: it owns the annotation
    size_t place = 0;         // in the page's list when last looked for
    int id = 0;
    bool visible = true, print = true, read_only = true; // as the element says
    bool hidden = false;                                 // for the time being; never saved
    ofd_xml *element = nullptr; // belongs to the annotation file, which the page holds
    fz_image *seal = nullptr;   // what an ImageObject with SealAnnot shows; owned
    // On the sheet of a PDF page (pdf/annots.h): what the document has of it, and as what that was drawn.
    pdf_annot *twin = nullptr;
    pdf_obj *link = nullptr; // of a link, instead
    std::string looks;
    fz_rect stands = { 1, 1, 0, 0 }; // where that has it, in millimetres; at first nowhere
    kw_pdf_common_looks *common = nullptr; // while the same one comes onto many pages
};

ofd_annot *ofd_load_annot(fz_context *ctx, ofd_page *page, ofd_xml *element);
void ofd_drop_annot(fz_context *ctx, ofd_annot *annot);
// The annotation file's entry; the caller drops it. After a change: ofd_set_entry_state(entry,
// ENTRY_CHANGED).
ofd_entry *ofd_annot_read_entry(fz_context *ctx, ofd_annot *annot);

int ofd_annot_get_kind(const ofd_annot *annot);
bool ofd_annot_is_mask(const ofd_annot *annot);     // for the screen, or for paper alone
bool ofd_annot_is_revision(const ofd_annot *annot); // a mark for a change of the text
// What a kind is written as; false for a kind that cannot be made.
bool ofd_annot_type_of_kind(int kind, const char **type, const char **subtype);

ofd_xml *ofd_annot_appearance(const ofd_annot *annot); // null without one

// The Boundary of the appearance in the page's millimetres; with children, what its objects cover of it.
// Empty when nothing says.
fz_rect ofd_annot_get_boundary(const ofd_annot *annot, bool children);
// The same, cut off at the page's edges; and that in device units of the page as shown.
fz_rect ofd_annot_get_place(const ofd_annot *annot);
fz_rect ofd_annot_get_rect(const ofd_annot *annot);

// What is drawn of it: its Boundary, or as far as its objects reach.
fz_rect ofd_annot_drawn_area(const ofd_annot *annot);

// Adds the places that masks cover on the screen, or on paper, in millimetres of the page as shown. What lies
// there can be neither found nor copied.
void ofd_add_masks(const ofd_page *page, std::vector<fz_rect> *places, bool paper = false);
// Whether any page has such a mask. Reads no pages for it.
int ofd_has_screen_masks(fz_context *ctx, ofd_document *doc);

// Points are in device units of the page as shown.
ofd_annot *ofd_page_annot_at_point(fz_context *ctx, ofd_page *page, float x, float y);
bool ofd_annot_contains_point(fz_context *ctx, ofd_annot *annot, float x, float y);

// Place in the page's list, -1 when it is not there.
int ofd_annot_index(ofd_annot *annot);

int64_t ofd_annot_get_changed(const ofd_annot *annot); // seconds since 1970; 0: nothing says
// Texts belong to the element; null when missing.
const char *ofd_annot_get_parameter(const ofd_annot *annot, const char *name);
int ofd_annot_get_blend_mode(const ofd_annot *annot); // 0 normal, 1 multiply, -1 not set
// The objects of the appearance, those of blocks included: the first, then the one after the given one.
ofd_xml *ofd_annot_next_object(const ofd_annot *annot, ofd_xml *object);
// An object of the appearance: that with the ID, or the first of the tag; id 0 and a null tag mean any.
ofd_xml *ofd_annot_find_object(const ofd_annot *annot, int id, const char *tag);
// How an object lies that is not turned: texts and pictures are upright on the page as shown.
fz_matrix ofd_annot_upright(const ofd_annot *annot, ofd_xml *object);
fz_matrix ofd_upright_on(const ofd_page *page); // the same for any of them: a turn, whatever the page's unit
// A new text: what its text objects say, line by line as it is read. Null without any.
char *ofd_annot_get_lines(fz_context *ctx, const ofd_annot *annot);
// A new text: the outline of a path object in device units of the unturned page. Null without one.
char *ofd_annot_get_path(fz_context *ctx, const ofd_annot *annot, int object_id);

// A detached copy of the page's annotations without watermarks, which means the same outside the package:
// text names its font. The caller drops the tree. Raises when the page has no annotation file.
ofd_xml *ofd_page_export_annots(fz_context *ctx, ofd_page *page);
ofd_xml *ofd_export_annot(fz_context *ctx, const ofd_annot *annot); // the same of one

#endif
