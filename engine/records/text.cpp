/*
 * Fills a page's text record letter by letter, puts it in reading order, writes it out and answers
 * where a point lies in it. A filler begins a line, adds characters to it and ends with
 * ofd_finish_text, which drops empty lines, joins columns and numbers the characters; pointing and
 * writing count on that having been done. Accents are joined to their letters while characters
 * come in, so the last few characters and the latest line may still change. Every line is a run of
 * `first` and `count` within `chars`, and what removes or inserts a character has to keep these in
 * step. Questions about places are mostly worked out in a levelled view of the line, so that
 * turned lines need no code of their own.
 */
#include "engine/records/text.h"

#include "engine/fitz/font_rules.h"
#include "engine/records/lines.h"
#include "engine/records/right_to_left.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mupdf/ucdn.h>

// Chinese has no blanks; programs leave some room beside other letters.
float ofd_word_gap(int letter, int next, float usual)
{
    // A usual gap of this size or more is not added to the least one. With 0.1 the limit becomes
    // 0.249, but with 0.3 it falls back to 0.149, so letters set that wide apart count as words of
    // their own.
    const float oneLetterWords = 0.24f; // are at least so far apart
    const auto isKorean = [](int code) { return code >= 0xac00 && code < 0xd7a4; }; // which has blanks
    const bool before = kw_is_full_width(letter) && !isKorean(letter),
               behind = kw_is_full_width(next) && !isKorean(next);
    // Between two full-width letters the limit grows with the line's own spacing, so a title that
    // is set wide does not fall apart into single letters.
    if (before && behind)
        return usual + 0.2f;
    return before || behind ? 0.5f : ofd_least_word_gap + (usual < oneLetterWords ? usual : 0);
}

float ofd_usual_gap(std::vector<float> &gaps)
{
    if (gaps.empty())
        return 0;
    // The lower median: of four gaps that with index 1, of two the smaller one. One wide gap
    // between words therefore does not count as usual.
    const auto middle = gaps.begin() + long((gaps.size() - 1) / 2); // of two, that within a word
    std::nth_element(gaps.begin(), middle, gaps.end());
    // Letters that overlap have negative gaps; a negative median would lower the limit that is
    // built on it.
    return std::max(*middle, 0.f);
}

bool ofd_tells_gap(int letter, int next) { return letter != '.' || next != '.'; }

// ---- filling a record ----

void ofd_begin_text_line(kwpw_text *text, bool level, fz_point direction, fz_rect field)
{
    const float x = std::fabs(direction.x), y = std::fabs(direction.y);
    // A direction counts as upright or level if its other part is less than a thousandth of it: {
    // 0, 1 } gives 1, { -1, 0 } gives 2, { 0, -1 } gives 3, and { 1, 1 } gives -1 for slanted.
    const int turn = x < y / 1000 ? (direction.y > 0 ? 1 : 3) : y < x / 1000 ? (direction.x < 0 ? 2 : 0) : -1;
    // The line starts where the characters end now, with none of its own. If nothing is added it
    // stays empty until ofd_finish_text drops it.
    text->lines.push_back(
        { int(text->chars.size()), 0, fz_empty_rect, direction, level, level ? 0 : turn, field, false });
}

// Needs a line that was begun before, for it widens the latest one.
static inline void addChar(kwpw_text *text, int code, int object_id, fz_rect box, fz_point baseline)
{
    // Letters beyond the limit are dropped without a word; what was added before stays.
    if (text->chars.size() >= ofd_most_letters)
        return;
    // Good for now only: joining accents and ordering lines move characters, and ofd_finish_text
    // numbers them anew.
    const int index = int(text->chars.size());
    text->chars.push_back({ text, index, code, object_id,
        { box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 }, baseline, text->shaped });
    ofd_text_line &line = text->lines.back();
    const fz_rect &all = line.box;
    // The count is tested before it grows, so the first letter's box replaces the empty one, and
    // later boxes widen it.
    line.box = line.count++ ? fz_rect{ std::min(all.x0, box.x0), std::min(all.y0, box.y0),
        std::max(all.x1, box.x1), std::max(all.y1, box.y1) }
                            : box;
}

bool ofd_is_covered(const std::vector<fz_rect> &masks, fz_point point)
{
    return std::any_of(masks.begin(), masks.end(),
        [point](const fz_rect &mask) { return fz_is_point_inside_rect(point, mask); });
}

// Part 0 is the rightmost piece. A level sign from x 10 to 16 with three parts gives part 0 the
// room from 14 to 16, and part 2 that from 10 to 12.
fz_rect ofd_part_of_sign(const kwpw_text *text, fz_rect sign, int part, int parts)
{
    const int turn = std::max(text->lines.back().turn, 0);
    const fz_rect level = ofd_level_rect(sign, turn);
    const float width = (level.x1 - level.x0) / float(parts);
    // Turned on by the rest of the four quarters, the piece is back in the page's own view: after
    // 1 come 3.
    return ofd_level_rect(
        { level.x1 - width * float(part + 1), level.y0, level.x1 - width * float(part), level.y1 }, 4 - turn);
}

// ---- accents ----

// The mark that an accent is above a letter, or 0.
static int markOf(int code)
{
    static const struct {
        int accent, mark;
    } accents[] = { { '^', 0x302 }, { '`', 0x300 }, { '~', 0x303 }, { 0xa8, 0x308 }, { 0xaf, 0x304 },
        { 0xb4, 0x301 }, { 0xb8, 0x327 }, { 0x2c6, 0x302 }, { 0x2c7, 0x30c }, { 0x2c9, 0x304 },
        { 0x2ca, 0x301 }, { 0x2cb, 0x300 }, { 0x2d8, 0x306 }, { 0x2d9, 0x307 }, { 0x2da, 0x30a },
        { 0x2db, 0x328 }, { 0x2dc, 0x303 }, { 0x2dd, 0x30b } };
    const int firstMark = 0x300, behindMarks = 0x370;
    // Most text leaves here, before the table is searched. A combining mark from 0x300 to 0x36f
    // stands for itself.
    if (code < '^' || (code >= 'a' && code <= 'z') || code >= behindMarks)
        return 0;
    if (code >= firstMark)
        return code;
    for (const auto &one : accents)
        if (one.accent == code)
            return one.mark;
    return 0;
}

bool ofd_is_accent(int code) { return markOf(code) != 0; }

static bool bearsAccents(int code)
{
    // The range from LL to LU takes in modifier letters too, and some accents are such, like
    // 0x2c6; hence the test with markOf.
    const int category = ucdn_get_general_category(uint32_t(code));
    return ((category >= UCDN_GENERAL_CATEGORY_LL && category <= UCDN_GENERAL_CATEGORY_LU)
               || category == UCDN_GENERAL_CATEGORY_ND)
        && !markOf(code);
}

// Whether the accent was drawn over the letter, and not beside it. A mark without room stands at the letter's
// end.
static bool isOver(const ofd_text_line &line, const kwpw_char &accent, const kwpw_char &letter)
{
    // Measured along the line. For a level letter from x 10 to 12 that is 4 high, reach is 0.2: a
    // mark without width at 12.1 still belongs to it, while an accent 1 wide with its middle at
    // 12.1 does not.
    const fz_rect a = ofd_box_rect(accent.box), b = ofd_box_rect(letter.box);
    const bool down = std::fabs(line.direction.y) > std::fabs(line.direction.x);
    const float middle = down ? (a.y0 + a.y1) / 2 : (a.x0 + a.x1) / 2, from = down ? b.y0 : b.x0,
                to = down ? b.y1 : b.x1, reach = (down ? b.x1 - b.x0 : b.y1 - b.y0) / 20;
    const bool hasRoom = down ? a.y1 - a.y0 > reach : a.x1 - a.x0 > reach;
    return middle > from - (hasRoom ? 0 : reach) && middle < to + (hasRoom ? 0 : reach);
}

// Both are one letter, or the mark follows it where Unicode has none for both.
static void addAccent(kwpw_text *text, int mark)
{
    kwpw_char &letter = text->chars.back();
    const int dotlessI = 0x131, dotlessJ = 0x237;
    uint32_t joined = 0;
    // Unicode joins accents to the dotted letters: 'i' and 0x301 make 0xed, but 0x131 and 0x301
    // make nothing.
    letter.code = letter.code == dotlessI ? 'i' : letter.code == dotlessJ ? 'j' : letter.code;
    if (ucdn_compose(&joined, uint32_t(letter.code), uint32_t(mark))) {
        letter.code = int(joined);
        return;
    }
    // The mark gets the letter's box, baseline and object, so both are found at one place.
    // `letter` must not be used after this, as the vector may have moved.
    text->chars.push_back(kwpw_char(letter));
    text->chars.back().code = mark;
    ++text->lines.back().count;
}

// Of the latest character and what stands before it. TeX draws accents first, then the letter below them,
// other programs the letter first.
static void joinAccents(kwpw_text *text)
{
    std::vector<kwpw_char> &chars = text->chars;
    ofd_text_line &line = text->lines.back();
    // A copy, because the character is taken off the end below and may be put back behind others.
    const kwpw_char latest = chars.back();
    const int mark = markOf(latest.code);
    // The characters and the line's count have to shrink together, or the next line would claim
    // the wrong ones.
    const auto drop = [&] {
        chars.pop_back();
        --line.count;
    };
    if (mark) {
        // The caller has seen to it that the line held a character before this one, so the one
        // before the last belongs to the same line.
        const kwpw_char &letter = chars[chars.size() - 2];
        if (!bearsAccents(letter.code) || !isOver(line, latest, letter))
            return;
        drop();
        return addAccent(text, mark);
    }
    // The latest is no accent, so the one before it is; otherwise the caller would not have come
    // here.
    if (!bearsAccents(latest.code) || !isOver(line, chars[chars.size() - 2], latest))
        return;
    int marks[4], count = 0;
    // The first drop takes the letter itself off, the later ones an accent each. The count of the
    // line stops the search from reaching into the line before, and at most four marks are taken.
    for (drop();
         count < 4 && line.count > 0 && markOf(chars.back().code) && isOver(line, chars.back(), latest);
         drop())
        marks[count++] = markOf(chars.back().code);
    chars.push_back(latest);
    ++line.count;
    // The accent nearest to the letter comes first. An acute, a circumflex and then 'e' become
    // 0xea first and 0x1ebf after that.
    for (int i = 0; i < count; ++i)
        addAccent(text, marks[i]);
}

// An accent that was drawn higher than its line is an object of its own, as packages have it.
static void joinRaisedAccent(kwpw_text *text)
{
    std::vector<kwpw_char> &chars = text->chars;
    ofd_text_line &line = text->lines.back(), &before = text->lines[text->lines.size() - 2];
    const kwpw_char &letter = chars.back(), &accent = chars[chars.size() - 2];
    const int mark = markOf(accent.code);
    const float away = std::hypot(
        letter.baseline.x - accent.baseline.x, letter.baseline.y - accent.baseline.y);
    // The line before must consist of the accent alone, and the baselines may be apart by no more
    // than half the letter's longer side. Anything else is left as two lines.
    if (before.count != 1 || !mark || !bearsAccents(letter.code) || !isOver(line, accent, letter)
        || away > std::max(letter.box.w, letter.box.h) / 2)
        return;
    // The emptied line stays in the list until ofd_finish_text removes it. The letter moves down
    // by one place, and so does the beginning of its line.
    before.count = 0;
    chars.erase(chars.end() - 2);
    --line.first;
    addAccent(text, mark);
}

// Hebrew and Arabic letters may be held as they look, joined to their neighbours. Nobody types them so.
static void addJoinedLetters(kwpw_text *text, int code, int object_id, fz_rect box, fz_point baseline)
{
    // Holds the longest compatibility decomposition, 18 codes. It begins with the letter itself,
    // so one that cannot be taken apart is added as it is. 0xfefb becomes 0x644 in the right half
    // of the box and 0x627 in the left.
    uint32_t letters[18] = { uint32_t(code) };
    const int count = std::max(ucdn_compat_decompose(uint32_t(code), letters), 1);
    for (int i = 0; i < count; ++i)
        addChar(text, int(letters[i]), object_id, ofd_part_of_sign(text, box, i, count), baseline);
}

void ofd_add_text_char(kwpw_text *text, int code, int object_id, fz_rect box, fz_point baseline)
{
    const int firstRadical = 0x2e80;
    if (code == kw_no_letter)
        return;
    if ((code >= 0xfb1d && code < 0xfe00) || (code >= 0xfe70 && code < 0xff00))
        return addJoinedLetters(text, code, object_id, box, baseline);
    if (code == '\t')
        code = ' ';
    if (code >= firstRadical)
        code = kw_upright_letter(kw_radical_letter(code));
    // Read before the new character is added, and 0 at the beginning of a line, so that accents
    // are not joined to a letter of another line by way of joinAccents.
    const int before = text->lines.back().count ? text->chars.back().code : 0;
    addChar(text, code, object_id, box, baseline);
    if (before && (markOf(code) || markOf(before)) && !text->as_drawn)
        joinAccents(text);
    else if (text->lines.back().count == 1 && text->lines.size() > 1 && text->chars.size() > 1
        && !text->as_drawn)
        joinRaisedAccent(text);
}

static fz_rect boxOf(const kwpw_char &character) { return ofd_box_rect(character.box); }

// In which it is read.
static fz_point directionOf(const kwpw_text *text, const ofd_text_line &line)
{
    const fz_point from = text->chars[size_t(line.first)].baseline;
    const fz_point to = text->chars[size_t(line.first + line.count - 1)].baseline;
    // Between baselines at { 10, 50 } and { 40, 52 } the longer part wins and gives { 1, 0 }.
    // Where both ends share one baseline, the direction given by the filler has to do.
    const bool tells = from.x != to.x || from.y != to.y; // more than a single letter
    const float x = tells ? to.x - from.x : line.direction.x, y = tells ? to.y - from.y : line.direction.y;
    if (std::fabs(y) > std::fabs(x))
        return { 0, y < 0 ? -1.0f : 1.0f };
    return { x < 0 ? -1.0f : 1.0f, 0 };
}

// ---- vertical lines ----

// What a program places by itself in one: upright letters, or turned words between these.
static bool isPartOfColumn(const kwpw_text *text, const ofd_text_line &line)
{
    // Needs at least one character in the line, so empty lines must be gone by now.
    if (line.count > 1)
        return directionOf(text, line).y > 0;
    return !line.level || kw_is_full_width(text->chars[size_t(line.first)].code);
}

bool ofd_goes_on_below(fz_rect column, fz_rect next, bool upright)
{
    // In widths of the next box. A column from x 20 to 24 that ends at y 50 goes on in a box from
    // x 20.2 to 24.2 that begins at 50.4: the gap is 0.1, and the middles are 0.2 apart where
    // upright letters may have 0.6.
    const float size = next.x1 - next.x0, gap = (next.y0 - column.y1) / size;
    const float aside = (upright ? 0.15f : 0.3f) * size; // turned words stand as high as their font has them
    return std::fabs(column.x0 + column.x1 - next.x0 - next.x1) / 2 < aside
        && std::fabs(column.x1 - column.x0 - size) < 0.3f * size && gap > -0.55f
        && gap < (upright ? 0.2f : 0.4f);
}

// An upright digit, set solid: rows of a table stand further apart.
static bool standsInColumn(const ofd_text_line &column, const ofd_text_line &letter)
{
    const fz_rect &a = column.box, &b = letter.box;
    const float size = b.y1 - b.y0, gap = b.y0 - a.y1;
    // Any single level character will do, whatever its code. It has to lie within the column's
    // width and touch its end, both to a tenth of its own height.
    return letter.level && letter.count == 1 && fz_is_empty_rect(letter.field) && b.x0 > a.x0 - size / 10
        && b.x1 < a.x1 + size / 10 && std::fabs(gap) < size / 10;
}

// Those of a package keep their objects: who edits them needs these.
static void joinColumns(kwpw_text *text, bool as_one_object)
{
    // Lines still lie in `chars` in the order of filling, without holes, so a column grows by
    // adding up counts. This has to happen before ofd_join_lines may change the order.
    std::vector<ofd_text_line> lines;
    bool upright = false, partOfColumn = false; // of the latest line
    for (const ofd_text_line &line : text->lines) {
        // partOfColumn is false until a line has been kept, which is why lines.back() may be asked
        // for here.
        const bool digit = partOfColumn && standsInColumn(lines.back(), line);
        const bool part = digit || isPartOfColumn(text, line);
        if (digit
            || (part && partOfColumn && fz_is_empty_rect(lines.back().field) && fz_is_empty_rect(line.field)
                && ofd_goes_on_below(lines.back().box, line.box, upright && line.level))) {
            ofd_text_line &column = lines.back();
            column.count += line.count;
            column.box = fz_union_rect(column.box, line.box);
            column.level = false;
            for (int i = line.first; as_one_object && i < line.first + line.count; ++i)
                text->chars[size_t(i)].object_id = text->chars[size_t(column.first)].object_id;
        } else {
            lines.push_back(line);
        }
        // Of the line as it was placed, not of the column it went into, whose `level` is false by
        // now.
        upright = line.level;
        partOfColumn = part;
    }
    text->lines.swap(lines);
}

// Whether upright letters stand below each other in it.
static bool isColumn(const kwpw_text *text, const ofd_text_line &line)
{
    // A single letter is no column, as it does not begin below its own middle.
    const fz_rect first = boxOf(text->chars[size_t(line.first)]),
                  last = boxOf(text->chars[size_t(line.first + line.count - 1)]);
    return line.turn <= 0 && last.y0 > (first.y0 + first.y1) / 2 && last.x0 < (first.x0 + first.x1) / 2
        && last.x1 > (first.x0 + first.x1) / 2;
}

void ofd_finish_text(kwpw_text *text, bool room)
{
    auto &lines = text->lines;
    // First of all, for the steps below look at the first and last character of every line.
    lines.erase(
        std::remove_if(lines.begin(), lines.end(), [](const ofd_text_line &line) { return line.count == 0; }),
        lines.end());
    joinColumns(text, room);
    for (ofd_text_line &line : lines)
        line.turn = isColumn(text, line) ? -1 : line.turn; // it is read downwards, whatever its script
    ofd_join_lines(text, room);
    // Asked again after joining, since that may change which characters stand first and last. A
    // column that was marked -1 for ofd_join_lines now gets its real turn, 1.
    for (ofd_text_line &line : lines) {
        line.direction = directionOf(text, line);
        line.turn = isColumn(text, line) ? 1 : line.turn;
    }
    // ofd_text_turn finds a character's line by this number.
    for (size_t i = 0; i < text->chars.size(); ++i)
        text->chars[i].index = int(i);
}

// Columns of vertical text go on below turned words, and stand beside each other as lines do below. A field
// stands apart from its label, however near.
const char *ofd_line_gap(const kwpw_text *text, const ofd_text_line &line, const ofd_text_line &next)
{
    const fz_rect &a = line.box, &b = next.box;
    // The character before the next line is the last one of this line, as long as both follow each
    // other in the record.
    const int last = text->chars[size_t(next.first - 1)].code, first = text->chars[size_t(next.first)].code;
    const float width = std::min(a.x1 - a.x0, b.x1 - b.x0), height = std::min(a.y1 - a.y0, b.y1 - b.y0);
    if (line.direction.x && next.direction.x) {
        const float usual = line.count == 1 || next.count == 1 ? 0.8f : 0; // of a title
        const bool touches = fz_is_empty_rect(line.field) && fz_is_empty_rect(next.field)
            && (last == ' ' || std::fabs(b.x0 - a.x1) < ofd_word_gap(last, first, usual) * height);
        return !ofd_in_one_row(a, b) ? "\n" : touches ? "" : " ";
    }
    // They overlap by more than half of the narrower one.
    const bool below = std::min(a.x1, b.x1) - std::max(a.x0, b.x0) > width / 2;
    // One is level and the other upright, or they run against each other. They go on without a
    // break if the next begins less than a width from the end of this one.
    if (line.direction.y * next.direction.y <= 0)
        return below && std::fabs(b.y0 - a.y1) < width ? "" : "\n";
    // Works upwards and downwards alike; below zero they overlap. Between Chinese letters in
    // columns 4 wide, a gap of 3 gives nothing and one of 4 a blank, while an overlap of more than
    // 0.8 means columns beside each other.
    const float gap = std::max(a.y0, b.y0) - std::min(a.y1, b.y1), usual = 0.6f;
    const bool touches = last == ' ' || gap < ofd_word_gap(last, first, usual) * width;
    return !below || gap < -width / 5 ? "\n" : touches ? "" : " ";
}

void ofd_write_text(fz_context *ctx, fz_output *out, const kwpw_text *text)
{
    for (size_t i = 0; i < text->lines.size(); ++i) {
        const ofd_text_line &line = text->lines[i];
        if (i)
            fz_write_string(ctx, out, ofd_line_gap(text, text->lines[i - 1], line));
        for (int at = line.first, end = at + line.count; at < end; ++at) {
            const int stretch = 0x640, code = text->chars[size_t(at)].code;
            // A stretch at the end of a line, or before anything not read from the right, is kept.
            const bool fills = code == stretch && at + 1 < end
                && ofd_reading_direction(text->chars[size_t(at) + 1].code) < 0;
            if (!fills) // a line up to the margin
                fz_write_rune(ctx, out, code);
        }
    }
    if (!text->lines.empty())
        fz_write_byte(ctx, out, '\n');
}

void ofd_page_drop_text(kwpw_text *text)
{
    // Counting down and comparing are one atomic step, so just one of several holders finds 0 and
    // deletes.
    if (text && --text->holders == 0)
        delete text;
}

// ---- pointing ----

static const float reach = 1.059f;

static bool holds(fz_rect box, fz_point point, float margin)
{
    return point.x >= box.x0 - margin && point.x <= box.x1 + margin && point.y >= box.y0 - margin
        && point.y <= box.y1 + margin;
}

int ofd_text_turn(const kwpw_char *character)
{
    const std::vector<ofd_text_line> &lines = character->text->lines;
    // The first line that begins behind the character; the one before it holds the character.
    // Needs lines sorted by `first` and numbers given by ofd_finish_text.
    const auto next = std::upper_bound(lines.begin(), lines.end(), character->index,
        [](int index, const ofd_text_line &line) { return index < line.first; });
    const ofd_text_line &line = *std::prev(next);
    if (line.turn >= 0)
        return line.turn;
    // A slanted line has no quarter of its own, so its main direction of reading stands in.
    return line.direction.y ? (line.direction.y > 0 ? 1 : 3) : line.direction.x < 0 ? 2 : 0;
}

// The result points into the record's own vector and lasts no longer than that stays unchanged.
// Null if nothing is near.
const kwpw_char *ofd_text_char_at(const kwpw_text *text, fz_point point)
{
    // A neighbour's margin never wins over the character that is really there.
    for (const float margin : { 0.0f, reach })
        for (const ofd_text_line &line : text->lines)
            for (int i = line.first; holds(line.box, point, margin) && i < line.first + line.count; ++i)
                if (holds(boxOf(text->chars[size_t(i)]), point, margin))
                    return &text->chars[size_t(i)];
    return nullptr;
}

bool ofd_is_point_on_text(const kwpw_text *text, fz_point point)
{
    return std::any_of(text->lines.begin(), text->lines.end(),
        [point](const ofd_text_line &line) { return holds(line.box, point, reach); });
}

// Beside a line belongs to that line, however near the line above is.
static float distanceTo(const ofd_text_line &line, fz_point point)
{
    const float x = std::max({ line.box.x0 - point.x, point.x - line.box.x1, 0.0f });
    const float y = std::max({ line.box.y0 - point.y, point.y - line.box.y1, 0.0f });
    // Away from the line counts twenty times. A point 30 mm behind the end of one level line is 30
    // away from it, but 40 from a line that ends 2 mm above the point.
    return line.direction.x ? y * 20 + x : x * 20 + y;
}

// A vowel that stands above or below its letter goes with it.
static int behindMarks(const kwpw_text *text, int position)
{
    const auto isMark = [](const kwpw_char &one) {
        return ucdn_get_general_category(uint32_t(one.code)) == UCDN_GENERAL_CATEGORY_MN;
    };
    const auto from = text->chars.begin() + position;
    // Moves a place between a letter and its marks behind the last of them; any other place stays
    // as it is.
    return int(std::find_if_not(from, text->chars.end(), isMark) - text->chars.begin());
}

// A place on the page, or a box, as the line is seen that stands level.
static fz_rect levelOf(const ofd_text_line &line, fz_rect box)
{
    return ofd_level_rect(box, std::max(line.turn, 0));
}
static fz_point levelOf(const ofd_text_line &line, fz_point point)
{
    return ofd_level_point(point, std::max(line.turn, 0));
}

int ofd_text_position(const kwpw_text *text, fz_point point)
{
    if (text->lines.empty())
        return 0;
    const ofd_text_line *nearest = &text->lines[0];
    for (const ofd_text_line &line : text->lines)
        if (distanceTo(line, point) < distanceTo(*nearest, point))
            nearest = &line;
    // Before and behind all lines that stand as it does.
    const fz_point at = levelOf(*nearest, point);
    fz_rect all = levelOf(*nearest, nearest->box);
    const ofd_text_line *first = nearest, *last = nearest;
    for (const ofd_text_line &line : text->lines)
        if (line.turn == nearest->turn) {
            all = fz_union_rect(all, levelOf(line, line.box));
            // Pointers into one vector compare as the lines' order does.
            first = std::min(first, &line);
            last = std::max(last, &line);
        }
    if (at.y < all.y0 - reach)
        return first->first;
    if (at.y > all.y1 + reach)
        return last->first + last->count;
    const auto boxAt = [&](int i) { return levelOf(*nearest, boxOf(text->chars[size_t(i)])); };
    const bool fromRight = levelOf(*nearest, nearest->direction).x < 0;
    const auto along = [&](int i) { // from the point to the middle of the character, in the line's direction
        const fz_rect box = boxAt(i);
        // Positive while the character is still ahead of the point, negative once it has been
        // passed, whichever way the line is read.
        return ((box.x0 + box.x1) / 2 - at.x) * (fromRight ? -1.f : 1.f);
    };
    const int begin = nearest->first, end = begin + nearest->count;
    int closest = begin;
    bool before = true, behind = true; // the whole line, not just the middle of its outermost letter
    for (int i = begin; i < end; ++i) {
        const float distance = std::fabs(along(i)), least = std::fabs(along(closest));
        // Of characters with the same middle, such as a letter and its mark, the later one is
        // taken once the point has reached them.
        if (distance < least || (distance == least && along(i) <= 0))
            closest = i;
        const fz_rect box = boxAt(i);
        const float half = (box.x1 - box.x0) / 2;
        before = before && along(i) - half > 0;
        behind = behind && along(i) + half <= 0;
    }
    if (before || behind)
        return before ? begin : end;
    // Words within the line may be read the other way.
    const int direction = ofd_reading_direction(text->chars[size_t(closest)].code);
    // Signs without a direction of their own go with the line.
    const bool turned = nearest->turn >= 0 && (fromRight ? -direction : direction) < 0;
    // In a line read from the left, a point at 48 beside a Hebrew letter with its middle at 50
    // lies behind that letter, since its left side is where reading leaves it.
    return behindMarks(text, closest + (turned ? along(closest) > 0 : along(closest) <= 0));
}

std::pair<int, int> ofd_text_between(const kwpw_text *text, fz_point from, fz_point to)
{
    // The user may drag either way; the smaller position comes first.
    const std::pair<int, int> range = std::minmax<int>(
        { ofd_text_position(text, from), ofd_text_position(text, to) });
    const auto isPassed = [&](const ofd_text_line &line) {
        const fz_rect box = levelOf(line, line.box);
        const auto isBeside = [&](fz_point point) {
            const float y = levelOf(line, point).y;
            return y > box.y0 - reach && y < box.y1 + reach;
        };
        // Both points must lie beside this one line, and the positions within it. Slanted lines
        // and selections over several lines keep the plain range.
        return line.turn >= 0 && range.first >= line.first && range.second <= line.first + line.count
            && isBeside(from) && isBeside(to);
    };
    const auto line = std::find_if(text->lines.begin(), text->lines.end(), isPassed);
    if (line == text->lines.end())
        return range;
    // All that stands between: what is read from the left and from the right may do so by turns.
    const std::pair<float, float> ends = std::minmax<float>({ levelOf(*line, from).x, levelOf(*line, to).x });
    // Begins turned inside out, so that the first character passed sets both ends.
    int first = line->first + line->count, end = line->first;
    for (int i = line->first; i < line->first + line->count; ++i) {
        const fz_rect box = levelOf(*line, boxOf(text->chars[size_t(i)]));
        const float middle = (box.x0 + box.x1) / 2;
        if (middle > ends.first && middle <= ends.second) {
            // The range reaches from the first to the last character passed, including those
            // between them in reading order that lie outside the two points.
            first = std::min(first, i);
            end = i + 1;
        }
    }
    // If nothing was passed, `first` is still the line's end and `end` its beginning; the smaller
    // one then gives an empty range. Marks at the front belong to a letter outside and are left
    // out, those behind the last letter are taken along.
    first = behindMarks(text, std::min(first, end));
    return { first, std::max(first, behindMarks(text, end)) };
}
