/*
 * Shows that a tool can be added to a view from outside, and that menus and dialogs cope when
 * their owner disappears. The layer here collects the ends of a mouse stroke and paints a line
 * between them. Its handlers return whether they took the event; what they decline goes on to the
 * view's own handling. The menu and dialog tests destroy the owner while the popup or the dialog's
 * event loop is still active.
 */
#include "tests/ui/view.h"

#include <QSignalSpy>
#include <QTimer>

#include "ui/view/ViewLayer.h"
#include "ui/widgets/KWDialog.h"

namespace {

// Draws a line with the mouse, as the tools to come will.
class LineLayer : public ViewLayer {
public:
    using ViewLayer::ViewLayer;

    // The hand's mode is listed too, so the test can show that a declined stroke still scrolls.
    QVector<int> mouseModes() const override { return { LineTool, HandTool }; }
    // The place is noted in both modes, but the press is claimed in the line's mode alone.
    bool mousePress(QMouseEvent *event) override
    {
        m_points = QPolygon({ event->pos() });
        return view()->mouseMode() == LineTool;
    }
    bool mouseRelease(QMouseEvent *event) override
    {
        m_points.append(event->pos());
        return view()->mouseMode() == LineTool;
    }
    // Takes Escape as long as there is a line to give up. With none left the key is declined, and
    // the view ends the mode.
    bool keyPress(QKeyEvent *event) override
    {
        const bool begun = event->key() == Qt::Key_Escape && !m_points.isEmpty();
        if (begun)
            m_points.clear();
        return begun;
    }
    // The return value tells whether the shape applies; it is written in either case.
    bool cursor(QCursor *cursor) const override
    {
        *cursor = Qt::CrossCursor;
        return view()->mouseMode() == LineTool;
    }
    void paint(QPainter *painter) override
    {
        painter->setPen(QPen(Qt::red, 5));
        painter->drawPolyline(m_points);
    }
    void leave() override { m_points.clear(); }

private:
    QPolygon m_points;
};

} // namespace

TEST(ViewLayer, ComesFromOutsideInOneLine)
{
    View view(pdfOf(pages(3)));
    view.addLayer(new LineLayer(&view));
    view.setMouseMode(LineTool);
    EXPECT_EQ(view.viewport()->cursor().shape(), Qt::CrossCursor);
    // The middle of the line drawn below; a pen five pixels wide covers it surely.
    const auto drawn = [&] { return view.seen().pixel(250, 200) == QColor(Qt::red).rgb(); };
    drag(&view, QPoint(200, 200), QPoint(300, 200));
    EXPECT_TRUE(drawn());

    // Watches from before the first Escape, so the count of one at the end also proves that giving
    // up the line finished nothing.
    QSignalSpy ended(&view, &IKWDocViewScene::SignFinished);
    QTest::keyClick(&view, Qt::Key_Escape);
    EXPECT_FALSE(drawn());
    EXPECT_EQ(view.mouseMode(), LineTool) << "only the line was given up";
    QTest::keyClick(&view, Qt::Key_Escape);
    EXPECT_EQ(view.mouseMode(), HandTool);
    EXPECT_EQ(ended.size(), 1);

    drag(&view, QPoint(300, 300), QPoint(300, 100)); // what the layer leaves, the hand gets
    // The hand has drawn the page up from 300 to 100, which is 200 further down the document.
    EXPECT_EQ(view.verticalScrollBar()->value(), 200);
}

TEST(ViewMenus, OutliveNeitherTheirViewNorTheirDocument)
{
    // On the heap, so that the view can be destroyed in the middle of the test, with its menu
    // open.
    auto view = std::make_unique<View>(pdfOf(pages(1)));
    for (int mode : { HandTool, TextTool }) {
        view->setMouseMode(mode);
        QTest::mouseClick(view->viewport(), Qt::RightButton, {}, QPoint(300, 300));
        EXPECT_TRUE(QApplication::activePopupWidget());
    }
    view.reset(); // the tab is closed by a key
    EXPECT_FALSE(QApplication::activePopupWidget());
}

TEST(ViewMenus, ADialogSaysNoWhenItsParentGoes)
{
    auto *parent = new QWidget;
    parent->show();
    // Fires while exec is running. The dialog lives on the stack, so it must not be deleted as a
    // child together with its parent.
    QTimer::singleShot(50, [parent] { delete parent; });
    KWDialog dialog(parent);
    EXPECT_EQ(dialog.exec(), QDialog::Rejected);
}
