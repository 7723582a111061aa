// What lies over a seal that no check has found good: a red cross when it is wrong, a small question mark in
// its corner when that cannot be told here. They are part of the page's drawing, so they go wherever the page
// goes: onto paper, into pictures and into other formats. They stand within what the page shows of the seal:
// who places one over the edge hides no mark.
#ifndef ENGINE_RECORDS_SEAL_MARK_H
#define ENGINE_RECORDS_SEAL_MARK_H

#include "engine/records/box.h"

#include <algorithm>

struct kw_seal_mark {
    struct corner {
        fz_point at; // in millimetres
        bool begins; // a shape of its own; all are closed and filled
    };
    int count = 0;
    corner corners[22] = {};
    int red = 0, green = 0, blue = 0, alpha = 255;
};

// In the middle of a box of that size.
inline kw_seal_mark kw_seal_cross(float width, float height)
{
    const float x = width / 2, y = height / 2, m = 0.3f * std::min(width, height);
    const float o = std::max(1.f, 0.15f * m);
    const fz_point corners[] = { { -m - o, -m + o }, { -m + o, -m - o }, { 0, -2 * o }, { m - o, -m - o },
        { m + o, -m + o }, { 2 * o, 0 }, { m + o, m - o }, { m - o, m + o }, { 0, 2 * o }, { -m + o, m + o },
        { -m - o, m - o }, { -2 * o, 0 } };
    kw_seal_mark mark;
    mark.red = 255;
    for (const fz_point &corner : corners)
        mark.corners[mark.count++] = { { x + corner.x, y + corner.y }, &corner == corners };
    return mark;
}

// In the lower right corner, which round seals leave free. The text below stays readable.
inline kw_seal_mark kw_seal_question(float width, float height)
{
    const fz_point hook[] = { { 0, 3.2f }, { 0, 2 }, { 1.6f, 0 }, { 4.4f, 0 }, { 6, 1.7f }, { 6, 3.6f },
        { 4.6f, 5 }, { 3.8f, 5.7f }, { 3.8f, 6.9f }, { 2.2f, 6.9f }, { 2.2f, 5.1f }, { 3.4f, 4 },
        { 4.4f, 3.2f }, { 4.4f, 2.3f }, { 3.8f, 1.6f }, { 2.2f, 1.6f }, { 1.6f, 2.3f }, { 1.6f, 3.2f } };
    const fz_point dot[] = { { 2.2f, 8.2f }, { 3.8f, 8.2f }, { 3.8f, 9.8f }, { 2.2f, 9.8f } };
    const float most = 5, size = std::min({ most, 0.2f * std::max(width, height), width, height }) / 10;
    const float x = width - 7 * size, y = height - 10 * size;
    kw_seal_mark mark;
    mark.red = 178;
    mark.green = 106;
    mark.alpha = 176;
    for (const fz_point &corner : hook)
        mark.corners[mark.count++] = { { x + corner.x * size, y + corner.y * size }, &corner == hook };
    for (const fz_point &corner : dot)
        mark.corners[mark.count++] = { { x + corner.x * size, y + corner.y * size }, &corner == dot };
    return mark;
}

#endif
