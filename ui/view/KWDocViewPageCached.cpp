#include "ui/view/KWDocViewPageCached.h"

#include <algorithm>

static qint64 sizeOf(const KWDocViewPageCached::Level &level)
{
    qint64 size = 0;
    for (const PageTile &tile : level.tiles)
        size += tile.image.sizeInBytes();
    return size;
}

// Lines on which the grid of tiles cuts `wanted`.
static QRect gridOf(const QRect &wanted, const QRect &whole)
{
    const auto down = [](int value) { return value / tileLength * tileLength; };
    const QRect part = wanted & whole;
    if (part.isEmpty())
        return QRect();
    return QRect(QPoint(down(part.left()), down(part.top())),
               QPoint(down(part.right()) + tileLength - 1, down(part.bottom()) + tileLength - 1))
        & whole;
}

void KWDocViewPageCached::drop(Level *level)
{
    m_size -= sizeOf(*level);
    *level = Level();
}

void KWDocViewPageCached::insert(const PageResult &result)
{
    Page &page = m_pages[result.wanted.page];
    const bool preview = result.wanted.kind == PagePicture::Preview;
    Level &level = preview ? page.preview : page.now;
    if (preview || level.zoom != result.wanted.zoom)
        drop(&level);
    if (preview)
        page.previewOutdated = false;
    level.zoom = result.wanted.zoom;
    for (const PageTile &tile : result.tiles) {
        const auto same = std::find_if(level.tiles.begin(), level.tiles.end(),
            [&](const PageTile &other) { return other.rect.topLeft() == tile.rect.topLeft(); });
        if (same != level.tiles.end()) {
            m_size -= same->image.sizeInBytes();
            level.tiles.erase(same);
        }
        level.tiles.append(tile);
        level.tiles.last().shown = m_clock;
        m_size += tile.image.sizeInBytes();
    }
    trim();
}

void KWDocViewPageCached::standIn(Page *page)
{
    if (page->now.tiles.isEmpty())
        return;
    drop(&page->before);
    std::swap(page->before, page->now);
}

void KWDocViewPageCached::outdate(int number)
{
    for (auto page = m_pages.begin(); page != m_pages.end(); ++page) {
        if (number != 0 && page.key() != number)
            continue;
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
    m_pages.clear();
    m_size = 0;
}

bool KWDocViewPageCached::hasPreview(int page) const
{
    const auto found = m_pages.find(page);
    return found != m_pages.end() && !found->previewOutdated && !found->preview.tiles.isEmpty();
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
                tile.shown = m_clock;
            levels.append(*level);
        }
    }
    for (PageTile &tile : page->now.tiles)
        if (tile.rect.intersects(wanted))
            tile.shown = m_clock;
    levels.append(page->now);
    return levels;
}

void KWDocViewPageCached::trim()
{
    while (m_size > m_capacity) {
        Level *from = nullptr;
        int oldest = 0;
        for (Page &page : m_pages)
            for (Level *level : { &page.preview, &page.before, &page.now })
                for (int i = 0; i < level->tiles.size(); ++i)
                    if (level->tiles[i].shown < m_clock
                        && (!from || level->tiles[i].shown < from->tiles[oldest].shown)) {
                        from = level;
                        oldest = i;
                    }
        if (!from)
            return; // all of it is on the screen
        m_size -= from->tiles[oldest].image.sizeInBytes();
        from->tiles.removeAt(oldest);
    }
}
