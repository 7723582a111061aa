// The plug-in itself, its answers, and the operations that always answer the same.
#include "seal/provider/OESProvider.h"

#include "base/platform/PlatformHost.h"
#include "base/platform/PluginManager.h"
#include "seal/provider/OESCodes.h"

static OESProvider *s_provider = nullptr;

extern "C" KW_EXPORT int LoadPlugin(PluginManager *host)
{
    if (!host)
        return 1;
    if (getHost() != host)
        setHost(host);
    if (!s_provider) {
        s_provider = new OESProvider;
        host->registerPlugin(s_provider);
    }
    return 0;
}

extern "C" KW_EXPORT int UnloadPlugin(PluginManager *host)
{
    if (s_provider) {
        if (host)
            host->unregisterPlugin(s_provider);
        s_provider->Release();
        s_provider = nullptr;
    }
    return 0;
}

static char *constant(const char *text) { return const_cast<char *>(text); }

char *OESProvider::GetName() { return constant("IOESProvider"); }
char *OESProvider::GetDesc() { return constant("OES Provider"); }
char *OESProvider::GetVersion() { return constant("1.0.0.1"); }
int OESProvider::Type() { return 0; }
int OESProvider::GetCapability() { return 10; }

int OESProvider::Release()
{
    delete this;
    return 0;
}

// ---- answers ----

int OESProvider::RecycleMemory()
{
    m_answer = std::string();
    return 0;
}

char *OESProvider::answerString(const std::string &json)
{
    m_answer = json;
    return &m_answer[0];
}

char *OESProvider::answerCode(int code)
{
    neb::CJsonObject json;
    json.Add("oes_code", unsigned(code));
    return answerString(json.ToString());
}

// ---- always the same ----

char *OESProvider::OES_GetProviderInfo()
{
    return answer(OESAnswer()
                      .text("name", "ymarkcloud")
                      .text("company", "ymarkcloud")
                      .text("version", "4.0")
                      .text("extend", ""));
}

char *OESProvider::OESV4_GetProviderInfo() { return OES_GetProviderInfo(); }
char *OESProvider::OESV4_GetProtocolVersion() { return answer(OESAnswer().text("version", "4.0")); }

char *OESProvider::OES_GetSignType() { return answerCode(OESOk); }
char *OESProvider::OES_Release() { return answerCode(OESOk); }
char *OESProvider::OES_Sign_BM() { return answerCode(OESOk); }
char *OESProvider::OES_Verify_BM() { return answerCode(OESOk); }

char *OESProvider::OES_Digest(char *, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OES_SetDocParam(char *) { return answerCode(OESUnsupported); }
char *OESProvider::OES_SetUserParam(char *) { return answerCode(OESUnsupported); }
char *OESProvider::OES_SetEnvParam(char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_Digest(qulonglong, char *, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_Digest_Init(qulonglong, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_Digest_Update(qulonglong, qulonglong, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_Digest_Final(qulonglong, qulonglong) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_RawSign(qulonglong, char *, char *, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_GetParamNameList(qulonglong) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_SetExtendParam(qulonglong, char *, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_GetTimeStamp(qulonglong, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_VerifyTimeStamp(qulonglong, char *) { return answerCode(OESUnsupported); }
char *OESProvider::OESV4_GetTimeStampInfo(qulonglong, char *, char *, char *, char *)
{
    return answerCode(OESUnsupported);
}
