/*
 * Turns the codes that checks of a signature report into one verdict, one sentence and a list of
 * details. One table, built at compile time from verdicts.def, holds what is known of each code,
 * and its order is the order of weight. Judging sorts the caller's list by that order and takes
 * the front; listing keeps whatever order it is given, so it shows the heaviest first only after
 * judging.
 */
#include "engine/records/findings.h"

#include "crypto/ses.h"
#include "engine/fitz/errors.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
#include <set>

namespace {

// Declared from heaviest to lightest: the order check below compares these values as numbers.
enum Side { WRONG, LATER, DOUBT, TOLD };

struct Row {
    int code;
    Side side;
    int answer;
    const char *sentence;
};

constexpr Row rows[] = {
#define KW_VERDICT(name, number, side, answer, sentence) { name, side, int(answer), sentence },
#define KW_RESULT(code, side, answer, sentence) { code, side, int(answer), sentence },
#include "engine/records/verdicts.def"
#undef KW_VERDICT
#undef KW_RESULT
};

constexpr const Row *rowOf(int code)
{
    for (const Row &row : rows)
        if (row.code == code)
            return &row;
    return nullptr;
}

constexpr bool isInOrder()
{
    for (const Row *row = rows; row + 1 != std::end(rows); ++row)
        if (row->side > row[1].side)
            return false;
    for (int code = SES_MALFORMED; code <= SES_LAST; ++code)
        if (!rowOf(code))
            return false;
    return true;
}
// A row put in the wrong place, or a result from SES_MALFORMED to SES_LAST without one, stops the
// build.
static_assert(isInOrder(), "each result has a row, and the heaviest stand first");

// A check that failed in another way has found nothing out.
const Row &judgedAs(int code)
{
    const Row *row = rowOf(code);
    return row ? *row : *rowOf(UNTOLD);
}

} // namespace

std::string kw_page_place(int page) { return "第 " + std::to_string(page) + " 页"; }

// Twelve pages from 1 give "第 1、2、…、10 等 12 页"; no pages give an empty text.
std::string kw_pages_place(const std::vector<int> &pages)
{
    const size_t most = 10; // that anybody reads
    std::string list;
    for (size_t i = 0; i < std::min(pages.size(), most); ++i)
        list += (i ? "、" : "第 ") + std::to_string(pages[i]);
    return pages.empty() ? list
        : pages.size() > most ? list + " 等 " + std::to_string(pages.size()) + " 页"
                              : list + " 页";
}

bool kw_is_wrong(int code) { return code && judgedAs(code).side == WRONG; }
bool kw_is_known(int code) { return !code || judgedAs(code).side != LATER; }

// A code without a row goes back to the caller unchanged, not as UNTOLD.
int kw_verdict_answer(int code)
{
    const Row *row = rowOf(code);
    return row ? row->answer : code;
}

const char *kw_verdict_text(int code)
{
    const Row *row = rowOf(code);
    return row ? row->sentence : "";
}

static std::string sentenceOf(const kw_found &found)
{
    // Only the first '%' gives way to the rule; a sentence without one drops the rule.
    std::string sentence = judgedAs(found.code).sentence;
    const size_t place = sentence.find('%');
    return place == std::string::npos
        ? sentence
        : sentence.replace(place, 1, found.rule.empty() ? "有的内容在本机无法检查" : found.rule);
}

bool kw_any_wrong(const kw_findings &findings)
{
    return std::any_of(
        findings.begin(), findings.end(), [](const kw_found &found) { return kw_is_wrong(found.code); });
}

bool kw_leaves_mark(const kw_findings &findings)
{
    return std::any_of(findings.begin(), findings.end(),
        [](const kw_found &found) { return judgedAs(found.code).side == DOUBT && found.code != MASKED; });
}

int kw_judge(kw_findings *findings, std::string *sentence)
{
    // Rows lie in one array, so their addresses compare as weights. Findings of the same row stay
    // in the order they were added.
    std::stable_sort(findings->begin(), findings->end(),
        [](const kw_found &a, const kw_found &b) { return &judgedAs(a.code) < &judgedAs(b.code); });
    sentence->clear();
    if (findings->empty())
        return 0;
    const kw_found &first = findings->front();
    const Side side = judgedAs(first.code).side;
    *sentence = sentenceOf(first);
    const auto signer = std::find_if(findings->begin(), findings->end(), [](const kw_found &found) {
        return found.code == SIGN_IN_DOUBT || found.code == SIGN_UNKNOWN_SIGNER;
    });
    // A doubt about something else would hide one about the signer, so that is added; beside a
    // WRONG or LATER finding it is not.
    if (side == DOUBT && signer != findings->end() && signer->code != first.code)
        *sentence += "另外，"
            + (signer->code == SIGN_IN_DOUBT ? signer->rule : "无法在本机确认签章者的身份。");
    // A TOLD finding answers 0 but still leaves its sentence.
    return side == TOLD ? 0 : first.code;
}

std::string kw_list_findings(const kw_findings &findings)
{
    std::string list;
    std::set<std::string> said; // two checks may meet the same certificate
    for (const kw_found &found : findings) {
        std::string words = found.rule.empty() ? sentenceOf(found) : found.rule;
        // Taken off in this order, so "签章有效，但…" loses both parts.
        for (const std::string good : { "签章有效，", "但" }) // there may be others beside it
            if (words.compare(0, good.size(), good) == 0)
                words.erase(0, good.size());
        const std::string line = found.where + (found.where.empty() ? "" : "：") + words;
        // The place is part of the comparison: the same words for two pages give two lines.
        if (said.insert(line).second)
            list += (list.empty() ? "" : "\n") + line;
    }
    return list;
}
