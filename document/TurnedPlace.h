#ifndef DOCUMENT_TURNEDPLACE_H
#define DOCUMENT_TURNEDPLACE_H

#include <QRectF>
#include <QTransform>

// Where a place lies after its page was turned in the document, as IKWDocument::pageTurned tells. px; the
// page is measured as it is now.
inline QRectF turnedPlace(const QRectF &place, int degrees, const QSizeF &page)
{
    const QSizeF before = degrees == 180 ? page : page.transposed();
    return (QTransform::fromTranslate(-before.width() / 2, -before.height() / 2)
        * QTransform().rotate(degrees) * QTransform::fromTranslate(page.width() / 2, page.height() / 2))
        .mapRect(place);
}

#endif
