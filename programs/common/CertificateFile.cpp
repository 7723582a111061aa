#include "programs/common/CertificateFile.h"

#include "seal/format/yCertificate.h"

// Tries the content as DER first, then cuts away the PEM frame, decodes the rest and tries again.
QByteArray certificateFrom(const QByteArray &content)
{
    const QByteArray begin = "-----BEGIN CERTIFICATE-----", end = "-----END CERTIFICATE-----";
    if (yCertificate().open(content))
        return content;
    // Without an end line indexOf gives -1 and mid takes everything, so bare Base64 passes through
    // whole.
    QByteArray text = content.mid(0, content.indexOf(end));
    const int start = text.indexOf(begin);
    if (start >= 0)
        text.remove(0, start + begin.size());
    const QByteArray der = QByteArray::fromBase64(text);
    return yCertificate().open(der) ? der : QByteArray();
}
