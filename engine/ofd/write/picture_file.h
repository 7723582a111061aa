// Pictures of other documents as files that a package can hold.
#ifndef ENGINE_OFD_WRITE_PICTURE_FILE_H
#define ENGINE_OFD_WRITE_PICTURE_FILE_H

#include "engine/fitz/mupdf.h"

// The picture as it is stored where that is a file of its own, such as a scan's JPEG; else as the smallest
// PNG without loss. Others that were packed with loss, but in a form that readers do not show, become JPEG;
// `lossy_pixels` says that pictures without stored bytes are such. A mask is left out. `suffix` gets "jpeg",
// "png" and so on. Raises.
fz_buffer *ofd_new_picture_file(fz_context *ctx, fz_image *image, bool lossy_pixels, const char **suffix);
// Its two steps for pictures that do not keep their bytes: the pixels as gray or RGB, and the file, which may
// hold other pixels that come of this picture.
fz_pixmap *ofd_new_picture_pixels(fz_context *ctx, fz_image *image);
fz_buffer *ofd_pack_picture(
    fz_context *ctx, fz_image *image, const fz_pixmap *pixels, bool lossy_pixels, const char **suffix);
// The picture with one colour where it is not seen; `part` is that of kw_seen_part. A new reference.
fz_image *ofd_new_seen_picture(fz_context *ctx, fz_image *image, fz_rect part);
// Whether it would keep its bytes.
bool ofd_keeps_picture_bytes(fz_context *ctx, fz_image *image);
// The shape of a stencil in one colour (red, green, blue from 0 to 255), transparent elsewhere.
fz_buffer *ofd_new_stencil_file(fz_context *ctx, fz_image *stencil, const unsigned char color[3]);
// A file of a package without what a camera has written into it: takes the bytes over, and answers them where
// there is nothing, or nobody can tell. Never raises.
fz_buffer *ofd_without_camera_words(fz_context *ctx, fz_buffer *file);
// Gray, RGB or either with alpha.
fz_buffer *ofd_new_png(fz_context *ctx, const fz_pixmap *pixels);
// In black and white, of rows of bits; those that are set are white.
fz_buffer *ofd_new_png_of_bits(fz_context *ctx, const unsigned char *bits, int width, int height);
fz_buffer *ofd_new_jpeg(fz_context *ctx, const fz_pixmap *pixels); // without alpha

#endif
