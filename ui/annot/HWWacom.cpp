#include "ui/annot/HWWacom.h"

#include <utility>

#include "document/IKWDocAnnotManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"

HWWacom::HWWacom(IKWDocViewScene *view)
    : ViewLayer(view)
{
    m_rest.setSingleShot(true);
    m_rest.setInterval(1000);
    connect(&m_rest, &QTimer::timeout, this, &HWWacom::keep);
}

IKWDocAnnotManager *HWWacom::annots() const { return document() ? document()->annotManager() : nullptr; }

bool HWWacom::isChosen() const
{
    return annots() && annots()->annotStyle() && annots()->annotStyle()->type == AnnotTablet;
}

// ---- the pen ----

bool HWWacom::mousePress(QMouseEvent *event)
{
    if (!isChosen())
        return false;
    if (event->button() == Qt::RightButton) {
        keep();
        emit view()->annotFinished();
    } else if (event->button() == Qt::LeftButton && !m_isTablet) {
        penDown(event->localPos(), 0.5);
    }
    return true;
}

bool HWWacom::mouseMove(QMouseEvent *event)
{
    if (m_writing && !m_isTablet) {
        if (event->buttons() & Qt::LeftButton)
            penMove(event->localPos(), 1);
        else // let go while a question was open
            endStroke();
    }
    return isChosen();
}

bool HWWacom::mouseRelease(QMouseEvent *event)
{
    if (event->button() == Qt::LeftButton && !m_isTablet)
        penUp(event->localPos(), 0);
    return isChosen();
}

bool HWWacom::tablet(QTabletEvent *event)
{
    if (!isChosen())
        return false;
    m_isTablet = true;
    if (event->type() == QEvent::TabletPress)
        penDown(event->posF(), event->pressure());
    else if (event->type() == QEvent::TabletMove)
        penMove(event->posF(), event->pressure());
    else
        penUp(event->posF(), event->pressure());
    return true;
}

void HWWacom::penDown(QPointF place, double pressure)
{
    const int page = view()->pageAt(place.toPoint());
    if (m_ink.page && m_ink.page != page)
        keep();
    if (page < 1 || (!m_ink.page && !mayAnnotate(view())))
        return;
    if (!m_ink.page)
        m_ink = { page, QPainterPath(), *annots()->annotStyle(), QImage() };
    m_ink.path.setFillRule(Qt::WindingFill);
    m_rest.stop();
    const QPointF point = view()->viewportToPagePoint(page, place);
    m_pen.setWidth(float(m_ink.style.linewidth));
    m_pen.beginStroke(float(point.x()), float(point.y()), float(pressure));
    m_writing = true;
}

void HWWacom::penMove(QPointF place, double pressure)
{
    if (!m_writing)
        return;
    const QPointF point = view()->viewportToPagePoint(m_ink.page, place);
    m_pen.addPoint(float(point.x()), float(point.y()), float(pressure));
    m_pen.flush();
    // A long outline takes long to fill: most of it is filled once.
    if (m_pen.pieces - m_pen.first > 40 && !m_ink.picture.isNull()) {
        m_pen.end = m_pen.pieces - 8;
        m_pen.flush();
        fill(&m_ink.picture, m_ink, m_pen.path);
        m_pen.first = std::exchange(m_pen.end, INT_MAX);
        m_pen.flush();
    }
    view()->viewport()->update();
}

void HWWacom::penUp(QPointF place, double pressure)
{
    if (!m_writing)
        return;
    penMove(place, pressure);
    endStroke();
}

void HWWacom::endStroke()
{
    m_writing = false;
    if (!m_ink.picture.isNull())
        fill(&m_ink.picture, m_ink, m_pen.path);
    m_pen.first = 0;
    m_pen.flush();
    m_ink.path.addPath(m_pen.path);
    m_pen.path = QPainterPath();
    m_rest.start();
}

bool HWWacom::keyPress(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Escape || !m_writing)
        return false;
    m_writing = false; // this stroke goes, not those before
    m_pen.path = QPainterPath();
    m_pen.first = 0;
    m_ink.picture = QImage();
    m_rest.start();
    view()->viewport()->update();
    return true;
}

// ---- into the document ----

void HWWacom::keep()
{
    if (m_writing)
        endStroke();
    m_rest.stop();
    const Ink ink = std::exchange(m_ink, Ink());
    if (!annots() || placeOf(ink).isEmpty()) // a click writes nothing
        return;
    m_dry = ink;
    if (add(ink))
        return;
    m_dry = Ink();
    view()->viewport()->update();
    showStatusTip(QStringLiteral("手写批注添加失败"), view());
}

// The outline, as annotations take it.
static QString textOf(const QPainterPath &path)
{
    QString text;
    for (int i = 0; i < path.elementCount(); ++i) {
        const QPainterPath::Element &point = path.elementAt(i);
        if (point.type != QPainterPath::CurveToDataElement)
            text += point.isMoveTo() ? QLatin1String("M ") : QLatin1String("B ");
        text += QStringLiteral("%1 %2 ").arg(point.x).arg(point.y);
    }
    return text;
}

QRectF HWWacom::placeOf(const Ink &ink) const
{
    return ink.path.boundingRect() & QRectF(QPointF(), QSizeF(document()->pageSize(ink.page)));
}

bool HWWacom::add(const Ink &ink)
{
    const QRectF place = placeOf(ink);
    if (place.isEmpty())
        return false;
    stAnnotParam style = ink.style, *before = annots()->annotStyle(); // perhaps the next tool's already
    annots()->setAnnotStyle(&style);
    const bool added = annots()->addWacom(textOf(ink.path), place, ink.page);
    annots()->setAnnotStyle(before); // the manager keeps the pointer
    view()->reloadPages(ink.page);
    return added;
}

bool HWWacom::insertHandWriting(int page, int x, int y, int width, int height, int sourceWidth,
    int sourceHeight, int penWidth, const QString &points)
{
    if (!annots() || !annots()->annotStyle() || page < 1 || page > document()->pageCount())
        return false;
    const auto stretch = [](int size, int source) { return size && source ? double(size) / source : 1; };
    const double across = stretch(width, sourceWidth), down = stretch(height, sourceHeight);
    stAnnotParam style = *annots()->annotStyle();
    if (penWidth > 0)
        style.linewidth = penWidth;
    StrokePath pen;
    pen.setWidth(float(style.linewidth));
    bool begun = false;
    for (const QString &point : points.split(QLatin1Char(';'))) {
        const QStringList numbers = point.split(QLatin1Char(','));
        if (numbers.size() != 3)
            continue;
        const auto number = [&](int i) { return numbers[i].toInt(); };
        const float left = float(x + number(0) * across), top = float(y + number(1) * down);
        const float pressure = float(number(2)) / 100;
        begun ? pen.addPoint(left, top, pressure) : pen.beginStroke(left, top, pressure);
        begun = true;
    }
    if (begun)
        pen.flush();
    return add({ page, pen.path, style, QImage() });
}

// ---- the view ----

// Without its transparency: where strokes cross, a pale colour stays as it is.
void HWWacom::fill(QImage *picture, const Ink &ink, const QPainterPath &path) const
{
    QPainter painter(picture);
    painter.setClipRect(pageOnViewport(view(), ink.page));
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setTransform(pageTransform(view(), ink.page), true);
    painter.fillPath(path, QColor(ink.style.color.rgb()));
}

void HWWacom::drawAnew(Ink *ink)
{
    const double density = view()->devicePixelRatioF();
    ink->picture = QImage(view()->viewport()->size() * density, QImage::Format_ARGB32_Premultiplied);
    ink->picture.setDevicePixelRatio(density);
    ink->picture.fill(Qt::transparent);
    fill(&ink->picture, *ink, ink->path);
    if (ink != &m_ink || !m_writing)
        return;
    m_pen.first = 0;
    m_pen.flush();
}

void HWWacom::paint(QPainter *painter)
{
    for (Ink *ink : { &m_dry, &m_ink }) {
        if (!ink->page)
            continue;
        if (ink->picture.isNull())
            drawAnew(ink);
        QImage seen = ink->picture;
        if (ink == &m_ink && m_writing)
            fill(&seen, *ink, m_pen.path);
        painter->setOpacity(ink->style.color.alphaF());
        painter->drawImage(QPoint(), seen);
    }
}

void HWWacom::pictureCame(int page)
{
    if (page != m_dry.page)
        return;
    m_dry = Ink();
    view()->viewport()->update();
}

void HWWacom::activate(int)
{
    keep();
    m_isTablet = false;
}

void HWWacom::documentEnds()
{
    m_rest.stop();
    m_writing = false;
    m_pen.path = QPainterPath();
    m_pen.first = 0;
    m_ink = m_dry = Ink();
}
