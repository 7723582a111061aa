// Where the pages of a view lie, and the scroll values that belong to them. Plain arithmetic: no widget, no
// document.
//
// Places are in scene pixels: the viewport's top left corner lies at the two scroll values. Positions count
// like pages; position 0 is the cover.
#ifndef UI_VIEW_VIEWLAYOUT_H
#define UI_VIEW_VIEWLAYOUT_H

#include <QRect>
#include <QSize>
#include <QVector>

#include "base/KWExport.h"

const double smallestZoom = 0.1, largestZoom = 64;
inline float withinZoomLimits(double zoom) { return float(qBound(smallestZoom, zoom, largestZoom)); }

struct ViewGeometry {
    int layout = 0; // 0 and 1 one page, 2 to 5 two pages side by side; odd ones show a row at a time
    double zoom = 1;
    int rotation = 0; // 0, 90, 180 or 270
    QSize viewport;
    int column = 0;     // width of the column right of each page, unzoomed
    bool cover = false; // position 0 stands before page 1
};

// A point on a page that shall stay where it is in the viewport while the layout changes.
struct ViewAnchor {
    int page = 0;  // 0: nothing to hold
    QPointF point; // px of the page
    QPointF place; // viewport
};

class KW_EXPORT ViewLayout {
public:
    struct Row { // pages that stand side by side
        int first = 0, last = 0;
        QRect rect;
        int low = 0, high = 0; // scroll values at which the row's top and its bottom are shown
    };
    enum Move { Step, Drag, Jump }; // wheel and keys; the hand; the scroll bar's slider

    // Sizes by position, as the document tells them. Where one is unknown, that of the page before is
    // assumed.
    void arrange(const ViewGeometry &geometry, const QVector<QSize> &sizes);

    int count() const { return m_count; } // pages, without the cover
    const ViewGeometry &geometry() const { return m_geometry; }
    const QVector<Row> &rows() const { return m_rows; }
    QRect pageRect(int page) const { return m_rects.value(page); }
    QSize pageSize(int page) const { return m_sizes.value(page); } // unzoomed and unrotated
    int left() const { return m_left; }                            // horizontal scroll range
    int right() const { return m_right; }
    int bottom() const { return m_bottom; } // the vertical one begins at 0
    bool oneRowAtATime() const { return m_geometry.layout % 2 == 1; }

    int rowOf(int page) const;                              // -1 when there is none
    QPair<int, int> rowsBetween(int top, int bottom) const; // first and last row that meet these lines
    int pageAt(QPoint scene) const;                         // 0 when none
    int currentPage(int scroll) const;        // the page that a reader would name at that scroll value
    int scrollTo(int page, int offset) const; // scroll value that shows this line of the page; -1: its top

    // Where a scroll that began at `from` and asks for `to` comes to rest, when rows are shown one at a time.
    int settle(int from, int to, Move move) const;

    // Zoom at which the row of that page fills the viewport: 1 its width, 2 its height, 3 both.
    double fitZoom(int mode, int page, QSize viewport) const;

    QPointF pointToPixels(int page, QPointF point) const; // px to pixels of the page as shown
    QPointF pixelsToPoint(int page, QPointF pixels) const;

    ViewAnchor anchorAt(QPointF viewportPoint, QPoint scroll) const;
    QPoint scrollFor(const ViewAnchor &anchor) const;

private:
    QSize shownSize(int position) const;
    bool pairs() const { return m_geometry.layout >= 2; }
    int rightNeighbour(int position) const; // the position itself when it stands on the right or alone

    ViewGeometry m_geometry;
    QVector<QSize> m_sizes;
    QVector<QRect> m_rects;
    QVector<Row> m_rows;
    int m_count = 0, m_left = 0, m_right = 0, m_bottom = 0;
};

#endif
