// Draws loaded pages into any device: the callbacks of fz_page, and single parts for printing.
#ifndef ENGINE_OFD_RUN_PAGE_RUN_H
#define ENGINE_OFD_RUN_PAGE_RUN_H

#include "engine/ofd/run/run.h"

// Further parts of a page beside those of run.h.
enum ofd_page_overlay {
    PART_SEALS = 4,
    PART_ANNOTS = 8,       // but for masks when printing
    PART_PRINT_MASKS = 16, // masks that show on paper only
};

// Draws the parts in the order of their numbers, but seals last. usage is "View" or "Print". An error stays
// inside unless the package is still being downloaded: then the caller tries again. With `only`, that
// annotation alone is drawn, whether it is shown or not.
void ofd_run_page(fz_context *ctx, ofd_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie,
    const char *usage, int parts, ofd_annot *only = nullptr);

// Collects the click actions of the page's objects (read/actions.h) without drawing.
void ofd_run_page_actions(fz_context *ctx, ofd_page *page);

// From the page's millimetres to the device, for a page drawn with ctm.
fz_matrix ofd_page_to_device(const ofd_page *page, fz_matrix ctm);

// Brought by the code for signatures: draws the seals of the page in the current state, which is the page's.
void ofd_run_page_seals(fz_context *ctx, ofd_document *doc, ofd_run_context *run, ofd_page *page);
// With which part of the page it is printed: one that shows a seal goes with the seals, whose marks lie over
// it.
int ofd_annot_print_part(const ofd_annot *annot);
// Over an annotation that shows a wrong or doubtful seal, for those who draw it by itself.
void ofd_run_annot_mark(fz_context *ctx, ofd_run_context *run, ofd_annot *annot);

#endif
