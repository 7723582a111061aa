// The window of a fixed-layout document. An OFD and a PDF window differ by the few parts that they make.
#ifndef UI_WINDOW_KWFIXEDCHILDFRAME_H
#define UI_WINDOW_KWFIXEDCHILDFRAME_H

#include <atomic>

#include <QPointer>

#include "document/DocumentRecords.h"
#include "ui/window/IKWFixedChildFrame.h"
#include "ui/window/KWCommandTable.h"

class IKWDocTextManager;
class KWBusyMark;
class KWDocViewScene;
class KWFindDialog;
class KWFrameRibbon;
class KWMessageBox;
class KWRibbonGeneratorUI;
class KWTitleBarTabItem;
class QVBoxLayout;

// What a control of the ribbon does, and the signal of the control that asks for it.
struct KWRibbonAction {
    std::function<void(KWFixedChildFrame *)> run;
    const char *signal = "clicked()";
};
using KWRibbonActions = QHash<QString, KWRibbonAction>; // by the control's id

// What its files hold: _Document the life of the document, _Save saving and uploading, _Create new documents,
// _Export export jobs, _Content text, marks and tags, _Navigate pages, zoom and tools, _Invoke the commands
// by name, _Ribbon what the ribbon's controls do, _State how they look.
//
// Two tables decide what the window can do: commandTable() and ribbonActions(). A command that has no row is
// unknown; a control without a row is disabled and says so (KWFrameRibbon).
class KW_EXPORT KWFixedChildFrame : public IKWFixedChildFrame {
    Q_OBJECT
public:
    KWFixedChildFrame(IKWMainWindow *window, bool creationFlag);
    ~KWFixedChildFrame() override;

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
    int getExportStatus() override { return m_exportStatus; }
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
    void ribbonControlAction(const QString &name);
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
    // pages and zoom
    virtual void triggeredHeadPage();
    virtual void triggeredTailPage();
    virtual void triggeredFrontPage();
    virtual void triggeredNextPage();
    virtual void onGotoAction();
    virtual void updatePageBtn();
    virtual void onScaleUp();
    virtual void onScaleDown();
    virtual void onScaleChange(const QString &controlId);
    virtual void updateZoom();
    virtual void triggeredShowRate(int kind); // 2 actual size, 3 width, 4 height, 5 whole page
    virtual void triggeredShowMode(int layout);
    virtual void triggeredLeftTurn();
    virtual void triggeredRightTurn();
    virtual void triggeredNaviPanel(); // opens or folds it
    virtual void triggeredTextFind();
    virtual void onRightContextMenu(int entry);
    virtual void on_change_item_index(); // next tab
    // menu
    virtual void on_appmenu_openmenu_blankfile_clicked();
    virtual void on_appmenu_openmenu_fromfile_clicked();
    virtual void on_appmenu_openmenu_local_clicked();
    virtual void on_appmenu_openmenu_network_clicked();
    virtual void on_appmenu_save_clicked();
    virtual void on_appmenu_saveas_clicked();
    virtual void on_shortcut_save_clicked();
    virtual void on_appmenu_setting_clicked();
    virtual void on_appmenu_about_clicked();
    virtual void on_appmenu_thanks_clicked();
    virtual void on_appmenu_helpmenu_manual_clicked();
    virtual void on_appmenu_fileAssoc_clicked();
    virtual void on_appmenu_close_clicked();
    virtual void on_appmenu_exit_clicked();
    virtual void on_appmenu_historyfile_clicked(const QString &path);
    // tools
    virtual void onRibbonControlEvent(QObject *control, const QString &signal, const QList<void *> &args);
    virtual void onMoveaction();
    virtual void onSelectaction();
    virtual void triggeredWatermarkMngDialog(); // removes all watermarks, when the user agrees
    virtual void updatePermsBtn();

protected:
    // What a window may bring itself.
    virtual KWDocViewScene *createView();
    virtual KWNaviPanel *createNaviPanel(IKWDocViewScene *view);
    virtual KWRibbonGeneratorUI *createRibbonGenerator();
    // Commands that only this window has; null: none.
    virtual const KWCommandTable *ownCommands() const { return nullptr; }

    QVariant setting(const char *name); // of the main window
    void keyPressEvent(QKeyEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    static const KWCommandTable &commandTable();
    static const KWRibbonActions &ribbonActions();
    static const KWRibbonAction *ribbonAction(const QString &id); // null: nothing stands behind it
    KWTitleBarTabItem *tab() const;
    void tell(const QString &title, const QString &text, QWidget *parent = nullptr);
    void tellSaveError(const QString &fileName);

    void createParts();
    void connectDocument();
    void releaseDocument(); // lets go of it everywhere, ends the work on it and closes it
    bool checkValidPeriod();
    void applyViewPreferences();
    void askBeforeClosing();
    void ask(KWMessageBox *question);
    bool isComplete() const; // all of it is here

    bool isPdf() const;
    bool saveForUser();
    bool saveCopy(const QString &fileName, bool embedFonts);
    bool saveToAddress(const QString &address);
    bool openUntitled(const QString &path); // a file that was made and never saved

    bool endExport(bool success);
    bool exportText(const QString &path, const QVector<int> &pages);
    bool exportPictures(const QString &path, const QVector<int> &pages, int dpi);

    bool showHit(const stTextChars &hit);
    void uncoverHit();

    void zoomTo(float zoom);
    void setTool(int mouseMode, int tool);
    void setPanelOpen(bool open);
    void setLayoutPair(int continuous); // keeps "continuous" or "by the page"
    void openWebSite();
    void leaveRibbon(const QWidget *part); // the focus goes to the pages when that part has it

    void updatePageBackground();
    void updateToolButtons();
    void updatePageLayoutButtons();
    void updateSaveButtons();
    void updateSealButtons();
    void updateWindowParts();
    bool permission(const char *name);

    IKWMainWindow *m_window;
    bool m_creationFlag;
    bool m_saveRight = true, m_printRight = true;
    bool m_opening = false, m_closing = false, m_saving = false;
    bool m_panelOpen = false;
    int m_currentTool = 0; // of the tool buttons: see _State
    QString m_saveUrl;
    QPointer<IKWDocument> m_document;
    IKWDocTextManager *m_textManager = nullptr; // for export jobs, which may not ask for it
    QVBoxLayout *m_centre;
    KWDocViewScene *m_view = nullptr;
    KWNaviPanel *m_panel = nullptr;
    QPointer<KWFrameRibbon> m_ribbon;
    QPointer<KWFindDialog> m_findDialog;
    QPointer<KWBusyMark> m_busyMark;
    QPointer<KWMessageBox> m_closeQuestion;

    std::atomic<int> m_exportStatus{ -1 };
    std::atomic<bool> m_exportCancelled{ false };
    std::atomic<int> m_exportJobs{ 0 }; // on other threads
};

#endif
