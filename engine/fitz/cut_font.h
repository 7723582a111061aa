// Takes out of a font file what it says of the letters that nobody sees.
#ifndef ENGINE_FITZ_CUT_FONT_H
#define ENGINE_FITZ_CUT_FONT_H

#include <set>
#include <string>
#include <utility>

// All these answer false, and leave the file alone, when it holds nothing else, or cannot be understood.

// The glyphs keep their numbers; the others lose outline, characters and name.
bool kw_cut_true_type(std::string *file, const std::set<int> &glyphs);
// Where the table stands that OpenType fonts have in place of TrueType's outlines; 0, 0 without one.
std::pair<size_t, size_t> kw_find_cff(const std::string &file);
// Puts another one there, whose glyphs have the same numbers.
bool kw_replace_cff(std::string *file, const std::string &table, const std::set<int> &glyphs);
// A font program in PostScript. `lengths` gets those of its three parts.
bool kw_cut_type1(std::string *file, const std::set<std::string> &names, size_t lengths[3]);

#endif
