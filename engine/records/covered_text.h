// What masks cover on the pages that leave their document.
#ifndef ENGINE_RECORDS_COVERED_TEXT_H
#define ENGINE_RECORDS_COVERED_TEXT_H

#include <string>
#include <unordered_set>

struct kw_covered_text {
    std::string runs; // each on a line of its own and without blanks
    // Of them, but only those that nobody can read beside the masks: pairs of Chinese letters, of others
    // always four.
    std::unordered_set<std::string> pieces;

    bool empty() const { return runs.empty(); }
    void add(const kw_covered_text &other)
    {
        runs += other.runs;
        pieces.insert(other.pieces.begin(), other.pieces.end());
    }
};

#endif
