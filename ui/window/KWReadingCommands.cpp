/*
 * Lets a host steer reading by named commands: turning pages, scrolling, zoom, rotation, text
 * search and bookmarks. The functions hold no state; each gets the frame it works on and reaches
 * the document, view or text manager through it. One table, shared by all frames, ties the names
 * to them. A reading position can be written out as text by one command and restored by another,
 * and these two must agree on the order of its lines.
 */
#include "ui/window/KWReadingCommands.h"

#include <QFileInfo>
#include <QScrollBar>

#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/window/KWFixedChildFrame.h"

using Frame = KWFixedChildFrame;

// Null without a document, so callers test the result before using it.
static IKWDocTextManager *textOf(Frame *frame)
{
    return frame->getDoc() ? frame->getDoc()->textManager() : nullptr;
}

static KWCommand goesBy(void (Frame::*slot)())
{
    return command([slot](Frame *frame) {
        (frame->*slot)();
        // Read after the slot has run, so the host learns the page it has arrived at.
        return frame->getCurPageNo();
    });
}

static KWCommand scrollsByScreens(int screens)
{
    return command([screens](Frame *frame) {
        // One screen is the height of the viewport: from 1200 with a viewport of 800, 1 leads to
        // 2000 and -1 to 400. The scroll bar itself keeps the value within its range.
        if (QAbstractScrollArea *view = frame->getView())
            view->verticalScrollBar()->setValue(
                view->verticalScrollBar()->value() + screens * view->viewport()->height());
        return true;
    });
}

// Above 0 a position; -1 the start, -2 the end, -3 the middle.
static bool setScrollBars(Frame *frame, int x, int y)
{
    const auto move = [](QScrollBar *bar, int to) {
        // Ordered so that -to - 1 is the index: -1 gives 0, the minimum, and -3 gives 2, the
        // middle, which is 500 for a range of 0 to 1000. Zero and anything below -3 leave the bar
        // alone, so one direction can be moved without the other.
        const int places[] = { bar->minimum(), bar->maximum(), (bar->minimum() + bar->maximum()) / 2 };
        if (to > 0)
            bar->setValue(to);
        else if (to < 0 && to >= -3)
            bar->setValue(places[-to - 1]);
    };
    if (frame->getView()) {
        move(frame->getView()->horizontalScrollBar(), x);
        move(frame->getView()->verticalScrollBar(), y);
    }
    return true;
}

// Angles that are not quarter turns are ignored. Full turns are dropped, 450 becoming 90, while a
// negative angle keeps its sign.
static void setRotation(Frame *frame, int degrees)
{
    if (frame->getDoc() && degrees % 90 == 0)
        frame->getDoc()->setRotate(degrees % 360);
}

// The order is the format: coordinate writes its values in it, and goToCoordinate reads them by
// index. Change all three together.
static const QStringList coordinateKeys = {
    "Rotation=", "ZoomValue=", "CurrPageNo=", "ShowMode=", "X=", "Y="
};

static QString coordinate(Frame *frame)
{
    IKWDocument *document = frame->getDoc();
    if (!document)
        return {};
    IKWDocViewScene *view = frame->getView();
    const int page = view->firstVisiblePage();
    const QPointF corner = view->viewportToPagePixels(page, QPointF());
    // The corner of the viewport can lie outside the page, which gives negative pixels; those are
    // raised to 0. Storing points instead of pixels keeps the place independent of the current
    // zoom.
    const QPointF place = view->pagePixelsToPoint(page, QPointF(qMax(0., corner.x()), qMax(0., corner.y())));
    const QStringList values = { QString::number(document->rotation()),
        QString::number(double(document->scale())), QString::number(page),
        QString::number(view->pageLayout()), QString::number(place.x()), QString::number(place.y()) };
    QStringList lines;
    for (int i = 0; i < values.size(); ++i)
        lines.append(coordinateKeys[i] + values[i]);
    return lines.join(QLatin1Char('\n'));
}

// The lines are told apart by their order alone.
static bool goToCoordinate(Frame *frame, const QString &text)
{
    // A line break at the end would make a seventh part, and the text would be refused.
    const QStringList lines = text.split(QLatin1Char('\n'));
    if (!frame->getDoc() || lines.size() != coordinateKeys.size())
        return false;
    QStringList values;
    for (int i = 0; i < lines.size(); ++i) {
        // Cuts off as many characters as the key has, without comparing them. All values are
        // checked for being empty before the view is touched, so a refused text changes nothing.
        values.append(lines[i].mid(coordinateKeys[i].size()));
        if (values.last().isEmpty())
            return false;
    }
    IKWDocViewScene *view = frame->getView();
    setRotation(frame, values[0].toInt());
    // A zoom that is 0 or not a number leaves the present one, and the rest is still applied.
    if (const float zoom = values[1].toFloat(); zoom > 0) {
        view->setZoomMode(4);
        frame->getDoc()->setScale(zoom);
    }
    view->setPageLayout(values[3].toInt());
    const int page = values[2].toInt();
    // Worked out only after rotation, zoom and layout are set, since the pixels have to fit the
    // view as it will be shown.
    const QPoint place = view->pagePointToPixels(page, QPointF(values[4].toDouble(), values[5].toDouble()))
                             .toPoint();
    view->gotoPage(page, place.x(), place.y());
    frame->updateRibbons(0x1c);
    return true;
}

// The last argument picks the answer: 0 the width, 1 the height, anything else the rotation of the
// document, for which the page plays no part. Without a document it is 0.
static int pageSize(Frame *frame, int page, int what)
{
    if (!frame->getDoc())
        return 0;
    const QSize size = frame->getDoc()->pageSize(page);
    return what == 0 ? size.width() : what == 1 ? size.height() : frame->getDoc()->rotation();
}

static bool showPages(Frame *frame, const QString &pages, int visible, const QString &prohibitText)
{
    if (!frame->getDoc() || !frame->getDoc()->visiblePages(pages, visible != 0, prohibitText))
        return false;
    // Reached only when the document accepted the change; otherwise pages and thumbnails stay as
    // drawn.
    frame->getView()->reloadPages(-1);
    frame->naviPanel()->refreshThumbnails();
    return true;
}

static QString contentText(Frame *frame)
{
    // Collected as whole code points, so that fromUcs4 can turn those above U+FFFF into surrogate
    // pairs. Pages are counted from 1 and joined with nothing between them.
    QVector<uint> codes;
    for (int page = 1; page <= frame->getPageCount(); ++page) {
        for (const stTextChar &character : textOf(frame)->getText(page))
            codes.append(uint(character.code));
    }
    return QString::fromUcs4(codes.constData(), codes.size());
}

static QString searchText(Frame *frame, const QString &text)
{
    QStringList hits;
    if (textOf(frame)) {
        for (const stTextChars &hit : textOf(frame)->searchAllText(text, false, false)) {
            if (!hit.isEmpty())
                hits.append(QStringLiteral("%1@%2@%3")
                                .arg(hit.first().page)
                                .arg(hit.first().rect.left())
                                .arg(hit.first().rect.top()));
        }
    }
    return hits.join(QLatin1Char(','));
}

static QString textPosition(
    Frame *frame, int page, const QString &text, bool caseSensitive, int corner, bool all)
{
    QString places;
    IKWDocTextManager *manager = textOf(frame);
    stTextChars hit = manager ? manager->searchStart(text, page, false, caseSensitive, false) : stTextChars();
    while (!hit.isEmpty()) {
        const QRectF first = hit.first().rect, last = hit.last().rect;
        // A non-zero corner means the bottom left of the first character. Zero means halfway
        // between the top left corners of the first and last: 10,20 and 50,20 give 30,20.
        const QPointF place = corner ? first.bottomLeft() : (first.topLeft() + last.topLeft()) / 2;
        places += QStringLiteral("Page:%1,X:%2,Y:%3;").arg(hit.first().page).arg(place.x()).arg(place.y());
        // The manager cannot be null here, as the loop is entered only with a hit from it. Without
        // all, the empty hit ends the loop after one place.
        hit = all ? manager->searchNext() : stTextChars();
        if (!hit.isEmpty() && hit.first().page != page)
            break;
    }
    return places;
}

static int goToBookmark(Frame *frame, const QString &name)
{
    IKWDocBookmarkManager *bookmarks = frame->getDoc() ? frame->getDoc()->bookmarkManager() : nullptr;
    IKWDocBookmark *bookmark = bookmarks ? bookmarks->findBookmark(name) : nullptr;
    if (!bookmark)
        return 0;
    const QPoint place = frame->getView()
                             ->pagePointToPixels(bookmark->page(), bookmark->position())
                             .toPoint();
    // The bookmark's position, converted from points, is kept from going above or left of the
    // page.
    frame->getView()->gotoPage(bookmark->page(), qMax(0, place.x()), qMax(0, place.y()));
    return 1;
}

const KWCommandTable &readingCommands()
{
    // Built at the first call and kept from then on. No entry captures a frame; it is handed over
    // with each call, which is why one table can serve them all.
    static const KWCommandTable table = {
        { "GotoFirstPage", goesBy(&Frame::triggeredHeadPage) },
        { "GotoLastPage", goesBy(&Frame::triggeredTailPage) },
        { "GotoPreviousPage", goesBy(&Frame::triggeredFrontPage) },
        { "GotoNextPage", goesBy(&Frame::triggeredNextPage) },
        { "GotoPreviousScreen", scrollsByScreens(-1) },
        { "GotoNextScreen", scrollsByScreens(1) },
        { "WebSetScrollBarPos", command(&setScrollBars) },
        { "SetScrollBarPos", command(&setScrollBars) },
        { "setZoomMode", command([](Frame *frame, int mode) {
             if (frame->getView())
                 frame->getView()->setZoomMode(mode);
         }) },
        { "setViewRotate", command(&setRotation) },
        { "getViewRotate", command([](Frame *frame) {
             // Both branches are wrapped in QVariant so that a missing document gives an invalid
             // value, distinct from a rotation of 0.
             return frame->getDoc() ? QVariant(frame->getDoc()->rotation()) : QVariant();
         }) },
        { "FullScreen", command([](Frame *frame) {
             // Does nothing while the view is already in full screen, so the command can be
             // repeated.
             if (frame->getView() && !frame->getView()->isFullScreenRead())
                 frame->switchFullScreenRead(0);
         }) },
        { "NormalScreen", command([](Frame *frame) {
             if (frame->getView())
                 frame->getView()->exitFullScreenRead();
         }) },
        { "GetCoordinate", command(&coordinate) },
        { "SetCoordinate", command(&goToCoordinate) },
        { "GetPageSize", command(&pageSize) },
        { "EnablePages", command(&showPages) },
        { "FileSize", command([](Frame *frame) { return uint(QFileInfo(frame->GetFilePath()).size()); }) },
        { "onMoveaction", commandWithAny([](Frame *frame) { frame->onMoveaction(); }) },
        { "FindFirst", command([](Frame *frame) { frame->triggeredTextFind(); }) },
        { "getCasesensitive", command([](Frame *frame) {
             return textOf(frame) ? QVariant(textOf(frame)->getCasesensitive()) : QVariant();
         }) },
        { "setCasesensitive", command([](Frame *frame, bool on) {
             if (textOf(frame))
                 textOf(frame)->setCasesensitive(on);
         }) },
        { "getWholeWord", command([](Frame *frame) {
             return textOf(frame) ? QVariant(textOf(frame)->getWholeWord()) : QVariant();
         }) },
        { "setWholeWord", command([](Frame *frame, bool on) {
             if (textOf(frame))
                 textOf(frame)->setWholeWord(on);
         }) },
        { "SearchText", command(&searchText) },
        { "GetTextPosition", command(&textPosition) },
        { "ContentText", command(&contentText) },
        { "GotoBookMark", command(&goToBookmark) },
    };
    return table;
}
