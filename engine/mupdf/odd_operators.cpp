// Other programs leave out what makes no sense in a drawing. MuPDF clips everything away where no path was
// drawn, and hides text that is to be painted in an unknown way. Can go once it does as they do.
#include "engine/mupdf/odd_operators.h"

namespace {

thread_local bool hasPath; // that waits for being painted

template <auto Operator> void drop(pdf_processor *processor)
{
    static const auto real = processor->*Operator;
    processor->*Operator = [](fz_context *ctx, pdf_processor *own) {
        hasPath = false;
        real(ctx, own);
    };
}

template <auto Operator> void demandPath(pdf_processor *processor)
{
    static const auto real = processor->*Operator;
    processor->*Operator = [](fz_context *ctx, pdf_processor *own) {
        if (hasPath)
            real(ctx, own);
    };
}

} // namespace

void kw_pass_over_odd_operators(pdf_processor *processor)
{
    static const auto moveTo = processor->op_m;
    static const auto rectangle = processor->op_re;
    static const auto textMode = processor->op_Tr;
    processor->op_m = [](fz_context *ctx, pdf_processor *own, float x, float y) {
        hasPath = true;
        moveTo(ctx, own, x, y);
    };
    processor->op_re = [](fz_context *ctx, pdf_processor *own, float x, float y, float width, float height) {
        hasPath = true;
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
}
