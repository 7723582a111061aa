// The plug-in that offers the electronic-seal operations of GM/T 0031 (OES_…) and GB/T 38540 (OESV4_…) to
// the platform's callers, who reach them by name: texts go in, JSON comes out.
#ifndef SEAL_PROVIDER_OESPROVIDER_H
#define SEAL_PROVIDER_OESPROVIDER_H

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/platform/IPlugin.h"
#include "seal/format/eSeal.h"
#include "seal/provider/OESAnswer.h"
#include "seal/provider/StoredPin.h"

// A forward declaration is enough here, because the header names these classes only in pointers
// and references.
class eSignature;
class ISealSignPlugin;
class PlatformReply;

// Its unique_ptr makes an entry movable but not copyable. Whoever holds a pointer to an entry of
// m_seals must not keep it past a change of that list, since a growing or cleared vector moves or
// destroys its elements.
struct OESSealEntry {
    std::string id, name; // UTF-8
    std::unique_ptr<eSeal> seal;

    // Goes through the pointer without a test, so an entry needs its seal before anybody asks.
    // sign() decides by it whether the signed value carries the seal and which digest method goes
    // to the platform.
    bool isPicture() const { return seal->getSealDataType() <= SEAL_PICTURE; } // no GM seal: nothing in DER
};

// One caller at a time. An answer lasts until the next one; RecycleMemory drops it earlier. Subject, PIN and
// seals are the provider's, whatever the session.
class OESProvider : public IPlugin {
    Q_OBJECT
public:
    // Callers may go by the order, and by the parameters' names.
    Q_INVOKABLE char *GetName() override;
    Q_INVOKABLE char *GetDesc() override;
    Q_INVOKABLE char *GetVersion() override;
    Q_INVOKABLE int Type() override;
    Q_INVOKABLE int Release() override;
    Q_INVOKABLE int RecycleMemory() override;
    Q_INVOKABLE int GetCapability() override;

    // The operations without a session and their OESV4 namesakes share all the state below: where
    // a session is checked, it only opens the door, and the work is then done by the same code.
    Q_INVOKABLE char *OES_GetProviderInfo();
    Q_INVOKABLE char *OES_GetSealList(
        char *inSubID, char *inSubName, char *password, char *Type, char *CallUserLogin);
    Q_INVOKABLE char *OES_GetSeal(char *sealId);
    Q_INVOKABLE char *OES_GetSealImage(char *sealData);
    Q_INVOKABLE char *OES_GetSignImage(char *signedValue);
    Q_INVOKABLE char *OES_GetSignDateTime();
    Q_INVOKABLE char *OES_GetSignMethod();
    Q_INVOKABLE char *OES_GetDigestMethod();
    Q_INVOKABLE char *OES_Digest(char *data, char *digestMethod);
    Q_INVOKABLE char *OES_GetSealInfo(char *sealData);
    Q_INVOKABLE char *OES_GetSignInfo(char *signedValue);
    Q_INVOKABLE char *OES_Sign(char *sealId, char *docProperty, char *digestData);
    // Two outcomes must be told apart: a code says that the check could not be done or that the
    // seal itself is bad, while "result" in a good answer carries the verdict, 0 for a good
    // signature.
    Q_INVOKABLE char *OES_Verify(char *digestData, char *signValue, int online);
    Q_INVOKABLE char *OES_Login(char *pin);
    Q_INVOKABLE char *OES_Logout();
    Q_INVOKABLE char *OES_GetErrMessage(qulonglong errCode);
    // Null or empty arguments have stand-bys: the PIN of the login for the password, and the
    // remembered type for Type.
    Q_INVOKABLE char *OES_CancelSeal(char *signValue, char *inSubID, char *password, char *Type);
    Q_INVOKABLE char *OES_GetSignType();
    Q_INVOKABLE char *OES_Release();
    Q_INVOKABLE char *OES_Sign_BM();
    Q_INVOKABLE char *OES_Verify_BM();

    Q_INVOKABLE char *OESV4_GetProviderInfo();
    Q_INVOKABLE char *OESV4_GetProtocolVersion();
    Q_INVOKABLE char *OESV4_OpenSession();
    // Closing a handle that is unknown or closed already succeeds as well.
    Q_INVOKABLE char *OESV4_CloseSession(qulonglong session);
    // The session is not looked at, so a caller can get the text for OESNoSession, too.
    Q_INVOKABLE char *OESV4_GetErrMessage(qulonglong session, qulonglong errCode);
    Q_INVOKABLE char *OESV4_GetSealList(
        qulonglong session, char *inSubID, char *inSubName, char *password, char *Type, char *CallUserLogin);
    Q_INVOKABLE char *OESV4_GetSealImageById(qulonglong session, char *sealId);
    Q_INVOKABLE char *OESV4_GetDateTime(qulonglong session);
    Q_INVOKABLE char *OESV4_GetSignMethod(qulonglong session);
    Q_INVOKABLE char *OESV4_GetDigestMethod(qulonglong session);
    Q_INVOKABLE char *OESV4_Digest(qulonglong session, char *data, char *digestMethod);
    Q_INVOKABLE char *OESV4_Sign(qulonglong session, char *sealId, char *docProperty, char *digestData);
    Q_INVOKABLE char *OESV4_GetSignImage(qulonglong session, char *signedValue, char *extendParam);
    Q_INVOKABLE char *OESV4_Verify(qulonglong session, char *digestData, char *signValue, int online);
    Q_INVOKABLE char *OESV4_GetSignInfo(qulonglong session, char *signedValue);
    Q_INVOKABLE char *OESV4_GetSealImage(qulonglong session, char *sealData, char *extendParam);
    Q_INVOKABLE char *OESV4_GetCertList(qulonglong session);
    Q_INVOKABLE char *OESV4_GetSealInfoById(qulonglong session, char *sealId);
    Q_INVOKABLE char *OESV4_GetCertById(qulonglong session, char *certId);
    Q_INVOKABLE char *OESV4_GetRawSignInfo(qulonglong session, char *signedValue);
    Q_INVOKABLE char *OESV4_Digest_Init(qulonglong session, char *digestMethod);
    Q_INVOKABLE char *OESV4_Digest_Update(qulonglong session, qulonglong hash, char *data);
    Q_INVOKABLE char *OESV4_Digest_Final(qulonglong session, qulonglong hash);
    Q_INVOKABLE char *OESV4_RawSign(qulonglong session, char *certId, char *docProperty, char *digestData);
    Q_INVOKABLE char *OESV4_Login(qulonglong session, char *pin);
    Q_INVOKABLE char *OESV4_Logout(qulonglong session);
    Q_INVOKABLE char *OESV4_GetParamNameList(qulonglong session);
    Q_INVOKABLE char *OESV4_SetExtendParam(qulonglong session, char *paramName, char *paramValue);
    Q_INVOKABLE char *OES_SetDocParam(char *docParam);
    Q_INVOKABLE char *OES_SetUserParam(char *userParam);
    Q_INVOKABLE char *OES_SetEnvParam(char *envParam);
    Q_INVOKABLE char *OESV4_GetTimeStamp(qulonglong session, char *content);
    Q_INVOKABLE char *OESV4_VerifyTimeStamp(qulonglong session, char *content);
    Q_INVOKABLE char *OESV4_GetTimeStampInfo(
        qulonglong session, char *tiemstamp, char *content, char *datetime, char *cert);
    Q_INVOKABLE char *OESV4_CancelSeal(
        qulonglong session, char *signValue, char *inSubID, char *password, char *Type);

    // A listing that succeeds also makes nType the subject type that later calls use; a failed or
    // empty one leaves the former type.
    Q_INVOKABLE char *OES_GetUKeyList(qulonglong nType);
    // Takes the id as it comes, without asking the platform whether it exists; null makes it
    // empty.
    Q_INVOKABLE char *OES_SetCurrentUKey(char *puchUKeyID);
    Q_INVOKABLE char *OES_SetCustomField(char *strName, char *strValue);
    Q_INVOKABLE char *OES_GetCustomField(char *strName);
    Q_INVOKABLE char *OES_SetAppKey(char *puchAppKey);
    Q_INVOKABLE char *OES_SetSoftType(char *puchSoftType);
    // An unknown status is an answer with a result here, not an error code.
    Q_INVOKABLE char *OES_CheckCertStatus(char *CertB64, char *strDate);
    Q_INVOKABLE char *OES_SetFileType(int FileType);
    Q_INVOKABLE char *OES_GetSubName();
    Q_INVOKABLE char *OES_HandWrite(char *subjectid, char *password, char *Type, char *imageDataB64,
        char *imageWidth, char *imageHeight, char *HandWriteType);
    Q_INVOKABLE char *OES_CommonSeal2GMSeal(char *sealId);

private:
    enum Form { Plain, WithSession }; // of an operation that both generations have
    struct NewSeal {
        std::string pictureB64, pictureType;
        int width, height; // mm
        std::string name;
    };

    char *answerString(const std::string &json);
    char *answerCode(int code);
    char *answer(const OESAnswer &good) { return answerString(good.json()); }
    // The answer is built before the code is looked at, so its values must be fit to read on
    // failure too. OES_Sign, for one, hands over an empty value then.
    char *answer(int code, const OESAnswer &good) { return code ? answerCode(code) : answer(good); }

    bool isOpen(qulonglong session) const;
    // The default of 0 makes OFD the kind until a caller says otherwise. Stamp logs and
    // OES_GetSignMethod depend on it.
    bool isOfd() const { return m_fileType >= 0 && m_fileType <= 3; } // what the caller signs
    // The second parameter is the name of the operation that was called, for the log.
    std::string errorMessage(qulonglong errCode, const char *function);
    // All setters of platform fields go through here, so that a soft type is remembered whichever
    // way it was set.
    int setCustomField(const char *name, const char *value);
    int login(const char *pin);
    void logout();
    // Sends the stored PIN to the platform anew each time; a PIN that passed at login is not taken
    // for granted at signing.
    int checkPin(ISealSignPlugin *platform);
    int subjectType() const;
    void sendSoftType(ISealSignPlugin *platform);
    // Reads a "ret" value, and asks the platform for its error text only when that value is the
    // unknown status.
    static int certainStatus(ISealSignPlugin *platform, const std::string &ret);

    int chooseAndLoad(Form form, const char *subject, const char *name, const char *password,
        const char *type, const char *callUserLogin);
    int loadSeals(Form form);
    int checkSubject(ISealSignPlugin *platform, Form form);
    int loadSeal(ISealSignPlugin *platform, Form form, OESSealEntry *entry);
    std::string sealList() const;
    void clearSeals();
    const OESSealEntry *findSeal(const char *sealId) const;
    int findSealByData(const char *sealData, const eSeal **seal) const;

    // Writes *value only when it returns 0.
    int sign(const char *sealId, const char *docProperty, const char *digestData, std::string *value);
    // Signing stops at whatever this returns other than 0.
    int checkSealStatus(ISealSignPlugin *platform, const OESSealEntry &entry);
    // Needs a docProperty that is not null, which sign() has made sure of.
    int saveStampLog(ISealSignPlugin *platform, const char *sealId, const char *docProperty);
    // Its return value is a verdict for verify() to put into *result, not an error of the call.
    int askPlatform(ISealSignPlugin *platform, const eSignature &signature, bool online);
    // *result is untouched when the platform is absent, an argument is missing or the signed value
    // cannot be read, so the caller has to set it beforehand.
    int verify(const char *digestData, const char *signValue, bool online, int *result);
    // Changes m_digestMethod only when the certificate names a method it knows; call it before
    // reading that member.
    int chooseDigestMethod();
    int cancel(const char *signValue, const char *subject, const char *password, const char *type);
    int makeSeal(ISealSignPlugin *platform, int kind, const NewSeal &seal, std::string *record);

    std::string m_answer;
    // Closing clears a flag and removes nothing, which keeps the places of the others. After two
    // openings and the closing of 1, the next handle is 3, not 1.
    std::vector<bool> m_sessions; // open ones; a handle is a place, counted from 1, and never used again
    // The type is kept as text and read as a number by subjectType(). An empty soft type means
    // that none was set, and sendSoftType() then sends its default.
    std::string m_subject, m_subjectName, m_subjectType = "1", m_softType, m_digestMethod;
    // Set by login() and kept only if the platform accepts it. Until then it is an empty text,
    // never null, so it can be passed on at any time.
    StoredPin m_pin;
    int m_fileType = 0;                // 0 to 3 OFD
    std::vector<OESSealEntry> m_seals; // of the last listing, and those made since
    bool m_sawPictures = false;        // in the last listing
    bool m_skipSubjectCheck = false;
    std::map<std::string, std::string> m_converted; // answers by the ids of seals that are only pictures

    // Callers ask twice for a signature, once for its length. The second time they get the same one.
    struct Signed {
        // The first four are the key and must all be equal, byte for byte: the same property
        // written differently is signed again. The value is stored last, after the stamp has been
        // logged. Both login() and logout() empty the record, and an empty one matches no request,
        // since sign() refuses an empty seal id before it compares.
        std::string subject, sealId, property, digest, value;
    } m_lastSigned;
};

#endif
