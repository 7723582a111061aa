// What masks cover on the pages that leave their document.
#ifndef ENGINE_RECORDS_COVERED_TEXT_H
#define ENGINE_RECORDS_COVERED_TEXT_H

#include <cstdint>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

struct kw_covered_text {
    std::u32string runs; // each on a line of its own and without blanks
    // Of them, but only those that nobody can read beside the masks: what words have in common that say the
    // same.
    std::unordered_set<uint64_t> pieces;
    // Pages, from 1, on which a mask covers a part of a picture, with those around them up to the titles of
    // the outline before and behind. Nobody knows what was covered there.
    std::vector<std::pair<int, int>> unknown;

    bool empty() const { return runs.empty() && unknown.empty(); }
    void add(const kw_covered_text &other)
    {
        runs += other.runs;
        pieces.insert(other.pieces.begin(), other.pieces.end());
        unknown.insert(unknown.end(), other.unknown.begin(), other.unknown.end());
    }
};

#endif
