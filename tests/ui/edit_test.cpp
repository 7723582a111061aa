// Text typed on a page, in place of what stands there.
#include <QClipboard>
#include <QMimeData>
#include <QRegularExpression>
#include <QTextBlock>
#include <QTextDocument>
#include <QTimer>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocObjectManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocTextManager.h"
#include "tests/ui/painted.h"
#include "tests/ui/view.h"
#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/edit/KWTextEdit.h"
#include "ui/edit/KWTextObjectEditor.h"

namespace {

// Drives the text editor on page 1 as a user would and then compares what the page, its marks and
// its outline hold. A test builds a small file, double clicks a letter to open the edit, types or
// presses keys, and ends the edit with finishAnnotDrawing(), another tool or a click elsewhere.
// Those write the text to the page, while Escape drops it. What finishAnnotDrawing() returns opens
// the edit again where the user was, so calling it at once plays a save in the middle of typing.
// Letters are measured in pixels at 96 to the inch, the made files in millimetres, hence the
// factor 96 / 25.4.
class EditedView : public View {
public:
    explicit EditedView(const QByteArray &file = ofdOf({ "one line\nanother" }))
        : View(file, "ofd")
        , scene(new KWFixedDocEditScene(this))
        , text(new KWTextObjectEditor(scene))
    {
        addLayer(scene);
        setMouseMode(EditObjectTool);
    }

    // Reads the page anew at each call, so a list taken before an edit keeps the old places and
    // can be compared with one taken after it.
    stTextChars characters() { return doc->textManager()->getText(1); }
    // Joins the letters without line breaks, so "one line" above "another" reads "one
    // lineanother". Tests pass an index found in this string on to open(), which is right as long
    // as the list holds no line break before it and each letter takes one QChar.
    QString pageText()
    {
        QString all;
        // fromUcs4() reads four bytes at the address it is given, so code has to stay a 32-bit
        // value for this cast.
        for (const stTextChar &character : characters())
            all += character.code == '\n'
                ? QString()
                : QString::fromUcs4(reinterpret_cast<const uint *>(&character.code), 1);
        return all;
    }
    // Double clicks the character of that number on the page.
    void open(int number = 0)
    {
        // The number must be one of the list, as at() does not check it in release builds. An
        // indexOf() that finds nothing gives -1 and must not get here.
        const QPointF place = characters().at(number).rect.center();
        QTest::mouseDClick(viewport(), Qt::LeftButton, {}, pagePointToViewport(1, place).toPoint());
    }
    void typeAtEnd(const QString &typed)
    {
        // In a helper, ASSERT_TRUE leaves the helper alone and the test runs on. A test that uses
        // text->edit() afterwards without having checked it would then follow a null pointer.
        ASSERT_TRUE(text->edit());
        // Ctrl+End moves the cursor of the edit itself. The copy taken after it starts there, and
        // has to be handed back once the text is in, for textCursor() returns a copy.
        QTest::keyClick(text->edit(), Qt::Key_End, Qt::ControlModifier);
        QTextCursor cursor = text->edit()->textCursor();
        cursor.insertText(typed); // as from an input method
        text->edit()->setTextCursor(cursor);
    }

    // Has to be declared before text: members are made in the order of their declaration, and text
    // is made from scene.
    KWFixedDocEditScene *scene;
    KWTextObjectEditor *text;
};

} // namespace

// Edits the same line at several zooms and turns. The letters that were there must keep their
// places on the page, which do not depend on how it is shown.
TEST(EditText, ChangesTheTextHoweverThePageIsShown)
{
    const struct {
        float zoom;
        int rotation;
    } cases[] = { { 1, 0 }, { 2.5f, 0 }, { 1, 90 }, { 1.3f, 270 } };
    for (const auto &shown : cases) {
        EditedView view;
        view.setZoomMode(FreeZoom);
        view.doc->setScale(shown.zoom);
        view.doc->setRotate(shown.rotation);
        // Brings the first line into the window, as the double click needs a place that can be
        // seen: its corner is put 300 pixels from the left and 200 from the top. Near the edge of
        // the page the difference would be negative, so it stops at 0.
        const QPoint corner = view.pagePointToPixels(1, { 100, 90 }).toPoint();
        view.gotoPage(1, qMax(0, corner.x() - 300), qMax(0, corner.y() - 200));
        const stTextChars before = view.characters();
        view.open();
        ASSERT_TRUE(view.text->edit());
        view.typeAtEnd("s 中文");
        // Asked while the edit is still open: typing alone has to mark the document as changed,
        // before anything is written to the page.
        EXPECT_TRUE(view.doc->isModified()) << "else it could not be saved";
        view.finishAnnotDrawing();
        EXPECT_FALSE(view.text->edit());
        EXPECT_EQ(view.pageText().toStdString(), "one lines 中文another") << shown.rotation;
        const stTextChars after = view.characters();
        // The first eight letters are "one line", which was there before. Then come s at 8, the
        // blank at 9, 中 at 10 and 文 at 11.
        for (int i = 0; i < 8; ++i) {
            EXPECT_NEAR(after[i].rect.left(), before[i].rect.left(), 0.2) << i;
            EXPECT_NEAR(after[i].rect.top(), before[i].rect.top(), 0.2) << i;
        }
        // Both Chinese letters need their full width. Were the second drawn over the first, the
        // text would still read right and only this check would tell.
        EXPECT_GT(after[11].rect.left(), after[10].rect.left() + 10);
        // What was added must stand in the line it was typed into, not in one of its own.
        EXPECT_NEAR(after[11].rect.top(), before[0].rect.top(), 0.5);
    }
}

// A save closes the edit for a moment. Whoever is typing must find it open again with the cursor
// behind his last letter, three times in a row.
TEST(EditText, WhoSavesWhileHeTypesGoesOnWhereHeWas)
{
    for (int rotation : { 0, 90 }) {
        EditedView view;
        view.doc->setRotate(rotation);
        view.open(1);
        ASSERT_TRUE(view.text->edit());
        // Middle, near the end and beginning. "one line" becomes "onex line", then with x at 8
        // "onex linxe", then with x at 0 "xonex linxe".
        for (int at : { 3, 8, 0 }) {
            QTextCursor cursor = view.text->edit()->textCursor();
            cursor.setPosition(at);
            cursor.insertText("x");
            view.text->edit()->setTextCursor(cursor);
            // Ends the edit and gives back the way to go on. It has to be checked before it is
            // called, as there may be nothing to go on with.
            const auto goOn = view.finishAnnotDrawing();
            EXPECT_FALSE(view.text->edit());
            ASSERT_TRUE(goOn);
            goOn();
            ASSERT_TRUE(view.text->edit()) << at;
            // The letter went in at this position, so the cursor belongs one behind it. The count
            // is that of the whole text, which was read from the page again in between.
            EXPECT_EQ(view.text->edit()->textCursor().position(), at + 1) << rotation;
        }
        view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText().toStdString(), "xonex linxeanother");
    }
}

// The reopened edit must find its own text by itself, even where a drawn line runs through the
// letters and could part them.
TEST(EditText, WhoSavesGoesOnInHisTextThoughALineCrossesIt)
{
    // "g 5 4" stands for five steps of 4 mm, so the letters begin at 20, 24, 28, 32 and 36 mm. The
    // drawn line starts at 44 mm at the height of the letters, and the typed n's run into it.
    EditedView view(ofdOfObjects("<ofd:TextObject ID=\"10\" Boundary=\"20 50 40 10\" Font=\"2\" "
                                 "Size=\"8\"><ofd:TextCode X=\"0\" Y=\"7\" "
                                 "DeltaX=\"g 5 4\">first</ofd:TextCode></ofd:TextObject>"
                                 "<ofd:PathObject ID=\"12\" Boundary=\"44 54 50 1\" "
                                 "LineWidth=\"0.3\"><ofd:AbbreviatedData>M 0 0.5 L 50 0.5"
                                 "</ofd:AbbreviatedData></ofd:PathObject>"));
    view.open();
    // The second round starts from what the first one wrote, with four n's already across the
    // line. Had that been split, the edit would hold a part of the word.
    for (const char *all : { "firstnnnn", "firstnnnnnnnn" }) {
        view.typeAtEnd("nnnn");
        view.finishAnnotDrawing()();
        ASSERT_TRUE(view.text->edit());
        EXPECT_EQ(view.text->edit()->document()->toPlainText().toStdString(), all);
    }
}

// A blink that painted the whole edit would be wasteful, so the painted area is caught and
// measured.
TEST(EditText, OnlyTheCursorIsPaintedWhenItBlinks)
{
    const int usual = QApplication::cursorFlashTime();
    // The flash time counts for the whole program. It is put back before the checks, so that later
    // tests run with the usual one.
    QApplication::setCursorFlashTime(20);
    EditedView view;
    view.open();
    Painted painted(view.text->edit()->viewport());
    // Opening paints the edit as a whole. That is waited for and thrown away, and what the next
    // 100 ms bring, some five blinks of 20 ms, is measured.
    QTest::qWait(50);
    painted.take();
    QTest::qWait(100);
    QApplication::setCursorFlashTime(usual);
    const QRect area = painted.take().boundingRect();
    // Without this an empty area would pass the next check, though the cursor had not blinked at
    // all.
    EXPECT_GT(area.width(), 0);
    EXPECT_LT(area.width(), view.text->edit()->width() / 2);
}

// Undo and redo must outlive the saves in between, though each save closes the edit and opens
// another one. Runs once for each of two ways to build the file.
TEST(EditText, WhatWasTypedBeforeASaveCanBeTakenBack)
{
    for (const QByteArray &file : { ofdOf({ "one line\nanother" }), unitOfdOf("one line\nanother") }) {
        EditedView view(file);
        // Plays a save by the program: the text goes to the page, the edit comes back, and the
        // document counts as unchanged from here on.
        const auto save = [&] {
            view.finishAnnotDrawing()();
            view.doc->changeDocStatus(false);
            ASSERT_TRUE(view.text->edit());
        };
        const auto press = [&](int key) {
            QTest::keyClick(view.text->edit(), Qt::Key(key), Qt::ControlModifier);
        };
        const auto typed = [&] { return view.text->edit()->document()->toPlainText().toStdString(); };
        view.open();
        view.typeAtEnd("s");
        save();
        view.typeAtEnd(" more");
        save();
        // A save without typing must not add a step, or the next Ctrl+Z would seem to do nothing.
        save(); // nothing was typed
        press(Qt::Key_Z);
        EXPECT_EQ(typed(), "one lines");
        // The save had cleared the mark. Going back makes the text differ from what was saved, so
        // the mark must return.
        EXPECT_TRUE(view.doc->isModified());
        press(Qt::Key_Z);
        EXPECT_EQ(typed(), "one line");
        // The history ends at the text the page had at first. One more step must change nothing,
        // and must not empty the edit.
        press(Qt::Key_Z);
        EXPECT_EQ(typed(), "one line") << "there is no more";
        press(Qt::Key_Y);
        EXPECT_EQ(typed(), "one lines");
        // Takes back the s once more, so that " again" is added to "one line" and not to "one
        // lines".
        press(Qt::Key_Z);
        view.typeAtEnd(" again");
        view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText().toStdString(), "one line againanother");
        view.open();
        // Six times End and Backspace take away the six characters of " again".
        for (int i = 0; i < 6; ++i)
            QTest::keyClick(view.text->edit(), Qt::Key_End),
                QTest::keyClick(view.text->edit(), Qt::Key_Backspace);
        // Choosing another tool ends the edit and keeps its text, as finishAnnotDrawing() does.
        view.setMouseMode(HandTool);
        EXPECT_EQ(view.pageText().toStdString(), "one lineanother");
        EXPECT_TRUE(view.doc->isModified()) << "the file says something else";

        view.setMouseMode(EditObjectTool);
        // Taken before the line is emptied, as afterwards no letter is left to tell where it
        // stood.
        const QRectF place = view.characters().first().rect;
        view.open();
        press(Qt::Key_A);
        QTest::keyClick(view.text->edit(), Qt::Key_Delete);
        // Nothing of the line is left on the page now, yet save() demands that the edit is still
        // open, so that the user can go on in the empty place.
        save();
        EXPECT_EQ(view.pageText().toStdString(), "another");
        QTest::keyClicks(view.text->edit(), "new");
        view.finishAnnotDrawing();
        // The new word comes last in the page's text, though it stands above "another". The next
        // check asks for its height, which must be that of the deleted line.
        EXPECT_EQ(view.pageText().toStdString(), "anothernew");
        EXPECT_NEAR(view.characters().last().rect.top(), place.top(), 3);
    }
}

// Lines are as high as their largest letters: one that shrinks and grows again takes no step of its own.
TEST(EditText, WhatWasDeletedInALineComesBackAsAWhole)
{
    // Makes a text object of one size at a given left edge. The pieces differ in size but share a
    // top and a baseline, so they form one line.
    const auto piece = [](const char *id, const char *left, const char *size, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + left + " 20 40 9\" Font=\"2\" Size=\""
            + size + "\"><ofd:TextCode X=\"0\" Y=\"7\">" + letters + "</ofd:TextCode></ofd:TextObject>";
    };
    // The number is of size 7 between pieces of size 5, so it sets the height of the line.
    // Deleting it makes the line lower, and taking that back makes it higher again.
    EditedView view(ofdOfObjects(piece("3", "20", "5", "电话 ") + piece("4", "31.5", "7", "139") + piece("5", "43.5", "5", "。")));
    view.open();
    ASSERT_TRUE(view.text->edit());
    const QString before = view.text->edit()->document()->toPlainText();
    EXPECT_TRUE(before.contains("139。")) << before.toStdString();
    QTest::keyClick(view.text->edit(), Qt::Key_End);
    // Six letters from the end take away the full stop and the larger 139, so the height of the
    // line changes on the way.
    for (int i = 0; i < 6; ++i)
        QTest::keyClick(view.text->edit(), Qt::Key_Backspace);
    EXPECT_EQ(view.text->edit()->document()->toPlainText().size(), before.size() - 6);
    // Twelve is twice the number of deletions. What is too many must do nothing, and if the change
    // of height had steps of its own, the text would still have to come back whole.
    for (int i = 0; i < 12; ++i)
        QTest::keyClick(view.text->edit(), Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(view.text->edit()->document()->toPlainText().toStdString(), before.toStdString());
}

// Highlights and underlines are kept by their place on the page. When letters are put between
// them, the marks must move and grow with their words, and go back when the typing is taken back.
TEST(EditText, MarksStayOnTheirWords)
{
    for (const int rotation : { 0, 90 }) {
        EditedView view;
        view.doc->setRotate(rotation);
        IKWDocAnnotManager *const annots = view.doc->annotManager();
        stAnnotParam style;
        // The manager gets the address of a local variable. style is gone before view is, so the
        // address is taken back at the end of the round.
        annots->setAnnotStyle(&style);
        // Says which letters lie in each mark, by their centres, with a bar behind each mark:
        // "one|line|another|" are three marks.
        const auto marked = [&] { // letters of the page
            QString words;
            for (const stAnnotProp &mark : annots->loadAnnot(1)) {
                for (const stTextChar &letter : view.characters())
                    if (mark.rect.contains(letter.rect.center()))
                        words += QChar(letter.code);
                words += '|';
            }
            return words.toStdString();
        };
        // Counted in "one lineanother": 0 to 2 is "one", 4 to 7 "line" and 8 to 14 "another". The
        // blank at 3 belongs to no mark.
        annots->addHighLightAnnot(view.characters().mid(0, 3), AnnotHighlight);
        annots->addHighLightAnnot(view.characters().mid(4, 4), AnnotUnderline);
        annots->addHighLightAnnot(view.characters().mid(8, 7), AnnotHighlight);
        ASSERT_EQ(marked(), "one|line|another|");
        view.open(1);
        ASSERT_TRUE(view.text->edit());
        QTextCursor cursor = view.text->edit()->textCursor();
        cursor.setPosition(2);
        // Goes in at 2, within the first mark, so that mark has to grow to "onmmme" while the
        // second one moves along unchanged.
        cursor.insertText("mmm");
        const auto goOn = view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText().toStdString(), "onmmme lineanother");
        EXPECT_EQ(marked(), "onmmme|line|another|") << rotation;
        const QImage page = view.doc->getPageImage(1, QRectF());
        // Letter 4 is the last m that was typed. The corner of its box shows the highlight without
        // the strokes of the letter.
        const QPointF last = view.characters().at(4).rect.bottomRight() - QPointF(1, 1);
        // White has a blue of 255, so less than 200 means that colour was laid there. For the
        // turned page the limit is 256, which holds for any pixel, so the place is judged at
        // rotation 0.
        EXPECT_LT(qBlue(page.pixel(rotation ? QPoint(0, 0) : last.toPoint())), rotation ? 256 : 200)
            << "drawn there, too";
        ASSERT_TRUE(goOn);
        goOn();
        view.typeAtEnd("!");
        // The first step takes back the "!", the second the "mmm" from before the save. The marks
        // must shrink with that.
        QTest::keyClick(view.text->edit(), Qt::Key_Z, Qt::ControlModifier);
        QTest::keyClick(view.text->edit(), Qt::Key_Z, Qt::ControlModifier);
        view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText().toStdString(), "one lineanother");
        EXPECT_EQ(marked(), "one|line|another|") << rotation;
        annots->setAnnotStyle(nullptr);
    }
}

// An entry of the outline that says the same as the edited line takes over its new words, at each
// save and also after an undo.
TEST(EditText, TheOutlineSaysWhatTheHeadingSays)
{
    EditedView view;
    IKWDocOutline *root = view.doc->outlineManager()->root();
    // The heading hangs below the other entry, so it has to be looked for deeper than the first
    // level.
    IKWDocOutline *other = root->addDown("another"), *heading = other->addDown("one line");
    // Both get page 1 without a place, so their titles are what tells them apart.
    ASSERT_TRUE(other->relocate(1, {}) && heading->relocate(1, {}));
    view.open();
    view.typeAtEnd("r");
    view.finishAnnotDrawing()();
    EXPECT_EQ(heading->title(), "one liner");
    view.typeAtEnd(" more");
    view.finishAnnotDrawing()();
    EXPECT_EQ(heading->title(), "one liner more");
    QTest::keyClick(view.text->edit(), Qt::Key_Z, Qt::ControlModifier);
    view.finishAnnotDrawing();
    EXPECT_EQ(heading->title(), "one liner");
    EXPECT_EQ(view.pageText().toStdString(), "one lineranother");
    EXPECT_EQ(other->title(), "another");
}

// Where two entries have the same title, the place they point to decides which one belongs to the
// edited line.
TEST(EditText, OfHeadingsOfTheSameWordsOneEntryChanges)
{
    EditedView view(ofdOf({ "reason\nbetween\nreason" }));
    IKWDocOutline *root = view.doc->outlineManager()->root();
    const stTextChars characters = view.characters();
    // The first entry points to the first letter of the page, the second to the last one, so they
    // lie at the heights of the first and the third line.
    for (const stTextChar &first : { characters.first(), characters.last() })
        ASSERT_TRUE(root->addDown("reason")->relocate(1, first.rect.topLeft()));
    // Opens the third line by its last letter.
    view.open(characters.size() - 1);
    view.typeAtEnd("s");
    view.finishAnnotDrawing();
    EXPECT_EQ(root->child(0)->title(), "reason");
    EXPECT_EQ(root->child(1)->title(), "reasons");
}

// The small raised 2 of "25 m²" is an object of its own. When words are put before it, it has to
// move along and stay raised.
TEST(EditText, RaisedLettersStayWithTheirLine)
{
    const auto text = [](const char *id, const char *place, const char *size, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + place + "\" Font=\"2\" Size=\""
            + size + "\"><ofd:TextCode X=\"0\" Y=\"" + size + "\">" + letters
            + "</ofd:TextCode></ofd:TextObject>";
    };
    EditedView view(ofdOfObjects(text("11", "20 20 8 5", "4", "25 m") + text("12", "28 20 2 3", "2.4", "2")
        + text("13", "30 20 9 5", "4", "wide")));
    // Finds the raised 2 by its height: 2.4 mm are about 9 pixels and 4 mm about 15.1, so a limit
    // of 15 passes over the 2 of "25". Without one it gives an empty rectangle, and the checks
    // below fail.
    const auto two = [&] {
        for (const stTextChar &character : view.characters())
            if (character.code == '2' && character.rect.height() < 15)
                return character.rect;
        return QRectF();
    };
    const QRectF before = two();
    view.open();
    EXPECT_EQ(view.text->edit()->document()->toPlainText().toStdString(), "25 m2wide");
    // A cursor made from the document stands at its beginning, so the words go before "25 m".
    QTextCursor(view.text->edit()->document()).insertText("about ");
    view.finishAnnotDrawing();
    EXPECT_GT(two().left(), before.left() + 30) << "it goes with the word before it";
    EXPECT_NEAR(two().top(), before.top(), 0.5);
}

// The places of a hit are those of the old text. After an edit it must be dropped and the search
// must begin again from the top.
TEST(EditText, WhatWasFoundIsLookedForAnew)
{
    EditedView view;
    ASSERT_EQ(view.findText("line", false, false, false), 0);
    view.open();
    view.typeAtEnd("s and lines");
    view.finishAnnotDrawing();
    EXPECT_TRUE(view.selectedText().isEmpty()) << "it may stand elsewhere";
    // There are two hits now, in "lines and lines". The first search finds the one at the
    // beginning, the second the one that was typed, which lies further to the right.
    for (int hit = 0; hit < 2; ++hit)
        EXPECT_EQ(view.findText("line", false, false, false), 0) << hit;
    EXPECT_GT(view.selectedText().first().rect.left(), 150) << "the new one";
}

// A tab in inserted text and the Tab key must both end up as four blanks on the page.
TEST(EditText, WritesTabsAsBlanks)
{
    EditedView view;
    view.open();
    view.typeAtEnd("\tpasted");
    QTest::keyClick(view.text->edit(), Qt::Key_Tab);
    view.typeAtEnd("typed");
    view.finishAnnotDrawing();
    EXPECT_EQ(view.pageText().toStdString(), "one line    pasted    typedanother");
}

// Chinese has no blanks between its words, so marking a word needs to know where one ends.
TEST(EditText, ADoubleClickMarksAWord)
{
    EditedView view(ofdOf({ "本名册为本单位工作人员名册" }));
    view.open();
    ASSERT_TRUE(view.text->edit());
    QWidget *const seen = view.text->edit()->viewport();
    // mapFrom() needs a parent of the widget it is called on, so the edit has to lie within the
    // view's viewport.
    const auto placeOf = [&](int letter) {
        return seen->mapFrom(view.viewport(),
            view.pagePointToViewport(1, view.characters().at(letter).rect.center()).toPoint());
    };
    const auto marked = [&] { return view.text->edit()->textCursor().selectedText().toStdString(); };
    // Letter 8 is 作, the second of 工作. The word must be marked from 7 to 8, not from the letter
    // that was hit.
    QTest::mouseDClick(seen, Qt::LeftButton, {}, placeOf(8));
    EXPECT_EQ(marked(), "工作");
    // Built by hand because the move has to say that the left button is still held. Going on to
    // letter 10 must add 人员 as a whole word.
    QMouseEvent move(QEvent::MouseMove, placeOf(10), Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(seen, &move);
    EXPECT_EQ(marked(), "工作人员");
    QTest::mouseRelease(seen, Qt::LeftButton, {}, placeOf(10));
}

// A text edit normally keeps its marks when they are pressed, for they might be dragged. Here a
// press must clear them at once and allow to mark anew.
TEST(EditText, APressOnMarkedTextMarksAnew)
{
    EditedView view;
    view.open();
    QTextCursor all(view.text->edit()->document());
    all.select(QTextCursor::Document);
    view.text->edit()->setTextCursor(all);
    QWidget *const seen = view.text->edit()->viewport();
    QTest::mousePress(seen, Qt::LeftButton, {}, seen->rect().center());
    EXPECT_FALSE(view.text->edit()->textCursor().hasSelection()) << "it would be dragged away";
    QTest::mouseRelease(seen, Qt::LeftButton, {}, seen->rect().center());
}

// The clipboard offers the text twice, with foreign looks and plain. The letters must take the
// looks of the line they come into.
TEST(EditText, PastedLettersLookLikeThoseBesideThem)
{
    EditedView view;
    view.open();
    auto *const copied = new QMimeData;
    copied->setHtml("<p><font face='Nowhere' size='7'><b>and more</b></font></p>"); // of any other program
    // The plain text begins with a blank and the other one does not, so the result also tells
    // which of them was used.
    copied->setText(" and more");
    // The clipboard owns the data from here on, so nothing deletes it.
    QGuiApplication::clipboard()->setMimeData(copied);
    QTest::keyClick(view.text->edit(), Qt::Key_End, Qt::ControlModifier);
    QTest::keyClick(view.text->edit(), Qt::Key_V, Qt::ControlModifier);
    view.finishAnnotDrawing();
    EXPECT_EQ(view.pageText().toStdString(), "one line and moreanother");
    // Letter 12 is among the pasted ones: "one line" ends at 7. Taken from the HTML, its size and
    // so its height would differ.
    EXPECT_NEAR(view.characters().at(12).rect.height(), view.characters().first().rect.height(), 0.2);
}

// Pasting two lines at the start splits the block. Both parts must keep the line height, and one
// undo must bring the single line back.
TEST(EditText, PastedAtTheBeginningOfALineLeavesItAsHighAsItWas)
{
    EditedView view;
    view.open();
    // Reads the first block at each call. After the paste that is "pasted", no longer the line
    // that was opened.
    const auto line = [&] { return view.text->edit()->document()->firstBlock().blockFormat(); };
    const double before = line().lineHeight();
    QGuiApplication::clipboard()->setText("pasted\nbelow ");
    for (const Qt::Key key : { Qt::Key_Home, Qt::Key_V })
        QTest::keyClick(view.text->edit(), key, Qt::ControlModifier);
    EXPECT_EQ(view.text->edit()->document()->toPlainText().toStdString(), "pasted\nbelow one line");
    // If no height had been set, both sides of the next checks would be 0 and equal without
    // proving anything.
    EXPECT_GT(before, 0);
    EXPECT_EQ(line().lineHeight(), before);
    EXPECT_EQ(view.text->edit()->document()->lastBlock().blockFormat().lineHeight(), before);
    QTest::keyClick(view.text->edit(), Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(view.text->edit()->document()->toPlainText().toStdString(), "one line");
}

// An empty text has no letters to take looks from. What is typed after cutting everything must
// still have the size that was set before.
TEST(EditText, WhereAPastedTextWasCutOutLettersHaveTheirSize)
{
    EditedView view;
    view.setMouseMode(InsertTextTool);
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, QPoint(300, 300));
    ASSERT_TRUE(view.text->edit());
    // With no text, this is the format that the next letter would get.
    const auto size = [&] {
        return QTextCursor(view.text->edit()->document()).charFormat().font().pixelSize();
    };
    const int before = size();
    QGuiApplication::clipboard()->setText("pasted");
    // Paste, mark all, cut. The steps run in this order on an edit that was empty to begin with.
    for (const Qt::Key key : { Qt::Key_V, Qt::Key_A, Qt::Key_X })
        QTest::keyClick(view.text->edit(), key, Qt::ControlModifier);
    EXPECT_TRUE(view.text->edit()->document()->isEmpty());
    EXPECT_EQ(size(), before);
}

// Replacing marked text is a deletion and an insertion. The new text must take the looks of the
// old, and one Ctrl+Z must undo both, whether it was pasted, typed or composed.
TEST(EditText, WhatReplacesMarkedTextLooksLikeItAndIsTakenBackInOneStep)
{
    // seen is what the input method still shows, given is what it hands over. Either may be empty:
    // both empty means that the composing was ended without a result.
    const auto compose = [](KWTextEdit *edit, const QString &seen, const QString &given) {
        QInputMethodEvent event(seen, {});
        event.setCommitString(given);
        QApplication::sendEvent(edit, &event);
    };
    const std::function<void(KWTextEdit *)> ways[] = {
        [](KWTextEdit *edit) { QTest::keyClick(edit, Qt::Key_V, Qt::ControlModifier); },
        [](KWTextEdit *edit) { QTest::keyClicks(edit, "x"); },
        [&](KWTextEdit *edit) {
            // Some input methods clear what they show before they hand over the result. The marked
            // text is gone with the first event, but its looks must last until the third.
            compose(edit, "xin", {});
            compose(edit, {}, {});
            compose(edit, {}, "新");
        },
    };
    QGuiApplication::clipboard()->setText("pasted");
    EditedView view;
    view.open();
    KWTextEdit *const edit = view.text->edit();
    // Marks "line", letters 4 to 7. It is done again before each way, as undo leaves the cursor
    // elsewhere.
    const auto mark = [&] {
        QTextCursor cursor = edit->textCursor();
        cursor.setPosition(4);
        cursor.setPosition(8, QTextCursor::KeepAnchor);
        edit->setTextCursor(cursor);
    };
    mark();
    view.text->setColor(Qt::red);
    for (const auto &replace : ways) {
        mark();
        replace(edit);
        // Makes sure that something was replaced, or the undo would have nothing to prove.
        EXPECT_NE(edit->document()->toPlainText().toStdString(), "one line");
        EXPECT_EQ(edit->textCursor().charFormat().foreground().color(), QColor(Qt::red));
        // One step must be enough, and it must not reach the colouring before it, since the next
        // round expects red again.
        QTest::keyClick(edit, Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(edit->document()->toPlainText().toStdString(), "one line");
    }
}

// The ribbon shows these looks, and takes what it shows for the user's choice when he leaves a field.
TEST(EditText, LooksAreThoseOfTheMarkedText)
{
    EditedView view;
    view.open();
    ASSERT_TRUE(view.text->edit());
    // Marks once forwards and once backwards. A cursor reports the format of the letter before it,
    // and marked backwards it stands at 4, so that would be the blank outside the marks.
    for (const auto &[from, to] : { std::pair(4, 8), std::pair(8, 4) }) {
        QTextCursor cursor = view.text->edit()->textCursor();
        cursor.setPosition(from);
        cursor.setPosition(to, QTextCursor::KeepAnchor);
        view.text->edit()->setTextCursor(cursor);
        // Gives 24 in the first round and 28 in the second, so that a size left from the first
        // cannot pass for the second.
        view.text->setPointSize(20 + from);
        EXPECT_EQ(view.text->looks().font.pointSizeF(), 20 + from);
    }
}

// Word processors leave some room between them and Chinese.
TEST(EditText, WhoCorrectsADateMovesNothingBehindIt)
{
    // The letters begin at 0, 5, 11.25, 15.28, 20.28 and 25.28 mm. 月 ends at 10, so 1.25 mm are
    // free before the 8, and its step of 4.03 holds the same room behind it.
    EditedView view(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"20 20 60 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" DeltaX=\"5 6.25 4.03 5 5\">于月8日签订</ofd:TextCode></ofd:TextObject>"));
    const stTextChars before = view.characters();
    view.open();
    QCoreApplication::processEvents(); // it spaces its letters later
    QTest::keyClick(view.text->edit(), Qt::Key_Home);
    // Three steps to the right stand behind the 8. It is deleted, 29 is typed and the 9 is
    // deleted, which leaves a 2 in place of the 8.
    for (int i = 0; i < 3; ++i)
        QTest::keyClick(view.text->edit(), Qt::Key_Right);
    QTest::keyClick(view.text->edit(), Qt::Key_Backspace);
    QTest::keyClicks(view.text->edit(), "29");
    QTest::keyClick(view.text->edit(), Qt::Key_Backspace);
    view.finishAnnotDrawing();
    EXPECT_EQ(view.pageText(), "于月2日签订");
    const stTextChars after = view.characters();
    // The room on both sides of the digit has to be there again, or 日签订 would move to the left.
    for (int i = 0; i < after.size(); ++i)
        EXPECT_NEAR(after[i].rect.left(), before[i].rect.left(), 1) << i;
}

// An input method shows what it composes without giving it to the text.
TEST(EditText, KeepsWhatIsStillBeingComposed)
{
    // An event without a commit string shows the letters in the edit, but the document behind it
    // does not hold them yet.
    const auto compose = [](KWTextEdit *edit, const QString &text) {
        QTest::keyClick(edit, Qt::Key_End, Qt::ControlModifier);
        QInputMethodEvent event(text, {});
        QApplication::sendEvent(edit, &event);
    };
    EditedView view;
    view.open();
    const double left = view.characters().first().rect.left();
    compose(view.text->edit(), "中文");
    // Changing the tool in the middle of composing must write the shown letters too, without
    // moving the line.
    view.setMouseMode(HandTool);
    EXPECT_EQ(view.pageText().toStdString(), "one line中文another");
    EXPECT_NEAR(view.characters().first().rect.left(), left, 0.2);

    view.setMouseMode(InsertTextTool);
    const QPoint place = view.pagePointToViewport(1, { 200, 300 }).toPoint();
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, place);
    ASSERT_TRUE(view.text->edit());
    compose(view.text->edit(), "新");
    // For new text the edit is ended by a click elsewhere. The letter must stand near 200, where
    // the first click was.
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, place + QPoint(50, 100));
    ASSERT_EQ(view.pageText().toStdString(), "one line中文another新");
    EXPECT_NEAR(view.characters().last().rect.left(), 200, 5);
}

// Three ways to change nothing: Escape after typing, ending without typing, and typing that was
// taken back. After them the file must be the same byte for byte.
TEST(EditText, LeavesTheDocumentAsItWasWhenNothingIsKept)
{
    EditedView view;
    const QByteArray before = view.doc->urlContent();
    view.open();
    view.typeAtEnd("?");
    QTest::keyClick(view.text->edit(), Qt::Key_Escape);
    EXPECT_FALSE(view.text->edit());
    // Typing had marked the document as changed. Escape has to take that back as well.
    EXPECT_FALSE(view.doc->isModified());
    view.open();
    view.finishAnnotDrawing(); // nothing was typed
    view.open();
    view.typeAtEnd("?");
    QTest::keyClick(view.text->edit(), Qt::Key_Z, Qt::ControlModifier);
    view.setMouseMode(HandTool);
    EXPECT_FALSE(view.doc->isModified());
    EXPECT_EQ(view.doc->urlContent(), before);
}

// Text typed into a free place must break into lines before it reaches the right margin, and keep
// the size, weight and colour that were chosen.
TEST(EditText, NewTextWrapsBeforeTheMargin)
{
    EditedView view;
    view.setMouseMode(InsertTextTool);
    QTest::mouseClick(
        view.viewport(), Qt::LeftButton, {}, view.pagePointToViewport(1, { 500, 300 }).toPoint());
    ASSERT_TRUE(view.text->edit());
    view.text->setPointSize(12);
    view.text->setBold(true);
    view.text->setColor(Qt::red);
    // The limit is 794 - 72 = 722 and the text starts at 500, which leaves 222 pixels. At 16
    // pixels a letter 13 fit, so 30 letters make lines of 13, 13 and 4.
    view.typeAtEnd(QString("字").repeated(30));
    QTest::mouseClick(
        view.viewport(), Qt::LeftButton, {}, view.pagePointToViewport(1, { 300, 200 }).toPoint());
    EXPECT_FALSE(view.text->edit());
    EXPECT_EQ(view.mouseMode(), EditObjectTool);
    const stTextChars all = view.characters();
    int typed = 0;
    double right = 0;
    // Holds the rounded top of each letter, so its size is the number of lines.
    QSet<int> lines;
    for (const stTextChar &character : all) {
        if (character.code != QChar(u'字').unicode())
            continue;
        ++typed;
        right = qMax(right, character.rect.right());
        lines.insert(qRound(character.rect.top()));
        // 12 points are 12 * 96 / 72 = 16 pixels, and these letters are as wide as they are high.
        EXPECT_NEAR(character.rect.width(), 16, 0.1);
    }
    EXPECT_EQ(typed, 30);
    EXPECT_EQ(lines.size(), 3);
    EXPECT_LT(right, 794 - 72);
    for (const stPageObject &object : view.doc->objectManager()->pageObjects(1)) {
        // Passes over what is no text and what stands above 250, where the lines of the file are.
        // The new text was begun at 300.
        if (object.type || object.rect.top() < 250)
            continue;
        const stTextObjectInfo run = view.doc->objectManager()->textObjects(1, object.index).value(0);
        EXPECT_TRUE(run.font.bold());
        EXPECT_EQ(run.color.rgb(), QColor(Qt::red).rgb());
        EXPECT_NEAR(run.font.pointSizeF(), 12, 0.01);
    }
}

// As on invoices, which have narrower margins than letters.
TEST(EditText, NumbersBesideTheEdgeStayInTheirLine)
{
    // Eleven characters with ten steps of 2 mm put the last one at 190 mm, or 718 pixels. The
    // added 7 begins beyond 722, where new text would wrap, but a line that already reaches so far
    // must go on.
    EditedView view(ofdOfObjects("<ofd:TextObject ID=\"3\" Boundary=\"170 20 30 7\" Font=\"2\" Size=\"4\">"
                                 "<ofd:TextCode X=\"0\" Y=\"4\" DeltaX=\"g 10 2\">12 34567890</ofd:TextCode>"
                                 "</ofd:TextObject>"));
    view.open();
    view.typeAtEnd("7");
    view.finishAnnotDrawing();
    EXPECT_EQ(view.pageText(), "12 345678907");
    EXPECT_NEAR(view.characters().last().rect.top(), view.characters().first().rect.top(), 0.5);
}

// Whatever way the letters were placed, they stay where they are when another one is added.
TEST(EditText, KeepsThePlacesThatOtherProgramsGave)
{
    // In the case that is upside down, the matrix turns x into 50 - x. The letters at 50, 46, 41
    // and 35 so stand at 0, 4, 9 and 15 mm and run to the right, and the negative size turns them
    // upright.
    const struct {
        const char *what, *objects;
    } cases[] = {
        { "a scaled matrix",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 100 10\" Font=\"2\" Size=\"1\" CTM=\"5 0 0 5 1 0\">"
            "<ofd:TextCode X=\"0\" Y=\"1\" DeltaX=\"g 3 0.9\">abcd</ofd:TextCode></ofd:TextObject>" },
        { "a turned matrix",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 10 100\" Font=\"2\" Size=\"5\" CTM=\"0 1 -1 0 8 0\">"
            "<ofd:TextCode X=\"0\" Y=\"0\" DeltaX=\"4 5 6\">abcd</ofd:TextCode></ofd:TextObject>" },
        { "two lines in one object",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 100 20\" Font=\"2\" Size=\"5\">"
            "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"5\">ab</ofd:TextCode>"
            "<ofd:TextCode X=\"3\" Y=\"13\" DeltaX=\"5\">cd</ofd:TextCode></ofd:TextObject>" },
        { "narrow letters",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 50 10\" Font=\"2\" Size=\"5\" HScale=\"0.5\">"
            "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"2 2 2\">abcd</ofd:TextCode></ofd:TextObject>" },
        { "named glyphs",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 50 10\" Font=\"2\" Size=\"5\">"
            "<ofd:CGTransform CodePosition=\"1\" CodeCount=\"1\" GlyphCount=\"1\"><ofd:Glyphs>66</ofd:Glyphs>"
            "</ofd:CGTransform><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"g 3 4\">abcd</ofd:TextCode>"
            "</ofd:TextObject>" },
        { "a column",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 8 40\" Font=\"2\" Size=\"5\">"
            "<ofd:TextCode X=\"0\" Y=\"5\" DeltaY=\"g 3 8\">abcd</ofd:TextCode></ofd:TextObject>" },
        { "letters turned one by one",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 10 100\" Font=\"2\" Size=\"5\" ReadDirection=\"90\" "
            "CharDirection=\"90\"><ofd:TextCode X=\"2\" Y=\"0\" DeltaY=\"4 5 6\">abcd</ofd:TextCode>"
            "</ofd:TextObject>" },
        { "letters upside down, and turned back",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 100 10\" Font=\"2\" Size=\"-5\" CTM=\"-1 0 0 -1 50 "
            "5\">"
            "<ofd:TextCode X=\"50\" Y=\"0\" DeltaX=\"-4 -5 -6\">abcd</ofd:TextCode></ofd:TextObject>" },
        { "an object a letter",
            "<ofd:TextObject ID=\"3\" Boundary=\"20 20 5 5\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
            "Y=\"4\">a</ofd:TextCode></ofd:TextObject>"
            "<ofd:TextObject ID=\"4\" Boundary=\"26 20 5 5\" Font=\"2\" Size=\"4\"><ofd:TextCode X=\"0\" "
            "Y=\"4\">b</ofd:TextCode></ofd:TextObject>"
            "<ofd:TextObject ID=\"5\" Boundary=\"30 20 9 5\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
            "Y=\"4\" DeltaX=\"4\">cd</ofd:TextCode></ofd:TextObject>" },
    };
    for (const auto &made : cases) {
        EditedView view(ofdOfObjects(made.objects));
        const stTextChars before = view.characters();
        ASSERT_EQ(view.pageText(), "abcd") << made.what;
        // Opens the first letter and expects the whole text in one edit, also where each letter is
        // an object or has a matrix of its own.
        view.open();
        ASSERT_TRUE(view.text->edit()) << made.what;
        view.typeAtEnd("e");
        view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText(), "abcde") << made.what;
        const stTextChars after = view.characters();
        // Measures how far each letter moved in any direction, so turned lines and columns need no
        // check of their own.
        for (int i = 0; i < 4; ++i)
            EXPECT_LT(QLineF(after[i].rect.topLeft(), before[i].rect.topLeft()).length(), 0.3)
                << made.what << i;
    }
}

// As word processors place vertical text.
TEST(EditText, LettersBelowEachOtherAreAColumn)
{
    const char *const columns[] = { "本名册", "三十分" };
    QByteArray objects;
    // i / 3 is the column and i % 3 the letter in it. For i = 4 that is 十 at 40 - 6 = 34 mm from
    // the left and 25 mm from the top. The second column stands to the left of the first.
    for (int i = 0; i < 6; ++i)
        objects += "<ofd:TextObject ID=\"" + QByteArray::number(10 + i) + "\" Boundary=\""
            + QByteArray::number(40 - i / 3 * 6) + ' ' + QByteArray::number(20 + i % 3 * 5)
            + " 5 5\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"4\">"
            + QString(columns[i / 3]).mid(i % 3, 1).toUtf8() + "</ofd:TextCode></ofd:TextObject>";
    EditedView view(ofdOfObjects(objects));
    const QRectF before = view.characters().at(1).rect;
    view.open();
    ASSERT_TRUE(view.text->edit());
    // The edit shows the column as one line, without the letters of the column beside it.
    EXPECT_EQ(view.text->edit()->document()->toPlainText(), columns[0]);
    QTest::keyClick(view.text->edit(), Qt::Key_Home);
    view.text->edit()->textCursor().insertText("新");
    QTest::keyClick(view.text->edit(), Qt::Key_End);
    view.text->edit()->textCursor().insertText("增补");
    view.finishAnnotDrawing();
    EXPECT_EQ(view.pageText().toStdString(), "新本名册增补三十分");
    // Six objects came in, one for each letter. The page now has two, one for each column.
    EXPECT_EQ(view.doc->objectManager()->pageObjects(1).size(), 2);
    // 名 was letter 1 and is letter 2 now that 新 stands before it. It must have moved down by the
    // height of one letter and not sideways.
    const QRectF after = view.characters().at(2).rect;
    EXPECT_NEAR(after.left(), before.left(), 0.5);
    EXPECT_NEAR(after.top(), before.top() + before.height(), 0.5);
}

// Browsers turn them, and write each as an object of its own.
TEST(EditText, NumbersInAColumnMoveAlongWithIt)
{
    const auto upright = [](int id, int top, const char *letter) {
        return "<ofd:TextObject ID=\"" + QByteArray::number(id)
            + "\" Boundary=\"0 0 210 297\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"40\" Y=\""
            + QByteArray::number(top) + "\">" + letter + "</ofd:TextCode></ofd:TextObject>";
    };
    // The matrix turns X and Y of the number into 41 mm from the left and 26 from the top, with
    // digits at 26, 29, 32 and 35. It so lies between 从 at 25 and 年 at 42, while 月 at 90 is far
    // below.
    EditedView view(ofdOfObjects(upright(3, 20, "自") + upright(4, 25, "从")
        + "<ofd:TextObject ID=\"5\" Boundary=\"0 0 210 297\" CTM=\"0 1 -1 0 0 0\" Font=\"2\" Size=\"5\">"
          "<ofd:TextCode X=\"26\" Y=\"-41\" DeltaX=\"3 3 3\">2026</ofd:TextCode></ofd:TextObject>"
        + upright(6, 42, "年") + upright(7, 90, "月")));
    // Gives the top of the first such letter in millimetres, so the results compare directly with
    // the sizes in the file.
    const auto topOf = [&](QChar letter) { // mm
        for (const stTextChar &one : view.characters())
            if (one.code == letter.unicode())
                return one.rect.top() * 25.4 / 96;
        return 0.0;
    };
    const double number = topOf('6'), year = topOf(u'年'), apart = topOf(u'月');
    // The letter is looked up again each time, as the edits before it have changed the numbers of
    // the letters.
    const auto edit = [&](QChar at, const QString &typed) {
        view.open(view.pageText().indexOf(at));
        view.typeAtEnd(typed);
        view.finishAnnotDrawing();
    };
    edit(u'自', "今日");
    // Two letters of 5 mm were typed above, so the digits and 年 behind them move down by 10.
    EXPECT_NEAR(topOf('6'), number + 10, 0.5);
    EXPECT_NEAR(topOf(u'年'), year + 10, 0.5);
    edit('6', "8");
    // 10 mm come from the letters before, and the 8 adds its own width, which is more than 2.
    EXPECT_GT(topOf(u'年'), year + 12);
    const double before = topOf(u'年');
    edit(u'年', "初");
    EXPECT_NEAR(topOf(u'初'), before + 5, 0.5);
    EXPECT_NEAR(topOf(u'月'), apart, 0.1) << "it is no part of the line";
    EXPECT_EQ(view.pageText().toStdString(), "自从今日20268年初月");
}

// Each object has the whole page, and one holds but a letter without width.
TEST(EditText, NothingIsAsLargeAsThePageBecauseItHasNoWidth)
{
    // The matrix swaps the axes: column becomes the distance from the left and from the distance
    // from the top. The box of each object is the whole page, so it tells nothing about where its
    // letters are.
    const auto piece = [](int id, int column, int from, const char *text) {
        return "<ofd:TextObject ID=\"" + QByteArray::number(id)
            + "\" Boundary=\"0 0 210 297\" CTM=\"0 1 -1 0 0 0\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\""
            + QByteArray::number(from) + "\" Y=\"-" + QByteArray::number(column) + "\">" + text
            + "</ofd:TextCode></ofd:TextObject>";
    };
    // U+180E has no width, and the path moves to a point and draws nothing. Their true size is
    // empty, and taking the box of the page instead would make them lie under every click.
    EditedView view(ofdOfObjects(piece(3, 40, 20, "ᠨᠡᠷ") + piece(4, 40, 28, "\u180e") + piece(5, 40, 28, "ᠡ")
        + piece(6, 60, 20, "ᠥᠭᠡᠷ") + piece(7, 60, 31, "\u180e") + piece(8, 60, 31, "ᠡ")
        + "<ofd:PathObject ID=\"9\" Boundary=\"0 0 210 297\"><ofd:AbbreviatedData>M 0 0</ofd:AbbreviatedData>"
          "</ofd:PathObject>"));
    const QString before = view.pageText();
    // Clicks where the page is empty and presses Delete. If one of these objects were taken for as
    // large as the page, it would be chosen and deleted here.
    QTest::mouseClick(
        view.viewport(), Qt::LeftButton, {}, view.pagePointToViewport(1, { 500, 600 }).toPoint());
    QTest::keyClick(view.viewport(), Qt::Key_Delete);
    EXPECT_EQ(view.pageText(), before);
    view.open();
    ASSERT_TRUE(view.text->edit());
    // The mark without width has to stay between the letters it was written between. Blanks are
    // left out of the comparison.
    EXPECT_EQ(
        view.text->edit()->document()->toPlainText().remove(QLatin1Char(' ')).toStdString(), "ᠨᠡᠷ\u180eᠡ");
}

// There is no room on the right, and text below: no letter moves closer, for their font joins them.
TEST(EditText, LinesThatAreReadFromTheRightGrowToTheLeft)
{
    // The text begins at 120 + 70 = 190 mm on a page of 210, and the second line lies 7 mm below
    // the first.
    const auto line = [](int id, int top) {
        return "<ofd:TextObject ID=\"" + QByteArray::number(id) + "\" Boundary=\"120 "
            + QByteArray::number(top)
            + " 85 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"70\" "
              "Y=\"5\">سالام</ofd:TextCode></ofd:TextObject>";
    };
    EditedView view(ofdOfObjects(line(3, 20) + line(4, 27)));
    // Letters whose centre is above 26 mm belong to the first line, since the baselines are at 25
    // and 32.
    const auto edges = [&] { // of the first line
        QRectF all;
        for (const stTextChar &letter : view.characters())
            if (letter.rect.center().y() < 26 * 96 / 25.4)
                all |= letter.rect;
        return all;
    };
    const QRectF before = edges();
    ASSERT_FALSE(before.isEmpty());
    view.open();
    view.typeAtEnd(" 2750 ئالىم");
    // The cursor that find() returns has the number marked, so the bold goes to these four digits
    // and makes a run with looks of its own in the middle of the line.
    QTextCursor number = view.text->edit()->document()->find("2750"); // an object of its own
    QTextCharFormat bold;
    bold.setFontWeight(QFont::Bold);
    number.mergeCharFormat(bold);
    view.finishAnnotDrawing();
    EXPECT_TRUE(view.pageText().contains("سالام 2750")) << view.pageText().toStdString();
    // The line is anchored at its right edge, where reading starts. The next check wants it to
    // have grown to the left by most of its old width.
    EXPECT_NEAR(edges().right(), before.right(), 2);
    EXPECT_LT(edges().left(), before.left() - 0.8 * before.width());
}

// As often as the line is edited.
TEST(EditText, LinesOfEachScriptLookTheSameBesideWhatIsTyped)
{
    const struct {
        const char *objects, *typed;
        bool down;
    } cases[] = {
        { "<ofd:TextObject ID=\"3\" Boundary=\"60 20 145 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"40\" "
          "Y=\"5\">نومۇر 0991-2345678 (سان 12,500.50) %95 دا 3:15</ofd:TextCode></ofd:TextObject>",
            " ئا", false },
        { "<ofd:TextObject ID=\"3\" Boundary=\"100 20 30 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
          "Y=\"5\">سالام</ofd:TextCode></ofd:TextObject>"
          "<ofd:TextObject ID=\"4\" Boundary=\"89 20 10 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
          "Y=\"5\" DeltaX=\"3 3\">45%</ofd:TextCode></ofd:TextObject>",
            " ئا", false },
        { "<ofd:TextObject ID=\"3\" Boundary=\"20 20 8 30\" CTM=\"0 1 -1 0 8 0\" Font=\"2\" Size=\"5\">"
          "<ofd:TextCode X=\"0\" Y=\"5\">ᠰᠠᠷ᠎ᠠ</ofd:TextCode></ofd:TextObject>"
          "<ofd:TextObject ID=\"4\" Boundary=\"30 20 8 30\" CTM=\"0 1 -1 0 8 0\" Font=\"2\" Size=\"5\">"
          "<ofd:TextCode X=\"0\" Y=\"5\">ᠪᠢᠴᠢᠭ</ofd:TextCode></ofd:TextObject>"
          "<ofd:TextObject ID=\"5\" Boundary=\"20 50 8 20\" CTM=\"0 1 -1 0 8 0\" Font=\"2\" Size=\"5\">"
          "<ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"3 3 3\">2027</ofd:TextCode></ofd:TextObject>",
            " ᠣᠨ", true },
        { "<ofd:TextObject ID=\"3\" Boundary=\"20 20 8 120\" Font=\"2\" Size=\"5\" ReadDirection=\"90\" "
          "CharDirection=\"90\"><ofd:TextCode X=\"2\" Y=\"0\">ᠮᠣᠩᠭᠣᠯ ᠤᠨ</ofd:TextCode></ofd:TextObject>",
            " ᠣᠨ", true },
    };
    for (const auto &made : cases) {
        EditedView view(ofdOfObjects(made.objects));
        // Reads the letters by their places rather than in the order the file has them: from top
        // to bottom, or from right to left. An order that looks wrong on the page so shows up,
        // even if the text itself is right.
        const auto seen = [&] { // along the line
            stTextChars letters = view.characters();
            const QPointF first = letters.first().rect.center();
            // Letters less than 0.1 apart count as being in one place and keep their order, as a
            // vowel does with its letter.
            std::stable_sort(letters.begin(), letters.end(), [&](const stTextChar &a, const stTextChar &b) {
                const QPointF to = b.rect.center() - a.rect.center();
                return made.down ? to.y() > 0.1 : to.x() < -0.1;
            });
            QString text;
            for (const stTextChar &letter : letters)
                if (letter.code > ' ' && letter.code != 0x200f
                    && (!made.down || qAbs(letter.rect.center().x() - first.x()) < 10))
                    text += QChar(letter.code);
            return text;
        };
        // The number of objects must stay the same through all rounds, so no edit may leave a
        // piece of its own behind.
        const int lines = view.doc->objectManager()->pageObjects(1).size();
        const QString before = seen();
        for (int i = 1; i < 4; ++i) {
            view.open();
            view.typeAtEnd(made.typed);
            view.finishAnnotDrawing();
            // Each round adds the word once more at the end. It is trimmed because seen() leaves
            // out blanks.
            const QString wanted = before + QString(made.typed).trimmed().repeated(i);
            EXPECT_EQ(seen().toStdString(), wanted.toStdString());
            EXPECT_EQ(view.doc->objectManager()->pageObjects(1).size(), lines);
        }
    }
}

TEST(EditText, ANumberStaysApartFromTheArabicWordBehindIt)
{
    EditedView view(
        ofdOfObjects("<ofd:TextObject ID=\"3\" Boundary=\"60 20 60 8\" Font=\"2\" Size=\"5\">"
                     "<ofd:TextCode X=\"20\" Y=\"5\">\u200f٢٩ تشرين</ofd:TextCode></ofd:TextObject>"));
    // The number is read first and stands on the right, so the room lies between the left of its
    // first digit ٢ and the right of ت, the first letter of the word.
    const auto room = [&] {
        double number = 0, word = 0;
        for (const stTextChar &letter : view.characters()) {
            number = letter.code == u'٢' ? letter.rect.left() : number;
            word = letter.code == u'ت' ? letter.rect.right() : word;
        }
        return number - word;
    };
    const double before = room();
    // The edit is opened within the word and typed into at the end, so the number itself is not
    // touched. The room beside it still has to survive.
    view.open(view.pageText().indexOf(QChar(u'ش')));
    view.typeAtEnd(" ئا");
    view.finishAnnotDrawing();
    EXPECT_GT(before, 2);
    EXPECT_NEAR(room(), before, 1);
}

// Browsers draw each vowel by itself, a little higher or lower than the letters.
TEST(EditText, ArabicWordsStayWholeInWhateverPiecesTheyWereDrawn)
{
    const auto piece = [](const char *id, const char *place, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + place
            + " 12 9\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\">" + letters
            + "</ofd:TextCode></ofd:TextObject>";
    };
    // The last letter stands furthest left at 58.5 mm and comes first in the file, the vowel
    // stands 0.4 mm higher, and the rest of the word comes last. Read properly they are one word.
    EditedView view(
        ofdOfObjects(piece("3", "58.5 20", "ا") + piece("4", "60 19.6", "ً") + piece("5", "60 20", "دولار")));
    for (int i = 0; i < 3; ++i) {
        view.open();
        ASSERT_TRUE(view.text->edit());
        // Types a letter and deletes it, so the line is edited while its words stay what they
        // were.
        view.typeAtEnd("x");
        QTest::keyClick(view.text->edit(), Qt::Key_Backspace);
        view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText().toStdString(), "دولارًا");
        // The word came in three objects and must be written as one run, also when it is edited
        // again.
        EXPECT_EQ(view.doc->objectManager()->textObjects(1, 0).size(), 1);
    }
}

// Where all others on the page are held as they look.
TEST(EditText, BracketsInArabicStayWhatTheyAreHoweverOftenTheyAreEdited)
{
    QByteArray lines;
    // The steps between the letters are positive, so they are written from left to right although
    // the word is read from the right. The lines are 9 mm apart.
    for (int line = 0; line < 3; ++line) // from left to right, as typesetters write them
        lines += "<ofd:TextObject ID=\"" + QByteArray::number(3 + line) + "\" Boundary=\"40 "
            + QByteArray::number(20 + 9 * line)
            + " 60 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"2 3 3 3 3\">(درك)م"
              "</ofd:TextCode></ofd:TextObject>";
    EditedView view(ofdOfObjects(lines));
    const QString before = view.pageText();
    // The edit needs the order of reading and the page the order of looks. A bracket that is
    // turned round in one direction and not in the other would change with each round.
    for (int i = 0; i < 3; ++i) {
        view.open();
        ASSERT_TRUE(view.text->edit());
        view.typeAtEnd("x");
        QTest::keyClick(view.text->edit(), Qt::Key_Backspace);
        view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText().toStdString(), before.toStdString());
    }
}

// Which way a line in two scripts is read, its looks don't say.
TEST(EditText, LinesGoOnInTheDirectionInWhichTheyBegan)
{
    EditedView view(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"60 20 145 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"80\" "
        "Y=\"5\">سالام</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"4\" Boundary=\"20 60 100 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\">甲乙丙丁戊己庚辛壬癸甲乙丙丁</ofd:TextCode></ofd:TextObject>"));
    // Looks at the first line alone: its baseline at 25 mm is about 94 pixels down, that of the
    // second at 65 mm about 246.
    const auto leftOf = [&](const char16_t letter) {
        for (const stTextChar &one : view.characters())
            if (one.code == letter && one.rect.top() < 200)
                return one.rect.left();
        return -1.0;
    };
    // Each piece is typed into an edit that was opened anew, so the direction has to last through
    // being written to the page and read again, even when most of the line is Chinese.
    for (const char *typed : { " (9-5) 中文", " دا", " Word" }) {
        view.open();
        view.typeAtEnd(typed);
        view.finishAnnotDrawing();
    }
    // The line is read from the right, so whatever was typed later must stand further to the left,
    // also the English word.
    EXPECT_LT(leftOf(u'中'), leftOf(u'('));
    EXPECT_LT(leftOf(u'د'), leftOf(u'中'));
    EXPECT_LT(leftOf(u'W'), leftOf(u'د'));
}

// As a line of Uyghur does that goes on with an address.
TEST(EditText, LinesFromTheRightMayBeginWithOtherWords)
{
    // abc stands at 73 mm, to the right of the Arabic word at 60, so it is the beginning of a line
    // that is read from the right.
    EditedView view(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"60 20 12 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\">سالام.</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"4\" Boundary=\"73 20 12 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" DeltaX=\"3 3\">abc</ofd:TextCode></ofd:TextObject>"));
    const double before = view.characters().first().rect.left();
    for (const char *typed : { " دا", " ئا" }) {
        view.open();
        view.typeAtEnd(typed);
        view.finishAnnotDrawing();
    }
    // The direction mark and the blanks are left out, as the order of the words is what counts.
    EXPECT_EQ(view.pageText().remove(' ').remove(QChar(0x200f)), "abcسالام.دائا");
    EXPECT_NEAR(view.characters().first().rect.left(), before, 3);
}

// Where its first and its last word are read the other way, an unseen mark says how the line is.
TEST(EditText, LinesFromTheLeftMayBeginAndEndWithOtherWords)
{
    // The Arabic word stands on the left and 甲乙丙 after it at 32 mm, so this line is read from the
    // left although it begins with a word of the other direction.
    EditedView view(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"20 20 12 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\">سالام</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"4\" Boundary=\"32 20 22 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" DeltaX=\"5 5 5\">甲乙丙.</ofd:TextCode></ofd:TextObject>"));
    // After the first round the line begins and ends with Arabic words. The second one has to find
    // out its direction from that.
    for (const char *typed : { " دا", " ئا" }) {
        view.open();
        view.typeAtEnd(typed);
        view.finishAnnotDrawing();
    }
    // U+200E is the unseen mark that keeps the line going from left to right. It may stand in the
    // text and is taken out for the comparison.
    EXPECT_EQ(view.pageText().remove(' ').remove(QChar(0x200e)).toStdString(), "سالام甲乙丙.دائا");
}

// Word processors draw what a font lacks by itself. A vowel may begin before its letter does.
TEST(EditText, PiecesOfALineAreEditedAsOne)
{
    // The digits are 5 mm apart from 50 mm on, so 06331 takes up 50 to 75 and the blank behind it
    // stands at 75. That is where the hyphen is drawn, so the line reads 06331-1234, with the
    // hyphen in place of the blank.
    EditedView view(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"75 20 5 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\">-</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"4\" Boundary=\"20 20 30 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\">བོད་ཡིག </ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"5\" Boundary=\"50 20 60 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" DeltaX=\"g 9 5\">06331 1234</ofd:TextCode></ofd:TextObject>"));
    std::string wanted = "བོད་ཡིག 06331-1234";
    for (int i = 0; i < 3; ++i) {
        // Checked before typing, so the first round looks at the file as it came in, with three
        // objects that count as one line.
        EXPECT_EQ(view.pageText().toStdString(), wanted);
        EXPECT_EQ(view.doc->objectManager()->pageObjects(1).size(), 1);
        view.open();
        view.typeAtEnd(" བོད");
        view.finishAnnotDrawing();
        wanted += " བོད";
    }
}

// Their words have more room between them than their font gives them.
TEST(EditText, LinesThatFillAColumnStayAsWide)
{
    // places gives the left edge of each word. The words of the second case are read from the
    // right, so their places go down from 68 to 40.
    const struct {
        const char *words[3];
        int places[3]; // mm
    } cases[] = { { { "སྐད་", "ཡིག་", "བོད་" }, { 40, 54, 68 } },
        { { "سالام", "ئالىم", "رەنا" }, { 68, 54, 40 } } };
    // Each line is tried with blanks in the file and without. Without them, the room between the
    // words alone has to tell that there are several.
    for (const char *blank : { " ", "" })
        for (const auto &made : cases) {
            QByteArray objects, wanted;
            for (int i = 0; i < 3; ++i) {
                objects += "<ofd:TextObject ID=\"" + QByteArray::number(10 + i) + "\" Boundary=\""
                    + QByteArray::number(made.places[i])
                    + " 20 12 8\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\">" + made.words[i]
                    + (i < 2 ? blank : "") + "</ofd:TextCode></ofd:TextObject>";
                // The edit has to show one blank between two words in either case.
                wanted += QByteArray(i ? " " : "") + made.words[i];
            }
            EditedView view(ofdOfObjects(objects));
            const auto edges = [&] {
                QRectF all;
                // Blanks are left out, for one at the end would reach beyond the last letter.
                for (const stTextChar &letter : view.characters())
                    all |= letter.code > ' ' ? letter.rect : QRectF();
                return all;
            };
            const QRectF before = edges();
            view.open();
            ASSERT_TRUE(view.text->edit());
            EXPECT_EQ(view.text->edit()->document()->toPlainText().toStdString(), wanted.toStdString());
            view.typeAtEnd("x");
            QTest::keyClick(view.text->edit(), Qt::Key_Backspace);
            view.finishAnnotDrawing();
            // Both edges must stay. If the wide gaps were written as plain blanks, the line would
            // become shorter at one end.
            EXPECT_NEAR(edges().left(), before.left(), 2) << wanted.toStdString();
            EXPECT_NEAR(edges().right(), before.right(), 2) << wanted.toStdString();
        }
}

// The first number stands beside its page, in an object as large as that; the line lies below the other ones.
TEST(EditText, NumbersInATableStayTwo)
{
    // The digits of 9005 take up 20 to 30 mm, 117 begins at 33 and 226 at 45. So 3 mm lie between
    // the first two and about 4.5 before the third. The path runs from left to right below 9005
    // and must not part them.
    EditedView view(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"0 0 210 297\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"100\" "
        "Y=\"-5\">1</ofd:TextCode></ofd:TextObject>"
        "<ofd:PathObject ID=\"4\" Boundary=\"21 28 8 0.2\" Stroke=\"true\"><ofd:AbbreviatedData>M 0 0 L 8 0"
        "</ofd:AbbreviatedData></ofd:PathObject>"
        "<ofd:TextObject ID=\"5\" Boundary=\"20 20 10 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" "
        "DeltaX=\"2.5 2.5 2.5\">9005</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"6\" Boundary=\"33 20 8 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" "
        "DeltaX=\"2.5 2.5\">117</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"7\" Boundary=\"45 20 8 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" "
        "DeltaX=\"2.5 2.5\">226</ofd:TextCode></ofd:TextObject>"));
    view.open(1);
    ASSERT_TRUE(view.text->edit());
    EXPECT_EQ(view.text->edit()->document()->toPlainText(), "9005 117") << "but not the next column";
    QTextCursor cursor(view.text->edit()->document());
    // Position 4 is behind the 5, so that is deleted and the blank before 117 stays.
    cursor.setPosition(4);
    cursor.deletePreviousChar();
    view.finishAnnotDrawing();
    // The number beside the page does not appear here, and the third column follows unchanged.
    EXPECT_EQ(view.pageText(), "900 117226");
    // Though somebody has written the one over the other.
    EditedView covered(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"33 20 30 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" "
        "DeltaX=\"2.5 2.5 2.5 2.5 2.5 2.5\">1174444</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"4\" Boundary=\"45 20 8 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" "
        "DeltaX=\"2.5 2.5\">226</ofd:TextCode></ofd:TextObject>"));
    // 1174444 runs from 33 to over 50 mm and so across the 226 at 45. A click on it must open it
    // without the digits it covers.
    covered.open(1);
    ASSERT_TRUE(covered.text->edit());
    EXPECT_EQ(covered.text->edit()->document()->toPlainText(), "1174444");
}

// Whatever was typed into the one, who corrects the other finds that alone.
TEST(EditText, LongerTextStaysBetweenThoseBesideIt)
{
    const struct {
        const char *what, *place, *text, *typed; // between others, which stand at 60 and 140 mm
        bool isDown;
        // The number of lines that the text may take. The last one has 18 letters of 5 mm, which
        // need 90, while 80 mm lie between the neighbours at 60 and 140.
        int lines;
    } cases[] = {
        { "read from the right, at the left of its cell", "74", "رەنا", "ئابدۇقادىر ئىبراھىم", false, 1 },
        { "at the right of its cell", "122", "900", "12,345,678.00", false, 1 },
        { "down the page", "122", "900", "12,345,678.00", true, 1 },
        { "too long", "90", "甲乙", "甲乙丙丁戊己庚辛壬癸甲乙丙丁戊己庚辛", false, 2 },
    };
    for (const auto &made : cases) {
        // For text that runs down the page, the place is the distance from the top. That string
        // also ends the Boundary attribute and begins a CTM, whose last quote comes with the next
        // piece.
        const auto text = [&](const char *id, const QByteArray &place, const char *letters) {
            return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\""
                + (made.isDown ? "50 " + place + " 7 8\" CTM=\"0 1 -1 0 7 0" : place + " 20 8 7")
                + "\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\">" + letters
                + "</ofd:TextCode></ofd:TextObject>";
        };
        EditedView view(ofdOfObjects(
            text("3", "60", "117") + text("4", made.place, made.text) + text("5", "140", "226")));
        view.open(view.pageText().indexOf(made.text));
        ASSERT_TRUE(view.text->edit());
        ASSERT_EQ(view.text->edit()->document()->toPlainText(), made.text);
        QTest::keyClick(view.text->edit(), Qt::Key_A, Qt::ControlModifier);
        view.typeAtEnd(made.typed);
        view.finishAnnotDrawing();
        // The two neighbours must still be objects of their own beside the lines of the edited
        // text.
        EXPECT_EQ(view.doc->objectManager()->pageObjects(1).size(), 2 + made.lines) << made.what;
        view.open(view.pageText().indexOf("117"));
        ASSERT_TRUE(view.text->edit());
        // The longer text now ends close to its neighbour. Opening that one must not bring in
        // letters of the other.
        EXPECT_EQ(view.text->edit()->document()->toPlainText().toStdString(), "117") << made.what;
    }
}

// First its blanks get narrower, then it goes on below, whatever stands there.
TEST(EditText, ALineOfAParagraphLeavesTheNextColumnAlone)
{
    const auto text = [](const char *id, const char *place, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + place
            + " 9 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\">" + letters
            + "</ofd:TextCode></ofd:TextObject>";
    };
    const struct {
        const char *words[3], *typed;
        // Whether the typed letters find room when the blanks get narrower. If not, the text has
        // to go on below.
        bool fits;
    } cases[] = {
        { { "ab ", "cd ", "ef" }, "gh", true },
        { { "رەنا", "بار ", "سالام " }, "لا", true },
        { { "ab ", "cd ", "ef" }, "gh ijkl mnop qrst uvwx", false },
    };
    for (const auto &made : cases) {
        // Three words at 40, 53 and 66 mm make the first line, and a full line of Chinese follows
        // 7 mm below. The next column begins at 80 mm in both lines, and a drawn line stands at
        // 39.
        EditedView view(ofdOfObjects(text("3", "40 20", made.words[0]) + text("4", "53 20", made.words[1])
            + text("5", "66 20", made.words[2]) + text("6", "40 27", "甲乙丙丁戊己庚")
            + text("7", "80 20", "226") + text("8", "80 27", "226")
            + "<ofd:PathObject ID=\"9\" Boundary=\"39 10 0.2 60\" Stroke=\"true\"><ofd:AbbreviatedData>M 0 0 "
              "L 0 60"
              "</ofd:AbbreviatedData></ofd:PathObject>"));
        // The box around the paragraph. 2 and 6 are passed over because they stand in the next
        // column alone.
        const auto column = [&] {
            QRectF all;
            for (const stTextChar &letter : view.characters())
                if (letter.code > ' ' && letter.code != '2' && letter.code != '6')
                    all |= letter.rect;
            return all;
        };
        const QRectF before = column();
        view.open();
        ASSERT_TRUE(view.text->edit());
        QCoreApplication::processEvents(); // it spaces its letters later
        view.typeAtEnd(made.typed);
        view.finishAnnotDrawing();
        EXPECT_GT(column().left(), before.left() - 3) << made.typed;
        EXPECT_LT(column().right(), 80 * 96 / 25.4) << made.typed;
        // The box before the edit already holds the second line, so its bottom moves down only if
        // the text takes up more lines than there were.
        EXPECT_EQ(column().bottom() < before.bottom() + 3, made.fits) << made.typed;
    }
}

// In one line with it, a number would go to the other side of an Arabic word.
TEST(EditText, CellsOfTwoScriptsStayInTheirOrder)
{
    // The digits end at about 42.5 mm and 甲 begins at 45, so by their distance they could belong
    // together. Joined with the Arabic word, they would change places.
    EditedView view(ofdOfObjects(
        "<ofd:TextObject ID=\"3\" Boundary=\"20 20 12 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\">سالام</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"4\" Boundary=\"35 20 9 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" DeltaX=\"2.5 2.5\">117</ofd:TextCode></ofd:TextObject>"
        "<ofd:TextObject ID=\"5\" Boundary=\"45 20 22 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" "
        "Y=\"5\" DeltaX=\"5 5\">甲乙丙</ofd:TextCode></ofd:TextObject>"));
    const auto placeOf = [&](const char16_t letter) {
        for (const stTextChar &one : view.characters())
            if (one.code == letter)
                return one.rect.left();
        return -1.0;
    };
    const double before = placeOf(u'7');
    view.open(view.pageText().indexOf("甲"));
    view.typeAtEnd("丁");
    view.finishAnnotDrawing();
    EXPECT_NEAR(placeOf(u'7'), before, 4);
    // The word was on the left of the number and has to be there still.
    EXPECT_LT(placeOf(u'س'), placeOf(u'7'));
}

// Programs do so to make it bolder.
TEST(EditText, TextThatWasWrittenTwiceIsEditedOnce)
{
    QByteArray objects;
    // Both copies have the same letters, 0.1 mm apart. The id depends on whether anything was
    // written yet, so the first is 3 and the second 4.
    for (const char *place : { "20", "20.1" })
        objects += QByteArray("<ofd:TextObject ID=\"") + (objects.isEmpty() ? "3" : "4") + "\" Boundary=\""
            + place
            + " 20 30 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"5 5 5\">合同协议"
              "</ofd:TextCode></ofd:TextObject>";
    EditedView view(ofdOfObjects(objects));
    view.open();
    view.typeAtEnd("书");
    view.finishAnnotDrawing();
    // Had only one copy been edited, the other would still be on the page and its letters would
    // appear here a second time.
    EXPECT_EQ(view.pageText().toStdString(), "合同协议书");
}

// Text in a cell is held at its left or its right side. It is made longer and then shorter, or the
// other way round, and must stay at that side both times.
TEST(EditText, TextStaysAtItsSideOfACell)
{
    const struct {
        const char *what, *place, *text, *typed[2];
        bool atRight;
    } cases[] = {
        { "a name that is read from the right", "41 20 12 7", "سالام", { "ئا", "ئالىم سالام" }, false },
        { "an address that is read from the right", "41 20 48 7", "سالام سالام سالام سالام سالام سالام",
            { "سالام سالام سالام سالام سالام سالام ئا", "ئا" }, false },
        { "an amount", "75 20 12 7", "900", { "12,345.67", "8" }, true },
        { "a line of a paragraph", "49 20 40 7", "甲乙丙丁戊己庚辛壬癸甲乙丙丁戊己",
            { "甲乙丙丁戊己庚辛壬癸甲乙丙丁戊己庚", "甲乙" }, false },
    };
    const auto line = [](const char *id, const char *place) {
        return QByteArray("<ofd:PathObject ID=\"") + id + "\" Boundary=\"" + place
            + " 10 0.2 60\" Stroke=\"true\"><ofd:AbbreviatedData>M 0 0 L 0 60</ofd:AbbreviatedData>"
              "</ofd:PathObject>";
    };
    const auto text = [](const char *id, const char *place, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + place
            + "\" Font=\"2\" Size=\"2.5\"><ofd:TextCode X=\"0\" Y=\"5\">" + letters
            + "</ofd:TextCode></ofd:TextObject>";
    };
    for (const auto &made : cases) {
        // The numbers tell how far the text of the page reaches.
        EditedView view(ofdOfObjects(line("3", "40") + line("4", made.atRight ? "80" : "90")
            + text("5", made.place, made.text) + text("6", "20 20 12 7", "226")
            + text("7", "120 20 12 7", "226")));
        // Takes the letters between 100 and 400 pixels, about 26 to 106 mm. That leaves out the
        // numbers at 20 and at 120 mm.
        const auto edges = [&] {
            QRectF all;
            for (const stTextChar &letter : view.characters())
                if (letter.code > ' ' && letter.rect.left() > 100 && letter.rect.left() < 400)
                    all |= letter.rect;
            return all;
        };
        const QRectF before = edges();
        for (const char *typed : made.typed) {
            // Finds the first letter that is neither 2 nor 6, which is the first one in the cell
            // and not one of the 226 beside it.
            view.open(view.pageText().indexOf(QRegularExpression("[^26]")));
            ASSERT_TRUE(view.text->edit()) << made.what;
            QCoreApplication::processEvents(); // it spaces its letters later
            QTest::keyClick(view.text->edit(), Qt::Key_A, Qt::ControlModifier);
            // Everything is marked, so the new words take the place of the old ones.
            view.text->edit()->textCursor().insertText(typed);
            view.finishAnnotDrawing();
            // Compared with the place before the first edit in both rounds, so that a small shift
            // cannot add up unseen.
            if (made.atRight)
                EXPECT_NEAR(edges().right(), before.right(), 1) << typed;
            else
                EXPECT_NEAR(edges().left(), before.left(), 3) << typed;
            EXPECT_LT(edges().right(), 90 * 96 / 25.4) << typed;
        }
    }
}

// As the number of a contract does, or a date below it.
TEST(EditText, WhatEndsWithThePagesTextGoesOnToTheLeft)
{
    const auto text = [](const char *id, const char *place, const char *deltas, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + place
            + "\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"" + deltas + "\">" + letters
            + "</ofd:TextCode></ofd:TextObject>";
    };
    // Eight letters of 5 mm from 140 end at 180 mm, and so do the thirty from 30. The short line
    // shares its right edge with the text of the page.
    EditedView view(ofdOfObjects(text("3", "140 20 40 7", "g 7 5", "合同编号甲乙丙丁")
        + text(
            "4", "30 60 150 7", "g 29 5", "甲乙丙丁戊己庚辛壬癸甲乙丙丁戊己庚辛壬癸甲乙丙丁戊己庚辛壬癸")));
    const double right = view.characters().at(7).rect.right();
    view.open();
    view.typeAtEnd("戊己庚");
    view.finishAnnotDrawing();
    // Letter 7 was the last one and now letter 10 is. It must end where the other did, so the line
    // begins about 15 mm further left.
    EXPECT_NEAR(view.characters().at(10).rect.right(), right, 1);
}

// A name that is read from the right ends where the next cell begins.
TEST(EditText, ALineThatWasDrawnPartsTheCellsOfATable)
{
    const auto cell = [](const char *id, const char *x, const char *text) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + x
            + " 20 8 7\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"2.5 2.5\">" + text
            + "</ofd:TextCode></ofd:TextObject>";
    };
    // The digits of 117 end at 27.5 mm and 226 begins at 30. This is closer than the 3 mm across
    // which 9005 and 117 are read as one line, so it is the drawn line at 28.9 that keeps them
    // apart.
    EditedView view(ofdOfObjects(cell("3", "20", "117") + cell("4", "30", "226")
        + "<ofd:PathObject ID=\"5\" Boundary=\"28.9 10 0.2 60\" Stroke=\"true\"><ofd:AbbreviatedData>M 0 0 L "
          "0 60</ofd:AbbreviatedData></ofd:PathObject>"));
    view.open(1);
    ASSERT_TRUE(view.text->edit());
    EXPECT_EQ(view.text->edit()->document()->toPlainText(), "117");
}

// A font inside a file may hold just the letters that were used. Others have to come from another
// font, while those it has must still be taken from it.
TEST(EditText, LettersThatTheDocumentsFontLacksComeFromAnother)
{
    QTemporaryDir folder;
    {
        // The view for the PDF lives in a block of its own, so it is gone before the file it wrote
        // is opened.
        View pdf(pdfOf({ "abc" }));
        ASSERT_TRUE(pdf.doc->exportToFile(folder.filePath("a.ofd"), "all")); // with a font of three letters
    }
    QFile file(folder.filePath("a.ofd"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EditedView view(file.readAll());
    IKWDocObjectManager *objects = view.doc->objectManager();
    const stPageObject line = objects->pageObjects(1).value(1);
    const QList<stTextObjectInfo> before = objects->textObjects(1, line.index);
    ASSERT_EQ(before.size(), 1);
    view.open();
    view.typeAtEnd("xb字");
    view.finishAnnotDrawing();
    EXPECT_EQ(view.pageText().toStdString(), "abcxb字");
    QStringList texts;
    for (const stPageObject &object : objects->pageObjects(1))
        for (const stTextObjectInfo &run : objects->textObjects(1, object.index))
            texts << run.text;
    // The run ends wherever the font changes. x and 字 are missing from the font of the file, but b
    // is in it, so b stands between them as a run of its own.
    EXPECT_EQ(texts, QStringList({ "abc", "x", "b", "字" }));
}

// The words of a scanned page show nothing. What was added beside them is edited by itself.
TEST(EditText, WhatIsTypedIsSeen)
{
    const auto text = [](const char *id, const char *place, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id + "\" Boundary=\"" + place
            + "\" Font=\"2\" Size=\"5\"><ofd:TextCode X=\"0\" Y=\"5\" DeltaX=\"5 5\">" + letters
            + "</ofd:TextCode></ofd:TextObject>";
    };
    // The first text ends its Boundary early and adds Fill="false", so its letters are not
    // painted. The second is painted and begins 1 mm behind it, close enough to be read as one
    // line otherwise.
    EditedView view(
        ofdOfObjects(text("3", "20 20 15 8\" Fill=\"false", "甲乙丙") + text("4", "36 20 15 8", "丁戊己")));
    view.open();
    ASSERT_TRUE(view.text->edit());
    EXPECT_EQ(view.text->edit()->document()->toPlainText(), "甲乙丙");
    view.typeAtEnd("。");
    view.finishAnnotDrawing();
    EXPECT_EQ(view.pageText(), "甲乙丙。丁戊己");
    // Typing into unseen words must make them seen, so the run has to be black afterwards.
    EXPECT_EQ(view.doc->objectManager()->textObjects(1, 0).value(0).color, QColor(Qt::black));
}

// As many programs write the words behind a bold one, in objects as large as the page.
TEST(EditText, BlanksBeforeWordsStayThere)
{
    const auto text = [](const char *id, const char *place, const char *letters) {
        return QByteArray("<ofd:TextObject ID=\"") + id
            + "\" Boundary=\"0 0 210 297\" Font=\"2\" Size=\"5\"><ofd:TextCode Y=\"25\" X=\"" + place
            + "\" DeltaX=\"1.5 2.5 2.5\">" + letters + "</ofd:TextCode></ofd:TextObject>";
    };
    // The blank and the word come as one object, or as two that stand further away. In both cases
    // the blank has to stay before "per" when a letter is added behind it.
    for (const QByteArray &words :
        { text("4", "24", " per"), text("4", "44", " ") + text("5", "45.5", "per") }) {
        EditedView view(ofdOfObjects(text("3", "20", "28") + words));
        // In "28 per" letter 3 is the p, so the click goes to the word and not to the number.
        view.open(3);
        view.typeAtEnd("s");
        view.finishAnnotDrawing();
        EXPECT_EQ(view.pageText(), "28 pers");
    }
    EditedView arabic(ofdOfObjects("<ofd:TextObject ID=\"3\" Boundary=\"0 0 210 297\" Font=\"2\" Size=\"5\">"
                                   "<ofd:TextCode X=\"80\" Y=\"25\"> سالام</ofd:TextCode></ofd:TextObject>"));
    arabic.open(2);
    arabic.typeAtEnd("دا");
    arabic.finishAnnotDrawing();
    // Read from the right, the blank stands on the right of the word. It must not move to the end
    // of the line.
    EXPECT_EQ(arabic.pageText().toStdString(), " سالامدا");
}

// Opening an edit in a signed file asks first, and a file whose rights forbid changes refuses both
// typing and dragging.
TEST(EditText, AsksBeforeItBreaksSignaturesAndKeepsToTheRights)
{
    int told = 0;
    QTimer answers;
    // A modal question runs its own event loop and would hold up the test. The timer still fires
    // in that loop, counts the question and closes it, which does not count as a yes.
    QObject::connect(&answers, &QTimer::timeout, [&] {
        if (QWidget *question = QApplication::activeModalWidget()) {
            ++told;
            question->close();
        }
    });
    answers.start(10);
    EditedView sealed(signedOfdOf({ "one line" }));
    sealed.open();
    EXPECT_FALSE(sealed.text->edit());
    // Without this, an edit that failed to open for some other reason would pass as refused.
    EXPECT_EQ(told, 1);
    EditedView closed;
    closed.doc->setDocProperty("PermsEdit", false);
    closed.open();
    EXPECT_FALSE(closed.text->edit());
    EXPECT_EQ(told, 2);
    const QRectF before = closed.characters().first().rect;
    // Moving an object is a change as well, so it has to be refused with a third message, and the
    // letter must not have moved at all.
    drag(&closed, closed.pagePointToViewport(1, before.center()).toPoint(), QPoint(400, 400));
    EXPECT_EQ(told, 3);
    EXPECT_EQ(closed.characters().first().rect, before);
}

// With the same tool a drag moves the object instead of opening its text.
TEST(EditText, AFrameMovesItsObject)
{
    EditedView view;
    const QRectF before = view.characters().first().rect;
    const QPoint from = view.pagePointToViewport(1, before.center()).toPoint();
    drag(&view, from, from + QPoint(40, 30));
    const QRectF after = view.characters().first().rect;
    // The drag starts and ends at whole pixels, so the object may come to lie up to about one
    // pixel beside the exact distance.
    EXPECT_NEAR(after.left() - before.left(), 40, 1.1);
    EXPECT_NEAR(after.top() - before.top(), 30, 1.1);
}
