#include "ui/widgets/KWTabCaption.h"

#include <QPainter>

#include "ui/widgets/KWTools.h"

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

void KWTabCaption::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const QColor accent(0x3B, 0x86, 0xF5);
    const int margin = dpiScaled(14), line = dpiScaled(2);
    QRect room = rect().adjusted(margin, 0, 0, 0);
    if (!m_picture.isNull()) {
        const int side = dpiScaled(16);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawPixmap(QRect(room.left(), (height() - side) / 2, side, side), m_picture);
        room.setLeft(room.left() + dpiScaled(22));
    }
    painter.setPen(isChecked() || underMouse() ? accent : QColor(0x33, 0x33, 0x33));
    painter.drawText(room, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine, text());
    if (!isChecked() && !hasFocus())
        return;
    const int inset = isChecked() ? 0 : dpiScaled(6); // focus alone shows a shorter line
    if (m_inColumn)
        painter.fillRect(
            width() - line, dpiScaled(6) + inset, line, height() - dpiScaled(12) - 2 * inset, accent);
    else
        painter.fillRect(margin + inset, height() - line, width() - 2 * (margin + inset), line, accent);
}
