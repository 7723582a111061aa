/*
 * Draws one document tab and turns mouse input on it into signals; switching, closing and the menu
 * are left to whoever listens. The setters store a value and repaint, and those that change the
 * wanted width also call updateGeometry(), so that the layout asks sizeHint() again. closeRect()
 * gives the place of the cross to painting, hovering and clicking alike, so that what is seen and
 * what is hit stay the same. A left click on the cross closes only when press and release both
 * land there, which m_closePressed carries from one to the other.
 */
#include "ui/widgets/KWTitleBarTabItem.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

#include "ui/widgets/KWTools.h"

KWTitleBarTabItem::KWTitleBarTabItem(QWidget *parent)
    : QWidget(parent)
{
    // Without tracking, moves are reported only while a button is down, and the cross would not
    // light up under the pointer.
    setMouseTracking(true);
    setFont(themeFont(12));
}

void KWTitleBarTabItem::setText(const QString &text)
{
    m_text = text;
    updateGeometry();
    update();
}

void KWTitleBarTabItem::setTips(const QString &tips) { setToolTip(tips); }

void KWTitleBarTabItem::addFlags(int flags)
{
    m_flags |= flags;
    update();
}

void KWTitleBarTabItem::removeFlags(int flags)
{
    m_flags &= ~flags;
    update();
}

void KWTitleBarTabItem::setModified(bool modified)
{
    m_modified = modified;
    update();
}

void KWTitleBarTabItem::setClosable(bool closable)
{
    m_closable = closable;
    updateGeometry();
    update();
}

void KWTitleBarTabItem::setCurrent(bool current)
{
    m_current = current;
    update();
}

QSize KWTitleBarTabItem::sizeHint() const
{
    // At 96 dpi and usual text size a closable tab with a text 100 wide gets 164. One of 10 would
    // get 74 and is raised to 80; one of 300 is held at 200 and its text is elided in
    // paintEvent().
    const int wanted = fontMetrics().horizontalAdvance(m_text) + dpiScaled(m_closable ? 64 : 32);
    return QSize(qBound(dpiScaled(80), wanted, dpiScaled(200)), dpiScaled(30));
}

QRect KWTitleBarTabItem::closeRect() const
{
    const int side = dpiScaled(18);
    return QRect(width() - side - dpiScaled(6), (height() - side) / 2, side, side);
}

void KWTitleBarTabItem::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    if (m_current || m_hovered) {
        const int radius = dpiScaled(4);
        QPainterPath path;
        // The shape reaches one radius below the widget, where it is clipped, so only the upper
        // corners look round.
        path.addRoundedRect(QRectF(0, 0, width(), height() + radius), radius, radius);
        painter.fillPath(path, m_current ? QColor(Qt::white) : QColor(0xE4, 0xEA, 0xF4));
    }

    const bool crossShows = m_closable && (m_current || m_hovered);
    QRect room = rect().adjusted(dpiScaled(12), 0, -dpiScaled(crossShows ? 28 : 8), 0);
    if (m_flags & 3) {
        const int side = dpiScaled(14);
        const QPixmap lock = svgPixmap(themeFile(QStringLiteral("home/lock.svg")), side, side);
        painter.drawPixmap(room.left() - dpiScaled(2), (height() - side) / 2, lock);
        room.setLeft(room.left() + side + dpiScaled(2));
    }
    const QString caption = m_modified ? '*' + m_text : m_text;
    painter.setPen(QColor(0x33, 0x33, 0x33));
    // The alignment depends on m_closable, not on crossShows: else the text would jump sideways
    // when the pointer makes the cross appear.
    painter.drawText(room,
        (m_closable ? Qt::AlignLeft : Qt::AlignHCenter) | Qt::AlignVCenter | Qt::TextSingleLine,
        fontMetrics().elidedText(caption, Qt::ElideMiddle, room.width()));

    if (!crossShows)
        return;
    const QRectF close = closeRect();
    if (m_closeHovered) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(QColor(0, 0, 0, 28));
        painter.drawRoundedRect(close, dpiScaled(3), dpiScaled(3));
    }
    QRectF cross(0, 0, dpiScaled(8), dpiScaled(8));
    cross.moveCenter(close.center());
    // dpiScaled() gives whole numbers; scaling 12 and dividing by 10 keeps the pen at 1.2 pixels
    // for 96 dpi.
    painter.setPen(QPen(QColor(0x66, 0x66, 0x66), dpiScaled(12) / 10.0));
    painter.drawLine(cross.topLeft(), cross.bottomRight());
    painter.drawLine(cross.topRight(), cross.bottomLeft());
}

void KWTitleBarTabItem::mousePressEvent(QMouseEvent *event)
{
    // A press on the cross does not emit pressed(), so a tab can be closed without being chosen
    // first.
    m_closePressed = m_closable && event->button() == Qt::LeftButton && closeRect().contains(event->pos());
    if (event->button() == Qt::LeftButton && !m_closePressed)
        emit pressed();
}

void KWTitleBarTabItem::mouseMoveEvent(QMouseEvent *event)
{
    const bool over = m_closable && closeRect().contains(event->pos());
    if (over != m_closeHovered) {
        m_closeHovered = over;
        update();
    }
}

void KWTitleBarTabItem::mouseReleaseEvent(QMouseEvent *event)
{
    // Read and cleared before a signal goes out, as the item may be gone afterwards. Letting go
    // beside the cross cancels the close.
    const bool onClose = m_closePressed && closeRect().contains(event->pos());
    m_closePressed = false;
    // Both may end with this item's deletion: nothing may follow them.
    if (event->button() == Qt::RightButton)
        emit menuRequested(event->globalPos());
    else if (onClose || (event->button() == Qt::MiddleButton && m_closable && rect().contains(event->pos())))
        emit closeClicked();
}

void KWTitleBarTabItem::enterEvent(QEvent *)
{
    m_hovered = true;
    update();
}

void KWTitleBarTabItem::leaveEvent(QEvent *)
{
    // No move is reported outside the tab, so the mark of the cross has to be cleared here, too.
    m_hovered = m_closeHovered = false;
    update();
}

// A dialog takes the pointer without a word.
void KWTitleBarTabItem::changeEvent(QEvent *event)
{
    // leaveEvent() does not look at its argument, so this event can stand in for a real leave.
    if (event->type() == QEvent::ActivationChange && !isActiveWindow())
        leaveEvent(event);
    QWidget::changeEvent(event);
}
