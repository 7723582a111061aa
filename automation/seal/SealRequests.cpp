/*
 * Builds JSON requests for the platform's plug-ins, passes them to the bridge and copies the
 * replies into records. ask() does the exchange and erases the request; askForData() unwraps the
 * reply and hands its records to a callback; askWhether() and askForText() reduce them to one
 * verdict or one text. A failure can come from the bridge, the reply or the result inside it.
 * Records are appended to what the caller's list already holds.
 */
#include "automation/seal/SealRequests.h"

#include <climits>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>

#include <QByteArray>

#include "base/CJsonObject.h"
#include "base/KWSecret.h"
#include "base/KWText.h"
#include "base/PlatformBridge.h"

using neb::CJsonObject;

static const int BadReply = -1; // no reply that says what became of the request
static const char SealSign[] = "ISealSignPlugin";
static const char Sha256WithRsa[] = "1.2.840.113549.1.1.11"; // the key decides; the platform asks for a name

// ---- what replies say ----

static int numberOf(const std::string &text)
{
    bool ok = false;
    // Text that is no whole number, or one too big for an int, counts as 0.
    const int number = QByteArray::fromStdString(text).toInt(&ok);
    return ok ? number : 0;
}

// Codes have 32 bits, with or without a sign.
static int codeOf(const std::string &text)
{
    bool ok = false;
    // Read with 64 bits, as 2147483649 does not fit an int: it becomes -2147483647, the same as if
    // it had come with its sign. Missing or other text gives BadReply and not 0, so a reply
    // without a code is no success.
    const qlonglong code = QByteArray::fromStdString(text).toLongLong(&ok);
    return ok && code >= INT_MIN && code <= qlonglong(UINT_MAX) ? int(code) : BadReply;
}

static std::string bytesOf(const std::string &base64)
{
    int length = 0;
    const std::unique_ptr<unsigned char, decltype(&free)> bytes(Base64Decode(base64.c_str(), &length), free);
    return bytes ? std::string(reinterpret_cast<const char *>(bytes.get()), size_t(length)) : std::string();
}

// ---- the exchange ----

template <typename... Values> static CJsonObject listOf(const Values &...values)
{
    // Starts as a list, so that listOf() without values gives [] too. The values are added from
    // left to right, and they carry no names: their order must be the one the plug-in expects.
    CJsonObject list("[]");
    (list.Add(values), ...);
    return list;
}

static int ask(const char *plugin, const char *function, CJsonObject parameters, CJsonObject *reply)
{
    std::string values = parameters.ToString(), request;
    // The fixed text takes 32 characters and the names used here at most 32 more, so with 200 to
    // spare append() never moves the text to a new buffer.
    request.reserve(values.size() + 200); // so that no copy stays behind
    request.append("{\"plugin\":\"").append(plugin).append("\",\"fun\":\"").append(function);
    request.append("\",\"params\":").append(values).append("}");
    QByteArray answer;
    const int status = askPlatformBridge(request.data(), int(request.size()), &answer);
    // Comes before the status is looked at, so that a failed request is erased too.
    wipeSecret(&values); // it may hold a PIN
    wipeSecret(&request);
    parameters.Wipe();
    if (status)
        return status;
    return reply->Parse(answer.constData()) ? codeOf((*reply)("code")) : BadReply;
}

// Asks for records; what is called with each of them may answer false to see no more.
static int askForData(
    const char *function, CJsonObject parameters, const std::function<bool(const CJsonObject &)> &take)
{
    CJsonObject reply, result, data;
    if (const int code = ask(SealSign, function, std::move(parameters), &reply))
        return code;
    // Without a result take is not called, and the caller's list stays as it was.
    if (!reply.Get("reslut", result) || !result.IsObject())
        return 0; // nothing to tell
    // The result has a code of its own, checked besides that of the reply.
    if (const int code = codeOf(result("code")))
        return code;
    result.Get("data", data);
    for (int i = 0; i < data.GetArraySize() && take(data[unsigned(i)]); ++i) { }
    return 0;
}

// Asks whether something holds. Only an answer that says so is good.
static int askWhether(
    const char *function, CJsonObject parameters, const std::function<int(const CJsonObject &)> &judge)
{
    // Stays so when no record comes: silence does not count as yes.
    int judged = BadReply;
    const int code = askForData(function, std::move(parameters), [&](const CJsonObject &answer) {
        // Goes on only while the verdicts are 0: of 0, 5, 0 the second ends it and 5 is returned.
        judged = judge(answer);
        return judged == 0;
    });
    return code ? code : judged;
}

static int askForText(const char *function, CJsonObject parameters, std::string *text)
{
    return askForData(function, std::move(parameters), [text](const CJsonObject &answer) {
        *text = answer("ret");
        return false;
    });
}

// ---- keys, certificates and seals ----

int RpcSetCustomField()
{
    CJsonObject reply;
    const int code = ask(SealSign, "SetCustomField", listOf("SoftType", "01"), &reply);
    // Here reslut is the code itself and not an object, hence ask() instead of askForData().
    return code ? code : codeOf(reply("reslut"));
}

int RpcGetSubjectList(std::vector<stSubjectInfo> *subjects)
{
    RpcSetCustomField();
    return askForData("GetSubjectList", listOf(1), [subjects](const CJsonObject &each) {
        subjects->push_back({ each("subjectId"), each("name"), each("orgName"), each("type") == "1" ? 1 : 0,
            each("Status") });
        return true;
    });
}

int RpcGetCertList(const std::string &subjectId, int count, std::vector<stCertInfo> *certificates)
{
    const auto take = [certificates](const CJsonObject &each) {
        // Matched by position to eight members of one type, so another order in stCertInfo would
        // mix up the fields without an error from the compiler.
        certificates->push_back(
            { each("certSN"), each("signCertB64"), each("encryptCertB64"), each("certSignAlg"),
                each("certSubjectCn"), each("certSubjectDn"), each("validBegin"), each("validEnd") });
        return true;
    };
    return askForData("GetCertList", listOf(subjectId, count), take);
}

int RpcGetSealList(const std::string &subjectId, int count, std::vector<stSealItem> *seals)
{
    return askForData("GetSealList", listOf(subjectId, count), [seals](const CJsonObject &each) {
        seals->push_back({ each("esID"), each("name") });
        return true;
    });
}

int RpcGetSeal(const std::string &subjectId, const std::string &esID, std::vector<stSealInfo> *seal)
{
    return askForData("GetSeal", listOf(subjectId, esID), [seal](const CJsonObject &record) {
        seal->push_back({ record("name"), record("esID"), numberOf(record("type")),
            bytesOf(record("imageData")), record("imageType"), numberOf(record("width")),
            numberOf(record("height")), numberOf(record("sealDataType")), bytesOf(record("sealDataB64")),
            record("createDate"), record("validBegin"), record("validEnd") });
        return false;
    });
}

int RpcParseCert(const std::string &certB64, std::vector<stParsedCert> *fields)
{
    CJsonObject parameters = listOf(
        certB64, "serialNumber;SubjectCN;IssuerDN;notBefore;notAfter;SubjectKeyID");
    bool whole = false;
    const int code = askForData("ParseCert", std::move(parameters), [&](const CJsonObject &answer) {
        const stParsedCert parsed{ answer("serialNumber"), answer("SubjectCN"), answer("IssuerDN"),
            answer("notBefore"), answer("notAfter"), answer("SubjectKeyID") };
        // All six must be filled. SealApiClient::fieldOf() takes the first record on code 0, so 0
        // must mean that one was added; an incomplete answer, or none, gives 1.
        whole = !parsed.serialNumber.empty() && !parsed.SubjectCN.empty() && !parsed.IssuerDN.empty()
            && !parsed.notBefore.empty() && !parsed.notAfter.empty() && !parsed.SubjectKeyID.empty();
        if (whole)
            fields->push_back(parsed);
        return false;
    });
    return code ? code : whole ? 0 : 1;
}

// ---- signatures, envelopes and PINs ----

int RpcSignData(const std::string &subjectId, const std::string &dataB64, std::vector<stSignResult> *result)
{
    // An int, so it goes out as a number, while RpcVerifySignData() sends its type as text.
    const int theDataItself = 1;
    return askForData("SignData", listOf(subjectId, "", "", dataB64, theDataItself, Sha256WithRsa, ""),
        [result](const CJsonObject &answer) {
            result->push_back(
                { answer("cert"), bytesOf(answer("signValue")), numberOf(answer("signValueType")) });
            return false;
        });
}

int RpcVerifySignData(const std::string &certB64, int signValueType, const std::string &dataB64,
    const std::string &signValueB64)
{
    return askWhether("VerifySignData",
        listOf(certB64, std::to_string(signValueType), dataB64, signValueB64, Sha256WithRsa),
        [](const CJsonObject &answer) { return codeOf(answer("ret")); });
}

int RpcVerifyPin(const std::string &subjectId, const char *pin)
{
    return askWhether("VerifyPin", listOf(subjectId, pin), [](const CJsonObject &answer) {
        if (answer("ret") == "true")
            return 0;
        // A PIN that was not confirmed must not end as 0, so an errorCode of 0 turns into
        // BadReply.
        const int code = codeOf(answer("errorCode"));
        return code ? code : BadReply;
    });
}

int RpcEncryptData(const std::string &dataB64, const std::string &certB64, std::string *envelopeB64)
{
    return askForText("EncryptData", listOf(dataB64, "", certB64, ""), envelopeB64);
}

int RpcDecryptData(const std::string &envelopeB64, const char *pin, std::string *dataB64)
{
    return askForText("DecryptData", listOf(envelopeB64, pin), dataB64);
}

// ---- texts ----

std::string RpcGetErrorString(int code)
{
    CJsonObject reply;
    // The reverse of codeOf(): -2147483647 goes out as 2147483649.
    const bool failed = ask(SealSign, "GetErrorString", listOf(unsigned(code)), &reply);
    return failed ? std::string() : reply("reslut");
}

int RpcGetAllNetInfo(std::string *json)
{
    CJsonObject reply, result;
    const int code = ask("ILocalHostNetPlugin", "GetAllNetInfo", listOf(), &reply);
    // Handed on as JSON text; without a result json keeps what it held.
    if (code == 0 && reply.Get("reslut", result))
        *json = result.ToString();
    return code;
}
