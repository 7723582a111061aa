// What the seal control makes of the platform's replies.
#include <gtest/gtest.h>

#include <functional>

#include <QLibrary>

#include "automation/seal/SealApiClient.h"
#include "tests/provider/scripted_bridge.h"

// Feeds SealApiClient prepared replies through a scripted bridge library and checks the results,
// the error codes and the exact requests sent. The client loads the library by path, and the
// fixture reaches the script inside that same library by a symbol. A test queues its replies in
// the order in which the client will ask, then calls the client and looks at the bridge's
// requests.
class SealClient : public testing::Test {
protected:
    const QString path = qEnvironmentVariable("KW_TEST_BRIDGE");
    SealApiClient client{ path };
    // Has to follow path, since members are initialized in order of declaration and script() loads
    // the library from it.
    ScriptedBridge &bridge = *script();

    ScriptedBridge *script()
    {
        const auto entry = reinterpret_cast<ScriptedBridge *(*)()>(QLibrary(path).resolve("scriptOfBridge"));
        return entry ? entry() : nullptr;
    }
    void reply(std::deque<std::string> replies)
    {
        bridge.replies = std::move(replies);
        // Emptied so that front() is the first request made after these replies were set.
        bridge.requests.clear();
    }
    static std::string data(const std::string &elements)
    {
        // The key "reslut" is spelled as the client reads it; a corrected spelling here would make
        // the replies meaningless to it.
        return R"({"code":"0","reslut":{"code":"0","data":[)" + elements + "]}}";
    }
};

TEST_F(SealClient, callsNothingGoodThatThePlatformDidNotSay)
{
    const auto verify = [this] { return client.VerifySignData("c", "d", "s", 1) == 0; };
    const auto pin = [this] { return client.VerifyPIN("UK", "1234"); };
    // A check succeeds only on a clear yes. With several elements a single failure decides,
    // wherever it stands: 0 then 7 and 7 then 0 both give 7. Text that is no number gives -1, and
    // so does 4294967296, which would wrap to 0 in 32 bits and pass as valid. A refused PIN with
    // error code "0" gives -1, so that a failure does not carry the code for success.
    const struct {
        std::function<bool()> check;
        std::string reply;
        bool good;
        int code;
    } cases[] = {
        { verify, data(R"({"ret":"0"})"), true, 0 },
        { verify, data(R"({"ret":0},{"ret":"7"})"), false, 7 },
        { verify, data(R"({"ret":"7"},{"ret":"0"})"), false, 7 },
        { verify, data(R"({"ret":"valid"})"), false, -1 },
        { verify, data(R"({"ret":"4294967296"})"), false, -1 },
        { verify, data(""), false, -1 },
        { verify, R"({"code":0})", false, -1 },
        { verify, R"({"code":"3"})", false, 3 },
        { verify, R"({"code":"0","reslut":{"code":"218116116"}})", false, 218116116 },
        { verify, "{}", false, -1 },
        { verify, "no reply", false, -1 },
        { pin, data(R"({"ret":true})"), true, 0 },
        { pin, data(R"({"ret":"false","errorCode":"12"})"), false, 12 },
        { pin, data(R"({"ret":"false","errorCode":"0"})"), false, -1 },
        { pin, data(R"({"ret":"false"})"), false, -1 },
        { pin, data(""), false, -1 },
    };
    for (const auto &row : cases) {
        reply({ row.reply });
        EXPECT_EQ(row.check(), row.good) << row.reply;
        EXPECT_EQ(client.lastErrorCode(), row.code) << row.reply;
    }
    // With no reply queued the call itself fails, and the bridge's code is passed on.
    reply({});
    EXPECT_FALSE(verify());
    EXPECT_EQ(client.lastErrorCode(), 9) << "the bridge's own answer";
}

TEST_F(SealClient, sendsTextsAsTheyAre)
{
    reply({ data("") });
    client.VerifyPIN("U\"K", "1\\2\",\"3");
    // Quotes and backslashes are escaped, so the text "," inside the PIN cannot split it into two
    // parameters.
    EXPECT_EQ(bridge.requests.front(),
        R"({"plugin":"ISealSignPlugin","fun":"VerifyPin","params":["U\"K","1\\2\",\"3"]})");
    reply({ R"({"code":"0","reslut":"没有找到印章"})" });
    EXPECT_EQ(client.GetErrorString(-1), "没有找到印章");
    // The code is sent as an unsigned 32-bit number: -1 becomes 4294967295.
    EXPECT_EQ(bridge.requests.front(),
        R"({"plugin":"ISealSignPlugin","fun":"GetErrorString","params":[4294967295]})");
}

TEST_F(SealClient, readsACertificateOnce)
{
    const std::string fields = R"("SubjectCN":"甲","IssuerDN":"CN=乙","notBefore":"1","notAfter":"2",)";
    // The first reply has an empty SubjectKeyID, so it is refused and not kept. The second is
    // complete and serves the three calls after it, which makes 2 requests in all.
    reply({ data("{" + fields + R"("serialNumber":"5","SubjectKeyID":""})"),
        data("{" + fields + R"("serialNumber":"5","SubjectKeyID":"ab"})") });
    EXPECT_EQ(client.GetCertSN("cert"), "") << "not all that a certificate has";
    EXPECT_EQ(client.lastErrorCode(), 1);
    EXPECT_EQ(client.GetCertSN("cert"), "5");
    EXPECT_EQ(client.GetCertIssuerDN("cert"), "CN=乙");
    EXPECT_EQ(client.GetSubjectKeyID("cert"), "ab");
    EXPECT_EQ(client.lastErrorCode(), 0);
    EXPECT_EQ(bridge.requests.size(), 2u);
    EXPECT_EQ(client.GetCertSN(""), "");
    EXPECT_EQ(client.lastErrorCode(), 1);
}

TEST_F(SealClient, numbersTheSealsThatItGot)
{
    const std::string accepted = R"({"code":"0","reslut":"0"})";
    // Replies are used up in order: an acceptance, the subjects, the three seals of A, then one
    // reply for each seal.
    reply({ accepted, data(R"({"subjectId":"A"},{"subjectId":"B"})"),
        data(R"({"esID":"1"},{"esID":"2"},{"esID":"3"})"), data(R"({"name":"公章","imageData":"cG5n"})"),
        R"({"code":"0","reslut":{"code":"5"}})", data(R"({"name":"财务章","imageData":"no base64"})") });
    // The second seal fails with code 5 and is skipped, so the third gets number 2. Its picture is
    // no base64 and stays empty, yet the seal is listed and the last error is 0.
    EXPECT_EQ(client.ReadSealInfo(""), "1-公章@@@cG5n|||2-财务章@@@");
    EXPECT_EQ(bridge.requests.back(), R"({"plugin":"ISealSignPlugin","fun":"GetSeal","params":["A","3"]})");
    EXPECT_EQ(client.lastErrorCode(), 0);
}

TEST_F(SealClient, triesAMissingBridgeAgain)
{
    SealApiClient lonely(path + "-missing");
    EXPECT_FALSE(lonely.VerifyPIN("UK", "1234"));
    // Without a library each kind of call fails in its own form: false, 1 or an empty string, with
    // 1 as the last error.
    EXPECT_EQ(lonely.VerifySignData("c", "d", "s", 1), 1);
    EXPECT_EQ(lonely.GetUKeyList(), "");
    EXPECT_EQ(lonely.lastErrorCode(), 1);
    reply({ data(R"({"ret":"true"})") });
    EXPECT_TRUE(client.VerifyPIN("UK", "1234"));
}
