// Making, changing and deleting the annotations of a page. Lengths are millimetres of the page, unturned. An
// object of the appearance is named by its ID; 0 means the one that the annotation is about. Answers are 0 or
// an error code; after a change, ofd_annot_changed.
#ifndef ENGINE_OFD_EDIT_ANNOT_EDIT_H
#define ENGINE_OFD_EDIT_ANNOT_EDIT_H

#include "engine/ofd/read/annots.h"

// New, at the end of the page's list; null for a kind that cannot be made.
ofd_annot *ofd_create_annot(fz_context *ctx, ofd_page *page, int kind);
// The same from an element of another package, which it takes over; its texts name their fonts.
ofd_annot *ofd_import_annot(fz_context *ctx, ofd_page *page, ofd_xml *element);
// The ID of a font resource for its texts. Where a seal covers the resources, one that is there has to do.
int ofd_annot_font(fz_context *ctx, ofd_document *doc, const char *family);
int ofd_delete_annot(fz_context *ctx, ofd_annot *annot);
// The page is drawn anew, and its annotations are saved.
int ofd_annot_changed(fz_context *ctx, ofd_annot *annot);

// A "PathObject", "TextObject" or "CompositeObject"; other names add nothing.
int ofd_annot_append_object(fz_context *ctx, ofd_annot *annot, const char *name, int *id);
// What is seen of the annotation fills the rectangle afterwards; an object's box is set as it is.
int ofd_annot_set_rect(fz_context *ctx, ofd_annot *annot, int id, fz_rect rect);
// Its texts go, to be written anew; all else stays where it is. Its box has room for the rectangle.
int ofd_annot_clear_text(fz_context *ctx, ofd_annot *annot, fz_rect room);
// The data's points are taken to the page by the matrix.
int ofd_annot_set_path(fz_context *ctx, ofd_annot *annot, int id, const char *data, fz_matrix toPage);
int ofd_annot_set_image(fz_context *ctx, ofd_annot *annot, fz_buffer *picture, float width, float height);
// An alpha below 0 stays as it was.
int ofd_annot_set_color(
    fz_context *ctx, ofd_annot *annot, int id, bool stroke, const float rgb[3], float alpha);
int ofd_annot_set_rotation(fz_context *ctx, ofd_annot *annot, int id, float degrees);
int ofd_annot_set_remark(fz_context *ctx, ofd_annot *annot, const char *remark);
int ofd_annot_set_parameter(fz_context *ctx, ofd_annot *annot, const char *name, const char *value);
// The text, and its characters' places at this size; a null text keeps it.
int ofd_annot_set_text(fz_context *ctx, ofd_annot *annot, int id, const char *text, float size);
// The text's upper left corner.
// `end`: on the same line, where the text ends if there is room for it; null: it begins at the place.
int ofd_annot_set_text_position(
    fz_context *ctx, ofd_annot *annot, int id, fz_point place, const fz_point *end);
// action is an kwpw_action_kind: Goto a page ID, GotoA an attachment ID, URI, Sound or Movie a resource ID;
// else none.
int ofd_annot_set_link(
    fz_context *ctx, ofd_annot *annot, int id, int action, const char *event, const char *value);

#endif
