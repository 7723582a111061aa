/*
 * Lets the user type in the text of a page: its runs are read into a text edit laid over it, and
 * what was typed goes back into the page. open() reads them and show() conceals the object
 * meanwhile; end() writes changes and keeps the edit, so that goOn() can resume it. The state of
 * one text is the private base KWTypedText, copied as a whole between the editor, m_ended and
 * m_past; a null m_edit means that nothing is typed. Formats keep the object IDs as first read,
 * and m_newIds leads from these to the present ones.
 */
#include "ui/edit/KWTextObjectEditor.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include <QMultiMap>
#include <QTextBlock>
#include <QTextDocument>
#include <QTimer>

#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocument.h"
#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/edit/KWTextEdit.h"
#include "ui/edit/MarksAlong.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/Composed.h"
#include "ui/widgets/KWTools.h"

// The ended edit is hidden after this time even if the page never reports that it was seen.
static const int longestDrying = 500; // ms

// ---- looks ----

static bool isSameFont(const QFont &a, const QFont &b)
{
    return a.family() == b.family() && a.bold() == b.bold() && a.italic() == b.italic();
}

// Builds a format that looksOf() can turn back. Where no run has the same ID and font, as after
// regular text was made bold, the families are asked for with ID 0 and the whole text.
QTextCharFormat KWTextObjectEditor::formatOf(const stTextObjectInfo &looks)
{
    // The document's own font shows the text only while the user has chosen no other one.
    stTextObjectInfo shown = looks;
    const auto source = std::find_if(m_runs.cbegin(), m_runs.cend(), [&](const stTextObjectInfo &run) {
        return run.objectId == looks.objectId && isSameFont(run.font, looks.font);
    });
    shown.objectId = source == m_runs.cend() ? 0 : looks.objectId;
    shown.text = source == m_runs.cend() ? m_text : source->text;
    shown.objectId = m_newIds.value(shown.objectId, shown.objectId);
    // Size and colour are not part of the key, so changing them reuses the families. open()
    // empties the cache.
    const QString key = QStringLiteral("%1 %2%3 %4")
                            .arg(shown.objectId)
                            .arg(looks.font.bold())
                            .arg(looks.font.italic())
                            .arg(looks.font.family());
    if (!m_families.contains(key))
        m_families[key] = scene()->objects()->shownFamilies(m_page, shown, m_text);

    QTextCharFormat format;
    QFont font;
    font.setFamilies(m_families[key]);
    // In layout units: 9 pt are 12 px, times parts. QFont takes no pixel size below 1.
    font.setPixelSize(qMax(1, qRound(emOf(looks.font) * parts)));
    font.setBold(looks.font.bold());
    font.setItalic(looks.font.italic());
    font.setHintingPreference(QFont::PreferNoHinting);
    // insertLine() works out spacing from the advance of single letters, so kerning between them
    // would shift what it has placed.
    font.setKerning(false);
    font.setLetterSpacing(QFont::AbsoluteSpacing, 0);
    format.setFont(font);
    format.setForeground(looks.color);
    // The ID as it was read, not the renewed one: write() maps it through m_newIds itself.
    format.setProperty(ObjectId, looks.objectId);
    // The font above holds substitute families and a rounded pixel size, so the document's own
    // values are kept beside it for looksOf().
    format.setProperty(Family, looks.font.family());
    format.setProperty(PointSize, looks.font.pointSizeF());
    return format;
}

stTextObjectInfo KWTextObjectEditor::looksOf(const QTextCharFormat &format)
{
    stTextObjectInfo looks;
    looks.font.setFamily(format.property(Family).toString());
    // A format without the property gives 0, which QFont refuses as a size.
    looks.font.setPointSizeF(qMax(0.1, format.doubleProperty(PointSize)));
    looks.font.setBold(format.fontWeight() > QFont::Medium);
    looks.font.setItalic(format.fontItalic());
    looks.color = format.foreground().color();
    looks.objectId = format.intProperty(ObjectId);
    return looks;
}

stTextObjectInfo KWTextObjectEditor::looks() const
{
    if (!m_edit)
        return {};
    QTextCursor cursor = m_edit->textCursor();
    // A cursor tells the format of the letter before it: for a selection from 3 to 7 it is put at
    // 4 and reads letter 3.
    if (cursor.hasSelection()) // whichever end it was marked from
        cursor.setPosition(cursor.selectionStart() + 1);
    return looksOf(cursor.charFormat());
}

// Applies the change to each stretch of equal format in the selection, or to what is typed next if
// there is none. All of it is one undo step.
void KWTextObjectEditor::changeLooks(const std::function<void(stTextObjectInfo *)> &change)
{
    if (!m_edit)
        return;
    const auto changed = [&](const QTextCharFormat &format) {
        stTextObjectInfo looks = looksOf(format);
        change(&looks);
        QTextCharFormat result = formatOf(looks);
        // Looks know nothing of a letter's raise, so formatOf() would put raised letters onto the
        // baseline.
        result.setProperty(Raise, format.property(Raise));
        return result;
    };
    QTextCursor cursor = m_edit->textCursor();
    const int from = cursor.selectionStart(), to = cursor.selectionEnd();
    cursor.beginEditBlock();
    for (int start = from, end; start < to; start = end) { // each part keeps its other looks
        QTextCursor part(m_edit->document());
        part.setPosition(start + 1);
        const QTextCharFormat format = part.charFormat();
        // With letters 2 and 3 regular and 4 and 5 bold, a selection from 2 to 6 stops here at 4,
        // and the next round takes 4 to 6.
        for (end = start + 1; end < to; ++end) {
            part.setPosition(end + 1);
            if (part.charFormat() != format)
                break;
        }
        part.setPosition(start);
        part.setPosition(end, QTextCursor::KeepAnchor);
        part.setCharFormat(changed(format));
    }
    if (from == to)
        cursor.setCharFormat(changed(cursor.charFormat()));
    // Without letters, the size of the line is read from the block's own format, as in
    // largestIn().
    if (m_edit->document()->isEmpty())
        cursor.setBlockCharFormat(cursor.charFormat());
    cursor.endEditBlock();
    // The format for the next letter lives in this copy of the cursor, so the edit has to get it
    // back.
    m_edit->setTextCursor(cursor);
}

void KWTextObjectEditor::setFamily(const QString &family)
{
    changeLooks([&](stTextObjectInfo *looks) { looks->font.setFamily(family); });
}

void KWTextObjectEditor::setPointSize(double size)
{
    // Sizes out of this range are ignored, and the text stays as it is.
    if (size >= 1 && size <= 1000)
        changeLooks([&](stTextObjectInfo *looks) { looks->font.setPointSizeF(size); });
}

void KWTextObjectEditor::setBold(bool on)
{
    changeLooks([&](stTextObjectInfo *looks) { looks->font.setBold(on); });
}

void KWTextObjectEditor::setItalic(bool on)
{
    changeLooks([&](stTextObjectInfo *looks) { looks->font.setItalic(on); });
}

void KWTextObjectEditor::setColor(const QColor &color)
{
    changeLooks([&](stTextObjectInfo *looks) { looks->color = color; });
}

Qt::Alignment KWTextObjectEditor::alignment() const
{
    return m_edit ? m_edit->textCursor().blockFormat().alignment() & Qt::AlignHorizontal_Mask
                  : Qt::Alignment();
}

void KWTextObjectEditor::setAlignment(Qt::Alignment alignment)
{
    if (!m_edit)
        return;
    QTextCursor cursor = m_edit->textCursor();
    QTextBlockFormat format;
    format.setAlignment(alignment);
    format.setLeftMargin(0); // the place that it had for itself
    cursor.mergeBlockFormat(format);
    m_edit->setTextCursor(cursor);
}

// ---- from the page ----

bool KWTextObjectEditor::begin(int page, int index, QPoint place)
{
    // A fresh start cuts the way back to earlier texts; goOn() calls open() directly where it has
    // to keep them.
    forgetPast();
    return open(page, index, place);
}

// A negative index begins a new text. False comes before an edit is made, but page, index and runs
// are replaced by then.
bool KWTextObjectEditor::open(int page, int index, QPoint place)
{
    IKWDocument *document = scene()->docView()->document();
    m_page = page;
    m_index = index;
    m_families.clear();
    m_newIds.clear();
    m_text.clear();
    m_runs = index < 0 ? QList<stTextObjectInfo>() : scene()->objects()->textObjects(page, index);
    if (index >= 0 && (m_runs.isEmpty() || m_runs.first().characters.isEmpty()))
        return false;
    for (const stTextObjectInfo &run : qAsConst(m_runs))
        m_text += run.text;
    m_wasModified = document->isModified();
    m_noted = false;
    // toPage() uses m_firstBaseline, and fill() needs it at 0 to measure letters from the first
    // origin.
    m_firstBaseline = m_width = m_moved = 0;

    m_edit = new KWTextEdit(scene()->docView()->viewport());
    m_edit->setProperty("copiesFreely", m_runs.isEmpty());
    // As good as no limit while the lines are filled and measured; findRoom() sets the real one.
    m_edit->setWidestLine(1e6);
    if (m_runs.isEmpty()) {
        // Only until a new text has been written: write() then leaves the looks of its last run
        // here.
        if (m_newText.font.family().isEmpty() || !m_newText.color.isValid()) {
            m_newText.font = QFont(themeFont(12).family());
            m_newText.font.setPointSizeF(9);
            m_newText.color = Qt::black;
        }
        m_rotation = -document->rotation();     // upright as the page is seen
        m_start = scene()->toPage(page, place); // the text's top left
        QTextCursor cursor(m_edit->document());
        cursor.setBlockCharFormat(formatOf(m_newText));
    } else {
        m_rotation = double(m_runs.first().rotation);
        // Rotation and start have to be set before fill(), which maps the letters through
        // toPage().
        m_start = m_runs.first().origins.first();
        fill(m_runs);
    }
    // keepToRoom() moves the text between the limits that findRoom() sets.
    findRoom();
    keepToRoom();
    this->place();
    // Filling the edit is no step of the user's: undo must not empty it, and end() writes only
    // what is modified.
    m_edit->document()->clearUndoRedoStacks();
    m_edit->document()->setModified(false);
    // Signals are connected only here, so filling the edit doesn't reach noteEdit().
    show();
    m_edit->setTextCursor(m_edit->cursorAt(place));
    return true;
}

void KWTextObjectEditor::show()
{
    connect(m_edit, &KWTextEdit::textEdited, this, &KWTextObjectEditor::noteEdit);
    connect(m_edit, &KWTextEdit::cursorMoved, this, &KWTextObjectEditor::evenSpacing);
    connect(m_edit, &KWTextEdit::allUndone, this, &KWTextObjectEditor::undoSaved);
    // Otherwise the text would be seen twice, on the page and in the edit. A new text has no
    // object yet.
    if (m_index >= 0) {
        scene()->objects()->concealObject(m_page, m_index);
        scene()->docView()->reloadPages(m_page);
    }
    m_edit->show();
    scene()->docView()->setFocusProxy(m_edit); // what the ribbon hands back goes on typing
    m_edit->setFocus();
}

// ---- after a save ----

void KWTextObjectEditor::openAgain(const KWTypedText &text)
{
    // Replaces the whole state, m_edit included. findAgain() has to come before show(), which
    // conceals the object by its index.
    static_cast<KWTypedText &>(*this) = text;
    findAgain();
    m_edit->goOn();
    show();
}

// After an end on the same page, an unwritten text goes on in its old edit. A written one is read
// anew from the page, and its old edit goes to m_past for undo.
bool KWTextObjectEditor::goOn(int page, int index, QPoint place)
{
    const KWTypedText before = m_ended;
    m_ended = {};
    if (!before.m_edit || before.m_page != page)
        return begin(page, index, place);
    if (!m_written) {
        openAgain(before);
        m_wasModified = scene()->docView()->document()->isModified();
        return true;
    }
    if (index < 0) { // all was deleted, and a new text begins
        // The state still holds the place of the old text: the layout's (0, 0) is its top left,
        // where the new one begins.
        place = pageTransform(scene()->docView(), page).map(toPage().map(QPointF())).toPoint();
        m_newText = looksOf(before.m_edit->textCursor().charFormat());
        // The looks stay, but the object that they came from is gone.
        m_newText.objectId = 0;
    }
    if (!open(page, index, place))
        return false;
    m_past.append(before);
    return true;
}

void KWTextObjectEditor::forgetPast()
{
    m_past.append(std::exchange(m_ended, {}));
    // An edit may have been deleted with its parent; its QPointer is null then.
    for (const KWTypedText &text : qAsConst(m_past))
        if (text.m_edit)
            text.m_edit->deleteLater();
    m_past.clear();
    // m_page is still that of the earlier text, as begin() calls this before open().
    if (scene()->objects())
        scene()->objects()->keepSteps(m_page);
}

// What stood there when the document was saved is on the page: it stands there as before, and goes on being
// typed.
void KWTextObjectEditor::undoSaved()
{
    if (m_past.isEmpty() || !scene()->objects()->takeBackStep(m_page))
        return;
    m_edit->disconnect(this);
    m_edit->hide();
    m_edit->deleteLater(); // it is handling the key
    // openAgain() overwrites both, and they are needed to lead the outline and the marks back.
    const QString saved = m_text;
    const QList<stTextObjectInfo> runs = m_runs;
    openAgain(m_past.takeLast());
    renameEntries(saved, m_text);
    moveMarks(runs, m_runs);
    // With m_wasModified set, end() can't mark the document as unmodified again.
    m_wasModified = m_noted = true; // whatever comes now
    scene()->docView()->document()->changeDocStatus(true);
    scene()->setEditIndex(m_index);
    QTextCursor cursor = m_edit->textCursor();
    // So far the text stands as it was when it was written. The step that the user asked to undo
    // is the one before that.
    m_edit->document()->undo(&cursor);
    m_edit->setTextCursor(cursor);
}

// Applied from left to right: layout units to the page's px, then to the view.
void KWTextObjectEditor::place() { m_edit->setPlace(toPage() * pageTransform(scene()->docView(), m_page)); }

// ---- typing ----

void KWTextObjectEditor::noteEdit()
{
    fitLines();
    keepToRoom();
    // Text that an input method still composes counts too, though the document isn't modified by
    // it yet.
    if (m_noted || !(m_edit->document()->isModified() || isComposing()))
        return;
    m_noted = true;
    scene()->docView()->document()->changeDocStatus(true); // it can be saved from now on
}

// New letters stand as the font sets them, but as loosely as the others where those are evenly spaced.
void KWTextObjectEditor::evenSpacing()
{
    QTextCursor cursor = m_edit->textCursor();
    const double spacing = cursor.charFormat().fontLetterSpacing();
    const auto spacingAt = [&](int position) {
        QTextCursor there(m_edit->document());
        there.setPosition(qMax(0, position));
        return there.charFormat().fontLetterSpacing();
    };
    // With the cursor at 5 this compares letter 4 with letter 3. If their spacing differs by a
    // unit or more, the gap belongs to that one place, and the next letter typed gets none.
    if (!cursor.hasSelection() && spacing != 0 && std::abs(spacingAt(cursor.position() - 1) - spacing) >= 1) {
        QTextCharFormat format = cursor.charFormat();
        format.setFontLetterSpacing(0);
        cursor.setCharFormat(format);
        m_edit->setTextCursor(cursor);
    }
    emit looksChanged();
}

// ---- into the page ----

// Others may have changed the page while the text was typed.
int KWTextObjectEditor::indexNow() const
{
    IKWDocObjectManager *objects = scene()->objects();
    // The first run's ID, renewed if need be, tells the object, so m_runs must not be empty. The
    // known index is tried first; -1 means that the object is gone.
    const auto isIt = [&](int index) {
        const QList<stTextObjectInfo> runs = objects->textObjects(m_page, index);
        const int id = m_runs.first().objectId;
        return !runs.isEmpty() && runs.first().objectId == m_newIds.value(id, id);
    };
    if (isIt(m_index))
        return m_index;
    for (const stPageObject &object : objects->pageObjects(m_page))
        if (object.type == objectType() && isIt(object.index))
            return object.index;
    return -1;
}

// The page is as it was when the text was read, but the objects of its units have other IDs.
void KWTextObjectEditor::findAgain()
{
    m_index = m_runs.isEmpty() ? -1 : indexNow();
    // Searched only when the ID leads nowhere. Then an object with the same texts at the same
    // origins is taken for this one.
    const QVector<stPageObject> objects = m_index < 0 && !m_runs.isEmpty()
        ? scene()->objects()->pageObjects(m_page)
        : QVector<stPageObject>();
    for (const stPageObject &object : objects) {
        const QList<stTextObjectInfo> runs = object.type == objectType()
            ? scene()->objects()->textObjects(m_page, object.index)
            : QList<stTextObjectInfo>();
        const auto isSame = [](const stTextObjectInfo &a, const stTextObjectInfo &b) {
            return a.text == b.text && a.origins == b.origins;
        };
        if (!std::equal(runs.begin(), runs.end(), m_runs.begin(), m_runs.end(), isSame))
            continue;
        m_index = object.index;
        // The typed formats go on holding the old IDs; this map makes them valid again.
        for (int i = 0; i < runs.size(); ++i)
            m_newIds[m_runs[i].objectId] = runs[i].objectId;
        return;
    }
}

// The outline repeats the headings: it would go on telling what they said before. Of several headings of the
// same words on a page, the entry that leads nearest to this one is its own.
void KWTextObjectEditor::renameEntries(const QString &before, const QString &now)
{
    // Blanks don't count in the comparison: "1 Scope" and "1Scope" are the same heading.
    const auto bare = [](const QString &text) { return text.simplified().remove(' '); };
    const QString old = bare(before), title = now.simplified();
    IKWDocOutlineManager *outline = scene()->docView()->document()->outlineManager();
    IKWDocOutline *root = outline ? outline->root() : nullptr;
    // A heading whose text was deleted keeps its entry as it is, as do those where only blanks
    // changed.
    if (!root || old.isEmpty() || title.isEmpty() || old == bare(now))
        return;
    QMultiMap<double, IKWDocOutline *> found; // by their distance
    const std::function<void(IKWDocOutline *)> visit = [&](IKWDocOutline *parent) {
        for (int i = 0; i < parent->childCount(); ++i) {
            IKWDocOutline *entry = parent->child(i);
            if (!entry)
                continue;
            if (bare(entry->title()) == old && entry->page() == m_page)
                found.insert(std::abs(entry->position().y() - m_start.y()), entry);
            visit(entry);
        }
    };
    visit(root);
    bool renamed = false;
    // The map is sorted, so with entries 12 and 300 away only those at 12 are renamed; several at
    // the very same distance all are.
    for (IKWDocOutline *entry : found.values(found.isEmpty() ? 0 : found.firstKey()))
        renamed = entry->rename(title) || renamed;
    if (renamed)
        emit outline->entriesChanged();
}

void KWTextObjectEditor::moveMarks(const QList<stTextObjectInfo> &before, const QList<stTextObjectInfo> &now)
{
    IKWDocument *const document = scene()->docView()->document();
    // The letters of a column follow each other downwards, a quarter turn from its rotation.
    moveMarksAlong(document->annotManager(), m_page, before, now, m_rotation + (isColumn() ? 90 : 0));
}

// What was typed, into the page. False when that did not take it.
bool KWTextObjectEditor::write()
{
    QList<stTextObjectInfo> runs = typedRuns();
    for (stTextObjectInfo &run : runs)
        run.objectId = m_newIds.value(run.objectId, run.objectId);
    // Only a new text that stayed empty leaves nothing to write, and that is no failure.
    m_written = !m_runs.isEmpty() || !runs.isEmpty();
    if (!m_written)
        return true;
    IKWDocObjectManager *objects = scene()->objects();
    // Opened before anything changes, so that undoSaved() can take back the moves and the new text
    // together.
    objects->beginStep(m_page);
    if (!m_runs.isEmpty()) {
        const int index = indexNow();
        // Measures against the old text and looks pieces up by index, so it runs while the old
        // object is still on the page.
        if (index >= 0)
            moveRest(runs);
        if (index < 0 || !objects->replaceText(m_page, index, runs))
            return false;
        QString typed;
        for (const stTextObjectInfo &run : qAsConst(runs))
            typed += run.text;
        renameEntries(m_text, typed);
        moveMarks(m_runs, runs);
        return true;
    }
    bool done = true;
    for (const stTextObjectInfo &run : qAsConst(runs))
        done = objects->addText(m_page, run) && done;
    // There is a last one: without runs of the page, m_written is true only if something was
    // typed.
    m_newText = runs.last();
    return done;
}

void KWTextObjectEditor::end(bool keep)
{
    if (!m_edit)
        return;
    // Text still being composed has to be in the document before isModified() is asked.
    if (keep)
        takeComposed();
    IKWDocObjectManager *objects = scene()->objects();
    m_written = false;
    const bool done = !keep || !m_edit->document()->isModified() || write();
    // noteEdit() marked the document as changed, but nothing came of it: its earlier status
    // returns.
    if (!m_written && objects && m_noted)
        scene()->docView()->document()->changeDocStatus(m_wasModified);
    if (!done)
        showStatusTip(QStringLiteral("文字没有写入文档"), scene()->docView());
    // No object has the index -1, so the page shows all of its own again.
    if (objects)
        objects->concealObject(m_page, -1);
    const bool focused = m_edit->hasFocus();
    scene()->docView()->setFocusProxy(nullptr);
    if (focused)
        scene()->docView()->setFocus();
    m_edit->dry();
    m_edit->disconnect(this); // it spaces its letters later
    if (m_ended.m_edit)
        m_ended.m_edit->deleteLater();
    // Copies only the KWTypedText part. m_edit is cleared after it, so the edit now belongs to
    // m_ended.
    m_ended = *this;
    m_edit = nullptr;
    // The edit stays in sight until the page has drawn the new text; hidden at once, the text
    // would vanish for a moment.
    if (keep && objects && scene()->docView()->isVisible())
        hideOnceSeen();
    else
        m_ended.m_edit->hide();
}

// Until the page shows the text itself.
void KWTextObjectEditor::hideOnceSeen()
{
    // A child of the edit and the context of both connections: if the edit is deleted first,
    // neither can reach it any more.
    auto *const drying = new QTimer(m_ended.m_edit);
    const auto hide = [this, drying, edit = m_ended.m_edit.data()] {
        // goOn() may have made this edit the current one again before the page was seen.
        if (edit != m_edit) // it goes on
            edit->hide();
        drying->deleteLater();
    };
    connect(scene(), &KWFixedDocEditScene::pageSeen, drying, [hide, mine = m_page](int page) {
        // Page 0 is taken as a report for every page.
        if (page == mine || page == 0)
            hide();
    });
    connect(drying, &QTimer::timeout, drying, hide);
    drying->start(longestDrying);
}
