#include "ui/signing/SealMarks.h"

#include "document/IKWDocSignatureManager.h"
#include "ui/signing/SignatureState.h"
#include "ui/widgets/KWTools.h"

static void strikeOut(QPainter *painter, const QRectF &seal)
{
    const qreal arm = 0.3 * qMin(seal.width(), seal.height());
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(QPen(Qt::red, 0.3 * arm, Qt::SolidLine, Qt::FlatCap));
    painter->translate(seal.center());
    painter->drawLine(QPointF(-arm, -arm), QPointF(arm, arm));
    painter->drawLine(QPointF(arm, -arm), QPointF(-arm, arm));
    painter->restore();
}

// Its rectangle is the one on this page.
static int firstPage(const stSignInfo &record)
{
    return record.pages.section(QLatin1Char(','), 0, 0).toInt();
}

QVector<stSignInfo> SealMarks::records() const
{
    QVector<stSignInfo> all;
    IKWDocSignatureManager *signatures = document() ? document()->signatureManager() : nullptr;
    for (int i = 0; signatures && i < signatures->recordCount(); ++i)
        all.append(signatures->recordAt(i));
    return all;
}

const stSignInfo *SealMarks::recordAt(const QVector<stSignInfo> &records, int page, QPointF point) const
{
    for (const stSignInfo &record : records) {
        if (firstPage(record) == page && record.stampRect.contains(point.toPoint()))
            return &record;
    }
    return nullptr;
}

void SealMarks::select(int index)
{
    m_selected = index;
    view()->viewport()->update();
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
    if (event->button() == Qt::LeftButton && m_selected >= 0)
        select(-1);
    IKWDocSignatureManager *signatures = document()->signatureManager();
    const int page = view()->pageAt(event->pos());
    if (event->button() != Qt::RightButton || !signatures || page < 1)
        return false;
    const QPoint place = view()->viewportToPagePoint(page, event->pos()).toPoint();
    bool last = false;
    if (!signatures->signatureAt(page, place.x(), place.y(), &last))
        return false;
    emit view()->rightSignMenu(
        event->globalPos(), signatures->signatureProviderAt(page, place.x(), place.y()), last);
    return true;
}

void SealMarks::paint(QPainter *painter)
{
    const QVector<stSignInfo> all = records();
    for (int i = 0; i < all.size(); ++i) {
        const stSignInfo &record = all[i];
        const int page = firstPage(record);
        if (page < 1 || page > document()->pageCount() || record.stampRect.isEmpty())
            continue;
        const QRectF rect = record.stampRect;
        const QRect seal = QRectF(view()->pagePointToViewport(page, rect.topLeft()),
            view()->pagePointToViewport(page, rect.bottomRight()))
                               .normalized()
                               .toRect();
        if (!seal.intersects(view()->viewport()->rect()))
            continue;
        if (record.status >= 0)
            paintMark(painter, seal, record.status);
        if (i == m_selected) {
            painter->setPen(QPen(QColor(135, 206, 235), 2, Qt::DashLine));
            painter->drawRect(seal.adjusted(-3, -3, 3, 3));
        }
    }
}

void SealMarks::paintMark(QPainter *painter, const QRect &seal, int status) const
{
    const SignatureState &state = signatureState(status);
    const int size = dpiScaled(18);
    if (isWrong(status)) {
        if (!document()->can(KWDocAbility::CrossOutBrokenSeals))
            strikeOut(painter, seal);
        painter->setFont(themeFont(13, QFont::Bold));
        QRect band = painter->fontMetrics().boundingRect(state.name()).adjusted(-8, -4, 8, 4);
        band.moveCenter(seal.center());
        painter->fillRect(band, QColor(state.colour));
        painter->setPen(Qt::white);
        painter->drawText(band, Qt::AlignCenter, state.name());
    }
    painter->drawPixmap(seal.topRight() - QPoint(size / 2, size / 2), state.pixmap(size));
}
