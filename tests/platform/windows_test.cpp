// What needs a window of the platform, with a program in the place of the one that opens them.
#include <array>

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDateTime>
#include <QFile>

#include "tests/platform/provider.h"

// Tests the provider's calls that ask the user something, with a small shell script standing where
// the yPlatform program is expected, beside the test program. SetUp() writes the script and logs
// out, so each test starts without an unlocked key; userAnswers() sets the reply in the
// environment, which the script inherits, and so must come before the call that asks. An empty
// reply is used to show that a call gets along without asking.
static const QByteArray digest(32, 'd');

class PlatformWindows : public testing::Test {
protected:
    QFile program{ QCoreApplication::applicationDirPath() + "/yPlatform" };

    void SetUp() override
    {
        ASSERT_TRUE(program.open(QIODevice::WriteOnly));
        // The script reads its input to the end before it answers, and prints the reply through %s
        // so that percent signs and backslashes in it stay as they are.
        program.write("#!/bin/sh\n[ \"$1\" = -run ] && cat > /dev/null && printf '%s' \"$KW_TEST_REPLY\"\n");
        program.close();
        program.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        qputenv("QT_QPA_PLATFORM", "xcb"); // offscreen, nobody could answer
        provider().OES_Logout();
    }
    void TearDown() override
    {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        program.remove();
        provider().OES_SetCurrentUKey(nullptr);
    }
    static void userAnswers(const QByteArray &reply) { qputenv("KW_TEST_REPLY", reply); }
    // Both values go into the JSON text without escaping, so they must not contain quotes or
    // backslashes.
    static void userLogsIn(const QByteArray &id, const QByteArray &pin)
    {
        userAnswers(
            " {\"code\":0,\"ID\":\"" + id + "\",\"Password\":\"" + pin + R"(","Operation":"Determine"})");
    }
    // Asks only for the length of the signature; the code already tells whether the key could be
    // used.
    static int sign(const QByteArray &seal)
    {
        int length = 0;
        return provider().OESV4_Sign(nullptr, IN(seal), nullptr, 0, IN(digest), nullptr, &length);
    }
};

TEST_F(PlatformWindows, askForThePinOfALockedKey)
{
    userLogsIn("UK00000001", testPin);
    EXPECT_EQ(verify(sealOf("1001"), digest, signWith("1001", digest)), 0);
    userAnswers("");
    EXPECT_EQ(sign("1001"), 0) << "it stays unlocked";
    EXPECT_EQ(sign("2001"), 0x0D003014) << "another subject's key does not";
    // A wrong PIN gives the same code as an empty answer, whereas leaving the window has a code of
    // its own.
    userLogsIn("ceshi", "wrong pin");
    EXPECT_EQ(sign("2001"), 0x0D003014);
    userAnswers(R"({"code":0,"ID":"","Password":"","Operation":"Exit"})");
    EXPECT_EQ(sign("2001"), 0x0D003021);
}

TEST_F(PlatformWindows, tellWhoSigns)
{
    const auto field = [](const char *name) {
        return ask([name](unsigned char *out, int *length) {
            return provider().OES_GetCustomField(name, reinterpret_cast<char *>(out), length);
        });
    };
    provider().OES_SetCustomField("ScanSignModel", "0");
    // Emptied first, so that what is read below can only come from the login.
    provider().OES_SetCustomField("PersionId", "");
    userLogsIn("ceshi", testPin);
    EXPECT_EQ(provider().OES_PlatformGetAuth(), 0);
    EXPECT_EQ(field("PersionId") + field("PersionName"), "ceshi测试账号");
    EXPECT_EQ(field("UkeySignCertSN"), "测试账号");
    userAnswers("");
    EXPECT_EQ(provider().OES_PlatformGetAuth(), 0) << "he is known by now";
    // The length is given because the text contains zeros: 4 bytes of number, a zero, 27 bytes of
    // name and two zeros make 34.
    EXPECT_EQ(ask([](unsigned char *out, int *length) { return provider().OES_GetSealList(out, length); }),
        QByteArray("2001\0测试单位财务专用章\0\0", 34));
}

TEST(SigningTime, isNeverBeforeASealThatWasJustMade)
{
    const auto seconds = [] { return QDateTime::currentDateTime().toSecsSinceEpoch(); };
    const int64_t before = seconds();
    // Waits for a new second to begin, so that the two times taken below most likely fall into the
    // same one. Their fixed width makes the comparison of text one of time.
    while (seconds() == before) { }
    const QByteArray made = QDateTime::currentDateTimeUtc().toString("yyyyMMddhhmmss").toLatin1() + 'Z';
    EXPECT_GE(ask([](unsigned char *out, int *n) { return provider().OES_GetSignDateTime(out, n); }), made);
}

TEST_F(PlatformWindows, makeASealOfHandwriting)
{
    const QByteArray seal = sealOf("1001");
    const QByteArray picture = ask([&seal](unsigned char *out, int *length) {
        return provider().OES_GetSealImage(IN(seal), 0, out, length, nullptr, nullptr);
    });
    userAnswers(R"({"code":0,"imageData":")" + picture.toBase64()
        + R"(","width":"30","height":"20","SubjectID":"UK00000001","PIN":")" + testPin
        + R"(","UKeyOrAccount":"UkeyUser","Operation":"Determine"})");
    // In the first call all pointers are null and only the lengths come back.
    std::array<QByteArray, 13> texts;
    std::array<char *, 13> out{};
    std::array<int, 13> n{};
    const auto call = [&] {
        return provider().OES_HandWrite(out[0], &n[0], out[1], &n[1], out[2], &n[2], out[3], &n[3], out[4],
            &n[4], out[5], &n[5], out[6], &n[6], out[7], &n[7], out[8], &n[8], out[9], &n[9], out[10], &n[10],
            out[11], &n[11], out[12], &n[12]);
    };
    ASSERT_EQ(call(), 0);
    userAnswers("");
    for (size_t i = 0; i < texts.size(); ++i) {
        // One byte more than reported keeps each text terminated. The pointer is taken after
        // fill(), which may move the memory.
        texts[i].fill('\0', n[i] + 1);
        out[i] = texts[i].data();
    }
    ASSERT_EQ(call(), 0) << "the second call hands out what the first one made";
    EXPECT_STREQ(texts[1].constData(), "手写签名");
    EXPECT_STREQ(texts[5].constData(), "30");
    EXPECT_STREQ(texts[11].constData(), "3");
    // Drops that extra zero, since this text goes on as the seal's number and has to match
    // exactly.
    texts[0].chop(1);
    EXPECT_EQ(verify(QByteArray::fromBase64(texts[12]), digest, signWith(texts[0], digest)), 0);
}
