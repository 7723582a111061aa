#include "reader/frames/image/ImageViewScene.h"

#include <QPainter>

#include "document/IKWDocument.h"

void ImageViewScene::setDocument(IKWDocument *document)
{
    m_movie.stop();
    m_movie.setDevice(nullptr);
    m_file.close();
    KWDocViewScene::setDocument(document);
    if (!document || document->docType() != GifPicture)
        return;
    m_file.setData(document->urlContent());
    m_file.open(QIODevice::ReadOnly);
    m_movie.setDevice(&m_file);
    connect(
        &m_movie, &QMovie::frameChanged, viewport(), QOverload<>::of(&QWidget::update), Qt::UniqueConnection);
    m_movie.start();
}

void ImageViewScene::paintEvent(QPaintEvent *event)
{
    KWDocViewScene::paintEvent(event);
    if (m_movie.state() == QMovie::NotRunning)
        return;
    const QRect page(pagePixelsToViewport(1, QPointF()).toPoint(), pageRect(1).size());
    QPainter painter(viewport());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.fillRect(page, Qt::white);
    painter.drawPixmap(page, m_movie.currentPixmap());
}
