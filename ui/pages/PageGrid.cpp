#include "ui/pages/PageGrid.h"

#include "ui/widgets/KWTools.h"

static const int cellWidth = 410, cellHeight = 570, gap = 25, labelHeight = 20, sides = 160;

PageGrid::PageGrid(int pages, int width, double zoom)
    : m_pages(pages)
    , m_cell(dpiScaled(int(cellWidth * zoom)), dpiScaled(int(cellHeight * zoom)))
    , m_step(m_cell + QSize(dpiScaled(gap), dpiScaled(labelHeight + gap)))
{
    // A narrow window shows one column: the user must not lose his pages.
    m_columns = qMax(1, (width - dpiScaled(sides)) / m_cell.width());
    m_left = qMax(0, (width - m_columns * m_step.width() + dpiScaled(gap)) / 2);
}

int PageGrid::rows() const { return (m_pages + m_columns - 1) / m_columns; }
int PageGrid::height() const { return dpiScaled(gap) + rows() * m_step.height(); }

QRect PageGrid::cell(int page) const
{
    const int row = (page - 1) / m_columns, column = (page - 1) % m_columns;
    return { QPoint(m_left + column * m_step.width(), dpiScaled(gap) + row * m_step.height()), m_cell };
}

QRect PageGrid::label(int page) const
{
    const QRect above = cell(page);
    return { above.left(), above.bottom() + 1, above.width(), dpiScaled(labelHeight) };
}

QPair<int, int> PageGrid::pagesBetween(int top, int bottom) const
{
    if (m_pages == 0)
        return { 1, 0 };
    const int first = qMax(0, (top - dpiScaled(gap)) / m_step.height());
    const int last = qMax(0, (bottom - dpiScaled(gap)) / m_step.height());
    return { first * m_columns + 1, qMin(m_pages, (last + 1) * m_columns) };
}

int PageGrid::pageAt(QPoint place) const
{
    const QPair<int, int> row = pagesBetween(place.y(), place.y());
    for (int page = row.first; page <= row.second; ++page) {
        if (cell(page).contains(place))
            return page;
    }
    return 0;
}
