/*
 * Checks the arithmetic of page places without a window. A helper builds a layout from page sizes,
 * a viewport and a zoom, and the tests compare its rectangles, resting places and conversions with
 * numbers worked out by hand. Gaps and margins are 10 pixels throughout. Layouts are given by
 * number, from 0 to 5, as continuous or paged, single or in pairs.
 */
#include <gtest/gtest.h>

#include "ui/view/ViewLayout.h"

namespace {

const QSize sheet(600, 800), screen(1000, 500);

// Entry 0 gets an invalid size of its own, so that real pages count from 1 as they do in pageRect.
ViewLayout arranged(int layout, const QVector<QSize> &pages, QSize viewport = screen, double zoom = 1)
{
    ViewGeometry geometry;
    geometry.layout = layout;
    geometry.viewport = viewport;
    geometry.zoom = zoom;
    ViewLayout view;
    view.arrange(geometry, QVector<QSize>(1) + pages);
    return view;
}

} // namespace

TEST(ViewLayout, PagesStandBelowOrBesideEachOther)
{
    const QVector<QSize> three(3, sheet);
    const struct {
        int layout;
        QPoint places[3]; // of the three pages
    } cases[] = {
        { 0, { { 200, 10 }, { 200, 820 }, { 200, 1630 } } },
        { 2, { { -105, 10 }, { 505, 10 }, { -105, 820 } } },
        { 4, { { 505, 10 }, { -105, 820 }, { 505, 820 } } },
    };
    // Single pages stand at (1000 - 600) / 2 = 200, and the second begins at 10 + 800 + 10 = 820.
    // A pair is 600 + 10 + 600 = 1210 wide, so it begins at (1000 - 1210) / 2 = -105, and its
    // right page at 505. In layout 4 the first page stands alone on the right, as in a book.
    for (const auto &row : cases)
        for (int page = 1; page <= 3; ++page)
            EXPECT_EQ(arranged(row.layout, three).pageRect(page), QRect(row.places[page - 1], sheet))
                << "layout " << row.layout << ", page " << page;

    const ViewLayout single = arranged(2, { sheet });
    EXPECT_EQ(single.pageRect(1).left(), 200) << "one page alone stands in the middle";
    const ViewLayout high = arranged(0, { sheet }, QSize(1000, 1000));
    // (1000 - 800) / 2 = 100; there is nothing left to scroll.
    EXPECT_EQ(high.pageRect(1).top(), 100) << "what fits stands in the middle";
    EXPECT_EQ(high.bottom(), 0);
}

TEST(ViewLayout, PageAtATimeRestsOnPages)
{
    // Short, long, short: slots of a screen each, the long one with its whole length.
    const ViewLayout view = arranged(1, { QSize(600, 300), QSize(600, 800), QSize(600, 300) });
    EXPECT_EQ(view.pageRect(1).top(), 100);
    // The first slot is one screen, 0 to 500. The long page follows with 10 pixels above and
    // below, so its slot runs from 500 to 1320, and its last resting place is 1320 - 500 = 820.
    EXPECT_EQ(view.pageRect(2).top(), 510);
    const struct {
        int from, to;
        ViewLayout::Move move;
        int rest;
    } cases[] = {
        { 0, 90, ViewLayout::Step, 500 },      // on to the long page
        { 500, 590, ViewLayout::Step, 590 },   // within it
        { 790, 880, ViewLayout::Step, 820 },   // its end is read first
        { 820, 910, ViewLayout::Step, 1320 },  // then the next page comes
        { 1320, 1230, ViewLayout::Step, 820 }, // back to where it was left
        { 500, 410, ViewLayout::Step, 0 },
        { 820, 910, ViewLayout::Drag, 820 }, // the hand holds the page
        { 0, 1300, ViewLayout::Jump, 1320 },
        { 0, 700, ViewLayout::Jump, 700 },
    };
    // A step out of a page stops at that page's end first, and leaves it only from there. A jump
    // that ends between two resting ranges goes to one of them: 1300 lies between 820 and 1320 and
    // becomes 1320. One that ends within the long page, as 700 does, stays.
    for (const auto &row : cases)
        EXPECT_EQ(view.settle(row.from, row.to, row.move), row.rest) << row.from << " to " << row.to;
    EXPECT_EQ(view.bottom(), 1320);

    // A page that is hardly higher than its neighbours is seen whole, so the next step turns it.
    const ViewLayout scans = arranged(1, { QSize(600, 480), QSize(600, 493), QSize(600, 480) });
    EXPECT_EQ(scans.settle(0, 450, ViewLayout::Step), 500);
    EXPECT_EQ(scans.settle(500, 950, ViewLayout::Step), 1000);
}

TEST(ViewLayout, PointsSurviveTheWayToTheScreenAndBack)
{
    const struct {
        int rotation;
        // The page is 1200 x 1600 at this zoom. Turned by 90 degrees, the old distance from the
        // top counts from the right: 1600 - 80 = 1520, and the old x becomes y, 60. At 270 degrees
        // y is 1200 - 60 = 1140.
        QPointF shown; // of (30, 40) at zoom 2
    } cases[] = { { 0, { 60, 80 } }, { 90, { 1520, 60 } }, { 180, { 1140, 1520 } }, { 270, { 80, 1140 } } };
    for (const auto &row : cases) {
        ViewGeometry geometry;
        geometry.zoom = 2;
        geometry.rotation = row.rotation;
        geometry.viewport = screen;
        ViewLayout view;
        view.arrange(geometry, { QSize(), sheet });
        EXPECT_EQ(view.pointToPixels(1, QPointF(30, 40)), row.shown) << row.rotation;
        EXPECT_EQ(view.pixelsToPoint(1, row.shown), QPointF(30, 40)) << row.rotation;
        EXPECT_EQ(view.pageRect(1).size(), row.rotation % 180 == 0 ? sheet * 2 : sheet.transposed() * 2);
    }
}

TEST(ViewLayout, FitFillsTheViewportWithoutScrolling)
{
    for (int layout = 0; layout <= 5; ++layout) {
        const QVector<QSize> pages(4, sheet);
        for (int mode = 1; mode <= 3; ++mode) {
            const double zoom = arranged(layout, pages).fitZoom(mode, 2, screen);
            const ViewLayout view = arranged(layout, pages, screen, zoom);
            const QRect row = view.rows()[view.rowOf(2)].rect;
            // Mode 1 fits the width, mode 2 the height and mode 3 both, so each check leaves out
            // the mode that does not promise it.
            EXPECT_TRUE(mode == 2 || view.right() == view.left()) << "layout " << layout;
            EXPECT_TRUE(mode == 1 || row.height() <= screen.height() - 20) << "layout " << layout;
            // Besides fitting, the row must fill one direction: 20 pixels go to the margins and 2
            // are left for rounding.
            EXPECT_TRUE(row.width() >= screen.width() - 22 || row.height() >= screen.height() - 22);
        }
    }
    // To fit, this page would need 480 / 90000, about 0.005; the zoom stops at its lower end.
    EXPECT_EQ(arranged(0, { QSize(90000, 90000) }).fitZoom(3, 1, screen), 0.1);
}

TEST(ViewLayout, CurrentPageIsTheOneBeingRead)
{
    const ViewLayout view = arranged(0, QVector<QSize>(5, sheet));
    // What counts is the page at the middle of the screen. At 500 that is row 750, still before
    // the second page at 820; at 600 it is row 850.
    EXPECT_EQ(view.currentPage(0), 1);
    EXPECT_EQ(view.currentPage(500), 1) << "the next page only begins";
    EXPECT_EQ(view.currentPage(600), 2) << "it has passed the middle";
    for (int page = 1; page < 5; ++page)
        EXPECT_EQ(view.currentPage(view.scrollTo(page, -1)), page);
    const ViewLayout pairs = arranged(5, QVector<QSize>(5, sheet));
    // In layout 5 page 1 stands alone, so 2 and 3 are a pair.
    EXPECT_EQ(pairs.currentPage(pairs.scrollTo(3, -1)), 2) << "the left page stands for both";
}
