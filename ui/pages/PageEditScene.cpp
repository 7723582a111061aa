/*
 * Shows the pages as a scrolling grid and keeps pictures, sizes and selection in step with the
 * document. A change raises m_version and starts a timer, which lays out the grid and asks the
 * renderer for what is in sight; its results come back through takePictures() and are painted.
 * Scrolling and resizing ask in the same way. The version tells current pictures from old ones,
 * which stay on screen until they are replaced. Page numbers are the keys throughout, so they are
 * renumbered whenever pages come, go or move.
 */
#include "ui/pages/PageEditScene.h"

#include <QPainter>
#include <QPropertyAnimation>
#include <QScrollBar>

#include "base/IKWSetting.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/PageRenderer.h"
#include "ui/widgets/Fingers.h"
#include "ui/widgets/KWTools.h"

PageEditScene::PageEditScene(IKWMainWindow *mainWindow, QWidget *parent)
    : QAbstractScrollArea(parent)
    , m_window(mainWindow)
    , m_scrolling(new QPropertyAnimation(verticalScrollBar(), "value", this))
{
    setFrameShape(QFrame::NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Kept on, so that the viewport width, from which the grid is built, does not change with the
    // scroll range.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setContextMenuPolicy(Qt::PreventContextMenu);
    setFocusPolicy(Qt::StrongFocus);
    new Fingers(this);
    loadStyleSheet(this, QStringLiteral("qss/qscrollbar_common.qss"));
    verticalScrollBar()->setCursor(Qt::ArrowCursor);
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, &PageEditScene::loadThumbnails);

    // Without an interval it fires once control is back in the event loop, so a burst of changes
    // costs one refresh.
    m_refresh.setSingleShot(true);
    connect(&m_refresh, &QTimer::timeout, this, [this] {
        updateLayout();
        loadThumbnails();
    });
    m_borderTimer.setSingleShot(true);
    m_borderTimer.setInterval(500);
    connect(&m_borderTimer, &QTimer::timeout, this, &PageEditScene::scrollAtBorder);
    m_scrolling->setDuration(200);
    // The pages have moved under a resting pointer, so the target is looked up again. The
    // restarted timer keeps the scrolling going; after the end of the drag scrollAtBorder()
    // returns at once.
    connect(m_scrolling, &QPropertyAnimation::finished, this, [this] {
        findDropTarget(m_dragPoint);
        m_borderTimer.start();
    });
}

PageEditScene::~PageEditScene() = default;

void PageEditScene::setDocument(IKWDocument *document)
{
    if (m_document == document)
        return;
    // Otherwise the old document could still renumber the pages of the new one.
    if (m_document)
        disconnect(m_document, nullptr, this, nullptr);
    // It was made for the old document, so it goes before that one is let go.
    m_renderer.reset();
    m_document = document;
    m_pictures.clear();
    m_sizes.clear();
    m_selected.clear();
    m_pageCount = document ? document->pageCount() : 0;
    endDrag();
    if (document) {
        m_renderer.reset(new PageRenderer(document));
        connect(m_renderer.get(), &PageRenderer::ready, this, &PageEditScene::takePictures);
        connect(document, &IKWDocument::docModified, this, &PageEditScene::contentChanged);
        connect(document, &IKWDocument::rotateChanged, this, &PageEditScene::contentChanged);
        // Without page 3, 4 becomes 3 and 2 stays; 0 marks the page that went.
        connect(document, &IKWDocument::removePageFinished, this,
            [this](int page) { renumber([=](int n) { return n == page ? 0 : n - (n > page); }); });
        connect(document, &IKWDocument::insertPageFinished, this, [this](int page) {
            // Works only while m_pageCount is still the old count, which renumber() replaces at
            // its end. Two pages inserted at 3 turn 3 into 5.
            const int added = m_document->pageCount() - m_pageCount;
            renumber([=](int n) { return n >= page ? n + added : n; });
        });
        connect(document, &IKWDocument::movePageFinished, this, [this](int from, int to) {
            renumber([=](int n) {
                if (n == from)
                    return to;
                // From 2 to 5, pages 3 to 5 become 2 to 4; from 5 to 2, pages 2 to 4 become 3 to
                // 5. At most one of the two terms applies.
                return n - (n > from && n <= to) + (n < from && n >= to);
            });
        });
    }
    contentChanged();
}

void PageEditScene::contentChanged()
{
    // Also makes takePictures() drop results that were ordered before the change.
    ++m_version;
    m_sizes.clear();
    // A hidden grid only frees its pictures; showEvent() catches up on the rest.
    if (isVisible())
        m_refresh.start();
    else
        m_pictures.clear();
}

// The pictures go with their pages, so that nothing flickers.
void PageEditScene::renumber(const std::function<int(int)> &newNumber)
{
    QHash<int, Picture> pictures;
    for (auto it = m_pictures.cbegin(); it != m_pictures.cend(); ++it)
        pictures.insert(newNumber(it.key()), it.value());
    pictures.remove(0);
    m_pictures.swap(pictures);
    // The old numbers may now name other pages, so selection, anchor and a running drag are given
    // up.
    m_selected.clear();
    m_anchor = 0;
    m_pageCount = m_document->pageCount();
    endDrag();
    contentChanged();
}

void PageEditScene::refreshOnShow()
{
    // The work is done right here, so a pending refresh would only repeat it.
    m_refresh.stop();
    updateLayout();
    loadThumbnails();
}

void PageEditScene::showEvent(QShowEvent *event)
{
    QAbstractScrollArea::showEvent(event);
    refreshOnShow();
}

void PageEditScene::resizeEvent(QResizeEvent *event)
{
    updateLayout();
    loadThumbnails();
    QAbstractScrollArea::resizeEvent(event);
}

void PageEditScene::updateLayout()
{
    m_grid = PageGrid(m_pageCount, viewport()->width(), m_zoom);
    verticalScrollBar()->setPageStep(viewport()->height());
    // A cell lower than 20 px would make the step 0, hence the minimum.
    verticalScrollBar()->setSingleStep(qMax(1, m_grid.cellSize().height() / 20));
    // The range ends where the last row meets the lower edge; a grid that fits leaves 0 to 0.
    verticalScrollBar()->setRange(0, qMax(0, m_grid.height() - viewport()->height()));
}

QPoint PageEditScene::scrolled(QPoint viewportPoint) const
{
    // From viewport to grid coordinates; painting goes the other way by subtracting the scroll
    // value.
    return viewportPoint + QPoint(0, verticalScrollBar()->value());
}

QRect PageEditScene::pictureArea(const QRect &cell) const
{
    const int edge = dpiScaled(5);
    return cell.adjusted(edge, edge, -edge, -edge);
}

// Asks for the pictures in sight that are missing or old, and for the sizes that they depend on.
void PageEditScene::loadThumbnails()
{
    viewport()->update();
    if (!m_renderer || !isVisible())
        return;
    const int top = verticalScrollBar()->value(), height = viewport()->height();
    // Two screens above and below are kept: with top 1000 and height 400, what lies between 200
    // and 2200.
    const QPair<int, int> near = m_grid.pagesBetween(top - 2 * height, top + 3 * height);
    // keys() returns a list of its own, so removing inside the loop does not disturb it.
    for (int page : m_pictures.keys()) { // a long document has more than fit in memory
        if (page < near.first || page > near.second)
            m_pictures.remove(page);
    }

    QVector<PagePicture> wanted;
    const QPair<int, int> seen = m_grid.pagesBetween(top, top + height);
    const QSize area = pictureArea(QRect(QPoint(), m_grid.cellSize())).size();
    for (int page = seen.first; page <= seen.second; ++page) {
        // A missing picture reads as version -1, which m_version never has, so missing and old
        // ones fail the same test.
        if (m_pictures.value(page).version == m_version)
            continue;
        PagePicture picture;
        picture.page = page;
        picture.version = m_version;
        picture.rotation = m_document->rotation();
        const QSize size = m_sizes.value(page);
        // The zoom cannot be worked out without the size. The request for sizes replaces the
        // previews gathered so far, and takePictures() starts this method again when sizes arrive.
        if (size.isEmpty()) {
            picture.kind = PagePicture::Sizes;
            wanted = { picture };
            break;
        }
        picture.kind = PagePicture::Preview;
        // Sizes are kept unturned; a quarter turn swaps width and height.
        const QSizeF shown = picture.rotation % 180 == 0 ? size : size.transposed();
        // The tighter side decides. An area of 200 x 290 and a page of 794 x 1123 give 0.252,
        // doubled on a screen with pixel ratio 2.
        picture.zoom = float(
            qMin(area.width() / shown.width(), area.height() / shown.height()) * devicePixelRatioF());
        wanted.append(picture);
    }
    m_renderer->want(wanted);
}

void PageEditScene::takePictures()
{
    if (!m_renderer)
        return;
    bool sizesCame = false;
    for (const PageResult &result : m_renderer->take()) {
        // Its page number may belong to another page by now.
        if (result.wanted.version != m_version)
            continue;
        for (int i = 0; i < result.sizes.size(); ++i) {
            const QSize size = result.sizes[i]; // empty: it cannot be measured
            // The substitute must not be empty, or loadThumbnails() would ask for this size again
            // and again.
            m_sizes.insert(result.wanted.page + i, size.isEmpty() ? QSize(794, 1123) : size);
            sizesCame = true;
        }
        if (result.tiles.isEmpty())
            continue;
        Picture picture = { QPixmap::fromImage(result.tiles.first().image), m_version };
        // Undoes the factor that went into the zoom, so that the picture is measured in the units
        // of the cell.
        picture.pixmap.setDevicePixelRatio(devicePixelRatioF());
        m_pictures.insert(result.wanted.page, picture);
    }
    if (sizesCame)
        loadThumbnails();
    viewport()->update();
}

// Painting.

void PageEditScene::paintEvent(QPaintEvent *)
{
    QPainter painter(viewport());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    const QColor background(
        m_window ? m_window->setting()->value(QStringLiteral("PageBG")).toString() : QString());
    // A setting that is no valid colour falls back to grey.
    painter.fillRect(viewport()->rect(), background.isValid() ? background : QColor(0xA0, 0xA0, 0xA0));
    if (!m_document)
        return;
    const int top = verticalScrollBar()->value();
    const QPair<int, int> seen = m_grid.pagesBetween(top, top + viewport()->height());
    for (int page = seen.first; page <= seen.second; ++page)
        paintPage(&painter, page, m_grid.cell(page).translated(0, -top));
    if (!m_dragging)
        return;
    // Drawn after the pages so that it lies on top. It shows just the pressed page, even when
    // several are dragged.
    QRect ghost(QPoint(), m_grid.cellSize());
    ghost.moveCenter(m_dragPoint);
    painter.setOpacity(0.5);
    painter.fillRect(ghost, QColor(160, 160, 160, 80));
    paintPicture(&painter, m_pressed, ghost);
    painter.setOpacity(1);
    if (m_target > 0)
        paintDropMark(&painter, m_grid.cell(m_target).translated(0, -top));
}

void PageEditScene::paintPage(QPainter *painter, int page, const QRect &cell)
{
    const bool selected = m_selected.contains(page);
    painter->fillRect(cell, selected ? QColor(241, 248, 255, 80) : QColor(160, 160, 160, 80));
    paintPicture(painter, page, cell);
    if (selected) {
        painter->setPen(QPen(QColor(0x3B, 0x86, 0xF5), dpiScaled(3)));
        // The pen is centred on its line: at 3 px in a cell of 100, the lines at 1 and 98 cover 0
        // to 2 and 97 to 99, so the frame stays inside.
        painter->drawRect(cell.adjusted(1, 1, -2, -2));
    }
    painter->setPen(Qt::black);
    painter->drawText(m_grid.label(page).translated(0, -verticalScrollBar()->value()), Qt::AlignCenter,
        QStringLiteral("第 %1 页").arg(page));
}

void PageEditScene::paintDropMark(QPainter *painter, const QRect &cell)
{
    if (m_dragMode == Exchange) {
        painter->fillRect(cell, QColor(255, 0, 0, 128));
        return;
    }
    const int width = dpiScaled(5), distance = dpiScaled(15);
    // Unscaled, for a cell from 100 to 299, the bar begins at 85 before it or at 309 behind it.
    const int left = m_before ? cell.left() - distance : cell.right() + distance - width;
    painter->fillRect(left, cell.top() + 10, width, cell.height() - 20, Qt::red);
}

void PageEditScene::paintPicture(QPainter *painter, int page, const QRect &cell)
{
    const QRect area = pictureArea(cell);
    const QPixmap picture = m_pictures.value(page).pixmap;
    if (picture.isNull()) {
        painter->fillRect(area, Qt::white);
        return;
    }
    const QSizeF own = QSizeF(picture.size()) / picture.devicePixelRatio();
    QSizeF shown = own.scaled(area.size(), Qt::KeepAspectRatio);
    // Rounding makes a fresh picture miss the area by a pixel or so, and scaling it for that would
    // blur it. After zooming, the old one differs more and is stretched until the new one comes.
    if (qAbs(shown.width() - own.width()) < 2 && qAbs(shown.height() - own.height()) < 2)
        shown = own; // as sharp as it was drawn
    const QPoint corner = area.center() - QPoint(int(shown.width() / 2), int(shown.height() / 2));
    painter->drawPixmap(QRectF(corner, shown), picture, picture.rect());
}
