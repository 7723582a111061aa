/*
 * Finds out whether a signature shows the seal it was made with, for existing signatures and for
 * requests not yet carried out. Stamps are judged by geometry: the parts visible on their pages
 * must add up to whole seals. A signature shown by an annotation is judged by drawing that
 * annotation and comparing it with the seal's picture. For an existing signature, ofd_seek_annot
 * must run first, as loading pages may supply the stamp that both checks start from.
 */
#include "engine/ofd/sign/seal_looks.h"

#include "crypto/ses.h"
#include "engine/fitz/alike.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/paper.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/seal_picture.h"

#include <algorithm>
#include <cmath>

void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    if (!signature->stamps.empty() || signature->plain || signature->annot_sought)
        return;
    // Set before any page is loaded, so the search through the pages is made once, even if a load
    // raises.
    signature->annot_sought = true;
    // Only pages with annotations are loaded, and the first one that gives the signature a stamp
    // ends the search. Each page is dropped at once.
    for (size_t i = 0; i < doc->pages.size() && signature->stamps.empty(); ++i)
        if (!ofd_page_get_annot_path(ctx, doc, doc->pages[i]).empty())
            fz_drop_page(ctx, &ofd_load_page(ctx, doc, int(i))->super);
}

namespace {

// ---- stamps, which show the seal's own picture ----

// The part of the page, in millimetres, where the stamp shows. Empty when its page is gone.
fz_rect shownPart(fz_context *ctx, ofd_document *doc, const ofd_page_signature &stamp, const ses_seal &stated)
{
    ofd_box page;
    const int number = ofd_stamp_page(doc, &stamp);
    // Pages count from 1 here; a lower number means that the stamp has no page.
    if (number < 1 || ofd_get_page_box(ctx, doc, BOX_PHYSICAL, number, &page))
        return fz_empty_rect;
    const fz_rect seal = ofd_box_rect(ofd_stamp_shown_box(&stamp)), sheet = ofd_box_rect(page);
    fz_rect part = fz_intersect_rect(seal, sheet);
    // Nobody misses what a whole page has no room for, unless the seal was made larger for it.
    const float rounded = 1;
    // A seal stated as 42 mm wide, stamped at 42 on a page of 40, covers the page from edge to
    // edge and counts as seen in full width. Enlarged to 60 it would count as cut.
    if (seal.x0 <= sheet.x0 && seal.x1 >= sheet.x1 && stamp.box.w < float(stated.width) + rounded)
        part = { seal.x0, part.y0, seal.x1, part.y1 };
    if (seal.y0 <= sheet.y0 && seal.y1 >= sheet.y1 && stamp.box.h < float(stated.height) + rounded)
        part = { part.x0, seal.y0, part.x1, seal.y1 };
    return part;
}

bool isReadable(const ofd_box &box, const ses_seal &seal)
{
    const float least = 3; // mm
    // A seal without a stated size is taken as 6 mm, so the limit is 3 mm.
    const float own = seal.width > 0 && seal.height > 0 ? float(std::min(seal.width, seal.height))
                                                        : 2 * least;
    // The short side needs 3 mm, or half the seal's own short side if that is less: 3 mm for a
    // seal of 40, but 2 mm for one of 4.
    return std::min(box.w, box.h) >= std::min(least, own / 2);
}

// The stamps together show whole seals: where a part of it ends, another one begins. Else a part of the name
// could be another's.
bool isSeenWhole(
    fz_context *ctx, ofd_document *doc, const std::vector<ofd_page_signature> &stamps, const ses_seal &stated)
{
    // For a seal 40 mm wide this allows 1.2 mm, both for a cut to be ignored and for two ends to
    // meet.
    const float rounded = 0.03f;   // of the seal
    std::vector<float> ends[2][2]; // within it, of parts that are cut across and of those along, on each side
    // Stays false when no stamp is visible at all, and then the seal isn't seen.
    bool any = false;
    for (const ofd_page_signature &stamp : stamps) {
        const fz_rect part = shownPart(ctx, doc, stamp, stated);
        if (fz_is_empty_rect(part))
            continue;
        const ofd_box &box = stamp.box;
        // The share cut off at the left and right, then at the top and bottom. A stamp 40 wide at
        // x 190 on a page of 210 loses 20 at the right, so 0.5.
        const float sides[2][2] = { { (part.x0 - box.x) / box.w, (box.x + box.w - part.x1) / box.w },
            { (part.y0 - box.y) / box.h, (box.y + box.h - part.y1) / box.h } };
        const bool across = std::max(sides[0][0], sides[0][1]) > rounded,
                   along = std::max(sides[1][0], sides[1][1]) > rounded;
        // One stamp that is too small, or cut in both directions, fails the whole set.
        if (!isReadable(box, stated) || (across && along))
            return false;
        any = true;
        // A cut at the left or top is where the part begins, one at the right or bottom where it
        // stops, both measured from the same edge. An uncut stamp adds nothing.
        for (int i = 0; i < 2; ++i)
            if (sides[along][i] > rounded)
                ends[along][i].push_back(i ? 1 - sides[along][i] : sides[along][i]);
    }
    // Sorted, so that the order of the stamps doesn't matter. Three equal parts stop at 0.33 and
    // 0.67 and begin at 0.33 and 0.67, which fits. A left half alone stops at 0.5 with nothing
    // beginning there, and fails.
    for (auto &[begins, stops] : ends) {
        std::sort(begins.begin(), begins.end());
        std::sort(stops.begin(), stops.end());
        any = any
            && std::equal(begins.begin(), begins.end(), stops.begin(), stops.end(),
                [=](float one, float other) { return std::fabs(one - other) < rounded; });
    }
    return any;
}

// ---- annotations, which show any picture ----

bool isPictureOf(fz_context *ctx, ofd_annot *annot, fz_image *picture, fz_rect box)
{
    // Draws this one annotation, not the rest of the page, over the area of the box.
    return kw_on_paper(
        ctx, fz_transform_rect(box, ofd_page_to_device(annot->page, fz_identity)), kw_alike_side,
        [&](fz_device *device, fz_matrix matrix) {
            ofd_run_page(ctx, annot->page, device, matrix, nullptr, "View", 0, annot);
        },
        [&](fz_pixmap *shown, fz_matrix) { // whole, and stretched as stamps are
            return kw_shows_picture(ctx, shown, picture, 0);
        });
}

ofd_annot *findAnnot(const ofd_page *page, const ofd_signature *signature)
{
    for (ofd_annot *annot : page->annots)
        if (ofd_is_named_by(signature, annot))
            return annot;
    return nullptr;
}

bool annotShowsSeal(fz_context *ctx, ofd_document *doc, ofd_signature *signature, fz_image *picture)
{
    // The caller has made sure that there is a stamp.
    const ofd_page_signature stamp = signature->stamps.front();
    const int number = ofd_stamp_page(doc, &stamp);
    ofd_page *page = number > 0 ? ofd_load_page(ctx, doc, number - 1) : nullptr;
    const bool crossed = signature->crossed, doubtful = signature->doubtful;
    // Remains true when the page or the annotation isn't found, as there is then no picture to
    // compare.
    bool shows = true;
    // Changed inside fz_try, which works by setjmp; without this its value could be lost after a
    // jump.
    fz_var(shows);
    signature->crossed = signature->doubtful = false; // without the mark of an earlier check
    fz_try(ctx)
    {
        ofd_annot *annot = page ? findAnnot(page, signature) : nullptr;
        if (annot)
            shows = isPictureOf(ctx, annot, picture, ofd_box_rect(stamp.box));
    }
    fz_always(ctx)
    {
        // Put back even when drawing raises, since the marks belong to the signature and not to
        // this check.
        signature->crossed = crossed;
        signature->doubtful = doubtful;
        fz_drop_page(ctx, page ? &page->super : nullptr);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return shows;
}

} // namespace

kw_finding<bool> ofd_shows_seal(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files)
{
    ses_seal stated;
    const bool readable = ses_read_seal(der_from(files.seal), &stated);
    return kw_find_out(ctx, "what a seal shows", false, [&] {
        ofd_seek_annot(ctx, doc, signature);
        // A signature that shows nothing can't show a wrong seal. This comes before the picture is
        // fetched, so a missing picture is no error then.
        if (signature->stamps.empty())
            return true;
        fz_image *const picture = ofd_seal_picture(ctx, doc, signature, &files);
        // Raises instead of answering false, so that being unable to look isn't taken for having
        // seen something else.
        if (!picture || !readable)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal's picture cannot be read");
        return signature->by_annot ? annotShowsSeal(ctx, doc, signature, picture)
                                   : isSeenWhole(ctx, doc, signature->stamps, stated);
    });
}

bool ofd_would_show_seal(fz_context *ctx, ofd_document *doc, const ofd_sign_request &request)
{
    ses_seal stated;
    if (!ses_read_seal(der_from(request.seal), &stated))
        return true; // nothing to be seen
    return kw_find_out(ctx, "what a new seal will show", false, [&] {
        // Without an annotation the requested stamps are measured as those of a finished signature
        // are. Else the annotation is compared within its own boundary, and kw_with drops the
        // picture made for that.
        return !request.annot
            ? isSeenWhole(ctx, doc, request.stamps, stated)
            : kw_with(ctx, ofd_picture_of_seal(ctx, stated), fz_drop_image, [&](fz_image *picture) {
                  return isPictureOf(
                      ctx, request.annot, picture, ofd_annot_get_boundary(request.annot, true));
              });
    }).value;
}
