// The page view of a document window.
//
// Four spaces: the viewport; the scene (viewport point + scroll values); page pixels (top left of the page as
// shown, zoomed and turned); px (the page itself, unzoomed and unrotated, at 96 dpi).
#ifndef UI_VIEW_IKWDOCVIEWSCENE_H
#define UI_VIEW_IKWDOCVIEWSCENE_H

#include "base/KWExport.h"
#include "document/AnnotRecords.h"
#include "document/DocumentRecords.h"
#include "document/SealRecords.h"

#include <functional>

#include <QAbstractScrollArea>
#include <QPixmap>

class IKWDocument;
class IKWMainWindow;
class ViewLayer;

enum MouseMode {  // what the left button does
    HandTool,     // the resting mode; the next two are the hand over something
    HandOverItem, // a signature, an annotation, the lock of a protected page
    HandOverLink,
    TextTool,
    SealTool,
    AnnotTool,
    CrossPageSealTool,
    MarkTextTool, // marks the text that is selected; the pen says how, as it does for AnnotTool
    DateStampTool = 20,
    PreSealTool,
    RubberStampTool,
    NameStampTool,
    ReviseTextTool,      // the same for changes of the text
    ReviseCharacterTool, // at the character that is clicked
    MoveTextTool,        // where the text goes that was marked
    EditObjectTool = 35,
    InsertTextTool,
    InsertPictureTool,
    LineTool,
    RectangleTool,
    CircleTool,
};

enum ViewPageLayout {
    OnePageContinuous,
    OnePage,
    TwoPagesContinuous,
    TwoPages,
    TwoPagesRightContinuous, // page 1 stands on the right
    TwoPagesRight,
};

enum ViewZoomMode { ActualSize, FitWidth, FitHeight, FitPage, FreeZoom };

enum PageMenuEntry { // of the menu that a right click on a page opens
    MenuZoomIn = 1,
    MenuZoomOut,
    MenuOnePage,
    MenuOnePageContinuous,
    MenuActualSize,
    MenuFitWidth,
    MenuTurnRight,
    MenuTurnLeft,
    MenuFullScreen,
    MenuLeaveFullScreen,
    MenuClearAnnots,
};

class KW_EXPORT IKWDocViewScene : public QAbstractScrollArea {
    Q_OBJECT
public:
    using QAbstractScrollArea::QAbstractScrollArea;

    virtual void gotoPage(int page, int x = -1, int y = -1) = 0; // x, y in page pixels; -1: top of the page
    // mode 2 for a search hit, 3 for a custom tag; ({}, 0) clears
    virtual void selectText(const stTextChars &characters, int mode) = 0;
    virtual stTextChars selectedText() = 0;
    virtual QPointF pagePixelsToPoint(int page, QPointF p) = 0; // page pixels to px
    virtual QPointF pagePointToPixels(int page, QPointF p) = 0; // px to page pixels
    virtual QPointF viewportToPagePixels(int page, QPointF p) = 0;
    virtual QPointF viewportToPagePoint(int page, QPointF p) = 0; // viewport to px
    virtual QPointF pagePointToViewport(int page, QPointF p) = 0;
    virtual QPointF pagePixelsToViewport(int page, QPointF p) = 0;
    virtual int currentPage() = 0;               // -1 without a document
    virtual int firstVisiblePage() = 0;          // the page at the viewport's top edge
    virtual QRect visiblePageRect(int page) = 0; // its visible part, page pixels
    virtual void setPageLayout(int layout) = 0;  // a ViewPageLayout
    virtual int pageLayout() = 0;
    virtual void setZoomMode(int mode) = 0; // a ViewZoomMode
    virtual void setReviseColumnVisible(bool visible) = 0;
    virtual bool isReviseColumnVisible() = 0;
    virtual int zoomMode() = 0;
    virtual void setMouseMode(int mode) = 0; // a MouseMode
    virtual int mouseMode() = 0;
    virtual int pageAt(QPoint viewportPoint) = 0; // 0 when none
    virtual QRect pageRect(int page) = 0;         // scene
    virtual IKWDocument *document() = 0;
    // Once. Null before the document closes: shows nothing any more.
    virtual void setDocument(IKWDocument *document) = 0;
    virtual void renderVisiblePages() = 0;  // nothing is drawn before the first call
    virtual void reloadPages(int page) = 0; // draws it anew; -1: all pages
    // 0 found and shown, 1 none, 2 no further one (the next call starts over), 3 stopped by the user, -1 no
    // document
    virtual int findText(const QString &text, bool wholeWord, bool caseSensitive, bool backward) = 0;
    virtual bool lockView() = 0; // no mouse, no wheel
    virtual bool unlockView() = 0;
    virtual bool isViewLocked() = 0;
    // Call before saving. What it answers, unless it is null, opens again what was being typed.
    virtual std::function<void()> finishAnnotDrawing() = 0;
    virtual void zoomToRect(int page, double x1, double y1, double x2, double y2) = 0; // px
    virtual void runOpenActions() = 0;
    virtual void performAction(const stActionInfo &action) = 0;
    virtual void reloadPageSizes() = 0; // after page edits
    virtual bool isFullScreenRead() = 0;
    virtual int reviseColumnWidth() = 0; // 250 × zoom
    virtual QString getOpeParam() = 0;   // what the next stored
    virtual void setOpeParamText(const QString &text) = 0;
    virtual bool setOpeParam(const QString &json) = 0; // false when it is no JSON or lacks "header"
    virtual bool isCoverMode() = 0;
    virtual void setCoverMode(bool on) = 0;
    virtual IKWMainWindow *mainWindow() = 0;
    virtual void updateLayers() = 0;             // one paints something else now
    virtual void addLayer(ViewLayer *layer) = 0; // the view's child, asked before those that are there
    // What it can do about one subject: layer<KWDocViewSignature>(). Null when nobody has added one.
    template <class T> T *layer() const { return findChild<T *>(QString(), Qt::FindDirectChildrenOnly); }

public slots:
    virtual void switchFullScreenRead() = 0; // on, or off again
    virtual void exitFullScreenRead() = 0;
    virtual void copyShortCut() = 0; // copies the selected text, when PermsExport allows

signals:
    // The tool is done or was given up, also by Escape: the window goes back to the hand tool.
    void SignFinished();
    void annotFinished();
    void objectFinished();
    void currentPageChanged(int page);
    void pageAskedFor(int page);      // by gotoPage, also when it is the current one
    void pagesReloaded();             // they look different, for whatever reason
    void zoomModeChanged();           // also after zoomToRect
    void fullScreenRead();            // F11: the window calls switchFullScreenRead
    void contextMenu();               // right click beside everything
    void lockClicked();               // of a protected page: who opens the pages has them drawn anew
    void rightContextMenu(int entry); // a PageMenuEntry
    void rightSignMenu(const QPoint &global, const QString &providerName, bool isLast);
    void rightAnnotMenu(const QPoint &global, enAnnotType type);
    void addLinkAnnot(
        const QVector<QPoint> &points, int page); // a link rectangle was drawn: ask for its target
    // Sign with this annotation as the stamp.
    void startUseSign(int page, const QPoint &point, kwpw_annot *annotation, const stMakeSealData &seal);
};

#endif
