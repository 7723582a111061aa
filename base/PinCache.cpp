#include "base/PinCache.h"

#include <QJsonDocument>
#include <QJsonObject>

#include "base/KWSecret.h"
#include "base/UserKeyring.h"

static const char KeyName[] = "quorelreader:pins";

static QString entryName(const QString &id, int loginType)
{
    return QString::number(loginType) + QLatin1Char(':') + id;
}

static QJsonObject pins()
{
    const KWSecret kept(readSecret(KeyName));
    return QJsonDocument::fromJson(kept.bytes()).object();
}

QString readPinCache(const QString &id, int loginType)
{
    return pins().value(entryName(id, loginType)).toString();
}

bool savePinCache(const QString &id, const QString &pin, int loginType)
{
    QJsonObject all = pins();
    if (pin.isEmpty())
        all.remove(entryName(id, loginType));
    else
        all.insert(entryName(id, loginType), pin);
    const KWSecret text(all.isEmpty() ? QByteArray() : QJsonDocument(all).toJson(QJsonDocument::Compact));
    return keepSecret(KeyName, text.bytes());
}

void forgetRefusedPin(const QString &id, const QString &pin, int loginType)
{
    if (!pin.isEmpty() && readPinCache(id, loginType) == pin)
        savePinCache(id, QString(), loginType);
}

bool clearPinCache() { return keepSecret(KeyName, {}); }
