#ifndef UI_VIEW_KWDOCVIEWTEXT_H
#define UI_VIEW_KWDOCVIEWTEXT_H

#include <QMap>
#include <QSet>
#include <QTimer>

#include "ui/view/ViewLayer.h"

// A run of characters on one line, to be marked.
struct TextRun {
    int page = 0;
    QRectF rect; // px
};

// The runs of a selection in reading order; blanks at their ends are left out.
QVector<TextRun> textRuns(const stTextChars &characters);
// The text as it is copied: a line of the page is a line, and columns are apart.
QString textOf(const stTextChars &characters);

// Selects text with the mouse, marks it and copies it.
class KWDocViewText : public ViewLayer {
    Q_OBJECT
public:
    explicit KWDocViewText(IKWDocViewScene *view);

    QVector<int> mouseModes() const override;
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool mouseDoubleClick(QMouseEvent *event) override;
    bool keyPress(QKeyEvent *event) override;
    bool isDragging() const override { return m_dragging; }
    bool draws() const override { return true; } // a line around letters
    bool cursor(QCursor *cursor) const override;
    void paint(QPainter *painter) override;
    void leave() override;
    void documentEnds() override;

    void setSelection(const stTextChars &characters);
    const stTextChars &selection() const { return m_selection; }
    void clearSelection();
    bool hasSelection() const { return m_allPages || !m_selection.isEmpty(); }
    bool copyAllowed() const;
    // While everything is selected, pages are marked as their text comes in.
    bool lacksText(int page) const { return m_allPages && !m_pageRuns.contains(page); }
    void setPageText(int page, const stTextChars &characters);

public slots:
    void onCopyTextMenuEvent();
    void onSelectCurPageMenuEvent();
    void onSelectAllPageMenuEvent();

signals:
    void textWanted();                    // see lacksText
    void reading(bool now);               // drawing makes way for it
    void marked(const stTextChars &text); // with a tool for marks on text

private:
    void follow(); // the pointer, also beyond the edges of the view
    void updateSelection();
    void showContextMenu(QPoint place);
    QString textOfAllPages();
    // False: given up, and perhaps the view has gone.
    bool readText(int firstPage, int lastPage);
    bool readPage(int page, stTextChars *text);
    bool readPages(const QVector<int> &pages, const std::function<bool(int page)> &visit);
    void endDrag();
    void paintRuns(QPainter *painter, const QVector<TextRun> &runs);

    stTextChars m_selection;
    QVector<TextRun> m_runs;
    QMap<int, QVector<TextRun>> m_pageRuns; // of the pages shown while everything is selected
    bool m_allPages = false, m_dragging = false, m_box = false, m_missedRelease = false;
    int m_startPage = 0, m_endPage = 0;
    QSet<int> m_readPages;       // by this selection
    QPointF m_start, m_end;      // px
    QPoint m_pressed, m_pointer; // viewport
    QTimer m_scrolling;          // while the pointer is held beyond an edge
};

#endif
