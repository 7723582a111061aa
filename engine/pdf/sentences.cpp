/*
 * Checks each operator in a drawing against the operands it takes and rewrites the places that
 * don't fit. Reader goes once through the text: it collects operands, judges them when an operator
 * comes, and notes each correction as a Mend, a span with its replacement. mended() joins these
 * with the untouched text. kw_pdf_read_sentences reads its own result again until a reading notes
 * nothing, because one correction may cover another or leave something over. The two checks at the
 * end need no help from MuPDF; the second runs the same Reader with callbacks that only note that
 * they were asked.
 */
#include "engine/pdf/sentences.h"

#include "engine/fitz/pdf_bytes.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <unordered_map>
#include <utility>
#include <vector>

namespace {

const char *const endings[] = { "endstream", "endobj" }; // at the first one MuPDF ends the drawing

const int mostFaults = 100;                                          // after so many MuPDF gives up the rest
const char *const noNumbers[] = { "Infinity", "NaN", "inf", "nan" }; // these don't count

// Three letters at most.
constexpr uint32_t keyOf(std::string_view word)
{
    // The bytes are packed into one number: "Tj" is 0x54 and 0x6A, so 0x546A. A word of more than
    // three letters gives 0, which no listed operator has, so its lookup fails.
    uint32_t key = 0;
    for (const char letter : word)
        key = key << 8 | (unsigned char)letter;
    return word.size() > 3 ? 0 : key;
}

// What each operator takes: numbers, names, strings, arrays; "p": a name or a dictionary, "*": numbers, and
// perhaps a name.
const char *operandsOf(std::string_view word)
{
    // Built once, at the first call. An empty string means a known operator without operands,
    // nullptr an unknown word; readPlain has to keep the two apart. BI is not listed, since
    // readPlain hands it to readImage.
    static const std::unordered_map<uint32_t, const char *> all = [] {
        std::unordered_map<uint32_t, const char *> operators;
        const std::pair<const char *, std::vector<const char *>> kinds[] = {
            { "",
                { "q", "Q", "h", "S", "s", "f", "F", "f*", "B", "B*", "b", "b*", "n", "W", "W*", "BT", "ET",
                    "T*", "EMC", "BX", "EX" } },
            { "n", { "w", "j", "J", "M", "i", "Tc", "Tw", "Tz", "TL", "Tr", "Ts", "G", "g" } },
            { "nn", { "m", "l", "Td", "TD", "d0" } },
            { "nnn", { "RG", "rg" } },
            { "nnnn", { "v", "y", "re", "K", "k" } },
            { "nnnnnn", { "cm", "c", "Tm", "d1" } },
            { "N", { "ri", "gs", "CS", "cs", "sh", "Do", "MP", "BMC" } },
            { "Nn", { "Tf" } },
            { "Np", { "DP", "BDC" } },
            { "an", { "d" } },
            { "a", { "TJ" } },
            { "s", { "Tj", "'" } },
            { "nns", { "\"" } },
            { "*", { "SC", "sc", "SCN", "scn" } },
        };
        for (const auto &[operands, words] : kinds)
            for (const char *each : words)
                operators[keyOf(each)] = operands;
        return operators;
    }();
    const auto found = all.find(keyOf(word));
    return found == all.end() ? nullptr : found->second;
}

// Both offsets are into the text of this reading, and end is behind the last byte.
struct Operand {
    char kind; // n, N, s, a, d
    size_t begin, end;
};

// An array or dictionary that passNested has entered. end is the byte that closes it, ']' or '>';
// awaitsKey flips with each member and is looked at only where end is '>'.
struct Level {
    char end;
    bool awaitsKey;
};

// The bytes from begin up to end give way to text; an empty text leaves them out. The offsets
// belong to the text that was read, not to the mended one.
struct Mend {
    size_t begin, end;
    std::string text;
};

// It only views the drawing and refers to the callbacks, so both must outlive the reading and the
// call of mended(). One Reader serves for one pass.
class Reader {
public:
    Reader(std::string_view drawing, const kw_pdf_drawing_reader &mupdf)
        : text(drawing)
        , mupdf(mupdf)
    {
    }

    // Operands left at the end without an operator stay as they are, but a clip that still waits
    // for its path is left out.
    void read()
    {
        while (skipBlanks())
            readNext();
        leaveOutEarlyClip();
    }

    // Each mend has to begin behind the end of the one before, or mend.begin - done would wrap
    // around. The added blanks keep neighbours apart: when the bracket in "q]Q" is left out, "qQ"
    // would otherwise become one unknown word.
    std::string mended() const
    {
        std::string result;
        size_t done = 0;
        for (const Mend &mend : mends) {
            result.append(text, done, mend.begin - done).append(" ").append(mend.text).append(" ");
            done = mend.end;
        }
        return result.append(text, done);
    }

    std::vector<Mend> mends;
    bool endsEarly = false, unclear = false;

private:
    std::string_view text;
    const kw_pdf_drawing_reader &mupdf;
    size_t at = 0, sentence = 0; // where the latest one begins
    std::vector<Operand> operands;
    std::vector<Level> open; // in the latest array or dictionary
    int saved = 0;           // states
    int unknownWords = 0;    // in how many sections they are allowed
    int faults = 0;
    bool inText = false, hasPath = false;
    // An end of 0 says that there is none; a real one ends behind its operator, so at 1 or later.
    Operand earlyClip = {}; // stood before its path

    // Past the end it is a blank, so looking ahead needs no check, and a word at the very end
    // counts as finished.
    char byteAt(size_t place) const { return place < text.size() ? text[place] : ' '; }

    // Stops at the next byte that is neither blank nor in a comment; false when nothing is left.
    bool skipBlanks()
    {
        for (; at < text.size(); ++at) {
            if (text[at] == '%')
                at = std::min(text.find_first_of("\r\n", at), text.size());
            else if (kw_pdf_kind_of(text[at]) != KW_PDF_BLANK)
                return true;
        }
        return false;
    }

    // Empty when a blank or delimiter stands here. Then the place has not moved, and the caller
    // must go on by itself.
    std::string_view readWord()
    {
        const size_t begin = at;
        while (at < text.size() && kw_pdf_kind_of(text[at]) == KW_PDF_REGULAR)
            ++at;
        return text.substr(begin, at - begin);
    }

    // The new one takes the place of those that begin at or behind its own begin, which keeps the
    // list ascending for mended(). So an array that is rewritten swallows the strings that were
    // mended in it.
    void mend(size_t begin, size_t end, std::string with)
    {
        while (!mends.empty() && mends.back().begin >= begin) // the next reading mends what is left of it
            mends.pop_back();
        mends.push_back({ begin, end, std::move(with) });
    }

    void endSentence()
    {
        operands.clear();
        sentence = at;
    }

    // It has no operator that anybody knows.
    void leaveOut(bool isFault = true)
    {
        // Within BX and EX nothing is counted. With the last fault allowed, the place jumps to the
        // end first, so that the mend below takes the whole rest along.
        faults += isFault && !unknownWords;
        if (faults >= mostFaults)
            at = text.size();
        // Starts at the first waiting operand, so that none of them falls to the next operator: of
        // "1 2 foo 3 w" only "3 w" stays.
        mend(operands.empty() ? sentence : operands.front().begin, at, "");
        endSentence();
    }

    // No path followed before the next one is painted: some programs clip that.
    void leaveOutEarlyClip()
    {
        // In "W n 0 0 5 5 re f" the W goes, as n ends a path that never began. Mends noted behind
        // the clip are dropped by mend() and found again by the next reading.
        if (earlyClip.end)
            mend(earlyClip.begin, earlyClip.end, "");
        earlyClip = {};
    }

    void add(char kind, size_t begin)
    {
        const size_t most = 32; // numbers, for MuPDF
        const auto isNumber = [](const Operand &operand) { return operand.kind == 'n'; };
        if (operands.empty())
            sentence = begin;
        // A 33rd number is left out together with all operands that wait, and the next operand
        // begins a new sentence. The counting starts only when there are 32 operands of any kind.
        if (kind == 'n' && operands.size() >= most
            && size_t(std::count_if(operands.begin(), operands.end(), isNumber)) >= most)
            return leaveOut();
        operands.push_back({ kind, begin, at });
    }

    // Each case has to move on by at least one byte, or read() would not end. Operands go to
    // add(); a bracket that closes nothing drops the sentence so far.
    void readNext()
    {
        const size_t begin = at;
        if (operands.empty())
            sentence = at;
        switch (text[at]) {
        case '/':
            ++at;
            readWord();
            return add('N', begin);
        case '(':
            return readString() ? add('s', begin) : leaveOut();
        case '<':
            if (byteAt(at + 1) != '<')
                return readDigits() ? add('s', begin) : leaveOut();
            [[fallthrough]];
        case '[':
            return readNested(begin);
        case '>':
            at += byteAt(at + 1) == '>' ? 2 : 1;
            return leaveOut();
        case ')':
        case ']':
        case '{':
        case '}':
            ++at;
            return leaveOut();
        default:
            return readPlain(begin, readWord());
        }
    }

    // Begins on the opening bracket and ends behind its partner. A backslash takes the next byte
    // with it: in "(a\)b(c))" the first ")" does not count, and depth goes 1, 2, 1, 0. False when
    // the partner is missing.
    bool readString()
    {
        int depth = 0;
        do {
            depth += int(text[at] == '(') - int(text[at] == ')');
            at += text[at] == '\\' ? 2 : 1;
        } while (depth && at < text.size());
        // A backslash as the last byte has moved the place one too far.
        at = std::min(at, text.size());
        return !depth;
    }

    // Takes all up to the next ">". If anything but digits and blanks stands there, the string is
    // mended to its digits: "<4g1>" becomes "<41>". False without a ">"; the callers then drop or
    // replace all of it.
    bool readDigits()
    {
        const size_t begin = at, end = text.find('>', at);
        at = end == std::string_view::npos ? text.size() : end + 1;
        std::string digits;
        bool proper = true;
        for (const char byte : text.substr(begin + 1, std::min(end, text.size()) - begin - 1)) {
            const bool isDigit = isxdigit((unsigned char)byte);
            // isDigit serves as the count: the byte is added once or not at all.
            digits.append(isDigit, byte);
            proper = proper && (isDigit || kw_pdf_kind_of(byte) == KW_PDF_BLANK);
        }
        if (!proper)
            mend(begin, at, "<" + digits + ">");
        return end != std::string_view::npos;
    }

    // What a line of text shows: its strings and the steps between them. All else is left out, as in
    // engine/mupdf/words.cpp.
    void readLine(size_t begin)
    {
        // The line is built anew here but used only if something was improper. Of "[(a) /x --5
        // [(b)] 20]" the name and the inner list fall away and the number is understood, which
        // gives "[(a) -5 20 ]".
        std::string shown;
        bool proper = true;
        int depth = 1;
        for (++at; depth && skipBlanks();) {
            const size_t place = at;
            const char byte = text[at];
            const bool isDouble = (byte == '<' || byte == '>') && byteAt(at + 1) == byte;
            if (byte == '[' || byte == ']' || isDouble) {
                const bool opens = byte == '[' || byte == '<';
                at += isDouble ? 2 : 1;
                // "]" closes whatever was opened last, but ">>" only an inner level: at depth 1 it
                // is passed over and the line goes on.
                depth += opens ? 1 : byte == ']' || depth > 1 ? -1 : 0;
                // Depth 0 is the line's own end, the one bracket that a proper line may have
                // behind its first.
                proper = proper && !depth;
                continue;
            }
            std::string part;
            if (byte == '(' || byte == '<') {
                if (!(byte == '(' ? readString() : readDigits()))
                    return leaveOut();
                // Copied as written, even if readDigits noted a mend for it. If the whole line is
                // mended, that note is swallowed, and the next reading mends the string.
                part = text.substr(place, at - place);
            } else if (kw_pdf_kind_of(byte) == KW_PDF_DELIMITER) {
                ++at;
                readWord();
            } else {
                const std::string_view word = readWord();
                noteEnding(word);
                if (word == "TJ" || word == "BT" || word == "ET" || word == endings[0])
                    return leaveOut(); // the line has no end
                part = isNumber(word) ? std::string(word) : strangeNumber(word);
                proper = proper && isNumber(word);
            }
            proper = proper && !part.empty();
            if (depth == 1 && !part.empty())
                shown.append(part).append(" ");
        }
        if (depth)
            return leaveOut();
        if (!proper)
            mend(begin, at, "[" + shown + "]");
        add('a', begin);
    }

    // Any other list, or a dictionary.
    void readNested(size_t begin)
    {
        const bool isList = text[at] == '[';
        if (isList && inText)
            return readLine(begin);
        // passNested only checks, and a proper value stays as it is. A strange one is replaced by
        // what MuPDF makes of it, and reading goes on at the end that it names, wherever the check
        // had stopped.
        if (!passNested()) {
            size_t end = text.size();
            const std::string object = mupdf.object(text, begin, &end);
            at = end;
            if (object.empty())
                return leaveOut();
            mend(begin, end, object);
        }
        add(isList ? 'a' : 'd', begin);
    }

    // False when something in it is strange.
    bool passNested()
    {
        // In a dictionary, keys and values take turns. In "<</A 1>>" awaitsKey goes from true to
        // false and back, so ">>" may close; in "<</A>>" it stands where a value should, and the
        // answer is false.
        open.clear();
        do {
            const char byte = text[at];
            const bool isDouble = (byte == '<' || byte == '>') && byteAt(at + 1) == byte;
            const bool opens = byte == '[' || (byte == '<' && isDouble),
                       closes = byte == ']' || (byte == '>' && isDouble);
            const bool isKey = !open.empty() && open.back().end == '>' && open.back().awaitsKey;
            // Flipped before an inner level is pushed, so that a whole inner list or dictionary
            // counts as one member of the outer one.
            if (!open.empty())
                open.back().awaitsKey = !open.back().awaitsKey;
            if (opens || closes)
                at += isDouble ? 2 : 1;
            // When something closes, open is not empty: the first round opens a level, and the
            // loop goes on only while one is left.
            if (opens && !isKey)
                open.push_back({ byte == '[' ? ']' : '>', true });
            else if (closes && open.back().end == byte && (isKey || byte == ']'))
                open.pop_back();
            else if (opens || closes || (isKey && byte != '/') || !passMember())
                return false;
        } while (!open.empty() && skipBlanks());
        return open.empty();
    }

    bool passMember()
    {
        const char byte = text[at];
        // If readDigits had to mend a string, the list of mends has grown. That makes the whole
        // value strange, so that one replacement covers it.
        const size_t count = mends.size();
        if (byte == '(')
            return readString();
        if (byte == '<')
            return readDigits() && mends.size() == count;
        at += byte == '/';
        const std::string_view word = readWord();
        noteEnding(word);
        if (isNumber(word))
            passReference();
        return byte == '/' || isNumber(word) || word == "true" || word == "false" || word == "null";
    }

    // Behind its number.
    void passReference()
    {
        // "12 0 R" is one member; counted as three, it would upset the turns of key and value. If
        // no full reference follows, the place is set back: in "[1 2 3]" to behind the 1.
        const size_t begin = at;
        if (!skipBlanks() || !isNumber(readWord()) || !skipBlanks() || readWord() != "R")
            at = begin;
    }

    // The sign, digits and points must add up to the length, so any other byte fails. "-.5" and
    // "5." pass; "." and "1-2" don't.
    static bool isNumber(std::string_view word)
    {
        const size_t sign = !word.empty() && (word[0] == '-' || word[0] == '+');
        size_t digits = 0, points = 0;
        for (size_t i = sign; i < word.size(); ++i) {
            digits += word[i] >= '0' && word[i] <= '9';
            points += word[i] == '.';
        }
        return digits && points <= 1 && sign + digits + points == word.size();
    }

    // What MuPDF makes of numbers like --1 or 0.00-35; empty when it is none.
    static std::string strangeNumber(std::string_view word)
    {
        // Points are counted before anything is cut off, so "1.5-2.5" is no number at all.
        if (word.find_first_not_of("+-.0123456789") != std::string_view::npos
            || std::count(word.begin(), word.end(), '.') > 1 || word.find('+', 1) != std::string_view::npos)
            return "";
        // All minus signs in front count as one, and the next minus cuts off the rest: "--1" gives
        // "-1" and "0.00-35" gives "0.00". Where no digit is left, as in "-" or "+-5", it is 0.
        const bool negative = word[0] == '-';
        word.remove_prefix(negative ? std::min(word.find_first_not_of('-'), word.size()) : word[0] == '+');
        word = word.substr(0, word.find('-'));
        return word.find_first_of("0123456789") == std::string_view::npos
            ? "0"
            : (negative ? "-" : "") + std::string(word);
    }

    void noteEnding(std::string_view word)
    {
        for (const char *ending : endings)
            endsEarly = endsEarly || word == ending;
    }

    void readPlain(size_t begin, std::string_view word)
    {
        if (isNumber(word))
            return add('n', begin);
        const char *expected = operandsOf(word);
        if (word == "BI")
            return readImage();
        if (expected)
            return readOperator(word, expected);
        const std::string number = strangeNumber(word);
        noteEnding(word);
        // The place goes to the end first, so that leaveOut takes everything behind the word
        // along.
        if (word == endings[0])
            at = text.size();
        if (number.empty())
            return leaveOut(
                std::find(std::begin(noNumbers), std::end(noNumbers), word) == std::end(noNumbers));
        // Only the number is replaced. It still counts as an operand, so its sentence is judged as
        // usual.
        mend(begin, at, number);
        add('n', begin);
    }

    // Kinds and count must match exactly: "nn" wants two numbers and nothing else. For "*" there
    // must be at least one operand, and a name may only be the last.
    bool isAsExpected(const char *expected) const
    {
        size_t i = 0;
        if (*expected == '*') {
            while (i < operands.size() && operands[i].kind == 'n')
                ++i;
            return !operands.empty() && (i == operands.size() || (i + 1 == operands.size() && isName(i)));
        }
        for (; *expected && i < operands.size(); ++i, ++expected)
            if (operands[i].kind != *expected
                && !(*expected == 'p' && (operands[i].kind == 'd' || isName(i))))
                return false;
        return !*expected && i == operands.size();
    }
    bool isName(size_t i) const { return operands[i].kind == 'N'; }

    void readOperator(std::string_view word, const char *expected)
    {
        inText = word == "BT" || (inText && word != "ET");
        unknownWords += int(word == "BX") - int(word == "EX");
        saved += word == "q";
        // A Q without its q is left out but is no fault. saved goes back to 0, so that a later q
        // and Q still belong together.
        if (word == "Q" && --saved < 0) {
            saved = 0;
            return leaveOut(false);
        }
        // The operators that end a path, n among them although it paints nothing. Longer words
        // with the same first letter, like sh or BT, fail the second test.
        const bool paints = strchr("nSsFfBb", word[0]) && (word.size() == 1 || word.substr(1) == "*"),
                   clips = word[0] == 'W';
        const bool beginsPath = word == "m" || word == "re";
        // A clip without a path is only noted here. If a path begins before the next painting, it
        // is kept; otherwise that painting leaves it out, with its operands.
        if (clips && !hasPath)
            earlyClip = { 'W', operands.empty() ? at - word.size() : operands.front().begin, at };
        else if (beginsPath)
            earlyClip = {};
        else if (paints)
            leaveOutEarlyClip();
        // Set after the tests above, which need to know whether there was a path before this
        // operator.
        hasPath = beginsPath || (hasPath && !paints);
        if (!isAsExpected(expected)) {
            const size_t begin = operands.empty() ? at - word.size() : operands.front().begin;
            mend(begin, at, sayAgain(word, expected));
        }
        endSentence();
    }

    // The operand as it was read: a strange number in it is mended by the next reading only.
    std::string textOf(const Operand *operand) const
    {
        return std::string(text.substr(operand->begin, operand->end - operand->begin)) + ' ';
    }

    // Of too many numbers most operators take the last here, as in engine/mupdf/odd_operators.cpp.
    static bool takesFirstNumbers(std::string_view word, const char *expected)
    {
        const char *const those[] = { "j", "J", "M", "i", "d0", "d1" };
        // True when the operator takes more than numbers, as strspn then stops early, or when it
        // is one of those. So "1 2 3 m" becomes "2 3 m", but "1 2 3 M" becomes "1 M".
        return strspn(expected, "n") != strlen(expected)
            || std::find(std::begin(those), std::end(those), word) != std::end(those);
    }

    // As it is understood here: by its first name, but the last of all else. What is missing is 0 or empty.
    std::string sayAgain(std::string_view word, const char *expected) const
    {
        std::vector<const Operand *> numbers, names;
        const Operand *string = nullptr, *list = nullptr, *dict = nullptr;
        for (const Operand &each : operands) {
            if (each.kind == 'n')
                numbers.push_back(&each);
            else if (each.kind == 'N')
                names.push_back(&each);
            else
                (each.kind == 's' ? string : each.kind == 'a' ? list : dict) = &each;
        }
        std::string again;
        const size_t wanted = strlen(expected);
        // With too few numbers all are used and zeros follow: "5 m" becomes "5 0 m". The
        // comparison also keeps the subtraction from wrapping around.
        size_t nextNumber = takesFirstNumbers(word, expected) || numbers.size() < wanted
            ? 0
            : numbers.size() - wanted;
        for (; *expected; ++expected) {
            if (*expected == 'n')
                again += nextNumber < numbers.size() ? textOf(numbers[nextNumber++]) : "0 ";
            else if (*expected == 's')
                again += string ? textOf(string) : "() ";
            else if (*expected == 'a')
                again += list ? textOf(list) : "[] ";
            else if (*expected == 'p')
                again += dict ? textOf(dict) : names.size() > 1 ? textOf(names[1]) : "<<>> ";
            else if (*expected == '*') {
                for (const Operand *number : numbers)
                    again += textOf(number);
                again += names.empty() ? "" : textOf(names[0]);
            } else
                again += names.empty() ? "/ " : textOf(names[0]);
        }
        return again + std::string(word);
    }

    // Programs look for its last word, each in its own way.
    void readImage()
    {
        // Strings and words are passed whole, so that the letters ID within them don't end the
        // entries.
        const size_t entries = at;
        while (skipBlanks()
            && !(at > entries && text.substr(at, 2) == "ID"
                && kw_pdf_kind_of(byteAt(at + 2)) == KW_PDF_BLANK)) {
            const char byte = text[at];
            if (byte == '(')
                readString();
            else if (kw_pdf_kind_of(byte) == KW_PDF_REGULAR)
                readWord();
            else
                ++at;
        }
        // ID and the blank behind it take three bytes. If nothing follows them, or ID was not
        // found, there is no data to go by.
        unclear = unclear || at + 3 >= text.size();
        const size_t data = std::min(at + 3, text.size()), found = mupdf.image_end(text, entries);
        // The closing word is looked for from the end that MuPDF knows, though not before the data
        // begins. If it knows none, the 0 gives way to the start of the data, and the first EI is
        // taken.
        const size_t end = findImageEnd(found ? std::max(found, data) : data);
        // Looked for in the entries alone, not in the data. The names of the ASCII filters begin
        // like this, /AHx and /A85 for instance.
        const bool isText = text.substr(entries, data - entries).find("/A") != std::string_view::npos;
        // At an EI within the data with readable text behind it, a program may take the image for
        // finished and draw that text. Then no mend helps, and the drawing is unclear.
        if (!isText) // such data has an end of its own
            for (size_t other = findImageEnd(data); other < end && !unclear; other = findImageEnd(other))
                unclear = looksLikeText(other);
        at = end;
        endSentence();
    }

    size_t findImageEnd(size_t from) const // behind the word
    {
        // Whatever stands before EI, it counts if no regular byte follows: "EI Q" ends the image,
        // "EIx" does not. Without one the image takes the whole rest.
        for (size_t place = text.find("EI", from); place != std::string_view::npos;
             place = text.find("EI", place + 1))
            if (kw_pdf_kind_of(byteAt(place + 2)) != KW_PDF_REGULAR)
                return place + 2;
        return text.size();
    }

    bool looksLikeText(size_t place) const
    {
        // At most 16 bytes, all printable ASCII or blanks other than NUL. When nothing is left,
        // this is true as well.
        const std::string_view next = text.substr(place, 16);
        return std::all_of(next.begin(), next.end(), [](char byte) {
            return (byte >= ' ' && byte <= '~') || (byte && kw_pdf_kind_of(byte) == KW_PDF_BLANK);
        });
    }
};

} // namespace

// ends_early is gathered over all rounds, since a mend may remove the word that showed it, while
// unclear is that of the last round. If even the ninth round finds something to mend, the drawing
// is unclear, too.
kw_pdf_sentences kw_pdf_read_sentences(std::string drawing, const kw_pdf_drawing_reader &mupdf)
{
    kw_pdf_sentences result;
    const int most = 9; // a strange word may stand within a strange sentence
    for (int i = 0; i < most; ++i) {
        Reader reader(drawing, mupdf);
        reader.read();
        result.ends_early = result.ends_early || reader.endsEarly;
        result.unclear = reader.unclear;
        if (reader.mends.empty() || reader.unclear)
            return result;
        // The reader views the old drawing, so it must not be used from here on.
        drawing = reader.mended();
        result.mended = drawing;
    }
    result.unclear = true;
    return result;
}

// Looks at the bare bytes, so the words count even within a string or the data of an image.
bool kw_pdf_ends_as_usual(std::string_view drawing)
{
    return std::none_of(std::begin(endings), std::end(endings),
        [&](const char *word) { return memmem(drawing.data(), drawing.size(), word, strlen(word)); });
}

// Also false when MuPDF would have to be asked: for an inline image, or for a list or dictionary
// that passNested finds strange. The answers given here, 0 and nothing, just let the reading go
// on.
bool kw_pdf_has_proper_sentences(std::string_view drawing)
{
    bool isAsked = false; // what only MuPDF knows
    const kw_pdf_drawing_reader mupdf = { [&](std::string_view, size_t) {
                                             isAsked = true;
                                             return size_t(0);
                                         },
        [&](std::string_view, size_t, size_t *) {
            isAsked = true;
            return std::string();
        } };
    Reader reader(drawing, mupdf);
    reader.read();
    return reader.mends.empty() && !reader.unclear && !isAsked;
}
