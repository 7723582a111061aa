// Takes out of a font file what it says of the letters that nobody sees.
#ifndef ENGINE_FITZ_CUT_FONT_H
#define ENGINE_FITZ_CUT_FONT_H

#include <set>
#include <string>

// All these answer false, and leave the file alone, when it holds nothing else, or cannot be understood.

// The glyphs keep their numbers; the others lose outline, characters and name.
bool kw_cut_true_type(std::string *file, const std::set<int> &glyphs);
// A font program in PostScript. `lengths` gets those of its three parts.
bool kw_cut_type1(std::string *file, const std::set<std::string> &names, size_t lengths[3]);

#endif
