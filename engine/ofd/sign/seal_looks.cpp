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

#include <climits>

void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    if (!signature->stamps.empty() || signature->plain || signature->annot_sought)
        return;
    signature->annot_sought = true;
    for (size_t i = 0; i < doc->pages.size() && signature->stamps.empty(); ++i)
        if (!ofd_page_get_annot_path(ctx, doc, doc->pages[i]).empty())
            fz_drop_page(ctx, &ofd_load_page(ctx, doc, int(i))->super);
}

namespace {

// ---- stamps, which show the seal's own picture ----

const int side = 96; // pixels of the whole seal

bool isInk(const fz_pixmap *seal, int x, int y)
{
    const int blank = 3 * 235;
    const unsigned char *pixel = seal->samples + y * seal->stride + x * seal->n;
    return pixel[0] + pixel[1] + pixel[2] < blank;
}

// The part of the page, in millimetres, where the stamp shows. Empty when its page is gone.
fz_rect shownPart(fz_context *ctx, ofd_document *doc, const ofd_page_signature &stamp, const ses_seal &stated)
{
    ofd_box page;
    const int number = ofd_stamp_page(doc, &stamp);
    if (number < 1 || ofd_get_page_box(ctx, doc, BOX_PHYSICAL, number, &page))
        return fz_empty_rect;
    const fz_rect seal = ofd_box_rect(ofd_stamp_shown_box(&stamp)), sheet = ofd_box_rect(page);
    fz_rect part = fz_intersect_rect(seal, sheet);
    // Nobody misses what a whole page has no room for, unless the seal was made larger for it.
    const float rounded = 1;
    if (seal.x0 <= sheet.x0 && seal.x1 >= sheet.x1 && stamp.box.w < float(stated.width) + rounded)
        part = { seal.x0, part.y0, seal.x1, part.y1 };
    if (seal.y0 <= sheet.y0 && seal.y1 >= sheet.y1 && stamp.box.h < float(stated.height) + rounded)
        part = { part.x0, seal.y0, part.x1, seal.y1 };
    return part;
}

bool isReadable(const ofd_box &box, const ses_seal &seal)
{
    const float least = 3; // mm
    const float own = seal.width > 0 && seal.height > 0 ? float(std::min(seal.width, seal.height))
                                                        : 2 * least;
    return std::min(box.w, box.h) >= std::min(least, own / 2);
}

// Of the pixels of the whole seal, from a part that is shown.
fz_irect pixelsOf(const ofd_box &box, fz_rect part)
{
    const auto pixel = [](float at, float length) { return std::clamp(int(at / length * side), 0, side); };
    return { pixel(part.x0 - box.x, box.w), pixel(part.y0 - box.y, box.h), pixel(part.x1 - box.x, box.w),
        pixel(part.y1 - box.y, box.h) };
}

// A seal across several pages shows a strip on each, which may be blank at its edge. Nothing else is.
bool isStrip(const fz_irect &part) { return part.x1 - part.x0 >= side - 1 || part.y1 - part.y0 >= side - 1; }

// How often each pixel of the seal shows. False where a stamp can hardly be seen.
bool countShown(fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const fz_pixmap *seal,
    const ses_seal &stated, std::vector<int> *times)
{
    for (const ofd_page_signature &stamp : signature.stamps) {
        const fz_rect part = shownPart(ctx, doc, stamp, stated);
        if (fz_is_empty_rect(part))
            continue;
        const fz_irect pixels = pixelsOf(stamp.box, part);
        bool any = false;
        for (int y = pixels.y0; y < pixels.y1; ++y)
            for (int x = pixels.x0; x < pixels.x1; ++x) {
                ++(*times)[size_t(y * side + x)];
                any = any || isInk(seal, x, y);
            }
        if (!isReadable(stamp.box, stated) || (!any && !isStrip(pixels)))
            return false;
    }
    return true;
}

// The stamps together show whole seals: all ink is seen, and all of it equally often. Else a part of the name
// could be another's. Strips may meet within a pixel.
bool isSeenWhole(fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const fz_pixmap *seal,
    const ses_seal &stated)
{
    std::vector<int> times(size_t(side) * side);
    if (!countShown(ctx, doc, signature, seal, stated, &times))
        return false;
    int least = INT_MAX, most = 0;
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            int few = INT_MAX, many = 0;
            for (int v = std::max(0, y - 1); isInk(seal, x, y) && v <= std::min(side - 1, y + 1); ++v)
                for (int u = std::max(0, x - 1); u <= std::min(side - 1, x + 1); ++u) {
                    few = std::min(few, times[size_t(v * side + u)]);
                    many = std::max(many, times[size_t(v * side + u)]);
                }
            if (many || few != INT_MAX) {
                least = std::min(least, many);
                most = std::max(most, few);
            }
        }
    return least > 0 && least != INT_MAX && least >= most;
}

// A picture on the page must not pass for the seal, under a stroke or two of it.
bool isOutweighed(fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const fz_pixmap *seal)
{
    const double own = kw_ink(seal);
    const int parts = PART_LAYERS | PART_TEMPLATES | (signature.by_annot ? 0 : PART_ANNOTS);
    const auto isBelow = [&](const ofd_page_signature &stamp) {
        const int number = ofd_stamp_page(doc, &stamp);
        const ofd_box shown = ofd_stamp_shown_box(&stamp);
        if (number < 1 || shown.w < stamp.box.w * kw_narrow_strip || shown.h < stamp.box.h * kw_narrow_strip)
            return false;
        return kw_with(ctx, &ofd_load_page(ctx, doc, number - 1)->super, fz_drop_page, [&](fz_page *loaded) {
            ofd_page *const page = ofd_page_from_fz_page(loaded);
            return kw_on_paper(
                ctx, fz_transform_rect(ofd_box_rect(shown), ofd_page_to_device(page, fz_identity)), side,
                [&](fz_device *device, fz_matrix matrix) {
                    ofd_run_page(ctx, page, device, matrix, nullptr, "View", parts);
                },
                [&](fz_pixmap *below, fz_matrix) { return kw_coloured_ink(below) > own; });
        });
    };
    return own < kw_dense_seal && std::any_of(signature.stamps.begin(), signature.stamps.end(), isBelow);
}

// ---- annotations, which show any picture ----

bool isPictureOf(fz_context *ctx, ofd_annot *annot, fz_image *picture, fz_rect box)
{
    return kw_on_paper(
        ctx, fz_transform_rect(box, ofd_page_to_device(annot->page, fz_identity)), kw_alike_side,
        [&](fz_device *device, fz_matrix matrix) {
            ofd_run_page(ctx, annot->page, device, matrix, nullptr, "View", 0, annot);
        },
        [&](fz_pixmap *shown, fz_matrix) { // whole, and stretched as stamps are
            auto *const drawn = new kw_drawn_seal(ctx, picture);
            return kw_with(
                ctx, drawn, kw_drop_drawn_seal, [&](kw_drawn_seal *seal) { return seal->shows(shown, 0); });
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
    const ofd_page_signature stamp = signature->stamps.front();
    const int number = ofd_stamp_page(doc, &stamp);
    ofd_page *page = number > 0 ? ofd_load_page(ctx, doc, number - 1) : nullptr;
    const bool crossed = signature->crossed, doubtful = signature->doubtful;
    bool shows = true;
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
        signature->crossed = crossed;
        signature->doubtful = doubtful;
        fz_drop_page(ctx, page ? &page->super : nullptr);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return shows;
}

bool showsAlone(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, fz_image *picture, const ses_seal &stated)
{
    const auto draw = [&](fz_device *device, fz_matrix matrix) {
        fz_fill_image(ctx, device, picture, matrix, 1, fz_default_color_params);
    };
    return kw_on_paper(ctx, fz_unit_rect, side, draw, [&](const fz_pixmap *seal, fz_matrix) {
        return (signature->by_annot ? annotShowsSeal(ctx, doc, signature, picture)
                                    : isSeenWhole(ctx, doc, *signature, seal, stated))
            && !isOutweighed(ctx, doc, *signature, seal);
    });
}

} // namespace

kw_finding<bool> ofd_shows_seal(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files)
{
    ses_seal stated;
    const bool readable = ses_read_seal(der_from(files.seal), &stated);
    return kw_find_out(ctx, "what a seal shows", false, [&] {
        ofd_seek_annot(ctx, doc, signature);
        if (signature->stamps.empty())
            return true;
        fz_image *const picture = ofd_seal_picture(ctx, doc, signature, &files);
        if (!picture || !readable)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal's picture cannot be read");
        return showsAlone(ctx, doc, signature, picture, stated);
    });
}

bool ofd_would_show_seal(fz_context *ctx, ofd_document *doc, const ofd_sign_request &request)
{
    ses_seal stated;
    ofd_signature signature;
    signature.stamps = request.stamps;
    if (!ses_read_seal(der_from(request.seal), &stated))
        return true; // nothing to be seen
    return kw_find_out(ctx, "what a new seal will show", false, [&] {
        return kw_with(ctx, ofd_picture_of_seal(ctx, stated), fz_drop_image, [&](fz_image *picture) {
            return request.annot
                ? isPictureOf(ctx, request.annot, picture, ofd_annot_get_boundary(request.annot, true))
                : showsAlone(ctx, doc, &signature, picture, stated);
        });
    }).value;
}
