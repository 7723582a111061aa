// Whether a page shows the picture that it claims to show.
#ifndef ENGINE_FITZ_ALIKE_H
#define ENGINE_FITZ_ALIKE_H

#include "engine/fitz/mupdf.h"

// Pixels of the longer side of what is compared: enough to tell one letter from another.
const float kw_alike_side = 288;

bool kw_is_alike(const fz_pixmap *a, const fz_pixmap *b); // of one size
// Stricter, for pages: every dot of one is on the other, too.
bool kw_says_the_same(const fz_pixmap *a, const fz_pixmap *b);
// How much of the paper is full of ink, from 0 to 1; and of ink that has a colour. What fills most of the
// paper is its own colour.
double kw_ink(const fz_pixmap *pixels);
double kw_coloured_ink(const fz_pixmap *pixels);
// From so much ink on no other picture below passes for a seal: under a stroke or two of it one could.
const double kw_dense_seal = 0.1;
// Strips of a seal that are narrower than this share of it have no room for another one below.
const float kw_narrow_strip = 1 / 8.f;
// A seal's picture, in the sizes that were asked for last: strips of it on many pages need the same one.
class kw_drawn_seal {
public:
    kw_drawn_seal(fz_context *ctx, fz_image *picture)
        : ctx(ctx)
        , picture(picture)
    {
    }
    ~kw_drawn_seal();
    kw_drawn_seal(const kw_drawn_seal &) = delete;
    kw_drawn_seal &operator=(const kw_drawn_seal &) = delete;

    // Whether what is shown is the picture, turned or not, or a part of its width: a seal across several
    // pages shows one on each. The ratio is that of its width to its height. It may raise.
    bool shows(const fz_pixmap *shown, float ratio);
    double ink(); // of the whole picture; it may raise

private:
    bool shows(const fz_pixmap *shown, float ratio, int turn);
    const fz_pixmap *drawn(int width, int height, int turn);

    fz_context *ctx;
    fz_image *picture;
    fz_pixmap *kept[4] = {}; // by the turn
    double known_ink = -1;
};
inline void kw_drop_drawn_seal(fz_context *, kw_drawn_seal *seal) { delete seal; }

#endif
