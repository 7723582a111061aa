// Reading and writing what one object of a page looks like. Lengths are millimetres of the page, unturned.
// Setters answer 0 or an error code, OFD_ERROR_ARGUMENT for an object of another kind.
#ifndef ENGINE_OFD_EDIT_OBJECT_ATTRS_H
#define ENGINE_OFD_EDIT_OBJECT_ATTRS_H

#include "engine/ofd/edit/objects.h"

void ofd_put_boundary(fz_context *ctx, ofd_xml *element, fz_rect box);
void ofd_put_matrix(fz_context *ctx, ofd_xml *element, fz_matrix matrix);
// Clips lie in the object's own space, or in that of its boundary.
bool ofd_has_fixed_clips(ofd_xml *clips);
void ofd_move_clips(fz_context *ctx, ofd_xml *clips, fz_matrix by);
// All that lies in the space of the boundary: it goes along when the object's matrix changes.
void ofd_move_fixed(fz_context *ctx, ofd_xml *object, fz_matrix by);
// From the object's own space to millimetres from the corner of its boundary.
fz_matrix ofd_object_matrix(const kwpw_object *object);
// The path of a new clip, in millimetres from the corner of the object's boundary.
ofd_xml *ofd_new_clip_path(fz_context *ctx, ofd_xml *object);
// The content is scaled with the boundary, but for text, which keeps its size.
int ofd_object_set_boundary(fz_context *ctx, kwpw_object *object, fz_rect box);
int ofd_object_move(fz_context *ctx, kwpw_object *object, fz_point by);
// Turned clockwise about the centre of the boundary, which grows to hold it.
int ofd_object_rotate(fz_context *ctx, kwpw_object *object, float degrees);
float ofd_object_get_rotation(const kwpw_object *object);
int ofd_object_mirror(fz_context *ctx, kwpw_object *object, bool vertical);

// Colours are red, green, blue from 0 to 1 and alpha, which stays as it was when below 0.
struct ofd_object_color {
    bool used;
    float value[4];
};
int ofd_object_set_color(fz_context *ctx, kwpw_object *object, bool stroke, const ofd_object_color &color);
int ofd_set_color(fz_context *ctx, ofd_xml *object, bool stroke, const ofd_object_color &color);
ofd_object_color ofd_object_get_color(fz_context *ctx, const kwpw_object *object, bool stroke);
float ofd_object_get_line_width(fz_context *ctx, const kwpw_object *object);

// Any attribute, as text; null removes it.
int ofd_object_set_attribute(fz_context *ctx, kwpw_object *object, const char *name, const char *value);

int ofd_object_set_font(
    fz_context *ctx, kwpw_object *object, const char *family, const char *style, bool bold, bool italic);
// advances: millimetres from character to character, joined with blanks; null leaves them to the font.
int ofd_object_set_text(
    fz_context *ctx, kwpw_object *object, const char *text, const char *advances, fz_point baseline);
// The matrix by which an image object shows the picture upright and that large, whichever way its page and
// its rows are turned, from the corner 0, 0 of `box`. Raises when the picture cannot be read.
fz_matrix ofd_place_picture(
    fz_context *ctx, const ofd_page *page, fz_buffer *picture, float width, float height, fz_rect *box);
int ofd_object_set_image(fz_context *ctx, kwpw_object *object, fz_buffer *picture, float width, float height);
// What abbreviated data covers once the matrix has moved it.
fz_rect ofd_bound_path_data(fz_context *ctx, const char *data, fz_matrix matrix);
// Abbreviated data whose points the matrix takes to the page. The boundary stays when it holds the path.
int ofd_object_set_path(fz_context *ctx, kwpw_object *object, const char *data, fz_matrix toPage);
// A new clip area: its path, which the caller deletes. Of a picture, only
// what is left of it stays in the file, and its boundary shrinks to that.
kwpw_object *ofd_object_add_clip(fz_context *ctx, kwpw_object *object, const char *data, fz_matrix toPage);
// One step towards the foreground or the background; there, before or behind all others.
int ofd_object_change_layer(fz_context *ctx, kwpw_object *object, bool up);
int ofd_layer_place(ofd_xml *layer); // 0 background, 1 body, 2 foreground

#endif
