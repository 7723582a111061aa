// An ink named None never prints (ISO 32000-2, 8.6.6.4). MuPDF shows what would stand in for it. Can go once
// it leaves such colours out.
#include "engine/mupdf/color_profile.h"

// As with a pattern that is not there, nothing is painted.
template <auto Choose> static void choose(pdf_processor *processor)
{
    static const auto real = processor->*Choose;
    processor->*Choose = [](fz_context *ctx, pdf_processor *own, const char *name, fz_colorspace *space) {
        real(ctx, own, kw_is_no_ink(ctx, space) ? "Pattern" : name, space);
    };
}

void kw_leave_out_no_ink(pdf_processor *processor)
{
    static const auto draw = processor->op_Do_image;
    choose<&pdf_processor::op_CS>(processor);
    choose<&pdf_processor::op_cs>(processor);
    processor->op_Do_image = [](fz_context *ctx, pdf_processor *own, const char *name, fz_image *image) {
        if (!kw_is_no_ink(ctx, image->colorspace))
            draw(ctx, own, name, image);
    };
}
