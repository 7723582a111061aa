/*
 * Builds and reads signed values in DER, keeping no state between calls. signWithSeal signs a
 * sequence that holds the whole seal, the time, the digest and the property, in the layout which
 * the seal's standard asks for. signPlainly signs a set of attributes instead, and these bind the
 * content by its SM3 digest. readPlainSignature takes such a message apart again but does not
 * check its signature; that is the work of SoftSeal::verify. Both writers answer with an empty
 * array on refusal, so callers must look at the result before they use it.
 */
#include "platform/softseal/SignedValue.h"

#include <algorithm>

#include "crypto/certificate.h"
#include "crypto/digest.h"
#include "crypto/ses.h"
#include "crypto/signed_data.h"
#include "platform/softseal/SoftStore.h"

// ---- writing ----

QByteArray signWithSeal(const SoftSealEntry &seal, const Signer &signer, const QByteArray &property,
    const QByteArray &digest, const QDateTime &time)
{
    const seal_standard *standard = seal_standard_of(seal.sealDataType);
    if (!standard || seal.data.isEmpty())
        return {};
    // Standards differ in where the signer's certificate and the algorithm stand: inside the
    // signed sequence, or after it, where the signature does not cover them.
    const bool within = standard->layout == SEAL_SIGNER_WITHIN;
    const std::string when = der_time_text(time.toSecsSinceEpoch());
    const std::string certificate = der_wrap(DER_OCTET_STRING, signer.certificate.toStdString())
        + der_oid(sm2_with_sm3);
    // The order of the fields is part of the format. A reader checks the signature over exactly
    // these bytes, so a field moved or encoded otherwise makes the value unreadable or its
    // signature wrong.
    const std::string toSign = der_wrap(DER_SEQUENCE,
        der_number(unsigned(standard->version)) + seal.data.toStdString()
            + (standard->signing_time == DER_BIT_STRING ? der_bits(when)
                                                        : der_wrap(standard->signing_time, when))
            + der_bits(digest.toStdString()) + der_wrap(DER_IA5_STRING, ses_property(property.toStdString()))
            + (within ? certificate : std::string()));
    const QByteArray signature = sm2Sign(signer.key, QByteArray::fromStdString(toSign));
    if (signature.isEmpty())
        return {};
    // The signed sequence goes in as it is, header included, and is not built a second time.
    return QByteArray::fromStdString(der_wrap(
        DER_SEQUENCE, toSign + (within ? std::string() : certificate) + der_bits(signature.toStdString())));
}

// The issuer and serial number by which messages name a certificate.
static std::string nameOf(const QByteArray &certificate)
{
    der_element whole, tbs, version, serial, method, issuer;
    if (!der_reader(derOf(certificate)).next(DER_SEQUENCE, &whole)
        || !der_reader(whole.content).next(DER_SEQUENCE, &tbs))
        return {};
    der_reader parts(tbs.content);
    // X.509 leaves the version out of the oldest certificates, so its absence is no failure; the
    // serial number has to follow.
    parts.next(DER_CONTEXT, &version);
    // The certificate has the serial number before the issuer, the message wants them the other
    // way round. Both are copied with their tags and lengths, so that the name matches byte for
    // byte.
    return parts.next(DER_INTEGER, &serial) && parts.next(&method) && parts.next(DER_SEQUENCE, &issuer)
        ? der_wrap(DER_SEQUENCE, issuer.whole.text() + serial.whole.text())
        : std::string();
}

// The content is the caller's digest, which is hashed once more here for the message digest
// attribute.
static std::string attributesOf(
    const std::string &contentType, const QByteArray &content, const QDateTime &time)
{
    const auto attribute = [](const char *oid, const std::string &value) {
        return der_wrap(DER_SEQUENCE, der_oid(oid) + der_wrap(DER_SET, value));
    };
    // Messages ask for such a time until 2049.
    const std::string when = der_wrap(DER_UTC_TIME, der_time_text(time.toSecsSinceEpoch(), DER_UTC_TIME));
    std::string attributes[] = { attribute("1.2.840.113549.1.9.3", contentType),
        attribute("1.2.840.113549.1.9.4", der_wrap(DER_OCTET_STRING, digest_of(sm3_oid, derOf(content)))),
        attribute("1.2.840.113549.1.9.5", when) };
    // Strings compare as unsigned bytes, and here the lengths decide: 25 bytes for the content
    // type, 28 for the time and 47 for the digest, so the time moves before the digest.
    std::sort(std::begin(attributes), std::end(attributes)); // as DER wants a set
    return attributes[0] + attributes[1] + attributes[2];
}

QByteArray signPlainly(const Signer &signer, const QByteArray &digest, const QDateTime &time)
{
    const std::string signedData = der_oid("1.2.156.10197.6.1.4.2.2"),
                      plainData = der_oid("1.2.156.10197.6.1.4.2.1");
    const std::string sm3 = der_wrap(DER_SEQUENCE, der_oid(sm3_oid)),
                      sm2 = der_wrap(DER_SEQUENCE, der_oid(std::string(sm2_oid) + ".1"));
    const std::string name = nameOf(signer.certificate), attributes = attributesOf(plainData, digest, time);
    // Signed under the tag of a SET, though the message carries the same attributes under a
    // context tag; readers change the tag back before they check.
    const QByteArray signature = sm2Sign(
        signer.key, QByteArray::fromStdString(der_wrap(DER_SET, attributes)));
    if (name.empty() || digest.isEmpty() || signature.isEmpty())
        return {};
    const std::string info = der_wrap(DER_SEQUENCE,
        der_number(1) + name + sm3 + der_wrap(DER_CONTEXT, attributes) + sm2
            + der_wrap(DER_OCTET_STRING, signature.toStdString()));
    const std::string content = der_wrap(
        DER_SEQUENCE, plainData + der_wrap(DER_CONTEXT, der_wrap(DER_OCTET_STRING, digest.toStdString())));
    const std::string data = der_wrap(DER_SEQUENCE,
        der_number(1) + der_wrap(DER_SET, sm3) + content
            + der_wrap(DER_CONTEXT, signer.certificate.toStdString()) + der_wrap(DER_SET, info));
    return QByteArray::fromStdString(der_wrap(DER_SEQUENCE, signedData + der_wrap(DER_CONTEXT, data)));
}

// ---- reading ----

bool readPlainSignature(const QByteArray &der, PlainSignature *out)
{
    signed_message message;
    if (!signed_message_read(derOf(der), &message) || message.signers.size() != 1)
        return false;
    const message_signer &signer = message.signers.front();
    const int64_t time = message_signing_time(signer);
    out->digest = QByteArray::fromStdString(message.content.text());
    out->signer = QByteArray::fromStdString(x509_write(signed_message_certificate(message, signer).get()));
    out->signature = QByteArray::fromStdString(signer.signature.text());
    out->time = time ? QDateTime::fromSecsSinceEpoch(time) : QDateTime();
    // By now the output is filled even if the signer's certificate is missing, so callers must go
    // by the answer and not by the fields.
    return !out->signer.isEmpty();
}
