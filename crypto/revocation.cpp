/*
 * Reads certificate revocation lists and decides from them since when a certificate counts as
 * revoked. Reading leaves a sorted table of views into the list's own bytes, so that asking for a
 * serial number is a binary search. find_revocation goes through the lists from the newest to the
 * oldest, and what a newer one has released changes how an older one is taken; the order of the
 * lists is therefore part of its input. A list that was cut off stays in use, but then counts each
 * serial number that it lacks as revoked.
 */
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
    // A shorter number is the smaller one, which holds only without leading zeros: 7F comes before
    // 01 00. Sorting and searching must share this order.
    return a.size != b.size ? a.size < b.size : memcmp(a.data, b.data, a.size) < 0;
}

static der_bytes valueOf(der_bytes extensions, const char *oid)
{
    for (const certificate_extension &one : certificate_read_extensions(extensions))
        if (one.oid == oid)
            return one.value;
    return {};
}

// Some authorities forget the zero that keeps a number positive, in the certificate or in the list.
static der_bytes numberOf(der_bytes serial)
{
    // One octet always stays, so that the number 0 keeps its single zero. 00 8F and 8F both become
    // 8F.
    while (serial.size > 1 && *serial.data == 0)
        serial = { serial.data + 1, serial.size - 1 };
    return serial;
}

// What there is of a sequence's content.
static der_bytes beginningOf(der_bytes sequence, bool *is_whole)
{
    der_element whole;
    if (der_reader(sequence).next(DER_SEQUENCE, &whole))
        return whole.content;
    *is_whole = false;
    // Tag and first length octet make two; with its high bit set, the latter's low seven bits
    // count the length octets that follow. 30 82 10 00 has a head of 2 + 2 = 4.
    const size_t head = sequence.size > 1 ? 2 + (sequence.data[1] & 0x80 ? sequence.data[1] & 0x7f : 0) : 0;
    return head && head <= sequence.size && *sequence.data == DER_SEQUENCE
        ? der_bytes{ sequence.data + head, sequence.size - head }
        : der_bytes();
}

std::shared_ptr<const revocation_list> revocation_list::read(std::string der)
{
    const auto list = std::make_shared<revocation_list>();
    // Has to be in its final place before anything is parsed, as issuer and entries point into
    // this string.
    list->bytes = std::move(der);
    list->is_whole = true;
    der_element part, name, revoked;
    der_reader parts(beginningOf(beginningOf(der_from(list->bytes), &list->is_whole), &list->is_whole));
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
                list->entries.emplace_back(numberOf(serial.content), one.content);
        std::sort(list->entries.begin(), list->entries.end(),
            [](const auto &a, const auto &b) { return isLess(a.first, b.first); });
    }
    // The mere presence of the delta indicator is enough. The distribution point stays undecoded,
    // since scopes are only compared for equality.
    if (parts.next(DER_CONTEXT, &part)) {
        list->is_delta = bool(valueOf(part.content, "2.5.29.27"));
        list->scope = valueOf(part.content, "2.5.29.28").text();
    }
    // Stands for the whole list among the facts in is_signed_by.
    list->digest = digest_of(sm3_oid, der_from(list->bytes));
    return list;
}

bool revocation_list::find(der_bytes serial, entry *found) const
{
    serial = numberOf(serial);
    const auto place = std::lower_bound(entries.begin(), entries.end(), serial,
        [](const auto &one, der_bytes sought) { return isLess(one.first, sought); });
    der_element time, value;
    *found = entry();
    // A whole list that lacks the number does not revoke it. One that was cut off does, since 1,
    // because 0 would mean not revoked.
    if (place == entries.end() || !(place->first == serial)) {
        found->since = 1; // whenever it was
        return !is_whole;
    }
    der_reader parts(place->second);
    parts.next(&value);
    if (!parts.next(&time) || !der_get_time(time, &found->since))
        found->since = 1;
    der_element extensions;
    parts.next(DER_SEQUENCE, &extensions);
    if (der_reader(valueOf(extensions.whole, "2.5.29.21")).next(&value))
        der_get_int(value.content, &found->reason);
    int64_t theft = 0; // as far as the authority knows
    // The earlier of both times counts, but at least 1: revoked at 5000 with a theft at 3000 gives
    // 3000, a theft before 1970 gives 1.
    if (der_reader(valueOf(extensions.whole, "2.5.29.24")).next(&value) && der_get_time(value, &theft))
        found->since = std::max<int64_t>(std::min(found->since, theft), 1);
    return true;
}

bool revocation_list::is_signed_by(der_bytes authority) const
{
    return is_proven({ der_from(digest), authority },
        [&] { return x509_has_signed(x509_read(authority).get(), der_from(bytes)); });
}

// Once others may have the key of a clock, no word of it counts (RFC 3161, 4). Those with an authority's key
// make clocks as they need them.
static bool letsOthersIn(int reason)
{
    // A reason that was not told, -1, is not among these and so counts as letting others in.
    static const int harmless[] = { CRL_REASON_UNSPECIFIED, CRL_REASON_AFFILIATION_CHANGED,
        CRL_REASON_SUPERSEDED, CRL_REASON_CESSATION_OF_OPERATION };
    return std::find(std::begin(harmless), std::end(harmless), reason) == std::end(harmless);
}

revocation find_revocation(der_bytes certificate, const std::vector<der_bytes> &authorities,
    const revocation_lists &lists, bool for_clock)
{
    certificate_fields fields;
    revocation result;
    if (!certificate_read_fields(certificate, &fields))
        return result;
    std::set<std::string> released; // by newer lists
    for (const auto &list : lists) {
        revocation_list::entry entry;
        const bool listed = list->find(fields.serial, &entry);
        // Silence means something only in a full list that was made before the certificate ended,
        // as expired ones are dropped from later lists.
        if ((!listed && (list->is_delta || list->made > fields.to)) // it says nothing
            || (list->issuer && !x509_same_name(list->issuer, fields.issuer_name)))
            continue;
        const bool is_proven = std::any_of(authorities.begin(), authorities.end(),
            [&](der_bytes authority) { return list->is_signed_by(authority); });
        // An unproven list can only accuse, and never replaces what a proven one has said.
        if (!is_proven && (!listed || (result.since && result.is_proven)))
            continue;
        if (!listed || entry.reason == CRL_REASON_REMOVE_FROM_CRL) {
            if (is_proven)
                released.insert(list->scope);
            continue;
        }
        // A hold on day 10 is over when a proven list of day 20 with the same scope no longer has
        // the number. A stolen key in the list of day 10 still counts.
        if ((!is_proven || entry.reason == CRL_REASON_CERTIFICATE_HOLD) && released.count(list->scope))
            continue;
        const int64_t since = for_clock && letsOthersIn(entry.reason) ? 1 : entry.since;
        // The earliest time wins among equals. Where the proofs differ, this list is the proven
        // one, as the check above has skipped the opposite case.
        if (!result.since || since < result.since || is_proven != result.is_proven)
            result = { since, std::max(entry.reason, 0), certificate.text(), is_proven, list->made };
    }
    return result;
}
