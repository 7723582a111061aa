// MuPDF finds a page by walking past all pages before it, so loading one after the other takes a time that
// grows with the square of their number. The list that it has against this (pdf_load_page_tree) keeps every
// page that was found through it in memory for ever, and answers pages without their references.
//
// But a file that is read while it arrives has another list in the document's record, from which pages are
// loaded and which is freed with the document. This one is filled here when a page behind the first is asked
// for, and emptied before pages change. So this file lives on private fields of pdf_document. It can go once
// MuPDF finds a page in a time that does not grow with its number, and forgets it again.
//
// In a damaged tree MuPDF raises for a page that it cannot find, which would end whatever goes through all
// pages. Here such a page is null, as is one whose object is missing; only loading it raises.
#include "engine/fitz/errors.h"
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/time_limit.h"

#include <algorithm>
#include <array>
#include <climits>

KW_REDIRECT(fz_load_page);
KW_REDIRECT(pdf_lookup_page_obj);
KW_REDIRECT(pdf_load_page_tree);
KW_REDIRECT(pdf_insert_page);
KW_REDIRECT(pdf_delete_page);

namespace {

const int deepest = 64;

bool isListed(const pdf_document *pdf) { return pdf->file_reading_linearly; }
const int64_t notListable = -1; // as linear_pos, which means nothing to a document without this list

// As MuPDF decides it.
bool isNode(fz_context *ctx, pdf_obj *kid)
{
    pdf_obj *type = pdf_dict_get(ctx, kid, PDF_NAME(Type));
    return type ? pdf_name_eq(ctx, type, PDF_NAME(Pages))
                : pdf_dict_get(ctx, kid, PDF_NAME(Kids)) && !pdf_dict_get(ctx, kid, PDF_NAME(MediaBox));
}

// Only a tree that is what it says of itself: else MuPDF's walk would meet other pages under these numbers.
bool addPages(fz_context *ctx, pdf_document *pdf, pdf_obj *node, int most, int depth)
{
    pdf_obj *kids = pdf_dict_get(ctx, node, PDF_NAME(Kids));
    const int first = pdf->linear_page_count, count = pdf_dict_get_int(ctx, node, PDF_NAME(Count));
    if (depth == deepest || count < 0 || count > most - first)
        return false;
    for (int i = 0; i < pdf_array_len(ctx, kids); ++i) {
        pdf_obj *kid = pdf_array_get(ctx, kids, i);
        if (isNode(ctx, kid)) {
            if (!addPages(ctx, pdf, kid, first + count, depth + 1))
                return false;
        } else if (pdf->linear_page_count == first + count || !pdf_is_dict(ctx, kid)) {
            return false;
        } else {
            pdf->linear_page_refs[pdf->linear_page_count++] = pdf_keep_obj(ctx, kid);
        }
    }
    return pdf->linear_page_count == first + count;
}

// For the way back, from a page to its number.
void sortByReference(fz_context *ctx, pdf_document *pdf)
{
    const int count = pdf->linear_page_count;
    pdf->rev_page_map = fz_malloc_array(ctx, count, pdf_rev_page_map);
    pdf->map_page_count = count;
    for (int i = 0; i < count; ++i)
        pdf->rev_page_map[i] = { i, pdf_to_num(ctx, pdf->linear_page_refs[i]) };
    std::sort(pdf->rev_page_map, pdf->rev_page_map + count,
        [](const pdf_rev_page_map &a, const pdf_rev_page_map &b) {
            return a.object != b.object ? a.object < b.object : a.page < b.page;
        });
}

void forgetPages(fz_context *ctx, pdf_document *pdf)
{
    for (int i = 0; i < pdf->linear_page_count; ++i)
        pdf_drop_obj(ctx, pdf->linear_page_refs[i]);
    fz_free(ctx, pdf->linear_page_refs);
    fz_free(ctx, pdf->rev_page_map);
    pdf->linear_page_refs = nullptr;
    pdf->rev_page_map = nullptr;
    pdf->linear_page_count = pdf->map_page_count = 0;
    pdf->file_reading_linearly = 0;
    pdf->linear_pos = 0;
}

// What a page lacks it would take from the branch that it came to, which says how other pages are shown.
void refuseToInherit(fz_context *ctx, pdf_obj *page)
{
    const auto inherits = [&](pdf_obj *key) {
        return !pdf_dict_get(ctx, page, key) && pdf_dict_get_inheritable(ctx, page, key);
    };
    if (inherits(PDF_NAME(Rotate)))
        pdf_dict_put_int(ctx, page, PDF_NAME(Rotate), 0);
    if (inherits(PDF_NAME(CropBox)))
        pdf_dict_put_rect(ctx, page, PDF_NAME(CropBox),
            pdf_to_rect(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(MediaBox))));
}

// MuPDF counts upwards from the page's place through the parents that the nodes name: for ever when these go
// in a circle. So they get those that the way down has shown.
void mendWayUp(fz_context *ctx, pdf_document *pdf, int number)
{
    pdf_obj *node = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages");
    if (pdf_dict_get(ctx, node, PDF_NAME(Parent)))
        pdf_dict_del(ctx, node, PDF_NAME(Parent));
    for (int depth = 0; node && depth < deepest; ++depth) {
        pdf_obj *kids = pdf_dict_get(ctx, node, PDF_NAME(Kids)), *next = nullptr;
        for (int i = 0; i < pdf_array_len(ctx, kids) && !next; ++i) {
            pdf_obj *kid = pdf_array_get(ctx, kids, i);
            const int count = isNode(ctx, kid) ? pdf_dict_get_int(ctx, kid, PDF_NAME(Count)) : 1;
            if (number >= count)
                number -= count;
            else if (isNode(ctx, kid))
                next = kid;
            else
                return;
        }
        if (next && pdf_to_num(ctx, pdf_dict_get(ctx, next, PDF_NAME(Parent))) != pdf_to_num(ctx, node))
            pdf_dict_put(ctx, next, PDF_NAME(Parent), node);
        node = next;
    }
}

void listPages(fz_context *ctx, pdf_document *pdf)
{
    const int most = pdf_count_pages(ctx, pdf);
    bool whole = false;
    fz_var(whole);
    if (isListed(pdf) || pdf->linear_pos == notListable || most < 1 || most > pdf_xref_len(ctx, pdf))
        return;
    fz_try(ctx)
    {
        pdf->linear_page_refs = fz_malloc_array(ctx, most, pdf_obj *);
        pdf_obj *tree = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages");
        whole = addPages(ctx, pdf, tree, most, 0);
        if (whole)
            sortByReference(ctx, pdf);
    }
    fz_catch(ctx) whole = false;
    if (!whole)
        forgetPages(ctx, pdf);
    pdf->linear_pos = whole ? pdf->file_length : notListable; // everything has arrived
    pdf->file_reading_linearly = whole;
}

pdf_obj *const inheritable[] = { PDF_NAME(Resources), PDF_NAME(MediaBox), PDF_NAME(CropBox),
    PDF_NAME(Rotate) }; // 7.7.3.4
using Inherited = std::array<pdf_obj *, 4>;

// MuPDF goes up by the parents that pages name, others come down from the root.
bool inheritsAlike(fz_context *ctx, pdf_obj *page, const Inherited &above)
{
    bool alike = true;
    fz_var(alike);
    fz_try(ctx) for (size_t i = 0; i < above.size() && alike; ++i)
    {
        if (pdf_dict_get(ctx, page, inheritable[i]))
            continue;
        pdf_obj *const found = pdf_dict_get_inheritable(ctx, page, inheritable[i]);
        alike = found == above[i] || (found && above[i] && !pdf_objcmp(ctx, found, above[i]));
    }
    fz_catch(ctx) alike = false; // they lead in a circle
    return alike;
}

// `proper`: the parents from the node upwards are those that it comes from.
bool inheritAlike(fz_context *ctx, pdf_obj *node, Inherited all, bool proper)
{
    pdf_obj *const kids = pdf_dict_get(ctx, node, PDF_NAME(Kids));
    for (size_t i = 0; i < all.size(); ++i)
        if (pdf_obj *own = pdf_dict_get(ctx, node, inheritable[i]))
            all[i] = own;
    bool alike = true;
    for (int i = 0; i < pdf_array_len(ctx, kids) && alike; ++i) {
        pdf_obj *const kid = pdf_array_get(ctx, kids, i),
                       *const parent = pdf_dict_get(ctx, kid, PDF_NAME(Parent));
        const bool isProper = proper && pdf_to_num(ctx, parent)
            && pdf_to_num(ctx, parent) == pdf_to_num(ctx, node);
        alike = isNode(ctx, kid) ? inheritAlike(ctx, kid, all, isProper)
                                 : isProper || inheritsAlike(ctx, kid, all);
    }
    return alike;
}

// In the root of the tree, where that has no branches up to this place: MuPDF looks for it through all pages.
bool insertIntoRoot(fz_context *ctx, pdf_document *pdf, int at, pdf_obj *page)
{
    pdf_obj *const root = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages"),
                   *const kids = pdf_dict_get(ctx, root, PDF_NAME(Kids)),
                   *const last = pdf_array_get(ctx, kids, pdf_array_len(ctx, kids) - 1);
    const int count = pdf_count_pages(ctx, pdf);
    if (at == count ? !last || isNode(ctx, last)
                    : !isListed(pdf) || pdf_array_get(ctx, kids, at) != pdf->linear_page_refs[at])
        return false;
    if (at == count)
        pdf_array_push(ctx, kids, page);
    else
        pdf_array_insert(ctx, kids, page, at);
    pdf_dict_put(ctx, page, PDF_NAME(Parent), root);
    pdf_dict_put_int(ctx, root, PDF_NAME(Count), count + 1);
    return true;
}

void makeRoomInList(fz_context *ctx, pdf_document *pdf)
{
    const int count = pdf->linear_page_count + 1;
    pdf->linear_page_refs = fz_realloc_array(ctx, pdf->linear_page_refs, count, pdf_obj *);
    pdf->rev_page_map = fz_realloc_array(ctx, pdf->rev_page_map, count, pdf_rev_page_map);
}

// Who inserts many pages asks for each of them.
void addToList(fz_context *ctx, pdf_document *pdf, int at, pdf_obj *page)
{
    const int count = pdf->linear_page_count, number = pdf_to_num(ctx, page);
    pdf_obj **const refs = pdf->linear_page_refs;
    std::copy_backward(refs + at, refs + count, refs + count + 1);
    refs[at] = pdf_keep_obj(ctx, page);
    pdf_rev_page_map *const map = pdf->rev_page_map, *const end = map + count;
    for (pdf_rev_page_map *one = map; one != end; ++one)
        one->page += one->page >= at;
    pdf_rev_page_map *const place = std::partition_point(map, end, [=](const pdf_rev_page_map &one) {
        return one.object != number ? one.object < number : one.page < at;
    });
    std::copy_backward(place, end, end + 1);
    *place = { at, number };
    pdf->linear_page_count = pdf->map_page_count = count + 1;
}

} // namespace

bool kw_pdf_has_proper_pages(fz_context *ctx, pdf_document *pdf)
{
    listPages(ctx, pdf);
    pdf_obj *const root = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages");
    const int number = pdf_to_num(ctx, root);
    pdf_obj *const stored = number ? pdf_load_unencrypted_object(ctx, pdf, number) : nullptr;
    pdf_obj *const count = pdf_dict_get(ctx, stored, PDF_NAME(Count)); // a whole number
    const bool same = !stored || (pdf_is_int(ctx, count) && pdf_to_int(ctx, count) == pdf_count_pages(ctx, pdf));
    pdf_drop_obj(ctx, stored); // as it says itself: what nobody believes was mended in memory
    return same && isListed(pdf) && inheritAlike(ctx, root, {}, !pdf_dict_get(ctx, root, PDF_NAME(Parent)));
}

fz_page *__wrap_fz_load_page(fz_context *ctx, fz_document *doc, int number)
{
    pdf_document *pdf = pdf_document_from_fz_document(ctx, doc);
    fz_page *page = nullptr;
    fz_var(page);
    kw_begin_part();
    if (pdf && number > 0)
        listPages(ctx, pdf);
    fz_try(ctx) page = __real_fz_load_page(ctx, doc, number);
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_TRYLATER);
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        if (ofd_caught(ctx) != fz_caught(ctx)) // it says more
            fz_rethrow(ctx);
        fz_warn(ctx, "cannot load page %d: %s", number + 1, fz_caught_message(ctx));
        kw_refuse_page(ctx, number + 1);
    }
    if (pdf && !pdf_is_dict(ctx, pdf_page_from_fz_page(ctx, page)->obj)) { // MuPDF would show it blank
        fz_drop_page(ctx, page);
        kw_refuse_page(ctx, number + 1);
    }
    return page;
}

pdf_obj *__wrap_pdf_lookup_page_obj(fz_context *ctx, pdf_document *pdf, int number)
{
    if (number > 0)
        listPages(ctx, pdf);
    if (isListed(pdf) && number >= 0 && number < pdf->linear_page_count)
        return pdf->linear_page_refs[number];
    pdf_obj *page = nullptr;
    fz_var(page);
    fz_try(ctx) page = __real_pdf_lookup_page_obj(ctx, pdf, number);
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_TRYLATER);
        fz_warn(ctx, "there is no page %d: %s", number + 1, fz_caught_message(ctx));
        page = nullptr;
    }
    return page;
}

void __wrap_pdf_load_page_tree(fz_context *ctx, pdf_document *pdf)
{
    listPages(ctx, pdf);
    pdf->page_map_nesting = 2; // users: MuPDF frees the list after the last one
}

void __wrap_pdf_insert_page(fz_context *ctx, pdf_document *pdf, int at, pdf_obj *page)
{
    const int count = pdf_count_pages(ctx, pdf), place = at < 0 || at == INT_MAX ? count : at;
    if (isListed(pdf) && pdf_is_indirect(ctx, page))
        makeRoomInList(ctx, pdf);
    else
        forgetPages(ctx, pdf);
    fz_try(ctx) if (place > count || !insertIntoRoot(ctx, pdf, place, page))
    {
        mendWayUp(ctx, pdf, std::max(0, std::min(at, count - 1)));
        __real_pdf_insert_page(ctx, pdf, at, page);
    }
    fz_catch(ctx)
    {
        forgetPages(ctx, pdf);
        fz_rethrow(ctx);
    }
    if (isListed(pdf))
        addToList(ctx, pdf, place, page);
    refuseToInherit(ctx, page);
}

void __wrap_pdf_delete_page(fz_context *ctx, pdf_document *pdf, int number)
{
    forgetPages(ctx, pdf);
    mendWayUp(ctx, pdf, number);
    __real_pdf_delete_page(ctx, pdf, number);
}
