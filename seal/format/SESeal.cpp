#include "seal/format/SESeal.h"

#include "seal/format/ASN_BLOCK.h"
#include "seal/format/Sm2Check.h"
#include "seal/format/yAsn.h"
#include "seal/format/yCertificate.h"

static const char sealId[] = "ES", vendor[] = "ymarkcloud";
static const char rsaText[] = "2.3.72.65.49.87.105.116.104.82.83.65"; // "SHA1WithRSA", written as an OID

SESeal::SESeal(int version, int sealDataType)
    : eSeal(version, sealDataType)
    , m_layout(version)
{
}

// ---- reading: what is missing stays empty, and then the seal does not verify ----

static std::string textAt(const yAsnBlock *parent, int index, int tag)
{
    const yAsnBlock *child = parent ? parent->getChild(index, tag) : nullptr;
    return child ? child->toString() : std::string();
}

static int numberAt(const yAsnBlock *parent, int index)
{
    const yAsnBlock *child = parent ? parent->getChild(index, AsnInteger) : nullptr;
    return child ? child->toInt() : 0;
}

static QDateTime timeAt(const yAsnBlock &parent, int index)
{
    const yAsnBlock *child = parent.getChild(index);
    return child ? child->toDateTime() : QDateTime();
}

void SESeal::readProperty(const yAsnBlock &property)
{
    int i = 0;
    m_type = numberAt(&property, i++);
    m_name = textAt(&property, i++, AsnUtf8String);
    int listType = 1;
    if (m_layout == 4 && property.getChild(i, AsnInteger))
        listType = property.getChild(i++)->toInt();
    const yAsnBlock *list = property.getChild(i++, AsnSequence);
    for (int k = 0; list && k < list->getChildCount(); ++k) {
        const yAsnBlock *entry = list->getChild(k);
        if (listType == 2 && entry->type() == AsnSequence) // a name and the certificate
            entry = entry->getChild(1);
        if ((listType == 1 || listType == 2) && entry && entry->type() == AsnOctetString)
            m_certList.append(entry->toString());
    }
    m_createDate = timeAt(property, i++);
    m_validStart = timeAt(property, i++);
    m_validEnd = timeAt(property, i++);
}

void SESeal::readMaker(const yAsnBlock *cert, const yAsnBlock *algorithm, const yAsnBlock *signature)
{
    yCertificate certificate;
    if (cert) {
        m_cert = cert->toString();
        if (certificate.open(cert->toByteArray()))
            m_signerName = certificate.getSubjectCN();
    }
    if (algorithm)
        m_signatureAlgorithm = algorithm->toString();
    if (signature)
        m_signature = signature->toOctets().toStdString();
    if (m_layout == 2 && m_signatureAlgorithm == rsaText)
        m_sealDataType = GmT0031WithRsa;
}

static QByteArray sequenceOf(std::initializer_list<const yAsnBlock *> elements)
{
    const ASNTree root(ASNAddStruct(AsnSequence, nullptr));
    for (const yAsnBlock *element : elements)
        ASNAddDer(root.get(), element->build());
    return ASNToDer(root.get());
}

bool SESeal::load(const QByteArray &der)
{
    yAsn document;
    const bool whole = document.open(der) && document.type() == AsnSequence && document.isWhole(der);
    const yAsnBlock *info = whole ? document.getChild(0, AsnSequence) : nullptr;
    const yAsnBlock *header = info ? info->getChild(0, AsnSequence) : nullptr;
    if (!header || textAt(header, 0, AsnIa5String) != sealId || numberAt(header, 1) != m_layout)
        return false;
    eSeal::load(der);
    m_certList.clear();
    m_vid = textAt(header, 2, AsnIa5String);
    m_esID = textAt(info, 1, AsnIa5String);
    if (const yAsnBlock *property = info->getChild(2, AsnSequence))
        readProperty(*property);
    const yAsnBlock *picture = info->getChild(3, AsnSequence);
    m_pictureType = textAt(picture, 0, AsnIa5String);
    m_pictureData = textAt(picture, 1, AsnOctetString);
    m_pictureWidth = numberAt(picture, 2);
    m_pictureHeight = numberAt(picture, 3);

    // Version 2 keeps the maker's three elements in a SEQUENCE of their own, and signs two of them, too.
    const yAsnBlock *maker = m_layout == 2 ? document.getChild(1, AsnSequence) : &document;
    const int first = m_layout == 2 ? 0 : 1;
    const yAsnBlock *cert = maker ? maker->getChild(first, AsnOctetString) : nullptr;
    const yAsnBlock *algorithm = maker ? maker->getChild(first + 1, AsnOid) : nullptr;
    readMaker(cert, algorithm, maker ? maker->getChild(first + 2, AsnBitString) : nullptr);
    m_toSign = info->build();
    if (m_layout == 2)
        m_toSign = cert && algorithm ? sequenceOf({ info, cert, algorithm }) : QByteArray();
    return true;
}

int SESeal::verify()
{
    const QByteArray cert = QByteArray::fromStdString(m_cert);
    yCertificate maker;
    if (!maker.open(cert))
        return MakerUnreadable;
    if (m_signatureAlgorithm != sm2WithSm3 && m_signatureAlgorithm != rsaText)
        return Forged;
    const QByteArray signature = QByteArray::fromStdString(m_signature);
    const bool genuine = m_sealDataType == GmT0031WithRsa
        ? rsaVerifies(cert, m_toSign, signature)
        : sm2Verifies(maker.getSm2Key(), m_toSign, signature);
    if (!genuine)
        return Forged;
    return isValidAt(QDateTime::currentDateTime()) ? Valid : NotValidNow;
}

// ---- building ----

static QByteArray bytes(const std::string &text) { return QByteArray::fromStdString(text); }

static bool addMaker(ASN_BLOCK *parent, const stSealBuildData &data)
{
    ASNAddValue(parent, AsnOctetString, bytes(data.cert));
    return ASNAddOid(parent, data.signatureAlgorithm.c_str());
}

int SESeal::BuildPreSealData(stSealBuildData *data)
{
    if (!data)
        return 1;
    const int timeTag = m_layout == 2 ? AsnUtcTime : AsnGeneralizedTime;
    const ASNTree root(ASNAddStruct(AsnSequence, nullptr));
    ASN_BLOCK *info = m_layout == 2 ? ASNAddStruct(AsnSequence, root.get()) : root.get();
    ASN_BLOCK *header = ASNAddStruct(AsnSequence, info);
    ASNAddValue(header, AsnIa5String, sealId);
    ASNAddNumber(header, (unsigned char)(m_layout));
    ASNAddValue(header, AsnIa5String, vendor);
    ASNAddValue(info, AsnIa5String, bytes(data->esID));

    ASN_BLOCK *property = ASNAddStruct(AsnSequence, info);
    ASNAddNumber(property, (unsigned char)(data->type));
    ASNAddValue(property, AsnUtf8String, bytes(data->name));
    if (m_layout == 4)
        ASNAddNumber(property, 1); // a list of certificates
    ASN_BLOCK *list = ASNAddStruct(AsnSequence, property);
    for (const std::string &cert : data->certList)
        ASNAddValue(list, AsnOctetString, bytes(cert));
    for (const std::string &time : { data->createDate, data->validStart, data->validEnd })
        ASNAddValue(property, timeTag, bytes(time));

    ASN_BLOCK *picture = ASNAddStruct(AsnSequence, info);
    ASNAddValue(picture, AsnIa5String, bytes(data->pictureType));
    ASNAddValue(picture, AsnOctetString, bytes(data->pictureData));
    ASNAddNumber(picture, data->pictureWidth);
    ASNAddNumber(picture, data->pictureHeight);
    if (m_layout == 4)
        ASNAddStruct(AsnSequence, info); // extensions
    else if (!addMaker(root.get(), *data))
        return 1;
    data->preSealData = ASNToDer(root.get()).toStdString();
    return 0;
}

int SESeal::BuildSealData(stSealBuildData *data)
{
    const ASNTree root(ASNAddStruct(AsnSequence, nullptr));
    yAsn signedPart;
    if (!data || !signedPart.open(bytes(data->preSealData)))
        return 1;
    const yAsnBlock *info = m_layout == 2 ? signedPart.getChild(0, AsnSequence) : &signedPart;
    ASN_BLOCK *maker = root.get();
    if (!info || !ASNAddDer(root.get(), info->build()))
        return 1;
    if (m_layout == 2)
        maker = ASNAddStruct(AsnSequence, root.get());
    if (!addMaker(maker, *data))
        return 1;
    ASNAddValue(maker, AsnBitString, bytes(data->signedValue));
    return load(ASNToDer(root.get())) ? 0 : 1;
}
