// The main window: title bar with the document tabs above a stack of pages.
#ifndef READER_MAINFRAME_KWMAINFRAME_H
#define READER_MAINFRAME_KWMAINFRAME_H

#include <memory>
#include <optional>

#include <QPointer>
#include <QSet>

#include "ui/frame/IKWMainWindow.h"

class IKWDocument;
class KWGlobalManager;
class KWHomePage;
class KWNavigationBar;
class KWOpening;
class KWSetting;
class KWTitleBarTabItem;
class OpeningPage;
class QSessionManager;
class QStackedWidget;

class KWMainFrame : public IKWMainWindow {
    Q_OBJECT
public:
    KWMainFrame(KWGlobalManager *manager, QWidget *parent, bool embedded);
    ~KWMainFrame() override;

    void dropDocuments(); // closes every document without a question

    IKWGlobalManager *globalManager() override;
    IKWFramesManager *framesManager() override;
    IKWSetting *setting() override;
    bool isEmbedded() override { return m_embedded; }
    IKWChildFrame *homePage() override;
    QWidget *pageArea() override;
    void addChildFrame(IKWChildFrame *frame, bool show) override;
    bool addTabFlags(IKWChildFrame *frame, int flags) override;
    IKWChildFrame *findChildFrame(const QString &name) override;
    IKWChildFrame *currentChildFrame() override;
    void nextTab(bool backward = false) override;
    void setTitle(const QString &text) override;
    KWTitleBar *titleBar() override { return m_titleBar; }
    void onChildFrameClosed(IKWChildFrame *frame, bool closed) override;
    QVariant invoke(const QString &name, const QVariantList &args = {}) override;
    QByteArray jsonCommand(const QByteArray &request) override;

    // For hosts: KWMainFrame_Host.cpp.
    bool openFile(const QString &path) override;
    void openFiles(const QStringList &paths) override;
    bool printFile(const QString &docName, bool gray) override;
    void showTitle(bool show) override;
    void setCompositeEnable(const QString &name, bool enable) override;
    void setCompositeVisible(const QString &name, bool visible) override;
    void setViewPreference(const QString &key, const QString &value) override;
    bool setUserName(const QString &name) override;
    QString getUserName() override;
    void setLogSrvURL(const QString &url) override;
    QString getLogFilePath() override;
    void setRibbonXml(const QString &fileType, const QByteArray &xml) override;
    bool isOpen() override;
    QString getVersion() override;
    bool EnableTools(const QString &toolNames, int enabled) override;
    bool WebOpenUrlFile(const QString &url) override;
    bool WebOpenLocal() override;
    QString WebOpenLocalDialog() override;
    bool WebOpenLocalFile(const QString &path) override;
    bool WebDownLoadFile(const QString &url, const QString &fileName) override;
    QString getPrinterNames() override;
    int GetUKeyCount() override;
    QString GetUKeySN(const QString &index) override;
    QString GetSealNames(const QString &keySerial) override;
    bool alertBlocking() override { return m_alertBlocking; }
    bool setAlertBlocking(bool on) override { return m_alertBlocking = on; }
    void setDropEnabled(bool on) override;
    void setSettingColor(const QString &colour) override;
    bool opencloudFileBySaveUrl(const QString &openUrl, const QString &saveUrl) override;
    bool openFileByStream(const QString &name, const QByteArray &content, int mode) override;
    bool SetSignCompany(const QString &text) override;
    bool OFD2PDF(
        const QString &src, const QString &dst, int embedFonts, const QString &pages, double dpi) override;
    bool documentConvert(const QString &src, const QString &dst, const QString &sourceSuffix,
        const QString &targetSuffix, int embedFonts, const QString &pages, double dpi) override;
    bool combineOfd(const QString &src, const QString &dst, const QString &pages, int position) override;
    bool converToGraySeal(const QString &src, const QString &dst) override;
    bool generateOfd(const QString &data, const QString &templ, const QString &dst) override;
    bool removeFile(const QString &path) override;

protected:
    bool event(QEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    bool isPlainSuccess(bool done);
    KWNavigationBar *tabs() const;
    KWTitleBarTabItem *tabOf(IKWChildFrame *frame) const;
    IKWChildFrame *frameAt(int index) const; // of a tab
    void onCurrentTab(int index);
    void onTabRemoved(int index, bool &remove);
    void endSession(QSessionManager &session);
    void nameTabs();
    void refreshTab(IKWChildFrame *frame);
    void showTabMenu(int index, const QPoint &pos);
    void removePage(IKWChildFrame *frame);
    IKWChildFrame *unsettledFrame() const;
    void updateCurrentFrame(); // its ribbon and panels, after a setting changed

    // Opening: KWMainFrame_Open.cpp.
    QStringList askForFiles(bool several);
    bool isFull() const;
    bool showOpenDocument(const QString &name);
    IKWDocument *documentOf(IKWChildFrame *frame);
    bool showsItsFile(IKWChildFrame *frame); // as it is now
    bool showFrame(const QString &name);
    bool openOne(const QString &path, bool waits); // until it shows; else true: it is on its way
    std::optional<bool> answerOpen(
        const QString &name, bool waits); // it is the current one; none: read it anew
    bool openDocument(const QString &name, const QByteArray *content);
    bool openFromDrive(const QString &name, bool waits);
    void showArrived();
    bool showOpened(
        const QString &name, const std::shared_ptr<KWOpening> &opening, const QPointer<OpeningPage> &page);
    void dropPage(const QPointer<OpeningPage> &page);
    bool showDocument(
        const QString &name, IKWDocument *document, int status, const QPointer<OpeningPage> &page = nullptr);
    bool offerToForget(const QString &name); // a recent file that is gone; false: it is none
    bool tellFull();
    bool openWithPlugins(const QString &path);
    bool decrypt(IKWDocument *document, const QString &path);
    void offerReload(); // of the current document, when its file has changed
    void offerReloadOf(IKWChildFrame *frame);
    void reload(IKWChildFrame *frame, IKWDocument *document);
    bool tellFailure(const QString &text, const QString &title = QString()); // always false

    // Requests by name and dialogs: KWMainFrame_Invoke.cpp.
    bool showSettings(QStringList providers); // none: all
    bool openAddress();
    bool uploadToCloud(const QString &name, const QString &fileId, const QByteArray &content);

    QStringList keys(); // serial numbers of the provider "ymarkcloud"

    KWGlobalManager *m_manager;
    KWSetting *m_setting;
    KWTitleBar *m_titleBar;
    QStackedWidget *m_pages;
    KWHomePage *m_home;
    const bool m_embedded;
    bool m_alertBlocking = false;
    QString m_userName;
    QStringList m_toOpen; // waits for a dialog, or for the file before
    bool m_opensFiles = false;
    QPointer<IKWChildFrame> m_giving;          // its place to the next one
    QPointer<IKWChildFrame> m_closingWaitsFor; // the window goes on closing when this tab has its answer
    QSet<IKWChildFrame *> m_settled;           // tabs that need no question more before the window closes
};

#endif
