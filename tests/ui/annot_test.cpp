// Annotating with the mouse: what is drawn lies where the pointer was, however the page is shown.
#include <QSignalSpy>
#include <QElapsedTimer>
#include <QGraphicsView>
#include <QInputMethod>
#include <QPointer>
#include <QClipboard>
#include <QTextEdit>
#include <QTimer>
#include <QToolButton>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "tests/ui/view.h"
#include "ui/annot/AnnotPropSettingDlg.h"
#include "ui/annot/KWAnnotView.h"
#include "ui/annot/KWDocViewRevise.h"
#include "ui/annot/ReviseCards.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTreeWidget.h"

namespace {

// The tests share one style struct: its address goes to the annotation manager once, in the
// constructor, and later changes to style are made in place without handing it over again. So
// style has to stay at one address while the view is in use.
class AnnotatedView : public View {
public:
    // The View base opens the document, so doc can be used to initialise annots. Any kind other
    // than "pdf" gets an OFD built from the texts, while the kind itself is passed on as given.
    explicit AnnotatedView(const QStringList &texts = pages(2), const QString &kind = "ofd")
        : View(kind == "pdf" ? pdfOf(texts) : ofdOf(texts), kind)
        , annots(doc->annotManager())
    {
        // The test of the annotation list expects this name as the text of its item.
        style.creator = "张三";
        annots->setAnnotStyle(&style);
    }

    // The type is written before the mode is switched, so it is in place when the tool starts.
    // Marking and revision tests pass their own tool as mode.
    void choose(int type, int mode = AnnotTool)
    {
        style.type = type;
        setMouseMode(mode);
    }
    // Turns page units into a viewport pixel under the current zoom, rotation and scroll position.
    // It rounds to whole pixels, which is one reason why many checks below allow a tolerance.
    QPoint seenAt(double x, double y, int page = 1) { return pagePointToViewport(page, { x, y }).toPoint(); }
    // Loads the annotations anew at each call, so the handle in it is current. On a page without
    // annotations it yields a default value, not an error; hence the tests assert the count first.
    stAnnotProp first(int page = 1) { return annots->loadAnnot(page).value(0); }
    int count(int page = 1) { return annots->loadAnnot(page).size(); }
    // How much of a place of the page is not white.
    double inked(const QRectF &place)
    {
        // The result is a share from 0 to 1: 63 coloured pixels in a picture of 90 by 70 give 63 /
        // 6300 = 0.01. A picture that could not be made gives -1, which fails both a check for
        // more than 0.01 and one for exactly 0.
        const QImage picture = doc->getPageImage(1, place);
        int count = 0;
        // The mask drops the alpha byte, so white counts as white whatever its opacity.
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                count += (picture.pixel(x, y) & 0xffffff) != 0xffffff;
        return picture.isNull() ? -1 : double(count) / (picture.width() * picture.height());
    }

    IKWDocAnnotManager *annots;
    stAnnotParam style;
};

} // namespace

TEST(AnnotTools, DrawWhereTheMouseIsHoweverThePageIsShown)
{
    const struct {
        float zoom;
        int rotation;
    } cases[] = { { 1, 0 }, { 2.5f, 0 }, { 1, 90 }, { 2.5f, 270 } };
    for (const auto &shown : cases) {
        AnnotatedView view;
        view.setZoomMode(FreeZoom);
        view.doc->setScale(shown.zoom);
        view.doc->setRotate(shown.rotation);
        // At a larger zoom the start of the drag may lie outside the viewport, where no mouse
        // event would reach it. Scrolling leaves it 300 pixels from the left and 200 from the top:
        // a corner at (500, 750) gives offsets 200 and 550. One at x = 200 would give -100, so
        // that is held at 0.
        const QPoint corner = view.pagePointToPixels(1, { 200, 300 }).toPoint();
        view.gotoPage(1, qMax(0, corner.x() - 300), qMax(0, corner.y() - 200));
        for (int type : { AnnotLine, AnnotRectangle, AnnotEllipse, AnnotArrow, AnnotPen }) {
            view.choose(type);
            drag(&view, view.seenAt(200, 300), view.seenAt(280, 360));
            ASSERT_EQ(view.count(), 1) << type << " at " << shown.zoom << " turned by " << shown.rotation;
            const QRectF rect = view.first().rect;
            // The drag from (200, 300) to (280, 360) has its middle at (240, 330). The tolerance
            // leaves room for rounding to pixels and for what a shape's rect takes in around the
            // stroke.
            EXPECT_NEAR(rect.center().x(), 240, 8) << type;
            EXPECT_NEAR(rect.center().y(), 330, 8) << type;
            // This place reaches 5 units beyond the drag on each side, so strokes on its border
            // are inside.
            EXPECT_GT(view.inked({ 195, 295, 90, 70 }), 0.01) << type;
            // Starts 20 units beyond the end of the drag in both directions. A shape drawn at the
            // wrong scale or turned the wrong way could leave ink here even if its stored rect
            // were right.
            EXPECT_EQ(view.inked({ 300, 380, 100, 100 }), 0) << type;
            // Each type must start on an empty page, else the count of 1 would fail for the next
            // one.
            EXPECT_TRUE(view.annots->deleteAnnot(view.first().handle));
        }
    }
}

TEST(AnnotTools, AClickDrawsNothingAndEscapeGivesUp)
{
    AnnotatedView view;
    view.choose(AnnotRectangle);
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 300));
    EXPECT_EQ(view.count(), 0);
    view.choose(AnnotPolygon);
    // Three corners are enough for a polygon, so the count of 0 at the end shows that Escape
    // dropped it and did not close it. The first Escape gives up the drawing and keeps the tool;
    // the second gives up the tool.
    for (QPoint corner : { QPoint(200, 300), QPoint(300, 300), QPoint(300, 400) })
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(corner.x(), corner.y()));
    QTest::keyClick(&view, Qt::Key_Escape);
    EXPECT_EQ(view.mouseMode(), AnnotTool);
    QTest::keyClick(&view, Qt::Key_Escape);
    EXPECT_EQ(view.mouseMode(), HandTool);
    EXPECT_EQ(view.count(), 0);
}

TEST(AnnotTools, APolygonEndsWithADoubleClickOrWhenItIsSaved)
{
    AnnotatedView view;
    view.choose(AnnotPolygon);
    for (QPoint corner : { QPoint(200, 300), QPoint(300, 300), QPoint(250, 400) })
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(corner.x(), corner.y()));
    // The double click falls on the corner that was clicked last and ends the shape there.
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(250, 400));
    ASSERT_EQ(view.count(), 1);
    // One unit inside the ideal bounds of 200 to 300 and 300 to 400, so that rounding to pixels
    // can't fail the check.
    EXPECT_TRUE(view.first().rect.contains(QRectF(201, 301, 98, 98)));

    // A second polygon is left open on purpose: the call that precedes saving has to store its
    // three corners without a closing double click.
    for (QPoint corner : { QPoint(400, 300), QPoint(500, 300), QPoint(450, 400) })
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(corner.x(), corner.y()));
    view.finishAnnotDrawing();
    EXPECT_EQ(view.count(), 2) << "what is seen is stored";
}

TEST(AnnotTools, TextIsTypedOnThePageAndTypedInAgain)
{
    AnnotatedView view;
    view.choose(AnnotTextBox);
    drag(&view, view.seenAt(200, 300), view.seenAt(400, 360));
    auto *editor = view.findChild<QTextEdit *>("annotText");
    ASSERT_TRUE(editor && editor->isVisible());
    // A click on a tool button could take the focus and thereby end the typing; the editor must
    // have it back afterwards.
    QTest::mouseClick(
        view.findChild<QWidget *>("annotTextTools")->findChild<QToolButton *>(), Qt::LeftButton);
    EXPECT_TRUE(editor->hasFocus()) << "who chooses bold letters goes on typing";
    QTest::mouseClick(editor->viewport(), Qt::RightButton);
    EXPECT_TRUE(editor->isVisible()) << "who pastes by the menu does so here";
    QTest::keyClicks(editor, "first note");
    view.finishAnnotDrawing(); // before saving
    EXPECT_FALSE(editor->isVisible());
    ASSERT_EQ(view.count(), 1);
    EXPECT_EQ(view.annots->getAnnotProperty(view.first().handle, 13).toString(), "first note");

    view.setMouseMode(HandTool);
    // Opens the stored box by a double click inside it, at (250, 320), and replaces its text. A
    // failed ASSERT leaves just this lambda, not the test, so the checks after a call still run.
    const auto typeAgain = [&](const char *text) {
        QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(250, 320));
        ASSERT_TRUE(editor->isVisible());
        editor->clear();
        QTest::keyClicks(editor, text);
    };
    const auto text = [&] { return view.annots->getAnnotProperty(view.first().handle, 13).toString(); };
    // Created after the first typing, so the count of 1 below belongs to the Escape alone.
    QSignalSpy finished(&view, &IKWDocViewScene::annotFinished);
    typeAgain("second");
    QTest::keyClick(&view, Qt::Key_Escape);
    EXPECT_EQ(text(), "second") << "Escape ends typing and loses nothing";
    EXPECT_EQ(finished.count(), 1) << "and the window takes the hand again";
    view.setMouseMode(HandTool);
    // An emptied box that was stored before is neither deleted nor blanked: Escape leaves it with
    // "second". Emptied revision notes behave differently, see the last test.
    typeAgain("");
    QTest::keyClick(&view, Qt::Key_Escape);
    view.setMouseMode(HandTool);
    ASSERT_EQ(view.count(), 1);
    EXPECT_EQ(text(), "second");
    typeAgain("third");
    // Choosing another tool ends typing just as Escape does, and the text must be stored by it.
    view.setMouseMode(TextTool);
    ASSERT_EQ(view.count(), 1);
    EXPECT_EQ(text(), "third");
    EXPECT_TRUE(view.first().visible);
}

TEST(AnnotTools, PastedLinesStandAsFarApartAsTypedOnes)
{
    AnnotatedView view;
    view.choose(AnnotTextBox);
    drag(&view, view.seenAt(200, 300), view.seenAt(400, 360));
    auto *editor = view.findChild<QTextEdit *>("annotText");
    ASSERT_TRUE(editor);
    QTest::keyClicks(editor, "a note on more than one line of the box");
    // The text is longer than the box is wide, so it wraps. Pasted text may bring formatting of
    // its own through the clipboard, and any extra spacing would change this height.
    const double typed = editor->document()->size().height();
    editor->selectAll();
    editor->cut();
    editor->paste();
    EXPECT_EQ(editor->document()->size().height(), typed);
    // One undo must take back the whole paste, which leaves the field empty as it was after the
    // cut.
    editor->undo();
    EXPECT_EQ(editor->toPlainText(), "");
}

// The document lays out each line for itself.
TEST(AnnotTools, LinesKeepTheDirectionOfTheirParagraph)
{
    const QChar fromRight(0x200f), fromLeft(0x200e);
    // The first paragraph begins with right-to-left letters, but a wrapped line in its middle
    // begins with Chinese and would read left to right by itself, so it needs a mark. The second
    // is the reverse case. The third has one direction, and its empty mark equals neither sign, so
    // neither may appear.
    const struct {
        QString typed;
        QChar mark;
    } cases[] = { { "سالام 中文中文中文中文中文中文中文 سالام", fromRight },
        { "中文 سالامسالامسالامسالامسالامسالام 中文", fromLeft },
        { "中文中文中文中文中文中文中文中文", {} } };
    for (const auto &text : cases) {
        AnnotatedView view;
        view.choose(AnnotTextBox);
        // A narrow box, 100 units wide, makes the paragraph wrap; without a second line the check
        // of directions would prove nothing.
        drag(&view, view.seenAt(200, 300), view.seenAt(300, 360));
        auto *editor = view.findChild<QTextEdit *>("annotText");
        ASSERT_TRUE(editor);
        editor->setPlainText(text.typed);
        view.finishAnnotDrawing();
        const QStringList lines = view.annots->getAnnotProperty(view.first().handle, 13)
                                      .toString()
                                      .split('\n');
        ASSERT_GT(lines.size(), 1);
        // Qt judges a string by its first character with a strong direction. A mark at the start
        // of a line therefore decides for the whole line.
        for (const QString &line : lines)
            EXPECT_EQ(line.isRightToLeft(), text.typed.isRightToLeft()) << line.toStdString();
        EXPECT_EQ(lines.join("").contains(fromRight), text.mark == fromRight);
        EXPECT_EQ(lines.join("").contains(fromLeft), text.mark == fromLeft);
    }
}

// An input method shows it underlined, and the field doesn't know it yet.
TEST(AnnotTools, KeepWhatIsStillBeingComposed)
{
    AnnotatedView view;
    view.resize(1200, 700);
    view.setReviseColumnVisible(true);
    // Sends preedit text without a commit, the state in which an input method still holds the
    // word. The selection makes it replace the old text, so the field's own text is empty
    // meanwhile. Clearing the modified flag first ties the check to this event.
    const auto compose = [&](const char *name, const char *text) {
        auto *editor = view.findChild<QTextEdit *>(name);
        ASSERT_TRUE(editor && editor->isVisible());
        editor->selectAll();
        view.doc->changeDocStatus(false);
        QInputMethodEvent composed(text, {});
        QApplication::sendEvent(editor, &composed);
        EXPECT_TRUE(view.doc->isModified()) << "else its button to save would stay grey";
    };
    const auto text = [&] { return view.annots->getAnnotProperty(view.first().handle, 13).toString(); };
    view.choose(AnnotTextBox);
    drag(&view, view.seenAt(200, 300), view.seenAt(400, 360));
    compose("annotText", "中文");
    view.setMouseMode(HandTool);
    EXPECT_EQ(text(), "中文");
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(250, 320));
    compose("annotText", "国家");
    // The field's own text is empty here while the new word is being composed. If that were taken
    // for the whole content, the new word would be lost.
    view.finishAnnotDrawing();
    EXPECT_EQ(text(), "国家") << "a box that is typed in again does not go";
    // Removed so that first() means the insertion mark in what follows.
    EXPECT_TRUE(view.annots->deleteAnnot(view.first().handle));

    view.choose(AnnotInsertion, ReviseCharacterTool);
    const QPointF letter = view.doc->textManager()->getText(1).value(3).rect.center();
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(letter.x(), letter.y()));
    compose("reviseRemark", "批注");
    view.finishAnnotDrawing();
    EXPECT_EQ(view.first().remark, "批注");
}

TEST(AnnotTools, TextIsTypedAsItWillStandOnATurnedPage)
{
    AnnotatedView view;
    view.doc->setRotate(90);
    view.choose(AnnotTextBox);
    drag(&view, view.seenAt(200, 300), view.seenAt(300, 360));
    auto *turned = view.findChild<QGraphicsView *>();
    // On a turned page the editor is shown inside a graphics view, which can turn it as a widget
    // by itself can't be turned.
    ASSERT_TRUE(turned && turned->isVisible());
    const QRect place(turned->mapTo(view.viewport(), QPoint()), turned->size());
    // Turning swaps which of the two corners is left or upper on the screen, so the rect must be
    // normalized. The corners lie 2 units inside the box to allow for rounding.
    EXPECT_TRUE(place.contains(QRect(view.seenAt(202, 302), view.seenAt(298, 358)).normalized()));
    const QRectF cursor = QGuiApplication::inputMethod()->cursorRectangle(); // where candidates are offered
    EXPECT_TRUE(QRectF(turned->mapTo(&view, QPoint()), turned->size()).contains(cursor.center()))
        << cursor.x() << ' ' << cursor.y();
    // The keys go to the graphics view and have to reach the editor in it.
    QTest::keyClicks(turned, "down");
    // Turning back in the middle of typing removes the graphics view, but the editor and the typed
    // letters must survive the move.
    view.doc->setRotate(0);
    EXPECT_FALSE(view.findChild<QGraphicsView *>());
    EXPECT_TRUE(view.findChild<QTextEdit *>("annotText"));
    view.finishAnnotDrawing();
    ASSERT_EQ(view.count(), 1);
    EXPECT_EQ(view.annots->getAnnotProperty(view.first().handle, 13).toString(), "down");
}

TEST(AnnotTools, WhoSavesWhileHeTypesGoesOnTyping)
{
    // finishAnnotDrawing() stores what is typed, hides the editor and returns a function that
    // opens it again. This lambda checks that text, cursor, undo history and the modified flag
    // come through that round trip; it serves text boxes, note boxes and remarks alike.
    const auto saveAndGoOn = [](View *view, QTextEdit *editor) {
        ASSERT_TRUE(editor && editor->isVisible());
        QTest::keyClicks(editor, "ad");
        QTest::keyClick(editor, Qt::Key_Left);
        const auto goOn = view->finishAnnotDrawing();
        EXPECT_FALSE(editor->isVisible());
        ASSERT_TRUE(goOn);
        // Stands for the save itself, which would leave the document unmodified.
        view->doc->changeDocStatus(false);
        goOn();
        ASSERT_TRUE(editor->isVisible());
        view->finishAnnotDrawing()();
        EXPECT_FALSE(view->doc->isModified()) << "nothing was typed since";
        // The two letters are taken back in one step, although the editor was closed and opened
        // twice since they were typed.
        QTest::keyClick(editor, Qt::Key_Z, Qt::ControlModifier);
        EXPECT_TRUE(editor->toPlainText().isEmpty()) << "what was typed before the save can be taken back";
        // An empty text box must also open again after a save. Remarks skip this step; the last
        // test shows that an insertion whose remark is emptied goes when typing ends.
        if (editor->objectName() == "annotText")
            view->finishAnnotDrawing()();
        ASSERT_TRUE(editor->isVisible()) << "also without a letter";
        QTest::keyClicks(editor, "ad");
        // Puts the cursor between the letters: after the save "bc" must land there and give
        // "abcd". A cursor set to the end would give "adbc", one set to the start "bcad".
        QTest::keyClick(editor, Qt::Key_Left);
        view->finishAnnotDrawing()();
        view->doc->changeDocStatus(false);
        QTest::keyClicks(editor, "bc");
        EXPECT_TRUE(view->doc->isModified()) << "else its button to save would stay grey";
        view->finishAnnotDrawing();
    };
    for (const char *kind : { "ofd", "pdf" }) {
        AnnotatedView view(pages(1), kind);
        view.choose(AnnotTextBox);
        drag(&view, view.seenAt(200, 300), view.seenAt(400, 360));
        saveAndGoOn(&view, view.findChild<QTextEdit *>("annotText"));
        view.choose(AnnotNoteBox);
        // Two clicks, yet the count below is 2 together with the text box: the first note, in
        // which nothing was typed, must leave nothing behind.
        for (int y : { 500, 550 })
            QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(300, y));
        saveAndGoOn(&view, view.findChild<QTextEdit *>("annotText"));
        ASSERT_EQ(view.count(), 2) << kind;
        for (const stAnnotProp &annot : view.annots->loadAnnot(1)) {
            EXPECT_EQ(view.annots->getAnnotProperty(annot.handle, 13).toString(), "abcd") << kind;
            EXPECT_TRUE(annot.visible) << kind;
        }
    }
    AnnotatedView view;
    view.resize(1200, 700);
    view.setReviseColumnVisible(true);
    view.choose(AnnotInsertion, ReviseCharacterTool);
    const QPointF letter = view.doc->textManager()->getText(1).value(3).rect.center();
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(letter.x(), letter.y()));
    saveAndGoOn(&view, view.findChild<QTextEdit *>("reviseRemark"));
    EXPECT_EQ(view.first().remark, "abcd");
    // The lambda has already finished the typing, so there is nothing to go on with and the
    // returned function is empty. Callers must test it before calling.
    EXPECT_FALSE(view.finishAnnotDrawing()) << "nobody types";
}

// By a panel or a host, while it is typed in.
TEST(AnnotTools, ATextBoxMayBeDeletedWhileItIsTypedIn)
{
    AnnotatedView view;
    view.choose(AnnotTextBox);
    drag(&view, view.seenAt(200, 300), view.seenAt(400, 360));
    auto *editor = view.findChild<QTextEdit *>("annotText");
    ASSERT_TRUE(editor);
    QTest::keyClicks(editor, "note");
    view.setMouseMode(HandTool);
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(220, 310));
    ASSERT_TRUE(editor->isVisible());
    // The deletion comes from outside the editor, which has to close at once. The call after it
    // must not store the text again and bring the box back.
    EXPECT_TRUE(view.annots->deleteAnnot(view.first().handle));
    EXPECT_FALSE(editor->isVisible());
    view.finishAnnotDrawing();
    EXPECT_EQ(view.count(), 0);
}

TEST(AnnotSelection, MovesWithTheMouseAndStaysOnThePage)
{
    AnnotatedView view;
    view.choose(AnnotRectangle);
    drag(&view, view.seenAt(200, 300), view.seenAt(280, 360));
    view.setMouseMode(HandTool);
    const QRectF before = view.first().rect;
    drag(&view, view.seenAt(240, 330), view.seenAt(290, 400)); // beside its lines
    EXPECT_EQ(view.first().rect, before);
    // The inside of an unselected rectangle doesn't react, but a click on its left line selects
    // it. The same drag from the middle then moves it by 50 and 70, to about (250, 370).
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 320));
    drag(&view, view.seenAt(240, 330), view.seenAt(290, 400));
    EXPECT_NEAR(view.first().rect.left(), before.left() + 50, 1.5);
    EXPECT_NEAR(view.first().rect.top(), before.top() + 70, 1.5);
    EXPECT_EQ(view.first().rect.size().toSize(), before.size().toSize());
    const QPointF corner = view.first().rect.bottomRight();
    // The lower right corner of a selected annotation is a handle: dragging it resizes and leaves
    // the upper left corner alone.
    drag(&view, view.seenAt(corner.x(), corner.y()), view.seenAt(corner.x() + 40, corner.y() + 30));
    EXPECT_NEAR(view.first().rect.width(), before.width() + 40, 1.5);
    // (290, 400) is inside the rectangle at its new place. The pointer goes far off the page, but
    // the annotation stops at the left edge.
    drag(&view, view.seenAt(290, 400), view.seenAt(-500, 400));
    EXPECT_NEAR(view.first().rect.left(), 0, 1.5);
    QTest::keyClick(&view, Qt::Key_Delete);
    EXPECT_EQ(view.count(), 0);
}

TEST(AnnotRights, ADocumentThatForbidsItStaysAsItIs)
{
    AnnotatedView view;
    view.doc->setDocProperty("PermsAnnot", false);
    int told = 0;
    QTimer answers;
    // A modal box runs its own event loop, so drag() would not return until someone closes it. The
    // repeating timer does that and counts the boxes, which shows that each attempt is answered
    // once.
    QObject::connect(&answers, &QTimer::timeout, [&] {
        if (auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget())) {
            ++told;
            box->close();
        }
    });
    answers.start(10);
    view.choose(AnnotLine);
    drag(&view, view.seenAt(200, 300), view.seenAt(280, 360));
    EXPECT_EQ(told, 1);
    // Marking text goes by another tool than drawing shapes and has to ask for the right as well.
    view.choose(AnnotHighlight, MarkTextTool);
    drag(&view, view.seenAt(78, 80), view.seenAt(200, 85));
    EXPECT_EQ(told, 2);
    EXPECT_EQ(view.count(), 0);
}

TEST(AnnotRights, ASealThatLeavesCommentsOpenAsksNothing)
{
    View view(signedOfdOf(pages(1)), "ofd"); // its signature covers nothing
    stAnnotParam style;
    style.type = AnnotLine;
    view.doc->annotManager()->setAnnotStyle(&style);
    view.setMouseMode(AnnotTool);
    bool asked = false;
    // Runs as soon as events are processed, thus also within a box's own loop. Closing the box
    // lets the test fail instead of hanging.
    QTimer::singleShot(0, &view, [&] {
        asked = QApplication::activeModalWidget();
        if (asked)
            QApplication::activeModalWidget()->close();
    });
    drag(&view, QPoint(200, 300), QPoint(300, 400));
    EXPECT_EQ(view.doc->annotManager()->loadAnnot(1).size(), 1);
    EXPECT_FALSE(asked);
}

// A comment on a crowded page costs no more than on an empty one, and moving it draws no page.
TEST(AnnotSelection, StaysFluentAmongManyAnnotations)
{
    AnnotatedView view;
    // Drags the rectangle by its left line in 30 moves and returns a frame time in milliseconds.
    // The events are sent directly and the viewport repaints at once, so the time includes the
    // painting and no moves are merged.
    const auto slowFrame = [&] {
        QTest::mousePress(view.viewport(), Qt::LeftButton, {}, view.seenAt(200, 320));
        QVector<qint64> frames;
        for (int i = 0; i < 30; ++i) {
            QElapsedTimer frame;
            frame.start();
            QMouseEvent move(
                QEvent::MouseMove, view.seenAt(200 + i * 3, 320 + i * 2), Qt::NoButton, Qt::LeftButton, {});
            QApplication::sendEvent(view.viewport(), &move);
            view.viewport()->repaint();
            frames.append(frame.elapsed());
        }
        QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, view.seenAt(287, 378));
        std::sort(frames.begin(), frames.end());
        // Of the 30 sorted times this is the third longest; the two above it are ignored.
        return frames[27]; // others use the machine, too
    };
    view.style.type = AnnotLine;
    // The 2000 lines fill x from 20 to 109 and y from 500 to 719, since i = 1999 starts at (69,
    // 699) and ends at (109, 719). They are clear of the rectangle but share its page.
    for (int i = 0; i < 2000; ++i)
        view.annots->addAnnotation(
            { QPoint(20 + i % 50, 500 + i / 10), QPoint(60 + i % 50, 520 + i / 10) }, 1);
    view.choose(AnnotRectangle);
    QElapsedTimer adding;
    adding.start();
    drag(&view, view.seenAt(200, 300), view.seenAt(280, 360));
    EXPECT_LT(adding.elapsed(), 50);
    view.setMouseMode(HandTool);
    EXPECT_LT(slowFrame(), 50);
    // The rectangle was added last, so it is last in the list. The drag ended 87 units to the
    // right of its start, and a left edge beyond 260 shows that it really moved.
    EXPECT_GT(view.annots->loadAnnot(1).last().rect.left(), 260);
}

TEST(AnnotTools, ShowEveryStrokeAndLetterUntilThePageHasIt)
{
    AnnotatedView view;
    view.setZoomMode(FreeZoom);
    // At this scale page points mostly fall between pixels, so errors of rounding come to light.
    view.doc->setScale(1.3f);
    view.gotoPage(1);
    view.choose(AnnotPen);
    // Drawn without a pause between them, and each is an annotation of its own: with the text box
    // below they make 4.
    for (int i = 0; i < 3; ++i)
        drag(&view, view.seenAt(240, 40 + i * 20), view.seenAt(290, 40 + i * 20));
    const QImage seen = view.viewport()->grab().toImage(); // no new picture of the page has come
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(seen.pixel(view.seenAt(265, 40 + i * 20)), QColor(Qt::red).rgb()) << i;

    // Large letters, so that the row of pixels halfway down the box, which is counted below, cuts
    // through them.
    view.style.fontsize = 40;
    view.choose(AnnotTextBox);
    const QRect box(view.seenAt(100, 200), view.seenAt(300, 280));
    drag(&view, box.topLeft(), box.bottomRight());
    view.findChild<QTextEdit *>("annotText")->setPlainText("MMM");
    view.finishAnnotDrawing();
    ASSERT_EQ(view.count(), 4);
    const QImage typed = view.viewport()->grab(box).toImage();
    int letters = 0;
    for (int x = 0; x < typed.width(); ++x)
        letters += typed.pixel(x, typed.height() / 2) != QColor(Qt::white).rgb();
    EXPECT_GT(letters, 10);
    view.choose(AnnotPen);

    // Nor is it rounded in the document.
    const QPoint from = view.seenAt(240.4, 100), to = view.seenAt(290.4, 140);
    drag(&view, from, to);
    // The expected place is worked out from the rounded pixel, not from 240.4, so rounding in
    // seenAt() doesn't matter. The rect begins 11 units left of the stroke, and a tolerance of 0.1
    // would not let through a point rounded to whole units.
    EXPECT_NEAR(
        view.annots->loadAnnot(1).last().rect.left(), view.viewportToPagePoint(1, from).x() - 11, 0.1);
}

TEST(Revisions, StandBesideThePageAndAreFoundInOrder)
{
    AnnotatedView view;
    view.setReviseColumnVisible(true);
    // Makes a deletion mark from a character built by hand, so that its page and height can be
    // chosen freely.
    const auto mark = [&](int page, double y) {
        stTextChar character;
        character.page = page;
        character.code = 'x';
        character.rect = QRectF(100, y, 20, 15);
        view.annots->addHighLightAnnot({ character }, AnnotDeletion);
    };
    // Added against the reading order. Stepping has to go by page and height, not by age: two
    // marks on page 1, then the one on page 2, then page 1 again.
    mark(2, 100);
    mark(1, 400);
    mark(1, 100);
    QList<QPair<int, int>> seen;
    QObject::connect(&view, &IKWDocViewScene::currentPageChanged, [] {});
    for (int i = 0; i < 4; ++i) {
        view.layer<KWDocViewRevise>()->step(1);
        seen.append({ view.currentPage(), 0 });
    }
    EXPECT_EQ(seen[0].first, 1);
    EXPECT_EQ(seen[2].first, 2);
    EXPECT_EQ(seen[3].first, 1) << "round the document";
}

TEST(Revisions, ANewNoteIsWrittenOnItsOwnCardWhateverStandsThere)
{
    AnnotatedView view;
    view.resize(1200, 700);
    view.choose(AnnotInsertion, ReviseCharacterTool);
    const auto click = [&](QPointF place) {
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(place.x(), place.y()));
    };
    const stTextChars text = view.doc->textManager()->getText(1);
    // The mark is stored although no editor opens for it, and it stays with an empty remark.
    click(text.value(3).rect.center()); // nobody writes while the cards are hidden
    click({ 700, 1000 });
    ASSERT_EQ(view.count(), 1) << "there is no text";
    view.setReviseColumnVisible(true);
    // Typing must go to the card of this new mark and not to that of the older, empty one; the two
    // remarks are compared below.
    click(text.value(20).rect.center());
    auto *editor = view.findChild<QTextEdit *>("reviseRemark");
    ASSERT_TRUE(editor->isVisible());
    QTest::keyClicks(editor, "new");
    view.finishAnnotDrawing();
    EXPECT_EQ(view.annots->loadAnnot(1).value(0).remark, "");
    EXPECT_EQ(view.annots->loadAnnot(1).value(1).remark, "new");
}

TEST(Revisions, WhoMayNotWriteRemarksReadsThem)
{
    AnnotatedView view;
    view.resize(1200, 700);
    const stTextChars text = view.doc->textManager()->getText(1);
    // Mark and remark are written while this is still allowed; the rights are withdrawn
    // afterwards.
    ASSERT_TRUE(view.annots->addHighLightAnnot(text.mid(0, 2), AnnotCorrection));
    ASSERT_TRUE(view.annots->setAnnotRemark(view.first().handle, "kept"));
    view.doc->setDocProperty("PermsAnnot", false);
    view.doc->setDocProperty("PermsExport", false);
    view.setReviseColumnVisible(true);
    QTest::qWait(20); // the cards follow
    // The card stands to the right of the page, so the point is 100 units beyond the page's width
    // and a little below the top of its mark. The editor still opens, but for reading.
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {},
        view.pagePointToViewport(1, { view.doc->pageSize(1).width() + 100.0, view.first().rect.top() + 30 })
            .toPoint());
    auto *editor = view.findChild<QTextEdit *>("reviseRemark");
    ASSERT_TRUE(editor->isVisible());
    QTest::keyClicks(editor, "typed");
    editor->selectAll();
    // Emptied first, so that a copy made without the right to export would show up.
    QGuiApplication::clipboard()->clear();
    QTest::keyClick(editor, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "");
    EXPECT_EQ(editor->toPlainText(), "kept");
}

TEST(Revisions, HaveRoomForAllThatANoteSays)
{
    AnnotatedView view;
    const stTextChars text = view.doc->textManager()->getText(1);
    ASSERT_TRUE(view.annots->addHighLightAnnot(text.mid(0, 2), AnnotCorrection));
    // Stores a remark and returns the height of the first card's body when laid out with it.
    const auto room = [&](const QString &remark) {
        view.annots->setAnnotRemark(view.first().handle, remark);
        const auto top = [](const QRectF &rect) { return rect.top(); };
        return reviseCards(view.annots, 1, 1000, nullptr, top).value(0).body().height();
    };
    // A short remark fits into the room a card has anyway. The long one has 280 characters and
    // must make the card grow.
    EXPECT_EQ(room("短"), room(""));
    EXPECT_GT(room(QString("这一段需要改写").repeated(40)), room("短") + 100);
}

TEST(Revisions, TheCurrentCardStandsBesideItsMark)
{
    AnnotatedView view;
    const stTextChars text = view.doc->textManager()->getText(1);
    // Seven marks at one height want their cards at the same place, so the cards have to give way
    // to each other.
    for (int i = 0; i < 7; ++i) // all on one line
        ASSERT_TRUE(view.annots->addHighLightAnnot(text.mid(i, 1), AnnotCorrection));
    const auto top = [](const QRectF &rect) { return rect.top(); };
    for (const stAnnotProp &mark : view.annots->loadAnnot(1)) {
        // Each mark is the current one in turn. Its card keeps the place beside the mark and the
        // others are pushed away: with the fourth current, three stand above it and three below,
        // in order and without overlapping.
        const QVector<ReviseCard> cards = reviseCards(view.annots, 1, 1000, mark.handle, top);
        ASSERT_EQ(cards.size(), 7);
        for (int i = 0; i < 7; ++i) {
            if (cards[i].mark.handle == mark.handle) {
                EXPECT_NEAR(cards[i].place.top(), mark.rect.top(), 1);
            }
            EXPECT_TRUE(i == 0 || cards[i].place.top() >= cards[i - 1].place.bottom());
        }
    }
}

TEST(Revisions, MovedTextIsFoundWhereItsPageStandsNow)
{
    AnnotatedView view(pages(4));
    view.resize(1200, 900);
    view.setReviseColumnVisible(true);
    const stTextChars text = view.doc->textManager()->getText(1), other = view.doc->textManager()->getText(2);
    kwpw_annot *moved = view.annots->addHighLightAnnot(text.mid(0, 2), AnnotMovedOut);
    const QPoint place = other.value(3).rect.center().toPoint();
    ASSERT_TRUE(moved && view.annots->addMoveInRevise(moved, place.x(), place.y(), 2));
    // Puts page 4 in second place, so the order becomes 1, 4, 2, 3 and the old page 2, where the
    // text was moved to, is now page 3. A page number remembered from before would lead to the
    // wrong page.
    ASSERT_TRUE(view.doc->movePage(4, 2));
    QTest::qWait(20); // the cards follow
    view.gotoPage(1);
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {},
        view.pagePointToViewport(1, { view.doc->pageSize(1).width() + 100.0, view.first().rect.top() + 60 })
            .toPoint());
    EXPECT_EQ(view.currentPage(), 3);
}

TEST(AnnotList, ShowsHidesAndFollowsTheDocument)
{
    AnnotatedView view;
    view.choose(AnnotRectangle);
    drag(&view, view.seenAt(200, 300), view.seenAt(280, 360));
    KWAnnotView list(&view, nullptr);
    list.show();
    list.refreshView();
    auto *tree = list.findChild<KWTreeWidget *>();
    ASSERT_EQ(tree->topLevelItemCount(), 1);
    QTreeWidgetItem *item = tree->topLevelItem(0)->child(0);
    EXPECT_EQ(item->text(0), "张三");
    EXPECT_TRUE(view.annots->setAnnotRemark(view.first().handle, "看这里"));
    // The item fetched earlier is still used here, so a changed remark must update it in place and
    // not rebuild the tree.
    EXPECT_EQ(item->toolTip(0), "看这里");
    // Setting the state from code doesn't emit itemClicked, so the signal a real click would cause
    // is sent by hand.
    item->setCheckState(0, Qt::Unchecked);
    emit tree->itemClicked(item, 0);
    EXPECT_FALSE(view.first().visible);
    EXPECT_TRUE(view.annots->deleteAnnot(view.first().handle));
    // The top item goes along with its last annotation. The item fetched before must not be used
    // any more.
    EXPECT_EQ(tree->topLevelItemCount(), 0) << "no handle outlives its annotation";
}

TEST(AnnotProperties, WriteOnlyWhatWasChanged)
{
    AnnotatedView view;
    view.choose(AnnotRectangle);
    drag(&view, view.seenAt(200, 300), view.seenAt(280, 360));
    // A text field gives line ends back as "\n", so comparing its text directly with this remark
    // would find a change nobody made.
    ASSERT_TRUE(view.annots->setAnnotRemark(view.first().handle, "one\rtwo")); // as others end lines
    // Leaves the document unmodified, so that the flag tells whether the dialog wrote anything.
    ASSERT_TRUE(view.doc->save());
    AnnotPropSettingDlg(view.first(), &view).accept();
    EXPECT_FALSE(view.doc->isModified());
    AnnotPropSettingDlg dialog(view.first(), &view);
    dialog.findChild<QTextEdit *>()->setPlainText("看这里");
    dialog.accept();
    EXPECT_EQ(view.first().remark, "看这里");
    EXPECT_TRUE(view.doc->isModified());
}

TEST(Revisions, ANewNoteIsWrittenAtOnceAndAnEmptyOneGoes)
{
    AnnotatedView view;
    view.resize(1200, 700);
    view.setReviseColumnVisible(true);
    view.choose(AnnotInsertion, ReviseCharacterTool);
    const stTextChars text = view.doc->textManager()->getText(1);
    const QPointF letter = text.value(3).rect.center();
    auto *editor = view.findChild<QTextEdit *>("reviseRemark");
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(letter.x(), letter.y()));
    ASSERT_EQ(view.count(), 1);
    EXPECT_TRUE(editor->isVisible() && editor->hasFocus());
    QTest::keyClicks(editor, "add this");
    const QPointF next = text.value(20).rect.center();
    // The first note loses the focus and must be stored by that. The second one is still empty
    // when the late events run, and they must not remove it as an abandoned note.
    view.setFocus(); // as a click on the page does
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.seenAt(next.x(), next.y()));
    QTest::qWait(20);
    ASSERT_EQ(view.count(), 2) << "the second one is not taken for finished";
    // Ending an empty new note removes its mark too, so the first one alone is left.
    QTest::keyClick(editor, Qt::Key_Escape);
    ASSERT_EQ(view.count(), 1) << "it says nothing";
    EXPECT_EQ(view.first().remark, "add this");
    QTest::qWait(20); // the cards follow
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {},
        view.pagePointToViewport(1, { view.doc->pageSize(1).width() + 100.0, letter.y() + 30 }).toPoint());
    ASSERT_TRUE(editor->isVisible());
    // Emptying an older insertion note and finishing deletes it as well, whereas a text box would
    // keep its former text.
    editor->clear();
    view.finishAnnotDrawing();
    EXPECT_EQ(view.count(), 0);
}
