// What MuPDF remembers of an open PDF document and gives no function for. Can go once there are some.
#ifndef ENGINE_MUPDF_DOCUMENT_STATE_H
#define ENGINE_MUPDF_DOCUMENT_STATE_H

#include "engine/fitz/mupdf.h"

#include <vector>

// That something was taken out of it: the old bytes must not stand before the new ones, so it cannot be saved
// by appending.
inline void kw_pdf_set_redacted(pdf_document *pdf, bool redacted = true)
{
    pdf->redacted = redacted ? pdf->redacted | 1 : 0;
}
inline bool kw_pdf_is_redacted(const pdf_document *pdf) { return pdf->redacted; }
// And that there were whole pages among it.
const int kw_pdf_pages_gone = 2; // as a bit; any number is the same for MuPDF
inline void kw_pdf_set_pages_gone(pdf_document *pdf) { pdf->redacted |= kw_pdf_pages_gone; }
inline bool kw_pdf_has_pages_gone(const pdf_document *pdf) { return pdf->redacted & kw_pdf_pages_gone; }

// Its file has objects up to this number, which the first one added gets.
inline int kw_pdf_stored_length(const pdf_document *pdf)
{
    int length = 0;
    for (int i = pdf->num_incremental_sections; i < pdf->num_xref_sections; ++i)
        length = pdf->xref_sections[i].num_objects > length ? pdf->xref_sections[i].num_objects : length;
    return length;
}

// Whether its page tree has as many pages as it says (ISO 32000-2, 7.7.3.2). Else some programs show those
// that it has, and others leave out the last ones, as MuPDF does.
bool kw_pdf_has_proper_pages(fz_context *ctx, pdf_document *pdf);

// A changed object as the file has it, or null. Nothing is read for it.
inline pdf_obj *kw_pdf_stored_object(fz_context *ctx, pdf_document *pdf, int number)
{
    const int base = pdf->xref_base;
    pdf->xref_base = pdf->num_incremental_sections;
    const pdf_xref_entry *entry = pdf_get_xref_entry(ctx, pdf, number);
    pdf->xref_base = base;
    return entry ? entry->obj : nullptr;
}

inline pdf_crypt *kw_pdf_crypt(const pdf_document *pdf) { return pdf->crypt; } // null: it is not protected

// Streams that were added, by a digest of what they hold: each is needed once. Null for one that is new, or
// gone since.
pdf_obj *kw_pdf_known_object(fz_context *ctx, const pdf_document *pdf, const unsigned char digest[16]);
void kw_pdf_remember_object(
    fz_context *ctx, pdf_document *pdf, const unsigned char digest[16], pdf_obj *object);

// MuPDF appends nothing to a file with tables of both forms. Word processors write such, for the readers of
// old.
inline bool kw_pdf_can_append(fz_context *ctx, pdf_document *pdf)
{
    const int packed = pdf->has_xref_streams;
    pdf->has_xref_streams = packed && !pdf->has_old_style_xrefs;
    const bool can = pdf_can_be_saved_incrementally(ctx, pdf);
    pdf->has_xref_streams = packed;
    return can;
}

// That its file is as it should be: nothing had to be guessed, and all its tables have one form.
inline bool kw_pdf_is_in_order(fz_context *ctx, pdf_document *pdf)
{
    const int redacted = pdf->redacted;
    pdf->redacted = 0;
    const bool inOrder = pdf_can_be_saved_incrementally(ctx, pdf);
    pdf->redacted = redacted;
    return inOrder && pdf->num_incremental_sections <= 1 && !pdf->xref_base
        && !pdf_dict_gets(ctx, pdf_trailer(ctx, pdf), "XRefStm");
}

// When MuPDF meets the first damage in a file only after changes, as when a later page is shown, it reads the
// file anew and mixes them up. Such a document must not be written any more (late_repair.cpp notes it).
const int kw_pdf_mixed_up = 2; // as repair_attempted, for MuPDF the same as 1
inline bool kw_pdf_is_mixed_up(const pdf_document *pdf) { return pdf->repair_attempted == kw_pdf_mixed_up; }

// Nothing of the document is read before its password is known; an empty one for those that need none. Raises
// where it is the wrong one.
pdf_document *kw_pdf_open_with_password(fz_context *ctx, fz_stream *stream, const char *password);

// MuPDF shows a file whose tables don't lead to each other without what the older ones list, perhaps without
// pages. Reads such a file anew.
void kw_pdf_find_cut_off(fz_context *ctx, pdf_document *pdf);

// For steps that can do without an object that cannot be read: MuPDF would read the whole file anew for it.
// They raise instead.
template <class Steps> void kw_pdf_run_unrepaired(fz_context *ctx, pdf_document *pdf, const Steps &steps)
{
    const int attempted = pdf->repair_attempted;
    pdf->repair_attempted = attempted ? attempted : 1;
    fz_try(ctx) steps();
    fz_always(ctx) pdf->repair_attempted = attempted;
    fz_catch(ctx) fz_rethrow(ctx);
}

// Writes the whole document. What MuPDF knows of the old file's tables stays true, for that is read on.
inline void kw_pdf_write_anew(
    fz_context *ctx, pdf_document *pdf, fz_output *out, const pdf_write_options *options)
{
    const int packed = pdf->has_xref_streams;
    fz_try(ctx) pdf_write_document(ctx, pdf, out, options);
    fz_always(ctx) pdf->has_xref_streams = packed;
    fz_catch(ctx) fz_rethrow(ctx);
}

// Writes what was changed behind the objects that `out` has already; their table stands there at that place.
// With `used`, only objects that it names by their numbers.
void kw_pdf_append_changes(
    fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t table, const std::vector<bool> *used);

// Takes what later incremental updates say for changes of the revision that ends there. Answers where its
// table stands, how many objects it had, and which of them say by now what they said there; 0, and nothing
// done, when none ends there. It may raise.
int64_t kw_pdf_change_since(
    fz_context *ctx, pdf_document *pdf, int64_t end, int *length, std::vector<int> *same);
// Whether the revision that ends there had an object of this number. It may raise.
bool kw_pdf_had_object(fz_context *ctx, const pdf_document *pdf, int64_t end, int number);

#endif
