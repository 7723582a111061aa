// Colours that are more than a share of red, green and blue light. Debian builds MuPDF without colour
// management: it leaves out profiles and takes inks for filters. Can go once it is built with it.
#ifndef ENGINE_MUPDF_COLOR_PROFILE_H
#define ENGINE_MUPDF_COLOR_PROFILE_H

#include "engine/fitz/mupdf.h"

#include <cstddef>

// Null when the profile cannot be used. One that changes nothing that could be seen gives a device's space.
fz_colorspace *kw_new_profile_space(fz_context *ctx, const unsigned char *icc, size_t length, int components);

// That of the profile which a JPEG or PNG file brings along; null as above.
fz_colorspace *kw_new_space_of_picture(
    fz_context *ctx, const unsigned char *file, size_t length, int components);

// The profile's bytes; null for other spaces.
fz_buffer *kw_profile_of(const fz_colorspace *space);

// Calibrated colours: light of each component is its value to the power of gamma, and the matrix has the XYZ
// of each. Null as above.
fz_colorspace *kw_new_calibrated_space(
    fz_context *ctx, int components, const double white[3], const double gamma[3], const double matrix[9]);

// What drops a space with a profile; the store finds spaces by it.
void kw_drop_profile_space(fz_context *ctx, fz_storable *space);

// What shows these bytes of pixels in red, green and blue; null for spaces that need none of this.
using kw_show_pixels = void (*)(
    const fz_colorspace *space, const unsigned char *from, unsigned char *rgb, size_t count);
kw_show_pixels kw_pixels_shown_by(const fz_colorspace *space);

// Whether some colours are nearly the paper's only by this profile, or only without it: many programs pass
// profiles over, and read other words there.
bool kw_hides_colors(const fz_colorspace *space);

// Ink that never leaves anything, on no paper and no screen.
bool kw_is_no_ink(fz_context *ctx, fz_colorspace *space);
// Has a new processor that draws leave it out.
void kw_leave_out_no_ink(pdf_processor *processor);

#endif
