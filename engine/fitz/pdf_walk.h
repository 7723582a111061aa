// Walks through a PDF file from its first byte to its last: each byte belongs to one object, cross-reference
// table (xref), trailer or comment, and the tables name just these (ISO 32000-2, 7.5). That holds for
// incremental updates, linearized files and packed objects, too. Where it does not, the file has two
// readings.
#ifndef ENGINE_FITZ_PDF_WALK_H
#define ENGINE_FITZ_PDF_WALK_H

#include "engine/fitz/pdf_words.h"

#include <utility>
#include <vector>

struct kw_pdf_listed {  // what the tables say of an object
    int64_t place = 0;  // in the file, or of the object that packs it; 0: it is free
    int pack = 0;       // the object that packs it
    int generation = 0; // or its index there
};

struct kw_pdf_tables {
    std::vector<kw_pdf_listed> objects; // by number
    std::vector<int64_t> former;        // places of those that are free by now, in the order of the file
    std::vector<int64_t> places;        // of all tables that count, in the order of the file
    int64_t start = 0;                  // where the latest one stands
    bool repaired = false;              // they were made anew, for those of the file are of no use
    std::vector<int64_t> ends = {};     // of the states of the file that were signed, in its order
    int64_t info = 0;                   // the object that describes the document (14.3.3)
};

struct kw_pdf_stretch {
    int64_t begin, end;
};

struct kw_pdf_stored_stream { // as it lies in the file
    int64_t begin;            // 0: it does not, or only MuPDF can make it out
    size_t length;
    bool packed; // by zlib
};

struct kw_pdf_pack { // an object that packs others
    int number;
    int64_t place, count, first;
};

struct kw_pdf_findings {
    // Two values for a key, two objects for a number, bytes that belong to two objects, a stream without end,
    // a name under another generation: one program takes this, another that. Or what was begun in a signed
    // state of the file ends in bytes that came later.
    bool ambiguous = false;
    // It has one reading, but not by the letter: a stream has another length than it says, or a key that
    // describes the document has two values.
    bool careless = false;
    // Objects that a key has for its two values. That is careless, too, where both say the same.
    std::vector<std::pair<int64_t, int64_t>> twins;
    bool long_names = false; // that MuPDF cuts off where it writes their objects
    int64_t named = 0;       // the highest object number beyond the tables that something refers to
    // The tables are not as 7.5.4 and 7.5.5 ask, so that others may have to do without them.
    bool loose = false;
    int lost = 0;                        // a listed object that does not stand at its place; 0: all do
    int64_t passed_over = 0;             // where the last object or table ends that the tables pass over
    std::vector<kw_pdf_stretch> strings; // long ones in hexadecimal, as signatures are written
    std::vector<kw_pdf_pack> packs;
    std::vector<kw_pdf_stored_stream> streams; // by the number of the object
};

// False when a part of the file cannot be read. It raises nothing.
bool kw_pdf_walk_file(
    const kw_pdf_read &read, int64_t size, const kw_pdf_tables &tables, kw_pdf_findings *findings);
// The same for what an object packs. Several threads may ask at once.
void kw_pdf_walk_pack(
    std::string_view text, const kw_pdf_pack &pack, const kw_pdf_tables &tables, kw_pdf_findings *findings);
// Whether somebody who does without the tables, and takes for an object whatever looks like one, finds a
// later one of a number, as inside of an attachment.
bool kw_pdf_hides_later_object(const kw_pdf_read &read, int64_t size, const kw_pdf_tables &tables);

// Whether a stream ends here by the word for that. Some count the end of the line before it.
bool kw_pdf_ends_stream(std::string_view text);

#endif
