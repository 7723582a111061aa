// The letters of a drawing, in the lines in which they are drawn.
#ifndef ENGINE_PDF_LETTERS_H
#define ENGINE_PDF_LETTERS_H

#include "engine/fitz/mupdf.h"

#include <algorithm>
#include <vector>

struct kw_letter {
    int code : 24;    // Unicode; every blank is ' '
    bool further : 1; // one sign may stand for many letters, such as III: all but the first have its end
    float size;
    fz_point from, to; // its room in the line
    fz_rect reach;     // how far it reaches from there

    fz_rect box() const
    {
        return { std::min(from.x, to.x) + reach.x0, std::min(from.y, to.y) + reach.y0,
            std::max(from.x, to.x) + reach.x1, std::max(from.y, to.y) + reach.y1 };
    }
};

struct kw_letter_line {
    size_t first, end; // letters
    fz_point direction;
    bool vertical; // as its font says
};

struct kw_letters {
    std::vector<kw_letter> all;
    std::vector<kw_letter_line> lines;
};

// Adds those that are drawn into it, seen or not.
fz_device *kw_new_letter_device(fz_context *ctx, kw_letters *letters);

#endif
