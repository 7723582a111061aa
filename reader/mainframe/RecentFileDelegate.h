// A row of the recent documents: picture, name above path, time, and a cross that shows under the mouse.
#ifndef READER_MAINFRAME_RECENTFILEDELEGATE_H
#define READER_MAINFRAME_RECENTFILEDELEGATE_H

#include <functional>

#include <QStyledItemDelegate>

class RecentFileDelegate : public QStyledItemDelegate {
    Q_OBJECT
public:
    enum Role { Path = Qt::UserRole, Suffix, Time };

    using QStyledItemDelegate::QStyledItemDelegate;

    std::function<void(const QString &path)> onOpen, onRemove;

    void paint(
        QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;

protected:
    bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
        const QModelIndex &index) override;

private:
    static QRect crossRect(const QRect &row);
};

#endif
