// Tables that lead from characters to glyphs, as font files have them ("cmap").
#ifndef ENGINE_FITZ_CHARACTER_MAP_H
#define ENGINE_FITZ_CHARACTER_MAP_H

#include <map>
#include <string>
#include <vector>

// Characters that follow each other, as their glyphs do.
struct kw_character_run {
    unsigned first, last;
    int glyph;
};
std::vector<kw_character_run> kw_character_runs(const std::map<unsigned, int> &characters);

// Format 12, which has room for all characters.
std::string kw_new_wide_map(const std::vector<kw_character_run> &runs, unsigned language);
// Format 4, which has room for about 8000 runs below 0x10000. Many programs know no other.
std::string kw_new_narrow_map(std::vector<kw_character_run> runs, unsigned language);

// The whole table, with a map of either form.
std::string kw_new_character_table(const std::map<unsigned, int> &characters);

#endif
