/*
 * Drives the handwriting window and its drawing view with simulated mouse, key and input method
 * events, and checks what comes out in the model's shapes, the JSON reply and the pixels. OK in
 * the window turns the shapes into a picture in the reply; templates and the drawing style are
 * kept outside the window. Tests that need a view alone make one and set its draw mode themselves,
 * while the window's own view writes from the start.
 */
#include <gtest/gtest.h>

#include <QComboBox>
#include <QJsonDocument>
#include <QJsonObject>
#include <QPushButton>
#include <QTextEdit>
#include <QtTest>

#include "programs/yHandwriting/CODHandWriting.h"
#include "programs/yHandwriting/CODText.h"
#include "programs/yHandwriting/DrawingSettings.h"
#include "programs/yHandwriting/HandwritingWindow.h"
#include "ui/widgets/Composed.h"

static void write(yHandWritingView *view, QPoint from, QPoint to)
{
    const int steps = 12;
    QTest::mousePress(view, Qt::LeftButton, {}, from);
    // The moves wander 0, 4 or 8 pixels down, so that the line is not straight: from (100,100) to
    // (290,160) the first is (116,109).
    for (int i = 1; i < steps; ++i)
        QTest::mouseMove(view, from + (to - from) * i / steps + QPoint(0, i % 3 * 4));
    QTest::mouseRelease(view, Qt::LeftButton, {}, to);
}

TEST(HandwritingProgram, AnswersWhatWasWritten)
{
    HandwritingWindow window;
    window.show();
    auto *view = window.findChild<yHandWritingView *>();
    view->SetPenColor(Qt::red);
    view->SetPenWidth(8);
    write(view, { 100, 100 }, { 290, 160 });
    write(view, { 150, 180 }, { 250, 120 });
    ASSERT_EQ(view->GetModel()->GetShapes().size(), 1) << "all strokes are one signature";
    QByteArrayList replies;
    // Copies the bytes, since an ordinary copy of a QByteArray would share the buffer of the
    // sender.
    QObject::connect(&window, &HandwritingWindow::written, &window,
        [&replies](const QByteArray &reply) { replies.append(QByteArray(reply.constData(), reply.size())); });
    window.findChild<QPushButton *>("dlgOK")->click();
    window.findChild<QPushButton *>("dlgOK")->click();
    // OK answers and leaves the window open, so the same drawing can be sent again; the second
    // reply is the one examined.
    ASSERT_TRUE(window.isVisible());
    ASSERT_EQ(replies.size(), 2) << "one each time";

    const QJsonObject reply = QJsonDocument::fromJson(replies[1]).object();
    EXPECT_EQ(reply["Operation"].toString(), "Determine");
    EXPECT_NEAR(reply["width"].toString().toInt(), 53, 3);
    const QImage picture = QImage::fromData(QByteArray::fromBase64(reply["imageData"].toString().toLatin1()));
    // The strokes span 190 pixels on the screen, so the picture has to be more than three times as
    // large.
    EXPECT_GT(picture.width(), 700) << "fine enough for a printer";
    EXPECT_EQ(picture.pixelColor(0, 0), Qt::white);
    int ink = 0;
    for (int x = 0; x < picture.width(); ++x)
        ink += picture.pixelColor(x, picture.height() / 2) == Qt::red;
    EXPECT_GT(ink, 5);
}

TEST(HandwritingProgram, WhoConfirmsTooEarlyWritesOn)
{
    HandwritingWindow window;
    window.show();
    // The click below blocks in a modal message, so its closing has to be arranged beforehand;
    // without the timer the test would hang.
    QTimer::singleShot(50, [] { QApplication::activeModalWidget()->close(); });
    window.findChild<QPushButton *>("dlgOK")->click();
    auto *view = window.findChild<yHandWritingView *>();
    write(view, { 100, 100 }, { 290, 160 });
    EXPECT_EQ(view->GetModel()->GetShapes().size(), 1);
}

TEST(HandwritingProgram, TellsWhoLeaves)
{
    HandwritingWindow window;
    window.show();
    window.findChild<QPushButton *>("dlgClose")->click();
    EXPECT_FALSE(window.isVisible());
    EXPECT_EQ(
        HandwritingWindow::exitReply(), R"( {"code":0,"ID":"","Password":"","Type":"","Operation":"Exit"})");
}

TEST(HandwritingProgram, OffersNoTemplatesWhereCustomersComeAndGo)
{
    const auto buttons = [](const HandwritingWindow &window) {
        QStringList texts;
        // findChildren() also finds hidden buttons, so a count of 0 means that none exist.
        for (const QPushButton *button : window.findChildren<QPushButton *>())
            texts.append(button->text());
        return texts.filter("模板").size();
    };
    EXPECT_EQ(buttons(HandwritingWindow()), 2);
    EXPECT_EQ(buttons(HandwritingWindow(false)), 0);
}

TEST(HandwritingProgram, KeepsDrawingsAsTemplates)
{
    HandwritingWindow window;
    window.show();
    auto *view = window.findChild<yHandWritingView *>();
    write(view, { 100, 100 }, { 290, 160 });
    view->SetDrawMode(DM_TEXT);
    QTest::mouseClick(view, Qt::LeftButton, {}, { 300, 200 });
    // The click opened an editor that has the focus, so the keys go there and not to the view. The
    // angle brackets must survive the saved markup.
    QTest::keyClicks(QApplication::focusWidget(), "A<b>");
    // Leaving the text mode finishes the text, so that it is counted and saved with the stroke.
    view->SetDrawMode(DM_SELECT);
    CHandWritingModel *model = view->GetModel();
    ASSERT_EQ(model->GetShapes().size(), 2);
    const QString shapes = model->SaveShapes();
    const QImage drawn = model->picture(view->area(), 1);

    ASSERT_TRUE(keepTemplate({ "甲", drawn }, shapes));
    ASSERT_EQ(keptTemplates().size(), 1);
    EXPECT_EQ(keptTemplates().first().thumbnail.size(), drawn.size());
    CHandWritingModel loaded;
    ASSERT_TRUE(loaded.LoadShapes(templateShapes("甲")));
    EXPECT_EQ(loaded.SaveShapes(), shapes);
    EXPECT_EQ(loaded.picture(view->area(), 1), drawn);
    removeTemplate("甲");
    EXPECT_TRUE(keptTemplates().isEmpty());

    // As other versions have kept them; what is unknown is passed over.
    CHandWritingModel older;
    // Of the three elements only the handwriting is kept: circle is unknown, and the text has a
    // rect of three numbers.
    ASSERT_TRUE(
        older.LoadShapes("<Shapes> \n<handwrite color='4278190080' scaleX='1.000000' scaleY='1.000000' "
                         ">att 2 @0 120 80 0.200000,1 124 82 0.450000,2 130 85 0.600000; </handwrite>\n"
                         "\n<circle/><text rect='1,2,3'>QQ==</text></Shapes>"));
    EXPECT_EQ(older.GetShapes().size(), 1);
    EXPECT_FALSE(older.LoadShapes("<Other/>"));
}

TEST(HandwritingProgram, MakesQuickStrokesThin)
{
    // Points 2 pixels apart let the width grow from 0.45 to about 0.75, points 30 apart hold it at
    // 0.45. The width depends on earlier calls as well, which is why each speed gets a new object.
    for (const auto &[step, widths] :
        { std::make_pair(2, std::vector<double>{ 0.450, 0.514, 0.618, 0.694, 0.751, 0.737 }),
            std::make_pair(30, std::vector<double>(6, 0.45)) }) {
        StrokeWidth width;
        for (size_t i = 0; i < widths.size(); ++i)
            EXPECT_NEAR(width.next({ int(i) * step, 0 }, { int(i + 1) * step, 0 }), widths[i], 0.002)
                << step << i;
    }
}

// The cost of a move must not grow with the stroke. The first and the last 150 of 3000 moves are
// timed and their medians compared, element 75 after sorting, so neither a slow machine nor a
// single delay decides. A view that drew the whole stroke anew for each move would become slower
// and slower.
TEST(HandwritingProgram, FollowsTheHandHoweverLongTheStroke)
{
    yHandWritingView view;
    view.show();
    view.SetDrawMode(DM_HANDWRITE);
    QTest::mousePress(&view, Qt::LeftButton, {}, { 300, 200 });
    QVector<qint64> early, late;
    for (int i = 1; i <= 3000; ++i) {
        const QPoint at(300 + qRound(150 * std::sin(i * 0.05)), 200 + qRound(100 * std::cos(i * 0.07)));
        QMouseEvent move(QEvent::MouseMove, at, Qt::NoButton, Qt::LeftButton, {});
        QElapsedTimer frame;
        frame.start();
        QApplication::sendEvent(&view, &move);
        if (i > 150 && i <= 2850)
            continue;
        // grab() paints at once, so the time covers the drawing and not just the event.
        view.grab();
        (i <= 150 ? early : late).append(frame.nsecsElapsed());
    }
    for (QVector<qint64> *frames : { &early, &late })
        std::sort(frames->begin(), frames->end());
    EXPECT_LT(late[75], 5 * early[75]);
    const auto ink = [&view] {
        const QImage seen = view.grab(view.area()).toImage();
        int dark = 0;
        for (int y = 0; y < seen.height(); ++y)
            for (int x = 0; x < seen.width(); ++x)
                dark += qGray(seen.pixel(x, y)) < 128;
        return dark;
    };
    // Counted while the button is still down: the finished stroke may differ from the one seen
    // while writing by a twentieth at most.
    const int written = ink();
    QTest::mouseRelease(&view, Qt::LeftButton, {}, { 300, 200 });
    EXPECT_GT(written, 5000);
    EXPECT_NEAR(written, ink(), written / 20);
}

// The screen may be far away.
TEST(HandwritingProgram, PaintsWhereThePenIsAndMissesNoneOfItsPlaces)
{
    struct Screen : QObject {
        QRegion painted;
        bool eventFilter(QObject *, QEvent *event) override
        {
            if (event->type() == QEvent::Paint)
                painted |= static_cast<QPaintEvent *>(event)->region();
            return false;
        }
    } screen;
    yHandWritingView view;
    view.show();
    view.SetDrawMode(DM_HANDWRITE);
    QTest::mousePress(&view, Qt::LeftButton, {}, { 100, 200 });
    // Qt would otherwise merge quick mouse moves, and places of the pen would be lost. The
    // attribute holds for the whole application, so it is given back when the mouse leaves.
    EXPECT_FALSE(QCoreApplication::testAttribute(Qt::AA_CompressHighFrequencyEvents));
    QApplication::processEvents();
    QImage seen = view.grab().toImage();
    for (int i = 1; i <= 60; ++i) {
        const QPoint at(100 + i * 8, 200 + (i % 12 < 6 ? 1 : -1) * (i % 6) * 14);
        QMouseEvent move(QEvent::MouseMove, at, Qt::NoButton, Qt::LeftButton, {});
        screen.painted = QRegion();
        view.installEventFilter(&screen);
        QApplication::sendEvent(&view, &move);
        QApplication::processEvents();
        // The filter is off again before grab(), whose own painting would be counted as well.
        view.removeEventFilter(&screen);
        const QRect where = screen.painted.boundingRect();
        ASSERT_LT(where.width() * where.height(), view.width() * view.height() / 8);
        // This picture receives only what was repainted. A place that changed without an update
        // stays old in it and shows in the last comparison with the whole view.
        QPainter(&seen).drawImage(where, view.grab(where).toImage());
    }
    EXPECT_EQ(seen, view.grab().toImage());
    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(&view, &leave);
    EXPECT_TRUE(QCoreApplication::testAttribute(Qt::AA_CompressHighFrequencyEvents));
}

TEST(HandwritingProgram, DeletesWhileTheMouseIsDown)
{
    yHandWritingView view;
    view.resize(400, 300);
    view.show();
    view.SetDrawMode(DM_HANDWRITE);
    QTest::mousePress(&view, Qt::LeftButton, {}, { 100, 200 });
    // Delete takes away the stroke that the mouse is still drawing; the move and the release after
    // it must find nothing to go on with.
    QTest::keyClick(&view, Qt::Key_Delete);
    QTest::mouseMove(&view, { 150, 200 });
    QTest::mouseRelease(&view, Qt::LeftButton, {}, { 200, 200 });

    write(&view, { 100, 100 }, { 200, 150 });
    view.SetDrawMode(DM_SELECT);
    view.GetModel()->SelectAll();
    const QPoint corner = view.GetModel()->GetSelection().first()->GetRect().bottomRight().toPoint();
    QTest::mousePress(&view, Qt::LeftButton, {}, corner);
    QTest::keyClick(&view, Qt::Key_Delete);
    QTest::mouseMove(&view, corner + QPoint(20, 20));
    QTest::mouseRelease(&view, Qt::LeftButton, {}, corner);
    EXPECT_TRUE(view.GetModel()->GetShapes().empty());
}

TEST(HandwritingProgram, GoesOnWithATextThatHasNoWordsYet)
{
    HandwritingWindow window;
    window.show();
    auto *view = window.findChild<yHandWritingView *>();
    view->SetDrawMode(DM_TEXT);
    QTest::mouseClick(view, Qt::LeftButton, {}, { 300, 200 });
    // The focus goes elsewhere while the text is empty. The next click must not leave an empty
    // text behind beside the new one.
    window.findChild<QPushButton *>("dlgOK")->setFocus();
    QTest::mouseClick(view, Qt::LeftButton, {}, { 302, 202 });
    EXPECT_EQ(view->GetModel()->GetShapes().size(), 1);
}

TEST(HandwritingProgram, KeepsWhatIsStillBeingComposed)
{
    watchComposing(); // as every program does
    HandwritingWindow window;
    window.show();
    auto *view = window.findChild<yHandWritingView *>();
    view->SetDrawMode(DM_TEXT);
    QTest::mouseClick(view, Qt::LeftButton, {}, { 300, 200 });
    // The first argument is the preedit text: the characters are shown but not yet committed, so
    // leaving the editor would lose them if nobody took them over.
    QInputMethodEvent composed("张三", {});
    QApplication::sendEvent(view->findChild<QTextEdit *>(), &composed);
    QTest::mouseClick(view, Qt::LeftButton, {}, { 100, 100 });
    view->SetDrawMode(DM_SELECT);
    ASSERT_EQ(view->GetModel()->GetShapes().size(), 1);
    EXPECT_EQ(static_cast<CODText *>(view->GetModel()->GetShapes().front().get())->text(), "张三");
}

TEST(HandwritingProgram, EscapeLosesNoSignature)
{
    HandwritingWindow window;
    window.show();
    auto *view = window.findChild<yHandWritingView *>();
    write(view, { 100, 100 }, { 200, 150 });
    // Escape closes the window only when nothing is written: three presses leave the signature
    // alone, and one is enough after ClearAll().
    for (int i = 0; i < 3; ++i)
        QTest::keyClick(view, Qt::Key_Escape);
    EXPECT_TRUE(window.isVisible());
    view->ClearAll();
    QTest::keyClick(view, Qt::Key_Escape);
    EXPECT_FALSE(window.isVisible());
}

TEST(HandwritingProgram, KeepsTheStyleUntilTheUserChangesIt)
{
    // Values that the window's lists do not offer. It shows 2pt and 10pt in their place, but
    // merely opening it must not write these over the kept style.
    const DrawingStyle kept = { Qt::blue, 7, QFont("没有安装", 15) };
    keepStyle(kept);
    HandwritingWindow window;
    const DrawingStyle after = keptStyle();
    EXPECT_EQ(after.penWidth, kept.penWidth);
    EXPECT_EQ(after.font.family(), kept.font.family());
    EXPECT_EQ(after.font.pointSize(), kept.font.pointSize());
    QStringList shown;
    for (const QComboBox *field : window.findChildren<QComboBox *>())
        shown.append(field->currentText());
    EXPECT_TRUE(shown.contains("2pt") && shown.contains("10pt")) << "for what no list offers";
}

TEST(HandwritingProgram, NoSealIsCutOffAtTheEdge)
{
    yHandWritingView view;
    view.show();
    QImage picture(40, 40, QImage::Format_RGB32);
    picture.fill(Qt::red);
    view.SetSeal(picture, { 20, 20 });
    view.SetDrawMode(DM_SEAL);
    const QPoint corner = view.area().topLeft();
    QTest::mouseClick(&view, Qt::LeftButton, {}, corner + QPoint(5, 5));
    const CODShape *seal = view.GetModel()->GetShapes().front().get();
    // The first target pushes at the near corner, the second leads away into the middle and the
    // third pushes at the far corner; after each the whole frame must lie inside the area.
    for (const QPoint &to : { corner, QPoint(300, 200), view.area().bottomRight() }) {
        const QPoint from = seal->GetRect().center().toPoint();
        QTest::mousePress(&view, Qt::LeftButton, {}, from);
        for (int i = 1; i <= 50; ++i) {
            const QPoint at = from + (to - from) * i / 50;
            QMouseEvent move(QEvent::MouseMove, at, Qt::NoButton, Qt::LeftButton, {});
            QApplication::sendEvent(&view, &move);
        }
        QTest::mouseRelease(&view, Qt::LeftButton, {}, to);
        EXPECT_TRUE(QRectF(view.area()).contains(seal->GetRect()));
    }
    EXPECT_GT(seal->GetRect().left(), 400) << "it was moved";

    // A double click on the seal takes it up for placing, and the next click puts down a second
    // one of the same size.
    QTest::mouseDClick(&view, Qt::LeftButton, {}, seal->GetRect().center().toPoint());
    QTest::mouseClick(&view, Qt::LeftButton, {}, { 200, 200 });
    ASSERT_EQ(view.GetModel()->GetShapes().size(), 2) << "the same seal again";
    EXPECT_EQ(view.GetModel()->GetShapes()[1]->GetRect().size(), seal->GetRect().size());
}
