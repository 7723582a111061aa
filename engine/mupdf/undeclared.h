// Functions that the library has, but no header of it. Each can go once a header has it.
#ifndef ENGINE_MUPDF_UNDECLARED_H
#define ENGINE_MUPDF_UNDECLARED_H

#include "engine/fitz/mupdf.h"

extern "C" {
fz_pixmap *fz_scale_pixmap(
    fz_context *ctx, fz_pixmap *src, float x, float y, float w, float h, const fz_irect *clip);
void fz_load_jpeg_info(fz_context *ctx, const unsigned char *data, size_t size, int *w, int *h, int *xres,
    int *yres, fz_colorspace **colorspace, uint8_t *orientation);

// What turns one colour into another. ss is the space that the numbers are in.
struct kw_color_converter;
using kw_convert_color = void(fz_context *ctx, kw_color_converter *converter, const float *from, float *to);
struct kw_color_converter {
    kw_convert_color *convert, *convert_via;
    fz_colorspace *ds, *ss, *ss_via;
    void *opaque;
};
kw_convert_color *fz_lookup_fast_color_converter(fz_context *ctx, fz_colorspace *from, fz_colorspace *to);
void fz_convert_fast_pixmap_samples(fz_context *ctx, const fz_pixmap *from, fz_pixmap *to, int copy_spots);

struct kw_extract;
struct kw_extract_buffer;
struct kw_extract_zip;
struct kw_extract_letter {
    double x, y;
    unsigned code;
    double rest[5];
};
struct kw_extract_span {
    char before[0x68];
    kw_extract_letter *letters;
    int count;
};
kw_extract_letter *extract_span_char_last(kw_extract_span *span);
int extract_process(kw_extract *pages, int spacing, int rotation, int images);
int extract_write(kw_extract *pages, kw_extract_buffer *buffer);
void extract_end(kw_extract **pages);
int extract_zip_write_file(kw_extract_zip *zip, const void *data, size_t size, const char *name);

struct kw_html_font_set;
void fz_add_html_font_face(fz_context *ctx, kw_html_font_set *set, const char *family, int is_bold,
    int is_italic, int is_small_caps, const char *src, fz_font *font);
}

#endif
