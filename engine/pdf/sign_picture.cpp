#include "engine/pdf/sign_picture.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <array>

namespace {

// What shows nothing gets the colour of the rest: where a reader makes the picture smaller, that comes into
// its edges, and thin lines would turn pale.
std::array<unsigned char, 3> meanColor(const fz_pixmap *source)
{
    uint64_t sums[4] = {};
    for (int y = 0; y < source->h; ++y)
        for (int x = 0; x < source->w * 4; ++x)
            sums[x % 4] += source->samples[y * source->stride + x];
    std::array<unsigned char, 3> mean = { 255, 255, 255 };
    for (size_t i = 0; sums[3] && i < 3; ++i)
        mean[i] = (unsigned char)std::min<uint64_t>(255, sums[i] * 255 / sums[3]);
    return mean;
}

// MuPDF writes pictures without their alpha, so colours and alpha become pictures of their own.
void divide(fz_pixmap *source, fz_pixmap *color, fz_pixmap *alpha)
{
    const std::array<unsigned char, 3> mean = meanColor(source);
    for (int y = 0; y < source->h; ++y) {
        const unsigned char *from = source->samples + y * source->stride;
        unsigned char *to = color->samples + y * color->stride, *mask = alpha->samples + y * alpha->stride;
        for (int x = 0; x < source->w; ++x, from += 4, to += 3) {
            mask[x] = from[3];
            for (int i = 0; i < 3; ++i) // they were multiplied by it
                to[i] = from[3] ? (unsigned char)std::min(255, from[i] * 255 / from[3]) : mean[size_t(i)];
        }
    }
}

fz_image *withMask(fz_context *ctx, fz_pixmap *pixels)
{
    fz_pixmap *rgb = nullptr, *color = nullptr, *alpha = nullptr;
    fz_image *mask = nullptr, *image = nullptr;
    fz_var(rgb);
    fz_var(color);
    fz_var(alpha);
    fz_var(mask);
    fz_var(image);
    fz_try(ctx)
    {
        rgb = fz_convert_pixmap(
            ctx, pixels, fz_device_rgb(ctx), nullptr, nullptr, fz_default_color_params, 1);
        color = fz_new_pixmap(ctx, fz_device_rgb(ctx), rgb->w, rgb->h, nullptr, 0);
        alpha = fz_new_pixmap(ctx, fz_device_gray(ctx), rgb->w, rgb->h, nullptr, 0);
        divide(rgb, color, alpha);
        mask = fz_new_image_from_pixmap(ctx, alpha, nullptr);
        image = fz_new_image_from_pixmap(ctx, color, mask);
    }
    fz_always(ctx)
    {
        fz_drop_image(ctx, mask);
        fz_drop_pixmap(ctx, alpha);
        fz_drop_pixmap(ctx, color);
        fz_drop_pixmap(ctx, rgb);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return image;
}

// MuPDF compresses only files that it writes anew.
void compress(fz_context *ctx, pdf_document *pdf, pdf_obj *picture)
{
    if (!picture || pdf_dict_get(ctx, picture, PDF_NAME(Filter)))
        return;
    fz_buffer *plain = pdf_load_raw_stream(ctx, picture);
    fz_try(ctx) kw_pdf_put_packed(ctx, pdf, picture, plain);
    fz_always(ctx) fz_drop_buffer(ctx, plain);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

pdf_obj *kw_pdf_add_seal_picture(fz_context *ctx, pdf_document *pdf, const unsigned char *data, size_t length)
{
    if (!data || !length)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal has no picture");
    fz_buffer *buffer = fz_new_buffer_from_copied_data(ctx, data, length);
    fz_image *image = nullptr, *masked = nullptr;
    fz_pixmap *pixels = nullptr;
    pdf_obj *object = nullptr;
    fz_var(image);
    fz_var(masked);
    fz_var(pixels);
    fz_try(ctx)
    {
        image = ofd_new_seal_picture(ctx, buffer);
        pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
        masked = pixels->alpha ? withMask(ctx, pixels) : fz_keep_image(ctx, image);
        object = pdf_add_image(ctx, pdf, masked);
        compress(ctx, pdf, object);
        compress(ctx, pdf, pdf_dict_get(ctx, object, PDF_NAME(SMask)));
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, pixels);
        fz_drop_image(ctx, masked);
        fz_drop_image(ctx, image);
        fz_drop_buffer(ctx, buffer);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return object;
}

pdf_obj *kw_pdf_add_stamp_appearance(
    fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const ofd_page_signature *stamp, int turned)
{
    const ofd_box &box = stamp->box, &clip = stamp->clip;
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 2), *look = nullptr;
    fz_buffer *content = nullptr;
    fz_var(content);
    fz_try(ctx)
    {
        pdf_dict_puts(ctx, pdf_dict_put_dict(ctx, resources, PDF_NAME(XObject), 1), "Seal", picture);
        // As ink: the text below stays readable.
        pdf_obj *states = pdf_dict_put_dict(ctx, resources, PDF_NAME(ExtGState), 1);
        pdf_obj *ink = pdf_new_dict(ctx, pdf, 1);
        pdf_dict_puts_drop(ctx, states, "Ink", ink);
        pdf_dict_put(ctx, ink, PDF_NAME(BM), PDF_NAME(Multiply));
        content = fz_new_buffer(ctx, 64);
        fz_append_printf(ctx, content, "/Ink gs q %g 0 0 %g %g %g cm /Seal Do Q", box.w, box.h, -clip.x,
            clip.y + clip.h - box.h);
        look = pdf_new_xobject(
            ctx, pdf, fz_make_rect(0, 0, clip.w, clip.h), fz_rotate(float(turned)), resources, content);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, content);
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return look;
}
