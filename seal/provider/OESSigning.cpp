// Signing with a seal, cancelling what was signed, and the methods that callers put into their documents.
#include "seal/provider/OESProvider.h"

#include <map>
#include <tuple>

#include "base/KWText.h"
#include "base/KWXmlConfig.h"
#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "crypto/algorithm.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSignature.h"
#include "seal/provider/PlatformReply.h"

// For this type checkSealStatus() asks nothing, and cancel() names the certificate instead of the
// seal's id.
static const int sealWithoutStatus = 127; // a type of seals; the platform knows them by their certificate

// Goes to the platform when the signed value carries the seal; a picture is signed with
// m_digestMethod instead.
static const std::string sm3ForSeals = std::string(sm3_oid) + ".1"; // SM3 without a key

// ---- signing ----

// What a check found against a certificate or seal, or 0. Under 409 the platform's text begins with a number
// that tells whether it found something, or only could not ask anybody, which speaks against nobody.
int OESProvider::certainStatus(ISealSignPlugin *platform, const std::string &ret)
{
    // A text without a number counts as unknown, and any status but the unknown one, 0 included,
    // is passed on as it is. Only the unknown one needs the text below.
    int status = 0;
    if (!readNumber(ret, &status))
        return OESStatusUnknown;
    if (status != OESStatusUnknown)
        return status;
    const QByteArray text = platform->GetErrorString(OESStatusUnknown);
    // Without an underscore indexOf gives -1, which qMax turns into 0: the reason is then empty
    // and the status stays unknown. "12051_x" gives "12051".
    const QByteArray reason = text.left(qMax(0, text.indexOf('_')));
    // For these three reasons the status becomes 0, so that signing and verifying go on. With
    // "12052_x" it would remain 409.
    return reason == "12050" || reason == "12051" || reason == "12053" ? OESOk : OESStatusUnknown;
}

int OESProvider::checkSealStatus(ISealSignPlugin *platform, const OESSealEntry &entry)
{
    // The question below names the seal by its id, under which the platform does not know this
    // type.
    if (entry.seal->getType() == sealWithoutStatus)
        return OESOk;
    KWXmlConfig settings = platformSettings();
    // Read anew for each signature, so a changed setting counts from the next one. Only the exact
    // value "1" means offline.
    const bool offline = settings.value("Global", "SignVerifyCertOffline") == "1";
    const PlatformReply reply(platform->CheckSealStatus(m_subject.c_str(), entry.id.c_str(), "", offline));
    // No data and unreadable data both count as an unknown status and stop the signing. A refusal
    // of the call itself is returned as it stands; only the status inside the data is weighed by
    // certainStatus().
    const int code = reply.check(OESStatusUnknown, OESStatusUnknown);
    return code ? code : certainStatus(platform, reply("ret"));
}

int OESProvider::saveStampLog(ISealSignPlugin *platform, const char *sealId, const char *docProperty)
{
    neb::CJsonObject document;
    // The outcome of parsing is not asked for: a property that is empty or no JSON simply yields
    // empty fields and the defaults below.
    document.Parse(fromBase64(docProperty));
    std::string id = document("DocID");
    // The second key has a small L where the first has a capital I. Documents with either spelling
    // are accepted, the first one winning.
    if (id.empty())
        id = document("Docld");
    // An OFD document without an id is logged with an empty one.
    if (id.empty() && !isOfd())
        id = "P6P6010MP0P803030N05PL0K0408PM0L"; // the platform asks for one
    const PlatformReply reply(platform->SaveStampLog(
        m_subject.c_str(), sealId, id.c_str(), document("DocName").c_str(), isOfd() ? "02" : "01"));
    int result = OESBadReply;
    if (const int code = reply.check(OESBadReply))
        return code;
    // The platform's own number decides: "0" lets the signature out, any other holds it back, and
    // a text without a number is a bad reply.
    return readNumber(reply("ret"), &result) ? result : int(OESBadReply);
}

int OESProvider::sign(const char *sealId, const char *docProperty, const char *digestData, std::string *value)
{
    // The property may be empty but not null. The test must stand before the comparison below, for
    // empty arguments could match the emptied record of the last signature.
    if (!sealId || !*sealId || !docProperty || !digestData || !*digestData)
        return OESBadArgument;
    Signed wanted{ m_subject, sealId, docProperty, digestData, {} };
    const Signed &last = m_lastSigned;
    // A repeated request ends here, before the PIN, the seal's status and the stamp log. Asking
    // for the length and then for the value thus makes one signature and one log entry.
    if (std::tie(wanted.subject, wanted.sealId, wanted.property, wanted.digest)
        == std::tie(last.subject, last.sealId, last.property, last.digest)) {
        *value = last.value;
        return OESOk;
    }
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return OESNoPlatform;
    const OESSealEntry *entry = findSeal(sealId);
    if (!entry)
        return OESUnknownSeal;
    // The seal's own check needs no question to the platform, so it goes first. The PIN follows,
    // and only then the status of the seal.
    if (const int code = entry->seal->verify())
        return code;
    if (const int code = checkPin(platform))
        return code;
    if (const int code = checkSealStatus(platform, *entry))
        return code;
    const int plain = 2, withSeal = 3; // a picture cannot stand in a seal's signed value
    // The kind and the digest method must fit each other: 2 goes with m_digestMethod for a
    // picture, 3 with SM3 for a seal.
    const PlatformReply reply(
        platform->SignData(m_subject.c_str(), sealId, "", digestData, entry->isPicture() ? plain : withSeal,
            entry->isPicture() ? m_digestMethod.c_str() : sm3ForSeals.c_str(), docProperty));
    if (const int code = reply.check(OESBadSignedValue, OESBadSignedValue))
        return code;
    wanted.value = reply("signValue");
    // A reply may be well formed and still lack the signature; an empty value must not be logged
    // or remembered.
    if (wanted.value.empty())
        return OESBadSignedValue;
    // The log comes before the value is handed out. If it fails, the caller gets the code alone
    // and nothing is remembered, so the next attempt signs anew.
    if (const int code = saveStampLog(platform, sealId, docProperty))
        return code;
    *value = wanted.value;
    // Moving empties wanted, which is why *value was copied from it first.
    m_lastSigned = std::move(wanted);
    return OESOk;
}

char *OESProvider::OES_Sign(char *sealId, char *docProperty, char *digestData)
{
    std::string value;
    const int code = sign(sealId, docProperty, digestData, &value);
    return answer(code, OESAnswer().text("sign_data", value));
}

char *OESProvider::OESV4_Sign(qulonglong session, char *sealId, char *docProperty, char *digestData)
{
    // The session is only a gate; the signature remembered from a call without one serves here as
    // well.
    return isOpen(session) ? OES_Sign(sealId, docProperty, digestData) : answerCode(OESNoSession);
}

// ---- cancelling ----

int OESProvider::cancel(const char *signValue, const char *subject, const char *password, const char *type)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return OESNoPlatform;
    // Treats null and empty alike. It returns one of the two pointers without copying, so the
    // stand-by has to outlive the call; the members used below do.
    const auto given = [](const char *text, const char *otherwise) {
        return text && *text ? text : otherwise;
    };
    subject = given(subject, "");
    // Has to come before the calls that list subjects and seals, so that they run under this
    // provider's soft type.
    sendSoftType(platform);
    // The platform looks for the subject and its seals while it lists them.
    platform->GetSubjectList(atoi(given(type, m_subjectType.c_str())), "", 0);
    // Both replies are dropped, as the lists are asked for only for what the platform does
    // meanwhile.
    platform->GetSealList(subject, 0);

    // Callers may pass something other than a signed value. What does not parse as one goes to the
    // platform unchanged, marked "cert".
    std::string identification = given(signValue, "");
    const char *tag = "cert";
    const std::unique_ptr<eSignature> signature(
        ESealGM::createSignatureByData(QByteArray::fromBase64(signValue)));
    if (signature) {
        // A signed value that parses but holds no seal offers nothing to identify it by in the
        // branch below.
        const eSeal *seal = signature->getESeal();
        if (!seal)
            return OESBadSignedValue;
        // Type 127 sends the signer's certificate in Base64 with "cert"; any other type sends the
        // seal's id with an empty tag.
        const bool byCertificate = seal->getType() == sealWithoutStatus;
        identification = byCertificate ? toBase64(signature->getCert()) : seal->getEsID();
        tag = byCertificate ? "cert" : "";
    }
    const PlatformReply reply(
        platform->CancelSign(subject, identification.c_str(), given(password, m_pin.text()), tag));
    // This uses code() and not check(), because a reply without data is no failure here: "ret" is
    // then empty and counts as done.
    if (const int code = reply.code())
        return code;
    const std::string ret = reply("ret");
    int result = OESOk;
    if (ret.empty()
        || ret == "27904") // some keys know no such command, and the platform has done it for them
        return OESOk;
    return readNumber(ret, &result) ? result : int(OESBadReply);
}

char *OESProvider::OES_CancelSeal(char *signValue, char *inSubID, char *password, char *Type)
{
    return answerCode(cancel(signValue, inSubID, password, Type));
}

char *OESProvider::OESV4_CancelSeal(
    qulonglong session, char *signValue, char *inSubID, char *password, char *Type)
{
    return answerCode(isOpen(session) ? cancel(signValue, inSubID, password, Type) : int(OESNoSession));
}

// ---- methods and time ----

// That of the subject's certificate. One that has no name here leaves the former method.
int OESProvider::chooseDigestMethod()
{
    // The names must match exactly, capitals included. The two SHA entries are the identifiers of
    // RSA signatures with that digest, while SM3 stands for the digest itself.
    static const std::map<std::string, const char *> methods = {
        { "sha256", "1.2.840.113549.1.1.11" },
        { "sha1", "1.2.840.113549.1.1.5" },
        { "SM3", sm3_oid },
    };
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return OESNoPlatform;
    const PlatformReply list(platform->GetCertList(m_subject.c_str(), 0));
    if (const int code = list.check(OESNoCertificate))
        return code;
    const std::string certificate = list("signCertB64");
    // A subject without a signing certificate is no error; the former method stays, which may be
    // the empty one.
    if (certificate.empty())
        return OESOk;
    const PlatformReply fields(platform->ParseCert(certificate.c_str(), "HashalgName"));
    if (const int code = fields.check(OESBadReply))
        return code;
    const auto method = methods.find(fields("HashalgName"));
    if (method != methods.end())
        m_digestMethod = method->second;
    return OESOk;
}

char *OESProvider::OES_GetDigestMethod()
{
    // A statement of its own, because the answer reads m_digestMethod, which this call may change.
    const int code = chooseDigestMethod();
    return answer(code, OESAnswer().text("digest_method", m_digestMethod));
}

char *OESProvider::OES_GetSignMethod()
{
    // For anything but OFD the answer succeeds with an empty method.
    return answer(OESAnswer().text("sign_method", isOfd() ? sm2_with_sm3 : ""));
}

char *OESProvider::OES_GetSignDateTime()
{
    // The time is that of this computer, in UTC.
    return answer(OESAnswer().time("sign_date_time", QDateTime::currentDateTimeUtc()));
}

char *OESProvider::OESV4_GetDigestMethod(qulonglong session)
{
    return isOpen(session) ? OES_GetDigestMethod() : answerCode(OESNoSession);
}

char *OESProvider::OESV4_GetSignMethod(qulonglong session)
{
    return isOpen(session) ? OES_GetSignMethod() : answerCode(OESNoSession);
}

char *OESProvider::OESV4_GetDateTime(qulonglong session)
{
    return isOpen(session) ? OES_GetSignDateTime() : answerCode(OESNoSession);
}
