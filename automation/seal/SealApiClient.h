// What the seal control answers: one operation for each of its methods, asked of the platform's bridge. Each
// control has its own client.
#ifndef AUTOMATION_SEAL_SEALAPICLIENT_H
#define AUTOMATION_SEAL_SEALAPICLIENT_H

#include <vector>

#include <QString>

#include "automation/seal/SealRecords.h"

// Texts are UTF-8. A text is empty, a flag false and a number 1 when the operation failed; lastErrorCode()
// tells why.
class SealApiClient {
public:
    explicit SealApiClient(const QString &bridgePath); // loaded when it is needed

    std::string GetUKeyList(); // subject ids, one a line
    // "1-name@@@picture|||2-name@@@picture", pictures in Base64; without a key, those of the first listed.
    std::string ReadSealInfo(const std::string &subjectId);
    std::string GetSignCert(const std::string &subjectId);
    std::string GetEncryptCert(const std::string &subjectId);

    std::string GetCertSN(const std::string &certB64);
    std::string GetCertSubjectUnit(const std::string &certB64);
    std::string getCertNotBeforeDate(const std::string &certB64);
    std::string getCertNotAfterDate(const std::string &certB64);
    std::string GetCertIssuerDN(const std::string &certB64);
    std::string GetSubjectKeyID(const std::string &certB64);

    int VerifySignData(const std::string &certB64, const std::string &dataB64,
        const std::string &signValueB64, int signType);
    std::string EncryptData(const std::string &dataB64, const std::string &certB64);
    std::string DecryptData(const std::string &envelopeB64, const char *pin);
    bool VerifyPIN(const std::string &subjectId, const char *pin);
    std::string SignData(const std::string &subjectId, const std::string &dataB64);

    std::string GetErrorString(int code); // leaves lastErrorCode() as it is
    std::string GetA11NetInfo();

    int lastErrorCode() const { return m_lastErrorCode; } // 1: the bridge cannot be loaded

private:
    bool bind();
    std::string certificateOf(const std::string &subjectId, std::string stCertInfo::*which);
    std::string fieldOf(const std::string &certB64, std::string stParsedCert::*field);

    const QString m_bridgePath;
    int m_lastErrorCode = 0;
    std::vector<stParsedCert> m_parsed; // of m_parsedCertB64, so that six questions cost one request
    std::string m_parsedCertB64;        // empty: none
};

#endif
