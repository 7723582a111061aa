#include "reader/mainframe/KWConfigManager.h"

#include "base/KWXmlConfig.h"

KWConfigManager::KWConfigManager(const QString &userFile, const QString &installedFile, QObject *parent)
    : IKWConfigManager(parent)
    , m_userFile(userFile)
    , m_installedFile(installedFile)
{
}

QString KWConfigManager::value(const QString &section, const QString &key, const QString &fallback)
{
    for (const QString &file : { m_userFile, m_installedFile }) {
        KWXmlConfig config(file);
        const std::string found = config.value(section.toStdString(), key.toStdString());
        if (config.errorCode() == KWXmlConfig::NoError)
            return QString::fromStdString(found);
    }
    return fallback;
}

bool KWConfigManager::setValue(const QString &section, const QString &key, const QString &value)
{
    return KWXmlConfig(m_userFile).setValue(section.toStdString(), key.toStdString(), value.toStdString())
        == KWXmlConfig::NoError;
}
