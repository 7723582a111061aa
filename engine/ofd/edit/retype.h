// Text objects whose text is typed anew: what they look like stays.
#ifndef ENGINE_OFD_EDIT_RETYPE_H
#define ENGINE_OFD_EDIT_RETYPE_H

#include "engine/ofd/edit/objects.h"

// origins: of each character in millimetres of the page, unturned; the object's CTM stays. Glyphs that the
// document has to name, since the font doesn't tell which character they show, are named again.
int ofd_object_retype(fz_context *ctx, kwpw_object *object, const char *text, const fz_point *origins);
// A text, as UTF-8 in a new buffer, with blanks for all that the object's own font file has. Null: it has
// everything.
fz_buffer *ofd_object_lacks(fz_context *ctx, kwpw_object *object, const char *text);
// The font file that the object is drawn with, under a name of the caller's; null when the document brings
// none.
fz_buffer *ofd_object_font_file(fz_context *ctx, kwpw_object *object, const char *name);

#endif
