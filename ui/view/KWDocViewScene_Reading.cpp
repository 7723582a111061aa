// Links, search, full-screen reading, and annotations that a host describes.
#include "ui/view/KWDocViewScene_p.h"
#include "ui/view/KWDocViewSearch.h"
#include "ui/view/KWDocViewText.h"

#include <QApplication>
#include <QClipboard>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLayout>
#include <QPointer>
#include <QScreen>
#include <QToolTip>
#include <QWindow>

#include "base/KWLog.h"
#include "document/IKWDocActionManager.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "ui/frame/EditGate.h"
#include "ui/view/OpenOutside.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"

// Carries out what a reader or a host asks of an open document: selecting, copying and finding
// text, following actions, reading in full screen and adding annotations described in JSON. Places
// end in goToPlace, whether an action gives them or a bookmark that it names. runOpenActions runs
// the document's own actions and then ties onPageNoChanged to page changes, so that a page's
// actions run once its facts have come. Full screen turns this same widget into a window and later
// back into a child.
void KWDocViewScene::selectText(const stTextChars &characters, int)
{
    if (d)
        m_text->setSelection(characters);
}

stTextChars KWDocViewScene::selectedText() { return d ? m_text->selection() : stTextChars(); }

void KWDocViewScene::copyShortCut()
{
    // With the hand tool, a visible tip over the view is copied in preference to the selected
    // text. Either way d is set once the next test has passed.
    const bool tip = d && d->mouseMode == HandTool && viewport()->underMouse() && QToolTip::isVisible();
    if (!tip && !(d && m_text->hasSelection()))
        return;
    if (!d->document->grants(KWRight::Exports)) // what a tip of the view says stands in the document, too
        showStatusTip(QStringLiteral("当前文档不允许复制内容"), this);
    else if (tip)
        QApplication::clipboard()->setText(QToolTip::text());
    else
        m_text->onCopyTextMenuEvent();
}

int KWDocViewScene::findText(const QString &text, bool wholeWord, bool caseSensitive, bool backward)
{
    if (!d)
        return KWDocViewSearch::NoDocument;
    const int result = m_search->find(text, wholeWord, caseSensitive, backward);
    if (result != KWDocViewSearch::Found) // the view may have gone while it was looked for
        return result;
    const stTextChars hit = m_search->hit();
    selectText(hit, 2);
    QRectF rect;
    // Uniting with the empty start gives the first rectangle, so the result spans the whole hit;
    // it is shown on the page of the first character.
    for (const stTextChar &character : hit)
        rect |= character.rect;
    if (!hit.isEmpty())
        d->showRect(hit.first().page, rect);
    return result;
}

// Places of a document's own; the fit of a bookmark is written in small letters.
void KWDocViewScenePrivate::goToPlace(int page, const QString &fit, const QRectF &rect, float zoom)
{
    const QString kind = fit.toLower();
    if (page < 1 || page > layout.count())
        return;
    // A FitR without an extent falls through and is treated as a plain corner to go to.
    if (kind == QLatin1String("fitr") && rect.width() > 0 && rect.height() > 0) {
        view->zoomToRect(page, rect.left(), rect.top(), rect.right(), rect.bottom());
        return;
    }
    // A zoom of 0 or less keeps the present scale.
    if (kind == QLatin1String("xyz") && zoom > 0) {
        view->setZoomMode(FreeZoom);
        document->setScale(withinZoomLimits(double(zoom)));
    }
    const int mode = kind == QLatin1String("fith") ? 1
        : kind == QLatin1String("fitv")            ? 2
        : kind == QLatin1String("fit")             ? 3
                                                   : 0;
    // The page is gone to twice: setting the zoom mode can change the scale, so the corner is
    // worked out only afterwards and then gone to.
    view->gotoPage(page);
    if (mode > 0)
        view->setZoomMode(mode);
    const QPoint place = cornerSeen(view, page, linesAt(rect.topLeft()));
    const bool whole = kind.isEmpty() || kind == QLatin1String("fit");
    // A coordinate that the fit leaves open is passed as -1, so a computed one is held at 0 or
    // more and cannot be mistaken for it. FitH gives only y, FitV only x, XYZ both.
    view->gotoPage(
        page, whole || mode == 1 ? -1 : qMax(0, place.x()), whole || mode == 2 ? -1 : qMax(0, place.y()));
}

void KWDocViewScene::performAction(const stActionInfo &action)
{
    if (!d)
        return;
    if (action.type == PlaceAction) {
        static const QStringList known = { "XYZ", "Fit", "FitH", "FitV", "FitR" };
        if (known.contains(action.destType))
            d->goToPlace(action.page, action.destType, action.rect, action.zoom);
    } else if (action.type == BookmarkAction) {
        IKWDocBookmarkManager *bookmarks = d->document->bookmarkManager();
        IKWDocBookmark *bookmark = bookmarks ? bookmarks->findBookmark(action.name) : nullptr;
        if (bookmark)
            d->goToPlace(bookmark->page(), bookmark->destType(),
                QRectF(bookmark->position(), bookmark->destCorner()), bookmark->zoom());
    } else if (action.type == AddressAction) {
        openAddress(this, action.name);
    } else if (action.type != NoAction) {
        // The file is extracted only if the callback is run, and d is tested again there because
        // the document may have gone by then.
        openFileOfDocument(this, d->document, action.name,
            [this, action] { return d ? d->document->actionManager()->extractFile(action) : QString(); });
    }
}

void KWDocViewScene::runOpenActions()
{
    IKWDocActionManager *actions = d ? d->document->actionManager() : nullptr;
    if (!actions)
        return;
    // Only moves within the document run by themselves; actions with an address or a file are
    // passed over.
    for (const stActionInfo &action : actions->getDocOpenAction())
        if (action.type == PlaceAction || action.type == BookmarkAction)
            performAction(action);
    // Set after the loop, so that on the first run the page changes made by the document's actions
    // start no page actions yet. The call at the end makes up for it on the page where they
    // stopped.
    d->runsActions = true;
    connect(this, &KWDocViewScene::currentPageChanged, this, &KWDocViewScene::onPageNoChanged,
        Qt::UniqueConnection);
    onPageNoChanged();
}

void KWDocViewScene::onPageNoChanged()
{
    const int page = currentPage();
    // A page whose facts are not there yet is not marked as done; takeFacts calls again when they
    // come.
    if (!d || !d->runsActions || !d->facts.contains(page) || d->actionPagesDone.contains(page))
        return;
    // Marked before its actions run, since they may change the page and lead back here.
    d->actionPagesDone.insert(page);
    // A copy, because an action may move the view while facts is changed or cleared.
    const QList<stActionInfo> actions = d->facts[page].openActions;
    for (const stActionInfo &action : actions)
        if (action.type == PlaceAction || action.type == BookmarkAction)
            performAction(action);
}

QList<stActionInfo> KWDocViewScenePrivate::actionsAt(int page, QPointF point) const
{
    QList<stActionInfo> actions;
    for (const stPageLink &link : facts.value(page).links)
        for (const QRectF &area : link.areas)
            if (area.contains(point)) {
                actions.append(link.action);
                // Overlapping areas of one link give its action once, while different links at the
                // point each add theirs.
                break;
            }
    return actions;
}

// Who has the keys within the view keeps them when it becomes a window, or ends being one.
static QPointer<QWidget> keysWithin(QWidget *view)
{
    // The pointer is guarded because the widget may be deleted during the change; the callers then
    // give the keys to the view itself.
    QWidget *const focused = QApplication::focusWidget();
    return focused && view->isAncestorOf(focused) ? focused : view;
}

// No flag is kept: a window that still has a parent is the view in full screen.
bool KWDocViewScene::isFullScreenRead() { return isWindow() && parentWidget(); }

void KWDocViewScene::switchFullScreenRead()
{
    if (isFullScreenRead()) {
        exitFullScreenRead();
        return;
    }
    if (!parentWidget())
        return;
    const QPointer<QWidget> keys = keysWithin(this);
    // Lets eventFilter hear when the parent is hidden. It stays installed afterwards, which does
    // no more than call an exit that returns at once.
    parentWidget()->installEventFilter(this);
    const QWindow *window = parentWidget()->window()->windowHandle();
    const QScreen *screen = window ? window->screen() : QApplication::primaryScreen();
    // Changing the flags hides the widget, so it has to be shown again afterwards.
    setWindowFlags(Qt::Window | Qt::FramelessWindowHint);
    setGeometry(screen->geometry());
    showFullScreen();
    activateWindow();
    (keys ? keys.data() : this)->setFocus();
}

void KWDocViewScene::exitFullScreenRead()
{
    if (!isFullScreenRead())
        return;
    const QPointer<QWidget> keys = keysWithin(this);
    setWindowFlags(Qt::Widget);
    showNormal();
    if (QLayout *layout = parentWidget()->layout()) { // in a hidden tab it would stay as it is
        layout->invalidate();
        layout->activate();
    } else {
        setGeometry(parentWidget()->rect());
    }
    window()->activateWindow();
    // Behind another tab the view is not visible and must not take the keys.
    if (isVisible())
        (keys ? keys.data() : this)->setFocus(Qt::OtherFocusReason);
}

// Where it belongs another tab comes in front: the user would see neither of them.
bool KWDocViewScene::eventFilter(QObject *watched, QEvent *event)
{
    // Queued, so that the flags do not change in the middle of the parent's own hiding.
    // Spontaneous events, such as minimising by the window system, do not end full screen.
    if (event->type() == QEvent::Hide && !event->spontaneous() && watched == parentWidget())
        QMetaObject::invokeMethod(this, &KWDocViewScene::exitFullScreenRead, Qt::QueuedConnection);
    return IKWDocViewScene::eventFilter(watched, event);
}

QString KWDocViewScene::getOpeParam() { return d ? d->opeParamText : QString(); }

void KWDocViewScene::setOpeParamText(const QString &text)
{
    if (d)
        d->opeParamText = text;
}

static stAnnotParam annotParamOf(const QJsonObject &json)
{
    // QColor ignores the alpha of a QRgb: 16711680 is 0xFF0000 and gives opaque red, a missing key
    // gives black.
    const auto colour = [&](const char *key) { return QColor(QRgb(json[QLatin1String(key)].toInt())); };
    stAnnotParam param;
    param.type = json["type"].toInt();
    param.creator = json["creator"].toString();
    for (const QJsonValue &line : json["contents"].toArray())
        param.contents.append(line.toString());
    param.textcolor = colour("textcolor");
    param.textbkcolor = colour("textbkcolor");
    param.color = colour("color");
    param.fontname = json["fontname"].toString();
    param.fontsize = json["fontsize"].toInt();
    param.linewidth = json["linewidth"].toInt();
    param.bold = json["bold"].toInt();
    param.italic = json["italic"].toInt();
    param.serif = json["serif"].toInt();
    return param;
}

bool KWDocViewScene::setOpeParam(const QString &json)
{
    const QJsonObject request = QJsonDocument::fromJson(json.toUtf8()).object();
    // Text that is not a JSON object parses to an empty one and fails here for want of a header.
    if (!d || !request.contains("header"))
        return false;
    KW_INFO(KWLogAnnot, QStringLiteral("setOpeParam(%1)").arg(request["header"].toString()));
    // Other headers are accepted without doing anything.
    if (request["header"].toString() != QLatin1String("AddAnnot_Point"))
        return true;
    IKWDocAnnotManager *annots = d->document->annotManager();
    if (!annots || !isPermitted(d->document, KWRight::Annotates))
        return false;
    const QJsonObject data = request["data"].toObject();
    // Going through QVariant takes the page both as 3 and as "3".
    const int page = data["pageno"].toVariant().toInt();
    QVector<QPointF> points;
    for (const QJsonValue &point : data["points"].toArray()) {
        // "120,80" becomes the point (120, 80); an entry without exactly two parts is left out.
        const QStringList parts = point.toString().split(QLatin1Char(','));
        if (parts.size() == 2)
            points.append(QPointF(parts[0].toInt(), parts[1].toInt()));
    }
    stAnnotParam param = annotParamOf(data["annotparam"].toObject());
    // param lives only as long as this call, so the earlier style has to be back before it ends,
    // whether or not the annotation was added.
    stAnnotParam *before = annots->annotStyle();
    annots->setAnnotStyle(&param);
    const bool added = annots->addAnnotation(points, page);
    annots->setAnnotStyle(before); // the manager keeps the pointer
    if (added)
        reloadPages(page);
    return added;
}
