/*
 * Keeps a column of cards beside the pages, one for each mark it is given, and lets their remarks
 * be read, written and stepped through. Cards are computed by cardsOf() and cached by page in
 * m_cards; painting and hit tests read just that cache, and a page that lacks there starts
 * m_loading, whose timeout fills it and repaints. Changes of the annotations or pages drop cached
 * cards through forget() and start the same timer. m_current is the mark that stands out, m_edited
 * the one whose remark is in the single text box. keepRemark() has to store that text before the
 * box goes to another card.
 */
#include "ui/annot/KWDocViewRevise.h"

#include <QScrollBar>

#include "base/KWWaiting.h"
#include "document/IKWDocAnnotManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/Composed.h"

static const int distance = 14; // px, between page and cards

KWDocViewRevise::KWDocViewRevise(IKWDocViewScene *view)
    : ViewLayer(view)
    , m_editor(new QTextEdit(view->viewport()))
{
    // Many calls of forget() in a row end in one load, since starting a running timer again only
    // replaces its timeout.
    m_loading.setSingleShot(true);
    // While work is pending the timer is tried again every 100 ms. Cards fetched too early would
    // be cached as they are, and load() passes over pages that it finds in the cache.
    connect(&m_loading, &QTimer::timeout, this, [this] {
        const int later = 100;          // milliseconds
        if (waitsForWork(this->view())) // a missing answer would stay
            QTimer::singleShot(later, this, [this] { m_loading.start(); });
        else
            load();
    });
    m_editor->hide();
    m_editor->setAcceptRichText(false);
    m_editor->setObjectName(QStringLiteral("reviseRemark"));
    m_editor->setStyleSheet(QStringLiteral("#reviseRemark{background:#FFFBE6;border:1px solid #3B86F5;}"));
    m_editor->installEventFilter(this);
    // edit() fills the box while it is hidden, so that loading a remark does not mark the document
    // as changed. Text that an input method still holds is not in toPlainText(), hence the second
    // condition.
    connect(m_editor, &QTextEdit::textChanged, this, [this] {
        const bool isRetyped = m_editor->toPlainText() != m_edited.remark || isComposing();
        if (!m_editor->isHidden() && isRetyped && !document()->isModified())
            document()->changeDocStatus(true); // it can be saved from now on
    });
}

// Wider than the list of KWDocViewModAnnot: cards also answer while one of the annotating or
// revising tools is in hand.
QVector<int> KWDocViewRevise::mouseModes() const
{
    return { HandTool, HandOverItem, HandOverLink, TextTool, AnnotTool, ReviseTextTool, ReviseCharacterTool,
        MoveTextTool };
}

IKWDocAnnotManager *KWDocViewRevise::annots() const
{
    return document() ? document()->annotManager() : nullptr;
}

// ---- the cards ----

QVector<ReviseCard> KWDocViewRevise::cardsOf(int page) const
{
    // Cards are laid out in px without zoom, so that they can stay cached when it changes. A page
    // 1200 px high at scale 1.5 gives them 800. On a turned page the mapped corners may change
    // places; normalized() makes the smaller y the top again.
    const double zoom = double(document()->scale());
    QVector<ReviseCard> cards = reviseCards(
        annots(), page, view()->pageRect(page).height() / zoom, m_current.handle, [&](const QRectF &rect) {
            const QRectF turned(view()->pagePointToPixels(page, rect.topLeft()),
                view()->pagePointToPixels(page, rect.bottomRight()));
            return turned.normalized().top() / zoom;
        });
    for (ReviseCard &card : cards)
        if (card.otherPage > 0)
            card.otherPage = annots()->pageOfAnnot(card.otherId, card.otherPage);
    return cards;
}

// Empty while the column is hidden, which by itself keeps load(), paint() and cardAt() from doing
// anything. The scroll value and pageRect() share one coordinate system, and the search ends at
// the first page below the window.
QVector<int> KWDocViewRevise::pagesSeen() const
{
    QVector<int> pages;
    if (!view()->isReviseColumnVisible() || !annots())
        return pages;
    const int top = view()->verticalScrollBar()->value(), bottom = top + view()->viewport()->height();
    for (int page = qMax(1, view()->firstVisiblePage()); page <= document()->pageCount(); ++page) {
        const QRect place = view()->pageRect(page);
        if (place.isEmpty() || place.top() > bottom)
            break;
        pages.append(page);
    }
    return pages;
}

// The left factor applies first: scale, then shift. At zoom 2, with the page's top right corner at
// (600, 50) and 10 px scrolled, the card point (0, 30) becomes (600 + 28, 60 + 50 - 20), that is
// (628, 90).
QTransform KWDocViewRevise::columnOf(int page) const
{
    const double zoom = double(document()->scale());
    const QPoint corner = pageOnViewport(view(), page).topRight();
    return QTransform::fromScale(zoom, zoom)
        * QTransform::fromTranslate(corner.x() + distance * zoom, corner.y() - m_scrolled.value(page) * zoom);
}

// Later than it is wanted: painting asks the document nothing.
void KWDocViewRevise::load()
{
    // Pages in the cache are left alone, so whoever changes a mark has to forget() its page first.
    for (int page : pagesSeen())
        if (!m_cards.contains(page))
            m_cards[page] = cardsOf(page);
    if (!m_editor->isHidden())
        placeEditor(); // its card may stand elsewhere now
    view()->updateLayers();
}

// A negative page means all of them. Pointers that cardAt() has given are dead after this.
void KWDocViewRevise::forget(int page)
{
    if (page < 0)
        m_cards.clear();
    m_cards.remove(page);
    m_loading.start();
}

void KWDocViewRevise::documentShown()
{
    if (!annots())
        return;
    connect(annots(), &IKWDocAnnotManager::addAnnotSuccess, this, &KWDocViewRevise::onAdded);
    connect(annots(), &IKWDocAnnotManager::annotChanged, this, &KWDocViewRevise::forget);
    // The signal names the page but not the mark, so a handle kept for that page may be the
    // deleted one and is dropped. Without m_edited.handle, keepRemark() writes nothing to a mark
    // that is gone.
    connect(annots(), &IKWDocAnnotManager::deleteAnnotSuccess, this, [this](int page) {
        if (page == m_current.page)
            m_current = stAnnotProp();
        if (page == m_edited.page)
            m_edited = stAnnotProp();
        forget(page);
    });
    // These change the numbers of pages or where marks stand on them, so no cached page can be
    // kept.
    const auto forgetAll = [this] { forget(-1); };
    connect(document(), &IKWDocument::rotateChanged, this, forgetAll);
    connect(document(), &IKWDocument::insertPageFinished, this, forgetAll);
    connect(document(), &IKWDocument::removePageFinished, this, forgetAll);
    connect(document(), &IKWDocument::movePageFinished, this, forgetAll);
}

void KWDocViewRevise::documentEnds()
{
    m_cards.clear();
    m_scrolled.clear();
    // Cleared before the box is hidden: losing the focus queues a keepRemark(), which then finds
    // no handle and leaves.
    m_current = m_edited = stAnnotProp();
    m_editor->hide();
    m_loading.stop();
}

void KWDocViewRevise::paint(QPainter *painter)
{
    painter->setRenderHint(QPainter::Antialiasing);
    for (int page : pagesSeen()) {
        if (!m_cards.contains(page)) {
            m_loading.start();
            continue;
        }
        const QTransform column = columnOf(page);
        const QRectF sheet = pageOnViewport(view(), page);
        painter->save();
        // The clip takes in the page and the column beside it, so that cards scrolled beyond the
        // page's height do not run into the column of its neighbours.
        painter->setClipRect(sheet.adjusted(0, 0, view()->reviseColumnWidth(), 0));
        for (const ReviseCard &card : m_cards[page]) {
            const bool isCurrent = card.mark.handle == m_current.handle;
            const QRectF mark = rectOnViewport(view(), page, card.mark.rect);
            // The line starts below the middle of the mark, runs level to the edge of the page,
            // and from there slants to a point 12 px below the card's top.
            const QPointF foot(mark.center().x(), mark.bottom());
            const QPointF end = column.map(QPointF(0, card.place.top() + 12));
            painter->setPen(
                QPen(isCurrent ? QColor(0x3B, 0x86, 0xF5) : QColor(0xA0, 0xA0, 0xA0), 1, Qt::DashLine));
            painter->drawPolyline(QPolygonF({ foot, { sheet.right(), foot.y() }, end }));
            painter->save();
            painter->setTransform(column, true);
            card.paint(painter, isCurrent);
            painter->restore();
        }
        painter->restore();
    }
}

// The text box is a widget in the viewport and does not follow the pages by itself.
void KWDocViewRevise::viewChanged()
{
    if (!m_editor->isHidden())
        placeEditor();
}

// ---- mouse and keys ----

const ReviseCard *KWDocViewRevise::cardAt(QPoint place) const
{
    // The pointer is mapped back into the px of the cards, each page with its own column. The
    // result points into m_cards and holds until a page is loaded, laid out anew or forgotten;
    // callers that go on to do such things copy the card first.
    for (int page : pagesSeen()) {
        const QPointF point = columnOf(page).inverted().map(QPointF(place));
        const auto cards = m_cards.constFind(page);
        for (int i = 0; cards != m_cards.constEnd() && i < cards->size(); ++i)
            if (cards->at(i).place.contains(point))
                return &cards->at(i);
    }
    return nullptr;
}

bool KWDocViewRevise::mousePress(QMouseEvent *event)
{
    // Other buttons on a card are used up too, so that they do not reach what lies below.
    const ReviseCard *found = cardAt(event->pos());
    if (!found || event->button() != Qt::LeftButton)
        return found;
    const ReviseCard card = *found;
    const QPointF point = columnOf(card.mark.page).inverted().map(QPointF(event->pos()));
    // A click on the body of a card with a counterpart goes there. If the counterpart is not found
    // the click still counts as handled, and nothing moves.
    if (card.otherPage > 0 && card.body().contains(point)) {
        const stAnnotProp other = annots()->getAnnotInfoById(card.otherPage, card.otherId);
        if (other.handle)
            goTo(other);
        return true;
    }
    // Set before selectAnnot(), so that selectByHandle() with this handle merely repaints instead
    // of laying out the cards again.
    m_current = card.mark;
    view()->layer<KWDocViewModAnnot>()->selectAnnot(card.mark.handle);
    return true;
}

bool KWDocViewRevise::mouseDoubleClick(QMouseEvent *event)
{
    const ReviseCard *found = cardAt(event->pos());
    // Handed over as a copy, because edit() refills the cache that found points into; afterwards
    // found is only tested for null.
    if (found && found->isNote())
        edit(ReviseCard(*found));
    return found;
}

bool KWDocViewRevise::wheel(QWheelEvent *event)
{
    if (event->modifiers() != Qt::NoModifier || !cardAt(event->position().toPoint()))
        return false;
    const int page = cardAt(event->position().toPoint())->mark.page;
    const double height = view()->pageRect(page).height() / double(document()->scale());
    // Cards may begin above the page's top or end below its foot. With a page of 800 px and cards
    // from -20 to 950, the scroll goes from -20 to 150. A wheel step of -120 adds 60. cardAt() has
    // found a card here, so first() and last() exist.
    const double least = qMin(0.0, m_cards[page].first().place.top()),
                 most = qMax(0.0, m_cards[page].last().place.bottom() - height);
    const double before = m_scrolled.value(page);
    m_scrolled[page] = qBound(least, before - event->angleDelta().y() / 2.0, most);
    view()->updateLayers();
    return m_scrolled[page] != before; // at the end the pages go on
}

bool KWDocViewRevise::keyPress(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Escape || m_editor->isHidden())
        return false;
    // keepRemark() deletes a note whose text is empty. With the old remark put back it sees no
    // change and leaves; a note that had none before still goes. Other typed text is kept on
    // Escape.
    if (m_editor->toPlainText().trimmed().isEmpty() && !m_edited.remark.isEmpty())
        m_editor->setPlainText(m_edited.remark); // nobody deletes by giving up
    keepRemark();
    return true;
}

// ---- the current mark ----

void KWDocViewRevise::selectByHandle(kwpw_annot *handle)
{
    if (handle == m_current.handle) // a card stays below the pointer that has pressed it
        return view()->updateLayers();
    // Looks through the loaded pages only; for a handle that is not there the current mark stays.
    // The mark is copied because setCurrent() replaces the cards being walked through.
    for (const QVector<ReviseCard> &cards : qAsConst(m_cards)) {
        for (const ReviseCard &card : cards) {
            if (card.mark.handle == handle)
                return setCurrent(stAnnotProp(card.mark));
        }
    }
}

void KWDocViewRevise::setCurrent(const stAnnotProp &mark)
{
    // The layout depends on which mark is current, as cardsOf() passes its handle on, so both the
    // page left and the page entered are laid out again if loaded. Their scrolling starts anew.
    const int before = m_current.page;
    m_current = mark;
    for (int page : { before, mark.page }) {
        m_scrolled.remove(page);
        if (m_cards.contains(page))
            m_cards[page] = cardsOf(page);
    }
    view()->updateLayers();
}

void KWDocViewRevise::goTo(const stAnnotProp &mark)
{
    // Leaves a quarter of the window above the mark: a corner at y 900 in a window 800 high asks
    // for 700. Near the top of the page it stays at 0.
    const int top = cornerSeen(view(), mark.page, mark.rect).y() - view()->viewport()->height() / 4;
    view()->gotoPage(mark.page, -1, qMax(0, top)); // the cards stay where they are
    setCurrent(mark);
    // setCurrent() renews just what is loaded already, so a page not seen before is loaded here.
    if (!m_cards.contains(mark.page))
        m_cards[mark.page] = cardsOf(mark.page);
    view()->layer<KWDocViewModAnnot>()->selectAnnot(mark.handle);
}

void KWDocViewRevise::step(int by)
{
    const int pages = document() ? document()->pageCount() : 0;
    if (!annots() || pages < 1)
        return;
    int page = m_current.handle ? m_current.page : by > 0 ? 1 : pages;
    // The page of the current mark is visited first and once more at the end. The first time the
    // search starts beside the mark, the last time at the page's far end, so that marks on its
    // other side are found as well.
    for (int turned = 0; turned <= pages; ++turned) {
        const QVector<ReviseCard> cards = m_cards.contains(page) ? m_cards[page] : cardsOf(page);
        int row = by > 0 ? 0 : cards.size() - 1;
        for (int i = 0; turned == 0 && i < cards.size(); ++i)
            if (cards[i].mark.handle == m_current.handle)
                row = i + by;
        if (row >= 0 && row < cards.size())
            return goTo(cards[row].mark);
        // Pages count from 1. Of 5 pages, 5 with by = 1 gives 10 % 5 + 1 = 1, and 1 with by = -1
        // gives 4 % 5 + 1 = 5.
        page = (page - 1 + by + pages) % pages + 1;
    }
}

// ---- remarks ----

// A new note waits for what it is to say.
void KWDocViewRevise::onAdded(int page, int annotType)
{
    forget(page);
    if (!isRevision(annotType) || !view()->isReviseColumnVisible())
        return;
    // Loaded at once and not by the timer, since the new card has to be there to be edited. On a
    // page out of sight no card is loaded and no editor opens. The new mark is taken to be the
    // last that loadAnnot() lists.
    load();
    const QList<stAnnotProp> marks = annots()->loadAnnot(page);
    for (const ReviseCard &card : m_cards.value(page)) {
        if (!marks.isEmpty() && card.mark.handle == marks.last().handle && card.isNote()
            && card.mark.remark.isEmpty())
            return edit(ReviseCard(card));
    }
}

void KWDocViewRevise::edit(const ReviseCard &card)
{
    // All cards share one box, so the text of the card before is stored before setPlainText()
    // replaces it. The card given must be a copy, as this and load() change m_cards.
    keepRemark();
    load(); // the cards that this has changed
    // Who may not write a remark can still scroll in a long one.
    m_editor->setTextInteractionFlags(
        document()->grants(KWRight::Annotates) ? Qt::TextEditorInteraction : Qt::TextSelectableByMouse);
    m_editor->setProperty("copiesFreely", card.mark.remark.isEmpty());
    m_editor->setPlainText(card.mark.remark);
    m_editor->moveCursor(QTextCursor::End);
    showEditor(card);
}

void KWDocViewRevise::showEditor(const ReviseCard &card)
{
    setCurrent(card.mark);
    m_edited = card.mark;
    // This is what keepRemark() compares with. Taken from the mark, "a\r\nb" would differ from the
    // "a\nb" that the box gives back, and an untouched remark would be written again.
    m_edited.remark = m_editor->toPlainText(); // other programs end its lines in other ways
    placeEditor();
    // Needs the geometry that placeEditor() has just set; it places the box again after scrolling.
    showWhole(m_editor->geometry());
    m_editor->show();
    m_editor->raise();
    m_editor->setFocus();
    view()->updateLayers();
}

// The pages move as far as it takes.
void KWDocViewRevise::showWhole(const QRect &place)
{
    const QRect seen = view()->viewport()->rect().adjusted(0, 0, -distance, -distance);
    // Scrolls back if the start is cut off, else forward, but never so far that the start goes out
    // of sight. With 0 to 785 seen, a box from 700 to 900 moves by 115; one from 100 to 1000 by
    // just 100.
    const auto needed = [](int from, int to, int first, int last) {
        return from < first ? from - first : qMax(0, qMin(to - last, from - first));
    };
    QScrollBar *const across = view()->horizontalScrollBar(), *const down = view()->verticalScrollBar();
    across->setValue(across->value() + needed(place.left(), place.right(), seen.left(), seen.right()));
    down->setValue(down->value() + needed(place.top(), place.bottom(), seen.top(), seen.bottom()));
    placeEditor();
}

void KWDocViewRevise::placeEditor()
{
    // Without a loaded card for m_edited the box stays where it is. The remark's 12 px letters
    // grow with the column: 18 px at zoom 1.5, and at least 1, as a font takes no size of 0.
    for (const ReviseCard &card : m_cards.value(m_edited.page)) {
        if (card.mark.handle != m_edited.handle)
            continue;
        const QTransform column = columnOf(m_edited.page);
        QFont font = m_editor->font();
        font.setPixelSize(qMax(1, qRound(12 * column.m11())));
        m_editor->setFont(font);
        m_editor->setGeometry(column.mapRect(card.body()).toRect());
    }
}

// A note that says nothing goes.
void KWDocViewRevise::keepRemark()
{
    const stAnnotProp edited = m_edited;
    const QString text = m_editor->toPlainText();
    // Cleared first, because hiding the box or moving the focus can queue another keepRemark(),
    // which must find nothing left to store.
    m_edited = stAnnotProp();
    if (!m_editor->isHidden()) {
        const bool hasKeys = m_editor->window()->focusWidget() == m_editor; // also while another tab is seen
        m_editor->hide();
        if (hasKeys)
            view()->setFocus();
    }
    // Unchanged text needs no writing. Empty text goes on even if it was empty before, so that a
    // note left without words is deleted below.
    if (!edited.handle || !annots() || m_editor->isReadOnly() || (text == edited.remark && !text.isEmpty()))
        return;
    // The layer may be gone once mayAnnotate() returns, so members are not touched before this
    // test; the text and the mark are local copies.
    const QPointer<KWDocViewRevise> alive(this);
    if (!mayAnnotate(view()) || !alive)
        return;
    if (text.trimmed().isEmpty())
        annots()->deleteAnnot(edited.handle);
    else
        annots()->setAnnotRemark(edited.handle, text);
    view()->reloadPages(edited.page);
}

std::function<void()> KWDocViewRevise::finish()
{
    // Read before keepRemark() hides the box. The function returned opens the same note again with
    // the text still in the box; it is empty when no text was being typed. It uses this layer, so
    // it must be called while the layer lives.
    const bool typing = !m_editor->isHidden() && !m_editor->toPlainText().trimmed().isEmpty();
    const stAnnotProp edited = m_edited;
    keepRemark();
    if (!typing)
        return {};
    return [this, edited] {
        load();
        for (const ReviseCard &card : m_cards.value(edited.page)) {
            if (card.mark.handle == edited.handle)
                return showEditor(ReviseCard(card)); // with the text that it has
        }
    };
}

bool KWDocViewRevise::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::FocusOut) {
        // Queued, because the next holder of the focus is known only after this event. Another
        // window or a menu taking the focus leaves the box open.
        const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
        const auto keep = [this] {
            if (!m_editor->hasFocus()) // else the next note has it already
                keepRemark();
        };
        if (reason != Qt::ActiveWindowFocusReason && reason != Qt::PopupFocusReason) // he comes back
            QMetaObject::invokeMethod(this, keep, Qt::QueuedConnection);
    }
    return ViewLayer::eventFilter(watched, event);
}
