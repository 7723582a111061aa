// The window goes on while its document is busy.
#include "tests/ui/view.h"

#include <QClipboard>
#include <QElapsedTimer>
#include <QPushButton>
#include <QTimer>

#include "ui/widgets/KWBusyMark.h"

namespace {

// The first page takes seconds: its text goes on with many long curves.
QByteArray pdfWithSlowPage()
{
    QString curves = "slow) Tj ET 0.9 G 9 w 1 J 1 j ";
    for (int i = 0; i < 20000; ++i)
        curves += QString("%1 0 m %2 300 %3 500 %4 700 c S ")
                      .arg(i % 595)
                      .arg(i * 7 % 595)
                      .arg(i * 11 % 595)
                      .arg(i * 13 % 595);
    return pdfOf(QStringList(curves + "BT (") + pages(2));
}

// Events wait for each other: the longest time in which nothing else could happen.
class LongestEvent {
public:
    LongestEvent()
    {
        QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] { look(); });
        m_timer.start(1);
        m_since.start();
    }
    qint64 milliseconds()
    {
        look();
        return m_longest;
    }

private:
    void look() { m_longest = qMax(m_longest, m_since.restart()); }

    QTimer m_timer;
    QElapsedTimer m_since;
    qint64 m_longest = 0;
};

const int unnoticed = 500; // 50 on a quiet machine, 350 were seen on a busy one; waiting would take seconds

} // namespace

TEST(ViewWaits, ForNoDrawing)
{
    View view(pdfWithSlowPage());
    view.runOpenActions();
    QTest::qWait(200); // the drawing has begun
    const QPoint square = view.pagePointToViewport(1, QPointF(20, 20)).toPoint();
    ASSERT_NE(view.seen().pixel(square), pageColor(1)) << "the page is not slow";

    const std::pair<const char *, std::function<void()>> acts[] = {
        { "hover", [&] { QTest::mouseMove(view.viewport(), QPoint(200, 200)); } },
        { "click", [&] { QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, QPoint(200, 200)); } },
        { "wheel", [&] { turnWheel(&view, QPoint(200, 200), -120, {}); } },
        { "another page", [&] { view.gotoPage(2); } },
        { "back", [&] { view.gotoPage(1); } },
        { "zoom", [&] { view.setZoomMode(1); } },
        { "what the ribbon shows", [&] { view.doc->getDocProperty("PermsExport"); } },
        { "the cover", [&] { view.doc->coverImage(nullptr); } },
    };
    for (const auto &act : acts) {
        LongestEvent longest;
        act.second();
        QTest::qWait(60);
        EXPECT_LT(longest.milliseconds(), unnoticed) << act.first;
    }
    view.setZoomMode(0);
    view.gotoPage(1);
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.seen().pixel(square) == pageColor(1); }, 60000))
        << "what was broken off is drawn again";
}

TEST(ViewWaits, ForNoText)
{
    View view(pdfWithSlowPage());
    view.setMouseMode(TextTool);
    const QPoint word = view.pagePointToViewport(1, QPointF(85, 87)).toPoint();
    QTest::qWait(200); // the drawing has begun
    LongestEvent longest;
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, word);
    view.copyShortCut();
    EXPECT_EQ(QApplication::clipboard()->text().toStdString(), "slow");
    EXPECT_LT(longest.milliseconds(), unnoticed);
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
    EXPECT_EQ(text.count('\n'), 3 * count - 1);
    EXPECT_TRUE(text.startsWith("first line of 1\n")) << text.left(99).toStdString();
    EXPECT_TRUE(text.endsWith(QString("\nsecond line of %1\nthird line").arg(count)));
}

TEST(ViewWaits, ForNoSearch)
{
    View view(pdfOf(pages(15000)));
    LongestEvent longest;
    QTimer looks;
    QObject::connect(&looks, &QTimer::timeout, &view, [&] {
        auto *mark = view.findChild<KWBusyMark *>();
        if (mark && mark->isVisible())
            QTest::mouseClick(mark->findChild<QPushButton *>(), Qt::LeftButton);
    });
    looks.start(10);
    EXPECT_EQ(view.findText("nowhere", false, false, false), 3) << "stopped";
    looks.stop();
    EXPECT_LT(longest.milliseconds(), unnoticed);
    EXPECT_FALSE(view.findChild<KWBusyMark *>());
    EXPECT_EQ(view.findText("second line of 3", false, false, false), 0);
    EXPECT_EQ(view.currentPage(), 3);
}
