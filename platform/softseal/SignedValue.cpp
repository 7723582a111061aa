#include "platform/softseal/SignedValue.h"

#include "platform/softseal/SoftStore.h"
#include "seal/format/ASN_BLOCK.h"
#include "seal/format/Sm2Check.h"
#include "seal/format/eSeal.h"
#include "seal/format/yAsn.h"

static const char sm2Signing[] = "1.2.156.10197.1.301.1";
static const char signedData[] = "1.2.156.10197.6.1.4.2.2", plainData[] = "1.2.156.10197.6.1.4.2.1";

// ---- writing ----

QByteArray signWithSeal(const SoftSealEntry &seal, const Signer &signer, const QByteArray &property,
    const QByteArray &digest, const QDateTime &time)
{
    const bool older = seal.sealDataType == eSeal::GmT0031;
    const QByteArray when = time.toUTC().toString(QStringLiteral("yyyyMMddhhmmss'Z'")).toLatin1();
    const auto addSigner = [&signer](ASN_BLOCK *parent) {
        ASNAddValue(parent, AsnOctetString, signer.certificate);
        ASNAddOid(parent, sm2WithSm3);
    };
    const ASNTree toSign(ASNAddStruct(AsnSequence, nullptr));
    ASNAddNumber(toSign.get(), older ? 2 : 4);
    if (!ASNAddDer(toSign.get(), seal.data))
        return {};
    ASNAddValue(toSign.get(), older ? AsnBitString : AsnGeneralizedTime, when);
    ASNAddValue(toSign.get(), AsnBitString, digest);
    ASNAddValue(toSign.get(), AsnIa5String, property);
    if (older)
        addSigner(toSign.get());
    const QByteArray signedBytes = ASNToDer(toSign.get());
    const QByteArray signature = sm2Sign(signer.key, signedBytes);

    const ASNTree value(ASNAddStruct(AsnSequence, nullptr));
    ASNAddDer(value.get(), signedBytes);
    if (!older)
        addSigner(value.get());
    ASNAddValue(value.get(), AsnBitString, signature);
    return signature.isEmpty() ? QByteArray() : ASNToDer(value.get());
}

static void addMethod(ASN_BLOCK *parent, const char *oid)
{
    ASNAddOid(ASNAddStruct(AsnSequence, parent), oid);
}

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

    const ASNTree message(ASNAddStruct(AsnSequence, nullptr));
    ASNAddOid(message.get(), signedData);
    ASN_BLOCK *data = ASNAddStruct(AsnSequence, ASNAddStruct(AsnContext0, message.get()));
    ASNAddNumber(data, 1);
    addMethod(ASNAddStruct(AsnSet, data), sm3Method);
    ASN_BLOCK *content = ASNAddStruct(AsnSequence, data);
    ASNAddOid(content, plainData);
    ASNAddValue(ASNAddStruct(AsnContext0, content), AsnOctetString, digest);
    ASNAddDer(ASNAddStruct(AsnContext0, data), signer.certificate);
    ASN_BLOCK *info = ASNAddStruct(AsnSequence, ASNAddStruct(AsnSet, data));
    ASNAddNumber(info, 1);
    ASN_BLOCK *issuerAndSerial = ASNAddStruct(AsnSequence, info);
    ASNAddDer(issuerAndSerial, tbs->getChild(version + 2)->build());
    ASNAddDer(issuerAndSerial, tbs->getChild(version)->build());
    addMethod(info, sm3Method);
    addMethod(info, sm2Signing);
    ASNAddValue(info, AsnOctetString, signature);
    return ASNToDer(message.get());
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
