#include "crypto/ses.h"

#include "crypto/certificate.h"
#include "crypto/digest.h"

// ---- reading ----

static bool isHeader(der_bytes header)
{
    der_reader reader(header);
    der_element id, version, vendor;
    return reader.next(DER_IA5_STRING, &id) && id.content.text() == "ES" && reader.next(DER_INTEGER, &version)
        && reader.next(DER_IA5_STRING, &vendor);
}

static bool readProperty(der_bytes property, ses_seal *seal)
{
    der_reader reader(property);
    der_element type, name, list, made, from, to;
    if (!reader.next(DER_INTEGER, &type) || !reader.next(DER_UTF8_STRING, &name))
        return false;
    if (reader.next(DER_INTEGER, &list) && !der_get_int(list.content, &seal->list_type)) // version 4 has it
        return false;
    if (!reader.next(DER_SEQUENCE, &list) || !reader.next(&made) || !reader.next(&from) || !reader.next(&to))
        return false;
    seal->signers = list.content;
    return der_get_time(made, &seal->made) && der_get_time(from, &seal->from) && der_get_time(to, &seal->to);
}

bool ses_read_seal(der_bytes bytes, ses_seal *seal)
{
    *seal = ses_seal();
    der_element whole, info, header, id, property, picture, signing, maker, method, signature;
    der_bytes type, data;
    if (!der_reader(bytes).next(DER_SEQUENCE, &whole))
        return false;
    der_reader parts(whole.content);
    if (!parts.next(DER_SEQUENCE, &info))
        return false;
    der_reader fields(info.content);
    if (!fields.next(DER_SEQUENCE, &header) || !isHeader(header.content) || !fields.next(DER_IA5_STRING, &id)
        || !fields.next(DER_SEQUENCE, &property) || !readProperty(property.content, seal)
        || !fields.next(DER_SEQUENCE, &picture))
        return false;
    // Before version 4 the maker's three fields stand in a SEQUENCE of their own.
    const bool nested = parts.next(DER_SEQUENCE, &signing);
    der_reader makers = nested ? der_reader(signing.content) : parts;
    if (!makers.next(DER_OCTET_STRING, &maker) || !makers.next(DER_OID, &method)
        || !makers.next(DER_BIT_STRING, &signature) || !der_get_bits(signature.content, &seal->signature)
        || !ses_read_picture(bytes, &type, &data))
        return false;
    seal->maker = maker.content;
    seal->method = method.content;
    seal->signed_bytes = nested
        ? der_wrap(DER_SEQUENCE, info.whole.text() + maker.whole.text() + method.whole.text())
        : info.whole.text();
    return true;
}

// [0] holding a BIT STRING, or that alone.
static bool readTimestamp(der_reader *reader, der_bytes *timestamp)
{
    der_element element;
    if (reader->at_end())
        return true;
    if (!reader->next(&element)
        || (element.tag == DER_CONTEXT && !der_reader(element.content).next(&element)))
        return false;
    return element.tag == DER_BIT_STRING && der_get_bits(element.content, timestamp) && reader->at_end();
}

bool ses_read_signature(der_bytes bytes, ses_signature *signature)
{
    *signature = ses_signature();
    der_element whole, toSign, version, seal, time, hash, property, signer, method, value, extensions;
    der_reader outside(bytes);
    if (!outside.next(DER_SEQUENCE, &whole) || !outside.at_end())
        return false;
    der_reader parts(whole.content);
    if (!parts.next(DER_SEQUENCE, &toSign))
        return false;
    der_reader fields(toSign.content);
    if (!fields.next(DER_INTEGER, &version) || !fields.next(DER_SEQUENCE, &seal) || !fields.next(&time)
        || !der_get_time(time, &signature->time) || !fields.next(DER_BIT_STRING, &hash)
        || !der_get_bits(hash.content, &signature->hash) || !fields.next(&property))
        return false;
    // Before version 4 the certificate and the method are signed, too.
    const bool inner = parts.peek() == DER_BIT_STRING;
    signature->old = inner;
    if (!inner && !fields.at_end() && !fields.next(&extensions))
        return false;
    der_reader &certified = inner ? fields : parts;
    if (!certified.next(DER_OCTET_STRING, &signer) || !certified.next(DER_OID, &method) || !fields.at_end()
        || !parts.next(DER_BIT_STRING, &value) || !der_get_bits(value.content, &signature->signature)
        || !readTimestamp(&parts, &signature->timestamp))
        return false;
    signature->to_sign = toSign.whole;
    signature->seal = seal.whole;
    signature->property = property.content;
    signature->signer = signer.content;
    signature->method = method.content;
    return true;
}

// One of the fields that a signed value signs: version, seal, time, digest and so on.
static der_element signedField(der_bytes signed_value, int place)
{
    der_element whole, toSign, field;
    if (!der_reader(signed_value).next(DER_SEQUENCE, &whole)
        || !der_reader(whole.content).next(DER_SEQUENCE, &toSign))
        return {};
    der_reader fields(toSign.content);
    if (!fields.next(DER_INTEGER, &field))
        return {};
    for (; place > 0; --place)
        if (!fields.next(&field))
            return {};
    return field;
}

der_bytes ses_find_seal(der_bytes signed_value)
{
    const der_element seal = signedField(signed_value, 1);
    return seal.tag == DER_SEQUENCE ? seal.whole : seal.tag == DER_OCTET_STRING ? seal.content : der_bytes();
}

der_bytes ses_find_digest(der_bytes signed_value)
{
    const der_element hash = signedField(signed_value, 3);
    der_bytes digest;
    return hash.tag == DER_BIT_STRING && der_get_bits(hash.content, &digest) ? digest : der_bytes();
}

bool ses_read_picture(der_bytes seal, der_bytes *type, der_bytes *data)
{
    der_element whole, info, picture, field;
    if (!der_reader(seal).next(DER_SEQUENCE, &whole) || !der_reader(whole.content).next(DER_SEQUENCE, &info))
        return false;
    der_reader fields(info.content);
    if (!fields.next(&field) || !fields.next(&field) || !fields.next(&field)
        || !fields.next(DER_SEQUENCE, &picture))
        return false;
    der_reader values(picture.content);
    der_element name, bytes;
    if (!values.next(DER_IA5_STRING, &name) || !values.next(DER_OCTET_STRING, &bytes))
        return false;
    *type = name.content;
    *data = bytes.content;
    return true;
}

// ---- checking ----

static bool isListed(const ses_seal &seal, der_bytes signer)
{
    der_reader list(seal.signers);
    for (der_element entry; list.next(&entry);) {
        if (seal.list_type == 1 && entry.tag == DER_OCTET_STRING && entry.content == signer)
            return true;
        der_reader pair(entry.content);
        der_element method, digest;
        if (seal.list_type == 2 && entry.tag == DER_SEQUENCE && pair.next(&method)
            && pair.next(DER_OCTET_STRING, &digest) && digest.content.size
            && digest.content == der_from(digest_of(method.content.text(), signer)))
            return true;
    }
    return false;
}

static bool isSm2(der_bytes method) { return der_oid_text(method) == sm2_with_sm3; }

int ses_verify(const ses_signature &signature, der_bytes digest)
{
    ses_seal seal;
    const x509_ptr signer = x509_read(signature.signer);
    if (!signer || !isSm2(signature.method) || !ses_read_seal(signature.seal, &seal) || !isSm2(seal.method))
        return SES_MALFORMED;
    const x509_ptr maker = x509_read(seal.maker);
    if (!maker)
        return SES_MALFORMED;
    const bool old = signature.old;
    const bool inPeriod = seal.from <= signature.time && signature.time <= seal.to;
    const bool signerValid = x509_valid_at(signer.get(), signature.time);
    const bool sameData = digest.size && signature.hash == digest;
    // Of several faults the first is told; callers know the order, which differs between the versions.
    if (!sm2_verify(signer.get(), signature.to_sign, signature.signature))
        return SES_BAD_SIGNATURE;
    if (old && !signerValid)
        return SES_EXPIRED;
    if (old && !sameData)
        return SES_OTHER_DATA;
    if (!isListed(seal, signature.signer))
        return SES_NOT_LISTED;
    if (!sm2_verify(maker.get(), der_from(seal.signed_bytes), seal.signature))
        return SES_BAD_SEAL;
    if (!x509_valid_at(maker.get(), seal.made))
        return SES_EXPIRED;
    if (!inPeriod)
        return old ? SES_EXPIRED : SES_OUTSIDE_PERIOD;
    if (!signerValid)
        return SES_EXPIRED;
    return sameData ? SES_VALID : SES_OTHER_DATA;
}
