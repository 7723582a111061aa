#include "seal/format/SESeal.h"

#include "crypto/certificate.h"
#include "crypto/ses.h"
#include "seal/format/yCertificate.h"

SESeal::SESeal(int version, int sealDataType)
    : eSeal(version, sealDataType)
    , m_older(sealDataType == GmT0031)
{
}

bool SESeal::load(const QByteArray &der)
{
    ses_seal seal;
    eSeal::load(der); // keeps the bytes, which the seal then points into
    if (!ses_read_seal(der_from(m_data), &seal) || seal.old != m_older)
        return false;
    m_version = seal.version;
    m_vid = seal.vendor.text();
    m_esID = seal.id.text();
    m_type = seal.type;
    m_name = seal.name.text();
    m_certList.clear();
    for (const der_bytes &signer : ses_signers(seal))
        m_certList.append(signer.text());
    m_createDate = QDateTime::fromSecsSinceEpoch(seal.made);
    m_validStart = QDateTime::fromSecsSinceEpoch(seal.from);
    m_validEnd = QDateTime::fromSecsSinceEpoch(seal.to);
    m_pictureType = seal.picture_type.text();
    m_pictureData = seal.picture.text();
    m_pictureWidth = seal.width;
    m_pictureHeight = seal.height;
    m_cert = seal.maker.text();
    m_signatureAlgorithm = der_oid_text(seal.method);
    m_signature = seal.signature.text();
    if (m_older)
        m_sealDataType = ses_is_rsa(seal.method) ? GmT0031WithRsa : GmT0031;
    yCertificate maker;
    m_signerName = maker.open(QByteArray::fromStdString(m_cert)) ? maker.getSubjectName() : std::string();
    return true;
}

int SESeal::verify()
{
    ses_seal seal;
    if (!ses_read_seal(der_from(m_data), &seal) || !x509_read(seal.maker))
        return MakerUnreadable;
    if (!ses_is_genuine(seal))
        return Forged;
    return isValidAt(QDateTime::currentDateTime()) ? Valid : NotValidNow;
}

// ---- building ----

static std::string makerOf(const stSealBuildData &data)
{
    const std::string method = der_oid(data.signatureAlgorithm);
    return method.empty() ? "" : der_wrap(DER_OCTET_STRING, data.cert) + method;
}

int SESeal::BuildPreSealData(stSealBuildData *data)
{
    if (!data)
        return 1;
    const std::string header = der_wrap(DER_IA5_STRING, "ES") + der_number(m_older ? 2 : 4)
        + der_wrap(DER_IA5_STRING, "ymarkcloud");
    std::string signers, times;
    for (const std::string &certificate : data->certList)
        signers += der_wrap(DER_OCTET_STRING, certificate);
    for (const std::string &time : { data->createDate, data->validStart, data->validEnd })
        times += der_wrap(m_older ? DER_UTC_TIME : DER_GENERALIZED_TIME, time);
    const std::string listType = m_older ? std::string() : der_number(1); // certificates
    const std::string property = der_number(unsigned(data->type)) + der_wrap(DER_UTF8_STRING, data->name)
        + listType + der_wrap(DER_SEQUENCE, signers) + times;
    const std::string picture = der_wrap(DER_IA5_STRING, data->pictureType)
        + der_wrap(DER_OCTET_STRING, data->pictureData) + der_number(data->pictureWidth)
        + der_number(data->pictureHeight);
    const std::string extensions = m_older ? std::string() : der_wrap(DER_SEQUENCE, {});
    const std::string info = der_wrap(DER_SEQUENCE,
        der_wrap(DER_SEQUENCE, header) + der_wrap(DER_IA5_STRING, data->esID)
            + der_wrap(DER_SEQUENCE, property) + der_wrap(DER_SEQUENCE, picture) + extensions);
    const std::string maker = makerOf(*data);
    if (maker.empty())
        return 1;
    data->preSealData = m_older ? der_wrap(DER_SEQUENCE, info + maker) : info;
    return 0;
}

int SESeal::BuildSealData(stSealBuildData *data)
{
    der_element info;
    if (!data || !der_reader(der_from(data->preSealData)).next(DER_SEQUENCE, &info)
        || (m_older && !der_reader(info.content).next(DER_SEQUENCE, &info)))
        return 1;
    const std::string maker = makerOf(*data) + der_bits(data->signedValue);
    const std::string seal = der_wrap(
        DER_SEQUENCE, info.whole.text() + (m_older ? der_wrap(DER_SEQUENCE, maker) : maker));
    return load(QByteArray::fromStdString(seal)) ? 0 : 1;
}
