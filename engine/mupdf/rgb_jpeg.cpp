// Some programs store red, green and blue in a JPEG file as they are, and say so by the names of the
// components alone. MuPDF takes them for brightness and colour: photos become magenta. Can go once it looks
// at the names.
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/stored_jpx.h"

#include <cstdio>
#include <jpeglib.h>

KW_REDIRECT(jpeg_read_header);

int __wrap_jpeg_read_header(j_decompress_ptr jpeg, boolean needsPicture)
{
    const int result = __real_jpeg_read_header(jpeg, needsPicture);
    kw_guessed_colours = result == JPEG_HEADER_OK && jpeg->jpeg_color_space == JCS_RGB
        && !jpeg->saw_Adobe_marker;
    if (kw_guessed_colours) {
        jpeg->saw_Adobe_marker = TRUE; // the one mark that MuPDF believes
        jpeg->Adobe_transform = 0;
    }
    return result;
}
