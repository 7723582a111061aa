// Tools, keys and menus.
#include "ui/view/KWDocViewScene_p.h"

#include <QHelpEvent>
#include <QMenu>
#include <QToolTip>
#include <QWheelEvent>

#include "document/IKWDocActionManager.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocSignatureManager.h"
#include "ui/signing/OpenProtection.h"
#include "ui/widgets/KWTools.h"

namespace {

const int wheelStep = 90; // viewport pixels a notch

// Markup kind of a mouse mode, -1 when it marks nothing.
int markupKind(int mode)
{
    if (mode >= FirstMarkupTool && mode <= LastMarkupTool)
        return mode - FirstMarkupTool;
    if (mode >= FirstReviseTool && mode <= FirstReviseTool + 2)
        return mode - FirstReviseTool + 4;
    return mode == MoveTextTool ? 7 : -1;
}

bool selectsText(int mode) { return mode == TextTool || markupKind(mode) >= 0; }

} // namespace

int KWDocViewScene::mouseMode() { return d ? d->mouseMode : 0; }

// Waits while pages are drawn: the document answers one at a time.
void KWDocViewScenePrivate::hoverUpdate()
{
    if (mouseMode > HandOverLink || dragging || locked)
        return;
    if (renderer->isBusy())
        hoverTimer.start();
    else
        lookUnder(view->viewport()->mapFromGlobal(QCursor::pos()));
}

void KWDocViewScenePrivate::lookUnder(QPoint place)
{
    const int page = view->pageAt(place);
    int mode = HandTool;
    if (page > 0) {
        const QPointF p = view->viewportToPagePoint(page, place);
        const QPoint rounded = p.toPoint();
        IKWDocSignatureManager *signatures = document->signatureManager();
        IKWDocActionManager *actions = document->actionManager();
        IKWDocAnnotManager *annots = document->annotManager();
        stAnnotProp annot;
        if (signatures && signatures->signatureAt(page, rounded.x(), rounded.y(), nullptr))
            mode = HandOverItem;
        else if (actions && actions->hasAction(p.x(), p.y(), page))
            mode = HandOverLink;
        else if (annots
            && (annots->annotInfoAt(p.x(), p.y(), page, &annot) || annots->printAreaAt(page, p) >= 0))
            mode = HandOverItem;
        else if (isLocked(page) && lockRect(page).contains(place))
            mode = HandOverItem;
    }
    if (mode != mouseMode)
        view->setMouseMode(mode);
}

bool KWDocViewScenePrivate::handleRightClick(QMouseEvent *event)
{
    const int page = view->pageAt(event->pos());
    if (event->button() != Qt::RightButton || page < 1)
        return false;
    const QPointF p = view->viewportToPagePoint(page, event->pos());
    const QPoint rounded = p.toPoint();
    IKWDocSignatureManager *signatures = document->signatureManager();
    bool last = false;
    if (signatures && signatures->signatureAt(page, rounded.x(), rounded.y(), &last)) {
        emit view->rightSignMenu(
            event->globalPos(), signatures->signatureProviderAt(page, rounded.x(), rounded.y()), last);
        return true;
    }
    IKWDocAnnotManager *annots = document->annotManager();
    stAnnotProp annot;
    if (annots && annots->annotInfoAt(p.x(), p.y(), page, &annot)) {
        emit view->rightAnnotMenu(event->globalPos(), enAnnotType(annot.annotType));
        return true;
    }
    const int area = annots ? annots->printAreaAt(page, p) : -1;
    if (area < 0)
        return false;
    QMenu menu(view);
    loadStyleSheet(&menu, QStringLiteral("qss/qtmenu.qss"));
    menu.addAction(QStringLiteral("删除"));
    if (menu.exec(event->globalPos())) {
        annots->removePrintArea(area);
        view->viewport()->update();
    }
    return true;
}

void KWDocViewScene::mousePressEvent(QMouseEvent *event)
{
    if (!d || d->locked)
        return;
    d->stopScrolling();
    d->freeDocument();
    if (d->mouseMode <= HandOverLink || d->mouseMode == TextTool) {
        if (event->button() == Qt::RightButton) {
            if (!d->handleRightClick(event)) {
                if (d->mouseMode == TextTool)
                    d->textLayer.mousePress(event);
                else
                    emit contextMenu();
            }
            return;
        }
    }
    if (selectsText(d->mouseMode)) {
        d->textLayer.mousePress(event);
        return;
    }
    if (event->button() != Qt::LeftButton || d->mouseMode > HandOverLink)
        return;
    const int page = pageAt(event->pos());
    d->lookUnder(event->pos()); // the pointer may have come here just now
    if (d->mouseMode == HandOverLink) {
        const QPointF p = viewportToPagePoint(page, event->pos());
        for (const stActionInfo &action : d->document->actionManager()->getAction(p.x(), p.y(), page))
            performAction(action);
    } else if (d->mouseMode == HandOverItem && d->isLocked(page)
        && d->lockRect(page).contains(event->pos())) {
        if (d->openProtectedPages())
            reloadPages(-1);
    } else {
        d->textLayer.clearSelection();
        d->dragAnchor = event->pos();
        d->dragging = true;
        d->updateCursor();
    }
}

void KWDocViewScene::mouseMoveEvent(QMouseEvent *event)
{
    if (!d || d->locked)
        return;
    if (d->dragging) {
        const QPoint from = d->scroll(), to = from + d->dragAnchor - event->pos();
        d->dragAnchor = event->pos();
        d->setScroll(QPoint(to.x(), d->layout.settle(from.y(), to.y(), ViewLayout::Drag)));
        d->scrolled();
    } else if (selectsText(d->mouseMode)) {
        d->textLayer.mouseMove(event);
    } else if (d->mouseMode <= HandOverLink) {
        d->hoverTimer.start();
    } else if (!d->preview.isNull()) {
        viewport()->update();
    }
}

void KWDocViewScene::mouseReleaseEvent(QMouseEvent *event)
{
    if (!d || d->locked)
        return;
    if (d->dragging) {
        d->dragging = false;
        d->updateCursor();
        d->hoverTimer.start();
    } else if (selectsText(d->mouseMode)) {
        d->textLayer.mouseRelease(event);
        IKWDocAnnotManager *annots = d->document->annotManager();
        const int kind = markupKind(d->mouseMode);
        if (kind < 0 || !annots || event->button() != Qt::LeftButton)
            return;
        annots->addHighLightAnnot(d->textLayer.selection(), kind);
        d->textLayer.clearSelection();
        reloadPages(-1);
    }
}

void KWDocViewScene::leaveEvent(QEvent *event)
{
    if (d)
        d->hoverTimer.stop();
    viewport()->update(); // without the picture under the pointer
    IKWDocViewScene::leaveEvent(event);
}

void KWDocViewScene::wheelEvent(QWheelEvent *event)
{
    event->accept();
    if (!d || d->locked || d->dragging)
        return;
    const QPoint angle = event->angleDelta();
    if (event->modifiers() == Qt::ControlModifier) {
        // A tenth of the page's size a notch; above 200 % a tenth of what is shown.
        const double zoom = double(d->document->scale());
        const double step = qMax(0.1, zoom / 20) * angle.y() / 120;
        d->zoomAnchor = d->layout.anchorAt(event->position(), d->scroll());
        setZoomMode(4);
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
        distance = turned * wheelStep / 120;
    }
    if (event->modifiers() == Qt::ShiftModifier)
        distance = QPoint(distance.y(), distance.x());
    if (!distance.isNull())
        d->scrollBy(-distance);
    d->hoverTimer.start();
}

void KWDocViewScene::keyPressEvent(QKeyEvent *event)
{
    const bool wide = d && d->layout.right() > d->layout.left();
    const int screen = viewport()->height() - 2 * horizontalScrollBar()->singleStep();
    const int line = verticalScrollBar()->singleStep();
    const int back = event->modifiers() == Qt::ShiftModifier ? -1 : 1;
    if (!d || d->locked) {
        event->ignore();
        return;
    }
    switch (event->key()) {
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
        return d->scrollBy(QPoint(0, screen * back));
    case Qt::Key_Home:
        return gotoPage(1);
    case Qt::Key_End:
        gotoPage(d->layout.count());
        return d->scrollBy(QPoint(0, d->layout.bottom()));
    }
    event->ignore();
}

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

bool KWDocViewScenePrivate::openProtectedPages() { return openProtection(view, document); }

// What lies under a resting pointer: who wrote the annotation, or, when the host wants it, the place.
void KWDocViewScenePrivate::showToolTip(QHelpEvent *event)
{
    const QPoint place = event->pos();
    const int page = view->pageAt(place);
    if (page < 1)
        return;
    const QPointF pixels = view->viewportToPagePixels(page, place),
                  point = view->pagePixelsToPoint(page, pixels);
    IKWDocAnnotManager *annots = document->annotManager();
    stAnnotProp annot;
    QString text;
    if (mouseMode == HandOverItem && annots && annots->annotInfoAt(point.x(), point.y(), page, &annot)
        && !annot.creator.isEmpty()) {
        text = QStringLiteral("创建者:%1 \r\n").arg(annot.creator);
        if (!annot.remark.isEmpty())
            text += QStringLiteral("备注:%1\r\n").arg(annot.remark);
        text += QStringLiteral("修改时间:%1").arg(annot.modified);
    } else if (view->setting("ShowMousePos").toBool()) {
        const QSize size = layout.pageSize(page);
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
        QToolTip::showText(event->globalPos(), text, view->viewport());
}

bool KWDocViewScene::viewportEvent(QEvent *event)
{
    if (event->type() != QEvent::ToolTip || !d)
        return IKWDocViewScene::viewportEvent(event);
    d->showToolTip(static_cast<QHelpEvent *>(event));
    event->accept();
    return true;
}

// The page menu: entry, text, and the ribbon button that the host may have switched off.
void KWDocViewScene::createContextMenu()
{
    struct Entry {
        int number;
        const char *text, *tool;
    };
    static const struct {
        const char *text;
        Entry entries[2];
    } groups[] = {
        { "缩放", { { 1, "放大", "ribb_btn_zoomin" }, { 2, "缩小", "ribb_btn_zoomout" } } },
        { "页面显示",
            { { 3, "单页", "ribb_btn_page_single" }, { 4, "单页连续", "ribb_btn_page_continue" } } },
        { "页面大小", { { 5, "实际大小", "ribb_btn_actual" }, { 6, "适合宽度", "ribb_btn_width" } } },
        { "页面旋转",
            { { 7, "顺时针旋转90°", "ribb_btn_page_turnright" },
                { 8, "逆时针旋转90°", "ribb_btn_page_turnleft" } } },
    };
    const QVariantMap tools = setting("ToolEnabled").toMap();
    QMenu menu(this);
    loadStyleSheet(&menu, QStringLiteral("qss/qtmenu.qss"));
    const auto add = [&](QMenu *to, const Entry &entry) {
        QAction *action = to->addAction(QString::fromUtf8(entry.text));
        action->setData(entry.number);
        action->setEnabled(tools.value(QString::fromLatin1(entry.tool), 1).toInt() == 1);
    };
    if (isFullScreenRead()) {
        add(&menu, { 10, "退出全屏", "" });
    } else {
        add(&menu, { 9, "全屏显示", "ribb_btn_fullscreen" });
        menu.addSeparator();
        for (const auto &group : groups) {
            QMenu *below = menu.addMenu(QString::fromUtf8(group.text));
            for (const Entry &entry : group.entries)
                add(below, entry);
        }
    }
    if (const QAction *chosen = menu.exec(QCursor::pos()))
        emit rightContextMenu(chosen->data().toInt());
}
