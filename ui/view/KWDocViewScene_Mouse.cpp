// Where mouse, keys and menus go.
#include "ui/view/KWDocViewHand.h"
#include "ui/view/KWDocViewScene_p.h"
#include "ui/view/KeyPointer.h"

#include <algorithm>

#include <QHelpEvent>
#include <QMenu>
#include <QToolTip>

#include "ui/widgets/Composed.h"
#include "ui/widgets/KWTools.h"

// Offers mouse, wheel, tablet and key events to the layers registered for the current mouse mode,
// until one of them takes the event. Wheel turns and keys that are left over scroll, zoom or turn
// pages here. A locked view, or one without a document, counts as having taken everything, so the
// handlers stop early. Tool tips ask all layers whatever the mode, and the page menu only reports
// the chosen entry by a signal.
static const int wheelStep = 90; // viewport pixels a notch

void KWDocViewScene::addLayer(ViewLayer *layer)
{
    m_layers.append(layer);
    // Prepended, so the layer added last is painted last and gets the mouse first. One that comes
    // after the document is told of it at once.
    for (int mode : layer->mouseModes())
        m_layersOfMode[mode].prepend(layer);
    if (d)
        layer->documentShown();
}

template <class Event> bool KWDocViewScene::offer(bool (ViewLayer::*handler)(Event *), Event *event)
{
    // True although nobody had the event: callers return on true, and wheelEvent() relies on this
    // before it uses d.
    if (!d || d->locked)
        return true;
    for (ViewLayer *layer : layersOf(d->mouseMode))
        if ((layer->*handler)(event))
            return true;
    return false;
}

int KWDocViewScene::mouseMode() { return d ? d->mouseMode : 0; }

void KWDocViewScene::setMouseMode(int mode)
{
    if (!d)
        return;
    takeComposed();
    const QVector<ViewLayer *> before = layersOf(d->mouseMode), now = layersOf(mode);
    // Set before the layers are told, so that one asking for the mode sees the new one. Layers
    // found in both modes do not leave, but are activated again with the new mode.
    d->mouseMode = mode;
    for (ViewLayer *layer : before)
        if (!now.contains(layer))
            layer->leave();
    for (ViewLayer *layer : now)
        layer->activate(mode);
    updateCursor();
}

void KWDocViewScene::updateCursor()
{
    QCursor cursor(Qt::ArrowCursor);
    // The first layer with an answer decides, in the order in which they get the mouse; otherwise
    // the arrow stays.
    for (const ViewLayer *layer : layersOf(mouseMode()))
        if (layer->cursor(&cursor))
            break;
    viewport()->setCursor(cursor);
}

void KWDocViewScene::mousePressEvent(QMouseEvent *event)
{
    if (!d || d->locked || viewport()->childAt(event->pos())) // a field leaves its right clicks to its parent
        return;
    // A press halts a running scroll, so the layer works on pages that stand still.
    d->stopScrolling();
    offer(&ViewLayer::mousePress, event);
}

void KWDocViewScene::mouseMoveEvent(QMouseEvent *event) { offer(&ViewLayer::mouseMove, event); }
void KWDocViewScene::mouseReleaseEvent(QMouseEvent *event) { offer(&ViewLayer::mouseRelease, event); }
void KWDocViewScene::mouseDoubleClickEvent(QMouseEvent *event) { offer(&ViewLayer::mouseDoubleClick, event); }

void KWDocViewScene::leaveEvent(QEvent *event)
{
    m_hand->rest();
    if (showsPointer())
        viewport()->update(); // without it
    IKWDocViewScene::leaveEvent(event);
}

void KWDocViewScene::wheelEvent(QWheelEvent *event)
{
    // Also when locked, else the parent would get the turn and might scroll.
    event->accept();
    if (offer(&ViewLayer::wheel, event))
        return;
    const QPoint angle = event->angleDelta();
    if (event->modifiers() == Qt::ControlModifier) {
        // A tenth of the page's size a notch; above 200 % a tenth of what is shown.
        const double zoom = double(d->document->scale());
        // At a zoom of 1 a notch of 120 adds 0.1, at 4 it adds 0.2; both rules meet at 2.
        const double step = qMax(0.1, zoom / 20) * angle.y() / 120;
        // Taken before the scale changes, so the place under the pointer stays under it.
        d->zoomAnchor = d->layout.anchorAt(event->position(), d->scroll());
        setZoomMode(FreeZoom);
        d->document->setScale(withinZoomLimits(zoom + step));
        d->zoomAnchor = ViewAnchor();
        return;
    }
    QPoint distance = event->pixelDelta();
    if (distance.isNull() || d->layout.oneRowAtATime()) {
        // Fine wheels turn in small parts; a page that comes alone waits for a whole notch.
        d->wheelRest += angle;
        const int part = d->layout.oneRowAtATime() ? 120 : 1;
        const QPoint turned = d->wheelRest / part * part;
        d->wheelRest -= turned;
        // A notch of 120 becomes 90 pixels.
        distance = turned * wheelStep / 120;
    }
    // Shift lets an ordinary wheel scroll sideways.
    if (event->modifiers() == Qt::ShiftModifier)
        distance = QPoint(distance.y(), distance.x());
    if (!distance.isNull())
        d->scrollBy(-distance);
}

void KWDocViewScene::keyPressEvent(QKeyEvent *event)
{
    // Pages wider than the viewport scroll with left and right; otherwise these keys turn pages.
    const bool wide = d && d->layout.right() > d->layout.left();
    // Two lines of the old view stay in sight: with steps of 40, a viewport 800 high moves by 720.
    const int screen = viewport()->height() - 2 * horizontalScrollBar()->singleStep();
    const int line = verticalScrollBar()->singleStep();
    const int back = event->modifiers() == Qt::ShiftModifier ? -1 : 1;
    // Before the check of the lock, so that full-screen reading can be left even while the view is
    // locked.
    if (event->key() == Qt::Key_Escape && isFullScreenRead())
        return exitFullScreenRead();
    if (!d || d->locked) {
        event->ignore();
        return;
    }
    // The lock has been ruled out above, so true means here that a layer took the key. Only then
    // come the pointer keys, and last those of the view.
    if (offer(&ViewLayer::keyPress, event) || m_keys->keyPress(event))
        return;
    switch (event->key()) {
    case Qt::Key_Escape:
        if (d->mouseMode <= HandOverLink)
            break;
        setMouseMode(HandTool);
        emit SignFinished(); // the window shows the hand tool
        return;
    case Qt::Key_Up:
        return d->scrollBy(QPoint(0, -line));
    case Qt::Key_Down:
        return d->scrollBy(QPoint(0, line));
    case Qt::Key_Left:
        return wide ? d->scrollBy(QPoint(-line, 0)) : turnPage(-1);
    case Qt::Key_Right:
        return wide ? d->scrollBy(QPoint(line, 0)) : turnPage(1);
    case Qt::Key_PageUp:
        return d->scrollBy(QPoint(0, -screen));
    case Qt::Key_PageDown:
        return d->scrollBy(QPoint(0, screen));
    case Qt::Key_Space:
        if (event->modifiers() & ~Qt::ShiftModifier) // others switch the input method
            break;
        return d->scrollBy(QPoint(0, screen * back));
    case Qt::Key_Home:
        return d->showBeginning();
    case Qt::Key_End:
        gotoPage(d->layout.count());
        // The last page may be higher than the viewport; scrollBy() cuts this distance to what is
        // left to the bottom.
        return d->scrollBy(QPoint(0, d->layout.bottom()));
    }
    // Lets the parent have the key.
    event->ignore();
}

// False without a document. Unlike offer() it does not heed the lock.
bool KWDocViewScene::anyLayer(bool (ViewLayer::*is)() const) const
{
    const QVector<ViewLayer *> layers = d ? layersOf(d->mouseMode) : QVector<ViewLayer *>();
    return std::any_of(layers.begin(), layers.end(), [is](const ViewLayer *layer) { return (layer->*is)(); });
}

// The menu key; the mouse opens menus by itself. A tool would end.
void KWDocViewScene::contextMenuEvent(QContextMenuEvent *event)
{
    if (event->reason() == QContextMenuEvent::Keyboard && mouseMode() <= TextTool)
        m_keys->clickRight();
}

// Returns whether there was a document to lock. Locks are not counted: one unlockView() ends them
// however many there were.
bool KWDocViewScene::lockView()
{
    if (d)
        d->locked = true;
    return d != nullptr;
}

bool KWDocViewScene::unlockView()
{
    if (d)
        d->locked = false;
    return d != nullptr;
}

bool KWDocViewScene::isViewLocked() { return d && d->locked; }

// What lies under a resting pointer, or, when the host wants it, the place.
void KWDocViewScene::showToolTip(QHelpEvent *event)
{
    const QPoint place = event->pos();
    const int page = pageAt(place);
    if (page < 1)
        return;
    const QPointF pixels = viewportToPagePixels(page, place), point = pagePixelsToPoint(page, pixels);
    QString text;
    for (ViewLayer *layer : m_layers)
        if (text.isEmpty())
            text = layer->toolTip(page, point);
    if (text.isEmpty() && setting("ShowMousePos").toBool()) {
        const QSize size = d->layout.pageSize(page);
        text = QStringLiteral("屏幕坐标:%1 %2        (ctrl+c)\r\n页号:%3\r\n页面坐标:%4 %5\r\n"
                              "页面单位坐标:%6 %7\r\n页面区域:%8 %9 %10 %11")
                   .arg(place.x())
                   .arg(place.y())
                   .arg(page)
                   .arg(pixels.x())
                   .arg(pixels.y())
                   .arg(point.x())
                   .arg(point.y())
                   .arg(0)
                   .arg(0)
                   .arg(size.width())
                   .arg(size.height());
    }
    if (text.isEmpty())
        QToolTip::hideText();
    else
        QToolTip::showText(event->globalPos(), text, viewport());
}

bool KWDocViewScene::event(QEvent *event) { return keepsEscape(event) || IKWDocViewScene::event(event); }

bool KWDocViewScene::viewportEvent(QEvent *event)
{
    // Without a document everything goes to the base class.
    switch (d ? event->type() : QEvent::None) {
    case QEvent::ToolTip:
        showToolTip(static_cast<QHelpEvent *>(event));
        event->accept();
        return true;
    case QEvent::TabletPress:
    case QEvent::TabletMove:
    case QEvent::TabletRelease: // what nobody takes comes again from the mouse
        // A locked view accepts the pen too, so its events do not return as mouse events.
        event->setAccepted(offer(&ViewLayer::tablet, static_cast<QTabletEvent *>(event)));
        return event->isAccepted();
    default:
        return IKWDocViewScene::viewportEvent(event);
    }
}

// The page menu: entry, text, and the ribbon button that the host may have switched off.
void KWDocViewScene::createContextMenu()
{
    struct Entry {
        PageMenuEntry number;
        const char *text, *tool;
    };
    const struct {
        const char *text;
        Entry entries[2];
    } groups[] = {
        { m_zoomTitle,
            { { MenuZoomIn, "放大", "ribb_btn_zoomin" }, { MenuZoomOut, "缩小", "ribb_btn_zoomout" } } },
        { "页面显示",
            { { MenuOnePage, "单页", "ribb_btn_page_single" },
                { MenuOnePageContinuous, "单页连续", "ribb_btn_page_continue" } } },
        { "页面大小",
            { { MenuActualSize, "实际大小", "ribb_btn_actual" },
                { MenuFitWidth, "适合宽度", "ribb_btn_width" } } },
        { "页面旋转",
            { { MenuTurnRight, "顺时针旋转90°", "ribb_btn_page_turnright" },
                { MenuTurnLeft, "逆时针旋转90°", "ribb_btn_page_turnleft" } } },
    };
    const QVariantMap tools = setting("ToolEnabled").toMap();
    QMenu *menu = newMenu(this);
    const auto add = [&](QMenu *to, const Entry &entry) {
        // Copied for the lambda, which runs after the entries here are gone.
        const PageMenuEntry number = entry.number;
        QAction *action = to->addAction(
            QString::fromUtf8(entry.text), this, [this, number] { emit rightContextMenu(number); });
        const bool turns = number == MenuTurnRight || number == MenuTurnLeft;
        // A button the host does not mention counts as enabled. Documents that can play do not
        // turn.
        action->setEnabled(tools.value(QString::fromLatin1(entry.tool), 1).toInt() == 1
            && !(turns && document() && document()->can(KWDocAbility::Play)));
    };
    if (isFullScreenRead()) {
        add(menu, { MenuLeaveFullScreen, "退出全屏", "" });
    } else {
        add(menu, { MenuFullScreen, "全屏显示", "ribb_btn_fullscreen" });
        menu->addSeparator();
        for (const auto &group : groups) {
            QMenu *below = menu->addMenu(QString::fromUtf8(group.text));
            for (const Entry &entry : group.entries)
                add(below, entry);
        }
        // Needs both a manager of annotations and the right to annotate.
        if (document() && document()->annotManager() && document()->grants(KWRight::Annotates)) {
            menu->addSeparator();
            add(menu, { MenuClearAnnots, "删除所有批注", "" });
        }
    }
    // Returns at once; the choice arrives later through rightContextMenu().
    menu->popup(pointerPlace());
}
