/*
 * Redraws a small, much enlarged picture at about one pixel per device pixel, so that little is
 * left for MuPDF to scale. It first estimates how far the last pixels would stray, then cuts the
 * picture down to what the sheet shows, samples that part into a new pixmap and changes the matrix
 * to place it. Where nothing strays or nothing is seen, the picture comes back with one more
 * reference and the matrix stays as it was.
 */
#include "engine/fitz/coarse_picture.h"

#include "engine/fitz/errors.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

namespace {

// Between which pixels a place lies, and how far from the first.
struct Between {
    int first, second;
    float part;
};

// Place runs from 0 to 1 across the picture. When mixed, pixels count from their centres: 0.5 of 4
// pixels is 1.5, halfway between pixels 1 and 2. Beyond the outer centres both are clamped to the
// same pixel.
Between pixelsAt(float place, int count, bool mixed)
{
    const float at = place * float(count) - (mixed ? 0.5f : 0);
    const int first = int(std::floor(at));
    return { std::clamp(first, 0, count - 1), std::clamp(first + 1, 0, count - 1),
        mixed ? at - float(first) : 0 };
}

void fill(fz_pixmap *to, const fz_pixmap *from, fz_rect part)
{
    const bool mixed = from->flags & FZ_PIXMAP_FLAG_INTERPOLATE;
    const auto at = [](int i, int count, float first, float last) {
        return first + (float(i) + 0.5f) / float(count) * (last - first);
    };
    std::vector<Between> columns;
    for (int x = 0; x < to->w; ++x)
        columns.push_back(pixelsAt(at(x, to->w, part.x0, part.x1), from->w, mixed));
    // Never set back at the start of a row, so the rows of the target must follow each other
    // without gaps, and both pixmaps need the same number of components.
    unsigned char *out = to->samples;
    for (int y = 0; y < to->h; ++y) {
        const Between row = pixelsAt(at(y, to->h, part.y0, part.y1), from->h, mixed);
        const unsigned char *const upper = from->samples + row.first * from->stride,
                                   *const lower = from->samples + row.second * from->stride;
        for (const Between &column : columns) {
            const int left = column.first * from->n, right = column.second * from->n;
            for (int i = 0; i < from->n; ++i) {
                const auto mix = [&](const unsigned char *line) {
                    return float(line[left + i]) + float(line[right + i] - line[left + i]) * column.part;
                };
                const float above = mix(upper);
                *out++ = (unsigned char)(above + (mix(lower) - above) * row.part + 0.5f);
            }
        }
    }
}

} // namespace

fz_image *kw_new_steady_picture(
    fz_context *ctx, fz_image *picture, fz_matrix *matrix, fz_matrix to_device, fz_rect sheet)
{
    const int few = 1 << 12;
    const fz_matrix placed = fz_concat(*matrix, to_device);
    const float across = std::hypot(placed.a, placed.b), down = std::hypot(placed.c, placed.d);
    // A step rounded to a 65536th is off by up to length / 65536 source pixels at the end, each
    // length / count device pixels wide. 2 pixels over 1000 stray by 7.6, 100 pixels over 1000 by
    // only 0.15.
    const auto strays = [](float length, int count) {
        return count > 1 && length * length / 65536 / float(count) > 1;
    };
    const bool isSteady = int64_t(picture->w) * picture->h > few
        || !(strays(across, picture->w) || strays(down, picture->h));
    const fz_rect part = isSteady
        ? fz_empty_rect
        : fz_intersect_rect(
            fz_transform_rect(fz_expand_rect(sheet, 2), fz_invert_matrix(placed)), fz_unit_rect);
    if (fz_is_empty_rect(part))
        return fz_keep_image(ctx, picture);
    // A single source pixel has one colour all along, so one pixel will do in that direction.
    const auto pixelsOf = [](float length, int count) { return count < 2 ? 1 : int(length) + 1; };
    int width = pixelsOf((part.x1 - part.x0) * across, picture->w),
        height = pixelsOf((part.y1 - part.y0) * down, picture->h);
    const int64_t most = 1 << 24;
    // Halves the longer side each time: 8000 by 5000 becomes 4000 by 5000, then 4000 by 2500.
    while (int64_t(width) * height > most)
        (width > height ? width : height) /= 2;
    *matrix = fz_concat({ part.x1 - part.x0, 0, 0, part.y1 - part.y0, part.x0, part.y0 }, *matrix);
    return kw_with(ctx, fz_get_pixmap_from_image(ctx, picture, nullptr, nullptr, nullptr, nullptr),
        fz_drop_pixmap, [=](const fz_pixmap *from) {
            fz_pixmap *const made = fz_new_pixmap(
                ctx, from->colorspace, width, height, from->seps, from->alpha);
            // Any mixing is done in fill() already; MuPDF shall not blur the result again.
            made->flags &= ~FZ_PIXMAP_FLAG_INTERPOLATE;
            fill(made, from, part);
            return kw_with(ctx, made, fz_drop_pixmap,
                [=](fz_pixmap *pixels) { return fz_new_image_from_pixmap(ctx, pixels, nullptr); });
        });
}
