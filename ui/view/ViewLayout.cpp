/*
 * Works out where each page lies in the scrolled scene and translates between pages, scene and
 * scroll values. arrange has to come first: it fills m_rects by position and m_rows from top to
 * bottom, an order on which the binary searches of the other methods rest. Position 0 is the
 * cover, pages count from 1. A row's low and high are the scroll values between which it is read
 * while one row is shown at a time; scrollTo and settle keep to them. anchorAt and scrollFor hold
 * a point in its place across a new arrangement.
 */
#include "ui/view/ViewLayout.h"

#include <algorithm>
#include <cmath>

#include "ui/view/IKWDocViewScene.h"

namespace {

const int gap = 10; // between pages, and around them

QSizeF turned(QSizeF size, int rotation) { return rotation % 180 == 0 ? size : size.transposed(); }

// A fit zoom is rounded: a thousandth of a pixel too much is no further pixel.
int shownLength(double length) { return int(std::ceil(length - 0.01)); }

} // namespace

int ViewLayout::rightNeighbour(int position) const
{
    // With the first page on the right, the pairs are 2-3 and 4-5 and page 1 stays alone;
    // otherwise they are 1-2 and 3-4. A position without a partner to its right is answered with
    // itself. The partner may lie beyond the last page, which the caller has to check.
    const bool firstOnTheRight = m_geometry.layout >= 4;
    if (!pairs() || position < 1 || (firstOnTheRight && position == 1))
        return position;
    return position % 2 == (firstOnTheRight ? 0 : 1) ? position + 1 : position;
}

QSize ViewLayout::shownSize(int position) const
{
    const QSizeF size = turned(QSizeF(m_sizes.value(position)), m_geometry.rotation) * m_geometry.zoom;
    return QSize(shownLength(size.width()), shownLength(size.height()));
}

void ViewLayout::arrange(const ViewGeometry &geometry, const QVector<QSize> &sizes)
{
    m_geometry = geometry;
    m_sizes = sizes;
    m_count = qMax(0, sizes.size() - 1);
    m_rects.fill(QRect(), sizes.size());
    m_rows.clear();
    // Pages not yet measured borrow a size: that of the nearest measured page before them, or else
    // the first one known. With only pages 2 and 4 measured, pages 1 and 3 both take the size of
    // page 2.
    const auto measured = std::find_if(sizes.begin(), sizes.end(), [](QSize size) { return size.isValid(); });
    QSize known = measured == sizes.end() ? QSize(794, 1123) : *measured;
    for (int i = 1; i <= m_count; ++i)
        known = m_sizes[i] = m_sizes[i].isValid() ? m_sizes[i] : known;

    const int across = geometry.viewport.width(), down = geometry.viewport.height();
    const int column = int(geometry.column * geometry.zoom);
    // The edges start at those of the viewport, so they change only when something sticks out.
    int y = 0, leftEdge = 0, rightEdge = across;
    for (int i = geometry.cover ? 0 : 1; i <= m_count; ++i) {
        Row row;
        row.first = i;
        const int right = rightNeighbour(i);
        // The last page of an odd count has no partner: it gets a row of its own but keeps to the
        // left half.
        row.last = qMin(right, m_count);
        const QSize size = shownSize(i), other = row.last > i ? shownSize(row.last) : QSize(0, 0);
        const int height = qMax(size.height(), other.height());

        // In a viewport 800 high, a row of 600 takes a whole screen, starts 100 below y and has a
        // single scroll value. A row of 1000 starts at y + 10 and is read from y to y + 220, where
        // the lower edge of the screen meets the start of the next row at y + 1020.
        const bool ownScreen = oneRowAtATime() && height <= down; // nothing is left to scroll to
        const int top = ownScreen ? y + (down - height) / 2 : y + gap;
        const auto place = [&](int position, QSize shown, int x) {
            // The lower page of a pair is centred beside the higher one.
            m_rects[position] = QRect(QPoint(x, top + (height - shown.height()) / 2), shown);
            row.rect |= m_rects[position];
            leftEdge = qMin(leftEdge, x);
            rightEdge = qMax(rightEdge, x + shown.width() + column);
        };
        // A pair lies on both sides of the middle, half a gap from it. At a width of 1000 the
        // right page starts at 505, and a left page 400 wide without a column at 95. The column
        // lies to the right of its page, so that of the left page comes between the two.
        const bool alone = !pairs() || (m_count == 1 && !geometry.cover);
        if (alone)
            place(i, size, (across - column - size.width()) / 2);
        else if (right == i) // page 1, or the cover, on the right
            place(i, size, across / 2 + gap / 2);
        else
            place(i, size, across / 2 - gap / 2 - column - size.width());
        if (row.last > i)
            place(row.last, other, across / 2 + gap / 2);

        row.low = ownScreen ? y : top - gap;
        row.high = ownScreen ? y : top + height + gap - down;
        if (ownScreen)
            y += down;
        else
            y = top + height + (oneRowAtATime() ? gap : 0);
        m_rows.append(row);
        // The loop goes on behind the row, not behind its first page.
        i = row.last;
    }
    if (!oneRowAtATime())
        y += gap;

    if (y < down) { // all of it fits: in the middle
        const int shift = (down - y) / 2;
        for (QRect &rect : m_rects)
            rect.translate(0, shift);
        for (Row &row : m_rows) {
            row.rect.translate(0, shift);
            row.low = row.high = 0;
        }
    }
    m_bottom = qMax(0, y - down);
    // Scrolling sideways may start below zero. A single page 1000 wide, without a column, in a
    // viewport of 800 lies at -100 and gives a range from -110 to 110, with the page centred at 0.
    const bool wide = leftEdge < 0 || rightEdge > across;
    m_left = wide ? qMin(0, leftEdge - gap) : 0;
    m_right = wide ? qMax(m_left, rightEdge + gap - across) : 0;
}

int ViewLayout::rowOf(int page) const
{
    const auto row = std::lower_bound(
        m_rows.begin(), m_rows.end(), page, [](const Row &row, int wanted) { return row.last < wanted; });
    // Answers -1 for a page that no row holds, such as 0 without a cover.
    return row != m_rows.end() && row->first <= page ? int(row - m_rows.begin()) : -1;
}

QPair<int, int> ViewLayout::rowsBetween(int top, int bottom) const
{
    const auto first = std::lower_bound(
        m_rows.begin(), m_rows.end(), top, [](const Row &row, int line) { return row.rect.bottom() < line; });
    auto last = first;
    while (last != m_rows.end() && last->rect.top() <= bottom)
        ++last;
    // When no row touches the lines, the second index is one less than the first. Below the last
    // row the first equals the number of rows, so it must be checked before use.
    return { int(first - m_rows.begin()), int(last - m_rows.begin()) - 1 };
}

int ViewLayout::pageAt(QPoint scene) const
{
    const QPair<int, int> rows = rowsBetween(scene.y(), scene.y());
    for (int i = rows.first; i <= rows.second; ++i)
        for (int page = qMax(1, m_rows[i].first); page <= m_rows[i].last; ++page)
            if (m_rects[page].contains(scene))
                return page;
    return 0;
}

int ViewLayout::currentPage(int scroll) const
{
    const int down = m_geometry.viewport.height(), middle = scroll + down / 2;
    int i = rowsBetween(scroll, scroll).first;
    if (i >= m_rows.size())
        return m_count;
    // A row that is cut off at the top gives way to one that is seen better.
    if (m_rows[i].rect.top() < scroll && i + 1 < m_rows.size()) {
        const QRect &next = m_rows[i + 1].rect;
        if (next.bottom() < scroll + down || next.top() <= middle)
            ++i;
    }
    // The cover counts as page 1, and of a pair the left page is named.
    return qMax(1, m_rows[i].first);
}

int ViewLayout::scrollTo(int page, int offset) const
{
    const int i = rowOf(page);
    if (i < 0)
        return 0;
    const Row &row = m_rows[i];
    // A negative offset means the start of the row with the margin above it. With one row at a
    // time the result stays within that row, so no offset leads into its neighbour.
    const int line = offset < 0 ? row.low : m_rects[page].top() + offset;
    return qBound(0, oneRowAtATime() ? qBound(row.low, line, qMax(row.low, row.high)) : line, m_bottom);
}

int ViewLayout::settle(int from, int to, Move move) const
{
    if (m_rows.isEmpty() || !oneRowAtATime())
        return to;
    const auto rowAt = [this](int value) { // the one whose turn it is at that scroll value
        // This finds the last row whose low is not beyond the value.
        const auto next = std::upper_bound(
            m_rows.begin(), m_rows.end(), value, [](int value, const Row &row) { return value < row.low; });
        return qMax(0, int(next - m_rows.begin()) - 1);
    };
    const auto within = [](const Row &row, int value) {
        return qBound(row.low, value, qMax(row.low, row.high));
    };
    // A long way goes to the nearer row. If one ends at 220 and the next begins at 1020, then 500
    // settles at 220 and 700 at 1020.
    if (move == Jump || qAbs(to - from) > m_geometry.viewport.height()) {
        int i = rowAt(to);
        if (i + 1 < m_rows.size() && to > m_rows[i].high && m_rows[i + 1].low - to < to - m_rows[i].high)
            ++i;
        return within(m_rows[i], to);
    }
    // A short step halts at the end of its row, and only one that starts there crosses over. With
    // the same rows, 60 down from 200 gives 220 and the next 60 gives 1020; back from 1020 it
    // gives 220, the end of the row before. Dragging does not cross.
    const int i = rowAt(from);
    const int rest = within(m_rows[i], to);
    if (rest == to || rest != from || move == Drag)
        return rest; // the end of a page is read before the next one comes
    if (to > from)
        return i + 1 < m_rows.size() ? m_rows[i + 1].low : rest;
    return i > 0 ? qMax(m_rows[i - 1].low, m_rows[i - 1].high) : rest;
}

double ViewLayout::fitZoom(int mode, int page, QSize viewport) const
{
    const int i = rowOf(page);
    if (i < 0 || viewport.isEmpty())
        return m_geometry.zoom;
    const Row &row = m_rows[i];
    double width = 0, height = 0;
    // Sizes before zooming are used, so the zoom in force has no influence. Both pages of a pair
    // get the room of the wider one, as each has half the viewport.
    for (int position = row.first; position <= row.last; ++position) {
        const QSizeF size = turned(QSizeF(m_sizes[position]), m_geometry.rotation);
        width = qMax(width, size.width() + m_geometry.column);
        height = qMax(height, size.height());
    }
    const bool two = pairs() && m_count > 1;
    if (!(width > 0 && height > 0))
        return m_geometry.zoom;
    // One page of 794 without a column in a width of 1000 gives 980 / 794, about 1.23. A pair has
    // a third gap in the middle: 970 / 1588, about 0.61.
    const double byWidth = (viewport.width() - (two ? 3 : 2) * gap) / (two ? 2 * width : width);
    const double byHeight = (viewport.height() - 2 * gap) / height;
    const double zoom = mode == FitWidth ? byWidth : mode == FitHeight ? byHeight : qMin(byWidth, byHeight);
    return qBound(smallestZoom, zoom, largestZoom); // a picture may have a single pixel
}

QPointF ViewLayout::pointToPixels(int page, QPointF point) const
{
    const QSizeF size(m_sizes.value(page));
    const double zoom = m_geometry.zoom;
    if (size.isEmpty())
        return QPointF();
    // Counted from the corner seen at the top left. On a page of 100 x 200 turned by 90 at zoom 2,
    // the point (10, 20) is seen at (360, 20), and pixelsToPoint leads back from there.
    switch (m_geometry.rotation) {
    case 90:
        return QPointF(size.height() - point.y(), point.x()) * zoom;
    case 180:
        return QPointF(size.width() - point.x(), size.height() - point.y()) * zoom;
    case 270:
        return QPointF(point.y(), size.width() - point.x()) * zoom;
    default:
        return point * zoom;
    }
}

QPointF ViewLayout::pixelsToPoint(int page, QPointF pixels) const
{
    const QSizeF size(m_sizes.value(page));
    if (size.isEmpty())
        return QPointF();
    const QPointF p = pixels / m_geometry.zoom;
    switch (m_geometry.rotation) {
    case 90:
        return QPointF(p.y(), size.height() - p.x());
    case 180:
        return QPointF(size.width() - p.x(), size.height() - p.y());
    case 270:
        return QPointF(size.width() - p.y(), p.x());
    default:
        return p;
    }
}

ViewAnchor ViewLayout::anchorAt(QPointF viewportPoint, QPoint scroll) const
{
    ViewAnchor anchor;
    if (m_rows.isEmpty())
        return anchor;
    const QPoint scene = viewportPoint.toPoint() + scroll;
    // Below the last row the last one is taken; between two rows it is the lower one.
    const Row &row = m_rows[qMin(rowsBetween(scene.y(), scene.y()).first, m_rows.size() - 1)];
    anchor.page = qMax(1, row.first);
    if (row.last > row.first && scene.x() > m_rects[row.first].right())
        anchor.page = row.last;
    anchor.place = viewportPoint;
    // The point may lie outside its page, in a gap or margin; scrollFor reckons with it all the
    // same.
    anchor.point = pixelsToPoint(anchor.page, viewportPoint + scroll - m_rects[anchor.page].topLeft());
    return anchor;
}

QPoint ViewLayout::scrollFor(const ViewAnchor &anchor) const
{
    const QPointF scene = pointToPixels(anchor.page, anchor.point) + pageRect(anchor.page).topLeft();
    // If the point now lies at (600, 900) in the scene and was seen at (100, 200), the scroll
    // values become (500, 700), before they are bounded.
    const QPoint scroll = (scene - anchor.place).toPoint();
    const int y = oneRowAtATime() ? scrollTo(anchor.page, scroll.y() - pageRect(anchor.page).top())
                                  : scroll.y();
    return QPoint(qBound(m_left, scroll.x(), m_right), qBound(0, y, m_bottom));
}
