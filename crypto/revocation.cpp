#include "crypto/revocation.h"

#include "crypto/certificate_fields.h"
#include "crypto/proven.h"

#include <algorithm>
#include <cstring>
#include <openssl/err.h>
#include <openssl/x509v3.h>
#include <set>

static bool isLess(der_bytes a, der_bytes b)
{
    return a.size != b.size ? a.size < b.size : memcmp(a.data, b.data, a.size) < 0;
}

static der_bytes valueOf(der_bytes extensions, const char *oid)
{
    der_element list;
    if (!der_reader(extensions).next(DER_SEQUENCE, &list))
        return {};
    for (const der_element &one : der_list(list.content)) {
        const std::vector<der_element> parts = der_list(one.content); // name, perhaps "critical", value
        if (parts.size() >= 2 && parts.back().tag == DER_OCTET_STRING
            && der_oid_text(parts.front().content) == oid)
            return parts.back().content;
    }
    return {};
}

std::shared_ptr<const revocation_list> revocation_list::read(std::string der)
{
    const auto list = std::make_shared<revocation_list>();
    list->bytes = std::move(der);
    der_element whole, body, part, name, revoked;
    if (!der_reader(der_from(list->bytes)).next(DER_SEQUENCE, &whole)
        || !der_reader(whole.content).next(DER_SEQUENCE, &body))
        return nullptr;
    der_reader parts(body.content);
    parts.next(DER_INTEGER, &part); // version
    if (!parts.next(DER_SEQUENCE, &part) || !parts.next(DER_SEQUENCE, &name) || !parts.next(&part)
        || !der_get_time(part, &list->made))
        return nullptr;
    list->issuer = name.whole;
    if (parts.peek() == DER_UTC_TIME || parts.peek() == DER_GENERALIZED_TIME)
        parts.next(&part); // when the next one comes
    if (parts.next(DER_SEQUENCE, &revoked)) {
        der_reader all(revoked.content);
        for (der_element one, serial; all.next(DER_SEQUENCE, &one);)
            if (der_reader(one.content).next(DER_INTEGER, &serial))
                list->entries.emplace_back(serial.content, one.content);
        std::sort(list->entries.begin(), list->entries.end(),
            [](const auto &a, const auto &b) { return isLess(a.first, b.first); });
    }
    if (parts.next(DER_CONTEXT, &part)) {
        list->is_delta = bool(valueOf(part.content, "2.5.29.27"));
        list->scope = valueOf(part.content, "2.5.29.28").text();
    }
    list->digest = digest_of(sm3_oid, der_from(list->bytes));
    return list;
}

bool revocation_list::find(der_bytes serial, entry *found) const
{
    const auto place = std::lower_bound(entries.begin(), entries.end(), serial,
        [](const auto &one, der_bytes sought) { return isLess(one.first, sought); });
    der_element time, value;
    if (place == entries.end() || !(place->first == serial))
        return false;
    *found = entry();
    der_reader parts(place->second);
    parts.next(&value);
    if (!parts.next(&time) || !der_get_time(time, &found->since))
        found->since = 1; // whenever it was
    der_element extensions;
    parts.next(DER_SEQUENCE, &extensions);
    if (der_reader(valueOf(extensions.whole, "2.5.29.21")).next(&value))
        der_get_int(value.content, &found->reason);
    int64_t theft = 0; // as far as the authority knows
    if (der_reader(valueOf(extensions.whole, "2.5.29.24")).next(&value) && der_get_time(value, &theft))
        found->since = std::max<int64_t>(std::min(found->since, theft), 1);
    return true;
}

bool revocation_list::is_signed_by(der_bytes authority) const
{
    return is_proven({ der_from(digest), authority },
        [&] { return x509_has_signed(x509_read(authority).get(), der_from(bytes)); });
}

// Of somebody who vouches for the time by his own word: once others may have his key, no word of his counts
// (RFC 3161, 4).
static bool isClockOfOthers(const X509 *certificate, int reason)
{
    static const int harmless[] = { CRL_REASON_UNSPECIFIED, CRL_REASON_AFFILIATION_CHANGED,
        CRL_REASON_SUPERSEDED, CRL_REASON_CESSATION_OF_OPERATION };
    return x509_is_for_timestamps(certificate)
        && std::find(std::begin(harmless), std::end(harmless), reason) == std::end(harmless);
}

revocation find_revocation(
    der_bytes certificate, const std::vector<der_bytes> &authorities, const revocation_lists &lists)
{
    certificate_fields fields;
    const x509_ptr read = x509_read(certificate);
    revocation result;
    if (!read || !certificate_read_fields(certificate, &fields))
        return result;
    std::set<std::string> released; // by newer lists
    for (const auto &list : lists) {
        revocation_list::entry entry;
        const bool listed = list->find(fields.serial, &entry);
        if ((!listed && (list->is_delta || list->made > fields.to)) // it says nothing
            || !x509_same_name(list->issuer, fields.issuer_name)
            || std::none_of(authorities.begin(), authorities.end(),
                [&](der_bytes authority) { return list->is_signed_by(authority); }))
            continue;
        if (!listed || entry.reason == CRL_REASON_REMOVE_FROM_CRL) {
            released.insert(list->scope);
            continue;
        }
        if (entry.reason == CRL_REASON_CERTIFICATE_HOLD && released.count(list->scope))
            continue;
        const int64_t since = isClockOfOthers(read.get(), entry.reason) ? 1 : entry.since;
        if (!result.since || since < result.since)
            result = { since, std::max(entry.reason, 0), certificate.text() };
    }
    return result;
}
