/*
 * Turns nested Node elements of an XML text into a tree whose rows are painted here from scratch.
 * readDataString() builds the items and keeps on each whether it is to stand open; Tree::drawRow()
 * then paints a row from its label, its child count, the selection and the pointer's place. A
 * click opens or closes a row. The setters change flags that drawRow() reads.
 */
#include "ui/widgets/KWListView.h"

#include <QHeaderView>
#include <QPainter>
#include <QVBoxLayout>
#include <QXmlStreamReader>

#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

namespace {

// Reading goes on while at most 64 nodes are open. The 65th nested node is still added, then the
// loop ends and the rest of the text is left unread.
const int deepest = 64;

struct StateColors {
    QColor normal, selected, hover;

    const QColor &of(bool isSelected, bool isHovered) const
    {
        return isSelected ? selected : isHovered ? hover : normal;
    }
};

} // namespace

class KWListView::Tree : public QTreeWidget {
public:
    explicit Tree(QWidget *parent)
        : QTreeWidget(parent)
    {
        setFrameShape(NoFrame);
        setHeaderHidden(true);
        setIndentation(dpiScaled(20));
        setMouseTracking(true);
        setUniformRowHeights(true);
        // A click toggles the row already; Qt's own expanding by double click would toggle it once
        // more.
        setExpandsOnDoubleClick(false);
        setStyleSheet(QStringLiteral("QTreeView { background: transparent; border: none; outline: 0; }"));
        connect(this, &QTreeWidget::itemClicked, this,
            [](QTreeWidgetItem *item) { item->setExpanded(!item->isExpanded()); });
    }

    StateColors back{ Qt::transparent, QColor(0xEA, 0xF1, 0xFE), QColor(0xF3, 0xF5, 0xF9) };
    StateColors text{ QColor(0x33, 0x33, 0x33), QColor(linkText), QColor(0x33, 0x33, 0x33) };
    QColor lineColor{ 0xE5, 0xE5, 0xE5 };
    bool iconGround = true, lines = true, info = true;

protected:
    // The base version is not called, so branches, icons and delegates are not painted; what a row
    // is to show must be drawn here.
    void drawRow(
        QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const bool selected = selectionModel()->isSelected(index);
        const bool hovered = indexAt(viewport()->mapFromGlobal(pointerPlace())) == index && underMouse();
        const QRect row(0, option.rect.top(), viewport()->width(), option.rect.height());
        painter->fillRect(row, back.of(selected, hovered));
        if (lines)
            painter->fillRect(row.left(), row.bottom(), row.width(), 1, lineColor);

        const int rows = model()->rowCount(index);
        // The text starts 4 right of the item's rect, and the arrow stands in the indentation
        // before it. At scale 1 a top row has its rect at 20: the text begins at 24, the arrow at
        // 24 - 12 - 6 = 6.
        QRect room = row.adjusted(visualRect(index).left() + dpiScaled(4), 0, -dpiScaled(8), 0);
        if (rows > 0) {
            const int side = dpiScaled(12);
            const QRect arrow(room.left() - side - dpiScaled(6), row.center().y() - side / 2, side, side);
            if (iconGround)
                painter->fillRect(arrow.adjusted(-2, -2, 2, 2), lineColor);
            const QString picture = isExpanded(index) ? QStringLiteral("dialog/down.svg")
                                                      : QStringLiteral("dialog/right.svg");
            painter->drawPixmap(arrow.topLeft(), svgPixmap(themeFile(picture), side, side));
            if (info) {
                painter->setPen(QColor(quietText));
                painter->drawText(room, Qt::AlignRight | Qt::AlignVCenter, QString::number(rows));
            }
        }
        painter->setPen(text.of(selected, hovered));
        painter->drawText(room, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
            painter->fontMetrics().elidedText(
                index.data().toString(), Qt::ElideRight, room.width() - dpiScaled(24)));
    }
};

KWListView::KWListView(QWidget *parent)
    : QWidget(parent)
    , m_tree(new Tree(this))
{
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(m_tree);
}

void KWListView::readDataString(const QString &xml)
{
    m_tree->clear();
    QXmlStreamReader reader(xml);
    QList<QTreeWidgetItem *> open; // the nodes around the current one
    // Malformed XML makes atEnd() true as well; the rows read until then stay.
    while (!reader.atEnd() && open.size() <= deepest) {
        reader.readNext();
        if (reader.name() != QLatin1String("Node"))
            continue;
        if (reader.isEndElement() && !open.isEmpty()) {
            // The start element left the state in UserRole, since the item had no children to show
            // at that time.
            open.last()->setExpanded(open.last()->data(0, Qt::UserRole).toBool()); // only rows with rows open
            open.removeLast();
        } else if (reader.isStartElement()) {
            auto *item = open.isEmpty() ? new QTreeWidgetItem(m_tree) : new QTreeWidgetItem(open.last());
            item->setText(0, reader.attributes().value(QLatin1String("label")).toString());
            item->setSizeHint(0, QSize(0, dpiScaled(28)));
            // A missing attribute, or a value other than 0, leaves the row closed.
            const bool expanded = reader.attributes().value(QLatin1String("collapse")) == QLatin1String("0");
            item->setData(0, Qt::UserRole, expanded);
            open.append(item);
        }
    }
}

void KWListView::setIconBgcVisible(bool visible) { m_tree->iconGround = visible; }

void KWListView::setLineVisible(bool visible) { m_tree->lines = visible; }

void KWListView::setInfoVisible(bool visible) { m_tree->info = visible; }
