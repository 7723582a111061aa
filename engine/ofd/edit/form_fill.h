// Fills forms in: values go from form data into the fields, and the fields are drawn on their pages.
#ifndef ENGINE_OFD_EDIT_FORM_FILL_H
#define ENGINE_OFD_EDIT_FORM_FILL_H

#include "engine/ofd/package.h"

// The text of form data, as ofd_form_data_text answers it; it becomes the package's own. Fields that it does
// not name keep their values. 0 or an error code, after which the document is as before.
int ofd_fill_forms(fz_context *ctx, ofd_document *doc, const char *xml);
// Draws the fields of all forms anew with the values they have. 0 or an error code.
int ofd_draw_forms(fz_context *ctx, ofd_document *doc);

#endif
