// The colour profiles that JPEG, PNG and TIFF files bring along.
#ifndef ENGINE_FITZ_PICTURE_PROFILE_H
#define ENGINE_FITZ_PICTURE_PROFILE_H

#include "engine/fitz/mupdf.h"
#include "engine/fitz/tiff_file.h"

// Null or empty: the file has none.
fz_buffer *kw_new_profile_of_picture(fz_context *ctx, const unsigned char *file, size_t length);
fz_buffer *kw_new_profile_of_tiff(fz_context *ctx, TIFF *picture);

// Whether who reads the file finds the profile of that space in it, which is no device's.
bool kw_brings_profile(fz_context *ctx, const fz_buffer *file, const fz_colorspace *space);

// Whether a file that begins so may have one, or be a picture that moves.
bool kw_may_bring_profile(fz_context *ctx, const fz_buffer *head);
// Whether it shows something else later, or is meant to be drawn much darker than its numbers say: browsers
// and who uses them do both (PNG, third edition, 4.9 and 11.3.2.2), printers and others neither.
bool kw_picture_moves(fz_context *ctx, const fz_buffer *file);

// Whether the file's profile hides words, or alone shows them (engine/mupdf/picture_profile.cpp). Never
// raises.
bool kw_profile_hides_words(fz_context *ctx, fz_buffer *file);

#endif
