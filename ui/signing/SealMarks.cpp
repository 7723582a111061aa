/*
 * Draws the result of the last check over each seal and answers the mouse: tool tip, cursor and
 * context menu. The records are fetched afresh from the signature manager for each painting or
 * question, and the layer's own state is just the index of the selected one. Places are in page
 * coordinates and are converted to the viewport only for drawing. Without a document or manager
 * the list is empty and nothing is painted.
 */
#include "ui/signing/SealMarks.h"

#include "document/IKWDocSignatureManager.h"
#include "ui/signing/SignatureState.h"
#include "ui/widgets/KWTools.h"

QVector<stSignInfo> SealMarks::records() const
{
    QVector<stSignInfo> all;
    IKWDocSignatureManager *signatures = document() ? document()->signatureManager() : nullptr;
    for (int i = 0; signatures && i < signatures->recordCount(); ++i)
        all.append(signatures->recordAt(i));
    return all;
}

// The result points into the caller's vector, which must outlive it; that is why toolTip keeps its
// list in a variable. One record can have several places, and where seals overlap the first record
// wins.
const stSignInfo *SealMarks::recordAt(const QVector<stSignInfo> &records, int page, QPointF point) const
{
    for (const stSignInfo &record : records)
        for (const auto &[number, seal] : record.places)
            if (number == page && seal.contains(point.toPoint()))
                return &record;
    return nullptr;
}

void SealMarks::select(int index)
{
    m_selected = index;
    view()->updateLayers();
}

int SealMarks::under(int page, QPointF point)
{
    return recordAt(records(), page, point) ? HandOverItem : HandTool;
}

QString SealMarks::toolTip(int page, QPointF point)
{
    const QVector<stSignInfo> all = records();
    const stSignInfo *record = recordAt(all, page, point);
    return record ? QStringLiteral("%1\n%2").arg(record->displayName, signatureState(record->status).name())
                  : QString();
}

bool SealMarks::mousePress(QMouseEvent *event)
{
    // The test saves a repaint when nothing is selected. The click goes on to return false, as
    // does every press that opens no menu.
    if (event->button() == Qt::LeftButton && m_selected >= 0)
        select(-1);
    IKWDocSignatureManager *signatures = document()->signatureManager();
    const int page = view()->pageAt(event->pos());
    if (event->button() != Qt::RightButton || !signatures || page < 1)
        return false;
    const QPoint place = view()->viewportToPagePoint(page, event->pos()).toPoint();
    bool last = false;
    // Besides telling whether a signature is there, this call fills in `last`, which the menu
    // signal passes on.
    if (!signatures->signatureAt(page, place.x(), place.y(), &last))
        return false;
    emit view()->rightSignMenu(
        event->globalPos(), signatures->signatureProviderAt(page, place.x(), place.y()), last);
    return true;
}

void SealMarks::paint(QPainter *painter)
{
    const QVector<stSignInfo> all = records();
    // i is the manager's own index, the one select() takes, so records() must neither skip nor
    // reorder entries.
    for (int i = 0; i < all.size(); ++i)
        for (const auto &[page, place] : all[i].places)
            paintAt(painter, page, place, all[i], i == m_selected);
}

// The page itself has a question mark in the corner of a doubtful one (seal_mark.h). From afar nobody
// can read it, nor the text below.
static void paintDoubt(QPainter *painter, const QRectF &place, const QRect &seal)
{
    // The mark measures a fifth of the seal's longer side, but at most 5 mm, which is about 18.9
    // at 96 units to the inch. A seal 160 units long gets a share of 18.9 / 160 = 0.118; shown 80
    // pixels long, its mark is some 9.4 pixels. With no scaling that is below 12, so the icon is
    // drawn. The caller has ruled out empty places, so nothing is divided by zero.
    const double longest = qMax(place.width(), place.height()), most = 5 * 96 / 25.4;
    const double mark = qMin(0.2, most / longest) * qMax(seal.width(), seal.height());
    const int size = dpiScaled(16);
    if (mark < dpiScaled(12))
        painter->drawPixmap(
            seal.bottomRight() - QPoint(int(0.4 * mark) + size / 2, int(0.5 * mark) + size / 2),
            svgPixmap(themeFile(QStringLiteral("doubtful.svg")), size, size));
}

// Draws one place of one record. A doubtful one gets the question mark alone; a status below 0
// gets no mark, nor does a valid record of the kind "Sign". The selection is drawn in each of
// these cases.
void SealMarks::paintAt(
    QPainter *painter, int page, const QRectF &place, const stSignInfo &record, bool selected) const
{
    if (page > document()->pageCount() || place.isEmpty())
        return;
    // Should the view map the corners the other way round, normalized() puts them in order again;
    // the tests and frames below need that.
    const QRect seal = QRectF(view()->pagePointToViewport(page, place.topLeft()),
        view()->pagePointToViewport(page, place.bottomRight()))
                           .normalized()
                           .toRect();
    if (!seal.intersects(view()->viewport()->rect()))
        return;
    // A plain signature vouches for no picture, and a PDF document can give it any.
    if (record.status == SignatureDoubtful)
        paintDoubt(painter, place, seal);
    else if (record.status >= 0
        && (record.status != SignatureValid || record.signKind != QLatin1String("Sign")))
        paintMark(painter, seal, record);
    // Three pixels outside the seal, so that the dashed line doesn't cover the frame paintMark has
    // drawn on its edge.
    if (selected) {
        painter->setPen(QPen(QColor(135, 206, 235), 2, Qt::DashLine));
        painter->drawRect(seal.adjusted(-3, -3, 3, 3));
    }
}

// The page itself strikes wrong seals out; here it is said in words.
void SealMarks::paintMark(QPainter *painter, const QRect &seal, const stSignInfo &record) const
{
    const SignatureState &state = signatureState(record.status);
    const int size = dpiScaled(18);
    if (isWrong(record.status)) {
        painter->setFont(themeFont(13, QFont::Bold));
        // The padding counts towards the width: words 60 pixels wide make a band of 76, so a seal
        // narrower than that shows only the frame and the sign.
        QRect band = painter->fontMetrics().boundingRect(state.name()).adjusted(-8, -4, 8, 4);
        band.moveCenter(seal.center());
        if (band.width() <= seal.width()) { // a part of a seal at the edge has no room for words
            painter->fillRect(band, QColor(state.colour));
            painter->setPen(Qt::white);
            painter->drawText(band, Qt::AlignCenter, state.name());
        }
    }
    // Round what it vouches for: other seals may be pictures of the page.
    painter->setPen(QPen(QColor(state.colour), 1));
    painter->drawRect(seal);
    // Half the size is taken off both ways, which centres the sign on the top right corner.
    painter->drawPixmap(seal.topRight() - QPoint(size / 2, size / 2), state.pixmap(size));
}
