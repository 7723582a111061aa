// The seals of a national standard, which their maker has signed.
#ifndef SEAL_FORMAT_SESEAL_H
#define SEAL_FORMAT_SESEAL_H

#include "seal/format/eSeal.h"

class KW_EXPORT SESeal : public eSeal {
public:
    explicit SESeal(seal_kind standard);

    bool load(const QByteArray &der) override; // of this standard only
    int verify() override;
    int BuildPreSealData(stSealBuildData *data) override;
    int BuildSealData(stSealBuildData *data) override;

private:
    const seal_standard &m_standard;
};

class KW_EXPORT eSealGMv2 : public SESeal {
public:
    eSealGMv2()
        : SESeal(SEAL_GMT_0031)
    {
    }
};

class KW_EXPORT eSealGMv4 : public SESeal {
public:
    eSealGMv4()
        : SESeal(SEAL_GBT_38540)
    {
    }
};

#endif
