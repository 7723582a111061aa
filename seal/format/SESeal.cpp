/*
 * Loads, checks and builds electronic seals of one standard, fixed when the object is made.
 * Building takes two calls with a signature in between: BuildPreSealData encodes the octets to be
 * signed, and BuildSealData joins them with signedValue and loads the result into this object. The
 * standard's layout decides whether the maker's certificate and algorithm are part of the signed
 * octets. verify reads the kept bytes again instead of using the fields that load filled.
 */
#include "seal/format/SESeal.h"

#include "base/KWText.h"
#include "base/platform/PlatformHost.h"
#include "base/platform/PluginManager.h"
#include "crypto/certificate.h"
#include "crypto/ses.h"
#include "seal/format/yCertificate.h"

// The kind has to be one that seal_standard_of knows, as its result is used without a test.
SESeal::SESeal(seal_kind standard)
    : eSeal(seal_standard_of(standard)->version, standard)
    , m_standard(*seal_standard_of(standard))
{
}

bool SESeal::load(const QByteArray &der)
{
    ses_seal seal;
    eSeal::load(der); // keeps the bytes, which the seal then points into
    // Another standard's seal is refused even if readable, which lets createSealByData go on to
    // the matching kind. The fields set below keep their old values then.
    if (!ses_read_seal(der_from(m_data), &seal) || seal.standard->kind != m_standard.kind)
        return false;
    m_version = seal.version;
    m_vid = seal.vendor.text();
    m_esID = seal.id.text();
    m_type = seal.type;
    m_name = textFromUtf8OrGbk(QByteArray::fromStdString(seal.name.text())).toStdString();
    // Otherwise a second load would add to the signers of the first.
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
    m_sealDataType = ses_kind(seal);
    yCertificate maker;
    // An unreadable certificate costs the name but not the load; verify reports it.
    m_signerName = maker.open(QByteArray::fromStdString(m_cert)) ? maker.getSubjectName() : std::string();
    return true;
}

// The plug-in serves other platforms, too, and their manager tells the user why.
static int failed(int reason)
{
    if (PluginManager *manager = getHost())
        manager->setLastError(reason);
    // Handing the reason back lets verify report and return in one step.
    return reason;
}

int SESeal::verify()
{
    ses_seal seal;
    if (!ses_read_seal(der_from(m_data), &seal) || !x509_read(seal.maker))
        return failed(MakerUnreadable);
    if (!ses_is_genuine(seal))
        return failed(Forged);
    // Dates come last, so a forged seal is called forged even when expired. This outcome is not
    // passed to the manager.
    return isValidAt(QDateTime::currentDateTime()) ? Valid : NotValidNow;
}

// ---- building ----

static std::string makerOf(const stSealBuildData &data)
{
    const std::string method = der_oid(data.signatureAlgorithm);
    // Empty when the algorithm is no valid OID, which BuildPreSealData takes as failure.
    return method.empty() ? "" : der_wrap(DER_OCTET_STRING, data.cert) + method;
}

int SESeal::BuildPreSealData(stSealBuildData *data)
{
    if (!data)
        return 1;
    const bool within = m_standard.layout == SEAL_SIGNER_WITHIN;
    const std::string header = der_wrap(DER_IA5_STRING, "ES") + der_number(unsigned(m_standard.version))
        + der_wrap(DER_IA5_STRING, "ymarkcloud");
    std::string signers, times;
    for (const std::string &certificate : data->certList)
        signers += der_wrap(DER_OCTET_STRING, certificate);
    for (const std::string &time : { data->createDate, data->validStart, data->validEnd })
        times += der_wrap(m_standard.time, time);
    // The list type here and the empty extensions below belong to the layout without the signer
    // within.
    const std::string listType = within ? std::string() : der_number(1); // certificates
    const std::string property = der_number(unsigned(data->type)) + der_wrap(DER_UTF8_STRING, data->name)
        + listType + der_wrap(DER_SEQUENCE, signers) + times;
    const std::string picture = der_wrap(DER_IA5_STRING, data->pictureType)
        + der_wrap(DER_OCTET_STRING, data->pictureData) + der_number(data->pictureWidth)
        + der_number(data->pictureHeight);
    const std::string extensions = within ? std::string() : der_wrap(DER_SEQUENCE, {});
    const std::string info = der_wrap(DER_SEQUENCE,
        der_wrap(DER_SEQUENCE, header) + der_wrap(DER_IA5_STRING, data->esID)
            + der_wrap(DER_SEQUENCE, property) + der_wrap(DER_SEQUENCE, picture) + extensions);
    const std::string maker = makerOf(*data);
    if (maker.empty())
        return 1;
    data->preSealData = within ? der_wrap(DER_SEQUENCE, info + maker) : info;
    return 0;
}

int SESeal::BuildSealData(stSealBuildData *data)
{
    const bool within = m_standard.layout == SEAL_SIGNER_WITHIN;
    der_element info;
    // With the signer within, the outer SEQUENCE holds info and maker, so a second read steps down
    // to info.
    if (!data || !der_reader(der_from(data->preSealData)).next(DER_SEQUENCE, &info)
        || (within && !der_reader(info.content).next(DER_SEQUENCE, &info)))
        return 1;
    // Encoded anew, so certificate and algorithm must be the same as in BuildPreSealData, or the
    // signature would not cover what is written.
    const std::string maker = makerOf(*data) + der_bits(data->signedValue);
    const std::string seal = der_wrap(
        DER_SEQUENCE, info.whole.text() + (within ? der_wrap(DER_SEQUENCE, maker) : maker));
    // Reading the seal back proves that it parses as this standard.
    return load(QByteArray::fromStdString(seal)) ? 0 : 1;
}
