// Makes a PDF document out of the pages of other documents.
#ifndef ENGINE_PDF_MAKE_PDF_H
#define ENGINE_PDF_MAKE_PDF_H

#include "engine/fitz/font_subset.h"
#include "engine/mupdf/added_image.h"
#include "engine/records/covered_text.h"

#include <array>
#include <map>
#include <string>
#include <vector>

struct kw_page_form;
struct kw_shelf;
struct kwpw_outline;
struct ofd_action;

// A new document that names this program as its creator, with one empty page of that size (points) if given.
pdf_document *kw_pdf_create_document_with_page(fz_context *ctx, const fz_rect *page);

// An area of a page (from 0) that led to an attachment.
struct kw_pdf_pin {
    int page;
    fz_rect area;
    int attachment; // its ID in the source
};

// Pages may have loaded it one by one; the document holds it once.
struct kw_pdf_font {
    fz_font *font = nullptr;
    kw_glyph_map glyphs; // that were drawn, with what the document says of them
};

struct kw_pdf_maker {
    pdf_document *pdf = nullptr;
    int making = 0;       // as ofd_making says
    int permissions = ~0; // PDF_PERM_...: whoever reads the file gets no more
    bool packed = false;  // the file is to have its small objects in packed streams
    bool partial = false; // something of a source was left out when its pages were drawn
    kwpw_outline *outline = nullptr;
    kw_shown_glyphs glyphs;                               // of the page that is being drawn
    std::map<int, kw_pdf_font> fonts;                     // by the numbers of their objects
    std::unordered_map<fz_font *, fz_font_flags_t> flags; // of the fonts while a page is drawn
    kw_added_images images;
    kw_page_form *form = nullptr;    // of the page that is being made
    std::vector<ofd_action *> links; // of each page of one source, until all its pages are there
    std::vector<kw_pdf_pin> pins;    // of the last source, whose attachments come after its pages
    kw_covered_text covered;         // of the last source
    kw_shelf *shelf = nullptr;       // for the large streams of a document that is only made to be written
    int counted = 1, in_memory = 1; // the first objects that have not been looked at, or may have to go there
    size_t waiting = 0;             // bytes of the streams between them
};

// For a document that kw_pdf_write_made writes. Its objects must not go into another one: they end with it.
kw_pdf_maker *kw_pdf_new_file_maker(int making);

// Adds these pages (from 1) to the end, with the links and outline entries that lead to them. A PDF source
// hands its pages over as they are, every other one draws them.
void kw_pdf_make_pages(
    fz_context *ctx, kw_pdf_maker *maker, fz_document *source, const std::vector<int> &pages);
// After that, for a document that is wholly made of others: the bookmarks that lead to these pages. PDF has
// none beside its outline, where they stand under a heading of their own. Does not raise.
void kw_pdf_add_bookmarks(
    fz_context *ctx, kw_pdf_maker *maker, fz_document *source, const std::vector<int> &pages);
// Adds a page that shows the list (points), but not to the document's order of pages. The number is that of
// the page the list comes from, for who asks why it failed.
pdf_obj *kw_pdf_add_drawn_page(
    fz_context *ctx, kw_pdf_maker *maker, fz_rect bounds, fz_display_list *list, int number = 0);
// The same as a form, from 0, 0 upwards; answers a new reference.
pdf_obj *kw_pdf_add_drawn_form(fz_context *ctx, kw_pdf_maker *maker, fz_rect bounds, fz_display_list *list);
void kw_pdf_make_form(fz_context *ctx, pdf_obj *stream, pdf_obj *resources, fz_rect box);
// Cuts the fonts of drawn pages down to what they show.
void kw_pdf_subset_fonts(fz_context *ctx, kw_pdf_maker *maker);
// Whether letters that nobody draws have left gaps between the numbers of others: programs that embed a part of
// a font count its letters as they first appear, which tells what was there.
bool kw_pdf_skips_letters(fz_context *ctx, const kw_pdf_maker *maker);
// When all pages and what belongs to them are there: the document gets the letters that they show, and
// nothing of what was left out.
void kw_pdf_finish(fz_context *ctx, kw_pdf_maker *maker);
void kw_pdf_drop_maker(fz_context *ctx, kw_pdf_maker *maker);

#endif
