#include "engine/pdf/sign_looks.h"

#include "crypto/ses.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/pdf/fields.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

const float longestSide = 96; // pixels of what is compared: enough to tell two seals apart

fz_pixmap *newPaper(fz_context *ctx, int width, int height)
{
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), width, height, nullptr, 0);
    fz_clear_pixmap_with_value(ctx, pixels, 0xff);
    return pixels;
}

// Runs `draw(device)` on the pixmap.
template <class Draw> void drawOn(fz_context *ctx, fz_pixmap *pixels, const Draw &draw)
{
    fz_device *device = fz_new_draw_device(ctx, fz_identity, pixels);
    fz_try(ctx)
    {
        draw(device);
        fz_close_device(ctx, device);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Calls `look(page, widget)` for what the signature shows, until that answers false. It may raise.
template <class Look>
void forEachWidget(fz_context *ctx, pdf_document *pdf, const ofd_signature *signature, const Look &look)
{
    for (size_t i = 0; i < signature->stamps.size(); ++i) {
        const int number = kw_pdf_stamp_page(ctx, pdf, &signature->stamps[i]);
        fz_page *page = number > 0 ? kw_pdf_load_filled_page(ctx, &pdf->super, number - 1) : nullptr;
        bool go = true;
        fz_var(go);
        fz_try(ctx)
        {
            pdf_page *shown = page ? pdf_page_from_fz_page(ctx, page) : nullptr;
            pdf_annot *widget = shown ? pdf_first_widget(ctx, shown) : nullptr;
            for (; widget && go; widget = pdf_next_widget(ctx, widget))
                if (kw_pdf_signature_field_id(ctx, pdf_annot_obj(ctx, widget)) == signature->id
                    && !fz_is_empty_rect(pdf_bound_widget(ctx, widget)))
                    go = look(shown, number, widget);
        }
        fz_always(ctx) fz_drop_page(ctx, page);
        fz_catch(ctx) fz_rethrow(ctx);
        if (!go)
            return;
    }
}

// From the page to pixels, with the widget's corner at 0, 0.
fz_matrix toPixels(fz_rect box, float side, int *width, int *height)
{
    const float w = box.x1 - box.x0, h = box.y1 - box.y0, scale = side / std::max(w, h);
    *width = std::max(1, int(std::lround(w * scale)));
    *height = std::max(1, int(std::lround(h * scale)));
    return fz_concat(fz_translate(-box.x0, -box.y0), fz_scale(float(*width) / w, float(*height) / h));
}

// Whether the picture is, from that column on, what is shown. Edges and colours may differ a little.
bool isAlike(const fz_pixmap *shown, const fz_pixmap *seal, int column)
{
    int64_t difference = 0, ink = 0;
    for (int y = 0; y < shown->h; ++y) {
        const unsigned char *a = shown->samples + y * shown->stride,
                            *b = seal->samples + y * seal->stride + ptrdiff_t(column) * seal->n;
        for (int x = 0; x < shown->w * shown->n; ++x) {
            difference += std::abs(a[x] - b[x]);
            ink += 255 - b[x];
        }
    }
    return difference * 8 <= ink + int64_t(shown->w) * shown->h * shown->n * 8;
}

// A seal across several pages shows a part of its width on each.
bool showsPart(fz_context *ctx, const fz_pixmap *shown, fz_image *picture, float ratio, int turn)
{
    const bool lies = turn % 180;
    const int height = lies ? shown->w : shown->h, width = lies ? shown->h : shown->w;
    const int whole = std::max(width, int(std::lround(float(height) * ratio)));
    fz_pixmap *seal = newPaper(ctx, lies ? height : whole, lies ? whole : height);
    bool alike = false;
    fz_var(alike);
    fz_try(ctx)
    {
        const fz_matrix turned = fz_concat(fz_translate(-0.5f, -0.5f), fz_rotate(float(turn)));
        const fz_matrix place = fz_concat(
            fz_concat(turned, fz_translate(0.5f, 0.5f)), fz_scale(float(seal->w), float(seal->h)));
        drawOn(ctx, seal, [&](fz_device *device) {
            fz_fill_image(ctx, device, picture, place, 1, fz_default_color_params);
        });
        for (int at = 0; !alike && at + width <= whole; ++at) {
            if (!lies) {
                alike = isAlike(shown, seal, at);
                continue;
            }
            fz_pixmap rows = *seal; // the same pixels from that row on
            rows.samples += ptrdiff_t(at) * seal->stride;
            alike = isAlike(shown, &rows, 0);
        }
    }
    fz_always(ctx) { fz_drop_pixmap(ctx, seal); }
    fz_catch(ctx) fz_rethrow(ctx);
    return alike;
}

bool showsPicture(fz_context *ctx, pdf_annot *widget, fz_image *picture, float ratio)
{
    int width = 0, height = 0;
    const fz_matrix matrix = toPixels(pdf_bound_widget(ctx, widget), longestSide, &width, &height);
    fz_pixmap *shown = newPaper(ctx, width, height);
    bool alike = false;
    fz_var(alike);
    fz_try(ctx)
    {
        drawOn(ctx, shown, [&](fz_device *device) { pdf_run_annot(ctx, widget, device, matrix, nullptr); });
        for (int turn = 0; turn < 360 && !alike; turn += 90)
            alike = showsPart(ctx, shown, picture, ratio, turn);
    }
    fz_always(ctx) fz_drop_pixmap(ctx, shown);
    fz_catch(ctx) fz_rethrow(ctx);
    return alike;
}

// Dark parts of the page that are light below the picture.
int countHidden(const fz_pixmap *before, const fz_pixmap *after)
{
    int count = 0;
    for (int y = 0; y < before->h; ++y)
        for (int x = 0; x < before->w; ++x) {
            const unsigned char *a = before->samples + y * before->stride + x * 3,
                                *b = after->samples + y * after->stride + x * 3;
            const int dark = a[0] + a[1] + a[2], now = b[0] + b[1] + b[2];
            count += dark < 3 * 128 && now - dark > 3 * 64;
        }
    return count;
}

bool hidesContent(fz_context *ctx, pdf_page *page, pdf_annot *widget)
{
    const float small = 600; // text is read at that size
    const int fewest = 12;   // pixels: a letter has more
    int width = 0, height = 0;
    const fz_rect box = pdf_bound_widget(ctx, widget);
    const fz_matrix matrix = toPixels(
        box, std::min(small, std::max(box.x1 - box.x0, box.y1 - box.y0)), &width, &height);
    fz_pixmap *pixels = newPaper(ctx, width, height), *before = nullptr;
    bool hides = false;
    fz_var(before);
    fz_var(hides);
    fz_try(ctx)
    {
        drawOn(ctx, pixels,
            [&](fz_device *device) { pdf_run_page_contents(ctx, page, device, matrix, nullptr); });
        before = fz_clone_pixmap(ctx, pixels);
        drawOn(ctx, pixels, [&](fz_device *device) { pdf_run_annot(ctx, widget, device, matrix, nullptr); });
        hides = countHidden(before, pixels) >= fewest;
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, before);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return hides;
}

fz_image *pictureOf(fz_context *ctx, const ses_seal &seal)
{
    fz_buffer *bytes = fz_new_buffer_from_copied_data(ctx, seal.picture.data, seal.picture.size);
    fz_image *picture = nullptr;
    fz_try(ctx) picture = ofd_new_seal_picture(ctx, bytes);
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
    return picture;
}

} // namespace

bool kw_pdf_shows_seal(
    fz_context *ctx, pdf_document *pdf, const ofd_signature *signature, const std::string &seal)
{
    ses_seal read;
    if (!ses_read_seal(der_from(seal), &read) || !read.picture.size)
        return true;
    const ses_seal *known = &read;
    fz_image *picture = nullptr;
    bool shows = true;
    fz_var(picture);
    fz_var(shows);
    fz_try(ctx)
    {
        picture = pictureOf(ctx, *known);
        const float ratio = known->width > 0 && known->height > 0 ? float(known->width) / float(known->height)
                                                                  : float(picture->w) / float(picture->h);
        forEachWidget(ctx, pdf, signature, [&](pdf_page *, int, pdf_annot *widget) {
            return shows = showsPicture(ctx, widget, picture, ratio);
        });
    }
    fz_always(ctx) fz_drop_image(ctx, picture);
    fz_catch(ctx) fz_warn(ctx, "cannot compare a seal with its picture: %s", fz_caught_message(ctx));
    return shows;
}

int kw_pdf_hides_content(fz_context *ctx, pdf_document *pdf, const ofd_signature *signature)
{
    int found = 0;
    fz_var(found);
    fz_try(ctx) forEachWidget(ctx, pdf, signature, [&](pdf_page *page, int number, pdf_annot *widget) {
        found = hidesContent(ctx, page, widget) ? number : 0;
        return found == 0;
    });
    fz_catch(ctx) fz_warn(ctx, "cannot see what a signature hides: %s", fz_caught_message(ctx));
    return found;
}
