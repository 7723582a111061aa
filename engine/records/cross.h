// The red cross over a seal that was found wrong. It is part of the page's drawing, so it goes wherever the
// page goes: onto paper, into pictures and into other formats.
#ifndef ENGINE_RECORDS_CROSS_H
#define ENGINE_RECORDS_CROSS_H

#include "engine/records/box.h"

#include <algorithm>
#include <array>

// Its corners, in millimetres, in the middle of a box of that size.
inline std::array<fz_point, 12> kw_cross(float width, float height)
{
    const float x = width / 2, y = height / 2, m = 0.3f * std::min(width, height);
    const float o = std::max(1.f, 0.15f * m);
    std::array<fz_point, 12> corners = { { { -m - o, -m + o }, { -m + o, -m - o }, { 0, -2 * o },
        { m - o, -m - o }, { m + o, -m + o }, { 2 * o, 0 }, { m + o, m - o }, { m - o, m + o }, { 0, 2 * o },
        { -m + o, m + o }, { -m - o, m - o }, { -2 * o, 0 } } };
    for (fz_point &corner : corners)
        corner = { x + corner.x, y + corner.y };
    return corners;
}

#endif
