// The pictures of pages that the view has at hand: tiles at the present zoom, older ones that stand in until
// then, and a small picture of each page. What was not shown for the longest time goes first.
#ifndef UI_VIEW_KWDOCVIEWPAGECACHED_H
#define UI_VIEW_KWDOCVIEWPAGECACHED_H

#include <QMap>
#include <QRect>
#include <QVector>

#include "base/KWExport.h"
#include "ui/view/PageRenderer.h"

class KW_EXPORT KWDocViewPageCached {
public:
    struct Level { // pictures of one page at one zoom
        float zoom = 0;
        QVector<PageTile> tiles;
    };

    explicit KWDocViewPageCached(qint64 capacity)
        : m_capacity(capacity)
    {
    }

    void insert(const PageResult &result);
    void outdate(int page); // the page shows something else now; 0: all of them. What is there stands in
    void zoomChanged();     // as outdate(0), but small pictures stay good
    void clear();

    bool contains(int page) const { return m_pages.contains(page); }
    bool hasPreview(int page) const;
    // The part of `wanted` that no current tile covers, on the grid of tiles.
    QRect missing(int page, const QRect &wanted, const QRect &whole) const;
    void beginPaint() { ++m_clock; } // tiles shown from now on stay until the next one
    // The small picture first, then what stands in, the current tiles last.
    QVector<Level> show(int page, const QRect &wanted, const QRect &whole);
    qint64 size() const { return m_size; }

private:
    struct Page {
        Level preview, before, now;
        bool previewOutdated = false;
    };

    void drop(Level *level);
    void standIn(Page *page); // its present tiles, until new ones are there
    void trim();

    QMap<int, Page> m_pages;
    qint64 m_capacity, m_size = 0;
    quint64 m_clock = 0;
};

#endif
