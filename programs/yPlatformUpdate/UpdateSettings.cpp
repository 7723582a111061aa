#include "programs/yPlatformUpdate/UpdateSettings.h"

#include <QFile>

#include "base/KWPaths.h"
#include "base/KWXmlConfig.h"

UpdateSettings installedUpdateSettings()
{
    KWXmlConfig file = installedSettings();
    const auto value = [&file](const char *key) {
        return QString::fromStdString(file.value("Update", key)).trimmed();
    };
    UpdateSettings settings;
    settings.defaultServer = value("DefaultServer");
    settings.requestKey = QByteArray::fromBase64(value("RequestKey").toLatin1());
    QFile signers(pathBelow(getInstallPath(), value("Signers")));
    if (signers.open(QIODevice::ReadOnly))
        settings.signers = signers.readAll();
    return settings;
}
