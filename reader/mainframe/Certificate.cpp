/*
 * Decodes one DER certificate with OpenSSL and turns what is shown of it into plain Qt values.
 * readCertificate owns the decoded X509 until it returns; the two helpers copy out of it, so no
 * pointer into it is left behind.
 */
#include "reader/mainframe/Certificate.h"

#include <memory>

#include <openssl/x509v3.h>

#include <QDateTime>

#include "base/IKWOESManager.h"

static QByteArray commonName(const X509_NAME *name)
{
    const int place = X509_NAME_get_index_by_NID(const_cast<X509_NAME *>(name), NID_commonName, -1);
    const X509_NAME_ENTRY *entry = place < 0 ? nullptr : X509_NAME_get_entry(name, place);
    unsigned char *utf8 = nullptr;
    const int length = entry ? ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(entry)) : -1;
    const QByteArray text(reinterpret_cast<char *>(utf8), qMax(0, length));
    // ASN1_STRING_to_UTF8 allocated the buffer and the text above is a copy. Without a common name
    // the pointer is still null, which OPENSSL_free accepts.
    OPENSSL_free(utf8);
    return text;
}

static QByteArray localTime(const ASN1_TIME *time)
{
    tm utc{};
    if (!ASN1_TIME_to_tm(time, &utc))
        return {};
    // timegm takes the fields as UTC, the formatting is local: midnight UTC reads 08:00:00 at
    // UTC+8.
    return QDateTime::fromSecsSinceEpoch(timegm(&utc))
        .toString(QStringLiteral("yyyy-MM-dd hh:mm:ss"))
        .toUtf8();
}

bool readCertificate(const QByteArray &der, KWOESCertInfo *info, CertificateUse *use)
{
    auto *bytes = reinterpret_cast<const unsigned char *>(der.constData());
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(
        d2i_X509(nullptr, &bytes, der.size()), X509_free);
    if (!certificate)
        return false;
    info->issuer = commonName(X509_get_issuer_name(certificate.get()));
    info->subject = commonName(X509_get_subject_name(certificate.get()));
    info->validFrom = localTime(X509_get0_notBefore(certificate.get()));
    info->validTo = localTime(X509_get0_notAfter(certificate.get()));
    // Without the extension OpenSSL returns all bits set, so both tests below succeed.
    const uint32_t usage = X509_get_key_usage(certificate.get());
    use->signs = usage & (KU_DIGITAL_SIGNATURE | KU_NON_REPUDIATION);
    use->encrypts = usage & (KU_KEY_ENCIPHERMENT | KU_DATA_ENCIPHERMENT | KU_KEY_AGREEMENT);
    return true;
}
