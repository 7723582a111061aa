/*
 * Paints and sizes an application menu entry by itself: a picture, a text and an optional arrow.
 * Mouse and keyboard are treated alike, since both the pointer coming in and the focus arriving
 * emit entered() and give the same highlight. Arrow keys are left to the parent, while other keys
 * keep the usual button behaviour.
 */
#include "ui/ribbon/KWMenuItem.h"

#include <QKeyEvent>
#include <QPainter>

#include "ui/widgets/KWTools.h"

KWMenuItem::KWMenuItem(const QString &text, const QIcon &icon, const QSize &iconSize, QWidget *parent)
    : QAbstractButton(parent)
{
    setText(text);
    setIcon(icon);
    setIconSize(iconSize);
    setFont(themeFont(12));
    setAttribute(Qt::WA_Hover);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Maximum);
    setMinimumHeight(dpiScaled(18));
}

void KWMenuItem::setOpensPane(bool opens)
{
    m_opensPane = opens;
    update();
}

// The text starts at 36 and may run up to 20 before the right edge, which is the arrow's 12 plus
// its margin of 8. The hint keeps 36 on that side, so at this width the text stays clear of the
// arrow.
QSize KWMenuItem::sizeHint() const
{
    return QSize(fontMetrics().horizontalAdvance(text()) + dpiScaled(36 + 36), dpiScaled(30));
}

void KWMenuItem::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const bool active = isEnabled() && (underMouse() || hasFocus() || isChecked());
    if (active)
        painter.fillRect(rect(), QColor(0xF1, 0xF8, 0xFF));
    const QRect pictureRoom(dpiScaled(10), 0, dpiScaled(16), height());
    icon().paint(&painter,
        QRect(pictureRoom.center() - QPoint(iconSize().width(), iconSize().height()) / 2, iconSize()),
        Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
    painter.setPen(!isEnabled() ? QColor(0xA0, 0xA0, 0xA0)
            : active            ? QColor(0x3B, 0x86, 0xF5)
                                : QColor(0x33, 0x33, 0x33));
    painter.drawText(
        rect().adjusted(dpiScaled(36), 0, -dpiScaled(20), 0), Qt::AlignVCenter | Qt::TextSingleLine, text());
    if (m_opensPane) {
        const int side = dpiScaled(12);
        painter.drawPixmap(width() - side - dpiScaled(8), (height() - side) / 2,
            svgPixmap(themeFile(QStringLiteral("dialog/right.svg")), side, side));
    }
}

void KWMenuItem::enterEvent(QEvent *event)
{
    emit entered();
    QAbstractButton::enterEvent(event);
}

void KWMenuItem::focusInEvent(QFocusEvent *event)
{
    emit entered();
    QAbstractButton::focusInEvent(event);
}

// The four arrow keys have consecutive codes, so one range catches them; QAbstractButton would
// move the focus with them itself.
void KWMenuItem::keyPressEvent(QKeyEvent *event)
{
    if (event->key() >= Qt::Key_Left && event->key() <= Qt::Key_Down)
        event->ignore(); // the menu's, which knows the way
    else
        QAbstractButton::keyPressEvent(event);
}
