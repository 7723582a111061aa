// How hosts annotate documents by commands, also with arguments that mean nothing.
#include "tests/reader/document_window.h"

#include "document/IKWDocAnnotManager.h"
#include "ui/annot/KWAnnotFeature.h"
#include "ui/annot/KWAnnotPanel.h"

// Annotates documents through host commands, ribbon buttons, the pen panel and keys, and checks
// what the annotation manager then holds. Two tests repeat their steps with an OFD and a PDF file,
// as both kinds must behave alike. The pen is shared by the open documents, so the tests that set
// its width through the panel or by keys put it back at their end. Answers to questions are laid
// ready by answerNext before the step that asks; answered counts them and said holds the text.
TEST_F(DocumentWindow, hostsAnnotateByCommands)
{
    const QString line = "{\"header\":\"AddAnnot_Point\",\"data\":{\"pageno\":\"%1\",\"points\":[\"300,700\","
                         "\"nowhere\",\"400,700\"],\"annotparam\":{\"type\":5,\"linewidth\":2}}}";
    const struct {
        const char *name;
        QVariantList args;
        int count; // annotations of the first page afterwards
    } cases[] = {
        { "addTextAnnot", { 1, "first\nsecond", "宋体", "12", 100, 600, "#ff0000" }, 1 },
        { "addTextAnnot", { 9, "nowhere", "宋体", "12", 100, 600, "#ff0000" }, 1 },
        { "addTextAnnot", { 1, "", "宋体", "12", 100, 600, "#ff0000" }, 1 },
        { "addTextAnnot", { 1, "half of it" }, 1 },
        { "setOpeParam", { "no JSON" }, 1 },
        { "setOpeParam", { line.arg(77) }, 1 },
        { "setOpeParam", { line.arg(1) }, 2 },
        { "deleteAnnot", { 1, 700, 900 }, 2 },
        { "deleteAnnot", { 0, 350, 700 }, 2 },
        { "deleteAnnot", { 1, 350, 700 }, 1 },
        { "maskKeyWord", { "", 2 }, 1 },
    };
    for (const char *file : { "a.ofd", "a.pdf" }) {
        IKWFixedChildFrame *frame = openPages(2, file);
        IKWDocAnnotManager *annots = frame->getDoc()->annotManager();
        for (const auto &test : cases) {
            frame->invoke(test.name, test.args);
            EXPECT_EQ(annots->loadAnnot(1).size(), test.count)
                << file << ", " << test.name << " " << test.args.value(0).toString().toStdString();
        }
        EXPECT_EQ(annots->getAnnotProperty(annots->loadAnnot(1).value(0).handle, 13), "first\nsecond");
    }
}

// Compares ribbon and panel in both directions: the buttons are clicked and the type that each
// sets is noted, then the panel is offered the types 0 to 99 and may take up just those that a
// button has set.
TEST_F(DocumentWindow, eachToolDrawsWhatItIsNamedFor)
{
    IKWFixedChildFrame *frame = openPages(1, "tools.ofd");
    click(frame, "ribb_btn_annot_pen");
    // This points to the style that the buttons write to, so a value put in here shows whether a
    // click replaced it.
    stAnnotParam *const style = frame->getDoc()->annotManager()->annotStyle();
    ASSERT_TRUE(style);
    QMap<int, QString> tools;
    for (const auto *control : frame->ribbonBar()->findChildren<KWRibbonControl *>()) {
        const QString id = control->objectName();
        if (!id.startsWith("ribb_btn_annot_") && !id.startsWith("ribb_btn_review_"))
            continue;
        // Buttons for settings and for clearing choose no tool.
        if (id.contains("setting") || id.contains("clear"))
            continue;
        const int untouched = -1;
        style->type = untouched;
        click(frame, id.toUtf8().constData());
        // Still -1 after the click: this button sets no type and has no part in the comparison.
        if (style->type == untouched)
            continue;
        EXPECT_NE(style->type, AnnotNone) << id.toStdString() << " has no record in KWAnnotKinds.cpp";
        EXPECT_FALSE(tools.contains(style->type)) << id.toStdString();
        tools[style->type] = id;
    }
    EXPECT_GT(tools.size(), 25);
    for (int type = 0; type < 100; ++type) {
        const int untouched = -1;
        style->type = untouched;
        frame->feature<KWAnnotFeature>()->triggeredAnnotPanel(type);
        EXPECT_TRUE(style->type == untouched || tools.contains(type))
            << type << " has a tool that no element in resources/ribbon/ offers";
    }
}

TEST_F(DocumentWindow, thePenStaysTheSameFromPaperToPaper)
{
    IKWFixedChildFrame *frame = openPages(1, "first.ofd");
    click(frame, "ribb_btn_annot_pen");
    auto *panel = frame->findChild<KWAnnotPanel *>();
    ASSERT_TRUE(panel);
    // A copy, as the pen behind the pointer changes with the calls below and its old width is
    // needed at the end.
    const stAnnotParam before = *panel->currentPen();
    // Colour 3 is blue and colour 1 is red, as the expectations below show.
    panel->on_selected_textcolor(3);
    panel->setWidth(7);
    IKWFixedChildFrame *next = openPages(1, "second.pdf");
    click(next, "ribb_btn_annot_pen");
    const stAnnotParam *pen = next->getDoc()->annotManager()->annotStyle();
    EXPECT_EQ(pen->color, QColor(Qt::blue));
    EXPECT_EQ(pen->linewidth, 7);
    next->findChild<KWAnnotPanel *>()->on_selected_textcolor(1);
    // The first document was open all along; its style must have followed a choice made in the
    // window of the second.
    window->openFile(folder.filePath("first.ofd"));
    EXPECT_EQ(frame->getDoc()->annotManager()->annotStyle()->color, QColor(Qt::red)) << "also in open ones";
    panel->setWidth(before.linewidth);
}

TEST_F(DocumentWindow, thePenIsChosenByKeys)
{
    IKWFixedChildFrame *frame = openPages(1);
    const stAnnotParam *pen = frame->findChild<KWAnnotPanel *>()->currentPen();
    const stAnnotParam before = *pen;
    // Opens the popup of a control and sends it the keys one by one. The popup is looked up again
    // for every key, and the last key must have closed it.
    const auto choose = [&](const char *control, const QVector<Qt::Key> &keys) {
        click(frame, control);
        for (Qt::Key key : keys) {
            QWidget *menu = QApplication::activePopupWidget();
            ASSERT_TRUE(menu);
            QTest::keyClick(menu->focusWidget() ? menu->focusWidget() : menu, key);
        }
        EXPECT_FALSE(QApplication::activePopupWidget());
    };
    choose("ribb_btn_annot_setting_color", { Qt::Key_Down, Qt::Key_Right, Qt::Key_Tab, Qt::Key_Space });
    EXPECT_EQ(pen->color, QColor(Qt::blue));
    // The Right key changes the width at once, so Escape closes the popup without taking the step
    // of 1 back.
    choose("ribb_btn_annot_setting_line", { Qt::Key_Tab, Qt::Key_Right, Qt::Key_Escape });
    EXPECT_EQ(pen->linewidth, before.linewidth + 1);
    frame->findChild<KWAnnotPanel *>()->on_selected_textcolor(1);
    frame->findChild<KWAnnotPanel *>()->setWidth(before.linewidth);
}

TEST_F(DocumentWindow, asksBeforeHiddenCommentsGoAlong)
{
    for (const char *file : { "a.ofd", "a.pdf" }) {
        SCOPED_TRACE(file);
        IKWFixedChildFrame *frame = openPages(2, file);
        IKWDocAnnotManager *annots = frame->getDoc()->annotManager();
        frame->invoke("addTextAnnot", { 2, "between us", "宋体", "12", 100, 600, "#ff0000" });
        ASSERT_TRUE(frame->save());
        // Counter and text are set back for the second file, whose expected numbers start from 0
        // again.
        answered = 0;
        said.clear();
        ASSERT_TRUE(annots->setAnnotVisable(annots->loadAnnot(2).value(0).handle, false));
        // Signing asks as well, and the answer is cancelled here so that no signing follows.
        answerNext("CancelBtn");
        click(frame, "ribb_btn_stamp_sign");
        EXPECT_EQ(answered, 1);
        EXPECT_TRUE(said.contains("有 1 条批注")) << said.toStdString();

        // Marks the document as changed, so that there is something to save.
        frame->getDoc()->changeDocStatus(true);
        answerNext("YesBtn");
        EXPECT_TRUE(frame->save());
        frame->getDoc()->changeDocStatus(true);
        EXPECT_TRUE(frame->save()) << "once is enough";
        EXPECT_EQ(answered, 2);
        EXPECT_EQ(annots->loadAnnot(2).size(), 1);

        // A comment hidden after the first consent brings the question back. NoBtn then removes
        // the hidden comments of both pages, the one agreed to earlier included.
        frame->invoke("addTextAnnot", { 1, "this, too", "宋体", "12", 100, 600, "#ff0000" });
        ASSERT_TRUE(annots->setAnnotVisable(annots->loadAnnot(1).value(0).handle, false));
        answerNext("NoBtn");
        EXPECT_TRUE(frame->save());
        EXPECT_EQ(answered, 3);
        EXPECT_EQ(annots->loadAnnot(1).size() + annots->loadAnnot(2).size(), 0);
    }
}

TEST_F(DocumentWindow, whoTypesGoesOnInFullScreenAndAfterALookAtAnotherDocument)
{
    IKWFixedChildFrame *frame = openPages(1);
    KWDocViewScene *view = frame->getView();
    click(frame, "ribb_btn_annot_free_text");
    const QPoint from = view->pagePointToViewport(1, { 200, 300 }).toPoint(), to = from + QPoint(150, 60);
    QTest::mousePress(view->viewport(), Qt::LeftButton, {}, from);
    // Sent by hand so that the event says that the left button is held while moving.
    QMouseEvent move(QEvent::MouseMove, to, Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(view->viewport(), &move);
    QTest::mouseRelease(view->viewport(), Qt::LeftButton, {}, to);
    QWidget *const typing = QApplication::focusWidget();
    ASSERT_TRUE(typing && typing->objectName() == "annotText");
    // The first round enters full screen and the second leaves it; the text field must keep the
    // keys both times.
    for (int i = 0; i < 2; ++i) {
        view->switchFullScreenRead();
        QCoreApplication::processEvents();
        EXPECT_EQ(QApplication::focusWidget(), typing) << i;
    }
    const QPointer<IKWFixedChildFrame> other = openPages(1, "b.pdf");
    other->closeTab();
    ASSERT_TRUE(goes(other));
    EXPECT_EQ(window->focusWidget(), typing);
}
