// The seals of GM/T 0031 (versions 1 to 3) and GB/T 38540 (version 4), which their maker has signed.
#ifndef SEAL_FORMAT_SESEAL_H
#define SEAL_FORMAT_SESEAL_H

#include "seal/format/eSeal.h"

// The two differ in few places; m_older tells them apart.
class KW_EXPORT SESeal : public eSeal {
public:
    bool load(const QByteArray &der) override;
    int verify() override;
    int BuildPreSealData(stSealBuildData *data) override;
    int BuildSealData(stSealBuildData *data) override;

protected:
    SESeal(int version, int sealDataType);

private:
    const bool m_older;
};

class KW_EXPORT eSealGMv2 : public SESeal {
public:
    eSealGMv2()
        : SESeal(2, GmT0031)
    {
    }
};

class KW_EXPORT eSealGMv4 : public SESeal {
public:
    eSealGMv4()
        : SESeal(4, GbT38540)
    {
    }
};

#endif
