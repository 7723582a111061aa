// An electronic seal.
#ifndef SEAL_FORMAT_ESEAL_H
#define SEAL_FORMAT_ESEAL_H

#include <string>
#include <vector>

#include <QByteArray>
#include <QDateTime>
#include <QList>

#include "base/KWExport.h"
#include "crypto/seal_standard.h"

// A seal to be built: fill it, BuildPreSealData, sign preSealData as its maker, BuildSealData.
struct stSealBuildData {
    int type = 1;
    std::string esID, name, createDate, validStart, validEnd; // times as they stand in the seal
    std::vector<std::string> certList;                        // the signers' certificates
    std::string pictureType, pictureData;
    unsigned char pictureWidth = 0, pictureHeight = 0; // mm
    std::string cert, signatureAlgorithm;              // the maker's certificate; dotted OID
    std::string preSealData, signedValue;              // what the maker signs; his signature
};

// What is common to all kinds. ESealGM makes the right one of a seal's bytes.
class KW_EXPORT eSeal {
public:
    enum VerifyResult {
        Valid = 0,
        MakerUnreadable = 770,
        MakerRefused = 771,
        Forged = 772,
        NotValidNow = 773
    };

    virtual ~eSeal();
    eSeal(const eSeal &) = delete;
    eSeal &operator=(const eSeal &) = delete;

    virtual bool load(const QByteArray &der);
    virtual int verify();
    virtual int BuildPreSealData(stSealBuildData *data); // 0: preSealData is there to be signed
    virtual int BuildSealData(stSealBuildData *data);    // 0: this is the new seal

    const std::string &getData() const { return m_data; }
    const std::string &getEsID() const { return m_esID; }
    const std::string &getName() const { return m_name; } // UTF-8
    const std::string &getVid() const { return m_vid; }
    const std::string &getPictureType() const { return m_pictureType; }
    const std::string &getPictureData() const { return m_pictureData; }
    int getSealDataType() const { return m_sealDataType; } // of seal_kind
    int getVersion() const { return m_version; }
    int getType() const { return m_type; }
    int getPictureWidth() const { return m_pictureWidth; }
    int getPictureHeight() const { return m_pictureHeight; }
    bool isGMSeal() const;                                   // of a national standard, signed with its key
    QDateTime getCreateDate() const { return m_createDate; } // local, as the next two
    QDateTime getValidStart() const { return m_validStart; }
    QDateTime getValidEnd() const { return m_validEnd; }
    bool isValidAt(const QDateTime &time) const;
    const QList<std::string> &getCertList() const { return m_certList; } // of the signers, or their digests
    // The maker's certificate, its common name, his algorithm and signature.
    const std::string &getCert() const { return m_cert; }
    const std::string &getSignerName() const { return m_signerName; }
    const std::string &getSignatureAlgorithm() const { return m_signatureAlgorithm; }
    const std::string &getSignature() const { return m_signature; }

protected:
    eSeal(int version, int sealDataType);

    int m_version, m_sealDataType;
    int m_type = 0, m_pictureWidth = 0, m_pictureHeight = 0;
    std::string m_data, m_esID, m_name, m_vid, m_pictureType, m_pictureData;
    std::string m_cert, m_signerName, m_signatureAlgorithm, m_signature;
    QDateTime m_createDate, m_validStart, m_validEnd;
    QList<std::string> m_certList;
};

#endif
