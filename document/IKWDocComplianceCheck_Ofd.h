#ifndef DOCUMENT_IKWDOCCOMPLIANCECHECK_OFD_H
#define DOCUMENT_IKWDOCCOMPLIANCECHECK_OFD_H

#include "base/KWExport.h"
#include <QByteArray>
#include <QObject>
#include <QString>
#include <functional>

// Reads and corrects the entries of an OFD package, for programs that check packages.
class KW_EXPORT IKWDocComplianceCheck_Ofd : public QObject {
    Q_OBJECT
public:
    explicit IKWDocComplianceCheck_Ofd(QObject *parent)
        : QObject(parent)
    {
    }

    virtual bool openPackage(const QString &path) = 0; // closes the one before
    virtual bool savePackage() = 0;
    virtual bool savePackageAs(const QString &path) = 0;
    virtual bool closePackage() = 0;
    // one call a finding
    virtual void checkSchema(
        const std::function<void(QString, QString, QString, QString, int)> &report, int option)
        = 0;
    virtual QByteArray readEntry(const QString &name) = 0;
    virtual bool writeEntry(const QString &name, const QByteArray &data) = 0;
};

#endif
