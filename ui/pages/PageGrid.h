// Where the cells of the page grid lie. Pages count from 1; places are pixels of the whole grid.
#ifndef UI_PAGES_PAGEGRID_H
#define UI_PAGES_PAGEGRID_H

#include <QPair>
#include <QRect>

#include "base/KWExport.h"

class KW_EXPORT PageGrid {
public:
    PageGrid() = default;
    PageGrid(int pages, int width, double zoom); // width: of the view

    QRect cell(int page) const;
    QRect label(int page) const;                             // the strip with its number, below the cell
    int pageAt(QPoint place) const;                          // 0: none
    QPair<int, int> pagesBetween(int top, int bottom) const; // the first and the last; (1, 0): none
    QSize cellSize() const { return m_cell; }
    int columns() const { return m_columns; }
    int height() const;

private:
    int rows() const;

    int m_pages = 0, m_columns = 1, m_left = 0;
    QSize m_cell, m_step;
};

#endif
