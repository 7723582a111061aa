// Reads a PDF file from its first byte to its last, as somebody does who has no use for its cross-reference
// tables (xref): of each number the last object counts, and each has one reading. The tables have to name the
// same ones (ISO 32000-2, 7.5), through all incremental updates. Where they don't, the file has two readings.
#ifndef ENGINE_FITZ_PDF_WALK_H
#define ENGINE_FITZ_PDF_WALK_H

#include "engine/fitz/pdf_words.h"

#include <utility>

struct kw_pdf_listed {    // what the tables say of an object
    int64_t place = 0;    // in the file, or of the object that packs it; 0: there is none
    int pack = 0;         // the object that packs it
    int generation = 0;   // or its index there
    bool is_free = false; // they say so
};

struct kw_pdf_tables {
    std::vector<kw_pdf_listed> objects; // by number
    std::vector<int64_t> places;        // of all tables that count, in the order of the file
    int64_t start = 0;                  // where the latest one stands
    bool repaired = false;              // they were made anew, for those of the file are of no use
    std::vector<int64_t> ends = {};     // of the states of the file that were signed, in its order

    bool is_late(int64_t place) const { return !repaired && !ends.empty() && place >= ends.front(); }
    kw_pdf_listed find(int64_t number) const
    {
        return number > 0 && number < int64_t(objects.size()) ? objects[size_t(number)] : kw_pdf_listed();
    }
};

struct kw_pdf_pack { // an object that packs others
    int number;
    int64_t count, first;
};

struct kw_pdf_doubt { // what one program takes for this, another for that
    const char *rule; // in words for the user
    int64_t object;   // 0: the file
};

struct kw_pdf_findings {
    std::vector<kw_pdf_doubt> doubts; // the first of each rule
    // It has one reading, but not by the letter: a stream has another length than it says, or a key that
    // shows nothing has two values.
    bool careless = false;
    // What slips of programs don't look like: a word or a name with a wrong bit; a stream without a sum that
    // has another length than it says.
    bool has_torn_words = false, has_other_lengths = false;
    bool long_names = false; // that MuPDF cuts off where it writes their objects
    int64_t named = 0;       // the highest object number beyond the tables that something refers to
    int lost = 0;            // a listed object that does not stand at its place; 0: all do
    std::vector<int> late_packs = {}; // which came after a signature
    std::vector<std::pair<int64_t, int64_t>> strings; // long ones in hexadecimal, as signatures are written

    void doubt(const char *rule, int64_t object)
    {
        if (std::none_of(doubts.begin(), doubts.end(), [=](kw_pdf_doubt one) { return one.rule == rule; }))
            doubts.push_back({ rule, object });
    }
};

// False when a part of the file cannot be read. It raises nothing.
bool kw_pdf_walk_file(
    const kw_pdf_read &read, int64_t size, const kw_pdf_tables &tables, kw_pdf_findings *findings);
// The same for what an object packs. Several threads may ask at once.
void kw_pdf_walk_pack(
    std::string_view text, const kw_pdf_pack &pack, const kw_pdf_tables &tables, kw_pdf_findings *findings);

// Whether a stream ends here by the word for that. Some count the end of the line before it.
bool kw_pdf_ends_stream(std::string_view text);

#endif
