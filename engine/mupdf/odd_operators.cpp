// What makes no sense in a drawing. Where no path was drawn MuPDF clips everything away, text that is to be
// painted in an unknown way it hides, and of too many numbers it takes the first: all other programs pass
// over the clip and the way, and take the last numbers. Can go once it does as they do.
#include "engine/mupdf/odd_operators.h"

#include <algorithm>
#include <utility>

namespace {

thread_local bool hasPath;                                           // that waits for being painted
thread_local void (*earlyClip)(fz_context *ctx, pdf_processor *own); // stood before its path

void beginPath(fz_context *ctx, pdf_processor *own)
{
    hasPath = true;
    if (earlyClip)
        earlyClip(ctx, own);
    earlyClip = nullptr;
}

void endPath()
{
    hasPath = false;
    earlyClip = nullptr;
}

template <auto Operator> void drop(pdf_processor *processor)
{
    static const auto real = processor->*Operator;
    processor->*Operator = [](fz_context *ctx, pdf_processor *own) {
        endPath();
        real(ctx, own);
    };
}

template <auto Operator> void demandPath(pdf_processor *processor)
{
    static const auto real = processor->*Operator;
    processor->*Operator = [](fz_context *ctx, pdf_processor *own) {
        if (hasPath)
            real(ctx, own);
        else
            earlyClip = real;
    };
}

// Callers within MuPDF have values of their own.
template <size_t Count> void correct(float (&values)[Count])
{
    const kw_operands &read = kw_read_operands;
    if (read.count > int(Count) && std::equal(values, values + Count, read.first))
        for (size_t i = 0; i < Count; ++i)
            values[i] = read.last[(size_t(read.count) - Count + i) % kw_operands::most];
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

template <auto... Operators> void countAll(pdf_processor *processor)
{
    (counted<std::remove_reference_t<decltype(processor->*Operators)>>::template wrap<Operators>(processor),
        ...);
}

} // namespace

void kw_pass_over_odd_operators(pdf_processor *processor)
{
    endPath();
    static const auto moveTo = processor->op_m;
    static const auto rectangle = processor->op_re;
    static const auto textMode = processor->op_Tr;
    processor->op_m = [](fz_context *ctx, pdf_processor *own, float x, float y) {
        beginPath(ctx, own);
        moveTo(ctx, own, x, y);
    };
    processor->op_re = [](fz_context *ctx, pdf_processor *own, float x, float y, float width, float height) {
        beginPath(ctx, own);
        rectangle(ctx, own, x, y, width, height);
    };
    processor->op_Tr = [](fz_context *ctx, pdf_processor *own, int mode) {
        if (mode >= 0 && mode <= 7)
            textMode(ctx, own, mode);
    };
    demandPath<&pdf_processor::op_W>(processor);
    demandPath<&pdf_processor::op_Wstar>(processor);
    drop<&pdf_processor::op_n>(processor);
    drop<&pdf_processor::op_S>(processor);
    drop<&pdf_processor::op_s>(processor);
    drop<&pdf_processor::op_F>(processor);
    drop<&pdf_processor::op_f>(processor);
    drop<&pdf_processor::op_fstar>(processor);
    drop<&pdf_processor::op_B>(processor);
    drop<&pdf_processor::op_Bstar>(processor);
    drop<&pdf_processor::op_b>(processor);
    drop<&pdf_processor::op_bstar>(processor);
    using one = pdf_processor;
    countAll<&one::op_w, &one::op_cm, &one::op_m, &one::op_l, &one::op_c, &one::op_v, &one::op_y, &one::op_re,
        &one::op_Tc, &one::op_Tw, &one::op_Tz, &one::op_TL, &one::op_Ts, &one::op_Tr, &one::op_Td,
        &one::op_TD, &one::op_Tm, &one::op_G, &one::op_g, &one::op_RG, &one::op_rg, &one::op_K, &one::op_k>(
        processor);
}
