// Where the objects of a PDF file stand. A file that is not as its tables say shows one thing to one program
// and another to the next, and MuPDF reads it anew as soon as it meets the fault.
#ifndef ENGINE_MUPDF_PLACES_H
#define ENGINE_MUPDF_PLACES_H

#include "engine/fitz/mupdf.h"

#include <vector>

struct kw_pdf_stretch { // the bytes that are read for an object, its stream included
    int64_t begin, end;
};

struct kw_pdf_places {
    std::vector<kw_pdf_stretch> stretches; // of objects and tables
    int lost = 0;                          // a listed object that does not stand at its place; 0: all do
    bool has_ends = true;                  // of all streams: else they go on in what is appended to the file
    // An object is packed twice, listed or named under another generation, has two values for a key or a
    // stream with two ends, or the file has two beginnings: some programs take the one, some the other.
    bool ambiguous = false;
    int count_readers(int64_t begin, int64_t end) const; // of these bytes
};
// As the file has them, without what was changed since. It may raise.
void kw_pdf_read_places(fz_context *ctx, pdf_document *pdf, kw_pdf_places *places);
// The same after the file was read anew, where that is due: from then on it stays as it is. It may raise.
void kw_pdf_settle(fz_context *ctx, pdf_document *pdf, kw_pdf_places *places);

// Whether a table has an object in two places: some programs take the first one, some the last. It may raise.
bool kw_pdf_lists_twice(fz_context *ctx, pdf_document *pdf);
// Whether some programs begin with another table than the last one. It may raise.
bool kw_pdf_begins_twice(fz_context *ctx, pdf_document *pdf);
// Whether some programs don't take the tables as they are written, and find other objects when they look for
// them; `repaired`: nor does MuPDF. It may raise.
bool kw_pdf_is_searched_otherwise(fz_context *ctx, pdf_document *pdf, bool repaired);
// In the file, of the object or of the one that packs it; 0: nowhere.
int64_t kw_pdf_place_of(fz_context *ctx, pdf_document *pdf, int number);
// Whether programs that read the file anew from its first byte to its last find objects behind that place
// which its tables pass over, or some there have entries that MuPDF takes for one. `other` is the same file,
// opened once more for this. It may raise.
bool kw_pdf_hides_objects(fz_context *ctx, pdf_document *pdf, pdf_document *other, int64_t from);

// Whether the file can be read in one way only, whatever is appended to it. It may raise.
bool kw_pdf_is_steady(fz_context *ctx, pdf_document *pdf);

#endif
