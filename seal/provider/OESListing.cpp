// The current subject's seals and certificates.
#include "seal/provider/OESProvider.h"

#include <algorithm>

#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSealUnKnown.h"
#include "seal/format/yCertificate.h"
#include "seal/provider/OESTrace.h"
#include "seal/provider/PlatformReply.h"

static bool isGiven(const char *text) { return text && *text; }

// ---- loading ----

static bool needsGMSeals(int fileType) { return fileType == 0 || fileType == 1 || fileType == 3; }

void OESProvider::clearSeals()
{
    m_seals.clear();
    m_converted.clear();
    m_lastSigned = {};
}

int OESProvider::checkSubject(ISealSignPlugin *platform, Form form)
{
    const PlatformReply subjects(platform->GetSubjectList(subjectType(), "", 0));
    if (m_skipSubjectCheck)
        return OESOk;
    if (const int code = subjects.check(form == WithSession ? OESEmptyList : OESOk))
        return code;
    for (int i = 0; i < subjects.count(); ++i) {
        if (subjects("subjectId", i) == m_subject && subjects("Status", i) != "1")
            return OESStatusUnknown;
    }
    return OESOk;
}

// The entry stays without a seal when the caller's kind of file cannot show it.
int OESProvider::loadSeal(ISealSignPlugin *platform, Form form, OESSealEntry *entry)
{
    const QByteArray text = platform->GetSeal(m_subject.c_str(), entry->id.c_str());
    const PlatformReply reply(text.constData());
    if (reply.check(OESNotMade))
        return OESNotMade;
    const int kind = atoi(reply("sealDataType").c_str());
    if (kind != 0 && kind != SEAL_PICTURE) {
        const std::string der = fromBase64(reply("sealDataB64").c_str());
        entry->seal.reset(ESealGM::createSealByData(QByteArray::fromStdString(der)));
        return entry->seal ? OESOk : OESNotMade;
    }
    m_sawPictures = true;
    const bool onlyGM = needsGMSeals(m_fileType) || (m_fileType == 2 && form == WithSession);
    if (!onlyGM) {
        auto picture = std::make_unique<eSealUnKnown>();
        picture->loadJson(text.toStdString());
        entry->seal = std::move(picture);
    }
    return OESOk;
}

int OESProvider::loadSeals(Form form)
{
    if (form == WithSession)
        writeTrace("loadSeals", " start");
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return OESNoPlatform;
    sendSoftType(platform);
    clearSeals();
    m_sawPictures = false;
    if (const int code = checkSubject(platform, form))
        return code;
    const PlatformReply list(platform->GetSealList(m_subject.c_str(), 0));
    if (const int code = list.check(OESNoSeal))
        return code;
    for (int i = 0; i < list.count(); ++i) {
        OESSealEntry entry{ list("esID", i), list("name", i), nullptr };
        if (const int code = loadSeal(platform, form, &entry))
            return code;
        if (entry.seal)
            m_seals.push_back(std::move(entry));
    }
    if (m_sawPictures && needsGMSeals(m_fileType) && m_seals.empty())
        return OESOnlyPictures;
    if (form == WithSession)
        writeTrace("loadSeals", " end");
    return OESOk;
}

// "None" leaves what was chosen before.
int OESProvider::chooseAndLoad(Form form, const char *subject, const char *name, const char *password,
    const char *type, const char *callUserLogin)
{
    const auto isChange = [](const char *text) { return isGiven(text) && strcmp(text, "None") != 0; };
    if (!isGiven(subject))
        return OESNoSubject;
    if (isChange(subject)) {
        logout();
        if (!m_pin.set(password))
            return OESWrongPin;
        m_subject = subject;
        if (isChange(type))
            m_subjectType = type;
    }
    if (!name || strcmp(name, "None") != 0)
        m_subjectName = name ? name : "";
    m_skipSubjectCheck = !callUserLogin || strcmp(callUserLogin, "false") != 0;
    return loadSeals(form);
}

// ---- lists ----

// Pairs of texts, each text and the whole with a closing zero.
static void addPair(std::string *block, const std::string &first, const std::string &second)
{
    block->append(first.c_str(), first.size() + 1).append(second.c_str(), second.size() + 1);
}

std::string OESProvider::sealList() const
{
    std::string block;
    for (const OESSealEntry &entry : m_seals)
        addPair(&block, entry.id, entry.name);
    return block + '\0';
}

char *OESProvider::OES_GetSealList(
    char *inSubID, char *inSubName, char *password, char *Type, char *CallUserLogin)
{
    const int code = chooseAndLoad(Plain, inSubID, inSubName, password, Type, CallUserLogin);
    return answer(code, OESAnswer().base64("data", sealList()));
}

char *OESProvider::OESV4_GetSealList(
    qulonglong session, char *inSubID, char *inSubName, char *password, char *Type, char *CallUserLogin)
{
    if (!isOpen(session))
        return answerCode(OESNoSession);
    const int code = chooseAndLoad(WithSession, inSubID, inSubName, password, Type, CallUserLogin);
    if (code == OESOk)
        writeTrace("OESV4_GetSealList", " end");
    return answer(code, OESAnswer().base64("data", sealList()).number("m_SealType", m_sawPictures));
}

// Calls visit(id, certificate, DER) for each signer of each seal until it answers true.
template <typename Visit>
static void visitCertificates(const std::vector<OESSealEntry> &seals, const Visit &visit)
{
    yCertificate certificate;
    for (const OESSealEntry &entry : seals) {
        for (const std::string &der : entry.seal->getCertList()) {
            if (!certificate.open(QByteArray::fromStdString(der)))
                continue;
            std::string id = certificate.getSubjectKeyId();
            id.erase(std::remove_if(id.begin(), id.end(), isspace), id.end());
            if (visit(id, certificate, der))
                return;
        }
    }
}

char *OESProvider::OESV4_GetCertList(qulonglong session)
{
    const int code = isOpen(session) ? loadSeals(WithSession) : int(OESNoSession);
    std::string block;
    visitCertificates(
        m_seals, [&block](const std::string &id, const yCertificate &certificate, const std::string &) {
            addPair(&block, id, certificate.getSubjectName());
            return false;
        });
    return answer(code, OESAnswer().base64("data", block + '\0'));
}

char *OESProvider::OESV4_GetCertById(qulonglong session, char *certId)
{
    if (!isOpen(session))
        return answerCode(OESNoSession);
    if (!isGiven(certId))
        return answerCode(OESBadArgument);
    const std::string wanted = fromBase64(certId);
    std::string found;
    visitCertificates(m_seals, [&](const std::string &id, const yCertificate &, const std::string &der) {
        if (!id.empty() && wanted.compare(0, id.size(), id) == 0) // callers may send more than the id
            found = der;
        return !found.empty();
    });
    return answer(found.empty() ? OESNoCertificate : OESOk, OESAnswer().base64("cert_data", found));
}

// ---- one seal ----

const OESSealEntry *OESProvider::findSeal(const char *sealId) const
{
    const auto found = std::find_if(
        m_seals.begin(), m_seals.end(), [sealId](const OESSealEntry &entry) { return entry.id == sealId; });
    return found == m_seals.end() ? nullptr : &*found;
}

int OESProvider::findSealByData(const char *sealData, const eSeal **seal) const
{
    if (!isGiven(sealData))
        return OESBadArgument;
    for (const OESSealEntry &entry : m_seals) {
        if (toBase64(entry.seal->getData()) == sealData) {
            *seal = entry.seal.get();
            return OESOk;
        }
    }
    return OESNoSeal;
}

char *OESProvider::OES_GetSeal(char *sealId)
{
    if (!isGiven(sealId))
        return answerCode(OESBadArgument);
    const OESSealEntry *entry = findSeal(sealId);
    return entry ? answer(OESAnswer().base64("seal_data", entry->seal->getData())) : answerCode(OESNoSeal);
}

char *OESProvider::OES_GetSealImage(char *sealData)
{
    const eSeal *seal = nullptr;
    if (const int code = findSealByData(sealData, &seal))
        return answerCode(code);
    return answer(OESAnswer()
                      .base64("picture_data", seal->getPictureData())
                      .number("picture_width", seal->getPictureWidth())
                      .number("picture_height", seal->getPictureHeight()));
}

char *OESProvider::OESV4_GetSealImage(qulonglong session, char *sealData, char *)
{
    const eSeal *seal = nullptr;
    if (const int code = isOpen(session) ? findSealByData(sealData, &seal) : int(OESNoSession))
        return answerCode(code);
    return answer(OESAnswer()
                      .base64("picture_data", seal->getPictureData())
                      .text("picture_type", seal->getPictureType())
                      .number("picture_width", seal->getPictureWidth())
                      .number("picture_height", seal->getPictureHeight()));
}

char *OESProvider::OESV4_GetSealImageById(qulonglong session, char *sealId)
{
    if (!isOpen(session))
        return answerCode(OESNoSession);
    if (!isGiven(sealId))
        return answerCode(OESBadArgument);
    const OESSealEntry *entry = findSeal(sealId);
    if (!entry)
        return answerCode(OESNoSeal);
    return answer(OESAnswer()
                      .base64("image_data", entry->seal->getPictureData())
                      .text("image_type", entry->seal->getPictureType())
                      .number("seal_width", entry->seal->getPictureWidth())
                      .number("seal_height", entry->seal->getPictureHeight()));
}
