/*
 * Decides whether an edit took text out of the stored file, and writes an incremental update that
 * leaves out dead objects. The first half compares the strings of each changed object with those
 * of its stored state. The second half starts from the trailer and the changed old objects,
 * follows references to the added ones, and appends what was reached. While that is written,
 * entries listed as unchanged are hidden by clearing their types, which are put back afterwards,
 * also after an error.
 */
#include "engine/pdf/replaced.h"

#include "engine/fitz/below.h"
#include "engine/fitz/errors.h"
#include "engine/mupdf/document_state.h"
#include "engine/pdf/annot_parts.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

namespace {

// Change whenever something does, and repeat what else is said.
bool isRenewed(fz_context *ctx, pdf_obj *key)
{
    const char *name = pdf_to_name(ctx, key);
    return !strcmp(name, "M") || !strcmp(name, "ModDate") || !strcmp(name, own_annot_key);
}

struct Comparison {
    // Each search refills it, as one that ended early leaves parts behind.
    std::vector<pdf_obj *> open;     // parts of an object, still to be looked at
    // The views borrow the bytes of the current object's strings, so they hold only until that
    // object changes.
    std::set<std::string_view> left; // words that are said now
};

// Calls `each(text)` until that answers true, and answers whether it did. Other objects speak for themselves.
template <class Each>
bool findWords(fz_context *ctx, pdf_obj *object, std::vector<pdf_obj *> *open, const Each &each)
{
    for (open->assign(1, object); !open->empty();) {
        pdf_obj *part = open->back();
        open->pop_back();
        // Must come before the other tests, which resolve references: the search would run on into
        // other objects, and in circles.
        if (pdf_is_indirect(ctx, part))
            continue;
        if (pdf_is_string(ctx, part) && each({ pdf_to_str_buf(ctx, part), pdf_to_str_len(ctx, part) }))
            return true;
        for (int i = 0; i < pdf_dict_len(ctx, part); ++i)
            if (!isRenewed(ctx, pdf_dict_get_key(ctx, part, i)))
                open->push_back(pdf_dict_get_val(ctx, part, i));
        for (int i = 0; i < pdf_array_len(ctx, part); ++i)
            open->push_back(pdf_array_get(ctx, part, i));
    }
    return false;
}

// Whole strings count, wherever they stand in the object: "ab" that became "abc" is lost, while
// one of two equal strings may go.
bool losesWords(fz_context *ctx, pdf_obj *before, pdf_obj *now, Comparison *all)
{
    all->left.clear();
    findWords(ctx, now, &all->open, [=](std::string_view text) {
        all->left.insert(text);
        return false;
    });
    return findWords(ctx, before, &all->open,
        [=](std::string_view text) { return !text.empty() && !all->left.count(text); });
}

// Finds what the changed objects and the trailer lead to, from the number `first` on.
void findUsed(fz_context *ctx, pdf_document *pdf, int first, std::vector<bool> *used, std::vector<int> *open)
{
    kw_pdf_follow(ctx, pdf_trailer(ctx, pdf), first, used, open);
    // Changed old objects are starting points even if the trailer doesn't lead to them.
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

// Its own inverse: the first call stores zeros and keeps the old types, the second puts them back.
// A number listed twice would end up with zero.
void swapTypes(fz_context *ctx, pdf_document *pdf, const std::vector<int> &numbers, std::vector<char> *types)
{
    for (size_t i = 0; i < numbers.size(); ++i)
        std::swap(pdf_get_incremental_xref_entry(ctx, pdf, numbers[i])->type, (*types)[i]);
}

} // namespace

bool kw_pdf_says_less(fz_context *ctx, pdf_document *pdf)
{
    return kw_with_new<Comparison>(ctx, [=](Comparison *all) {
        const int stored = kw_pdf_stored_length(pdf);
        // An entry without an object has no words now, so any non-empty string stored under its
        // number is lost.
        for (int number = 1; number < stored; ++number)
            if (pdf_xref_is_incremental(ctx, pdf, number)
                && losesWords(ctx, kw_pdf_stored_object(ctx, pdf, number),
                    pdf_get_xref_entry(ctx, pdf, number)->obj, all))
                return true;
        return false;
    });
}

void kw_pdf_append_used(fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t table, int first,
    const std::vector<int> *same)
{
    const int end = std::max(first, pdf_xref_len(ctx, pdf));
    // On the heap, since MuPDF raises by longjmp, which skips destructors.
    auto *added = new std::vector<bool>(size_t(end - first)), *used = new std::vector<bool>;
    auto *open = new std::vector<int>;
    auto *types = new std::vector<char>(same->size());
    fz_try(ctx)
    {
        findUsed(ctx, pdf, first, added, open);
        used->assign(size_t(first), true);
        // From here the index is the object number: with `first` 10, added[1] becomes used[11].
        used->insert(used->end(), added->begin(), added->end());
        swapTypes(ctx, pdf, *same, types); // no entry in the new table
        // If entries were hidden and no used change remains, nothing is appended.
        bool any = same->empty();
        for (int number = 1; number < end && !any; ++number)
            any = (*used)[size_t(number)] && pdf_xref_is_incremental(ctx, pdf, number);
        if (any)
            kw_pdf_append_changes(ctx, pdf, out, table, used);
    }
    fz_always(ctx)
    {
        // Still empty if findUsed raised: then nothing was swapped yet.
        if (!used->empty())
            swapTypes(ctx, pdf, *same, types);
        delete types;
        delete added;
        delete used;
        delete open;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
