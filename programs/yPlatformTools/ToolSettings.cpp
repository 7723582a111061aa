#include "programs/yPlatformTools/ToolSettings.h"

#include <QPixmap>

#include "base/KWPaths.h"

QString installedSetting(const char *section, const char *key)
{
    return QString::fromStdString(installedSettings().value(section, key));
}

QPixmap installedPicture(const char *section, const char *key)
{
    const QString name = installedSetting(section, key);
    return name.isEmpty() ? QPixmap() : QPixmap(pathBelow(getInstallPath(), name));
}
