// Whether something lies over a drawing like a sheet of paper, so that nobody sees what is below.
#ifndef ENGINE_FITZ_COVERED_H
#define ENGINE_FITZ_COVERED_H

#include "engine/fitz/errors.h"
#include "engine/fitz/mupdf.h"
#include "engine/fitz/paper.h"

// From the page without and with what lies above, and that alone: whether there is content that makes no
// difference any more, below a sheet or below letters in the colour of the paper around it. What only lies
// across it hides nothing. Without `sheets`: as to the latter.
bool kw_hides_content(const fz_pixmap *before, const fz_pixmap *after, const fz_pixmap *above, bool sheets);

// What `draw(device, matrix)` touches of the page.
template <class Draw> fz_rect kw_drawn_box(fz_context *ctx, fz_rect page, const Draw &draw)
{
    fz_rect drawn = fz_empty_rect;
    kw_draw_and_drop(
        ctx, fz_new_bbox_device(ctx, &drawn), [&](fz_device *device) { draw(device, fz_identity); });
    return fz_intersect_rect(drawn, page);
}

// `judge(before, after, matrix)` sees the box, or one part of it after the other, without and with what lies
// above: always with so many pixels a point, however large it is. It may raise.
template <class Content, class Above, class Judge>
bool kw_judge_above(fz_context *ctx, fz_rect box, float pixels, const Content &content, const Above &above,
    const Judge &judge)
{
    const float side = 1600 / pixels, overlap = 4; // points
    const int most = 200,                          // parts
        across = int(std::min((box.x1 - box.x0) / side, float(most))) + 1,
              down = int(std::min((box.y1 - box.y0) / side, float(most))) + 1;
    if (across * down > most)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "what lies above is too large");
    for (int i = 0; i < across * down; ++i) {
        const float x = box.x0 + float(i % across) * side, y = box.y0 + float(i / across) * side;
        const fz_rect part = { x, y, std::min(x + side + overlap, box.x1),
            std::min(y + side + overlap, box.y1) };
        const auto judgePart = [&](fz_pixmap *before, fz_matrix matrix) {
            return kw_with_drawn(
                ctx, fz_clone_pixmap(ctx, before), [&](fz_device *device) { above(device, matrix); },
                [&](fz_pixmap *after) { return judge(before, after, matrix); });
        };
        if (!fz_is_empty_rect(part)
            && kw_on_paper(
                ctx, part, pixels * std::max(part.x1 - part.x0, part.y1 - part.y0), content, judgePart))
            return true;
    }
    return false;
}

// A device that notes whether anything but opaque white is drawn into it: then it doesn't only hide.
struct kw_white_device {
    fz_device super;
    bool says;
};
fz_device *kw_new_white_device(fz_context *ctx);

// Whether `draw(device)` draws something, and does no more than hide what lies below. It may raise.
template <class Draw> bool kw_only_hides(fz_context *ctx, const Draw &draw)
{
    return kw_with(ctx, kw_new_white_device(ctx), fz_drop_device, [&](fz_device *device) {
        draw(device);
        fz_close_device(ctx, device);
        return !reinterpret_cast<kw_white_device *>(device)->says;
    });
}

// Whether two pictures of one size say the same: every dot of one is on the other, too.
bool kw_says_the_same(const fz_pixmap *a, const fz_pixmap *b, int difference = 112);

#endif
