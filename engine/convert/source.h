// A document to read from, whatever its kind is.
#ifndef ENGINE_CONVERT_SOURCE_H
#define ENGINE_CONVERT_SOURCE_H

#include "engine/ofd/package.h"
#include "engine/pdf/make_pdf.h"
#include "engine/records/attachment.h"

#include <set>

struct kw_source {
    fz_document *doc;
    fz_page *(*load_page)(fz_context *ctx, fz_document *doc, int page); // from 1
    // Attachments count from 0; null behind the last. `pins`: also those that are pinned to a page alone, and
    // go along with that. Both functions are null where there are none.
    kwpw_attachment *(*get_attachment)(fz_context *ctx, fz_document *doc, int position, bool pins);
    fz_buffer *(*read_attachment)(fz_context *ctx, fz_document *doc, const kwpw_attachment *attachment);
    // What whoever has opened it may not do: he must not get a copy that lets him.
    bool forbids_editing, forbids_notes, forbids_printing;
    char start_date[20], end_date[20]; // between which it may be read; empty: at any time
};

// Added to those that are there. PDF documents know no period.
void kw_copy_restrictions(fz_context *ctx, const kw_source &source, ofd_document *to);
void kw_copy_restrictions(const kw_source &source, kw_pdf_maker *to);

// Whether these are all pages (from 1). What the document says of itself is about all of them: a part of it
// takes none of that along.
bool kw_are_all_pages(fz_context *ctx, fz_document *doc, const std::vector<int> &pages);

// Which attachments go along with these pages (from 1): all with the whole document, unless masks cover
// something that they may say, else those that the pages lead to. `linked` gets the latter's IDs.
bool kw_takes_all_attachments(
    fz_context *ctx, fz_document *doc, const std::vector<int> &pages, std::set<int> *linked);

// These may raise. The first reads the content of an attachment, unless the document has lost that; the
// others copy those that go along with the pages, under new names where theirs are taken.
void kw_load_attachment(fz_context *ctx, const kw_source &source, kwpw_attachment *attachment);
void kw_copy_attachments(fz_context *ctx, const kw_source &source, const std::vector<int> &pages,
    kw_pdf_maker *to); // with links to them
void kw_copy_attachments(
    fz_context *ctx, const kw_source &source, const std::vector<int> &pages, ofd_document *to);

#endif
