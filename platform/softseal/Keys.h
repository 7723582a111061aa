// SM2 keys.
#ifndef PLATFORM_SOFTSEAL_KEYS_H
#define PLATFORM_SOFTSEAL_KEYS_H

#include <memory>
#include <vector>

#include <openssl/evp.h>

#include <QByteArray>

#include "base/KWExport.h"
#include "crypto/der.h"

using KeyPtr = std::shared_ptr<EVP_PKEY>; // wipes the key when the last one goes

KW_EXPORT KeyPtr newSm2Key();
// The key as PKCS#8 in PEM, enciphered with the PIN.
QByteArray encipherKey(const KeyPtr &key, const QByteArray &pin);
// Those that stand one after another; null for each that the PIN does not open.
std::vector<KeyPtr> decipherKeys(const QByteArray &pem, const QByteArray &pin);
int countKeys(const QByteArray &pem); // whatever their PIN
// Over the SM3 digest of the signer's identity and the data; DER of r and s.
QByteArray sm2Sign(const KeyPtr &key, const QByteArray &data);

// The ciphertext in DER. Empty when refused: another kind of key, or not meant for this one.
QByteArray sm2Encrypt(const KeyPtr &key, const QByteArray &data);
QByteArray sm2Decrypt(const KeyPtr &key, const QByteArray &envelope);

// A caller's secret without a copy that would stay behind.
inline QByteArray borrowed(const char *secret)
{
    return QByteArray::fromRawData(secret, int(qstrlen(secret)));
}

inline const unsigned char *bytesOf(const QByteArray &data)
{
    return reinterpret_cast<const unsigned char *>(data.constData());
}

inline der_bytes derOf(const QByteArray &data) { return { bytesOf(data), size_t(data.size()) }; }

#endif
