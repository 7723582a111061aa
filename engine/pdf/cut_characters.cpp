/*
 * Cuts the text of a character map down to the codes that are still shown. kw_cut_characters
 * copies what lies between the bfchar and bfrange sections and has each section read by
 * readSingles or readRanges, which keep the entries of shown codes, and written anew by
 * addEntries. They share one Words, which holds the place in the text, the work still allowed and
 * whether anything was left out. A section that can't be read makes the whole result empty.
 */
#include "engine/pdf/cut_fonts.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

struct Words {
    const std::string &text;
    size_t at;
    int left;  // codes that may be looked at: ranges may lie over each other
    bool cuts; // some are not shown

    // "<0041>", "/A", "[", "]" or a word; empty at the end.
    std::string next()
    {
        // The length is given because the zero byte counts as a blank here and would otherwise end
        // the string.
        at = text.find_first_not_of(std::string(" \t\r\n\f\0", 6), at);
        if (at == text.npos)
            return {};
        const size_t from = at;
        if (text[from] == '<')
            at = text.find('>', from);
        else if (text[from] != '[' && text[from] != ']')
            at = text.find_first_of(std::string(" \t\r\n\f\0<>[]/", 11), from + 1) - 1;
        // Each branch leaves the place at the word's last character. Where the end isn't found the
        // value is huge and is brought back to the last character of the text.
        at = std::min(at, text.size() - 1) + 1;
        return text.substr(from, at - from);
    }
};

// The digits alone; empty when it is no such string.
std::string digitsOf(const std::string &word)
{
    std::string digits;
    if (word.size() < 2 || word.front() != '<' || word.back() != '>')
        return digits;
    for (size_t i = 1; i + 1 < word.size(); ++i)
        if (isxdigit((unsigned char)word[i]))
            digits += word[i];
    return digits;
}

std::string written(unsigned value, size_t digits)
{
    std::string text(digits, '0');
    // Filled from the right; what doesn't fit is dropped, so 0x1234 in two digits gives "34".
    for (size_t i = digits; i-- > 0; value >>= 4)
        text[i] = "0123456789ABCDEF"[value & 15];
    return text;
}

// The character that stands so many places behind that one; of several, the last one counts on.
std::string shifted(const std::string &digits, unsigned by)
{
    // Four digits are one unit of UTF-16, so "D83DDE00" moved by 2 gives "D83DDE02" and its first
    // half stays.
    const size_t last = std::min<size_t>(digits.size(), 4), kept = digits.size() - last;
    return digits.substr(0, kept) + written(unsigned(strtoul(digits.c_str() + kept, nullptr, 16)) + by, last);
}

using Entries = std::vector<std::string>;

bool readSingles(Words &words, const std::set<unsigned> &codes, Entries *kept)
{
    for (std::string code = words.next(); code != "endbfchar"; code = words.next()) {
        // At the end of the text the code is empty, so a section without its end word is refused
        // instead of being read forever.
        const std::string digits = digitsOf(code), character = words.next();
        if (digits.empty() || character.empty())
            return false;
        if (codes.count(unsigned(strtoul(digits.c_str(), nullptr, 16))))
            kept->push_back(code + ' ' + character + '\n');
        else
            words.cuts = true;
    }
    return true;
}

// Each row of codes that are shown becomes a range of its own.
bool readRanges(Words &words, const std::set<unsigned> &codes, Entries *kept)
{
    for (std::string from = words.next(); from != "endbfrange"; from = words.next()) {
        const std::string first = digitsOf(from), last = digitsOf(words.next()), to = words.next();
        const std::string character = digitsOf(to);
        if (first.empty() || last.empty() || (to != "[" && character.empty()))
            return false;
        std::vector<std::string> list;
        for (std::string each = to == "[" ? words.next() : "]"; each != "]"; each = words.next()) {
            if (each.empty())
                return false;
            list.push_back(each);
        }
        const unsigned low = unsigned(strtoul(first.c_str(), nullptr, 16)),
                       high = unsigned(strtoul(last.c_str(), nullptr, 16));
        const int before = words.left;
        // With the range "<0041> <0045> <0061>" and the shown codes 41, 42 and 44 this writes
        // "<0041> <0042> <0061>" and "<0044> <0044> <0064>". From a list in brackets each code
        // gets a range with its own entry.
        for (auto code = codes.lower_bound(low); code != codes.end() && *code <= high;) {
            const unsigned begin = *code;
            unsigned end = begin;
            std::string characters;
            do {
                if (--words.left < 0)
                    return false;
                if (to == "[")
                    characters += end - low < list.size() ? list[end - low] : "<FFFD>";
                end = *code++;
            } while (code != codes.end() && *code <= high && *code == end + 1 && to != "[");
            kept->push_back('<' + written(begin, first.size()) + "> <" + written(end, first.size()) + "> "
                + (to == "[" ? '[' + characters + ']' : '<' + shifted(character, begin - low) + '>') + '\n');
        }
        // Fewer codes were met than the range holds: in the example above 3 <= 4, so something was
        // cut. With all five shown, 5 <= 4 fails.
        words.cuts |= unsigned(before - words.left) <= high - low;
    }
    return true;
}

void addEntries(std::string *map, const Entries &entries, const char *kind)
{
    const size_t most = 100; // at once
    // 250 entries become sections of 100, 100 and 50. Without entries nothing is written, so an
    // emptied section disappears with its frame.
    for (size_t i = 0; i < entries.size(); ++i) {
        if (i % most == 0)
            *map += std::to_string(std::min(most, entries.size() - i)) + " begin" + kind + '\n';
        *map += entries[i];
        if (i % most == most - 1 || i + 1 == entries.size())
            *map += std::string("end") + kind + '\n';
    }
}

} // namespace

std::string kw_cut_characters(const std::string &map, const std::set<unsigned> &codes)
{
    std::string cut;
    size_t at = 0;
    Words words = { map, 0, 1 << 20, false };
    for (;;) {
        const size_t begin = map.find("beginbf", at);
        if (begin == map.npos)
            return words.cuts ? cut + map.substr(at) : map;
        // The old count in front of the section is dropped, since addEntries writes its own. The
        // maximum keeps the place from going back when only blanks and digits lie between two
        // sections.
        const size_t count = map.find_last_not_of(" \t\r\n0123456789", begin - 1);
        cut.append(map, at, std::max(at, count + 1) - at);
        cut += '\n';
        words.at = begin;
        Entries kept;
        const bool ranges = words.next() == "beginbfrange";
        if (!(ranges ? readRanges : readSingles)(words, codes, &kept))
            return {};
        addEntries(&cut, kept, ranges ? "bfrange" : "bfchar");
        at = words.at;
    }
}
