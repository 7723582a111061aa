// The pictures of pages that the view has at hand: tiles at the present zoom, older ones that stand in until
// then, and a small picture of each page. All views share one budget: what was not shown for the longest time
// goes first, and what a view showed last stays, also while another tab hides it.
#ifndef UI_VIEW_KWDOCVIEWPAGECACHED_H
#define UI_VIEW_KWDOCVIEWPAGECACHED_H

#include <QMap>
#include <QRect>
#include <QVector>

#include "base/KWExport.h"
#include "ui/view/PageRenderer.h"

class KWDocViewPageCached;

// The rows and columns in which two pictures of one size differ, with 32 bits a pixel.
QRect difference(const QImage &a, const QImage &b);

// On the UI thread only.
struct KW_EXPORT TileBudget {
    static TileBudget *ofAllViews();
    void trim();

    qint64 capacity, size = 0;
    quint64 clock = 0; // of what was shown when
    QVector<KWDocViewPageCached *> caches;
};

class KW_EXPORT KWDocViewPageCached {
public:
    struct Level { // pictures of one page at one zoom
        float zoom = 0;
        QVector<PageTile> tiles;
    };

    explicit KWDocViewPageCached(TileBudget *budget = TileBudget::ofAllViews());
    ~KWDocViewPageCached();
    KWDocViewPageCached(const KWDocViewPageCached &) = delete;
    KWDocViewPageCached &operator=(const KWDocViewPageCached &) = delete;

    QRect insert(const PageResult &result); // the part of the page's picture that looks otherwise now
    void outdate(int page); // the page shows something else now; 0: all of them. What is there stands in
    void zoomChanged();     // as outdate(0), but small pictures stay good
    void clear();

    bool contains(int page) const { return m_pages.contains(page); }
    bool hasPreview(int page) const;
    bool hidesPreview(int page, const QRect &wanted, float zoom) const; // all of it is shown sharper
    // The part of `wanted` that no current tile covers, on the grid of tiles.
    QRect missing(int page, const QRect &wanted, const QRect &whole) const;
    static qint64 sizeOf(const QRect &wanted, const QRect &whole); // of the tiles that show it
    bool hasRoomFor(qint64 size) const;                            // beside what other views show
    void beginPaint() { m_painted = ++m_budget->clock; } // tiles shown from now on stay until the next one
    // The small picture first, then what stands in, the current tiles last.
    QVector<Level> show(int page, const QRect &wanted, const QRect &whole);

private:
    friend struct TileBudget;

    struct Page {
        Level preview, before, now;
        bool previewOutdated = false;
    };

    void drop(Level *level);
    void standIn(Page *page); // its present tiles, until new ones are there
    // The tile that was not shown for the longest time; null when all are on the screen.
    PageTile *oldest(Level **level);

    TileBudget *m_budget;
    QMap<int, Page> m_pages;
    quint64 m_painted = 0;
};

#endif
