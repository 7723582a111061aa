// Boxes of pages and documents, and the step between millimetres and device units.
#ifndef ENGINE_OFD_READ_GEOMETRY_H
#define ENGINE_OFD_READ_GEOMETRY_H

#include "engine/ofd/package.h"

inline float ofd_mm_to_px(const ofd_document *doc, float mm) { return mm * doc->dpi / 25.4f; }
inline float ofd_px_to_mm(const ofd_document *doc, float px) { return px * 25.4f / doc->dpi; }
fz_rect ofd_rect_mm_to_px(const ofd_document *doc, fz_rect rect);

bool ofd_box_is_empty(const ofd_box &box);

// Up to count numbers, between blanks or commas; answers how many there were. No number is infinite or NaN.
int ofd_parse_numbers(const char *text, float *numbers, int count);
// "x y w h"; what is missing is 0 0 1 1. Without text an empty box.
ofd_box ofd_parse_box(const char *text);
fz_rect ofd_boundary_of(ofd_xml *element);    // of the object, or whatever has one
std::string ofd_box_text(const ofd_box &box); // the same written, to a tenth of a micrometre
extern const char *const ofd_box_names[4];    // the elements, by ofd_box_kind
// The boxes that an Area or PageArea element names, by ofd_box_kind.
void ofd_read_boxes(ofd_xml *area, ofd_box boxes[4]);

// The box of a page (number from 1), or the document's default box when number is 0 or less, in millimetres.
// An empty box takes the document's default, then the PhysicalBox; the document's takes the first page's.
// 0, or OFD_ERROR_ARGUMENT for an unknown kind.
int ofd_get_page_box(fz_context *ctx, ofd_document *doc, int kind, int number, ofd_box *out);
float ofd_get_page_rotation(fz_context *ctx, ofd_document *doc, int number);
int ofd_quarter_turns(fz_context *ctx, ofd_document *doc, int number); // the same in quarters, 0 to 3
// Turns a rectangle (mm) of the page to the page as it is shown; 2 when there is no such page.
int ofd_transform_page_rect(fz_context *ctx, ofd_document *doc, int number, fz_rect *rect);

// Size in device units of a width by height rectangle after scaling and turning it.
void ofd_rotated_extent(float width, float height, float scale, float degrees, float *dx, float *dy);
// 1 when a page has a watermark annotation.
int ofd_has_watermark(fz_context *ctx, ofd_document *doc);

#endif
