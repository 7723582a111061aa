// The product's configuration: MainCfg.xml, the user's copy before the installed one.
#ifndef BASE_IKWCONFIGMANAGER_H
#define BASE_IKWCONFIGMANAGER_H

#include <QObject>
#include <QString>

#include "base/KWExport.h"

class KW_EXPORT IKWConfigManager : public QObject {
    Q_OBJECT
public:
    explicit IKWConfigManager(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    virtual QString value(const QString &section, const QString &key, const QString &fallback = QString())
        = 0;
    // Writes the user's copy; true when written.
    virtual bool setValue(const QString &section, const QString &key, const QString &value) = 0;
};

#endif
