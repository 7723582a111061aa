/*
 * Lists the pages as small pictures, asks for those of visible rows, and frames the part of the
 * current page that the scene shows. refreshView builds the rows and ties the view to the
 * document; itemIconUpdate orders pictures from the renderer and takePictures collects them.
 * m_version rises with each refresh or redraw, so that late results of an older state are dropped.
 * updateDisplayArea turns the scene's position into the frame, and moveDisplayArea turns a dragged
 * frame back into scrolling. Pages count from 1, rows from 0.
 */
#include "ui/panel/KWThumbNailView.h"

#include <QEvent>
#include <QScrollBar>

#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/view/PageRenderer.h"
#include "ui/widgets/KWListWidget.h"
#include "ui/widgets/KWTools.h"

static QSize pictureRoom() { return { dpiScaled(119), dpiScaled(169) }; }
static const int captionHeight = 26;
static const QSize least(2, 2); // that can be seen: of rolls, and of what a view shows of them

// Keeps the proportions, but no side falls below 2. At a scale of 1, a roll of 100 by 20000 would
// shrink to 0 by 169 and comes out as 2 by 169.
static QSize fitted(const QSize &page)
{
    return page.scaled(pictureRoom(), Qt::KeepAspectRatio).expandedTo(least);
}

KWThumbNailView::KWThumbNailView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("缩略图"), scene, parent)
    , m_list(new KWListWidget(this))
{
    m_list->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setMouseTracking(true);
    m_list->setSpacing(dpiScaled(3));
    m_list->setUniformItemSizes(true);
    m_list->setIconSize(pictureRoom());
    setContent(m_list);
    connect(m_list, &KWListWidget::clicked, this, &KWThumbNailView::onPageClicked);
    connect(m_list, &KWListWidget::viewItemsUpdated, this, &KWThumbNailView::itemIconUpdate);
    connect(m_list, &KWListWidget::moveItem, this, &KWThumbNailView::moveDisplayArea);

    // A resize changes the visible part even where no scroll bar moves, so eventFilter watches for
    // it.
    scene->installEventFilter(this);
    for (QScrollBar *bar : { scene->horizontalScrollBar(), scene->verticalScrollBar() })
        connect(bar, &QScrollBar::valueChanged, this, &KWThumbNailView::updateDisplayArea);
    m_jumpTimer.setInterval(20);
    m_jumpTimer.setSingleShot(true);
    connect(&m_jumpTimer, &QTimer::timeout, this, &KWThumbNailView::onDelayJumplTimeOut);
}

KWThumbNailView::~KWThumbNailView() = default;

void KWThumbNailView::refreshView()
{
    // The renderer and the connections belong to one document and are renewed only when it
    // changes. A refresh for the same document keeps them, so nothing is connected twice.
    if (m_shown != document()) {
        if (m_shown)
            disconnect(m_shown, nullptr, this, nullptr);
        m_renderer.reset();
        m_shown = document();
        if (m_shown) {
            m_renderer.reset(new PageRenderer(m_shown));
            connect(m_renderer.get(), &PageRenderer::ready, this, &KWThumbNailView::takePictures);
            connect(m_shown, &IKWDocument::scaleChanged, this, &KWThumbNailView::updateDisplayArea);
            connect(m_shown, &IKWDocument::rotateChanged, this, &KWThumbNailView::refreshView);
            // Queued, so the rows are rebuilt only when control is back in the event loop;
            // movePage below still ends with the old ones.
            for (auto changed : { &IKWDocument::insertPageFinished, &IKWDocument::removePageFinished })
                connect(m_shown, changed, this, &KWThumbNailView::refreshView, Qt::QueuedConnection);
            connect(m_shown, &IKWDocument::movePageFinished, this, &KWThumbNailView::refreshView,
                Qt::QueuedConnection);
        }
    }
    // Pictures on their way were ordered for the old rows, and the new number makes takePictures
    // drop them.
    ++m_version;
    m_outdated.clear();
    m_framedPage = 0;
    m_list->clear();
    m_list->clearThumbSizes();
    if (!m_shown)
        return;
    const QSize hint(1, pictureRoom().height() + dpiScaled(captionHeight));
    for (int page = 1, count = m_shown->pageCount(); page <= count; ++page) {
        auto *item = new QListWidgetItem(QString::number(page));
        item->setTextAlignment(Qt::AlignHCenter);
        item->setSizeHint(hint);
        m_list->addItem(item);
        m_list->setThumbSize(page - 1, pictureSize(page));
    }
    m_list->setCurrentRow(scene()->currentPage() - 1);
    updateDisplayArea();
    m_list->updateVisibleItems();
}

QSize KWThumbNailView::pictureSize(int page) const
{
    const QSize size = scene()->pageRect(page).size();
    // A page without a usable size gets the whole room.
    return size.isEmpty() ? pictureRoom() : fitted(size);
}

// Old pictures stay in place until new ones arrive. Rows out of sight remain in m_outdated until
// itemIconUpdate finds them visible.
void KWThumbNailView::redraw()
{
    ++m_version;
    m_outdated.clear();
    for (int row = 0; row < m_list->count(); ++row)
        m_outdated.append(row);
    itemIconUpdate();
}

void KWThumbNailView::itemIconUpdate()
{
    if (!m_renderer)
        return;
    QVector<PagePicture> wanted;
    for (QListWidgetItem *item : m_list->visibleItems()) {
        const int row = m_list->row(item);
        if (!item->icon().isNull() && !m_outdated.contains(row))
            continue;
        PagePicture picture;
        picture.kind = PagePicture::Preview;
        picture.page = row + 1;
        picture.rotation = m_shown->rotation();
        picture.version = m_version;
        const QRect page = scene()->pageRect(row + 1);
        // pageRect includes the scene's scale, so the ratio is multiplied by it to relate to the
        // unscaled page. A page 1190 wide at scale 2 with a picture 119 wide gives 0.1 * 2 = 0.2,
        // and twice that at a device pixel ratio of 2.
        const double ratio = page.isEmpty() ? 0 : double(pictureSize(row + 1).width()) / page.width();
        picture.zoom = float(qMax(0.01, ratio * double(m_shown->scale()) * devicePixelRatioF()));
        wanted.append(picture);
    }
    m_renderer->want(wanted);
}

void KWThumbNailView::takePictures()
{
    if (!m_renderer) // the signal was on its way when the document closed
        return;
    for (const PageResult &result : m_renderer->take()) {
        const int row = result.wanted.page - 1;
        QListWidgetItem *item = m_list->item(row);
        // Skips results whose row is gone, that were ordered before the last refresh or redraw, or
        // that hold no image.
        if (!item || result.wanted.version != m_version || result.tiles.isEmpty())
            continue;
        const QPixmap picture = QPixmap::fromImage(result.tiles.first().image);
        m_outdated.removeOne(row);
        if (picture.isNull() || !m_list->visibleItems().contains(item))
            continue;
        m_list->setThumbSize(row, fitted(picture.size()));
        item->setIcon(QIcon(picture));
    }
}

void KWThumbNailView::updateDisplayArea()
{
    const int page = m_shown ? scene()->currentPage() : 0;
    // Without a document the page is 0, there is no item at row -1, and the method ends below.
    QListWidgetItem *item = m_list->item(page - 1);
    const QRect whole = item ? scene()->pageRect(page) : QRect();
    if (whole.isEmpty())
        return;
    const QSizeF thumb = m_list->thumbSize(page - 1); // rounded: each side has a ratio of its own
    // With a picture 119 wide for a page 1190 wide, across is 0.1, and a visible part from x 300
    // that is 600 wide is framed from 30 with a width of 60.
    const double across = thumb.width() / whole.width(), down = thumb.height() / whole.height();
    const QRect part = scene()->visiblePageRect(page);
    QRect frame
        = QRectF(part.x() * across, part.y() * down, part.width() * across, part.height() * down).toRect();
    // A tiny part still gets a frame of at least 2 by 2; an empty one is not enlarged.
    if (!part.isEmpty())
        frame.setSize(frame.size().expandedTo(least));
    item->setData(KWListWidget::FrameRole, frame);
    // Only one row carries a frame, so the page framed before loses its own.
    QListWidgetItem *framed = m_framedPage != page ? m_list->item(m_framedPage - 1) : nullptr;
    if (framed)
        framed->setData(KWListWidget::FrameRole, QRect());
    m_framedPage = page;
}

bool KWThumbNailView::eventFilter(QObject *watched, QEvent *event)
{
    // The filter runs before the scene handles the event; queued, the update sees the scene at its
    // new size.
    if (event->type() == QEvent::Resize && isVisible())
        QMetaObject::invokeMethod(this, &KWThumbNailView::updateDisplayArea, Qt::QueuedConnection);
    return KWPanelView::eventFilter(watched, event);
}

void KWThumbNailView::moveDisplayArea(QPoint delta)
{
    const QRect whole = m_shown ? scene()->pageRect(m_framedPage) : QRect();
    const QSize thumb = m_list->thumbSize(m_framedPage - 1);
    if (whole.isEmpty() || thumb.isEmpty())
        return;
    const QRect part = scene()->visiblePageRect(m_framedPage);
    const auto scroll = [&](QScrollBar *bar, int start, int length, int room, int by, int across) {
        // Turns a distance on the picture into one on the page, in 64 bits because the product can
        // be large for long pages. With 1000 shown as 100, a drag of 20 means 200; a part 200 long
        // that starts at 700 would reach 900, is held at 800, and the bar moves by 100.
        const int distance = int(qint64(by) * room / across);
        bar->setValue(bar->value() + qBound(0, start + distance, qMax(0, room - length)) - start);
    };
    scroll(scene()->verticalScrollBar(), part.y(), part.height(), whole.height(), delta.y(), thumb.height());
    scroll(scene()->horizontalScrollBar(), part.x(), part.width(), whole.width(), delta.x(), thumb.width());
}

// Follows the page view, at most once in 20 ms, and ends on the last page told.
void KWThumbNailView::setCurrentPage(int page)
{
    if (page < 1)
        return;
    // Later calls replace the page but do not restart the timer, so steady scrolling cannot hold
    // it off. Pages 5, 6 and 7 within one interval select row 6 once.
    m_pendingPage = page;
    if (!m_jumpTimer.isActive())
        m_jumpTimer.start();
}

void KWThumbNailView::onDelayJumplTimeOut()
{
    m_list->setCurrentRow(m_pendingPage - 1);
    updateDisplayArea();
}

void KWThumbNailView::onPageClicked(const QModelIndex &index)
{
    // Read before clearDrag forgets them. A source row means that the click ended a drag.
    const int source = m_list->dragSourceRow(), gap = m_list->dropRow();
    m_list->clearDrag();
    if (source >= 0)
        movePage(source, gap);
    else if (index.row() + 1 != m_framedPage)
        scene()->gotoPage(index.row() + 1, -1, -1);
    scene()->setFocus(); // keys go on reading there
}

void KWThumbNailView::movePage(int row, int gap)
{
    // Upwards, row 4 to gap 2 is page 5 to 3. Downwards, the page's own place falls away, so row 1
    // to gap 5 is page 2 to 5.
    const int from = row + 1, to = gap + (row > gap ? 1 : 0);
    if (gap >= 0 && from != to && mayEdit(scene()->mainWindow(), m_shown)) {
        IKWChildFrame *frame = scene()->mainWindow() ? scene()->mainWindow()->currentChildFrame() : nullptr;
        if (!m_shown->movePage(from, to))
            showStatusTip(QStringLiteral("移动页面失败"), this);
        else if (frame)
            frame->invoke(QStringLiteral("updateRibbons"), { 8 });
    }
    // Moved, refused or failed, the selection returns from the dragged row to the page being read.
    m_list->setCurrentRow(scene()->currentPage() - 1);
}
