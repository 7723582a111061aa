#include "engine/fitz/covered.h"

#include "engine/fitz/paper.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

// How many pixels a sheet reaches around what it hides: lines and letters are thinner.
static const int margin = 3;

static const unsigned char *pixelAt(const fz_pixmap *pixels, int x, int y)
{
    return pixels->samples + y * pixels->stride + x * pixels->n;
}

// The same on white and on black paper.
static bool isOpaque(const fz_pixmap *onWhite, const fz_pixmap *onBlack, int x, int y)
{
    const unsigned char *a = pixelAt(onWhite, x, y), *b = pixelAt(onBlack, x, y);
    return std::abs(a[0] - b[0]) + std::abs(a[1] - b[1]) + std::abs(a[2] - b[2]) < 3 * 32;
}

static int lightness(const unsigned char *pixel) { return pixel[0] + pixel[1] + pixel[2]; }

static bool isBelowSheet(const fz_pixmap *onWhite, const fz_pixmap *onBlack, int x, int y)
{
    const int left = std::max(0, x - margin), right = std::min(onWhite->w - 1, x + margin);
    const int top = std::max(0, y - margin), bottom = std::min(onWhite->h - 1, y + margin);
    for (int v = top; v <= bottom; ++v)
        for (int u = left; u <= right; ++u)
            if (!isOpaque(onWhite, onBlack, u, v))
                return false;
    return true;
}

bool kw_hides_content(const fz_pixmap *onWhite, const fz_pixmap *onBlack, const fz_pixmap *content)
{
    const int blank = 3 * 200, fewest = 4; // a decimal point changes a sum
    int count = 0;
    for (int y = 0; y < onWhite->h && count < fewest; ++y)
        for (int x = 0; x < onWhite->w; ++x)
            count += (!content || lightness(pixelAt(content, x, y)) < blank)
                && isBelowSheet(onWhite, onBlack, x, y);
    return count >= fewest;
}

bool kw_paints_light(const fz_pixmap *onBlack)
{
    for (int y = 0; y < onBlack->h; ++y)
        for (int x = 0; x < onBlack->w; ++x)
            if (lightness(pixelAt(onBlack, x, y)) > 3 * 96)
                return true;
    return false;
}

static const unsigned char *lightestAround(const fz_pixmap *pixels, int x, int y)
{
    const int reach = 6;
    const unsigned char *lightest = pixelAt(pixels, x, y);
    for (int v = std::max(0, y - reach); v <= std::min(pixels->h - 1, y + reach); ++v)
        for (int u = std::max(0, x - reach); u <= std::min(pixels->w - 1, x + reach); ++u)
            if (lightness(pixelAt(pixels, u, v)) > lightness(lightest))
                lightest = pixelAt(pixels, u, v);
    return lightest;
}

bool kw_erases_content(const fz_pixmap *before, const fz_pixmap *after)
{
    const int fewest = 12, faint = 3 * 64, close = 64;
    int count = 0;
    for (int y = 0; y < before->h && count < fewest; ++y)
        for (int x = 0; x < before->w; ++x) {
            const unsigned char *was = pixelAt(before, x, y), *is = pixelAt(after, x, y);
            if (lightness(is) - lightness(was) < faint)
                continue;
            const unsigned char *paper = lightestAround(before, x, y);
            count += std::abs(paper[0] - is[0]) < close && std::abs(paper[1] - is[1]) < close
                && std::abs(paper[2] - is[2]) < close;
        }
    return count >= fewest;
}

// The other picture may be finer: its pixels lie a little beside those of the first.
static bool hasNearby(const fz_pixmap *pixels, int x, int y, const unsigned char *wanted)
{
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
            count += memcmp(one, other, 3) && (!hasNearby(b, x, y, one) || !hasNearby(a, x, y, other));
        }
    return count < fewest;
}
