#include "ui/view/KWDocViewText.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWTools.h"

static const QColor selectionColour(65, 200, 250, 100);

QVector<TextRun> textRuns(const stTextChars &characters)
{
    // Joined: side by side on one line, or below each other in vertical text, no further apart than a
    // character is large.
    const auto continues = [](const QRectF &run, const QRectF &next, bool vertical) {
        const auto overlap = [](double a, double b, double c, double d) { return qMin(b, d) - qMax(a, c); };
        const double across = overlap(run.left(), run.right(), next.left(), next.right());
        const double down = overlap(run.top(), run.bottom(), next.top(), next.bottom());
        const double size = qMin(run.height(), next.height()), width = qMin(run.width(), next.width());
        return vertical ? across > width / 2 && -down < width * 1.2 : down > size / 2 && -across < size * 1.2;
    };
    QVector<TextRun> runs;
    int length = 0; // characters in the last run
    bool vertical = false;
    for (const stTextChar &character : characters) {
        if (character.code == 13 || character.code == 10 || character.code == 32 || character.rect.isEmpty())
            continue;
        TextRun *run = runs.isEmpty() || runs.last().page != character.page ? nullptr : &runs.last();
        if (run && length == 1)
            vertical = !continues(run->rect, character.rect, false);
        if (run && continues(run->rect, character.rect, vertical)) {
            run->rect |= character.rect;
            ++length;
        } else {
            runs.append({ character.page, character.rect });
            length = 1;
            vertical = false;
        }
    }
    return runs;
}

// What stands between two neighbours that are no blanks.
static QString between(const QRectF &left, const QRectF &right)
{
    const double height = qMin(left.height(), right.height()), width = qMin(left.width(), right.width());
    const double down = qMin(left.bottom(), right.bottom()) - qMax(left.top(), right.top());
    const double across = qMin(left.right(), right.right()) - qMax(left.left(), right.left());
    if (down > height / 4)
        return QString(-across > height * 1.2 ? " " : "");
    const bool vertical = across > width / 2 && right.top() > left.top() && -down < height / 4;
    return QString(vertical ? "" : "\n");
}

QString textOf(const stTextChars &characters)
{
    QString text;
    const stTextChar *before = nullptr;
    for (const stTextChar &character : characters) {
        const uint code = character.code == 13 ? '\n' : uint(character.code);
        const bool blank = code <= 32 || character.rect.isEmpty();
        if (!blank && before && before->page == character.page && !text.endsWith(QLatin1Char('\n'))) {
            const QString gap = between(before->rect, character.rect);
            if (gap != QLatin1String(" ") || !text.back().isSpace())
                text += gap;
        }
        text += QString::fromUcs4(&code, 1);
        if (!blank)
            before = &character;
    }
    return text;
}

KWDocViewText::KWDocViewText(IKWDocViewScene *view)
    : m_view(view)
{
    m_scrolling.setInterval(30);
    connect(&m_scrolling, &QTimer::timeout, this, &KWDocViewText::follow);
}

bool KWDocViewText::copyAllowed() const
{
    IKWDocument *document = m_view->document();
    return document && document->getDocProperty(QStringLiteral("PermsExport")).toBool();
}

void KWDocViewText::setSelection(const stTextChars &characters)
{
    clearSelection();
    m_selection = characters;
    m_runs = textRuns(characters);
    m_view->viewport()->update();
}

void KWDocViewText::clearSelection()
{
    if (!hasSelection())
        return;
    m_allPages = false;
    m_selection.clear();
    m_runs.clear();
    m_pageRuns.clear();
    m_view->viewport()->update();
}

void KWDocViewText::mousePress(QMouseEvent *event)
{
    m_pressed = event->pos();
    if (event->button() != Qt::LeftButton) {
        if (event->button() == Qt::RightButton)
            showContextMenu(event->globalPos());
        return;
    }
    clearSelection();
    m_startPage = m_endPage = m_view->pageAt(event->pos());
    m_start = m_end = m_view->viewportToPagePoint(m_startPage, event->pos());
    m_dragging = m_startPage > 0;
    m_box = false;
}

void KWDocViewText::mouseMove(QMouseEvent *event)
{
    if (!m_dragging || (event->pos() - m_pressed).manhattanLength() < 2)
        return;
    m_pointer = event->pos();
    follow();
}

void KWDocViewText::follow()
{
    const int height = m_view->viewport()->height();
    const int beyond = m_pointer.y() - qBound(0, m_pointer.y(), height);
    if (beyond == 0 || !m_dragging) {
        m_scrolling.stop();
    } else {
        QScrollBar *bar = m_view->verticalScrollBar();
        bar->setValue(bar->value() + qBound(-height / 8, beyond, height / 8));
        if (!m_scrolling.isActive())
            m_scrolling.start();
    }
    const int page = m_view->pageAt(m_pointer);
    if (page > 0 && !m_box)
        m_endPage = page;
    m_end = m_view->viewportToPagePoint(m_endPage, m_pointer);
    updateSelection();
}

void KWDocViewText::updateSelection()
{
    IKWDocument *document = m_view->document();
    IKWDocTextManager *manager = document ? document->textManager() : nullptr;
    if (!manager)
        return;
    emit documentNeeded();
    const QRectF page(QPointF(), QSizeF(document->pageSize(m_endPage)));
    m_end = QPointF(qBound(0.0, m_end.x(), page.width() - 1), qBound(0.0, m_end.y(), page.height() - 1));
    m_selection = manager->getText(
        m_startPage, m_start.toPoint(), m_endPage, m_end.toPoint(), &m_box, m_selection);
    m_runs = textRuns(m_selection);
    m_view->viewport()->update();
}

void KWDocViewText::mouseRelease(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton || !m_dragging)
        return;
    m_dragging = false;
    m_scrolling.stop();
    m_view->viewport()->update();
    if (IKWDocument *document = m_view->document())
        if (IKWDocTextManager *manager = document->textManager())
            manager->releaseTextCache();
}

void KWDocViewText::paintRuns(QPainter *painter, const QVector<TextRun> &runs)
{
    const QRectF screen(m_view->viewport()->rect());
    for (const TextRun &run : runs) {
        const QRectF place(m_view->pagePointToViewport(run.page, run.rect.topLeft()),
            m_view->pagePointToViewport(run.page, run.rect.bottomRight()));
        if (place.normalized().intersects(screen))
            painter->fillRect(place.normalized(), selectionColour);
    }
}

void KWDocViewText::paint(QPainter *painter)
{
    for (const QVector<TextRun> &runs : m_pageRuns)
        if (!runs.isEmpty() && !m_view->visiblePageRect(runs.first().page).isEmpty())
            paintRuns(painter, runs);
    paintRuns(painter, m_runs);
    if (m_box && m_dragging && m_start != m_end) {
        painter->setPen(QColor(0x3B, 0x86, 0xF5));
        painter->setBrush(Qt::NoBrush);
        painter->drawRect(QRectF(
            m_view->pagePointToViewport(m_startPage, m_start), m_view->pagePointToViewport(m_endPage, m_end))
                              .normalized());
    }
}

void KWDocViewText::setPageText(int page, const stTextChars &characters)
{
    if (m_allPages)
        m_pageRuns[page] = textRuns(characters);
}

void KWDocViewText::showContextMenu(QPoint place)
{
    QMenu menu(m_view);
    loadStyleSheet(&menu, QStringLiteral("qss/qtmenu.qss"));
    if (hasSelection())
        menu.addAction(QStringLiteral("复制"), this, &KWDocViewText::onCopyTextMenuEvent)
            ->setEnabled(copyAllowed());
    menu.addAction(QStringLiteral("选择当前页"), this, &KWDocViewText::onSelectCurPageMenuEvent);
    menu.addAction(QStringLiteral("选择所有页"), this, &KWDocViewText::onSelectAllPageMenuEvent);
    menu.addAction(QStringLiteral("取消选择"), this, &KWDocViewText::clearSelection);
    if (m_view->isFullScreenRead())
        menu.addAction(QStringLiteral("退出全屏"), m_view, &IKWDocViewScene::exitFullScreenRead);
    else
        menu.addAction(QStringLiteral("全屏显示"), m_view, &IKWDocViewScene::fullScreenRead);
    menu.exec(place);
}

void KWDocViewText::onCopyTextMenuEvent()
{
    if (!copyAllowed())
        return;
    IKWDocTextManager *manager = m_view->document()->textManager();
    const QString text = textOf(m_allPages && manager ? manager->getAllText() : m_selection);
    if (!text.isEmpty())
        QGuiApplication::clipboard()->setText(text);
}

void KWDocViewText::onSelectCurPageMenuEvent()
{
    const int page = m_view->pageAt(m_pressed);
    IKWDocTextManager *manager = m_view->document() ? m_view->document()->textManager() : nullptr;
    if (page > 0 && manager)
        setSelection(manager->getText(page));
}

void KWDocViewText::onSelectAllPageMenuEvent()
{
    clearSelection();
    m_allPages = true;
    emit textWanted();
}
