// Signed values in DER: those made with a seal, and plain ones in the form of GB/T 35275.
#ifndef PLATFORM_SOFTSEAL_SIGNEDVALUE_H
#define PLATFORM_SOFTSEAL_SIGNEDVALUE_H

#include <QDateTime>

#include "platform/softseal/Keys.h"

struct SoftSealEntry;

struct Signer {
    QByteArray certificate; // DER
    KeyPtr key;
};

// Empty when something is refused.
KW_EXPORT QByteArray signWithSeal(const SoftSealEntry &seal, const Signer &signer, const QByteArray &property,
    const QByteArray &digest, const QDateTime &time);
// The time is signed, so that the value outlives its certificate.
KW_EXPORT QByteArray signPlainly(const Signer &signer, const QByteArray &digest, const QDateTime &time);

struct PlainSignature {
    QByteArray digest, signer, signature;
    QDateTime time; // invalid when it tells none
};
KW_EXPORT bool readPlainSignature(const QByteArray &der, PlainSignature *out);

#endif
