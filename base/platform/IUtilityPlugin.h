// Digests, signatures and encodings for the programs that link no cryptography of their own.
#ifndef BASE_PLATFORM_IUTILITYPLUGIN_H
#define BASE_PLATFORM_IUTILITYPLUGIN_H

#include "base/platform/IPlugin.h"

// An SM2 key is a block of 132 bytes: 256 as a little-endian 32-bit number, X at 36, Y at 100, else zeros.
class KW_EXPORT IUtilityPlugin : public IPlugin {
public:
    using IPlugin::IPlugin;

    virtual int sm3_with_sm2(const unsigned char *message, int messageLength, const unsigned char *key,
        int keyLength, const unsigned char *userId, int userIdLength, unsigned char *digest)
        = 0; // non-zero: 32 bytes written
    virtual int sm2Verify(const unsigned char *key, int keyLength, const unsigned char *digest,
        int digestLength, const unsigned char *der, int derLength)
        = 0; // 0: valid
    virtual const unsigned char *sm2SignatureToDer(const unsigned char *rs, int rsLength, int *derLength) = 0;
    virtual int rsaVerifyWithCert(const unsigned char *cert, int certLength, const unsigned char *data,
        int dataLength, const unsigned char *signature, int signatureLength)
        = 0; // non-zero: valid
    // UTF-16BE in, UTF-8 out; bytes written. The second is the same.
    virtual int bmpStringToBytes(const unsigned char *units, int count, char *text, int capacity) = 0;
    virtual int bmpStringToStdString(const unsigned char *units, int count, char *text, int capacity) = 0;
    virtual const unsigned char *decodeBase64(const char *text, int length, int *outLength) = 0;
};

#endif
