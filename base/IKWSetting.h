// What a host can switch in a main window, by name.
#ifndef BASE_IKWSETTING_H
#define BASE_IKWSETTING_H

#include <QObject>
#include <QString>
#include <QVariant>

#include "base/KWExport.h"

class KW_EXPORT IKWSetting : public QObject {
    Q_OBJECT
public:
    explicit IKWSetting(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    virtual QVariant value(const QString &name) = 0;                       // invalid for an unknown name
    virtual void setValue(const QString &name, const QVariant &value) = 0; // unknown names are ignored

signals:
    void valueChanged(QString name);
};

#endif
