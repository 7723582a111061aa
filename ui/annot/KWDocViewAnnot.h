// New annotations: drawn with the mouse, typed on the page, or set on its text. Kind and looks are those of
// IKWDocAnnotManager::annotStyle().
#ifndef UI_ANNOT_KWDOCVIEWANNOT_H
#define UI_ANNOT_KWDOCVIEWANNOT_H

#include "ui/annot/AnnotSketch.h"
#include "ui/annot/DryInk.h"
#include "ui/view/ViewLayer.h"

class IKWDocAnnotManager;
class KWTextEditCtrl;

class KW_EXPORT KWDocViewAnnot : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    QVector<int> mouseModes() const override;
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool mouseDoubleClick(QMouseEvent *event) override;
    bool keyPress(QKeyEvent *event) override;
    bool isDragging() const override;
    bool draws() const override;
    bool cursor(QCursor *cursor) const override;
    void paint(QPainter *painter) override;
    void pictureCame(int page) override;
    void activate(int mode) override;
    void leave() override;
    std::function<void()> finish() override;
    void viewChanged() override;
    void documentShown() override;
    void documentEnds() override;

public slots:
    void markText(const stTextChars &text); // as the pen says
    void editText(kwpw_annot *textBox);     // types in a text box that is there

private:
    IKWDocAnnotManager *annots() const;
    stAnnotParam *style() const;
    QPointF placeOn(int page, QPointF viewport) const; // px, kept on the page
    void keepNoteOnPage();
    void endDrag();
    void endShape();
    void add(); // what was drawn
    void placeOnText(int page, QPointF point);
    void openEditor();
    void type(const QString &text);
    void showEditor();         // with the text that it has
    QRectF textRect() const;   // px
    QRectF editorRect() const; // it grows while the user types
    bool isRetyped() const;    // another text than before
    void placeEditor();
    bool isTyping() const;
    DryInk::Paint typedText() const; // as it is seen now
    kwpw_annot *keepText();          // what says now what was typed; null: nothing does
    kwpw_annot *addText(const AnnotSketch &sketch, const stAnnotParam &typed);
    bool changeText(kwpw_annot *edited, const stAnnotParam &before, const stAnnotParam &typed, bool retyped);
    void dropText();
    void dropMovedText();
    void forgetLost(); // what others have deleted
    void followPage(); // others lie before it now

    AnnotSketch m_sketch; // being drawn, or about to be typed in
    AnnotSketch m_asked;  // is drawn, and waits for the user's answer
    DryInk m_dry;
    KWTextEditCtrl *m_editor = nullptr; // made when it is first needed
    int m_pageId = 0;                   // where is typed
    kwpw_annot *m_edited = nullptr;     // the annotation typed in; null: a new one
    kwpw_annot *m_movedOut = nullptr;   // text that waits for its new place
};

#endif
