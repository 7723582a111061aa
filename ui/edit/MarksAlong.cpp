/*
 * Shifts and stretches the marks on a page's text after that text was edited, so they stay on the
 * same letters. Both versions of the text are turned level and flattened into letters, then
 * compared to find the one changed stretch. Each mark's first and last letters are looked up in
 * the old text and carried over to the new, and their shifts give the new rectangle.
 */
#include "ui/edit/MarksAlong.h"

#include <algorithm>
#include <cmath>

#include <QTransform>

#include "document/IKWDocAnnotManager.h"

namespace {

struct Letter {
    uint code;
    QRectF place; // on the line, as if it were level; of what was typed, the left side and the baseline count
};

QVector<Letter> lettersOf(const QList<stTextObjectInfo> &runs, const QTransform &toLevel)
{
    QVector<Letter> letters;
    for (const stTextObjectInfo &run : runs) {
        const QVector<uint> codes = run.text.toUcs4();
        const double em = run.font.pointSizeF() * 96 / 72;
        // A letter's width runs to the next origin, so a letter with no origin after it is left
        // out.
        for (int i = 0; i < codes.size() && i + 1 < run.origins.size(); ++i) {
            const QPointF from = toLevel.map(run.origins[i]), to = toLevel.map(run.origins[i + 1]);
            letters.append(
                { codes[i], QRectF(from.x(), from.y() - em * 0.8, std::abs(to.x() - from.x()), em) });
        }
    }
    return letters;
}

// Where the letters of one text stand in the other: all but those between the first and the last change.
struct Change {
    int first, end, newEnd;

    int newPlace(int letter, bool isLast) const
    {
        // Inside the change, a mark's start goes to the first new letter and its end to the last.
        // If "hello" becomes "heo", the change is {2, 4, 2}: a mark on "ll" gets 2 and 1, a start
        // past its end, which means it is gone.
        return letter < first ? letter : letter >= end ? letter + newEnd - end : isLast ? newEnd - 1 : first;
    }
};

Change changeOf(const QVector<Letter> &before, const QVector<Letter> &after)
{
    const int least = qMin(before.size(), after.size());
    int first = 0, behind = 0;
    while (first < least && before[first].code == after[first].code)
        ++first;
    // Stopping at least - first keeps a letter from counting as both front and back, as in "aa"
    // cut to "a".
    while (behind < least - first
        && before[before.size() - 1 - behind].code == after[after.size() - 1 - behind].code)
        ++behind;
    return { first, before.size() - behind, after.size() - behind };
}

} // namespace

void moveMarksAlong(IKWDocAnnotManager *annots, int page, const QList<stTextObjectInfo> &before,
    const QList<stTextObjectInfo> &after, double angle)
{
    const QTransform toLevel = QTransform().rotate(-angle);
    const QVector<Letter> old = lettersOf(before, toLevel), now = lettersOf(after, toLevel);
    if (!annots || old.isEmpty() || now.isEmpty())
        return;
    const Change change = changeOf(old, now);
    const QList<stAnnotProp> marks = annots->loadAnnot(page);
    for (const stAnnotProp &mark : marks) {
        if (!mark.handle || !mark.onText)
            continue;
        const QRectF place = toLevel.mapRect(mark.rect);
        const auto isMarked = [&place](const Letter &letter) {
            const QRectF &box = letter.place;
            // The height limit passes over marks much taller than one line.
            return place.contains(box.center()) && place.height() < 2.2 * box.height();
        };
        const auto first = std::find_if(old.begin(), old.end(), isMarked);
        if (first == old.end())
            continue;
        const auto last = std::find_if(old.rbegin(), old.rend(), isMarked);
        const int from = int(first - old.begin()), to = int(old.rend() - last) - 1;
        const int newFrom = change.newPlace(from, false), newTo = change.newPlace(to, true);
        if (newFrom > newTo) // all of it is gone
            continue;
        const QPointF left = now[newFrom].place.topLeft() - old[from].place.topLeft();
        const double right = now[newTo].place.right() - old[to].place.right();
        // Top and bottom move by the same amount, so the mark keeps its height.
        const QRectF moved = place.adjusted(left.x(), left.y(), right, left.y());
        if (std::abs(left.x()) + std::abs(left.y()) + std::abs(right) < 0.5 || moved.width() < 1)
            continue;
        const QRectF there = toLevel.inverted().mapRect(moved);
        annots->modifyAnnotPos(mark.handle, { there.topLeft(), there.bottomRight() }, page);
    }
}
