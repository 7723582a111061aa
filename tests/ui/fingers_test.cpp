// Fingers on the pages: whatever tool waits, a swipe scrolls and a tap clicks.
#include <QLineEdit>

#include "document/IKWDocAnnotManager.h"
#include "tests/ui/view.h"
#include "ui/pages/PageEditScene.h"
#include "ui/signing/KWDocViewSignature.h"

namespace {

// The device is made at the first call and handed out again later, because createTouchDevice
// registers another one each time.
QTouchDevice *screen()
{
    static QTouchDevice *const device = QTest::createTouchDevice();
    return device;
}

void tap(QWidget *widget, QPoint place)
{
    // touchEvent returns a temporary that sends its points when it is destroyed, so press and
    // release go out as two events, one at the end of each statement.
    QTest::touchEvent(widget, screen()).press(0, place, widget);
    QTest::touchEvent(widget, screen()).release(0, place, widget);
}

// Presses at from, moves in five equal steps and releases at to. From (300, 400) to (310, 250) the
// first move goes to (302, 370). Further fingers keep 60 pixels to the right of one another.
void swipe(QWidget *widget, QPoint from, QPoint to, int fingers = 1)
{
    const QPoint beside(60, 0);
    for (int step = 0; step <= 5; ++step) {
        const QPoint place = from + (to - from) * step / 5;
        // Gathers the points of all fingers for one step; they are sent together when touch leaves
        // its scope at the end of the pass.
        auto touch = QTest::touchEvent(widget, screen());
        for (int finger = 0; finger < fingers; ++finger) {
            if (step == 0)
                touch.press(finger, place + finger * beside, widget);
            else
                touch.move(finger, place + finger * beside, widget);
        }
    }
    auto touch = QTest::touchEvent(widget, screen());
    for (int finger = 0; finger < fingers; ++finger)
        touch.release(finger, to + finger * beside, widget);
}

class Touched : public View {
public:
    Touched()
        : View(ofdOf(pages(3)), "ofd")
        , annots(doc->annotManager())
    {
        // DrawWithWhatDraws changes style.type after this call and does not repeat it, so the test
        // counts on the manager reading through this pointer.
        annots->setAnnotStyle(&style);
        AffixPlacement stamp;
        stamp.picture = QPixmap(40, 40);
        stamp.picture.fill(Qt::red);
        layer<KWDocViewSignature>()->setStamp(stamp);
        QTest::qWait(
            QApplication::doubleClickInterval() + 50); // a tap on another window may have a second half
    }
    int count() { return annots->loadAnnot(1).size(); }
    int scrolled() const { return verticalScrollBar()->value(); }

    IKWDocAnnotManager *annots;
    stAnnotParam style;
};

} // namespace

TEST(Fingers, ScrollAndPlaceWithEveryTool)
{
    Touched view;
    const QPoint from(300, 400), to(310, 250);
    const auto choose = [&](int mode) {
        view.setMouseMode(mode);
        if (mode == RubberStampTool)
            QTest::qWait(QApplication::doubleClickInterval() + 100); // it does not trust the first moment
    };
    for (int mode : { HandTool, RubberStampTool, EditObjectTool, InsertTextTool, InsertPictureTool }) {
        choose(mode);
        view.gotoPage(1);
        // Taken after gotoPage, which may scroll by itself. The finger goes up from 400 to 250, so
        // the value must grow by 150.
        const int before = view.scrolled();
        swipe(view.viewport(), from, to);
        EXPECT_EQ(view.scrolled() - before, from.y() - to.y()) << mode;
        EXPECT_EQ(view.count(), 0) << mode;
        EXPECT_FALSE(view.doc->isModified()) << mode;
        EXPECT_EQ(view.mouseMode(), mode);
    }
    // The loop has left InsertPictureTool chosen. One tap uses the stamp up: afterwards the mode
    // is HandTool again.
    choose(RubberStampTool);
    tap(view.viewport(), from);
    ASSERT_EQ(view.count(), 1) << "a tap places";
    EXPECT_EQ(view.mouseMode(), HandTool);

    const QRectF place = view.annots->loadAnnot(1).first().rect;
    // The tap at the end of the first pass selects the stamp, so the second pass swipes over a
    // selected one.
    for (int attempt = 0; attempt < 2; ++attempt) {
        view.gotoPage(1);
        const QPoint on = view.pagePointToViewport(1, place.center()).toPoint();
        swipe(view.viewport(), on, on + QPoint(50, 70));
        EXPECT_EQ(view.annots->loadAnnot(1).first().rect, place) << "a swipe carries nothing off";
        // The place is worked out anew because the swipe may have scrolled the page.
        tap(view.viewport(), view.pagePointToViewport(1, place.center()).toPoint()); // it is selected
    }
}

TEST(Fingers, DrawWithWhatDraws)
{
    Touched view;
    view.style.type = AnnotRectangle;
    view.setMouseMode(AnnotTool);
    view.gotoPage(1);
    const int before = view.scrolled();
    swipe(view.viewport(), QPoint(300, 400), QPoint(400, 250));
    EXPECT_EQ(view.count(), 1);
    EXPECT_EQ(view.scrolled(), before);
    // With a drawing tool one finger draws and the view stands still, so it takes a second one to
    // scroll; 400 - 250 gives the 150 expected below.
    swipe(view.viewport(), QPoint(300, 400), QPoint(300, 250), 2);
    EXPECT_EQ(view.count(), 1) << "two fingers scroll";
    EXPECT_EQ(view.scrolled(), before + 150);
}

TEST(Fingers, ARestingOneOpensTheMenu)
{
    Touched view;
    // Kept in a variable so that commit can send the press alone and the finger stays down while
    // the menu is awaited.
    auto touch = QTest::touchEvent(view.viewport(), screen());
    touch.press(0, QPoint(300, 300), view.viewport());
    touch.commit();
    ASSERT_TRUE(QTest::qWaitFor([] { return QApplication::activePopupWidget() != nullptr; }, 3000));
    touch.release(0, QPoint(300, 300), view.viewport());
    touch.commit();
    ASSERT_TRUE(QApplication::activePopupWidget()) << "it stays";
    EXPECT_EQ(QApplication::activePopupWidget()->pos(), view.viewport()->mapToGlobal(QPoint(300, 300)));
    QApplication::activePopupWidget()->close();
}

TEST(Fingers, ReachTheFieldsOnAPage)
{
    Touched view;
    QLineEdit field(view.viewport());
    field.setGeometry(100, 100, 200, 30);
    field.show();
    tap(&field, QPoint(20, 15));
    EXPECT_TRUE(field.hasFocus());
    swipe(view.viewport(), QPoint(400, 400), QPoint(400, 250));
    EXPECT_TRUE(field.hasFocus()) << "who scrolls goes on typing";
}

TEST(Fingers, MoveNoPages)
{
    QTemporaryDir folder;
    QFile file(folder.filePath("a.ofd"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(ofdOf(pages(9))));
    // Closed before it is opened as a document, so that the bytes are on disk by then.
    file.close();
    IKWDocument *document = manager()->open(file.fileName(), nullptr);
    PageEditScene grid(nullptr, nullptr);
    grid.resize(900, 500);
    grid.setDocument(document);
    grid.show();
    QTest::qWait(50);
    // A mouse would drag page 1 along this way. Of the finger's (350, -100) only the 100 pixels
    // upwards count, as scrolling.
    swipe(grid.viewport(), grid.grid().cell(1).center(), grid.grid().cell(1).center() + QPoint(350, -100));
    EXPECT_FALSE(document->isModified());
    EXPECT_EQ(grid.verticalScrollBar()->value(), 100);
    // cell() gives places in the unscrolled grid; after scrolling by 100 the cell is seen 100
    // pixels higher.
    tap(grid.viewport(), grid.grid().cell(1).center() - QPoint(0, 100));
    EXPECT_EQ(grid.selectedPages(), QList<int>{ 1 });
    // The grid has to let go of the document before the manager closes it.
    grid.setDocument(nullptr);
    manager()->close(document);
}
