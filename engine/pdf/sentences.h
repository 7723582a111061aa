// What a page draws is a row of sentences: operands, and the operator that takes them. Where one is not as it
// should be, each program makes something else of it: one leaves it out, one takes the first operands, one
// the last, one ends the page there.
#ifndef ENGINE_PDF_SENTENCES_H
#define ENGINE_PDF_SENTENCES_H

#include <functional>
#include <string>
#include <string_view>

struct kw_pdf_sentences {
    std::string mended;      // says the same as MuPDF reads, in proper sentences; empty: they are proper
    bool ends_early = false; // for some programs: words stand there that end an object of a file
    bool unclear = false;    // nothing mends it
};

// What only MuPDF knows of a place in a drawing.
struct kw_pdf_drawing_reader {
    // Where the data of an image ends whose entries begin there; 0 when nobody knows.
    std::function<size_t(std::string_view drawing, size_t at)> image_end;
    // What it makes of the dictionary or list that begins there; nothing when it gives it up. Tells where it
    // goes on.
    std::function<std::string(std::string_view drawing, size_t at, size_t *end)> object;
};

kw_pdf_sentences kw_pdf_read_sentences(std::string drawing, const kw_pdf_drawing_reader &reader);

// What is soon answered, for nearly all drawings with yes: that it has no words that end an object, or
// nothing to be mended.
bool kw_pdf_ends_as_usual(std::string_view drawing);
bool kw_pdf_has_proper_sentences(std::string_view drawing);

#endif
