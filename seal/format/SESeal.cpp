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

static QByteArray sequence(const QByteArray &content)
{
    QByteArray length;
    for (int rest = content.size(); rest; rest >>= 8)
        length.prepend(char(rest));
    if (content.size() >= 0x80)
        length.prepend(char(0x80 | length.size()));
    return char(AsnSequence) + length + content;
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
        m_toSign = cert && algorithm ? sequence(m_toSign + cert->build() + algorithm->build()) : QByteArray();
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

static void add(ASN_BLOCK *parent, int tag, const std::string &content)
{
    ASNSetData(ASNAddSample((unsigned char)(tag), parent),
        reinterpret_cast<const unsigned char *>(content.data()), unsigned(content.size()));
}

static void add(ASN_BLOCK *parent, int number)
{
    std::string octets(1, char(number));
    if (number & 0x80) // else it would be negative
        octets.insert(octets.begin(), '\0');
    add(parent, AsnInteger, octets);
}

static bool addMaker(ASN_BLOCK *parent, const stSealBuildData &data)
{
    unsigned char oid[128];
    unsigned length = sizeof oid;
    add(parent, AsnOctetString, data.cert);
    return ASNOidFromText(data.signatureAlgorithm.c_str(), oid, &length) && length
        && ASNSetData(ASNAddSample(AsnOid, parent), oid, length);
}

static std::string build(ASN_BLOCK *root)
{
    ASNUpdate(root);
    std::string der(ASNGetSize(root), '\0');
    ASNBuildData(root, reinterpret_cast<unsigned char *>(&der[0]), unsigned(der.size()));
    return der;
}

using Tree = std::unique_ptr<ASN_BLOCK, decltype(&ASNFree)>;

int SESeal::BuildPreSealData(stSealBuildData *data)
{
    if (!data)
        return 1;
    const int timeTag = m_layout == 2 ? AsnUtcTime : AsnGeneralizedTime;
    const Tree root(ASNAddStruct(AsnSequence, nullptr), ASNFree);
    ASN_BLOCK *info = m_layout == 2 ? ASNAddStruct(AsnSequence, root.get()) : root.get();
    ASN_BLOCK *header = ASNAddStruct(AsnSequence, info);
    add(header, AsnIa5String, sealId);
    add(header, m_layout);
    add(header, AsnIa5String, vendor);
    add(info, AsnIa5String, data->esID);

    ASN_BLOCK *property = ASNAddStruct(AsnSequence, info);
    add(property, data->type & 0xff);
    add(property, AsnUtf8String, data->name);
    if (m_layout == 4)
        add(property, 1); // a list of certificates
    ASN_BLOCK *list = ASNAddStruct(AsnSequence, property);
    for (const std::string &cert : data->certList)
        add(list, AsnOctetString, cert);
    for (const std::string &time : { data->createDate, data->validStart, data->validEnd })
        add(property, timeTag, time);

    ASN_BLOCK *picture = ASNAddStruct(AsnSequence, info);
    add(picture, AsnIa5String, data->pictureType);
    add(picture, AsnOctetString, data->pictureData);
    add(picture, data->pictureWidth);
    add(picture, data->pictureHeight);
    if (m_layout == 4)
        ASNAddStruct(AsnSequence, info); // extensions
    else if (!addMaker(root.get(), *data))
        return 1;
    data->preSealData = build(root.get());
    return 0;
}

int SESeal::BuildSealData(stSealBuildData *data)
{
    if (!data || data->preSealData.empty())
        return 1;
    const auto *signedBytes = reinterpret_cast<const unsigned char *>(data->preSealData.data());
    const auto size = unsigned(data->preSealData.size());
    Tree root(m_layout == 2 ? ASNParseData(nullptr, signedBytes, size) : ASNAddStruct(AsnSequence, nullptr),
        ASNFree);
    if (m_layout == 2) {
        if (!ASNRemoveChild(root.get(), 2) || !ASNRemoveChild(root.get(), 1))
            return 1;
    } else if (!ASNParseData(root.get(), signedBytes, size))
        return 1;
    ASN_BLOCK *maker = m_layout == 2 ? ASNAddStruct(AsnSequence, root.get()) : root.get();
    if (!addMaker(maker, *data))
        return 1;
    ASNSetBitString(ASNAddSample(AsnBitString, maker),
        reinterpret_cast<const unsigned char *>(data->signedValue.data()), unsigned(data->signedValue.size()),
        0);
    return load(QByteArray::fromStdString(build(root.get()))) ? 0 : 1;
}
