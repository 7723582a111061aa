// MuPDF answers places in points of the page as it is shown, but a rectangle as the file has it, from the
// bottom. Can go once all are answered alike.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>

KW_REDIRECT(pdf_resolve_link_dest);

fz_link_dest __wrap_pdf_resolve_link_dest(fz_context *ctx, pdf_document *pdf, const char *uri)
{
    fz_link_dest place = __real_pdf_resolve_link_dest(ctx, pdf, uri);
    if (place.type != FZ_LINK_DEST_FIT_R || place.loc.page < 0)
        return place;
    const fz_link_dest stored = pdf_parse_link_uri(ctx, uri); // the other one was cut to the page
    fz_rect page;
    fz_matrix shown;
    pdf_page_obj_transform(ctx, pdf_lookup_page_obj(ctx, pdf, place.loc.page), &page, &shown);
    page = fz_transform_rect(page, shown);
    const fz_point one = fz_transform_point_xy(stored.x, stored.y, shown),
                   other = fz_transform_point_xy(stored.x + stored.w, stored.y + stored.h, shown);
    place.x = fz_clamp(std::min(one.x, other.x), 0, page.x1);
    place.y = fz_clamp(std::min(one.y, other.y), 0, page.y1);
    place.w = fz_clamp(std::max(one.x, other.x), 0, page.x1) - place.x;
    place.h = fz_clamp(std::max(one.y, other.y), 0, page.y1) - place.y;
    return place;
}
