#include "engine/records/find.h"

#include "engine/fitz/font_rules.h"

#include <algorithm>
#include <clocale>
#include <cwctype>
#include <mupdf/ucdn.h>

// Some scripts have blanks of their own, and people type the usual one.
static bool isBlank(int code)
{
    return code == ' ' || (code >= 9 && code <= 13)
        || (code > 127 && ucdn_get_general_category(uint32_t(code)) == UCDN_GENERAL_CATEGORY_ZS);
}

static bool isLetter(int code) { return (code >= 'A' && code <= 'Z') || (code >= 'a' && code <= 'z'); }

// Whatever the letter's case and width are. Fonts have one sign for the Arabic h and the e of Uyghur, and
// many files name the wrong one.
static int folded(int code)
{
    const int arabicH = 0x647, uyghurE = 0x6d5;
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (code > 0xff00 && code < 0xff5f)
        code += '!' - 0xff01;
    if (code < 128 || !unicode)
        return code >= 'A' && code <= 'Z' ? code + 32 : code;
    return code == arabicH ? uyghurE : int(towlower_l(wint_t(code), unicode));
}

// Nobody reads it, and a page may lack what somebody typed: soft hyphens, places where a line may end, signs
// for the direction of reading, those that choose the shape of a letter, and what stretches Arabic words.
static bool isUnseen(int code)
{
    const int stretch = 0x640;
    const bool choosesShape = (code >= 0x180b && code <= 0x180f) || (code >= 0xfe00 && code <= 0xfe0f);
    return choosesShape || code == stretch
        || (code > 127 && ucdn_get_general_category(uint32_t(code)) == UCDN_GENERAL_CATEGORY_CF);
}

int ofd_folded_letter(int code) { return isBlank(code) || isUnseen(code) ? 0 : folded(code); }

// The code points, with one blank for each run of blanks and none at the ends.
static std::vector<int> codesOf(const char *needle, bool fold)
{
    std::vector<int> codes;
    for (const char *text = needle; *text;) {
        int code = 0;
        text += fz_chartorune(&code, text);
        code = kw_upright_letter(kw_radical_letter(code));
        if (isUnseen(code))
            continue;
        if (!isBlank(code))
            codes.push_back(fold ? folded(code) : code);
        else if (!codes.empty() && codes.back() != ' ')
            codes.push_back(' ');
    }
    if (!codes.empty() && codes.back() == ' ')
        codes.pop_back();
    return codes;
}

// Whether people may type a blank where the page has none: between objects, and beside Chinese letters.
static bool mayStandApart(const kwpw_char &one, const kwpw_char &next)
{
    return one.object_id != next.object_id || kw_is_full_width(one.code) != kw_is_full_width(next.code);
}

// Where a word goes on in the next line.
static bool isHyphenation(const std::vector<kwpw_char> &chars, size_t at)
{
    const auto isDigit = [](int code) { return code >= '0' && code <= '9'; };
    const int code = chars[at].code;
    return isUnseen(code)
        || ((code == '-' || code == 0x2010) && at + 1 < chars.size()
            && chars[at + 1].object_id != chars[at].object_id && !isDigit(chars[at - 1].code)
            && !isDigit(chars[at + 1].code));
}

// Who reads scans writes a blank behind each Chinese sign or two. Where the next letter stands.
static size_t pastBlanksInChinese(const std::vector<kwpw_char> &chars, size_t at)
{
    size_t next = at;
    while (next < chars.size() && isBlank(chars[next].code))
        ++next;
    const bool inChinese = next < chars.size() && kw_is_full_width(chars[at - 1].code)
        && kw_is_full_width(chars[next].code);
    return inChinese ? next : at;
}

// The end of a match that begins at the character, or -1.
static int matchEnd(const std::vector<kwpw_char> &chars, size_t at, const std::vector<int> &needle, bool fold,
    bool blanksCount)
{
    const size_t first = at;
    for (const int wanted : needle) {
        if (wanted == ' ') {
            const size_t start = at;
            while (at < chars.size() && isBlank(chars[at].code))
                ++at;
            if (at == start && at < chars.size() && !mayStandApart(chars[at - 1], chars[at]))
                return -1;
            continue;
        }
        const auto isWanted = [&] {
            return at < chars.size() && (fold ? folded(chars[at].code) : chars[at].code) == wanted;
        };
        if (at > first && !blanksCount)
            at = pastBlanksInChinese(chars, at);
        while (at > first && at < chars.size() && !isWanted() && isHyphenation(chars, at))
            ++at;
        if (!isWanted())
            return -1;
        ++at;
    }
    return int(at);
}

// A letter there, next to a match, belongs to the same word: no line begins between them.
static bool goesOn(const kwpw_text *text, int letter, int lineStart)
{
    return letter >= 0 && size_t(letter) < text->chars.size() && isLetter(text->chars[size_t(letter)].code)
        && std::none_of(text->lines.begin(), text->lines.end(),
            [lineStart](const ofd_text_line &line) { return line.first == lineStart; });
}

std::vector<ofd_text_match> ofd_find_in_text(
    const kwpw_text *text, const char *needle, bool whole_word, bool case_sensitive)
{
    std::vector<ofd_text_match> matches;
    const std::vector<int> codes = codesOf(needle, !case_sensitive);
    if (codes.empty())
        return matches;
    const bool words = whole_word
        && std::all_of(codes.begin(), codes.end(), [](int code) { return code <= 128; });
    const std::vector<kwpw_char> &chars = text->chars;
    for (size_t i = 0; i < chars.size();) {
        const int end = matchEnd(chars, i, codes, !case_sensitive, whole_word);
        const bool inWord = words && end > 0 && (goesOn(text, int(i) - 1, int(i)) || goesOn(text, end, end));
        if (end < 0 || inWord) {
            ++i;
            continue;
        }
        matches.push_back({ int(i), end - int(i) });
        i = size_t(end);
    }
    return matches;
}
