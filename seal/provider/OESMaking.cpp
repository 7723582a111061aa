// New seals, made by the platform of a picture.
#include "seal/provider/OESProvider.h"

#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "seal/format/ESealGM.h"
#include "seal/provider/PlatformReply.h"

// The new seal can sign at once. The record is the good answer that describes it.
int OESProvider::makeSeal(ISealSignPlugin *platform, int kind, const NewSeal &seal, std::string *record)
{
    const PlatformReply reply(platform->MakeGMSeal(m_subject.c_str(), m_pin.text(), kind,
        seal.pictureB64.c_str(), seal.pictureType.c_str(), seal.width, seal.height, seal.name.c_str(), 1));
    if (const int code = reply.check(OESNoSeal, OESNoSeal))
        return code;
    OESSealEntry entry{ reply("esID"), reply("name"), nullptr };
    const std::string der = fromBase64(reply("sealDataB64").c_str());
    entry.seal.reset(ESealGM::createSealByData(QByteArray::fromStdString(der)));
    if (!entry.seal)
        return OESBadSeal;
    m_seals.push_back(std::move(entry));
    OESAnswer good;
    for (const char *key : { "esID", "name", "type", "imageData", "imageType", "width", "height",
             "createDate", "creator", "validBegin", "validEnd", "sealDataType", "sealDataB64" })
        good.text(key, reply(key));
    *record = good.json();
    return OESOk;
}

char *OESProvider::OES_HandWrite(char *subjectid, char *password, char *Type, char *imageDataB64,
    char *imageWidth, char *imageHeight, char *HandWriteType)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return answerCode(OESNoPlatform);
    for (const char *text :
        { subjectid, password, Type, imageDataB64, imageWidth, imageHeight, HandWriteType }) {
        if (!text || !*text)
            return answerCode(OESBadArgument);
    }
    logout();
    if (!m_pin.set(password))
        return answerCode(OESWrongPin);
    m_subject = subjectid;
    m_subjectType = Type;
    const PlatformReply subjects(platform->GetSubjectList(subjectType(), "", 0));
    if (const int code = subjects.check(OESEmptyList))
        return answerCode(code);
    std::string record;
    const int code = makeSeal(platform, ESealGM::kindOfHandwriting(),
        { imageDataB64, "png", atoi(imageWidth), atoi(imageHeight), "手写签名" }, &record);
    return code ? answerCode(code) : answerString(record);
}

// Once for each seal of a listing.
char *OESProvider::OES_CommonSeal2GMSeal(char *sealId)
{
    if (!sealId || !*sealId)
        return answerCode(OESBadArgument);
    const OESSealEntry *entry = findSeal(sealId);
    if (!entry)
        return answerCode(OESNoSeal);
    const auto made = m_converted.find(sealId);
    if (made != m_converted.end())
        return answerString(made->second);
    const QDateTime now = QDateTime::fromSecsSinceEpoch(QDateTime::currentSecsSinceEpoch());
    const eSeal &seal = *entry->seal;
    if (seal.isGMSeal())
        return answerCode(OESBadSeal);
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return answerCode(OESNoPlatform);
    if (!seal.isValidAt(now))
        return answerCode(OESBadSeal);
    const PlatformReply certificates(platform->GetCertList(m_subject.c_str(), 0));
    if (const int code = certificates.check(OESNoSubject, OESNoSubject))
        return answerCode(code);
    if (certificates("certSignAlg").find("SM2") == std::string::npos)
        return answerCode(OESNoSubject);
    const NewSeal wanted{ toBase64(seal.getPictureData()), seal.getPictureType(), seal.getPictureWidth(),
        seal.getPictureHeight(), seal.getName() };
    std::string record;
    if (const int code = makeSeal(platform, seal_standards().back().kind, wanted, &record))
        return answerCode(code);
    m_converted[sealId] = record;
    return answerString(record);
}
