/*
 * Shows a seal or stamp under the pointer before it is placed, and reports right clicks on
 * signatures that are already there. The setters only keep records; activate() turns the one for
 * the chosen tool into m_picture and m_size, so a new record or rotation shows after the next
 * activation. From then on each mouse move asks for a repaint, and paint() draws the picture at
 * the pointer. A null m_picture means that nothing is to be placed, and the usual cursor stays.
 */
#include "ui/view/KWDocViewSignature.h"

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "document/IKWDocSignatureManager.h"

static QPixmap pixmapOf(const QByteArray &data)
{
    QPixmap picture;
    picture.loadFromData(data);
    return picture;
}

QVector<int> KWDocViewSignature::mouseModes() const
{
    return { SealTool, CrossPageSealTool, DateStampTool, PreSealTool, RubberStampTool, NameStampTool,
        HandTool, HandOverItem, HandOverLink, TextTool }; // the last ones for the seals that are there
}

void KWDocViewSignature::setSealData(const stSealData &record)
{
    m_seal = record;
    m_hasSeal = true;
}

// The seal's picture; its size in the record follows the picture's shape.
QPixmap KWDocViewSignature::sealPicture()
{
    if (!m_seal.sealImage.isEmpty()) {
        const QPixmap picture = pixmapOf(m_seal.sealImage);
        if (!picture.isNull()) {
            // The picture is fitted into the record's size without distortion: 200 x 100 pixels in
            // 40 x 40 mm give the scale 0.2, so the record becomes 40 x 20 mm. sealData() hands
            // out these changed numbers, too.
            const float scale = qMin(m_seal.widthMM / picture.width(), m_seal.heightMM / picture.height());
            m_seal.widthMM = picture.width() * scale;
            m_seal.heightMM = picture.height() * scale;
        }
        return picture;
    }
    if (!m_seal.sealImageBase64.isEmpty())
        return pixmapOf(QByteArray::fromBase64(m_seal.sealImageBase64.toLatin1()));
    IKWOESManager *providers = kwGlobal() ? kwGlobal()->oesManager() : nullptr;
    KWOESSealData data;
    if (!providers || !providers->getSealData(m_seal.sealIndex, &data))
        return QPixmap();
    m_seal.widthMM = data.widthMM;
    m_seal.heightMM = data.heightMM;
    return pixmapOf(data.sealImage);
}

QSizeF KWDocViewSignature::fromMM(double width, double height) const
{
    return QSizeF(document()->mmConvertToPx(width), document()->mmConvertToPx(height));
}

void KWDocViewSignature::activate(int mode)
{
    leave();
    switch (mode) {
    case SealTool:
    case CrossPageSealTool:
        if (!m_hasSeal)
            return;
        // Comes before the size is worked out, since sealPicture() may change the millimetres in
        // the record.
        m_picture = sealPicture();
        m_size = fromMM(double(m_seal.widthMM), double(m_seal.heightMM));
        m_picture = m_picture.transformed(QTransform().rotate(m_rotation));
        // At 90 or 270 degrees the sides trade places: 40 x 20 mm stands as 20 x 40.
        if (m_rotation % 180 != 0)
            m_size.transpose();
        return;
    case DateStampTool:
        m_picture = m_chapterStamp.picture;
        m_size = m_picture.size();
        return;
    case PreSealTool:
        m_picture = m_preSeal.picture;
        m_size = fromMM(m_preSeal.widthMM, m_preSeal.heightMM);
        return;
    case RubberStampTool:
    case NameStampTool:
        m_picture = m_stamp.picture;
        m_size = m_stamp.customSize ? fromMM(m_stamp.widthMM, m_stamp.heightMM) : QSizeF(m_picture.size());
    }
}

void KWDocViewSignature::leave()
{
    if (!m_picture.isNull())
        view()->viewport()->update();
    // The scaled copy has to go, too: paint() renews it only when its size differs, and would show
    // the old picture for a new one of equal size.
    m_picture = m_scaled = QPixmap();
}

bool KWDocViewSignature::cursor(QCursor *cursor) const
{
    if (!m_picture.isNull())
        *cursor = Qt::BlankCursor; // the picture is the pointer
    return !m_picture.isNull();
}

bool KWDocViewSignature::mouseMove(QMouseEvent *)
{
    if (!m_picture.isNull())
        view()->viewport()->update();
    return !m_picture.isNull();
}

void KWDocViewSignature::paint(QPainter *painter)
{
    const QPoint pointer = view()->viewport()->mapFromGlobal(QCursor::pos());
    if (m_picture.isNull() || !view()->viewport()->rect().contains(pointer))
        return;
    const double density = view()->devicePixelRatioF();
    // In device pixels, to stay sharp on dense screens: 100 x 50 px at scale 1.5 and density 2
    // make 300 x 150 pixels, drawn 150 x 75 wide and high in the viewport.
    const QSize pixels = (m_size * double(document()->scale()) * density).toSize();
    if (pixels.isEmpty())
        return;
    if (m_scaled.size() != pixels) {
        m_scaled = m_picture.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        m_scaled.setDevicePixelRatio(density);
    }
    const QSizeF size = QSizeF(pixels) / density;
    // Multiplied, white parts of the picture leave the page as it is, and text shows through the
    // seal.
    painter->setCompositionMode(QPainter::CompositionMode_Multiply);
    painter->drawPixmap(pointer - QPoint(qRound(size.width() / 2), qRound(size.height() / 2)), m_scaled);
}

int KWDocViewSignature::under(int page, QPointF point)
{
    IKWDocSignatureManager *signatures = document()->signatureManager();
    const QPoint place = point.toPoint();
    return signatures && signatures->signatureAt(page, place.x(), place.y(), nullptr) ? HandOverItem
                                                                                      : HandTool;
}

bool KWDocViewSignature::mousePress(QMouseEvent *event)
{
    IKWDocSignatureManager *signatures = document()->signatureManager();
    const int page = view()->pageAt(event->pos());
    // Compares modes by number, so the order of the mode values matters here: those after TextTool
    // get no signature menu.
    if (event->button() != Qt::RightButton || view()->mouseMode() > TextTool || !signatures || page < 1)
        return false;
    const QPoint place = view()->viewportToPagePoint(page, event->pos()).toPoint();
    bool last = false;
    if (!signatures->signatureAt(page, place.x(), place.y(), &last))
        return false;
    emit view()->rightSignMenu(
        event->globalPos(), signatures->signatureProviderAt(page, place.x(), place.y()), last);
    return true;
}
