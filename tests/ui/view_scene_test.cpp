/*
 * Drives a whole page view with real documents and looks at what reaches the screen, the clipboard
 * and the scroll bars. Most tests open a generated document in a View, change it through the
 * document or the view, and then compare pixels, page numbers or places. Pages are drawn in the
 * background, so pictures are waited for, except where a test demands that the right pixels are
 * there at once. Places in a page are in pixels of 96 to the inch at zoom 1, and millimetres are
 * converted with 96 / 25.4.
 */
#include <gtest/gtest.h>

#include <QClipboard>
#include <QDialog>
#include <QGuiApplication>
#include <QLineEdit>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTextEdit>
#include <QTimer>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocTextManager.h"
#include "document/KWPng.h"
#include "document/KWShownFont.h"
#include "tests/ui/painted.h"
#include "tests/ui/view.h"
#include "ui/annot/KWTextEditCtrl.h"
#include "ui/signing/KWDocViewSignature.h"
#include "ui/view/CopyGate.h"
#include "ui/view/KWDocViewSearch.h"

namespace {

// The first page bears a square that leads to the third; the fourth is missing.
QByteArray ofdWithLink()
{
    // Wraps the content in a root element that declares the namespace, as the parts of the package
    // need it.
    const auto part = [](const QByteArray &name, const QByteArray &content) {
        return "<ofd:" + name + " xmlns:ofd=\"http://www.ofdspec.org/2016\" Version=\"1.0\" DocType=\"OFD\">"
            + content + "</ofd:" + name + ">";
    };
    // The boundary is in millimetres: the square reaches from 50 to 90, so its middle is at (70,
    // 70), where the link test points. The target is 100 mm below the top of the page with ID 3.
    const QByteArray link = "<ofd:Content><ofd:Layer ID=\"11\"><ofd:PathObject ID=\"12\" Boundary=\"50 50 40 "
                            "40\" Fill=\"true\">"
                            "<ofd:Actions><ofd:Action Event=\"CLICK\"><ofd:Goto><ofd:Dest Type=\"XYZ\" "
                            "PageID=\"3\" Left=\"0\" "
                            "Top=\"100\" Zoom=\"0\"/></ofd:Goto></ofd:Action></ofd:Actions>"
                            "<ofd:AbbreviatedData>M 0 0 L 40 0 L 40 40 L 0 40 "
                            "C</ofd:AbbreviatedData></ofd:PathObject></ofd:Layer>"
                            "</ofd:Content>";
    // Pages 2 and 3 share one empty content file. No lost.xml is packed, so page 4 is listed but
    // cannot be read.
    return zipOf({ { "OFD.xml",
                       part("OFD",
                           "<ofd:DocBody><ofd:DocInfo><ofd:DocID>1</ofd:DocID></"
                           "ofd:DocInfo><ofd:DocRoot>Document.xml"
                           "</ofd:DocRoot></ofd:DocBody>") },
        { "Document.xml",
            part("Document",
                "<ofd:CommonData><ofd:MaxUnitID>99</ofd:MaxUnitID><ofd:PageArea><ofd:PhysicalBox>0 0 210 297"
                "</ofd:PhysicalBox></ofd:PageArea></ofd:CommonData><ofd:Pages><ofd:Page ID=\"1\" "
                "BaseLoc=\"1.xml\"/>"
                "<ofd:Page ID=\"2\" BaseLoc=\"2.xml\"/><ofd:Page ID=\"3\" BaseLoc=\"2.xml\"/>"
                "<ofd:Page ID=\"4\" BaseLoc=\"lost.xml\"/></ofd:Pages>") },
        { "1.xml", part("Page", link) }, { "2.xml", part("Page", "") } });
}

QByteArray pdfWithLink()
{
    // The square from (50 mm, 50 mm) to (90 mm, 90 mm), 100 mm down on the third page.
    return pdfOf(pages(3)).replace("/Contents 5 0 R",
        "/Annots[<</Type/Annot/Subtype/Link/Rect[142 587 255 700]/Dest[8 0 R/XYZ 0 558 0]>>]/Contents 5 0 R");
}

} // namespace

TEST(View, AnswersDefaultsWithoutADocument)
{
    KWDocViewScene view(nullptr, nullptr);
    view.show();
    EXPECT_EQ(view.currentPage(), -1);
    EXPECT_EQ(view.findText("a", false, false, false), -1);
    EXPECT_EQ(view.pageAt(QPoint(5, 5)), 0);
    EXPECT_FALSE(view.lockView());
    EXPECT_FALSE(view.setOpeParam("{\"header\":\"x\"}"));
    EXPECT_EQ(view.reviseColumnWidth(), 250);
    // These calls have no result to compare. The test is that they return although there is no
    // document.
    view.gotoPage(1);
    view.setZoomMode(1);
    view.reloadPages(-1);
    view.performAction(stActionInfo());
}

TEST(View, ShowsThePixelsOfThePage)
{
    View view(pdfOf(pages(3)));
    const struct {
        float zoom;
        int rotation;
        QPoint scroll;
    } cases[] = { { 1, 0, { 0, 0 } }, { 2.5f, 0, { 300, 900 } }, { 2.5f, 90, { 400, 1500 } },
        { 1.37f, 180, { 0, 1400 } }, { 1.37f, 270, { 90, 333 } }, { 0.25f, 0, { 0, 0 } },
        { 64, 0, { 1500, 5200 } }, { 64, 270, { 5000, 40000 } } };
    for (const auto &row : cases) {
        // The zoom and rotation are set on the document; the view follows it, and its scroll range
        // with it. So the scroll bars are moved afterwards.
        view.doc->setScale(row.zoom);
        view.doc->setRotate(row.rotation);
        view.horizontalScrollBar()->setValue(row.scroll.x());
        view.verticalScrollBar()->setValue(row.scroll.y());
        // The part of the first page on the screen, drawn by the document itself.
        const int page = view.firstVisiblePage();
        // Five pixels are left out on each side, so that the edge of the page and of the screen
        // play no part.
        const QRect part = view.visiblePageRect(page).adjusted(5, 5, -5, -5);
        // The corner of a QRect is its last pixel, so one is added to get the far edge. On a
        // turned page the corners change places, which normalized puts right.
        const QRectF area = QRectF(view.pagePixelsToPoint(page, part.topLeft()),
            view.pagePixelsToPoint(page, part.bottomRight() + QPoint(1, 1)))
                                .normalized();
        // A hair smaller than the pixels' area, so that rounding does not add another row or
        // column.
        const QImage bare = view.doc->getPageImage(page, area.adjusted(0.001, 0.001, -0.001, -0.001));
        // The two sizes may differ by two pixels in all; with more, the comparison below would be
        // between different places.
        ASSERT_LT(qAbs(bare.width() - part.width()) + qAbs(bare.height() - part.height()), 3);
        const QPoint corner = view.pagePixelsToViewport(page, part.topLeft()).toPoint();
        // Asked again and again until the sharp picture has replaced whatever stood in for it.
        const auto same = [&] {
            const QImage seen = view.seen().copy(QRect(corner, part.size()));
            // Turned pages may lie a part of a pixel aside.
            qint64 difference = 0;
            for (int y = 0; y < qMin(seen.height(), bare.height()); ++y)
                for (int x = 0; x < qMin(seen.width(), bare.width()); ++x)
                    difference += qAbs(qGray(seen.pixel(x, y)) - qGray(bare.pixel(x, y)));
            // The mean difference in grey per pixel: 0.01 of 255 steps for upright pages, half a
            // step for turned ones.
            return double(difference) / part.width() / part.height() < (row.rotation == 0 ? 0.01 : 0.5);
        };
        EXPECT_TRUE(QTest::qWaitFor(same, 3000))
            << "zoom " << row.zoom << ", rotation " << row.rotation << ", page " << page;
    }
}

TEST(View, DrawsAgainOnlyWhatItDoesNotHave)
{
    View view(pdfOf(pages(2)));
    // Gives the drawing time to finish, so that the first picture is the final one.
    QTest::qWait(300);
    const QImage before = view.seen();
    view.verticalScrollBar()->setValue(100);
    view.verticalScrollBar()->setValue(0);
    EXPECT_EQ(view.seen(), before) << "at once, without waiting for a drawing";
}

TEST(View, AClickWhileDrawingLosesNoPicture)
{
    View view(pdfOf(pages(2)));
    // The square near the page's corner has a colour that belongs to the page's number, which
    // tells a drawn page from a blank one.
    const QPoint square = view.pagePointToViewport(1, QPointF(20, 20)).toPoint();
    // Comes right after the view is made, when the page's picture may still be under way.
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, QPoint(400, 300));
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.seen().pixel(square) == pageColor(1); }));
}

TEST(View, ZoomKeepsThePointUnderThePointer)
{
    View view(pdfOf(pages(30)));
    view.doc->setScale(2);
    view.gotoPage(7, -1, 500);
    const QPoint pointer(500, 350);
    const int page = view.pageAt(pointer);
    const QPointF point = view.viewportToPagePoint(page, pointer);
    // Seven notches in and three out, so an error that grows with each step would add up, and both
    // directions are tried.
    for (int i = 0; i < 10; ++i)
        turnWheel(&view, pointer, i < 7 ? 120 : -120, Qt::ControlModifier);
    EXPECT_EQ(view.pageAt(pointer), page);
    // Rounding of the scroll bars to whole pixels may shift the point a little, but not by three
    // pixels of the page.
    EXPECT_LT((view.viewportToPagePoint(page, pointer) - point).manhattanLength(), 3);
    EXPECT_EQ(view.zoomMode(), 4);

    // An ordinary step from 1 gives 1.1. The other two rows would pass the ends of the range and
    // stop at 0.1 and 64.
    const struct {
        float from;
        int angle;
        float to;
    } ends[] = { { 1, 120, 1.1f }, { 0.15f, -120, 0.1f }, { 63.95f, 120, 64 } };
    for (const auto &row : ends) {
        view.doc->setScale(row.from);
        turnWheel(&view, pointer, row.angle, Qt::ControlModifier);
        EXPECT_FLOAT_EQ(view.doc->scale(), row.to);
    }
}

TEST(View, TextIsSelectedByLinesAndCopiedWhenAllowed)
{
    QStringList texts = pages(2);
    // The Tibetan line comes last on the page and ends with the mark that separates syllables.
    texts.first() += "\nམི་རིགས་";
    View view(ofdOf(texts), "ofd");
    view.setMouseMode(3);
    // Turns millimetres on the page into a place in the viewport, whatever the zoom and scroll
    // position.
    const auto at = [&](double xMM, double yMM) {
        return view.pagePointToViewport(1, QPointF(xMM, yMM) * 96 / 25.4).toPoint();
    };
    // From the start of the first line to the end of the second.
    drag(&view, at(20.3, 23), at(88, 30));
    QClipboard *clipboard = QGuiApplication::clipboard();
    // The second round shows that copying leaves the selection as it was.
    for (int i = 0; i < 2; ++i) {
        clipboard->clear();
        QTest::keyClick(&view, Qt::Key_C, Qt::ControlModifier);
        EXPECT_EQ(clipboard->text().toStdString(), "first line of 1\nsecond line of 1");
    }
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, at(55, 23));
    QTest::keyClick(&view, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(clipboard->text().toStdString(), "line") << "a double click takes a word";
    const stTextChars all = view.doc->textManager()->getText(1);
    // The last character is the separating mark, so the one before it lies within the last
    // syllable.
    const QPointF last = all.at(all.size() - 2).rect.center();
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, view.pagePointToViewport(1, last).toPoint());
    QTest::keyClick(&view, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(clipboard->text().toStdString(), "རིགས") << "with its vowels";
    // Taking away the right to export must stop the copy although the text is still selected; the
    // clipboard stays as empty as it was made.
    view.doc->setDocProperty("PermsExport", false);
    clipboard->clear();
    QTest::keyClick(&view, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(clipboard->text(), "");
}

// Fields and lists copy by themselves.
TEST(View, NothingThatShowsTextOfAProtectedDocumentGivesItAway)
{
    View view(ofdOf(pages(1)), "ofd");
    QClipboard *clipboard = QGuiApplication::clipboard();
    QLineEdit field("text", view.viewport());
    QTextEdit editor("text", view.viewport());
    // The allowed round comes first and proves that the keys do copy. The forbidden one then means
    // something, and its setting holds for the rest of the test.
    for (const bool allowed : { true, false }) {
        view.doc->setDocProperty("PermsExport", allowed);
        for (QWidget *widget : QWidgetList{ &field, &editor }) {
            widget->show();
            widget->setFocus();
            clipboard->clear();
            QTest::keyClick(widget, Qt::Key_A, Qt::ControlModifier);
            QTest::keyClick(widget, Qt::Key_C, Qt::ControlModifier);
            EXPECT_EQ(clipboard->text(), allowed ? "text" : "") << widget->metaObject()->className();
        }
    }
    // The way for the program's own texts, such as a file's name: it works although the document
    // forbids copying.
    copyFreely("name.ofd");
    EXPECT_EQ(clipboard->text(), "name.ofd");

    // Selects all and cuts. The events are processed before the clipboard is read, so that a late
    // change to it is not missed.
    const auto cut = [clipboard](QWidget *from) {
        from->show();
        from->setFocus();
        clipboard->clear();
        QTest::keyClick(from, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClick(from, Qt::Key_X, Qt::ControlModifier);
        QCoreApplication::processEvents();
        return clipboard->text().toStdString();
    };
    EXPECT_EQ(cut(&field), "");
    EXPECT_EQ(field.text(), "text") << "what could be pasted nowhere stays";
    EXPECT_EQ(cut(&editor), "");
    EXPECT_EQ(editor.toPlainText(), "text");
    KWTextEditCtrl box(view.viewport());
    // A box that began empty holds the user's own words, which may be cut. One that began with
    // text from the document may not give them away, even after something was typed into it.
    for (const char *before : { "", "text" }) {
        box.setText(before);
        box.open();
        QTest::keyClicks(box.findChild<QTextEdit *>(), "own");
        EXPECT_EQ(cut(box.findChild<QTextEdit *>()), *before ? "" : "own") << "after " << before;
    }
    QDialog dialog(&view); // of files, of the program
    QLineEdit name("text", &dialog);
    // A dialog over the view may copy by default. It is bound to the document's rights once it
    // sets the property to false.
    for (const bool tellsOfTheDocument : { false, true }) {
        if (tellsOfTheDocument)
            dialog.setProperty("copiesFreely", false);
        dialog.show();
        name.setText("text");
        QApplication::setActiveWindow(&dialog);
        EXPECT_EQ(cut(&name), tellsOfTheDocument ? "" : "text");
    }
}

// A Chinese font has Russian letters as wide as its own: lines would run over their frame, and off the page.
TEST(View, TextBoxesBreakTheirLinesWhereTheDocumentHasNoMoreRoom)
{
    View view(ofdOf(pages(1)), "ofd");
    // 12 points are 16 pixels at 96 to the inch, so a line has room for 12.5 letters as wide as
    // the font's size.
    const double width = 200, em = 12 * 96 / 72.0;
    for (const char *typed : { "Товар осмотрен на складе", "Phải ký tên và đóng dấu vào tờ khai" }) {
        KWTextEditCtrl box(view.viewport());
        stAnnotParam looks;
        looks.fontname = "宋体";
        // null
        looks.fontsize = 12;
        box.setLooks(looks);
        box.setEditSize({ width, 60 });
        box.setText(typed);
        box.open();
        // The lines as the box broke them; their room is then added up by the document's measure,
        // not by that of the font on the screen.
        const QStringList lines = box.typed(looks).contents;
        EXPECT_GT(lines.size(), 1) << typed;
        for (const QString &line : lines) {
            double room = 0;
            // Counts code points rather than UTF-16 units, and leaves out the blank at which a
            // line was broken.
            for (const uint character : line.trimmed().toUcs4())
                room += letterRoom(character) * em;
            EXPECT_LT(room, width) << qPrintable(line);
        }
    }
}

TEST(View, ObjectsThatATagNamesAreMarkedOneByOneAndAreNoText)
{
    stTextChar upper, lower;
    upper.page = lower.page = 1;
    // An index of -1 says that the rectangle is an object's and stands for no letter in the text.
    upper.index = lower.index = -1;
    upper.rect = QRectF(50, 50, 300, 20);
    lower.rect = QRectF(50, 130, 300, 20);
    View view(ofdOf(pages(1)), "ofd");
    // The two rectangles cover rows 50 to 70 and 130 to 150. Row 60 and row 140 must be marked and
    // row 100 between them must not, which one common frame would cover.
    const auto colour = [&](int y) {
        return view.seen().pixelColor(view.pagePointToViewport(1, QPointF(340, y)).toPoint());
    };
    view.selectText({ upper, lower }, 3);
    EXPECT_TRUE(QTest::qWaitFor([&] { return colour(100) == QColor(Qt::white); }, 3000));
    EXPECT_NE(colour(60), QColor(Qt::white));
    EXPECT_NE(colour(140), QColor(Qt::white));
    QGuiApplication::clipboard()->setText("as it was");
    QTest::keyClick(&view, Qt::Key_C, Qt::ControlModifier);
    // There is a selection but no text in it, so the key must leave the old content alone rather
    // than clear it.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "as it was");
}

// A letter stands for itself in a cell of 10 pixels; a blank between scripts is room alone.
TEST(View, CopiesLinesOfSeveralScriptsAsTheyAreRead)
{
    // A run of letters from one object. The place is that of the first letter, and the direction
    // says to which side the next ones follow.
    struct Piece {
        QString text;
        double x, y;
        int direction, turn = 0; // right, left or down
    };
    const struct {
        // Gaps follow from the cells of 10. "合同" ends at 20 and the Uyghur word reaches from 110
        // down to 50, so 30 pixels lie between them and a blank is copied. In the heading 3 pixels
        // between a number and the next object are enough for one, while 8 between Chinese letters
        // are only wide setting.
        QVector<Piece> pieces; // in the order of reading
        QString copied;
    } copies[] = {
        { { { "合同", 0, 0, 1 }, { "توختام", 100, 0, -1 } }, "合同 توختام" }, // two cells
        { { { "توختام", 60, 0, -1 }, { "合同", 90, 0, 1 } }, "توختام 合同" }, // and turned
        { { { "بۇ", 200, 0, -1 }, { "中国人民", 150, 0, 1 }, { "دا", 140, 0, -1 } },
            "بۇ中国人民دا" },                                                      // a name in a line
        { { { "توخــتام", 80, 0, -1 } }, "توختام" },                               // filled its line
        { { { "ᠮᠣᠩᠭᠣᠯ", 0, 0, 0, 1 }, { "合同", 20, 0, 0, 1 } }, "ᠮᠣᠩᠭᠣᠯ\n合同" }, // columns
        { { { "姓名", 0, 0, 0, 1 }, { "ᠪᠠᠲᠤ", 0, 30, 0, 1 } }, "姓名 ᠪᠠᠲᠤ" }, // two cells below each other
        { { { "甲", 0, 20, 1, 3 }, { "乙", 0, 10, 1, 3 }, { "丙", 0, 0, 1, 3 } },
            "甲乙丙" },                                                 // turned, up the page
        { { { "2.1", 0, 0, 1 }, { "5分钟", 33, 0, 1 } }, "2.1 5分钟" }, // a heading
        { { { "中国", 0, 0, 1 }, { "人民", 28, 0, 1 } }, "中国人民" },  // set wide
    };
    const double size = 10;
    View view(ofdOf(pages(1)), "ofd");
    for (const auto &copy : copies) {
        stTextChars letters;
        for (const Piece &piece : copy.pieces)
            for (int i = 0; i < piece.text.size(); ++i) {
                stTextChar letter;
                letter.page = 1;
                // The letters are numbered in the order of reading, which for the words written
                // leftwards runs against their places.
                letter.index = letters.size();
                letter.objectId = 1 + int(&piece - copy.pieces.data());
                letter.code = piece.text[i].unicode();
                letter.turn = piece.turn;
                // With direction 0 the letters share one x and go down; otherwise they share one y
                // and go to the right or left.
                letter.rect = QRectF(piece.x + piece.direction * i * size,
                    piece.y + (piece.direction ? 0 : i * size), size, size);
                letters.append(letter);
            }
        view.selectText(letters, 3);
        QTest::keyClick(&view, Qt::Key_C, Qt::ControlModifier);
        EXPECT_EQ(QGuiApplication::clipboard()->text(), copy.copied);
    }
}

TEST(View, SelectedTextAndDescribedPointsBecomeAnnotations)
{
    View view(ofdOf(pages(2)), "ofd");
    // Neither an object without its header nor a text that is no JSON is carried out, and both are
    // reported.
    EXPECT_FALSE(view.setOpeParam("{\"data\":{}}"));
    EXPECT_FALSE(view.setOpeParam("no JSON"));
    IKWDocAnnotManager *annots = view.doc->annotManager();
    stAnnotParam style;
    // The manager keeps this very pointer, which the last check relies on.
    annots->setAnnotStyle(&style);
    view.setMouseMode(MarkTextTool);
    const auto at = [&](double xMM, double yMM) {
        return view.pagePointToViewport(2, QPointF(xMM, yMM) * 96 / 25.4).toPoint();
    };
    view.gotoPage(2);
    drag(&view, at(20.3, 23), at(70, 23));
    EXPECT_EQ(annots->loadAnnot(2).size(), 1);
    // The selection was used up by the annotation and must not stay marked beneath it.
    EXPECT_TRUE(view.selectedText().isEmpty());

    // The second point has no y. It must not prevent the annotation that the other points
    // describe.
    EXPECT_TRUE(view.setOpeParam("{\"header\":\"AddAnnot_Point\",\"data\":{\"pageno\":\"1\",\"points\":"
                                 "[\"10,20\",\"30\",\"40,50\"],\"annotparam\":{\"type\":5,\"color\":16711680,"
                                 "\"linewidth\":2}}}"));
    ASSERT_EQ(annots->loadAnnot(1).size(), 1);
    EXPECT_TRUE(annots->loadAnnot(1).first().rect.intersects(QRectF(10, 20, 30, 30)));
    // The command brings its own colour and width, but the style that the user works with has to
    // be the current one again afterwards.
    EXPECT_EQ(annots->annotStyle(), &style);
}

TEST(View, SearchStepsBothWaysAndStartsOver)
{
    View view(pdfOf(pages(12)));
    // The words stand on pages 1, 10, 11 and 12. A result of 0 is a find, 2 means that the search
    // has come to an end of the document, and 1 that the words are nowhere. After a 2 the next
    // step in the same direction starts from the other end, so going back past page 1 leads to 12.
    const struct {
        bool backward;
        int result, page;
    } steps[] = { { false, 0, 11 }, { false, 0, 12 }, { true, 0, 11 }, { true, 0, 10 }, { true, 0, 1 },
        { true, 2, 1 }, { true, 0, 12 }, { false, 2, 12 }, { true, 0, 12 } };
    view.gotoPage(11);
    for (const auto &step : steps) {
        EXPECT_EQ(view.findText("first line of 1", false, false, step.backward), step.result);
        // After a 2 there is nothing new to look at, so the page in those rows is not checked.
        if (step.result == 0) {
            EXPECT_EQ(view.selectedText().value(0).page, step.page);
            EXPECT_FALSE(view.visiblePageRect(step.page).isEmpty());
        }
    }
    // Moving to another page makes the search start there, and it still finds a line on page 2
    // without reporting the end first.
    view.gotoPage(5);
    EXPECT_EQ(view.findText("second line of 2", false, false, false), 0) << "it stands further up";
    EXPECT_EQ(view.findText("nowhere", false, false, false), 1);
    EXPECT_EQ(view.layer<KWDocViewSearch>()->pagesWithoutText(), 0);
    // Takes the content from the first page alone. Both names have nine letters, so the places of
    // all objects in the file stay the same.
    QByteArray scanned = pdfOf(pages(3));
    scanned.replace(scanned.indexOf("/Contents"), 9, "/Nothings");
    View mixed(scanned);
    EXPECT_EQ(mixed.findText("nowhere", false, false, false), 1);
    // Lets a caller tell words that are missing from pages that have no text to search.
    EXPECT_EQ(mixed.layer<KWDocViewSearch>()->pagesWithoutText(), 1);
}

TEST(View, LateSizesDoNotMoveThePageOnTheScreen)
{
    // Pages from the eleventh on are measured later; one of them lies across.
    QByteArray file = pdfOf(pages(40));
    // The box makes page 12 low and wide: 300 points are 300 x 96 / 72 = 400 pixels, the height
    // that the test waits for.
    const int twelfth = file.indexOf("/Contents 27 0 R");
    file.replace(twelfth, 16, "/MediaBox[0 0 842 300]/Contents 27 0 R");
    View view(file);
    view.gotoPage(30, -1, 200);
    // A place far below page 12. Once that page turns out lower, the scroll position has to change
    // by as much as the pages above have shrunk.
    const QPointF before = view.pagePointToViewport(30, QPointF(50, 50));
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.pageRect(12).height() == 400; }, 3000));
    EXPECT_EQ(view.pagePointToViewport(30, QPointF(50, 50)), before);
}

TEST(View, PlacesOfTheDocumentAreShown)
{
    View view(pdfOf(pages(9)));
    stActionInfo action;
    action.type = 0;
    action.page = 4;
    action.destType = "XYZ";
    action.rect = QRectF(0, 300, 0, 0);
    view.performAction(action);
    // The place named by the action comes to the upper edge of the viewport, within a pixel.
    EXPECT_NEAR(view.pagePointToViewport(4, QPointF(0, 300)).y(), 0, 1);
    action.page = 6;
    action.destType = "Fit";
    view.performAction(action);
    EXPECT_EQ(view.currentPage(), 6);
    EXPECT_EQ(view.zoomMode(), 3);
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.visiblePageRect(6).size() == view.pageRect(6).size(); }));
    view.doc->setScale(2);
    // Far down an enlarged page, so that the fitted view has to choose a page and go to its
    // beginning instead of keeping the scroll position.
    view.gotoPage(7, -1, 1500);
    view.setZoomMode(3);
    EXPECT_EQ(view.visiblePageRect(7).size(), view.pageRect(7).size()) << "one page, not halves of two";

    view.setZoomMode(1);
    action.page = 5;
    action.destType = "XYZ";
    for (int rotation : { 180, 90, 0 }) {
        view.doc->setRotate(rotation);
        view.performAction(action);
        // Ten pixels below the target of the action, which is still at 300. In each rotation the
        // text that follows the target has to be in sight.
        const QPoint line = view.pagePointToViewport(5, QPointF(20, 310)).toPoint();
        EXPECT_TRUE(view.viewport()->rect().contains(line)) << rotation;
    }

    action.page = 3;
    action.destType = "FitR";
    action.rect = QRectF(100, 300, 400, 50); // a line
    // Upright, the line is 400 wide and is bound by the viewport's width; turned, it stands on end
    // and its height counts.
    for (int rotation : { 0, 90 }) {
        view.doc->setRotate(rotation);
        view.performAction(action);
        // The corners change places when the page is turned, so the rectangle is put in order
        // before it is measured.
        const QRectF seen = QRectF(view.pagePointToViewport(3, action.rect.topLeft()),
            view.pagePointToViewport(3, action.rect.bottomRight()))
                                .normalized();
        EXPECT_TRUE(QRectF(view.viewport()->rect()).adjusted(-2, -2, 2, 2).contains(seen)) << rotation;
        // Being inside is not enough: the area must fill at least nine tenths of the viewport in
        // one direction.
        EXPECT_GT(
            qMax(seen.width() / view.viewport()->width(), seen.height() / view.viewport()->height()), 0.9);
    }
}

// The parameter is both the kind of document and the suffix of its file, so the same steps run for
// each format.
class ViewLinks : public testing::TestWithParam<const char *> { };

TEST_P(ViewLinks, AreFoundUnderThePointerAndFollowed)
{
    // Compared as a std::string, since two char pointers would be compared by address.
    View view(GetParam() == std::string("ofd") ? ofdWithLink() : pdfWithLink(), GetParam());
    // Moves the real pointer and sends the event too, so that QCursor::pos and the event name the
    // same place.
    const auto hover = [&](QPoint place) {
        QCursor::setPos(view.viewport()->mapToGlobal(place));
        QMouseEvent move(QEvent::MouseMove, place, Qt::NoButton, Qt::NoButton, {});
        QApplication::sendEvent(view.viewport(), &move);
    };
    for (int rotation : { 0, 90 }) {
        view.doc->setRotate(rotation);
        view.doc->setScale(0.6f); // also a turned page is seen whole
        view.gotoPage(1);
        const QPoint link = view.pagePointToViewport(1, QPointF(70, 70) * 96 / 25.4).toPoint();
        hover(link);
        // Links may be known only some time after the page is shown, so the mode is waited for.
        // Mode 2 stands for a link under the pointer, mode 0 for none.
        ASSERT_TRUE(QTest::qWaitFor([&] { return view.mouseMode() == 2; }, 3000)) << rotation;
        EXPECT_EQ(view.viewport()->cursor().shape(), Qt::PointingHandCursor);
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, link);
        EXPECT_EQ(view.currentPage(), 3);
        // Neither target names a zoom of its own; following the link must leave the user's as it
        // is.
        EXPECT_FLOAT_EQ(view.doc->scale(), 0.6f);
        const QPointF target = view.pagePointToViewport(3, QPointF(1, 100 * 96 / 25.4));
        EXPECT_TRUE(view.viewport()->rect().adjusted(-2, -2, 2, 2).contains(target.toPoint())) << rotation;
        // Off the link the mode must go back by itself, or the next round would begin with the
        // hand still over a link.
        hover(QPoint(1, 1));
        EXPECT_TRUE(QTest::qWaitFor([&] { return view.mouseMode() == 0; }, 3000));
    }
}

INSTANTIATE_TEST_SUITE_P(Kinds, ViewLinks, testing::Values("ofd", "pdf"));

TEST(View, APageThatCannotBeReadSaysSo)
{
    View view(ofdWithLink(), "ofd");
    const auto says = [&](int page) {
        // Page 2 exists and is empty, page 4 has no content file. Whatever is drawn inside the
        // page's frame counts as an answer.
        view.gotoPage(page);
        QTest::qWait(200);
        const QRect shown = view.pageRect(page).translated(0, -view.verticalScrollBar()->value());
        // Only the visible part of the page is looked at, less 50 pixels on each side, so that its
        // edge is not taken for a message.
        const QImage middle = view.seen().copy((shown & view.viewport()->rect()).adjusted(50, 50, -50, -50));
        const QRgb white = QColor(Qt::white).rgb();
        for (int y = 0; y < middle.height(); ++y)
            for (int x = 0; x < middle.width(); ++x)
                if (middle.pixel(x, y) != white)
                    return true;
        return false;
    };
    EXPECT_FALSE(says(2)) << "this one is empty";
    EXPECT_TRUE(says(4));
}

TEST(View, FollowsEditsOfThePages)
{
    View view(pdfOf(pages(9)));
    // Each generated page has its own colour near the corner, so this tells which page now stands
    // at a number.
    const auto colourOf = [&](int page) {
        return view.seen().pixel(view.pagePointToViewport(page, QPointF(20, 20)).toPoint());
    };
    view.gotoPage(5);
    ASSERT_TRUE(QTest::qWaitFor([&] { return colourOf(5) == pageColor(5); }));
    // Leaves 1, 3, 4, 5 and so on, so the fifth page becomes number 4.
    ASSERT_TRUE(view.doc->deletePage(2));
    EXPECT_EQ(view.currentPage(), 4) << "the same page is on the screen";
    EXPECT_TRUE(QTest::qWaitFor([&] { return colourOf(4) == pageColor(5); }));
    // Now the page being read is itself deleted, and the former sixth moves into its number.
    ASSERT_TRUE(view.doc->deletePage(4));
    EXPECT_TRUE(QTest::qWaitFor([&] { return colourOf(4) == pageColor(6); }));
    // The sixth and the seventh change places, so number 4 shows the seventh.
    ASSERT_TRUE(view.doc->movePage(4, 5));
    EXPECT_TRUE(QTest::qWaitFor([&] { return colourOf(4) == pageColor(7); }));
    ASSERT_TRUE(view.doc->insertPage(1, QSizeF(210, 297)));
    // A page put in at the front raises the number, while the view stays with the page it had.
    EXPECT_EQ(view.currentPage(), 5);
}

TEST(View, StampFollowsThePointerInItsSize)
{
    View view(pdfOf(pages(1)));
    view.doc->setScale(2);
    AffixPlacement stamp;
    stamp.picture = QPixmap(300, 100);
    stamp.picture.fill(Qt::red);
    stamp.customSize = true;
    stamp.widthMM = 30;
    stamp.heightMM = 10;
    view.layer<KWDocViewSignature>()->setStamp(stamp);
    // The pointer is in place before the mode begins, so the stamp has to appear without a move of
    // the mouse.
    QCursor::setPos(view.viewport()->mapToGlobal(QPoint(400, 300)));
    view.setMouseMode(RubberStampTool);
    // 30 mm are 113 pixels and 10 mm are 38. At zoom 2 the stamp is twice as large, so these
    // lengths reach from its middle to its edges.
    const QSize half = QSizeF(30 * 96 / 25.4, 10 * 96 / 25.4).toSize(); // at zoom 2 half of the seal
    QTest::qWait(100);
    const QImage seen = view.seen();
    // Two pixels inside opposite corners there is stamp, and two pixels beyond the right edge
    // there is none; together they pin down both size and centre.
    EXPECT_EQ(seen.pixel(400 - half.width() + 2, 300 - half.height() + 2), QColor(Qt::red).rgb());
    EXPECT_EQ(seen.pixel(400 + half.width() - 2, 300 + half.height() - 2), QColor(Qt::red).rgb());
    EXPECT_NE(seen.pixel(400 + half.width() + 2, 300), QColor(Qt::red).rgb());
    EXPECT_EQ(view.viewport()->cursor().shape(), Qt::BlankCursor);
    view.setMouseMode(0);
    EXPECT_NE(view.seen().pixel(400, 300), QColor(Qt::red).rgb());
}

// Whoever works over a slow line waits for each pixel that is painted.
TEST(View, PaintsOnlyWhatHasChanged)
{
    View view(pdfOf(pages(3)));
    view.doc->setScale(2);
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&view));
    QTest::qWait(500); // the pictures come
    Painted painted(view.viewport());
    // Empties the record first, so that only what the change itself causes is measured. The result
    // is the height of the frame around all painted areas.
    const auto heightAfter = [&](const std::function<void()> &change) {
        painted.take();
        change();
        QTest::qWait(100);
        return painted.take().boundingRect().height();
    };
    const int line = 30;
    // The rows that stay visible are moved on the screen, so only the 30 that come into sight are
    // painted.
    EXPECT_EQ(heightAfter([&] { view.verticalScrollBar()->setValue(line); }), line);
    QTest::qWait(200);
    // Layers that look as before must cause no painting at all.
    EXPECT_EQ(heightAfter([&] { view.updateLayers(); }), 0);

    AffixPlacement stamp;
    stamp.picture = QPixmap(300, 100);
    stamp.picture.fill(Qt::red);
    view.layer<KWDocViewSignature>()->setStamp(stamp);
    view.setMouseMode(RubberStampTool);
    const auto move = [&](int x) { QTest::mouseMove(view.viewport(), QPoint(x, 300)); };
    // Puts the stamp in place, so that the next move measures its way from one place to another
    // and not its first appearance.
    move(400);
    QTest::qWait(100);
    const int height = heightAfter([&] { move(420); });
    EXPECT_GT(height, 0);
    // The viewport is 600 high; half of it is far more than the stamp and its old place need.
    EXPECT_LT(height, 300);
}

// Until its new picture has come, a small one stands in, which may be some pixels wider.
TEST(View, ThePageHasNoEdgeBesideItsRevisions)
{
    View view(ofdOf(pages(1)), "ofd");
    view.setReviseColumnVisible(true);
    view.doc->setScale(2);
    // Page widths in millimetres. Two of them are tried because the rounding of the small picture
    // depends on the width.
    for (const int width : { 200, 202 }) {
        ASSERT_TRUE(view.doc->insertPage(1, QSizeF(width, 297)));
        // Brings the right edge of the page to about 400 pixels from the left, with the column of
        // revisions beside it.
        view.horizontalScrollBar()->setValue(view.pageRect(1).right() - 400);
        QTest::qWait(300);
        view.reloadPages(1);
        const QImage seen = view.seen();
        const int edge = view.pageRect(1).right() - view.horizontalScrollBar()->value();
        // Five pixels on either side of the edge have to be as white as the paper.
        for (int x = edge - 5; x < edge + 5; ++x)
            EXPECT_EQ(seen.pixel(x, 300), QColor(Qt::white).rgb()) << width << " at " << x - edge;
    }
}

TEST(View, ProtectedPageOpensWithItsPassword)
{
    QTemporaryDir folder;
    QFile file(folder.filePath("protected.ofd"));
    file.open(QIODevice::WriteOnly);
    file.write(ofdOf(pages(2)));
    file.close();
    IKWDocument *doc = manager()->open(file.fileName(), nullptr);
    // Protects the second page alone. The document is saved, closed and read back, so the view
    // meets the protection as it stands in a file.
    ASSERT_TRUE(doc->encryptManager()->encryptDocByPwd("admin", "secret", false, "2"));
    ASSERT_TRUE(doc->save());
    manager()->close(doc);
    file.open(QIODevice::ReadOnly);

    View view(file.readAll(), "ofd");
    view.gotoPage(2);
    // The middle of what can be seen of page 2, not of the page, so the place changes as the view
    // scrolls.
    const auto lock = [&] {
        return (view.pageRect(2).translated(0, -view.verticalScrollBar()->value()) & view.viewport()->rect())
            .center();
    };
    ASSERT_TRUE(QTest::qWaitFor([&] { return view.seen().pixel(lock()) != QColor(Qt::white).rgb(); }));
    Painted painted(view.viewport());
    view.verticalScrollBar()->setValue(view.verticalScrollBar()->value() - 30);
    QTest::qWait(100);
    // Scrolled pixels are otherwise moved along, which would carry the sign away from the middle;
    // so this place has to be painted again.
    EXPECT_TRUE(painted.take().contains(lock())) << "it stays in the middle, where a click finds it";
    const QPoint square = view.pagePointToViewport(2, QPointF(20, 20)).toPoint();
    // The page's own content must not show before the password is given.
    EXPECT_EQ(view.seen().pixel(square), QColor(Qt::white).rgb());
    // The click below does not return while the question is open, so the answers are given from
    // within its event loop.
    QTimer::singleShot(100, [] {
        QWidget *question = QApplication::activeModalWidget();
        ASSERT_TRUE(question);
        QTest::keyClicks(question->findChild<QLineEdit *>(), "wrong");
        QTest::keyClick(question, Qt::Key_Return);
        // A wrong password keeps the question open for another try.
        EXPECT_TRUE(question->isVisible());
        question->findChild<QLineEdit *>()->setText("secret");
        QTest::keyClick(question, Qt::Key_Return);
    });
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, lock());
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.seen().pixel(square) == pageColor(2); }));
}

TEST(View, ACoverComesIntoSight)
{
    // A band of another colour along the top shows later which way the cover has been turned.
    QImage picture(300, 400, QImage::Format_RGB32);
    picture.fill(Qt::magenta);
    // The temporary painter ends with this statement, so the drawing is complete before the
    // picture is encoded.
    QPainter(&picture).fillRect(0, 0, 300, 80, Qt::cyan);
    View view(coveredOfdOf(pages(3), kwPng(picture)), "ofd");
    const auto seesCover = [&] {
        return view.seen().pixelColor(view.viewport()->rect().center()) == QColor(Qt::magenta);
    };
    for (int layout : { OnePageContinuous, OnePage }) {
        view.setPageLayout(layout);
        view.setCoverMode(true);
        // The view stood at the beginning, so the cover appears at once when it is switched on.
        EXPECT_TRUE(seesCover()) << layout;
        view.gotoPage(1);
        EXPECT_FALSE(seesCover()) << layout;
        QTest::keyClick(&view, Qt::Key_Home);
        EXPECT_TRUE(seesCover()) << layout;
        // The cover has no number of its own: while it is on the screen, page 1 is the current
        // one.
        EXPECT_EQ(view.currentPage(), 1);
        view.setCoverMode(false);
        EXPECT_FALSE(seesCover()) << layout;
    }
    view.gotoPage(3);
    view.setCoverMode(true);
    EXPECT_EQ(view.currentPage(), 3) << "who reads stays there";

    QTest::keyClick(&view, Qt::Key_Home);
    view.doc->setRotate(90);
    QTest::keyClick(&view, Qt::Key_Home);
    // Entry 0 of the layout, which the numbered pages leave free, is the cover's.
    const QRect cover = view.pageRect(0);
    const QImage seen = view.seen();
    // A quarter turn clockwise brings the band from the top to the right side.
    EXPECT_EQ(seen.pixelColor(cover.right() - 10, cover.center().y()), QColor(Qt::cyan));
    EXPECT_EQ(seen.pixelColor(cover.left() + 10, cover.center().y()), QColor(Qt::magenta));

    view.doc->visiblePages("1", false, QString());
    EXPECT_FALSE(view.doc->coverImage(nullptr)) << "it is a picture of a page that is hidden now";
}

TEST(View, LockedViewDoesNotMove)
{
    View view(pdfOf(pages(9)));
    EXPECT_TRUE(view.lockView());
    // Both the wheel and the keys would scroll, and neither may do so while the view is locked.
    turnWheel(&view, QPoint(100, 100), -120, {});
    QTest::keyClick(&view, Qt::Key_PageDown);
    EXPECT_EQ(view.verticalScrollBar()->value(), 0);
    view.unlockView();
    turnWheel(&view, QPoint(100, 100), -120, {});
    // The same notch now moves the view by 90 pixels. The value is waited for, as it need not be
    // reached within the event.
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.verticalScrollBar()->value() == 90; }, 2000));
}
