/*
 * Puts a picture or a drawn shape on a page. For a shape, the press starts m_sketch, moves stretch
 * it, and the release hands a copy to add(), which writes it through the object manager. The copy
 * then stays in m_dry until pictureCame() reports the page, so the shape doesn't vanish in
 * between. A picture has no such drag: paint() shows it under the pointer, and the release alone
 * decides its place. The points of a sketch are in page pixels, not in those of the viewport.
 */
#include "ui/edit/KWDocViewObject.h"

#include <cmath>

#include "base/PictureFile.h"
#include "document/IKWDocObjectManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"

// Bounds the preview only: a picture of 4000 by 1000 is shown from a copy of 400 by 100, while
// m_size keeps the full size and add() passes the path of the file.
static const int largestPreview = 400;

QVector<int> KWDocViewObject::mouseModes() const
{
    return { InsertPictureTool, LineTool, RectangleTool, CircleTool };
}

IKWDocObjectManager *KWDocViewObject::objects() const
{
    return document() ? document()->objectManager() : nullptr;
}

void KWDocViewObject::activate(int mode)
{
    m_sketch = Sketch();
    m_picture = QPixmap();
    if (mode == InsertPictureTool) {
        QImage picture;
        m_size = lookAtPictureFile(m_path, &picture).size;
        if (picture.width() > largestPreview || picture.height() > largestPreview)
            picture = picture.scaled(
                largestPreview, largestPreview, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        // An image that stayed null gives a null pixmap, and with that pictureAt() offers no place
        // and a click adds nothing.
        m_picture = QPixmap::fromImage(picture);
    }
    view()->updateLayers();
}

void KWDocViewObject::leave()
{
    m_sketch = Sketch();
    m_picture = QPixmap();
    view()->updateLayers();
}

// Both sketches hold page numbers of the document that ends. m_picture stays, as it comes from a
// file.
void KWDocViewObject::documentEnds() { m_sketch = m_dry = Sketch(); }

bool KWDocViewObject::cursor(QCursor *cursor) const
{
    *cursor = view()->mouseMode() == InsertPictureTool
        ? QCursor(Qt::ArrowCursor)
        : QCursor(QPixmap(themeFile(QStringLiteral("annot_mouse.png"))), 0, 0);
    return true;
}

// ---- the mouse ----

// As large as it is on paper; smaller where the rest of the page has no room for it.
KWDocViewObject::Sketch KWDocViewObject::pictureAt(QPoint place) const
{
    const int page = view()->pageAt(place);
    if (page < 1 || m_picture.isNull())
        return Sketch();
    // Rounded here because add() rounds as well; the preview thus lies exactly where the picture
    // will go.
    const QPointF corner = view()->viewportToPagePoint(page, place).toPoint();
    const QSize whole = document()->pageSize(page);
    const QSizeF room(whole.width() - corner.x(), whole.height() - corner.y());
    QSizeF size = m_size;
    // On a page of 600 by 800, a click at (500, 700) leaves room for 100 by 100, so a picture of
    // 400 by 200 shrinks to 100 by 50.
    if (size.width() > room.width() || size.height() > room.height())
        size.scale(room, Qt::KeepAspectRatio);
    return { InsertPictureTool, page, corner, corner + QPointF(size.width(), size.height()), m_picture };
}

// A line ends where it leaves the page, a circle stays whole, a rectangle keeps its corner on the page.
QPointF KWDocViewObject::placeOn(int page, QPoint viewport) const
{
    const QPointF from = m_sketch.from, by = view()->viewportToPagePoint(page, viewport) - from;
    const QSizeF size = document()->pageSize(page);
    // The page as seen from the start of the sketch: from (100, 50) on 600 by 800 it reaches from
    // -100 to 500 across and from -50 to 750 down. A pull of (700, 100) is then kept to (500,
    // 100).
    const QRectF room(-from, size);
    const QPointF kept(qBound(room.left(), by.x(), room.right()), qBound(room.top(), by.y(), room.bottom()));
    if (view()->mouseMode() == RectangleTool || by.isNull())
        return from + kept;
    double part = 1;
    if (view()->mouseMode() == CircleTool) {
        // The distance from the centre to the nearest edge. From (100, 50) it is 50, so a pull of
        // length 200 is cut to a quarter.
        const double radius = qMin(qMin(-room.left(), room.right()), qMin(-room.top(), room.bottom()));
        part = radius / std::hypot(by.x(), by.y());
    } else {
        // The axis that leaves the page first decides: 500 / 700 against 100 / 100 shortens the
        // whole pull to about 0.71, which keeps the direction of the line. A level or upright line
        // gives 0 / 0 on one axis, and isfinite() passes over that.
        for (double axis : { kept.x() / by.x(), kept.y() / by.y() })
            part = std::isfinite(axis) ? qMin(part, axis) : part;
    }
    return from + by * qMin(1.0, part);
}

bool KWDocViewObject::mousePress(QMouseEvent *event)
{
    const int page = view()->pageAt(event->pos());
    m_pressed = event->button() == Qt::LeftButton;
    if (!m_pressed || page < 1 || view()->mouseMode() == InsertPictureTool)
        return true;
    const QPointF point = view()->viewportToPagePoint(page, event->pos());
    m_sketch = { view()->mouseMode(), page, point, point, QPixmap() };
    return true;
}

bool KWDocViewObject::mouseMove(QMouseEvent *event)
{
    if (m_sketch.page)
        m_sketch.to = placeOn(m_sketch.page, event->pos());
    // Needed without a sketch, too, since the picture follows the pointer.
    view()->updateLayers();
    return true;
}

bool KWDocViewObject::mouseRelease(QMouseEvent *event)
{
    if (event->button() == Qt::RightButton) {
        emit view()->objectFinished();
        return true;
    }
    if (event->button() != Qt::LeftButton || !m_pressed) // it was pressed in the file dialog
        return true;
    m_pressed = false;
    if (view()->mouseMode() == InsertPictureTool)
        m_sketch = pictureAt(event->pos());
    else if (m_sketch.page)
        m_sketch.to = placeOn(m_sketch.page, event->pos());
    const Sketch sketch = m_sketch;
    // Cleared before add(), so that isDragging() is false by then and the shape isn't painted both
    // as m_sketch and as m_dry.
    m_sketch = Sketch();
    // Three pixels on the screen, measured across plus down: at a scale of 0.5 the sketch must
    // span 6 page pixels.
    const double least = 3 / double(document()->scale()); // else the hand only trembled
    if (sketch.page && (sketch.to - sketch.from).manhattanLength() >= least)
        add(sketch);
    else
        view()->updateLayers();
    return true;
}

bool KWDocViewObject::keyPress(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Escape || !m_sketch.page)
        return false;
    m_sketch = Sketch();
    view()->updateLayers();
    return true;
}

// ---- into the document ----

void KWDocViewObject::add(const Sketch &sketch)
{
    const bool isPicture = sketch.tool == InsertPictureTool;
    const QPoint from = sketch.from.toPoint(), to = sketch.to.toPoint();
    // Copied before mayChange(), so a new path set in the meantime doesn't alter what was clicked.
    const QString path = m_path;
    if (!mayChange(view()) || !objects())
        return;
    // A very flat picture may round to a height of 0, which qMax() lifts to 1.
    const bool added = isPicture
        ? objects()->addImage(from, sketch.page, path, qMax(1, to.x() - from.x()), qMax(1, to.y() - from.y()))
        : objects()->addShape({ from, to }, sketch.page, sketch.tool) > 0;
    // Set before reloadPages(), so that pictureCame() finds it however soon the page arrives.
    if (added)
        m_dry = sketch;
    else
        showStatusTip(isPicture ? QStringLiteral("图片插入失败") : QStringLiteral("图形插入失败"), view());
    view()->reloadPages(sketch.page);
    if (isPicture)
        emit view()->objectFinished();
    if (isPicture && added)
        emit pictureInserted();
}

// ---- the view ----

void KWDocViewObject::pictureCame(int page)
{
    if (page != m_dry.page)
        return;
    m_dry = Sketch();
    view()->updateLayers();
}

void KWDocViewObject::paint(QPainter *painter)
{
    paint(painter, m_dry);
    paint(painter, m_sketch);
    if (m_picture.isNull())
        return;
    const QPoint pointer = view()->viewport()->mapFromGlobal(pointerPlace());
    if (view()->viewport()->rect().contains(pointer))
        paint(painter, pictureAt(pointer));
}

void KWDocViewObject::paint(QPainter *painter, const Sketch &sketch) const
{
    if (!sketch.page)
        return;
    painter->save();
    // The clip is in viewport pixels and has to be set before the transform, after which all is in
    // page pixels and the pen grows with the scale.
    painter->setClipRect(pageOnViewport(view(), sketch.page));
    painter->setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter->setTransform(pageTransform(view(), sketch.page), true);
    painter->setPen(QPen(Qt::black, 2, Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin));
    const QPointF by = sketch.to - sketch.from;
    const double radius = std::hypot(by.x(), by.y());
    if (sketch.tool == InsertPictureTool)
        painter->drawPixmap(QRectF(sketch.from, sketch.to), sketch.picture, sketch.picture.rect());
    else if (sketch.tool == RectangleTool)
        painter->drawRect(QRectF(sketch.from, sketch.to).normalized());
    else if (sketch.tool == CircleTool)
        painter->drawEllipse(sketch.from, radius, radius);
    if (sketch.tool == CircleTool)
        painter->setPen(QPen(Qt::black, 1, Qt::DashLine));
    // The address tells the sketch being drawn from m_dry: only the former shows the dashed radius
    // from the centre to the pointer.
    if (sketch.tool == LineTool || (sketch.tool == CircleTool && &sketch == &m_sketch))
        painter->drawLine(sketch.from, sketch.to);
    painter->restore();
}
