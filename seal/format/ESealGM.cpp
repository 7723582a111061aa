/*
 * Finds out which standard a seal follows by trying to load it as each in turn, and loads
 * signatures likewise, without a standard to choose.
 */
#include "seal/format/ESealGM.h"

#include "base/KWXmlConfig.h"
#include "seal/format/SESeal.h"
#include "seal/format/eSignature.h"

namespace ESealGM {

eSeal *createSealByData(const QByteArray &der)
{
    for (const seal_standard &standard : seal_standards()) {
        auto seal = std::make_unique<SESeal>(standard.kind);
        if (seal->load(der))
            return seal.release();
    }
    return nullptr;
}

eSignature *createSignatureByData(const QByteArray &der)
{
    auto signature = std::make_unique<eSignature>();
    return signature->load(der) ? signature.release() : nullptr;
}

int kindOfHandwriting()
{
    // Text that is no number reads as 0; an unknown kind gives way to the last standard listed.
    const int wanted = atoi(platformSettings().value("Global", "HandWriteSealType").c_str());
    return seal_standard_of(wanted) ? wanted : int(seal_standards().back().kind);
}

} // namespace ESealGM
