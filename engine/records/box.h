#ifndef ENGINE_RECORDS_BOX_H
#define ENGINE_RECORDS_BOX_H

#include "engine/fitz/mupdf.h"

// A box in millimetres. It counts as empty when a side is below 1e-4.
struct ofd_box {
    float x = 0, y = 0, w = 0, h = 0;
};

inline fz_rect ofd_box_rect(const ofd_box &box)
{
    return fz_make_rect(box.x, box.y, box.x + box.w, box.y + box.h);
}
inline ofd_box ofd_rect_box(fz_rect rect) // empty for an empty one
{
    return fz_is_empty_rect(rect) ? ofd_box()
                                  : ofd_box{ rect.x0, rect.y0, rect.x1 - rect.x0, rect.y1 - rect.y0 };
}

// Where something stands once the page is turned back by so many quarters of a circle, clockwise as its text
// was turned: then that runs level.
inline fz_rect ofd_level_rect(fz_rect box, int turn)
{
    switch (turn % 4) {
    case 1:
        return { box.y0, -box.x1, box.y1, -box.x0 };
    case 2:
        return { -box.x1, -box.y1, -box.x0, -box.y0 };
    case 3:
        return { -box.y1, box.x0, -box.y0, box.x1 };
    default:
        return box;
    }
}

inline fz_point ofd_level_point(fz_point point, int turn)
{
    const fz_rect box = ofd_level_rect({ point.x, point.y, point.x, point.y }, turn);
    return { box.x0, box.y0 };
}

#endif
