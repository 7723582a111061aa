/*
 * Selects text with the mouse and rebuilds readable text from single placed characters. A drag
 * runs from mousePress() through mouseMove() to follow(), which scrolls and moves the end point;
 * updateSelection() then has the pages read and asks the text manager for the characters between
 * both points, and endDrag() closes it. textRuns() joins characters into the bars that paint()
 * fills, while textOf() decides by their places where blanks and line breaks belong. Selecting all
 * pages keeps no characters: it sets m_allPages, takes the bars through setPageText() and reads
 * the pages again for copying.
 */
#include "ui/view/KWDocViewText.h"

#include <algorithm>
#include <numeric>

#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QScrollBar>

#include "document/IKWDocTextManager.h"
#include "ui/view/PageByPage.h"
#include "ui/widgets/KWTools.h"

static const QColor selectionColour(65, 200, 250, 100);

// How far two letters share a row or a column; below zero, how far they stand apart.
static double commonHeight(const QRectF &a, const QRectF &b)
{
    // Rows from 10 to 20 and from 14 to 24 share 6; from 10 to 20 and from 23 to 33 they give -3.
    return qMin(a.bottom(), b.bottom()) - qMax(a.top(), b.top());
}

static double commonWidth(const QRectF &a, const QRectF &b)
{
    return qMin(a.right(), b.right()) - qMax(a.left(), b.left());
}

// As if its line were level.
static QRectF levelled(const QRectF &rect, int turn)
{
    // The turn counts quarter turns. A letter of turn 1 at x 100 to 110, y 50 to 70 comes out at x
    // 50 to 70, y -110 to -100, so the result can only be compared with others of the same turn.
    return turn ? QTransform().rotate(-90.0 * turn).mapRect(rect) : rect;
}

static QRectF levelRect(const stTextChar &character) { return levelled(character.rect, character.turn); }

// Letters further apart than this, by their height, belong to two columns.
static const double columnGap = 1.2;

QVector<TextRun> textRuns(const stTextChars &characters)
{
    QVector<TextRun> runs;
    int turn = 0; // of the last one
    for (const stTextChar &character : characters) {
        // Blanks get no bar of their own; the bar runs across them when the next letter is near
        // enough.
        if (character.code == 13 || character.code == 10 || character.code == 32 || character.rect.isEmpty())
            continue;
        const bool isObject = character.index < 0; // what a tag names, not text
        bool goesOn = false;
        if (!runs.isEmpty() && runs.last().page == character.page && turn == character.turn && !isObject) {
            const QRectF run = levelled(runs.last().rect, turn), next = levelRect(character);
            const double size = qMin(run.height(), next.height());
            // For two letters 10 high, they must share more than 5 of their height and stand less
            // than 12 apart. The order does not matter, so a line read from right to left grows
            // into one bar as well.
            goesOn = commonHeight(run, next) > size / 2 && -commonWidth(run, next) < size * columnGap;
        }
        if (goesOn)
            runs.last().rect |= character.rect;
        else
            runs.append({ character.page, character.rect });
        turn = character.turn;
    }
    return runs;
}

// Within an object, the document says where blanks are. Two that stand apart are two words; where each letter
// is an object, narrow ones stand apart, too. Chinese has no blanks, and some room beside other letters.
static double widestGap(const stTextChars &characters, int before, int next)
{
    // Everything from here up counts as Chinese, with its punctuation, and also kana and Hangul.
    const int firstChinese = 0x2e80;
    const auto isChinese = [&](int i) { return characters[i].code >= firstChinese; };
    const auto areOne = [&](int i, int other) {
        return other >= 0 && other < characters.size()
            && characters[i].objectId == characters[other].objectId;
    };
    if (areOne(before, next) || (isChinese(before) && isChinese(next)))
        return columnGap;
    if (isChinese(before) || isChinese(next))
        return 0.5;
    // At a height of 10, a gap of 2 is a blank between objects of several letters, where the limit
    // is 1.5, but not where each letter is its own object, where it is 3.5.
    return areOne(before, before - 1) || areOne(next, next + 1) ? 0.15 : 0.35;
}

// What stands between two neighbours.
static QString between(const stTextChars &characters, int before, int next)
{
    const QRectF left = levelRect(characters[before]), right = levelRect(characters[next]);
    const double height = qMin(left.height(), right.height());
    // A quarter of the smaller height is enough to stay on the line, so that raised or lowered
    // small letters do not break it: one 4 high that shares 2 with its neighbour goes on.
    if (characters[before].turn != characters[next].turn || commonHeight(left, right) <= height / 4)
        return QStringLiteral("\n");
    return QString(-commonWidth(left, right) > height * widestGap(characters, before, next) ? " " : "");
}

// Where the direction of reading changes, what is read next stands behind other words of its line: these fill
// the room between, but for the gap between two cells of a table.
static bool isFilled(const stTextChars &characters, int before, int next)
{
    const int longest = 500;
    const QRectF a = levelRect(characters[before]), b = levelRect(characters[next]);
    // The room in question ends at the left edge of whichever letter stands further right, no
    // matter which is read first.
    const double end = qMax(a.left(), b.left()),
                 widest = qMin(a.height(), b.height()) * widestGap(characters, before, next);
    // The end of the room goes in as a letter without width, so that the last hole before it is
    // measured like the others.
    QVector<QPair<double, double>> letters{ { end, end } };
    for (const int step : { -1, 1 })
        for (int i = step < 0 ? before : next, last = i + step * longest; i != last; i += step) {
            // Beyond either end of the text an empty rectangle stands in; it shares no height with
            // any row, so the walk ends there as it does at another line.
            const QRectF rect = i < 0 || i >= characters.size() ? QRectF() : levelRect(characters[i]);
            if (commonHeight(rect, a) <= 0)
                break;
            letters.append({ rect.left(), rect.right() });
        }
    std::sort(letters.begin(), letters.end());
    double reached = qMin(a.right(), b.right());
    for (const auto &letter : qAsConst(letters)) {
        // With a room from 50 to 100 and a limit of 3.5, words at 52 to 75 and 77 to 98 leave
        // holes of 2 and fill it. With nothing between, the hole is 50, and the blank is real.
        if (letter.first <= end && letter.first - reached > widest)
            return false;
        reached = qMax(reached, letter.second);
    }
    return true;
}

// Office programs stretch Arabic and Uyghur words up to the margin. Who pastes them has other margins.
static bool isStretch(const stTextChars &characters, int i)
{
    // The stroke is dropped only right before an Arabic letter; at the end of the text or before a
    // blank it is kept.
    return characters[i].code == 0x640 && i + 1 < characters.size()
        && QChar::direction(uint(characters[i + 1].code)) == QChar::DirAL;
}

QString textOf(const stTextChars &characters)
{
    QString text;
    int before = -1;
    for (int i = 0; i < characters.size(); ++i) {
        const stTextChar &character = characters[i];
        if (character.index < 0)
            continue;
        const uint code = character.code == 13 ? '\n' : uint(character.code);
        const bool blank = code <= 32 || character.rect.isEmpty();
        if (!blank && before >= 0 && characters[before].page == character.page
            && !text.endsWith(QLatin1Char('\n'))) {
            const QString gap = between(characters, before, i);
            // A line break is added even behind a blank, a blank only where none stands yet.
            // isFilled() comes last because it may walk over hundreds of letters.
            if (gap != QLatin1String(" ") || (!text.back().isSpace() && !isFilled(characters, before, i)))
                text += gap;
        }
        if (!isStretch(characters, i))
            text += QString::fromUcs4(&code, 1);
        // Blanks are copied but not measured from: the next letter is compared with the last
        // visible one, which finds a new line even when a blank stood at the end of the old one.
        if (!blank)
            before = i;
    }
    return text;
}

KWDocViewText::KWDocViewText(IKWDocViewScene *view)
    : ViewLayer(view)
{
    // A pointer that rests beyond the edge sends no more moves, so the timer keeps calling
    // follow() to scroll on.
    m_scrolling.setInterval(30);
    connect(&m_scrolling, &QTimer::timeout, this, &KWDocViewText::follow);
}

QVector<int> KWDocViewText::mouseModes() const { return { TextTool, MarkTextTool, ReviseTextTool }; }

bool KWDocViewText::cursor(QCursor *cursor) const
{
    *cursor = Qt::IBeamCursor;
    return true;
}

bool KWDocViewText::copyAllowed() const { return document() && document()->grants(KWRight::Exports); }

void KWDocViewText::setSelection(const stTextChars &characters)
{
    // Clearing comes first because it also ends the selection of all pages. The characters handed
    // in must therefore not be m_selection itself.
    clearSelection();
    m_selection = characters;
    m_runs = textRuns(characters);
    view()->updateLayers();
}

void KWDocViewText::clearSelection()
{
    if (!hasSelection())
        return;
    m_allPages = false;
    m_selection.clear();
    m_runs.clear();
    m_pageRuns.clear();
    view()->updateLayers();
}

void KWDocViewText::leave()
{
    m_dragging = false;
    m_scrolling.stop();
}

void KWDocViewText::documentEnds() { clearSelection(); }

bool KWDocViewText::mousePress(QMouseEvent *event)
{
    // Kept for every button: the menu returns at once, and its entry for the current page later
    // looks up the page at this place.
    m_pressed = event->pos();
    if (event->button() == Qt::RightButton)
        showContextMenu(event->globalPos());
    if (event->button() != Qt::LeftButton)
        return true;
    clearSelection();
    // Goes together with the release of the cache: a page left in this set would not be read
    // again, though its text is no longer at hand.
    m_readPages.clear();
    if (IKWDocTextManager *manager = document()->textManager())
        manager->releaseTextCache();
    m_missedRelease = false;
    m_startPage = m_endPage = view()->pageAt(event->pos());
    m_start = m_end = view()->viewportToPagePoint(m_startPage, event->pos());
    m_dragging = m_startPage > 0;
    m_box = false;
    return true;
}

bool KWDocViewText::mouseMove(QMouseEvent *event)
{
    // A hand that trembles by one pixel during a click selects nothing.
    if (m_dragging && (event->pos() - m_pressed).manhattanLength() >= 2) {
        m_pointer = event->pos();
        follow();
    }
    return true;
}

void KWDocViewText::follow()
{
    const int height = view()->viewport()->height(), edge = 12; // the screen may end where the view does
    // How far the pointer is past the edge zone. In a view 600 high, pressed at 300, the free
    // range is 12 to 588: a pointer at 595 gives 7, one at 5 gives -7. A press inside the zone
    // widens the range to that place, so that a drag begun there does not scroll at once.
    const int beyond = m_pointer.y()
        - qBound(qMin(edge, m_pressed.y()), m_pointer.y(), qMax(height - edge, m_pressed.y()));
    if (beyond == 0 || !m_dragging) {
        m_scrolling.stop();
    } else {
        QScrollBar *bar = view()->verticalScrollBar();
        // The further out, the faster, up to an eighth of the height a step: 75 when it is 600.
        bar->setValue(bar->value() + qBound(-height / 8, beyond, height / 8));
        if (!m_scrolling.isActive())
            m_scrolling.start();
    }
    const int page = view()->pageAt(m_pointer);
    // Between pages the last one stays the end. While the text manager has a box selected, the end
    // page is held; the point may then lie off the page, and updateSelection() brings it back.
    if (page > 0 && !m_box)
        m_endPage = page;
    m_end = view()->viewportToPagePoint(m_endPage, m_pointer);
    updateSelection();
}

// Whoever asks first for a page's text has the whole page interpreted, which can take seconds: it happens
// while the window goes on. Afterwards the selection has it at hand.
bool KWDocViewText::readText(int firstPage, int lastPage)
{
    IKWDocTextManager *manager = document()->textManager();
    QVector<int> pages;
    for (int page = qMin(firstPage, lastPage); page <= qMax(firstPage, lastPage); ++page)
        if (!m_readPages.contains(page))
            pages.append(page);
    // With nothing left to read, the answer is whether there is a text manager at all.
    if (!manager || pages.isEmpty())
        return manager;
    const auto read = [manager](int page) {
        manager->readForSelection(page);
        return true;
    };
    if (!readPages(pages, read))
        return false;
    // Only after a complete read; when it was stopped, the next move asks for all these pages
    // again.
    for (int page : qAsConst(pages))
        m_readPages.insert(page);
    // The button may have been let go while the pages were read. updateSelection() then ends the
    // drag itself, as no release will follow.
    m_missedRelease = PageByPage::of(view())->missedRelease();
    return true;
}

bool KWDocViewText::readPages(const QVector<int> &pages, const std::function<bool(int page)> &visit)
{
    emit reading(true);
    const auto result = PageByPage::of(view())->read(pages, QStringLiteral("正在读取文字"), visit);
    // When the result is Gone, no closing signal is sent, so receivers cannot count on a pair.
    if (result != PageByPage::Gone)
        emit reading(false);
    return result == PageByPage::Done;
}

bool KWDocViewText::readPage(int page, stTextChars *text)
{
    IKWDocTextManager *manager = document()->textManager();
    return manager && page > 0 && readPages({ page }, [=](int number) {
        *text = manager->getText(number);
        return true;
    });
}

void KWDocViewText::updateSelection()
{
    if (!readText(m_startPage, m_endPage))
        return;
    IKWDocTextManager *manager = document()->textManager();
    const QSizeF shown = view()->pageRect(m_endPage).size();
    const QRectF page = QRectF(view()->pagePixelsToPoint(m_endPage, QPointF()),
        view()->pagePixelsToPoint(m_endPage, QPointF(shown.width(), shown.height())))
                            .normalized();
    // Holds the end point on the page: on one of 595 x 842, a point at (700, -5) becomes (594, 0).
    m_end = QPointF(qBound(0.0, m_end.x(), page.width() - 1), qBound(0.0, m_end.y(), page.height() - 1));
    // The text manager gets m_box by address and may switch it; follow() and paint() go by its
    // value afterwards. The old selection goes in and is replaced by the result.
    m_selection = manager->getText(
        m_startPage, m_start.toPoint(), m_endPage, m_end.toPoint(), &m_box, m_selection);
    m_runs = textRuns(m_selection);
    view()->updateLayers();
    if (m_missedRelease)
        endDrag();
}

bool KWDocViewText::mouseRelease(QMouseEvent *event)
{
    if (event->button() == Qt::LeftButton && m_dragging)
        endDrag();
    return true;
}

void KWDocViewText::endDrag()
{
    // The drag is over before the signal below goes out, so its receivers find the timer stopped
    // and the cache released.
    leave();
    m_missedRelease = false;
    view()->updateLayers();
    if (IKWDocTextManager *manager = document()->textManager())
        manager->releaseTextCache();
    const int mode = view()->mouseMode();
    if ((mode == MarkTextTool || mode == ReviseTextTool) && !m_selection.isEmpty())
        emit marked(m_selection);
}

// The word under the pointer: without blanks and signs, and of one script.
bool KWDocViewText::mouseDoubleClick(QMouseEvent *event)
{
    const int page = view()->pageAt(event->pos());
    const QPointF point = view()->viewportToPagePoint(page, event->pos());
    stTextChars text;
    if (event->button() != Qt::LeftButton || !readPage(page, &text))
        return true;
    // 0 for signs, blanks and places outside the text, 1 for Chinese, 2 for other letters and
    // digits. Since outside counts as 0, the loops below stop at both ends of the text without a
    // check of their own.
    const auto kind = [&](int i) {
        const uint code = i >= 0 && i < text.size() ? uint(text[i].code) : 0;
        const bool part = QChar::isLetterOrNumber(code) || QChar::isMark(code) // a vowel, perhaps
            || QChar::category(code) == QChar::Other_Format;
        return !part ? 0 : QChar::script(code) == QChar::Script_Han ? 1 : 2;
    };
    int first = -1;
    double nearest = 0;
    for (int i = 0; i < text.size(); ++i) { // people click between letters, too
        const QRectF &rect = text[i].rect;
        // Below zero inside the letter: at 14 in one from 10 to 20 it is -4. Outside, up to half
        // the letter's height still counts, and the smallest value wins.
        const double aside = qMax(rect.left() - point.x(), point.x() - rect.right());
        if (point.y() < rect.top() || point.y() > rect.bottom() || aside > rect.height() / 2)
            continue;
        if (first < 0 || aside < nearest) {
            first = i;
            nearest = aside;
        }
    }
    if (kind(first) == 0)
        return true;
    int last = first;
    const auto joined = [&](int i) { // with the one before, on one line
        // Two letters form one run only when they stand in one row and close together, so a word
        // does not run on into the next line or column.
        return kind(i) == kind(i - 1) && textRuns({ text[i - 1], text[i] }).size() == 1;
    };
    while (joined(first))
        --first;
    while (joined(last + 1))
        ++last;
    setSelection(text.mid(first, last - first + 1));
    return true;
}

bool KWDocViewText::keyPress(QKeyEvent *event)
{
    if (event->matches(QKeySequence::SelectAll))
        onSelectAllPageMenuEvent();
    else if (event->key() == Qt::Key_Escape && hasSelection())
        clearSelection();
    else
        return false;
    return true;
}

void KWDocViewText::paintRuns(QPainter *painter, const QVector<TextRun> &runs)
{
    const QRectF screen(view()->viewport()->rect());
    for (const TextRun &run : runs) {
        // The corners are converted one by one and may come out swapped, hence normalized() before
        // use.
        const QRectF place(view()->pagePointToViewport(run.page, run.rect.topLeft()),
            view()->pagePointToViewport(run.page, run.rect.bottomRight()));
        if (place.normalized().intersects(screen))
            painter->fillRect(place.normalized(), selectionColour);
    }
}

void KWDocViewText::paint(QPainter *painter)
{
    // With all pages selected there can be very many bars; a look at the page first spares
    // converting those out of sight.
    for (const QVector<TextRun> &runs : m_pageRuns)
        if (!runs.isEmpty() && !view()->visiblePageRect(runs.first().page).isEmpty())
            paintRuns(painter, runs);
    paintRuns(painter, m_runs);
    if (m_box && m_dragging && m_start != m_end) {
        painter->setPen(QColor(0x3B, 0x86, 0xF5));
        painter->setBrush(Qt::NoBrush);
        painter->drawRect(QRectF(
            view()->pagePointToViewport(m_startPage, m_start), view()->pagePointToViewport(m_endPage, m_end))
                              .normalized());
    }
}

void KWDocViewText::setPageText(int page, const stTextChars &characters)
{
    // Text that arrives after the selection was cleared is dropped here, or its bars would come
    // back.
    if (m_allPages)
        m_pageRuns[page] = textRuns(characters);
}

void KWDocViewText::showContextMenu(QPoint place)
{
    QMenu *menu = newMenu(view());
    if (hasSelection())
        menu->addAction(QStringLiteral("复制"), this, &KWDocViewText::onCopyTextMenuEvent)
            ->setEnabled(copyAllowed());
    menu->addAction(QStringLiteral("选择当前页"), this, &KWDocViewText::onSelectCurPageMenuEvent);
    menu->addAction(QStringLiteral("选择所有页"), this, &KWDocViewText::onSelectAllPageMenuEvent);
    menu->addAction(QStringLiteral("取消选择"), this, &KWDocViewText::clearSelection);
    if (view()->isFullScreenRead())
        menu->addAction(QStringLiteral("退出全屏"), view(), &IKWDocViewScene::exitFullScreenRead);
    else
        menu->addAction(QStringLiteral("全屏显示"), view(), &IKWDocViewScene::fullScreenRead);
    menu->popup(place);
}

void KWDocViewText::onCopyTextMenuEvent()
{
    if (!copyAllowed())
        return;
    // While all pages are selected m_selection is empty. An empty result, as after a stopped read,
    // leaves the clipboard as it was.
    const QString text = m_allPages ? textOfAllPages() : textOf(m_selection);
    if (!text.isEmpty())
        QGuiApplication::clipboard()->setText(text);
}

// Page by page: the places of all characters would take twenty times the memory of the text.
QString KWDocViewText::textOfAllPages()
{
    IKWDocTextManager *manager = document()->textManager();
    QVector<int> pages(manager ? document()->pageCount() : 0);
    std::iota(pages.begin(), pages.end(), 1);
    QString text;
    const auto add = [&](int page) {
        if (!text.isEmpty())
            text += QLatin1Char('\n');
        text += textOf(manager->getText(page));
        return true;
    };
    const bool whole = PageByPage::of(view())->read(pages, QStringLiteral("正在复制"), add)
        == PageByPage::Done;
    // All or nothing: a copy stopped halfway gives no text, so that nobody pastes a part and takes
    // it for the whole.
    return whole ? text : QString();
}

void KWDocViewText::onSelectCurPageMenuEvent()
{
    const int page = document() ? view()->pageAt(m_pressed) : 0;
    stTextChars text;
    if (readPage(page, &text))
        setSelection(text);
}

void KWDocViewText::onSelectAllPageMenuEvent()
{
    clearSelection();
    // Set after clearing, which resets it, and before the signal, because setPageText() ignores
    // what arrives while it is false.
    m_allPages = true;
    emit textWanted();
}
