#include "ui/widgets/KWTabCaption.h"

#include <QEvent>
#include <QPainter>

#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

KWTabCaption::KWTabCaption(const QString &text, const QPixmap &picture, bool inColumn, QWidget *parent)
    : QAbstractButton(parent)
    , m_picture(picture)
    , m_inColumn(inColumn)
{
    setText(text);
    setCheckable(true);
    setFont(themeFont(14));
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::TabFocus);
    setAttribute(Qt::WA_Hover);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

void KWTabCaption::setInColumn(bool inColumn)
{
    m_inColumn = inColumn;
    updateGeometry();
    update();
}

QSize KWTabCaption::sizeHint() const
{
    const int picture = m_picture.isNull() ? 0 : dpiScaled(22);
    return QSize(fontMetrics().horizontalAdvance(text()) + picture + dpiScaled(28), dpiScaled(34));
}

// A dialog takes the pointer without a word.
void KWTabCaption::changeEvent(QEvent *event)
{
    if (event->type() == QEvent::ActivationChange && !isActiveWindow())
        setAttribute(Qt::WA_UnderMouse, false);
    QAbstractButton::changeEvent(event);
}

void KWTabCaption::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const QColor accent(0x3B, 0x86, 0xF5);
    const int margin = dpiScaled(14), line = dpiScaled(2);
    if (underMouse() && !isChecked()) // the colour is for the chosen one alone
        painter.fillRect(rect(), QColor(0xF1, 0xF4, 0xF9));
    QRect room = rect().adjusted(margin, 0, 0, 0);
    if (!m_picture.isNull()) {
        const int side = dpiScaled(16);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawPixmap(QRect(room.left(), (height() - side) / 2, side, side), m_picture);
        room.setLeft(room.left() + dpiScaled(22));
    }
    painter.setPen(isChecked() ? QColor(linkText) : QColor(0x33, 0x33, 0x33));
    painter.drawText(room, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine, text());
    if (hasFocus()) {
        painter.setPen(QPen(QColor(0x8D, 0x8D, 0x92), 1, Qt::DotLine));
        painter.drawRect(rect().adjusted(margin / 2, line, -margin / 2 - 1, -2 * line));
    }
    if (!isChecked())
        return;
    if (m_inColumn)
        painter.fillRect(width() - line, dpiScaled(6), line, height() - dpiScaled(12), accent);
    else
        painter.fillRect(margin, height() - line, width() - 2 * margin, line, accent);
}
