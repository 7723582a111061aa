// Browsers write masks whose transparency is turned round by a function (TR). MuPDF leaves the function out:
// bars lie over words that every other program shows. Can go once it does what the function says.
//
// A mask m becomes a mask of two greys: that of nothing everywhere, and over it, as far as m lets through,
// that of everything. For a function that is no straight line its ends count.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/actual_text.h"
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/layer_rules.h"
#include "engine/mupdf/odd_operators.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>

KW_REDIRECT(pdf_new_run_processor);
KW_REDIRECT(fz_begin_mask);
KW_REDIRECT(fz_end_mask);
KW_REDIRECT(fz_fill_path);

namespace {

// MuPDF keeps the number that says whether a mask goes by its brightness until the mask is drawn. Above that
// bit stand a mark and the two greys.
const int transferred = 2, nothingAt = 8, everythingAt = 16;

thread_local int transfer; // of the graphics state that is being read

float greyAt(int kind, int place) { return float(kind >> place & 255) / 255; }

int readTransfer(fz_context *ctx, pdf_obj *object)
{
    pdf_function *function = nullptr;
    int kind = 0;
    fz_var(function);
    fz_var(kind);
    fz_try(ctx)
    {
        function = pdf_load_function(ctx, object, 1, 1);
        for (const int place : { nothingAt, everythingAt }) {
            const float in = place == everythingAt;
            float out = in;
            pdf_eval_function(ctx, function, &in, 1, &out, 1);
            kind |= int((out > 0 ? std::min(out, 1.0f) : 0) * 255 + 0.5f) << place;
        }
    }
    fz_always(ctx) pdf_drop_function(ctx, function);
    fz_catch(ctx)
    {
        fz_warn(ctx, "a mask is drawn without its function: %s", fz_caught_message(ctx));
        return 0;
    }
    return kind == 255 << everythingAt ? 0 : kind | transferred;
}

void noteTransfer(fz_context *ctx, pdf_processor *, const char *, pdf_obj *state)
{
    pdf_obj *const function = pdf_dict_get(ctx, pdf_dict_get(ctx, state, PDF_NAME(SMask)), PDF_NAME(TR));
    transfer = pdf_is_dict(ctx, function) ? readTransfer(ctx, function) : 0;
}

bool isInTransferred(const fz_device *device)
{
    for (int i = device->container_len; i-- > 0;)
        if (device->container[i].type == fz_device_container_stack_is_mask)
            return device->container[i].user & transferred;
    return false;
}

bool isRectangle(fz_context *ctx, const fz_path *path)
{
    struct Parts {
        int rectangles, others;
    } parts = {};
    const auto other = [](fz_context *, void *found, float, float) { ++static_cast<Parts *>(found)->others; };
    fz_path_walker walker = {};
    walker.moveto = walker.lineto = other;
    walker.curveto = [](fz_context *, void *found, float, float, float, float, float, float) {
        ++static_cast<Parts *>(found)->others;
    };
    walker.closepath = [](fz_context *, void *) {};
    walker.rectto = [](fz_context *, void *found, float, float, float, float) {
        ++static_cast<Parts *>(found)->rectangles;
    };
    fz_walk_path(ctx, path, &walker, &parts);
    return parts.rectangles == 1 && !parts.others;
}

void fillEverywhere(fz_context *ctx, fz_device *device, fz_colorspace *colorspace, const float *color,
    float alpha, fz_color_params params)
{
    const float far = 1e6f;
    fz_path *all = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, all, -far, -far, far, far);
        __real_fz_fill_path(ctx, device, all, 0, fz_identity, colorspace, color, alpha, params);
    }
    fz_always(ctx) fz_drop_path(ctx, all);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

pdf_processor *__wrap_pdf_new_run_processor(fz_context *ctx, fz_device *device, fz_matrix ctm,
    const char *usage, pdf_gstate *state, fz_default_colorspaces *colors, fz_cookie *cookie)
{
    pdf_processor *const processor = __real_pdf_new_run_processor(
        ctx, device, ctm, usage, state, colors, cookie);
    static const auto real = processor->op_gs_SMask;
    kw_pass_over_odd_operators(processor);
    kw_part_text_by_layers(processor);
    kw_read_actual_text(processor);
    if (device->fill_path)
        kw_leave_out_no_ink(processor); // words that nobody sees are still found
    if (!device->fill_image && !device->fill_image_mask && !device->clip_image_mask) {
        processor->op_Do_image = nullptr; // who reads text alone need not wait for pictures
        processor->op_sh = device->fill_shade ? processor->op_sh : nullptr;
    }
    processor->op_gs_begin = noteTransfer;
    processor->op_gs_SMask = [](fz_context *c, pdf_processor *own, pdf_obj *mask, pdf_obj *resources,
                                 float *background, int luminosity) {
        real(c, own, mask, resources, background, luminosity | transfer);
    };
    return processor;
}

void __wrap_fz_begin_mask(fz_context *ctx, fz_device *device, fz_rect area, int luminosity,
    fz_colorspace *colorspace, const float *background, fz_color_params params)
{
    if (!(luminosity & transferred)) {
        __real_fz_begin_mask(ctx, device, area, luminosity, colorspace, background, params);
        return;
    }
    const float nothing = greyAt(luminosity, nothingAt);
    __real_fz_begin_mask(ctx, device, fz_infinite_rect, 1, fz_device_gray(ctx), &nothing, params);
    __real_fz_begin_mask(ctx, device, area, luminosity & 1, colorspace, background, params);
    device->container[device->container_len - 1].user = luminosity;
}

void __wrap_fz_end_mask(fz_context *ctx, fz_device *device)
{
    const int kind = device->container_len > 0 ? device->container[device->container_len - 1].user : 0;
    __real_fz_end_mask(ctx, device);
    if (!(kind & transferred))
        return;
    const float everything = greyAt(kind, everythingAt);
    fillEverywhere(ctx, device, fz_device_gray(ctx), &everything, 1, fz_default_color_params);
    fz_pop_clip(ctx, device);
    __real_fz_end_mask(ctx, device);
}

// What lies below begins and ends with whole pixels when it is a gradient or a picture: so does a rectangle
// that takes it away, or a line would be left round it.
void __wrap_fz_fill_path(fz_context *ctx, fz_device *device, const fz_path *path, int even_odd, fz_matrix ctm,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    if (!isInTransferred(device) || !fz_is_rectilinear(ctm) || !isRectangle(ctx, path)) {
        __real_fz_fill_path(ctx, device, path, even_odd, ctm, colorspace, color, alpha, params);
        return;
    }
    fz_clip_path(ctx, device, path, even_odd, ctm, fz_infinite_rect);
    fillEverywhere(ctx, device, colorspace, color, alpha, params);
    fz_pop_clip(ctx, device);
}
