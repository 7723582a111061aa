/*
 * Shows the objects of the visible pages as frames and runs at most one ObjectEditor at a time.
 * Objects are read page by page into m_objects; lasting frames are made from these lists when the
 * pointer meets them, and a refresh throws both away, so a frame must be looked up again after it.
 * A press elsewhere, a moved view or a change by others goes through endEdit(), which has the
 * editor keep or drop its work. change() asks for permission, lets the open editor mark a step,
 * runs the caller's steps and shows the page anew.
 */
#include "ui/edit/KWFixedDocEditScene.h"

#include "ui/annot/AnnotGate.h"
#include "ui/edit/ObjectEditor.h"
#include "ui/view/KWDocViewSearch.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"

static const int mostFrames = 3000; // of a page; more would hide it

// The scene is the parent: it deletes the editor, and scene() casts parent() back without a check,
// so an editor must not be given another parent.
ObjectEditor::ObjectEditor(KWFixedDocEditScene *scene)
    : QObject(scene)
{
    scene->addEditor(this);
}

KWFixedDocEditScene *ObjectEditor::scene() const { return static_cast<KWFixedDocEditScene *>(parent()); }

IKWDocObjectManager *KWFixedDocEditScene::objects() const
{
    return document() ? document()->objectManager() : nullptr;
}

bool KWFixedDocEditScene::isActive() const { return objects() && mouseModes().contains(view()->mouseMode()); }

QRectF KWFixedDocEditScene::toViewport(int page, const QRectF &px) const
{
    return rectOnViewport(view(), page, px);
}

// ---- frames ----

void KWFixedDocEditScene::dropFrames()
{
    for (GraphicsEditRectItem *frame : qAsConst(m_frames))
        frame->deleteLater(); // one of them may be handling an event
    m_frames.clear();
    m_objects.clear();
    // deleteLater() leaves the frames alive for a while, so the QPointers wouldn't become null by
    // themselves yet.
    m_hovered = m_pressed = m_chosen = nullptr;
}

void KWFixedDocEditScene::readVisiblePages()
{
    // The scene itself may be destroyed while pages are read; after that no member may be touched.
    const QPointer<KWFixedDocEditScene> alive(this);
    for (int page = qMax(1, view()->firstVisiblePage()); isActive() && page <= document()->pageCount();
         ++page) {
        if (view()->pagePointToViewport(page, QPointF()).y() > view()->viewport()->height()
            && view()->visiblePageRect(page).isEmpty())
            break;
        if (m_objects.contains(page) || view()->visiblePageRect(page).isEmpty())
            continue;
        // The empty entry also marks the page as taken, so a nested call skips it instead of
        // reading it twice.
        m_objects[page] = {}; // reading may let the window paint
        if (!m_open)          // an open editor must hear of nothing else meanwhile
            objects()->readAhead(page);
        if (!alive)
            return;
        // The entry is gone if dropFrames() ran during readAhead(); the page isn't put back then.
        if (m_objects.contains(page))
            m_objects[page] = objects()->pageObjects(page);
    }
}

void KWFixedDocEditScene::refreshObjectFrames()
{
    const QPointer<KWFixedDocEditScene> alive(this);
    dropFrames();
    readVisiblePages();
    if (alive)
        view()->updateLayers();
}

GraphicsEditRectItem *KWFixedDocEditScene::frameOf(int page, int place)
{
    // A new key yields a null pointer, which is filled through the reference. The page must be in
    // m_objects and the place within its list.
    GraphicsEditRectItem *&frame = m_frames[{ page, place }];
    if (!frame)
        frame = new GraphicsEditRectItem(this, page, m_objects[page].at(place));
    return frame;
}

GraphicsEditRectItem *KWFixedDocEditScene::frameAt(QPoint viewport, int type)
{
    const int page = view()->pageAt(viewport);
    if (!m_objects.contains(page))
        return nullptr;
    const QPoint reach(GraphicsEditRectItem::reach, GraphicsEditRectItem::reach);
    // A square around the pointer that sorts out most objects cheaply, before a frame is built for
    // the exact test. Handles reach beyond the object, so the bare point wouldn't do.
    const QRectF near = QRectF(toPage(page, viewport - reach), toPage(page, viewport + reach)).normalized();
    const QVector<stPageObject> objects = m_objects.value(page);
    int found = -1, text = -1;
    double least = 0;
    bool beside = false;
    for (int place = 0; place < objects.size(); ++place) {
        const stPageObject &object = objects.at(place);
        if (object.rect.isEmpty() || !object.rect.intersects(near) || (type >= 0 && object.type != type))
            continue;
        // Only for the test; the winner gets a lasting frame from frameOf() at the end.
        const GraphicsEditRectItem frame(this, page, object);
        if (!frame.contains(viewport))
            continue;
        const QRectF rect = frame.rect().adjusted(-1, -1, 1, 1); // a line has no room
        // The smallest area wins: a word of 40 by 10 counts 42 * 12 = 504 and beats the picture of
        // 200 by 100 behind it with 202 * 102 = 20604. Where comesFirst() holds, the area is 0 and
        // beats every size; among equals the first stays.
        const double area = frame.comesFirst(viewport) ? 0 : rect.width() * rect.height();
        const bool isBeside = !rect.contains(viewport);
        if (found < 0 || area < least) {
            found = place;
            least = area;
            beside = isBeside;
        }
        // Type 0 is text. The last text that has the pointer within its own bounds is remembered,
        // in case the winner was hit only beside its bounds.
        if (frame.objectType() == 0 && !isBeside)
            text = place;
    }
    // Who points at a word in a table doesn't mean the handles of the lines beside it, which show only once
    // their line is chosen.
    const bool isChosen = found >= 0 && m_chosen && m_chosen->page() == page
        && m_chosen->objectIndex() == objects.at(found).index;
    // least is 0 only where comesFirst() held, and such a frame isn't displaced by text.
    if (beside && text >= 0 && least > 0 && !isChosen)
        found = text;
    return found < 0 ? nullptr : frameOf(page, found);
}

void KWFixedDocEditScene::setHovered(GraphicsEditRectItem *frame)
{
    if (frame != m_hovered)
        view()->updateLayers();
    m_hovered = frame;
}

// ---- editing ----

bool KWFixedDocEditScene::mayChangePage()
{
    const QPointer<KWFixedDocEditScene> alive(this);
    // While this is set, changeComes() ends no edit: our own question must not be taken for a
    // change by others and close the editor that wants the change.
    m_asking = true;
    const bool may = mayChange(view());
    if (alive)
        m_asking = false;
    return may;
}

void KWFixedDocEditScene::changeComes(IKWDocument *changed)
{
    if (!m_asking && changed == document())
        endEdit();
}

// Text that was found or selected may stand elsewhere now.
void KWFixedDocEditScene::showChanged(int page)
{
    view()->selectText({}, 0);
    view()->layer<KWDocViewSearch>()->startOver();
    view()->reloadPages(page);
    refreshObjectFrames();
}

bool KWFixedDocEditScene::change(int page, const std::function<bool(IKWDocObjectManager *)> &steps)
{
    if (!objects() || !mayChangePage())
        return false;
    // After the permission and before the steps, so a refusal leaves no empty step behind to take
    // back. A change of another page is no step of this editor.
    if (m_open && page == m_editPage)
        m_open->stepBegins();
    const bool done = steps(objects());
    // Also when the steps failed, since some of them may have been done.
    showChanged(page);
    if (!done)
        showStatusTip(QStringLiteral("对象修改失败"), view());
    return done;
}

// Where the edited page lies: an edit stands still, so it ends when that changes.
QRectF KWFixedDocEditScene::placeOfEdit() const
{
    // Two points, so that a new scale shows even if the corner stays: going from 1 to 2 moves the
    // second point from 100 to 200 away.
    return QRectF(view()->pagePointToViewport(m_editPage, { 0, 0 }),
        view()->pagePointToViewport(m_editPage, { 100, 100 }));
}

bool KWFixedDocEditScene::beginEdit(int page, int index, QPoint place, int objectType, bool goesOn)
{
    endEdit();
    ObjectEditor *editor = nullptr;
    // Without a break, so of several editors for one type the one added last is used.
    for (ObjectEditor *known : qAsConst(m_editors))
        if (known->objectType() == objectType)
            editor = known;
    if (!editor || !objects() || !mayChangePage())
        return false;
    m_editPage = page;
    m_editIndex = index;
    // An object that began with index -1 has a real index when finish() resumes it, but stays new
    // through goesOn, and Escape still keeps it.
    m_isNew = index < 0 || (goesOn && m_isNew);
    m_editPlace = placeOfEdit();
    // The editor can already ask the scene for page and index here, while openEditor() is still
    // null. If it refuses, it stays that way and editBegun() isn't sent.
    if (!(goesOn ? editor->goOn(page, index, place) : editor->begin(page, index, place)))
        return false;
    m_open = editor;
    view()->updateLayers();
    emit editBegun(editor);
    return true;
}

void KWFixedDocEditScene::setEditIndex(int index)
{
    m_editIndex = index;
    refreshObjectFrames();
}

void KWFixedDocEditScene::endEdit(bool keep)
{
    if (!m_open)
        return;
    ObjectEditor *editor = m_open;
    m_open = nullptr; // whatever it does now ends no edit
    // Without an object manager there is nothing to keep the work in, whatever the caller wished.
    editor->end(keep && objects());
    // m_editPage and m_editIndex keep their values after the end, but mean something only while
    // m_open is set.
    showChanged(m_editPage);
    emit editEnded(editor);
}

// ---- the mouse ----

bool KWFixedDocEditScene::mousePress(QMouseEvent *event)
{
    // Remembered, because after endEdit() the text tool below still has to know that this click
    // closed a text.
    const bool typing = m_open && !m_open->staysOpen();
    if (typing)
        endEdit();
    if (!objects())
        return true;
    refreshObjectFrames(); // others may have changed the page
    GraphicsEditRectItem *frame = frameAt(event->pos());
    // An editor that stays open survives a press on its own object, so that this can be moved
    // during the edit.
    if (m_open && (!frame || frame->page() != m_editPage || frame->objectIndex() != m_editIndex)) {
        endEdit(); // makes new frames
        frame = frameAt(event->pos());
    }
    const int page = view()->pageAt(event->pos());
    if (view()->mouseMode() == InsertTextTool) {
        const int text = 0;
        if (typing) { // a click beside the text ends the tool, too
            view()->setMouseMode(EditObjectTool);
            emit textToolLeft();
        } else if (event->button() == Qt::LeftButton && page > 0) {
            // On a picture or a background it is a new one.
            const bool isText = frame && frame->objectType() == text;
            beginEdit(page, isText ? frame->objectIndex() : -1, event->pos(), text);
        }
        return true;
    }
    setHovered(frame);
    m_chosen = frame;
    if (event->button() == Qt::RightButton) {
        if (frame)
            emit objectMenuWanted(event->globalPos(), frame->page(), frame->objectIndex());
    } else if (frame && event->button() == Qt::LeftButton) {
        m_pressed = frame;
        frame->mousePress(event);
    }
    return true;
}

bool KWFixedDocEditScene::mouseMove(QMouseEvent *event)
{
    // The pressed frame gets the moves wherever the pointer goes. If a refresh has dropped it,
    // m_pressed is null and this is plain hovering.
    if (m_pressed && event->buttons() & Qt::LeftButton) {
        m_pressed->mouseMove(event);
        view()->updateLayers();
        return true;
    }
    setHovered(frameAt(event->pos()));
    QCursor shape;
    cursor(&shape);
    view()->viewport()->setCursor(shape);
    return true;
}

bool KWFixedDocEditScene::mouseRelease(QMouseEvent *event)
{
    // Taken out first, as the frame's release may change the page and drop all frames. That also
    // clears m_chosen, set by the press, which is how the move is noticed below; the object is
    // then chosen again under its new frame.
    const QPointer<GraphicsEditRectItem> frame = m_pressed;
    m_pressed = nullptr;
    if (frame && event->button() == Qt::LeftButton)
        frame->mouseRelease(event);
    view()->updateLayers(); // a drag that changed nothing leaves no trace
    if (frame && !m_chosen) // it was moved
        m_chosen = frameAt(event->pos());
    return true;
}

bool KWFixedDocEditScene::mouseDoubleClick(QMouseEvent *event)
{
    // Qt sends a double click in place of the second press, so it is passed on where it has no
    // meaning of its own.
    if (event->button() != Qt::LeftButton || view()->mouseMode() != EditObjectTool)
        return mousePress(event);
    refreshObjectFrames();
    if (const GraphicsEditRectItem *frame = frameAt(event->pos()))
        beginEdit(frame->page(), frame->objectIndex(), event->pos(), frame->objectType());
    return true;
}

bool KWFixedDocEditScene::deleteChosen()
{
    const bool edited = m_open && m_open->staysOpen();
    // Refused during a drag and while text is typed.
    if (m_pressed || (m_open && !edited) || (!edited && !m_chosen))
        return false;
    // Page and index are copied before endEdit(), whose refresh clears m_chosen.
    const int page = edited ? m_editPage : m_chosen->page();
    const int index = edited ? m_editIndex : m_chosen->objectIndex();
    endEdit();
    return change(page, [=](IKWDocObjectManager *objects) { return objects->clearObject(page, index); });
}

bool KWFixedDocEditScene::keyPress(QKeyEvent *event)
{
    if (m_open && endsTyping(event)) {
        endEdit();
        return true;
    }
    if (event->key() == Qt::Key_Delete)
        return deleteChosen();
    if (event->key() != Qt::Key_Escape || (!m_open && !m_pressed))
        return false;
    // Escape undoes the nearest thing first: the drag, then one step of the editor, then the edit
    // itself. After two steps, the third Escape closes the editor.
    if (m_pressed) {
        m_pressed->giveUp();
    } else if (m_open->takeBackStep()) {
        showChanged(m_editPage);
    } else {
        endEdit(m_isNew);
    }
    m_pressed = nullptr;
    view()->updateLayers();
    return true;
}

// ---- the view ----

bool KWFixedDocEditScene::cursor(QCursor *cursor) const
{
    const QPoint pointer = view()->viewport()->mapFromGlobal(pointerPlace());
    *cursor = view()->mouseMode() == InsertTextTool ? QCursor(Qt::IBeamCursor)
        : m_hovered                                 ? m_hovered->cursor(pointer)
                                                    : QCursor(Qt::ArrowCursor);
    return true;
}

void KWFixedDocEditScene::paint(QPainter *painter)
{
    if (!isActive())
        return;
    const auto isTyped = [&](int page, int index) {
        return m_open && !m_open->staysOpen() && page == m_editPage && index == m_editIndex;
    };
    const auto isCrowded = [&](int page) { return m_objects.value(page).size() > mostFrames; };
    const QRectF screen(view()->viewport()->rect());
    // Objects without a lasting frame are drawn first, by frames that live for one call. A page
    // with 3000 objects shows them all, one with 3001 none of these.
    for (auto page = m_objects.cbegin(); page != m_objects.cend(); ++page)
        for (int place = 0; place < page->size() && !isCrowded(page.key()); ++place) {
            const stPageObject &object = page->at(place);
            if (!object.rect.isEmpty() && !m_frames.contains({ page.key(), place })
                && !isTyped(page.key(), object.index)
                && toViewport(page.key(), object.rect).adjusted(-1, -1, 1, 1).intersects(screen))
                GraphicsEditRectItem(this, page.key(), object).paint(painter, false);
        }
    // The lasting frames lie on top. On a crowded page only those hovered, chosen, pressed or
    // edited are drawn.
    for (const GraphicsEditRectItem *frame : qAsConst(m_frames)) {
        const bool active = frame == m_hovered || frame == m_chosen;
        if ((active || frame == m_pressed || frame->isEdited() || !isCrowded(frame->page()))
            && !isTyped(frame->page(), frame->objectIndex()))
            frame->paint(painter, active);
    }
}

void KWFixedDocEditScene::activate(int)
{
    endEdit();
    refreshObjectFrames();
}

void KWFixedDocEditScene::leave()
{
    endEdit();
    // After endEdit(), which reads the visible pages again.
    dropFrames();
    view()->updateLayers();
}

// Ends the edit and returns what resumes it, or an empty function if nothing was open. The
// function holds this scene, so it must not be called once the scene is gone.
std::function<void()> KWFixedDocEditScene::finish()
{
    if (!m_open)
        return {};
    const int type = m_open->objectType(), page = m_editPage, index = m_editIndex;
    const QPointF letter = toPage(page, m_open->caret()); // the window may have another size by then
    const bool keepsPlace = m_open->staysOpen();
    endEdit();
    return [=] {
        const QPoint caret = view()->pagePointToViewport(page, letter).toPoint();
        // Lines and pictures may lie there, too.
        const GraphicsEditRectItem *text = keepsPlace ? nullptr : frameAt(caret, type);
        // A kept text may have another index, so it is looked up by its type where the caret
        // stood; if none is there, a new one is begun. An editor that stays open goes on with the
        // old index.
        const bool isThere = text && text->page() == page;
        beginEdit(page, keepsPlace ? index : isThere ? text->objectIndex() : -1, caret, type, true);
    };
}

void KWFixedDocEditScene::viewChanged()
{
    // A change of the view that leaves the page at the same place and scale doesn't disturb the
    // edit.
    if (m_open && m_editPlace != placeOfEdit())
        endEdit();
    emit pageSeen(0);
    readVisiblePages();
}

void KWFixedDocEditScene::documentEnds()
{
    // The document is going, so the work is given up instead of kept.
    endEdit(false);
    dropFrames();
}
