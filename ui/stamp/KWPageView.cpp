#include "ui/stamp/KWPageView.h"

#include <QPainter>

#include "ui/widgets/KWTools.h"

KWPageView::KWPageView(QWidget *parent)
    : QWidget(parent)
{
}

QSize KWPageView::sizeHint() const { return QSize(dpiScaled(192), dpiScaled(270)); }

void KWPageView::setPixmap(const QPixmap &pixmap)
{
    m_pixmap = pixmap;
    update();
}

void KWPageView::resizeEvent(QResizeEvent *event)
{
    emit pixResize();
    QWidget::resizeEvent(event);
}

void KWPageView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(240, 240, 240));
    painter.drawRoundedRect(rect(), 10, 10);
    painter.fillRect(rect().adjusted(6, 6, -6, -6), QColor(217, 217, 217));
    if (m_pixmap.isNull())
        return;
    const QSize size = m_pixmap.size().scaled(width() - 16, height() - 16, Qt::KeepAspectRatio);
    painter.drawPixmap(
        QRect(QPoint((width() - size.width()) / 2, (height() - size.height()) / 2), size), m_pixmap);
}
