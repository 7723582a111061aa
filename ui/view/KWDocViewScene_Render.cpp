// The pictures of the pages: which ones are wanted, and how the view paints them.
#include "ui/view/KWDocViewScene_p.h"
#include "ui/view/KWDocViewText.h"

#include <QPaintEvent>
#include <QPainter>

#include "document/IKWDocEncryptManager.h"
#include "ui/widgets/KWTools.h"

static const int previewLength = 400; // picture pixels of a small picture's longer side
static const int lockIcon = 48;

float KWDocViewScenePrivate::pictureZoom() const
{
    return float(qMin(largestZoom, double(document->scale()) * view->devicePixelRatioF()));
}

QRect KWDocViewScenePrivate::picturePart(int page, const QRect &viewport) const
{
    const QRect shown = layout.pageRect(page).translated(-scroll());
    const QRect part = (shown & viewport).translated(-shown.topLeft());
    const double factor = double(pictureZoom()) / layout.geometry().zoom;
    const QRect whole(
        QPoint(), pictureSize(layout.pageSize(page), double(pictureZoom()), document->rotation()));
    return part.isEmpty()
        ? QRect()
        : QRectF(part.topLeft() * factor, QSizeF(part.size()) * factor).toAlignedRect() & whole;
}

// First what is on the screen: small pictures where there is nothing yet, then the sharp ones. Then half a
// screen above and below, and last the sizes of pages that nobody has seen yet.
void KWDocViewScenePrivate::wantPictures()
{
    if (renderSuspended || !document || layout.count() == 0 || !view->isVisible())
        return;
    PagePicture base;
    base.zoom = pictureZoom();
    if (base.zoom != cachedZoom)
        pageCache.zoomChanged();
    cachedZoom = base.zoom;
    base.rotation = document->rotation();
    base.version = version;
    const QRect screen(QPoint(), view->viewport()->size());
    const QRect around = screen.adjusted(0, -screen.height() / 2, 0, screen.height() / 2);
    const QPair<int, int> rows = layout.rowsBetween(
        around.top() + scroll().y(), around.bottom() + scroll().y());
    QVector<PagePicture> unmeasured, small, sharp, text, ahead;
    for (int i = rows.first; i <= rows.second; ++i) {
        for (int page = qMax(1, layout.rows()[i].first); page <= layout.rows()[i].last; ++page) {
            PagePicture picture = base;
            picture.page = page;
            picture.pageSize = sizes[page];
            if (!sizes[page].isValid()) {
                picture.kind = PagePicture::Sizes;
                unmeasured.append(picture);
                continue;
            }
            if (view->m_text->lacksText(page)) {
                picture.kind = PagePicture::Text;
                text.append(picture);
            }
            const QRect whole(QPoint(), pictureSize(sizes[page], double(base.zoom), base.rotation));
            const QRect now = pageCache.missing(page, picturePart(page, screen), whole);
            const QRect soon = pageCache.missing(page, picturePart(page, around), whole);
            const double length = qMax(sizes[page].width(), sizes[page].height());
            if (!now.isEmpty() && !pageCache.hasPreview(page)
                && length * double(base.zoom) > 2 * previewLength) {
                picture.kind = PagePicture::Preview;
                picture.zoom = float(previewLength / length);
                picture.part = QRect(
                    QPoint(), pictureSize(sizes[page], double(picture.zoom), picture.rotation));
                small.append(picture);
            }
            picture.kind = PagePicture::Part;
            picture.zoom = base.zoom;
            picture.part = now.isEmpty() ? soon : now;
            if (!picture.part.isEmpty())
                (now.isEmpty() ? ahead : sharp).append(picture);
        }
    }
    if (delayRenderTimer.isActive())
        sharp.clear();
    QVector<PagePicture> wanted = unmeasured + small + sharp + text;
    if (!delayRenderTimer.isActive())
        wanted += ahead;
    for (int page = 1; page < sizes.size() && unmeasured.isEmpty(); ++page) {
        if (sizes[page].isValid())
            continue;
        base.kind = PagePicture::Sizes;
        base.page = page;
        wanted.append(base);
        break;
    }
    renderer->want(wanted);
}

void KWDocViewScenePrivate::freeDocument()
{
    if (!renderer->isBusy())
        return;
    renderer->giveWay();
    delayRenderTimer.start();
}

void KWDocViewScenePrivate::showPictures()
{
    bool askAgain = false;
    for (const PageResult &result : renderer->take()) {
        const PagePicture &wanted = result.wanted;
        if (wanted.version != version)
            continue;
        if (wanted.kind == PagePicture::Sizes) {
            setSizes(wanted.page, result.sizes);
            askAgain = true;
            continue;
        }
        if (wanted.kind == PagePicture::Part && wanted.zoom != pictureZoom())
            continue;
        if (wanted.kind == PagePicture::Text)
            view->m_text->setPageText(wanted.page, result.characters);
        else
            pageCache.insert(result);
        if (somePagesProtected)
            lockedPages[wanted.page] = document->pageFlag(wanted.page) == 1;
        view->viewport()->update(layout.pageRect(wanted.page).translated(-scroll()));
        askAgain |= wanted.kind == PagePicture::Part;
    }
    if (askAgain)
        wantPictures();
}

void KWDocViewScene::renderVisiblePages()
{
    if (!d)
        return;
    d->renderSuspended = false;
    IKWDocEncryptManager *protection = d->document->encryptManager();
    d->somePagesProtected = protection && protection->docEncryptArea() == 2;
    d->wantPictures();
}

void KWDocViewScene::reloadPages(int page)
{
    if (!d)
        return;
    ++d->version;
    d->pageCache.outdate(page < 0 ? 0 : qBound(1, page, d->layout.count()));
    d->wantPictures();
}

void KWDocViewScene::onDelayRenderTimeOut()
{
    if (d)
        d->wantPictures();
}

void KWDocViewScene::showEvent(QShowEvent *event)
{
    IKWDocViewScene::showEvent(event);
    if (d)
        d->wantPictures();
}

bool KWDocViewScenePrivate::isLocked(int page) { return somePagesProtected && lockedPages.value(page); }

QRect KWDocViewScenePrivate::lockRect(int page) const
{
    // In the middle of what is seen of the page: a large one would look empty.
    const QRect shown = layout.pageRect(page).translated(-scroll());
    QRect icon(0, 0, lockIcon, lockIcon);
    icon.moveCenter((shown & view->viewport()->rect()).center());
    return icon.adjusted(-60, 0, 60, lockIcon);
}

bool KWDocViewScenePrivate::isLockAt(int page, QPointF point)
{
    return isLocked(page) && lockRect(page).contains(view->pagePointToViewport(page, point).toPoint());
}

// A page stands on its ground with a thin edge and a soft shadow.
static void paintSheet(QPainter *painter, const QRect &sheet)
{
    painter->setPen(Qt::NoPen);
    for (int i = 3; i >= 1; --i) {
        painter->setBrush(QColor(0, 0, 0, 14));
        painter->drawRoundedRect(sheet.adjusted(-i, 1 - i, i, i + 1), i, i);
    }
    painter->fillRect(sheet.adjusted(-1, -1, 1, 1), QColor(0, 0, 0, 40));
    painter->fillRect(sheet, Qt::white);
}

void KWDocViewScenePrivate::paintPage(QPainter *painter, int position, const QRect &clip)
{
    const QRect shown = layout.pageRect(position).translated(-scroll());
    const int column = reviseColumn ? view->reviseColumnWidth() : 0;
    paintSheet(painter, shown.adjusted(0, 0, column, 0));
    if (position == 0) {
        painter->setRenderHint(QPainter::SmoothPixmapTransform);
        painter->drawImage(shown, cover);
        return;
    }

    // In pixels of the screen, so that a page's pixels are the screen's whatever the density.
    const double density = view->devicePixelRatioF();
    const QPointF corner(qRound(shown.x() * density), qRound(shown.y() * density));
    const QRect whole(
        QPoint(), pictureSize(layout.pageSize(position), double(pictureZoom()), document->rotation()));
    painter->save();
    painter->setClipRect(shown & clip);
    painter->scale(1 / density, 1 / density);
    for (const KWDocViewPageCached::Level &level :
        pageCache.show(position, picturePart(position, QRect(QPoint(), view->viewport()->size())), whole)) {
        const double factor = layout.geometry().zoom * density / double(level.zoom);
        const bool exact = qAbs(factor - 1) < 1e-6;
        painter->setRenderHint(QPainter::SmoothPixmapTransform, !exact);
        for (const PageTile &tile : level.tiles) {
            if (exact)
                painter->drawImage(corner + tile.rect.topLeft(), tile.image);
            else
                painter->drawImage(
                    QRectF(corner + QPointF(tile.rect.topLeft()) * factor, QSizeF(tile.rect.size()) * factor),
                    tile.image);
        }
    }
    painter->restore();

    if (isLocked(position)) {
        const QRect place = lockRect(position);
        const QPixmap icon(themeFile(QStringLiteral("appmenu/encrypt.png")));
        painter->setRenderHint(QPainter::SmoothPixmapTransform);
        painter->drawPixmap(QRect(place.center().x() - lockIcon / 2, place.top(), lockIcon, lockIcon), icon);
        painter->setFont(themeFont(14));
        painter->setPen(QColor(0x33, 0x33, 0x33));
        painter->drawText(place.adjusted(-20, lockIcon, 20, 0), Qt::AlignCenter,
            QStringLiteral("当前页已加密,点击此处解密"));
    }
}

void KWDocViewScene::paintEvent(QPaintEvent *event)
{
    QPainter painter(viewport());
    const QColor colour(setting("PageBG").toString());
    painter.fillRect(event->rect(), colour.isValid() ? colour : QColor(0xa0, 0xa0, 0xa0));
    if (!d || d->layout.rows().isEmpty())
        return;
    if (d->cachedZoom != d->pictureZoom()) // the window came to a denser screen
        d->wantPictures();
    d->pageCache.beginPaint();
    const QRect clip = event->rect();
    const int top = d->scroll().y();
    const QPair<int, int> rows = d->layout.rowsBetween(clip.top() + top - 4, clip.bottom() + top + 4);
    for (int i = rows.first; i <= rows.second; ++i)
        for (int position = d->layout.rows()[i].first; position <= d->layout.rows()[i].last; ++position)
            d->paintPage(&painter, position, clip);
    for (ViewLayer *layer : m_layers) {
        painter.save();
        layer->paint(&painter);
        painter.restore();
    }
}
