// The window of a fixed-layout document. An OFD and a PDF window differ by the few parts that they make.
#ifndef UI_WINDOW_KWFIXEDCHILDFRAME_H
#define UI_WINDOW_KWFIXEDCHILDFRAME_H

#include <functional>

#include <QPointer>

#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/KWFrameFeature.h"

class IKWDocViewScene;
class KWBusyMark;
class KWDialog;
class KWMessageBox;
class KWRibbonGeneratorUI;
class KWTitleBarTabItem;
class QVBoxLayout;
struct KWProgress;

// What a window can do beyond the life of its document is a list of features (KWFrameFeature). Here is what
// they share: _Document the life of the document, _Save saving and uploading, _Invoke the commands by name,
// _Ribbon the controls of the ribbon, _State how these look.
class KW_EXPORT KWFixedChildFrame : public IKWFixedChildFrame {
    Q_OBJECT
public:
    KWFixedChildFrame(IKWMainWindow *window, bool creationFlag);
    ~KWFixedChildFrame() override;

    void addFeature(KWFrameFeature *feature); // in the constructors of windows; it belongs to the window
    bool setDocument(IKWDocument *document);  // once

    // IKWChildFrame
    QVariant invoke(const QString &name, const QVariantList &args) override;
    bool hasCommand(const QString &name) override;
    QStringList commandNames();
    bool takesArguments(const QString &command, int count) override;
    bool loadFile(const QString &path) override;
    QString infoText(int kind) override;
    bool closeTab() override;
    bool close() override;
    bool mayClose() override;
    bool isGivenUp() const override { return m_givenUp; }
    bool save() override;
    bool saveFileAs(const QString &fileName) override;
    int tabMenuFlags() override;
    bool creationFlag() override { return m_creationFlag; }
    void addHomeEntry(const QString &, const QString &, IKWAbstractFrame *) override { }
    void loadFramePlugins() override { }

    // IKWFixedChildFrame
    IKWMainWindow *mainWindow() override { return m_window; }
    QVariant setting(const char *name) override;
    IKWDocument *getDoc() override;
    KWDocViewScene *getView() override { return m_view; }
    KWNaviPanel *naviPanel() override { return m_panel; }
    KWFrameRibbon *ribbon() override;
    KWRibbonBar *ribbonBar() override;
    int getPageCount() override;
    int getCurPageNo() override;
    QString GetFilePath() override;
    bool hasRight(KWRight right) override;
    bool SaveRight() override { return m_saveRight; }
    bool PrintRight() override { return m_printRight; }
    bool hasSaveAddress() override { return m_creationFlag || !m_saveUrl.isEmpty(); }
    bool checkValidPeriod() override;
    void setTool(int mouseMode, int tool) override;
    int currentTool() override { return m_currentTool; }
    void onMoveaction() override;
    void updateRibbons(int parts) override;
    void updateControlProp(const QString &id, const QString &key, const QVariant &value,
        const QString &property = QString()) override;
    void tell(const QString &title, const QString &text, QWidget *parent = nullptr) override;

protected:
    // What a window may bring itself.
    virtual KWNaviPanel *createNaviPanel(IKWDocViewScene *view);
    virtual KWRibbonGeneratorUI *createRibbonGenerator();

private:
    // _Invoke, _Ribbon
    KWCommandTable ownCommands(); // beside those of the features, as the next
    KWControlTable ownControls();
    void collectRows();
    KWRibbonBar *loadRibbonBar(); // null when the definition cannot be built
    void onCreateControl(const QString &name, const QString &kind);
    void updateToolEnabled(const QString &id, bool enabled, QObject *root); // null: the ribbon
    QVariant ribbonControlAction(const QString &name);
    void selectRibbinPage(const QString &name);

    // _Document
    void createParts();
    void giveUpTool(); // by Escape
    void connectDocument();
    void releaseDocument(); // lets go of it everywhere, ends the work on it and closes it
    void applyViewPreferences();
    bool settleChanges(); // saved or given up; false as mayClose()
    void askBeforeClosing(const std::function<void()> &typing = {}); // which goes on when he cancels
    void askToGiveUp();       // what still works on the document
    void openOutsidePeriod(); // by its permission password
    void ask(KWDialog *question);
    bool isComplete() const; // all of it is here
    void onDocLoadFinished();
    void onDocContentChanged();
    void onOpenError();
    void onOpenURLError();
    void onCloseFile(); // the answer to the question before closing

    // _Save
    QString suffix() const; // of the files that it is saved to
    bool featuresLet(bool (KWFrameFeature::*may)());
    bool saveInPlace();
    bool saveTyped(const std::function<bool()> &save);
    bool isOwnFile(const QString &path) const;
    bool mayCopy(); // tells when not
    bool saveCopy(const QString &fileName, bool embedFonts);
    bool saveToAddress(const QString &address);
    void offerUpload(const QString &address);
    void sendToOrigin();
    void workInTab(const QString &text, const std::function<void()> &work, KWProgress *progress = nullptr);
    QString saveError(const QString &fileName) const;
    bool saveElsewhere(const QString &fileName); // where it could not be saved
    // its own file: save; another path: save there; an address: upload; untitled: asks
    bool saveFile(const QString &fileName, bool embedFonts);
    // no address: a path for saveFile
    bool upLoadFile(const QString &address, const QString &fileName);
    // the server's answer; no such file: the document itself
    QString saveFileWithResponse(const QString &fileName, const QString &address);
    bool saveAsGraySeal(const QString &fileName); // empty: asks, answers true at once
    QByteArray getFileStream(bool base64);
    void tellUploadError(const QString &text);
    void onUploadURLFinished();

    // _State
    void setPanelOpen(bool open);
    void triggeredNaviPanel(); // opens or folds it
    void showNaviPanel(bool show);
    void updatePageBackground();
    void updateWindowParts();
    void updatePermsBtn();
    void setMenuBarVisible(bool visible); // the ribbon's tab row and its bars
    void setExportEnabled(bool on);
    void setImportEnabled(bool on);

    KWTitleBarTabItem *tab() const;
    QString currentFileName();                                  // tab caption
    QString currentFile();                                      // tab tip
    void setMetaData(const QString &key, const QString &value); // plain OFD documents only, as the next
    QString getMetaData(const QString &key);
    void setDocumentReadOnly(bool on);
    void setSaveRight(int right);

    IKWMainWindow *m_window;
    bool m_creationFlag;
    bool m_saveRight = true, m_printRight = true;
    bool m_mends = false; // what is damaged in its file, which saving may replace
    bool m_opening = false, m_closing = false, m_saving = false;
    KWProgress *m_stoppable = nullptr; // of work that ends when the tab is closed
    bool m_closesThen = false;
    bool m_onlyAsked = false; // the answer before closing does not close it yet
    bool m_isSettled = false; // he has said what becomes of his work
    bool m_givenUp = false;   // the window may close although something still works on the document
    bool m_panelOpen = false;
    int m_currentTool = 0;
    QString m_saveUrl; // a document from an address is then saved there
    QString m_origin;  // where it came from, since it lives in a file
    bool m_sendsToOrigin = false, m_asksToRepeat = false;
    QPointer<IKWDocument> m_document;
    QVBoxLayout *m_centre;
    KWDocViewScene *m_view = nullptr;
    KWNaviPanel *m_panel = nullptr;
    QPointer<KWFrameRibbon> m_ribbon;
    QPointer<KWBusyMark> m_busyMark;
    QPointer<KWMessageBox> m_closeQuestion, m_giveUpQuestion;

    QVector<KWFrameFeature *> m_features;
    KWCommandTable m_commands; // of the window and its features; empty: to be collected
    KWControlTable m_controls;
};

#endif
