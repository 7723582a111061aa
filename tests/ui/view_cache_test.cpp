/*
 * Checks the store of page pictures without a view or a document: blank tiles are put in by hand,
 * and the cache is asked what it lacks and what it can show. Outdated tiles count as lacking but
 * can still be shown until their successors come. Several caches can share one budget, and what a
 * cache has shown since its last beginPaint decides what it may lose.
 */
#include <gtest/gtest.h>

#include "ui/view/KWDocViewPageCached.h"

namespace {

// Two and a half tiles high, so the third tile is cut off by the page's end.
const QRect page(0, 0, 1000, 2500);

// Tiles start at the top of the part, which must therefore lie on a tile's edge. QRect::bottom()
// is the last row inside, so a part of 1000 rows from 0 ends at 999 and gives one tile.
PageResult picture(int number, QRect part)
{
    PageResult result;
    result.wanted.page = number;
    result.wanted.zoom = 1;
    result.wanted.part = part;
    for (int y = part.top(); y < part.bottom(); y += tileLength)
        result.tiles.append({ QRect(0, y, 1000, 1000) & page, QImage(1000, 1000, QImage::Format_RGB32) });
    return result;
}

} // namespace

TEST(ViewCache, AsksForTheTilesThatItLacks)
{
    KWDocViewPageCached cache;
    // Row 999 is the last of the first tile. One row more reaches row 1000, and the answer grows
    // by a whole tile.
    EXPECT_EQ(cache.missing(1, QRect(5, 999, 10, 1), page), QRect(0, 0, 1000, 1000));
    EXPECT_EQ(cache.missing(1, QRect(5, 999, 10, 2), page), QRect(0, 0, 1000, 2000));
    cache.insert(picture(1, QRect(0, 1000, 1000, 1000)));
    // Rows 1100 to 2499 touch the second and third tiles. The second is there, so the third
    // remains, with the 500 rows that the page still has.
    EXPECT_EQ(cache.missing(1, QRect(0, 1100, 1000, 1400), page), QRect(0, 2000, 1000, 500));
    EXPECT_TRUE(cache.missing(1, QRect(0, 1100, 1000, 900), page).isEmpty());

    cache.outdate(1);
    EXPECT_FALSE(cache.missing(1, QRect(0, 1100, 1000, 900), page).isEmpty());
    int shown = 0;
    for (const KWDocViewPageCached::Level &level : cache.show(1, page, page))
        shown += level.tiles.size();
    EXPECT_EQ(shown, 1) << "the old picture stands in";
}

TEST(ViewCache, ForgetsWhatNoViewShowedForLongest)
{
    // A tile takes 1000 x 1000 x 4 = 4,000,000 bytes of the 16,777,216, so a fifth does not fit.
    // The budget stands before the caches that point to it and so outlives them.
    TileBudget budget{ 16 << 20, 0, 0, {} }; // four tiles
    KWDocViewPageCached cache(&budget), hidden(&budget);
    const QRect top(0, 0, 1000, 1000);
    hidden.beginPaint();
    hidden.insert(picture(1, top));
    hidden.show(1, page, page);
    for (int number = 1; number <= 3; ++number)
        cache.insert(picture(number, top));
    cache.beginPaint();
    cache.show(1, page, page);
    // The fifth tile. Page 1 was shown in the current paint and the other cache shows its own, so
    // page 2 goes, the oldest of those not shown.
    cache.insert(picture(4, top));
    EXPECT_LE(budget.size, budget.capacity);
    EXPECT_TRUE(cache.missing(1, top, page).isEmpty()) << "it is on the screen";
    EXPECT_FALSE(cache.missing(2, top, page).isEmpty());
    EXPECT_TRUE(cache.missing(4, top, page).isEmpty());
    EXPECT_TRUE(hidden.missing(1, top, page).isEmpty()) << "a hidden tab keeps what it shows";
}

TEST(ViewCache, TellsWhatLooksOtherwise)
{
    const QRect top(0, 0, 1000, 1000);
    const auto drawn = [&](QRgb dot) {
        PageResult result = picture(1, top);
        // A new QImage has undefined pixels; without a fill the comparisons would be left to
        // chance.
        result.tiles[0].image.fill(Qt::white);
        result.tiles[0].image.setPixel(300, 200, dot);
        return result;
    };
    const QRgb white = 0xffffffff, red = 0xffff0000;
    KWDocViewPageCached cache;
    // The first picture has nothing to be compared with, so its whole tile is reported as changed.
    EXPECT_EQ(cache.insert(drawn(white)), top);
    cache.outdate(1);
    EXPECT_EQ(cache.insert(drawn(red)), QRect(300, 200, 1, 1));
    cache.outdate(1);
    EXPECT_TRUE(cache.insert(drawn(red)).isEmpty());
}
