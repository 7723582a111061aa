#include "engine/records/find.h"

#include "engine/fitz/font_rules.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mupdf/ucdn.h>
#include <unicode/unorm2.h>

// Some scripts have blanks of their own, and people type the usual one.
static bool isBlank(int code)
{
    return code == ' ' || (code >= 9 && code <= 13)
        || (code > 127 && ucdn_get_general_category(uint32_t(code)) == UCDN_GENERAL_CATEGORY_ZS);
}

static bool isLetter(int code) { return (code >= 'A' && code <= 'Z') || (code >= 'a' && code <= 'z'); }

// Keyboards and fonts of one language have letters for those of another that look the same, and many files
// name the wrong one.
static int lookalike(int code)
{
    static const std::map<int, int> lookalikes{ { 0x649, 0x64a }, { 0x6cc, 0x64a }, { 0x6a9, 0x643 },
        { 0x647, 0x6d5 }, { 0x622, 0x627 }, { 0x623, 0x627 }, { 0x625, 0x627 }, { 0x621, 0x674 },
        { 0xf0c, 0xf0b }, { 0x1824, 0x1823 }, { 0x1826, 0x1825 }, { 0x1833, 0x1832 } };
    for (const int zero : { 0x660, 0x6f0, 0xf20, 0x1810 }) // Arabic, Persian, Tibetan, Mongolian
        if (code >= zero && code < zero + 10)
            return code + '0' - zero;
    const auto known = lookalikes.find(code);
    return known != lookalikes.end() ? known->second : code;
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

// The letters of a character in the one form that Unicode has for all that mean the same (NFKC).
static int normalised(int code, bool fold, int letters[ofd_most_folded])
{
    const int firstIdeograph = 0x4e00, behindIdeographs = 0xa000;
    const bool isWide = code == 0x3000 || (code > 0xff00 && code < 0xfff0);
    letters[0] = fold && code >= 'A' && code <= 'Z' ? code + 32 : code;
    if (code < 128 || (code >= firstIdeograph && code < behindIdeographs) || (isWide && !fold))
        return 1;
    UErrorCode error = U_ZERO_ERROR;
    const UNormalizer2 *const form = fold ? unorm2_getNFKCCasefoldInstance(&error)
                                          : unorm2_getNFKCInstance(&error);
    UChar given[2], text[ofd_most_folded];
    int length = 0, used = 0, count = 0;
    U16_APPEND_UNSAFE(given, length, kw_radical_letter(code));
    const int end = U_FAILURE(error) ? 0
                                     : unorm2_normalize(form, given, length, text, ofd_most_folded, &error);
    if (U_FAILURE(error))
        return 1;
    while (used < end) {
        U16_NEXT_UNSAFE(text, used, letters[count]);
        count += letters[count] != ' '; // on which accents stand that have no letter
    }
    return count;
}

static int foldedLetters(int code, bool fold, int letters[ofd_most_folded])
{
    const int count = normalised(code, fold, letters);
    for (int i = 0; i < count && fold; ++i)
        letters[i] = letters[i] < 128 ? letters[i] : lookalike(letters[i]);
    return int(std::remove_if(letters, letters + count, isUnseen) - letters);
}

int ofd_folded_letters(int code, int letters[ofd_most_folded])
{
    return isBlank(code) || isUnseen(code) ? 0 : foldedLetters(code, true, letters);
}

namespace {

// A letter as it is compared, and the character that shows it.
struct Letter {
    int code; // ' ' for every blank
    size_t place;
};
typedef std::vector<Letter> Letters;

} // namespace

static void addLetters(Letters *all, int code, size_t place, bool fold)
{
    if (code > ' ' && code < 127) {
        all->push_back({ fold && code >= 'A' && code <= 'Z' ? code + 32 : code, place });
    } else if (isBlank(code)) {
        all->push_back({ ' ', place });
    } else if (!isUnseen(code)) {
        int letters[ofd_most_folded];
        for (int i = 0, count = foldedLetters(code, fold, letters); i < count; ++i)
            all->push_back({ letters[i], place });
    }
}

// With one blank for each run of blanks and none at the ends.
static std::vector<int> codesOf(const char *needle, bool fold)
{
    std::vector<uint32_t> typed; // accents may be typed behind their letter
    for (int code = 0; *needle;) {
        needle += fz_chartorune(&code, needle);
        if (typed.empty() || !ucdn_compose(&typed.back(), typed.back(), uint32_t(code)))
            typed.push_back(uint32_t(code));
    }
    Letters letters;
    for (const uint32_t code : typed)
        addLetters(&letters, int(code), 0, fold);
    std::vector<int> codes;
    for (const Letter &letter : letters)
        if (letter.code != ' ' || (!codes.empty() && codes.back() != ' '))
            codes.push_back(letter.code);
    if (!codes.empty() && codes.back() == ' ')
        codes.pop_back();
    return codes;
}

namespace {

struct Search {
    const std::vector<kwpw_char> &chars;
    bool blanksCount;
    Letters letters; // of the page

    const kwpw_char &charAt(size_t at) const { return chars[letters[at].place]; }
    bool is(size_t at, int code) const { return at < letters.size() && letters[at].code == code; }
    size_t pastBlanks(size_t at) const
    {
        while (is(at, ' '))
            ++at;
        return at;
    }
    // Whether people may type a blank where the page has none: between objects, and beside Chinese letters.
    bool mayStandApart(size_t at) const
    {
        const kwpw_char &one = charAt(at - 1), &next = charAt(at);
        return one.object_id != next.object_id || kw_is_full_width(one.code) != kw_is_full_width(next.code);
    }
    // Where a word goes on in the next line.
    bool isHyphenation(size_t at) const
    {
        const auto isDigit = [this](size_t place) {
            return letters[place].code >= '0' && letters[place].code <= '9';
        };
        return (is(at, '-') || is(at, 0x2010)) && at + 1 < letters.size()
            && charAt(at + 1).object_id != charAt(at).object_id && !isDigit(at - 1) && !isDigit(at + 1);
    }
    // Who reads scans writes a blank behind each Chinese sign or two. Where the next letter stands.
    size_t pastBlanksInChinese(size_t at) const
    {
        const size_t next = pastBlanks(at);
        const bool inChinese = next < letters.size() && kw_is_full_width(charAt(at - 1).code)
            && kw_is_full_width(charAt(next).code);
        return inChinese ? next : at;
    }
    // The end of a match that begins at the letter, or 0.
    size_t matchEnd(size_t at, const std::vector<int> &wanted) const
    {
        const size_t first = at;
        if (!is(at, wanted[0]))
            return 0;
        for (const int code : wanted) {
            if (code == ' ') {
                const size_t next = pastBlanks(at);
                if (next == at && at < letters.size() && !mayStandApart(at))
                    return 0;
                at = next;
                continue;
            }
            if (at > first && !blanksCount)
                at = pastBlanksInChinese(at);
            if (at > first && !is(at, code) && isHyphenation(at))
                ++at;
            if (!is(at, code))
                return 0;
            ++at;
        }
        return at;
    }
};

} // namespace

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
    const std::vector<int> turned = turnedNumbers(codes);
    Search search = { text->chars, whole_word, {} };
    search.letters.reserve(text->chars.size());
    for (size_t i = 0; i < text->chars.size(); ++i)
        addLetters(&search.letters, text->chars[i].code, i, !case_sensitive);
    const Letters &letters = search.letters;
    for (size_t i = 0; i < letters.size();) {
        size_t end = search.matchEnd(i, codes);
        if (!end && !turned.empty() && (end = search.matchEnd(i, turned)) > 0) {
            const ofd_box &first = search.charAt(i).box, &last = search.charAt(end - 1).box;
            end = last.x < first.x && std::fabs(last.y - first.y) < first.h / 2 ? end : 0;
        }
        const int from = int(letters[i].place), to = end ? int(letters[end - 1].place) + 1 : 0;
        if (!end || (words && (goesOn(text, from - 1, from) || goesOn(text, to, to)))) {
            ++i;
            continue;
        }
        matches.push_back({ from, to - from });
        for (i = end; i < letters.size() && int(letters[i].place) < to;) // a character may show many
            ++i;
    }
    return matches;
}
