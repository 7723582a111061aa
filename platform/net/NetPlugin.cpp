#include "platform/net/NetPlugin.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include <QNetworkInterface>
#include <QSaveFile>

#include "base/CJsonObject.h"
#include "base/KWFile.h"
#include "base/platform/ILocalHostNetPlugin.h"
#include "platform/softseal/Http.h"
#include "platform/softseal/SoftPlugin.h"

static const int MaxAnswer = 256 << 20; // of those that are kept in memory
static const int64_t MaxFile = int64_t(2) << 30;

class NetPlugin : public SoftPlugin<ILocalHostNetPlugin> {
public:
    NetPlugin()
        : SoftPlugin("ILocalHostNetPlugin", "HTTP")
    {
    }

    const HttpReply *request(const char *url, const char *method, const unsigned char *body, int bodyLength,
        const char *headers) override;
    int downloadProgress() override { return m_progress; }
    int downloadToFile(const char *url, const char *method, const char *body, int bodyLength,
        const char *headers, const char *path) override;
    const char *GetAllNetInfo() override;
    void stop() override { ++m_stops; }

private:
    int download(HttpExchange exchange, const QString &path);

    std::atomic<int> m_progress{ 0 };
    std::atomic<bool> m_downloading{ false };
    std::atomic<int> m_stops{ 0 }; // an exchange ends when this grows
};

static HttpExchange exchangeOf(
    const char *url, const char *method, const void *body, int bodyLength, const char *headers)
{
    HttpExchange exchange;
    exchange.url = url;
    exchange.method = method;
    exchange.headers = headers;
    if (body && bodyLength > 0)
        exchange.body = QByteArray::fromRawData(static_cast<const char *>(body), bodyLength);
    return exchange;
}

const HttpReply *NetPlugin::request(
    const char *url, const char *method, const unsigned char *body, int bodyLength, const char *headers)
{
    static thread_local HttpReply reply;
    QByteArray &answer = handedOut();
    answer.clear();
    HttpExchange exchange = exchangeOf(url, method, body, bodyLength, headers);
    exchange.receive = [&answer](const char *bytes, size_t count) {
        if (count > size_t(MaxAnswer - answer.size()))
            return false;
        answer.append(bytes, int(count));
        return true;
    };
    exchange.progress = [this, stops = m_stops.load()](const HttpTransfer &) { return m_stops == stops; };
    const int status = askHttp(exchange);
    if (status == 0)
        answer.clear();
    reply = { status, reinterpret_cast<const unsigned char *>(answer.constData()), answer.size() };
    return &reply;
}

int NetPlugin::downloadToFile(const char *url, const char *method, const char *body, int bodyLength,
    const char *headers, const char *path)
{
    if (m_downloading.exchange(true))
        return DownloadBusy;
    m_progress = 0;
    const int answer = download(exchangeOf(url, method, body, bodyLength, headers), QString::fromUtf8(path));
    m_downloading = false;
    return answer;
}

int NetPlugin::download(HttpExchange exchange, const QString &path)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        return DownloadNotWritten;
    int failure = DownloadBrokenOff;
    exchange.timeoutMs = 0;
    exchange.receive = [&](const char *bytes, size_t count) {
        const bool written = file.write(bytes, qint64(count)) == qint64(count);
        if (!written)
            failure = DownloadNotWritten;
        return written;
    };
    exchange.progress = [&, stops = m_stops.load()](const HttpTransfer &now) {
        if (m_stops != stops)
            failure = DownloadStopped;
        else if (std::max(now.received, now.toReceive) > MaxFile)
            failure = DownloadTooLarge;
        else if (now.toReceive > 0)
            m_progress = int(now.received * 100 / now.toReceive);
        return failure == DownloadBrokenOff;
    };
    const int status = askHttp(exchange);
    if (status == 200 && !commitWhole(&file))
        return DownloadNotWritten;
    if (status == 200)
        m_progress = 100;
    return status > 0 ? status : failure;
}

const char *NetPlugin::GetAllNetInfo()
{
    neb::CJsonObject data("[]"), answer{ { "code", "0" } };
    for (const QNetworkInterface &card : QNetworkInterface::allInterfaces()) {
        if (card.flags() & QNetworkInterface::IsLoopBack)
            continue;
        QString ip;
        for (const QNetworkAddressEntry &entry : card.addressEntries()) {
            if (ip.isEmpty() && entry.ip().protocol() == QAbstractSocket::IPv4Protocol)
                ip = entry.ip().toString();
        }
        data.Add(neb::CJsonObject{ { "name", card.name().toStdString() },
            { "mac", card.hardwareAddress().toStdString() }, { "ip", ip.toStdString() } });
    }
    answer.Add("data", data);
    handedOut() = QByteArray::fromStdString(answer.ToString());
    return handedOut().constData();
}

IPlugin *GetPlugin(const char *interfaceName)
{
    static auto *plugin = new NetPlugin; // callers' threads may outlive main()
    return interfaceName && strcmp(interfaceName, plugin->GetName()) == 0 ? plugin : nullptr;
}
