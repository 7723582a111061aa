// The certificate with which a platform's local service shows itself, and its private key. The updater renews
// them, the platform's tool imports others. The service that comes with this platform needs none.
#ifndef PROGRAMS_COMMON_SERVICECERTIFICATE_H
#define PROGRAMS_COMMON_SERVICECERTIFICATE_H

#include <QString>

enum class ServiceFile { Certificate, Key };

// The user's own copy when there is one, else the installation's, which may be missing.
QString serviceFile(ServiceFile file);
// Whether both are PEM texts and the key, which has no password, is that of the certificate.
bool isServicePair(const QByteArray &certificate, const QByteArray &key);
// Writes both copies, readable by this user alone; few users may write the installation's. False when one
// that counts stayed as it was.
bool writeServiceCertificate(const QByteArray &certificate, const QByteArray &key);

#endif
