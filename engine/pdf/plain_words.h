// What the words of a drawing (the content of a page, form, pattern or Type 3 letter) say by themselves.
// Knows nothing of MuPDF, so that several threads can read.
#ifndef ENGINE_PDF_PLAIN_WORDS_H
#define ENGINE_PDF_PLAIN_WORDS_H

#include <bitset>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// A cell of a pattern begins with those around it (8.7.3.1), a stencil has no colours itself; a font file of
// letters only tells whether it may draw by chance.
enum kw_pdf_drawn { DRAWN_PAGE, DRAWN_FORM, DRAWN_CELL, DRAWN_STENCIL, DRAWN_LETTER, DRAWN_FONT };

// What stands in the resources under that name.
struct kw_pdf_asked {
    const char *list; // there
    std::string name;
    int use;       // how many numbers its colour has; how letters are drawn then, -1: in whatever colour
    double detail; // how much a form is enlarged; whether a colour's number is no whole one
};

struct kw_pdf_words {
    const char *fault = nullptr; // what isn't plain first, for the user
    bool lost = false;           // MuPDF shows less of it, or elsewhere at each size
    bool torn = false;           // a word has a wrong bit: no program writes it
    int paints = 0;              // how often
    bool inks = false;           // in colours that overprint may change: others than black, gray and RGB
    std::vector<kw_pdf_asked> asked; // mostly once each
    std::map<std::string, std::bitset<256>> letters; // the bytes of its text, by the names of their fonts
};
// `by_the_letter`: else what others may see otherwise is enough.
kw_pdf_words kw_pdf_read_words(std::string_view drawing, kw_pdf_drawn kind, bool by_the_letter = false);

#endif
