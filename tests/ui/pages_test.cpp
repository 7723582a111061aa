// The page grid: choosing, dragging, and changes that are made whole or not at all.
#include "tests/document/page_texts.h"
#include "tests/ui/view.h"

#include "ui/jobs/FreeName.h"
#include "ui/pages/PageChanges.h"
#include "ui/pages/PageEditScene.h"

namespace {

// A grid of three columns on a document whose pages are called by their numbers.
class Grid {
public:
    explicit Grid(int count)
    {
        QStringList texts;
        // Each page bears its first number as text, so order() shows where it has gone.
        for (int page = 1; page <= count; ++page)
            texts << QString::number(page);
        QFile file(m_folder.filePath("a.ofd"));
        file.open(QIODevice::WriteOnly);
        file.write(ofdOf(texts));
        file.close();
        doc = manager()->open(file.fileName(), nullptr);
        scene.setDocument(doc);
        // Large enough to show six pages without scrolling; click and drag use the places of cells
        // as they are.
        scene.resize(1500, 1900);
        scene.show();
    }
    // The scene must let go of the document before it is closed. The folder is removed only after
    // this body, when the file is no longer in use.
    ~Grid()
    {
        scene.setDocument(nullptr);
        manager()->close(doc);
    }
    std::string order() const { return pageTexts(doc); }
    // Runs of three or more pages are joined, as in 3-5, while two neighbours stay apart, as in 2
    // 3.
    std::string selected() const { return pageList(scene.selectedPages(), " ").toStdString(); }
    void click(int page, Qt::KeyboardModifiers keys = {})
    {
        QTest::mouseClick(scene.viewport(), Qt::LeftButton, keys, scene.grid().cell(page).center());
    }
    // Drops 50 pixels left of the middle of the target cell to land before that page, or right of
    // it to land after.
    void drag(int from, int to, bool before)
    {
        const QPoint start = scene.grid().cell(from).center();
        const QPoint end = scene.grid().cell(to).center() + QPoint(before ? -50 : 50, 0);
        QTest::mousePress(scene.viewport(), Qt::LeftButton, {}, start);
        // The first short move starts the drag, the second brings it to the target. Both carry the
        // left button as held.
        for (QPoint place : { start + QPoint(20, 0), end }) {
            QMouseEvent move(QEvent::MouseMove, place, Qt::NoButton, Qt::LeftButton, {});
            QApplication::sendEvent(scene.viewport(), &move);
        }
        QTest::mouseRelease(scene.viewport(), Qt::LeftButton, {}, end);
    }

    PageEditScene scene{ nullptr, nullptr };
    IKWDocument *doc;

private:
    QTemporaryDir m_folder;
};

} // namespace

TEST(PageGrid, aDropDoesWhatTheMarkShows)
{
    // Each row gives the mode, the pages selected beforehand, the page dragged, the target and its
    // side, and the order expected. With 6, 1 and 3 selected, dragging 3 behind 4 takes all three
    // along in page order: 2 4, then 1 3 6, then 5.
    const struct {
        int mode;
        QList<int> selected;
        int from, to;
        bool before;
        const char *order;
    } drags[] = {
        { PageEditScene::Move, {}, 5, 2, false, "1 2 5 3 4 6" },
        { PageEditScene::Move, {}, 5, 2, true, "1 5 2 3 4 6" },
        { PageEditScene::Move, {}, 2, 5, false, "1 3 4 5 2 6" },
        { PageEditScene::Move, {}, 2, 2, false, "1 2 3 4 5 6" },
        { PageEditScene::Move, { 6, 1, 3 }, 3, 4, false, "2 4 1 3 6 5" },
        { PageEditScene::Move, { 1, 3 }, 5, 1, true, "5 1 2 3 4 6" }, // another page than those
        { PageEditScene::Copy, {}, 2, 4, true, "1 2 3 2 4 5 6" },
        { PageEditScene::Copy, {}, 2, 2, false, "1 2 2 3 4 5 6" },
        { PageEditScene::Exchange, {}, 5, 2, true, "1 5 3 4 2 6" },
        { PageEditScene::Exchange, {}, 4, 5, false, "1 2 3 5 4 6" },
    };
    for (const auto &drag : drags) {
        // A new document for each row, so that no drag builds on the one before.
        Grid grid(6);
        grid.scene.selectPages(drag.selected);
        grid.scene.setDragMode(drag.mode);
        grid.drag(drag.from, drag.to, drag.before);
        EXPECT_EQ(grid.order(), drag.order) << drag.mode << ": " << drag.from << " to " << drag.to;
        // A drop that changes nothing, such as 2 onto itself, must not mark the document as
        // modified.
        EXPECT_EQ(grid.doc->isModified(), std::string(drag.order) != "1 2 3 4 5 6");
    }
}

TEST(PageGrid, pagesAreChosenAsInAFileManager)
{
    Grid grid(6);
    grid.click(2);
    grid.click(4, Qt::ControlModifier);
    EXPECT_EQ(grid.selected(), "2 4");
    grid.click(2, Qt::ControlModifier);
    EXPECT_EQ(grid.selected(), "4");
    grid.click(3);
    grid.click(5, Qt::ShiftModifier);
    EXPECT_EQ(grid.selected(), "3-5");
    // The range still starts at 3, the last page clicked without Shift; the range to 5 is
    // replaced, not extended.
    grid.click(1, Qt::ShiftModifier);
    EXPECT_EQ(grid.selected(), "1-3");
    grid.click(2);
    EXPECT_EQ(grid.selected(), "2") << "a click without a drag chooses one of them";
    grid.scene.setDragMode(PageEditScene::Copy);
    // In Copy mode Ctrl does not add to the selection: page 2 is dropped and 3 stands alone.
    grid.click(3, Qt::ControlModifier);
    EXPECT_EQ(grid.selected(), "3");

    // On a read-only document the same gesture must leave the order as it is.
    grid.doc->setDocumentReadOnly(true);
    grid.scene.setDragMode(PageEditScene::Move);
    grid.drag(3, 1, true);
    EXPECT_EQ(grid.order(), "1 2 3 4 5 6");
}

TEST(PageGrid, pagesAreChosenByKeys)
{
    Grid grid(40);
    // Lower than the grid of 40 pages, so that End has to scroll. The columns are counted only
    // after this.
    grid.scene.resize(1500, 700);
    const int each = grid.scene.grid().columns();
    const auto press = [&](int key, Qt::KeyboardModifiers with = {}) {
        QTest::keyClick(&grid.scene, Qt::Key(key), with);
        return grid.selected();
    };
    EXPECT_EQ(press(Qt::Key_Right), "1") << "nothing was chosen";
    EXPECT_EQ(press(Qt::Key_Right), "2");
    EXPECT_EQ(press(Qt::Key_Right, Qt::ShiftModifier), "2 3");
    EXPECT_EQ(press(Qt::Key_Right, Qt::ShiftModifier), "2-4");
    // Page 2 stays the fixed end while the other one moves back from 4 to 3. Down then goes on
    // from 3, one row further.
    EXPECT_EQ(press(Qt::Key_Left, Qt::ShiftModifier), "2 3");
    EXPECT_EQ(press(Qt::Key_Down), std::to_string(3 + each));
    EXPECT_EQ(press(Qt::Key_End), "40");
    const int top = grid.scene.verticalScrollBar()->value();
    EXPECT_GT(top, 0) << "it is seen";
    EXPECT_EQ(press(Qt::Key_Home), "1");
    EXPECT_EQ(grid.scene.verticalScrollBar()->value(), 0);
}

TEST(PageGrid, theWheelBringsADraggedPageFar)
{
    Grid grid(40);
    grid.scene.resize(1500, 700);
    const QPoint start = grid.scene.grid().cell(1).center(), left = start - QPoint(50, 0);
    QTest::mousePress(grid.scene.viewport(), Qt::LeftButton, {}, start);
    // 60 pixels start the drag; from here on only the wheel moves, not the pointer.
    QMouseEvent move(QEvent::MouseMove, start + QPoint(60, 0), Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(grid.scene.viewport(), &move);
    for (int notch = 0; notch < 200; ++notch) {
        // Each notch turns the grid further down with the button still held, so other pages come
        // to lie under the same spot.
        QWheelEvent wheel(left, left, {}, { 0, -120 }, Qt::LeftButton, {}, Qt::NoScrollPhase, false);
        QApplication::sendEvent(grid.scene.viewport(), &wheel);
    }
    QTest::mouseRelease(grid.scene.viewport(), Qt::LeftButton, {}, left);
    // The target must follow from where the grid stands at the release. Taken from the unscrolled
    // grid, page 1 would stay near the front.
    EXPECT_GT(QString::fromStdString(grid.order()).split(' ').indexOf("1"), 20);
}

TEST(PageGrid, aChangeThatFailsHalfwayIsTakenBack)
{
    Grid grid(4);
    // Page 1 could be moved but page 99 does not exist, so the call must fail with page 1 back in
    // its place.
    EXPECT_FALSE(movePages(grid.doc, { 1, 99 }, 3));
    EXPECT_EQ(grid.order(), "1 2 3 4");
    QTemporaryDir folder;
    QFile source(folder.filePath("b.ofd"));
    source.open(QIODevice::WriteOnly);
    source.write(ofdOf({ "x", "y" }));
    source.close();
    // There is no page 9 to replace, and nothing of x and y may remain in the document.
    EXPECT_FALSE(replacePage(grid.doc, 9, source.fileName(), "*"));
    EXPECT_EQ(grid.order(), "1 2 3 4");
    // The last argument chooses the pages of the source: 2 is y, which takes the place of page 4.
    EXPECT_TRUE(replacePage(grid.doc, 4, source.fileName(), "2"));
    EXPECT_EQ(grid.order(), "1 2 3 y");
}
