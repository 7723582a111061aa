// What the provider dialogs show of a certificate.
#ifndef READER_MAINFRAME_CERTIFICATE_H
#define READER_MAINFRAME_CERTIFICATE_H

#include <QByteArray>

struct KWOESCertInfo;

struct CertificateUse {
    bool signs = false, encrypts = false; // by its key usage; both without one
};

// False: no certificate in DER. Fills issuer, subject and validity.
bool readCertificate(const QByteArray &der, KWOESCertInfo *info, CertificateUse *use);

#endif
