// Subjects, certificates, seals and signatures of the seal platform. Answers are JSON, but for the last five.
#ifndef BASE_PLATFORM_ISEALSIGNPLUGIN_H
#define BASE_PLATFORM_ISEALSIGNPLUGIN_H

#include "base/platform/IPlugin.h"

// A contract without code of its own, so whatever state the calls share lies with the
// implementation. Callers get it from getSealSignPlugin(), which asks the host by name and casts
// without a check: what answers to "ISealSignPlugin" must derive from this class. Calls go by the
// place of a function in the virtual table, so adding, removing or reordering one means building
// the plug-in and its callers anew together.
class KW_EXPORT ISealSignPlugin : public IPlugin {
public:
    using IPlugin::IPlugin;

    // Default arguments come from the type the caller sees, not from the object, so an override
    // with other defaults would get different values depending on the pointer used.
    virtual const char *GetSubjectList(int type, const char *account = "", int flag = 0) = 0;
    // It takes the same parameters as GetSubjectList(), so it could not be an overload and needs a
    // name of its own.
    virtual const char *GetSubjectListV2(int type, const char *account = "", int flag = 0) = 0;
    virtual const char *GetCertList(const char *subjectId, int count = 0) = 0;
    virtual const char *GetSealList(const char *subjectId, int count = 0) = 0;
    virtual const char *GetSeal(const char *subjectId, const char *esID) = 0;
    virtual const char *ParseSeal(const char *sealDataB64, const char *field) = 0;
    virtual const char *ParseCert(const char *certB64, const char *fields) = 0;
    virtual const char *VerifyPin(const char *subjectId, const char *pin) = 0;
    virtual const char *UpdatePin(const char *subjectId, const char *oldPin, const char *newPin, int type)
        = 0;
    // No length goes with the texts, so each ends at its first zero byte; binary data therefore
    // has to come as Base64.
    virtual const char *SignData(const char *subjectId, const char *esID, const char *reserved,
        const char *dataB64, int kind, const char *algorithm, const char *docProperty)
        = 0;
    // The number of arguments picks the overload: five check a signature, three a certificate. A
    // subclass that declares just one of them hides the other from callers who use the subclass's
    // type.
    virtual const char *VerifySignData(const char *certB64, const char *signValueType, const char *dataB64,
        const char *signValueB64, const char *algorithm)
        = 0; // a signature
    virtual const char *VerifySignData(const char *certB64, const char *dateTime, int offline)
        = 0; // a certificate
    virtual const char *CheckCertStatus(const char *subjectId, const char *certB64, const char *dateTime) = 0;
    virtual const char *CheckSealStatus(
        const char *subjectId, const char *esID, const char *reserved = "", int offline = 0)
        = 0;
    virtual const char *SaveStampLog(const char *subjectId, const char *esID, const char *documentId,
        const char *documentName, const char *logKind)
        = 0;
    virtual const char *CancelSign(
        const char *subjectId, const char *identification, const char *pin, const char *tag)
        = 0;
    virtual const char *MakeGMSeal(const char *subjectId, const char *pin, int sealType, const char *imageB64,
        const char *imageType, int width, int height, const char *name, int flag)
        = 0;
    virtual const char *EncryptData(
        const char *dataB64, const char *reserved1, const char *certB64, const char *reserved2)
        = 0;
    virtual const char *DecryptData(const char *envelopeB64, const char *pin) = 0;
    virtual const char *GetTimeStamp(const char *subjectId, const char *dataB64) = 0;
    virtual const char *IsOfflineWork() = 0;
    virtual const char *TestSealSvr(const char *url) = 0;
    virtual int SetCustomField(const char *name, const char *value) = 0; // 0: accepted
    virtual const char *GetCustomField(const char *name) = 0;
    // The code is unsigned, so a negative one arrives converted: -1 becomes 4294967295.
    virtual const char *GetErrorString(unsigned int code) = 0;
    virtual const char *GetRenewalSite() = 0;
};

#endif
