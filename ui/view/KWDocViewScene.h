#ifndef UI_VIEW_KWDOCVIEWSCENE_H
#define UI_VIEW_KWDOCVIEWSCENE_H

#include <memory>
#include <QImage>
#include <QTimer>

#include "ui/view/ViewLayer.h"

class KWDocViewHand;
class KWDocViewScenePrivate;
class KWDocViewSearch;
class KWDocViewText;
class KeyPointer;
class QHelpEvent;

// The page view of OFD and PDF windows. What its files hold: _Layout places, zoom and scrolling, _Render the
// pictures of the pages, _Mouse the way of mouse and keys to the layers, menus, _Reading actions, search and
// full-screen reading. Tools are layers.
class KW_EXPORT KWDocViewScene : public IKWDocViewScene {
    Q_OBJECT
public:
    KWDocViewScene(IKWMainWindow *window, QWidget *parent);
    ~KWDocViewScene() override;

    IKWDocument *document() override;
    void setDocument(IKWDocument *document) override;
    IKWMainWindow *mainWindow() override;

    // _Layout
    void gotoPage(int page, int x = -1, int y = -1) override;
    QPointF pagePixelsToPoint(int page, QPointF p) override;
    QPointF pagePointToPixels(int page, QPointF p) override;
    QPointF viewportToPagePixels(int page, QPointF p) override;
    QPointF viewportToPagePoint(int page, QPointF p) override;
    QPointF pagePointToViewport(int page, QPointF p) override;
    QPointF pagePixelsToViewport(int page, QPointF p) override;
    int currentPage() override;
    int firstVisiblePage() override;
    QRect visiblePageRect(int page) override;
    void setPageLayout(int layout) override;
    int pageLayout() override;
    void setZoomMode(int mode) override;
    int zoomMode() override;
    void zoomToRect(int page, double x1, double y1, double x2, double y2) override;
    int pageAt(QPoint viewportPoint) override;
    QRect pageRect(int page) override;
    void reloadPageSizes() override;
    bool isCoverMode() override;
    void setCoverMode(bool on) override;
    void setReviseColumnVisible(bool visible) override;
    bool isReviseColumnVisible() override;
    int reviseColumnWidth() override;
    void turnPage(int rows); // by pages, or pairs of pages where the layout shows two
    bool hasNextPage();

    // _Render
    void renderVisiblePages() override;
    void reloadPages(int page) override;

    // _Mouse
    void addLayer(ViewLayer *layer) override;
    std::function<void()> finishAnnotDrawing() override;
    void goOn(const std::function<void()> &typing); // that was finished; wherever the user is now
    void setMouseMode(int mode) override;
    int mouseMode() override;
    bool lockView() override;
    bool unlockView() override;
    bool isViewLocked() override;
    bool isDragging() const { return anyLayer(&ViewLayer::isDragging); }

    // _Reading
    void selectText(const stTextChars &characters, int mode) override;
    stTextChars selectedText() override;
    int findText(const QString &text, bool wholeWord, bool caseSensitive, bool backward) override;
    void runOpenActions() override;
    void performAction(const stActionInfo &action) override;
    bool isFullScreenRead() override;
    QString getOpeParam() override;
    void setOpeParamText(const QString &text) override;
    bool setOpeParam(const QString &json) override;

    void setZoomTitle(const char *text) { m_zoomTitle = text; } // in the page menu; stays the caller's

public slots:
    void switchFullScreenRead() override;
    void exitFullScreenRead() override;
    void copyShortCut() override;

    void onScaleChanged(float zoom);
    void onRotateChanged(int degrees);
    void onOpenCloudFileFinished();
    void onPageLoaded(int page);
    void onHscrollBarChange(int value);
    void onVscrollBarChange(int value);
    void onDelayScrollTimeOut(); // the next step of a scroll that the wheel began
    void onDelayRenderTimeOut(); // asks for the pictures that are missing
    void onPageNoChanged();      // open actions of the page, as soon as they are known
    void createContextMenu();    // the page menu

    void updateLayers() override;

protected:
    bool event(QEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    bool viewportEvent(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void scrollContentsBy(int x, int y) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    friend class KWDocViewHand;
    friend class KWDocViewScenePrivate;

    QVariant setting(const char *name) const; // of the main window; invalid without one
    QVector<ViewLayer *> layersOf(int mode) const { return m_layersOfMode.value(mode); }
    template <class Event> bool offer(bool (ViewLayer::*handler)(Event *), Event *event);
    bool anyLayer(bool (ViewLayer::*is)() const) const; // of those that have the mouse
    void updateCursor();
    void paintLayers(QPainter *painter);
    QImage layersNow();
    void compareLayers();
    bool showsPointer() const; // a picture under it
    void showToolTip(QHelpEvent *event);

    IKWMainWindow *m_window;
    const char *m_zoomTitle = "缩放";
    QVector<ViewLayer *> m_layers;                  // in the order of painting
    QImage m_layersSeen;                            // what they have painted; null when nobody knows
    QTimer m_layersLook;                            // once nothing has been painted for a moment
    bool m_layersAsk = false, m_layersWait = false; // to be compared; to be painted as they were then
    QRect m_layersAhead;                            // here they were painted as they were later
    QMap<int, QVector<ViewLayer *>> m_layersOfMode; // the last one first
    KWDocViewHand *m_hand;
    KWDocViewText *m_text;
    KWDocViewSearch *m_search;
    KeyPointer *m_keys;
    std::unique_ptr<KWDocViewScenePrivate> d; // null without a document
};

#endif
