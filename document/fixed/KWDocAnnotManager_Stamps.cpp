// Pictures as annotations, and marks for the editor that point at one character.
#include "document/fixed/KWDocAnnotManager.h"

#include <QPainter>

#include "base/KWLog.h"
#include "document/fixed/KWAnnotKinds.h"
#include "document/fixed/KWAnnotObjects.h"
#include "document/fixed/KWAnnotOutline.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/IKWDocTextManager.h"
#include "document/KWPng.h"

// ---- pictures ----

KWNewAnnot KWDocAnnotManager::stamp(int page, int annotType, const QPixmap &picture, const QRectF &place)
{
    // Kept in a variable of its own, because the engine gets only a pointer into these bytes.
    const QByteArray file = kwPngOrPhoto(picture.toImage());
    KWNewAnnot annot = create(page, annotType, place);
    if (!annot
        || kwEngine()->annot_set_image(
               annot.get(), file.constData(), file.size(), float(place.width()), float(place.height()))
            != KWPW_OK
        || !sign(annot.get()))
        return nullptr;
    return annot;
}

kwpw_annot *KWDocAnnotManager::addStampAnnot(
    QPoint topLeft, int page, const QPixmap &picture, int width, int height)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addStampAnnot() start"));
    // If stamp() fails, null goes straight into keep() and comes back as the null result.
    return keep(stamp(page, AnnotStamp, picture, QRect(topLeft, QSize(width, height))), page, AnnotNone);
}

kwpw_annot *KWDocAnnotManager::addChapterAnnot(QPoint topLeft, int page, const QPixmap &picture)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addChapterAnnot() start"));
    // From the picture's dots to its size on the page: 200 dots at a ratio of 2 become 100. The
    // lower bound of 1 keeps a ratio below that from enlarging it.
    const QSize size = picture.size() / qMax(1.0, picture.devicePixelRatio());
    const int announcedType = AnnotLink; // those who listen have always been told this number
    return keep(stamp(page, AnnotChapter, picture, QRect(topLeft, size)), page, announcedType);
}

bool KWDocAnnotManager::addAffixAnnot(QPoint topLeft, int page, const QPixmap &picture, int width, int height)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addAffixAnnot() start"));
    // The handle turns into true or false here; the new annotation stays on the page.
    return keep(stamp(page, AnnotAffix, picture, QRect(topLeft, QSize(width, height))), page, AnnotNone);
}

QPixmap PreSealPlacement::picture() const
{
    // About 11.8 dots for a millimetre, so 40 by 20 mm become 472 by 236 dots. At least 1 mm is
    // taken for each side, as one cannot paint on an empty pixmap, and 4000 dots a side limit the
    // memory.
    const double dotsPerMM = 300 / 25.4; // it is printed, too
    QPixmap picture(
        (QSizeF(qMax(1, widthMM), qMax(1, heightMM)) * dotsPerMM).toSize().boundedTo({ 4000, 4000 }));
    // A new pixmap has undefined content until it is filled.
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    const double line = 0.3 * dotsPerMM, pale = 0.25;
    // Drawn in by the width of the line, because the pen runs along the middle of the edge and its
    // outer half would be cut off.
    const QRectF frame = QRectF(picture.rect()).adjusted(line, line, -line, -line);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setOpacity(pale);
    painter.drawPixmap(frame, seal, seal.rect());
    // Only the seal is pale; frame and text need full strength again.
    painter.setOpacity(1);
    painter.setPen(QPen(QColor(0x59, 0x63, 0x70), line, Qt::DashLine));
    painter.drawRect(frame);
    // Measures the text at 100 pixels and scales it to fill 80 percent of the room, going by the
    // tighter side. For a room of 400 by 100 and a text of 200 by 120 the factors are 1.6 and
    // 0.67, so the font gets 66 pixels. It never drops below 1, as Qt wants a positive size.
    const auto write = [&](const QString &text, const QRectF &room) {
        QFont font = painter.font();
        font.setPixelSize(100);
        const QSizeF size = QFontMetricsF(font).size(0, text);
        font.setPixelSize(
            qMax(1, int(100 * qMin(room.width() * 0.8 / size.width(), room.height() * 0.8 / size.height()))));
        painter.setFont(font);
        painter.drawText(room, Qt::AlignCenter, text);
    };
    // The upper text stays above the middle and the name below it. In a frame 200 high they get 75
    // and about 67 of it.
    const double middle = frame.height() / 2;
    write(QStringLiteral("待签章"), frame.adjusted(0, middle / 4, 0, -middle));
    if (!name.isEmpty())
        write(name, frame.adjusted(0, middle, 0, -middle / 3));
    return picture;
}

bool KWDocAnnotManager::addPreSealAnnot(
    QPoint topLeft, int page, const PreSealPlacement &seal, int width, int height)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addPreSealAnnot() start"));
    // Name and seal id are set before keep(), so listeners find them already there when the
    // annotation is announced. If one cannot be set, the annotation is discarded on return.
    KWNewAnnot annot = stamp(page, AnnotPreSeal, seal.picture(), QRect(topLeft, QSize(width, height)));
    return annot && setAnnotParam(annot.get(), QStringLiteral("name"), seal.name)
        && setAnnotParam(annot.get(), QStringLiteral("sealID"), seal.id)
        && keep(std::move(annot), page, AnnotNone);
}

// In the middle of the page, in its own size.
bool KWDocAnnotManager::addHandwritingImage(const QPixmap &image, const QRectF &, int page)
{
    // Both byte arrays have names because the call below takes pointers into them. Without a style
    // the creator is empty.
    const QByteArray png = kwPng(image), creator = m_style ? m_style->creator.toUtf8() : QByteArray();
    const kwpw_result result = kwEngine()->add_picture_watermark(m_document->d->handle(),
        KWPW_ANNOT_PICTURE_WATERMARK, png.constData(), png.size(), image.width(), image.height(), 0, 0, 0, 1,
        1, 0, QByteArray::number(page).constData(), nullptr, creator.constData(), 1);
    if (result == KWPW_NOT_PROVIDED) { // PDF documents have stamps for it
        // The image keeps its size, and only its centre is moved to that of the page.
        QRect place(QPoint(), image.size());
        place.moveCenter(QRect(QPoint(), m_document->pageSize(page)).center());
        return keep(stamp(page, AnnotStamp, image, place), page, AnnotTablet);
    }
    if (result != KWPW_OK)
        return false;
    // The watermark never passes through keep(), so the change and the signal are given here by
    // hand.
    m_document->contentChanged();
    emit addAnnotSuccess(page, AnnotTablet);
    return true;
}

// ---- marks at a character ----

KWNewAnnot KWDocAnnotManager::drawRevision(int page, int annotType, QPoint point)
{
    // Asks for one character at the point. The mark then follows that character's box and not the
    // exact point, so a click beside the text makes nothing.
    const stTextChars under = m_document->textManager()->getText(page, point, 1, false);
    if (under.isEmpty()) {
        KW_DEBUG(KWLogAnnot, QStringLiteral("%1: there is no text").arg(annotType));
        return nullptr;
    }
    return draw(page, annotType, kwRevisionOutline(annotType, under.first().rect));
}

bool KWDocAnnotManager::addMoveInRevise(kwpw_annot *source, int x, int y, int page)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addMoveInRevise() start"));
    if (!m_style || !source)
        return false;
    // Until keep() takes it, each early return discards the new mark.
    KWNewAnnot target = drawRevision(page, AnnotMovedIn, { x, y });
    if (!target || !applyStyle(target.get()) || !sign(target.get()))
        return false;
    int sourcePage = 0;
    kwEngine()->annot_get_page_no(source, &sourcePage);
    // Stores the partner's id and its page counted from 0: page 3 is written as 2, and otherEnd()
    // adds the one again.
    const auto tie = [this](kwpw_annot *annot, kwpw_annot *other, int otherPage) {
        setAnnotParam(annot, QStringLiteral("ConnectID"), QString::number(kwEngine()->annot_get_id(other)));
        setAnnotParam(annot, QStringLiteral("index"), QString::number(otherPage - 1));
    };
    // Tied in both directions, so either mark leads to the other when one is deleted. It has to
    // come before keep(), since target is empty once it is moved.
    tie(source, target.get(), page);
    tie(target.get(), source, sourcePage);
    if (!keep(std::move(target), page, AnnotMovedIn))
        return false;
    emit annotChanged(sourcePage, AnnotMovedOut); // it says now where the text went
    KW_DEBUG(KWLogAnnot, QStringLiteral("addMoveInRevise() end"));
    return true;
}
