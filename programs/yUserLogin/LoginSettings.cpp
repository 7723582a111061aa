/*
 * Reads and writes single settings by key in two configurations, the login's own file and the
 * platform's, and converts between QString and std::string on the way.
 */
#include "programs/yUserLogin/LoginSettings.h"

#include "base/KWPaths.h"
#include "base/KWXmlConfig.h"

static const char loginSection[] = "QuorelReaderXML", platformSection[] = "Global";

// Built anew for each call, so nothing is held here between a read and a write.
static KWXmlConfig loginFile()
{
    return KWXmlConfig(userCfgFile(QStringLiteral("addons/Quorel.OFDSealKit/OFDSealKitConfig.dll")),
        QStringLiteral("Quorel"));
}

QString loginSetting(const char *key) { return QString::fromStdString(loginFile().value(loginSection, key)); }

void keepLoginSetting(const char *key, const QString &value)
{
    loginFile().setValue(loginSection, key, value.toStdString());
}

QString platformSetting(const char *key)
{
    return QString::fromStdString(platformSettings().value(platformSection, key));
}

void keepPlatformSetting(const char *key, const QString &value)
{
    platformSettings().setValue(platformSection, key, value.toStdString());
}
