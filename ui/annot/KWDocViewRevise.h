// The column beside the pages: a card for each mark for changes of the text, joined to it by a line.
#ifndef UI_ANNOT_KWDOCVIEWREVISE_H
#define UI_ANNOT_KWDOCVIEWREVISE_H

#include <QHash>
#include <QTextEdit>
#include <QTimer>

#include "ui/annot/ReviseCards.h"
#include "ui/view/ViewLayer.h"

class KW_EXPORT KWDocViewRevise : public ViewLayer {
    Q_OBJECT
public:
    explicit KWDocViewRevise(IKWDocViewScene *view);

    QVector<int> mouseModes() const override;
    bool mousePress(QMouseEvent *event) override;
    bool mouseDoubleClick(QMouseEvent *event) override;
    bool wheel(QWheelEvent *event) override;
    bool keyPress(QKeyEvent *event) override;
    void paint(QPainter *painter) override;
    void viewChanged() override;
    std::function<void()> finish() override;
    void documentShown() override;
    void documentEnds() override;

    void step(int by); // to the next mark or the one before, round the document
    void selectByHandle(kwpw_annot *handle);

private:
    IKWDocAnnotManager *annots() const;
    QVector<ReviseCard> cardsOf(int page) const;
    QVector<int> pagesSeen() const;
    QTransform columnOf(int page) const; // from the px of cards to the viewport
    const ReviseCard *cardAt(QPoint place) const;
    void load(); // the pages seen
    void forget(int page);
    void onAdded(int page, int annotType);
    void goTo(const stAnnotProp &mark);
    void setCurrent(const stAnnotProp &mark);
    void showWhole(const QRect &place);
    void edit(const ReviseCard &card);
    void showEditor(const ReviseCard &card);
    void placeEditor();
    void keepRemark();
    bool eventFilter(QObject *watched, QEvent *event) override;

    QHash<int, QVector<ReviseCard>> m_cards; // by page
    QHash<int, double> m_scrolled;           // px, of cards that are more than their page is high
    QTimer m_loading;
    stAnnotProp m_current, m_edited;
    QTextEdit *m_editor;
};

#endif
