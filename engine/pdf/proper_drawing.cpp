/*
 * Checks the operators and operands of a PDF drawing in one pass and names the first thing that
 * isn't proper. Reader goes over the bytes with a single cursor: operands are reduced to one
 * letter each for their kind and gathered until a word comes, which is looked up in a hash table
 * made from the list of operators. The row found tells which operands it needs and where it may
 * stand, and that is compared with the open text, path, clip and colour spaces. A second use of
 * the same cursor only looks for a word that stands by itself, outside strings, comments and
 * pictures.
 */
#include "engine/pdf/proper_drawing.h"

#include "engine/fitz/pdf_bytes.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstring>
#include <utility>
#include <vector>

namespace {

// Which operators may stand where: 8.2, figure 9.
enum Part : char {
    // The order counts: use() takes all up to Colours for mere state and all from BeginsPath on
    // for work on a path, so a new part has to go on the right side of both.
    Anywhere,
    Colours,
    OnPage,
    BeginsText,
    InText,
    EndsText,
    BeginsPath,
    InPath,
    Clips,
    Paints
};

// One row of the table: the letters of `operands` are matched one to one, in order, with the kinds
// that readOperand() returns, and an empty string means that none may be there.
struct Operator {
    const char *operands; // n: number, u: none below 0, 7 and 2: whole, up to that, N: name, s: string, a:
                          // numbers, t: strings and numbers, p: name or dictionary, c: a colour
    Part part;
    // Three letters and the closing zero; keyOf() and find() rely on no name being longer.
    char name[4];
};

// The order of the rows is free, but use() and setsColour() tell some apart by single letters. In
// OnPage a first letter q, Q or B means q, Q or BI, in Anywhere a second letter X means BX or EX,
// and in Colours a capital means the colour of lines.
const Operator operators[] = {
    { "", OnPage, "q" },
    { "", OnPage, "Q" },
    { "nnnnnn", OnPage, "cm" },
    { "N", OnPage, "sh" },
    { "N", OnPage, "Do" },
    { "", OnPage, "BI" },
    { "u", Anywhere, "w" },
    { "2", Anywhere, "J" },
    { "2", Anywhere, "j" },
    { "n", Anywhere, "M" },
    { "an", Anywhere, "d" },
    { "N", Anywhere, "ri" },
    { "n", Anywhere, "i" },
    { "N", Anywhere, "gs" },
    { "nn", BeginsPath, "m" },
    { "nnnn", BeginsPath, "re" },
    { "nn", InPath, "l" },
    { "nnnnnn", InPath, "c" },
    { "nnnn", InPath, "v" },
    { "nnnn", InPath, "y" },
    { "", InPath, "h" },
    { "", Clips, "W" },
    { "", Clips, "W*" },
    { "", Paints, "n" },
    { "", Paints, "S" },
    { "", Paints, "s" },
    { "", Paints, "f" },
    { "", Paints, "F" },
    { "", Paints, "f*" },
    { "", Paints, "B" },
    { "", Paints, "B*" },
    { "", Paints, "b" },
    { "", Paints, "b*" },
    { "", BeginsText, "BT" },
    { "", EndsText, "ET" },
    { "n", Anywhere, "Tc" },
    { "n", Anywhere, "Tw" },
    { "n", Anywhere, "Tz" },
    { "n", Anywhere, "TL" },
    { "Nn", Anywhere, "Tf" },
    { "7", Anywhere, "Tr" },
    { "n", Anywhere, "Ts" },
    { "nn", InText, "Td" },
    { "nn", InText, "TD" },
    { "nnnnnn", InText, "Tm" },
    { "", InText, "T*" },
    { "s", InText, "Tj" },
    { "t", InText, "TJ" },
    { "s", InText, "'" },
    { "nns", InText, "\"" },
    { "nn", Anywhere, "d0" },
    { "nnnnnn", Anywhere, "d1" },
    { "N", Colours, "CS" },
    { "N", Colours, "cs" },
    { "c", Colours, "SC" },
    { "c", Colours, "sc" },
    { "c", Colours, "SCN" },
    { "c", Colours, "scn" },
    { "n", Colours, "G" },
    { "n", Colours, "g" },
    { "nnn", Colours, "RG" },
    { "nnn", Colours, "rg" },
    { "nnnn", Colours, "K" },
    { "nnnn", Colours, "k" },
    { "N", Anywhere, "MP" },
    { "Np", Anywhere, "DP" },
    { "N", Anywhere, "BMC" },
    { "Np", Anywhere, "BDC" },
    { "", Anywhere, "EMC" },
    { "", Anywhere, "BX" },
    { "", Anywhere, "EX" },
};

// By their letters, three at most.
class Operators {
public:
    Operators()
    {
        // There are far fewer operators than slots, so empty ones remain, and these end the search
        // both here and in find().
        for (const Operator &each : operators) {
            size_t place = placeOf(keyOf(each.name));
            while (slots[place].known)
                place = (place + 1) % count;
            slots[place] = { keyOf(each.name), &each };
        }
    }
    const Operator *find(std::string_view word) const
    {
        // A longer word would lose its first letters in the key and could pass for an operator.
        // Key 0 belongs to no row, so the search for it ends at an empty slot and gives null.
        const uint32_t key = word.size() > 3 ? 0 : keyOf(word);
        size_t place = placeOf(key);
        while (slots[place].known && slots[place].key != key)
            place = (place + 1) % count;
        return slots[place].known;
    }

private:
    static const size_t count = 512;
    struct {
        uint32_t key;
        const Operator *known;
    } slots[count] = {};

    // Packs the bytes into one number, the first one highest: "BT" is 0x42 and 0x54 and becomes
    // 0x4254.
    static uint32_t keyOf(std::string_view word)
    {
        uint32_t key = 0;
        for (const char letter : word)
            key = key << 8 | (unsigned char)letter;
        return key;
    }
    // The product wraps at 32 bits, and the shift leaves its upper nine, so 0 to 511. Whoever
    // changes `count` must change the shift, too.
    static size_t placeOf(uint32_t key) { return (key * 2654435761u) >> 23; }
};

// How many numbers a colour has (8.6); 0: nobody knows here.
enum Space : signed char { Pattern = -1, Unknown, Gray, RGB = 3, CMYK };

// A name from the resources, or a device space spelled with # signs, becomes Unknown, and then
// isColour() doesn't hold the colour to a certain count.
Space spaceOf(std::string_view name)
{
    return name == "DeviceGray" ? Gray
        : name == "DeviceRGB"   ? RGB
        : name == "DeviceCMYK"  ? CMYK
        : name == "Pattern"     ? Pattern
                                : Unknown;
}

// Both are kept together, because q saves and Q restores them as a pair.
struct Spaces {
    Space stroke, fill;
};

// strchr would find a closing zero as well, so no kind of operand may be 0.
bool isNumber(char kind) { return strchr("27un", kind); }

// A '2' is accepted for 7, u and n, as it stands before them in `numbers`, but an 'n' isn't
// accepted for u. A list of numbers alone will do for TJ, whereas one with strings won't do for d.
bool fits(char kind, char expected)
{
    static const char *const numbers = "27un"; // each is one of those behind it, too
    const char *const wanted = strchr(numbers, expected), *const is = strchr(numbers, kind);
    return kind == expected || (wanted && is && is <= wanted) || (expected == 't' && kind == 'a')
        || (expected == 'p' && (kind == 'd' || kind == 'N'));
}

const std::string_view ending = "endstream"; // where MuPDF ends a drawing

class Reader {
public:
    // A page starts in gray. Anything else may start with the colours of whatever draws it, so its
    // spaces stay unknown until it sets them.
    Reader(std::string_view drawing, bool isPage)
        : at(drawing.data())
        , end(drawing.data() + drawing.size())
        , spaces{ isPage ? Gray : Unknown, isPage ? Gray : Unknown }
    {
    }

    // Gives the first fault as a literal, or null. States still saved at the end and a BX without
    // its EX are let pass.
    const char *findFault()
    {
        // Filled once, at the first call, and only read from then on.
        static const Operators all;
        while (skipBlanks()) {
            const char *const begin = at;
            const char kind = readOperand();
            if (kind == Word) {
                const Operator *const found = all.find({ begin, size_t(at - begin) });
                // Between BX and EX unknown words pass along with their operands, but not
                // "endstream", because MuPDF stops there all the same.
                if (!found && (!unknownWords || std::string_view(begin, size_t(at - begin)) == ending))
                    return "a word that is no operator";
                if (const char *const fault = found ? use(*found) : nullptr)
                    return fault;
                // Not before use() is through: it checks `count` and makes a colour space of it.
                count = 0;
            } else if (kind == Fault) {
                return "a malformed operand";
            } else if (count < most) {
                operands[count++] = kind;
            } else {
                return "too many operands";
            }
        }
        return count       ? "operands without an operator"
            : text         ? "text without an end"
            : path || clip ? "a path that is not painted"
                           : nullptr;
    }

    // Malformed operands don't stop the search, since each call of readOperand() moves on by one
    // byte at least.
    bool meets(std::string_view wanted)
    {
        while (skipBlanks()) {
            const char *const begin = at;
            if (readOperand() != Word)
                continue;
            const std::string_view word(begin, size_t(at - begin));
            if (word == wanted)
                return true;
            // The bytes of a picture could contain the wanted word by chance. Whether the picture
            // is proper doesn't matter here.
            if (word == "BI")
                passImage();
        }
        return false;
    }

private:
    enum { Word = 'w', Fault = 'x' };
    // The 34th operand before an operator is a fault; this also keeps the array from overflowing.
    static const size_t most = 33;

    const char *at, *const end;
    char operands[most];
    size_t count = 0;
    // How many BX are open, as they may be nested.
    int unknownWords = 0;
    bool text = false;
    bool path = false, clip = false; // that wait for being painted
    // As written, with its # signs, and pointing into the drawing. Names within dictionaries
    // overwrite it, so it is of use only where the name is the sole operand, as with cs.
    std::string_view name;           // the last one
    Spaces spaces;
    std::vector<Spaces> states;

    bool skipBlanks()
    {
        for (; at < end; ++at) {
            // One byte back, so that the loop's own step lands on the line's end, or on `end` if
            // there is none.
            if (*at == '%')
                at = std::find_if(at, end, [](char byte) { return byte == '\r' || byte == '\n'; }) - 1;
            else if (kw_pdf_kind_of(*at) != KW_PDF_BLANK)
                return true;
        }
        at = end;
        return false;
    }

    void skipWord()
    {
        while (at < end && kw_pdf_kind_of(*at) == KW_PDF_REGULAR)
            ++at;
    }

    // Needs a byte that skipBlanks() stopped at. Returns the letter of the kind and leaves the
    // cursor behind the operand; a stray closing sign is passed as well, so that callers can't get
    // stuck on it.
    char readOperand()
    {
        switch (*at) {
        case '/':
            return readName();
        case '(':
            return readString();
        case '<':
            return at + 1 < end && at[1] == '<' ? readDictionary(0) : readDigits();
        case '[':
            return readList(0);
        case ')':
        case '>':
        case ']':
        case '{':
        case '}':
            ++at;
            return Fault;
        case '+':
        case '-':
        case '.':
        case '0':
        case '1':
        case '2':
        case '3':
        case '4':
        case '5':
        case '6':
        case '7':
        case '8':
        case '9':
            return readNumber();
        default:
            skipWord();
            return Word;
        }
    }

    // MuPDF knows 127 bytes of a name.
    char readName()
    {
        const size_t longest = 127;
        const char *const begin = ++at;
        skipWord();
        name = { begin, size_t(at - begin) };
        size_t length = name.size();
        // Each # with its two digits stands for one byte: "A#20B" has five as written and counts
        // as three.
        for (size_t sign = name.find('#'); sign != std::string_view::npos; sign = name.find('#', sign + 3)) {
            if (name.size() - sign < 3 || !isxdigit((unsigned char)name[sign + 1])
                || !isxdigit((unsigned char)name[sign + 2]))
                return Fault;
            length -= 2;
        }
        return length <= longest ? 'N' : char(Fault);
    }

    // With more digits MuPDF reads another number.
    char readNumber()
    {
        const long mostOfWhole = 9, longest = 40;
        const char *const begin = at;
        const auto countDigits = [&] {
            const char *const first = at;
            while (at < end && *at >= '0' && *at <= '9')
                ++at;
            return at - first;
        };
        at += *at == '+' || *at == '-';
        const long whole = countDigits();
        at += at < end && *at == '.';
        const long digits = whole + countDigits();
        const char *const stop = at;
        skipWord();
        // If skipWord() moved on, something was stuck to the number, as in "1e5" or "1.2.3". A
        // lone sign or point has no digits.
        if (!digits || whole > mostOfWhole || at != stop || at - begin > longest)
            return Fault;
        // Only a single digit can be '2' or '7': "1" gives '2', "5" gives '7', "8" and "1.0" give
        // 'u', "-1" gives 'n'. So J refuses "1.0".
        const bool isDigit = at - begin == 1;
        return *begin == '-' ? 'n' : !isDigit || *begin > '7' ? 'u' : *begin > '2' ? '7' : '2';
    }

    // Starts on the opening bracket, which makes the depth 1; inner pairs must balance. The byte
    // behind a backslash is skipped unseen, so an escaped bracket doesn't count.
    char readString()
    {
        int depth = 0;
        bool proper = true;
        for (; at < end; ++at) {
            if (*at == '\\')
                ++at;
            else if (*at == '(')
                ++depth;
            else if (*at == '\r')
                proper = false; // 7.3.4.2: it counts as a line feed; MuPDF keeps it
            else if (*at == ')' && !--depth) {
                ++at;
                return proper ? 's' : char(Fault);
            }
        }
        // A backslash as the last byte has carried the cursor past the end.
        at = end;
        return Fault;
    }

    // Reads on to the closing sign even after a wrong byte, so the cursor ends behind the whole
    // string.
    char readDigits()
    {
        bool proper = true;
        for (++at; at < end && *at != '>'; ++at)
            proper = proper && (isxdigit((unsigned char)*at) || kw_pdf_kind_of(*at) == KW_PDF_BLANK);
        proper = proper && at < end;
        at += at < end;
        return proper ? 's' : char(Fault);
    }

    // a: of numbers alone, t: of strings, too, l: of other things
    char readList(int depth)
    {
        char kind = 'a';
        for (++at; skipBlanks() && *at != ']';) {
            const char member = readMember(depth);
            if (member == Fault)
                return Fault;
            // Once 'l', it stays so: [(A) -120 (B)] gives 't', [/X (A)] gives 'l', and an empty
            // list remains 'a'.
            if (!isNumber(member))
                kind = member == 's' && kind != 'l' ? 't' : 'l';
        }
        if (at == end)
            return Fault;
        ++at;
        return kind;
    }

    // Pairs of a name and a value; a name without a value fails, as readMember() then meets the
    // closing sign.
    char readDictionary(int depth)
    {
        for (at += 2; skipBlanks() && *at == '/';)
            if (readName() == Fault || !skipBlanks() || readMember(depth) == Fault)
                return Fault;
        if (end - at < 2 || at[0] != '>' || at[1] != '>')
            return Fault;
        at += 2;
        return 'd';
    }

    char readMember(int depth)
    {
        const int deepest = 30;
        // Lists and dictionaries call each other through here, so this bounds how deep a hostile
        // or broken drawing can drive the stack.
        if (depth > deepest)
            return Fault;
        if (*at == '[')
            return readList(depth + 1);
        if (*at == '<' && at + 1 < end && at[1] == '<')
            return readDictionary(depth + 1);
        const char *const begin = at;
        const char kind = readOperand();
        if (isNumber(kind))
            skipReference();
        const std::string_view word(begin, size_t(at - begin));
        // These three words are values inside a list or dictionary only; between operators
        // findFault() looks them up like any other word.
        return kind != Word || word == "true" || word == "false" || word == "null" ? kind : char(Fault);
    }

    // Its number is read already.
    void skipReference()
    {
        // In [1 2 3] the 2 might belong to a reference such as "1 2 R"; as no R follows, the
        // cursor returns and the 2 is read as a member of its own.
        const char *const before = at;
        if (!skipBlanks() || *at < '0' || *at > '9' || readNumber() == Fault || !skipBlanks() || *at != 'R')
            at = before;
        else
            ++at;
    }

    // Both must run out together: one operand too many is as wrong as one missing.
    bool isAsExpected(const char *expected) const
    {
        size_t i = 0;
        while (*expected && i < count && fits(operands[i], *expected)) {
            ++expected;
            ++i;
        }
        return !*expected && i == count;
    }

    bool isColour(Space space) const
    {
        // Counts the numbers in front; a pattern's name may only come last, behind the numbers of
        // its colour, if there are any.
        const size_t numbers = size_t(
            std::find_if(operands, operands + count, [](char kind) { return !isNumber(kind); }) - operands);
        const bool named = numbers + 1 == count && operands[numbers] == 'N';
        return count
            && (space == Unknown       ? named || numbers == count
                    : space == Pattern ? named
                                       : numbers == count && count == size_t(space));
    }

    // Those of lines have a capital.
    bool setsColour(const Operator &found)
    {
        Space &space = isupper((unsigned char)found.name[0]) ? spaces.stroke : spaces.fill;
        if (*found.operands == 'c')
            return isColour(space);
        if (!isAsExpected(found.operands))
            return false;
        // The values of Space are counts of numbers, so after rg the three operands make RGB. A
        // name can only come from CS or cs here.
        space = *found.operands == 'N' ? spaceOf(name) : Space(count);
        return true;
    }

    const char *use(const Operator &found)
    {
        if (found.part == Colours ? !setsColour(found) : !isAsExpected(found.operands))
            return "other operands than an operator has";
        const bool isPath = found.part >= BeginsPath, isState = found.part <= Colours;
        // Text can't hold paths, pictures, saved states or another BT, though colours and other
        // state may change in it.
        if (text && (isPath || found.part == OnPage || found.part == BeginsText))
            return "an operator that belongs to no text";
        // Once a path or clip waits, only state and further work on the path may come before it is
        // painted.
        if ((path || clip) && !isPath && !isState)
            return "an operator that belongs to no path";
        switch (found.part) {
        case Colours:
            return nullptr;
        case Anywhere:
            if (!strcmp(found.name, "EX") && !unknownWords)
                return "EX without BX";
            if (found.name[1] == 'X')
                unknownWords += found.name[0] == 'B' ? 1 : -1;
            return nullptr;
        case OnPage:
            return found.name[0] == 'q' ? save()
                : found.name[0] == 'Q'  ? restore()
                : found.name[0] == 'B'  ? passImage()
                                        : nullptr;
        case BeginsText:
            text = true;
            return nullptr;
        case InText:
            return text ? nullptr : "text outside BT and ET";
        case EndsText:
            return std::exchange(text, false) ? nullptr : "ET without BT";
        case BeginsPath:
            path = true;
            return nullptr;
        case InPath:
            return path ? nullptr : "a line without a beginning";
        case Clips:
            clip = true; // many drawings have it before its path, and everybody clips
            return nullptr;
        case Paints: {
            const bool paints = std::exchange(path, false), clips = std::exchange(clip, false);
            // "W n" alone is a fault, "W" before "re" and "n" is not. Painting with neither path
            // nor clip waiting passes.
            return clips && !paints ? "a clip without a path" : nullptr;
        }
        }
        return nullptr;
    }

    const char *save()
    {
        states.push_back(spaces);
        return nullptr;
    }
    const char *restore()
    {
        // More Q than q would take from an empty stack.
        if (states.empty())
            return "a state that was not saved";
        spaces = states.back();
        states.pop_back();
        return nullptr;
    }

    // Its data has no end that can be seen in all its packings: behind what is taken for that, text follows.
    const char *passImage()
    {
        while (skipBlanks() && *at == '/')
            if (readName() == Fault || !skipBlanks() || readMember(0) == Fault)
                return "a malformed picture";
        // One blank follows ID and the data begins right behind it, so just three bytes are
        // skipped; a further blank is data already.
        if (end - at < 4 || at[0] != 'I' || at[1] != 'D' || kw_pdf_kind_of(at[2]) != KW_PDF_BLANK)
            return "a malformed picture";
        for (at += 3; at < end; ++at) {
            at = static_cast<const char *>(memmem(at, size_t(end - at), "EI", 2));
            if (!at)
                break;
            // EI may occur within the data, so it counts only with a blank before it and a blank,
            // a slash or the end behind it, and if what follows reads like text. Otherwise the
            // search goes on one byte further.
            if ((at + 2 == end || at[2] == '/' || kw_pdf_kind_of(at[2]) == KW_PDF_BLANK)
                && kw_pdf_kind_of(at[-1]) == KW_PDF_BLANK && looksLikeText(at + 2)) {
                at += 2;
                return nullptr;
            }
        }
        // memmem left a null pointer in the cursor, which must not stay there.
        at = end;
        return "a picture without an end";
    }

    // Looks at 16 bytes, or fewer near the end; with none left it holds, so a picture may close
    // the drawing. A zero byte speaks for data, although it may count as blank.
    bool looksLikeText(const char *place) const
    {
        return std::all_of(place, std::min(place + 16, end), [](char byte) {
            return (byte >= ' ' && byte <= '~') || (byte && kw_pdf_kind_of(byte) == KW_PDF_BLANK);
        });
    }
};

} // namespace

// The result is null if no fault was found, else a literal that nobody has to free.
const char *kw_pdf_fault_in_drawing(std::string_view drawing, bool is_page)
{
    return Reader(drawing, is_page).findFault();
}

bool kw_pdf_ends_drawing_early(std::string_view drawing)
{
    // The quick search for the bytes spares most drawings the reading; only if they occur is it
    // worth finding out whether they are a word of their own or lie in a string, comment or
    // picture. Colours play no part in meets(), so `true` has no effect.
    return memmem(drawing.data(), drawing.size(), ending.data(), ending.size())
        && Reader(drawing, true).meets(ending);
}
