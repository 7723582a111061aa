/*
 * Declares the compliance check of an OFD package, whose methods work on the package that
 * openPackage opened and that closePackage or the destructor releases.
 */
#ifndef DOCUMENT_OFD_KWDOCCOMPLIANCECHECK_OFD_H
#define DOCUMENT_OFD_KWDOCCOMPLIANCECHECK_OFD_H

#include "document/IKWDocComplianceCheck_Ofd.h"

struct kwpw_zip;

// One open package at a time.
class KWDocComplianceCheck_Ofd : public IKWDocComplianceCheck_Ofd {
    Q_OBJECT
public:
    using IKWDocComplianceCheck_Ofd::IKWDocComplianceCheck_Ofd;
    ~KWDocComplianceCheck_Ofd() override;

    bool openPackage(const QString &path) override;
    bool savePackage() override;
    bool savePackageAs(const QString &path) override;
    bool closePackage() override;
    void checkSchema(
        const std::function<void(QString, QString, QString, QString, int)> &report, int option) override;
    QByteArray readEntry(const QString &name) override;
    bool writeEntry(const QString &name, const QByteArray &data) override;

private:
    QString m_path;
    // Null while no package is open. It is owned here and closed with zip_close before another is
    // opened.
    kwpw_zip *m_package = nullptr;
};

#endif
