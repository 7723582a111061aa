/*
 * Prepares a damaged PDF document for being written or added to. kw_pdf_mark_lost_pages first
 * reads all that can be reached from the trailer and deletes the objects that fail, then walks the
 * page tree and fills the gaps. That order matters: only after the deletion do names of unreadable
 * objects resolve to null, which is what leadsNowhere looks for. kw_pdf_reserve_lost_numbers works
 * apart from this, on the table of objects.
 */
#include "engine/pdf/lost_pages.h"

#include "engine/fitz/below.h"
#include "engine/fitz/errors.h"
#include "engine/mupdf/lost_content.h"

#include <algorithm>
#include <set>
#include <vector>

namespace {

// Handed down through the whole walk, so that all gaps share one stream. kw_pdf_mark_lost_pages
// drops the reference in the end.
struct Marking {
    pdf_document *pdf;
    pdf_obj *content; // made when it is first needed
};

// Levels of the page tree that are walked; what lies deeper stays as it is.
const int deepest = 64;

// Every program fails to decode it, so none takes it for an empty page.
pdf_obj *lostContent(fz_context *ctx, Marking *marking)
{
    if (marking->content)
        return marking->content;
    static const char words[] = "What stood here was lost when the file was damaged.";
    pdf_obj *head = pdf_new_dict(ctx, marking->pdf, 2);
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        pdf_dict_put(ctx, head, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        bytes = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(words), sizeof words - 1);
        // The last argument says that the bytes are encoded already, so the plain words are stored
        // as they are under a filter that can't decode them.
        marking->content = pdf_add_stream(ctx, marking->pdf, bytes, head, 1);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        pdf_drop_obj(ctx, head);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return marking->content;
}

bool leadsNowhere(fz_context *ctx, pdf_obj *name)
{
    // A missing entry is no loss: a page without Contents is really empty. Only a reference that
    // ends in null counts.
    return pdf_is_indirect(ctx, name) && pdf_is_null(ctx, pdf_resolve_indirect_chain(ctx, name));
}

// Only where the page counts as unreadable: some programs take a watermark off by deleting its part of the
// content.
void markContent(fz_context *ctx, Marking *marking, pdf_obj *page)
{
    pdf_obj *contents = pdf_dict_get(ctx, page, PDF_NAME(Contents));
    bool lost = leadsNowhere(ctx, contents);
    if (lost)
        pdf_dict_put(ctx, page, PDF_NAME(Contents), lostContent(ctx, marking));
    // When Contents itself led nowhere, it has no length and this loop does nothing. Otherwise the
    // costly question whether the page is unreadable is put at the first missing part, before any
    // is replaced, and at most once.
    for (int i = 0; i < pdf_array_len(ctx, contents); ++i) {
        if (!leadsNowhere(ctx, pdf_array_get(ctx, contents, i)))
            continue;
        lost = lost || kw_pdf_is_content_lost(ctx, marking->pdf, page);
        if (!lost)
            return;
        pdf_array_put(ctx, contents, i, lostContent(ctx, marking));
    }
}

void putLostPage(fz_context *ctx, Marking *marking, pdf_obj *node, pdf_obj *kids, int place)
{
    pdf_obj *page = pdf_add_new_dict(ctx, marking->pdf, 4);
    fz_try(ctx)
    {
        pdf_dict_put(ctx, page, PDF_NAME(Type), PDF_NAME(Page));
        pdf_dict_put(ctx, page, PDF_NAME(Parent), node);
        pdf_dict_put_dict(ctx, page, PDF_NAME(Resources), 0);
        pdf_dict_put(ctx, page, PDF_NAME(Contents), lostContent(ctx, marking));
        // Takes the place of the lost kid, so the pages behind it keep their numbers. Without a
        // MediaBox of its own the page uses one that its parents hand down.
        pdf_array_put(ctx, kids, place, page);
    }
    fz_always(ctx) pdf_drop_obj(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
}

void markBelow(fz_context *ctx, Marking *marking, pdf_obj *node, int depth)
{
    // A node without a list of kids is taken for a page.
    pdf_obj *kids = pdf_dict_get(ctx, node, PDF_NAME(Kids));
    if (!pdf_is_array(ctx, kids))
        return markContent(ctx, marking, node);
    // The depth is tested first, so a node is marked only if the fz_always below will unmark it.
    // The mark shows a node that is its own ancestor.
    if (depth == deepest || pdf_mark_obj(ctx, node)) // it leads in a circle
        return;
    fz_try(ctx)
    {
        for (int i = 0; i < pdf_array_len(ctx, kids); ++i) {
            pdf_obj *kid = pdf_array_get(ctx, kids, i);
            if (pdf_is_dict(ctx, kid))
                markBelow(ctx, marking, kid, depth + 1);
            else
                putLostPage(ctx, marking, node, kids, i);
        }
    }
    fz_always(ctx) pdf_unmark_obj(ctx, node);
    fz_catch(ctx) fz_rethrow(ctx);
}

struct Reading {
    // By object number: those met so far, and the stack of those still to be read.
    std::vector<bool> used;
    std::vector<int> open;
    std::set<int64_t> lostPacks; // what these objects pack cannot be read
    int64_t bytes = 0;
};

// MuPDF puts the length of a stream into its dictionary, also where that is the dictionary itself, and then
// follows it for ever. Without one it looks for the stream's end.
void mendLength(fz_context *ctx, pdf_document *pdf, int number)
{
    pdf_obj *stream = pdf_get_xref_entry_no_null(ctx, pdf, number)->obj;
    pdf_obj *length = pdf_dict_get(ctx, stream, PDF_NAME(Length));
    // Reads the cached object, so it has to run after pdf_cache_object.
    if (pdf_is_indirect(ctx, length) && !pdf_is_int(ctx, length) && pdf_obj_num_is_stream(ctx, pdf, number))
        pdf_dict_put_int(ctx, stream, PDF_NAME(Length), 0);
}

void readUsed(fz_context *ctx, pdf_document *pdf, int number, Reading *all)
{
    const pdf_xref_entry *const entry = pdf_get_xref_entry_no_null(ctx, pdf, number);
    // For an object packed in a stream `ofs` is the number of that stream, for others the place in
    // the file. Taken now, since deleting the object changes its entry. 0 means that it doesn't
    // apply, and it is kept out of lostPacks.
    const int64_t pack = entry->type == 'o' ? entry->ofs : 0, begin = entry->type == 'n' ? entry->ofs : 0;
    const bool isNew = !entry->obj;
    if (isNew && all->lostPacks.count(pack)) // all that can be read of one is read with the first
        return pdf_delete_object(ctx, pdf, number);
    fz_try(ctx)
    {
        kw_pdf_follow(ctx, pdf_cache_object(ctx, pdf, number)->obj, 0, &all->used, &all->open);
        mendLength(ctx, pdf, number);
    }
    fz_catch(ctx)
    {
        // These don't mean that the object is damaged; it must not be deleted for them.
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        fz_rethrow_if(ctx, FZ_ERROR_TRYLATER);
        pdf_delete_object(ctx, pdf, number);
        if (pack)
            all->lostPacks.insert(pack);
    }
    // Roughly what reading this object took from the file. Objects that were cached before cost
    // nothing, and a position before the start counts as 0.
    if (isNew && begin)
        all->bytes += std::max<int64_t>(fz_tell(ctx, pdf->file) - begin, 0);
}

// MuPDF shows the document without an object that it cannot read, but refuses to write it.
void forgetUnreadable(fz_context *ctx, pdf_document *pdf)
{
    // For files below 64 KB the limit is 64 times 65536, or 4 MB; a file of 10 MB may cost 640 MB.
    const int64_t most = 64
        * std::max<int64_t>(pdf->file_size, 1 << 16); // objects may claim each other's bytes
    kw_with_new<Reading>(ctx, [=](Reading *all) {
        all->used.resize(size_t(pdf_xref_len(ctx, pdf)));
        kw_pdf_follow(ctx, pdf_trailer(ctx, pdf), 0, &all->used, &all->open);
        // A stack instead of recursion, so a long chain of objects can't exhaust the call stack.
        while (!all->open.empty()) {
            const int number = all->open.back();
            all->open.pop_back();
            if (all->bytes > most)
                ofd_throw(ctx, OFD_ERROR_DAMAGED, "文件已损坏，无法重新保存，请导出为新的文件");
            readUsed(ctx, pdf, number, all);
        }
    });
}

} // namespace

void kw_pdf_mark_lost_pages(fz_context *ctx, pdf_document *pdf)
{
    forgetUnreadable(ctx, pdf);
    Marking marking = { pdf, nullptr };
    pdf_obj *pages = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages");
    fz_try(ctx)
    {
        if (pdf_is_dict(ctx, pages))
            markBelow(ctx, &marking, pages, 0);
    }
    // The pages that use the stream hold references of their own.
    fz_always(ctx) pdf_drop_obj(ctx, marking.content);
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_reserve_lost_numbers(fz_context *ctx, pdf_document *pdf)
{
    const size_t most = 1 << 16; // nobody adds more
    const int end = pdf_xref_len(ctx, pdf);
    if (!pdf_was_repaired(ctx, pdf))
        return;
    // Made before fz_try and not assigned again, so they need no fz_var.
    auto *named = new std::vector<bool>(most);
    auto *found = new std::vector<int>;
    fz_try(ctx)
    {
        for (int number = 1; number < end; ++number) {
            pdf_obj *name = pdf_new_indirect(ctx, pdf, number, 0);
            kw_pdf_follow(ctx, pdf_resolve_indirect_chain(ctx, name), end, named, found);
            pdf_drop_obj(ctx, name);
        }
        // Touching the highest lost number makes the table reach that far, and new objects are
        // numbered after its end. With 120 entries and names that lead to 130 and 145, the next
        // new object gets 146. As a free entry, 145 still leads to nothing.
        if (!found->empty())
            pdf_get_populating_xref_entry(ctx, pdf, *std::max_element(found->begin(), found->end()))->type
                = 'f';
    }
    fz_always(ctx)
    {
        delete named;
        delete found;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
