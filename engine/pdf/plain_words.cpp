/*
 * Reads the drawing operators of a PDF word by word, measures them against a table of what the
 * standard allows, and gathers a fault, signs of damage or lost precision, the resources asked for
 * and the letters shown. Reader::read() stacks up operands until a word arrives that is none,
 * looks it up with findOperator() and hands it to use(), which checks operands and order first and
 * then keeps track of path and text; useState() follows the graphics state. That state lives in
 * `now`, which q and Q save and bring back. Font programs are not read so: they are searched for
 * two bytes.
 */
#include "engine/pdf/plain_words.h"

#include "engine/fitz/pdf_words.h"
#include "engine/fitz/util.h"

#include <array>
#include <cctype>
#include <cmath>
#include <unordered_map>
#include <utility>

namespace {

// Where an operator may stand: ISO 32000-2, 8.2, figure 9.
enum Part : char {
    // The order counts. use() takes all from BeginsPath on as path operators, and what lies above
    // Colours but below BeginsPath is refused while a path waits to be painted.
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

struct Operator {
    // Numbers: A and B whole ones up to 2 and 7, C none below 0, D any. N: name, s: string, a: numbers, t:
    // strings and numbers, p: name or dictionary, c: a colour
    const char *operands;
    Part part;
    // Operators of one row share operands, part and list; `names` is split at its blanks into
    // entries of the lookup table.
    const char *names, *list = nullptr; // of the resources, where it has something by its name
};

// fit() compares the whole pattern, so its length is the number of operands: "DDDD" takes four, no
// more and no fewer. Rows with "c" are checked by setColour() instead. ID and EI have no row, as
// passPicture() reads them along with BI; a stray one counts as unknown.
const Operator operators[] = {
    { "", OnPage, "q Q BI" },
    { "DDDDDD", OnPage, "cm" },
    { "N", OnPage, "Do", "XObject" },
    { "N", OnPage, "sh", "Shading" },
    { "C", Anywhere, "w M" },
    { "A", Anywhere, "J j" },
    { "D", Anywhere, "i Tc Tw Tz TL Ts" },
    { "aD", Anywhere, "d" },
    { "N", Anywhere, "gs", "ExtGState" },
    { "N", Anywhere, "ri MP BMC" },
    { "Np", Anywhere, "DP BDC" },
    { "", Anywhere, "EMC BX EX" },
    { "DD", BeginsPath, "m" },
    { "DDDD", BeginsPath, "re" },
    { "DD", InPath, "l" },
    { "DDDDDD", InPath, "c" },
    { "DDDD", InPath, "v y" },
    { "", InPath, "h" },
    { "", Clips, "W W*" },
    { "", Paints, "n S s f F f* B B* b b*" },
    { "", BeginsText, "BT" },
    { "", EndsText, "ET" },
    { "ND", Anywhere, "Tf", "Font" },
    { "B", Anywhere, "Tr" },
    { "DD", InText, "Td TD" },
    { "DDDDDD", InText, "Tm" },
    { "", InText, "T*" },
    { "s", InText, "Tj '" },
    { "t", InText, "TJ" },
    { "DDs", InText, "\"" },
    { "DD", Anywhere, "d0" },
    { "DDDDDD", Anywhere, "d1" },
    { "N", Colours, "CS cs" },
    { "c", Colours, "SC sc SCN scn" },
    { "D", Colours, "G g" },
    { "DDD", Colours, "RG rg" },
    { "DDDD", Colours, "K k" },
};

// Packs the letters into one number, the first one highest: "re" is 0x7265. A single letter is its
// own key, which is why use() and useState() can compare with 'q' or 'n'. More than four letters
// would push the first ones out, so callers ask for three at most.
constexpr uint32_t keyOf(std::string_view word)
{
    uint32_t key = 0;
    for (const char letter : word)
        key = key << 8 | (unsigned char)letter;
    return key;
}

const Operator *findOperator(uint32_t key)
{
    // A key goes to the place key % 474: "q" is 113 and stays there, "re" is 29285 and goes to
    // 371. Two operators in one place would overwrite each other silently, so whoever adds one
    // must check this number anew.
    static const size_t places = 474; // where no two operators meet
    static const auto all = [] {
        std::array<std::pair<uint32_t, const Operator *>, places> table = {};
        for (const Operator &each : operators)
            for (const std::string_view name : kw_split(each.names, ' '))
                table[keyOf(name) % places] = { keyOf(name), &each };
        return table;
    }();
    const auto &[known, found] = all[key % places];
    // The key is compared because unknown words fall on taken places, too.
    return known == key ? found : nullptr;
}

// "66&667" and "4s" are no slips of programs, as "0.-5", "1,5" and "1e-5" are.
bool hasWrongBit(std::string_view word)
{
    const size_t longest = 16; // of a number
    // Tells an operator from a number: one sign at most, one point at most, and at least one
    // digit, so that "-." is none. Without a point, `point + 1` wraps to 0 and the second search
    // finds nothing either.
    const auto isMeant = [](std::string_view one) {
        const size_t point = one.find('.'), sign = one[0] == '-';
        return (one.size() <= 3 && findOperator(keyOf(one)))
            || (one.find_first_not_of("0123456789.", sign) == one.npos && one.find('.', point + 1) == one.npos
                && one.size() > sign + (point != one.npos));
    };
    std::string other(word.substr(0, longest));
    // A control byte is a sign of damage in itself, however long the word is; this has to come
    // before the limit on length.
    if (std::any_of(word.begin(), word.end(), [](char letter) { return letter >= 0 && letter < ' '; }))
        return true;
    if (word.size() > longest || isMeant(word))
        return false;
    // Tries whether one turned bit makes the word right: "66&667" becomes "66.667", as & and the
    // point differ in one bit, and "4s" becomes "43". A comma is also one bit from the point, so
    // it is left alone; otherwise "1,5" would count as damage.
    for (char &letter : other)
        for (int bit = 0; bit < 8 && letter != ','; ++bit) {
            letter = char(letter ^ 1 << bit);
            if (isMeant(other))
                return true;
            // Puts the bit back, so that one bit at a time differs from the word.
            letter = char(letter ^ 1 << bit);
        }
    return false;
}

// These live as long as the program, so the result may keep pointers to them after the Reader is
// gone.
const char wrongOperands[] = "绘图指令的参数不符合标准", wrongPlace[] = "绘图指令的次序不符合标准",
           wrongPicture[] = "绘图内容中有不完整的图片";

struct Matrix {
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;
    // The most that a unit square can stretch along either axis of the page. It is no exact
    // length: at size 1 and turned by 45 degrees it gives 0.71 + 0.71 = 1.41.
    double scale() const { return std::max(std::fabs(a) + std::fabs(c), std::fabs(b) + std::fabs(d)); }
};

// Good for one drawing and one call of read(), which moves the result out. Names, tags and colours
// are views into the drawing, so its bytes must outlive the Reader.
class Reader {
public:
    Reader(std::string_view words, kw_pdf_drawn drawn, bool by_the_letter)
        : drawing(words)
        , text(words, 0, words.size())
        , kind(drawn)
        , isLetter(drawn == DRAWN_LETTER)
        , isStrict(by_the_letter)
    {
        // A page begins with black in DeviceGray. For other kinds the names stay empty, which
        // use() takes as a colour that comes from outside.
        if (kind == DRAWN_PAGE)
            now.colours[0] = now.colours[1] = "DeviceGray", now.is_pale[0] = now.is_pale[1] = false;
    }

    kw_pdf_words read()
    {
        const std::string sector(512, '\0'); // of a disk, that came back empty
        // Looks no further than the first ID, since the data of a picture may rightly hold a run
        // of zeros. Without an ID the whole drawing is searched.
        result.torn = drawing.substr(0, drawing.find("ID")).find(sector) != drawing.npos;
        while (kw_pdf_read_word(text, &token)) {
            const char found = readOperand();
            // A faulty operand, or one more than the array holds, is noted but not stored; reading
            // goes on, so that the rest of the result is still gathered.
            if (found != Word && (found == Fault || count == most)) {
                note(wrongOperands);
            } else if (found != Word) {
                // `name` is overwritten by later operands, even by keys within a dictionary. In
                // "/OC /MC0 BDC" the tag stays OC while the name becomes MC0.
                tag = count ? tag : name;
                operands[count++] = { found, number };
            } else {
                // Longer words cannot be operators, and their keys would not be unique.
                const Operator *const known = word().size() > 3 ? nullptr : findOperator(keyOf(word()));
                note(known ? use(*known, keyOf(word())) : mayBe ? nullptr : "绘图内容中有标准没有的指令");
                result.lost = result.lost || (!known && !mayBe && isLetter); // there MuPDF may end
                result.torn = result.torn || (!known && isCertain && !mayBe && hasWrongBit(word()));
                // Operands and their letters belong to one operator; whatever it did with them,
                // the next one starts with none.
                count = 0;
                letters.reset();
            }
        }
        // Nothing may be left over at the end. Clip and path are tracked in strict reading alone,
        // so otherwise just operands and an open text object count here.
        note(count || in_text || clip || !points.empty() ? wrongPlace : nullptr);
        return std::move(result);
    }

private:
    // Kinds of operands are letters, too. A to D run from the narrowest numbers to the widest and
    // lie below the other kinds, so `<= 'D'` means a number.
    enum { Word = 'w', Fault = 'x' };
    struct Operand {
        char kind;
        double value;
    };
    struct State {
        Matrix matrix;
        // Index 1 is for lines and 0 for the rest, here and in the two pairs below.
        std::string_view colours[2], font; // names; of lines, and of all else; empty: as around the drawing
        int letters = 0;                   // how they are drawn
        // Points into `result.letters`, and copies of it wait in `saved`: that container must keep
        // its elements in place while more fonts are added.
        std::bitset<256> *shown = nullptr; // those of the font
        bool is_round = false;             // so lines end
        double width = 1;                  // theirs, on the page
        bool is_pale[2] = { true, true };  // so that they hide what lies below; nobody knows those around
        bool is_open[2] = {};              // a space without a colour, which readers choose
    };
    static const int most = 33;
    static constexpr double thin = 0.12, side = 8; // of a printer's pixel, and of a place, in points
    // A float has 24 bits, so between 2^20 and 2^21, where this number lies, its steps are 1/8.
    static constexpr double farthest = 2e6;        // an eighth of a point is lost there

    const std::string_view drawing;
    kw_pdf_text text;
    kw_pdf_token token; // the latest word
    kw_pdf_drawn kind;
    const bool isLetter, isStrict;
    kw_pdf_words result;
    std::bitset<256> letters; // of the operands
    Operand operands[most] = {};
    int count = 0, mayBe = 0;                               // `mayBe`: unknown words
    bool in_text = false, clip = false;                     // the path waits for being painted
    bool isCertain = true;                                  // that no pixels are read as words
    bool is_dot = false;                                    // some part of it
    int depth = 0;                                          // of lists within each other
    double number = 0, least = 0, largest = 0, box[4] = {}; // the latest one, those of a list; of a letter
    std::string_view name, tag;                             // the latest, and that of the first operand
    State now;
    std::vector<State> saved;
    struct Point {
        double x, y;
    };
    std::vector<Point> points;           // of the path, on the page
    size_t piece = 0;                    // where its last one begins there
    std::unordered_map<int, int> crowds; // of thin things, by their place

    // The first fault stays. Null means none, so answers of use() can be passed in as they are.
    void note(const char *fault) { result.fault = result.fault ? result.fault : fault; }

    // ---- operands (7.2 and 7.3) ----

    std::string_view word() const
    {
        // The latest word with its brackets or slash. It holds until the next word is read, as it
        // ends where the text stands now.
        return drawing.substr(size_t(token.place), size_t(text.place() - token.place));
    }

    // In a string it counts as a line feed (7.3.4.2); MuPDF keeps it.
    bool hasBareReturn() const
    {
        // A backslash takes the byte behind it along, so a return that merely continues the line
        // is not counted. Strings without any return are skipped at once.
        const char *at = word().find('\r') == drawing.npos ? word().end() : word().begin();
        while (at < word().end() && *at != '\r')
            at += *at == '\\' ? 2 : 1;
        return at < word().end();
    }

    // Collects the byte values of a string in `letters`, with escapes resolved, so that use() can
    // add them to those of the current font.
    void noteLetters() // 7.3.4.2 and 7.3.4.3
    {
        static const char signs[] = "nrtbf", meant[] = "\n\r\t\b\f";
        // Cuts off the brackets. For a lone opening one the length wraps around, and substr still
        // gives nothing.
        const std::string_view all = word().substr(1, word().size() - 2);
        std::string digits;
        const auto noteDigits = [&](int base) {
            letters.set(strtoul(digits.c_str(), nullptr, base) & 255);
            digits.clear();
        };
        for (size_t i = 0; i < all.size(); ++i) {
            if (token.kind == KW_DIGITS) {
                if (!kw_pdf_is_blank(all[i]) && (digits += all[i]).size() == 2)
                    noteDigits(16);
            } else if (all[i] != '\\' || ++i == all.size()) {
                // The condition above has already stepped past the backslash. If that was the last
                // byte, the index is drawn back and the backslash itself counts.
                letters.set((unsigned char)all[std::min(i, all.size() - 1)]);
            } else if (all[i] >= '0' && all[i] <= '7') {
                // Three octal digits at most: "\0534" is byte 43 and then the letter 4. Larger
                // values such as \777 are cut to eight bits.
                digits = all.substr(i, std::min<size_t>(all.find_first_not_of("01234567", i) - i, 3));
                i += digits.size() - 1;
                noteDigits(8);
            } else if (const char *const sign = strchr(signs, all[i])) {
                // A zero byte finds the end of `signs` and so picks the zero that ends `meant`,
                // which is right as well.
                letters.set((unsigned char)meant[sign - signs]);
            } else if (all[i] != '\n' && all[i] != '\r') { // its line goes on
                letters.set((unsigned char)all[i]);
            }
        }
        // An odd digit at the end of a hexadecimal string is filled up with 0: <414> is 0x41 and
        // 0x40. Octal digits are used up by now.
        if (!digits.empty())
            digits += '0', noteDigits(16);
    }

    char readNumber()
    {
        const size_t longest = 40;
        const double mostOfWhole = 1e9;
        number = token.value;
        const bool isLarge = std::fabs(number) >= mostOfWhole; // MuPDF reads another one
        if ((token.is_odd && !isLarge) || token.length > longest) {
            result.torn = result.torn || (isCertain && !mayBe && hasWrongBit(word()));
            return Fault;
        }
        // A number that is too large is a fault, but still counts as an operand, so that the
        // number of operands stays right.
        note(isLarge ? wrongOperands : nullptr);
        // Gives the narrowest kind that fits: 2 is A, 5 is B, 8 is C and -1 is D. fit() lets
        // narrow ones pass for wider ones.
        return number < 0 ? 'D' : token.number < 0 || number > 7 ? 'C' : number > 2 ? 'B' : 'A';
    }

    // Classifies the latest token and, for lists and dictionaries, reads on to their end. Word
    // means that it is no operand: an operator, or something unknown.
    char readOperand()
    {
        const auto isDigit = [](char byte) { return isxdigit((unsigned char)byte) || kw_pdf_is_blank(byte); };
        switch (token.kind) {
        case KW_PLAIN_WORD:
            return token.is_number ? readNumber() : char(Word);
        case KW_NAME:
            name = word().substr(1);
            return name.size() <= kw_pdf_longest_name ? 'N' : char(Fault);
        case KW_STRING:
            if (isStrict)
                noteLetters();
            // A string that the end of the drawing cuts off lacks its bracket and is a fault.
            return word().back() == ')' && !hasBareReturn() ? 's' : char(Fault);
        case KW_DIGITS:
            if (word().back() != '>' || !std::all_of(word().begin() + 1, word().end() - 1, isDigit))
                return Fault;
            if (isStrict)
                noteLetters();
            return 's';
        case KW_OPEN_LIST:
        case KW_OPEN_DICT:
            return readInner(token.kind == KW_OPEN_LIST ? KW_CLOSE_LIST : KW_CLOSE_DICT);
        default:
            return Fault;
        }
    }

    // a: of numbers alone, t: of strings, too, l: of other things, d: a dictionary
    char readInner(kw_pdf_word_kind last)
    {
        // readOperand() and readInner() call each other; this limit keeps deeply nested lists from
        // using up the stack.
        const int deepest = 30;
        char found = last == KW_CLOSE_DICT ? 'd' : 'a';
        // An empty list leaves these two as they are, with `least` above `largest`; the check of
        // dashes lets it pass.
        least = 1e9;
        largest = -1e9;
        while (kw_pdf_read_word(text, &token) && token.kind != last) {
            const char member = ++depth < deepest ? readOperand() : char(Fault);
            --depth;
            if (member == Fault
                || (member == Word && word() != "true" && word() != "false" && word() != "null"
                    && word() != "R"))
                return Fault;
            // The kind can just widen: [(A) -20 (B)] goes from a to t and stays there, while a
            // name makes it l, which no operator takes. A dictionary stays d.
            if (found == 'a' || found == 't')
                found = member <= 'D' ? found : member == 's' ? 't' : 'l';
            least = std::min(least, number);
            largest = std::max(largest, number);
        }
        // Anything but the right bracket here means that the drawing ended within the list.
        return token.kind == last ? found : char(Fault);
    }

    bool fit(std::string_view expected) const
    {
        const auto takes = [](char wanted, const Operand &one) {
            return one.kind == wanted || (wanted <= 'D' && one.kind < wanted)
                || (wanted == 't' && one.kind == 'a') || (wanted == 'p' && strchr("dN", one.kind));
        };
        return std::equal(expected.begin(), expected.end(), operands, operands + count, takes);
    }

    // ---- what they do ----

    void ask(const char *list, std::string_view wanted, int use = 0, double detail = 0)
    {
        // Looks through the latest 20 alone, to stay quick in long drawings. The same entry may
        // therefore appear again further down, and whoever reads the list must bear that.
        const size_t most = 20, count = result.asked.size(); // that are looked through
        for (size_t i = count - std::min(count, most); i < count; ++i)
            if (kw_pdf_asked &one = result.asked[i];
                one.list == list && one.use == use && one.name == wanted) {
                // One entry stands for several uses, so it keeps the largest detail, such as the
                // greatest scale.
                one.detail = std::max(one.detail, detail);
                return;
            }
        result.asked.push_back({ list, std::string(wanted), use, detail });
    }

    // Where large numbers cancel out, some of the place is lost.
    Point reach(double x, double y, bool draws = true)
    {
        const double onPage = 1e5;
        const Matrix &m = now.matrix;
        const auto add = [&](double first, double second, double third) {
            // 3000000 - 2999900 gives 100, a place on the page, but made of parts too large for a
            // float to hold finely: that is marked as lost.
            const double sum = first + second + third;
            result.lost = result.lost
                || (std::fabs(sum) < onPage
                    && std::max({ std::fabs(first), std::fabs(second), std::fabs(third) }) > farthest);
            return sum;
        };
        const Point at = { add(x * m.a, y * m.c, m.e), add(x * m.b, y * m.d, m.f) };
        // Without a box from d1 this is 1, and the check below is off. With a box of 500 by 700 a
        // letter may reach 71 beyond it on each side.
        const double edge = std::max(box[2] - box[0], box[3] - box[1]) / 10 + 1;
        if (draws && edge > 1
            && (at.x < box[0] - edge || at.y < box[1] - edge || at.x > box[2] + edge || at.y > box[3] + edge))
            result.fault = "字形超出了它自己的范围"; // 9.6.4
        return at;
    }

    void goRound(double x, double y, double width, double height)
    {
        // Bit 0 of a corner adds the width and bit 1 the height; this order walks around the
        // rectangle and back to its start.
        for (const int corner : { 0, 1, 3, 2, 0 })
            points.push_back(reach(x + (corner & 1 ? width : 0), y + (corner & 2 ? height : 0)));
        const double across = std::fabs(width * now.matrix.scale()),
                     down = std::fabs(height * now.matrix.scale());
        // A rectangle thinner than `thin` but longer than `side` is a line in disguise, such as
        // one of 100 by 0.1.
        if (std::min(across, down) < thin && std::max(across, down) > side)
            crowd(points.back());
    }

    // Others give a pixel to what is thinner: much of it in one place looks otherwise there.
    void crowd(const Point &at)
    {
        const int most = 25;
        // Counts by squares of 8 points: a line at 100, 20 falls into 12 * 10000 + 2. The 26th in
        // one square is the fault.
        if (isStrict && ++crowds[int(std::floor(at.x / side)) * 10000 + int(std::floor(at.y / side))] > most)
            note("绘图内容由大量没有宽度的线条组成");
    }

    // Of a colour that is set for lines, or for all else.
    bool setColour(const Operator &found, bool isLine)
    {
        static const char *const devices[] = { "", "DeviceGray", "", "DeviceRGB", "DeviceCMYK" };
        std::string_view &space = now.colours[isLine];
        const bool isNamed = count && operands[count - 1].kind == 'N';
        const int numbers = count - isNamed;
        // Four numbers are inks, where little means pale; otherwise they are taken as light, where
        // much does. With no numbers at all this is true.
        now.is_pale[isLine] = std::all_of(operands, operands + numbers,
            [=](const Operand &one) { return numbers == 4 ? one.value < 0.2 : one.value > 0.8; });
        const bool isBlack = count == 4 && operands[3].value == 1
            && std::all_of(operands, operands + 3, [](const Operand &one) { return one.value == 0; });
        result.inks = result.inks || isNamed || *found.operands == 'c' || (count == 4 && !isBlack);
        // Choosing a space by name leaves it open until SC, SCN or their like set a colour; use()
        // refuses to paint before that.
        now.is_open[isLine] = isNamed && *found.operands == 'N' && name.substr(0, 6) != "Device";
        if (*found.operands != 'c') {
            // The number of operands tells the space: 1, 3 or 4. With 0 or 2 it becomes empty, and
            // fit() refuses the operator.
            space = isNamed ? name : devices[std::min(count, 4)];
            return fit(found.operands);
        }
        if (isNamed)
            ask("Pattern", name, numbers);
        else if (!space.empty())
            ask("ColorSpace", space, count, operands[0].value != std::floor(operands[0].value));
        return count
            && std::all_of(operands, operands + numbers, [](const Operand &one) { return one.kind <= 'D'; });
    }

    // Answers a fault or null. The checks of operands and order come before the switch, so an
    // operator in the wrong place changes neither matrix, path nor text.
    const char *use(const Operator &found, uint32_t key)
    {
        const bool isPath = found.part >= BeginsPath;
        if (isPath && !isStrict) { // its slips are only drawn anew
            result.paints += found.part == Paints && key != 'n';
            // For a rectangle the second pair is a size, so the first is added: "10 20 30 40 re"
            // tries 10, 20 and 40, 60, its opposite corners.
            for (int i = 0; i + 1 < count; i += 2)
                reach(operands[i].value + (i && key == keyOf("re") ? operands[0].value : 0),
                    operands[i + 1].value + (i && key == keyOf("re") ? operands[1].value : 0));
            return nullptr;
        }
        if (found.part == Colours && kind == DRAWN_STENCIL)
            return "由别处着色的图案或字形自带颜色";
        if (found.part == Colours ? !setColour(found, char(key >> 8 ? key >> 8 : key) < 'a')
                                  : !fit(found.operands))
            return wrongOperands;
        // Within text neither paths, page operators nor another BT may stand; a waiting path or
        // clip allows colours and general state besides path operators; paths go on, and text is
        // shown, after a beginning alone.
        if ((in_text && (isPath || found.part == OnPage || found.part == BeginsText))
            || ((clip || !points.empty()) && !isPath && found.part > Colours)
            || (found.part == InPath && points.empty())
            || ((found.part == InText || found.part == EndsText) && !in_text))
            return wrongPlace;
        // What Do and sh draw is asked for together with the current text mode, or -1 in a
        // stencil, so the same name under two modes gives two entries.
        if (found.list)
            ask(found.list, name,
                found.part != OnPage        ? 0
                    : kind == DRAWN_STENCIL ? -1
                                            : now.letters,
                now.matrix.scale());
        // The test for an empty pattern is needed: strchr would find its closing zero, and
        // operators without operands would count as painting.
        const bool paints = found.part == Paints ? key != 'n'
                                                 : *found.operands && strchr("st", *found.operands);
        // Drops the star or second letter: "B*" and "B" both give B.
        const char sign = char(key >> 8 ? key >> 8 : key);
        const bool strokes = strchr("SsBb", sign) || now.letters, fills = !strchr("Ss", sign);
        result.paints += paints;
        result.inks = result.inks
            || (paints && ((fills && now.colours[0].empty()) || (strokes && now.colours[1].empty())));
        if (paints && ((fills && now.is_open[0]) || (strokes && now.is_open[1])))
            return "颜色空间中没有指定颜色"; // 8.6.5 and 8.6.6
        if (paints && kind == DRAWN_CELL && now.colours[0].empty() && now.colours[1].empty())
            return "图案的颜色取决于它所在的绘图内容";
        switch (found.part) {
        case BeginsText:
        case EndsText:
            in_text = found.part == BeginsText;
            return nullptr;
        case BeginsPath:
        case InPath:
            is_dot = is_dot || (key == 'h' && points.size() == piece + 1);
            // Set before the points are added, so it is the index of the first one of this piece.
            piece = found.part == BeginsPath ? points.size() : piece;
            if (key == keyOf("re"))
                goRound(operands[0].value, operands[1].value, operands[2].value, operands[3].value);
            for (int i = 0; i + 1 < count && key != keyOf("re"); i += 2)
                points.push_back(reach(operands[i].value, operands[i + 1].value));
            return nullptr;
        case Clips:
            clip = true; // many drawings have it before its path, and everybody clips
            return nullptr;
        case Paints: {
            // A clip without a path, as in "W n", is a fault. One that stands ahead of its path,
            // as in "W 0 0 9 9 re n", has points by now and passes.
            const bool isClip = clip && points.empty(),
                       isDot = now.is_round && strchr("SsBb", sign) // 8.5.3.2: MuPDF leaves it out
                && (is_dot || (points.size() == piece + 1 && strchr("sb", sign)));
            clip = is_dot = false;
            if (strchr("SsBb", sign) && now.width < thin && (now.is_pale[1] || now.width <= 0))
                for (size_t i = 1; i < points.size(); ++i)
                    if (std::hypot(points[i].x - points[i - 1].x, points[i].y - points[i - 1].y) > side)
                        crowd(points[i]);
            points.clear();
            return isClip || isDot ? wrongPlace : nullptr;
        }
        case InText:
            if (now.shown)
                *now.shown |= letters;
            // Td, TD and Tm end with a place in their last two operands; it is tried for lost
            // precision and for the box of a letter.
            if (count == 2 || count == 6)
                reach(operands[count - 2].value, operands[count - 1].value);
            // Tf asked for the font with mode 0; drawn in another mode, it is asked for once more
            // with that.
            if (now.letters && !now.font.empty() && result.paints)
                ask("Font", now.font, now.letters);
            return nullptr;
        default:
            return useState(key);
        }
    }

    const char *useState(uint32_t key)
    {
        const Matrix m = now.matrix;
        const auto by = [this](int i) { return operands[i].value; };
        switch (key) {
        case 'q':
            saved.push_back(now);
            break;
        case 'Q':
            if (saved.empty())
                return wrongPlace;
            now = saved.back();
            saved.pop_back();
            break;
        case keyOf("cm"):
            // Goes before the change, as the shift is still measured by the old matrix.
            reach(by(4), by(5), false);
            // The new matrix is applied first and the old one after it: "2 0 0 2 10 10 cm" twice
            // gives a scale of 4 and a shift of 10 * 2 + 10 = 30.
            now.matrix = { by(0) * m.a + by(1) * m.c, by(0) * m.b + by(1) * m.d, by(2) * m.a + by(3) * m.c,
                by(2) * m.b + by(3) * m.d, by(4) * m.a + by(5) * m.c + m.e, by(4) * m.b + by(5) * m.d + m.f };
            break;
        case keyOf("BI"):
            ++result.paints;
            result.inks = true;
            {
                const char *const fault = passPicture();
                // After a faulty picture reading may go on amid its pixels, so strange words from
                // there on prove no damage.
                isCertain = isCertain && !fault;
                return fault;
            }
        case keyOf("Do"):
        case keyOf("sh"):
            ++result.paints;
            result.inks = true;
            result.lost = result.lost || std::fabs(m.e) + std::fabs(m.f) > farthest;
            break;
        case 'w':
            now.width = by(0) * m.scale();
            break;
        case 'J':
            now.is_round = by(0) == 1;
            break;
        case 'i': // 10.7.2: others make corners of curves
            return by(0) > 9 ? wrongOperands : nullptr;
        case 'd': // 8.4.3.6
            // [3 0] passes; [0 0], which would have no dash at all, and [-1 2] do not.
            return least < 0 || largest == 0 ? wrongOperands : nullptr;
        case keyOf("Tf"):
            now.font = name;
            now.shown = &result.letters[std::string(name)];
            break;
        case keyOf("Tr"):
            now.letters = int(by(0));
            return now.letters > 3 ? "文字用作剪切路径" : nullptr; // 9.3.6: readers cut otherwise
        case keyOf("BDC"):
        case keyOf("DP"):
            if (operands[1].kind == 'N')
                ask("Properties", name);
            else if (tag == "OC") // 8.11.3.2
                return wrongOperands;
            break;
        case keyOf("d1"):
            // The first two operands are the advance, the last four the box that reach() checks
            // from now on.
            for (int i = 0; i < 4; ++i)
                box[i] = by(i + 2);
            kind = DRAWN_STENCIL;
            break;
        case keyOf("BX"):
            ++mayBe;
            break;
        case keyOf("EX"):
            return mayBe-- ? nullptr : wrongPlace;
        }
        return nullptr;
    }

    // Its data has no end that can be seen in all its packings: behind what is taken for that, text follows.
    const char *passPicture()
    {
        const auto isText = [](char byte) {
            return (byte >= ' ' && byte <= '~') || (byte && kw_pdf_is_blank(byte));
        };
        bool isMask = false, isTurned = false;
        std::string keys;
        while (kw_pdf_read_word(text, &token) && readOperand() == 'N') {
            const std::string_view key = name;
            std::string own = "/"; // 8.9.7: its long name and its short one
            // Keeping the capitals makes one key of both names: ImageMask and IM become "/IM/".
            // The slashes on both sides keep "/D/" from being found within "/DP/", and a key given
            // twice is a fault.
            std::copy_if(key.begin(), key.end(), std::back_inserter(own), isupper);
            if (keys.find(own += '/') != keys.npos || !kw_pdf_read_word(text, &token)
                || readOperand() == Fault)
                return wrongPicture;
            keys += own;
            isMask = isMask || (own == "/IM/" && word() == "true");
            // `name` is the latest one read, so of a list of filters the last one decides.
            if (own == "/F/" && name != "CCF" && name != "CCITTFaxDecode" && name != "DCT"
                && name != "DCTDecode")
                return wrongPicture; // nobody looks whether all of it is there
            // The smallest and largest numbers are compared, so [0 1] and [1 0] both pass.
            isTurned = isTurned || (own == "/D/" && (least != 0 || largest != 1));
        }
        if (word() != "ID" || (isMask ? isTurned : kind == DRAWN_STENCIL))
            return wrongPicture;
        // Pixels may contain EI by chance. It counts with a blank before it, a blank, a slash or
        // the end behind it, and plain text in the next 16 bytes.
        for (size_t at = size_t(text.place()) + 1; (at = drawing.find("EI", at)) != drawing.npos; at += 2) {
            const std::string_view behind = drawing.substr(at + 2, 16);
            if (kw_pdf_is_blank(drawing[at - 1])
                && (behind.empty() || behind[0] == '/' || kw_pdf_is_blank(behind[0]))
                && std::all_of(behind.begin(), behind.end(), isText)) {
                text.go(int64_t(at) + 2);
                return nullptr;
            }
        }
        // With no end found, the rest is skipped rather than read as operators.
        text.go(int64_t(drawing.size()));
        return wrongPicture;
    }
};

} // namespace

kw_pdf_words kw_pdf_read_words(std::string_view drawing, kw_pdf_drawn kind, bool by_the_letter)
{
    const char chance[] = { 12, 23 }; // the operator "random"
    kw_pdf_words font;
    // The two bytes are searched for anywhere in the font, so they may also be met by chance in
    // other data; then the font counts as lost, too.
    font.lost = kind == DRAWN_FONT && memmem(drawing.data(), drawing.size(), chance, sizeof chance);
    return kind == DRAWN_FONT ? font : Reader(drawing, kind, by_the_letter).read();
}
