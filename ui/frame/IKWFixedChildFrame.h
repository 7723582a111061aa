// The window of one OFD or PDF document. Without a document or view its operations answer null, false, 0 or
// empty and do nothing. Sizes and places are pixels of the unzoomed, unrotated page at 96 dpi.
#ifndef UI_FRAME_IKWFIXEDCHILDFRAME_H
#define UI_FRAME_IKWFIXEDCHILDFRAME_H

#include "ui/frame/IKWChildFrame.h"

class IKWDocument;
class IKWDocViewScene;
class IKWMainWindow;
class KWNaviPanel;
class KWRibbonBar;

class KW_EXPORT IKWFixedChildFrame : public IKWChildFrame {
    Q_OBJECT
public:
    using IKWChildFrame::IKWChildFrame;

    virtual IKWDocument *getDoc() = 0;
    virtual IKWDocViewScene *getView() = 0;
    virtual KWRibbonBar *ribbonBar() = 0;
    virtual KWNaviPanel *naviPanel() = 0;
    virtual QByteArray getFileStream(bool base64) = 0; // urlContent
    virtual void setMenuBarVisible(bool visible) = 0;  // the ribbon's tab row and its bars
    // null: the ribbon
    virtual void updateToolEnabled(const QString &id, bool enabled, QObject *root = nullptr) = 0;
    virtual void setDocumentReadOnly(bool on) = 0;
    virtual void setValidPeriod(const QString &start, const QString &end) = 0; // "yyyy-MM-dd"
    virtual void autoVerifySign() = 0;                   // all signatures, with all providers
    virtual bool setDocument(IKWDocument *document) = 0; // once
    virtual void setSaveUrl(const QString &address) = 0; // a document from an address is then saved there
    // its own file: save; another path: save there; an address: upload; untitled: asks
    virtual bool saveFile(const QString &fileName, bool embedFonts) = 0;
    // no address: a path for saveFile
    virtual bool upLoadFile(const QString &address, const QString &fileName) = 0;
    // the server's answer; no such file: the document itself
    virtual QString saveFileWithResponse(const QString &fileName, const QString &address) = 0;
    virtual void showNaviPanel(bool show) = 0;
    virtual QString currentFileName() = 0; // tab caption
    virtual QString currentFile() = 0;     // tab tip
    // without "docIndex" and "docVersion", followed by docSuffixText
    virtual QString stripDocQuery(const QString &address) = 0;
    // "(文档:%1)" with docIndex + 1, then "(版本:%1)"; each only when the query has it
    virtual QString docSuffixText(const QString &address) = 0;
    // 0 PermsEdit, 1 PermsAnnot, 2 PermsExport, 3 PermsSignature, 4 PermsWatermark, 5 PrintScreen, 6
    // PermsPrint with count
    virtual void setPermission(int kind, bool allowed, int count) = 0;
    virtual void setZoomRadio(double percent) = 0;
    virtual double getZoomRadio() = 0;             // percent; 1 without a document
    virtual void setSealId(const QString &id) = 0; // only this seal may sign; empty: any
    virtual void setMetaData(const QString &key, const QString &value) = 0; // plain OFD documents only, as
                                                                            // the next
    virtual QString getMetaData(const QString &key) = 0;
    virtual int getPageCount() = 0;
    virtual int getCurPageNo() = 0;
    virtual QString GetFilePath() = 0; // filePath without "docIndex" and "docVersion"
    virtual bool jumpToPage(int page) = 0;
    // shows the next hit from the current page on
    virtual bool search(const QString &text, bool wholeWord, bool caseSensitive) = 0;
    // as the view's findText
    virtual int GoToText(const QString &text, bool wholeWord, bool caseSensitive, bool backward, bool unused)
        = 0;
    virtual QString addTrackInfo(const QString &xml) = 0;   // a watermark while viewing; answers its argument
    virtual void clearTrackInfo() = 0;                      // runtime and print watermarks
    virtual QString getTaggedText(const QString &path) = 0; // text of a custom tag, "a/b/c"
    // "x y width height page", joined by ";" for tags of one name
    virtual QString getTaggedRect(const QString &path) = 0;
    virtual void switchFullScreenRead(int unused) = 0;
    virtual void addTextAnnot(int page, const QString &text, const QString &fontName, const QString &fontSize,
        int x, int y, const QString &colour)
        = 0;
    // opacity in percent; barCode false: text is a picture file
    virtual void addBarCode(const QString &text, int page, int x, int y, int unused1, int unused2,
        int opacity, bool barCode, int rotation)
        = 0;
    virtual bool SaveRight() = 0; // the host's right, true at first; so PrintRight
    virtual void setSaveRight(int right) = 0;
    virtual bool PrintRight() = 0;
    virtual bool setPrintRight(int right) = 0; // answers the new right
    virtual bool FindNext(bool reverse) = 0;
    virtual bool LockScreen() = 0; // the view, and no scroll bars
    virtual bool UnLockScreen() = 0;
    virtual int GetDocSignsCount() = 0;
    virtual bool isLockScreen() = 0;
    virtual KWRibbonBar *loadRibbonBar() = 0;  // null when the definition cannot be built
    virtual void updateRibbons(int parts) = 0; // a mask of Controls: KWFrameFeature.h
    // the suffix names the format; any thread
    virtual bool exportFile(const QString &path, int unused1, int dpi, const QString &pages, int unused2) = 0;
    virtual bool exportImgResource(const QString &folder, const QString &pages) = 0; // any thread
    virtual QString getOpeParam() = 0; // of the view, as the next
    virtual bool setOpeParam(const QString &json) = 0;
    virtual int getExportStatus() = 0;                        // an ExportStatus; any thread
    virtual bool saveAsGraySeal(const QString &fileName) = 0; // empty: asks, answers true at once
    virtual bool newBlankFile() = 0;                          // asks for kind and size
    virtual bool createFromFile() = 0;                        // asks for the file
    virtual bool createFromFiles() = 0;                       // the merge dialog
    virtual IKWMainWindow *mainWindow() = 0;

public slots:
    virtual void onCancelExport() = 0;
    // asks the plug-ins for a ribbon control
    virtual void onCreateControl(const QString &name, const QString &kind) = 0;
    virtual void onMergeSuccess(const QString &path) = 0; // opens the new document as untitled
    virtual void onSaveAsFile() = 0;                      // end of the question of saveAsGraySeal
    virtual void onUploadURLError() = 0;
    virtual void onUploadURLFinished() = 0;
};

#endif
