// Text of a page while it is typed: it lies over the page, as large and as turned as it will stand there.
#ifndef UI_EDIT_KWTEXTEDIT_H
#define UI_EDIT_KWTEXTEDIT_H

#include <QGraphicsView>
#include <QTextCursor>

#include "base/KWExport.h"

// Its document is laid out in small parts of a px, so that fonts have any size and no hinting moves a letter:
// what wraps here wraps in the file.
class KW_EXPORT KWTextEdit : public QGraphicsView {
    Q_OBJECT
public:
    static constexpr int partsOfPx = 20;

    explicit KWTextEdit(QWidget *viewport);

    QTextDocument *document() const;
    // Its text is as it was after an earlier step. Whoever corrects it then begins a new one, and those before
    // it are out of reach.
    bool isTakenBack() const;
    QTextCursor textCursor() const;
    void setTextCursor(const QTextCursor &cursor);
    QTextCursor cursorAt(QPoint viewport) const;
    QPoint caret() const; // in the viewport: cursorAt() finds the cursor there

    void setPlace(const QTransform &toViewport); // from the layout's units to the parent's pixels
    void setWidestLine(double width);            // layout units; longer ones wrap
    void dry();                                  // is seen on, but takes no mouse and keys any more
    void goOn();                                 // takes them again

signals:
    void textEdited();
    void cursorMoved(); // also when it stays and its format changes
    void allUndone();   // and more is to be taken back

protected:
    void drawBackground(QPainter *painter, const QRectF &rect) override;
    void keyPressEvent(QKeyEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;

private:
    void spellOutTabs();
    void keepLooks();
    void keepLines();
    void fit();

    class Text;
    Text *m_text;
    QTextBlockFormat m_firstLine;
    double m_widest = 0;
    bool m_fitting = false, m_dry = false;
};

#endif
