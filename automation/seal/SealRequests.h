// The requests of the seal control to the platform's plug-ins, which the loaded bridge carries
// (base/PlatformBridge.h). Each answers 0, or the code of what failed; then nothing is filled.
#ifndef AUTOMATION_SEAL_SEALREQUESTS_H
#define AUTOMATION_SEAL_SEALREQUESTS_H

#include <vector>

#include "automation/seal/SealRecords.h"

int RpcSetCustomField(); // tells the platform what kind of program asks
int RpcGetSubjectList(std::vector<stSubjectInfo> *subjects);
int RpcGetCertList(const std::string &subjectId, int count, std::vector<stCertInfo> *certificates);
int RpcGetSealList(const std::string &subjectId, int count, std::vector<stSealItem> *seals);
// Those that hand out one record leave the list empty when the platform sent none.
int RpcGetSeal(const std::string &subjectId, const std::string &esID, std::vector<stSealInfo> *seal);
int RpcSignData(const std::string &subjectId, const std::string &dataB64, std::vector<stSignResult> *result);
int RpcVerifySignData(const std::string &certB64, int signValueType, const std::string &dataB64,
    const std::string &signValueB64);
int RpcVerifyPin(const std::string &subjectId, const char *pin);
int RpcParseCert(const std::string &certB64, std::vector<stParsedCert> *fields);
int RpcEncryptData(const std::string &dataB64, const std::string &certB64, std::string *envelopeB64);
int RpcDecryptData(const std::string &envelopeB64, const char *pin, std::string *dataB64);
std::string RpcGetErrorString(int code); // empty when the platform does not answer
int RpcGetAllNetInfo(std::string *json);

#endif
