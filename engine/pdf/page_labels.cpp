// A document keeps them as ranges: a flat list of the first page's place and a dictionary of style, prefix
// and number, from which the following pages count on.
#include "engine/pdf/page_labels.h"

#include "engine/pdf/covered_text.h"

namespace {

// The list holds pairs in ascending order: a first page at an even index, and its label right
// after it. `range` is that even index, not the number of the pair.
int firstOf(fz_context *ctx, pdf_obj *ranges, int range) { return pdf_array_get_int(ctx, ranges, range); }

pdf_obj *newLabel(fz_context *ctx, pdf_document *pdf, pdf_obj *style, pdf_obj *prefix, int number)
{
    pdf_obj *label = pdf_new_dict(ctx, pdf, 3);
    fz_try(ctx)
    {
        if (prefix)
            pdf_dict_put(ctx, label, PDF_NAME(P), prefix);
        if (style) { // else no number is shown
            pdf_dict_put(ctx, label, PDF_NAME(S), style);
            pdf_dict_puts_drop(ctx, label, "St", pdf_new_int(ctx, number));
        }
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, label);
        fz_rethrow(ctx);
    }
    return label;
}

pdf_obj *newPlaceLabel(fz_context *ctx, pdf_document *pdf, int at)
{
    return newLabel(ctx, pdf, PDF_NAME(D), nullptr, at + 1);
}

// The label is dropped here whether or not it got in, so callers hand it over for good.
void insertRange(fz_context *ctx, pdf_obj *ranges, int range, int first, pdf_obj *label)
{
    fz_try(ctx)
    {
        pdf_array_insert_drop(ctx, ranges, pdf_new_int(ctx, first), range);
        pdf_array_insert(ctx, ranges, label, range + 1);
    }
    fz_always(ctx) pdf_drop_obj(ctx, label);
    fz_catch(ctx) fz_rethrow(ctx);
}

pdf_obj *labelTree(fz_context *ctx, pdf_document *pdf)
{
    return pdf_dict_gets(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)), "PageLabels");
}

// In order, and none behind the last page. A node that is named again and again must not take for ever.
void flatten(fz_context *ctx, pdf_obj *node, pdf_obj *ranges, int most, int *nodesLeft, int depth)
{
    // Both limits end the walk even if a node is its own descendant: 64 levels, and one budget for
    // the whole tree, which newRanges sets to the number of objects.
    const int deepest = 64;
    pdf_obj *kids = pdf_dict_get(ctx, node, PDF_NAME(Kids)), *own = pdf_dict_get(ctx, node, PDF_NAME(Nums));
    for (int i = 0; depth < deepest && i < pdf_array_len(ctx, kids) && --*nodesLeft > 0; ++i)
        flatten(ctx, pdf_array_get(ctx, kids, i), ranges, most, nodesLeft, depth + 1);
    for (int i = 0; i + 1 < pdf_array_len(ctx, own); i += 2) {
        // A range is skipped unless it begins behind the last one taken: after 0 and 8, a 5 is
        // dropped. It may begin at `most` itself, one past the last page; edit removes it if it is
        // still there after the change.
        const int first = pdf_array_get_int(ctx, own, i), known = pdf_array_len(ctx, ranges);
        if (first < 0 || first > most || (known && first <= firstOf(ctx, ranges, known - 2)))
            continue;
        pdf_array_push_int(ctx, ranges, first);
        pdf_array_push(ctx, ranges, pdf_array_get(ctx, own, i + 1));
    }
}

// A copy: reading changes no document.
pdf_obj *newRanges(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *ranges = pdf_new_array(ctx, pdf, 4);
    int nodes = pdf_xref_len(ctx, pdf);
    fz_try(ctx)
    {
        flatten(ctx, labelTree(ctx, pdf), ranges, pdf_count_pages(ctx, pdf), &nodes, 0);
        // With a range at page 0 in any case, rangeAt has one for each page. The label
        // dictionaries in the list are still the document's own and mustn't be changed in place.
        if (pdf_array_len(ctx, ranges) == 0 || firstOf(ctx, ranges, 0) != 0)
            insertRange(ctx, ranges, 0, 0, newPlaceLabel(ctx, pdf, 0));
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, ranges);
        fz_rethrow(ctx);
    }
    return ranges;
}

// With ranges at pages 0, 4 and 10, page 7 gives index 2, the pair that begins at 4.
int rangeAt(fz_context *ctx, pdf_obj *ranges, int page)
{
    int range = 0;
    while (range + 3 < pdf_array_len(ctx, ranges) && firstOf(ctx, ranges, range + 2) <= page)
        range += 2;
    return range;
}

// What the page is called when it belongs to this range.
pdf_obj *newLabelOf(fz_context *ctx, pdf_document *pdf, pdf_obj *ranges, int page, int range)
{
    // A range from page 4 with St 3 gives page 7 the number 3 + 7 - 4 = 6. Style and prefix are
    // resolved, so the label can go into another document without a reference that only the old
    // one knows.
    pdf_obj *label = pdf_array_get(ctx, ranges, range + 1);
    pdf_obj *start = pdf_dict_gets(ctx, label, "St");
    return newLabel(ctx, pdf, pdf_resolve_indirect(ctx, pdf_dict_get(ctx, label, PDF_NAME(S))),
        pdf_resolve_indirect(ctx, pdf_dict_get(ctx, label, PDF_NAME(P))),
        (start ? pdf_to_int(ctx, start) : 1) + page - firstOf(ctx, ranges, range));
}

pdf_obj *newLabelOf(fz_context *ctx, pdf_document *pdf, pdf_obj *ranges, int page)
{
    return newLabelOf(ctx, pdf, ranges, page, rangeAt(ctx, ranges, page));
}

// The range that begins with this page.
int split(fz_context *ctx, pdf_document *pdf, pdf_obj *ranges, int page)
{
    const int range = rangeAt(ctx, ranges, page);
    if (firstOf(ctx, ranges, range) == page)
        return range;
    insertRange(ctx, ranges, range + 2, page, newLabelOf(ctx, pdf, ranges, page));
    return range + 2;
}

void shift(fz_context *ctx, pdf_obj *ranges, int range, int by)
{
    for (; range < pdf_array_len(ctx, ranges); range += 2)
        pdf_array_put_drop(ctx, ranges, range, pdf_new_int(ctx, firstOf(ctx, ranges, range) + by));
}

void removeRange(fz_context *ctx, pdf_obj *ranges, int range)
{
    pdf_array_delete(ctx, ranges, range + 1);
    pdf_array_delete(ctx, ranges, range);
}

// Whether the pages would be called the same without this range.
bool isNeedless(fz_context *ctx, pdf_document *pdf, pdf_obj *ranges, int range)
{
    // The range must have another before it. If both give its first page the same label, they
    // agree on the following ones, too: after decimals from 1 at page 0, a range at page 4 with St
    // 5 adds nothing.
    const int first = firstOf(ctx, ranges, range);
    pdf_obj *own = newLabelOf(ctx, pdf, ranges, first, range), *continued = nullptr;
    bool same = false;
    fz_var(continued);
    fz_try(ctx)
    {
        continued = newLabelOf(ctx, pdf, ranges, first, range - 2);
        same = pdf_objcmp(ctx, own, continued) == 0;
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, own);
        pdf_drop_obj(ctx, continued);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return same;
}

// Takes the label over.
void insertLabel(fz_context *ctx, pdf_document *pdf, pdf_obj *ranges, int at, pdf_obj *label)
{
    int range = 0;
    fz_var(range);
    fz_try(ctx)
    {
        // With one range at 0 and a page inserted at 3, the split gives 0, 3, the shift 0, 4, and
        // the insertion 0, 3, 4. The label still has to be dropped here if one of the first two
        // steps fails.
        range = split(ctx, pdf, ranges, at);
        shift(ctx, ranges, range, 1);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, label);
        fz_rethrow(ctx);
    }
    insertRange(ctx, ranges, range, at, label);
    if (range > 0 && isNeedless(ctx, pdf, ranges, range)) // thousands of pages may come
        removeRange(ctx, ranges, range);
}

void deleteLabel(fz_context *ctx, pdf_document *pdf, pdf_obj *ranges, int at)
{
    // Deleting page 3 from one range at 0: the splits give 0, 3, 4, the removal 0, 4 and the shift
    // 0, 3, so the later pages keep their labels.
    split(ctx, pdf, ranges, at + 1);
    const int range = split(ctx, pdf, ranges, at);
    removeRange(ctx, ranges, range);
    shift(ctx, ranges, range, -1);
}

// Runs `change(ranges)`, unless the document calls its pages by their places anyway.
template <class Change>
void edit(fz_context *ctx, pdf_document *pdf, bool evenWithoutLabels, const Change &change)
{
    if (!evenWithoutLabels && !pdf_is_dict(ctx, labelTree(ctx, pdf)))
        return;
    const int count = pdf_count_pages(ctx, pdf);
    pdf_obj *ranges = newRanges(ctx, pdf), *tree = nullptr;
    fz_var(tree);
    fz_try(ctx)
    {
        change(ranges);
        // Backwards, as removing a pair moves the later ones. The range at 0 stays: the list has
        // to begin there, and isNeedless needs one before it.
        for (int range = pdf_array_len(ctx, ranges) - 2; range > 0; range -= 2)
            if (firstOf(ctx, ranges, range) >= count || isNeedless(ctx, pdf, ranges, range))
                removeRange(ctx, ranges, range);
        tree = pdf_new_dict(ctx, pdf, 1);
        pdf_dict_put(ctx, tree, PDF_NAME(Nums), ranges);
        // Only this step changes the document, so an error before it leaves the old labels. The
        // flat list replaces the former tree with all its nodes.
        pdf_dict_puts(ctx, pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root)), "PageLabels", tree);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, tree);
        pdf_drop_obj(ctx, ranges);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void kw_pdf_label_inserted(fz_context *ctx, pdf_document *pdf, int at)
{
    edit(ctx, pdf, false,
        [&](pdf_obj *ranges) { insertLabel(ctx, pdf, ranges, at, newPlaceLabel(ctx, pdf, at)); });
}

void kw_pdf_label_deleted(fz_context *ctx, pdf_document *pdf, int at)
{
    edit(ctx, pdf, false, [&](pdf_obj *ranges) { deleteLabel(ctx, pdf, ranges, at); });
}

void kw_pdf_label_moved(fz_context *ctx, pdf_document *pdf, int from, int to)
{
    edit(ctx, pdf, false, [&](pdf_obj *ranges) {
        // From 2 to 5, the copy goes in at 6, and deleting 2 brings it to 5. From 5 to 2, the copy
        // goes in at 2 and pushes the old one to 6, where it is deleted.
        const int between = to > from ? to + 1 : to; // while it stands in both places
        insertLabel(ctx, pdf, ranges, between, newLabelOf(ctx, pdf, ranges, from));
        deleteLabel(ctx, pdf, ranges, between > from ? from : from + 1);
    });
}

void kw_pdf_label_copied(fz_context *ctx, pdf_document *pdf, int from, int to)
{
    edit(ctx, pdf, false,
        [&](pdf_obj *ranges) { insertLabel(ctx, pdf, ranges, to, newLabelOf(ctx, pdf, ranges, from)); });
}

static pdf_obj *newLabelBeside(
    fz_context *ctx, pdf_document *pdf, pdf_obj *ranges, int page, const kw_covered_text &covered)
{
    // Pages count from 1 here, the ranges from 0. The label is newly made, so taking its prefix
    // away doesn't change the source.
    pdf_obj *label = newLabelOf(ctx, pdf, ranges, page - 1);
    fz_try(ctx)
    {
        if (kw_tells_covered(ctx, covered, { page, page }, pdf_dict_get_text_string(ctx, label, PDF_NAME(P))))
            pdf_dict_del(ctx, label, PDF_NAME(P));
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, label);
        fz_rethrow(ctx);
    }
    return label;
}

void kw_pdf_labels_imported(fz_context *ctx, pdf_document *pdf, int to, pdf_document *source,
    const std::vector<int> &pages, const kw_covered_text &covered)
{
    // Null if the source has no labels: then imported pages are named by their places, and only if
    // this document has labels. If the source has some, this document gets labels even if it had
    // none.
    pdf_obj *theirs = pdf_is_dict(ctx, labelTree(ctx, source)) ? newRanges(ctx, source) : nullptr;
    fz_try(ctx) edit(ctx, pdf, theirs, [&](pdf_obj *ranges) {
        for (size_t i = 0; i < pages.size(); ++i) {
            const int at = to + int(i);
            insertLabel(ctx, pdf, ranges, at,
                theirs ? newLabelBeside(ctx, pdf, theirs, pages[i], covered) : newPlaceLabel(ctx, pdf, at));
        }
    });
    fz_always(ctx) pdf_drop_obj(ctx, theirs);
    fz_catch(ctx) fz_rethrow(ctx);
}
