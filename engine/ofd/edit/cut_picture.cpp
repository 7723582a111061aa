/*
 * Cuts the seen part out of a placed picture and packs it as a new picture file.
 * ofd_new_cut_picture takes the clip back through the inverse of the matrix into the unit square,
 * where pixelsOf finds the pixels to keep. The matrix left in `to_whole` then serves twice:
 * copyPixels reads the old pixels through it, and the caller gets it.
 */
#include "engine/ofd/edit/cut_picture.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/write/picture_file.h"

#include <algorithm>
#include <cstring>

namespace {

// In whole pixels, what holds that part of the unit square.
fz_irect pixelsOf(const fz_image *image, fz_rect part)
{
    // With 200 pixels across, a part from 0.25 to 0.5 becomes columns 50 to 100. Rounding goes
    // outward, so pixels that are only partly seen are kept.
    part = fz_transform_rect(
        fz_intersect_rect(part, fz_unit_rect), fz_scale(float(image->w), float(image->h)));
    return fz_intersect_irect(fz_round_rect(part), fz_make_irect(0, 0, image->w, image->h));
}

// Fills the part from the whole picture. `to_whole` and `matrix` are as in the header.
void copyPixels(const fz_pixmap *from, fz_pixmap *to, fz_matrix to_whole, fz_matrix matrix, fz_rect seen)
{
    const fz_matrix unit = fz_scale(1 / float(to->w), 1 / float(to->h));
    // Leads from a pixel of the part through both unit squares to a pixel of the whole; fz_concat
    // applies its left matrix first.
    const fz_matrix source = fz_concat(fz_concat(unit, to_whole), fz_scale(float(from->w), float(from->h)));
    const fz_matrix place = fz_concat(fz_concat(unit, to_whole), matrix);
    for (int y = 0; y < to->h; ++y) {
        unsigned char *pixel = to->samples + ptrdiff_t(y) * to->stride;
        for (int x = 0; x < to->w; ++x, pixel += to->n) {
            const fz_point centre = { float(x) + 0.5f, float(y) + 0.5f };
            if (!fz_is_point_inside_rect(fz_transform_point(centre, place), seen)) {
                memset(pixel, to->alpha ? 0 : 255, size_t(to->n));
                continue;
            }
            const fz_point there = fz_transform_point(centre, source);
            const int column = std::clamp(int(there.x), 0, from->w - 1),
                      row = std::clamp(int(there.y), 0, from->h - 1);
            memcpy(pixel, from->samples + ptrdiff_t(row) * from->stride + ptrdiff_t(column) * from->n,
                size_t(to->n));
        }
    }
}

} // namespace

int ofd_upright_turn(fz_context *ctx, fz_image *image)
{
    // 2 gives 270, 3 gives 180 and 4 gives 90; 1 and 0 give no turn.
    const int noted = fz_image_orientation(ctx, image); // from 1: quarters to the left
    return noted > 0 ? (noted - 1) % 4 * 270 % 360 : 0;
}

fz_buffer *ofd_new_cut_picture(
    fz_context *ctx, fz_image *image, fz_matrix matrix, fz_rect seen, fz_matrix *to_whole)
{
    fz_matrix back;
    if (fz_try_invert_matrix(&back, matrix))
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "the picture has no size");
    const fz_irect part = pixelsOf(image, fz_transform_rect(seen, back));
    const int width = part.x1 - part.x0, height = part.y1 - part.y0;
    if (width <= 0 || height <= 0)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "nothing is left of the picture");
    // A slanted picture goes on even when the box around the clip covers all of it, since its
    // corners may still be hidden. `to_whole` is not set here.
    if (width == image->w && height == image->h && fz_is_rectilinear(matrix))
        return nullptr;

    const int turn = ofd_upright_turn(ctx, image);
    // Turns the unit square about its middle; fz_rotate alone would turn it about its corner.
    const fz_matrix turned = fz_concat(
        fz_concat(fz_translate(-0.5f, -0.5f), fz_rotate(float(-turn))), fz_translate(0.5f, 0.5f));
    const float w = float(image->w), h = float(image->h);
    *to_whole = fz_concat(turned,
        fz_make_matrix(float(width) / w, 0, 0, float(height) / h, float(part.x0) / w, float(part.y0) / h));
    // The clip cuts through pixels at its edge, which stay.
    const float edge = fz_matrix_expansion(matrix) / std::min(w, h);

    fz_pixmap *whole = ofd_new_picture_pixels(ctx, image), *cut = nullptr;
    fz_buffer *file = nullptr;
    fz_var(cut);
    fz_var(file);
    fz_try(ctx)
    {
        // A quarter turn swaps the sides: 300 by 200 pixels become 200 by 300.
        const bool across = turn % 180 != 0;
        cut = fz_new_pixmap(
            ctx, whole->colorspace, across ? height : width, across ? width : height, nullptr, whole->alpha);
        cut->xres = whole->xres;
        cut->yres = whole->yres;
        copyPixels(whole, cut, *to_whole, matrix, fz_expand_rect(seen, edge));
        const char *suffix = nullptr;
        file = ofd_pack_picture(ctx, image, cut, false, &suffix);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, cut);
        fz_drop_pixmap(ctx, whole);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return file;
}
