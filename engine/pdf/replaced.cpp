#include "engine/pdf/replaced.h"

#include "engine/mupdf/document_state.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/leftover.h"

#include <algorithm>
#include <cstring>

namespace {

// Change whenever something does, and repeat what else is said.
bool isRenewed(fz_context *ctx, pdf_obj *key)
{
    const char *name = pdf_to_name(ctx, key);
    return !strcmp(name, "M") || !strcmp(name, "ModDate") || !strcmp(name, own_annot_key);
}

bool hasString(fz_context *ctx, pdf_obj *now, pdf_obj *string)
{
    if (!pdf_is_array(ctx, now))
        return pdf_is_string(ctx, now) && !pdf_objcmp(ctx, now, string);
    for (int i = 0; i < pdf_array_len(ctx, now); ++i)
        if (hasString(ctx, pdf_array_get(ctx, now, i), string))
            return true;
    return false;
}

// What stands in other objects is looked at there.
bool losesWords(fz_context *ctx, pdf_obj *before, pdf_obj *now, int depth = 0)
{
    if (pdf_is_indirect(ctx, before) || depth == 64)
        return false;
    if (pdf_is_string(ctx, before))
        return pdf_to_str_len(ctx, before) > 0 && !hasString(ctx, now, before);
    for (int i = 0; pdf_is_array(ctx, before) && i < pdf_array_len(ctx, before); ++i) {
        pdf_obj *part = pdf_array_get(ctx, before, i);
        if (losesWords(ctx, part, pdf_is_string(ctx, part) ? now : pdf_array_get(ctx, now, i), depth + 1))
            return true;
    }
    for (int i = 0; pdf_is_dict(ctx, before) && i < pdf_dict_len(ctx, before); ++i) {
        pdf_obj *key = pdf_dict_get_key(ctx, before, i);
        if (!isRenewed(ctx, key)
            && losesWords(ctx, pdf_dict_get_val(ctx, before, i), pdf_dict_get(ctx, now, key), depth + 1))
            return true;
    }
    return false;
}

// Finds what the changed objects and the trailer lead to, from the number `first` on.
void findUsed(fz_context *ctx, pdf_document *pdf, int first, std::vector<bool> *used, std::vector<int> *open)
{
    kw_pdf_follow(ctx, pdf_trailer(ctx, pdf), first, used, open);
    for (int number = 1; number < first; ++number)
        if (pdf_xref_is_incremental(ctx, pdf, number))
            open->push_back(number);
    while (!open->empty()) {
        const int number = open->back();
        open->pop_back();
        const char type = pdf_get_xref_entry(ctx, pdf, number)->type;
        if (type != 'n' && type != 'o')
            continue;
        pdf_obj *object = pdf_load_object(ctx, pdf, number);
        fz_try(ctx) kw_pdf_follow(ctx, object, first, used, open);
        fz_always(ctx) pdf_drop_obj(ctx, object);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

} // namespace

bool kw_pdf_says_less(fz_context *ctx, pdf_document *pdf)
{
    const int stored = kw_pdf_stored_length(pdf);
    for (int number = 1; number < stored; ++number)
        if (pdf_xref_is_incremental(ctx, pdf, number)
            && losesWords(
                ctx, kw_pdf_stored_object(ctx, pdf, number), pdf_get_xref_entry(ctx, pdf, number)->obj))
            return true;
    return false;
}

void kw_pdf_append_used(fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t table, int first)
{
    const int end = std::max(first, pdf_xref_len(ctx, pdf));
    auto *added = new std::vector<bool>(size_t(end - first)), *used = new std::vector<bool>;
    auto *open = new std::vector<int>;
    fz_try(ctx)
    {
        findUsed(ctx, pdf, first, added, open);
        used->assign(size_t(first), true);
        used->insert(used->end(), added->begin(), added->end());
        kw_pdf_append_changes(ctx, pdf, out, table, used);
    }
    fz_always(ctx)
    {
        delete added;
        delete used;
        delete open;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
