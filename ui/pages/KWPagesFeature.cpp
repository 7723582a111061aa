/*
 * Provides the commands and controls for moving through pages, zoom, rotation, full screen, hidden
 * pages and the locked view. Steps from page to page go to m_navigation, the rest to the view or
 * the document. In the other direction, partsMade() ties the signals of both to updateControls()
 * and to the events of the frame. The commands test for view or document themselves, as they can
 * be called while there is none. coordinate() and goToCoordinate() are a pair: the text from the
 * one is what the other reads.
 */
#include "ui/pages/KWPagesFeature.h"

#include <QScrollBar>

#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/view/KWDocViewScene.h"

using Feature = KWPagesFeature;
using Frame = IKWFixedChildFrame;

KWCommandTable KWPagesFeature::commands()
{
    // Zoom is given in percent here and kept as a factor: 150 becomes 1.5. switchFullScreenRead is
    // listed twice so that it can be called with or without a number, which is ignored.
    return {
        { "getPageCount", command(KWRight::None, frame(), &Frame::getPageCount) },
        { "getCurPageNo", command(KWRight::None, frame(), &Frame::getCurPageNo) },
        { "jumpToPage", command(KWRight::None, &m_navigation, &KWPageNavigation::jumpToPage) },
        { "GotoFirstPage", goesBy(&KWPageNavigation::triggeredHeadPage) },
        { "GotoLastPage", goesBy(&KWPageNavigation::triggeredTailPage) },
        { "GotoPreviousPage", goesBy(&KWPageNavigation::triggeredFrontPage) },
        { "GotoNextPage", goesBy(&KWPageNavigation::triggeredNextPage) },
        { "GotoPreviousScreen", scrollsByScreens(-1) },
        { "GotoNextScreen", scrollsByScreens(1) },
        { "WebSetScrollBarPos", command(KWRight::None, this, &Feature::setScrollBars) },
        { "SetScrollBarPos", command(KWRight::None, this, &Feature::setScrollBars) },
        { "GetCoordinate", command(KWRight::None, this, &Feature::coordinate) },
        { "SetCoordinate", command(KWRight::None, this, &Feature::goToCoordinate) },
        { "GetPageSize", command(KWRight::None, this, &Feature::pageSize) },
        { "EnablePages", command(KWRight::None, this, &Feature::showPages) },

        { "setZoomRadio",
            command(KWRight::None, [this](double percent) { m_navigation.zoomTo(percent / 100); }) },
        { "getZoomRadio",
            command(KWRight::None, [this] { return document() ? double(document()->scale() * 100) : 1; }) },
        { "setZoomMode",
            command(KWRight::None,
                [this](int mode) {
                    if (view())
                        view()->setZoomMode(mode);
                }) },
        { "setViewRotate", command(KWRight::None, this, &Feature::setRotation) },
        { "getViewRotate",
            command(KWRight::None,
                [this] { return document() ? QVariant(document()->rotation()) : QVariant(); }) },

        { "switchFullScreenRead", command(KWRight::None, this, &Feature::switchFullScreen) },
        { "switchFullScreenRead", command(KWRight::None, [this](int) { switchFullScreen(); }) },
        { "FullScreen",
            command(KWRight::None,
                [this] {
                    // Tests first, because switchFullScreen() toggles and would otherwise leave
                    // the full screen when called a second time.
                    if (view() && !view()->isFullScreenRead())
                        switchFullScreen();
                }) },
        { "NormalScreen",
            command(KWRight::None,
                [this] {
                    if (view())
                        view()->exitFullScreenRead();
                }) },
        { "LockScreen", command(KWRight::None, [this] { return setLocked(true); }) },
        { "UnLockScreen", command(KWRight::None, [this] { return setLocked(false); }) },
        { "isLockScreen", command(KWRight::None, [this] { return view() && view()->isViewLocked(); }) },
        { "onMoveaction", commandWithAny(KWRight::None, [this] { frame()->onMoveaction(); }) },
    };
}

KWControlTable KWPagesFeature::controls()
{
    KWControlTable table = m_navigation.controls();
    table.insert("ribb_btn_move", control(frame(), &Frame::onMoveaction).isTool(0));
    table.insert("ribb_btn_select", control([this] { frame()->setTool(TextTool, 1); }).isTool(1));
    table.insert("ribb_btn_fullscreen", control(this, &Feature::switchFullScreen));
    return table;
}

void KWPagesFeature::partsMade()
{
    // Comes before the connections, so that m_navigation has its view when the first signal
    // arrives.
    m_navigation.setView(view());
    connect(&m_navigation, &KWPageNavigation::layoutChanged, this,
        [this] { updateControls(Controls::Layout | Controls::Pages); });
    connect(view(), &IKWDocViewScene::currentPageChanged, this, [this](int page) {
        panel()->setCurrentPage(page);
        emit frame()->OnPageNoChange(QString::number(page));
    });
    // Follows the document and not the commands, so a zoom set in another way updates the ribbon
    // too.
    connect(document(), &IKWDocument::scaleChanged, this, [this] {
        updateControls(Controls::Zoom);
        emit frame()->OnZoomChange();
    });
    // Pages that come or go change the count and perhaps the current number, so both signals lead
    // to the same update.
    for (auto changed : { &IKWDocument::removePageFinished, &IKWDocument::insertPageFinished })
        connect(document(), changed, this, [this] { updateControls(Controls::Pages); });
}

void KWPagesFeature::updateControls(int parts)
{
    KWFrameRibbon *ribbon = frame()->ribbon();
    // The ribbon reads its state from the document, so there is nothing to show before the view
    // has one.
    if (!ribbon || !view() || !view()->document())
        return;
    if (parts & Controls::Zoom)
        ribbon->showZoom();
    if (parts & Controls::Layout)
        ribbon->showLayout();
    if (parts & Controls::Pages) {
        ribbon->showPages();
        // Keeps the panel at page 1 when the view reports a lower number.
        panel()->setCurrentPage(qMax(1, view()->currentPage()));
    }
}

// Makes a command from a slot that returns nothing: the slot runs first, then the page reached is
// returned to the caller.
KWCommand KWPagesFeature::goesBy(void (KWPageNavigation::*slot)())
{
    return command(KWRight::None, [this, slot] {
        (m_navigation.*slot)();
        return frame()->getCurPageNo();
    });
}

KWCommand KWPagesFeature::scrollsByScreens(int screens)
{
    return command(KWRight::None, [this, screens] {
        // A screen is the height of the viewport. From position 300 with a height of 800, one
        // screen back would be -500, which the scroll bar itself bounds to its minimum.
        if (QAbstractScrollArea *pages = view())
            pages->verticalScrollBar()->setValue(
                pages->verticalScrollBar()->value() + screens * pages->viewport()->height());
        return true;
    });
}

void KWPagesFeature::switchFullScreen()
{
    if (view() && document())
        view()->switchFullScreenRead();
}

// Above 0 a position; -1 the start, -2 the end, -3 the middle.
bool KWPagesFeature::setScrollBars(int x, int y)
{
    // The negative numbers are turned into an index: -1 gives 0, -2 gives 1 and -3 gives 2. With 0
    // or anything below -3 the bar stays where it is, so the start has to be asked for with -1.
    const auto move = [](QScrollBar *bar, int to) {
        const int places[] = { bar->minimum(), bar->maximum(), (bar->minimum() + bar->maximum()) / 2 };
        if (to > 0)
            bar->setValue(to);
        else if (to < 0 && to >= -3)
            bar->setValue(places[-to - 1]);
    };
    if (view()) {
        move(view()->horizontalScrollBar(), x);
        move(view()->verticalScrollBar(), y);
    }
    // True even without a view; the answer does not tell whether anything moved.
    return true;
}

void KWPagesFeature::setRotation(int degrees)
{
    // Anything but quarter turns is ignored. 450 becomes 90, while -90 stays -90, as the remainder
    // keeps its sign.
    if (document() && degrees % 90 == 0)
        document()->setRotate(degrees % 360);
}

// Both methods below go by these positions, and goToCoordinate() also by the length of the keys. A
// change in the order has to be made in the values of both.
static const QStringList coordinateKeys = {
    "Rotation=", "ZoomValue=", "CurrPageNo=", "ShowMode=", "X=", "Y="
};

QString KWPagesFeature::coordinate()
{
    if (!document())
        return {};
    const int page = view()->firstVisiblePage();
    // The top left corner of the viewport, counted from the page. It is negative where the page
    // begins further right or down, and is then bounded to the edge of the page.
    const QPointF corner = view()->viewportToPagePixels(page, QPointF());
    const QPointF place = view()->pagePixelsToPoint(
        page, QPointF(qMax(0., corner.x()), qMax(0., corner.y())));
    const QStringList values = { QString::number(document()->rotation()),
        QString::number(double(document()->scale())), QString::number(page),
        QString::number(view()->pageLayout()), QString::number(place.x()), QString::number(place.y()) };
    QStringList lines;
    for (int i = 0; i < values.size(); ++i)
        lines.append(coordinateKeys[i] + values[i]);
    return lines.join(QLatin1Char('\n'));
}

// The lines are told apart by their order alone.
bool KWPagesFeature::goToCoordinate(const QString &text)
{
    // There must be exactly six lines. A line break at the end gives a seventh, empty one, and the
    // text is refused.
    const QStringList lines = text.split(QLatin1Char('\n'));
    if (!document() || lines.size() != coordinateKeys.size())
        return false;
    QStringList values;
    for (int i = 0; i < lines.size(); ++i) {
        // The key is cut off by its length and not compared: "X=12" loses two characters and
        // leaves "12".
        values.append(lines[i].mid(coordinateKeys[i].size()));
        // The values are all collected before the first is applied, so a text with an empty one
        // changes nothing.
        if (values.last().isEmpty())
            return false;
    }
    // Rotation, zoom and layout come before the place, because pagePointToPixels() has to count in
    // the pixels that then hold. The zoom is a factor here, as coordinate() wrote it, and not a
    // percentage.
    setRotation(values[0].toInt());
    m_navigation.zoomTo(values[1].toDouble());
    view()->setPageLayout(values[3].toInt());
    const int page = values[2].toInt();
    const QPoint place = view()
                             ->pagePointToPixels(page, QPointF(values[4].toDouble(), values[5].toDouble()))
                             .toPoint();
    view()->gotoPage(page, place.x(), place.y());
    // Brings the ribbon up to date in one go for the three things changed above.
    frame()->updateRibbons(Controls::Zoom | Controls::Pages | Controls::Layout);
    return true;
}

int KWPagesFeature::pageSize(int page, int what)
{
    if (!document())
        return 0;
    const QSize size = document()->pageSize(page);
    // 0 asks for the width, 1 for the height, and any other number for the rotation of the
    // document, which does not depend on the page.
    return what == 0 ? size.width() : what == 1 ? size.height() : document()->rotation();
}

bool KWPagesFeature::showPages(const QString &pages, int visible, const QString &prohibitText)
{
    // If the document refuses the pages, view and panel are left as they are and the caller gets
    // false.
    if (!document() || !document()->visiblePages(pages, visible != 0, prohibitText))
        return false;
    if (document()->hiddenPages().contains(1))
        view()->setCoverMode(false); // it shows that page
    view()->reloadPages(-1);
    // The panel keeps thumbnails of its own, so reloading the view is not enough.
    panel()->refreshThumbnails();
    return true;
}

// The view, and no scroll bars.
bool KWPagesFeature::setLocked(bool on)
{
    if (!view())
        return false;
    // Unlocking sets the bars to appear as needed, whatever policy they had before the lock.
    const Qt::ScrollBarPolicy bars = on ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded;
    view()->setHorizontalScrollBarPolicy(bars);
    view()->setVerticalScrollBarPolicy(bars);
    // The answer is that of the view; the scroll bars have changed by then in either case.
    return on ? view()->lockView() : view()->unlockView();
}
