// The seal control: what other programs ask about a user's keys, seals and certificates, and have signed,
// verified and enciphered. A failed method answers an empty text, false or 1, and GetLastErrorCode() the
// reason: 1 when the seal platform is missing, else its code, which GetErrorString() puts into words.
// Certificates, data, signatures and envelopes are Base64 texts.
#ifndef AUTOMATION_SEAL_CYMARKSEALAPICTRL_H
#define AUTOMATION_SEAL_CYMARKSEALAPICTRL_H

#include <memory>

#include <QObject>

#include "base/KWExport.h"

class SealApiClient;

class KW_EXPORT CyMarkSealAPICtrl : public QObject {
    Q_OBJECT
    Q_CLASSINFO("ClassID", "{B547C144-AAC9-4864-9FFE-A5666E19AAF6}")
    Q_CLASSINFO("InterfaceID", "{19296CC7-734C-4CBA-A008-3F9E527AA62D}")
public:
    explicit CyMarkSealAPICtrl(QObject *parent = nullptr);
    ~CyMarkSealAPICtrl() override;

    // Their order gives them their numbers.
    Q_INVOKABLE QString GetUKeyList();                         // one key a line
    Q_INVOKABLE QString ReadSealInfo(const QString &strKeySN); // "1-name@@@picture|||2-name@@@picture"
    Q_INVOKABLE QString GetSignCert(const QString &UKeySN);
    Q_INVOKABLE QString GetEncryptCert(const QString &UKeySN);

    Q_INVOKABLE QString GetCertSN(const QString &strCertB64);
    Q_INVOKABLE QString GetCertSubjectUnit(const QString &strCertB64);
    Q_INVOKABLE QString getCertNotBeforeDate(const QString &strCertB64);
    Q_INVOKABLE QString getCertNotAfterDate(const QString &strCertB64);
    Q_INVOKABLE QString GetCertIssuerDN(const QString &strCertB64);

    // 0: the signature is good.
    Q_INVOKABLE int VerifySignData(
        const QString &signCertB64, const QString &originalB64, const QString &signValueB64, int signType);
    Q_INVOKABLE int VerifySignDataBySvr(
        const QString &signCertB64, const QString &originalB64, const QString &signValueB64, int signType);
    Q_INVOKABLE QString EncryptData(const QString &strInDataB64, const QString &encCertB64);
    Q_INVOKABLE QString DecryptData(const QString &digitalEnvelopeB64, const QString &strPin);
    Q_INVOKABLE bool VerifyPIN(const QString &UKeySN, const QString &strPin);
    Q_INVOKABLE QString SignData(const QString &UKeySN, const QString &originalB64, int signType); // any type

    Q_INVOKABLE int GetLastErrorCode();
    Q_INVOKABLE QString GetErrorString(int nCode);
    Q_INVOKABLE QString GetSubjectKeyID(const QString &strCertB64);
    Q_INVOKABLE QString GetA11NetInfo();
    Q_INVOKABLE void AboutBox();

private:
    SealApiClient *client(); // made by the first method that asks

    std::unique_ptr<SealApiClient> m_client;
};

#endif
