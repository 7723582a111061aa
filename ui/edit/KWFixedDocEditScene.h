// Changing the objects of a page where they lie.
//
// While the tool is chosen, each object of the pages on the screen has a frame (GraphicsEditRectItem), by
// which it is moved. A double click opens the editor of its kind (ObjectEditor). An open edit is kept as soon
// as the user turns to something else: presses beside it, scrolls, chooses another tool, saves. Escape gives
// it up.
#ifndef UI_EDIT_KWFIXEDDOCEDITSCENE_H
#define UI_EDIT_KWFIXEDDOCEDITSCENE_H

#include <functional>

#include <QMap>
#include <QPointer>

#include "ui/edit/GraphicsEditRectItem.h"
#include "ui/view/ViewLayer.h"

class ObjectEditor;

class KW_EXPORT KWFixedDocEditScene : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    void addEditor(ObjectEditor *editor) { m_editors.append(editor); }

    // What is open before ends. False: the user or the document refuses, or nobody edits such an object.
    bool beginEdit(int page, int index, QPoint place, int objectType, bool goesOn = false);
    void endEdit(bool keep = true);
    ObjectEditor *openEditor() const { return m_open; } // null: nothing is edited
    int editPage() const { return m_editPage; }
    int editIndex() const { return m_editIndex; } // -1: a new object
    void setEditIndex(int index);                 // the editor has put another one there

    void changeComes(IKWDocument *changed); // by others: the pages and their objects may get other numbers
    // Asks the user whether the page may be changed, changes it and shows it anew. False: refused, by him or
    // by the document, and he knows it. The steps answer false when something was not done.
    bool change(int page, const std::function<bool(IKWDocObjectManager *)> &steps);
    void refreshObjectFrames(); // after a change past change()

    IKWDocObjectManager *objects() const; // null without a document
    IKWDocViewScene *docView() const { return view(); }
    QRectF toViewport(int page, const QRectF &px) const;
    QPointF toPage(int page, QPointF viewport) const { return view()->viewportToPagePoint(page, viewport); }
    GraphicsEditRectItem *frameAt(QPoint viewport, int type = -1); // the smallest one there

    QVector<int> mouseModes() const override { return { EditObjectTool, InsertTextTool }; }
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool mouseDoubleClick(QMouseEvent *event) override;
    bool keyPress(QKeyEvent *event) override;
    bool isDragging() const override { return m_pressed; }
    bool cursor(QCursor *cursor) const override;
    void paint(QPainter *painter) override;
    void activate(int mode) override;
    void leave() override;
    std::function<void()> finish() override;
    void pictureCame(int page) override { emit pageSeen(page); }
    void viewChanged() override;
    void documentEnds() override;

signals:
    void pageSeen(int page); // as it is now; 0: the pages lie elsewhere
    void editBegun(ObjectEditor *editor);
    void editEnded(ObjectEditor *editor);
    void textToolLeft();                                              // for EditObjectTool
    void objectMenuWanted(const QPoint &global, int page, int index); // right click on a frame

private:
    bool isActive() const;
    bool mayChangePage();
    void readVisiblePages(); // those whose objects are not known yet
    GraphicsEditRectItem *frameOf(int page, int place);
    void dropFrames();
    void showChanged(int page);
    void setHovered(GraphicsEditRectItem *frame);
    QRectF placeOfEdit() const;
    bool deleteChosen();

    QVector<ObjectEditor *> m_editors;
    QMap<int, QVector<stPageObject>> m_objects; // of each page that was seen
    // Made when the pointer comes to them, by the page and the place in its list: a drawing has thousands.
    QMap<QPair<int, int>, GraphicsEditRectItem *> m_frames;
    QPointer<GraphicsEditRectItem> m_hovered, m_pressed;
    QPointer<GraphicsEditRectItem> m_chosen; // by the last click
    ObjectEditor *m_open = nullptr;
    int m_editPage = 0, m_editIndex = -1;
    bool m_isNew = false; // what is edited; Escape keeps it, as everywhere, and gives up what changes another
    QRectF m_editPlace;   // of the edited page, when the edit began
    bool m_asking = false;
};

#endif
