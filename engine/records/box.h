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

#endif
