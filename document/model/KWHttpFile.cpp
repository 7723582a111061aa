/*
 * Runs downloads and uploads through one HTTP client and passes the client's signals on as those
 * of the public interface. The client reports success, failure and progress alike for both
 * directions, so m_uploading, set before a transfer starts, decides which signal goes out.
 * Transfers share the client and these flags, so one must end before the next begins. Without a
 * client, calls answer with a failure or an empty value.
 */
#include "document/model/KWHttpFile.h"

#include <QFileInfo>
#include <QPointer>
#include <QVariant>

#include "base/IKWCurlManager.h"
#include "base/IKWGlobalManager.h"
#include "base/KWLog.h"
#include "base/KWText.h"

KWHttpFile::KWHttpFile(QObject *parent)
    : IKWHttpFile(parent)
    , m_client(kwGlobal() ? kwGlobal()->newCurlManager(this) : nullptr)
{
    if (!m_client)
        return;
    connect(m_client, &IKWCurlManager::RequestSuccess, this, &KWHttpFile::succeeded);
    connect(m_client, &IKWCurlManager::RequestError, this, &KWHttpFile::failed);
    connect(m_client, &IKWCurlManager::Progress, this, &KWHttpFile::progressed);
    // Counts the bytes handed on, so that succeeded() can tell what is still left in the buffer.
    connect(m_client, &IKWCurlManager::DataArrived, this, [this](const QByteArray &piece) {
        m_received += piece.size();
        emit dataArrived(piece);
    });
}

void KWHttpFile::succeeded()
{
    if (m_uploading) {
        emit uploadURLFinished();
        emit uploadURLReponse(m_client->responseText());
        return;
    }
    if (m_inPieces) { // a client that hands out no pieces has all in its buffer
        // If 300 of 1000 bytes came as pieces, the last 700 go out here; with an empty buffer
        // nothing does. This has to come before downloadFinished, which tells listeners that they
        // have all.
        const QByteArray rest = data().mid(int(m_received));
        if (!rest.isEmpty())
            emit dataArrived(rest);
    }
    emit downloadFinished();
}

void KWHttpFile::failed()
{
    if (m_uploading)
        emit uploadURLError();
    else
        emit openURLError();
}

void KWHttpFile::progressed(int percent)
{
    if (m_uploading)
        emit uploadProgress(percent);
    else
        emit downloadProgress(percent);
}

void KWHttpFile::addHeaders(const QList<QPair<QString, QString>> &headers)
{
    for (const auto &header : headers)
        m_client->addHeader(header.first.toStdString(), header.second.toStdString());
}

// Logs how a transfer ended.
static bool finished(const char *name, int result)
{
    // Zero is success. Callers pass -1 when there is no client, which is logged and answered as a
    // failure.
    if (result == 0)
        KW_DEBUG(KWLogFileOperator, QStringLiteral("%1 OK").arg(QLatin1String(name)));
    else
        KW_DEBUG(KWLogFileOperator, QStringLiteral("%1 Fail error:%2").arg(QLatin1String(name)).arg(result));
    return result == 0;
}

bool KWHttpFile::downloadFile(const QString &url, const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("downloadFile Start(%1,%2)").arg(url, path));
    m_uploading = m_inPieces = false;
    return finished("downloadFile",
        m_client ? m_client->downloadToFile(url.toStdString(), path.toStdString(), false) : -1);
}

QBuffer *KWHttpFile::downloadToMemory(const QString &url, const QList<QPair<QString, QString>> &headers)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("downloadFile Start(%1)").arg(url));
    // Both flags still hold the values of the transfer before, so they are reset even for a plain
    // download.
    m_uploading = m_inPieces = false;
    if (!m_client)
        return nullptr;
    addHeaders(headers);
    return m_client->downloadToMemory(url.toStdString(), false);
}

void KWHttpFile::startDownload(const QString &url, const QList<QPair<QString, QString>> &headers)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("downloadFile Start(%1)").arg(url));
    m_uploading = false;
    m_inPieces = true;
    // A count left from an earlier download would make succeeded() skip the start of what remains.
    m_received = 0;
    if (!m_client) {
        // Emitted before this call returns, so listeners must be connected before startDownload.
        emit openURLError();
        return;
    }
    addHeaders(headers);
    m_client->setProperty("piecesOnly", true); // the document keeps them
    // The last argument is true here alone: the call returns while the transfer runs.
    m_client->downloadToMemory(url.toStdString(), true);
}

QString KWHttpFile::fileName()
{
    return m_client ? QString::fromUtf8(m_client->downloadFileName()) : QString();
}

// A property that was never set reads as false, so this is true only once the property is set on
// the client.
bool KWHttpFile::grewTooLarge() const { return m_client && m_client->property("tooLarge").toBool(); }

QString KWHttpFile::reason() { return m_client ? m_client->property("reason").toString() : QString(); }

int KWHttpFile::state() { return m_client ? m_client->state() : 2; }

QByteArray KWHttpFile::data()
{
    const QBuffer *buffer = m_client ? m_client->memoryBuffer() : nullptr;
    return buffer ? buffer->data() : QByteArray();
}

void KWHttpFile::setWorkRunner(const KWWorkRunner &runner)
{
    if (m_client)
        m_client->setWorkRunner(runner);
}

int KWHttpFile::upload(const QString &url, const std::function<int(const std::string &address)> &start)
{
    // Set before the start, since signals can come while start() still waits. It stays set until
    // the next download.
    m_uploading = true;
    if (!m_client)
        return -1;
    QString address = url;
    // takeHeaders changes the address, so it must run before the address is passed on.
    addHeaders(takeHeaders(&address));
    // Reached only with a client, so the callers' lambdas use m_client without a test.
    return start(address.toStdString());
}

bool KWHttpFile::uploadFile(const QString &url, const QString &path, const QString &fileName)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("uploadFile Start(%1,%2,%3)").arg(url, path, fileName));
    const QString name = fileName.isEmpty() ? QFileInfo(path).fileName() : fileName;
    return finished("uploadFile", upload(url, [&](const std::string &address) {
        return m_client->uploadFile(path.toStdString(), address, name.toStdString(), false);
    }));
}

bool KWHttpFile::uploadFileToOfficeServer(const QString &url, const QString &path)
{
    return uploadFile(url, path, QString());
}

bool KWHttpFile::uploadFileToOfficeServerByData(
    const QByteArray &data, const QString &fileName, const QString &url)
{
    KW_DEBUG(
        KWLogFileOperator, QStringLiteral("uploadFileToOfficeServerByData Start(%1,%2)").arg(fileName, url));
    return finished("uploadFileToOfficeServerByData", upload(url, [&](const std::string &address) {
        return m_client->uploadData(address, fileName.toStdString(), data.constData(), data.size(), false);
    }));
}

QString KWHttpFile::uploadFileWithReponseByData(
    const QByteArray &data, const QString &fileName, const QString &url)
{
    const QPointer<KWHttpFile> alive(this); // a listener may tell the user, who closes the window
    uploadFileToOfficeServerByData(data, fileName, url);
    // alive is tested first: m_client is a member of this object and must not be read once the
    // object is gone.
    return alive && m_client ? QString::fromUtf8(m_client->responseText()) : QString();
}

QString KWHttpFile::uploadFileName()
{
    return m_client ? QString::fromUtf8(m_client->uploadFileName()) : QString();
}
