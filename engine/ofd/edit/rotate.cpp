#include "engine/ofd/edit/rotate.h"

#include <cmath>

void ofd_rotate_rect(fz_rect *boundary, fz_matrix *ctm, float degrees)
{
    degrees = std::fmod(degrees, 360.0f);
    if (degrees == 0)
        return;
    const float width = boundary->x1 - boundary->x0, height = boundary->y1 - boundary->y0;
    const fz_point centre = { boundary->x0 + width / 2, boundary->y0 + height / 2 };
    const fz_matrix turn = fz_rotate(degrees);
    const fz_matrix turned = fz_concat(*ctm, turn);

    // A picture fills its boundary as the unit square, so its new size is known exactly; of other objects
    // only that they lie within the old one.
    const float same = 3.53e-4f;
    const fz_matrix &m = *ctm;
    const bool picture = std::fabs(std::fabs(m.a) + std::fabs(m.c) - width) < same
        && std::fabs(std::fabs(m.b) + std::fabs(m.d) - height) < same;
    const fz_rect extent = picture ? fz_transform_rect(fz_unit_rect, turned)
                                   : fz_transform_rect(fz_make_rect(0, 0, width, height), turn);
    const float halfWidth = (extent.x1 - extent.x0) / 2, halfHeight = (extent.y1 - extent.y0) / 2;

    const fz_point origin = fz_transform_vector(
        fz_make_point(boundary->x0 + m.e - centre.x, boundary->y0 + m.f - centre.y), turn);
    *boundary = fz_make_rect(
        centre.x - halfWidth, centre.y - halfHeight, centre.x + halfWidth, centre.y + halfHeight);
    *ctm = turned;
    ctm->e = centre.x + origin.x - boundary->x0;
    ctm->f = centre.y + origin.y - boundary->y0;
}
