// A list of pictures that are made only while they can be seen, and whose rows can be dragged to another
// place.
#ifndef UI_WIDGETS_KWLISTWIDGET_H
#define UI_WIDGETS_KWLISTWIDGET_H

#include <QListWidget>
#include <QTimer>

#include "base/KWExport.h"

// The owner fills the icons of visibleItems() on viewItemsUpdated(), and asks for a pending move when
// clicked() comes: the row dragSourceRow() goes before the row dropRow(); -1 means that nothing moves. An
// item's data role 257 is a frame within its picture; dragging it emits moveItem().
class KW_EXPORT KWListWidget : public QListWidget {
    Q_OBJECT
public:
    static constexpr int FrameRole = 257;

    explicit KWListWidget(QWidget *parent = nullptr);

    void updateVisibleItems(); // empties the icons of all items outside the viewport
    QList<QListWidgetItem *> visibleItems() const { return m_visible; }

    QSize thumbSize(int row) const { return m_thumbSizes.value(row); }
    void setThumbSize(int row, const QSize &size);
    void clearThumbSizes();

    int dragSourceRow() const { return m_dragSource; }
    int dropRow() const { return m_dropRow; }
    void clearDrag();

signals:
    void viewItemsUpdated();
    void moveItem(QPoint delta);

protected:
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    QRect frameRect(const QModelIndex &index) const; // in the viewport
    int gapAt(const QPoint &pos) const;
    void onScrolled();

    QList<QListWidgetItem *> m_visible;
    QMap<int, QSize> m_thumbSizes;
    QTimer m_pause;  // between two updates while scrolling
    QTimer m_settle; // after the last scroll
    int m_dragSource = -1;
    int m_dropRow = -1;
    int m_pressedRow = -1;
    bool m_inFrame = false;
    QPoint m_last;
};

#endif
