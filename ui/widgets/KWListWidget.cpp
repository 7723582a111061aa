/*
 * Tells its owner which pictures are in sight while the user scrolls, and follows the mouse for
 * dragging a row or the frame within a picture. Scrolling and resizing lead to
 * updateVisibleItems(), which drops icons out of sight and announces the rest. A press notes the
 * row, moves set m_dragSource and m_dropRow, and the release emits clicked(). Both rows stay set
 * after it for the owner to read, until clearDrag() or a new press.
 */
#include "ui/widgets/KWListWidget.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

#include "ui/widgets/KWThumbnailDelegate.h"
#include "ui/widgets/KWTools.h"

KWListWidget::KWListWidget(QWidget *parent)
    : QListWidget(parent)
{
    loadStyleSheet(this, QStringLiteral("qss/qlistwidget.qss"));
    addStyleSheet(this, QStringLiteral("qss/qscrollbar.qss"));
    setItemDelegate(new KWThumbnailDelegate(this));
    m_pause.setInterval(50);
    m_settle.setInterval(300);
    for (QTimer *timer : { &m_pause, &m_settle })
        timer->setSingleShot(true);
    connect(&m_settle, &QTimer::timeout, this, &KWListWidget::updateVisibleItems);
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, &KWListWidget::onScrolled);
    connect(horizontalScrollBar(), &QScrollBar::valueChanged, this, &KWListWidget::onScrolled);
}

void KWListWidget::updateVisibleItems()
{
    m_visible.clear();
    for (int row = 0; row < count(); ++row) {
        QListWidgetItem *entry = item(row);
        if (visualItemRect(entry).intersects(viewport()->rect()))
            m_visible.append(entry);
        else if (!entry->icon().isNull())
            entry->setIcon(QIcon());
    }
    emit viewItemsUpdated();
}

void KWListWidget::onScrolled()
{
    // Restarted by each scroll, so the last position is updated even if it falls into the pause.
    // Scrolls at 0, 20, 40 and 60 ms update at 0 and 60, and once more at 360.
    m_settle.start();
    if (m_pause.isActive())
        return;
    m_pause.start();
    updateVisibleItems();
}

void KWListWidget::setThumbSize(int row, const QSize &size)
{
    // Kept by row number, not by item, so moved or removed rows need their sizes set anew.
    m_thumbSizes[row] = size;
    viewport()->update();
}

void KWListWidget::clearThumbSizes() { m_thumbSizes.clear(); }

void KWListWidget::clearDrag()
{
    m_dragSource = m_dropRow = -1;
    unsetCursor();
    viewport()->update();
}

QRect KWListWidget::frameRect(const QModelIndex &index) const
{
    // The role's rect counts from the picture's corner: (10, 20) in a picture at (100, 50) is
    // (110, 70) in the viewport. Without one the result is empty and contains no point.
    const QRect frame = index.data(FrameRole).toRect();
    const QRect picture = KWThumbnailDelegate::pictureRect(visualRect(index), thumbSize(index.row()));
    return frame.isEmpty() ? QRect() : frame.translated(picture.topLeft());
}

// The row before which a row that is let go here would stand.
int KWListWidget::gapAt(const QPoint &pos) const
{
    for (int row = 0; row < count(); ++row) {
        if (pos.y() < visualItemRect(item(row)).center().y())
            return row;
    }
    return count();
}

void KWListWidget::mousePressEvent(QMouseEvent *event)
{
    if (event->button() == Qt::RightButton)
        return; // asks for the menu when released, and selects nothing
    clearDrag();
    const QModelIndex index = indexAt(event->pos());
    m_pressedRow = event->button() == Qt::LeftButton ? index.row() : -1;
    m_inFrame = m_pressedRow >= 0 && frameRect(index).contains(event->pos());
    m_last = event->pos();
    QListWidget::mousePressEvent(event);
}

void KWListWidget::mouseMoveEvent(QMouseEvent *event)
{
    if (!(event->buttons() & Qt::LeftButton) || m_pressedRow < 0) {
        const QRect frame = frameRect(indexAt(event->pos()));
        viewport()->setCursor(frame.contains(event->pos()) ? Qt::OpenHandCursor : Qt::ArrowCursor);
        QListWidget::mouseMoveEvent(event);
        return;
    }
    const QPoint delta = event->pos() - m_last;
    if (m_inFrame) {
        m_last = event->pos();
        emit moveItem(delta);
    } else if (m_dragSource >= 0 || delta.manhattanLength() >= QApplication::startDragDistance()) {
        // m_last is still the place of the press here, so the distance counts from there; once
        // begun, the drag goes on near it too.
        m_dragSource = m_pressedRow;
        const int gap = gapAt(event->pos());
        // The gaps on both sides of the dragged row would leave it in place: for row 2, gaps 2 and
        // 3 give -1, gap 4 gives 4.
        m_dropRow = gap == m_dragSource || gap == m_dragSource + 1 ? -1 : gap;
        setCursor(Qt::ClosedHandCursor);
        viewport()->update();
    }
}

void KWListWidget::mouseReleaseEvent(QMouseEvent *event)
{
    if (event->button() == Qt::RightButton) {
        if (contextMenuPolicy() != Qt::CustomContextMenu) // with it, Qt has sent the signal itself
            emit customContextMenuRequested(event->pos());
        return;
    }
    m_pressedRow = -1;
    m_inFrame = false;
    if (m_dragSource < 0) {
        QListWidget::mouseReleaseEvent(event);
        return;
    }
    // The base class saw the press but not this release, so its state is ended here.
    setState(NoState);
    const QModelIndex source = model()->index(m_dragSource, 0);
    viewport()->update();
    emit clicked(source); // the owner carries out the pending move
}

void KWListWidget::paintEvent(QPaintEvent *event)
{
    QListWidget::paintEvent(event);
    if (m_dragSource < 0 || m_dropRow < 0 || count() == 0)
        return;
    const bool last = m_dropRow >= count();
    // Past the last row there is none to stand before; the line goes below the last one.
    const QRect row = visualItemRect(item(last ? count() - 1 : m_dropRow));
    const int line = dpiScaled(2);
    QPainter(viewport())
        .fillRect(row.left() + dpiScaled(8), (last ? row.bottom() : row.top()) - line / 2,
            row.width() - dpiScaled(16), line, QColor(0x3B, 0x86, 0xF5));
}

void KWListWidget::resizeEvent(QResizeEvent *event)
{
    QListWidget::resizeEvent(event);
    m_settle.start();
}
