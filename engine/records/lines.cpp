#include "engine/records/lines.h"

#include "engine/fitz/font_rules.h"
#include "engine/records/reading_order.h"
#include "engine/records/right_to_left.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mupdf/ucdn.h>

namespace {

struct Line {
    std::vector<ofd_text_line> pieces; // in the order of the file
    fz_rect box;
    ofd_seen_line letters; // none, if its only piece is read as it was drawn
    int direction;         // of reading; -1: from the right, 0: it doesn't tell
};

struct Reading {
    int page;    // -1: its cells and whatever doesn't tell are read from the right; 0: nothing is
    bool tables; // which hold two scripts
    bool room;   // between words gets blanks that were not drawn
    bool blanks; // others were: then a font may leave some room within words
};

} // namespace

bool ofd_in_one_row(const fz_rect &a, const fz_rect &b)
{
    const float common = std::min(a.y1, b.y1) - std::max(a.y0, b.y0);
    const float smaller = std::min(a.y1 - a.y0, b.y1 - b.y0), larger = std::max(a.y1 - a.y0, b.y1 - b.y0);
    return common > 0.5f * smaller && larger < 2.5f * smaller;
}

static bool isRight(const kwpw_char &letter)
{
    const int firstHebrew = 0x590;
    return letter.code >= firstHebrew && ofd_kind_of(letter.code) == RIGHT;
}
static bool isLeft(const kwpw_char &letter) { return ofd_kind_of(letter.code) == LEFT; }

static const kwpw_char *firstOf(const kwpw_text *text, const ofd_text_line &piece)
{
    return text->chars.data() + piece.first;
}

// Whether a letter stands where another one does, or fills a blank: signs that a font lacks are drawn in
// another one, for which files leave a blank.
static bool isOn(const kwpw_char &letter, const kwpw_char &other)
{
    const ofd_box &a = letter.box, &b = other.box;
    return std::min(a.x + a.w, b.x + b.w) - std::max(a.x, b.x) > std::min(a.w, b.w) / 2;
}

// The characters [first, end) of a line.
static ofd_text_line partOf(const kwpw_text *text, ofd_text_line line, int first, int end)
{
    line.first = first;
    line.count = end - first;
    line.box = fz_empty_rect;
    for (int i = first; i < end; ++i) {
        const fz_rect letter = ofd_box_rect(text->chars[size_t(i)].box);
        line.box = i == first ? letter : fz_union_rect(line.box, letter);
    }
    return line;
}

// As letters of two cells are, or those that a program jumps between within a line.
static bool isApart(const kwpw_char &letter, const kwpw_char &next)
{
    const ofd_box &a = letter.box, &b = next.box;
    return std::max(b.x - a.x - a.w, a.x - b.x - b.w) > 1.5f * b.h
        || std::fabs(letter.baseline.y - next.baseline.y) > b.h / 2;
}

// As the cells of its tables are written, where these are in two scripts; else as most of its letters are.
// Chinese has fewer than others.
static Reading readingOf(const kwpw_text *text)
{
    if (std::none_of(text->chars.begin(), text->chars.end(), isRight)) // on most pages
        return { 0, false, false, false };
    const kwpw_char *latest = nullptr, *before = nullptr; // of the letters that tell, and of all
    int steps = 0;
    long right = 0, left = 0;
    float begin = 0, end = 0; // of the latest piece
    bool apart = true, tables = false;
    int turn = 0; // of the latest line: nothing stands beside what is turned otherwise
    for (const ofd_text_line &line : text->lines) {
        latest = line.turn == turn ? latest : nullptr;
        apart = apart || !latest;
        turn = line.turn;
        for (int i = line.first; i < line.first + line.count; ++i) {
            const kwpw_char &letter = text->chars[size_t(i)];
            const bool turned = isRight(letter);
            apart = apart || (before && line.turn >= 0 && isApart(*before, letter));
            before = &letter;
            if (!turned && !isLeft(letter))
                continue;
            ++(turned ? right : left);
            if (apart && latest && turned != isRight(*latest)) {
                tables = true;
                const bool isBelow = letter.box.y + letter.box.h / 2 > latest->box.y + latest->box.h;
                steps += isBelow ? 0 : int(letter.box.x > end) - int(letter.box.x < begin);
            }
            begin = apart ? letter.box.x : std::min(begin, letter.box.x);
            end = apart ? letter.box.x : std::max(end, letter.box.x);
            latest = &letter;
            apart = false;
        }
    }
    return { steps ? (steps < 0 ? -1 : 1) : right > left ? -1 : 1, tables, false, false };
}

// Who draws from the right may jump anywhere, so one piece can hold the neighbouring cells of a table.
static std::vector<ofd_text_line> partedCells(const kwpw_text *text, const Reading &how)
{
    // In rows from the left, a number to the right of such words is none of theirs.
    const auto isCell = [&](const kwpw_char &letter, const kwpw_char &next) {
        return how.page > 0 && isRight(letter) && ofd_kind_of(next.code) == NUMBER
            && next.box.x - letter.box.x - letter.box.w > next.box.h / 2;
    };
    std::vector<ofd_text_line> cells;
    for (const ofd_text_line &line : text->lines) {
        const auto ends = [&](int i) {
            const kwpw_char *const next = &text->chars[size_t(i)];
            return isCell(next[-1], *next) || isApart(next[-1], *next);
        };
        for (int first = line.first, end = first + line.count, i = first + 1; i <= end; ++i)
            if (i == end || (how.tables && line.turn >= 0 && ends(i))) {
                cells.push_back(i - first < line.count ? partOf(text, line, first, i) : line);
                first = i;
            }
    }
    return cells;
}

// The pieces of one row as lines, in the order of the file.
static std::vector<Line> joined(const kwpw_text *text, std::vector<ofd_text_line> row, const Reading &how)
{
    // Of their height. Who edits the objects of a package needs each of its own, unless they stand in each
    // other; who reads it, the letters of a word that were drawn in another font, behind the line.
    const float furthest = how.page ? 0.5f : how.room ? 0.3f : text->as_drawn ? -0.1f : 0.05f;
    const auto isWrittenBefore = [](const auto &a, const auto &b) { return a.first < b.first; };
    const auto goesOn = [&](const Line &line, const ofd_text_line &piece) {
        const fz_rect &a = line.box, &b = piece.box;
        const float height = std::min(a.y1 - a.y0, b.y1 - b.y0);
        const float step = firstOf(text, line.pieces[0])->baseline.y - firstOf(text, piece)->baseline.y;
        const bool isLevel = how.page // vowels may be raised
            ? std::min(a.y1, b.y1) - std::max(a.y0, b.y0) > 0.8f * height
            : std::fabs(step) < height / 20;
        return isLevel && b.x0 - a.x1 < furthest * height;
    };
    std::vector<Line> lines;
    std::stable_sort(row.begin(), row.end(),
        [](const ofd_text_line &a, const ofd_text_line &b) { return a.box.x0 < b.box.x0; });
    for (const ofd_text_line &piece : row) {
        const bool isNew = lines.empty() || !goesOn(lines.back(), piece);
        if (isNew)
            lines.push_back({ {}, piece.box, {}, 0 });
        lines.back().pieces.push_back(piece);
        lines.back().box = fz_union_rect(lines.back().box, piece.box);
    }
    for (Line &line : lines)
        std::sort(line.pieces.begin(), line.pieces.end(), isWrittenBefore);
    std::sort(lines.begin(), lines.end(),
        [&](const Line &a, const Line &b) { return isWrittenBefore(a.pieces[0], b.pieces[0]); });
    return lines;
}

// ---- letters ----

// Whose mark it is: that of the letter before it, or behind it in a line that is held as it is seen. One sign
// may show both.
static const ofd_seen_letter &letterOf(const ofd_seen_letter &mark, const ofd_seen_line &held)
{
    const auto next = std::lower_bound(held.begin(), held.end(), mark,
        [](const ofd_seen_letter &a, const ofd_seen_letter &b) { return a.held < b.held; });
    if (next == held.begin())
        return *next;
    const ofd_seen_letter &before = next[-1];
    const kwpw_char &letter = before.character;
    const bool shareSign = mark.character.box.x <= letter.box.x
        || mark.character.baseline.x == letter.baseline.x;
    const bool isNext = next != held.end() && next->kind == RIGHT
        && (before.kind != RIGHT || (next->middle > before.middle && !shareSign));
    return isNext ? *next : before;
}

// Leaves out blanks that something fills, and adds those that are only room.
static ofd_seen_line withBlanks(const ofd_seen_line &letters, const Reading &how)
{
    const bool turns = std::any_of(
        letters.begin(), letters.end(), [](const ofd_seen_letter &one) { return one.kind == RIGHT; });
    ofd_seen_line all;
    for (size_t i = 0; i < letters.size(); ++i) {
        const ofd_seen_letter &letter = letters[i];
        const int code = letter.character.code, before = all.empty() ? ' ' : all.back().character.code;
        const bool sameObject = !all.empty() && all.back().character.object_id == letter.character.object_id;
        if (code == ' '
            && ((!all.empty() && isOn(all.back().character, letter.character))
                || (i + 1 < letters.size() && isOn(letters[i + 1].character, letter.character))))
            continue;
        if (how.room && before != ' ' && code != ' ' && (turns || !sameObject)) {
            const ofd_box &latest = all.back().character.box, &box = letter.character.box;
            const bool joined = how.blanks && letter.kind == RIGHT && all.back().kind == RIGHT;
            const float end = latest.x + latest.w;
            // Of the height: joined letters overlap, and their words stand nearer.
            const float least = joined ? 0.5f : ofd_word_gap(before, code, -0.05f);
            if (box.x - end > least * box.h) {
                ofd_seen_letter blank = { letter.character, NEUTRAL, letter.held, (end + box.x) / 2, 0 };
                blank.character.code = ' ';
                blank.character.box = { end, box.y, box.x - end, box.h };
                all.push_back(blank);
            }
        }
        all.push_back(letter);
    }
    return all;
}

// Marks stand behind their letter, seen in the direction of reading.
static ofd_seen_line seen(const kwpw_text *text, const Line &line, const Reading &how)
{
    const auto isBefore = [](const ofd_seen_letter &a, const ofd_seen_letter &b) {
        return a.middle != b.middle ? a.middle < b.middle : a.order < b.order;
    };
    ofd_seen_line letters, marks;
    for (const ofd_text_line &piece : line.pieces)
        for (int i = piece.first; i < piece.first + piece.count; ++i) {
            const kwpw_char &one = text->chars[size_t(i)];
            const ofd_letter_kind kind = ofd_kind_of(one.code);
            (kind == MARK ? marks : letters).push_back({ one, kind, i, one.box.x + one.box.w / 2, 0 });
        }
    if (letters.empty())
        return marks;
    for (ofd_seen_letter &mark : marks) {
        const ofd_seen_letter &letter = letterOf(mark, letters);
        mark.order = std::abs(mark.held - letter.held) * (letter.kind == RIGHT ? -1 : 1);
        mark.middle = letter.middle;
        mark.kind = letter.kind;
    }
    std::stable_sort(letters.begin(), letters.end(), isBefore);
    letters = withBlanks(letters, how);
    letters.insert(letters.end(), marks.begin(), marks.end());
    std::stable_sort(letters.begin(), letters.end(), isBefore);
    return letters;
}

// Whether the words of a page have drawn blanks between them: then a font may leave some room within words.
static bool drawsBlanks(const std::vector<kwpw_char> &chars)
{
    const long longestWords = 20;
    long blanks = 0, letters = 0;
    for (size_t i = 1; i + 1 < chars.size(); ++i) {
        const auto isBeside = [&](const kwpw_char &letter) {
            return isRight(letter) && !isOn(letter, chars[i]);
        };
        letters += isRight(chars[i]);
        blanks += chars[i].code == ' ' && isBeside(chars[i - 1]) && isBeside(chars[i + 1]);
    }
    return blanks > letters / longestWords;
}

// ---- paragraphs ----

// Whether a number goes on below behind its hyphen, as in narrow cells: nobody reads such a line from the
// right.
static bool goesOnInNumber(const std::vector<Line> &lines, size_t number)
{
    const auto isNumber = [](const Line &line) {
        return line.letters.size() > 1 && line.letters[0].kind == NUMBER
            && std::all_of(line.letters.begin(), line.letters.end(),
                [](const ofd_seen_letter &one) { return one.kind == NUMBER || one.kind == SIGN; });
    };
    if (number + 1 >= lines.size() || !isNumber(lines[number]) || !isNumber(lines[number + 1]))
        return false;
    const fz_rect &box = lines[number].box, &next = lines[number + 1].box;
    return lines[number].letters.back().character.code == '-' && next.x0 < box.x1 && next.x1 > box.x0
        && std::fabs(next.y0 - box.y1) < box.y1 - box.y0;
}

// A line that doesn't tell its direction has that of its paragraph, whose lines begin at one edge. Near ones
// may be read from the right and stand at the left.
static int directionOf(const std::vector<Line> &lines, size_t number)
{
    if (goesOnInNumber(lines, number))
        return 1;
    const size_t furthest = 8; // there may be other columns between
    const fz_rect &box = lines[number].box;
    const float height = box.y1 - box.y0;
    int turned = 0; // letters, less those that are not
    for (const ofd_seen_letter &one : lines[number].letters)
        turned += (one.kind == RIGHT) - (one.kind == LEFT);
    const auto isBeside = [&](const Line &other) {
        const float apart = std::max(other.box.y0 - box.y1, box.y0 - other.box.y1);
        const bool left = std::fabs(other.box.x0 - box.x0) < height / 2,
                   right = std::fabs(other.box.x1 - box.x1) < height / 2;
        return other.direction && other.pieces[0].turn == lines[number].pieces[0].turn && apart > -height / 2
            && ((left && turned >= 0 && apart < height)
                || ((other.direction < 0 ? right : left) && apart < 1.5f * height));
    };
    for (size_t step = 1; step <= furthest && !lines[number].direction; ++step)
        for (const size_t other : { number - step, number + step })
            if (other < lines.size() && isBeside(lines[other]))
                return lines[other].direction;
    return lines[number].direction;
}

// Whether a line goes on with the paragraph of the one above, which had no room left, behind an Arabic word.
static bool goesOnBehindArabic(const std::vector<Line> &lines, size_t number)
{
    if (number == 0)
        return false;
    const Line &before = lines[number - 1];
    const fz_rect &box = lines[number].box, &above = before.box;
    const float height = box.y1 - box.y0, near = height / 4;
    const auto last = std::find_if(before.letters.rbegin(), before.letters.rend(),
        [](const ofd_seen_letter &one) { return isRight(one.character) || isLeft(one.character); });
    return last != before.letters.rend() && before.pieces[0].turn == lines[number].pieces[0].turn
        && ucdn_get_bidi_class(uint32_t(last->character.code)) == UCDN_BIDI_CLASS_AL
        && std::fabs(box.x1 - above.x1) < near && std::fabs(box.y0 - above.y1) < height
        && above.x0 < box.x0 + near;
}

// What was printed over other text is no part of its line, unless nobody sees it.
static bool isOneLine(const Line &line)
{
    const auto isSeen = [](const kwpw_char &letter) {
        return letter.code != ' '
            && ucdn_get_general_category(uint32_t(letter.code)) != UCDN_GENERAL_CATEGORY_CF;
    };
    return std::adjacent_find(line.letters.begin(), line.letters.end(),
               [&](const ofd_seen_letter &a, const ofd_seen_letter &b) {
                   const kwpw_char &one = a.character, &next = b.character;
                   return one.object_id != next.object_id && isSeen(one) && isSeen(next) && isOn(next, one);
               })
        == line.letters.end();
}

// Sees how a line may be read.
static void see(const kwpw_text *text, Line *line, const Reading &how)
{
    const auto has = [&](const auto &is) {
        return std::any_of(line->pieces.begin(), line->pieces.end(), [&](const ofd_text_line &piece) {
            return std::any_of(firstOf(text, piece), firstOf(text, piece) + piece.count, is);
        });
    };
    const bool turns = how.page && (has(isRight) || (how.page < 0 && !has(isLeft)));
    if ((turns && line->pieces[0].turn >= 0) || line->pieces.size() > 1)
        line->letters = seen(text, *line, how);
    line->direction = line->letters.empty() ? has(isLeft) : ofd_line_direction(line->letters);
}

// ---- turned lines ----

static void turn(fz_rect *box, int quarters) { *box = ofd_level_rect(*box, quarters); }

static void turn(kwpw_char *letter, int quarters)
{
    const fz_rect box = ofd_level_rect(ofd_box_rect(letter->box), quarters);
    letter->box = { box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 };
    letter->baseline = ofd_level_point(letter->baseline, quarters);
}

// They are read as level ones are, and stand as these meanwhile.
static void turnLines(kwpw_text *text, bool back)
{
    for (ofd_text_line &line : text->lines) {
        if (line.turn <= 0)
            continue;
        const int quarters = back ? 4 - line.turn : line.turn;
        turn(&line.box, quarters);
        for (int i = line.first; i < line.first + line.count; ++i)
            turn(&text->chars[size_t(i)], quarters);
    }
}

// All lines of the page, in the order of the file.
static std::vector<Line> linesOf(const kwpw_text *text, const Reading &how)
{
    const auto isBeside = [](const ofd_text_line &a, const ofd_text_line &b) {
        return a.turn >= 0 && a.turn == b.turn && !memcmp(&a.field, &b.field, sizeof a.field)
            && ofd_in_one_row(a.box, b.box);
    };
    const std::vector<ofd_text_line> pieces = partedCells(text, how);
    std::vector<Line> lines;
    for (auto begin = pieces.begin(), end = begin; begin != pieces.end(); begin = end) {
        for (++end; end != pieces.end() && isBeside(end[-1], *end);)
            ++end;
        for (Line &line : joined(text, { begin, end }, how)) {
            see(text, &line, how);
            if (line.pieces.size() == 1 || isOneLine(line)) {
                lines.push_back(line);
                continue;
            }
            for (const ofd_text_line &piece : line.pieces) {
                lines.push_back({ { piece }, piece.box, {}, 0 });
                see(text, &lines.back(), how);
            }
        }
    }
    return lines;
}

void ofd_join_lines(kwpw_text *text, bool room)
{
    const std::vector<kwpw_char> &chars = text->chars;
    turnLines(text, false);
    Reading how = readingOf(text);
    how.room = room;
    how.blanks = how.page && drawsBlanks(chars);
    const int page = how.page;
    std::vector<Line> lines = linesOf(text, how);
    std::vector<std::vector<int *>> turned;
    for (size_t i = 0; i < lines.size() && page; ++i) {
        ofd_seen_line &letters = lines[i].letters;
        lines[i].direction = directionOf(lines, i); // and it tells the next line
        const int direction = lines[i].direction;
        ofd_read_line(&letters, (direction ? direction : page) < 0, goesOnBehindArabic(lines, i));
        turned.emplace_back();
        for (ofd_seen_letter &one : letters)
            if (one.kind == RIGHT && !one.character.shaped)
                turned.back().push_back(&one.character.code);
    }
    ofd_turn_brackets(turned);
    for (Line &line : lines) {
        const int quarters = 4 - std::max(line.pieces[0].turn, 0);
        turn(&line.box, quarters);
        for (ofd_seen_letter &one : line.letters)
            turn(&one.character, quarters);
    }
    turnLines(text, true);
    text->lines.clear();
    for (size_t i = 0; i < lines.size(); ++i) {
        text->lines.push_back(lines[i].pieces[0]);
        text->lines.back().first = int(i);
        text->lines.back().box = lines[i].box;
        const kwpw_char *const end = firstOf(text, lines[i].pieces[0]) + lines[i].pieces[0].count;
        const int last = lines[i].letters.empty() ? end[-1].code : lines[i].letters.back().character.code;
        text->lines.back().label = last == ':' || last == 0xff1a;
    }
    ofd_order_lines(&text->lines, page);
    std::vector<kwpw_char> all;
    all.reserve(chars.size());
    for (ofd_text_line &whole : text->lines) {
        const Line &line = lines[size_t(whole.first)];
        const kwpw_char *const first = firstOf(text, line.pieces[0]);
        whole.first = int(all.size());
        if (line.letters.empty())
            all.insert(all.end(), first, first + whole.count);
        for (const ofd_seen_letter &one : line.letters)
            all.push_back(one.character);
        whole.count = int(all.size()) - whole.first;
        for (int i = 0; room && i < whole.count; ++i) // who edits the objects of a package needs them
            all[size_t(whole.first + i)].object_id = int(&whole - text->lines.data());
    }
    text->chars.swap(all);
}
