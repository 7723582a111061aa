#include "programs/yPlatformTools/InstalledSettings.h"

#include <QDesktopServices>
#include <QUrl>

#include "base/KWPaths.h"
#include "base/KWText.h"
#include "base/KWXmlConfig.h"

static KWXmlConfig settings()
{
    return KWXmlConfig(getInstallPath() + QStringLiteral("/cfgs/yMarkMainCfg.dll"));
}

QString installedSetting(const char *section, const char *key)
{
    return QString::fromStdString(settings().value(section, key)).trimmed();
}

QString installedAttribute(const char *section, const char *key, const char *attribute)
{
    return QString::fromStdString(settings().attributeValue(section, key, attribute)).trimmed();
}

QPixmap installedPicture(const char *section, const char *key)
{
    const QString name = installedSetting(section, key);
    return name.isEmpty() ? QPixmap() : QPixmap(pathBelow(getInstallPath(), name));
}

QString readPlatformVersion() { return installedSetting("Global", "Version"); }

void openWebAddress(const QString &address)
{
    if (!address.isEmpty())
        QDesktopServices::openUrl(QUrl(isWebUrl(address) ? address : QStringLiteral("https://") + address));
}
