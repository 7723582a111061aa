#include "ui/edit/KWTextEdit.h"
#include "ui/view/ViewLayer.h"

#include <cmath>
#include <functional>

#include <QAbstractTextDocumentLayout>
#include <QGraphicsSceneMouseEvent>
#include <QGraphicsTextItem>
#include <QKeyEvent>
#include <QStyleOptionGraphicsItem>
#include <QTextBlock>
#include <unicode/ubrk.h>

static const int margin = 3; // around the text, pixels

class KWTextEdit::Text : public QGraphicsTextItem {
public:
    explicit Text(KWTextEdit *edit)
        : m_edit(edit)
    {
    }

protected:
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override
    {
        QStyleOptionGraphicsItem plain = *option;
        plain.state &= ~(QStyle::State_HasFocus | QStyle::State_Selected); // they bring a frame of their own
        QGraphicsTextItem::paint(painter, &plain, widget);
    }
    void keyPressEvent(QKeyEvent *event) override
    {
        const bool types = !event->text().isEmpty() && event->text()[0].isPrint();
        write(types || event->matches(QKeySequence::Paste), [&] { QGraphicsTextItem::keyPressEvent(event); });
    }
    void inputMethodEvent(QInputMethodEvent *event) override
    {
        write(!event->commitString().isEmpty() || !event->preeditString().isEmpty(),
            [&] { QGraphicsTextItem::inputMethodEvent(event); });
    }
    void mousePressEvent(QGraphicsSceneMouseEvent *event) override
    {
        // Who presses on a line that is marked marks a part of it, and drags nothing away.
        m_clicked = {};
        if (event->button() == Qt::LeftButton && !(event->modifiers() & Qt::ShiftModifier)) {
            QTextCursor cursor = textCursor();
            cursor.clearSelection();
            setTextCursor(cursor);
        }
        QGraphicsTextItem::mousePressEvent(event);
        emit m_edit->cursorMoved();
    }
    void mouseDoubleClickEvent(QGraphicsSceneMouseEvent *event) override
    {
        QGraphicsTextItem::mouseDoubleClickEvent(event); // a third one takes the line
        m_clicked = wordUnder(event->pos());
        m_edit->setTextCursor(m_clicked);
    }
    void mouseMoveEvent(QGraphicsSceneMouseEvent *event) override
    {
        if (!m_clicked.hasSelection())
            return QGraphicsTextItem::mouseMoveEvent(event);
        const QTextCursor word = wordUnder(event->pos()); // it goes on by words
        const bool isBefore = word.selectionStart() < m_clicked.selectionStart();
        QTextCursor marked = m_clicked;
        marked.setPosition(isBefore ? m_clicked.selectionEnd() : m_clicked.selectionStart());
        marked.setPosition(isBefore ? word.selectionStart() : word.selectionEnd(), QTextCursor::KeepAnchor);
        m_edit->setTextCursor(marked);
    }
    void mouseReleaseEvent(QGraphicsSceneMouseEvent *event) override
    {
        QGraphicsTextItem::mouseReleaseEvent(event);
        emit m_edit->cursorMoved();
    }

private:
    // Qt takes all up to the next blank for a word, which may be a whole line of Chinese.
    QTextCursor wordUnder(QPointF place) const
    {
        QTextCursor word(document());
        word.setPosition(document()->documentLayout()->hitTest(place, Qt::FuzzyHit));
        const QTextBlock block = word.block();
        const QTextLine line = block.layout()->lineForTextPosition(word.positionInBlock());
        const double x = place.x() - block.layout()->position().x();
        const QString text = block.text();
        UErrorCode error = U_ZERO_ERROR;
        UBreakIterator *const words = ubrk_open(
            UBRK_WORD, "", reinterpret_cast<const UChar *>(text.utf16()), text.size(), &error);
        if (U_FAILURE(error))
            return word;
        const int end = ubrk_following(words, line.xToCursor(x, QTextLine::CursorOnCharacter));
        word.setPosition(block.position() + qMax(0, ubrk_previous(words)));
        word.setPosition(block.position() + (end < 0 ? text.size() : end), QTextCursor::KeepAnchor);
        ubrk_close(words);
        return word;
    }

    // Marked text goes first, so that whoever follows the cursor can say what the new letters look like. Both
    // are taken back together.
    void write(bool begins, const std::function<void()> &letters)
    {
        QTextCursor cursor = textCursor();
        const bool replaces = begins && cursor.hasSelection();
        if (replaces) {
            QTextCursor first(document());
            first.setPosition(cursor.selectionStart() + 1);
            const QTextCharFormat looks = first.charFormat();
            cursor.removeSelectedText();
            cursor.setCharFormat(looks); // else it has those of the letter before
            m_edit->setTextCursor(cursor);
            cursor.joinPreviousEditBlock();
        }
        letters();
        if (replaces)
            cursor.endEditBlock();
        emit m_edit->cursorMoved();
    }

    KWTextEdit *m_edit;
    QTextCursor m_clicked; // the word, while the button is down
};

KWTextEdit::KWTextEdit(QWidget *viewport)
    : QGraphicsView(viewport)
    , m_text(new Text(this))
{
    setScene(new QGraphicsScene(this));
    scene()->addItem(m_text);
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setAlignment(Qt::AlignLeft | Qt::AlignTop);
    setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
    setViewportUpdateMode(MinimalViewportUpdate); // the cursor blinks, perhaps at the end of a slow line
    setStyleSheet(QStringLiteral("QGraphicsView{background:transparent;border:none;}"));
    this->viewport()->setAutoFillBackground(false);
    this->viewport()->setCursor(Qt::IBeamCursor);

    m_text->setTextInteractionFlags(Qt::TextEditorInteraction);
    m_text->setFocus();
    document()->setDocumentMargin(0);
    document()->setUseDesignMetrics(true);
    // Pasted and dropped letters look like those beside them: formats of others say nothing that pages know.
    for (QObject *control : m_text->children())
        if (control->metaObject()->indexOfProperty("acceptRichText") >= 0)
            control->setProperty("acceptRichText", false);
    QTextOption option = document()->defaultTextOption();
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    document()->setDefaultTextOption(option);
    connect(document(), &QTextDocument::contentsChanged, this, [this] {
        if (m_fitting)
            return;
        if (!isTakenBack()) {
            spellOutTabs();
            keepLooks();
            keepLines();
        }
        fit();
        emit textEdited();
    });
}

QTextDocument *KWTextEdit::document() const { return m_text->document(); }
bool KWTextEdit::isTakenBack() const { return document()->isRedoAvailable(); }
QTextCursor KWTextEdit::textCursor() const { return m_text->textCursor(); }

void KWTextEdit::setTextCursor(const QTextCursor &cursor)
{
    m_text->setTextCursor(cursor);
    emit cursorMoved();
}

QTextCursor KWTextEdit::cursorAt(QPoint viewport) const
{
    const QRectF all = m_text->boundingRect(); // beside it, the nearest line is meant
    QPointF place = m_text->mapFromScene(QPointF(viewport));
    place.setY(qBound(all.top() + partsOfPx, place.y(), all.bottom() - partsOfPx));
    QTextCursor cursor(document());
    cursor.setPosition(document()->documentLayout()->hitTest(place, Qt::FuzzyHit));
    return cursor;
}

QPoint KWTextEdit::caret() const
{
    const QTextCursor cursor = textCursor();
    const QTextBlock block = cursor.block();
    const QTextLine line = block.layout()->lineForTextPosition(cursor.positionInBlock());
    if (!line.isValid())
        return m_text->mapToScene(m_text->boundingRect().center()).toPoint();
    const QPointF corner = document()->documentLayout()->blockBoundingRect(block).topLeft();
    const QPointF inLine(line.cursorToX(cursor.positionInBlock()), line.y() + line.height() / 2);
    return m_text->mapToScene(corner + inLine).toPoint();
}

// The scene has the coordinates of the parent.
void KWTextEdit::setPlace(const QTransform &toViewport)
{
    m_text->setTransform(toViewport);
    const double pixel = 1 / std::sqrt(std::abs(toViewport.determinant()));
    document()->documentLayout()->setProperty("cursorWidth", qMax(1, qRound(1.5 * pixel)));
    fit();
}

void KWTextEdit::setWidestLine(double width)
{
    m_widest = width;
    fit();
}

// Pages know no tabs, wherever they come from: typed, pasted or dropped.
void KWTextEdit::spellOutTabs()
{
    const QString tab(QLatin1Char('\t'));
    m_fitting = true;
    for (QTextCursor found = document()->find(tab); !found.isNull(); found = document()->find(tab, found)) {
        found.joinPreviousEditBlock(); // one step to take back
        found.insertText(QStringLiteral("    "));
        found.endEditBlock();
    }
    m_fitting = false;
}

// What is pasted into an empty text takes away the looks that stood ready for it. Who cuts it out again would
// go on in letters without any size.
void KWTextEdit::keepLooks()
{
    QTextCursor first(document());
    if (document()->isEmpty() || first.blockCharFormat().hasProperty(QTextFormat::FontFamily))
        return;
    m_fitting = true;
    first.joinPreviousEditBlock();
    first.setBlockCharFormat(first.charFormat());
    first.endEditBlock();
    m_fitting = false;
}

// Pasted text brings lines without a height or a direction, even where it only stands before one.
void KWTextEdit::keepLines()
{
    m_fitting = true;
    QTextBlockFormat line = m_firstLine;
    for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
        if (block.blockFormat().hasProperty(QTextFormat::LineHeight)) {
            line = block.blockFormat();
        } else if (line.hasProperty(QTextFormat::LineHeight)) {
            QTextCursor pasted(block);
            pasted.joinPreviousEditBlock();
            pasted.setBlockFormat(line);
            pasted.endEditBlock();
        }
    }
    m_firstLine = document()->firstBlock().blockFormat();
    m_fitting = false;
}

// As wide as the longest line, with room for the next letter.
void KWTextEdit::fit()
{
    m_fitting = true;
    document()->setTextWidth(-1);
    document()->setTextWidth(qMin(document()->idealWidth() + partsOfPx, m_widest));
    m_fitting = false;
    const QRect place = m_text->mapToScene(m_text->boundingRect())
                            .boundingRect()
                            .toAlignedRect()
                            .adjusted(-margin, -margin, margin, margin);
    setGeometry(place);
    setSceneRect(place);
    viewport()->update(); // its frame, too
}

void KWTextEdit::dry()
{
    m_dry = true;
    m_text->setTextInteractionFlags(Qt::NoTextInteraction);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setFocusPolicy(Qt::NoFocus);
    viewport()->update();
}

void KWTextEdit::goOn()
{
    m_dry = false;
    m_text->setTextInteractionFlags(Qt::TextEditorInteraction);
    setAttribute(Qt::WA_TransparentForMouseEvents, false);
    setFocusPolicy(Qt::StrongFocus);
    m_text->setFocus();
    viewport()->update();
}

void KWTextEdit::drawBackground(QPainter *painter, const QRectF &)
{
    if (m_dry)
        return;
    painter->setPen(QPen(QColor(0x3b, 0x86, 0xf5), 1, Qt::DashLine));
    painter->drawPolygon(m_text->mapToScene(m_text->boundingRect()));
}

void KWTextEdit::keyPressEvent(QKeyEvent *event)
{
    if (event->key() == Qt::Key_Escape || endsTyping(event))
        return event->ignore(); // the view gives the edit up, or keeps it
    if (event->matches(QKeySequence::Undo) && !document()->isUndoAvailable())
        emit allUndone();
    const bool isColumn = document()->defaultTextOption().wrapMode() == QTextOption::WrapAnywhere;
    if (isColumn && (event->key() == Qt::Key_Home || event->key() == Qt::Key_End)) // its lines are letters
        event->setModifiers(event->modifiers() | Qt::ControlModifier);
    QGraphicsView::keyPressEvent(event);
    event->accept(); // what the text leaves would turn the pages
}

void KWTextEdit::wheelEvent(QWheelEvent *event) { event->ignore(); }
