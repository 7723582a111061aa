#include "engine/records/right_to_left.h"

#include "engine/fitz/font_rules.h"

#include <algorithm>
#include <cmath>
#include <mupdf/ucdn.h>
#include <numeric>
#include <string>

namespace {

enum Kind { LEFT, RIGHT, NUMBER, SIGN, NEUTRAL, MARK }; // a sign may belong to a number

struct Seen {
    float middle;
    int order; // of a letter and its marks, which have one place
    Kind kind;
    kwpw_char character;
    int held = 0; // its place in the file, if that holds the line as it is read
};

using Place = std::vector<Seen>::iterator;

struct Reading {
    bool fromRight;
    bool room;         // between words gets blanks that were not drawn
    bool blanks;       // others were: then a font may leave some room within words
    bool behindArabic; // which the line above ends with
};

} // namespace

static Kind kindOf(int code)
{
    switch (ucdn_get_bidi_class(uint32_t(code))) {
    case UCDN_BIDI_CLASS_L:
        return LEFT;
    case UCDN_BIDI_CLASS_R:
    case UCDN_BIDI_CLASS_AL:
        return RIGHT;
    case UCDN_BIDI_CLASS_EN:
    case UCDN_BIDI_CLASS_AN:
        return NUMBER;
    case UCDN_BIDI_CLASS_ES:
    case UCDN_BIDI_CLASS_ET:
    case UCDN_BIDI_CLASS_CS:
        return SIGN;
    case UCDN_BIDI_CLASS_NSM:
        return MARK;
    default:
        return NEUTRAL;
    }
}

int ofd_reading_direction(int code)
{
    const Kind kind = kindOf(code);
    return kind == RIGHT ? -1 : kind == LEFT || kind == NUMBER;
}

static long countOf(const std::vector<kwpw_char> &chars, int first, int count, Kind kind)
{
    const auto from = chars.begin() + first;
    return std::count_if(
        from, from + count, [kind](const kwpw_char &one) { return kindOf(one.code) == kind; });
}

static void setBlanks(std::vector<Seen> *letters, const Reading &how)
{
    std::vector<Seen> all;
    for (size_t i = 0; i < letters->size(); ++i) {
        const Seen &letter = (*letters)[i];
        const auto isFilled = [&](size_t by) {
            return by < letters->size() && ofd_is_letter_on((*letters)[by].character, letter.character);
        };
        const int code = letter.character.code, before = all.empty() ? ' ' : all.back().character.code;
        if (code == ' ' && (isFilled(i - 1) || isFilled(i + 1)))
            continue;
        if (how.room && before != ' ' && code != ' ') {
            const ofd_box &latest = all.back().character.box, &box = letter.character.box;
            const bool drawn = (*letters)[i - 1].character.code == ' ';
            const bool joined = how.blanks && !drawn && letter.kind == RIGHT && all.back().kind == RIGHT;
            const float end = latest.x + latest.w;
            // Of the height: joined letters overlap, and their words stand nearer.
            const float least = joined ? 0.5f : ofd_word_gap(before, code, -0.05f);
            if (box.x - end > least * box.h) {
                Seen blank = { (end + box.x) / 2, 0, NEUTRAL, letter.character };
                blank.character.code = ' ';
                blank.character.box = { end, box.y, box.x - end, box.h };
                all.push_back(blank);
            }
        }
        all.push_back(letter);
    }
    letters->swap(all);
}

// Whose mark it is: that of the letter before it, or behind it in a line that is held as it is seen. One sign
// may show both.
static const Seen &letterOf(const Seen &mark, const std::vector<Seen> &held)
{
    const auto next = std::lower_bound(
        held.begin(), held.end(), mark, [](const Seen &a, const Seen &b) { return a.held < b.held; });
    if (next == held.begin())
        return *next;
    const Seen &before = next[-1];
    const kwpw_char &letter = before.character;
    const bool shareSign = mark.character.box.x <= letter.box.x
        || mark.character.baseline.x == letter.baseline.x;
    const bool isNext = next != held.end() && next->kind == RIGHT && before.kind != LEFT
        && (before.kind != RIGHT || (next->middle > before.middle && !shareSign));
    return isNext ? *next : before;
}

// The characters from left to right. Marks stand behind their letter, seen in the direction of reading.
static std::vector<Seen> fromTheLeft(const std::vector<kwpw_char> &chars, const Reading &how)
{
    const auto isLeft = [](const Seen &a, const Seen &b) {
        return a.middle != b.middle ? a.middle < b.middle : a.order < b.order;
    };
    std::vector<Seen> seen, marks;
    for (const kwpw_char &one : chars) {
        const Kind kind = kindOf(one.code);
        (kind == MARK ? marks : seen)
            .push_back({ one.box.x + one.box.w / 2, 0, kind, one, int(&one - chars.data()) });
    }
    for (Seen &mark : marks) {
        const Seen &letter = letterOf(mark, seen);
        const int apart = std::abs(mark.held - letter.held);
        mark = { letter.middle, letter.kind == RIGHT ? -apart : apart, letter.kind, mark.character,
            mark.held };
    }
    std::stable_sort(seen.begin(), seen.end(), isLeft);
    setBlanks(&seen, how);
    seen.insert(seen.end(), marks.begin(), marks.end());
    std::stable_sort(seen.begin(), seen.end(), isLeft);
    return seen;
}

static Place skip(Place from, Place end, std::initializer_list<Kind> kinds)
{
    return std::find_if(from, end,
        [kinds](const Seen &one) { return std::find(kinds.begin(), kinds.end(), one.kind) == kinds.end(); });
}

// Turns what is read from right to left, but for the words and numbers within that are not.
static void turn(Place begin, Place end)
{
    for (Place from = begin; from != end;) {
        Place to = skip(from, end, { NUMBER });
        if (to != end && to->kind == LEFT)
            for (Place next = to; next != end && next->kind != RIGHT; ++next)
                if ((next->kind == LEFT || next->kind == NUMBER) && next->held >= to->held)
                    to = next + 1;
        std::reverse(from, to);
        std::for_each(from, to, [](Seen &one) { one.kind = LEFT; });
        from = to == from ? from + 1 : to;
    }
    std::reverse(begin, end);
    std::for_each(begin, end, [](Seen &one) { one.kind = one.kind == NEUTRAL ? RIGHT : one.kind; });
}

// Whether the file goes from the right, too, where numbers or words from the left stand between the others.
static bool isHeldAsRead(const std::vector<Seen> &line)
{
    int steps = 0;
    const Seen *latest = nullptr;
    for (const Seen &one : line) {
        if (one.order || (one.kind != LEFT && one.kind != NUMBER && one.kind != RIGHT))
            continue;
        if (latest && (one.kind == RIGHT) != (latest->kind == RIGHT))
            steps += one.held < latest->held ? 1 : -1;
        latest = &one;
    }
    return steps > 0;
}

// "1,000" and "45%" are numbers as a whole. What was typed as "9-5" may be seen as "5-9": then a file that
// holds the line as it is read has the 9 first. Of any other, the rules by which such text is placed (UAX #9)
// tell: behind Arabic letters, only what may part thousands or hours joins numbers.
static void joinNumbers(std::vector<Seen> *line, bool behindArabic)
{
    const bool heldAsRead = isHeldAsRead(*line);
    if (!heldAsRead)
        for (size_t i = 0; i < line->size(); ++i)
            (*line)[i].held = int(i);
    for (size_t i = line->size(); i-- > 0;) {
        Seen &one = (*line)[i];
        const int type = ucdn_get_bidi_class(uint32_t(one.character.code));
        if (one.kind == LEFT || one.kind == RIGHT || type == UCDN_BIDI_CLASS_AN)
            behindArabic = type == UCDN_BIDI_CLASS_AL || type == UCDN_BIDI_CLASS_AN;
        if (one.kind != SIGN)
            continue;
        const Seen *before = i && line->at(i - 1).kind == NUMBER ? &line->at(i - 1) : nullptr;
        const Seen *behind = i + 1 < line->size() && line->at(i + 1).kind == NUMBER ? &line->at(i + 1)
                                                                                    : nullptr;
        bool joins = before && behind && before->held < behind->held;
        if (type == UCDN_BIDI_CLASS_ET)
            joins = (before && before->held < one.held) || (behind && one.held < behind->held);
        one.kind = joins && (heldAsRead || !behindArabic || type == UCDN_BIDI_CLASS_CS) ? NUMBER : NEUTRAL;
    }
}

static std::vector<Seen> asRead(const std::vector<kwpw_char> &chars, const Reading &how)
{
    std::vector<Seen> line = fromTheLeft(chars, how);
    joinNumbers(&line, how.behindArabic);
    if (how.fromRight) {
        turn(line.begin(), line.end());
        return line;
    }
    for (Place from = line.begin(); from != line.end();) {
        from = skip(from, line.end(), { LEFT, NUMBER, NEUTRAL });
        Place to = from;
        for (Place next = from; next != line.end() && next->kind != LEFT; ++next)
            if (next->kind == RIGHT)
                to = next + 1;
        turn(from, to);
        from = to;
    }
    return line;
}

// Who draws from the right may jump anywhere, so one line can hold the neighbouring cells of a table. Where
// it goes from one script to the other, a wide gap or another height parts them. `numbers`: and where one
// stands to the right of all before.
static void partCells(kwpw_text *text, bool numbers)
{
    const auto isApart = [](const ofd_box &a, const ofd_box &b) {
        return std::max(b.x - a.x - a.w, a.x - b.x - b.w) > 1.5f * b.h
            || std::fabs(b.y + b.h - a.y - a.h) > b.h / 2;
    };
    std::vector<ofd_text_line> parts;
    for (const ofd_text_line &line : text->lines) {
        const int end = line.first + line.count;
        int first = line.first, gap = first; // behind the latest letter
        Kind latest = NEUTRAL;
        float right = 0; // edge of the letters since the latest cell
        for (int i = first; i < end && line.level; ++i) {
            const kwpw_char &letter = text->chars[size_t(i)];
            const Kind kind = kindOf(letter.code);
            const bool isCell = numbers && kind == NUMBER
                && (i == first || letter.box.x - right > letter.box.h / 2);
            if (gap == first && i > first && (isCell || isApart(text->chars[size_t(i) - 1].box, letter.box)))
                gap = i;
            right = std::max(i > first && !isCell ? right : 0, letter.box.x + letter.box.w);
            if (kind != LEFT && kind != RIGHT && !isCell)
                continue;
            if ((isCell || (latest != NEUTRAL && kind != latest)) && gap > first) {
                parts.push_back(line);
                ofd_cut_text_line(text, parts.back(), first, gap);
                first = gap;
            }
            latest = kind;
            gap = first;
        }
        parts.push_back(line);
        if (first > line.first)
            ofd_cut_text_line(text, parts.back(), first, end);
    }
    text->lines.swap(parts);
}

static bool shareRow(const fz_rect &row, const fz_rect &next)
{
    const float height = std::min(row.y1 - row.y0, next.y1 - next.y0);
    return std::min(row.y1, next.y1) - std::max(row.y0, next.y0) > 0.8f * height;
}

// Whether a line goes on where the others end.
static bool joins(const fz_rect &row, const fz_rect &next)
{
    const float height = std::min(row.y1 - row.y0, next.y1 - next.y0);
    return shareRow(row, next) && next.x0 < row.x1 + height / 2 && next.x1 > row.x0 - height / 2;
}

// Lines of one row that touch. Who edits the objects of a package changes the order in which they are
// written.
static std::vector<std::vector<ofd_text_line>> touching(std::vector<ofd_text_line> pieces, bool edited)
{
    const auto isWrittenBefore = [](const auto &a, const auto &b) { return a.first < b.first; };
    if (edited)
        std::stable_sort(pieces.begin(), pieces.end(),
            [](const ofd_text_line &a, const ofd_text_line &b) { return a.box.x0 < b.box.x0; });
    std::vector<std::vector<ofd_text_line>> rows;
    fz_rect box = fz_empty_rect;
    for (const ofd_text_line &piece : pieces) {
        const bool goesOn = !rows.empty() && joins(box, piece.box);
        if (!goesOn)
            rows.emplace_back();
        rows.back().push_back(piece);
        box = goesOn ? fz_union_rect(box, piece.box) : piece.box;
    }
    for (auto &row : rows)
        std::sort(row.begin(), row.end(), isWrittenBefore);
    std::sort(rows.begin(), rows.end(),
        [&](const auto &a, const auto &b) { return isWrittenBefore(a.front(), b.front()); });
    return rows;
}

namespace {

struct Row {
    std::vector<ofd_text_line> pieces;
    fz_rect box;
    Kind direction; // neutral, if its first and last word differ and no stop ends it
    bool turned;    // something in it is read from the right
};

} // namespace

// The outermost characters of a row, or its outermost letters.
static std::pair<int, int> edgesOf(
    const std::vector<kwpw_char> &chars, const std::vector<ofd_text_line> &pieces, bool letters)
{
    std::pair<int, int> edges = { 0, 0 };
    float left = 0, right = 0;
    for (const ofd_text_line &piece : pieces)
        for (int i = piece.first; i < piece.first + piece.count; ++i) {
            const kwpw_char &one = chars[size_t(i)];
            const Kind kind = kindOf(one.code);
            if (letters ? kind != LEFT && kind != RIGHT : kw_is_unseen(one.code))
                continue;
            const float middle = one.box.x + one.box.w / 2;
            if (!edges.first || middle < left) {
                left = middle;
                edges.first = one.code;
            }
            if (!edges.second || middle > right) {
                right = middle;
                edges.second = one.code;
            }
        }
    return edges;
}

// No line begins with a stop.
static Kind directionOf(const std::vector<kwpw_char> &chars, const std::vector<ofd_text_line> &pieces)
{
    const auto isStop = [](int code) {
        return std::u32string(U"。，、；：！？.,;:!?،؛؟").find(char32_t(code)) != std::u32string::npos;
    };
    const std::pair<int, int> letters = edgesOf(chars, pieces, true);
    if (letters.second == 0x200e || letters.first == 0x200f) // a mark that was written to say so
        return letters.second == 0x200e ? LEFT : RIGHT;
    const Kind first = kindOf(letters.first);
    // Latin words may stand at both ends of any line.
    const auto count = [&](Kind kind) {
        long all = 0;
        for (const ofd_text_line &piece : pieces)
            all += countOf(chars, piece.first, piece.count, kind);
        return all;
    };
    const bool tellsNothing = first == LEFT && !kw_is_full_width(letters.first)
        && !kw_is_full_width(letters.second) && count(RIGHT) > count(LEFT);
    if (first == kindOf(letters.second) && !tellsNothing)
        return first;
    const std::pair<int, int> edges = edgesOf(chars, pieces, false);
    if (isStop(edges.first) == isStop(edges.second))
        return NEUTRAL;
    return isStop(edges.first) ? RIGHT : LEFT;
}

static Row rowOf(const std::vector<kwpw_char> &chars, const std::vector<ofd_text_line> &pieces)
{
    Row row = { pieces, pieces.front().box, directionOf(chars, pieces), false };
    for (const ofd_text_line &piece : pieces) {
        row.box = fz_union_rect(row.box, piece.box);
        row.turned = row.turned || (piece.level && countOf(chars, piece.first, piece.count, RIGHT));
    }
    return row;
}

// A line that tells its direction has it; any other has that of its paragraph, whose lines begin
// at one edge, or of the page.
static bool isFromRight(const std::vector<Row> &rows, size_t number, bool mostlyRight)
{
    const size_t furthest = 8; // there may be other columns between
    const Row &row = rows[number];
    if (row.direction != NEUTRAL)
        return row.direction == RIGHT;
    const float height = row.box.y1 - row.box.y0;
    const auto isBeside = [&](const Row &other) {
        const float apart = std::max(other.box.y0 - row.box.y1, row.box.y0 - other.box.y1);
        const float edge = other.direction == RIGHT ? other.box.x1 - row.box.x1 : other.box.x0 - row.box.x0;
        return other.direction != NEUTRAL && apart > -height / 2 && apart < 1.5f * height
            && std::fabs(edge) < height / 2;
    };
    for (size_t step = 1; step <= furthest; ++step)
        for (const size_t other : { number - step, number + step })
            if (other < rows.size() && isBeside(rows[other]))
                return rows[other].direction == RIGHT;
    return mostlyRight;
}

// Whether a line belongs to the paragraph of the one above, which fills the column as others do, and ends
// with an Arabic word.
static bool goesOnBehindArabic(
    const std::vector<kwpw_char> &chars, const std::vector<Row> &rows, size_t number)
{
    if (number == 0
        || ucdn_get_bidi_class(uint32_t(edgesOf(chars, rows[number - 1].pieces, true).first))
            != UCDN_BIDI_CLASS_AL)
        return false;
    const fz_rect &row = rows[number].box, &above = rows[number - 1].box;
    const float height = row.y1 - row.y0, near = height / 4;
    const size_t furthest = 20;
    const auto from = rows.begin() + long(number - std::min(number, furthest)),
               to = rows.begin() + long(std::min(rows.size(), number + furthest));
    const long full = std::count_if(from, to, [&](const Row &other) {
        return std::fabs(other.box.x0 - above.x0) < near && std::fabs(other.box.x1 - above.x1) < near;
    });
    return full > 1 && std::fabs(row.x1 - above.x1) < near && std::fabs(row.y0 - above.y1) < height;
}

// Whether the words of a page have drawn blanks between them. Some blanks stand for signs that nobody sees,
// and have letters on them.
static bool drawsBlanks(const std::vector<kwpw_char> &chars)
{
    const long longestWords = 20;
    long blanks = 0;
    for (size_t i = 1; i + 1 < chars.size(); ++i) {
        const auto isBeside = [&](const kwpw_char &letter) {
            return (kindOf(letter.code) == RIGHT || kindOf(letter.code) == MARK)
                && !ofd_is_letter_on(letter, chars[i]);
        };
        blanks += chars[i].code == ' ' && isBeside(chars[i - 1]) && isBeside(chars[i + 1]);
    }
    return blanks > countOf(chars, 0, int(chars.size()), RIGHT) / longestWords;
}

static int turnedBracket(int code) { return int(ucdn_mirror(uint32_t(code))); }

// How many pairs brackets and quotation marks make, the shorter the better; less those that they would make
// if each were turned. `places`: theirs.
static float pairsOf(const std::vector<kwpw_char> &chars, const std::vector<size_t> &places)
{
    const auto opens = [](int code) {
        const int quotationMark = 0xab;
        return code == quotationMark
            || ucdn_paired_bracket_type(uint32_t(code)) == UCDN_BIDI_PAIRED_BRACKET_TYPE_OPEN;
    };
    float pairs = 0;
    for (const bool turned : { false, true }) {
        std::vector<std::pair<int, size_t>> open; // the signs that would close them
        for (const size_t place : places) {
            const int held = chars[place].code, code = turned ? turnedBracket(held) : held;
            if (opens(code)) {
                open.emplace_back(turnedBracket(code), place);
            } else if (!open.empty() && open.back().first == code) {
                pairs += (turned ? -1.f : 1.f) / float(place - open.back().second + 10);
                open.pop_back();
            }
        }
    }
    return pairs;
}

// Files hold brackets as what they do, or as they look, with some fonts. A line that doesn't tell goes with
// the page. `lines`: the places of those that are read from the right.
static void turnBrackets(std::vector<kwpw_char> *chars, const std::vector<std::vector<size_t>> &lines)
{
    std::vector<float> pairs;
    for (const std::vector<size_t> &places : lines)
        pairs.push_back(pairsOf(*chars, places));
    const float all = std::accumulate(pairs.begin(), pairs.end(), 0.f);
    for (size_t i = 0; i < lines.size(); ++i)
        if ((pairs[i] ? pairs[i] : all) < 0)
            for (const size_t place : lines[i])
                (*chars)[place].code = turnedBracket((*chars)[place].code);
}

// Chinese has fewer letters than other scripts: their number doesn't tell how a table of both is read. Its
// cells are written in that order.
static bool hasCellsFromTheLeft(const kwpw_text *text)
{
    const auto has = [text](const ofd_text_line &line, const auto &isOne) {
        const auto first = text->chars.begin() + line.first;
        return std::any_of(first, first + line.count, [&](const kwpw_char &one) { return isOne(one.code); });
    };
    const auto isRight = [](int code) { return kindOf(code) == RIGHT; };
    int steps = 0;
    for (size_t i = 1; i < text->lines.size(); ++i) {
        const ofd_text_line &line = text->lines[i - 1], &next = text->lines[i];
        const float top = std::max(line.box.y0, next.box.y0), bottom = std::min(line.box.y1, next.box.y1);
        if (line.level && next.level && bottom - top > (next.box.y1 - next.box.y0) / 2
            && ((has(line, isRight) && has(next, kw_is_full_width))
                || (has(line, kw_is_full_width) && has(next, isRight))))
            steps += next.box.x0 > line.box.x0 ? 1 : -1;
    }
    return steps > 0;
}

bool ofd_read_from_the_right(kwpw_text *text, bool room)
{
    const std::vector<kwpw_char> &chars = text->chars;
    const auto count = [&](Kind kind) { return countOf(chars, 0, int(chars.size()), kind); };
    const long fromRight = count(RIGHT);
    if (fromRight == 0)
        return false;
    partCells(text, false);
    const bool cellsFromLeft = hasCellsFromTheLeft(text), mostlyRight = fromRight > count(LEFT);
    if (cellsFromLeft)
        partCells(text, true);
    const bool blanks = drawsBlanks(chars);
    std::vector<ofd_text_line> lines;
    std::vector<kwpw_char> all; // in the order of the lines
    std::vector<std::vector<size_t>> brackets;
    const auto add = [&](const ofd_text_line &line, auto begin, auto end) {
        lines.push_back(line);
        lines.back().first = int(all.size());
        lines.back().count = int(end - begin);
        all.insert(all.end(), begin, end);
    };
    std::vector<Row> rows;
    for (auto begin = text->lines.cbegin(), end = begin; begin != text->lines.cend(); begin = end) {
        fz_rect box = begin->box;
        for (++end; end != text->lines.cend() && begin->level && end->level && shareRow(box, end->box); ++end)
            box = fz_union_rect(box, end->box);
        for (const std::vector<ofd_text_line> &pieces : touching({ begin, end }, !room))
            rows.push_back(rowOf(chars, pieces));
    }
    for (size_t i = 0; i < rows.size(); ++i) {
        const bool isRight = isFromRight(rows, i, true);
        if (isRight == isFromRight(rows, i, false)) // its paragraph tells, and it tells the next line
            rows[i].direction = isRight ? RIGHT : LEFT;
        std::vector<kwpw_char> letters, read;
        for (const ofd_text_line &piece : rows[i].pieces) {
            const auto first = chars.begin() + piece.first, last = first + piece.count;
            if (!rows[i].turned)
                add(piece, first, last);
            letters.insert(letters.end(), first, last);
        }
        if (!rows[i].turned)
            continue;
        brackets.emplace_back();
        for (const Seen &one : asRead(letters,
                 { isFromRight(rows, i, mostlyRight), room, blanks, goesOnBehindArabic(chars, rows, i) })) {
            if (one.kind == RIGHT && turnedBracket(one.character.code) != one.character.code)
                brackets.back().push_back(all.size() + read.size());
            read.push_back(one.character);
            if (room) // who edits the objects of a package needs them
                read.back().object_id = letters.front().object_id;
        }
        ofd_text_line whole = rows[i].pieces.front();
        whole.box = rows[i].box;
        add(whole, read.begin(), read.end());
    }
    turnBrackets(&all, brackets);
    text->lines.swap(lines);
    text->chars.swap(all);
    return mostlyRight && !cellsFromLeft;
}
