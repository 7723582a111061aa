// What the checks of a signature have found. Each check adds to one list and decides nothing: one function
// picks what counts most and makes the sentence, details and log name all of it.
#ifndef ENGINE_RECORDS_FINDINGS_H
#define ENGINE_RECORDS_FINDINGS_H

#include <string>
#include <vector>

struct kw_found {
    int code;          // what it means for the signature: wrong, doubtful, or only told
    std::string rule;  // what does not hold, in words for the user
    std::string where; // page, object or part of the package; empty for the whole file
};
using kw_findings = std::vector<kw_found>;

#endif
