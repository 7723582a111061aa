// Who may sign packages that the updater runs.
#ifndef PROGRAMS_YPLATFORMUPDATE_PACKAGESIGNERS_H
#define PROGRAMS_YPLATFORMUPDATE_PACKAGESIGNERS_H

#include <string>
#include <vector>

#include <QByteArray>
#include <QList>
#include <QString>

// What a signer says of a package. All of it is signed: a genuine package of the past, or for another system,
// cannot pass for a new one.
struct SignedRelease {
    QString version, system;
    QByteArray digest; // SHA-256 of the package, in hexadecimal digits
};

class PackageSigners {
public:
    explicit PackageSigners(const QByteArray &certificates); // PEM, one after another

    bool isEmpty() const { return m_certificates.empty(); }
    // From a CMS message (DER) with the lines "version 1.2.3.4", "system linux x86 64" and "sha256 …". False
    // unless one of them signed it, with a certificate that is valid today. Certificates that come with the
    // message count for nothing.
    bool read(const QByteArray &signature, SignedRelease *release) const;

private:
    std::vector<std::string> m_certificates; // DER
};

#endif
