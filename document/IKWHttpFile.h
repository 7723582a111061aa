#ifndef DOCUMENT_IKWHTTPFILE_H
#define DOCUMENT_IKWHTTPFILE_H

#include "base/KWExport.h"
#include "base/KWProgress.h"
#include <QByteArray>
#include <QList>
#include <QObject>
#include <QPair>
#include <QString>

class QBuffer;

// One file on its way from or to a server. The signals speak of this transfer's own requests only.
class KW_EXPORT IKWHttpFile : public QObject {
    Q_OBJECT
public:
    explicit IKWHttpFile(QObject *parent)
        : QObject(parent)
    {
    }

    virtual bool downloadFile(const QString &url, const QString &path) = 0;
    // the caller's; null on failure
    virtual QBuffer *downloadToMemory(const QString &url, const QList<QPair<QString, QString>> &headers) = 0;
    virtual QString fileName() = 0; // as the last download reported it
    virtual int state() = 0;        // 0 prepared, 1 running, 2 failed, 3 done, 11 being set up
    virtual QByteArray data() = 0;
    virtual QString reason() = 0; // why the last transfer failed, for users; may be empty
    // empty name: the file's own
    virtual bool uploadFile(const QString &url, const QString &path, const QString &fileName) = 0;
    virtual bool uploadFileToOfficeServer(const QString &url, const QString &path) = 0;
    virtual bool uploadFileToOfficeServerByData(
        const QByteArray &data, const QString &fileName, const QString &url)
        = 0;
    // the server's answer
    virtual QString uploadFileWithReponseByData(
        const QByteArray &data, const QString &fileName, const QString &url)
        = 0;
    virtual QString uploadFileName() = 0;
    virtual void setWorkRunner(const KWWorkRunner &runner) = 0; // lets the window go on while this waits

signals:
    void openURLError();
    void downloadProgress(int percent);
    void downloadFinished();
    void uploadURLError();
    void uploadProgress(int percent);
    void uploadURLFinished();
    void uploadURLReponse(const QByteArray &answer);
};

#endif
