// Turns a page object about its centre.
#ifndef ENGINE_OFD_EDIT_ROTATE_H
#define ENGINE_OFD_EDIT_ROTATE_H

#include "engine/fitz/mupdf.h"

// boundary and ctm are the object's own, in millimetres; both are replaced.
void ofd_rotate_rect(fz_rect *boundary, fz_matrix *ctm, float degrees);

#endif
