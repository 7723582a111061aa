/*
 * Reads signed messages in the form of CMS (RFC 5652) and checks the signatures in them. Reading
 * makes one DER copy of the input, which copies of the message share; contents, certificates and
 * signers are views into it, so a signer must not outlive the message. To verify, the signer's
 * certificate is looked up among those in the message, and the signature is checked over the data
 * or over the signed attributes, which then state the data's digest. Whether an authority stands
 * behind the certificate is not asked here. signed_message_denies and signed_message_is_clear take
 * the first signer without looking, so they need a message that was read successfully.
 */
#include "crypto/signed_data.h"

#include "crypto/certificate_fields.h"
#include "crypto/digest.h"

#include <openssl/x509v3.h>

// Holds for certificates and for signers; what lies beyond is ignored. Each search for a signer's
// certificate goes through the whole list, so the work grows with both numbers.
static const int certificateLimit = 1000;

static bool readMethod(der_reader *reader, std::string *oid, der_element *whole = nullptr)
{
    der_element method, name;
    if (!reader->next(DER_SEQUENCE, &method) || !der_reader(method.content).next(DER_OID, &name))
        return false;
    *oid = der_oid_text(name.content);
    // The whole element includes the parameters, which maskOf needs for PSS.
    if (whole)
        *whole = method;
    return !oid->empty();
}

static const char pss_oid[] = "1.2.840.113549.1.1.10";

// The digest of a PSS signature's mask: SHA-1 where its parameters name none.
static std::string maskOf(der_bytes method)
{
    der_element oid, parameters, mask, name, digest;
    der_reader parts(method);
    // An empty result means that there is no mask to speak of: the method is not PSS, or has no
    // parameters.
    if (!parts.next(DER_OID, &oid) || der_oid_text(oid.content) != pss_oid
        || !parts.next(DER_SEQUENCE, &parameters))
        return {};
    for (const der_element &one : der_list(parameters.content)) {
        if (one.tag != DER_CONTEXT + 1 || !der_reader(one.content).next(DER_SEQUENCE, &mask))
            continue;
        der_reader generator(mask.content);
        // Without a digest, name still holds the identifier of the mask generator itself.
        if (generator.next(DER_OID, &name) && generator.next(DER_SEQUENCE, &digest))
            der_reader(digest.content).next(DER_OID, &name);
        return der_oid_text(name.content); // one without a digest is known to nobody here
    }
    return "SHA1";
}

static bool readSigner(der_bytes bytes, message_signer *signer)
{
    der_reader fields(bytes);
    der_element version, name, issuer, serial, method, signature, rest;
    if (!fields.next(DER_INTEGER, &version) || !fields.next(&name))
        return false;
    // A sequence names the certificate by issuer and serial number. Anything else is taken as a
    // key identifier and put into serial; an empty issuer is how isNamed tells the two apart.
    if (name.tag == DER_SEQUENCE) {
        der_reader parts(name.content);
        if (!parts.next(DER_SEQUENCE, &issuer) || !parts.next(DER_INTEGER, &serial))
            return false;
        signer->issuer = issuer.whole;
        signer->serial = serial.content;
    } else
        signer->serial = name.content;
    if (!readMethod(&fields, &signer->digest_method))
        return false;
    if (fields.peek() == DER_CONTEXT) {
        if (!fields.next(&rest))
            return false;
        // Kept with its header, unlike the unsigned ones below: whoever reads it opens that header
        // first, and its presence decides what the signature covers.
        signer->attributes = rest.whole;
    }
    if (!readMethod(&fields, &signer->signature_method, &method)
        || !fields.next(DER_OCTET_STRING, &signature))
        return false;
    signer->mask_method = maskOf(method.content);
    signer->signature = signature.content;
    if (fields.next(DER_CONTEXT + 1, &rest))
        signer->unsigned_attributes = rest.content;
    return true;
}

bool signed_message_read(der_bytes bytes, signed_message *message)
{
    *message = signed_message();
    // Has to come before any parsing, because all views below point into this copy and not into
    // the caller's bytes.
    message->bytes = std::make_shared<const std::string>(der_from_ber(bytes));
    der_element outer, type, wrapped, data, version, methods, inner, content, certificates, signers;
    if (!der_reader(der_from(*message->bytes)).next(DER_SEQUENCE, &outer))
        return false;
    der_reader parts(outer.content);
    if (!parts.next(DER_OID, &type) || !parts.next(DER_CONTEXT, &wrapped)
        || !der_reader(wrapped.content).next(DER_SEQUENCE, &data))
        return false;
    der_reader fields(data.content);
    if (!fields.next(DER_INTEGER, &version) || !fields.next(DER_SET, &methods)
        || !fields.next(DER_SEQUENCE, &inner))
        return false;
    der_reader body(inner.content);
    if (!body.next(DER_OID, &type))
        return false;
    message->content_type = der_oid_text(type.content);
    // A message may come without its content, which then stays empty; the data has to be supplied
    // when verifying.
    if (body.next(DER_CONTEXT, &wrapped) && der_reader(wrapped.content).next(&content))
        message->content = content.content;
    if (fields.next(DER_CONTEXT, &certificates)) {
        der_reader list(certificates.content);
        for (der_element one; message->certificates.size() < certificateLimit && list.next(&one);)
            message->certificates.push_back(one.whole);
    }
    // Only passes over the field, if there is one, so that the signers come next.
    fields.next(DER_CONTEXT + 1, &certificates); // revocation lists
    if (!fields.next(DER_SET, &signers))
        return false;
    der_reader list(signers.content);
    for (der_element one; message->signers.size() < certificateLimit && list.next(DER_SEQUENCE, &one);) {
        message_signer signer;
        // One signer that cannot be read makes the whole message unreadable, rather than being
        // left out unnoticed.
        if (!readSigner(one.content, &signer))
            return false;
        message->signers.push_back(signer);
    }
    return !message->signers.empty();
}

static bool isNamed(der_bytes bytes, const X509 *certificate, const message_signer &signer)
{
    certificate_fields fields;
    const ASN1_OCTET_STRING *key = X509_get0_subject_key_id(const_cast<X509 *>(certificate));
    // Without an issuer the serial field holds a key identifier, which only a certificate with
    // that extension can match.
    if (!signer.issuer)
        return key && signer.serial == der_bytes{ key->data, size_t(key->length) };
    const unsigned char *at = signer.issuer.data;
    const std::unique_ptr<X509_NAME, decltype(&X509_NAME_free)> issuer(
        d2i_X509_NAME(nullptr, &at, long(signer.issuer.size)), X509_NAME_free);
    // Only the content of the number was kept, so it gets a header again for OpenSSL to parse.
    // Comparing as numbers ignores differences in how they were written.
    const std::string serial = der_wrap(DER_INTEGER, signer.serial.text());
    at = reinterpret_cast<const unsigned char *>(serial.data());
    const std::unique_ptr<ASN1_INTEGER, decltype(&ASN1_INTEGER_free)> number(
        d2i_ASN1_INTEGER(nullptr, &at, long(serial.size())), ASN1_INTEGER_free);
    // Names that OpenSSL can parse are compared by its rules, which overlook case and spacing in
    // text. For others the bytes of the issuer have to be the same.
    const bool sameIssuer = issuer
        ? X509_NAME_cmp(issuer.get(), X509_get_issuer_name(certificate)) == 0
        : certificate_read_fields(bytes, &fields) && fields.issuer_name == signer.issuer; // in GBK
    return sameIssuer && number && ASN1_INTEGER_cmp(number.get(), X509_get0_serialNumber(certificate)) == 0;
}

certificate_list signed_message_certificates(const signed_message &message)
{
    certificate_list all;
    for (const der_bytes &one : message.certificates)
        all.push_back(one.text());
    return all;
}

// All values of an attribute.
static std::vector<der_element> valuesOf(der_bytes attributes, const char *oid)
{
    std::vector<der_element> all;
    der_reader list(attributes);
    // Goes on after the first match, so that an attribute that occurs twice gives the values of
    // both. readAttributes relies on this to notice it.
    for (der_element one, name, values; list.next(DER_SEQUENCE, &one);) {
        der_reader parts(one.content);
        if (parts.next(DER_OID, &name) && der_oid_text(name.content) == oid && parts.next(DER_SET, &values))
            for (const der_element &value : der_list(values.content))
                all.push_back(value);
    }
    return all;
}

static der_bytes attributeOf(der_bytes attributes, const char *oid)
{
    const std::vector<der_element> values = valuesOf(attributes, oid);
    return values.empty() ? der_bytes() : values.front().whole;
}

// Where the signer has signed which certificate is his (RFC 5035), no other one of the same key takes its
// place.
static bool isMeant(der_bytes certificate, const message_signer &signer)
{
    static const std::pair<const char *, const char *> kinds[] = { { "1.2.840.113549.1.9.16.2.47", "SHA256" },
        { "1.2.840.113549.1.9.16.2.12", "SHA1" } };
    der_element attributes, value, list, first, method, oid, stated;
    // Without signed attributes the signer has not said which certificate he means, so any will
    // do.
    if (!der_reader(signer.attributes).next(&attributes))
        return true;
    // Both forms are looked at, and where both are present neither may contradict the certificate.
    // The second string is the digest that applies when the attribute names none.
    for (const auto &[kind, usual] : kinds) {
        if (!der_reader(attributeOf(attributes.content, kind)).next(DER_SEQUENCE, &value)
            || !der_reader(value.content).next(DER_SEQUENCE, &list)
            || !der_reader(list.content).next(DER_SEQUENCE, &first))
            continue;
        der_reader parts(first.content);
        const bool isTold = parts.next(DER_SEQUENCE, &method)
            && der_reader(method.content).next(DER_OID, &oid);
        const std::string digest = digest_of(isTold ? der_oid_text(oid.content) : usual, certificate);
        // Only a stated digest that differs speaks against the certificate. One whose method is
        // not known here cannot be compared and is passed over.
        if (parts.next(DER_OCTET_STRING, &stated) && !digest.empty() && !(stated.content == der_from(digest)))
            return false;
    }
    return true;
}

x509_ptr signed_message_certificate(const signed_message &message, const message_signer &signer)
{
    x509_ptr found;
    for (const der_bytes &one : message.certificates) {
        x509_ptr certificate = x509_read(one);
        if (!certificate || !isNamed(one, certificate.get(), signer) || !isMeant(one, signer))
            continue;
        // Two different certificates that both fit leave it open whose signature it is, so there
        // is none. The same one stored twice does no harm.
        if (found && X509_cmp(found.get(), certificate.get()) != 0)
            return nullptr;
        found = std::move(certificate);
    }
    return found;
}

// The signed attributes as they are signed, and the digest that they state. Of several ones each program
// would take another.
static bool readAttributes(const message_signer &signer, std::string *signed_bytes, der_bytes *digest)
{
    der_element attributes;
    if (!der_reader(signer.attributes).next(&attributes))
        return false;
    const std::vector<der_element> stated = valuesOf(attributes.content, "1.2.840.113549.1.9.4");
    // Exactly one digest is accepted, across all attributes of this kind together: none and two
    // are both refused.
    if (stated.size() != 1 || stated.front().tag != DER_OCTET_STRING)
        return false;
    *signed_bytes = der_wrap(DER_SET, attributes.content.text());
    *digest = stated.front().content;
    return digest->size != 0;
}

static bool signedBy(const signed_message &message, const message_signer &signer, const byte_source &data)
{
    // mask_method is empty for plain signatures, and matters only with PSS.
    const rsa_form form = signer.signature_method == pss_oid ? RSA_PSS : RSA_PLAIN;
    return signature_verify(signed_message_certificate(message, signer).get(), signer.digest_method, data,
        signer.signature, form, signer.mask_method);
}

bool signed_message_is_known(const signed_message &message, const message_signer &signer)
{
    const x509_ptr certificate = signed_message_certificate(message, signer);
    // Tells a method that cannot be checked here from a signature that is wrong. PSS needs its
    // mask's digest to be known as well.
    return !certificate // nobody's is false
        || (signature_is_known(certificate.get(), signer.digest_method)
            && (signer.mask_method.empty() || digest_method(signer.mask_method)));
}

bool signed_message_verify(
    const signed_message &message, const message_signer &signer, const byte_source &data)
{
    // Without attributes the signature covers the data directly.
    if (!signer.attributes)
        return signedBy(message, signer, data);
    std::string signedBytes;
    der_bytes stated;
    message_digest digest(signer.digest_method);
    // With attributes it takes two steps: the data must give the digest that they state, and the
    // signature must fit the attributes. Leaving out the first would accept any data beside
    // genuine attributes. The data comes in pieces and is not held in memory as a whole.
    return readAttributes(signer, &signedBytes, &stated) && digest.known()
        && data([&](der_bytes piece) { digest.update(piece.data, piece.size); })
        && stated == der_from(digest.finish()) && signedBy(message, signer, source_of(der_from(signedBytes)));
}

bool signed_message_fits(const signed_message &message, der_bytes digest)
{
    if (message.signers.size() != 1 || !digest.size)
        return false;
    const message_signer &signer = message.signers.front();
    std::string signedBytes;
    der_bytes stated;
    // Content that is included may be the digest itself or the data that it was made from. Either
    // way the signature still has to hold for the content.
    if (message.content.size)
        return (message.content == digest
                   || digest == der_from(digest_of(signer.digest_method, message.content)))
            && signed_message_verify(message, signer, source_of(message.content));
    // Some signers state the document's digest directly as that of the message. Then the
    // attributes need only the signature check, since the data itself is not at hand.
    if (signer.attributes && readAttributes(signer, &signedBytes, &stated) && stated == digest)
        return signedBy(message, signer, source_of(der_from(signedBytes)));
    // Otherwise the digest is taken as the data that was signed, so that attributes, if there are
    // any, must state the digest of the digest.
    return signed_message_verify(message, signer, source_of(digest));
}

bool signed_message_is_weak(const signed_message &message, const message_signer &signer)
{
    // SM2 keys sign with SM3, whatever the message calls it.
    return digest_is_weak(signer.digest_method)
        && (signer.attributes || !x509_has_sm2_key(signed_message_certificate(message, signer).get()));
}

bool signed_message_denies(const signed_message &message, der_bytes digest)
{
    const message_signer &signer = message.signers.front();
    const auto comesFrom = [&](der_bytes one, der_bytes data) {
        return one == der_from(digest_of(signer.digest_method, data))
            || one == der_from(digest_of(sm3_oid, data));
    };
    const der_bytes data = message.content.size ? message.content : digest;
    // Without content, data is the digest itself and this passes. With content, the digest must
    // equal it or come from it, by the signer's method or by SM3.
    if (!(data == digest) && !comesFrom(digest, data))
        return true;
    // What was signed are the attributes: data of any kind can be put beside them.
    std::string signedBytes;
    der_bytes stated;
    // The attributes may state the digest itself or one made from the data. No signature is
    // checked here, so false does not mean that the message is good.
    return signer.attributes && readAttributes(signer, &signedBytes, &stated) && !(stated == digest)
        && !comesFrom(stated, data);
}

der_bytes message_timestamp(const message_signer &signer)
{
    // Lies among the unsigned attributes, as it is made after the signature. Without data when
    // there is none.
    return attributeOf(signer.unsigned_attributes, "1.2.840.113549.1.9.16.2.14");
}

static std::vector<der_element> timesOf(const message_signer &signer)
{
    der_element attributes;
    // Without signed attributes this fails and leaves the element empty, which gives an empty list
    // of times.
    der_reader(signer.attributes).next(&attributes);
    return valuesOf(attributes.content, "1.2.840.113549.1.9.5");
}

int64_t message_signing_time(const message_signer &signer)
{
    const std::vector<der_element> times = timesOf(signer);
    int64_t seconds = 0;
    // 0 stands both for no time and for one that cannot be read; signed_message_is_clear tells
    // them apart by the number of values.
    return !times.empty() && der_get_time(times.front(), &seconds) ? seconds : 0;
}

bool signed_message_is_clear(const signed_message &message)
{
    const message_signer &signer = message.signers.front();
    const size_t times = timesOf(signer).size();
    // No time at all is clear, and so is a single one that can be read. Two times, or one that
    // cannot be read, are not.
    return message.signers.size() == 1 && (!times || (times == 1 && message_signing_time(signer)));
}
