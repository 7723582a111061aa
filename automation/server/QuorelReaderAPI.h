// The reader as other programs drive it: a widget that holds a reader's main window, and calls by name.
#ifndef AUTOMATION_SERVER_QUORELREADERAPI_H
#define AUTOMATION_SERVER_QUORELREADERAPI_H

#include <QPointer>

#include "automation/component/KWComponentServer.h"

class IKWChildFrame;
class IKWMainWindow;
class KWBusyMark;
struct ReaderMethod;

class QuorelReaderAPI : public KWServedObject {
    Q_OBJECT
    Q_CLASSINFO("ClassID", "{F914F684-9AE9-4564-BF3E-9596E97A65B0}")
    Q_CLASSINFO("InterfaceID", "{896BC82C-EB4D-4856-A246-52E6F232E788}")
    Q_CLASSINFO("EventsID", "{31E1E8E5-7618-45D7-8170-5AA30A50230D}")
public:
    QuorelReaderAPI();
    ~QuorelReaderAPI() override;

    static KWComponentClass type(); // what other programs may call

    // One of its methods, or, for callers in this process, any operation of the main window or command of
    // the document that shows. Without that window or document the answer is invalid.
    QVariant call(const QString &method, const QVariantList &arguments) override;
    bool asksElsewhere() override;
    void giveUp() override;

    // Methods of the object itself, reached through call().
    Q_INVOKABLE QString getPluginVersion();
    Q_INVOKABLE bool openFile(const QString &path, bool readOnly);
    Q_INVOKABLE bool closeFile();
    Q_INVOKABLE void setRibbonXml(const QString &fileType, const QByteArray &xml);
    Q_INVOKABLE QString getSystemDir(int type);
    Q_INVOKABLE double getLocalFileSize(const QString &path);
    Q_INVOKABLE void setBusyMarkVisible(bool visible, const QString &text);
    Q_INVOKABLE bool Alert(const QString &text);
    Q_INVOKABLE bool SetFieldByName(const QString &name, const QString &value);
    Q_INVOKABLE QString GetFieldByName(const QString &name);
    Q_INVOKABLE QString getAppKey();
    Q_INVOKABLE void setAppKey(const QString &key);
    // What the call before had to say to a user, where none was.
    Q_INVOKABLE QString getLastMessage();
    // For callers in this process alone.
    Q_INVOKABLE void aboutQt();
    Q_INVOKABLE void setPluginText(const QString &text) { setProperty("pluginText", text); }
    Q_INVOKABLE void setNativeParent(qulonglong window, int unused);
    Q_INVOKABLE bool showReader(const QString &text);
    Q_INVOKABLE void setPluginVisible(bool visible);
    Q_INVOKABLE void setValidPeriod(const QString &start, const QString &end);
    Q_INVOKABLE bool openFileByStream(const QString &name, const QString &content);

signals: // their order gives them their numbers
    void OnOpen();
    void OnSave();
    void OnSaveDone();
    void OnSaveAs();
    void OnSaveAsDone();
    void OnClose();
    void OnModifyChange();
    void OnZoomChange();
    void OnAddSignature(int index);
    void OnDelSignature(int index);
    void OnPageNoChange(const QString &status);
    void OnPrintStart();
    void OnPrintEnd();
    void OnPulginCreated(); // once, when the reader is ready
    void OnFileDownloadFinished(bool success);
    void OnFileUploadFinished(bool success, const QString &response);

protected:
    bool event(QEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    void mousePressEvent(QMouseEvent *) override { }
    void mouseReleaseEvent(QMouseEvent *) override { }
    void mouseMoveEvent(QMouseEvent *) override { }
    void resizeEvent(QResizeEvent *event) override;

private:
    QVariant carryOut(const QString &name, const ReaderMethod &method, const QVariantList &arguments);
    // That a call works on, whichever shows: its user may look at another one, or have closed it.
    IKWChildFrame *document() const;
    void mean(IKWChildFrame *opened); // from now on

    IKWMainWindow *m_reader = nullptr; // null when the reader could not start
    // By this host, which has not closed them: its calls mean the last one. Without any it leaves that to its
    // user, and means what he sees.
    QVector<QPointer<IKWChildFrame>> m_opened;
    // The file that it named last, and what stood in the way: then its calls mean no document that shows.
    QString m_wanted, m_whyNot;
    int m_named = 0; // files that were to be opened
    QPointer<KWBusyMark> m_busy;
};

#endif
