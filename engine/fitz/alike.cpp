#include "engine/fitz/alike.h"

#include "engine/fitz/paper.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

namespace {

const int pieceSide = 36, lineStep = 8;

// The part of the seal's picture that begins there, in the size of what is shown.
fz_pixmap partOf(const fz_pixmap *seal, const fz_pixmap *shown, bool lies, int at)
{
    fz_pixmap part = *seal;
    part.samples += lies ? ptrdiff_t(at) * seal->stride : ptrdiff_t(at) * seal->n;
    part.w = shown->w;
    part.h = shown->h;
    return part;
}

// Of a few lines along the seal's width, which tell well enough which part of it is shown.
int64_t difference(const fz_pixmap *a, const fz_pixmap *b, bool lies)
{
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
            const int one = 255 - a->samples[y * a->stride + x], other = 255 - b->samples[y * b->stride + x];
            aa += one * one;
            ab += one * other;
            bb += other * other;
        }
    const double full = 255. * 255 * a->n * pieceSide * pieceSide;
    return std::max(aa, bb) < 0.03 * full || double(ab) * ab > 0.8 * 0.8 * aa * bb; // nothing, or alike
}

} // namespace

bool kw_is_alike(const fz_pixmap *a, const fz_pixmap *b)
{
    for (int top = 0; top < a->h; top += pieceSide / 2)
        for (int left = 0; left < a->w; left += pieceSide / 2)
            if (!isSamePiece(a, b, left, top))
                return false;
    return true;
}

double kw_ink(const fz_pixmap *pixels)
{
    int64_t sum = 0;
    for (int y = 0; y < pixels->h; ++y)
        for (int x = 0; x < pixels->w; ++x) {
            const unsigned char *pixel = pixels->samples + y * pixels->stride + x * pixels->n;
            sum += 255 - std::min({ pixel[0], pixel[1], pixel[2] });
        }
    return double(sum) / (255. * pixels->w * pixels->h);
}

double kw_coloured_ink(const fz_pixmap *pixels)
{
    // Red and blue of each pixel beside its green: black, grey and white have none.
    std::vector<int> reds, blues;
    for (int y = 0; y < pixels->h; ++y)
        for (int x = 0; x < pixels->w; ++x) {
            const unsigned char *pixel = pixels->samples + y * pixels->stride + x * pixels->n;
            reds.push_back(pixel[0] - pixel[1]);
            blues.push_back(pixel[2] - pixel[1]);
        }
    const auto middle = [](std::vector<int> values) {
        const auto at = values.begin() + ptrdiff_t(values.size() / 2);
        std::nth_element(values.begin(), at, values.end());
        return *at;
    };
    const int red = middle(reds), blue = middle(blues);
    int64_t sum = 0;
    for (size_t i = 0; i < reds.size(); ++i)
        sum += std::max(std::abs(reds[i] - red), std::abs(blues[i] - blue));
    return double(sum) / (255. * pixels->w * pixels->h);
}

kw_drawn_seal::~kw_drawn_seal()
{
    for (fz_pixmap *pixels : kept)
        fz_drop_pixmap(ctx, pixels);
}

static fz_pixmap *newDrawn(fz_context *ctx, fz_image *picture, int width, int height, int turn)
{
    fz_pixmap *const made = kw_new_paper(ctx, width, height);
    const fz_matrix turned = fz_concat(fz_translate(-0.5f, -0.5f), fz_rotate(float(turn)));
    const fz_matrix place = fz_concat(
        fz_concat(turned, fz_translate(0.5f, 0.5f)), fz_scale(float(width), float(height)));
    fz_try(ctx) kw_draw_on(ctx, made,
        [&](fz_device *device) { fz_fill_image(ctx, device, picture, place, 1, fz_default_color_params); });
    fz_catch(ctx)
    {
        fz_drop_pixmap(ctx, made);
        fz_rethrow(ctx);
    }
    return made;
}

const fz_pixmap *kw_drawn_seal::drawn(int width, int height, int turn)
{
    fz_pixmap *&seal = kept[turn / 90];
    if (seal && seal->w == width && seal->h == height)
        return seal;
    fz_drop_pixmap(ctx, seal);
    seal = nullptr;
    return seal = newDrawn(ctx, picture, width, height, turn);
}

double kw_drawn_seal::ink()
{
    const int side = int(kw_alike_side);
    if (known_ink < 0)
        known_ink = kw_ink(drawn(side, side, 0));
    return known_ink;
}

bool kw_drawn_seal::shows(const fz_pixmap *shown, float ratio, int turn)
{
    const bool lies = turn % 180;
    const int height = lies ? shown->w : shown->h, width = lies ? shown->h : shown->w;
    const int whole = std::max(width, int(std::lround(float(height) * ratio)));
    const fz_pixmap *const seal = drawn(lies ? height : whole, lies ? whole : height, turn);
    fz_pixmap nearest = partOf(seal, shown, lies, 0);
    int64_t least = difference(shown, &nearest, lies);
    for (int at = 1; at + width <= whole; ++at) {
        const fz_pixmap part = partOf(seal, shown, lies, at);
        const int64_t found = difference(shown, &part, lies);
        if (found < least) {
            least = found;
            nearest = part;
        }
    }
    return kw_is_alike(shown, &nearest);
}

bool kw_drawn_seal::shows(const fz_pixmap *shown, float ratio)
{
    return shows(shown, ratio, 0) || shows(shown, ratio, 90) || shows(shown, ratio, 180)
        || shows(shown, ratio, 270);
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
            count += !hasNearby(b, x, y, one) || !hasNearby(a, x, y, other);
        }
    return count < fewest;
}
