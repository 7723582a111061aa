/*
 * Takes electronic seals and seal signatures apart and judges them. The readers walk through the
 * DER structure, tell from its shape which of the two layouts it has and pick the row of the
 * standards that fits. What they fill in are mostly views into the caller's bytes, which must
 * outlive the result; only a seal's signed bytes are put together as a copy. ses_kind and
 * ses_verify use the standard without asking whether it is set, so a successful read has to come
 * first. ses_verify reads the seal inside the signature by itself and returns the first fault, in
 * an order that depends on the standard.
 */
#include "crypto/ses.h"

#include "crypto/certificate.h"
#include "crypto/digest.h"
#include "crypto/proven.h"
#include "crypto/timestamp.h"

#include <algorithm>
#include <ctime>

// ---- reading ----

// Older ones than the first that is written here were in use, too.
static bool readVersion(der_reader *reader, int *version)
{
    // The upper bound comes from the last row of the table, whatever the layout turns out to be,
    // so a newer standard that is added there widens the range by itself.
    const int newest = seal_standards().back().version;
    der_element number;
    return reader->next(DER_INTEGER, &number) && der_get_int(number.content, version) && *version >= 1
        && *version <= newest;
}

// Not all makers write the kinds of text and number that the standards name.
static bool readText(der_reader *reader, der_bytes *text)
{
    der_element element;
    // The tag is looked at before anything is read, so that an element of another kind is still
    // there for the caller.
    const int tag = reader->peek();
    const bool known = tag == DER_IA5_STRING || tag == DER_UTF8_STRING || tag == DER_PRINTABLE_STRING;
    if (!known || !reader->next(&element))
        return false;
    *text = element.content;
    return true;
}

static bool readNumber(der_reader *reader, int *number)
{
    der_element element;
    // Three octets always fit into an int: the largest value is FF FF FF, 16777215. Octets are
    // taken without a sign, so C8 and 00 C8 both give 200.
    if (!reader->next(DER_INTEGER, &element) || !element.content.size || element.content.size > 3)
        return false;
    *number = 0; // some write 200 as the one octet C8
    for (size_t i = 0; i < element.content.size; ++i)
        *number = *number << 8 | element.content.data[i];
    return true;
}

static bool readHeader(der_bytes header, ses_seal *seal)
{
    der_reader reader(header);
    der_bytes id;
    return readText(&reader, &id) && id.text() == "ES" && readVersion(&reader, &seal->version)
        && readText(&reader, &seal->vendor);
}

static bool readTime(der_reader *reader, int64_t *seconds, bool *zoned = nullptr)
{
    // A century from the 1950s on has 25 leap days, 2000 among them, which makes 36525 days. A UTC
    // time that is read as 1 March 1955 becomes 1 March 2055. Times with four digits for the year
    // are left as they are.
    const int64_t yearOf1960 = -315619200, century = 36525LL * 86400;
    der_element time;
    if (!reader->next(&time) || !der_get_time(time, seconds, zoned))
        return false;
    // Certificates count the years 50 to 59 from 1900. There were no seals then, but many end in the 2050s.
    if (time.tag == DER_UTC_TIME && *seconds < yearOf1960)
        *seconds += century;
    return true;
}

static bool readProperty(der_bytes property, ses_seal *seal)
{
    der_reader reader(property);
    der_element list;
    if (!readNumber(&reader, &seal->type) || !readText(&reader, &seal->name))
        return false;
    // Where the field is missing, list_type keeps its default of 1, certificates. Only a number
    // that is there but cannot be read makes the property invalid.
    if (reader.next(DER_INTEGER, &list) && !der_get_int(list.content, &seal->list_type)) // newer ones have it
        return false;
    if (!reader.next(DER_SEQUENCE, &list))
        return false;
    seal->signers = list.content;
    return readTime(&reader, &seal->made) && readTime(&reader, &seal->from) && readTime(&reader, &seal->to);
}

static bool readPicture(der_bytes picture, ses_seal *seal)
{
    der_reader reader(picture);
    der_element data;
    if (!readText(&reader, &seal->picture_type) || !reader.next(DER_OCTET_STRING, &data))
        return false;
    seal->picture = data.content;
    // The height is looked for only behind a width. Neither is required, and a size that cannot be
    // read stays 0.
    if (readNumber(&reader, &seal->width)) // some leave the size away
        readNumber(&reader, &seal->height);
    return true;
}

bool ses_read_seal(der_bytes bytes, ses_seal *seal)
{
    *seal = ses_seal();
    der_element whole, info, header, property, picture, signing, maker, method, signature;
    der_reader outside(bytes);
    // Nothing may follow the seal, not even zeros; only signed values may be filled up.
    if (!outside.next(DER_SEQUENCE, &whole) || !outside.at_end())
        return false;
    der_reader parts(whole.content);
    if (!parts.next(DER_SEQUENCE, &info))
        return false;
    der_reader fields(info.content);
    if (!fields.next(DER_SEQUENCE, &header) || !readHeader(header.content, seal)
        || !readText(&fields, &seal->id) || !fields.next(DER_SEQUENCE, &property)
        || !readProperty(property.content, seal) || !fields.next(DER_SEQUENCE, &picture)
        || !readPicture(picture.content, seal))
        return false;
    // The shape decides about the layout, not the version: a second sequence wraps the maker's
    // certificate, method and signature, otherwise these three follow the first one directly.
    const bool within = parts.next(DER_SEQUENCE, &signing); // then the maker's three fields stand in that
    der_reader makers = within ? der_reader(signing.content) : parts;
    // Whichever reader has the three fields must be used up by them, and with the wrapped layout
    // nothing may stand behind the wrapping sequence either.
    if ((within && !parts.at_end()) || !makers.next(DER_OCTET_STRING, &maker)
        || !makers.next(DER_OID, &method) || !makers.next(DER_BIT_STRING, &signature) || !makers.at_end()
        || !der_get_bits(signature.content, &seal->signature))
        return false;
    seal->maker = maker.content;
    seal->method = method.content;
    seal->standard = &seal_standard_of(within ? SEAL_SIGNER_WITHIN : SEAL_SIGNER_BEHIND, seal->version);
    // With the signer within, the signature covers a sequence of info, certificate and method. The
    // seal holds no such sequence in one piece, since the header of the second one stands between
    // them, so it is put together here from the original elements. In the other layout info alone
    // is signed.
    seal->signed_bytes = within
        ? der_wrap(DER_SEQUENCE, info.whole.text() + maker.whole.text() + method.whole.text())
        : info.whole.text();
    return true;
}

// Of a signed value: some hold a timestamp in the place of the time, or wrap the time once more. It stays 0
// where nobody here can read it.
static bool readSigningTime(der_reader *reader, int64_t *seconds, bool *zoned)
{
    // readTime may have consumed an element before it finds that it is no time, so a copy of the
    // reader is kept to start again from the same place.
    der_reader ahead = *reader;
    der_element element;
    der_bytes wrapped;
    if (readTime(reader, seconds, zoned))
        return true;
    *reader = ahead;
    if (!reader->next(&element))
        return false;
    der_reader inner(
        element.tag == DER_BIT_STRING && der_get_bits(element.content, &wrapped) ? wrapped : element.content);
    // A wrapped time is tried first, then a timestamp, which can only be found in a BIT STRING, as
    // wrapped has no data otherwise. If both fail the value still counts as read, with time 0, and
    // ses_verify deals with that.
    if (!readTime(&inner, seconds, zoned) && !timestamp_read_time(wrapped, seconds))
        *seconds = 0;
    return true;
}

// [0] holding a BIT STRING, or that alone.
static bool readTimestamp(der_reader *reader, der_bytes *timestamp)
{
    der_element element;
    // Nothing left means that there is no timestamp, which is no fault: the caller's field stays
    // without data.
    if (reader->at_end())
        return true;
    if (!reader->next(&element)
        || (element.tag == DER_CONTEXT && !der_reader(element.content).next(&element)))
        return false;
    return element.tag == DER_BIT_STRING && der_get_bits(element.content, timestamp) && reader->at_end();
}

// Some programs store all of the buffer that they had made for the value.
static der_bytes withoutFilling(der_bytes bytes)
{
    der_element whole;
    const unsigned char *end = bytes.data + bytes.size;
    // Only zeros are cut off. If anything else follows, the bytes come back unchanged and the
    // caller's check for the end rejects them.
    const bool filled = der_reader(bytes).next(&whole)
        && std::all_of(bytes.data + whole.whole.size, end, [](unsigned char byte) { return byte == 0; });
    return filled ? whole.whole : bytes;
}

bool ses_read_signature(der_bytes bytes, ses_signature *signature)
{
    *signature = ses_signature();
    der_element whole, toSign, seal, hash, property, signer, method, value, extensions;
    der_reader outside(withoutFilling(bytes));
    if (!outside.next(DER_SEQUENCE, &whole) || !outside.at_end())
        return false;
    der_reader parts(whole.content);
    if (!parts.next(DER_SEQUENCE, &toSign))
        return false;
    der_reader fields(toSign.content);
    if (!readVersion(&fields, &signature->version) || !fields.next(DER_SEQUENCE, &seal)
        || !readSigningTime(&fields, &signature->time, &signature->zoned)
        || !fields.next(DER_BIT_STRING, &hash) || !der_get_bits(hash.content, &signature->hash)
        || !fields.next(&property))
        return false;
    // Directly behind the signed part stands either the signature, and then certificate and method
    // were among the signed fields, or the certificate, with its method and the signature after
    // it.
    const bool within = parts.peek() == DER_BIT_STRING;
    // Only this layout may have one more element behind the property. In the other one the next
    // field is the signer's certificate, which must not be swallowed here.
    if (!within && !fields.at_end() && !fields.next(&extensions))
        return false;
    // A reference, not a copy: what is read through it has to move the reader itself, as both are
    // asked for their end or their next element below.
    der_reader &certified = within ? fields : parts;
    if (!certified.next(DER_OCTET_STRING, &signer) || !certified.next(DER_OID, &method) || !fields.at_end()
        || !parts.next(DER_BIT_STRING, &value) || !der_get_bits(value.content, &signature->signature)
        || !readTimestamp(&parts, &signature->timestamp))
        return false;
    signature->standard = &seal_standard_of(
        within ? SEAL_SIGNER_WITHIN : SEAL_SIGNER_BEHIND, signature->version);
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
    // Goes no further than the field that is wanted, so it also works for values that
    // ses_read_signature rejects because of something behind it. Place 0 is the version, which has
    // to be an INTEGER; the others may have any tag.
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
    // A seal may stand there directly or packed into an OCTET STRING. In the first case its header
    // belongs to it, in the second the content is the complete seal.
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
    // Header, identifier and property are passed over without a look at their content, so a
    // picture can be shown even from a seal that ses_read_seal would refuse.
    if (!fields.next(&field) || !fields.next(&field) || !fields.next(&field)
        || !fields.next(DER_SEQUENCE, &picture))
        return false;
    der_reader values(picture.content);
    der_element bytes;
    if (!readText(&values, type) || !values.next(DER_OCTET_STRING, &bytes))
        return false;
    *data = bytes.content;
    return true;
}

std::string ses_property(const std::string &json)
{
    const auto escaped = [](unsigned long unit) {
        char text[24]; // the compiler cannot know how short it is
        snprintf(text, sizeof text, "\\u%04lx", unit);
        return std::string(text);
    };
    std::string result;
    for (size_t at = 0; at < json.size();) {
        unsigned long letter = 0;
        // Decodes one letter at a time and gives its length in octets, or less than 1 where the
        // octets are no UTF-8. Then a single octet is skipped and replaced by U+FFFD, so the loop
        // always moves on.
        const int length = UTF8_getc(
            reinterpret_cast<const unsigned char *>(json.data()) + at, int(json.size() - at), &letter);
        if (length < 1) // no UTF-8
            letter = 0xfffd;
        if (letter < 0x80)
            result += char(letter);
        else if (letter < 0x10000)
            result += escaped(letter);
        else
            result += escaped(0xd800 + ((letter - 0x10000) >> 10)) + escaped(0xdc00 + (letter & 0x3ff));
        at += size_t(length < 1 ? 1 : length);
    }
    return result;
}

// ---- checking ----

std::vector<der_bytes> ses_signers(const ses_seal &seal)
{
    std::vector<der_bytes> signers;
    for (const der_element &entry : der_list(seal.signers)) {
        der_reader pair(entry.content);
        der_element name, value;
        // Entries whose form does not fit the list's type are passed over, and a type other than 1
        // or 2 gives no signers at all.
        if (seal.list_type == 1 && entry.tag == DER_OCTET_STRING)
            signers.push_back(entry.content);
        else if (seal.list_type == 2 && entry.tag == DER_SEQUENCE && pair.next(&name)
            && pair.next(DER_OCTET_STRING, &value))
            signers.push_back(value.content);
    }
    return signers;
}

bool ses_is_listed(const ses_seal &seal, der_bytes certificate)
{
    if (!certificate.size)
        return false;
    // The names beside digests are the makers' own.
    const std::string digests[] = { digest_of(sm3_oid, certificate), digest_of("SHA256", certificate) };
    // Compared in all three forms whatever list_type says, so a list of type 1 that holds bare
    // digests is understood, too.
    for (const der_bytes &signer : ses_signers(seal))
        if (signer == certificate || signer == der_from(digests[0]) || signer == der_from(digests[1]))
            return true;
    return false;
}

static seal_use useOf(der_bytes method)
{
    const algorithm *known = algorithm_find(der_oid_text(method));
    return known ? known->use : NOT_IN_SEALS;
}

int ses_kind(const ses_seal &seal)
{
    const seal_standard &standard = *seal.standard;
    // The RSA kind needs both a standard that has one and a method for it; everything else gets
    // the standard's usual kind.
    return standard.rsa_kind && useOf(seal.method) == IN_RSA_SEALS ? standard.rsa_kind : standard.kind;
}

bool ses_knows_method(const seal_standard &standard, der_bytes method)
{
    const seal_use use = useOf(method);
    return use == IN_SEALS || (use == IN_RSA_SEALS && standard.rsa_kind);
}

static bool isSigned(const seal_standard &standard, der_bytes certificate, der_bytes method, der_bytes data,
    der_bytes signature)
{
    const x509_ptr signer = x509_read(certificate);
    const EVP_PKEY *key = signer ? X509_get0_pubkey(signer.get()) : nullptr;
    const algorithm *known = algorithm_find(der_oid_text(method));
    // The order matters: ses_knows_method is true only for a method that algorithm_find has, so
    // known is not null when it is used after it. The certificate's key must also be of the kind
    // that the method names.
    return key && ses_knows_method(standard, method) && EVP_PKEY_is_a(key, known->key)
        && signature_verify(signer.get(), known->digest, source_of(data), signature);
}

bool ses_is_genuine(const ses_seal &seal)
{
    const std::string name = seal.standard ? seal.standard->name : "";
    const der_bytes signed_bytes = der_from(seal.signed_bytes);
    // The standard's name is among the facts because it decides which methods are allowed: the
    // same seal can be good under one standard and not under another.
    return seal.standard
        && is_proven({ der_from(name), seal.maker, seal.method, signed_bytes, seal.signature },
            [&] { return isSigned(*seal.standard, seal.maker, seal.method, signed_bytes, seal.signature); });
}

bool ses_is_genuine(const ses_signature &signature)
{
    return signature.standard
        && isSigned(
            *signature.standard, signature.signer, signature.method, signature.to_sign, signature.signature);
}

bool ses_is_weak(const ses_signature &signature)
{
    ses_seal seal;
    // Either one is enough. A seal that cannot be read adds nothing here, and the signature's own
    // method still decides.
    return digest_is_weak(der_oid_text(signature.method))
        || (ses_read_seal(signature.seal, &seal) && digest_is_weak(der_oid_text(seal.method)));
}

bool ses_is_future(int64_t seconds)
{
    const int farthestZone = 14 * 3600; // some programs write the time on their wall and call it UTC
    // 14 hours are the zone farthest ahead of UTC. With the ten minutes for clocks that differ, a
    // time counts as future when it is more than 51000 seconds ahead.
    return seconds > time(nullptr) + farthestZone + ses_clocks_differ;
}

int ses_verify(const ses_signature &signature, der_bytes digest)
{
    ses_seal seal;
    const x509_ptr signer = x509_read(signature.signer);
    if (!signer || !ses_read_seal(signature.seal, &seal))
        return SES_MALFORMED;
    // Methods of RSA seals are not accepted here, although ses_is_genuine can check them where the
    // standard allows them.
    if (useOf(signature.method) != IN_SEALS || useOf(seal.method) != IN_SEALS)
        return SES_UNSUPPORTED;
    const x509_ptr maker = x509_read(seal.maker);
    if (!maker)
        return SES_MALFORMED;
    const bool signerFirst = signature.standard->signer_before_seal;
    const bool inPeriod = seal.from <= signature.time && signature.time <= seal.to;
    const bool signerValid = x509_valid_at(signer.get(), signature.time);
    // An empty digest never matches, not even an empty hash in the signature.
    const bool sameData = digest.size && signature.hash == digest;
    // Of several faults the first is told; callers know the order, which differs between the standards.
    if (!ses_is_genuine(signature))
        return SES_BAD_SIGNATURE;
    // Without a time no period can be checked, so the only fault still told is that of other data.
    // Otherwise the result is unsupported, never valid.
    if (!signature.time)
        return sameData ? SES_UNSUPPORTED : SES_OTHER_DATA;
    if (signerFirst && !signerValid)
        return SES_EXPIRED;
    // With changed data and a signer who is not listed, GM/T 0031 answers here with
    // SES_OTHER_DATA, while GB/T 38540 goes on and answers SES_NOT_LISTED below.
    if (signerFirst && !sameData)
        return SES_OTHER_DATA;
    if (!ses_is_listed(seal, signature.signer))
        return SES_NOT_LISTED;
    if (!ses_is_genuine(seal))
        return SES_BAD_SEAL;
    // The maker's certificate is measured by the time when the seal was made, not by that of the
    // signature: a seal outlives its maker's certificate.
    if (!x509_valid_at(maker.get(), seal.made))
        return SES_EXPIRED;
    // The code differs by standard: SES_EXPIRED for GM/T 0031, SES_OUTSIDE_PERIOD for GB/T 38540.
    if (!inPeriod)
        return signature.standard->outside_period;
    if (!signerValid)
        return SES_EXPIRED;
    return sameData ? SES_VALID : SES_OTHER_DATA;
}
