// Whether a signer is who his certificate says, and was allowed to sign then: the one judgement for signers,
// makers of seals and timestamps alike (RFC 5280, 6). Plain C++, nothing raises.
#ifndef CRYPTO_TRUST_H
#define CRYPTO_TRUST_H

#include "crypto/certificate.h"

#include <string_view>
#include <unordered_map>

// What authorities say of the certificates that they have revoked (RFC 5280, 5). Plain C++, nothing raises.

struct revocation {
    int64_t since = 0;       // 0: not revoked. With a stolen key, since the theft
    int reason = 0;          // as OpenSSL's CRL_REASON_...
    std::string certificate; // that was revoked: the signer's, or that of an authority above him
    bool is_certain = true;  // false: the list may speak of somebody else, or could not be read whole
    int64_t told = 0;        // when the list was made
};

// Those at hand were put here, as were the authorities: nobody else need vouch for them. One without content
// is a list that cannot be read. It may have named anybody.
class revocation_list {
public:
    // Null when the bytes are none, or were cut off.
    static std::shared_ptr<const revocation_list> read(std::string der);

    struct entry {
        int64_t since = 0;
        int reason = -1; // -1: not told
    };
    bool find(der_bytes serial, entry *found) const;

    int64_t made = INT64_MAX; // so that no other list is newer
    bool is_delta = false;    // tells only what is new
    bool is_indirect = false; // tells of other authorities' certificates, too (5.2.5)
    bool is_whole = false;
    std::string scope;        // which certificates it speaks of, where an authority spreads them over several
    der_bytes issuer;         // its name

private:
    std::string bytes;
    std::unordered_map<std::string_view, der_bytes> entries; // by serial number
};
using revocation_lists = std::vector<std::shared_ptr<const revocation_list>>; // the newest one first

// By lists of the certificate's own authority. Whoever was revoked stays so, also
// when a later list drops him because he has expired; only what is on hold can come back. With `for_clock` it
// is about somebody who vouches for the time, or an authority above him.
revocation find_revocation(der_bytes certificate, const revocation_lists &lists, bool for_clock);

#define TRUST_FUTURE_TEXT "签章时间晚于本机时间，请检查系统日期"

enum trust_answer {
    TRUST_GOOD,
    TRUST_NO_AUTHORITY,   // nobody known here has issued the certificate
    TRUST_OPEN,           // nor can anybody above it tell
    TRUST_EXPIRED,        // not valid at that time
    TRUST_REVOKED,        // it, or an authority's above it
    TRUST_REVOKED_LATER,  // than the signer says that he signed, which nothing proves
    TRUST_UNSURE_REVOKED, // a list may say so
    TRUST_NOT_FOR_SIGNING // but for something else
};

// When somebody signed: as he states, and when the signature was there for certain. Only a trusted timestamp
// proves that it is older than now.
struct signing_time {
    explicit signing_time(int64_t stated_time, int64_t proven_by = 0);
    int64_t stated, certain;
};

// Who knows certificates answers for one of them, at that time.
struct trust_question {
    der_bytes certificate;
    int64_t seconds;
};
using trust_source = std::function<trust_answer(const trust_question &)>;

// Asks about each certificate from the signer's up to one that the source trusts, by way of the authorities
// that came along.
trust_answer trust_judge(
    der_bytes certificate, const certificate_list &carried, signing_time time, const trust_source &ask);

// The authorities and revocation lists at hand. Any thread may ask.
class trust_store {
public:
    trust_store(const std::vector<std::string> &authorities, revocation_lists lists);
    // `why` gets who was revoked, and when.
    trust_answer judge(const trust_question &question, revocation *why) const;

private:
    struct authority {
        std::string bytes;
        x509_ptr certificate;
    };
    trust_answer judge(const trust_question &question, bool for_clock, revocation *why, int height) const;
    std::vector<authority> authorities;
    revocation_lists lists;
};

// Words for users, which stand behind others: a revocation came later than the signer says that he signed; a
// certificate or seal had expired when a timestamp was made, and not yet when the signer says.
extern const char trust_unproven_time[], trust_stamped_later[];
bool trust_ended_between(der_bytes certificate, int64_t stated, int64_t stamped);

#endif
