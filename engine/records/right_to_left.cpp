#include "engine/records/right_to_left.h"

#include "engine/fitz/font_rules.h"

#include <algorithm>
#include <mupdf/ucdn.h>
#include <string>

ofd_letter_kind ofd_kind_of(int code)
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
    const ofd_letter_kind kind = ofd_kind_of(code);
    return kind == RIGHT ? -1 : kind == LEFT || kind == NUMBER;
}

// Both ends tell, unless they are Latin words, which stand anywhere; else a stop, with which no line begins.
int ofd_line_direction(const ofd_seen_line &line)
{
    const auto isLetter = [](const ofd_seen_letter &one) { return one.kind == LEFT || one.kind == RIGHT; };
    const auto isSeen = [](const ofd_seen_letter &one) { return !kw_is_unseen(one.character.code); };
    const auto isStop = [](const ofd_seen_letter &one) {
        return std::u32string(U"。，、；：！？.,;:!?،؛؟").find(char32_t(one.character.code))
            != std::u32string::npos;
    };
    const auto first = std::find_if(line.begin(), line.end(), isLetter);
    if (first == line.end())
        return 0;
    const auto last = std::find_if(line.rbegin(), line.rend(), isLetter);
    const int leftMark = 0x200e, rightMark = 0x200f; // that were written to say so
    if (last->character.code == leftMark || first->character.code == rightMark)
        return last->character.code == leftMark ? 1 : -1;
    const auto count = [&](ofd_letter_kind kind) {
        return std::count_if(
            line.begin(), line.end(), [kind](const ofd_seen_letter &one) { return one.kind == kind; });
    };
    const bool areLatin = first->kind == LEFT && !kw_is_full_width(first->character.code)
        && !kw_is_full_width(last->character.code);
    const auto left = std::find_if(line.begin(), line.end(), isSeen);
    if (left == line.end()) // marks alone
        return 0;
    const auto right = std::find_if(line.rbegin(), line.rend(), isSeen);
    const int stops = int(isStop(*right)) - int(isStop(*left));
    const bool isLabel = left == first && last - right == 1 && stops > 0; // and its colon
    if (first->kind == last->kind && !(areLatin && count(RIGHT) > count(LEFT)))
        return first->kind == LEFT || isLabel ? 1 : -1;
    return stops;
}

// Whether the file goes from the right, too, where numbers or words from the left stand between the others.
static bool isHeldAsRead(const ofd_seen_line &line)
{
    int steps = 0;
    const ofd_seen_letter *latest = nullptr;
    for (const ofd_seen_letter &one : line) {
        if (one.order || (one.kind != LEFT && one.kind != NUMBER && one.kind != RIGHT))
            continue;
        if (latest && (one.kind == RIGHT) != (latest->kind == RIGHT))
            steps += one.held < latest->held ? 1 : -1;
        latest = &one;
    }
    return steps ? steps > 0 : !line.empty() && line.back().held < line.front().held; // numbers alone
}

// "1,000" and "45%" are numbers as a whole. What was typed as "9-5" may be seen as "5-9": then a file that
// holds the line as it is read has the 9 first. Of any other, the rules by which such text is placed (UAX #9)
// tell: behind Arabic letters, only what may part thousands or hours joins numbers.
static void joinNumbers(ofd_seen_line *line, bool behindArabic)
{
    const bool heldAsRead = isHeldAsRead(*line);
    if (!heldAsRead)
        for (size_t i = 0; i < line->size(); ++i)
            (*line)[i].held = int(i);
    for (size_t i = line->size(); i-- > 0;) {
        ofd_seen_letter &one = (*line)[i];
        const int type = ucdn_get_bidi_class(uint32_t(one.character.code));
        if (one.kind == LEFT || one.kind == RIGHT || type == UCDN_BIDI_CLASS_AN)
            behindArabic = type == UCDN_BIDI_CLASS_AL || type == UCDN_BIDI_CLASS_AN;
        if (one.kind != SIGN)
            continue;
        const auto numberAt = [line](size_t at) {
            return at < line->size() && line->at(at).kind == NUMBER ? &line->at(at) : nullptr;
        };
        const ofd_seen_letter *const before = numberAt(i - 1), *const behind = numberAt(i + 1);
        bool joins = before && behind && before->held < behind->held;
        if (type == UCDN_BIDI_CLASS_ET)
            joins = (before && before->held < one.held) || (behind && one.held < behind->held);
        one.kind = joins && (heldAsRead || !behindArabic || type == UCDN_BIDI_CLASS_CS) ? NUMBER : NEUTRAL;
    }
}

// Of each letter, how far behind it the next one stands that the file holds behind it, too, with no letter
// from the right between them; 0: there is none.
static std::vector<size_t> nextHeldBehind(ofd_seen_line::const_iterator begin, size_t count)
{
    std::vector<size_t> distances(count), later; // those that may be it, the nearest last
    for (size_t i = count; i-- > 0;) {
        const ofd_seen_letter &one = begin[ptrdiff_t(i)];
        const auto found = std::partition_point(later.begin(), later.end(),
            [&](size_t other) { return begin[ptrdiff_t(other)].held >= one.held; });
        distances[i] = found == later.begin() ? 0 : found[-1] - i;
        if (one.kind == RIGHT)
            later.clear();
        else if (one.kind != NEUTRAL) {
            later.erase(found, later.end());
            later.push_back(i);
        }
    }
    return distances;
}

// What is read from right to left, but for the words and numbers within that are not.
static void turn(ofd_seen_line::iterator begin, ofd_seen_line::iterator end)
{
    const std::vector<size_t> distances = nextHeldBehind(begin, size_t(end - begin));
    for (auto from = begin; from != end;) {
        auto to = std::find_if(from, end, [](const ofd_seen_letter &one) { return one.kind != NUMBER; });
        if (to != end && to->kind == LEFT)
            for (size_t distance = 0; to != end && to->kind != RIGHT; to += ptrdiff_t(distance) + 1) {
                distance = to->kind == NEUTRAL ? distances[size_t(to - begin)] : 0;
                if (to->kind == NEUTRAL && !distance)
                    break;
            }
        std::reverse(from, to);
        std::for_each(from, to, [](ofd_seen_letter &one) { one.kind = LEFT; });
        from = to == from ? from + 1 : to;
    }
    std::reverse(begin, end);
    std::for_each(begin, end, [](ofd_seen_letter &one) { one.kind = one.kind == LEFT ? LEFT : RIGHT; });
}

void ofd_read_line(ofd_seen_line *line, bool fromRight, bool behindArabic)
{
    joinNumbers(line, behindArabic);
    const auto is = [](ofd_letter_kind kind) {
        return [kind](const ofd_seen_letter &one) { return one.kind == kind; };
    };
    if (fromRight)
        return turn(line->begin(), line->end());
    for (auto from = line->begin(), end = line->end(); from != end;) {
        from = std::find_if(from, end, is(RIGHT));
        auto to = std::find_if(from, end, is(LEFT));
        while (to != from && to[-1].kind != RIGHT)
            --to;
        turn(from, to);
        from = to;
    }
}

void ofd_turn_brackets(const std::vector<std::vector<int *>> &lines)
{
    const auto turned = [](int code) { return int(ucdn_mirror(uint32_t(code))); };
    const auto opens = [](int code) {
        const int quotationMark = 0xab;
        return code == quotationMark
            || ucdn_paired_bracket_type(uint32_t(code)) == UCDN_BIDI_PAIRED_BRACKET_TYPE_OPEN;
    };
    int pairs = 0; // less those that there would be if each bracket were turned
    for (const std::vector<int *> &line : lines)
        for (const bool turn : { false, true }) {
            std::vector<int> closing; // what would close the open ones
            for (const int *const sign : line) {
                const int code = turn ? turned(*sign) : *sign;
                if (opens(code)) {
                    closing.push_back(turned(code));
                } else if (!closing.empty() && closing.back() == code) {
                    closing.pop_back();
                    pairs += turn ? -1 : 1;
                }
            }
        }
    for (const std::vector<int *> &line : lines)
        for (int *const sign : line)
            *sign = pairs < 0 ? turned(*sign) : *sign;
}
