#include "programs/yPlatformUpdate/UpdateManager.h"

#include <cstdlib>

#include <QCryptographicHash>
#include <QFile>
#include <QStringList>
#include <QSysInfo>

#include "base/CJsonObject.h"
#include "base/KWText.h"
#include "base/KWXmlConfig.h"
#include "base/platform/ILocalHostNetPlugin.h"
#include "programs/common/ServiceCertificate.h"
#include "programs/yPlatformUpdate/UpdateServer.h"
#include "programs/yPlatformUpdate/yLog.h"

static const int KeySize = 16;

static QString textOf(const neb::CJsonObject &object, const char *key)
{
    return QString::fromStdString(object(key));
}

static QString withoutLastSlash(const QString &address)
{
    return address.endsWith(QLatin1Char('/')) ? address.chopped(1) : address;
}

QString UpdateManager::readConfig(const char *section, const char *key)
{
    return QString::fromStdString(platformSettings().value(section, key));
}

QStringList UpdateManager::runningSystem()
{
    QString cpu = QSysInfo::buildCpuArchitecture();
    if (cpu == QLatin1String("x86_64") || cpu == QLatin1String("i386"))
        cpu = QStringLiteral("x86");
    else if (cpu == QLatin1String("arm64"))
        cpu = QStringLiteral("arm");
    return { QSysInfo::kernelType(), cpu, QString::number(QSysInfo::WordSize) };
}

UpdateManager::UpdateManager(const UpdateSettings &settings, QObject *parent)
    : QObject(parent)
    , m_settings(settings)
{
}

void UpdateManager::stop()
{
    m_stopped = true;
    if (ILocalHostNetPlugin *plugin = GetLocalHostNetPlugin())
        plugin->stop();
}

// ---- the service's certificate ----

static QByteArray GetSSLSHA256()
{
    QByteArray digest(32, '\0'); // without a certificate
    QFile file(serviceFile(ServiceFile::Certificate));
    if (file.open(QIODevice::ReadOnly))
        digest = QCryptographicHash::hash(file.readAll(), QCryptographicHash::Sha256);
    return digest.toBase64();
}

QByteArray UpdateManager::getCloudSSL(const QString &server)
{
    if (server.isEmpty() || m_settings.requestKey.size() != KeySize || m_stopped)
        return {};
    const QString url = server + QStringLiteral("/client/platform/ssl");
    const QByteArray body = "{\"pemHash\":\"" + GetSSLSHA256() + "\"}";
    const QByteArray reply = PostrequestUrl(url, encipher(m_settings.requestKey, body));
    Y_DEBUG(QStringLiteral("REQUEST:\n") + withoutLogin(url)); // the reply holds a private key
    return decipher(m_settings.requestKey, reply);
}

bool UpdateManager::checkSSL()
{
    Y_SPAN;
    const QString byDefault = withoutLastSlash(m_settings.defaultServer);
    neb::CJsonObject reply;
    if (!reply.Parse(getCloudSSL(byDefault).toStdString())) {
        const QString server = withoutLastSlash(readConfig("Global", "Server"));
        if (server == byDefault || !reply.Parse(getCloudSSL(server).toStdString()))
            return false;
    }
    if (textOf(reply, "code") != QLatin1String("0")) {
        Y_ERROR(QStringLiteral("code is not zero!"));
        return false;
    }
    neb::CJsonObject data;
    reply.Get("data", data);
    const QByteArray certificate = QByteArray::fromBase64(textOf(data, "pem").toLatin1());
    const QByteArray key = QByteArray::fromBase64(textOf(data, "key").toLatin1());
    if (!isServicePair(certificate, key)) { // half of one would leave the service without any
        Y_ERROR(QStringLiteral("no certificate with its key!"));
        return false;
    }
    return writeServiceCertificate(certificate, key);
}

// ---- newer releases ----

QByteArray UpdateManager::getCloudSoftware(bool silent)
{
    const QString server = withoutLastSlash(readConfig("Global", "Server"));
    if (server.isEmpty() || m_settings.requestKey.size() != KeySize) {
        m_problem = QStringLiteral("尚未设置更新服务器");
        return {};
    }
    const QByteArray keys = QByteArray::fromBase64(readConfig("Global", "AppKey").toLatin1());
    const QByteArray body = "{\"appKeys\":" + (keys.isEmpty() ? QByteArray("[\"\"]") : keys) + "}";
    const QStringList system = runningSystem();
    const QString url = server
        + QStringLiteral("/client/platform/upgrade?os=%1&cpu=%2&bit=%3&type=%4")
              .arg(system[0], system[1], system[2])
              .arg(silent ? 0 : 1);
    const QByteArray reply = m_stopped ? QByteArray()
                                       : PostrequestUrl(url, encipher(m_settings.requestKey, body));
    Y_DEBUG(QStringLiteral("url:") + withoutLogin(url));
    if (reply.isEmpty()) {
        Y_DEBUG(QStringLiteral("dataisEmpty"));
        m_problem = QStringLiteral("无法连接更新服务器");
        return {};
    }
    if (reply.startsWith('{')) {
        Y_DEBUG(QStringLiteral("unencrypted"));
        return reply;
    }
    return decipher(m_settings.requestKey, reply);
}

static bool isVersion(const QString &text) { return text.count(QLatin1Char('.')) == 3; }

bool UpdateManager::checkVersion(bool silent)
{
    Y_SPAN;
    m_problem.clear();
    const QByteArray text = getCloudSoftware(silent);
    if (!m_problem.isEmpty())
        return false;
    m_problem = QStringLiteral("更新服务器的答复无法识别");
    neb::CJsonObject reply, data;
    if (!reply.Parse(text.toStdString()) || textOf(reply, "code") != QLatin1String("0")) {
        Y_ERROR(QStringLiteral("code is not zero!"));
        // A good one stays out of the log: it may hold a login for the package.
        Y_DEBUG(QStringLiteral("raw:") + QString::fromUtf8(text));
        return false;
    }
    reply.Get("data", data);
    m_versionRemote = textOf(data, "version");
    m_packageUrl = textOf(data, "url");
    m_packageMessage = textOf(data, "remark");
    if (!m_versionRemote.isEmpty() && !isVersion(m_versionRemote))
        return false;
    m_problem.clear();
    const QString local = readConfig("Global", "Version");
    if (m_versionRemote.isEmpty() || !compareVersion(local, m_versionRemote))
        return false;
    Y_DEBUG(QStringLiteral(" versionRemote: ") + m_versionRemote);
    Y_DEBUG(QStringLiteral(" VersionLocal: ") + local);
    Y_DEBUG(QStringLiteral(" packageUrl: ") + withoutLogin(m_packageUrl));
    Y_DEBUG(QStringLiteral(" packageMessage: ") + m_packageMessage);
    return true;
}

bool UpdateManager::compareVersion(const QString &oldVersion, const QString &newVersion)
{
    Y_DEBUG(QStringLiteral(" oldVersion: ") + oldVersion);
    Y_DEBUG(QStringLiteral(" newVersion: ") + newVersion);
    if (!isVersion(oldVersion) || !isVersion(newVersion))
        return false;
    const QStringList oldParts = oldVersion.split(QLatin1Char('.')),
                      newParts = newVersion.split(QLatin1Char('.'));
    for (int i = 0; i < oldParts.size(); ++i) {
        const long long before = atoll(oldParts[i].toLatin1().constData());
        const long long after = atoll(newParts[i].toLatin1().constData());
        if (before != after) {
            Y_DEBUG(after > before ? QStringLiteral("hasnewversion") : QStringLiteral("nonewversion"));
            return after > before;
        }
    }
    Y_DEBUG(QStringLiteral("sameversion"));
    return false;
}
