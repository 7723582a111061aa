/*
 * A tree in the look of the theme that shows a text while no row is to be seen. Menu requests, by
 * mouse or by key, reach the owner through customContextMenuRequested(), whose position is
 * relative to the viewport. Enter is reported as a click on the current row, so owners need to
 * handle only itemClicked().
 */
#include "ui/widgets/KWTreeWidget.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>

#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

KWTreeWidget::KWTreeWidget(QWidget *parent)
    : QTreeWidget(parent)
{
    loadStyleSheet(this, QStringLiteral("qss/qtreewidget.qss"));
    addStyleSheet(this, QStringLiteral("qss/qscrollbar.qss"));
    setIndentation(dpiScaled(18));
}

void KWTreeWidget::setEmptyText(const QString &text)
{
    m_emptyText = text;
    viewport()->update();
}

void KWTreeWidget::paintEvent(QPaintEvent *event)
{
    QTreeWidget::paintEvent(event);
    // Asks for a row at the corner rather than for the number of items, so the text also appears
    // when all rows are hidden.
    if (indexAt({ 0, 0 }).isValid())
        return;
    QPainter painter(viewport());
    painter.setPen(QColor(quietText));
    const int margin = dpiScaled(12);
    painter.drawText(viewport()->rect().adjusted(margin, dpiScaled(40), -margin, 0),
        Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap, m_emptyText);
}

void KWTreeWidget::mousePressEvent(QMouseEvent *event)
{
    // The base class would change the selection at a right press.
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
    // Uses the visible part of a row that is wider than the view. Without a current item the empty
    // rectangle gives the upper left corner.
    const QRect row = currentItem() ? visualItemRect(currentItem()) : QRect();
    emit customContextMenuRequested((row & viewport()->rect()).center());
}

void KWTreeWidget::keyPressEvent(QKeyEvent *event)
{
    // Slots that run during the key's handling may delete the tree; after that no member may be
    // touched.
    const QPointer<KWTreeWidget> alive(this);
    const bool enters = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    QTreeWidget::keyPressEvent(event);
    // An Enter that leaves the tree editing belongs to the editor and is no click.
    if (enters && alive && currentItem() && state() != EditingState)
        emit itemClicked(currentItem(), 0);
}
