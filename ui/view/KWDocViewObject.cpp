/*
 * Shows the picture to be inserted at the pointer. The path has to be set before the mode is
 * activated, because activate() reads the file once; each mouse move then repaints the viewport,
 * and leave() gives the picture up.
 */
#include "ui/view/KWDocViewObject.h"

static const int largestPreview = 400;

void KWDocViewObject::activate(int)
{
    m_picture = QPixmap(m_path);
    const double density = view()->devicePixelRatioF();
    // The limit holds for each side, in logical pixels. With density 2, a picture of 1000 × 500
    // gets the box 800 × 800, becomes 800 × 400 and shows as 400 × 200.
    const QSize size = m_picture.size().boundedTo(QSize(largestPreview, largestPreview)) * density;
    if (!m_picture.isNull())
        m_picture = m_picture.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    m_picture.setDevicePixelRatio(density);
    view()->viewport()->update();
}

void KWDocViewObject::leave()
{
    m_picture = QPixmap();
    view()->viewport()->update();
}

// A file that could not be read leaves the picture null, and the arrow stays visible.
bool KWDocViewObject::cursor(QCursor *cursor) const
{
    *cursor = m_picture.isNull() ? Qt::ArrowCursor : Qt::BlankCursor;
    return true;
}

bool KWDocViewObject::mouseMove(QMouseEvent *)
{
    view()->viewport()->update();
    return true;
}

void KWDocViewObject::paint(QPainter *painter)
{
    const QPoint pointer = view()->viewport()->mapFromGlobal(QCursor::pos());
    if (!m_picture.isNull() && view()->viewport()->rect().contains(pointer))
        painter->drawPixmap(pointer, m_picture);
}
