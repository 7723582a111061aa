// Text typed on a page, in the real window.
#include <QGraphicsView>

#include "document/IKWDocTextManager.h"
#include "tests/reader/document_window.h"

class TypingInWindow : public DocumentWindow {
protected:
    // The open text editor is taken to be the first graphics view below the page view that accepts
    // focus. Null means that no text is being edited, which the tests also use as a check.
    QGraphicsView *editor(IKWFixedChildFrame *frame)
    {
        for (auto *view : frame->getView()->findChildren<QGraphicsView *>())
            if (view->focusPolicy() != Qt::NoFocus)
                return view;
        return nullptr;
    }
    QGraphicsView *openText(IKWFixedChildFrame *frame)
    {
        click(frame, "ribb_edit_edittxt");
        IKWDocViewScene *view = frame->getView();
        // Aims at the middle of the first letter on page 1, so that page must hold text: first()
        // needs a list that is not empty.
        const QPointF letter = frame->getDoc()->textManager()->getText(1).first().rect.center();
        QTest::mouseDClick(
            view->viewport(), Qt::LeftButton, {}, view->pagePointToViewport(1, letter).toPoint());
        return editor(frame);
    }
    QString text(IKWFixedChildFrame *frame) { return frame->invoke("ContentText", {}).toString().trimmed(); }
};

TEST_F(TypingInWindow, SavingKeepsWhatIsTyped)
{
    IKWFixedChildFrame *frame = openPages(1);
    QGraphicsView *editor = openText(frame);
    ASSERT_TRUE(editor);
    EXPECT_EQ(frame->ribbonBar()->currentTab(), "ribb_tab_txtedittab");
    // Typing has to start in front of "page 1", wherever the double-click left the cursor.
    QTest::keyClick(editor, Qt::Key_Home);
    QTest::keyClicks(editor, "new ");
    click(frame, "ribb_txtedit_bold");
    QTest::keyClicks(editor, "bold ");
    EXPECT_EQ(text(frame), "page 1") << "nothing is written while it is typed";
    EXPECT_TRUE(frame->save());
    EXPECT_TRUE(this->editor(frame)) << "who saves goes on typing";
    EXPECT_EQ(frame->ribbonBar()->currentTab(), "ribb_tab_txtedittab");
    const QString path = folder.filePath("other.ofd");
    EXPECT_TRUE(frame->saveFileAs(path));
    // Looked up anew, as saving may have replaced the editor.
    ASSERT_TRUE(editor = this->editor(frame)) << "wherever he saves it";
    // One undo takes back the whole bold run: "new bold page 1" becomes "new page 1", which the
    // file saved last must hold.
    QTest::keyClick(editor, Qt::Key_Z, Qt::ControlModifier);
    EXPECT_TRUE(frame->save()) << "and takes back what he had typed before";
    const QPointer<IKWFixedChildFrame> closing(frame);
    frame->closeTab();
    ASSERT_TRUE(goes(closing));
    EXPECT_EQ(text(open(path)).toStdString(), "new page 1");
}

TEST_F(TypingInWindow, ClosingTheTabAsksAndForgets)
{
    IKWFixedChildFrame *frame = openPages(1);
    // Taken now, because the frame is gone when the file is opened again.
    const QString path = frame->getDoc()->filePath();
    QGraphicsView *editor = openText(frame);
    ASSERT_TRUE(editor);
    QTest::keyClicks(editor, "lost");
    // Armed before closeTab, or nobody would answer the question. Cancel keeps the tab and the
    // editor; No, further down, drops the typed text.
    answerNext("CancelBtn");
    frame->closeTab();
    ASSERT_TRUE(answersCame(1));
    EXPECT_TRUE(QTest::qWaitFor([&] { return this->editor(frame) != nullptr; })) << "he goes on typing";
    answerNext("NoBtn");
    const QPointer<IKWFixedChildFrame> closing(frame);
    frame->closeTab();
    ASSERT_TRUE(goes(closing));
    EXPECT_EQ(answered, 2);
    EXPECT_EQ(text(open(path)), "page 1");
}

TEST_F(TypingInWindow, TheGridOfPagesShowsWhatWasTyped)
{
    IKWFixedChildFrame *frame = openPages(1);
    QGraphicsView *editor = openText(frame);
    ASSERT_TRUE(editor);
    QTest::keyClick(editor, Qt::Key_Home);
    QTest::keyClicks(editor, "new ");
    frame->invoke("selectRibbinPage", { "tab_page" });
    EXPECT_FALSE(this->editor(frame)) << "it hides the text below it";
    EXPECT_FALSE(frame->getView()->isVisible());
    // Leaving for the grid writes the typed text into the document, with no call to save.
    EXPECT_EQ(text(frame), "new page 1");
    // The document now counts as changed, and a question at teardown would find no one to answer
    // it.
    frame->getDoc()->changeDocStatus(false);
}
