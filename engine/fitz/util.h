// Small routines that reading and writing packages share.
#ifndef ENGINE_FITZ_UTIL_H
#define ENGINE_FITZ_UTIL_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <string_view>
#include <vector>

// As snprintf for formats that hold only plain text and "%f": each number gets as many decimals (up to 6) as
// it needs. Answers the length of the whole text, or -1.
int kw_snprintf_float(fz_context *ctx, char *buffer, size_t size, const char *format, ...);
// One number the same way, appended to a text.
void ofd_append_number(std::string *text, double number);
std::string ofd_numbers_text(std::initializer_list<float> numbers); // "1 2.5", as attributes have them

// New bytes; null without memory. Null data has no length.
fz_buffer *ofd_new_bytes(fz_context *ctx, const void *data, size_t length);
inline fz_buffer *ofd_new_bytes(fz_context *ctx, const std::string &bytes)
{
    return ofd_new_bytes(ctx, bytes.data(), bytes.size());
}

// The whole pixels of a picture of that area. Raises when it has none, or more than anybody can look at.
fz_irect kw_picture_box(fz_context *ctx, fz_rect area);
fz_image *kw_gray_image(fz_context *ctx, fz_image *image); // new
bool kw_is_opaque(const fz_pixmap *pixmap);                // whether or not it has an alpha channel

// Plain C++: these never raise.
std::string kw_ascii_lower(std::string text);
bool kw_is_utf8(const char *text, size_t length);
// False when the encoding is unknown or the bytes do not fit it.
bool kw_to_utf8(const char *encoding, const char *text, size_t length, std::string *result);
std::string kw_utf8_or_gbk(std::string text); // many programs still write the latter; answers UTF-8

// The pieces between such marks.
std::vector<std::string_view> kw_split(std::string_view text, char mark);

#endif
