// Choosing pages and dragging them.
#include "ui/pages/PageEditScene.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPropertyAnimation>
#include <QScrollBar>

#include "document/IKWDocument.h"
#include "ui/pages/PageChanges.h"
#include "ui/widgets/KWTools.h"

static const double smallestZoom = 0.4, largestZoom = 4;
static const int borderHeight = 20; // in which a drag scrolls

bool PageEditScene::event(QEvent *event)
{
    // keepsEscape() sees events only during a drag, and those it answers true to go no further.
    return (m_dragging && keepsEscape(event)) || QAbstractScrollArea::event(event);
}

void PageEditScene::setDragMode(int mode)
{
    m_dragMode = mode;
    // The page chosen last is the one that stays.
    if (mode != Move && m_selected.size() > 1) // only moving takes several
        selectPages({ m_selected.last() });
}

void PageEditScene::selectPages(const QList<int> &pages)
{
    m_selected = pages;
    viewport()->update();
}

void PageEditScene::select(int page, Qt::KeyboardModifiers keys)
{
    m_keepsSelection = false;
    m_current = page;
    const bool several = m_dragMode == Move;
    if (several && (keys & Qt::ShiftModifier)) {
        // The anchor is 0 after a renumbering; the page chosen last then takes its part, or the
        // clicked page itself.
        if (m_anchor == 0)
            m_anchor = m_selected.isEmpty() ? page : m_selected.last();
        // The anchor stays, so a further Shift click spans anew: from 3, a click on 6 chooses 3 to
        // 6, and then one on 1 chooses 1 to 3.
        m_selected.clear();
        for (int chosen = qMin(m_anchor, page); chosen <= qMax(m_anchor, page); ++chosen)
            m_selected.append(chosen);
        return;
    }
    m_anchor = page;
    if (several && (keys & Qt::ControlModifier)) {
        if (!m_selected.removeOne(page))
            m_selected.append(page);
        return;
    }
    // Whether a drag or a plain click was meant shows only later; without a drag,
    // mouseReleaseEvent() narrows the selection to the pressed page.
    m_keepsSelection = several && m_selected.contains(page); // they may be dragged together
    if (!m_keepsSelection)
        m_selected = { page };
}

void PageEditScene::mousePressEvent(QMouseEvent *event)
{
    // Compares all held buttons, so a second one pressed meanwhile starts nothing.
    if (event->buttons() != Qt::LeftButton)
        return;
    const int page = m_grid.pageAt(scrolled(event->pos()));
    endDrag();
    if (page > 0)
        select(page, event->modifiers());
    else if (!(event->modifiers() & (Qt::ShiftModifier | Qt::ControlModifier)))
        m_selected.clear();
    // 0 between the cells and for a page that Ctrl has just taken out, so neither can be dragged.
    m_pressed = m_selected.contains(page) ? page : 0;
    m_pressPoint = event->pos();
    viewport()->update();
}

void PageEditScene::mouseMoveEvent(QMouseEvent *event)
{
    if (event->buttons() != Qt::LeftButton || m_pressed == 0 || !m_document)
        return;
    // Distance and right are asked only for the start; a drag that runs goes on even when the
    // pointer comes back.
    if (!m_dragging
        && ((event->pos() - m_pressPoint).manhattanLength() < QApplication::startDragDistance()
            || !m_document->grants(KWRight::Edits)))
        return;
    m_dragging = true;
    findDropTarget(event->pos());
    // A running timer is not started again below, or a pointer moving along the border would put
    // off the scrolling forever.
    const bool atBorder = event->y() < borderHeight || event->y() > viewport()->height() - borderHeight;
    if (!atBorder)
        m_borderTimer.stop();
    else if (!m_borderTimer.isActive())
        m_borderTimer.start();
}

// Between two cells the last one stays the target, and so does its mark.
void PageEditScene::findDropTarget(QPoint place)
{
    m_dragPoint = place;
    if (const int page = m_dragging ? m_grid.pageAt(scrolled(place)) : 0) {
        // Dropping a page on itself changes nothing, except that a copy may well go next to its
        // original.
        m_target = page == m_pressed && m_dragMode != Copy ? 0 : page;
        // The left half of the cell means before the page, the right half behind it.
        m_before = scrolled(place).x() <= m_grid.cell(page).center().x();
    }
    viewport()->update();
}

void PageEditScene::scrollAtBorder()
{
    if (!m_dragging || m_scrolling->state() == QPropertyAnimation::Running)
        return;
    const int value = verticalScrollBar()->value(), way = viewport()->height() / 2;
    m_scrolling->setStartValue(value);
    // The timer runs for a pointer at a border, so one that is not at the top must be at the
    // bottom. The scroll bar cuts off values beyond its range.
    m_scrolling->setEndValue(m_dragPoint.y() >= borderHeight ? value + way : value - way);
    m_scrolling->start();
}

void PageEditScene::mouseReleaseEvent(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton)
        return;
    if (m_dragging) {
        drop();
    } else if (m_keepsSelection && m_pressed > 0) {
        // It was a click on one of several chosen pages, not a drag.
        m_selected = { m_pressed };
    }
    endDrag();
}

// Leaves the selection alone; drop() and mouseReleaseEvent() settle that before.
void PageEditScene::endDrag()
{
    m_pressed = m_target = 0;
    m_dragging = false;
    m_borderTimer.stop();
    viewport()->update();
}

void PageEditScene::drop()
{
    // Copied because endDrag() clears them. Behind target 4 the gap is 5, that is, before page 5;
    // exchanging uses the target itself.
    const int page = m_pressed, target = m_target, gap = m_before ? m_target : m_target + 1;
    const QList<int> pages = m_selected;
    endDrag(); // a question may come before the change
    if (target == 0)
        return;
    switch (m_dragMode) {
    case Move:
        return change(QStringLiteral("移动页面失败"), [=] { return movePages(m_document, pages, gap); });
    case Copy:
        return change(QStringLiteral("复制页面失败"), [=] { return m_document->copyPage(page, gap); });
    case Exchange:
        return change(
            QStringLiteral("交换页面失败"), [=] { return exchangePages(m_document, page, target); });
    }
}

void PageEditScene::wheelEvent(QWheelEvent *event)
{
    if (event->modifiers() != Qt::ControlModifier) {
        QAbstractScrollArea::wheelEvent(event);
        // The pages moved under a resting pointer, so the target may be another one.
        if (m_dragging)
            findDropTarget(event->position().toPoint());
    } else if (!m_dragging) {
        zoomBy(event->angleDelta().y() > 0 ? 1 : -1);
    }
}

void PageEditScene::zoomBy(int steps)
{
    // Steps of a tenth, held within the limits: seven steps down from 1 end at 0.4, not at 0.3.
    m_zoom = qBound(smallestZoom, m_zoom + steps * 0.1, largestZoom);
    // Only the pictures grow old; m_sizes holds the sizes of the pages themselves and stays valid.
    ++m_version; // sharp again at their new size
    updateLayout();
    loadThumbnails();
    emit zoomed();
}

bool PageEditScene::canZoomBy(int steps) const
{
    // Repeated steps of 0.1 gather rounding errors, so a zoom within 0.01 of a limit counts as
    // having reached it.
    return steps < 0 ? m_zoom > smallestZoom + 0.01 : m_zoom < largestZoom - 0.01;
}

int PageEditScene::pageByKey(int key) const
{
    // Rows that fit whole, at least one, so that paging moves on even when a cell is higher than
    // the view.
    const int rows = qMax(1, viewport()->height() / qMax(1, m_grid.cellSize().height())),
              each = m_grid.columns();
    // The page last gone to, as long as it is still chosen, else the one chosen last; 0 when there
    // is none.
    const int now = m_selected.contains(m_current) ? m_current : m_selected.isEmpty() ? 0 : m_selected.last();
    int page = 0;
    switch (key) {
    case Qt::Key_Left:
        page = now - 1;
        break;
    case Qt::Key_Right:
        page = now + 1;
        break;
    case Qt::Key_Up:
        // Up and Down stay put rather than change the column: with 4 columns and 10 pages, Down on
        // 7 would give 11 and stays at 7. Paging is cut to the valid range at the end instead.
        page = now > each ? now - each : now;
        break;
    case Qt::Key_Down:
        page = now + each <= m_pageCount ? now + each : now;
        break;
    case Qt::Key_PageUp:
        page = now - rows * each;
        break;
    case Qt::Key_PageDown:
        page = now + rows * each;
        break;
    case Qt::Key_Home:
        page = 1;
        break;
    case Qt::Key_End:
        page = m_pageCount;
        break;
    default:
        return 0;
    }
    // Without pages the upper bound is 0, so Home and End then choose none.
    const int top = verticalScrollBar()->value(); // nothing is chosen yet: what is seen
    return now == 0 && key != Qt::Key_Home && key != Qt::Key_End
        ? m_grid.pagesBetween(top, top + viewport()->height()).first
        : qMin(qMax(1, page), m_pageCount);
}

void PageEditScene::scrollTo(int page)
{
    const QRect cell = m_grid.cell(page) | m_grid.label(page);
    QScrollBar *bar = verticalScrollBar();
    // Scrolls no further than needed. In a view of 400, a cell from 600 to 799 with a top margin
    // of 20 allows 400 to 580; a value of 500 stays. The upper limit is applied last, so the top
    // of a cell too high for the view wins.
    const int lowest = cell.top() - m_grid.cell(1).top(), highest = cell.bottom() + 1 - viewport()->height();
    bar->setValue(qMin(qMax(bar->value(), highest), lowest));
}

void PageEditScene::keyPressEvent(QKeyEvent *event)
{
    // With Ctrl no page is looked up, which leaves such keys to the shortcuts below.
    const int page = m_dragging || event->modifiers() & Qt::ControlModifier ? 0 : pageByKey(event->key());
    if (page > 0) {
        if (!(event->modifiers() & Qt::ShiftModifier))
            m_selected.clear(); // else a page among several would keep them
        // With Shift the earlier selection must still be there, since select() may take its anchor
        // from it.
        select(page, event->modifiers() & Qt::ShiftModifier);
        scrollTo(page);
        viewport()->update();
        return;
    }
    if (event->matches(QKeySequence::SelectAll) && m_dragMode == Move) {
        QList<int> all;
        for (int page = 1; page <= m_pageCount; ++page)
            all.append(page);
        selectPages(all);
    } else if (event->matches(QKeySequence::Delete)) {
        deletePages();
    } else if (event->key() == Qt::Key_Escape && m_dragging) {
        endDrag();
    } else {
        QAbstractScrollArea::keyPressEvent(event);
    }
}
