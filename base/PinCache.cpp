#include "base/PinCache.h"

#include <QJsonDocument>
#include <QJsonObject>

#include "base/UserKeyring.h"

static const char KeyName[] = "quorelreader:pins";

static QString entryName(const QString &id, int loginType)
{
    return QString::number(loginType) + QLatin1Char(':') + id;
}

static QJsonObject pins() { return QJsonDocument::fromJson(readSecret(KeyName)).object(); }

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
    return keepSecret(
        KeyName, all.isEmpty() ? QByteArray() : QJsonDocument(all).toJson(QJsonDocument::Compact));
}

bool clearPinCache() { return keepSecret(KeyName, {}); }
