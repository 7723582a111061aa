// SM2 keys, and digests.
#ifndef PLATFORM_SOFTSEAL_KEYS_H
#define PLATFORM_SOFTSEAL_KEYS_H

#include <memory>

#include <openssl/evp.h>

#include <QByteArray>

#include "base/KWExport.h"

using KeyPtr = std::shared_ptr<EVP_PKEY>; // wipes the key when the last one goes

KW_EXPORT KeyPtr newSm2Key();
// The key as PKCS#8 in PEM, enciphered with the PIN.
QByteArray encipherKey(const KeyPtr &key, const QByteArray &pin);
KeyPtr decipherKey(const QByteArray &pem, const QByteArray &pin); // null: another PIN
// Over the SM3 digest of the signer's identity and the data; DER of r and s.
QByteArray sm2Sign(const KeyPtr &key, const QByteArray &data);

// The ciphertext in DER. Empty when refused: another kind of key, or not meant for this one.
QByteArray sm2Encrypt(const KeyPtr &key, const QByteArray &data);
QByteArray sm2Decrypt(const KeyPtr &key, const QByteArray &envelope);

// By OID or name. Null for a method that nobody here asks for.
KW_EXPORT const EVP_MD *digestMethod(const QByteArray &name);
KW_EXPORT QByteArray digestOf(const EVP_MD *method, const QByteArray &data);

KW_EXPORT void wipe(QByteArray *secret);
// A caller's secret without a copy that would stay behind.
inline QByteArray borrowed(const char *secret)
{
    return QByteArray::fromRawData(secret, int(qstrlen(secret)));
}

inline const unsigned char *bytesOf(const QByteArray &data)
{
    return reinterpret_cast<const unsigned char *>(data.constData());
}

#endif
