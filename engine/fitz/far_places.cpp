/*
 * Tells whether page content has a number with more than seven digits before its point. For PDF
 * drawings a filter looks block by block for eight digits in a row, and a scan byte by byte then
 * decides whether they really belong to a number. For XML parts a rough search of the whole text
 * comes first, and then the values behind certain names are examined. Both stop at the first find.
 */
#include "engine/fitz/far_places.h"

#include "engine/fitz/pdf_bytes.h"

#include <algorithm>
#include <cstring>

static const int mostDigits = 7; // before the point: 3,500 km in points

static bool isDigit(char byte) { return byte >= '0' && byte <= '9'; }

// Whether so many digits stand in a row where a number may begin: not behind letters or a point, and not in a
// text of hexadecimal digits. Nearly never so, and soon known: each loop does the same to many bytes at once.
static bool hasLongNumber(std::string_view text)
{
    using Byte = unsigned char;
    const size_t piece = 256;
    static_assert(mostDigits + 1 == 8, "is found by doubling");
    for (size_t begin = 0; begin < text.size(); begin += piece) {
        // Index 0 has the byte before the block, and seven bytes of the next block follow it, so a
        // run that crosses the border is seen whole. What lies outside the text stays zero, which
        // is no digit.
        Byte bytes[piece + 8] = {}, rows[piece + 8], found = 0; // with the one before them
        const size_t first = begin ? 0 : 1, count = std::min(piece, text.size() - begin);
        text.copy(reinterpret_cast<char *>(bytes) + first, sizeof bytes - first, begin + first - 1);
        for (size_t i = 0; i < count + 8; ++i)
            rows[i] = Byte(bytes[i] - '0') < 10;
        // After this loop a row stands for two digits from there on, after the next for four, then
        // for eight. Going upwards, each step reads entries that it has not changed yet.
        for (size_t i = 0; i < count + 7; ++i)
            rows[i] &= rows[i + 1];
        for (size_t i = 0; i < count + 5; ++i)
            rows[i] &= rows[i + 2];
        for (size_t i = 0; i < count + 1; ++i)
            rows[i] &= rows[i + 4];
        for (size_t i = 0; i < count; ++i) {
            const Byte before = bytes[i];
            const bool goesOn = Byte(before - '0') < 10 || Byte((before | 32) - 'a') < 26 || before == '.'
                || before == '<';
            found |= rows[i + 1] & Byte(!goesOn);
        }
        if (found)
            return true;
    }
    return false;
}

bool kw_pdf_names_far_places(std::string_view drawing)
{
    if (!hasLongNumber(drawing))
        return false;
    enum { PLAIN, NUMBER, WORD, TEXT, DIGITS, REMARK, IMAGE } state = PLAIN;
    int digits = 0, depth = 0;          // of the number, before its point; brackets that are open in the text
    char latest[3] = { ' ', ' ', ' ' }; // bytes
    // The byte before must not be regular, or the end of a longer word would pass for this one.
    const auto isWord = [&](const char *word) {
        return kw_pdf_kind_of(latest[0]) != KW_PDF_REGULAR && !memcmp(latest + 1, word, 2);
    };
    for (const char byte : drawing) {
        const bool regular = kw_pdf_kind_of(byte) == KW_PDF_REGULAR,
                   blank = kw_pdf_kind_of(byte) == KW_PDF_BLANK;
        switch (state) {
        case TEXT:
            // The remembered backslash is wiped, so that the second of a pair does not escape the
            // byte behind it, which may be the closing bracket.
            if (latest[2] == '\\') {
                latest[2] = ' ';
                continue;
            }
            depth += int(byte == '(') - int(byte == ')');
            state = depth ? TEXT : PLAIN;
            break;
        case DIGITS:
            state = byte == '>' ? PLAIN : DIGITS;
            break;
        case REMARK:
            state = byte == '\n' || byte == '\r' ? PLAIN : REMARK;
            break;
        case IMAGE: // up to its last word
            state = blank && isWord("EI") ? PLAIN : IMAGE;
            break;
        case WORD:
            // The byte that ends a word may itself begin something, so in the plain state it is
            // looked at again below.
            if (!regular)
                state = blank && isWord("ID") ? IMAGE : PLAIN;
            break;
        case NUMBER:
            if (isDigit(byte)) {
                // Leading zeros do not count: 00000012 has two digits, while 12345678 is found at
                // its eighth.
                if ((digits += digits || byte != '0') > mostDigits)
                    return true;
            } else
                state = regular ? WORD : PLAIN; // or behind its point
            break;
        case PLAIN:
            break;
        }
        if (state == PLAIN) {
            digits = byte > '0' && byte <= '9';
            depth = 1;
            state = byte == '('                               ? TEXT
                : byte == '<'                                 ? DIGITS
                : byte == '%'                                 ? REMARK
                : isDigit(byte) || byte == '-' || byte == '+' ? NUMBER
                : regular || byte == '/'                      ? WORD
                                                              : PLAIN;
        }
        latest[0] = latest[1];
        latest[1] = latest[2];
        latest[2] = byte;
    }
    return false;
}

// Numbers may follow letters there, and may have an exponent.
static bool hasFarNumber(std::string_view numbers)
{
    int digits = 0;
    bool fraction = false;
    for (size_t i = 0; i < numbers.size(); ++i) {
        const char byte = numbers[i];
        if (isDigit(byte)) {
            if (!fraction && (digits += digits || byte != '0') > mostDigits)
                return true;
            continue;
        }
        // An exponent is enough without being worked out, so even 1e2 counts as far.
        if ((byte == 'e' || byte == 'E') && i && isDigit(numbers[i - 1]))
            return true;
        fraction = byte == '.';
        digits = 0;
    }
    return false;
}

bool kw_xml_names_far_places(std::string_view part)
{
    if (!hasFarNumber(part) && part.find("&#") == part.npos) // nearly always, and soon known
        return false;
    const std::string_view places[] = { "AbbreviatedData", "CTM", "Boundary", "DeltaX", "DeltaY" };
    for (const std::string_view name : places)
        for (size_t at = part.find(name); at != part.npos; at = part.find(name, at)) {
            // The first name is taken for an element, so quotes inside its tag are passed over;
            // the others may be attributes or elements.
            at = part.find_first_of(name == places[0] ? ">" : "\"'>", at + name.size());
            if (at == part.npos)
                break;
            // A quoted value ends at the same kind of quote, and an element's content at the next
            // closing tag. Without an end, the rest of the part is taken.
            const size_t end = part[at] == '>' ? part.find("</", at) : part.find(part[at], at + 1);
            const std::string_view numbers = part.substr(at + 1, end == part.npos ? end : end - at - 1);
            if (hasFarNumber(numbers) || numbers.find('&') != part.npos) // nobody writes digits as references
                return true;
        }
    return false;
}
