// The main window, as frame plug-ins and hosts see it.
#ifndef UI_FRAME_IKWMAINWINDOW_H
#define UI_FRAME_IKWMAINWINDOW_H

#include "base/KWExport.h"

#include <QVariant>
#include <QWidget>

class IKWChildFrame;
class IKWFramesManager;
class IKWGlobalManager;
class IKWSetting;
class KWTitleBar;

class KW_EXPORT IKWMainWindow : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

    virtual IKWGlobalManager *globalManager() = 0;
    virtual IKWFramesManager *framesManager() = 0;
    virtual IKWSetting *setting() = 0;
    virtual bool isEmbedded() = 0;         // made for a host
    virtual IKWChildFrame *homePage() = 0; // the first page
    virtual QWidget *pageArea() = 0; // the parent of child frames: a later one would have them styled twice
    // adds the tab (caption infoText(TabCaption), tip infoText(TabTip)); with show makes it current
    virtual void addChildFrame(IKWChildFrame *frame, bool show) = 0;
    // ORs into the tab's flags; false without a tab
    virtual bool addTabFlags(IKWChildFrame *frame, int flags) = 0;
    // frame whose infoText(DocumentPath), else infoText(BareFileName), equals the name; null
    virtual IKWChildFrame *findChildFrame(const QString &name) = 0;
    // document window of the current tab; null on the home page
    virtual IKWChildFrame *currentChildFrame() = 0;
    virtual void nextTab(bool backward = false) = 0; // next document tab, round
    virtual void setTitle(const QString &text) = 0;  // window title; empty: Product/Name
    virtual KWTitleBar *titleBar() = 0;              // bar with the tab strip
    // end of a close that waited for the user
    virtual void onChildFrameClosed(IKWChildFrame *frame, bool closed) = 0;
    virtual QVariant invoke(const QString &name, const QVariantList &args = {}) = 0; // requests by name

    // For hosts; each is logged by its name. JSON commands reach those that KWMainFrame lists for them.
    Q_INVOKABLE virtual bool openFile(const QString &path) = 0; // empty: asks. Until it shows
    // For users, who go on while a drive takes its time. Each when the question about the one before is
    // answered; the rest is left when the window is full. An empty one asks.
    virtual void openFiles(const QStringList &paths) = 0;
    // default printer, only when "PermsPrint" allows; emits OnPrintStart, OnPrintEnd
    Q_INVOKABLE virtual bool printFile(const QString &docName, bool gray) = 0;
    Q_INVOKABLE virtual void showTitle(bool show) = 0;
    Q_INVOKABLE virtual void setCompositeEnable(const QString &name, bool enable) = 0;
    Q_INVOKABLE virtual void setCompositeVisible(const QString &name, bool visible) = 0;
    // key "navigator": none, outline, thumbnail, bookmark, semanteme set DefaultNaviIndex to -1, 0, 1, 2, 3
    Q_INVOKABLE virtual void setViewPreference(const QString &key, const QString &value) = 0;
    Q_INVOKABLE virtual bool setUserName(const QString &name) = 0;
    Q_INVOKABLE virtual QString getUserName() = 0; // unset: last component of the home folder
    Q_INVOKABLE virtual void setLogSrvURL(const QString &url) = 0;
    Q_INVOKABLE virtual QString getLogFilePath() = 0;
    // puts the bytes into RibbonXml; for windows opened later
    Q_INVOKABLE virtual void setRibbonXml(const QString &fileType, const QByteArray &xml) = 0;
    Q_INVOKABLE virtual bool isOpen() = 0;        // a document tab is open
    Q_INVOKABLE virtual QString getVersion() = 0; // productVersion()
    // sets ToolEnabled for every name of the ";" list, then sends "EnableTools" to the current frame; true
    Q_INVOKABLE virtual bool EnableTools(const QString &toolNames, int enabled) = 0;
    Q_INVOKABLE virtual bool WebOpenUrlFile(const QString &url) = 0;    // opens an address
    Q_INVOKABLE virtual bool WebOpenLocal() = 0;                        // as openFile("")
    Q_INVOKABLE virtual QString WebOpenLocalDialog() = 0;               // only asks for a path
    Q_INVOKABLE virtual bool WebOpenLocalFile(const QString &path) = 0; // and it shows when this returns
    // true when started; the end comes as OnFileDownloadFinished
    Q_INVOKABLE virtual bool WebDownLoadFile(const QString &url, const QString &fileName) = 0;
    Q_INVOKABLE virtual QString getPrinterNames() = 0; // joined by ";"
    Q_INVOKABLE virtual int GetUKeyCount() = 0;        // of the provider "ymarkcloud"
    // an index out of range gives the first; "" when none
    Q_INVOKABLE virtual QString GetUKeySN(const QString &index) = 0;
    // selects the key, reads its seals, joins their names by ";", clears the selection
    Q_INVOKABLE virtual QString GetSealNames(const QString &keySerial) = 0;
    Q_INVOKABLE virtual bool alertBlocking() = 0; // false at start
    Q_INVOKABLE virtual bool setAlertBlocking(bool on) = 0;
    Q_INVOKABLE virtual void setDropEnabled(bool on) = 0; // files dropped on the window open; true at start
    // PageBG; the current frame gets updateRibbons
    Q_INVOKABLE virtual void setSettingColor(const QString &colour) = 0;
    // opens, then sends "setSaveUrl"
    Q_INVOKABLE virtual bool opencloudFileBySaveUrl(const QString &openUrl, const QString &saveUrl) = 0;
    // mode is 1, unused
    Q_INVOKABLE virtual bool openFileByStream(const QString &name, const QByteArray &content, int mode) = 0;
    Q_INVOKABLE virtual bool SetSignCompany(const QString &text) = 0; // true
    Q_INVOKABLE virtual bool OFD2PDF(
        const QString &src, const QString &dst, int embedFonts, const QString &pages, double dpi)
        = 0;
    Q_INVOKABLE virtual bool documentConvert(const QString &src, const QString &dst,
        const QString &sourceSuffix, const QString &targetSuffix, int embedFonts, const QString &pages,
        double dpi)
        = 0;
    Q_INVOKABLE virtual bool combineOfd(
        const QString &src, const QString &dst, const QString &pages, int position)
        = 0;
    Q_INVOKABLE virtual bool converToGraySeal(const QString &src, const QString &dst) = 0;
    // kgl_generate_ofd of programPath()/libkgl.so; false without it
    Q_INVOKABLE virtual bool generateOfd(const QString &data, const QString &templ, const QString &dst) = 0;
    // deletes one regular file; false when missing
    Q_INVOKABLE virtual bool removeFile(const QString &path) = 0;

    // {"interface": name, "params": [...]} in, {"ret_code": n, "ret_msg": text} out.
    virtual QByteArray jsonCommand(const QByteArray &request) = 0;

signals:                                  // those of the child frames, passed on
    void OnOpen();                        // the document shows
    void OnFileDownloadFinished(bool ok); // after OnOpen, or when a download broke off
    void OnSave();
    void OnSaveDone();
    void OnSaveAs();
    void OnSaveAsDone();
    void OnClose();
    void OnModifyChange();
    void OnZoomChange();
    void OnPageNoChange(const QString &page);
    // The seal's place in the current provider's list, -1 when it is not there.
    void OnAddSignature(int seal);
    void OnDelSignature(int seal);
    void OnModSignature(int seal, bool valid);
    void OnAddAnnot();
    void OnDeleteAnnot();
    void OnPrintStart();
    void OnPrintEnd();
    void OnFileUploadFinished(bool ok, const QString &reply);
    void OnQuorelReadModal(bool modal);         // never emitted; hosts connect to it
    void OnDelSignatureStart(qlonglong handle); // never emitted; hosts connect to it
};

#endif
