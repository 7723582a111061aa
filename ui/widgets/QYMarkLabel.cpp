/*
 * Draws the label as usual, then repeats a pale text across it in slanted rows. An empty text
 * leaves the plain label.
 */
#include "ui/widgets/QYMarkLabel.h"

#include <QPainter>
#include <QtMath>

#include "ui/widgets/KWTools.h"

QYMarkLabel::QYMarkLabel(QWidget *parent, Qt::WindowFlags flags)
    : QLabel(parent, flags)
{
}

void QYMarkLabel::setLabelText(const QString &text)
{
    m_mark = text;
    update();
}

void QYMarkLabel::paintEvent(QPaintEvent *event)
{
    QLabel::paintEvent(event);
    if (m_mark.isEmpty())
        return;
    QPainter painter(this);
    QFont font(QStringLiteral("宋体"));
    font.setPixelSize(dpiScaled(16));
    painter.setFont(font);
    painter.setPen(QColor(128, 128, 128, 32));
    painter.translate(rect().center());
    painter.rotate(-30);
    // Half the diagonal, so that the turned rows still reach the corners: a label of 300 by 400
    // gives 250.
    const int reach = qCeil(std::hypot(width(), height()) / 2);
    const int step = painter.fontMetrics().horizontalAdvance(m_mark) + dpiScaled(48), line = dpiScaled(56);
    // Text stands above its y, so one row more fills the lower edge.
    for (int y = -reach, row = 0; y < reach + line; y += line, ++row) {
        for (int x = -reach - (row % 2) * step / 2; x < reach; x += step)
            painter.drawText(x, y, m_mark);
    }
}
