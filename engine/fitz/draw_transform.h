// How a draw device turns all that it is given, for which MuPDF has no function. Can go once it has one.
#ifndef ENGINE_FITZ_DRAW_TRANSFORM_H
#define ENGINE_FITZ_DRAW_TRANSFORM_H

#include "engine/fitz/mupdf.h"

inline fz_matrix &kw_draw_transform(fz_device *device)
{
    struct Drawing {
        fz_device super;
        fz_matrix transform;
    };
    return reinterpret_cast<Drawing *>(device)->transform;
}

#endif
