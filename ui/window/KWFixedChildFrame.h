// The window of a fixed-layout document. An OFD and a PDF window differ by the few parts that they make.
#ifndef UI_WINDOW_KWFIXEDCHILDFRAME_H
#define UI_WINDOW_KWFIXEDCHILDFRAME_H

#include <QPointer>

#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/KWFrameFeature.h"

class KWBusyMark;
class KWDocViewScene;
class KWFrameRibbon;
class KWMessageBox;
class KWPageNavigation;
class KWRibbonGeneratorUI;
class KWTitleBarTabItem;
class QVBoxLayout;

// What a window can do beyond the life of its document is a list of features (KWFrameFeature). Here is what
// they share: _Document the life of the document, _Save saving and uploading, _Create new documents, _Invoke
// the commands by name and the controls of the ribbon, _State how these look.
class KW_EXPORT KWFixedChildFrame : public IKWFixedChildFrame {
    Q_OBJECT
public:
    KWFixedChildFrame(IKWMainWindow *window, bool creationFlag);
    ~KWFixedChildFrame() override;

    // For features, in the constructors of windows. The feature belongs to the window.
    void addFeature(KWFrameFeature *feature);
    template <class T> T *feature() const // null when the window has none of that class
    {
        for (KWFrameFeature *feature : m_features) {
            if (auto *found = qobject_cast<T *>(feature))
                return found;
        }
        return nullptr;
    }
    KWFrameRibbon *ribbon() const; // null before the document is set
    KWDocViewScene *view() const { return m_view; }
    QVariant setting(const char *name);    // of the main window
    bool hasRight(KWRight right);          // what the document grants, and the host
    void setTool(int mouseMode, int tool); // tool: the number in the control's row
    int currentTool() const { return m_currentTool; }
    bool hasSaveAddress() const { return m_creationFlag || !m_saveUrl.isEmpty(); } // where saving uploads to
    void tell(const QString &title, const QString &text, QWidget *parent = nullptr);
    bool checkValidPeriod(); // false: not to be read today; the user is told, and the window closes

    // IKWChildFrame
    QVariant invoke(const QString &name, const QVariantList &args) override;
    bool hasCommand(const QString &name) override;
    bool loadFile(const QString &path) override;
    QString infoText(int kind) override;
    bool closeTab() override;
    bool close() override;
    bool save() override;
    bool saveFileAs(const QString &fileName) override;
    int tabMenuFlags() override;
    bool creationFlag() override { return m_creationFlag; }
    void addHomeEntry(const QString &, const QString &, IKWAbstractFrame *) override { }
    void loadFramePlugins() override { }

    // IKWFixedChildFrame
    IKWDocument *getDoc() override;
    IKWDocViewScene *getView() override;
    KWRibbonBar *ribbonBar() override;
    KWNaviPanel *naviPanel() override { return m_panel; }
    QByteArray getFileStream(bool base64) override;
    void setMenuBarVisible(bool visible) override;
    void updateToolEnabled(const QString &id, bool enabled, QObject *root = nullptr) override;
    void setDocumentReadOnly(bool on) override;
    void setValidPeriod(const QString &start, const QString &end) override;
    void autoVerifySign() override;
    bool setDocument(IKWDocument *document) override;
    void setSaveUrl(const QString &address) override { m_saveUrl = address; }
    bool saveFile(const QString &fileName, bool embedFonts) override;
    bool upLoadFile(const QString &address, const QString &fileName) override;
    QString saveFileWithResponse(const QString &fileName, const QString &address) override;
    void showNaviPanel(bool show) override;
    QString currentFileName() override;
    QString currentFile() override;
    QString stripDocQuery(const QString &address) override;
    QString docSuffixText(const QString &address) override;
    void setPermission(int kind, bool allowed, int count) override;
    void setZoomRadio(double percent) override;
    double getZoomRadio() override;
    void setSealId(const QString &id) override;
    void setMetaData(const QString &key, const QString &value) override;
    QString getMetaData(const QString &key) override;
    int getPageCount() override;
    int getCurPageNo() override;
    QString GetFilePath() override;
    bool jumpToPage(int page) override;
    bool search(const QString &text, bool wholeWord, bool caseSensitive) override;
    int GoToText(
        const QString &text, bool wholeWord, bool caseSensitive, bool backward, bool unused) override;
    QString addTrackInfo(const QString &xml) override;
    void clearTrackInfo() override;
    QString getTaggedText(const QString &path) override;
    QString getTaggedRect(const QString &path) override;
    void switchFullScreenRead(int unused) override;
    void addTextAnnot(int page, const QString &text, const QString &fontName, const QString &fontSize, int x,
        int y, const QString &colour) override;
    void addBarCode(const QString &text, int page, int x, int y, int unused1, int unused2, int opacity,
        bool barCode, int rotation) override;
    bool SaveRight() override { return m_saveRight; }
    void setSaveRight(int right) override;
    bool PrintRight() override { return m_printRight; }
    bool setPrintRight(int right) override;
    bool FindNext(bool reverse) override;
    bool LockScreen() override;
    bool UnLockScreen() override;
    int GetDocSignsCount() override;
    bool isLockScreen() override;
    KWRibbonBar *loadRibbonBar() override;
    void updateRibbons(int mask) override; // the masks: see _State
    bool exportFile(const QString &path, int unused1, int dpi, const QString &pages, int unused2) override;
    bool exportImgResource(const QString &folder, const QString &pages) override;
    QString getOpeParam() override;
    bool setOpeParam(const QString &json) override;
    int getExportStatus() override;
    bool saveAsGraySeal(const QString &fileName) override;
    bool newBlankFile() override;
    bool createFromFile() override;
    bool createFromFiles() override;
    IKWMainWindow *mainWindow() override { return m_window; }

    // Without `property`, the property `key` of every control with that id takes the value. With it, `key` is
    // one of the reasons for `property`, which becomes the AND of its reasons.
    void updateControlProp(
        const QString &id, const QString &key, const QVariant &value, const QString &property = QString());
    QVariant controlProperty(const QString &id, const QString &property);
    void setExportEnabled(bool on);
    void setImportEnabled(bool on);
    QVariant ribbonControlAction(const QString &name);
    void selectRibbinPage(const QString &name);

public slots:
    void onCancelExport() override;
    void onCreateControl(const QString &name, const QString &kind) override;
    void onMergeSuccess(const QString &path) override;
    void onSaveAsFile() override;
    void onUploadURLError() override;
    void onUploadURLFinished() override;

    // document
    virtual void onDocLoadFinished();
    virtual void onDocContentChanged(bool modified);
    virtual void onOpenError();
    virtual void onOpenURLError();
    virtual void onCloseFile(); // the answer to the question before closing
    // menu
    virtual void on_appmenu_openmenu_blankfile_clicked();
    virtual void on_appmenu_openmenu_fromfile_clicked();
    virtual void on_appmenu_save_clicked();
    virtual void on_appmenu_saveas_clicked();
    virtual void on_appmenu_close_clicked();
    // tools
    virtual void onMoveaction();       // the hand
    virtual void triggeredNaviPanel(); // opens or folds it
    virtual void updatePermsBtn();

protected:
    // What a window may bring itself.
    virtual KWNaviPanel *createNaviPanel(IKWDocViewScene *view);
    virtual KWRibbonGeneratorUI *createRibbonGenerator();

private:
    KWCommandTable ownCommands(); // beside those of the features, as the next
    KWControlTable ownControls();
    void collectRows();
    KWTitleBarTabItem *tab() const;
    void tellSaveError(const QString &fileName);

    void createParts();
    void connectDocument();
    void releaseDocument(); // lets go of it everywhere, ends the work on it and closes it
    void applyViewPreferences();
    void askBeforeClosing();
    void ask(KWMessageBox *question);
    bool isComplete() const; // all of it is here

    bool isPdf() const;
    bool saveForUser();
    bool mayCopy(); // tells when not
    bool saveCopy(const QString &fileName, bool embedFonts);
    bool saveToAddress(const QString &address);
    bool openUntitled(const QString &path); // a file that was made and never saved

    KWPageNavigation *pages() const;
    void setPanelOpen(bool open);
    void updatePageBackground();
    void updateWindowParts();
    bool permission(const char *name);

    IKWMainWindow *m_window;
    bool m_creationFlag;
    bool m_saveRight = true, m_printRight = true;
    bool m_opening = false, m_closing = false, m_saving = false;
    bool m_panelOpen = false;
    int m_currentTool = 0;
    QString m_saveUrl;
    QPointer<IKWDocument> m_document;
    QVBoxLayout *m_centre;
    KWDocViewScene *m_view = nullptr;
    KWNaviPanel *m_panel = nullptr;
    QPointer<KWFrameRibbon> m_ribbon;
    QPointer<KWBusyMark> m_busyMark;
    QPointer<KWMessageBox> m_closeQuestion;

    QVector<KWFrameFeature *> m_features;
    KWCommandTable m_commands; // of the window and its features; empty: to be collected
    KWControlTable m_controls;
};

#endif
