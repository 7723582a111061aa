#include "engine/records/reading_order.h"

#include "engine/records/lines.h"

#include <algorithm>
#include <cstring>

typedef std::vector<ofd_text_line>::iterator Place;

static const long mostLines = 5000; // among which others are put: no form has more

// Where such a line is read: in its row, which goes to the right or the left, or below the lines above.
static Place placeOf(const fz_rect &box, Place begin, Place end, int page)
{
    const auto isInRow = [&box](const ofd_text_line &line) {
        const float middle = (line.box.y0 + line.box.y1) / 2;
        return line.level && middle >= box.y0 && middle < box.y1;
    };
    Place above = end, first = end, last = end; // the end of the lowest row above, and the ends of its own
    for (Place line = begin; line != end; ++line) {
        if (isInRow(*line)) {
            first = first == end ? line : first;
            last = line;
        } else if (line->box.y1 < box.y1
            && (above == end || line->box.y0 + line->box.y1 >= above->box.y0 + above->box.y1
                || ofd_in_one_row(above->box, line->box))) {
            above = line;
        }
    }
    if (first == end)
        return above == end ? begin : above + 1;
    const bool goesLeft = page && (last == first ? page < 0 : last->box.x0 < first->box.x0);
    Place place = first;
    for (Place line = first; line <= last; ++line)
        if (isInRow(*line) && (goesLeft ? line->box.x1 >= box.x1 : line->box.x0 <= box.x0))
            place = line + 1;
    return place;
}

// Whether two flows were written into each other's room: where both have lines, these are not beside each
// other. A large text behind them, such as a watermark, takes no room.
static bool areMixed(Place a, Place aEnd, Place b, Place bEnd)
{
    const float far = 1e6f, least = 1, largest = 2.5f * (a->box.y1 - a->box.y0);
    const auto boxOf = [largest](Place from, Place to, float top, float bottom) {
        fz_rect box = fz_empty_rect;
        for (Place line = from; line != to; ++line)
            if (line->level && line->box.y0 < bottom && line->box.y1 > top
                && line->box.y1 - line->box.y0 < largest)
                box = fz_is_empty_rect(box) ? line->box : fz_union_rect(box, line->box);
        return box;
    };
    const fz_rect one = boxOf(a, aEnd, -far, far), other = boxOf(b, bEnd, -far, far);
    const float top = std::max(one.y0, other.y0) + least, bottom = std::min(one.y1, other.y1) - least;
    const fz_rect left = boxOf(a, aEnd, top, bottom), right = boxOf(b, bEnd, top, bottom);
    return top < bottom && left.x1 > right.x0 + least && right.x1 > left.x0 + least;
}

// Lines that go down the page, or on in their row.
static std::vector<Place> flowsOf(Place begin, Place end, int page)
{
    std::vector<Place> flows{ begin };
    for (Place line = begin + 1; line < end; ++line) {
        const fz_rect &box = line->box, &before = line[-1].box;
        const bool goesBack = !page && box.x1 < before.x0 && ofd_in_one_row(before, box);
        if (box.y1 < before.y0 + 0.1f || goesBack || !line->level || !line[-1].level)
            flows.push_back(line);
    }
    flows.push_back(end);
    return flows;
}

static void orderPart(Place begin, Place end, int page)
{
    const std::vector<Place> flows = flowsOf(begin, end, page);
    const size_t count = flows.size() - 1, most = 400;
    if (count < 2 || count > most || end - begin > mostLines)
        return;
    const bool isShort = size_t(end - begin) < count * 8; // as columns of text are not
    bool isForm = !page && std::all_of(begin, end, [begin](const ofd_text_line &line) {
        return line.level && ofd_in_one_row(begin->box, line.box);
    });
    std::vector<bool> mixed(count);
    for (size_t i = 1; i < count; ++i) {
        for (size_t k = 0; k < i && !mixed[i]; ++k)
            mixed[i] = areMixed(flows[k], flows[k + 1], flows[i], flows[i + 1]);
        isForm = isForm || (mixed[i] && isShort);
    }
    for (size_t i = 0; i < count && isShort && !isForm; ++i) { // what labels ask for stands beside them
        const auto labels = std::count_if(
            flows[i], flows[i + 1], [](const ofd_text_line &line) { return line.label; });
        isForm = labels > 1 && labels * 2 >= flows[i + 1] - flows[i];
    }
    for (size_t i = 1; i < count; ++i)
        for (Place line = flows[i]; line != flows[i + 1] && (mixed[i] || isForm); ++line)
            std::rotate(placeOf(line->box, begin, line, page), line, line + 1);
}

// Parts that lie wholly above or below each other are read downwards, whatever was written first.
static void order(Place begin, Place end, int page, int depth)
{
    struct Part {
        Place begin, end;
        float top;
    };
    const int deepest = 20;
    const float least = 0.1f;
    std::vector<fz_rect> rest; // what a line and all behind it fill
    for (Place line = end; line != begin;)
        rest.push_back(rest.empty() ? (--line)->box : fz_union_rect(rest.back(), (--line)->box));
    std::vector<Part> parts;
    fz_rect done = fz_empty_rect;
    for (Place line = begin; line != end && depth < deepest; ++line) {
        const fz_rect &next = rest[size_t(end - line) - 1];
        const bool isAbove = line->level && next.y1 < done.y0 + least && end - begin > 2; // as it was written
        if (line == begin || isAbove || done.y1 < next.y0 + least)
            parts.push_back({ line, end, line->box.y0 });
        done = line == begin ? line->box : fz_union_rect(done, line->box);
        parts.back().top = std::min(parts.back().top, line->box.y0);
        parts.back().end = line + 1;
    }
    if (parts.size() < 2)
        return orderPart(begin, end, page);
    for (const Part &part : parts)
        order(part.begin, part.end, page, depth + 1);
    std::stable_sort(parts.begin(), parts.end(), [](const Part &a, const Part &b) { return a.top < b.top; });
    std::vector<ofd_text_line> sorted;
    for (const Part &part : parts)
        sorted.insert(sorted.end(), part.begin, part.end);
    std::copy(sorted.begin(), sorted.end(), begin);
}

void ofd_order_lines(std::vector<ofd_text_line> *all, int page)
{
    if (all->empty())
        return;
    std::vector<ofd_text_line> &lines = *all;
    const Place fields = std::stable_partition(
        lines.begin(), lines.end(), [](const ofd_text_line &line) { return fz_is_empty_rect(line.field); });
    order(lines.begin(), fields, page, 0);
    for (Place line = fields, next = line; line != lines.end(); line = next) {
        next = std::find_if(line, lines.end(), [line](const ofd_text_line &other) {
            return memcmp(&other.field, &line->field, sizeof line->field) != 0;
        });
        if (lines.size() < size_t(mostLines))
            std::rotate(placeOf(line->field, lines.begin(), line, page), line, next);
    }
}
