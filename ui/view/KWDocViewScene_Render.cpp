// The pictures of the pages: which ones are wanted, and how the view paints them.
#include "ui/view/KWDocViewScene_p.h"
#include "ui/view/KWDocViewText.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <QIcon>
#include <QPaintEvent>
#include <QPainter>

#include "ui/widgets/KWTools.h"

// Decides which page pictures are needed, takes in what the renderer has made and paints it with
// the layers on top. wantPictures hands the renderer one ordered list; showPictures drops outdated
// results, stores the others and asks again, so that sizes, small pictures and sharp parts arrive
// step by step. paintEvent draws whatever the cache holds at that moment. The layers have a path
// of their own: updateLayers queues compareLayers, which repaints only where their image has
// changed.
static const int previewLength = 400; // picture pixels of a small picture's longer side
static const int noticeIcon = 48;

float KWDocViewScenePrivate::pictureZoom() const
{
    // Scale 2 on a screen of density 1.5 asks for 3, unless largestZoom is lower; paintPage then
    // stretches the pictures.
    return float(qMin(largestZoom, double(document->scale()) * view->devicePixelRatioF()));
}

QRect KWDocViewScenePrivate::picturePart(int page, const QRect &viewport) const
{
    const QRect shown = layout.pageRect(page).translated(-scroll());
    const QRect part = (shown & viewport).translated(-shown.topLeft());
    // Picture pixels for each logical pixel, less than the density where pictureZoom is capped. At
    // 1.5 a part at (10, 20) of 100 x 50 becomes (15, 30) of 150 x 75; fractions are rounded
    // outwards and then cut to the whole picture.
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
    // The cache is told once for each change of zoom; paintEvent compares with the same
    // cachedZoom.
    if (base.zoom != cachedZoom)
        pageCache.zoomChanged();
    cachedZoom = base.zoom;
    base.rotation = document->rotation();
    // Goes along with each request, so that showPictures can tell results asked for before a
    // reload.
    base.version = version;
    const QRect screen(QPoint(), view->viewport()->size());
    // On a screen 800 high this reaches from -400 to 1200.
    const QRect around = screen.adjusted(0, -screen.height() / 2, 0, screen.height() / 2);
    const QPair<int, int> rows = layout.rowsBetween(
        around.top() + scroll().y(), around.bottom() + scroll().y());
    QVector<PagePicture> unmeasured, small, sharp, more, ahead;
    qint64 size = 0; // of all that is on the screen or near it
    for (int i = rows.first; i <= rows.second; ++i) {
        // Position 0 is the cover, which paintPage draws from an image of its own, so it is
        // skipped.
        for (int page = qMax(1, layout.rows()[i].first); page <= layout.rows()[i].last; ++page) {
            PagePicture picture = base;
            picture.page = page;
            picture.pageSize = sizes[page];
            // Without a size none of the rectangles below can be worked out, so the size is all
            // that is asked for this page.
            if (!sizes[page].isValid()) {
                picture.kind = PagePicture::Sizes;
                unmeasured.append(picture);
                continue;
            }
            if (!facts.contains(page)) {
                picture.kind = PagePicture::Facts;
                more.append(picture);
            }
            if (view->m_text->lacksText(page)) {
                picture.kind = PagePicture::Text;
                more.append(picture);
            }
            const QRect whole(QPoint(), pictureSize(sizes[page], double(base.zoom), base.rotation));
            const QRect now = pageCache.missing(page, picturePart(page, screen), whole);
            const QRect soon = pageCache.missing(page, picturePart(page, around), whole);
            const double length = qMax(sizes[page].width(), sizes[page].height());
            // A small picture is worth its time only if the sharp one is more than twice as long.
            // A side of 1000 at zoom 1 has 1000 pixels, above the limit of 800, and is made at
            // zoom 0.4; at zoom 0.8 it has 800 and gets none.
            if (!now.isEmpty() && !pageCache.hasPreview(page)
                && length * double(base.zoom) > 2 * previewLength) {
                picture.kind = PagePicture::Preview;
                picture.zoom = float(previewLength / length);
                picture.part = QRect(
                    QPoint(), pictureSize(sizes[page], double(picture.zoom), picture.rotation));
                small.append(picture);
            }
            // The same object served for the small picture, so kind, zoom and part all have to be
            // set back.
            picture.kind = PagePicture::Part;
            picture.zoom = base.zoom;
            // What is missing on the screen goes first. The surroundings are asked for when
            // nothing is missing there, usually after showPictures has called again.
            picture.part = now.isEmpty() ? soon : now;
            // Counts every measured page in these rows, also those already in the cache, so that
            // pictures ahead are wanted only while all of it fits.
            size += KWDocViewPageCached::sizeOf(picturePart(page, around), whole);
            if (!now.isEmpty())
                sharp.append(picture);
            else if (!soon.isEmpty() && pageCache.hasRoomFor(size))
                ahead.append(picture);
        }
    }
    // While the delay runs, only sizes, small pictures, facts and text are asked for;
    // onDelayRenderTimeOut asks for the rest.
    if (delayRenderTimer.isActive())
        sharp.clear();
    // A host's work would wait for pictures that nobody sees.
    if (view->window()->testAttribute(Qt::WA_DontShowOnScreen)) {
        small.clear();
        sharp.clear();
        ahead.clear();
    }
    QVector<PagePicture> wanted = unmeasured + small + sharp + more;
    if (!delayRenderTimer.isActive())
        wanted += ahead;
    // At most one such page for each call. Its result makes showPictures call again, so the
    // document is measured bit by bit and never while a page near the screen still waits for its
    // size.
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

// Of a part of a picture, with what is smoothed at its edges.
static QRect onScreen(const QRect &pixels, double density)
{
    const int smooth = 2;
    // At density 1.5 the pixels (15, 30) of 150 x 75 give (10, 20) of 100 x 50, and with the
    // smoothed edge (8, 18) of 104 x 54.
    return QRectF(QPointF(pixels.topLeft()) / density, QSizeF(pixels.size()) / density)
        .toAlignedRect()
        .adjusted(-smooth, -smooth, smooth, smooth);
}

void KWDocViewScenePrivate::showPictures()
{
    // Collected over the whole batch, so that the list is built once and not for each result.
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
        // Only sharp parts depend on the present zoom; a small picture has its own and can still
        // stand in.
        if (wanted.kind == PagePicture::Part && wanted.zoom != pictureZoom())
            continue;
        if (wanted.kind == PagePicture::Facts) {
            takeFacts(result);
            continue;
        }
        if (wanted.kind == PagePicture::Text) {
            view->m_text->setPageText(wanted.page, result.characters);
            view->updateLayers();
            continue;
        }
        const QRect part = pageCache.insert(result);
        const QRect whole = layout.pageRect(wanted.page).translated(-scroll());
        // Read before the sets change: a notice that has just become needless has to be painted
        // away, too.
        const bool told = lockedPages.contains(wanted.page) || unreadablePages.contains(wanted.page);
        const auto remember = [&](QSet<int> *pages, bool on) {
            pages->remove(wanted.page);
            if (on)
                pages->insert(wanted.page);
        };
        remember(&lockedPages, result.locked);
        remember(&unreadablePages, result.unreadable);
        const QRect seen = picturePart(wanted.page, QRect(QPoint(), view->viewport()->size()));
        // A notice that comes, stays or goes touches the page as a whole, and so does a small
        // picture not yet covered by sharp ones. Otherwise only the new part is repainted.
        if (told || result.locked || result.unreadable
            || (wanted.kind == PagePicture::Preview
                && !pageCache.hidesPreview(wanted.page, seen, pictureZoom())))
            view->viewport()->update(whole);
        else if (wanted.kind == PagePicture::Part && !part.isEmpty())
            view->viewport()->update(onScreen(part, view->devicePixelRatioF()).translated(whole.topLeft()));
        // Once a part has come, the surroundings or another part may be next. A small picture does
        // not ask again, since its sharp one was in the same list.
        askAgain |= wanted.kind == PagePicture::Part;
        if (wanted.kind == PagePicture::Part)
            for (ViewLayer *layer : view->m_layers)
                layer->pictureCame(wanted.page);
    }
    if (askAgain)
        wantPictures();
}

void KWDocViewScenePrivate::tryAgain()
{
    // The set itself is left alone; showPictures takes a page out when a result comes that can be
    // read.
    for (const int page : qAsConst(unreadablePages)) {
        pageCache.outdate(page);
        facts.remove(page);
    }
    if (!unreadablePages.isEmpty())
        wantPictures();
}

void KWDocViewScenePrivate::takeFacts(const PageResult &result)
{
    const int pagesKept = 50; // sounds and films are in them
    // All are dropped together. Pages near the screen are asked for again by wantPictures, and
    // actionPagesDone keeps their actions from running a second time.
    if (facts.size() >= pagesKept)
        facts.clear();
    facts[result.wanted.page] = result.facts;
    // The page may have become current before its facts were there, and its actions are still due.
    if (result.wanted.page == currentPage)
        view->onPageNoChanged();
}

void KWDocViewScene::renderVisiblePages()
{
    if (!d)
        return;
    // wantPictures does nothing until this is lifted.
    d->renderSuspended = false;
    d->wantPictures();
}

void KWDocViewScene::reloadPages(int page)
{
    if (!d)
        return;
    // Raised before anything is asked for, so that results still under way are dropped when they
    // arrive.
    ++d->version;
    d->facts.clear();
    // A negative number is passed on as 0, whereas 0 itself becomes page 1 and a number past the
    // end the last page.
    d->pageCache.outdate(page < 0 ? 0 : qBound(1, page, d->layout.count()));
    d->wantPictures();
    emit pagesReloaded();
}

void KWDocViewScene::onDelayRenderTimeOut()
{
    if (d)
        d->wantPictures();
}

void KWDocViewScene::hideEvent(QHideEvent *event)
{
    // Without it the next compareLayers finds another size and repaints everything.
    m_layersSeen = QImage(); // as large as the screen
    IKWDocViewScene::hideEvent(event);
}

void KWDocViewScene::showEvent(QShowEvent *event)
{
    IKWDocViewScene::showEvent(event);
    // A hidden view asks for no pictures, so what was missed is asked for now.
    if (d)
        d->wantPictures();
}

QRect KWDocViewScenePrivate::noticeRect(int page) const
{
    // In the middle of what is seen of the page: a large one would look empty.
    const QRect shown = layout.pageRect(page).translated(-scroll());
    QRect icon(0, 0, noticeIcon, noticeIcon);
    icon.moveCenter((shown & view->viewport()->rect()).center());
    // The icon of 48 x 48 grows to a notice of 168 x 96, with room for the text at both sides and
    // below.
    QRect notice = icon.adjusted(-60, 0, 60, noticeIcon);
    // Keeps the notice between the page's top and bottom; on a page lower than the notice the top
    // wins.
    notice.moveTop(qMax(shown.top(), qMin(notice.top(), shown.bottom() - notice.height())));
    return notice;
}

bool KWDocViewScenePrivate::isLockAt(int page, QPointF point)
{
    // Uses the rectangle that paintNotice draws in, so that a click and the picture agree.
    return isLocked(page) && noticeRect(page).contains(view->pagePointToViewport(page, point).toPoint());
}

// A page stands on its ground with a thin edge and a soft shadow. Only the rim of these is seen.
static void paintRim(QPainter *painter, const QRect &sheet)
{
    painter->save();
    // The sheet is cut out, so only the surroundings are painted. The three shapes overlap and
    // make the shadow darkest at the edge; the largest reaches 3 px sideways and 4 px down.
    painter->setClipRegion(QRegion(sheet.adjusted(-3, -2, 3, 4)) - sheet);
    painter->setPen(Qt::NoPen);
    for (int i = 3; i >= 1; --i) {
        painter->setBrush(QColor(0, 0, 0, 14));
        painter->drawRoundedRect(sheet.adjusted(-i, 1 - i, i, i + 1), i, i);
    }
    painter->fillRect(sheet.adjusted(-1, -1, 1, 1), QColor(0, 0, 0, 40));
    painter->restore();
}

// Something to be read in place of the page, with a picture above it.
void KWDocViewScenePrivate::paintNotice(
    QPainter *painter, int page, const QString &picture, const QString &text) const
{
    const QRect place = noticeRect(page);
    painter->save();
    painter->setClipRect(layout.pageRect(page).translated(-scroll()), Qt::IntersectClip);
    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    painter->drawPixmap(QRect(place.center().x() - noticeIcon / 2, place.top(), noticeIcon, noticeIcon),
        QIcon(themeFile(picture)).pixmap(noticeIcon));
    painter->setFont(themeFont(14));
    painter->setPen(QColor(0x33, 0x33, 0x33));
    painter->drawText(place.adjusted(-40, noticeIcon, 40, 0), Qt::AlignCenter, text);
    painter->restore();
}

void KWDocViewScenePrivate::paintPage(QPainter *painter, int position, const QRect &clip)
{
    const QRect shown = layout.pageRect(position).translated(-scroll());
    // The white ground and the rim take in the column beside the page, while the pictures keep to
    // the page.
    const QRect sheet = shown.adjusted(0, 0, reviseColumn ? view->reviseColumnWidth() : 0, 0);
    paintRim(painter, sheet);
    if (position == 0) {
        painter->fillRect(sheet, Qt::white);
        painter->setRenderHint(QPainter::SmoothPixmapTransform);
        painter->drawImage(shown, cover.transformed(QTransform().rotate(document->rotation())));
        return;
    }

    // In pixels of the screen, so that a page's pixels are the screen's whatever the density.
    const double density = view->devicePixelRatioF();
    // Rounded to a whole device pixel, or unscaled tiles would fall between two: x = 5 at density
    // 1.5 is 7.5 and becomes 8.
    const QPointF corner(qRound(shown.x() * density), qRound(shown.y() * density));
    const QRect whole(
        QPoint(), pictureSize(layout.pageSize(position), double(pictureZoom()), document->rotation()));
    const QVector<KWDocViewPageCached::Level> levels = pageCache.show(
        position, picturePart(position, QRect(QPoint(), view->viewport()->size())), whole);
    const auto placeOf = [&](const PageTile &tile, double factor) {
        return QRectF(corner + QPointF(tile.rect.topLeft()) * factor, QSizeF(tile.rect.size()) * factor);
    };
    const auto factorOf = [&](const KWDocViewPageCached::Level &level) {
        // Device pixels for each pixel of a tile. At density 1 and zoom 2 a small picture made at
        // 0.4 is enlarged 5 times, a sharp one gives 1.
        const double factor = layout.geometry().zoom * density / double(level.zoom);
        // The zooms are partly floats; without the tolerance a tiny difference would send sharp
        // tiles through scaling.
        return qAbs(factor - 1) < 1e-6 ? 1 : factor;
    };

    QRegion paper(sheet & clip); // white where no picture covers it
    for (const KWDocViewPageCached::Level &level : levels) {
        for (const PageTile &tile : level.tiles) {
            const QRectF place = placeOf(tile, factorOf(level));
            // Only opaque tiles take white away, and their edges are rounded inwards, so that a
            // pixel covered in part still has white below it. A tile from 10 to 100.67 spares the
            // pixels 10 to 99.
            if (!tile.image.isNull() && !tile.image.hasAlphaChannel())
                paper -= shown // a picture that stands in may be a little larger, and is cut off there
                    & QRect(
                        QPoint(int(std::ceil(place.left() / density)), int(std::ceil(place.top() / density))),
                        QPoint(int(std::floor(place.right() / density)) - 1,
                            int(std::floor(place.bottom() / density)) - 1));
        }
    }
    for (const QRect &part : paper)
        painter->fillRect(part, Qt::white);

    painter->save();
    painter->setClipRect(shown & clip);
    // From here on the units are device pixels, which placeOf gives. The clip is in logical ones
    // and therefore has to be set before.
    painter->scale(1 / density, 1 / density);
    for (const KWDocViewPageCached::Level &level : levels) {
        const double factor = factorOf(level);
        painter->setRenderHint(QPainter::SmoothPixmapTransform, factor != 1);
        for (const PageTile &tile : level.tiles) {
            if (factor == 1)
                painter->drawImage(placeOf(tile, 1).topLeft(), tile.image);
            else
                painter->drawImage(placeOf(tile, factor), tile.image);
        }
    }
    painter->restore();

    if (isLocked(position))
        paintNotice(painter, position, QStringLiteral("appmenu/encrypt.png"),
            QStringLiteral("当前页已加密,点击此处解密"));
    else if (unreadablePages.contains(position) && document->isArriving())
        paintNotice(painter, position, QString(), QStringLiteral("此页尚未下载"));
    else if (unreadablePages.contains(position))
        paintNotice(painter, position, QStringLiteral("sign_warning.svg"),
            QStringLiteral("此页无法读取，内容没有显示"));
}

bool KWDocViewScene::showsPointer() const
{
    return std::any_of(
        m_layers.begin(), m_layers.end(), [](const ViewLayer *layer) { return layer->paintsAtPointer(); });
}

// What shows already is moved where it is seen: the screen may stand at the end of a slow line.
void KWDocViewScene::scrollContentsBy(int x, int y)
{
    const auto children = viewport()->findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly);
    const bool typing = std::any_of(
        children.begin(), children.end(), [](const QWidget *child) { return !child->isHidden(); });
    // A lock or another notice stays in the middle of what is seen, and that is where a click finds it.
    const bool notices = d && !(d->lockedPages.isEmpty() && d->unreadablePages.isEmpty());
    // Visible child widgets, notices and what a layer paints at the pointer do not move along with
    // the page, so shifting the pixels would leave them in the wrong place.
    if (typing || notices || showsPointer())
        viewport()->update();
    else
        viewport()->scroll(x, y, viewport()->rect());
    // The remembered image shows the layers before the scrolling; without it the next comparison
    // repaints all.
    m_layersSeen = QImage();
    m_layersWait = false;
}

void KWDocViewScene::paintEvent(QPaintEvent *event)
{
    QPainter painter(viewport());
    const QColor colour(setting("PageBG").toString());
    painter.fillRect(event->rect(), colour.isValid() ? colour : QColor(0xa0, 0xa0, 0xa0));
    if (!d || d->layout.rows().isEmpty())
        return;
    // Asked only when the zoom differs, because asking at every paint would build the list each
    // time.
    if (d->cachedZoom != d->pictureZoom()) // the window came to a denser screen
        d->wantPictures();
    d->pageCache.beginPaint();
    const QRect clip = event->rect();
    const int top = d->scroll().y();
    // The 4 px take in the rim of a page that itself lies just outside the clip.
    const QPair<int, int> rows = d->layout.rowsBetween(clip.top() + top - 4, clip.bottom() + top + 4);
    for (int i = rows.first; i <= rows.second; ++i)
        for (int position = d->layout.rows()[i].first; position <= d->layout.rows()[i].last; ++position)
            d->paintPage(&painter, position, clip);
    paintLayers(&painter);
    // The flag is set by compareLayers for the paint it asked for, and then the remembered image
    // is right. A paint for another reason may show the layers in a newer state, so the image is
    // dropped and m_layersLook started.
    if (!std::exchange(m_layersWait, false)) {
        m_layersSeen = QImage();
        m_layersLook.start();
    } else if (m_layersAsk) { // the pointer has moved since they were compared
        // These pixels may already show a newer state than the remembered image, so compareLayers
        // repaints them even where it finds no difference.
        m_layersAhead |= event->rect();
    }
}

void KWDocViewScene::paintLayers(QPainter *painter)
{
    for (ViewLayer *layer : m_layers) {
        // Keeps a layer's clip, pen or composition mode from reaching the next one.
        painter->save();
        layer->paint(painter);
        painter->restore();
    }
}

// Whoever moves a seal over the page changes little of it, and all that is painted goes to the screen.
void KWDocViewScene::updateLayers()
{
    // The flag stays set until compareLayers runs, so that many calls lead to one comparison.
    if (!std::exchange(m_layersAsk, true)) // a pen tells its place more often than a screen shows it
        QMetaObject::invokeMethod(this, &KWDocViewScene::compareLayers, Qt::QueuedConnection);
}

QImage KWDocViewScene::layersNow()
{
    const double density = viewport()->devicePixelRatioF();
    // In device pixels: 800 x 600 at density 1.5 gives 1200 x 900. With the ratio set below, the
    // layers still paint in logical units.
    QImage now((QSizeF(viewport()->size()) * density).toSize(), QImage::Format_ARGB32_Premultiplied);
    if (!d || now.isNull())
        return QImage();
    now.setDevicePixelRatio(density);
    now.fill(Qt::transparent);
    QPainter painter(&now);
    paintLayers(&painter);
    return now;
}

void KWDocViewScene::compareLayers()
{
    // Cleared first, so that a change from here on queues another comparison.
    m_layersAsk = false;
    const QImage now = layersNow();
    if (now.isNull())
        return viewport()->update();
    const double density = now.devicePixelRatio();
    // With no remembered image, or one of another size, everything counts as changed.
    const QRect changed = m_layersSeen.size() == now.size() ? difference(m_layersSeen, now) : now.rect();
    const QRect ahead = std::exchange(m_layersAhead, QRect());
    if (changed.isEmpty() && ahead.isEmpty())
        return;
    viewport()->update(ahead);
    if (!changed.isEmpty())
        viewport()->update(onScreen(changed, density));
    // The update is painted later; the image and the flag are set now, so that paintEvent knows
    // this paint as its own and keeps the image.
    m_layersSeen = now;
    m_layersWait = true;
}
