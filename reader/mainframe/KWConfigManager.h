// The product's configuration in MainCfg.xml.
#ifndef READER_MAINFRAME_KWCONFIGMANAGER_H
#define READER_MAINFRAME_KWCONFIGMANAGER_H

#include "base/IKWConfigManager.h"

class KWConfigManager : public IKWConfigManager {
    Q_OBJECT
public:
    KWConfigManager(const QString &userFile, const QString &installedFile, QObject *parent);

    QString value(const QString &section, const QString &key, const QString &fallback = QString()) override;
    bool setValue(const QString &section, const QString &key, const QString &value) override;

private:
    QString m_userFile, m_installedFile;
};

#endif
