#include "engine/pdf/plain_words.h"

#include "engine/fitz/pdf_bytes.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdint>
#include <cstring>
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
           outside[] = "字形超出了它自己的范围", otherColour[] = "图案的颜色取决于它所在的绘图内容";

struct Matrix {
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;
};

class Reader {
public:
    Reader(std::string_view drawing, kw_pdf_drawn drawn)
        : at(drawing.data())
        , end(drawing.data() + drawing.size())
        , kind(drawn)
        , isLetter(drawn == DRAWN_LETTER)
    {
        if (kind == DRAWN_PAGE)
            now.colours[0] = now.colours[1] = "DeviceGray", now.is_light = false;
    }

    kw_pdf_words read()
    {
        const auto note = [this](const char *fault) { result.fault = result.fault ? result.fault : fault; };
        while (skipBlanks()) {
            const char *const begin = at;
            const char found = readOperand();
            if (found != Word && (found == Fault || count == most)) {
                note(wrongOperands);
            } else if (found != Word) {
                tag = count ? tag : name;
                operands[count++] = { found, number };
            } else {
                const std::string_view word(begin, size_t(at - begin));
                const Operator *const known = word.size() > 3 ? nullptr : findOperator(keyOf(word));
                note(known ? use(*known, keyOf(word)) : unknown ? nullptr : unknownWord);
                result.lost = result.lost || (!known && !unknown && isLetter); // there MuPDF may end
                count = 0;
            }
        }
        note(isLong ? wrongOperands : count || in_text || path || clip ? wrongPlace : nullptr);
        return std::move(result);
    }

private:
    enum { Word = 'w', Fault = 'x' };
    struct State {
        Matrix matrix;
        std::string_view colours[2], font; // names; of lines, and of all else; empty: as around the drawing
        int letters = 0;                   // how they are drawn
        bool is_round = false;             // so lines end
        double width = 1;                  // theirs, on the page
        bool is_light = true;              // so are they, and hide what lies below; nobody knows those around
    };
    static const int most = 33;
    static constexpr double thin = 0.12; // a pixel of most printers

    const char *at, *const end;
    kw_pdf_drawn kind;
    const bool isLetter;
    kw_pdf_words result;
    struct {
        char kind;
        double value;
    } operands[most];
    int count = 0, unknown = 0;                             // `unknown`: words may be
    bool isLong = false;                                    // some number was
    bool in_text = false, path = false, clip = false;       // the path waits for being painted
    bool is_point = false, is_dot = false;                  // what was begun last, and some part of the path
    int depth = 0;                                          // of lists within each other
    double number = 0, least = 0, largest = 0, box[4] = {}; // the latest one, those of a list; of a letter
    std::string_view name, tag;                             // the latest, and that of the first operand
    State now;
    std::vector<State> saved;
    struct Line {
        double x, y, to_x, to_y;
    };
    std::vector<Line> lines;                  // of the path
    size_t piece = 0;                         // where its last piece begins there
    std::vector<Line> slim;                   // of its pieces that cover little
    std::unordered_map<int64_t, double> hair; // how long it is in each part of the page

    // ---- operands (7.2 and 7.3) ----

    bool skipBlanks()
    {
        for (; at < end; ++at)
            if (*at == '%')
                at = std::find_if(at, end, [](char byte) { return byte == '\r' || byte == '\n'; }) - 1;
            else if (kw_pdf_kind_of(*at) != KW_PDF_BLANK)
                return true;
        return false;
    }
    std::string_view readWord()
    {
        const char *const begin = at;
        while (at < end && kw_pdf_kind_of(*at) == KW_PDF_REGULAR)
            ++at;
        return { begin, size_t(at - begin) };
    }

    // With more digits MuPDF reads another number.
    char readNumber()
    {
        const long longest = 40, mostOfWhole = 9;
        const bool below = *at == '-';
        at += below || *at == '+';
        const char *const begin = at, *point = nullptr;
        double unit = 1;
        number = 0;
        for (; at < end && ((*at >= '0' && *at <= '9') || (*at == '.' && !point)); ++at)
            if (*at == '.')
                point = at;
            else
                number = point ? number + (*at - '0') * (unit *= 0.1) : number * 10 + (*at - '0');
        const long length = at - begin - (point ? 1 : 0);
        if (!readWord().empty() || !length || length > longest)
            return Fault;
        isLong = isLong || (point ? point : at) - begin > mostOfWhole;
        number = below ? -number : number;
        return number < 0 ? 'n' : point || number > 7 ? 'u' : number > 2 ? '7' : '2';
    }

    char readOperand()
    {
        const size_t longestName = 127; // that MuPDF reads
        switch (*at) {
        case '/':
            ++at;
            name = readWord();
            return name.size() <= longestName ? 'N' : char(Fault);
        case '(':
            return readString();
        case '<':
            if (at + 1 < end && at[1] == '<')
                return readInner(true);
            while (++at < end && (isxdigit((unsigned char)*at) || kw_pdf_kind_of(*at) == KW_PDF_BLANK)) { }
            return at < end && *at++ == '>' ? 's' : char(Fault);
        case '[':
            return readInner(false);
        default:
            if ((*at >= '0' && *at <= '9') || *at == '-' || *at == '.' || *at == '+')
                return readNumber();
            if (!readWord().empty())
                return Word;
            ++at;
            return Fault;
        }
    }

    char readString()
    {
        int depth = 0;
        bool proper = true;
        for (; at < end; ++at)
            if (*at == '\\')
                ++at;
            else if (*at == ')' && !--depth) {
                ++at;
                return proper ? 's' : char(Fault);
            } else {
                depth += *at == '(';
                proper = proper && *at != '\r'; // 7.3.4.2: it counts as a line feed; MuPDF keeps it
            }
        at = end;
        return Fault;
    }

    // a: of numbers alone, t: of strings, too, l: of other things, d: a dictionary
    char readInner(bool isDict)
    {
        const int deepest = 30;
        char found = isDict ? 'd' : 'a';
        least = 1e9;
        largest = -1e9;
        for (at += isDict ? 2 : 1; skipBlanks() && depth < deepest;) {
            if (*at == (isDict ? '>' : ']')) {
                at += isDict ? 2 : 1;
                return at <= end ? found : char(Fault);
            }
            const char *const begin = at;
            ++depth;
            const char member = readOperand();
            --depth;
            const std::string_view word(begin, size_t(at - begin));
            if (member == Fault
                || (member == Word && word != "true" && word != "false" && word != "null" && word != "R"))
                break;
            if (found == 'a' || found == 't')
                found = strchr("27un", member) ? found : member == 's' ? 't' : 'l';
            least = std::min(least, number);
            largest = std::max(largest, number);
        }
        return Fault;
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

    // Others give a pixel to what has none, or hardly any. Where much of it lies, they show something else.
    bool isDense(const std::vector<Line> &added)
    {
        const double side = 8, most = 130, farthest = 1e4; // points
        bool dense = false;
        for (const Line &line : added) {
            const double across = line.to_x - line.x, down = line.to_y - line.y,
                         length = std::min(std::hypot(across, down), farthest);
            for (double at = 0; at < length && !dense; at += side) {
                const double part = (at + side / 2) / length;
                dense = (hair[int64_t((line.x + across * part) / side) << 32
                             ^ int64_t((line.y + down * part) / side)]
                            += std::min(side, length - at))
                    > most;
            }
        }
        return dense;
    }
    void goOn(double x, double y)
    {
        const Matrix &m = now.matrix;
        const double u = x * m.a + y * m.c + m.e, v = x * m.b + y * m.d + m.f;
        const bool begins = lines.size() == piece;
        lines.push_back({ begins ? u : lines.back().to_x, begins ? v : lines.back().to_y, u, v });
    }
    void goRound(double x, double y, double width, double height)
    {
        for (const int corner : { 0, 1, 3, 2, 0 })
            goOn(x + (corner & 1 ? width : 0), y + (corner & 2 ? height : 0));
    }
    // Whether what is drawn in one unit is hair, too.
    bool isDenseThing()
    {
        goRound(0, 0, 1, 1);
        endPiece();
        const bool dense = isDense(slim);
        forgetPath();
        return dense;
    }
    void forgetPath()
    {
        lines.clear();
        slim.clear();
        piece = 0;
    }
    void endPiece()
    {
        double area = 0, length = 0; // twice
        for (size_t i = piece; i < lines.size(); ++i) {
            const Line &line = lines[i], &first = lines[piece];
            area += (line.x - first.x) * (line.to_y - first.y) - (line.y - first.y) * (line.to_x - first.x);
            length += std::hypot(line.to_x - line.x, line.to_y - line.y);
        }
        if (std::fabs(area) < thin * length)
            slim.insert(slim.end(), lines.begin() + long(piece), lines.end());
        piece = lines.size();
    }

    // Of a colour that is set for lines, or for all else.
    bool setColour(const Operator &found, bool isLine)
    {
        static const char *const devices[] = { "", "DeviceGray", "", "DeviceRGB", "DeviceCMYK" };
        std::string_view &space = now.colours[isLine];
        const bool isNamed = count && operands[count - 1].kind == 'N';
        const double pale = 0.8;
        now.is_light = isLine ? count > isNamed : now.is_light;
        for (int i = 0; isLine && i < count - isNamed; ++i)
            now.is_light = now.is_light
                && (count - isNamed == 4 ? operands[i].value < 1 - pale : operands[i].value > pale);
        if (*found.operands != 'c') {
            if (!fit(found.operands)) // any number of them
                return false;
            space = isNamed ? name : devices[count];
            return true;
        }
        const int numbers = count - isNamed;
        for (int i = 0; i < numbers; ++i)
            if (!strchr("27un", operands[i].kind))
                return false;
        if (isNamed)
            ask("Pattern", name, numbers);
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
        const double scale = std::max(std::fabs(m.a) + std::fabs(m.c), std::fabs(m.b) + std::fabs(m.d));
        if (found.list)
            ask(found.list, name, found.part != OnPage ? 0 : kind == DRAWN_STENCIL ? -1 : now.letters, scale);
        const bool paints = found.part == Paints ? key != 'n'
                                                 : *found.operands && strchr("st", *found.operands);
        result.paint |= paints;
        if (paints && kind == DRAWN_CELL && now.colours[0].empty() && now.colours[1].empty())
            return otherColour;
        switch (found.part) {
        case BeginsText:
        case EndsText:
            in_text = found.part == BeginsText;
            return nullptr;
        case BeginsPath:
        case InPath:
            path = true;
            is_dot = is_dot || (is_point && key == keyOf("h"));
            is_point = key == keyOf("m");
            if (found.part == BeginsPath)
                endPiece();
            for (int i = 0; i + 1 < count && key != keyOf("re"); i += 2)
                goOn(operands[i].value, operands[i + 1].value);
            if (key == keyOf("re"))
                goRound(operands[0].value, operands[1].value, operands[2].value, operands[3].value);
            for (int i = 0; i + 1 < count; i += 2) // of a rectangle also its size
                reach(operands[i].value, operands[i + 1].value);
            return nullptr;
        case Clips:
            clip = true; // many drawings have it before its path, and everybody clips
            return nullptr;
        case Paints: {
            const char first = char(key >> 8 ? key >> 8 : key);
            const bool isClip = clip && !path,
                       isDot = now.is_round && strchr("SsBb", first) // 8.5.3.2: MuPDF leaves it out
                && (is_dot || (is_point && strchr("sb", first)));
            path = clip = is_point = is_dot = false;
            endPiece();
            const bool isHair = now.width == 0 || (now.is_light && now.width < thin),
                       isOdd = strchr("fF", first) ? isDense(slim)
                                                   : strchr("SsBb", first) && isHair && isDense(lines);
            forgetPath();
            return isClip || isDot ? wrongPlace : isOdd ? hairs : nullptr;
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
            if (const char *const fault = passPicture())
                return fault;
            return isDenseThing() ? hairs : nullptr;
        case keyOf("Do"):
        case keyOf("sh"):
            result.paint = true;
            result.lost = result.lost || std::fabs(m.e) + std::fabs(m.f) > 2e6;
            return key == keyOf("Do") && isDenseThing() ? hairs : nullptr;
        case keyOf("w"):
            now.width = by(0) * std::max(std::fabs(m.a) + std::fabs(m.c), std::fabs(m.b) + std::fabs(m.d));
            break;
        case keyOf("J"):
            now.is_round = by(0) == 1;
            break;
        case keyOf("i"): // 10.7.2: others make corners of curves
            return by(0) > 9 ? wrongOperands : nullptr;
        case keyOf("d"): // 8.4.3.6
            return least < 0 || largest == 0 ? wrongOperands : nullptr;
        case keyOf("Tf"):
            now.font = name;
            break;
        case keyOf("Tr"):
            if (in_text && now.letters > 3 && by(0) < 4) // 9.3.6: MuPDF shows no more letters then
                return wrongPlace;
            now.letters = int(by(0));
            break;
        case keyOf("BDC"):
        case keyOf("DP"):
            if (operands[1].kind == 'N')
                ask("Properties", name);
            else if (tag == "OC") // 8.11.3.2
                return wrongOperands;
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
        std::string keys;
        while (skipBlanks() && *at == '/') {
            readOperand();
            const std::string_view key = name;
            std::string own = "/"; // 8.9.7: its long name and its short one
            std::copy_if(key.begin(), key.end(), std::back_inserter(own), isupper);
            if (keys.find(own + '/') != keys.npos)
                return wrongPicture;
            keys += own + '/';
            if (!skipBlanks() || readOperand() == Fault)
                return wrongPicture;
            isMask = isMask || ((key == "IM" || key == "ImageMask") && at[-1] == 'e' && at[-2] == 'u');
            if ((key == "F" || key == "Filter") && name != "CCF" && name != "CCITTFaxDecode" && name != "DCT"
                && name != "DCTDecode") // nobody looks whether all of it is there
                return wrongPicture;
            isTurned = isTurned || ((key == "D" || key == "Decode") && (least != 0 || largest != 1));
        }
        if (readWord() != "ID" || (isMask ? isTurned : kind == DRAWN_STENCIL))
            return wrongPicture;
        for (++at; at < end; at += 2) {
            at = static_cast<const char *>(memmem(at, size_t(end - at), "EI", 2));
            if (!at)
                break;
            const char *const behind = at + 2;
            if (kw_pdf_kind_of(at[-1]) == KW_PDF_BLANK
                && (behind == end || *behind == '/' || kw_pdf_kind_of(*behind) == KW_PDF_BLANK)
                && std::all_of(behind, std::min(behind + 16, end), isText)) {
                at = behind;
                return nullptr;
            }
        }
        at = end;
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
