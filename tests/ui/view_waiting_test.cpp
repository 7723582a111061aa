// The window goes on while its document is busy.
#include "tests/ui/view.h"

#include <QClipboard>
#include <QElapsedTimer>
#include <QPushButton>
#include <QTimer>

#include "document/IKWDocAnnotManager.h"
#include "tests/ui/longest_event.h"
#include "ui/widgets/KWBusyMark.h"

namespace {

// The first page takes seconds: its text goes on with many long curves.
QByteArray pdfWithSlowPage()
{
    // The string closes the text and its block after the word "slow" before it sets wide round
    // lines. The "BT (" added at the end opens a block again, so that brackets and blocks stay in
    // pairs around the curves.
    QString curves = "slow) Tj ET 0.9 G 9 w 1 J 1 j ";
    // For i = 100 this is the curve from 100 0 to 110 700 with the control points 105 300 and 505
    // 500. The remainders keep each x below 595.
    for (int i = 0; i < 20000; ++i)
        curves += QString("%1 0 m %2 300 %3 500 %4 700 c S ")
                      .arg(i % 595)
                      .arg(i * 7 % 595)
                      .arg(i * 11 % 595)
                      .arg(i * 13 % 595);
    return pdfOf(QStringList(curves + "BT (") + pages(2));
}

const int unnoticed = 100; // 50 in a release build; waiting would take seconds

// The longest event of an act. Should the machine have stood still, the next try shows it.
qint64 longestOf(const std::function<void()> &act)
{
    // It starts at the limit so that the loop is entered. The first try replaces it and later ones
    // can only lower it: 180 and then 70 gives 70 and ends the loop.
    qint64 least = unnoticed;
    for (int attempt = 0; attempt < 3 && least >= unnoticed; ++attempt) {
        LongestEvent longest;
        act();
        // What the act has only posted or started runs in this wait, and it is measured as well.
        QTest::qWait(60);
        least = attempt == 0 ? longest.milliseconds() : qMin(least, longest.milliseconds());
    }
    return least;
}

} // namespace

TEST(ViewWaits, ForNoDrawing)
{
    View view(pdfWithSlowPage());
    view.runOpenActions();
    QTest::qWait(200); // the drawing has begun
    const QPoint square = view.pagePointToViewport(1, QPointF(20, 20)).toPoint();
    // Were the square already in its final colour, the page would be finished and the times below
    // would prove nothing.
    ASSERT_NE(view.seen().pixel(square), pageColor(1)) << "the page is not slow";

    // The acts share one view and run in this order, so each begins where the last one left off:
    // "back" needs "another page" before it.
    const std::pair<const char *, std::function<void()>> acts[] = {
        { "hover", [&] { QTest::mouseMove(view.viewport(), QPoint(200, 200)); } },
        { "click", [&] { QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, QPoint(200, 200)); } },
        { "wheel", [&] { turnWheel(&view, QPoint(200, 200), -120, {}); } },
        { "another page", [&] { view.gotoPage(2); } },
        { "back", [&] { view.gotoPage(1); } },
        { "zoom", [&] { view.setZoomMode(1); } },
        { "what the ribbon shows", [&] { view.doc->getDocProperty("PermsExport"); } },
        { "the cover", [&] { view.doc->coverImage(nullptr); } },
        { "signatures", [&] { view.doc->signatureCount(); } },
        { "an annotation under the pointer",
            [&] { view.doc->annotManager()->annotInfoAt(50, 50, 1, nullptr); } },
    };
    for (const auto &act : acts)
        EXPECT_LT(longestOf(act.second), unnoticed) << act.first;
    // The square was worked out before the acts scrolled, zoomed and changed the page, so the view
    // has to return to that place before its pixel is compared.
    view.setZoomMode(0);
    view.gotoPage(1);
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.seen().pixel(square) == pageColor(1); }, 60000))
        << "what was broken off is drawn again";
}

// Nothing breaks off the reading of a package's page: who asks meanwhile goes without, and closing is left to
// others.
TEST(ViewWaits, ForNoPageThatIsRead)
{
    QByteArray objects;
    for (int i = 0; i < 100000; ++i)
        objects += "<ofd:PathObject ID=\"" + QByteArray::number(1000 + i)
            + "\" Boundary=\"0 0 9 9\"><ofd:AbbreviatedData>M 0 0 L 9 "
              "9</ofd:AbbreviatedData></ofd:PathObject>";
    const QByteArray file = ofdOfObjects(objects);
    qint64 least = unnoticed;
    // Each try takes a new view, since a page that has been read once would no longer keep anyone
    // waiting. The loop goes on only after a slow try, so the last value is the one that counts.
    for (int attempt = 0; attempt < 3 && least >= unnoticed; ++attempt) {
        View view(file, "ofd");
        LongestEvent longest;
        for (int i = 0; i < 20; ++i) {
            QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, QPoint(300, 300));
            view.doc->getDocProperty("PermsEdit");
            view.doc->coverImage(nullptr);
            QTest::qWait(20);
        }
        // The view lets go of the document before the manager closes it. Both steps still fall
        // within the measured time.
        view.setDocument(nullptr);
        manager()->close(view.doc);
        least = longest.milliseconds();
    }
    EXPECT_LT(least, unnoticed);
}

TEST(ViewWaits, ForNoText)
{
    View view(pdfWithSlowPage());
    view.setMouseMode(TextTool);
    const QPoint word = view.pagePointToViewport(1, QPointF(85, 87)).toPoint();
    QTest::qWait(200); // the drawing has begun
    const auto copy = [&] {
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, word); // the first half of a double click
        QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, word);
        view.copyShortCut();
    };
    // The act may run up to three times; each run selects the same word and copies it again.
    EXPECT_LT(longestOf(copy), unnoticed);
    EXPECT_EQ(QApplication::clipboard()->text().toStdString(), "slow");
}

TEST(ViewWaits, ForNoCopyOfAllPages)
{
    const int count = 6000;
    View view(pdfOf(pages(count)));
    view.setMouseMode(TextTool);
    LongestEvent longest;
    QTest::keyClick(&view, Qt::Key_A, Qt::ControlModifier);
    view.copyShortCut();
    EXPECT_LT(longest.milliseconds(), unnoticed);
    const QString text = QApplication::clipboard()->text();
    // Three lines on each page with a line break between them, but none after the last: 3 * 6000 -
    // 1 = 17999.
    EXPECT_EQ(text.count('\n'), 3 * count - 1);
    EXPECT_TRUE(text.startsWith("first line of 1\n")) << text.left(99).toStdString();
    EXPECT_TRUE(text.endsWith(QString("\nsecond line of %1\nthird line").arg(count)));
}

TEST(ViewWaits, ForNoSearch)
{
    View view(pdfOf(pages(15000)));
    LongestEvent longest;
    QTimer looks;
    // This can run only while findText lets events through. Ticks that find no mark, or a hidden
    // one, do nothing; the first that sees it presses its button, which ends the search.
    QObject::connect(&looks, &QTimer::timeout, &view, [&] {
        auto *mark = view.findChild<KWBusyMark *>();
        if (mark && mark->isVisible())
            QTest::mouseClick(mark->findChild<QPushButton *>(), Qt::LeftButton);
    });
    looks.start(10);
    EXPECT_EQ(view.findText("nowhere", false, false, false), 3) << "stopped";
    // A timer that went on could stop the second search, too.
    looks.stop();
    EXPECT_LT(longest.milliseconds(), unnoticed);
    EXPECT_FALSE(view.findChild<KWBusyMark *>());
    // Page 3 is the first that has these words; pages 30 to 39 have them as well, but later.
    EXPECT_EQ(view.findText("second line of 3", false, false, false), 0);
    EXPECT_EQ(view.currentPage(), 3);
}

// Who has another document before him goes on with that one.
TEST(ViewWaits, WithASearchOnlyWhoSeesIt)
{
    View view(pdfOf(pages(15000)));
    QPushButton elsewhere;
    elsewhere.show();
    int clicks = 0;
    QObject::connect(&elsewhere, &QPushButton::clicked, [&] { ++clicks; });
    // The shot falls into the running search, which is why there are so many pages. While the view
    // is visible a click elsewhere is held back; once it is hidden the click gets through.
    QTimer::singleShot(50, &view, [&] {
        QTest::mouseClick(&elsewhere, Qt::LeftButton);
        EXPECT_EQ(clicks, 0) << "it could close the document";
        view.hide();
        QTest::mouseClick(&elsewhere, Qt::LeftButton);
        EXPECT_EQ(clicks, 1);
        view.show();
        // The key goes to the other window and still ends the search, because the view is visible
        // again.
        QTest::keyClick(&elsewhere, Qt::Key_Escape);
    });
    EXPECT_EQ(view.findText("nowhere", false, false, false), 3) << "stopped";
}
