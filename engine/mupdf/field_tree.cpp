// MuPDF goes to a field once for each way that leads to it, of which a few lines make as many as they like.
// Each is one field, whatever lists it. Can go once pdf_walk_tree remembers where it was.
#include "engine/fitz/errors.h"
#include "engine/mupdf/redirect.h"

#include <set>

KW_REDIRECT(pdf_walk_tree);

namespace {

struct Walk {
    pdf_obj *kids; // the entry that lists them
    void (*arrive)(fz_context *ctx, pdf_obj *node, void *user, pdf_obj **values);
    void (*leave)(fz_context *ctx, pdf_obj *node, void *user);
    void *user;
    pdf_obj **names; // of what is inherited, with a null behind them, or null
    std::set<int> *known;
};

void walk(fz_context *ctx, const Walk &way, pdf_obj *node, pdf_obj **inherited, int depth)
{
    const int deepest = 1000, most = 8;
    if (depth > deepest)
        fz_throw(ctx, FZ_ERROR_GENERIC, "fields stand too deep in each other");
    if (pdf_is_array(ctx, node)) {
        for (int i = 0; i < pdf_array_len(ctx, node); ++i)
            walk(ctx, way, pdf_array_get(ctx, node, i), inherited, depth + 1);
        return;
    }
    const int number = pdf_to_num(ctx, node);
    if (!pdf_is_dict(ctx, node) || (number && !way.known->insert(number).second))
        return;
    pdf_obj *values[most] = {};
    for (int i = 0; way.names && way.names[i] && i < most; ++i) {
        pdf_obj *const own = pdf_dict_get(ctx, node, way.names[i]);
        values[i] = own ? own : inherited ? inherited[i] : nullptr;
    }
    if (way.arrive)
        way.arrive(ctx, node, way.user, way.names ? values : nullptr);
    walk(ctx, way, pdf_dict_get(ctx, node, way.kids), values, depth + 1);
    if (way.leave)
        way.leave(ctx, node, way.user);
}

} // namespace

void __wrap_pdf_walk_tree(fz_context *ctx, pdf_obj *tree, pdf_obj *kids,
    void (*arrive)(fz_context *, pdf_obj *, void *, pdf_obj **),
    void (*leave)(fz_context *, pdf_obj *, void *), void *user, pdf_obj **names, pdf_obj **values)
{
    kw_with_new<std::set<int>>(ctx, [=](std::set<int> *known) {
        walk(ctx, { kids, arrive, leave, user, names, known }, tree, values, 0);
    });
}
