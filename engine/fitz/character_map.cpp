/*
 * Turns a sorted map of characters into the bytes of a cmap. Characters are first gathered into
 * runs, which are then written twice, in format 4 and in format 12. Headers come before their
 * data, so lengths are worked out from the number of runs.
 */
#include "engine/fitz/character_map.h"

#include "engine/fitz/font_bytes.h"

// Comparing with the last run is enough, as the map is sorted. 65 to 5, 66 to 6 and 67 to 9 give
// two runs: 65 to 66 from glyph 5, and 67 alone.
std::vector<kw_character_run> kw_character_runs(const std::map<unsigned, int> &characters)
{
    std::vector<kw_character_run> runs;
    for (const auto &[character, glyph] : characters)
        if (!runs.empty() && character == runs.back().last + 1
            && glyph == runs.back().glyph + int(character - runs.back().first))
            ++runs.back().last;
        else
            runs.push_back({ character, character, glyph });
    return runs;
}

std::string kw_new_wide_map(const std::vector<kw_character_run> &runs, unsigned language)
{
    std::string map;
    kw_add_number(&map, 12 << 16, 4);
    for (const size_t value : { 16 + 12 * runs.size(), size_t(language), runs.size() })
        kw_add_number(&map, unsigned(value), 4);
    for (const kw_character_run &run : runs)
        for (const unsigned value : { run.first, run.last, unsigned(run.glyph) })
            kw_add_number(&map, value, 4);
    return map;
}

std::string kw_new_narrow_map(std::vector<kw_character_run> runs, unsigned language)
{
    if (runs.empty() || runs.back().last != 0xffff)
        runs.push_back({ 0xffff, 0xffff, 0 });
    const unsigned count = unsigned(runs.size());
    // Becomes the binary logarithm of count, rounded down: 5 runs give 2, a search range of 8 and
    // a remainder of 10 - 8 = 2.
    unsigned power = 0;
    while (2u << power <= count)
        ++power;
    std::string map;
    for (const unsigned value :
        { 4u, 16 + 8 * count, language, 2 * count, 2u << power, power, 2 * count - (2u << power) })
        kw_add_number(&map, value, 2);
    for (const kw_character_run &run : runs)
        kw_add_number(&map, run.last, 2);
    kw_add_number(&map, 0, 2);
    for (const kw_character_run &run : runs)
        kw_add_number(&map, run.first, 2);
    for (const kw_character_run &run : runs)
        kw_add_number(&map, unsigned(run.glyph) - run.first, 2);
    map.append(2 * count, '\0');
    return map;
}

std::string kw_new_character_table(const std::map<unsigned, int> &characters)
{
    const std::vector<kw_character_run> all = kw_character_runs(characters);
    std::vector<kw_character_run> low;
    // A run that reaches 0xffff is left whole to the wide map. 8000 runs and the end segment take
    // 16 + 8 * 8001 = 64024 bytes, which still fits the two-byte length.
    for (const kw_character_run &run : all)
        if (run.last < 0xffff && low.size() < 8000)
            low.push_back(run);
    const std::string narrow = kw_new_narrow_map(low, 0);
    std::string table;
    for (const unsigned value :
        { 2u, 0x30001u, 20u, 0x3000au, 20 + unsigned(narrow.size()) }) // version 0, two maps
        kw_add_number(&table, value, 4);
    return table + narrow + kw_new_wide_map(all, 0);
}
