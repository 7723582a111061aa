/*
 * Turns mouse and keys into annotations while one of the annotation tools is active. m_sketch
 * holds the shape that is being made, and its page is 0 when there is none; finished shapes go
 * through add(), while text boxes and notes open an editor whose text keepText() writes. m_edited
 * is the existing text that is being typed over, and m_movedOut is a mark whose text still waits
 * for its new place. Permission checks and questions can let other events run, so state is copied
 * or taken out before them and tested again afterwards. Handles and page numbers may change under
 * an unfinished work, which forgetLost() and followPage() deal with.
 */
#include "ui/annot/KWDocViewAnnot.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <QSet>
#include <QtMath>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/annot/KWTextEditCtrl.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/Composed.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

// Nearer points say nothing but how the hand trembles.
static const double leastStep = 2; // viewport pixels

QVector<int> KWDocViewAnnot::mouseModes() const { return { AnnotTool, ReviseCharacterTool, MoveTextTool }; }

// Also while another tab is seen.
bool KWDocViewAnnot::isTyping() const { return m_editor && !m_editor->isHidden(); }

IKWDocAnnotManager *KWDocViewAnnot::annots() const
{
    return document() ? document()->annotManager() : nullptr;
}
stAnnotParam *KWDocViewAnnot::style() const { return annots() ? annots()->annotStyle() : nullptr; }

// A stroke that runs over the edge stays on the page: with a width of 600, x = 650 becomes 599 and
// x = -5 becomes 0.
QPointF KWDocViewAnnot::placeOn(int page, QPointF viewport) const
{
    const QPointF point = view()->viewportToPagePoint(page, viewport);
    const QSize size = document()->pageSize(page);
    return { qBound(0.0, point.x(), size.width() - 1.0), qBound(0.0, point.y(), size.height() - 1.0) };
}

bool KWDocViewAnnot::cursor(QCursor *cursor) const
{
    const stAnnotParam *style = this->style();
    if (view()->mouseMode() != AnnotTool)
        *cursor = Qt::IBeamCursor;
    else if (style && (style->type == AnnotTextBox || style->type == AnnotNoteBox))
        *cursor = Qt::CrossCursor;
    else
        *cursor = QCursor(QPixmap(themeFile(QStringLiteral("annot_mouse.png"))), 0, 0);
    return true;
}

// ---- the mouse ----

bool KWDocViewAnnot::mousePress(QMouseEvent *event)
{
    if (!style())
        return true;
    const int type = style()->type;
    // A press beside the open editor ends the typing and begins nothing new.
    if (isTyping()) {
        if (event->button() == Qt::LeftButton || event->button() == Qt::RightButton) {
            keepText();
            emit view()->annotFinished();
        }
        return true;
    }
    // While a shape grows by clicks the right button leaves it alone; the test for the left button
    // below then returns.
    if (event->button() == Qt::RightButton && !(m_sketch.page && AnnotSketch::growsByClicks(type))) {
        m_sketch = AnnotSketch();
        emit view()->annotFinished();
    }
    const int page = view()->pageAt(event->pos());
    // A shape stays on the page it was begun on; clicks on another page are ignored.
    if (event->button() != Qt::LeftButton || page < 1 || (m_sketch.page && page != m_sketch.page))
        return true;
    const QPointF point = placeOn(page, event->localPos());
    if (view()->mouseMode() != AnnotTool) {
        placeOnText(page, point);
    } else if (!m_sketch.page) {
        // Two equal points: the first stands, the last follows the pointer. Shapes that are
        // dragged are asked about in add(), once they are complete.
        if (!AnnotSketch::growsByClicks(type) || mayDraw(view(), type)) // nobody draws many corners in vain
            m_sketch = AnnotSketch(page, { point, point }, *style());
    } else {
        // The click fixes the point that followed the pointer, and for a growing shape a copy
        // takes over that part. So three clicks make four points.
        m_sketch.drawn.last() = point;
        keepNoteOnPage();
        // The second click puts the top left corner of the note, and typing starts there.
        if (type == AnnotNoteBox)
            openEditor();
        else if (AnnotSketch::growsByClicks(type))
            m_sketch.drawn.append(point); // follows the pointer until the next click
    }
    return true;
}

bool KWDocViewAnnot::mouseMove(QMouseEvent *event)
{
    if (!m_sketch.page || isTyping())
        return true;
    if (isDragging() && !(event->buttons() & Qt::LeftButton)) { // a question took the release
        endDrag();
        return true;
    }
    const QPointF point = placeOn(m_sketch.page, event->localPos());
    if (m_sketch.style.type != AnnotPen)
        m_sketch.drawn.last() = point;
    else if ((point - m_sketch.drawn.last()).manhattanLength() * double(document()->scale()) >= leastStep)
        m_sketch.drawn.append(point);
    keepNoteOnPage();
    view()->updateLayers();
    return true;
}

void KWDocViewAnnot::keepNoteOnPage()
{
    if (m_sketch.style.type == AnnotNoteBox && m_sketch.drawn.size() > 1)
        m_sketch.drawn.last() = cornerOnPage(view(), m_sketch.page, m_sketch.drawn.last(), m_sketch.note);
}

// True for what is made by press, drag and release. isDragging() asks this of the present sketch,
// draws() of the chosen tool.
static bool isDrawn(const stAnnotParam &style)
{
    return !AnnotSketch::growsByClicks(style.type) && style.type != AnnotNoteBox;
}

bool KWDocViewAnnot::isDragging() const { return m_sketch.page && !isTyping() && isDrawn(m_sketch.style); }

bool KWDocViewAnnot::draws() const
{
    return view()->mouseMode() == AnnotTool && !isTyping() && style() && isDrawn(*style());
}

bool KWDocViewAnnot::mouseRelease(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton || !isDragging())
        return true;
    m_sketch.drawn.last() = placeOn(m_sketch.page, event->localPos());
    endDrag();
    return true;
}

void KWDocViewAnnot::endDrag()
{
    const QRectF box = m_sketch.drawn.boundingRect();
    // Three viewport pixels in page units, 1.5 at scale 2. The larger side counts, so a level line
    // without any height is still drawn.
    const double least = 3 / double(document()->scale());
    if (qMax(box.width(), box.height()) < least) // a click draws nothing
        m_sketch = AnnotSketch();
    else if (m_sketch.style.type == AnnotTextBox)
        openEditor();
    else
        add();
}

// With the corners that stand: the last one follows the pointer.
void KWDocViewAnnot::endShape()
{
    // Clicks at A and B and a double click at C leave A, B, C, C, since the double click began
    // with an ordinary press; without the last point the shape is right. A double click at the
    // very start leaves one point, which is dropped.
    m_sketch.drawn.removeLast();
    if (m_sketch.drawn.size() > 1)
        add();
    else
        m_sketch = AnnotSketch();
}

// The last corner of a shape; its first click has set it already.
bool KWDocViewAnnot::mouseDoubleClick(QMouseEvent *event)
{
    // Qt sends this in place of the second press, so the other tools must treat it as one, or a
    // quick second click would be lost.
    if (event->button() != Qt::LeftButton || !m_sketch.page
        || !AnnotSketch::growsByClicks(m_sketch.style.type))
        return mousePress(event);
    endShape();
    emit view()->annotFinished();
    return true;
}

bool KWDocViewAnnot::keyPress(QKeyEvent *event)
{
    const bool isEscape = event->key() == Qt::Key_Escape;
    if (isTyping() && (isEscape || endsTyping(event))) {
        // Escape on an existing text that was emptied brings the old text back; the other keys
        // that end typing go to keepText(), which deletes it.
        if (isEscape && m_edited && m_editor->isEmpty())
            dropText(); // nobody deletes by giving up
        else
            keepText();
        emit view()->annotFinished();
        return true;
    }
    if (!isEscape || !m_sketch.page)
        return false;
    dropText();
    return true;
}

// ---- into the document ----

void KWDocViewAnnot::add()
{
    // m_sketch is empty before the question comes, so a mouse move meanwhile cannot end the same
    // drag a second time. m_asked keeps the shape on the screen until the answer.
    const AnnotSketch sketch = m_asked = std::exchange(m_sketch, AnnotSketch()); // seen on
    const QPointer<KWDocViewAnnot> alive(this);
    const int page = sketch.page, type = sketch.style.type;
    const QVector<QPointF> points = sketch.points();
    const bool may = mayDraw(view(), type);
    if (alive)
        m_asked = AnnotSketch();
    if (!may)
        return;
    if (type == AnnotLink || type == AnnotPrintArea) {
        // A drag may go up and to the left: from (80, 60) to (20, 10) the normalized area starts
        // at (20, 10) and is 60 by 50.
        if (type == AnnotPrintArea)
            annots()->addPrintArea(page, QRectF(points.first(), points.last()).normalized());
        view()->updateLayers();
        // A link is not added here; whoever receives the signal gets its two corners and the page.
        if (type == AnnotLink)
            emit view()->addLinkAnnot({ points.first().toPoint(), points.last().toPoint() }, page);
        return;
    }
    // m_sketch is empty by now, so m_dry paints the shape from its own copy while the page is
    // loaded again.
    if (annots()->addAnnotation(points, page))
        m_dry.add(page, [this, sketch](QPainter *painter) { sketch.paint(painter, view(), false); });
    view()->reloadPages(page);
    if (type == AnnotPrintMask || type == AnnotDisplayMask)
        view()->layer<KWDocViewModAnnot>()->selectAnnotsByType(type, true);
}

void KWDocViewAnnot::placeOnText(int page, QPointF point)
{
    const QPointer<KWDocViewAnnot> alive(this);
    const QPoint place = point.toPoint();
    if (document()->textManager()->getText(page, place, 1, false).isEmpty()) {
        showStatusTip(QStringLiteral("此处没有文字"), view());
        return;
    }
    // Without a text that waits to be moved, the click puts a mark of the chosen kind at this
    // place.
    if (!m_movedOut) {
        if (mayAnnotate(view()) && annots()->addAnnotation({ place }, page))
            view()->reloadPages(page);
        return;
    }
    // While the question stands the view may go or the mark may be deleted, so both are tested
    // before the mark is used.
    if (KWMessageBox::showMessage(view(), QStringLiteral("提示"),
            QStringLiteral("请确定是否将修订移动到此位置"), KWMessageBox::Yes | KWMessageBox::No,
            KWMessageBox::Information)
            != KWMessageBox::Yes
        || !alive || !m_movedOut || !annots()->addMoveInRevise(m_movedOut, place.x(), place.y(), page))
        return;
    // Forgotten before the signal: should a change of tool follow, activate() would take the mark
    // for an unfinished move and delete it.
    m_movedOut = nullptr;
    view()->reloadPages(-1);
    emit view()->annotFinished();
}

void KWDocViewAnnot::markText(const stTextChars &text)
{
    const int type = style() ? style()->type : AnnotNone;
    if (!annots() || !mayAnnotate(view()))
        return;
    kwpw_annot *made = annots()->addHighLightAnnot(text, type);
    view()->selectText({}, 0);
    view()->reloadPages(-1);
    if (!made || type != AnnotMovedOut)
        return;
    // Half of a move: the text is marked as taken out, and the next click, in placeOnText(), gives
    // it its new place. MoveTextTool is the one mode for which activate() does not drop the mark.
    m_movedOut = made;
    view()->setMouseMode(MoveTextTool);
}

// ---- text ----

void KWDocViewAnnot::openEditor()
{
    const QPointer<KWDocViewAnnot> alive(this);
    if (!mayAnnotate(view())) {
        if (alive)
            dropText();
        return;
    }
    type(QString());
}

// In a note the last point is the top left corner and the size is kept apart; a text box lies
// between two dragged corners, which may come in either order.
QRectF KWDocViewAnnot::textRect() const
{
    return m_sketch.style.type == AnnotNoteBox
        ? QRectF(m_sketch.drawn.last(), m_sketch.note)
        : QRectF(m_sketch.drawn.first(), m_sketch.drawn.last()).normalized();
}

void KWDocViewAnnot::type(const QString &text)
{
    if (!m_editor) {
        m_editor = new KWTextEditCtrl(view()->viewport());
        connect(m_editor, &KWTextEditCtrl::resized, this, &KWDocViewAnnot::placeEditor);
        connect(m_editor, &KWTextEditCtrl::textChanged, this, [this] {
            // The setText() below finds the editor still hidden, so filling it does not mark the
            // document as changed. Letters an input method is still composing count as a change.
            if (isTyping() && (isRetyped() || isComposing()) && !document()->isModified())
                document()->changeDocStatus(true); // it can be saved from now on
        });
    }
    m_editor->setEditSize(textRect().size());
    m_editor->setLooks(m_sketch.style);
    m_editor->setText(text);
    showEditor();
}

void KWDocViewAnnot::showEditor()
{
    // Page numbers shift when pages come or go; by this id followPage() finds the page again.
    m_pageId = document()->pageNoToId(m_sketch.page);
    placeEditor();
    m_editor->open();
    if (m_edited) { // else it shows through what is typed
        annots()->setAnnotVisable(m_edited, false);
        m_dry.viewChanged();
        view()->reloadPages(m_sketch.page);
    }
    view()->updateLayers();
}

void KWDocViewAnnot::editText(kwpw_annot *textBox)
{
    const QPointer<KWDocViewAnnot> alive(this);
    if (!style() || !mayAnnotate(view()))
        return;
    const QFont font = annots()->getAnnotProperty(textBox, AnnotProperty::Font).value<QFont>();
    const QRectF box = annots()->getAnnotProperty(textBox, AnnotProperty::Rect).toRectF();
    // Starts from the present style, so that what is not read from the annotation has a value too.
    stAnnotParam looks = *style();
    looks.type = AnnotTextBox;
    looks.fontname = font.family();
    // pointSize() is -1 for a font that was given its size in pixels.
    looks.fontsize = qMax(1, font.pointSize());
    looks.bold = font.weight() > QFont::Medium;
    looks.italic = font.italic();
    looks.textcolor = annots()->getAnnotProperty(textBox, AnnotProperty::TextColor).value<QColor>();
    looks.contents = annots()
                         ->getAnnotProperty(textBox, AnnotProperty::Text)
                         .toString()
                         .split(QLatin1Char('\n'));
    view()->layer<KWDocViewModAnnot>()->clearSelection();
    // A change of the mode can lead to activate(), which empties m_sketch and keeps what is being
    // typed. So the sketch and m_edited are set after it.
    view()->setMouseMode(AnnotTool);
    m_sketch = AnnotSketch(annots()->getAnnotProperty(textBox, AnnotProperty::Page).toInt(),
        { box.topLeft(), box.bottomRight() }, looks);
    m_edited = textBox;
    type(looks.contents.join(QLatin1Char('\n')));
}

QRectF KWDocViewAnnot::editorRect() const
{
    QRectF box = textRect();
    // The editor may have outgrown the box; the larger box is then moved so that it stays on the
    // page.
    box.setSize(box.size().expandedTo(m_editor->editSize()));
    box.moveTopLeft(cornerOnPage(view(), m_sketch.page, box.topLeft(), box.size()));
    return box;
}

void KWDocViewAnnot::placeEditor()
{
    if (!m_sketch.page)
        return;
    const QRectF box = editorRect();
    // The top edge as it lies in the viewport shows how the page is turned.
    const QPointF begin = view()->pagePointToViewport(m_sketch.page, box.topLeft()),
                  along = view()->pagePointToViewport(m_sketch.page, box.topRight()) - begin;
    m_editor->setZoom(document()->scale());
    // To the nearest quarter turn, never negative: an edge that points straight up has -90
    // degrees, so -1 + 4 = 3 and the turn is 270.
    m_editor->setTurn(qRound(qRadiansToDegrees(std::atan2(along.y(), along.x())) / 90 + 4) % 4 * 90);
    m_editor->moveTo(begin.toPoint());
}

bool KWDocViewAnnot::isRetyped() const
{
    return m_editor->text() != m_sketch.style.contents.join(QLatin1Char('\n'));
}

static QFont fontOf(const stAnnotParam &looks)
{
    QFont font(looks.fontname, looks.fontsize);
    font.setBold(looks.bold);
    font.setItalic(looks.italic);
    return font;
}

DryInk::Paint KWDocViewAnnot::typedText() const
{
    // The letters are a picture made at this zoom. If they were typed at scale 1 and the view is
    // at 2 when they are painted, they are drawn twice as large.
    const double zoom = document()->scale();
    return [this, zoom, sketch = m_sketch, box = editorRect(), letters = m_editor->letters()](
               QPainter *painter) {
        if (sketch.style.type == AnnotNoteBox)
            sketch.paint(painter, view(), false);
        const QPointF begin = view()->pagePointToViewport(sketch.page, box.topLeft()),
                      along = view()->pagePointToViewport(sketch.page, box.topRight()) - begin;
        painter->translate(begin);
        painter->rotate(qRadiansToDegrees(std::atan2(along.y(), along.x())));
        painter->scale(document()->scale() / zoom, document()->scale() / zoom);
        painter->drawImage(QPoint(), letters);
    };
}

// Writes what was typed and closes the editor. Gives back the annotation that now holds the text,
// or null if nobody was typing, the text was empty or a new one could not be written.
kwpw_annot *KWDocViewAnnot::keepText()
{
    if (!isTyping() || !style())
        return nullptr;
    m_sketch.note = m_sketch.note.expandedTo(m_editor->editSize());
    keepNoteOnPage();
    // All of this is read before dropText(), which empties m_sketch and m_edited and hides the
    // editor.
    const AnnotSketch sketch = m_sketch;
    kwpw_annot *edited = m_edited;
    const stAnnotParam typed = m_editor->typed(sketch.style);
    const bool empty = m_editor->isEmpty(), retyped = isRetyped();
    const DryInk::Paint seen = typedText();
    bool written = true;
    dropText();
    if (edited && empty) {
        written = annots()->deleteAnnot(edited);
        edited = nullptr;
    } else if (edited && sketch.style.type == AnnotNoteBox) { // its frame may have grown
        const bool differs = retyped || fontOf(typed) != fontOf(sketch.style)
            || typed.textcolor != sketch.style.textcolor;
        // A changed note is made anew, and the old one is deleted only when the new one is there,
        // so a failed write leaves the old text in place.
        kwpw_annot *const again = differs ? addText(sketch, typed) : edited;
        written = again;
        if (again && again != edited)
            annots()->deleteAnnot(std::exchange(edited, again));
    } else if (edited) {
        written = changeText(edited, sketch.style, typed, retyped);
    } else if (!empty) {
        // A new text that is empty leaves nothing behind.
        edited = addText(sketch, typed);
        written = edited;
    }
    if (written && edited)
        m_dry.add(sketch.page, [this, seen, edited](QPainter *painter) {
            // When finish() opens the editor again for this annotation, the editor shows the
            // letters, and they must not be painted twice.
            if (edited != m_edited) // it goes on
                seen(painter);
        });
    view()->reloadPages(sketch.page);
    if (!written)
        showStatusTip(QStringLiteral("文字没有写入文档"), view());
    return edited;
}

bool KWDocViewAnnot::changeText(
    kwpw_annot *edited, const stAnnotParam &before, const stAnnotParam &typed, bool retyped)
{
    const bool relaid = fontOf(typed) != fontOf(before);
    bool written = true;
    if (relaid)
        written = annots()->setAnnotProperty(edited, AnnotProperty::Font, fontOf(typed));
    // The call stands before "&& written", so the colour is set even if the font failed, and one
    // failure is still reported. The same holds for the text below.
    if (typed.textcolor != before.textcolor)
        written = annots()->setAnnotProperty(edited, AnnotProperty::TextColor, typed.textcolor) && written;
    // A new font can break the lines elsewhere although no letter changed, so the lines are
    // written again then.
    if (retyped || (relaid && typed.contents != before.contents)) // else others break lines elsewhere
        written = annots()->setAnnotProperty(
                      edited, AnnotProperty::Text, typed.contents.join(QLatin1Char('\n')))
            && written;
    return written;
}

kwpw_annot *KWDocViewAnnot::addText(const AnnotSketch &sketch, const stAnnotParam &typed)
{
    // addAnnotation() takes only points and page; the looks and the text reach the manager through
    // this shared record.
    stAnnotParam *const style = this->style();
    const int chosen = style->type; // perhaps the next tool already
    *style = typed;                 // the next text looks the same
    const bool added = annots()->addAnnotation(sketch.points(), sketch.page);
    // The kind goes back to the chosen tool while font and colour stay. The contents must go,
    // since the next sketch copies this record and isRetyped() would compare with the old text.
    style->type = chosen;
    style->contents.clear();
    // The handle is taken from the last annotation in the page's list.
    const QList<stAnnotProp> there = added ? annots()->loadAnnot(sketch.page) : QList<stAnnotProp>();
    return there.isEmpty() ? nullptr : there.last().handle;
}

// Ends typing or drawing without writing anything. An annotation that showEditor() had hidden is
// shown again, so keepText() calls this before it changes or deletes that one.
void KWDocViewAnnot::dropText()
{
    if (m_edited && annots()) {
        annots()->setAnnotVisable(m_edited, true);
        view()->reloadPages(m_sketch.page);
    }
    m_edited = nullptr;
    m_sketch = AnnotSketch();
    if (isTyping()) {
        m_editor->hide();
        view()->setFocus();
    }
    view()->updateLayers();
}

// ---- the view ----

void KWDocViewAnnot::paint(QPainter *painter)
{
    m_dry.paint(painter, view());
    m_asked.paint(painter, view());
    // While a text box is typed the editor stands for it; a note is still painted, as its sketch
    // has more than the text.
    if (!isTyping() || m_sketch.style.type == AnnotNoteBox)
        m_sketch.paint(painter, view());
}

void KWDocViewAnnot::pictureCame(int page) { m_dry.pictureCame(view(), page); }

void KWDocViewAnnot::activate(int mode)
{
    // Comes before the sketch is emptied, because keepText() takes page and place from it.
    keepText();
    m_sketch = AnnotSketch();
    if (mode != MoveTextTool)
        dropMovedText();
}

// What was typed is worth keeping; a shape that was begun is not.
void KWDocViewAnnot::leave()
{
    keepText();
    // keepText() does nothing when nobody is typing; a shape that was begun is dropped here.
    dropText();
    dropMovedText();
}

// A shape that is seen with its corners looks complete to who saves it or closes the document. A host that
// stores one now and then leaves it to its user.
std::function<void()> KWDocViewAnnot::finish()
{
    const bool typing = isTyping();
    if (!typing && m_sketch.page && AnnotSketch::growsByClicks(m_sketch.style.type) && !isHostCalling()) {
        endShape();
        return {};
    }
    AnnotSketch sketch = m_sketch;
    // Copied with the present looks before keepText() empties the sketch, so that typing can go on
    // with the same font and colour.
    if (typing)
        sketch.style = m_editor->typed(sketch.style);
    kwpw_annot *const kept = keepText();
    dropMovedText();
    if (!typing)
        return {};
    // What was written becomes the text that isRetyped() compares with, so the reopened editor
    // counts as unchanged. If nothing was kept, any letters in it count as new.
    sketch.style.contents = kept ? m_editor->text().split(QLatin1Char('\n')) : QStringList();
    return [this, sketch, kept] {
        // The annotation may have gone between the two calls, so its handle is looked for among
        // those of the page. Without one a new text just goes on.
        const QList<stAnnotProp> there = annots() && kept ? annots()->loadAnnot(sketch.page)
                                                          : QList<stAnnotProp>();
        const auto isIt = [kept](const stAnnotProp &annot) { return annot.handle == kept; };
        const QPointer<KWDocViewAnnot> alive(this);
        if ((kept && std::none_of(there.begin(), there.end(), isIt)) || !mayAnnotate(view()) || !alive)
            return;
        // The editor still holds its text, so showing it is enough; type() would set the text
        // anew.
        m_sketch = sketch;
        m_edited = kept;
        showEditor();
    };
}

void KWDocViewAnnot::dropMovedText()
{
    // Emptied before the deletion: its signal leads to forgetLost(), which would otherwise miss
    // the mark and end the tool.
    kwpw_annot *const moved = std::exchange(m_movedOut, nullptr);
    if (!moved || !annots())
        return;
    annots()->deleteAnnot(moved);
    view()->reloadPages(-1);
}

void KWDocViewAnnot::viewChanged()
{
    m_dry.viewChanged();
    if (isTyping())
        placeEditor();
}

void KWDocViewAnnot::documentShown()
{
    if (!annots())
        return;
    connect(annots(), &IKWDocAnnotManager::deleteAnnotSuccess, this, &KWDocViewAnnot::forgetLost);
    for (auto edited : { &IKWDocument::insertPageFinished, &IKWDocument::removePageFinished })
        connect(document(), edited, this, &KWDocViewAnnot::followPage);
    connect(document(), &IKWDocument::movePageFinished, this, &KWDocViewAnnot::followPage);
}

// The handles we hold are compared with those that exist and not used, since they may belong to
// annotations already deleted.
void KWDocViewAnnot::forgetLost()
{
    if (!annots() || (!m_edited && !m_movedOut))
        return;
    QSet<kwpw_annot *> there;
    annots()->loadAllAnnot();
    for (int i = 0; i < annots()->annotCount(); ++i)
        there.insert(annots()->annotInfo(i).handle);
    if (m_movedOut && !there.contains(m_movedOut)) {
        m_movedOut = nullptr;
        emit view()->annotFinished();
    }
    if (m_edited && !there.contains(m_edited)) {
        // Set to null first, or dropText() would try to show an annotation that no longer exists.
        m_edited = nullptr;
        dropText();
    }
}

void KWDocViewAnnot::followPage()
{
    forgetLost();
    if (!document() || !m_sketch.page)
        return;
    // Typing on page 3 goes on as page 4 when a page comes before it. A shape that is not typed
    // gets 0 and is dropped, and so is typing on a page that is gone; without an id the old number
    // stays.
    const int page = !isTyping() ? 0 : m_pageId > 0 ? document()->pageIdToNo(m_pageId) : m_sketch.page;
    if (page < 1)
        return dropText();
    m_sketch.page = page;
    placeEditor();
}

// Writes nothing and touches no annotation: the handles are just forgotten. Keeping what was typed
// is the work of leave() and finish().
void KWDocViewAnnot::documentEnds()
{
    m_edited = m_movedOut = nullptr;
    m_sketch = m_asked = AnnotSketch();
    m_dry.clear();
    if (m_editor)
        m_editor->hide();
}
