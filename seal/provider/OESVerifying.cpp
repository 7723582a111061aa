// Checks a seal's signed value.
#include "seal/provider/OESProvider.h"

#include "base/KWText.h"
#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "crypto/digest.h"
#include "crypto/ses.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSignature.h"
#include "seal/provider/PlatformReply.h"

static const char withSeal[] = "3"; // a kind of signed values

// Callers may send more than the digest, never less.
static bool isDigest(const QByteArray &data, const eSignature &signature)
{
    // An unknown algorithm gives null, and then no length can be demanded.
    const EVP_MD *method = digest_method(signature.getSignatureAlgorithm());
    const QByteArray hash = signature.getDataHash();
    // The hash must have its full length, or a shortened one would be the beginning of far more
    // data. With SM3 it has 32 bytes: 40 bytes that begin with it pass, its first 31 alone do not.
    return (!method || hash.size() >= EVP_MD_get_size(method)) && data.startsWith(hash);
}

static bool maySign(const eSeal &seal, const std::string &certificate)
{
    ses_seal fields;
    // The fields are filled by the first call and may be read only if it succeeded; a seal that
    // cannot be read lists nobody.
    return ses_read_seal(der_from(seal.getData()), &fields) && ses_is_listed(fields, der_from(certificate));
}

// What speaks against the signed value itself: the first fault, or 0.
static int findFault(eSignature *signature, const QByteArray &digest)
{
    // The caller must have made sure that there is a seal.
    const eSeal &seal = *signature->getESeal();
    const QDateTime time = signature->getTimeInfo();
    // The order decides what is reported: other data hides a bad seal, and a bad seal hides a
    // wrong period.
    if (!isDigest(digest, *signature))
        return OESOtherData;
    // A correct signature is not enough: the signer's certificate must also be among those that
    // the seal lists.
    if (!signature->verify() || !maySign(seal, signature->getCert()))
        return OESBadSeal;
    // Measured at the time of signing, so a seal that has run out since does not spoil older
    // signatures.
    return seal.isValidAt(time) ? OESOk : OESOutsidePeriod;
}

// What the platform knows against the signer at the time when he signed, and against the seal: anybody can
// make one, and only the platform knows who may.
int OESProvider::askPlatform(ISealSignPlugin *platform, const eSignature &signature, bool online)
{
    const std::string signer = toBase64(signature.getCert()),
                      time = timeToText(signature.getTimeInfo()).toStdString();
    // The flag is turned round: 0 asks online, 1 offline.
    const PlatformReply status(platform->VerifySignData(signer.c_str(), time.c_str(), online ? 0 : 1));
    int result = status.check(OESNoResult, OESStatusUnknown);
    // The first status that speaks against the signer ends the loop and is the verdict.
    for (int i = 0; result == OESOk && i < status.count(); ++i)
        result = certainStatus(platform, status("ret", i));
    if (result)
        return result;
    // The second question is about the whole signed value and is asked only if the first found
    // nothing.
    const PlatformReply whole(platform->VerifySignData(signer.c_str(), withSeal,
        signature.getDataHash().toBase64().constData(), toBase64(signature.getData()).c_str(), ""));
    result = whole.check(OESNoResult, OESStatusUnknown);
    return result ? result : certainStatus(platform, whole("ret"));
}

int OESProvider::verify(const char *digestData, const char *signValue, bool online, int *result)
{
    ISealSignPlugin *platform = getSealSignPlugin();
    if (!platform)
        return OESNoPlatform;
    if (!digestData || !*digestData || !signValue || !*signValue)
        return OESBadArgument;
    const std::unique_ptr<eSignature> signature(
        ESealGM::createSignatureByData(QByteArray::fromBase64(signValue)));
    // createSignatureByData() may give no object, and an object may have no seal. Both end here,
    // because the checks below use the seal without asking.
    if (!signature || !signature->getESeal())
        return OESBadSignedValue;
    *result = findFault(signature.get(), QByteArray::fromBase64(digestData));
    // A fault that was found means that the check succeeded: the code is 0 and the verdict stands
    // in *result. The platform is not asked any more.
    if (*result)
        return OESOk;
    *result = askPlatform(platform, *signature, online);
    // A time in the future is reported only if nothing else was found.
    if (!*result && ses_is_future(signature->getTimeInfo().toSecsSinceEpoch()))
        *result = OESFutureTime;
    // Any other fault of the seal is returned as a code, which takes the place of the verdict in
    // the answer.
    const int seal = signature->getESeal()->verify();
    return seal == eSeal::NotValidNow ? int(OESOk) : seal; // it was valid when it signed
}

char *OESProvider::OES_Verify(char *digestData, char *signValue, int online)
{
    int result = OESOk;
    const int code = verify(digestData, signValue, online != 0, &result);
    return answer(code, OESAnswer().number("result", result));
}

char *OESProvider::OESV4_Verify(qulonglong, char *digestData, char *signValue, int online)
{
    // The session is not looked at, so verifying works without an open one.
    return OES_Verify(digestData, signValue, online);
}
