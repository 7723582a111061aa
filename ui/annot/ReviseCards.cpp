/*
 * Turns the revision marks of a page into a column of cards and paints each card. Every card gets
 * a height and the top of its mark; then the cards are sorted, pushed down until none overlap,
 * pushed up from the page's lower edge, and last rearranged around the current mark. Measuring and
 * painting share the body rectangle, font size and wrapping flags, so a note's text fits the
 * height computed for it.
 */
#include "ui/annot/ReviseCards.h"

#include <algorithm>

#include <QFontMetrics>
#include <QPainter>

#include "document/IKWDocAnnotManager.h"
#include "ui/widgets/KWTools.h"

static const double cardWidth = 230, headerHeight = 24, lineHeight = 22, gap = 6;

static const int bodyFlags = Qt::AlignLeft | Qt::AlignTop | Qt::TextWrapAnywhere;

static QFont cardFont()
{
    QFont font = themeFont(12);
    font.setPixelSize(12); // the column is as large as the page
    return font;
}

bool ReviseCard::isNote() const
{
    return mark.annotType == AnnotCorrection || mark.annotType == AnnotInsertion
        || mark.annotType == AnnotReplacement;
}

QRectF ReviseCard::body() const { return place.adjusted(8, headerHeight + lineHeight, -8, -gap - 2); }

// All that a note says is read.
static double heightOf(const ReviseCard &card)
{
    if (!card.isNote())
        return card.isMovedText() ? 96 : 60;
    // Measured against the body of a card 96 px high, which is 214 px wide and 42 high: text that
    // needs 60 px gives 96 + 18 = 114, text up to 42 px leaves 96.
    const QRectF body = ReviseCard{ {}, 0, 0, QRectF(0, 0, cardWidth, 96) }.body();
    const int needed = QFontMetrics(cardFont())
                           .boundingRect(QRect(0, 0, int(body.width()), 1), bodyFlags, card.mark.remark)
                           .height();
    return 96 + qMax(0.0, needed - body.height());
}

// The others make way, each as little as it must.
static void putBesideMark(QVector<ReviseCard> *cards, int current, double pageHeight,
    const std::function<double(const QRectF &)> &markTop)
{
    const auto top = [&](int i) { return qMax(0.0, markTop(cards->at(i).mark.rect)); };
    QRectF &place = (*cards)[current].place;
    place.moveTop(qMax(0.0, qMin(top(current), pageHeight - place.height())));
    // Works outward from the current card, so each one meets a neighbour already settled. A card
    // above moves only if it is overlapped, and may end above 0.
    for (int i = current - 1; i >= 0; --i) {
        QRectF &above = (*cards)[i].place;
        above.moveBottom(qMin(cards->at(i + 1).place.top(), above.bottom()));
    }
    // These start again from the tops of their marks, so they may also rise; the page's end
    // doesn't hold them.
    for (int i = current + 1; i < cards->size(); ++i)
        (*cards)[i].place.moveTop(qMax(cards->at(i - 1).place.bottom(), top(i)));
}

QVector<ReviseCard> reviseCards(IKWDocAnnotManager *annots, int page, double pageHeight, kwpw_annot *current,
    const std::function<double(const QRectF &)> &markTop)
{
    QVector<ReviseCard> cards;
    for (const stAnnotProp &mark : annots->loadAnnot(page)) {
        if (!mark.handle || !mark.visible || !isRevision(mark.annotType))
            continue;
        ReviseCard card;
        card.mark = mark;
        if (card.isMovedText()) {
            card.otherId = annots->getAnnotParam(mark.handle, QStringLiteral("ConnectID")).toInt();
            // Counts pages from 0: "4" becomes page 5. Without it otherPage stays 0, which paint()
            // shows as a question mark.
            const QString index = annots->getAnnotParam(mark.handle, QStringLiteral("index"));
            card.otherPage = index.isEmpty() ? 0 : index.toInt() + 1;
        }
        card.place = QRectF(0, qMax(0.0, markTop(mark.rect)), cardWidth, heightOf(card));
        cards.append(card);
    }
    // Stable, so marks at the same height keep the order in which they were loaded.
    std::stable_sort(cards.begin(), cards.end(),
        [](const ReviseCard &a, const ReviseCard &b) { return a.place.top() < b.place.top(); });
    double free = 0; // down to here all is taken
    for (ReviseCard &card : cards) {
        card.place.moveTop(qMax(free, card.place.top()));
        free = card.place.bottom();
    }
    // Stops at the first card that fits, as those above don't overlap it. Cards of 96 px at 10,
    // 106 and 250 on a page of 300: the last moves to 204, the second ends at 202 and stays.
    double end = pageHeight; // from below, what stands over the edge moves up
    for (int i = cards.size() - 1; i >= 0 && cards[i].place.bottom() > end; --i) {
        cards[i].place.moveBottom(end);
        end = cards[i].place.top();
    }
    // Four cards of 96 px on a page of 300 leave the first at -84, so all go down by 84.
    const double over = cards.isEmpty() ? 0 : -cards.first().place.top();
    for (ReviseCard &card : cards)
        if (over > 0) // more than the page is high: from the top on, to be scrolled
            card.place.translate(0, over);
    for (int i = 0; current && i < cards.size(); ++i)
        if (cards[i].mark.handle == current)
            putBesideMark(&cards, i, pageHeight, markTop);
    return cards;
}

void ReviseCard::paint(QPainter *painter, bool isCurrent) const
{
    const QColor grey(0xC1, 0xC1, 0xC1), blue(0x3B, 0x86, 0xF5);
    // The gap is part of the place, so cards set edge to edge still show 6 px between them.
    const QRectF sheet = place.adjusted(0, 0, 0, -gap);
    painter->setPen(QPen(isCurrent ? blue : grey, 1));
    painter->setBrush(Qt::white);
    painter->drawRoundedRect(sheet, 3, 3);
    painter->fillRect(QRectF(sheet.topLeft(), QSizeF(sheet.width(), headerHeight)).adjusted(1, 1, -1, 0),
        isCurrent ? QColor(0xD5, 0xE5, 0xFC) : QColor(0xF2, 0xF2, 0xF4));
    QFont font = cardFont();
    painter->setFont(font);
    const QFontMetrics metrics(font);
    const auto write = [&](double top, double height, const QString &text, const QColor &color) {
        const QRectF line(sheet.left() + 8, sheet.top() + top, sheet.width() - 16, height);
        painter->setPen(color);
        painter->drawText(line, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
            metrics.elidedText(text, Qt::ElideRight, int(line.width())));
    };
    write(0, headerHeight, mark.creator + QStringLiteral("  ") + mark.modified, QColor(0x33, 0x33, 0x33));
    write(headerHeight, lineHeight, mark.typeName, blue);
    painter->setPen(isMovedText() ? Qt::red : QColor(0x33, 0x33, 0x33));
    font.setUnderline(isMovedText());
    painter->setFont(font);
    const QString other = otherPage > 0 ? QString::number(otherPage) : QStringLiteral("?");
    painter->drawText(body(), bodyFlags,
        mark.annotType == AnnotMovedIn        ? QStringLiteral("从第%1页移入").arg(other)
            : mark.annotType == AnnotMovedOut ? QStringLiteral("移出到第%1页").arg(other)
                                              : mark.remark);
}
