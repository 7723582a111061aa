#include "engine/records/find.h"

#include "engine/fitz/font_rules.h"

#include <algorithm>
#include <clocale>
#include <cmath>
#include <cwctype>
#include <map>
#include <mupdf/ucdn.h>

// Some scripts have blanks of their own, and people type the usual one.
static bool isBlank(int code)
{
    return code == ' ' || (code >= 9 && code <= 13)
        || (code > 127 && ucdn_get_general_category(uint32_t(code)) == UCDN_GENERAL_CATEGORY_ZS);
}

static bool isLetter(int code) { return (code >= 'A' && code <= 'Z') || (code >= 'a' && code <= 'z'); }

// Whatever the letter's case and width are. Keyboards and fonts of one language have letters for those of
// another that look the same, and many files name the wrong one.
static int folded(int code)
{
    static const std::map<int, int> lookalikes{ { 0x649, 0x64a }, { 0x6cc, 0x64a }, { 0x6a9, 0x643 },
        { 0x647, 0x6d5 }, { 0x622, 0x627 }, { 0x623, 0x627 }, { 0x625, 0x627 }, { 0x621, 0x674 },
        { 0xf0c, 0xf0b }, { 0x1824, 0x1823 }, { 0x1826, 0x1825 }, { 0x1833, 0x1832 } };
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (code > 0xff00 && code < 0xff5f)
        code += '!' - 0xff01;
    for (const int zero : { 0x660, 0x6f0, 0xf20, 0x1810 }) // Arabic, Persian, Tibetan, Mongolian
        if (code >= zero && code < zero + 10)
            code += '0' - zero;
    if (code < 128 || !unicode)
        return code >= 'A' && code <= 'Z' ? code + 32 : code;
    const auto known = lookalikes.find(code);
    return known != lookalikes.end() ? known->second : int(towlower_l(wint_t(code), unicode));
}

// Nobody reads it, and a page may lack what somebody typed: soft hyphens, places where a line may end, signs
// for the direction of reading, those that choose the shape of a letter, what stretches Arabic words, and the
// vowels of Hebrew and Arabic.
static bool isUnseen(int code)
{
    const int stretch = 0x640, firstHebrew = 0x590, behindArabic = 0x700;
    const bool choosesShape = (code >= 0x180b && code <= 0x180f) || (code >= 0xfe00 && code <= 0xfe0f);
    const bool isVowel = code > firstHebrew && code < behindArabic
        && ucdn_get_bidi_class(uint32_t(code)) == UCDN_BIDI_CLASS_NSM;
    return choosesShape || isVowel || code == stretch
        || (code > 127 && ucdn_get_general_category(uint32_t(code)) == UCDN_GENERAL_CATEGORY_CF);
}

int ofd_folded_letter(int code) { return isBlank(code) || isUnseen(code) ? 0 : folded(code); }

// The code points, with one blank for each run of blanks and none at the ends.
static std::vector<int> codesOf(const char *needle, bool fold)
{
    std::vector<int> codes;
    for (const char *text = needle; *text;) {
        int typed = 0;
        uint32_t letters[kw_most_typed_letters];
        text += fz_chartorune(&typed, text);
        for (int i = 0, count = kw_typed_letters(typed, letters); i < count; ++i) {
            const int code = int(letters[i]);
            if (isUnseen(code))
                continue;
            if (!isBlank(code))
                codes.push_back(fold ? folded(code) : code);
            else if (!codes.empty() && codes.back() != ' ')
                codes.push_back(' ');
        }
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

// Numbers that something else than a stop or a colon joins stand the other way round behind Arabic letters.
// Who types them alone, as he sees them, looks for this. Empty, if no such numbers are looked for.
static std::vector<int> turnedNumbers(const std::vector<int> &codes)
{
    const auto typeOf = [&](size_t at) {
        return at < codes.size() ? ucdn_get_bidi_class(uint32_t(codes[at])) : -1;
    };
    const auto isDigit = [&](size_t at) {
        return typeOf(at) == UCDN_BIDI_CLASS_EN || typeOf(at) == UCDN_BIDI_CLASS_AN;
    };
    std::vector<int> turned;
    for (size_t from = 0, to = 0; from < codes.size(); from = to) {
        if (typeOf(from) == UCDN_BIDI_CLASS_L || typeOf(from) == UCDN_BIDI_CLASS_R
            || typeOf(from) == UCDN_BIDI_CLASS_AL)
            return {};
        for (to = from + 1;
             isDigit(to - 1) && (isDigit(to) || (typeOf(to) == UCDN_BIDI_CLASS_CS && isDigit(to + 1)));)
            to += isDigit(to) ? 1 : 2;
        turned.insert(turned.begin(), codes.begin() + long(from), codes.begin() + long(to));
    }
    return turned == codes ? std::vector<int>() : turned;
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
    const std::vector<int> turned = turnedNumbers(codes);
    for (size_t i = 0; i < chars.size();) {
        int end = matchEnd(chars, i, codes, !case_sensitive, whole_word);
        if (end < 0 && !turned.empty()) {
            end = matchEnd(chars, i, turned, !case_sensitive, whole_word);
            const ofd_box &first = chars[i].box, &last = chars[size_t(std::max(end, 1)) - 1].box;
            end = last.x < first.x && std::fabs(last.y - first.y) < first.h / 2 ? end : -1;
        }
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
