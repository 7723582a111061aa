// Fills forms in: values go from form data into the fields, and the fields are drawn on their pages.
#ifndef ENGINE_OFD_EDIT_FORM_FILL_H
#define ENGINE_OFD_EDIT_FORM_FILL_H

#include "engine/ofd/package.h"

// The text of form data, as ofd_form_data_text answers it; it becomes the package's own. Fields that it does
// not name keep their values. 0 or an error code, after which the document is as before.
int ofd_fill_forms(fz_context *ctx, ofd_document *doc, const char *xml);
// Where the field (TextBox or CheckBox) lies on its page, without the margin that some have.
ofd_box ofd_field_box(ofd_xml *field);
// Of a box or button; what it shows then, as an object for that layer.
bool ofd_field_is_on(ofd_xml *field);
void ofd_add_mark(fz_context *ctx, ofd_xml *layer, ofd_xml *field);
// Draws the fields of all forms anew with the values they have. 0 or an error code.
int ofd_draw_forms(fz_context *ctx, ofd_document *doc);

#endif
