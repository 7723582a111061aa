// The soft seal's answers to the platform's programs.
#ifndef PLATFORM_SOFTSEAL_SEALSIGNPLUGIN_H
#define PLATFORM_SOFTSEAL_SEALSIGNPLUGIN_H

#include "base/platform/ISealSignPlugin.h"
#include "platform/softseal/SoftPlugin.h"

// Declares the calls by which the platform's programs reach the soft seal: lists of subjects,
// certificates and seals, signing, verification, PINs, encryption and a few settings. Arguments
// and answers are C strings and numbers, with binary data named as Base64. Name, version and
// lifetime come from SoftPlugin, which also holds a buffer for each thread's last answer and wipes
// it in RecycleMemory. SoftPluginManager creates one such object and hands the same pointer to
// every caller, so calls from several threads meet in it; a field added here would be shared by
// them all.
class SealSignPlugin : public SoftPlugin<ISealSignPlugin> {
public:
    // Has to give SoftPlugin a name and a description, since the base has no default constructor.
    // getPlugin finds the plug-in by comparing this name exactly, case included.
    SealSignPlugin();

    const char *GetSubjectList(int type, const char *account, int flag) override;
    const char *GetSubjectListV2(int type, const char *account, int flag) override;
    const char *GetCertList(const char *subjectId, int count) override;
    const char *GetSealList(const char *subjectId, int count) override;
    const char *GetSeal(const char *subjectId, const char *esID) override;
    const char *ParseSeal(const char *sealDataB64, const char *field) override;
    const char *ParseCert(const char *certB64, const char *fields) override;
    const char *VerifyPin(const char *subjectId, const char *pin) override;
    const char *UpdatePin(const char *subjectId, const char *oldPin, const char *newPin, int type) override;
    const char *SignData(const char *subjectId, const char *esID, const char *reserved, const char *dataB64,
        int kind, const char *algorithm, const char *docProperty) override;
    // Shares its name with the next method; the number of arguments, five here and three there,
    // decides which one a call reaches.
    const char *VerifySignData(const char *certB64, const char *signValueType, const char *dataB64,
        const char *signValueB64, const char *algorithm) override;
    const char *VerifySignData(const char *certB64, const char *dateTime, int offline) override;
    const char *CheckCertStatus(const char *subjectId, const char *certB64, const char *dateTime) override;
    const char *CheckSealStatus(
        const char *subjectId, const char *esID, const char *reserved, int offline) override;
    const char *SaveStampLog(const char *subjectId, const char *esID, const char *documentId,
        const char *documentName, const char *logKind) override;
    const char *CancelSign(
        const char *subjectId, const char *identification, const char *pin, const char *tag) override;
    const char *MakeGMSeal(const char *subjectId, const char *pin, int sealType, const char *imageB64,
        const char *imageType, int width, int height, const char *name, int flag) override;
    const char *EncryptData(
        const char *dataB64, const char *reserved1, const char *certB64, const char *reserved2) override;
    const char *DecryptData(const char *envelopeB64, const char *pin) override;
    const char *GetTimeStamp(const char *subjectId, const char *dataB64) override;
    const char *IsOfflineWork() override;
    const char *TestSealSvr(const char *url) override;
    // Unlike the other calls declared here, it answers with a number and not with text.
    int SetCustomField(const char *name, const char *value) override;
    const char *GetCustomField(const char *name) override;
    const char *GetErrorString(unsigned int code) override;
    const char *GetRenewalSite() override;
};

#endif
