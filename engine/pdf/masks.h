// What somebody has covered with a mask leaves the document on no road: not as text, not as a picture, not
// below the mask in a file of another kind.
#ifndef ENGINE_PDF_MASKS_H
#define ENGINE_PDF_MASKS_H

#include "engine/fitz/mupdf.h"
#include "engine/records/action.h"

#include <vector>

// The places that are covered on the screen, or on `paper`, in points of the page as it is shown.
// The caller deletes them.
std::vector<fz_rect> *kw_new_masks(fz_context *ctx, fz_page *page, bool paper = false);
bool kw_is_masked(fz_context *ctx, fz_page *page); // on the screen
// Whether any page of the document is: then nothing that leaves it may say what that mask covers. `paper`:
// also by those for paper alone.
bool kw_any_masked(fz_context *ctx, fz_document *doc, bool paper = false);
// Without loading it: of a package each page may be that has annotations.
bool kw_may_be_masked(fz_context *ctx, fz_document *doc, int number);
// Also those for paper alone.
bool kw_has_masks(fz_context *ctx, fz_page *page);

// For who prints a page without its annotations: what they cover stays covered.
void kw_pdf_run_printed_masks(fz_context *ctx, pdf_page *page, fz_device *device);

bool kw_pdf_is_mask(fz_context *ctx, pdf_obj *annot);
bool kw_pdf_is_paper_mask(fz_context *ctx, pdf_annot *annot);
// Whether it is a mask, for the screen or for paper, that says nothing itself. It may raise.
bool kw_pdf_only_hides(fz_context *ctx, pdf_document *pdf, pdf_obj *annot);
// Whether a mask was put on this field. A seal is never hidden.
bool kw_pdf_is_below_mask(fz_context *ctx, pdf_annot *field);

// What was written or drawn on a form field stands over it, as in other programs: such fields are drawn
// `below` the annotations of their page, all others and the seals above.
void kw_run_fields(
    fz_context *ctx, fz_page *page, fz_device *device, fz_matrix ctm, fz_cookie *cookie, bool below);

// For each field of the page, whether that is so; the caller deletes them.
std::vector<bool> *kw_pdf_new_lower_fields(fz_context *ctx, pdf_page *page, bool paper);

// Runs `use(field)` on those of one kind.
template <class Use>
void kw_pdf_use_fields(fz_context *ctx, pdf_page *page, bool paper, bool below, const Use &use)
{
    const std::vector<bool> *lower = kw_pdf_new_lower_fields(ctx, page, paper);
    size_t i = 0;
    fz_try(ctx) for (pdf_annot *field = pdf_first_widget(ctx, page); field;
                     field = pdf_next_widget(ctx, field)) if ((*lower)[i++] == below) use(field);
    fz_always(ctx) delete lower;
    fz_catch(ctx) fz_rethrow(ctx);
}

// An annotation that is drawn there, in points of the page as it is shown, stays one in a file of another
// kind; all others, which a mask covers in part, are run by the second function.
bool kw_is_beside_masks(const std::vector<fz_rect> &masks, fz_rect place);
void kw_run_covered_annots(fz_context *ctx, fz_page *page, fz_device *device, fz_cookie *cookie);
// The page's links as kw_link_actions has them, without those below a mask or beyond the page's edge.
ofd_action *kw_links_beside_masks(fz_context *ctx, fz_document *doc, fz_page *page);

// Runs a page that is to become part of another file; one that cannot be read raises. Of one with masks only
// what the screen shows (shown_page.h); a device that takes no pictures gets the letters alone. `fields`,
// `annots`: with the form fields and the annotations beside the masks. `as_picture`: the same without masks.
void kw_run_page_out(fz_context *ctx, fz_page *page, fz_device *device, fz_matrix ctm, bool fields = true,
    bool annots = true, bool as_picture = false);

// As a picture, over the letters that it shows. Its pixels are not packed: a page takes some 30 MB.
void kw_run_as_picture(fz_context *ctx, fz_display_list *list, fz_device *device);
// Those letters alone, without what masks of the page cover on the screen or on paper.
fz_display_list *kw_letters_beside_masks(fz_context *ctx, fz_page *page, fz_display_list *list);

// A mask for paper hides nothing on the screen: it goes with the page, from that of a package to the one in a
// PDF document that was drawn from it.
void kw_pdf_copy_paper_masks(fz_context *ctx, fz_page *from, pdf_document *pdf, int page);

#endif
