#include "platform/net/NetPlugin.h"

#include <atomic>
#include <cstring>

#include <QNetworkInterface>
#include <QSaveFile>

#include <nlohmann/json.hpp>

#include "base/KWFile.h"
#include "base/platform/ILocalHostNetPlugin.h"
#include "platform/softseal/Http.h"
#include "platform/softseal/SoftPlugin.h"

static const int MaxAnswer = 256 << 20; // of those that are kept in memory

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

private:
    std::atomic<int> m_progress{ 0 };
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
    const int status = exchangeHttp(exchange);
    if (status == 0)
        answer.clear();
    reply = { status, reinterpret_cast<const unsigned char *>(answer.constData()), answer.size() };
    return &reply;
}

int NetPlugin::downloadToFile(const char *url, const char *method, const char *body, int bodyLength,
    const char *headers, const char *path)
{
    m_progress = 0;
    QSaveFile file(QString::fromUtf8(path));
    if (!file.open(QIODevice::WriteOnly))
        return -1;
    HttpExchange exchange = exchangeOf(url, method, body, bodyLength, headers);
    exchange.timeoutMs = 0;
    exchange.receive = [&file](const char *bytes, size_t count) {
        return file.write(bytes, qint64(count)) == qint64(count);
    };
    exchange.progress = [this](int percent) { m_progress = percent; };
    const int status = exchangeHttp(exchange);
    if (status == 200 && !commitWhole(&file))
        return -1;
    if (status == 200)
        m_progress = 100;
    return status > 0 ? status : -1;
}

const char *NetPlugin::GetAllNetInfo()
{
    nlohmann::ordered_json data = nlohmann::ordered_json::array();
    for (const QNetworkInterface &card : QNetworkInterface::allInterfaces()) {
        if (card.flags() & QNetworkInterface::IsLoopBack)
            continue;
        QString ip;
        for (const QNetworkAddressEntry &entry : card.addressEntries()) {
            if (ip.isEmpty() && entry.ip().protocol() == QAbstractSocket::IPv4Protocol)
                ip = entry.ip().toString();
        }
        data.push_back({ { "name", card.name().toStdString() },
            { "mac", card.hardwareAddress().toStdString() }, { "ip", ip.toStdString() } });
    }
    handedOut() = QByteArray::fromStdString(
        nlohmann::ordered_json{ { "code", "0" }, { "data", data } }.dump());
    return handedOut().constData();
}

IPlugin *GetPlugin(const char *interfaceName)
{
    static auto *plugin = new NetPlugin; // callers' threads may outlive main()
    return interfaceName && strcmp(interfaceName, plugin->GetName()) == 0 ? plugin : nullptr;
}
