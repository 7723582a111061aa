#include "seal/format/Sm2Check.h"

#include "base/platform/IUtilityPlugin.h"
#include "base/platform/PlatformHost.h"

static const unsigned char *bytes(const QByteArray &data)
{
    return reinterpret_cast<const unsigned char *>(data.constData());
}

bool sm2Verifies(const QByteArray &key, const QByteArray &data, const QByteArray &signature)
{
    IUtilityPlugin *plugin = getUtilityPlugin();
    if (!plugin || key.size() != 64 || data.isEmpty() || signature.isEmpty())
        return false;
    QByteArray block(132, '\0');
    block[1] = 1; // 256 bits, little-endian
    block.replace(36, 32, key.left(32));
    block.replace(100, 32, key.mid(32));
    unsigned char digest[32] = {};
    if (!plugin->sm3_with_sm2(bytes(data), data.size(), bytes(block), block.size(),
            reinterpret_cast<const unsigned char *>(sm2Identity), sm2IdentityLength, digest))
        return false;
    QByteArray der = signature;
    if (signature.size() == 64) {
        int length = 0;
        const unsigned char *converted = plugin->sm2SignatureToDer(bytes(signature), 64, &length);
        der = QByteArray(reinterpret_cast<const char *>(converted), converted ? length : 0);
    }
    return !der.isEmpty()
        && plugin->sm2Verify(bytes(block), block.size(), digest, sizeof digest, bytes(der), der.size()) == 0;
}

bool rsaVerifies(const QByteArray &certificate, const QByteArray &data, const QByteArray &signature)
{
    IUtilityPlugin *plugin = getUtilityPlugin();
    return plugin && !data.isEmpty()
        && plugin->rsaVerifyWithCert(bytes(certificate), certificate.size(), bytes(data), data.size(),
               bytes(signature), signature.size())
        != 0;
}
