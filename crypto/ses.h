// Electronic seals and seal signatures of all standards. Every part
// stays the bytes that were signed; nothing is encoded anew. Plain C++, nothing raises.
#ifndef CRYPTO_SES_H
#define CRYPTO_SES_H

#include "crypto/der.h"
#include "crypto/seal_standard.h"

// What a check finds wrong. The table hands these numbers on; engine/records/verdicts.def has their texts.
enum ses_result {
    SES_VALID = 0,
    SES_UNUSABLE_KEY = 2,
    SES_MALFORMED = 301,
    SES_BAD_TIMESTAMP = 302,
    SES_UNREADABLE_TIMESTAMP = 303,
    SES_UNTRUSTED = 304,
    SES_BAD_SIGNATURE = 305,
    SES_UNSUPPORTED = 306,
    SES_EXPIRED = 307,
    SES_NOT_LISTED = 308,
    SES_BAD_SEAL = 309,
    SES_OUTSIDE_PERIOD = 310,
    SES_OTHER_DATA = 311,
    SES_LAST = SES_OTHER_DATA,
};

struct ses_seal {
    const seal_standard *standard = nullptr; // null: not read
    int version = 0, type = 0;
    der_bytes vendor, id, name; // the name in UTF-8
    int list_type = 1;          // what the list of signers holds: 1 certificates, 2 digests of them
    der_bytes signers;          // the list's elements
    int64_t made = 0, from = 0, to = 0;
    der_bytes picture_type, picture;
    int width = 0, height = 0; // mm
    der_bytes maker, method, signature;
    std::string signed_bytes;
};

struct ses_signature {
    const seal_standard *standard = nullptr; // its seal may follow another one
    int version = 0;
    der_bytes to_sign, seal, hash, property;
    int64_t time = 0;  // 0: nobody here can read it
    bool zoned = true; // else it may be that of any place, and is taken as local time
    der_bytes signer, method, signature;
    der_bytes timestamp; // without data when there is none
};

// False when the bytes are no such structure, or more than that. Zeros may fill up a signed value.
bool ses_read_seal(der_bytes bytes, ses_seal *seal);
bool ses_read_signature(der_bytes bytes, ses_signature *signature);

// These ask for less. The seal and the digest of the signed data inside a signed value, without data when it
// has none; and the picture that a seal shows: its type ("png", "ofd", ...) and data.
der_bytes ses_find_seal(der_bytes signed_value);
der_bytes ses_find_digest(der_bytes signed_value);
bool ses_read_picture(der_bytes seal, der_bytes *type, der_bytes *data);

// Who may sign with the seal: certificates, or digests of them.
std::vector<der_bytes> ses_signers(const ses_seal &seal);
bool ses_is_listed(const ses_seal &seal, der_bytes certificate);

int ses_kind(const ses_seal &seal); // of seal_kind

// Whether seals of this standard are signed so. Of another method nobody here can tell whether it is genuine.
bool ses_knows_method(const seal_standard &standard, der_bytes method);
// Whether the seal was signed with its maker's key, the value with its signer's.
bool ses_is_genuine(const ses_seal &seal);
bool ses_is_genuine(const ses_signature &signature);

// Signed values tell of their document in JSON, which must be ASCII there.
std::string ses_property(const std::string &json);

// Whether somebody may have let the signer or the seal's maker sign something harmless, to exchange it later.
bool ses_is_weak(const ses_signature &signature);

const int ses_clocks_differ = 10 * 60; // seconds; no time is compared more closely with another machine's
bool ses_is_future(int64_t seconds);

// Everything that can be checked without a list of trusted authorities. The digest is that of the signed
// data.
int ses_verify(const ses_signature &signature, der_bytes digest);

#endif
