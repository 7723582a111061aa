// The standards of electronic seals. What tells one from another stands in a row, and nowhere else. Plain
// C++.
#ifndef CRYPTO_SEAL_STANDARD_H
#define CRYPTO_SEAL_STANDARD_H

#include <vector>

enum seal_kind {      // the platform's numbers
    SEAL_PICTURE = 1, // 0 is a picture, too
    SEAL_GMT_0031 = 2,
    SEAL_GBT_38540 = 3,
    SEAL_GMT_0031_RSA = 4,
};

// Where the certificate and the method of who signed stand, in a seal its maker's, in a signed value the
// signer's.
enum seal_layout {
    SEAL_SIGNER_WITHIN, // among what is signed
    SEAL_SIGNER_BEHIND, // behind it; seals also tell what their list of signers holds, and may have
                        // extensions
};

struct seal_standard {
    seal_kind kind;
    const char *name, *user_name;
    int version; // that new seals and signed values state; readers don't insist on it
    seal_layout layout;
    int time, signing_time; // DER tags of the times in seals and in signed values
    int rsa_kind;           // of seals that were made with an RSA key and SHA-1; 0: not allowed
    // Of several faults the first is told, and callers know the order.
    bool signer_before_seal;
    int outside_period; // a code of ses_result
};

const std::vector<seal_standard> &seal_standards();                     // the newest comes last
const seal_standard *seal_standard_of(int kind);                        // null for a picture
const seal_standard &seal_standard_of(seal_layout layout, int version); // of what was read

#endif
