#include "programs/yPlatformUpdate/PackageSigners.h"

#include <algorithm>
#include <ctime>
#include <memory>
#include <openssl/pem.h>

#include "crypto/digest.h"
#include "crypto/signed_data.h"

PackageSigners::PackageSigners(const QByteArray &certificates)
{
    const std::unique_ptr<BIO, decltype(&BIO_free)> text(
        BIO_new_mem_buf(certificates.constData(), certificates.size()), BIO_free);
    while (const x509_ptr certificate{
        text ? PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr) : nullptr })
        m_certificates.push_back(x509_write(certificate.get()));
}

static SignedRelease releaseOf(const QByteArray &text)
{
    SignedRelease release;
    for (const QByteArray &line : text.split('\n')) {
        const int cut = line.indexOf(' ');
        const QByteArray name = line.left(cut), value = line.mid(cut + 1).trimmed();
        if (name == "version")
            release.version = QString::fromUtf8(value);
        else if (name == "system")
            release.system = QString::fromUtf8(value);
        else if (name == "sha256")
            release.digest = value.toLower();
    }
    return release;
}

bool PackageSigners::read(const QByteArray &signature, SignedRelease *release) const
{
    signed_message message;
    const std::string bytes = signature.toStdString();
    if (!signed_message_read(der_from(bytes), &message))
        return false;
    message.certificates.clear();
    for (const std::string &certificate : m_certificates)
        message.certificates.push_back(der_from(certificate));
    const bool isSigned = std::any_of(
        message.signers.begin(), message.signers.end(), [&](const message_signer &signer) {
            const x509_ptr certificate = signed_message_certificate(message, signer);
            return certificate && x509_valid_at(certificate.get(), time(nullptr))
                && !digest_is_weak(signer.digest_method)
                && signed_message_verify(message, signer, source_of(message.content));
        });
    if (isSigned)
        *release = releaseOf(QByteArray::fromStdString(message.content.text()));
    return isSigned;
}
