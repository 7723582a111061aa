/*
 * Compares drawn pictures in three ways, from coarse to strict. A sum of differences on a few
 * lines finds the place where a part of a seal fits best; kw_is_alike then judges that place piece
 * by piece, by the cosine between inks. kw_says_the_same instead looks for each pixel near its
 * place in the other picture, and tolerates very few misses. Sizes are taken from the first
 * picture alone, so both must have the same size and the same components.
 */
#include "engine/fitz/alike.h"

#include "engine/fitz/paper.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

const int pieceSide = 36, lineStep = 8;

// Of a few lines along the seal's width, which tell well enough which part of it is shown.
int64_t difference(const fz_pixmap *a, const fz_pixmap *b, bool lies)
{
    // Lines run along the seal's width, where the place is sought: every eighth row of an upright
    // one, every eighth column of one that lies.
    const int down = lies ? 1 : lineStep, across = lies ? lineStep : 1;
    int64_t sum = 0;
    for (int y = 0; y < a->h; y += down)
        for (int x = 0; x < a->w; x += across)
            for (int i = 0; i < a->n; ++i)
                sum += std::abs(
                    a->samples[y * a->stride + x * a->n + i] - b->samples[y * b->stride + x * b->n + i]);
    return sum;
}

// Whether the same lies in a piece of both: the cosine between their inks. Other letters are far from 1, the
// same ones near it, however pale their edges have become.
bool isSamePiece(const fz_pixmap *a, const fz_pixmap *b, int left, int top)
{
    const int bottom = std::min(top + pieceSide, a->h), right = std::min(left + pieceSide, a->w);
    int aa = 0, ab = 0, bb = 0;
    for (int y = top; y < bottom; ++y)
        for (int x = left * a->n; x < right * a->n; ++x) {
            // Ink is the distance from white. With plain samples the paper would outweigh the
            // letters, and nearly all pieces would look alike.
            const int one = 255 - a->samples[y * a->stride + x], other = 255 - b->samples[y * b->stride + x];
            aa += one * one;
            ab += one * other;
            bb += other * other;
        }
    // Measured by a whole piece even where the edge cuts one off. With three components, 38 black
    // pixels in a piece still count as nothing and 39 do not. If only one of both has ink, the
    // product is 0 and the pieces differ.
    const double full = 255. * 255 * a->n * pieceSide * pieceSide;
    return std::max(aa, bb) < 0.03 * full || double(ab) * ab > 0.8 * 0.8 * aa * bb; // nothing, or alike
}

} // namespace

bool kw_is_alike(const fz_pixmap *a, const fz_pixmap *b)
{
    // Pieces overlap by half, so what the border of one cuts through lies further inside the next.
    for (int top = 0; top < a->h; top += pieceSide / 2)
        for (int left = 0; left < a->w; left += pieceSide / 2)
            if (!isSamePiece(a, b, left, top))
                return false;
    return true;
}

bool kw_shows_picture(fz_context *ctx, const fz_pixmap *shown, fz_image *picture, float ratio)
{
    for (int turn = 0; turn < 360; turn += 90) {
        const bool lies = turn % 180;
        // In the seal's own direction, `whole` is its full width at the height shown. A strip of
        // 100 by 288 with ratio 1 gives 288, hence 189 places to try; it is never less than the
        // strip, so there is at least one.
        const int height = lies ? shown->w : shown->h, width = lies ? shown->h : shown->w,
                  whole = std::max(width, int(std::lround(float(height) * ratio))),
                  right = lies ? height : whole, down = lies ? whole : height;
        // The unit square is turned about its centre and then stretched to the paper.
        const fz_matrix turned = fz_concat(fz_translate(-0.5f, -0.5f), fz_rotate(float(turn))),
                        place = fz_concat(
                            fz_concat(turned, fz_translate(0.5f, 0.5f)), fz_scale(float(right), float(down)));
        const bool shows = kw_with_drawn(
            ctx, kw_new_paper(ctx, right, down),
            [&](fz_device *device) {
                fz_fill_image(ctx, device, picture, place, 1, fz_default_color_params);
            },
            [&](const fz_pixmap *seal) {
                // A window into the seal's samples, not a copy: it must not be dropped, nor used
                // once the seal is gone. Its stride remains that of the seal.
                fz_pixmap part = *seal, nearest = part;
                part.w = shown->w;
                part.h = shown->h;
                int64_t least = INT64_MAX;
                for (int at = 0; at + width <= whole; ++at, part.samples += lies ? seal->stride : seal->n)
                    if (const int64_t found = difference(shown, &part, lies); found < least) {
                        least = found;
                        nearest = part;
                    }
                return kw_is_alike(shown, &nearest);
            });
        if (shows)
            return true;
    }
    return false;
}

// The other picture may be finer: its pixels lie a little beside those of the first.
static bool hasNearby(const fz_pixmap *pixels, int x, int y, const unsigned char *wanted)
{
    // Looks at up to 5 by 5 pixels. Each colour may be off by 111 at most, so black still matches
    // a dark grey but not white.
    const int reach = 2, difference = 112;
    for (int v = std::max(0, y - reach); v <= std::min(pixels->h - 1, y + reach); ++v)
        for (int u = std::max(0, x - reach); u <= std::min(pixels->w - 1, x + reach); ++u) {
            const unsigned char *pixel = pixels->samples + v * pixels->stride + u * pixels->n;
            if (std::abs(pixel[0] - wanted[0]) < difference && std::abs(pixel[1] - wanted[1]) < difference
                && std::abs(pixel[2] - wanted[2]) < difference)
                return true;
        }
    return false;
}

bool kw_says_the_same(const fz_pixmap *a, const fz_pixmap *b)
{
    const int fewest = 4; // a decimal point changes a sum
    int count = 0;
    for (int y = 0; y < a->h && count < fewest; ++y)
        for (int x = 0; x < a->w; ++x) {
            const unsigned char *one = a->samples + y * a->stride + x * a->n,
                                *other = b->samples + y * b->stride + x * b->n;
            // Both directions count, as a dot may be missing on either side. On white paper a lone
            // black pixel gives 1 and passes, while a dot of 2 by 2 gives 4 and does not.
            count += !hasNearby(b, x, y, one) || !hasNearby(a, x, y, other);
        }
    return count < fewest;
}
