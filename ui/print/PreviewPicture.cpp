/*
 * Draws one sheet of a layout as a small image, directly or on a worker thread. The picture asks
 * the layout for the parts of the sheet and has the document render them, with a painter whose
 * unit is one point of paper, so that the layout's places need no conversion. The thread class
 * gives each request its own stop flag: a new request sets the flag of the one before and drops
 * what still waits in the pool.
 */
#include "ui/print/PreviewPicture.h"

#include <QPainter>

#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"

static const int finer = 3; // else each thin line of a plan would be as wide as a pixel of this small picture

static void drawPart(
    QPainter *painter, IKWDocument *document, quint32 flags, double pixels, const PrintedPart &part)
{
    const double across = part.turned ? part.clip.height() : part.clip.width();
    KWPrintPageParams params;
    params.flags = flags;
    params.clip = part.clip;
    // From page pixels to image pixels: 800 px placed on 600 points, at 0.5 pixels a point, give
    // 600 / 800 * 0.5 * 3 = 1.125. A turned part has the clip's height along the width of its
    // place.
    params.scale = float(part.place.width() / across * pixels * finer);
    params.dpiX = params.dpiY = float(72 * pixels * finer);
    QImage image = document->printPage(part.page, params);
    image = image.scaled(image.size() / finer, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    painter->drawImage(part.place, part.turned ? image.transformed(QTransform().rotate(-90)) : image);
}

static void drawEdges(QPainter *painter, const QRectF &place, int across)
{
    // Width 0 keeps the line one pixel wide although the painter is scaled.
    painter->setPen(QPen(QColor(0x3B, 0x86, 0xF5), 0, Qt::DashLine));
    for (int i = 1; i < across; ++i) {
        const double x = place.left() + place.width() * i / across,
                     y = place.top() + place.height() * i / across;
        painter->drawLine(QPointF(x, place.top()), QPointF(x, place.bottom()));
        painter->drawLine(QPointF(place.left(), y), QPointF(place.right(), y));
    }
}

QImage PreviewPicture::draw() const
{
    QImage image(size * pixelRatio, QImage::Format_ARGB32_Premultiplied);
    image.setDevicePixelRatio(pixelRatio);
    image.fill(Qt::transparent);
    const QRectF room = QRectF(QPointF(), size).adjusted(4, 4, -4, -4);
    QRectF sheet(QPointF(), layout.sheet.scaled(room.size(), Qt::KeepAspectRatio));
    sheet.moveCenter(room.center());
    const double zoom = sheet.width() / layout.sheet.width();

    QPainter painter(&image);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.fillRect(sheet.adjusted(-1, -1, 1, 1), QColor(0xD2, 0xD7, 0xDF));
    painter.fillRect(sheet, Qt::white);
    painter.setClipRect(sheet);
    painter.translate(sheet.topLeft());
    painter.scale(zoom, zoom);
    PrintLayout shown = layout;
    // The page is laid out whole here instead of piece by piece, so position counts pages and not
    // sheets.
    if (layout.method == PrintLayout::PageOnSheets) {
        shown.method = PrintLayout::PageOnSheet;
        shown.scale = 0;
        shown.turns = false;
        shown.centred = true;
    }
    const int each = shown.method == PrintLayout::PagesOnSheet ? shown.rows * shown.columns : 1;
    const auto sizeOf = [this](int page) { return QSizeF(document->pageSize(page)); };
    // With two pages to a sheet, position 5 is on sheet 5 / 2 = 2.
    for (const PrintedPart &part : shown.partsOf(position / each, sizeOf)) {
        drawPart(&painter, document, flags, zoom * pixelRatio, part);
        if (layout.method == PrintLayout::PageOnSheets)
            drawEdges(&painter, part.place, layout.sheetsAcross);
    }
    return image;
}

PreviewThread::PreviewThread() { m_pool.setMaxThreadCount(1); }

PreviewThread::~PreviewThread()
{
    // The task uses m_showing, so it has to end before the members go.
    leave();
    m_pool.waitForDone();
}

void PreviewThread::draw(const PreviewPicture &picture, const Show &show)
{
    leave();
    m_latest = std::make_shared<KWProgress>();
    m_pool.start([this, picture, show, progress = m_latest] {
        watchProgress(progress.get());
        const QImage image = picture.draw();
        watchProgress(nullptr);
        // Held while show runs, so that leave() cannot return in the middle of it. For the same
        // reason show must not call draw() or leave(): this mutex cannot be locked twice by one
        // thread.
        const std::lock_guard<std::mutex> showing(m_showing);
        if (!progress->stopped)
            show(image);
    });
}

void PreviewThread::leave()
{
    const std::lock_guard<std::mutex> showing(m_showing);
    if (m_latest)
        m_latest->stopped = true;
    m_pool.clear();
}
