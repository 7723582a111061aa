/*
 * Builds and reads X.509 certificates with OpenSSL. makeCertificate() fills a new one and signs it
 * with SM2 and SM3, while the other functions turn PEM, DER and bundles into plain DER bytes or a
 * key. What cannot be read gives an empty or null result, or is left out of the lists.
 */
#include "platform/softseal/Certificates.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <QList>

#include "crypto/signed_data.h"
#include "platform/softseal/Identity.h"

static bool addName(X509_NAME *name, const char *field, const QByteArray &text)
{
    // An empty text counts as success and leaves the field out of the name.
    return text.isEmpty()
        || X509_NAME_add_entry_by_txt(name, field, MBSTRING_UTF8, bytesOf(text), text.size(), -1, 0);
}

static void addExtension(X509 *certificate, X509V3_CTX *context, int kind, const char *value)
{
    X509_EXTENSION *extension = X509V3_EXT_conf_nid(nullptr, context, kind, value);
    // The certificate gets a copy, so the extension is freed here.
    X509_add_ext(certificate, extension, -1);
    X509_EXTENSION_free(extension);
}

// For a certificate that signs itself, key and issuer.key must be the same pair, or its signature
// will not fit its own public key; nothing here checks that.
QByteArray makeCertificate(const CertificateRequest &request, const KeyPtr &key, const Issuer &issuer)
{
    const x509_ptr certificate(X509_new());
    const x509_ptr parent = x509_read(derOf(issuer.certificate));
    unsigned char serial[16];
    if (!key || !issuer.key || RAND_bytes(serial, sizeof serial) != 1)
        return {};
    // 0xff becomes 0x7f and 0x00 becomes 0x40: the top bit is clear and the first byte never zero,
    // so all 16 bytes stay in the encoding.
    serial[0] = (serial[0] & 0x7f) | 0x40; // positive, and always of the same length
    BIGNUM *number = BN_bin2bn(serial, sizeof serial, nullptr);
    BN_to_ASN1_INTEGER(number, X509_get_serialNumber(certificate.get()));
    BN_free(number);

    const int years = 11;
    const int leapDays = 3;
    // The field counts from zero, so 2 means version 3, the one that has extensions.
    X509_set_version(certificate.get(), 2);
    X509_time_adj_ex(X509_getm_notBefore(certificate.get()), -1, 0, nullptr);
    // 11 * 365 + 3 - 1 is 4017 days from now, or 4018 from the start a day ago.
    X509_time_adj_ex(X509_getm_notAfter(certificate.get()), years * 365 + leapDays - 1, 0, nullptr);
    X509_NAME *subject = X509_get_subject_name(certificate.get());
    if (!addName(subject, "C", "CN") || !addName(subject, "O", request.organization)
        || !addName(subject, "CN", request.commonName))
        return {}; // longer than X.509 allows
    X509 *signer = parent ? parent.get() : certificate.get();
    X509_set_issuer_name(certificate.get(), X509_get_subject_name(signer));
    X509_set_pubkey(certificate.get(), key.get());

    X509V3_CTX context;
    X509V3_set_ctx(&context, signer, certificate.get(), nullptr, nullptr, 0);
    // "hash" is computed from the public key in the certificate, so the key must be set before
    // this.
    addExtension(certificate.get(), &context, NID_subject_key_identifier, "hash");
    // "keyid" is taken from the issuer's certificate; one that signs itself has no other to point
    // to.
    if (parent)
        addExtension(certificate.get(), &context, NID_authority_key_identifier, "keyid");
    addExtension(certificate.get(), &context, NID_basic_constraints,
        request.authority ? "critical,CA:TRUE" : "CA:FALSE");
    addExtension(certificate.get(), &context, NID_key_usage, request.keyUsage);

    const Sm2Context signing(issuer.key.get());
    // Signing comes last, because the signature covers every field and extension set above.
    if (EVP_DigestSignInit(signing.digest, nullptr, EVP_sm3(), nullptr, issuer.key.get()) != 1
        || X509_sign_ctx(certificate.get(), signing.digest) <= 0)
        return {};
    return QByteArray::fromStdString(x509_write(certificate.get()));
}

using BioPtr = std::unique_ptr<BIO, decltype(&BIO_free_all)>;

QByteArray certificateToPem(const QByteArray &der)
{
    const x509_ptr certificate = x509_read(derOf(der));
    const BioPtr out(BIO_new(BIO_s_mem()), BIO_free_all);
    if (!certificate || !PEM_write_bio_X509(out.get(), certificate.get()))
        return {};
    char *text = nullptr;
    const long length = BIO_get_mem_data(out.get(), &text);
    // The text belongs to the BIO and goes with it, so it is copied out.
    return QByteArray(text, int(length));
}

// Only its bytes: whoever needs more of it than that reads it, and finds it read (x509_read).
QByteArray certificateFromPem(const QByteArray &pem)
{
    const BioPtr in(BIO_new_mem_buf(pem.constData(), pem.size()), BIO_free_all);
    unsigned char *data = nullptr;
    long length = 0;
    QByteArray der = pem;
    // When no PEM is found, der remains the input itself, which may be DER already; x509_read
    // decides below.
    if (PEM_bytes_read_bio(&data, &length, nullptr, PEM_STRING_X509, in.get(), nullptr, nullptr) == 1)
        der = QByteArray(reinterpret_cast<char *>(data), int(length));
    OPENSSL_free(data);
    // Failing is normal for DER input, and its error must not stay in the thread's queue for a
    // later call to find.
    ERR_clear_error();
    return x509_read(derOf(der)) ? der : QByteArray();
}

// What stands in it in PEM, but for keys; else the file itself.
static QList<QByteArray> blocksOf(const QByteArray &file)
{
    const BioPtr in(BIO_new_mem_buf(file.constData(), file.size()), BIO_free_all);
    QList<QByteArray> blocks;
    char *name = nullptr, *header = nullptr;
    unsigned char *data = nullptr;
    // Ends at the first failure, which is also how the end of the file shows. Each round allocates
    // all three anew, so skipped keys are freed, too.
    for (long length = 0; PEM_read_bio(in.get(), &name, &header, &data, &length) == 1;) {
        if (!QByteArray(name).contains("KEY"))
            blocks.append(QByteArray(reinterpret_cast<char *>(data), int(length)));
        OPENSSL_free(name);
        OPENSSL_free(header);
        OPENSSL_free(data);
    }
    ERR_clear_error();
    if (blocks.isEmpty())
        blocks.append(file);
    return blocks;
}

void readAuthorities(const QByteArray &file, AuthorityFile *all)
{
    for (const QByteArray &block : blocksOf(file)) {
        // A block is tried as a revocation list first, and one that fits is not tried as anything
        // else.
        if (auto list = revocation_list::read(block.toStdString())) {
            all->lists.push_back(std::move(list));
            continue;
        }
        signed_message bundle; // one that nobody has signed
        signed_message_read(derOf(block), &bundle);
        certificate_list found = signed_message_certificates(bundle);
        // The block itself joins those of the bundle, since it may be a single certificate. The
        // check below drops whatever is not one, so an unreadable file adds nothing.
        found.push_back(block.toStdString());
        for (const std::string &one : found)
            if (x509_read(der_from(one)))
                all->certificates.push_back(one);
    }
}

KeyPtr certificateKey(const QByteArray &der)
{
    const x509_ptr certificate = x509_read(derOf(der));
    // The key holds a reference of its own and outlives the certificate.
    return KeyPtr(certificate ? X509_get_pubkey(certificate.get()) : nullptr, EVP_PKEY_free);
}
