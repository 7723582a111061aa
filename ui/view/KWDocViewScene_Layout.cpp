// Places, zoom and scrolling.
#include "ui/view/KWDocViewScene_p.h"

#include <cmath>

#include "base/KWLog.h"
#include "ui/view/KWDocViewSearch.h"
#include "ui/view/KWDocViewText.h"
#include "ui/widgets/KWTools.h"

// Turns the document's scale, rotation and page sizes into a ViewLayout and moves the view over
// it. The scroll position lives in the two scroll bars; arrange() rebuilds the layout and the
// bars' ranges, and setScroll() then puts the view somewhere. Whoever changes the geometry takes a
// ViewAnchor or the page number first, rearranges, and goes back to it. Movements of the user end
// in scrolled(), which finds the current page again and asks for pictures. Without a document the
// public methods do nothing or return a neutral value.
static const int reviseColumn = 250;
static const int sizesReadAtOnce = 10;
static const int scrollStep = 40; // of the arrow keys

QPoint KWDocViewScenePrivate::scroll() const
{
    return QPoint(view->horizontalScrollBar()->value(), view->verticalScrollBar()->value());
}

// The bars clamp what they are given, so lastScrollY is read back from them instead of being taken
// from the argument. While placing is set the slots of the bars return at once, else each
// setValue() would count as a movement of the user.
void KWDocViewScenePrivate::setScroll(QPoint to)
{
    placing = true;
    view->horizontalScrollBar()->setValue(to.x());
    view->verticalScrollBar()->setValue(to.y());
    placing = false;
    lastScrollY = scroll().y();
    tellLayers();
}

void KWDocViewScenePrivate::tellLayers()
{
    for (ViewLayer *layer : view->m_layers)
        layer->viewChanged();
}

// New ranges can clamp the values of the bars, hence placing here too. Where the view shall rest
// afterwards is left to the caller.
void KWDocViewScenePrivate::arrange()
{
    ViewGeometry geometry;
    geometry.layout = pageLayout;
    geometry.zoom = double(document->scale());
    geometry.rotation = document->rotation();
    geometry.viewport = view->viewport()->size();
    // Inside the class the name means the flag; the leading colons reach the width.
    geometry.column = reviseColumn ? ::reviseColumn : 0;
    geometry.cover = coverMode && !cover.isNull();
    layout.arrange(geometry, sizes);

    placing = true;
    QScrollBar *across = view->horizontalScrollBar(), *down = view->verticalScrollBar();
    across->setPageStep(geometry.viewport.width());
    across->setSingleStep(scrollStep);
    across->setRange(layout.left(), layout.right());
    down->setPageStep(geometry.viewport.height());
    down->setSingleStep(scrollStep);
    down->setRange(0, layout.bottom());
    placing = false;
    tellLayers();
    view->viewport()->update();
}

void KWDocViewScenePrivate::arrangeAround(const ViewAnchor &anchor)
{
    // Asked before arrange(), which may move the bars. A view that stood at the very top stays
    // there, whatever place the anchor gives at the new zoom.
    const bool atStart = anchor.place.y() <= 0 && scroll().y() == 0;
    arrange();
    QPoint to = layout.scrollFor(anchor);
    if (atStart)
        to.setY(0);
    setScroll(to);
    updateCurrentPage();
    view->onDelayRenderTimeOut();
}

// The middle of the upper edge. The width is that of the last arrange(), not the viewport's
// present one, so the anchor still fits the old places when the widget has already been resized.
ViewAnchor KWDocViewScenePrivate::restingAnchor() const
{
    return layout.anchorAt(QPointF(layout.geometry().viewport.width() / 2.0, 0), scroll());
}

void KWDocViewScenePrivate::readSizes(int first, int last)
{
    // Indexed by page number, with the cover at 0, hence one entry more than pages. The limits are
    // inclusive and may lie outside the document.
    sizes.resize(document->pageCount() + 1);
    for (int page = qMax(first, 1); page <= qMin(last, sizes.size() - 1); ++page)
        sizes[page] = document->pageSize(page);
}

// Takes sizes that became known later, beginning with page first; those beyond the last page are
// dropped. Only a size that differs from the one in the layout costs a new arrangement.
void KWDocViewScenePrivate::setSizes(int first, const QVector<QSize> &late)
{
    bool moved = false;
    for (int i = 0; i < late.size() && first + i < sizes.size(); ++i) {
        // A page without a size is as large as the one before.
        sizes[first + i] = late[i].isValid() ? late[i] : layout.pageSize(first + i);
        moved |= sizes[first + i] != layout.pageSize(first + i);
    }
    if (moved)
        arrangeAround(restingAnchor());
}

// A scroll bar that the pages need at their new zoom takes its width from them. Told from the widget's size,
// not from the viewport's, else the bar would come and go for ever.
double KWDocViewScenePrivate::fitZoom(int mode)
{
    // First fits into the full area and arranges a copy of the layout at that zoom. If the copy
    // has to scroll, the bar's thickness is taken off and the zoom is told again: of 1000 pixels a
    // vertical bar 16 wide leaves 984 to fit into.
    const QSize full = view->maximumViewportSize();
    ViewLayout probe = layout;
    ViewGeometry geometry = layout.geometry();
    geometry.viewport = full;
    geometry.zoom = layout.fitZoom(mode, currentPage, full);
    probe.arrange(geometry, sizes);
    QSize rest = full;
    if (probe.bottom() > 0)
        rest.rwidth() -= view->verticalScrollBar()->sizeHint().width();
    if (probe.right() > probe.left())
        rest.rheight() -= view->horizontalScrollBar()->sizeHint().height();
    return layout.fitZoom(mode, currentPage, rest);
}

void KWDocViewScenePrivate::applyZoomMode()
{
    // Screens may have more dots than the 96 of an inch; a few more or less are only rounded millimetres.
    if (zoomMode == ActualSize)
        document->setScale(float(qMax(1., std::round(screenDpi() / 24.) / 4)));
    else if (zoomMode <= 3 && !view->viewport()->size().isEmpty())
        document->setScale(float(fitZoom(zoomMode)));
}

void KWDocViewScenePrivate::setCurrentPage(int page)
{
    if (page == currentPage)
        return;
    currentPage = page;
    emit view->currentPageChanged(page);
}

void KWDocViewScenePrivate::updateCurrentPage()
{
    // At the end of a document a page that was asked for may not come to the top.
    const int row = layout.rowOf(currentPage);
    const QRect seen(scroll(), view->viewport()->size());
    // So the last page stays current after a jump to it, even if the end of the scroll range
    // leaves the page before at the top. This holds while its row is in sight and until scrolled()
    // forgets the request.
    if (pageAskedFor == currentPage && row >= 0 && layout.rows()[row].rect.intersects(seen))
        return;
    pageAskedFor = 0;
    setCurrentPage(layout.count() == 0 ? 0 : layout.currentPage(scroll().y()));
}

// A negative x keeps the horizontal position. Pages outside the layout are ignored, so callers
// need not check.
void KWDocViewScene::gotoPage(int page, int x, int y)
{
    KW_INFO(KWLogView, QStringLiteral("gotoPage(%1,%2,%3)").arg(page).arg(x).arg(y));
    if (!d || page < 1 || page > d->layout.count())
        return;
    d->stopScrolling();
    const int left = d->scroll().x();
    d->setScroll(QPoint(x < 0 ? left : d->layout.pageRect(page).left() + x, d->layout.scrollTo(page, y)));
    // The first page of the row becomes current: where 2 and 3 share a row, asking for 3 makes 2
    // current, while the signal still carries 3. The row's first can be 0, the cover, which is no
    // page to be on.
    d->pageAskedFor = qMax(1, d->layout.rows()[d->layout.rowOf(page)].first);
    d->setCurrentPage(d->pageAskedFor);
    d->wantPictures();
    emit pageAskedFor(page);
}

// The cover lies before the first page.
void KWDocViewScenePrivate::showBeginning()
{
    // This ends a running scroll; afterwards the view goes up to 0, and scrolled() drops the
    // request for page 1 again.
    view->gotoPage(1);
    setScroll(QPoint(scroll().x(), 0));
    scrolled();
}

// Moves only if the rectangle, given in page units, is partly out of sight, and then puts its
// corner a third into the viewport: with a height of 900, a top at 1200 scrolls by 900 and ends at
// 300.
void KWDocViewScenePrivate::showRect(int page, const QRectF &rect)
{
    const QRectF place = QRectF(
        view->pagePointToViewport(page, rect.topLeft()), view->pagePointToViewport(page, rect.bottomRight()))
                             .normalized();
    const QSize size = view->viewport()->size();
    QPoint to = scroll();
    if (place.top() < 0 || place.bottom() > size.height())
        to.ry() += int(place.top()) - size.height() / 3;
    if (place.left() < 0 || place.right() > size.width())
        to.rx() += int(place.left()) - size.width() / 3;
    if (to == scroll())
        return;
    stopScrolling();
    // scrollTo() wants the distance from the top of the page; a place above the page becomes its
    // top.
    to.setY(layout.scrollTo(page, qMax(0, to.y() - layout.pageRect(page).top())));
    setScroll(to);
    updateCurrentPage();
    wantPictures();
}

void KWDocViewScenePrivate::scrolled()
{
    pageAskedFor = 0;
    updateCurrentPage();
    wantPictures();
}

void KWDocViewScenePrivate::dragBy(QPoint distance)
{
    // The pages follow the pointer, so the scroll position goes the other way.
    const QPoint from = scroll(), to = from - distance;
    setScroll(QPoint(to.x(), layout.settle(from.y(), to.y(), ViewLayout::Drag)));
    scrolled();
}

void KWDocViewScenePrivate::stopScrolling()
{
    // Without this the next scrollBy() would add the rest of the scroll that was given up.
    scrollLeft = QPoint();
    delayScrollTimer.stop();
}

void KWDocViewScenePrivate::scrollBy(QPoint distance)
{
    // What is left of a running scroll is added, so quick notches of the wheel sum up.
    const QPoint from = scroll(), to = from + scrollLeft + distance;
    if (layout.oneRowAtATime()) {
        setScroll(QPoint(to.x(), layout.settle(from.y(), to.y(), ViewLayout::Step)));
        scrolled();
        return;
    }
    // Cut to the range, so that no rest runs on at the end: from 950 with a bottom of 1000, a
    // distance of 90 leaves 50.
    scrollLeft = QPoint(qBound(layout.left(), to.x(), layout.right()), qBound(0, to.y(), layout.bottom()))
        - from;
    if (!delayScrollTimer.isActive()) {
        delayScrollTimer.start();
        // The first step comes at once and must not be lengthened by the time since an earlier
        // scroll.
        lastStep.invalidate();
        view->onDelayScrollTimeOut();
    }
}

void KWDocViewScene::onDelayScrollTimeOut()
{
    if (!d)
        return;
    // Where showing a step takes long, the next one is longer.
    const qint64 late = d->lastStep.isValid() ? d->lastStep.elapsed() : 0;
    d->lastStep.start();
    // Each interval leaves 0.6 of the distance. Of 90 pixels the first step takes 36, the next 21
    // of the remaining 54. A step that comes after two intervals leaves 0.36.
    const double left = std::pow(0.6, qMax(1.0, double(late) / d->delayScrollTimer.interval()));
    // The last 3 pixels go together. A part of 1 or 2 would be cut to 0, and the scroll would stop
    // short of its end.
    const auto part = [left](int rest) { return qAbs(rest) <= 3 ? rest : int(rest * (1 - left)); };
    const QPoint step(part(d->scrollLeft.x()), part(d->scrollLeft.y()));
    if (step.isNull()) {
        d->delayScrollTimer.stop();
        return;
    }
    d->scrollLeft -= step;
    d->setScroll(d->scroll() + step);
    d->scrolled();
}

void KWDocViewScene::turnPage(int rows)
{
    if (!d || d->layout.rows().isEmpty())
        return;
    // Stops at the first and last row instead of failing, so turning at the ends shows the same
    // row again.
    const int row = qBound(0, d->layout.rowOf(d->currentPage) + rows, d->layout.rows().size() - 1);
    gotoPage(qMax(1, d->layout.rows()[row].first));
}

bool KWDocViewScene::hasNextPage()
{
    return d && d->layout.rowOf(d->currentPage) < d->layout.rows().size() - 1;
}

void KWDocViewScene::onVscrollBarChange(int value)
{
    if (!d || d->placing)
        return;
    KW_DEBUG(KWLogView, QStringLiteral("onVscrollBarChange(%1)").arg(value));
    d->stopScrolling();
    // The bar has already moved, so the way is told from lastScrollY. A slider held by the mouse
    // may jump; arrows and clicks beside it count as steps. setScroll() then puts the bar where
    // the layout lets it settle.
    const bool slider = verticalScrollBar()->isSliderDown();
    const int rest = d->layout.settle(d->lastScrollY, value, slider ? ViewLayout::Jump : ViewLayout::Step);
    d->setScroll(QPoint(d->scroll().x(), rest));
    d->scrolled();
}

// Sideways nothing settles, and the current page depends on the height alone.
void KWDocViewScene::onHscrollBarChange(int)
{
    if (!d || d->placing)
        return;
    d->tellLayers();
    d->wantPictures();
}

void KWDocViewScene::setPageLayout(int layout)
{
    if (!d || layout == d->pageLayout || layout < 0 || layout > 5)
        return;
    // Kept because a new zoom may change the current page on the way. arrange() has to come before
    // applyZoomMode(), as fitZoom() works with the geometry of the last arrangement.
    const int page = d->currentPage;
    d->pageLayout = layout;
    d->arrange();
    d->applyZoomMode();
    gotoPage(page);
}

int KWDocViewScene::pageLayout() { return d ? d->pageLayout : 0; }

void KWDocViewScene::setZoomMode(int mode)
{
    if (!d)
        return;
    d->zoomMode = mode;
    d->applyZoomMode();
    if (mode == FitHeight || mode == FitPage) // the whole page, not the halves of two
        gotoPage(qMax(1, d->currentPage));
    emit zoomModeChanged();
}

int KWDocViewScene::zoomMode() { return d ? d->zoomMode : 0; }

void KWDocViewScene::zoomToRect(int page, double x1, double y1, double x2, double y2)
{
    // A rectangle without width or height would divide by zero.
    if (!d || x1 == x2 || y1 == y2 || page < 1 || page > d->layout.count())
        return;
    QSizeF size = viewport()->size();
    // The rectangle is in units of the unturned page, so at 90 or 270 degrees the viewport's sides
    // change places: for 200 by 400 units, 1000 by 800 pixels give a zoom of 2, turned 2.5.
    if (d->document->rotation() % 180 != 0)
        size.transpose();
    const double zoom = qMin(size.width() / qAbs(x2 - x1), size.height() / qAbs(y2 - y1));
    d->zoomMode = FreeZoom;
    d->document->setScale(withinZoomLimits(zoom));
    emit zoomModeChanged();
    // Only now, since pixels depend on the zoom just set.
    const QRectF rect = QRectF(
        pagePointToPixels(page, QPointF(x1, y1)), pagePointToPixels(page, QPointF(x2, y2)))
                            .normalized();
    gotoPage(page, qMax(0, qRound(rect.left())), qMax(0, qRound(rect.top())));
}

void KWDocViewScene::onScaleChanged(float)
{
    if (!d)
        return;
    ViewAnchor anchor = d->restingAnchor();
    // A zoom that named its anchor keeps that. Otherwise free zoom holds the centre once the view
    // is scrolled down, and the upper edge in the remaining cases.
    if (d->zoomAnchor.page > 0)
        anchor = d->zoomAnchor;
    else if (d->zoomMode == FreeZoom && d->scroll().y() > 0)
        anchor = d->layout.anchorAt(QRectF(viewport()->rect()).center(), d->scroll());
    d->stopScrolling();
    d->delayRenderTimer.start(); // the zoom may go on: what is there serves until then
    d->arrangeAround(anchor);
}

void KWDocViewScene::onRotateChanged(int)
{
    if (!d)
        return;
    // Anchor and page belong to the old places and must be read before arrange(). The cached
    // pictures show the old rotation and go.
    const ViewAnchor anchor = d->layout.anchorAt(QRectF(viewport()->rect()).center(), d->scroll());
    const int page = d->currentPage;
    d->stopScrolling();
    ++d->version;
    d->pageCache.clear();
    d->arrange();
    d->applyZoomMode();
    if (d->layout.oneRowAtATime() || d->zoomMode != FreeZoom)
        gotoPage(page);
    else
        d->arrangeAround(anchor);
    d->wantPictures();
}

void KWDocViewScene::resizeEvent(QResizeEvent *event)
{
    IKWDocViewScene::resizeEvent(event);
    if (!d)
        return;
    // Still the old places: from 1000 to 800 pixels wide, the anchor is taken at 500 and moved to
    // 400.
    ViewAnchor anchor = d->restingAnchor();
    anchor.place.setX(viewport()->width() / 2.0); // what was in the middle stays there
    d->fitAround(anchor);
}

// The room for the pages is another one.
void KWDocViewScenePrivate::fitAround(const ViewAnchor &anchor)
{
    if (zoomMode >= 1 && zoomMode <= 3) {
        // onScaleChanged() finds the anchor here while the scale is being set. It is cleared
        // again, else later zooms would return to it. The arrangement below is needed even when
        // the zoom stays the same.
        zoomAnchor = anchor;
        applyZoomMode();
        zoomAnchor = ViewAnchor();
    }
    arrangeAround(anchor);
}

void KWDocViewScene::onOpenCloudFileFinished()
{
    if (!d)
        return;
    // A few sizes are enough to begin with; onPageLoaded() brings others.
    d->readSizes(1, sizesReadAtOnce);
    d->arrange();
    d->applyZoomMode();
    d->updateCurrentPage();
    d->wantPictures();
}

void KWDocViewScene::onPageLoaded(int page)
{
    KW_DEBUG(KWLogView, QStringLiteral("onPageLoaded(%1)").arg(page));
    if (!d || page < 1)
        return;
    if (d->document->pageCount() != d->layout.count()) { // another document of the package
        reloadPageSizes();
        return;
    }
    d->setSizes(page, { d->document->pageSize(page) });
    if (d->pageCache.contains(page)) // it was clipped or turned
        reloadPages(page);
}

void KWDocViewScene::reloadPageSizes()
{
    // With 0 no place of the change is known, so the page number of the anchor is not shifted.
    if (d)
        d->pagesEdited(0);
}

void KWDocViewScenePrivate::pagesEdited(int from)
{
    // The eye rests on the same page, whatever its number is now.
    ViewAnchor anchor = restingAnchor();
    const int count = document->pageCount(), added = count - layout.count();
    // Two pages added at 3 move an anchor on page 3 to 5. When one is removed at 3, only pages
    // from 4 on move, and the anchor on 3 keeps its number.
    if (from > 0 && anchor.page >= from + (added < 0))
        anchor.page += added;
    anchor.page = qBound(1, anchor.page, qMax(1, count));
    sizes.fill(QSize());
    // Only the neighbourhood is read now, for page 20 those from 15 to 25. The cover's size was
    // wiped with the others and is set again below.
    readSizes(anchor.page - sizesReadAtOnce / 2, anchor.page + sizesReadAtOnce / 2);
    sizes[0] = cover.size();
    ++version;
    facts.clear();
    pageCache.clear();
    view->m_text->clearSelection();
    view->m_search->startOver();
    pageAskedFor = 0;
    arrangeAround(anchor);
}

int KWDocViewScene::currentPage() { return d ? d->currentPage : -1; }

int KWDocViewScene::firstVisiblePage()
{
    if (!d || d->layout.rows().isEmpty())
        return 0;
    const int top = d->scroll().y();
    const int row = d->layout.rowsBetween(top, top).first;
    // Below the last row there is none to name, so the current page serves.
    return row < d->layout.rows().size() ? qMax(1, d->layout.rows()[row].first) : d->currentPage;
}

int KWDocViewScene::pageAt(QPoint viewportPoint)
{
    return d ? d->layout.pageAt(viewportPoint + d->scroll()) : 0;
}

QRect KWDocViewScene::pageRect(int page) { return d ? d->layout.pageRect(page) : QRect(); }

// In pixels from the page's own corner: a page 800 high at 1000, seen from 1200 in a viewport 600
// high, gives a top of 200 and a height of 600.
QRect KWDocViewScene::visiblePageRect(int page)
{
    const QRect rect = pageRect(page);
    if (rect.isEmpty())
        return QRect();
    return (rect & QRect(d->scroll(), viewport()->size())).translated(-rect.topLeft());
}

QPointF KWDocViewScene::pagePixelsToPoint(int page, QPointF p)
{
    return d ? d->layout.pixelsToPoint(page, p) : QPointF();
}

QPointF KWDocViewScene::pagePointToPixels(int page, QPointF p)
{
    return d ? d->layout.pointToPixels(page, p) : QPointF();
}

QPointF KWDocViewScene::viewportToPagePixels(int page, QPointF p)
{
    // With the page's corner at (100, 1000) and the scroll at (0, 900), the viewport's (150, 250)
    // is (50, 150) on the page.
    return d ? p + d->scroll() - d->layout.pageRect(page).topLeft() : QPointF();
}

QPointF KWDocViewScene::pagePixelsToViewport(int page, QPointF p)
{
    return d ? p + d->layout.pageRect(page).topLeft() - d->scroll() : QPointF();
}

QPointF KWDocViewScene::viewportToPagePoint(int page, QPointF p)
{
    return pagePixelsToPoint(page, viewportToPagePixels(page, p));
}

QPointF KWDocViewScene::pagePointToViewport(int page, QPointF p)
{
    return d ? pagePixelsToViewport(page, pagePointToPixels(page, p)) : QPointF();
}

bool KWDocViewScene::isCoverMode() { return d && d->coverMode; }

void KWDocViewScene::setCoverMode(bool on)
{
    if (!d || on == d->coverMode)
        return;
    d->coverMode = on;
    d->cover = QImage();
    if (on)
        d->document->coverImage(&d->cover);
    // Must precede arrange(), which places the cover by this size and leaves it out if the image
    // is null.
    d->sizes[0] = d->cover.size();
    d->arrange();
    if (d->currentPage == 1)
        d->showBeginning(); // else nothing seems to happen
    else
        gotoPage(d->currentPage);
}

void KWDocViewScene::setReviseColumnVisible(bool visible)
{
    if (!d || visible == d->reviseColumn)
        return;
    const ViewAnchor anchor = d->restingAnchor();
    d->reviseColumn = visible;
    // Puts the column into the geometry first, because fitZoom() reads it from there.
    d->arrange();
    d->fitAround(anchor);
}

bool KWDocViewScene::isReviseColumnVisible() { return d && d->reviseColumn; }

int KWDocViewScene::reviseColumnWidth()
{
    // The column grows with the zoom: 375 pixels at 1.5, and 250 without a document.
    return int(::reviseColumn * (d ? double(d->document->scale()) : 1));
}
