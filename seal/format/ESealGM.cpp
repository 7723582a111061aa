#include "seal/format/ESealGM.h"

#include "seal/format/SESeal.h"
#include "seal/format/eSignature.h"

namespace ESealGM {

eSeal *createSealByData(const QByteArray &der)
{
    auto older = std::make_unique<eSealGMv2>();
    if (older->load(der))
        return older.release();
    auto newer = std::make_unique<eSealGMv4>();
    return newer->load(der) ? newer.release() : nullptr;
}

eSignature *createSignatureByData(const QByteArray &der)
{
    auto signature = std::make_unique<eSignature>();
    return signature->load(der) ? signature.release() : nullptr;
}

} // namespace ESealGM
