/*
 * Paints the rows of the recent documents and turns a click into onOpen or onRemove with the row's
 * path. Painting and clicking both ask crossRect for the place of the cross, so what is seen and
 * what reacts stay together. Both callbacks must be set before clicks arrive, as an empty
 * std::function throws when called.
 */
#include "reader/mainframe/RecentFileDelegate.h"

#include <QMouseEvent>
#include <QPainter>

#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

QRect RecentFileDelegate::crossRect(const QRect &row)
{
    const int side = dpiScaled(24);
    // The 1 makes up for the centre being rounded down. At scale 1 a row of height 48 from y 0 has
    // its centre at 23, so the square starts at 12 and leaves 12 above and below.
    return { row.right() - dpiScaled(12) - side, row.center().y() - side / 2 + 1, side, side };
}

QSize RecentFileDelegate::sizeHint(const QStyleOptionViewItem &, const QModelIndex &) const
{
    // Asks for no width, since paint shortens the texts to the row it is given.
    return { 0, dpiScaled(48) };
}

void RecentFileDelegate::paint(
    QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const QRect row = option.rect;
    const bool hovered = option.state & QStyle::State_MouseOver;
    // Focus is shown when it was moved by keyboard, so a clicked row does not stay marked once the
    // mouse has left.
    const bool focused = option.state & QStyle::State_HasFocus
        && option.state & QStyle::State_KeyboardFocusChange;
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    if (hovered || focused) {
        painter->setPen(Qt::NoPen);
        painter->setBrush(QColor(0xF1, 0xF6, 0xFF));
        painter->drawRoundedRect(row, dpiScaled(4), dpiScaled(4));
    }

    const int side = dpiScaled(28), left = row.left() + dpiScaled(12);
    painter->drawPixmap(left, row.center().y() - side / 2,
        svgPixmap(suffixPicture(index.data(Suffix).toString()), side, side));

    const int textLeft = left + side + dpiScaled(12), timeWidth = dpiScaled(150);
    // In a row 400 wide at scale 1 the cross starts at 363 and the text at 52, which leaves 363 -
    // 150 - 52 - 16 = 145. The text thus ends at 197, 8 before the time column at 205.
    const int textWidth = crossRect(row).left() - timeWidth - textLeft - dpiScaled(16);
    const int half = row.height() / 2;
    // Has to be set before fontMetrics is asked, which measures with the painter's current font.
    painter->setFont(themeFont(14));
    painter->setPen(QColor(0x33, 0x33, 0x33));
    painter->drawText(QRect(textLeft, row.top() + dpiScaled(3), textWidth, half - dpiScaled(2)),
        Qt::AlignVCenter | Qt::TextSingleLine,
        painter->fontMetrics().elidedText(index.data().toString(), Qt::ElideMiddle, textWidth));
    painter->setFont(themeFont(12));
    painter->setPen(QColor(quietText));
    painter->drawText(QRect(textLeft, row.top() + half, textWidth, half - dpiScaled(4)),
        Qt::AlignVCenter | Qt::TextSingleLine,
        painter->fontMetrics().elidedText(index.data(Path).toString(), Qt::ElideMiddle, textWidth));
    painter->drawText(
        QRect(crossRect(row).left() - timeWidth - dpiScaled(8), row.top(), timeWidth, row.height()),
        Qt::AlignVCenter | Qt::AlignRight, index.data(Time).toString());

    if (hovered) {
        const QRect cross = crossRect(row);
        // The option tells that the mouse is over the row but not where, so the pointer is asked
        // for.
        const QPoint mouse = option.widget ? option.widget->mapFromGlobal(pointerPlace()) : QPoint();
        if (cross.contains(mouse)) {
            painter->setPen(Qt::NoPen);
            painter->setBrush(QColor(0xD9, 0xE5, 0xFA));
            painter->drawRoundedRect(cross, dpiScaled(3), dpiScaled(3));
        }
        const int inset = dpiScaled(8);
        const QRectF glyph = QRectF(cross).adjusted(inset, inset, -inset, -inset);
        painter->setPen(QPen(QColor(0x66, 0x66, 0x66), dpiScaled(1)));
        painter->drawLine(glyph.topLeft(), glyph.bottomRight());
        painter->drawLine(glyph.topRight(), glyph.bottomLeft());
    }
    painter->restore();
}

bool RecentFileDelegate::editorEvent(
    QEvent *event, QAbstractItemModel *, const QStyleOptionViewItem &option, const QModelIndex &index)
{
    // Acts on the release of the left button; false leaves other events to the view.
    if (event->type() != QEvent::MouseButtonRelease)
        return false;
    const auto *mouse = static_cast<QMouseEvent *>(event);
    if (mouse->button() != Qt::LeftButton)
        return false;
    // The path is taken from the model before the callback starts, so the callback may remove the
    // row.
    const bool remove = crossRect(option.rect).contains(mouse->pos());
    (remove ? onRemove : onOpen)(index.data(Path).toString());
    return true;
}
