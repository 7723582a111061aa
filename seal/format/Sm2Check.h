// Checks of signature values with the platform's utility plug-in. Without it nothing verifies.
#ifndef SEAL_FORMAT_SM2CHECK_H
#define SEAL_FORMAT_SM2CHECK_H

#include <QByteArray>

#include "base/KWExport.h"

static const char sm2WithSm3[] = "1.2.156.10197.1.501", sm3Method[] = "1.2.156.10197.1.401";
// The signer's identity, which signatures with SM2 cover, too.
static const char sm2Identity[] = "1234567812345678";
static const int sm2IdentityLength = 16;

// The key is X and Y; the signature r and s, 64 bytes or DER.
KW_EXPORT bool sm2Verifies(const QByteArray &key, const QByteArray &data, const QByteArray &signature);
KW_EXPORT bool rsaVerifies(
    const QByteArray &certificate, const QByteArray &data, const QByteArray &signature);

#endif
