// The platform's cryptography for libraries that link none.
#ifndef PLATFORM_SOFTSEAL_UTILITYPLUGIN_H
#define PLATFORM_SOFTSEAL_UTILITYPLUGIN_H

#include "base/platform/IUtilityPlugin.h"
#include "platform/softseal/SoftPlugin.h"

// Declares the digest, signature, certificate and text conversion calls of IUtilityPlugin on top
// of SoftPlugin, so a library can reach them through the interface alone. Input comes as a pointer
// with its length or count; byte results go into the caller's buffer or come back as a pointer
// whose length is in an out parameter.
class UtilityPlugin : public SoftPlugin<IUtilityPlugin> {
public:
    UtilityPlugin();

    // No capacity is passed for digest: the caller must know beforehand how much room it needs.
    int sm3_with_sm2(const unsigned char *message, int messageLength, const unsigned char *key, int keyLength,
        const unsigned char *userId, int userIdLength, unsigned char *digest) override;
    int sm2Verify(const unsigned char *key, int keyLength, const unsigned char *digest, int digestLength,
        const unsigned char *der, int derLength) override;
    const unsigned char *sm2SignatureToDer(const unsigned char *rs, int rsLength, int *derLength) override;
    int rsaVerifyWithCert(const unsigned char *cert, int certLength, const unsigned char *data,
        int dataLength, const unsigned char *signature, int signatureLength) override;
    int bmpStringToBytes(const unsigned char *units, int count, char *text, int capacity) override;
    int bmpStringToStdString(const unsigned char *units, int count, char *text, int capacity) override;
    const unsigned char *decodeBase64(const char *text, int length, int *outLength) override;
};

#endif
