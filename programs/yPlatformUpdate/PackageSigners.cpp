#include "programs/yPlatformUpdate/PackageSigners.h"

#include <algorithm>
#include <ctime>
#include <memory>
#include <openssl/pem.h>

#include <QIODevice>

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

static bool readWhole(QIODevice *package, const byte_sink &sink)
{
    std::vector<char> piece(1 << 20);
    qint64 count = package->seek(0) ? 1 : -1;
    while (count > 0 && (count = package->read(piece.data(), qint64(piece.size()))) > 0)
        sink({ reinterpret_cast<const unsigned char *>(piece.data()), size_t(count) });
    return count == 0;
}

bool PackageSigners::haveSigned(QIODevice *package, const QByteArray &signature) const
{
    signed_message message;
    const std::string bytes = signature.toStdString();
    if (!signed_message_read(der_from(bytes), &message))
        return false;
    message.certificates.clear();
    for (const std::string &certificate : m_certificates)
        message.certificates.push_back(der_from(certificate));
    return std::any_of(message.signers.begin(), message.signers.end(), [&](const message_signer &signer) {
        const x509_ptr certificate = signed_message_certificate(message, signer);
        return certificate && x509_valid_at(certificate.get(), time(nullptr))
            && !digest_is_weak(signer.digest_method)
            && signed_message_verify(
                message, signer, [package](const byte_sink &sink) { return readWhole(package, sink); });
    });
}
