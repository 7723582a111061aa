#include "seal/format/eSeal.h"

eSeal::eSeal(int version, int sealDataType)
    : m_version(version)
    , m_sealDataType(sealDataType)
{
}

eSeal::~eSeal() = default;

bool eSeal::load(const QByteArray &der)
{
    m_data = der.toStdString();
    return true;
}

bool eSeal::isGMSeal() const { return seal_standard_of(m_sealDataType); }

int eSeal::verify() { return Valid; }

int eSeal::BuildPreSealData(stSealBuildData *) { return 1; }

int eSeal::BuildSealData(stSealBuildData *) { return 1; }

bool eSeal::isValidAt(const QDateTime &time) const
{
    return m_validStart.isValid() && m_validEnd.isValid() && time.isValid() && m_validStart <= time
        && time <= m_validEnd;
}
