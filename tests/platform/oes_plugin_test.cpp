// The provider as a plug-in of the platform: texts in, JSON out.
#include <map>

#include <gtest/gtest.h>

#include <QDateTime>

#include "base/CJsonObject.h"
#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "base/platform/PluginManager.h"
#include "crypto/ses.h"
#include "platform/softseal/Keys.h"
#include "tests/platform/provider.h"

// These are initialised from left to right, so the Base64 forms can use the values before them.
// The property has quotes and Chinese letters in it to test how they are escaped.
static const QByteArray user("UK00000001"),
    digest(32, 'd'), digestB64 = digest.toBase64(), property = R"({"DocID":"7","DocName":"合同 \"甲\".ofd"})",
                     propertyB64 = property.toBase64();
// The number that the first opened session gets.
static const qulonglong session = 1;

// The whole answer of a call that brings nothing but its number: code(12) is {"oes_code":12}.
static QByteArray code(int number) { return "{\"oes_code\":" + QByteArray::number(number) + '}'; }

// Takes one field out of an answer that must have the code 0. Any other answer fails the test and
// is printed whole, but the test goes on.
static QByteArray value(const QByteArray &answer, const char *key)
{
    neb::CJsonObject json;
    EXPECT_TRUE(json.Parse(answer.toStdString()) && json("oes_code") == "0") << answer.constData();
    return QByteArray::fromStdString(json(key));
}

// Besides listing the seals, this gives the plug-in the PIN. Signing takes none, so tests call
// this first.
static QByteArray listSeals(const QByteArray &pin = testPin)
{
    return callOes("OES_GetSealList", user, "用户", pin, "1", "false");
}

// Signs with the PIN that the last listing or login left in the plug-in.
static QByteArray sign(const QByteArray &seal) { return callOes("OES_Sign", seal, propertyB64, digestB64); }

// A bad signature is a result and not a failed call: the code is 0 either way, and "0" as the
// returned text means that the signature is good.
static QByteArray verify(const QByteArray &signedB64, const QByteArray &of = digest)
{
    return value(callOes("OES_Verify", of.toBase64(), signedB64, 1), "result");
}

class OesPlugin : public testing::Test {
protected:
    void SetUp() override { oesPlugin(true); }
};

TEST_F(OesPlugin, answersByteForByte)
{
    const QByteArray unsupported = code(0x0D003011), noSession = code(0x0D00300C), empty = code(0x0D003005);
    // The calls run while this array is being built, in the order of the rows, and some rows need
    // those before them. Sessions 1 and 2 are opened and 2 is closed; the next one is 3, since
    // numbers are not given twice, and 2 is then unknown. Likewise "Mode" is set one row before it
    // is read.
    const struct {
        QByteArray answer, expected;
    } cases[] = {
        { callOes("OES_GetProviderInfo"),
            R"({"oes_code":0,"name":"ymarkcloud","company":"ymarkcloud","version":"4.0","extend":""})" },
        { callOes("OES_Digest", digestB64, "SM3"), unsupported },
        { callOes("OESV4_OpenSession"), R"({"oes_code":0,"session":1})" },
        { callOes("OESV4_OpenSession"), R"({"oes_code":0,"session":2})" },
        { callOes("OESV4_CloseSession", qulonglong(2)), code(0) },
        { callOes("OESV4_OpenSession"), R"({"oes_code":0,"session":3})" },
        { callOes("OESV4_GetSignMethod", qulonglong(2)), noSession },
        { callOes("OESV4_GetSignMethod", qulonglong(-1)), noSession },
        { callOes("OESV4_GetSignMethod", qulonglong(3)),
            R"({"oes_code":0,"sign_method":"1.2.156.10197.1.501"})" },
        { callOes("OESV4_Sign", qulonglong(0), "", "", ""), noSession },
        { callOes("OES_Sign", "1001", "", digestB64), code(0x0D00300D) },
        { callOes("OES_Sign", "", "", digestB64), empty },
        { callOes("OES_GetSealList", "", "", "", "", ""), code(0x0D003021) },
        { callOes("OES_GetUKeyList", qulonglong(1)), R"({"oes_code":0,"UkeyList":"UK00000001;"})" },
        { callOes("OES_GetErrMessage", qulonglong(0x1D003014)), R"({"oes_code":0,"message":"密码错误"})" },
        { callOes("OES_SetCustomField", "Mode", "\"甲\""), code(0) },
        { callOes("OES_GetCustomField", "Mode"), R"({"oes_code":0,"strValue":"\"甲\""})" },
        { callOes("OES_GetSealInfo", digestB64), code(0x0D003009) },
        { callOes("OES_GetSignInfo", digestB64), code(0x0D003010) },
        { callOes("OES_Verify", digestB64, digestB64, 1), code(0x0D003010) },
    };
    for (const auto &each : cases)
        EXPECT_EQ(each.answer, each.expected) << &each - cases;
}

TEST_F(OesPlugin, signsWhatTheEnginesProviderSigns)
{
    // The user is set only around this call, so that the provider's list is that of the user whom
    // listSeals names.
    provider().OES_SetCurrentUKey(user.constData());
    const QByteArray seals = ask(
        [](unsigned char *out, int *n) { return provider().OES_GetSealList(out, n); });
    provider().OES_SetCurrentUKey(nullptr);
    EXPECT_EQ(listSeals(), R"({"oes_code":0,"data":")" + seals.toBase64() + "\"}");
    EXPECT_EQ(callOes("OES_GetSubName"), R"({"oes_code":0,"SubName":"用户"})");
    EXPECT_EQ(callOes("OES_GetDigestMethod"), R"({"oes_code":0,"digest_method":"1.2.156.10197.1.401"})");
    for (const char *id : { "1001", "1002" }) {
        EXPECT_EQ(value(callOes("OES_GetSeal", id), "seal_data"), sealOf(id).toBase64());
        const QByteArray signedB64 = value(sign(id), "sign_data");
        const QByteArray here = QByteArray::fromBase64(signedB64);
        // The value has its time in it, so equal bytes mean that the second call was given the
        // first one's value and did not sign again.
        EXPECT_EQ(value(sign(id), "sign_data"), signedB64) << "callers ask twice";
        ses_signature parts, others;
        ASSERT_TRUE(ses_read_signature(derOf(here), &parts));
        // The time is part of what is signed. The provider gets the one from the plug-in's value,
        // as UTC in the form yyyyMMddhhmmssZ; with a time of its own, to_sign would differ.
        const QByteArray time = QDateTime::fromSecsSinceEpoch(parts.time, Qt::UTC)
                                    .toString("yyyyMMddhhmmss")
                                    .toLatin1()
            + 'Z';
        const QByteArray there = signWith(id, digest, property, time);
        ASSERT_TRUE(ses_read_signature(derOf(there), &others));
        // The signatures themselves are not compared: SM2 takes a random number for each, so they
        // differ even over the same data. Instead, each side verifies the other's value below.
        EXPECT_TRUE(parts.to_sign == others.to_sign && parts.signer == others.signer
            && parts.method == others.method);
        EXPECT_EQ(verify(sealOf(id), digest, here), 0);
        EXPECT_EQ(verify(there.toBase64()), "0");
        // 218116118 is 0x0D003016 in decimal, the form in which results stand in the JSON.
        EXPECT_EQ(verify(signedB64, QByteArray(32, 'x')), "218116118");
        // With an empty PIN the one from the listing counts. One that is given is checked itself,
        // as the next line shows.
        EXPECT_EQ(callOes("OES_CancelSeal", signedB64, user, "", ""), code(0));
        EXPECT_EQ(callOes("OES_CancelSeal", signedB64, user, "wrong pin", ""), code(0x0D003014));
        EXPECT_EQ(callOes("OES_CancelSeal", signedB64, "ceshi", testPin, "2"), code(2502));
    }
}

TEST_F(OesPlugin, describesASignedValue)
{
    // Opens the session whose number the calls below pass on.
    callOes("OESV4_OpenSession");
    listSeals();
    const QByteArray signedB64 = value(sign("1001"), "sign_data"), der = QByteArray::fromBase64(signedB64);
    ses_signature parts;
    ses_seal seal;
    // The expected texts are built from the value's own parts, since its time and signature are
    // new in each run.
    ASSERT_TRUE(ses_read_signature(derOf(der), &parts) && ses_read_seal(parts.seal, &seal));
    const auto base64 = [](const der_bytes &bytes) {
        return QByteArray::fromStdString(bytes.text()).toBase64();
    };
    // Local time, whereas the time handed to the provider in the test above is UTC.
    const auto time = [](int64_t seconds) {
        return QDateTime::fromSecsSinceEpoch(seconds).toString("yyyy-MM-dd hh:mm:ss").toLatin1();
    };
    EXPECT_EQ(callOes("OESV4_GetSignInfo", session, signedB64),
        R"({"oes_code":0,"sign_version":"4","seal_id":"1001","seal_version":"4","vender_id":"ymarkcloud","seal_type":"1","seal_name":")"
            + base64(seal.name) + R"(","cert_info":")" + base64(parts.signer) + R"(","valid_start":")"
            + time(seal.from) + R"(","valid_end":")" + time(seal.to) + R"(","signed_date":")"
            + time(seal.made) + R"(","signer_name":")" + base64(seal.maker)
            + R"(","seal_sign_method":"1.2.156.10197.1.501","seal_signature":")" + base64(seal.signature)
            + R"(","time_info":")" + time(parts.time) + R"(","data_hash":")" + digestB64
            + R"(","property_info":")"
            + QByteArray(R"({"DocID":"7","DocName":"\u5408\u540c \"\u7532\".ofd"})").toBase64()
            + R"(","cert":")" + base64(parts.signer)
            + R"(","sign_method":"1.2.156.10197.1.501","signature":")" + base64(parts.signature) + "\"}");
    // The picture is the same whether it is asked for by the signed value or by the seal alone.
    const QByteArray picture = R"({"oes_code":0,"picture_data":")" + base64(seal.picture)
        + R"(","picture_type":"png","picture_width":40,"picture_height":40})";
    EXPECT_EQ(callOes("OES_GetSignImage", signedB64), picture);
    EXPECT_EQ(callOes("OESV4_GetSealImage", session, sealOf("1001").toBase64(), ""), picture);

    // An id from the list finds its certificate; no id finds none.
    const QByteArray list = QByteArray::fromBase64(value(callOes("OESV4_GetCertList", session), "data"));
    // The list is bytes and not text: the first id ends at the first zero byte.
    const QByteArray id = list.left(list.indexOf('\0'));
    EXPECT_EQ(value(callOes("OESV4_GetCertById", session, id.toBase64()), "cert_data"), base64(parts.signer));
    EXPECT_EQ(callOes("OESV4_GetCertById", session, QByteArray("other").toBase64()), code(0x0D00300F));
}

TEST_F(OesPlugin, forgetsThePinAndWhatItSigned)
{
    const QByteArray wrongPin = code(0x0D003014);
    EXPECT_EQ(listSeals(QByteArray(64, '1')), wrongPin) << "longer than any PIN";
    listSeals();
    value(sign("1001"), "sign_data");
    EXPECT_EQ(callOes("OES_Logout"), code(0));
    // This seal has just signed this digest, but after the logout not even that remembered value
    // is handed out.
    EXPECT_EQ(sign("1001"), wrongPin);
    // The login takes its PIN in Base64, the listing takes it plain.
    EXPECT_EQ(callOes("OES_Login", QByteArray(testPin).toBase64()), code(0));
    const QByteArray first = value(sign("1001"), "sign_data");
    // A remembered value must be found by its seal as well as by its digest, or the second seal
    // would get the first one's.
    EXPECT_NE(value(sign("1002"), "sign_data"), first) << "another seal over the same digest";
    EXPECT_EQ(callOes("OES_Login", QByteArray("wrong pin").toBase64()), wrongPin);
    // Seal 1002 signed this digest a moment ago. The failed login has taken away the earlier PIN
    // and the value with it.
    EXPECT_EQ(sign("1002"), wrongPin);
}

// ---- a platform that answers otherwise ----

class OtherPlatform : public ISealSignPlugin, public PluginManager {
public:
    std::map<std::string, std::string> replies; // by operation, GetSeal's by operation and seal

    // Stands in for the host as long as the object lives, and the destructor puts the real one
    // back. A test therefore makes it only after the steps that need the real replies.
    OtherPlatform() { setHost(this); }
    ~OtherPlatform() override { setHost(m_host); }

// Each override calls the real platform first and only then chooses between its reply and the
// prepared one, so the call has its effect even when its reply is replaced. The parameters and
// arguments come in parentheses of their own, which keeps their commas from splitting the macro's
// arguments.
#define ANSWER(name, parameters, arguments)                                                                  \
    const char *name parameters override { return other(#name, m_real.name arguments); }
    using Text = const char *;
    ANSWER(GetSubjectList, (int a, Text b, int c), (a, b, c))
    ANSWER(GetSubjectListV2, (int a, Text b, int c), (a, b, c))
    ANSWER(GetCertList, (Text a, int b), (a, b))
    ANSWER(GetSealList, (Text a, int b), (a, b))
    ANSWER(ParseSeal, (Text a, Text b), (a, b))
    ANSWER(ParseCert, (Text a, Text b), (a, b))
    ANSWER(VerifyPin, (Text a, Text b), (a, b))
    ANSWER(UpdatePin, (Text a, Text b, Text c, int d), (a, b, c, d))
    ANSWER(SignData, (Text a, Text b, Text c, Text d, int e, Text f, Text g), (a, b, c, d, e, f, g))
    ANSWER(VerifySignData, (Text a, Text b, Text c, Text d, Text e), (a, b, c, d, e))
    ANSWER(CheckCertStatus, (Text a, Text b, Text c), (a, b, c))
    ANSWER(CheckSealStatus, (Text a, Text b, Text c, int d), (a, b, c, d))
    ANSWER(SaveStampLog, (Text a, Text b, Text c, Text d, Text e), (a, b, c, d, e))
    ANSWER(CancelSign, (Text a, Text b, Text c, Text d), (a, b, c, d))
    ANSWER(MakeGMSeal, (Text a, Text b, int c, Text d, Text e, int f, int g, Text h, int i),
        (a, b, c, d, e, f, g, h, i))
    ANSWER(EncryptData, (Text a, Text b, Text c, Text d), (a, b, c, d))
    ANSWER(DecryptData, (Text a, Text b), (a, b))
    ANSWER(GetTimeStamp, (Text a, Text b), (a, b))
    ANSWER(IsOfflineWork, (), ())
    ANSWER(TestSealSvr, (Text a), (a))
    ANSWER(GetCustomField, (Text a), (a))
    ANSWER(GetErrorString, (unsigned a), (a))
    ANSWER(GetRenewalSite, (), ())
#undef ANSWER
    Text VerifySignData(Text a, Text b, int c) override
    {
        // This overload has a key of its own, so that a test can replace the check of the
        // certificate and leave that of the signature as it is.
        return other("VerifySignData of a certificate", m_real.VerifySignData(a, b, c));
    }
    // The key holds the seal's id, as in "GetSeal 1002", so one seal can be replaced while the
    // others stay real.
    Text GetSeal(Text a, Text b) override { return other(std::string("GetSeal ") + b, m_real.GetSeal(a, b)); }
    int SetCustomField(Text a, Text b) override { return m_real.SetCustomField(a, b); }

    char *GetName() override { return m_real.GetName(); }
    char *GetDesc() override { return m_real.GetDesc(); }
    char *GetVersion() override { return m_real.GetVersion(); }
    int Type() override { return 0; }
    int Release() override { return 0; }
    int RecycleMemory() override { return 0; }
    int GetCapability() override { return 10; }

    int getPlugin(const char *name, IPlugin **plugin) override
    {
        // Only the name of the seal platform leads to this object; the real host answers for all
        // others.
        if (strcmp(name, m_real.GetName()) != 0)
            return m_host->getPlugin(name, plugin);
        *plugin = this;
        return 0;
    }
    int registerPlugin(IPlugin *plugin) override { return m_host->registerPlugin(plugin); }
    int unregisterPlugin(IPlugin *plugin) override { return m_host->unregisterPlugin(plugin); }
    // Log lines and errors end here and do not reach the real host.
    void writeLog(QString) override { }
    void setLastError(int) override { }

private:
    // The pointer leads into the map, so it holds only until that entry is changed or this object
    // is gone.
    Text other(const std::string &operation, Text real)
    {
        const auto found = replies.find(operation);
        return found == replies.end() ? real : found->second.c_str();
    }

    // Must be read before the constructor's body calls setHost; after that getHost would give this
    // object, and its calls would go round in a circle.
    PluginManager *m_host = getHost();
    ISealSignPlugin &m_real = *getSealSignPlugin();
};

TEST_F(OesPlugin, takesNoStrangeReplyForAGoodOne)
{
    // This listing and the signature below are made with the real platform, so that the rows start
    // from a known PIN and a good value.
    listSeals();
    const QByteArray signedB64 = value(sign("1001"), "sign_data");
    const QByteArray png = value(callOes("OES_GetSignImage", signedB64), "picture_data");
    const auto result = [](int number) {
        return R"({"oes_code":0,"result":)" + QByteArray::number(number) + '}';
    };
    // The property is empty here, so this is not the same request as the one that made signedB64.
    const auto signAnew = [] { return callOes("OES_Sign", "1001", "", digestB64); };
    const auto verifyIt = [&] { return callOes("OES_Verify", digestB64, signedB64, 1); };
    const auto cancel = [&] { return callOes("OES_CancelSeal", signedB64, user, "", ""); };
    const auto certificate = [] { return callOes("OES_CheckCertStatus", "", ""); };
    const auto handwriting = [&] {
        return callOes("OES_HandWrite", user, testPin, "1", png, "40", "40", "0");
    };
    const auto list = [] { return listSeals(); };
    // The first is no JSON, the second reports success but brings nothing, and the third has no
    // code. In bad a failure stands before a success: the 3 must come out, and the 0 after it must
    // not hide it.
    const char none[] = "<html>", noData[] = R"({"code":"0"})", noCode[] = "{}",
               refused[] = R"({"code":"12"})", bad[] = R"({"code":"0","data":[{"ret":"3"},{"ret":"0"}]})",
               unasked[] = R"({"code":"0","data":[{"ret":"409"}]})";
    // The requests are kept as functions because they may run only once the reply is in place.
    // code() is expected where the call itself fails, result() where it succeeds and reports what
    // it found. For a certificate, an unreadable reply gives the result 409, but a readable one
    // whose ret is 409 gives 0.
    const struct {
        const char *operation, *reply;
        std::function<QByteArray()> ask;
        QByteArray expected;
    } cases[] = {
        { "VerifyPin", none, signAnew, code(0x0D003014) },
        { "VerifyPin", noData, signAnew, code(0x0D003014) },
        { "VerifyPin", refused, signAnew, code(12) },
        { "CheckSealStatus", none, signAnew, code(409) },
        { "CheckSealStatus", bad, signAnew, code(3) },
        { "SignData", none, signAnew, code(0x0D003010) },
        { "SignData", noData, signAnew, code(0x0D003010) },
        { "SaveStampLog", bad, signAnew, code(3) },
        { "SaveStampLog", noCode, signAnew, code(0x0D003007) },
        { "VerifySignData of a certificate", none, verifyIt, result(409) },
        { "VerifySignData of a certificate", bad, verifyIt, result(3) },
        { "VerifySignData of a certificate", unasked, verifyIt, result(0) },
        { "VerifySignData", noData, verifyIt, result(409) },
        { "CheckCertStatus", none, certificate, result(409) },
        { "CheckCertStatus", R"({"code":"0","data":[{"ret":"300"}]})", certificate, result(0x0D003023) },
        { "CancelSign", none, cancel, code(0x0D003007) },
        { "CancelSign", R"({"code":"0","data":[{"ret":"27904"}]})", cancel, code(0) },
        { "CancelSign", R"({"code":"0","data":[{"ret":"167772196"}]})", cancel,
            code(167772196) }, // a wrong PIN
        { "MakeGMSeal", noData, handwriting, code(0x0D003008) },
        { "MakeGMSeal", R"({"code":"0","data":[{"esID":"5"}]})", handwriting, code(0x0D003009) },
        { "GetSealList", none, list, code(0x0D003007) },
        { "GetSeal 1002", none, list, code(0x0D003004) },
        { "GetSubjectList", R"({"code":"0","data":[{"subjectId":"UK00000001","Status":"0"}]})", list,
            code(409) },
    };
    for (const auto &each : cases) {
        // Made anew for each row, so that a reply planted for one is gone before the next.
        OtherPlatform platform;
        platform.replies[each.operation] = each.reply;
        EXPECT_EQ(each.ask(), each.expected) << each.operation << ' ' << each.reply;
    }
}

TEST_F(OesPlugin, signsWithPicturesOnlyWhereTheyMayStand)
{
    listSeals();
    const QByteArray png = value(callOes("OES_GetSealImage", sealOf("1001").toBase64()), "picture_data");
    // Stays in place to the end of the test, so everything below sees 1001 as the picture.
    OtherPlatform platform;
    // Seal 1001 becomes a mere picture. Its height is 30 where the real one has 40, which shows
    // further down that the new seal was made from this reply.
    platform.replies["GetSeal 1001"] = R"({"code":"0","data":[{"esID":"1001","name":"印","imageData":")"
        + png.toStdString() + R"(","imageType":"png","width":"40","height":"30","sealDataType":"1",)"
        + R"("validBegin":"2001-01-01 00:00:00","validEnd":"2999-01-01 00:00:00"}]})";
    // The list above came from the real platform, so it is asked for again.
    listSeals(); // for OFD
    EXPECT_EQ(sign("1001"), code(0x0D00300D));
    EXPECT_EQ(verify(value(sign("1002"), "sign_data")), "0") << "a GM seal behind a picture stays one";

    callOes("OES_SetFileType", 4); // PDF
    // After the change of the file type the seals are listed once more, and the picture that was
    // refused for OFD now signs.
    listSeals();
    const QByteArray plainValue = value(sign("1001"), "sign_data");
    EXPECT_EQ(callOes("OES_Verify", digestB64, plainValue, 1), code(0x0D003010)) << "no seal stands in it";
    // Makes a GM seal out of the picture. It gets an esID of its own, and what is signed with that
    // verifies, unlike the value signed with the picture itself.
    const QByteArray record = callOes("OES_CommonSeal2GMSeal", "1001");
    EXPECT_EQ(value(record, "height"), "30");
    EXPECT_EQ(verify(value(sign(value(record, "esID")), "sign_data")), "0");
    EXPECT_EQ(callOes("OES_CommonSeal2GMSeal", "1001"), record) << "made once";
    // 1002 is a GM seal already, so there is nothing to make one from.
    EXPECT_EQ(callOes("OES_CommonSeal2GMSeal", "1002"), code(0x0D003009));

    const QByteArray written = callOes("OES_HandWrite", user, testPin, "1", png, "20", "10", "0");
    EXPECT_EQ(value(written, "name"), "手写签名");
    // The new seal signs at once by the esID in the answer, without another listing.
    EXPECT_EQ(verify(value(sign(value(written, "esID")), "sign_data")), "0");
}
