#include "engine/pdf/plain_words.h"

#include "engine/fitz/pdf_words.h"

#include <cctype>
#include <charconv>
#include <cmath>
#include <unordered_map>
#include <utility>

namespace {

// Where an operator may stand: ISO 32000-2, 8.2, figure 9.
enum Part : char {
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
    // n: number, u: none below 0, 7 and 2: whole, up to that, N: name, s: string, a: numbers, t: strings and
    // numbers, p: name or dictionary, c: a colour
    const char *operands;
    Part part;
    const char *names, *list = nullptr; // of the resources, where it has something by its name
};

const Operator operators[] = {
    { "", OnPage, "q Q BI" },
    { "nnnnnn", OnPage, "cm" },
    { "N", OnPage, "Do", "XObject" },
    { "N", OnPage, "sh", "Shading" },
    { "u", Anywhere, "w" },
    { "2", Anywhere, "J j" },
    { "n", Anywhere, "M i Tc Tw Tz TL Ts" },
    { "an", Anywhere, "d" },
    { "N", Anywhere, "gs", "ExtGState" },
    { "N", Anywhere, "ri MP BMC" },
    { "Np", Anywhere, "DP BDC" },
    { "", Anywhere, "EMC BX EX" },
    { "nn", BeginsPath, "m" },
    { "nnnn", BeginsPath, "re" },
    { "nn", InPath, "l" },
    { "nnnnnn", InPath, "c" },
    { "nnnn", InPath, "v y" },
    { "", InPath, "h" },
    { "", Clips, "W W*" },
    { "", Paints, "n S s f F f* B B* b b*" },
    { "", BeginsText, "BT" },
    { "", EndsText, "ET" },
    { "Nn", Anywhere, "Tf", "Font" },
    { "7", Anywhere, "Tr" },
    { "nn", InText, "Td TD" },
    { "nnnnnn", InText, "Tm" },
    { "", InText, "T*" },
    { "s", InText, "Tj '" },
    { "t", InText, "TJ" },
    { "nns", InText, "\"" },
    { "nn", Anywhere, "d0" },
    { "nnnnnn", Anywhere, "d1" },
    { "N", Colours, "CS cs" },
    { "c", Colours, "SC sc SCN scn" },
    { "n", Colours, "G g" },
    { "nnn", Colours, "RG rg" },
    { "nnnn", Colours, "K k" },
};

constexpr uint32_t keyOf(std::string_view word)
{
    uint32_t key = 0;
    for (const char letter : word)
        key = key << 8 | (unsigned char)letter;
    return key;
}

const Operator *findOperator(uint32_t key)
{
    static const auto all = [] {
        std::unordered_map<uint32_t, const Operator *> table;
        for (const Operator &each : operators)
            for (std::string_view left = each.names; !left.empty();) {
                const std::string_view name = left.substr(0, left.find(' '));
                left.remove_prefix(std::min(name.size() + 1, left.size()));
                table.emplace(keyOf(name), &each);
            }
        return table;
    }();
    const auto found = all.find(key);
    return found == all.end() ? nullptr : found->second;
}

const char unknownWord[] = "绘图内容中有标准没有的指令", wrongOperands[] = "绘图指令的参数不符合标准",
           wrongPlace[] = "绘图指令的次序不符合标准", wrongPicture[] = "绘图内容中有不完整的图片",
           ownColour[] = "由别处着色的图案或字形自带颜色", hairs[] = "绘图内容由大量没有宽度的线条组成",
           outside[] = "字形超出了它自己的范围";

struct Matrix {
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;
};

class Reader {
public:
    Reader(std::string_view words, kw_pdf_drawn drawn)
        : drawing(words)
        , text(words, 0, words.size())
        , kind(drawn)
        , isLetter(drawn == DRAWN_LETTER)
    {
        if (kind == DRAWN_PAGE)
            now.colours[0] = now.colours[1] = "DeviceGray";
    }

    kw_pdf_words read()
    {
        while (kw_pdf_read_word(text, &token)) {
            const char found = readOperand();
            if (found != Word && (found == Fault || count == most)) {
                note(wrongOperands);
            } else if (found != Word) {
                operands[count++] = { found, number };
            } else {
                const Operator *const known = word().size() > 3 ? nullptr : findOperator(keyOf(word()));
                note(known ? use(*known, keyOf(word())) : unknown ? nullptr : unknownWord);
                result.lost = result.lost || (!known && !unknown && isLetter); // there MuPDF may end
                count = 0;
            }
        }
        note(count || in_text || path || clip ? wrongPlace : nullptr);
        return std::move(result);
    }

private:
    enum { Word = 'w', Fault = 'x' };
    struct State {
        Matrix matrix;
        std::string_view colours[2], font; // names; of lines, and of all else; empty: as around the drawing
        int letters = 0;                   // how they are drawn
        bool is_hair = false;
    };
    static const int most = 33;

    const std::string_view drawing;
    kw_pdf_text text;
    kw_pdf_token token; // the latest word
    kw_pdf_drawn kind;
    const bool isLetter;
    kw_pdf_words result;
    struct {
        char kind;
        double value;
    } operands[most];
    int count = 0, unknown = 0, lines = 0;            // `unknown`: words may be
    bool in_text = false, path = false, clip = false; // the path waits for being painted
    int depth = 0;                                    // of lists within each other
    double number = 0, pair[2] = {}, box[4] = {};     // the latest one, and two in a list; of a letter
    std::string_view name;                            // the latest
    State now;
    std::vector<State> saved;

    void note(const char *fault) { result.fault = result.fault ? result.fault : fault; }

    // ---- operands (7.2 and 7.3) ----

    std::string_view word() const
    {
        return drawing.substr(size_t(token.place), size_t(text.place() - token.place));
    }

    char readNumber()
    {
        const size_t longest = 40, mostOfWhole = 9;
        const char first = word()[0];
        const std::string_view digits = word().substr(first == '+' || first == '-');
        if (token.is_odd || digits.size() > longest)
            return Fault;
        if (std::min(digits.find('.'), digits.size()) > mostOfWhole) // MuPDF reads another number
            note(wrongOperands);
        number = 0;
        std::from_chars(digits.begin(), digits.end(), number);
        number = first == '-' ? -number : number;
        return number < 0                                   ? 'n'
            : digits.find('.') != digits.npos || number > 7 ? 'u'
            : number > 2                                    ? '7'
                                                            : '2';
    }

    char readOperand()
    {
        const auto isDigit = [](char byte) {
            return isxdigit((unsigned char)byte) || kw_pdf_kind_of(byte) == KW_PDF_BLANK;
        };
        switch (token.kind) {
        case KW_PLAIN_WORD:
            return isdigit((unsigned char)word()[0]) || strchr("+-.", word()[0]) ? readNumber() : char(Word);
        case KW_NAME:
            name = word().substr(1);
            return name.size() <= kw_pdf_longest_name ? 'N' : char(Fault);
        case KW_STRING: // there the end of a line counts as a line feed (7.3.4.2); MuPDF keeps it
            return word().find('\r') == drawing.npos ? 's' : char(Fault);
        case KW_DIGITS:
            return word().back() == '>' && std::all_of(word().begin() + 1, word().end() - 1, isDigit)
                ? 's'
                : char(Fault);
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
        const int deepest = 30;
        char found = last == KW_CLOSE_DICT ? 'd' : 'a';
        while (kw_pdf_read_word(text, &token) && token.kind != last) {
            const char member = ++depth < deepest ? readOperand() : char(Fault);
            --depth;
            if (member == Fault
                || (member == Word && word() != "true" && word() != "false" && word() != "null"
                    && word() != "R"))
                return Fault;
            if (found == 'a' || found == 't')
                found = strchr("27un", member) ? found : member == 's' ? 't' : 'l';
            pair[0] = std::exchange(pair[1], number);
        }
        return token.kind == last ? found : char(Fault);
    }

    bool fit(const char *expected) const
    {
        static const char numbers[] = "27un"; // each is one of those behind it, too
        int i = 0;
        for (; expected[i] && i < count; ++i) {
            const char is = operands[i].kind, wanted = expected[i];
            const char *const one = strchr(numbers, is), *const other = strchr(numbers, wanted);
            if (is != wanted && !(one && other && one <= other) && !(wanted == 't' && is == 'a')
                && !(wanted == 'p' && (is == 'd' || is == 'N')))
                return false;
        }
        return !expected[i] && i == count;
    }

    // ---- what they do ----

    void ask(const char *list, std::string_view wanted, int use = 0, double detail = 0)
    {
        const size_t most = 20, count = result.asked.size(); // that are looked through
        for (size_t i = count - std::min(count, most); i < count; ++i)
            if (kw_pdf_asked &one = result.asked[i];
                one.list == list && one.use == use && one.name == wanted) {
                one.detail = std::max(one.detail, detail);
                return;
            }
        result.asked.push_back({ list, std::string(wanted), use, detail });
    }

    // Where large numbers cancel out, some of the place is lost.
    void reach(double x, double y, bool draws = true)
    {
        const double farthest = 2e6, onPage = 1e5; // an eighth of a point is lost there
        const Matrix &m = now.matrix;
        const auto add = [&](double first, double second, double third) {
            const double sum = first + second + third;
            result.lost = result.lost
                || (std::fabs(sum) < onPage
                    && std::max({ std::fabs(first), std::fabs(second), std::fabs(third) }) > farthest);
            return sum;
        };
        const double u = add(x * m.a, y * m.c, m.e), v = add(x * m.b, y * m.d, m.f),
                     edge = std::max(box[2] - box[0], box[3] - box[1]) / 10 + 1;
        if (draws && edge > 1
            && (u < box[0] - edge || v < box[1] - edge || u > box[2] + edge || v > box[3] + edge))
            result.fault = outside; // 9.6.4
    }

    // Of a colour that is set for lines, or for all else.
    bool setColour(const Operator &found, bool isLine)
    {
        static const char *const devices[] = { "", "DeviceGray", "", "DeviceRGB", "DeviceCMYK" };
        std::string_view &space = now.colours[isLine];
        const bool isNamed = count && operands[count - 1].kind == 'N';
        if (*found.operands != 'c') {
            if (!fit(found.operands))
                return false;
            space = isNamed ? name : devices[count];
            return true;
        }
        const int numbers = count - isNamed;
        for (int i = 0; i < numbers; ++i)
            if (!strchr("27un", operands[i].kind))
                return false;
        if (isNamed)
            ask("Pattern", name);
        else if (!space.empty())
            ask("ColorSpace", space, count, operands[0].value != std::floor(operands[0].value));
        return count > 0;
    }

    const char *use(const Operator &found, uint32_t key)
    {
        const bool isPath = found.part >= BeginsPath;
        if (found.part == Colours && kind == DRAWN_STENCIL)
            return ownColour;
        if (found.part == Colours ? !setColour(found, char(key >> 8 ? key >> 8 : key) < 'a')
                                  : !fit(found.operands))
            return wrongOperands;
        if ((in_text && (isPath || found.part == OnPage || found.part == BeginsText))
            || ((path || clip) && !isPath && found.part > Colours) || (found.part == InPath && !path)
            || ((found.part == InText || found.part == EndsText) && !in_text))
            return wrongPlace;
        const Matrix m = now.matrix;
        if (found.list)
            ask(found.list, name, 0,
                std::max(std::fabs(m.a) + std::fabs(m.c), std::fabs(m.b) + std::fabs(m.d)));
        result.paint |= found.part == Paints ? key != 'n' : *found.operands && strchr("st", *found.operands);
        switch (found.part) {
        case BeginsText:
        case EndsText:
            in_text = found.part == BeginsText;
            return nullptr;
        case BeginsPath:
        case InPath:
            path = true;
            lines += now.is_hair;
            for (int i = 0; i + 1 < count; i += 2) // of a rectangle also its size
                reach(operands[i].value, operands[i + 1].value);
            return nullptr;
        case Clips:
            clip = true; // many drawings have it before its path, and everybody clips
            return nullptr;
        case Paints: {
            const int many = 1000;
            const bool isClip = clip && !path;
            path = clip = false;
            lines = strchr("nfF", char(key)) || key >> 8 == 'f' ? 0 : lines;
            return isClip ? wrongPlace : lines > many ? hairs : nullptr;
        }
        case InText:
            if (count == 2 || count == 6)
                reach(operands[count - 2].value, operands[count - 1].value);
            if (now.letters && !now.font.empty() && result.paint)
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
        case keyOf("q"):
            saved.push_back(now);
            break;
        case keyOf("Q"):
            if (saved.empty())
                return wrongPlace;
            now = saved.back();
            saved.pop_back();
            break;
        case keyOf("cm"):
            reach(by(4), by(5), false);
            now.matrix = { by(0) * m.a + by(1) * m.c, by(0) * m.b + by(1) * m.d, by(2) * m.a + by(3) * m.c,
                by(2) * m.b + by(3) * m.d, by(4) * m.a + by(5) * m.c + m.e, by(4) * m.b + by(5) * m.d + m.f };
            break;
        case keyOf("BI"):
            result.paint = true;
            reach(1, 1);
            return passPicture();
        case keyOf("Do"):
        case keyOf("sh"):
            result.paint = true;
            result.lost = result.lost || std::fabs(m.e) + std::fabs(m.f) > 2e6;
            break;
        case keyOf("w"):
            now.is_hair = by(0) == 0;
            break;
        case keyOf("Tf"):
            now.font = name;
            break;
        case keyOf("Tr"):
            now.letters = int(by(0));
            break;
        case keyOf("BDC"):
        case keyOf("DP"):
            if (operands[1].kind == 'N')
                ask("Properties", name);
            break;
        case keyOf("d1"):
            for (int i = 0; i < 4; ++i)
                box[i] = by(i + 2);
            kind = DRAWN_STENCIL;
            break;
        case keyOf("BX"):
            ++unknown;
            break;
        case keyOf("EX"):
            return unknown-- ? nullptr : wrongPlace;
        }
        return nullptr;
    }

    // Its data has no end that can be seen in all its packings: behind what is taken for that, text follows.
    const char *passPicture()
    {
        const auto isText = [](char byte) {
            return (byte >= ' ' && byte <= '~') || (byte && kw_pdf_kind_of(byte) == KW_PDF_BLANK);
        };
        bool isMask = false, isTurned = false;
        while (kw_pdf_read_word(text, &token) && readOperand() == 'N') {
            const std::string_view key = name;
            if (!kw_pdf_read_word(text, &token) || readOperand() == Fault)
                return wrongPicture;
            isMask = isMask || ((key == "IM" || key == "ImageMask") && word() == "true");
            isTurned = isTurned
                || ((key == "D" || key == "Decode") && (pair[0] + pair[1] != 1 || pair[0] * pair[1] != 0));
        }
        if (word() != "ID" || (isMask && isTurned))
            return wrongPicture;
        for (size_t at = drawing.find("EI", size_t(text.place()) + 1); at != drawing.npos;
             at = drawing.find("EI", at + 2)) {
            const std::string_view behind = drawing.substr(at + 2, 16);
            if (kw_pdf_is_blank(drawing[at - 1])
                && (behind.empty() || behind[0] == '/' || kw_pdf_is_blank(behind[0]))
                && std::all_of(behind.begin(), behind.end(), isText)) {
                text.go(int64_t(at) + 2);
                return nullptr;
            }
        }
        text.go(int64_t(drawing.size()));
        return wrongPicture;
    }
};

} // namespace

kw_pdf_words kw_pdf_read_words(std::string_view drawing, kw_pdf_drawn kind)
{
    const char chance[] = { 12, 23 }; // the operator "random"
    kw_pdf_words font;
    font.lost = kind == DRAWN_FONT && memmem(drawing.data(), drawing.size(), chance, sizeof chance);
    return kind == DRAWN_FONT ? font : Reader(drawing, kind).read();
}
