// MuPDF keeps the drawn cells of patterns by the number of their object alone. A document and its signed
// copy, or two states of one that are compared, would show each other's. So each pattern that is read gets a
// number of its own. Can go once MuPDF also looks at the document.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <atomic>

KW_REDIRECT(pdf_load_pattern);

pdf_pattern *__wrap_pdf_load_pattern(fz_context *ctx, pdf_document *pdf, pdf_obj *object)
{
    static std::atomic<unsigned> count;
    const int numbers = PDF_MAX_OBJECT_NUMBER + 1, most = 1 << 30;
    pdf_pattern *const pattern = __real_pdf_load_pattern(ctx, pdf, object);
    // Cells that stand in one place would be drawn for ever (8.7.3.1 forbids them): others set them side by
    // side.
    const fz_rect &cell = pattern->bbox;
    pattern->xstep = pattern->xstep == 0 ? cell.x1 - cell.x0 : pattern->xstep;
    pattern->ystep = pattern->ystep == 0 ? cell.y1 - cell.y0 : pattern->ystep;
    if (pattern->id && pattern->id < numbers) // just read
        pattern->id = numbers + int(count++ % most);
    return pattern;
}
