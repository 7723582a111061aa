// Paints the rows of a picture list: the picture, its frame and the text below it.
#ifndef UI_WIDGETS_KWTHUMBNAILDELEGATE_H
#define UI_WIDGETS_KWTHUMBNAILDELEGATE_H

#include <QStyledItemDelegate>

class KWListWidget;

// Rows without a picture size look like those of any list.
class KWThumbnailDelegate : public QStyledItemDelegate {
    Q_OBJECT
public:
    explicit KWThumbnailDelegate(KWListWidget *list);

    // Where the picture stands in a row that takes `row`.
    static QRect pictureRect(const QRect &row, const QSize &picture);

    void paint(
        QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;

private:
    KWListWidget *m_list;
};

#endif
