// Font files of the letters that somebody shows. What is left of a larger font tells of the others by the
// numbers of its glyphs: office programs count them as they first appear in a document.
#ifndef ENGINE_FITZ_CUT_FONT_H
#define ENGINE_FITZ_CUT_FONT_H

#include <string>
#include <utility>
#include <vector>

// A TrueType file with these glyphs of another one, numbered from 1; the parts that they are made of stand
// behind them. `characters` is its table "cmap", and may be empty. Empty when the file has no such outlines.
std::string kw_pack_true_type(
    const std::string &file, const std::vector<int> &glyphs, const std::string &characters);
// Where the table stands that OpenType fonts have in place of TrueType's outlines; 0, 0 without one.
std::pair<size_t, size_t> kw_find_cff(const std::string &file);

#endif
