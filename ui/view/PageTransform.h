// For painting over a page in its own px, however it is shown.
#ifndef UI_VIEW_PAGETRANSFORM_H
#define UI_VIEW_PAGETRANSFORM_H

#include <QScrollBar>
#include <QTransform>

#include "document/IKWDocument.h"
#include "ui/view/IKWDocViewScene.h"

// From the page's px to the viewport.
inline QTransform pageTransform(IKWDocViewScene *view, int page)
{
    const QPointF origin = view->pagePointToViewport(page, {});
    const QPointF x = view->pagePointToViewport(page, { 1, 0 }) - origin;
    const QPointF y = view->pagePointToViewport(page, { 0, 1 }) - origin;
    return { x.x(), x.y(), y.x(), y.y(), origin.x(), origin.y() };
}

// Where a rectangle of the page, in its px, is seen.
inline QRectF rectOnViewport(IKWDocViewScene *view, int page, const QRectF &px)
{
    return QRectF(
        view->pagePointToViewport(page, px.topLeft()), view->pagePointToViewport(page, px.bottomRight()))
        .normalized();
}

// The corner that is seen at the top left, however the page is turned; in the pixels that gotoPage() takes.
inline QPoint cornerSeen(IKWDocViewScene *view, int page, const QRectF &px)
{
    return view->viewportToPagePixels(page, rectOnViewport(view, page, px).topLeft()).toPoint();
}

// What is meant by a place in the text that has no size: the lines that begin there.
inline QRectF linesAt(QPointF px) { return { px, QSizeF(100, 100) }; }

inline void goToRect(IKWDocViewScene *view, int page, const QRectF &px, int roomAbove = 0)
{
    const QPoint corner = cornerSeen(view, page, px);
    view->gotoPage(page, qMax(0, corner.x()), qMax(0, corner.y() - roomAbove));
}

// What the page covers of the viewport, and beyond.
inline QRect pageOnViewport(IKWDocViewScene *view, int page)
{
    return view->pageRect(page).translated(
        -view->horizontalScrollBar()->value(), -view->verticalScrollBar()->value());
}

// The corner nearest to this one from which a box lies on its page. All px of the page.
inline QPointF cornerOnPage(IKWDocViewScene *view, int page, QPointF corner, QSizeF box)
{
    const QSizeF room = QSizeF(view->document()->pageSize(page)) - box;
    return { qMax(0.0, qMin(corner.x(), room.width() - 1)), qMax(0.0, qMin(corner.y(), room.height() - 1)) };
}

#endif
