// A key or an account, with the seals that were asked for so far.
#ifndef PROGRAMS_YPLATFORMTOOLS_SUBJECTOBJ_H
#define PROGRAMS_YPLATFORMTOOLS_SUBJECTOBJ_H

#include "programs/yPlatformTools/PlatformClient.h"

// Operations answer as those of PlatformClient.h do.
class SubjectObj {
public:
    explicit SubjectObj(const PlatformRecord &subject);

    // signCertB64, encryptCertB64, certSN, certSignAlg, certSubjectCn, certSubjectDn, validBegin, validEnd
    int GetCertList(PlatformRecords *certificates) const;
    int GetSealList(PlatformRecords *seals, int count = 0) const; // esID, name
    // esID, name, type, imageData, imageType, width, height, createDate, validBegin, validEnd, sealDataType,
    // sealDataB64
    int GetSeal(const QString &esID, PlatformRecord *seal);
    int RefreshSeals(); // reads all that are listed
    int GetSealAt(
        int index, PlatformRecord *seal) const; // as RefreshSeals() found them; 1 when there is none

    int SignData(const QString &esID, const QByteArray &data, int kind, PlatformRecord *signature) const;
    int CheckCertStatus(const QString &certB64, const QString &time) const;
    int CheckSealStatus(const QString &esID) const;
    int CancelSign(const QString &identification, const QString &pin, const QString &tag) const;
    int GetTimeStamp(const QByteArray &data) const;
    int VerifyPin(const QString &pin) const;
    int SaveStampLog(const QString &esID, const QString &documentId, const QString &documentName,
        const QString &kind) const;

private:
    const QString m_id;
    PlatformRecords m_seals;
};

// One a subject while the program runs.
SubjectObj *FindOrCreateSubject(const PlatformRecord &subject);

#endif
