// What the checks of a signature have found. Each check adds to one list and decides nothing: one function
// picks what counts most and makes the sentence, details and log name all of it.
#ifndef ENGINE_RECORDS_FINDINGS_H
#define ENGINE_RECORDS_FINDINGS_H

#include <string>
#include <vector>

enum kw_verdict { // further codes: verdicts.def
#define KW_VERDICT(name, number, side, answer, sentence) name = number,
#define KW_RESULT(code, side, answer, sentence)
#include "engine/records/verdicts.def"
#undef KW_VERDICT
#undef KW_RESULT
};

struct kw_found {
    int code;               // a row of verdicts.def
    std::string rule = {};  // what does not hold, in words for the user; empty where the row's sentence says
                            // it
    std::string where = {}; // page, object or part of the package; empty for the whole file
};
using kw_findings = std::vector<kw_found>;

std::string kw_page_place(int page); // from 1
std::string kw_pages_place(const std::vector<int> &pages);

bool kw_is_wrong(int code);            // something speaks against the signature
bool kw_is_known(int code);            // its check was made, whatever it has found
int kw_verdict_answer(int code);       // what callers of the table hear
const char *kw_verdict_text(int code); // what users read; "" for codes of other operations

// Puts the heaviest first, and answers its code; 0 when nothing speaks against the signature. The sentence is
// empty where there is nothing to add to that.
int kw_judge(kw_findings *findings, std::string *sentence);
bool kw_any_wrong(const kw_findings &findings);
bool kw_leaves_mark(const kw_findings &findings); // doubts beside that some content is masked
// One to a line: "第 3 页：…".
std::string kw_list_findings(const kw_findings &findings);

#endif
