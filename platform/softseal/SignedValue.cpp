#include "platform/softseal/SignedValue.h"

#include "platform/softseal/SoftStore.h"
#include "seal/format/ASN_BLOCK.h"
#include "seal/format/eSeal.h"
#include "seal/format/yAsn.h"

static const char sm2WithSm3[] = "1.2.156.10197.1.501", sm2Signing[] = "1.2.156.10197.1.301.1",
                  sm3[] = "1.2.156.10197.1.401";
static const char signedData[] = "1.2.156.10197.6.1.4.2.2", plainData[] = "1.2.156.10197.6.1.4.2.1";

// ---- writing ----

using Tree = std::unique_ptr<ASN_BLOCK, decltype(&ASNFree)>;

static Tree newSequence() { return Tree(ASNAddStruct(AsnSequence, nullptr), ASNFree); }

static void add(ASN_BLOCK *parent, int tag, const QByteArray &content)
{
    ASN_BLOCK *node = ASNAddSample((unsigned char)(tag), parent);
    if (tag == AsnBitString)
        ASNSetBitString(node, bytesOf(content), unsigned(content.size()), 0);
    else
        ASNSetData(node, bytesOf(content), unsigned(content.size()));
}

static void addNumber(ASN_BLOCK *parent, int number) { add(parent, AsnInteger, QByteArray(1, char(number))); }

static void addOid(ASN_BLOCK *parent, const char *text)
{
    unsigned char octets[64];
    unsigned length = sizeof octets;
    ASNOidFromText(text, octets, &length);
    ASNSetData(ASNAddSample(AsnOid, parent), octets, length);
}

static bool addDer(ASN_BLOCK *parent, const QByteArray &der)
{
    return ASNParseData(parent, bytesOf(der), unsigned(der.size())) != nullptr;
}

static QByteArray build(ASN_BLOCK *root)
{
    ASNUpdate(root);
    QByteArray der(int(ASNGetSize(root)), '\0');
    ASNBuildData(root, reinterpret_cast<unsigned char *>(der.data()), unsigned(der.size()));
    return der;
}

QByteArray signWithSeal(const SoftSealEntry &seal, const Signer &signer, const QByteArray &property,
    const QByteArray &digest, const QDateTime &time)
{
    const bool older = seal.sealDataType == eSeal::GmT0031;
    const QByteArray when = time.toUTC().toString(QStringLiteral("yyyyMMddhhmmss'Z'")).toLatin1();
    const auto addSigner = [&signer](ASN_BLOCK *parent) {
        add(parent, AsnOctetString, signer.certificate);
        addOid(parent, sm2WithSm3);
    };
    const Tree toSign = newSequence();
    addNumber(toSign.get(), older ? 2 : 4);
    if (!addDer(toSign.get(), seal.data))
        return {};
    add(toSign.get(), older ? AsnBitString : AsnGeneralizedTime, when);
    add(toSign.get(), AsnBitString, digest);
    add(toSign.get(), AsnIa5String, property);
    if (older)
        addSigner(toSign.get());
    const QByteArray signedBytes = build(toSign.get());
    const QByteArray signature = sm2Sign(signer.key, signedBytes);

    const Tree value = newSequence();
    addDer(value.get(), signedBytes);
    if (!older)
        addSigner(value.get());
    add(value.get(), AsnBitString, signature);
    return signature.isEmpty() ? QByteArray() : build(value.get());
}

static void addMethod(ASN_BLOCK *parent, const char *oid) { addOid(ASNAddStruct(AsnSequence, parent), oid); }

QByteArray signPlainly(const Signer &signer, const QByteArray &digest)
{
    yAsn certificate;
    const yAsnBlock *tbs = certificate.open(signer.certificate) ? certificate.getChild(0, AsnSequence)
                                                                : nullptr;
    const int version = tbs && tbs->getChild(0, AsnContext0) ? 1 : 0;
    const QByteArray signature = sm2Sign(signer.key, digest);
    if (!tbs || !tbs->getChild(version, AsnInteger) || !tbs->getChild(version + 2, AsnSequence)
        || signature.isEmpty())
        return {};

    const Tree message = newSequence();
    addOid(message.get(), signedData);
    ASN_BLOCK *data = ASNAddStruct(AsnSequence, ASNAddStruct(AsnContext0, message.get()));
    addNumber(data, 1);
    addMethod(ASNAddStruct(AsnSet, data), sm3);
    ASN_BLOCK *content = ASNAddStruct(AsnSequence, data);
    addOid(content, plainData);
    add(ASNAddStruct(AsnContext0, content), AsnOctetString, digest);
    addDer(ASNAddStruct(AsnContext0, data), signer.certificate);
    ASN_BLOCK *info = ASNAddStruct(AsnSequence, ASNAddStruct(AsnSet, data));
    addNumber(info, 1);
    ASN_BLOCK *issuerAndSerial = ASNAddStruct(AsnSequence, info);
    addDer(issuerAndSerial, tbs->getChild(version + 2)->build());
    addDer(issuerAndSerial, tbs->getChild(version)->build());
    addMethod(info, sm3);
    addMethod(info, sm2Signing);
    add(info, AsnOctetString, signature);
    return build(message.get());
}

// ---- reading ----

static const yAsnBlock *child(const yAsnBlock *parent, int index, int tag = 0)
{
    return parent ? parent->getChild(index, tag) : nullptr;
}

bool readPlainSignature(const QByteArray &der, PlainSignature *out)
{
    yAsn message;
    const yAsnBlock *type = message.open(der) ? message.getChild(0, AsnOid) : nullptr;
    if (!type || type->toString() != signedData)
        return false;
    const yAsnBlock *data = child(child(&message, 1, AsnContext0), 0, AsnSequence);
    const yAsnBlock *digest = child(child(child(data, 2, AsnSequence), 1, AsnContext0), 0, AsnOctetString);
    const yAsnBlock *certificates = child(data, 3, AsnContext0);
    const yAsnBlock *signers = data ? data->getChild(data->getChildCount() - 1, AsnSet) : nullptr;
    // One signer without attributes: they would be what is signed.
    const yAsnBlock *info = signers && signers->getChildCount() == 1 ? child(signers, 0, AsnSequence)
                                                                     : nullptr;
    const yAsnBlock *signature = child(info, 4, AsnOctetString);
    const yAsnBlock *serial = child(child(info, 1, AsnSequence), 1, AsnInteger);
    if (!digest || !certificates || !signature || !serial)
        return false;
    *out = { digest->toByteArray(), {}, signature->toByteArray() };
    for (int i = 0; i < certificates->getChildCount(); ++i) {
        const yAsnBlock *tbs = child(certificates->getChild(i), 0, AsnSequence);
        const yAsnBlock *number = child(tbs, child(tbs, 0, AsnContext0) ? 1 : 0, AsnInteger);
        if (number && number->toByteArray() == serial->toByteArray())
            out->signer = certificates->getChild(i)->build();
    }
    return !out->signer.isEmpty();
}
