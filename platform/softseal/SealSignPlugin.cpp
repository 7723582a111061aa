#include "platform/softseal/SealSignPlugin.h"

#include <memory>

#include "base/CJsonObject.h"
#include "base/KWText.h"
#include "base/KWXmlConfig.h"
#include "crypto/certificate.h"
#include "platform/softseal/Certificates.h"
#include "platform/softseal/CustomFields.h"
#include "platform/softseal/Http.h"
#include "platform/softseal/Keys.h"
#include "platform/softseal/SealRecord.h"
#include "platform/softseal/SoftSeal.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "seal/format/yCertificate.h"

using neb::CJsonObject;

static SoftSeal &core() { return SoftSeal::instance(); }

SealSignPlugin::SealSignPlugin()
    : SoftPlugin("ISealSignPlugin", "ymarkcloud")
{
}

// ---- answers ----

static const char *handOut(const QByteArray &text)
{
    QByteArray &kept = SealSignPlugin::handedOut();
    kept = text;
    return kept.constData();
}

static const char *answer(const CJsonObject &reply)
{
    return handOut(QByteArray::fromStdString(reply.ToString()));
}

static const char *fail(int code) { return answer({ { "code", std::to_string(unsigned(code)) } }); }
static const char *succeedWith(const CJsonObject &records)
{
    CJsonObject reply{ { "code", "0" } };
    reply.Add("data", records);
    return answer(reply);
}
static const char *succeed(const CJsonObject &record)
{
    CJsonObject records;
    records.Add(record);
    return succeedWith(records);
}
static const char *result(int code) { return succeed({ { "ret", std::to_string(unsigned(code)) } }); }
static const char *give(const QByteArray &bytes)
{
    return succeed({ { "ret", bytes.toBase64().toStdString() } });
}

static std::string text(const QByteArray &bytes) { return bytes.toStdString(); }

static std::string text(const QDateTime &time) { return timeToText(time).toStdString(); }

static std::string oneLine(std::string name)
{
    std::replace(name.begin(), name.end(), '\n', ',');
    return name;
}

// An empty time means now.
static QDateTime readTime(const char *time)
{
    return time && *time ? timeFromText(QString::fromLatin1(time)) : QDateTime::currentDateTime();
}

// ---- subjects, certificates and seals ----

const char *SealSignPlugin::GetSubjectList(int type, const char *account, int)
{
    CJsonObject data("[]");
    for (const SoftSubject &subject : core().subjects(type == 2 ? 2 : 1, account))
        data.Add(CJsonObject{ { "subjectId", text(subject.id) }, { "name", text(subject.name) },
            { "orgName", text(subject.orgName) }, { "type", std::to_string(subject.type) },
            { "Status", "1" } });
    return succeedWith(data);
}

const char *SealSignPlugin::GetSubjectListV2(int type, const char *account, int flag)
{
    return GetSubjectList(type, account, flag);
}

const char *SealSignPlugin::GetCertList(const char *subjectId, int)
{
    const SoftStore store;
    const QByteArray signer = store.certificate(subjectId, "sign");
    yCertificate certificate;
    if (!certificate.open(signer))
        return fail(SoftNoCertificate);
    return succeed({ { "certSN", certificate.getSerialNumber() }, { "signCertB64", text(signer.toBase64()) },
        { "encryptCertB64", text(store.certificate(subjectId, "encrypt").toBase64()) },
        { "certSignAlg", certificate.getSignatureAlgorithm() },
        { "certSubjectCn", certificate.getSubjectCN() },
        { "certSubjectDn", oneLine(certificate.getSubjectText()) },
        { "validBegin", text(certificate.getNotBefore()) },
        { "validEnd", text(certificate.getNotAfter()) } });
}

const char *SealSignPlugin::GetSealList(const char *subjectId, int)
{
    CJsonObject data("[]");
    for (const SoftSealEntry &seal : core().seals(subjectId))
        data.Add(CJsonObject{ { "esID", text(seal.esID) }, { "name", text(seal.name) } });
    return succeedWith(data);
}

static bool findSeal(const QByteArray &subjectId, const QByteArray &esID, SoftSealEntry *seal)
{
    return core().seal(esID, seal) && (subjectId.isEmpty() || seal->subjectId == subjectId);
}

static const char *giveRecord(const SoftSealEntry &seal)
{
    return succeed(CJsonObject(sealRecord(seal).toStdString()));
}

const char *SealSignPlugin::GetSeal(const char *subjectId, const char *esID)
{
    SoftSealEntry seal;
    return findSeal(subjectId, esID, &seal) ? giveRecord(seal) : fail(SoftNoSeal);
}

const char *SealSignPlugin::ParseSeal(const char *sealDataB64, const char *field)
{
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(QByteArray::fromBase64(sealDataB64)));
    if (!seal)
        return fail(SoftBadSeal);
    const auto base64 = [](const std::string &der) {
        return text(QByteArray::fromStdString(der).toBase64());
    };
    const QByteArray wanted = field;
    CJsonObject data("[]");
    if (wanted == "cert")
        data.Add(CJsonObject{ { "cert", base64(seal->getCert()) } });
    else if (wanted == "certList") {
        for (const std::string &signer : seal->getCertList())
            data.Add(CJsonObject{ { "certList", base64(signer) } });
    } else
        return fail(SoftBadArgument);
    return succeedWith(data);
}

const char *SealSignPlugin::ParseCert(const char *certB64, const char *fields)
{
    yCertificate certificate;
    if (!certificate.open(QByteArray::fromBase64(certB64)))
        return fail(SoftNoCertificate);
    const CJsonObject known{ { "SubjectCN", certificate.getSubjectCN() },
        { "SubjectO", certificate.getSubjectO() }, { "SubjectKeyID", certificate.getSubjectKeyId() },
        { "IssuerCN", certificate.getIssuerCN() }, { "IssuerDN", oneLine(certificate.getIssuerText()) },
        { "serialNumber", certificate.getSerialNumber() }, { "notBefore", text(certificate.getNotBefore()) },
        { "notAfter", text(certificate.getNotAfter()) }, { "algName", certificate.getSignatureAlgorithm() },
        { "HashalgName", certificate.getSignatureHashAlgorithm() } };
    CJsonObject wanted("{}"), field;
    for (const QByteArray &name : QByteArray(fields).split(';')) {
        if (known.Get(name.toStdString(), field))
            wanted.Add(name.toStdString(), field);
    }
    return succeed(wanted);
}

// ---- PINs ----

const char *SealSignPlugin::VerifyPin(const char *subjectId, const char *pin)
{
    const QByteArray id = subjectId;
    const int code = id.isEmpty() ? int(SoftWrongPin) : core().unlock(id, borrowed(pin));
    if (code == SoftOk)
        return succeed({ { "ret", "true" } });
    return succeed({ { "ret", "false" }, { "errorCode", std::to_string(code) } });
}

const char *SealSignPlugin::UpdatePin(const char *subjectId, const char *oldPin, const char *newPin, int)
{
    return result(core().changePin(subjectId, borrowed(oldPin), borrowed(newPin)));
}

// ---- signatures ----

const char *SealSignPlugin::SignData(const char *subjectId, const char *esID, const char *,
    const char *dataB64, int kind, const char *, const char *docProperty)
{
    const int withSeal = 3;
    const QByteArray id = subjectId, data = QByteArray::fromBase64(dataB64);
    QByteArray value, certificate;
    SoftSealEntry seal;
    int code = SoftBadArgument;
    if (kind == 1 || kind == 2)
        code = core().signData(id, data, &value);
    else if (kind == withSeal)
        code = findSeal(id, esID, &seal)
            ? core().sign(seal.esID, QByteArray::fromBase64(docProperty), data, {}, &value)
            : int(SoftUnknownSeal);
    if (code != SoftOk)
        return fail(code);
    certificate = SoftStore().certificate(kind == withSeal ? seal.subjectId : id, "sign");
    return succeed({ { "signValue", text(value.toBase64()) },
        { "signValueType", kind == withSeal ? "3" : "1" }, { "cert", text(certificate.toBase64()) } });
}

const char *SealSignPlugin::VerifySignData(const char *certB64, const char *signValueType,
    const char *dataB64, const char *signValueB64, const char *)
{
    const QByteArray certificate = QByteArray::fromBase64(certB64), data = QByteArray::fromBase64(dataB64),
                     value = QByteArray::fromBase64(signValueB64);
    if (QByteArray(signValueType) == "3")
        return result(core().verify(data, value));
    const x509_ptr signer = x509_read(derOf(certificate));
    if (!signer)
        return result(SoftNoCertificate);
    const char rsaDigest[] = "SHA1"; // with SM2 it is SM3
    return result(signature_verify(signer.get(), rsaDigest, source_of(derOf(data)), derOf(value))
            ? SoftOk
            : SoftOtherData);
}

const char *SealSignPlugin::VerifySignData(const char *certB64, const char *dateTime, int)
{
    const int code = core().certStatus(QByteArray::fromBase64(certB64), readTime(dateTime));
    return result(code == SoftUnknownAuthority ? int(SoftUntrusted) : code); // callers let the former pass
}

const char *SealSignPlugin::CheckCertStatus(const char *, const char *certB64, const char *dateTime)
{
    return result(core().certStatus(QByteArray::fromBase64(certB64), readTime(dateTime)));
}

const char *SealSignPlugin::CheckSealStatus(const char *subjectId, const char *esID, const char *, int)
{
    SoftSealEntry entry;
    if (!findSeal(subjectId, esID, &entry))
        return fail(SoftNoSeal);
    if (!entry.isGM())
        return result(SoftOk);
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(entry.data));
    return result(seal ? seal->verify() : int(SoftBadSeal));
}

const char *SealSignPlugin::SaveStampLog(const char *subjectId, const char *esID, const char *documentId,
    const char *documentName, const char *logKind)
{
    const auto safe = [](const char *value) { return std::string(value ? value : ""); };
    const CJsonObject line{ { "time", text(QDateTime::currentDateTime()) }, { "subjectId", safe(subjectId) },
        { "esID", safe(esID) }, { "documentId", safe(documentId) }, { "documentName", safe(documentName) },
        { "logKind", safe(logKind) } };
    return result(
        SoftStore().appendLog(QByteArray::fromStdString(line.ToString())) ? SoftOk : SoftBadArgument);
}

const char *SealSignPlugin::CancelSign(
    const char *subjectId, const char *identification, const char *pin, const char *tag)
{
    SoftStore store;
    SubjectKeys keys;
    SoftSealEntry seal;
    if (const int code = readKeys(&store, subjectId, borrowed(pin), &keys))
        return result(code);
    const bool own = QByteArray(tag) == "cert"
        ? store.certificate(subjectId, "sign") == QByteArray::fromBase64(identification)
        : findSeal(subjectId, identification, &seal);
    return result(own ? SoftOk : SoftNotOwner);
}

const char *SealSignPlugin::MakeGMSeal(const char *subjectId, const char *pin, int sealType,
    const char *imageB64, const char *, int width, int height, const char *name, int)
{
    SoftSealEntry seal;
    const QByteArray id = subjectId;
    int code = id.isEmpty() ? int(SoftBadArgument) : core().unlock(id, borrowed(pin));
    if (code == SoftOk)
        code = core().makeSeal(id, sealType, name, QByteArray::fromBase64(imageB64), width, height, &seal);
    return code == SoftOk ? giveRecord(seal) : fail(code);
}

// ---- envelopes ----

const char *SealSignPlugin::EncryptData(const char *dataB64, const char *, const char *certB64, const char *)
{
    const KeyPtr key = certificateKey(QByteArray::fromBase64(certB64));
    if (!key)
        return fail(SoftNoCertificate);
    const QByteArray envelope = sm2Encrypt(key, QByteArray::fromBase64(dataB64));
    return envelope.isEmpty() ? fail(SoftUnsupported) : give(envelope);
}

const char *SealSignPlugin::DecryptData(const char *envelopeB64, const char *pin)
{
    const QByteArray envelope = QByteArray::fromBase64(envelopeB64);
    SoftStore store;
    QList<QByteArray> ids;
    for (const SoftSubject &subject : store.subjects())
        ids.append(subject.id);
    QHash<QByteArray, SubjectKeys> opened;
    const int code = readKeys(&store, ids, borrowed(pin), &opened);
    for (const SubjectKeys &keys : qAsConst(opened)) {
        const QByteArray data = sm2Decrypt(keys.encrypt, envelope);
        if (!data.isEmpty())
            return give(data);
    }
    return fail(code == SoftOk ? int(SoftNoCertificate) : code);
}

// ---- the rest ----

const char *SealSignPlugin::GetTimeStamp(const char *, const char *) { return fail(SoftUnsupported); }

const char *SealSignPlugin::IsOfflineWork() { return fail(SoftOk); } // its "code" says it: online

const char *SealSignPlugin::TestSealSvr(const char *url)
{
    HttpExchange test;
    test.url = url;
    test.timeoutMs = 5000;
    return fail(askHttp(test) > 0 ? SoftOk : 1); // any answer is good
}

int SealSignPlugin::SetCustomField(const char *name, const char *value)
{
    setCustomField(name, value);
    return SoftOk;
}

const char *SealSignPlugin::GetCustomField(const char *name) { return handOut(customField(name)); }

const char *SealSignPlugin::GetErrorString(unsigned int code) { return handOut(core().errorText(code)); }

const char *SealSignPlugin::GetRenewalSite()
{
    return handOut(QByteArray::fromStdString(installedSettings().value("Global", "SealRenewalUrl")));
}
