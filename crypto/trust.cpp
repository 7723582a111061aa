/*
 * Decides whether a certificate can be trusted at a given moment. Revocation lists are parsed into
 * entries by serial number, and find_revocation merges what several lists say about one
 * certificate. trust_judge climbs from the signer through the certificates that came along and
 * puts each to the caller's ask, first for the stated time and, if a later moment is certain,
 * again for that. trust_store answers one such question from its own authorities and lists,
 * looking for revocation at each step up.
 */
#include "crypto/trust.h"

#include "crypto/certificate_fields.h"

#include <algorithm>
#include <ctime>
#include <openssl/err.h>
#include <openssl/x509v3.h>
#include <set>

// ---- revocation lists ----

static der_bytes valueOf(der_bytes extensions, const char *oid)
{
    for (const certificate_extension &one : certificate_read_extensions(extensions))
        if (one.oid == oid)
            return one.value;
    return {};
}

// Some authorities forget the zero that keeps a number positive, in the certificate or in the list.
static std::string_view numberOf(der_bytes serial)
{
    const std::string_view number(reinterpret_cast<const char *>(serial.data), serial.size);
    // 00 8F 01 and 8F 01 both become 8F 01, and a number of zeros alone becomes empty. Both the
    // entries and the lookup go through here, or they would not meet.
    return number.substr(std::min(number.find_first_not_of('\0'), number.size()));
}

std::shared_ptr<const revocation_list> revocation_list::read(std::string der)
{
    const auto list = std::make_shared<revocation_list>();
    // Issuer and entries point into these bytes, so they are put in place before parsing and stay
    // with the list.
    list->bytes = std::move(der);
    list->is_whole = true;
    der_element whole, stated, part, name, revoked;
    if (!der_reader(der_from(list->bytes)).next(DER_SEQUENCE, &whole)
        || !der_reader(whole.content).next(DER_SEQUENCE, &stated))
        return nullptr;
    der_reader parts(stated.content);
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
                list->entries.emplace(numberOf(serial.content), one.content);
    }
    if (parts.next(DER_CONTEXT, &part)) {
        list->is_delta = bool(valueOf(part.content, "2.5.29.27"));
        list->scope = valueOf(part.content, "2.5.29.28").text();
        const int indirect = 0x84;
        if (der_reader(der_from(list->scope)).next(DER_SEQUENCE, &part))
            for (const der_element &one : der_list(part.content))
                list->is_indirect = list->is_indirect || one.tag == indirect;
    }
    return list;
}

bool revocation_list::find(der_bytes serial, entry *found) const
{
    const auto place = entries.find(numberOf(serial));
    der_element time, value;
    *found = entry();
    // Whoever is missing from an incomplete list can't be cleared by it: the answer is true with
    // the earliest time, and find_revocation marks it uncertain.
    if (place == entries.end()) {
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
    // The day on which the key was lost may only move the moment back: revoked at 5000 and lost at
    // 3000 gives 3000, lost at 9000 leaves 5000. It stays at 1 or more, as 0 means not revoked.
    if (der_reader(valueOf(extensions.whole, "2.5.29.24")).next(&value) && der_get_time(value, &theft))
        found->since = std::max<int64_t>(std::min(found->since, theft), 1);
    return true;
}

// Once others may have the key of a clock, no word of it counts (RFC 3161, 4). Those with an authority's key
// make clocks as they need them.
static bool letsOthersIn(int reason)
{
    // Whatever is not named here, a hold included, counts as a key in other hands.
    static const int harmless[] = { CRL_REASON_UNSPECIFIED, CRL_REASON_AFFILIATION_CHANGED,
        CRL_REASON_SUPERSEDED, CRL_REASON_CESSATION_OF_OPERATION };
    return std::find(std::begin(harmless), std::end(harmless), reason) == std::end(harmless);
}

revocation find_revocation(der_bytes certificate, const revocation_lists &lists, bool for_clock)
{
    certificate_fields fields;
    revocation result;
    if (!certificate_read_fields(certificate, &fields))
        return result;
    // The lists have to come newest first. If one made at 300 clears the certificate, a hold in
    // one of 200 with the same scope is over; a certain revocation for another reason still
    // stands.
    std::set<std::string> released; // by newer lists
    for (const auto &list : lists) {
        revocation_list::entry entry;
        const bool listed = list->find(fields.serial, &entry);
        // After the certificate's last day an authority may drop it from its lists, so absence
        // from a later one proves nothing.
        if ((!listed && (list->is_delta || list->is_indirect || list->made > fields.to)) // it says nothing
            || (list->issuer && !list->is_indirect && !x509_same_name(list->issuer, fields.issuer_name)))
            continue;
        const bool is_certain = list->is_whole && !list->is_indirect;
        if (!is_certain && result.since && result.is_certain)
            continue;
        if (!listed || entry.reason == CRL_REASON_REMOVE_FROM_CRL) {
            released.insert(list->scope);
            continue;
        }
        if ((!is_certain || entry.reason == CRL_REASON_CERTIFICATE_HOLD) && released.count(list->scope))
            continue;
        // For a clock whose key may be in other hands the revocation reaches back to 1, which
        // voids its earlier stamps, too.
        const int64_t since = for_clock && letsOthersIn(entry.reason) ? 1 : entry.since;
        // The earliest moment wins among equals, and a certain entry replaces an uncertain one;
        // the reverse was turned away above.
        if (!result.since || since < result.since || is_certain != result.is_certain)
            result = { since, std::max(entry.reason, 0), certificate.text(), is_certain, list->made };
    }
    return result;
}

// ---- whom to trust ----

const char trust_unproven_time[] = "签章者声明的时间早于吊销，但没有可信的时间戳能证明。";
const char trust_stamped_later[] = "时间戳证明签章时间晚于签章者声明的时间。";

// A proof can only move the certain moment forward: stated 1000 and proven 1500 gives 1500, proven
// 800 gives 1000. Without proof (0) the present is taken.
signing_time::signing_time(int64_t stated_time, int64_t proven_by)
    : stated(stated_time)
    , certain(std::max(stated_time, proven_by ? proven_by : int64_t(time(nullptr))))
{
}

bool trust_ended_between(der_bytes certificate, int64_t stated, int64_t stamped)
{
    const x509_ptr read = x509_read(certificate);
    return read && stated < stamped && x509_valid_at(read.get(), stated)
        && !x509_valid_at(read.get(), stamped);
}

namespace {

struct ChainLink {
    der_bytes certificate;
    int issued; // place of the link below it, -1 for the first
    int height; // above the first
};

// One that came along speaks for itself only by what its issuer has written into it.
bool mayStandAbove(der_bytes authority, const std::vector<ChainLink> &links, int below)
{
    const x509_ptr read = x509_read(authority);
    const uint32_t flags = read ? X509_get_extension_flags(read.get()) : 0;
    // -1 means no limit. A limit of 0 allows only the signer below, so a link of height 1 is
    // refused.
    const long most = read ? X509_get_pathlen(read.get()) : 0; // authorities between it and the signer
    if (!(flags & EXFLAG_CA) || (flags & (EXFLAG_CRITICAL | EXFLAG_INVALID))
        || (most >= 0 && links[size_t(below)].height > most)
        || !x509_is_issued_by(links[size_t(below)].certificate, authority))
        return false;
    // What an authority is restricted to binds everything beneath it, so the walk goes down to the
    // signer.
    for (; below >= 0; below = links[size_t(below)].issued)
        if (!x509_may_certify(read.get(), x509_read(links[size_t(below)].certificate).get()))
            return false;
    return true;
}

// The later moment counts for what was revoked since: as long as the certificate would have been valid. About
// its last hours not all clocks agree.
int64_t momentFor(der_bytes certificate, signing_time time, bool later)
{
    // With a stated day 10, a certain day 50 and validity until day 40, the later moment is day
    // 39; it never falls before the stated one.
    const int day = 24 * 3600;
    certificate_fields fields;
    return !later || !certificate_read_fields(certificate, &fields)
        ? time.stated
        : std::max(time.stated, std::min(time.certain, fields.to - day));
}

trust_answer follow(der_bytes certificate, const certificate_list &carried, signing_time time, bool later,
    const trust_source &ask)
{
    const int longest = 4;                         // authorities above the signer
    const size_t mostCarried = 32, mostLinks = 12; // nobody needs more; a forger could send thousands
    std::vector<ChainLink> links = { { certificate, -1, 0 } };
    trust_answer result = TRUST_NO_AUTHORITY;
    const bool isClock = x509_is_for_timestamps(x509_read(certificate).get());
    for (size_t i = 0; i < links.size(); ++i) {
        // A copy, as push_back below may move the links.
        const ChainLink link = links[i];
        const x509_ptr read = x509_read(link.certificate);
        if (!read || (i > 0 && !x509_valid_at(read.get(), time.stated)))
            continue;
        // Whoever has an authority's key makes himself a clock that goes as he likes.
        const int64_t moment = i > 0 && isClock ? momentFor(link.certificate, signing_time(time.stated), true)
                                                : momentFor(link.certificate, time, later);
        const trust_answer answer = ask({ link.certificate, moment });
        // About the signer any answer but TRUST_NO_AUTHORITY is final; higher up only a good one
        // ends the search, as another way may lead further.
        if (answer == TRUST_GOOD || (i == 0 && answer != TRUST_NO_AUTHORITY))
            return answer;
        if (answer != TRUST_NO_AUTHORITY && answer != TRUST_OPEN)
            result = answer;
        if (answer != TRUST_NO_AUTHORITY || !x509_valid_at(read.get(), time.stated))
            continue;
        for (size_t k = 0; link.height < longest && k < std::min(carried.size(), mostCarried); ++k) {
            const der_bytes other = der_from(carried[k]);
            const bool known = std::any_of(
                links.begin(), links.end(), [&](const ChainLink &one) { return one.certificate == other; });
            if (!known && links.size() < mostLinks && mayStandAbove(other, links, int(i)))
                links.push_back({ other, int(i), link.height + 1 });
        }
    }
    return result;
}

} // namespace

trust_answer trust_judge(
    der_bytes certificate, const certificate_list &carried, signing_time time, const trust_source &ask)
{
    const x509_ptr read = x509_read(certificate);
    if (read && !x509_is_for_signing(read.get()) && !x509_is_for_timestamps(read.get()))
        return TRUST_NOT_FOR_SIGNING;
    const trust_answer answer = follow(certificate, carried, time, false, ask);
    if (answer != TRUST_GOOD || time.certain <= time.stated)
        return answer;
    const trust_answer later = follow(certificate, carried, time, true, ask);
    // Only a definite or suspected end counts against the signature now; if nobody is found for
    // the later moment, the first answer stands.
    return later == TRUST_EXPIRED || later == TRUST_REVOKED ? TRUST_REVOKED_LATER
        : later == TRUST_UNSURE_REVOKED                     ? later
                                                            : answer;
}

trust_store::trust_store(const std::vector<std::string> &known, revocation_lists known_lists)
    : lists(std::move(known_lists))
{
    for (const std::string &one : known)
        if (x509_ptr certificate = x509_read(der_from(one)))
            authorities.push_back({ one, std::move(certificate) });
    // find_revocation needs this order. The pointers are followed here, so the null that
    // revocation_list::read returns on failure must not be passed in.
    std::stable_sort(
        lists.begin(), lists.end(), [](const auto &a, const auto &b) { return a->made > b->made; });
}

trust_answer trust_store::judge(const trust_question &question, revocation *why) const
{
    const x509_ptr read = x509_read(question.certificate);
    return !read ? TRUST_NO_AUTHORITY
        : !x509_valid_at(read.get(), question.seconds)
        ? TRUST_EXPIRED
        : judge(question, x509_is_for_timestamps(read.get()), why, 0);
}

// What lies here was put here: an authority is trusted though nobody knows who stands above it.
trust_answer trust_store::judge(
    const trust_question &question, bool for_clock, revocation *why, int height) const
{
    const int highest = 8; // authorities may have certified each other
    // Must be readable: the public judge has checked the certificate, and the authorities were
    // parsed when the store was made.
    const x509_ptr read = x509_read(question.certificate);
    revocation found = find_revocation(question.certificate, lists, for_clock);
    // A list of tomorrow shows that the clock here is slow.
    const int64_t now = time(nullptr), hour = 3600;
    // If a question is about now, 10:00, and the list was made at 12:00, a revocation of 11:00
    // counts already. Questions about the past are not moved.
    const bool isSlow = question.seconds > now - hour && found.told > now;
    if (found.since && found.since <= std::max(question.seconds, isSlow ? found.told : 0)) {
        *why = std::move(found);
        return why->is_certain ? TRUST_REVOKED : TRUST_UNSURE_REVOKED;
    }
    // Whom an authority below it names can't be seen from here.
    const bool mayNameOthers = height == 0 && (X509_get_extension_flags(read.get()) & EXFLAG_CA);
    trust_answer result = TRUST_NO_AUTHORITY;
    for (const authority &one : authorities) {
        const der_bytes issuer = der_from(one.bytes);
        if (X509_NAME_cmp(X509_get_issuer_name(read.get()), X509_get_subject_name(one.certificate.get()))
            || !x509_is_issued_by(question.certificate, issuer)
            || (mayNameOthers && X509_get_ext_by_NID(one.certificate.get(), NID_name_constraints, -1) >= 0))
            continue;
        // A certificate that issued itself ends the climb, as does the height limit.
        const trust_answer above = issuer == question.certificate || height >= highest
            ? TRUST_GOOD
            : judge({ issuer, question.seconds }, for_clock, why, height + 1);
        // Only revocation further up spoils a known authority; finding nobody above it does not.
        if (above != TRUST_REVOKED && above != TRUST_UNSURE_REVOKED)
            return TRUST_GOOD;
        // Once one way was unsure, a certain revocation on another does not replace it.
        if (result != TRUST_UNSURE_REVOKED)
            result = above;
    }
    return result;
}
