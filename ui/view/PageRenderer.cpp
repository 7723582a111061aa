/*
 * Keeps a list of wanted pictures and one of finished results, both behind m_lock, and works
 * through the first on its own thread. want replaces the list and wakes run, which takes the first
 * entry, draws it without the lock and stores the result for take. A drawing that was broken off
 * leaves no result. letGo ends the thread and then deletes the object.
 */
#include "ui/view/PageRenderer.h"

#include <algorithm>
#include <cmath>

#include "document/BesideWindow.h"
#include "document/IKWDocActionManager.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "document/RestDrawing.h"

static const int longDrawing = 50;        // milliseconds
static const unsigned long resting = 500; // the same, after which nobody scrolls any more

QSize pictureSize(QSize pageSize, double zoom, int rotation)
{
    // A page of 794 x 1123 at zoom 1.5 gives 1191 x 1685, as 1684.5 is rounded up; turned by 90 it
    // gives 1685 x 1191. The hundredth taken off keeps a rounding error in the zoom from adding a
    // pixel.
    const QSizeF size = QSizeF(rotation % 180 == 0 ? pageSize : pageSize.transposed()) * zoom;
    return QSize(int(std::ceil(size.width() - 0.01)), int(std::ceil(size.height() - 0.01)));
}

// The part of the page (px) whose picture has exactly these pixels. The document draws every pixel that the
// area touches, so the area ends a little inside the outermost ones.
static QRectF areaOf(const PagePicture &wanted)
{
    const QSize whole = pictureSize(wanted.pageSize, double(wanted.zoom), wanted.rotation);
    const QRectF part = QRectF(wanted.part).adjusted(0.25, 0.25, -0.25, -0.25);
    // The part is given as the page is shown, the document wants it unturned. For a page of 100 x
    // 200 at zoom 1, turned by 90, the part at (0, 0) of 50 x 20 comes from (0, 150) with 20 x 50,
    // leaving aside the quarter pixels.
    QRectF area = part;
    switch (wanted.rotation) {
    case 90:
        area = QRectF(part.top(), whole.width() - part.right(), part.height(), part.width());
        break;
    case 180:
        area.moveTopLeft(QPointF(whole.width() - part.right(), whole.height() - part.bottom()));
        break;
    case 270:
        area = QRectF(whole.height() - part.bottom(), part.left(), part.height(), part.width());
        break;
    }
    const double zoom = double(wanted.zoom);
    return QRectF(area.topLeft() / zoom, area.size() / zoom);
}

PageRenderer::PageRenderer(IKWDocument *document)
    : m_document(document)
    , m_text(document->textManager())
    , m_actions(document->actionManager())
    , m_annots(document->annotManager())
{
    // Last, since run() reads the members set above.
    start();
}

void PageRenderer::letGo()
{
    // Whoever was connected may be gone before the thread ends and must hear nothing more.
    disconnect();
    {
        // The lock is given back before the waiting below: run() needs it to see m_stop.
        QMutexLocker lock(&m_lock);
        m_stop = true;
        m_wanted.clear();
        m_change.wakeAll();
    }
    endBesideWindow([this] {
        while (!wait(10))
            m_document->breakOffDrawing(this); // again, should the drawing only have begun just now
        // A QThread must not be destroyed while it runs, hence only after wait() has succeeded.
        deleteLater();
    });
}

// Under the lock.
void PageRenderer::breakOff()
{
    // The flag makes run() drop the result, the call makes the document give up early.
    m_brokenOff = true;
    m_document->breakOffDrawing(this);
}

void PageRenderer::pause()
{
    QMutexLocker lock(&m_lock);
    // Results that are ready stay for take().
    m_wanted.clear();
    if (m_busy)
        breakOff();
}

void PageRenderer::want(const QVector<PagePicture> &pictures)
{
    QMutexLocker lock(&m_lock);
    m_wanted.clear();
    // A long drawing that nobody waits for stands in the way of the next.
    if (m_busy && m_since.elapsed() > longDrawing && !pictures.contains(m_current))
        breakOff();
    for (const PagePicture &picture : pictures) {
        const bool onItsWay = (m_busy && m_current == picture)
            || std::any_of(m_ready.begin(), m_ready.end(),
                [&](const PageResult &result) { return result.wanted == picture; });
        if (!onItsWay)
            m_wanted.append(picture);
    }
    m_change.wakeAll();
}

QVector<PageResult> PageRenderer::take()
{
    QMutexLocker lock(&m_lock);
    QVector<PageResult> results;
    // Left empty, the list lets the next result emit ready() again.
    results.swap(m_ready);
    return results;
}

bool PageRenderer::isBusy()
{
    QMutexLocker lock(&m_lock);
    return m_busy || !m_wanted.isEmpty();
}

void PageRenderer::run()
{
    QMutexLocker lock(&m_lock);
    bool drawn = false;
    while (!m_stop) {
        if (m_wanted.isEmpty()) {
            // After a drawing the wait has a limit. If it runs out with nothing new wanted,
            // restDrawing() is called once, and from then on the thread sleeps until it is woken.
            if (!drawn) {
                m_change.wait(&m_lock);
            } else if (!m_change.wait(&m_lock, resting)) {
                drawn = false;
                lock.unlock();
                restDrawing();
                lock.relock();
            }
            continue;
        }
        drawn = true;
        m_current = m_wanted.takeFirst();
        m_busy = true;
        // Reset under the same lock that sets m_busy, so a break-off that comes before the drawing
        // has begun still counts.
        m_brokenOff = false;
        m_since.start();
        // A copy, because m_current may be read only under the lock and the drawing goes on
        // without it.
        const PagePicture wanted = m_current;
        lock.unlock();
        const PageResult result = draw(wanted);
        lock.relock();
        m_busy = false;
        m_change.wakeAll();
        if (m_stop)
            return;
        if (m_brokenOff)
            continue;
        m_ready.append(result);
        // Only the first result of an empty list is announced, so the receiver has to take all of
        // them. The lock is open meanwhile: a receiver called directly would otherwise block for
        // good in take().
        if (m_ready.size() == 1) {
            lock.unlock();
            emit ready();
            lock.relock();
        }
    }
}

PageResult PageRenderer::draw(const PagePicture &wanted)
{
    PageResult result;
    result.wanted = wanted;
    if (wanted.kind == PagePicture::Sizes) {
        QElapsedTimer time;
        time.start();
        const int count = m_document->pageCount();
        // At least one page is measured, then as many as fit into 5 milliseconds. The answer may
        // end before the last page, and the rest has to be wanted from there on.
        for (int page = wanted.page; page <= count && (page == wanted.page || time.elapsed() < 5); ++page)
            result.sizes.append(m_document->pageSize(page));
        return result;
    }
    if (wanted.kind == PagePicture::Text) {
        if (m_text)
            result.characters = m_text->getText(wanted.page);
        return result;
    }
    if (wanted.kind == PagePicture::Facts) {
        if (m_annots) // read here, they are at hand when the pointer comes
            m_annots->listAnnots(wanted.page);
        if (m_actions)
            result.facts = { m_actions->pageLinks(wanted.page), m_actions->getPageOpenAction(wanted.page) };
        return result;
    }
    const QRectF area = wanted.kind == PagePicture::Preview ? QRectF() : areaOf(wanted);
    QImage image = m_document->getPageImage(wanted.page, area, wanted.zoom);
    result.locked = m_document->pageFlag(wanted.page) == 1;
    // A locked page without a picture is not counted as unreadable.
    result.unreadable = image.isNull() && !result.locked;
    if (wanted.kind == PagePicture::Preview) {
        result.tiles.append({ wanted.part, image });
        return result;
    }
    if (!image.isNull()
        && image.size() != wanted.part.size()) // pages that are pictures have pixels of their own
        image = image.scaled(wanted.part.size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    // A part of 2300 x 1200 becomes six tiles, with columns 1000, 1000 and 300 wide and rows 1000
    // and 200 high. Tiles are cut relative to the part and then moved to their place in the whole
    // picture. A missing image still gives its tiles, with null images.
    for (int y = 0; y < wanted.part.height(); y += tileLength) {
        for (int x = 0; x < wanted.part.width(); x += tileLength) {
            const QRect rect = QRect(x, y, tileLength, tileLength) & QRect(QPoint(), wanted.part.size());
            const bool whole = rect.size() == wanted.part.size();
            result.tiles.append({ rect.translated(wanted.part.topLeft()),
                image.isNull() || whole ? image : image.copy(rect) });
        }
    }
    return result;
}
