/*
 * Lets the user select, drag, stretch and delete annotations that are already on the page, and
 * draws the frames around them. A press picks the annotation and the grip, mouse moves change only
 * a preview rectangle, and the release either hands that rectangle to the manager or counts as a
 * click. The selection is a copy of the annotation's data and its handle, so it is dropped when
 * annotations are deleted, when pages shift and when the document ends. Print areas share the
 * frames and the right-click handling, but they are not selected.
 */
#include "ui/annot/KWDocViewModAnnot.h"

#include <QMenu>

#include "document/IKWDocAnnotManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/annot/AnnotSketch.h"
#include "ui/annot/ReviseCards.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"

IKWDocAnnotManager *KWDocViewModAnnot::annots() const
{
    return document() ? document()->annotManager() : nullptr;
}

// False without a document or for a page number below 1, so callers can pass on what pageAt()
// gave. Read annot only after true.
bool KWDocViewModAnnot::find(int page, QPointF point, stAnnotProp *annot) const
{
    return annots() && page > 0 && annots()->annotInfoAt(point.x(), point.y(), page, annot);
}

// Links are followed, not selected.
int KWDocViewModAnnot::under(int page, QPointF point)
{
    stAnnotProp annot;
    // Print areas are numbered from 0, so 0 is a hit and a negative number means none.
    const bool found = (find(page, point, &annot) && annot.annotType != AnnotLink)
        || (annots() && annots()->printAreaAt(page, point) >= 0);
    return found ? HandOverItem : HandTool;
}

QString KWDocViewModAnnot::toolTip(int page, QPointF point)
{
    stAnnotProp annot;
    const int mode = view()->mouseMode(); // the hand finds no item where nothing can be changed
    if ((mode != HandOverItem && mode != HandTool) || !annots()
        || !annots()->annotInfoAt(point.x(), point.y(), page, &annot, true))
        return QString();
    QStringList lines; // what it says of itself
    if (!annot.creator.isEmpty())
        lines += QStringLiteral("创建者:%1 ").arg(annot.creator);
    if (!annot.remark.isEmpty())
        lines += QStringLiteral("备注:%1").arg(annot.remark);
    // The time is only added to other lines: an annotation without creator and remark gets no tip
    // at all.
    if (!lines.isEmpty() && !annot.modified.isEmpty())
        lines += QStringLiteral("修改时间:%1").arg(annot.modified);
    return lines.join(QStringLiteral("\r\n"));
}

// ---- the mouse ----

bool KWDocViewModAnnot::mousePress(QMouseEvent *event)
{
    const int page = view()->pageAt(event->pos());
    const QPointF point = view()->viewportToPagePoint(page, event->pos());
    stAnnotProp annot;
    const bool found = find(page, point, &annot);
    if (event->button() == Qt::RightButton) {
        if (found)
            emit view()->rightAnnotMenu(event->globalPos(), enAnnotType(annot.annotType));
        // An annotation goes before a print area that lies under it; -1 stands for no area.
        const int area = !found && annots() && page > 0 ? annots()->printAreaAt(page, point) : -1;
        if (area >= 0)
            showPrintAreaMenu(area, event->globalPos());
        return found || area >= 0;
    }
    if (event->button() != Qt::LeftButton || view()->mouseMode() == TextTool)
        return false;
    // A corner counts even where find() meets nothing, because its reach extends beyond the frame.
    // Otherwise a press within the selected frame keeps the selection, unless another annotation
    // is hit and the selected one can't be moved. If it can, that press may begin a drag, and
    // mouseRelease() decides whether the other one was meant.
    m_grip = gripAt(event->pos());
    // Shapes are found by their lines; what is selected moves by its whole frame.
    const bool again = m_grip != Whole
        || (m_selected.handle && m_selected.page == page && m_selected.rect.contains(point)
            && (!found || isMovable(m_selected)));
    if (!again && (!found || annot.annotType == AnnotLink)) {
        clearSelection();
        return false;
    }
    if (!again)
        selectFound(annot);
    // The press is taken even when no drag may start, as with a signed annotation. Anchor and
    // place are in page coordinates, so they stay right if the view scrolls.
    m_dragging = isMovable(m_selected);
    m_anchor = point;
    m_place = m_selected.rect;
    return true;
}

// The order is the grip number: 0 top left, 1 top right, 2 bottom right, 3 bottom left.
// mouseMove() picks the edges to shift by these numbers.
static QVector<QPointF> cornersOf(const QRectF &rect)
{
    return { rect.topLeft(), rect.topRight(), rect.bottomRight(), rect.bottomLeft() };
}

int KWDocViewModAnnot::gripAt(QPoint place) const
{
    const QVector<QPointF> corners = cornersOf(m_selected.rect);
    // A small one can still be moved by its middle.
    const double side = qMin(m_selected.rect.width(), m_selected.rect.height()) * double(document()->scale()),
                 reach = qBound(3.0, side / 3, 8.0);
    for (int i = 0;
         m_selected.handle && annotHas(m_selected.annotType, AnnotTrait::Stretches) && i < corners.size();
         ++i)
        if ((view()->pagePointToViewport(m_selected.page, corners[i]) - place).manhattanLength() <= reach)
            return i;
    return Whole;
}

// Signed ones stay where they were put.
bool KWDocViewModAnnot::isMovable(const stAnnotProp &annot) const
{
    // An empty SignRef means not signed. A rectangle without width or height can't be moved
    // either.
    return annotHas(annot.annotType, AnnotTrait::Moves) && !annot.rect.isEmpty()
        && annots()->getAnnotParam(annot.handle, QStringLiteral("SignRef")).isEmpty();
}

bool KWDocViewModAnnot::mouseMove(QMouseEvent *event)
{
    m_dragging = m_dragging && event->buttons() & Qt::LeftButton; // a question may have taken the release
    if (!m_dragging)
        return false;
    const double least = 10;
    const QSizeF page = document()->pageSize(m_selected.page);
    const QRectF rect = m_selected.rect;
    const QPointF by = view()->viewportToPagePoint(m_selected.page, event->pos()) - m_anchor;
    // The lower limit wins if the two cross. A frame from 0 to 5 has -5 as the upper limit for its
    // left edge, and the edge stays at 0.
    const auto kept = [](double value, double low, double high) { return qMax(low, qMin(value, high)); };
    // Each event starts again from the untouched rectangle and the whole way since the press, so
    // clamping doesn't add up. With a frame from 100 to 200 on a page 600 wide, moving by 500 is
    // cut to 400 and ends at 500 to 600. Pulling the left edge by 150 stops it at 190, which
    // leaves the least width of 10.
    m_place = rect;
    if (m_grip == Whole)
        m_place.translate(kept(by.x(), -rect.left(), page.width() - rect.right()),
            kept(by.y(), -rect.top(), page.height() - rect.bottom()));
    if (m_grip == 0 || m_grip == 3)
        m_place.setLeft(kept(rect.left() + by.x(), 0, rect.right() - least));
    if (m_grip == 1 || m_grip == 2)
        m_place.setRight(kept(rect.right() + by.x(), rect.left() + least, page.width()));
    if (m_grip == 0 || m_grip == 1)
        m_place.setTop(kept(rect.top() + by.y(), 0, rect.bottom() - least));
    if (m_grip == 2 || m_grip == 3)
        m_place.setBottom(kept(rect.bottom() + by.y(), rect.top() + least, page.height()));
    view()->updateLayers();
    return true;
}

bool KWDocViewModAnnot::mouseRelease(QMouseEvent *event)
{
    if (!m_dragging || event->button() != Qt::LeftButton)
        return false;
    const QPointF by = view()->viewportToPagePoint(m_selected.page, event->pos()) - m_anchor;
    stAnnotProp annot;
    // Ended before move(), which may ask the user something; mouse moves that arrive meanwhile
    // must not go on dragging.
    m_dragging = false;
    view()->updateLayers();
    // The way is turned into pixels, so the threshold feels the same at each zoom: at scale 2, one
    // unit across is 2 pixels and still a click, two units are 4 and a move.
    if (by.manhattanLength() * double(document()->scale()) >= 3) // else the hand only trembled
        move();                                                  // this view may be gone afterwards
    else if (find(m_selected.page, m_anchor, &annot) && annot.handle != m_selected.handle)
        selectFound(annot); // a click on what lies within the frame
    return true;
}

void KWDocViewModAnnot::move()
{
    // Copied first, because the view may be destroyed or the selection changed while mayAnnotate()
    // runs. That is also why alive is tested before any member is read. On refusal the selected
    // rectangle is unchanged, and the frame returns to its old place.
    const stAnnotProp annot = m_selected;
    const QRectF place = m_place;
    const QPointer<KWDocViewModAnnot> alive(this);
    if (!mayAnnotate(view()) || !alive || m_selected.handle != annot.handle)
        return;
    if (annots()->modifyAnnotPos(annot.handle, { place.topLeft(), place.bottomRight() }, annot.page))
        m_selected.rect = place;
    view()->reloadPages(annot.page);
}

bool KWDocViewModAnnot::mouseDoubleClick(QMouseEvent *event)
{
    stAnnotProp annot;
    const int page = view()->pageAt(event->pos());
    if (event->button() != Qt::LeftButton || view()->mouseMode() == TextTool
        || !find(page, view()->viewportToPagePoint(page, event->pos()), &annot))
        return false;
    // Other annotations, and text boxes that may not be written in, still take the double click
    // without any effect.
    if (annot.annotType == AnnotTextBox && document()->can(KWDocAbility::WriteInTextBox))
        emit textWanted(annot.handle);
    return true;
}

bool KWDocViewModAnnot::keyPress(QKeyEvent *event)
{
    if (!m_selected.handle || (event->key() != Qt::Key_Delete && event->key() != Qt::Key_Escape))
        return false;
    // Escape needs no permission, while Delete asks first and then checks that the same annotation
    // is still selected. The selection isn't cleared here after deleting; the deleteAnnotSuccess
    // connection does that.
    const stAnnotProp annot = m_selected;
    const QPointer<KWDocViewModAnnot> alive(this);
    if (event->key() == Qt::Key_Escape)
        clearSelection();
    else if (mayAnnotate(view()) && alive && m_selected.handle == annot.handle
        && annots()->deleteAnnot(annot.handle))
        view()->reloadPages(annot.page);
    return true;
}

void KWDocViewModAnnot::showPrintAreaMenu(int area, QPoint place)
{
    QMenu *menu = newMenu(view());
    // popup() returns at once, so the document may have ended by the time an entry is chosen;
    // hence the new test of annots().
    menu->addAction(QStringLiteral("删除"), this, [this, area] {
        if (annots())
            annots()->removePrintArea(area);
        view()->updateLayers();
    });
    menu->addAction(QStringLiteral("全部删除"), this, [this] {
        if (annots())
            annots()->clearPrintAreas();
        view()->updateLayers();
    });
    menu->popup(place);
}

// ---- the selection ----

void KWDocViewModAnnot::documentShown()
{
    if (!annots())
        return;
    // Handles end with their annotation, whoever deletes it.
    connect(annots(), &IKWDocAnnotManager::deleteAnnotSuccess, this, [this](int page) {
        // The outlined ones may lie on many pages, so with any outline present a deletion on
        // whatever page clears everything.
        if (page == m_selected.page || !m_outlined.isEmpty())
            clearSelection();
    });
    // Inserting, removing or moving pages changes page numbers, and the ones kept in the selection
    // would then point at other pages.
    for (auto edited : { &IKWDocument::insertPageFinished, &IKWDocument::removePageFinished })
        connect(document(), edited, this, &KWDocViewModAnnot::clearSelection);
    connect(document(), &IKWDocument::movePageFinished, this, &KWDocViewModAnnot::clearSelection);
}

void KWDocViewModAnnot::documentEnds() { clearSelection(); }

// A null handle is what the other methods take as nothing selected. The selected signal is not
// sent here, so its listeners don't learn of the clearing.
void KWDocViewModAnnot::clearSelection()
{
    m_selected = stAnnotProp();
    m_outlined.clear();
    m_dragging = false;
    view()->updateLayers();
}

// Clearing comes first and also drops the outlines, so they never show together with a selection.
// Don't pass m_selected itself: it would be wiped before it is copied.
void KWDocViewModAnnot::selectFound(const stAnnotProp &annot)
{
    clearSelection();
    m_selected = annot;
    emit selected(annot.handle);
}

// For callers that have only a handle. Just the fields needed for framing and moving are filled
// in; creator, remark and time stay empty. Null clears the selection.
void KWDocViewModAnnot::selectAnnot(kwpw_annot *handle)
{
    if (!annots() || !handle)
        return clearSelection();
    stAnnotProp annot;
    annot.handle = handle;
    annot.rect = annots()->getAnnotProperty(handle, AnnotProperty::Rect).toRectF();
    annot.page = annots()->getAnnotProperty(handle, AnnotProperty::Page).toInt();
    annot.annotType = annots()->getAnnotProperty(handle, AnnotProperty::Kind).toInt();
    selectFound(annot);
}

void KWDocViewModAnnot::selectAnnotsByType(int annotType, bool select)
{
    clearSelection();
    if (!select || !annots())
        return;
    // Has to come before annotCount(), so that the loop also meets annotations that were not
    // loaded yet.
    annots()->loadAllAnnot();
    for (int i = 0; i < annots()->annotCount(); ++i) {
        const stAnnotProp annot = annots()->annotInfo(i);
        if (annot.handle && annot.annotType == annotType)
            m_outlined.append(annot);
    }
}

void KWDocViewModAnnot::paintFrame(
    QPainter *painter, int page, const QRectF &rect, int annotType, bool isSelection) const
{
    // From here on everything is in viewport pixels, so line, label and handles keep their size at
    // any zoom.
    const QRectF seen = rectOnViewport(view(), page, rect);
    if (!seen.intersects(view()->viewport()->rect()))
        return;
    const QColor blue(0x3B, 0x86, 0xF5);
    painter->setPen(QPen(isSelection ? blue : QColor(143, 176, 238), 1, Qt::DashLine));
    painter->setBrush(Qt::NoBrush);
    painter->drawRect(seen);
    painter->drawText(seen.topLeft() + QPointF(2, 12), AnnotSketch::label(annotType));
    if (!isSelection || !annotHas(annotType, AnnotTrait::Stretches))
        return;
    painter->setPen(blue);
    painter->setBrush(Qt::white);
    // Squares of 6 pixels, centred on the corners, for the same trait that gripAt() asks for.
    for (QPointF corner : { seen.topLeft(), seen.topRight(), seen.bottomLeft(), seen.bottomRight() })
        painter->drawRect(QRectF(corner - QPointF(3, 3), QSizeF(6, 6)));
}

void KWDocViewModAnnot::paint(QPainter *painter)
{
    for (const stAnnotProp &annot : qAsConst(m_outlined))
        paintFrame(painter, annot.page, annot.rect, annot.annotType, false);
    // During a drag the frame shows the preview; the annotation itself changes only after the
    // release.
    if (m_selected.handle)
        paintFrame(
            painter, m_selected.page, m_dragging ? m_place : m_selected.rect, m_selected.annotType, true);
    if (!annots())
        return;
    // Asked for anew at each painting, so removing an area needs no more than updateLayers() to
    // show.
    const QMap<int, QList<QRectF>> areas = annots()->allPrintAreas();
    for (auto page = areas.begin(); page != areas.end(); ++page)
        for (const QRectF &area : page.value())
            paintFrame(painter, page.key(), area, AnnotPrintArea, false);
}
