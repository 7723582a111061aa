// What makes no sense in a drawing. Can go once MuPDF does as the standard says, here ISO 32000-2, 7.8.2 and
// 8.5:
// - Operands stand immediately before their operator: of too many numbers the last ones count.
// - A clip belongs to the path that is painted next. Where there is none MuPDF clips everything away; and it
//   forgets the clip that stands before its path, as drawings in TeX Live 2022 have it (blocks1a.pdf). And it
//   clips what a pattern or a mask draws in place of the page, when the path is painted with one.
// - A line has no width below 0 (8.4.3.2). MuPDF then draws none.
// - Dashes that begin before their line go on from there (8.4.3.6). MuPDF draws a solid line.
// - A path ends with its drawing. MuPDF has that of a form go on in the page.
// - What is painted lies over the text before it. MuPDF keeps the text back until its end (ET).
// - Text goes on behind letters that are filled with a pattern of letters. MuPDF loses its place there.
#include "engine/mupdf/odd_operators.h"

#include "engine/mupdf/drawer.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

struct Path { // that waits for being painted
    const pdf_processor *processor;
    bool begun;
    void (*clip)(fz_context *ctx, pdf_processor *own);
    Path *outer;
};

thread_local Path *paths; // of the processors that the thread has

Path **placeOf(const pdf_processor *own)
{
    Path **place = &paths;
    while ((*place)->processor != own)
        place = &(*place)->outer;
    return place;
}

Path *pathOf(const pdf_processor *own) { return *placeOf(own); }

// Steps that end the path draw it; then it is there again.
template <class Steps> void keepPath(fz_context *ctx, pdf_processor *own, const Steps &steps)
{
    kw_drawer &drawer = *kw_drawer_of(own);
    fz_path *const path = fz_keep_path(ctx, drawer.path);
    fz_try(ctx) steps();
    fz_catch(ctx)
    {
        fz_drop_path(ctx, path);
        fz_rethrow(ctx);
    }
    fz_drop_path(ctx, drawer.path);
    drawer.path = path;
}

struct Odd {
    using one = pdf_processor;

    template <auto Operator> static void paint(pdf_processor *processor)
    {
        static const auto real = processor->*Operator;
        static const auto endText = processor->op_ET;
        static const auto end = processor->op_n;
        processor->*Operator = [](fz_context *ctx, pdf_processor *own) {
            Path *const path = pathOf(own);
            const Path ended = *path;
            path->begun = false;
            path->clip = nullptr;
            endText(ctx, own);
            if (!ended.begun)
                return;
            const bool paints = ended.clip && real != end;
            if (paints)
                keepPath(ctx, own, [=] { real(ctx, own); });
            if (ended.clip)
                ended.clip(ctx, own);
            (paints ? end : real)(ctx, own);
        };
    }

    template <auto Operator> static void clip(pdf_processor *processor)
    {
        static const auto real = processor->*Operator;
        processor->*Operator = [](fz_context *, pdf_processor *own) { pathOf(own)->clip = real; };
    }

    // Callers within MuPDF have values of their own.
    template <size_t Count> static void correct(float (&values)[Count])
    {
        const kw_operands *const read = kw_read_operands;
        if (read && read->count > int(Count) && std::equal(values, values + Count, read->all))
            std::copy_n(read->all + read->count - Count, Count, values);
    }

    template <class Function> struct counted;
    template <class... Values> struct counted<void (*)(fz_context *, pdf_processor *, Values...)> {
        using function = void (*)(fz_context *, pdf_processor *, Values...);

        template <size_t... Places>
        static void call(function real, fz_context *ctx, pdf_processor *own, const float *values,
            std::index_sequence<Places...>)
        {
            real(ctx, own, Values(values[Places])...);
        }
        template <auto Operator> static void wrap(pdf_processor *processor)
        {
            static const function real = processor->*Operator;
            processor->*Operator = [](fz_context *ctx, pdf_processor *own, Values... stated) {
                float values[] = { float(stated)... };
                correct(values);
                call(real, ctx, own, values, std::index_sequence_for<Values...>());
            };
        }
    };
    template <auto... Operators> static void countAll(pdf_processor *processor)
    {
        (counted<std::remove_reference_t<decltype(processor->*Operators)>>::template wrap<Operators>(
             processor),
            ...);
    }

    // What the device of the processor has no use for is null.
    template <class Function> struct picture;
    template <class... Values> struct picture<void (*)(fz_context *, pdf_processor *, Values...)> {
        template <auto Operator> static void wrap(pdf_processor *processor)
        {
            if (!(processor->*Operator))
                return;
            static const auto real = processor->*Operator;
            static const auto endText = processor->op_ET;
            processor->*Operator = [](fz_context *ctx, pdf_processor *own, Values... values) {
                endText(ctx, own);
                real(ctx, own, values...);
            };
        }
    };
    template <auto... Operators> static void endTextBefore(pdf_processor *processor)
    {
        (picture<std::remove_reference_t<decltype(processor->*Operators)>>::template wrap<Operators>(
             processor),
            ...);
    }

    static void dropPath(fz_context *ctx, pdf_processor *own)
    {
        pathOf(own)->clip = nullptr;
        own->op_n(ctx, own);
    }

    static void passOver(pdf_processor *processor)
    {
        paths = new Path{ processor, false, nullptr, paths };
        static const auto drop = processor->drop_processor;
        processor->drop_processor = [](fz_context *c, pdf_processor *own) {
            Path **const place = placeOf(own), *const path = *place;
            *place = path->outer;
            delete path;
            drop(c, own);
        };

        static const auto width = processor->op_w;
        static const auto moveTo = processor->op_m;
        static const auto rectangle = processor->op_re;
        static const auto textMode = processor->op_Tr;
        static const auto form = processor->op_Do_form;
        static const auto end = processor->op_END;
        processor->op_w = [](fz_context *c, pdf_processor *own, float stated) {
            width(c, own, std::fabs(stated));
        };
        processor->op_m = [](fz_context *c, pdf_processor *own, float x, float y) {
            pathOf(own)->begun = true;
            moveTo(c, own, x, y);
        };
        processor->op_re = [](fz_context *c, pdf_processor *own, float x, float y, float width,
                               float height) {
            pathOf(own)->begun = true;
            rectangle(c, own, x, y, width, height);
        };
        static const auto dashes = processor->op_d;
        processor->op_d = [](fz_context *c, pdf_processor *own, pdf_obj *lengths, float phase) {
            float all = 0;
            for (int i = 0; i < pdf_array_len(c, lengths); ++i)
                all += 2 * std::fabs(pdf_array_get_real(c, lengths, i));
            dashes(c, own, lengths, phase < 0 && all > 0 ? std::fmod(phase, all) + all : phase);
        };
        processor->op_Tr = [](fz_context *c, pdf_processor *own, int mode) {
            if (mode >= 0 && mode <= 7)
                textMode(c, own, mode);
        };
        processor->op_Do_form = [](fz_context *c, pdf_processor *own, const char *name, pdf_obj *drawn,
                                    pdf_obj *resources) {
            const int hidden = own->hidden;
            dropPath(c, own);
            form(c, own, name, drawn, resources);
            own->hidden = hidden; // a layer ends with its drawing, too
        };
        processor->op_END = [](fz_context *c, pdf_processor *own) {
            dropPath(c, own);
            if (end)
                end(c, own);
        };
        clip<&one::op_W>(processor);
        clip<&one::op_Wstar>(processor);
        paint<&one::op_S>(processor);
        paint<&one::op_s>(processor);
        paint<&one::op_F>(processor);
        paint<&one::op_f>(processor);
        paint<&one::op_fstar>(processor);
        paint<&one::op_B>(processor);
        paint<&one::op_Bstar>(processor);
        paint<&one::op_b>(processor);
        paint<&one::op_bstar>(processor);
        paint<&one::op_n>(processor); // the others know it as it was
        countAll<&one::op_w, &one::op_cm, &one::op_m, &one::op_l, &one::op_c, &one::op_v, &one::op_y,
            &one::op_re, &one::op_Tc, &one::op_Tw, &one::op_Tz, &one::op_TL, &one::op_Ts, &one::op_Tr,
            &one::op_Td, &one::op_TD, &one::op_Tm, &one::op_G, &one::op_g, &one::op_RG, &one::op_rg,
            &one::op_K, &one::op_k>(processor);
        endTextBefore<&one::op_sh, &one::op_BI, &one::op_Do_image>(processor);
    }
};

} // namespace

void kw_pass_over_odd_operators(pdf_processor *processor) { Odd::passOver(processor); }

pdf_text_object_state *kw_text_drawn_by(pdf_processor *processor)
{
    const Path *path = paths;
    while (path && path->processor != processor)
        path = path->outer;
    return path ? &kw_drawer_of(processor)->text : nullptr;
}
