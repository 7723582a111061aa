/*
 * Answers the seal control by sending requests over the platform's bridge and shaping the records
 * that come back into texts, flags and numbers. bind() has to succeed before a request goes out.
 * Apart from GetErrorString(), an operation leaves its outcome in m_lastErrorCode, to be read
 * before the next one. Parsed certificate fields stay between calls, and fieldOf() decides whether
 * they still fit.
 */
#include "automation/seal/SealApiClient.h"

#include <QMutex>

#include "automation/seal/SealRequests.h"
#include "base/PlatformBridge.h"

static const int Failed = 1;

SealApiClient::SealApiClient(const QString &bridgePath)
    : m_bridgePath(bridgePath)
{
}

// One bridge serves all controls of the process, on whatever threads they live, and stays loaded.
bool SealApiClient::bind()
{
    static QMutex mutex;
    static QString bound;
    const QMutexLocker lock(&mutex);
    // A failed load leaves bound empty, so the next call tries again. A client with another path
    // has that one loaded and noted for the whole process.
    if (bound != m_bridgePath)
        bound = LoadPlatformBridge(m_bridgePath) ? m_bridgePath : QString();
    if (bound.isEmpty())
        m_lastErrorCode = Failed;
    return !bound.isEmpty();
}

static std::string base64Of(const std::string &bytes)
{
    return QByteArray::fromRawData(bytes.data(), int(bytes.size())).toBase64().toStdString();
}

// ---- keys and seals ----

std::string SealApiClient::GetUKeyList()
{
    if (!bind())
        return {};
    std::vector<stSubjectInfo> subjects;
    m_lastErrorCode = RpcGetSubjectList(&subjects);
    std::string ids;
    // The line break goes before an id, not after it: A and B give "A\nB", with none at the end.
    for (const stSubjectInfo &subject : subjects)
        ids += (ids.empty() ? "" : "\n") + subject.subjectId;
    return ids;
}

std::string SealApiClient::ReadSealInfo(const std::string &subjectId)
{
    // The keys are listed even when one is named; the code of this request gives way to that of
    // RpcGetSealList() below.
    const std::string listed = GetUKeyList();
    if (!bind())
        return {};
    const std::string key = subjectId.empty() ? listed.substr(0, listed.find('\n')) : subjectId;
    std::vector<stSealItem> list;
    m_lastErrorCode = RpcGetSealList(key, 0, &list);
    std::vector<stSealInfo> seals;
    // Appends one record at most. A seal that yields none is passed over and the numbers close up:
    // of three with the second missing, the text has 1 for the first and 2 for the third.
    // m_lastErrorCode still tells of the list.
    for (const stSealItem &item : list)
        RpcGetSeal(key, item.esID, &seals);
    std::string text;
    for (size_t i = 0; i < seals.size(); ++i)
        text += (i ? "|||" : "") + std::to_string(i + 1) + '-' + seals[i].name + "@@@"
            + base64Of(seals[i].image);
    return text;
}

// ---- certificates ----

std::string SealApiClient::certificateOf(const std::string &subjectId, std::string stCertInfo::*which)
{
    if (!bind())
        return {};
    std::vector<stCertInfo> certificates;
    m_lastErrorCode = RpcGetCertList(subjectId, 0, &certificates);
    // Only the first record counts. With none the text is empty, though m_lastErrorCode is 0 if
    // the platform reported success.
    return certificates.empty() ? std::string() : certificates.front().*which;
}

std::string SealApiClient::GetSignCert(const std::string &subjectId)
{
    return certificateOf(subjectId, &stCertInfo::signCertB64);
}

std::string SealApiClient::GetEncryptCert(const std::string &subjectId)
{
    return certificateOf(subjectId, &stCertInfo::encryptCertB64);
}

std::string SealApiClient::fieldOf(const std::string &certB64, std::string stParsedCert::*field)
{
    if (!bind())
        return {};
    // For the certificate parsed last no request is made and this 0 is the outcome; an empty text
    // never reaches the platform.
    m_lastErrorCode = certB64.empty() ? Failed : 0;
    if (!certB64.empty() && certB64 != m_parsedCertB64) {
        // RpcParseCert() appends, so the record of an earlier certificate has to go first.
        m_parsed.clear();
        m_lastErrorCode = RpcParseCert(certB64, &m_parsed);
        m_parsedCertB64 = m_lastErrorCode ? std::string() : certB64;
    }
    // front() needs a record: code 0 means that RpcParseCert() has added one, now or in an earlier
    // call.
    return m_lastErrorCode ? std::string() : m_parsed.front().*field;
}

std::string SealApiClient::GetCertSN(const std::string &certB64)
{
    return fieldOf(certB64, &stParsedCert::serialNumber);
}

std::string SealApiClient::GetCertSubjectUnit(const std::string &certB64)
{
    return fieldOf(certB64, &stParsedCert::SubjectCN);
}

std::string SealApiClient::getCertNotBeforeDate(const std::string &certB64)
{
    return fieldOf(certB64, &stParsedCert::notBefore);
}

std::string SealApiClient::getCertNotAfterDate(const std::string &certB64)
{
    return fieldOf(certB64, &stParsedCert::notAfter);
}

std::string SealApiClient::GetCertIssuerDN(const std::string &certB64)
{
    return fieldOf(certB64, &stParsedCert::IssuerDN);
}

std::string SealApiClient::GetSubjectKeyID(const std::string &certB64)
{
    return fieldOf(certB64, &stParsedCert::SubjectKeyID);
}

// ---- signatures, envelopes and PINs ----

int SealApiClient::VerifySignData(
    const std::string &certB64, const std::string &dataB64, const std::string &signValueB64, int signType)
{
    if (!bind())
        return Failed;
    // The platform's own code stays in m_lastErrorCode; the caller gets 0 or 1.
    m_lastErrorCode = RpcVerifySignData(certB64, signType, dataB64, signValueB64);
    return m_lastErrorCode ? Failed : 0;
}

std::string SealApiClient::EncryptData(const std::string &dataB64, const std::string &certB64)
{
    std::string envelope;
    if (bind())
        m_lastErrorCode = RpcEncryptData(dataB64, certB64, &envelope);
    return envelope;
}

std::string SealApiClient::DecryptData(const std::string &envelopeB64, const char *pin)
{
    std::string data;
    if (bind())
        m_lastErrorCode = RpcDecryptData(envelopeB64, pin, &data);
    return data;
}

bool SealApiClient::VerifyPIN(const std::string &subjectId, const char *pin)
{
    if (!bind())
        return false;
    m_lastErrorCode = RpcVerifyPin(subjectId, pin);
    return m_lastErrorCode == 0;
}

std::string SealApiClient::SignData(const std::string &subjectId, const std::string &dataB64)
{
    if (!bind())
        return {};
    std::vector<stSignResult> result;
    m_lastErrorCode = RpcSignData(subjectId, dataB64, &result);
    return result.empty() ? std::string() : base64Of(result.front().signature);
}

// ---- texts ----

std::string SealApiClient::GetErrorString(int code)
{
    // With the bridge loaded nothing is stored here, so a caller can fetch the text of a code and
    // still read lastErrorCode() afterwards.
    return bind() ? RpcGetErrorString(code) : std::string();
}

std::string SealApiClient::GetA11NetInfo()
{
    std::string json;
    if (bind())
        m_lastErrorCode = RpcGetAllNetInfo(&json);
    return json;
}
