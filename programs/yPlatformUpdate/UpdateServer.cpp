#include "programs/yPlatformUpdate/UpdateServer.h"

#include <QLibrary>

#include "base/KWPaths.h"
#include "base/platform/ILocalHostNetPlugin.h"
#include "crypto/sm4crypto.h"
#include "programs/yPlatformUpdate/yLog.h"

ILocalHostNetPlugin *GetLocalHostNetPlugin()
{
    static ILocalHostNetPlugin *const plugin = [] {
        QLibrary library(getInstallPath() + QStringLiteral("/bin/UtilityPlugin"));
        const auto getPlugin = reinterpret_cast<IPlugin *(*)(const char *)>(library.resolve("GetPlugin"));
        if (!getPlugin)
            Y_ERROR(library.errorString());
        return static_cast<ILocalHostNetPlugin *>(getPlugin ? getPlugin("ILocalHostNetPlugin") : nullptr);
    }();
    return plugin;
}

using Sm4Function = bool (*)(const sm4crypto *, const unsigned char *, size_t, sm4_bytes *);

static QByteArray run(Sm4Function function, const QByteArray &key, const QByteArray &bytes)
{
    sm4crypto crypto;
    crypto.chained = false;
    crypto.wk.assign(key.begin(), key.end());
    sm4_bytes result;
    if (!function(&crypto, reinterpret_cast<const uchar *>(bytes.constData()), size_t(bytes.size()), &result))
        return {};
    return QByteArray(reinterpret_cast<const char *>(result.data()), int(result.size()));
}

QByteArray encipher(const QByteArray &key, const QByteArray &text)
{
    return run(sm4crypto_encrypt, key, text);
}
QByteArray decipher(const QByteArray &key, const QByteArray &bytes)
{
    return run(sm4crypto_decrypt, key, bytes);
}

QByteArray PostrequestUrl(const QString &url, const QByteArray &body)
{
    Y_SPAN;
    ILocalHostNetPlugin *plugin = GetLocalHostNetPlugin();
    if (url.isEmpty() || !plugin)
        return {};
    const HttpReply *reply = plugin->request(url.toUtf8().constData(), "POST",
        reinterpret_cast<const uchar *>(body.constData()), body.size(),
        "Content-Type: application/json; charset=utf-8\r\nAccept: application/json\r\n");
    return QByteArray(reinterpret_cast<const char *>(reply->body), reply->length);
}
