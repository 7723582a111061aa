// Who signs: sessions, subjects and their PIN, and the settings that callers make.
#include "seal/provider/OESProvider.h"

#include "base/KWText.h"
#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "base/platform/PluginManager.h"
#include "seal/provider/OESTrace.h"
#include "seal/provider/PlatformReply.h"

// ---- sessions ----

bool OESProvider::isOpen(qulonglong session) const
{
    // The conversion keeps the lower 32 bits: 0x500000001 is handle 1. With the highest of these
    // bits set the number is negative and fails the first test below.
    const int handle = int(session); // callers fill the lower half alone
    // The order of the tests protects the index. With three sessions opened so far, 0 and 4 are
    // refused before the vector is read.
    return handle >= 1 && size_t(handle) <= m_sessions.size() && m_sessions[size_t(handle) - 1];
}

char *OESProvider::OESV4_OpenSession()
{
    m_sessions.push_back(true);
    // The new size is the place of the session just added, so the first handle is 1.
    return answer(OESAnswer().number("session", int(m_sessions.size())));
}

char *OESProvider::OESV4_CloseSession(qulonglong session)
{
    // isOpen() has checked the range, so the same conversion can serve as an index without another
    // test.
    if (isOpen(session))
        m_sessions[size_t(int(session)) - 1] = false;
    return answerCode(OESOk);
}

// ---- subjects ----

int OESProvider::subjectType() const { return atoi(m_subjectType.c_str()); }

char *OESProvider::OES_GetUKeyList(qulonglong nType)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return answerCode(OESNoPlatform);
    const PlatformReply subjects(platform->GetSubjectList(int(nType), "", 0));
    // An empty list is reported as an error, and the return comes before the type is changed.
    if (const int code = subjects.check(OESEmptyList))
        return answerCode(code);
    std::string list;
    // Each id is followed by a semicolon, the last one too: two keys give "A;B;".
    for (int i = 0; i < subjects.count(); ++i)
        list += subjects("subjectId", i) + ';';
    // Kept for later calls that look for subjects: OES_CheckCertStatus uses it, and so does
    // cancel() when it is given no type.
    m_subjectType = std::to_string(int(nType));
    return answer(OESAnswer().text("UkeyList", list));
}

char *OESProvider::OES_SetCurrentUKey(char *puchUKeyID)
{
    m_subject = puchUKeyID ? puchUKeyID : "";
    return answerCode(OESOk);
}

char *OESProvider::OES_GetSubName() { return answer(OESAnswer().text("SubName", m_subjectName)); }

char *OESProvider::OES_CheckCertStatus(char *CertB64, char *strDate)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return answerCode(OESNoPlatform);
    platform->GetSubjectList(subjectType(), "", 0); // it looks for keys that were plugged in only then
    // The current subject goes along with the given certificate, so the call depends on the last
    // choice of a subject.
    const PlatformReply reply(
        platform->CheckCertStatus(m_subject.c_str(), CertB64 ? CertB64 : "", strDate ? strDate : ""));
    // An empty list and a refusal become error codes, but an unreadable reply becomes the unknown
    // status, which the next test lets through as a result.
    int status = reply.check(OESEmptyList, OESStatusUnknown);
    if (status && status != OESStatusUnknown)
        return answerCode(status);
    // Stops at the first element that is not 0; later ones cannot mend it.
    for (int i = 0; status == OESOk && i < reply.count(); ++i) {
        // Statuses between the two limits are merged into one: 300 becomes OESBadCertificate,
        // whereas 256 and 409 keep their values.
        if (!readNumber(reply("ret", i), &status))
            status = OESStatusUnknown;
        else if (status > 256 && status < OESStatusUnknown)
            status = OESBadCertificate;
    }
    return answer(OESAnswer().number("result", status));
}

// ---- the PIN ----

int OESProvider::checkPin(ISealSignPlugin *platform)
{
    // Without a login this sends an empty PIN, and the platform decides about it.
    const PlatformReply reply(platform->VerifyPin(m_subject.c_str(), m_pin.text()));
    const int code = reply.check(OESWrongPin, OESWrongPin);
    // Only the exact text "true" counts as accepted; a missing value is a wrong PIN.
    return code ? code : reply("ret") == "true" ? int(OESOk) : int(OESWrongPin);
}

int OESProvider::login(const char *pin)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return OESNoPlatform;
    // The former login ends even if the new one fails, and the remembered signature goes with it.
    logout();
    // checkPin() reads m_pin, so the PIN has to be stored first. One of 64 bytes or more does not
    // fit with its closing zero and is refused without asking the platform. Null is an empty PIN
    // and is sent.
    const int code = m_pin.setBase64(pin) ? checkPin(platform) : int(OESWrongPin);
    // A PIN that was not accepted must not stay behind, for signing and cancelling would send it
    // again.
    if (code)
        m_pin.clear();
    return code;
}

void OESProvider::logout()
{
    m_pin.clear();
    // sign() returns a remembered signature without checking the PIN, so it must not outlast the
    // login.
    m_lastSigned = {};
}

char *OESProvider::OES_Login(char *pin) { return answerCode(login(pin)); }

char *OESProvider::OESV4_Login(qulonglong session, char *pin)
{
    return answerCode(isOpen(session) ? login(pin) : int(OESNoSession));
}

char *OESProvider::OES_Logout()
{
    logout();
    return answerCode(OESOk);
}

// Needs no open session: logging out ends the one login that all sessions share.
char *OESProvider::OESV4_Logout(qulonglong) { return OES_Logout(); }

// ---- settings ----

int OESProvider::setCustomField(const char *name, const char *value)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return OESNoPlatform;
    // The copies turn null into an empty text before the pointers go to the platform.
    const std::string field = name ? name : "", text = value ? value : "";
    const int code = platform->SetCustomField(field.c_str(), text.c_str());
    // Only a value that the platform accepted is remembered, since sendSoftType() will send it
    // again.
    if (code == OESOk && field == "SoftType")
        m_softType = text;
    return code;
}

// The platform forgets it, or another of its callers has changed it.
void OESProvider::sendSoftType(ISealSignPlugin *platform)
{
    // The outcome is ignored, so a refusal does not stop the caller. An empty remembered value
    // sends "11".
    platform->SetCustomField("SoftType", m_softType.empty() ? "11" : m_softType.c_str());
}

char *OESProvider::OES_SetCustomField(char *strName, char *strValue)
{
    return answerCode(setCustomField(strName, strValue));
}

char *OESProvider::OES_SetAppKey(char *puchAppKey)
{
    return answerCode(setCustomField("AppKey", puchAppKey));
}

char *OESProvider::OES_SetSoftType(char *puchSoftType)
{
    return answerCode(setCustomField("SoftType", puchSoftType));
}

char *OESProvider::OES_GetCustomField(char *strName)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return answerCode(OESNoPlatform);
    const char *value = platform->GetCustomField(strName ? strName : "");
    // A field that the platform does not have reads as an empty text, not as an error.
    return answer(OESAnswer().text("strValue", value ? value : ""));
}

char *OESProvider::OES_SetFileType(int FileType)
{
    // Any number is accepted; those outside 0 to 3 count as not OFD.
    m_fileType = FileType;
    return answerCode(OESOk);
}

// ---- messages ----

static std::string utf8(const char *text) { return textFromUtf8OrGbk(text).toStdString(); }

std::string OESProvider::errorMessage(qulonglong errCode, const char *function)
{
    const qulonglong raised = 0x10000000; // the engine's callers raise a provider's codes by it
    ISealSignPlugin *platform = getSealSignPlugin();
    // The missing platform shows only in the text of the message; the answer around it is a good
    // one.
    if (!platform)
        return "插件不存在";
    // Takes the raise off again: 0x10000199 becomes 0x199, that is 409, while a plain 409 stays as
    // it is.
    if (errCode > 0xFFFFFFFF || errCode >= raised)
        errCode -= raised;
    // The platform's texts may come in UTF-8 or GBK, and answers need UTF-8, hence the conversion
    // for this text and for the site below.
    const std::string text = utf8(platform->GetErrorString(unsigned(errCode)));
    writeTrace(function, " strErrorMsg:" + text);
    // Only these two certificate codes get the hint where to renew; the log above has the text
    // without it.
    if (errCode != OESCertificateEnding && errCode != OESCertificateEnded)
        return text;
    return text + ",请前往" + utf8(platform->GetRenewalSite()) + "续期或更新";
}

char *OESProvider::OES_GetErrMessage(qulonglong errCode)
{
    return answer(OESAnswer().text("message", errorMessage(errCode, "OES_GetErrMessage")));
}

char *OESProvider::OESV4_GetErrMessage(qulonglong, qulonglong errCode)
{
    return answer(OESAnswer().text("message", errorMessage(errCode, "OESV4_GetErrMessage")));
}
