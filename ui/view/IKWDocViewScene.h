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

#include <QAbstractScrollArea>
#include <QPixmap>

class IKWDocument;
class IKWMainWindow;
class ViewLayer;

struct AffixPlacement { // a name stamp or rubber stamp to be placed
    QPixmap picture;
    bool customSize = false; // false: the picture's own size
    int heightMM = 0, widthMM = 0;
    bool sign = false; // the click signs, with the stamp as picture
};

struct ChapterPlacement { // a date stamp
    QPixmap picture;
    bool sign = false;
};

enum MouseMode {  // what the left button does
    HandTool,     // the resting mode; the next two are the hand over something
    HandOverItem, // a signature, an annotation, the lock of a protected page
    HandOverLink,
    TextTool,
    SealTool,
    AnnotTool,
    CrossPageSealTool,
    FirstMarkupTool, // a number for each kind of markup
    LastMarkupTool = 10,
    DateStampTool = 20,
    PreSealTool,
    RubberStampTool,
    NameStampTool,
    FirstReviseTool, // three more kinds of markup, then marks for changes of the text
    MoveTextTool = 32,
    LastReviseTool,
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
    virtual void renderVisiblePages() = 0;                    // nothing is drawn before the first call
    virtual void setSealRecord(const stSealData &record) = 0; // the view keeps a copy
    virtual const stSealData *sealRecord() = 0;               // null when none
    virtual void reloadPages(int page) = 0;                   // draws it anew; -1: all pages
    virtual void clearAnnotSelection() = 0;
    virtual void selectAnnot(kwpw_annot *handle) = 0;
    virtual void selectSignature(int index) = 0;
    virtual void unselectSignature() = 0;
    // clears; with select, then selects all of that enAnnotType
    virtual void selectAnnotsByType(int annotType, bool select) = 0;
    // 0 found and shown, 1 none, 2 no further one (the next call starts over), 3 stopped by the user, -1 no
    // document
    virtual int findText(const QString &text, bool wholeWord, bool caseSensitive, bool backward) = 0;
    virtual bool lockView() = 0; // no mouse, no wheel
    virtual bool unlockView() = 0;
    virtual bool isViewLocked() = 0;
    virtual void finishAnnotDrawing() = 0;                                             // call before saving
    virtual void zoomToRect(int page, double x1, double y1, double x2, double y2) = 0; // px
    virtual void runOpenActions() = 0;
    virtual void performAction(const stActionInfo &action) = 0;
    virtual void reloadPageSizes() = 0; // after page edits
    virtual bool isFullScreenRead() = 0;
    // for DateStampTool; copied into the view, as all placement records
    virtual void setChapterStampData(const ChapterPlacement &stamp) = 0;
    virtual int reviseColumnWidth() = 0; // 250 × zoom
    virtual void nextRevise() = 0;
    virtual void previousRevise() = 0;
    virtual void setPreSealData(const PreSealPlacement &seal) = 0; // for PreSealTool
    virtual QString getOpeParam() = 0;                             // what the next stored
    virtual void setOpeParamText(const QString &text) = 0;
    virtual bool setOpeParam(const QString &json) = 0;          // false when it is no JSON or lacks "header"
    virtual void setStampData(const AffixPlacement &stamp) = 0; // for RubberStampTool and NameStampTool
    virtual void signWithPlacedSeal() = 0;                      // signs with a seal record of kind 2
    virtual bool isCoverMode() = 0;
    virtual void setCoverMode(bool on) = 0;
    virtual void setInsertImagePath(const QString &path) = 0; // for InsertPictureTool
    virtual IKWMainWindow *mainWindow() = 0;
    virtual void rotateSealCursor(int degrees) = 0; // turns by that much
    virtual void addLayer(ViewLayer *layer) = 0;    // the view's child, asked before those that are there

public slots:
    virtual void switchFullScreenRead(int unused) = 0; // on, or off again
    virtual void exitFullScreenRead() = 0;
    virtual void initMouseSignRotate() = 0; // seal upright again
    virtual void copyShortCut() = 0;        // copies the selected text, when PermsExport allows

signals:
    // The tool is done or was given up, also by Escape: the window goes back to the hand tool.
    void SignFinished();
    void annotFinished();
    void objectFinished();
    void currentPageChanged(int page);
    void zoomModeChanged();           // also after zoomToRect
    void fullScreenRead();            // F11: the window calls switchFullScreenRead
    void contextMenu();               // right click beside everything
    void rightContextMenu(int entry); // a PageMenuEntry
    void rightSignMenu(const QPoint &global, const QString &providerName, bool isLast);
    void rightAnnotMenu(const QPoint &global, enAnnotType type);
    void addLinkAnnot(
        const QVector<QPoint> &points, int page); // a link rectangle was drawn: ask for its target
    // Sign with this annotation as the stamp.
    void startUseSign(int page, const QPoint &point, kwpw_annot *annotation, const stMakeSealData &seal);
};

#endif
