// One page on its way to paper: what the operations for printing share.
#ifndef ENGINE_TABLE_PRINT_JOB_H
#define ENGINE_TABLE_PRINT_JOB_H

#include "engine/table/guard.h"
#include "engine/table/handle_life.h"

enum print_flags {
    PRINT_CONTENT = 0x001,
    PRINT_ANNOTS = 0x002,
    PRINT_SEALS = 0x004,
    PRINT_FIELDS = 0x008,
    PRINT_GRAY = 0x010,
    PRINT_UNTURNED = 0x020,
    PRINT_FULL_RESOLUTION = 0x040,
    PRINT_TEMPLATES = 0x100,
    PRINT_MASKS = 0x200,
    PRINT_AT_CORNER = 0x400,
    PRINT_AS_PICTURE = 0x800,    // on sheets: nothing beside the area is in the file
    PRINT_HIDDEN_BLANK = 0x1000, // what masks cover on the screen is white: it is no paper, but a file
};

// One page made ready for paper: what to draw, and how it lies on the paper.
struct print_job {
    kwpw_document *doc;
    fz_page *page;
    fz_display_list *list;
    fz_rect bounds; // of the page, in points
    fz_matrix matrix;
    fz_irect box;     // of the area, in device pixels, with its corner at 0, 0
    bool gray, plain; // plain: for a device that knows no masks and shadings
    float finest;     // resolution that the caller can use
};

// Whether an annotation or form field of a PDF document shows on paper.
bool isPrinted(fz_context *ctx, pdf_annot *annot, unsigned flags);
void loadJob(fz_context *ctx, print_job *job, int page, unsigned flags);
void dropJob(fz_context *ctx, print_job *job);
// Turns the area (points) and puts its corner at 0, 0.
void place(print_job *job, fz_rect area, float resolution, int rotation);
int turnOf(int rotation, unsigned flags);
fz_rect toPoints(const kwpw_document *doc, fz_rect pixels);
inline fz_rect toRect(const float *numbers) { return { numbers[0], numbers[1], numbers[2], numbers[3] }; }
// The part of the page that lies in the box, in BGR or gray, and opaque.
fz_pixmap *drawPart(fz_context *ctx, const print_job *job, fz_irect box);

// Runs `steps(ctx, job)` on the page, which is made ready for paper meanwhile.
template <class Steps>
kwpw_result withJob(kwpw_document *doc, int page, unsigned flags, float finest, const char *operation,
    const Steps &steps, bool plain = false)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, operation, [&](fz_context *ctx) {
        print_job job = {};
        job.doc = doc;
        job.finest = finest;
        job.plain = plain;
        fz_try(ctx)
        {
            loadJob(ctx, &job, page, flags);
            steps(ctx, &job);
        }
        fz_always(ctx) dropJob(ctx, &job);
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

#endif
