#include "ui/view/KWDocViewPageCached.h"

#include <algorithm>
#include <QRegion>

#include "document/BesideWindow.h"

static qint64 bytesOf(const KWDocViewPageCached::Level &level)
{
    qint64 size = 0;
    for (const PageTile &tile : level.tiles)
        size += tile.image.sizeInBytes();
    return size;
}

// Both pictures must have the same size and 32 bits a pixel, as rows are read as QRgb. For
// instance, if row 2 differs at column 4 and row 5 at columns 2 to 7, the result spans columns 2
// to 7 and rows 2 to 5.
QRect difference(const QImage &a, const QImage &b)
{
    const auto row = [](const QImage &image, int y) {
        return reinterpret_cast<const QRgb *>(image.constScanLine(y));
    };
    const int width = a.width();
    int left = width, right = 0, top = -1, bottom = -1; // right and bottom lie within
    for (int y = 0; y < a.height(); ++y) {
        const QRgb *one = row(a, y), *other = row(b, y);
        if (std::equal(one, one + width, other))
            continue;
        top = top < 0 ? y : top;
        bottom = y;
        // Searches only left of the border found so far; without a difference there, mismatch()
        // stops at that border and it stays.
        left = int(std::mismatch(one, one + left, other).first - one);
        int last = width - 1;
        while (last > right && one[last] == other[last])
            --last;
        right = last;
    }
    return top < 0 ? QRect() : QRect(QPoint(left, top), QPoint(right, bottom));
}

// Lines on which the grid of tiles cuts `wanted`.
static QRect gridOf(const QRect &wanted, const QRect &whole)
{
    const auto down = [](int value) { return value / tileLength * tileLength; };
    const QRect part = wanted & whole;
    if (part.isEmpty())
        return QRect();
    // Rounds outwards to whole tiles: were tileLength 100, 130 to 250 would become 100 to 299. The
    // cut with `whole` makes the tiles at the page's edge smaller.
    return QRect(QPoint(down(part.left()), down(part.top())),
               QPoint(down(part.right()) + tileLength - 1, down(part.bottom()) + tileLength - 1))
        & whole;
}

TileBudget *TileBudget::ofAllViews()
{
    // 64 MiB, which at 4 bytes a pixel is room for 4096 × 4096 pixels.
    static TileBudget budget{ 64 << 20, 0, 0, {} };
    return &budget;
}

void TileBudget::trim()
{
    // Each round takes one tile, the one with the lowest stamp among all views, and then searches
    // anew, since removing it makes the pointers invalid.
    while (size > capacity) {
        KWDocViewPageCached::Level *from = nullptr;
        PageTile *oldest = nullptr;
        for (KWDocViewPageCached *cache : caches) {
            KWDocViewPageCached::Level *level = nullptr;
            PageTile *tile = cache->oldest(&level);
            if (tile && (!oldest || tile->shown < oldest->shown)) {
                oldest = tile;
                from = level;
            }
        }
        if (!oldest)
            return; // all of it is on the screen
        // Has to come before removeAt(), after which `oldest` no longer points to this tile.
        size -= oldest->image.sizeInBytes();
        from->tiles.removeAt(int(oldest - from->tiles.data()));
    }
}

KWDocViewPageCached::KWDocViewPageCached(TileBudget *budget)
    : m_budget(budget)
{
    m_budget->caches.append(this);
}

KWDocViewPageCached::~KWDocViewPageCached()
{
    // The shared budget gets its bytes back first; then the cache leaves the list, or trim() would
    // call an object that has gone.
    clear();
    m_budget->caches.removeOne(this);
}

// Returning much memory takes its time, and may have to wait for whoever draws.
void KWDocViewPageCached::drop(Level *level)
{
    // Counted before the tiles are moved away, when there is still something to count.
    m_budget->size -= bytesOf(*level);
    // The function does nothing but own the tiles: their memory is released when it is destroyed.
    if (!level->tiles.isEmpty())
        endBesideWindow([tiles = std::move(level->tiles)] {});
    *level = Level();
}

qint64 KWDocViewPageCached::sizeOf(const QRect &wanted, const QRect &whole)
{
    const QRect grid = gridOf(wanted, whole);
    // Counts whole tiles, not just `wanted`, at 4 bytes a pixel. Widening to 64 bits first keeps
    // the product from overflowing an int.
    return qint64(grid.width()) * grid.height() * 4;
}

bool KWDocViewPageCached::hasRoomFor(qint64 size) const
{
    // Adds what the other views showed since their last beginPaint(), which trim() cannot take.
    // Own tiles are left out, as `size` stands for what this view is about to show: with 50 MiB on
    // other screens, 20 MiB do not fit into 64.
    for (const KWDocViewPageCached *cache : qAsConst(m_budget->caches))
        for (const Page &page : cache != this ? cache->m_pages : QMap<int, Page>())
            for (const Level *level : { &page.preview, &page.before, &page.now })
                for (const PageTile &tile : level->tiles)
                    if (tile.shown >= cache->m_painted)
                        size += tile.image.sizeInBytes();
    return size <= m_budget->capacity;
}

// Where the tile looks otherwise than what shows in its place.
static QRect changeBy(
    const PageTile &tile, float zoom, std::initializer_list<const KWDocViewPageCached::Level *> shown)
{
    // Pixels are compared only for the same zoom, place, size and opaque 32 bit format. In all
    // other cases the whole tile counts as changed.
    for (const KWDocViewPageCached::Level *level : shown) {
        for (const PageTile &old : level->tiles) {
            if (level->zoom == zoom && old.rect == tile.rect && old.image.size() == tile.image.size()
                && old.image.format() == QImage::Format_RGB32 && tile.image.format() == QImage::Format_RGB32)
                return difference(old.image, tile.image).translated(tile.rect.topLeft());
        }
    }
    return tile.rect;
}

QRect KWDocViewPageCached::insert(const PageResult &result)
{
    QRect changed;
    Page &page = m_pages[result.wanted.page];
    const bool preview = result.wanted.kind == PagePicture::Preview;
    Level &level = preview ? page.preview : page.now;
    // Tiles of one level share one zoom, so a result at another zoom clears the level first. A new
    // preview always replaces the old one as a whole.
    if (preview || level.zoom != result.wanted.zoom)
        drop(&level);
    if (preview)
        page.previewOutdated = false;
    level.zoom = result.wanted.zoom;
    for (const PageTile &tile : result.tiles) {
        changed |= changeBy(tile, level.zoom, { &level, &page.before });
        const auto same = std::find_if(level.tiles.begin(), level.tiles.end(),
            [&](const PageTile &other) { return other.rect.topLeft() == tile.rect.topLeft(); });
        if (same != level.tiles.end()) {
            m_budget->size -= same->image.sizeInBytes();
            level.tiles.erase(same);
        }
        level.tiles.append(tile);
        // The clock is never behind m_painted, so trim() below cannot take the tiles that have
        // just come.
        level.tiles.last().shown = m_budget->clock;
        m_budget->size += tile.image.sizeInBytes();
    }
    m_budget->trim();
    return changed;
}

void KWDocViewPageCached::standIn(Page *page)
{
    if (page->now.tiles.isEmpty())
        return;
    drop(&page->before);
    // drop() left an empty level with zoom 0, which becomes the current one. The budget stays as
    // it is, for the tiles just change places.
    std::swap(page->before, page->now);
}

void KWDocViewPageCached::outdate(int number)
{
    for (auto page = m_pages.begin(); page != m_pages.end(); ++page) {
        if (number != 0 && page.key() != number)
            continue;
        // Just a mark: show() still hands out the old preview, while hasPreview() denies it until
        // insert() brings a new one.
        page->previewOutdated = true;
        standIn(&*page);
    }
}

void KWDocViewPageCached::zoomChanged()
{
    for (Page &page : m_pages)
        standIn(&page);
}

void KWDocViewPageCached::clear()
{
    for (Page &page : m_pages)
        for (Level *level : { &page.preview, &page.before, &page.now })
            drop(level);
    m_pages.clear();
}

bool KWDocViewPageCached::hasPreview(int page) const
{
    const auto found = m_pages.find(page);
    return found != m_pages.end() && !found->previewOutdated && !found->preview.tiles.isEmpty();
}

bool KWDocViewPageCached::hidesPreview(int page, const QRect &wanted, float zoom) const
{
    // Takes each opaque tile of this zoom out of the wanted area; the preview is hidden when
    // nothing is left. A tile in another format may let it shine through and does not count.
    QRegion rest(wanted);
    const Page shown = m_pages.value(page);
    for (const Level *level : { &shown.before, &shown.now })
        for (const PageTile &tile : level->tiles)
            if (level->zoom == zoom && tile.image.format() == QImage::Format_RGB32)
                rest -= tile.rect;
    return rest.isEmpty();
}

QRect KWDocViewPageCached::missing(int page, const QRect &wanted, const QRect &whole) const
{
    const QRect grid = gridOf(wanted, whole);
    const auto found = m_pages.find(page);
    if (found == m_pages.end() || found->now.tiles.isEmpty())
        return grid;
    QRect rest;
    for (int y = grid.top(); y <= grid.bottom(); y += tileLength)
        for (int x = grid.left(); x <= grid.right(); x += tileLength)
            if (std::none_of(found->now.tiles.begin(), found->now.tiles.end(),
                    [&](const PageTile &tile) { return tile.rect.topLeft() == QPoint(x, y); }))
                rest |= QRect(x, y, tileLength, tileLength) & whole;
    return rest;
}

QVector<KWDocViewPageCached::Level> KWDocViewPageCached::show(
    int number, const QRect &wanted, const QRect &whole)
{
    const auto page = m_pages.find(number);
    if (page == m_pages.end())
        return {};
    QVector<Level> levels;
    if (!missing(number, wanted, whole).isEmpty()) {
        for (Level *level : { &page->preview, &page->before }) {
            for (PageTile &tile : level->tiles)
                tile.shown = m_budget->clock;
            levels.append(*level);
        }
    }
    // Current tiles outside `wanted` are handed out as well but keep their old stamp, so they can
    // go when memory is short.
    for (PageTile &tile : page->now.tiles)
        if (tile.rect.intersects(wanted))
            tile.shown = m_budget->clock;
    levels.append(page->now);
    return levels;
}

// Tiles stamped since the last beginPaint() are passed over; before the first one m_painted is 0
// and nothing can be taken. `of` is set only along with a find, and the pointer holds until the
// tiles of that level change.
PageTile *KWDocViewPageCached::oldest(Level **of)
{
    PageTile *found = nullptr;
    for (Page &page : m_pages)
        for (Level *level : { &page.preview, &page.before, &page.now })
            for (PageTile &tile : level->tiles)
                if (tile.shown < m_painted && (!found || tile.shown < found->shown)) {
                    found = &tile;
                    *of = level;
                }
    return found;
}
