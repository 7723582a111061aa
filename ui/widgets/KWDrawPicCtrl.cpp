/*
 * Turns mouse and tablet movements into filled strokes on a transparent picture. Both kinds of
 * event run through begin, extend and finish. Until the pen is lifted the stroke lives only in
 * m_pen->path, which paintEvent lays over the picture; finish then fills it into m_picture and
 * empties the path. m_writing is true from begin to finish, so movements without a begin are
 * ignored.
 */
#include "ui/widgets/KWDrawPicCtrl.h"

#include <QMouseEvent>
#include <QPainter>
#include <QTabletEvent>

#include "ui/widgets/KWTools.h"
#include "ui/widgets/StrokePath.h"

KWDrawPicCtrl::KWDrawPicCtrl(QWidget *parent)
    : QWidget(parent)
    , m_pen(new StrokePath)
{
    setCursor(Qt::CrossCursor);
    followPen(this);
}

KWDrawPicCtrl::~KWDrawPicCtrl() = default;

void KWDrawPicCtrl::setPicture(const QPixmap &picture)
{
    // Comes before resize(), whose resize event runs fitPicture() on the picture held at that
    // time.
    m_picture = picture;
    resize(picture.size() / picture.devicePixelRatio());
    update();
}

void KWDrawPicCtrl::setPenColor(const QColor &color) { m_color = color; }

void KWDrawPicCtrl::clearStrokes()
{
    // Drops a stroke that is under way: its further moves and its release do nothing until the
    // next press.
    m_writing = false;
    m_pen->path = QPainterPath();
    m_drawn = QRect();
    m_picture = QPixmap(size());
    m_picture.fill(Qt::transparent);
    update();
}

void KWDrawPicCtrl::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.drawPixmap(0, 0, m_picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(m_pen->path, m_color);
}

// A larger pad gets a larger picture; what was written stays.
void KWDrawPicCtrl::fitPicture()
{
    // Takes the larger value of each side, so a picture never shrinks: 300x100 on a pad of 200x150
    // becomes 300x150.
    const QSize size = m_picture.size().expandedTo(this->size());
    if (size == m_picture.size())
        return;
    QPixmap larger(size);
    larger.fill(Qt::transparent);
    QPainter(&larger).drawPixmap(0, 0, m_picture);
    m_picture = larger;
}

void KWDrawPicCtrl::resizeEvent(QResizeEvent *) { fitPicture(); }

void KWDrawPicCtrl::mousePressEvent(QMouseEvent *event)
{
    // The mouse handlers pass fixed pressures: 0.5 at the start, 1 along the way, 0 at the end.
    if (event->button() == Qt::LeftButton)
        begin(event->localPos(), 0.5);
}

void KWDrawPicCtrl::mouseMoveEvent(QMouseEvent *event)
{
    if (event->buttons() & Qt::LeftButton)
        extend(event->localPos(), 1);
}

void KWDrawPicCtrl::mouseReleaseEvent(QMouseEvent *event)
{
    if (event->button() == Qt::LeftButton)
        finish(event->localPos(), 0);
}

void KWDrawPicCtrl::tabletEvent(QTabletEvent *event)
{
    if (event->type() == QEvent::TabletPress)
        begin(event->posF(), event->pressure());
    else if (event->type() == QEvent::TabletMove)
        extend(event->posF(), event->pressure());
    else if (event->type() == QEvent::TabletRelease)
        finish(event->posF(), event->pressure());
    event->accept(); // no mouse events for the same movement
}

void KWDrawPicCtrl::begin(const QPointF &at, qreal pressure)
{
    fitPicture();
    m_pen->beginStroke(at.x(), at.y(), pressure);
    m_writing = true;
}

void KWDrawPicCtrl::extend(const QPointF &at, qreal pressure)
{
    if (!m_writing)
        return;
    const QRectF before = m_pen->path.boundingRect();
    m_pen->addPoint(at.x(), at.y(), pressure);
    m_pen->flush();
    // The old and the new bounds together, with a pixel around them for the soft edges.
    update((before | m_pen->path.boundingRect()).toAlignedRect().adjusted(-1, -1, 1, 1));
}

void KWDrawPicCtrl::finish(const QPointF &at, qreal pressure)
{
    if (!m_writing)
        return;
    m_writing = false;
    m_pen->endStroke(at.x(), at.y(), pressure);
    m_pen->flush();
    if (m_pen->path.isEmpty()) // too short for a stroke: a dot
        m_pen->path.addEllipse(at, 1.5, 1.5);
    QPainter painter(&m_picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(m_pen->path, m_color);
    m_drawn |= m_pen->path.boundingRect().toAlignedRect() & rect();
    m_pen->path = QPainterPath();
    update();
}
