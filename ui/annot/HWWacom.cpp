/*
 * Collects pen or mouse strokes in page coordinates and turns them into one tablet annotation.
 * Events of both devices end in penDown, penMove and penUp, which feed m_pen; endStroke moves the
 * finished outline into m_ink and starts the rest timer. keep hands m_ink to add and, if the
 * document took it, to m_dry, which shows it until the page's picture comes. m_ink.picture is a
 * cache that paint has rebuilt when it is null. insertHandWriting goes straight to add, past m_ink
 * and the timer.
 */
#include "ui/annot/HWWacom.h"

#include <utility>

#include "base/KWWaiting.h"
#include "document/IKWDocAnnotManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"

HWWacom::HWWacom(IKWDocViewScene *view)
    : ViewLayer(view)
{
    followPen(view->viewport(), [view] { return view->mouseMode() == AnnotTool; });
    m_rest.setSingleShot(true);
    m_rest.setInterval(1000);
    connect(&m_rest, &QTimer::timeout, this, [this] {
        if (waitsForWork(this->view()))
            m_rest.start(); // the document takes nothing now
        else
            keep();
    });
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
        // Mouse events carry no pressure, so fixed values stand in: 0.5 on press, 1 on moves, 0 on
        // release.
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
    const stAnnotParam &style = *annots()->annotStyle();
    // One annotation has one page, colour and width. When any of them differs, the waiting strokes
    // become an annotation of their own before this one begins.
    if (m_ink.page
        && (m_ink.page != page || m_ink.style.color != style.color
            || m_ink.style.linewidth != style.linewidth))
        keep();
    // mayAnnotate is asked for the first stroke only; those that join waiting ink go without it.
    if (page < 1 || (!m_ink.page && !mayAnnotate(view())))
        return;
    if (!m_ink.page)
        m_ink = { page, QPainterPath(), *annots()->annotStyle(), QImage() };
    // Under QPainterPath's default odd-even rule, places where strokes overlap could turn into
    // holes.
    m_ink.path.setFillRule(Qt::WindingFill);
    // If the timer ran out in the middle of a stroke, keep would cut it in two.
    m_rest.stop();
    m_pen.setWidth(float(m_ink.style.linewidth));
    m_pen.begin(view()->viewportToPagePoint(page, place), pressure);
    m_writing = true;
}

void HWWacom::penMove(QPointF place, double pressure)
{
    if (!m_writing)
        return;
    // The last argument follows the scale: 1.5 at scale 2, 6 at scale 0.5.
    m_pen.follow(view()->viewportToPagePoint(m_ink.page, place), pressure, 3 / double(document()->scale()));
    // Without a picture the next paint fills one from the paths. With one, the settled part goes
    // into it for good, and paint lays what is left in m_pen.path over a copy.
    if (m_ink.picture.isNull())
        m_pen.flush();
    else
        fill(&m_ink.picture, m_ink, m_pen.takeSettled());
    view()->updateLayers();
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
    // This has to follow the fill above: the picture lacks just the end of the stroke, while
    // m_ink.path needs all of it.
    m_pen.takeWhole();
    m_ink.path.addPath(m_pen.path);
    m_pen.path = QPainterPath();
    m_rest.start();
    if (!placeOf(m_ink).isEmpty() && !document()->isModified())
        document()->changeDocStatus(true); // it can be saved from now on
}

bool HWWacom::keyPress(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Escape || !m_writing)
        return false;
    m_writing = false; // this stroke goes, not those before
    m_pen.path = QPainterPath();
    // Settled parts of the dropped stroke are in the picture already, so it is rebuilt from
    // m_ink.path, which holds the strokes before.
    m_ink.picture = QImage();
    m_rest.start();
    view()->updateLayers();
    return true;
}

// ---- into the document ----

void HWWacom::keep()
{
    if (m_writing)
        endStroke();
    m_rest.stop();
    // m_ink is emptied before the document is touched, so another call of keep finds nothing to
    // add a second time.
    const Ink ink = std::exchange(m_ink, Ink());
    if (!annots() || placeOf(ink).isEmpty()) // a click writes nothing
        return;
    if (add(ink))
        m_dry.add(
            ink.page, [this, ink](QPainter *painter) { fill(painter, ink, ink.path, ink.style.color); });
    else
        showStatusTip(QStringLiteral("手写批注添加失败"), view());
    view()->updateLayers();
}

// The outline, as annotations take it.
static QString textOf(const QPainterPath &path)
{
    // A curve writes its letter once and then three points, as its two data elements add numbers
    // only: "M 10 20 B 11 20 12 21 13 22 ".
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
    // Cut to the page: ink from x = -10 to 30 gives a box from 0 to 30.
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
    // A width of 200 for a source of 100 gives the factor 2, so a point at 30 lands at x + 60.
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
        // Entries that do not have three fields are skipped, such as the empty one after a closing
        // semicolon. A field that is no number counts as 0.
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

void HWWacom::fill(QPainter *painter, const Ink &ink, const QPainterPath &path, const QColor &color) const
{
    // The clip is in px of the viewport and must be set before the transform, after which
    // coordinates are those of the page.
    painter->setClipRect(pageOnViewport(view(), ink.page));
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setTransform(pageTransform(view(), ink.page), true);
    painter->fillPath(path, color);
}

// Without its transparency: where strokes cross, a pale colour stays as it is.
void HWWacom::fill(QImage *picture, const Ink &ink, const QPainterPath &path) const
{
    if (path.isEmpty())
        return;
    QPainter painter(picture);
    fill(&painter, ink, path, QColor(ink.style.color.rgb()));
}

void HWWacom::drawAnew()
{
    const double density = view()->devicePixelRatioF();
    m_ink.picture = QImage(view()->viewport()->size() * density, QImage::Format_ARGB32_Premultiplied);
    m_ink.picture.setDevicePixelRatio(density);
    m_ink.picture.fill(Qt::transparent);
    fill(&m_ink.picture, m_ink, m_ink.path);
    // The new picture has none of the current stroke, so its settled parts must return to
    // m_pen.path for paint to show them.
    if (m_writing)
        m_pen.takeWhole();
}

void HWWacom::paint(QPainter *painter)
{
    m_dry.paint(painter, view());
    if (!m_ink.page)
        return;
    if (m_ink.picture.isNull())
        drawAnew();
    // Writing to the copy detaches it, so the unsettled end of the stroke, which the next move may
    // change, stays out of the cache.
    QImage seen = m_ink.picture;
    if (m_writing)
        fill(&seen, m_ink, m_pen.path);
    // The transparency is applied once to the opaque picture: at an alpha of 0.5, two crossing
    // strokes cover 0.5 and not 0.75.
    painter->setOpacity(m_ink.style.color.alphaF());
    painter->drawImage(QPoint(), seen);
}

void HWWacom::pictureCame(int page) { m_dry.pictureCame(view(), page); }

void HWWacom::activate(int)
{
    keep();
    m_isTablet = false;
}

void HWWacom::documentEnds()
{
    // Ink that still waits here is dropped, not added; finish and leave are the calls that keep
    // it. The timer stops first, so that it cannot call keep afterwards.
    m_rest.stop();
    m_writing = false;
    m_pen.path = QPainterPath();
    m_ink = Ink();
    m_dry.clear();
}
