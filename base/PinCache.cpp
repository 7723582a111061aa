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

static bool keep(const QJsonObject &all)
{
    const KWSecret text(all.isEmpty() ? QByteArray() : QJsonDocument(all).toJson(QJsonDocument::Compact));
    return keepSecret(KeyName, text.bytes());
}

bool savePinCache(const QString &id, const QString &pin, int loginType)
{
    QJsonObject all = pins();
    if (pin.isEmpty())
        all.remove(entryName(id, loginType));
    else
        all.insert(entryName(id, loginType), pin);
    return keep(all);
}

void changeRememberedPin(const QString &id, const QString &before, const QString &now, int loginType)
{
    QJsonObject all = pins();
    const QString own = entryName(id, loginType);
    const bool isRemembered = all.contains(own);
    for (const QString &name : all.keys())
        if (all.value(name).toString() == before)
            all.remove(name);
    if (isRemembered)
        all.insert(own, now);
    keep(all);
}

void forgetRefusedPin(const QString &id, const QString &pin, int loginType)
{
    if (!pin.isEmpty() && readPinCache(id, loginType) == pin)
        savePinCache(id, QString(), loginType);
}

bool clearPinCache()
{
    QJsonObject all = pins();
    const QString ofProviders = entryName(QString(), 2);
    for (const QString &name : all.keys())
        if (!name.startsWith(ofProviders))
            all.remove(name);
    return keep(all);
}
