// Looks through everything that an object of a PDF document leads to.
#ifndef ENGINE_FITZ_BELOW_H
#define ENGINE_FITZ_BELOW_H

#include "engine/fitz/errors.h"

#include <set>
#include <vector>

struct kw_pdf_walk {
    std::vector<pdf_obj *> open;
    std::set<int> seen; // object numbers
};

// Whether `is(object)` holds for the object or anything that it leads to, but for its parents. It may raise.
template <class Is> bool kw_pdf_is_below(fz_context *ctx, pdf_obj *top, const Is &is)
{
    return kw_with_new<kw_pdf_walk>(ctx, [=, &is](kw_pdf_walk *walk) {
        bool found = false;
        walk->open.push_back(top);
        while (!found && !walk->open.empty()) {
            pdf_obj *object = walk->open.back();
            walk->open.pop_back();
            const int number = pdf_to_num(ctx, object);
            if (number && !walk->seen.insert(number).second)
                continue;
            found = is(object);
            for (int i = 0; i < pdf_dict_len(ctx, object); ++i)
                if (!pdf_name_eq(ctx, pdf_dict_get_key(ctx, object, i), PDF_NAME(Parent)))
                    walk->open.push_back(pdf_dict_get_val(ctx, object, i));
            for (int i = 0; i < pdf_array_len(ctx, object); ++i)
                walk->open.push_back(pdf_array_get(ctx, object, i));
        }
        return found;
    });
}

// Notes the objects from `first` on that this one names: in `used`, and in `open` when they are new there.
inline void kw_pdf_follow(
    fz_context *ctx, pdf_obj *object, int first, std::vector<bool> *used, std::vector<int> *open)
{
    const int number = pdf_is_indirect(ctx, object) ? pdf_to_num(ctx, object) : 0;
    if (number) {
        if (number >= first && size_t(number - first) < used->size() && !(*used)[size_t(number - first)]) {
            (*used)[size_t(number - first)] = true;
            open->push_back(number);
        }
        return;
    }
    for (int i = 0; pdf_is_array(ctx, object) && i < pdf_array_len(ctx, object); ++i)
        kw_pdf_follow(ctx, pdf_array_get(ctx, object, i), first, used, open);
    for (int i = 0; pdf_is_dict(ctx, object) && i < pdf_dict_len(ctx, object); ++i)
        kw_pdf_follow(ctx, pdf_dict_get_val(ctx, object, i), first, used, open);
}

#endif
