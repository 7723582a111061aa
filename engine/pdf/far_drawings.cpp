/*
 * Runs a page's content through a processor that draws nothing but keeps the current matrix, and
 * reports whether huge numbers cancel out to a place near the page. The operators that move the
 * matrix or name a place end up in turn() or look(), which set `far` for good. Forms are run
 * through the same processor, so their places count too.
 */
#include "engine/pdf/far_drawings.h"

#include <algorithm>
#include <cmath>

namespace {

struct Matrix {
    double a, b, c, d, e, f;
};

// Follows places on their way to the page. Those that stay far away do no harm, such as the end of a line.
struct Reach {
    // Must stay the first member: MuPDF hands back a pointer to it, which reach() casts to the
    // whole.
    pdf_processor super;
    static const int deepest = 100;
    Matrix matrix[deepest];
    int depth, forms; // saved states, and drawings within each other
    bool far;

    void look(double x, double y)
    {
        // Takes the three terms of one coordinate. With x = 3000000, a = 1 and e = -2999900 the
        // sum is 100, on the page, so the place is far. With e = 0 it is 3000000, stays away and
        // does no harm.
        const auto cancels = [](double first, double second, double third) {
            const double farthest = 2e6, onPage = 1e5; // an eighth of a point is lost there
            return std::max({ std::fabs(first), std::fabs(second), std::fabs(third) }) > farthest
                && std::fabs(first + second + third) < onPage;
        };
        const Matrix &m = matrix[depth];
        far = far || cancels(x * m.a, y * m.c, m.e) || cancels(x * m.b, y * m.d, m.f);
    }
    void save()
    {
        // Saves beyond the last slot are ignored, so that content cannot write behind the array.
        if (depth + 1 < deepest) {
            matrix[depth + 1] = matrix[depth];
            ++depth;
        }
    }
    void restore() { depth = std::max(depth - 1, 0); }
    void turn(fz_matrix by)
    {
        // The shift is itself a place in the old coordinates, so it is looked at before the matrix
        // changes.
        look(by.e, by.f);
        Matrix &m = matrix[depth];
        // The new matrix works first, then the old one. The whole list is computed before it is
        // assigned, so no term sees a changed `m`.
        m = { by.a * m.a + by.b * m.c, by.a * m.b + by.b * m.d, by.c * m.a + by.d * m.c,
            by.c * m.b + by.d * m.d, by.e * m.a + by.f * m.c + m.e, by.e * m.b + by.f * m.d + m.f };
    }
};

Reach &reach(pdf_processor *processor) { return *reinterpret_cast<Reach *>(processor); }

void lookAt(fz_context *, pdf_processor *own, float x, float y) { reach(own).look(x, y); }

void drawForm(fz_context *ctx, pdf_processor *own, const char *, pdf_obj *form, pdf_obj *resources)
{
    const int deepest = 20;
    Reach &all = reach(own);
    // Ends forms that draw themselves.
    if (all.forms >= deepest)
        return;
    const int before = all.depth;
    const fz_matrix matrix = pdf_xobject_matrix(ctx, form);
    pdf_obj *const its = pdf_xobject_resources(ctx, form);
    all.save();
    all.turn(matrix);
    ++all.forms;
    pdf_process_contents(ctx, own, pdf_get_bound_document(ctx, form), its ? its : resources, form, nullptr);
    --all.forms;
    // Undoes this function's save and whatever the form saved without restoring.
    all.depth = before;
}

} // namespace

bool kw_pdf_draws_from_far(fz_context *ctx, pdf_document *pdf, pdf_obj *page)
{
    Reach *all = static_cast<Reach *>(pdf_new_processor(ctx, sizeof(Reach)));
    pdf_processor &super = all->super;
    all->matrix[0] = { 1, 0, 0, 1, 0, 0 };
    super.op_q = [](fz_context *, pdf_processor *own) { reach(own).save(); };
    super.op_Q = [](fz_context *, pdf_processor *own) { reach(own).restore(); };
    super.op_cm = [](fz_context *, pdf_processor *own, float a, float b, float c, float d, float e, float f) {
        reach(own).turn({ a, b, c, d, e, f });
    };
    // Td and TD are measured like places of their own, without adding up the steps before them.
    super.op_m = super.op_l = super.op_Td = super.op_TD = lookAt;
    super.op_c = [](fz_context *, pdf_processor *own, float, float, float, float, float x, float y) {
        reach(own).look(x, y);
    };
    // The last two of Tm's six numbers are its shift, just where a curve has its end.
    super.op_Tm = super.op_c;
    super.op_v = super.op_y = [](fz_context *, pdf_processor *own, float, float, float x, float y) {
        reach(own).look(x, y);
    };
    super.op_re = [](fz_context *, pdf_processor *own, float x, float y, float width, float height) {
        reach(own).look(x, y);
        // Two opposite corners do, as each coordinate is judged by itself.
        reach(own).look(double(x) + width, double(y) + height);
    };
    super.op_Do_form = drawForm;
    bool far = false;
    fz_cookie cookie = {};
    fz_var(far);
    fz_try(ctx)
    {
        pdf_process_contents(ctx, &super, pdf, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)),
            pdf_dict_get(ctx, page, PDF_NAME(Contents)), &cookie);
        far = all->far;
    }
    fz_always(ctx) pdf_drop_processor(ctx, &super);
    fz_catch(ctx) fz_rethrow(ctx);
    return far;
}
