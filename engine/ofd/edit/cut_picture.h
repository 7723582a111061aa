// What is left of a picture that was cropped: its hidden pixels could still be taken out of the file.
#ifndef ENGINE_OFD_EDIT_CUT_PICTURE_H
#define ENGINE_OFD_EDIT_CUT_PICTURE_H

#include "engine/fitz/mupdf.h"

// A file with the part of the picture that lies in `seen` once the matrix has placed its unit square. Pixels
// of a turned picture that lie outside are blank. `to_whole` gets the way from the part's unit square to that
// of the whole picture. Null when all of it is seen. A photo's pixels stand upright afterwards, since the
// note that says how they are turned gets lost. Raises.
fz_buffer *ofd_new_cut_picture(
    fz_context *ctx, fz_image *image, fz_matrix matrix, fz_rect seen, fz_matrix *to_whole);
// Clockwise, in degrees: how a photo is turned to stand as its camera was held.
int ofd_upright_turn(fz_context *ctx, fz_image *image);

#endif
