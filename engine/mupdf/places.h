// How a PDF file is built: whether its cross-reference tables (xref) and its objects fit together, through
// all incremental updates, in one reading only (engine/fitz/pdf_walk.h). MuPDF reads a file anew as soon as
// it meets a fault there.
#ifndef ENGINE_MUPDF_PLACES_H
#define ENGINE_MUPDF_PLACES_H

#include "engine/fitz/mupdf.h"
#include "engine/fitz/pdf_walk.h"

struct kw_pdf_places {
    bool known = false;               // else nothing is told below
    std::vector<kw_pdf_doubt> doubts; // why it has two readings
    bool careless = false;   // it has one, but not by the letter, or other programs hardly know its form
    bool long_names = false; // that cannot be written as they are
    int64_t named = 0;       // the highest number of an object that is named before it is there
    int lost = 0;            // a listed object that does not stand at its place; 0: all do
    std::vector<std::pair<int64_t, int64_t>> strings;
    std::vector<int64_t> signed_ends; // by the caller: where signed states of the file end, in its order
    // Whether these bytes are one string in hexadecimal and nothing else, so that nobody reads more there.
    bool is_string(int64_t begin, int64_t end) const;
};
// Of the file, without what was changed since. Where it is due, MuPDF reads the file anew for this, and not
// later. It may raise, also when a part of the file cannot be read.
void kw_pdf_settle(fz_context *ctx, pdf_document *pdf, kw_pdf_places *places);

// What the walk through the file finds, and not in the streams that pack objects. Nothing where a part of it
// cannot be read. It may raise.
void kw_pdf_walk_through(fz_context *ctx, pdf_document *pdf, kw_pdf_findings *findings);

// Whether the file can be read in one way only, whatever is appended to it; `by_the_letter`: not even a
// length is wrong. What is added to the document from then on is nothing that it has named before. It may
// raise.
bool kw_pdf_make_steady(fz_context *ctx, pdf_document *pdf, bool by_the_letter);

#endif
