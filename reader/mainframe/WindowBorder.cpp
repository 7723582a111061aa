/*
 * Lays eight invisible grips along the edges and corners of a window and lets the window system do
 * the resizing once one is pressed. An event filter on the window calls arrange, which computes
 * every place anew from the current size. Grips and filter are children of the window and are
 * deleted with it. The order of m_grips matters, as arrange raises them one after the other.
 */
#include "reader/mainframe/WindowBorder.h"

#include <QMouseEvent>
#include <QWidget>
#include <QWindow>

#include "ui/widgets/KWTools.h"

namespace {

// Invisible, above the window's content.
class Grip : public QWidget {
public:
    Grip(Qt::Edges edges, QWidget *parent)
        : QWidget(parent)
        , edges(edges)
    {
        // An edge sets one of the two flags, a corner both.
        const bool across = edges & (Qt::LeftEdge | Qt::RightEdge),
                   along = edges & (Qt::TopEdge | Qt::BottomEdge);
        // The diagonal from top left to bottom right, which has a cursor of its own.
        const bool falling = edges == (Qt::LeftEdge | Qt::TopEdge)
            || edges == (Qt::RightEdge | Qt::BottomEdge);
        setCursor(!along  ? Qt::SizeHorCursor
                : !across ? Qt::SizeVerCursor
                : falling ? Qt::SizeFDiagCursor
                          : Qt::SizeBDiagCursor);
    }

    const Qt::Edges edges;

protected:
    void mousePressEvent(QMouseEvent *event) override
    {
        // The native window is null until it has been created. After the call the system follows
        // the mouse, so no move events are handled here.
        if (event->button() == Qt::LeftButton && window()->windowHandle())
            window()->windowHandle()->startSystemResize(edges);
    }
};

} // namespace

WindowBorder::WindowBorder(QWidget *window)
    : QObject(window)
    , m_window(window)
{
    // The corners come last, so they lie above the edges.
    for (Qt::Edges edges : { Qt::Edges(Qt::LeftEdge), Qt::Edges(Qt::RightEdge), Qt::Edges(Qt::TopEdge),
             Qt::Edges(Qt::BottomEdge), Qt::LeftEdge | Qt::TopEdge, Qt::RightEdge | Qt::TopEdge,
             Qt::LeftEdge | Qt::BottomEdge, Qt::RightEdge | Qt::BottomEdge })
        m_grips.append(new Grip(edges, window));
    window->installEventFilter(this);
}

bool WindowBorder::eventFilter(QObject *watched, QEvent *event)
{
    // The window already has its new size when the resize event arrives. The events are passed on,
    // so the window still handles them itself.
    if (event->type() == QEvent::Resize || event->type() == QEvent::WindowStateChange
        || event->type() == QEvent::Show)
        arrange();
    return QObject::eventFilter(watched, event);
}

void WindowBorder::arrange()
{
    const int thin = dpiScaled(4), corner = dpiScaled(10);
    const int width = m_window->width(), height = m_window->height();
    for (QWidget *widget : qAsConst(m_grips)) {
        const Qt::Edges edges = static_cast<Grip *>(widget)->edges;
        const bool across = edges & (Qt::LeftEdge | Qt::RightEdge),
                   along = edges & (Qt::TopEdge | Qt::BottomEdge);
        // In a window of 800 by 600 at scale 1 the right edge is 4 by 600 at x 796, and the lower
        // right corner 10 by 10 at 790, 590.
        QRect place(0, 0,
            across && along ? corner
                : across    ? thin
                            : width,
            across && along ? corner
                : along     ? thin
                            : height);
        // QRect counts its last column as right, hence 799 for a width of 800.
        if (edges & Qt::RightEdge)
            place.moveRight(width - 1);
        if (edges & Qt::BottomEdge)
            place.moveBottom(height - 1);
        widget->setGeometry(place);
        widget->setVisible(!m_window->isMaximized() && !m_window->isFullScreen());
        // Repeated each time, because widgets added to the window later would lie above the grips.
        widget->raise();
    }
}
