#include "ui/widgets/KWTreeWidget.h"

#include <QMouseEvent>

#include "ui/widgets/KWTools.h"

KWTreeWidget::KWTreeWidget(QWidget *parent)
    : QTreeWidget(parent)
{
    loadStyleSheet(this, QStringLiteral("qss/qtreewidget.qss"));
    addStyleSheet(this, QStringLiteral("qss/qscrollbar.qss"));
    setIndentation(dpiScaled(18));
}

void KWTreeWidget::mousePressEvent(QMouseEvent *event)
{
    if (event->button() != Qt::RightButton)
        QTreeWidget::mousePressEvent(event);
}

void KWTreeWidget::mouseReleaseEvent(QMouseEvent *event)
{
    if (event->button() != Qt::RightButton)
        QTreeWidget::mouseReleaseEvent(event);
    else if (contextMenuPolicy() != Qt::CustomContextMenu) // with it, Qt has sent the signal itself
        emit customContextMenuRequested(event->pos());
}
