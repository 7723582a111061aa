// What a view keeps while it shows a document.
#ifndef UI_VIEW_KWDOCVIEWSCENE_P_H
#define UI_VIEW_KWDOCVIEWSCENE_P_H

#include <QElapsedTimer>
#include <QPointer>
#include <QScrollBar>
#include <QSet>
#include <QTimer>

#include "document/IKWDocument.h"
#include "ui/view/KWDocViewPageCached.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/PageRenderer.h"
#include "ui/view/ViewLayout.h"

class KWDocViewScenePrivate {
public:
    KWDocViewScenePrivate(KWDocViewScene *view, IKWDocument *document);
    ~KWDocViewScenePrivate();

    KWDocViewScene *view;
    QPointer<IKWDocument> document;

    // _Layout
    QPoint scroll() const;
    void setScroll(QPoint to); // places it without the rules for scrolling by hand
    void arrange();
    void arrangeAround(const ViewAnchor &anchor);
    void fitAround(const ViewAnchor &anchor);
    ViewAnchor restingAnchor() const; // what the eye rests on while something around it changes
    void readSizes(int first, int last);
    void pagesEdited(int from);                            // pages were added or taken away there, or moved
    void setSizes(int first, const QVector<QSize> &sizes); // those that came late
    void applyZoomMode();
    double fitZoom(int mode);
    void updateCurrentPage();
    void setCurrentPage(int page);
    void scrollBy(
        QPoint distance); // by wheel and keys: in a few steps, page by page where the layout says so
    void scrolled();      // by the user
    void stopScrolling();
    void showBeginning();
    void showRect(int page, const QRectF &rect); // px; scrolls only as far as needed
    void dragBy(QPoint distance);
    void tellLayers(); // pages lie elsewhere

    ViewLayout layout;
    QVector<QSize> sizes; // by position; invalid: not read yet
    int pageLayout = 0, zoomMode = FreeZoom, currentPage = 0;
    int pageAskedFor = 0; // stays the current page until the user scrolls
    bool reviseColumn = false, coverMode = false;
    QImage cover;
    int lastScrollY = 0;
    bool placing = false; // the scroll bars move by code
    ViewAnchor zoomAnchor;
    QTimer delayScrollTimer;
    QElapsedTimer lastStep; // of it
    QPoint scrollLeft;      // of a scroll under way
    QPoint wheelRest;       // turns of the wheel too small to act on

    // _Render
    void wantPictures();
    void showPictures();
    void takeFacts(const PageResult &result);
    void paintPage(QPainter *painter, int position, const QRect &clip);
    float pictureZoom() const;                                           // picture pixels a px
    QRect picturePart(int page, const QRect &viewport) const;            // of the page's whole picture
    bool isLocked(int page) const { return lockedPages.contains(page); } // protected and not opened
    QRect noticeRect(int page) const; // viewport; a picture and the text below it
    void paintNotice(QPainter *painter, int page, const QString &picture, const QString &text) const;
    bool isLockAt(int page, QPointF point);

    KWDocViewPageCached pageCache;
    float cachedZoom = 0; // picture zoom of its current tiles
    PageRendererPointer renderer;
    QTimer delayRenderTimer;
    int version = 0;
    bool renderSuspended = true;
    QSet<int> lockedPages, unreadablePages;
    void tryAgain(); // the pages that could not be read while the document was arriving
    QTimer arrivalTimer;
    QMap<int, PageFacts> facts; // of the pages shown

    // _Mouse
    int mouseMode = HandTool;
    bool locked = false;

    // _Reading
    void goToPlace(int page, const QString &fit, const QRectF &rect, float zoom);
    QList<stActionInfo> actionsAt(int page, QPointF point) const;
    bool runsActions = false;
    QSet<int> actionPagesDone;
    QString opeParamText;
};

#endif
