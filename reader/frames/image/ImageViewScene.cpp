/*
 * Shows a document's pages and, where the document can play, runs a QMovie over page 1.
 * setDocument puts the picture's bytes into a buffer that the movie reads, each new frame asks the
 * viewport to repaint, and paintEvent draws the current frame over what the base class painted.
 * Hiding pauses the movie and showing resumes it.
 */
#include "reader/frames/image/ImageViewScene.h"

#include <QPainter>

#include "base/PictureFile.h"
#include "document/IKWDocument.h"

ImageViewScene::ImageViewScene(IKWMainWindow *window, QWidget *parent)
    : KWDocViewScene(window, parent)
{
    // Queued, so the zoom changes only after the code that changed the page has returned.
    connect(this, &IKWDocViewScene::currentPageChanged, this, &ImageViewScene::fitPage, Qt::QueuedConnection);
}

// The pages of a TIFF may have any size.
void ImageViewScene::fitPage()
{
    const QSize size = document() ? document()->pageSize(currentPage()) : QSize();
    // The mode stays the same; setting it again applies it to a page of another size.
    if (size != m_fitted && zoomMode() >= FitWidth && zoomMode() <= FitPage)
        setZoomMode(zoomMode());
    m_fitted = size;
}

void ImageViewScene::setDocument(IKWDocument *document)
{
    // The movie lets go of the buffer before the buffer is closed, and the buffer is closed before
    // it takes new bytes, since QBuffer ignores setData while it is open.
    m_movie.stop();
    m_movie.setDevice(nullptr);
    m_file.close();
    KWDocViewScene::setDocument(document);
    if (!document || !document->can(KWDocAbility::Play))
        return;
    m_file.setData(document->urlContent());
    m_file.open(QIODevice::ReadOnly);
    m_movie.setFormat(pictureFormat(&m_file));
    m_movie.setDevice(&m_file);
    connect(
        &m_movie, &QMovie::frameChanged, viewport(), QOverload<>::of(&QWidget::update), Qt::UniqueConnection);
    m_movie.start();
}

void ImageViewScene::showEvent(QShowEvent *event)
{
    KWDocViewScene::showEvent(event);
    if (m_movie.state() == QMovie::Paused) // else there is none, which this would begin
        m_movie.setPaused(false);
}

void ImageViewScene::hideEvent(QHideEvent *event) // behind another tab
{
    KWDocViewScene::hideEvent(event);
    m_movie.setPaused(true);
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
    painter.drawPixmap(
        page, m_movie.currentPixmap().transformed(QTransform().rotate(document()->rotation())));
}
