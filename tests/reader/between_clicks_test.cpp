// What the window is doing, and what then happens.
#include <QGraphicsView>
#include <QTreeView>

#include "document/IKWDocTextManager.h"
#include "tests/reader/document_window.h"
#include "ui/panel/KWNaviPanel.h"

// Checks how a tool, full screen or typed text in use takes to Escape, to another tab or to
// saving. The method press sends its key to the native window instead of to a widget, so shortcuts
// and focus decide who gets it. Where a change finishes in the event loop, the tests wait for the
// state before they go on.
class BetweenClicks : public DocumentWindow {
protected:
    // As the keyboard does: shortcuts first.
    void press(Qt::Key key) { QTest::keyClick(window->windowHandle(), key); }
};

TEST_F(BetweenClicks, EscapeGivesUpAToolWhereverTheKeysAre)
{
    IKWFixedChildFrame *frame = openPages();
    frame->invoke("showNaviPanel", { true });
    frame->naviPanel()->setCurrentIndex(0);
    auto *list = frame->naviPanel()->findChild<QTreeView *>();
    ASSERT_TRUE(list);
    // Runs once with the keys in the list of the panel and once in the view; Escape must end the
    // tool from both and leave the keys with the view.
    for (QWidget *keys : { static_cast<QWidget *>(list), static_cast<QWidget *>(frame->getView()) }) {
        frame->setTool(AnnotTool, 10);
        keys->setFocus();
        ASSERT_TRUE(keys->hasFocus());
        press(Qt::Key_Escape);
        EXPECT_EQ(frame->getView()->mouseMode(), HandTool) << keys->metaObject()->className();
        EXPECT_TRUE(frame->getView()->hasFocus());
    }
}

TEST_F(BetweenClicks, AnotherTabEndsFullScreen)
{
    IKWFixedChildFrame *frame = openPages();
    // Taken before full screen, to see later that the view returns to the very same place.
    const QRect place = frame->getView()->geometry();
    frame->getView()->switchFullScreenRead();
    ASSERT_TRUE(frame->getView()->isFullScreenRead());
    QTest::qWait(50); // the tab goes on without it
    IKWFixedChildFrame *other = openPages(1, "b.pdf");
    EXPECT_TRUE(QTest::qWaitFor([=] { return !frame->getView()->isFullScreenRead(); }));
    EXPECT_TRUE(other->getView()->hasFocus());
    QTest::qWait(50);
    // Steps on until the first tab is in front again, whatever tabs lie between.
    while (window->currentChildFrame() != frame)
        window->nextTab();
    EXPECT_TRUE(QTest::qWaitFor([=] { return frame->getView()->isVisible(); }));
    EXPECT_EQ(frame->getView()->geometry(), place);
}

TEST_F(BetweenClicks, ANewParagraphOutlivesEscape)
{
    IKWFixedChildFrame *frame = openPages(1);
    IKWDocViewScene *view = frame->getView();
    const auto text = [=] { return frame->invoke("ContentText", {}).toString().simplified(); };
    // The first round clicks an empty place and types a new paragraph; the second double-clicks an
    // existing letter and edits what stands there.
    for (bool isNew : { true, false }) {
        view->setMouseMode(isNew ? InsertTextTool : EditObjectTool);
        const QPointF letter = frame->getDoc()->textManager()->getText(1).first().rect.center();
        const QPoint place = view->pagePointToViewport(1, isNew ? QPointF(300, 400) : letter).toPoint();
        isNew ? QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, place)
              : QTest::mouseDClick(view->viewport(), Qt::LeftButton, {}, place);
        QWidget *const typing = QApplication::focusWidget();
        ASSERT_TRUE(typing && view->viewport()->isAncestorOf(typing));
        QTest::keyClicks(typing, "typed");
        if (isNew) { // who saves goes on with it
            ASSERT_TRUE(frame->save());
        }
        // The field with the keys is asked for again, not taken from before the save.
        QTest::keyClicks(QApplication::focusWidget(), " again");
        press(Qt::Key_Escape);
        EXPECT_EQ(text(), "page 1typed again") << "what stood there before comes back, what is new stays";
    }
    // Declares the document unchanged, since what was typed is not meant to be saved.
    frame->getDoc()->changeDocStatus(false);
}
