// A picture file as a document: each of its pictures is a page as large as it is on paper.
#ifndef ENGINE_FITZ_PICTURE_PAGES_H
#define ENGINE_FITZ_PICTURE_PAGES_H

#include "engine/fitz/mupdf.h"

// A picture as it is to be seen: upright, and with pixels as wide as they are high.
struct kw_picture_look {
    int pixels_across, pixels_down;
    float width, height; // on paper, in points: as its file says, else 96 pixels are an inch
    fz_matrix turn;      // from the unit square as its rows are stored
};

// Raises where MuPDF knows no such picture.
fz_document *kw_open_picture(fz_context *ctx, fz_stream *stream);
bool kw_is_picture(const fz_document *doc); // whether that has opened it

// Numbers count from 0. What it looks like stands in its head, where anything may.
kw_picture_look kw_look_at_picture(fz_context *ctx, fz_document *doc, int number);
fz_image *kw_load_picture(fz_context *ctx, fz_document *doc, int number);
// Of the file's first picture; raises when its pixels cannot be read.
fz_matrix kw_turn_of_picture(fz_context *ctx, fz_buffer *file);

#endif
