// What the platform tells about keys, certificates, seals and signatures. Texts are UTF-8.
#ifndef AUTOMATION_SEAL_SEALRECORDS_H
#define AUTOMATION_SEAL_SEALRECORDS_H

#include <string>

struct stSubjectInfo {
    std::string subjectId, name, orgName;
    int type = 0; // 1: a key
    std::string Status;
};

struct stCertInfo {
    std::string certSN, signCertB64, encryptCertB64, certSignAlg, certSubjectCn, certSubjectDn, validBegin,
        validEnd;
};

struct stSealItem {
    std::string esID, name;
};

struct stSealInfo {
    std::string name, esID;
    int type = 0;
    std::string image; // bytes
    std::string imageType;
    int width = 0, height = 0; // mm
    int sealDataType = 0;
    std::string sealData; // bytes
    std::string createDate, validBegin, validEnd;
};

struct stSignResult {
    std::string cert;
    std::string signature; // bytes
    int signValueType = 0;
};

struct stParsedCert {
    std::string serialNumber, SubjectCN, IssuerDN, notBefore, notAfter, SubjectKeyID;
};

#endif
