#include "seal/format/eSealUnKnown.h"

#include <cstdlib>

#include "base/CJsonObject.h"
#include "base/KWText.h"

eSealUnKnown::eSealUnKnown()
    : eSeal(1, SEAL_PICTURE)
{
}

static std::string decoded(const std::string &base64)
{
    return QByteArray::fromBase64(QByteArray::fromStdString(base64)).toStdString();
}

static QDateTime time(const std::string &text) { return timeFromText(QString::fromStdString(text)); }

bool eSealUnKnown::loadJson(const std::string &json)
{
    neb::CJsonObject reply, list;
    if (!reply.Parse(json) || !reply.Get("data", list))
        return true;
    const neb::CJsonObject &seal = list[0];
    m_esID = seal("esID");
    m_type = atoi(seal("type").c_str());
    m_name = seal("name");
    m_pictureData = decoded(seal("imageData"));
    m_pictureType = seal("imageType");
    m_pictureWidth = atoi(seal("width").c_str());
    m_pictureHeight = atoi(seal("height").c_str());
    m_createDate = time(seal("createDate"));
    m_validStart = time(seal("validBegin"));
    m_validEnd = time(seal("validEnd"));
    const std::string kind = seal("sealDataType");
    if (kind.size() == 1 && kind[0] >= '0' && kind[0] <= '4')
        m_sealDataType = kind[0] - '0';
    m_data = decoded(seal("sealDataB64"));
    return true;
}
