#include "ui/widgets/KWTreeWidget.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>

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

void KWTreeWidget::contextMenuEvent(QContextMenuEvent *event)
{
    if (event->reason() != QContextMenuEvent::Keyboard)
        return QTreeWidget::contextMenuEvent(event);
    scrollToItem(currentItem());
    const QRect row = currentItem() ? visualItemRect(currentItem()) : QRect();
    emit customContextMenuRequested((row & viewport()->rect()).center());
}

void KWTreeWidget::keyPressEvent(QKeyEvent *event)
{
    const QPointer<KWTreeWidget> alive(this);
    const bool enters = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    QTreeWidget::keyPressEvent(event);
    if (enters && alive && currentItem() && state() != EditingState)
        emit itemClicked(currentItem(), 0);
}
