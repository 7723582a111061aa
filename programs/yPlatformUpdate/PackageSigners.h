// Who may sign packages that the updater runs.
#ifndef PROGRAMS_YPLATFORMUPDATE_PACKAGESIGNERS_H
#define PROGRAMS_YPLATFORMUPDATE_PACKAGESIGNERS_H

#include <string>
#include <vector>

#include <QByteArray>

class QIODevice;

class PackageSigners {
public:
    explicit PackageSigners(const QByteArray &certificates); // PEM, one after another

    bool isEmpty() const { return m_certificates.empty(); }
    // Whether one of them, with a certificate that is valid today, made this detached CMS signature (DER)
    // over all that the package holds. Certificates that come with the signature count for nothing.
    bool haveSigned(QIODevice *package, const QByteArray &signature) const;

private:
    std::vector<std::string> m_certificates; // DER
};

#endif
