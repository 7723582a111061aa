#ifndef DOCUMENT_MODEL_KWHTTPFILE_H
#define DOCUMENT_MODEL_KWHTTPFILE_H

#include "document/IKWHttpFile.h"

class IKWCurlManager;

// Transfers over an HTTP client of its own, so that its signals speak of its own requests. All operations of
// the interface wait for the server.
class KWHttpFile : public IKWHttpFile {
    Q_OBJECT
public:
    explicit KWHttpFile(QObject *parent);

    bool downloadFile(const QString &url, const QString &path) override;
    QBuffer *downloadToMemory(const QString &url, const QList<QPair<QString, QString>> &headers) override;
    QString fileName() override;
    int state() override;
    QByteArray data() override;
    QString reason() override;
    bool uploadFile(const QString &url, const QString &path, const QString &fileName) override;
    bool uploadFileToOfficeServer(const QString &url, const QString &path) override;
    bool uploadFileToOfficeServerByData(
        const QByteArray &data, const QString &fileName, const QString &url) override;
    QString uploadFileWithReponseByData(
        const QByteArray &data, const QString &fileName, const QString &url) override;
    QString uploadFileName() override;
    void setWorkRunner(const KWWorkRunner &runner) override;

    // Downloads while the caller goes on: dataArrived with each piece, then downloadFinished or openURLError.
    void startDownload(const QString &url, const QList<QPair<QString, QString>> &headers);
    bool grewTooLarge() const; // that is why it failed

signals:
    void dataArrived(const QByteArray &piece);

private:
    // Answers 0 or an error. The headers in the address are taken out of it.
    int upload(const QString &url, const std::function<int(const std::string &address)> &start);
    void addHeaders(const QList<QPair<QString, QString>> &headers);
    void succeeded();
    void failed();
    void progressed(int percent);

    IKWCurlManager *m_client; // null without a global manager: every transfer fails
    bool m_uploading = false;
    bool m_inPieces = false; // a download in the background
    qint64 m_received = 0;
};

#endif
