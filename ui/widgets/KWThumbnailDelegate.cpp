#include "ui/widgets/KWThumbnailDelegate.h"

#include <QPainter>

#include "ui/widgets/KWListWidget.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

namespace {

const int textHeight = 26;

} // namespace

KWThumbnailDelegate::KWThumbnailDelegate(KWListWidget *list)
    : QStyledItemDelegate(list)
    , m_list(list)
{
}

QRect KWThumbnailDelegate::pictureRect(const QRect &row, const QSize &picture)
{
    QRect place(QPoint(0, 0), picture);
    place.moveCenter(row.adjusted(0, 0, 0, -dpiScaled(textHeight)).center());
    return place;
}

void KWThumbnailDelegate::paint(
    QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const QSize size = m_list->thumbSize(index.row());
    if (size.isEmpty()) {
        QStyledItemDelegate::paint(painter, option, index);
        return;
    }
    const QRect picture = pictureRect(option.rect, size);
    const bool selected = option.state & QStyle::State_Selected;
    painter->save();
    painter->fillRect(picture, Qt::white);
    const QIcon icon = qvariant_cast<QIcon>(index.data(Qt::DecorationRole));
    if (!icon.isNull())
        icon.paint(painter, picture);
    painter->setPen(selected ? QColor(0x3B, 0x86, 0xF5) : QColor(0xD0, 0xD5, 0xDD));
    painter->drawRect(picture.adjusted(-1, -1, 0, 0));

    const QRect frame = index.data(KWListWidget::FrameRole).toRect();
    if (!frame.isEmpty()) {
        const int line = dpiScaled(2);
        painter->setPen(QPen(QColor(0x3B, 0x86, 0xF5), line, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
        painter->drawRect(QRectF(frame.translated(picture.topLeft()))
                              .adjusted(line / 2., line / 2., -line / 2., -line / 2.));
    }
    painter->setPen(selected ? QColor(linkText) : QColor(quietText));
    const QRect text(option.rect.left(), option.rect.bottom() + 1 - dpiScaled(textHeight),
        option.rect.width(), dpiScaled(textHeight));
    painter->drawText(text, Qt::AlignCenter, index.data().toString());
    painter->restore();
}
