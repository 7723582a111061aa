// XML written straight into a buffer. A page may hold a hundred thousand objects: a tree of them would take
// longer to build than the page to read.
#ifndef ENGINE_OFD_WRITE_XML_TEXT_H
#define ENGINE_OFD_WRITE_XML_TEXT_H

#include "engine/fitz/mupdf.h"

#include <initializer_list>

// A blank behind each number; no more decimals than it needs, 3 at the most unless told otherwise. What is no
// number becomes 0.
void ofd_put_number(fz_context *ctx, fz_buffer *out, double number, int decimals = 3);
void ofd_put_numbers(fz_context *ctx, fz_buffer *out, std::initializer_list<float> numbers, int decimals = 3);
// The same without the last blank, as the value of an attribute: ' Boundary="0 0 210 297"'.
void ofd_put_attribute(fz_context *ctx, fz_buffer *out, const char *name,
    std::initializer_list<float> numbers, int decimals = 3);
void ofd_put_attribute(fz_context *ctx, fz_buffer *out, const char *name, int number);
void ofd_put_rectangle(fz_context *ctx, fz_buffer *out, fz_rect rect); // as a path

// What XML cannot hold becomes U+FFFD.
int ofd_xml_character(int character);
void ofd_put_character(fz_context *ctx, fz_buffer *out, int character);
void ofd_put_escaped(fz_context *ctx, fz_buffer *out, const char *text);

#endif
