// Programs make stamps and signs see-through by naming a colour of their palette. Where that has 16 colours
// or fewer MuPDF compares other numbers, and shows the ground. Can go once it compares those of the palette.
#include "engine/mupdf/loaded_image.h"

static fz_pixmap *newOpacity(fz_context *ctx, const fz_image *image, fz_stream *data)
{
    fz_pixmap *opacity = fz_new_pixmap(ctx, nullptr, image->w, image->h, nullptr, 1);
    if (!image->interpolate)
        opacity->flags &= ~FZ_PIXMAP_FLAG_INTERPOLATE;
    fz_try(ctx)
    {
        for (int y = 0; y < image->h; ++y) {
            unsigned char *to = opacity->samples + y * opacity->stride;
            for (int x = 0; x < image->w; ++x) {
                const int number = int(fz_read_bits(ctx, data, image->bpc));
                *to++ = number >= image->colorkey[0] && number <= image->colorkey[1] ? 0 : 255;
            }
            fz_sync_bits(ctx, data);
        }
    }
    fz_catch(ctx)
    {
        fz_drop_pixmap(ctx, opacity);
        fz_rethrow(ctx);
    }
    return opacity;
}

void kw_cut_out_color(fz_context *ctx, fz_image *image)
{
    fz_compressed_buffer *const buffer = fz_compressed_image_buffer(ctx, image);
    if (!buffer || !image->use_colorkey || image->mask || image->bpc > 4
        || !fz_colorspace_is_indexed(ctx, image->colorspace))
        return;
    fz_stream *data = nullptr;
    fz_pixmap *opacity = nullptr;
    fz_var(data);
    fz_var(opacity);
    fz_try(ctx)
    {
        data = fz_open_image_decomp_stream_from_buffer(ctx, buffer, nullptr);
        opacity = newOpacity(ctx, image, data);
        image->mask = fz_new_image_from_pixmap(ctx, opacity, nullptr);
        image->use_colorkey = 0;
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, opacity);
        fz_drop_stream(ctx, data);
    }
    fz_catch(ctx) fz_warn(ctx, "a picture keeps its ground: %s", fz_caught_message(ctx));
}
