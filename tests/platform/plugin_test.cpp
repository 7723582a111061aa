// The answers of the seal-sign plug-in.
#include <gtest/gtest.h>

#include <QFile>

#include "base/CJsonObject.h"
#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "tests/platform/provider.h"

static ISealSignPlugin &plugin() { return *getSealSignPlugin(); }

// Keeps its own copy of an answer and converts to a plain char pointer, so the result of one call
// can go straight into the next. The pointer lives no longer than the object, so a temporary
// serves only within its own call expression.
struct Text : QByteArray {
    Text(const QByteArray &text)
        : QByteArray(text)
    {
    }
    operator const char *() const { return constData(); }
};

// A key of the answer's first element; without data its code.
static Text value(const char *answer, const char *key = "ret")
{
    neb::CJsonObject reply, data;
    EXPECT_TRUE(reply.Parse(answer)) << answer;
    // A refusal carries no data, so its code comes back with "code " in front, as in "code
    // 218116104", and can't be mistaken for a value read from the data.
    return QByteArray::fromStdString(reply.Get("data", data) ? data[0](key) : "code " + reply("code"));
}

static const char user[] = "UK00000001";

TEST(SealSignPlugin, listsWhatTheStoreHolds)
{
    EXPECT_EQ(value(plugin().GetSubjectList(1), "subjectId"), user);
    EXPECT_EQ(value(plugin().GetSubjectList(2), "name"), "测试账号");
    // A name that fits nobody is no error: the code stays "0" and the list is empty. The whole
    // text is compared here because value() would look for a first element.
    EXPECT_STREQ(plugin().GetSubjectList(1, "nobody"), R"({"code":"0","data":[]})");
    EXPECT_EQ(value(plugin().GetSealList(user), "name"), "测试单位公章");
    EXPECT_EQ(value(plugin().GetSeal(user, "1002"), "sealDataType"), "2");
    EXPECT_EQ(QByteArray::fromBase64(value(plugin().GetSeal(user, "1002"), "sealDataB64")), sealOf("1002"));
    EXPECT_EQ(value(plugin().GetSeal("ceshi", "1002"), "esID"), "code 218116104") << "another subject's";

    const Text certificate = value(plugin().GetCertList(user), "signCertB64");
    EXPECT_EQ(value(plugin().ParseCert(certificate, "SubjectCN;HashalgName"), "HashalgName"), "SM3");
    EXPECT_EQ(
        value(plugin().ParseSeal(Text(sealOf("1001").toBase64()), "certList"), "certList"), certificate);
    EXPECT_EQ(value(plugin().CheckCertStatus(user, certificate, "")), "0");
    EXPECT_EQ(value(plugin().CheckCertStatus(user, certificate, "2001-01-01 00:00:00")), "410");
    EXPECT_EQ(value(plugin().CheckSealStatus(user, "1001")), "0");
}

TEST(SealSignPlugin, locksAKeyAfterManyWrongPins)
{
    const char other[] = "ceshi", locked[] = "218116121";
    // Gives "true" for the right pin and the error code otherwise. The code tells a wrong pin
    // (218116116, which is 0x0D003014) from a locked key (218116121, which is 0x0D003019); ret
    // alone would not.
    const auto answer = [&](const char *pin) {
        const Text reply(plugin().VerifyPin(other, pin));
        const Text ret = value(reply);
        return ret == "true" ? ret : value(reply, "errorCode");
    };
    const auto guess = [&](int number) {
        return answer(("guess " + QByteArray::number(number)).constData());
    };
    // Nine different wrong pins are one short of the lock.
    for (int i = 0; i < 9; ++i)
        EXPECT_EQ(guess(i), "218116116");
    EXPECT_EQ(answer(testPin), "true") << "the right one makes up for them";
    // The right pin has cleared the count, so nine wrong ones are allowed again.
    for (int i = 0; i < 9; ++i)
        EXPECT_EQ(guess(i), "218116116");
    // guess(8) has been counted already, so repeating it leaves the count at nine.
    for (int i = 0; i < 9; ++i)
        EXPECT_EQ(guess(8), "218116116") << "a remembered one tried again";
    // The tenth different wrong pin locks the key, and after that even the right one is refused.
    EXPECT_EQ(guess(9), locked);
    EXPECT_EQ(answer(testPin), locked);
    EXPECT_EQ(value(plugin().VerifyPin(user, testPin)), "true") << "another key";
    // The lock is kept in the subject's folder of the store, and removing the file lifts it. Other
    // tests use ceshi with testPin, so the key must not stay locked.
    EXPECT_TRUE(QFile::remove(qEnvironmentVariable("SOFTSEAL_STORE") + "/subjects/ceshi/wrong-pins"));
    EXPECT_EQ(answer(testPin), "true");
}

TEST(SealSignPlugin, signsAndVerifies)
{
    const Text data = QByteArray(32, 'd').toBase64(), other = QByteArray(32, 'o').toBase64();
    EXPECT_EQ(value(plugin().VerifyPin(user, "wrong pin")), "false");
    EXPECT_EQ(value(plugin().VerifyPin(user, testPin)), "true");
    for (const int kind : { 1, 3 }) {
        const Text answer(
            plugin().SignData(user, "1001", "", data, kind, "", Text(QByteArray("{}").toBase64())));
        // The kind asked for comes back as signValueType. It goes into VerifySignData with the
        // certificate and signature of the same answer, so the check needs nothing else from the
        // signer.
        const Text type = value(answer, "signValueType"), cert = value(answer, "cert"),
                   signature = value(answer, "signValue");
        EXPECT_EQ(type, QByteArray::number(kind));
        EXPECT_EQ(value(plugin().VerifySignData(cert, type, data, signature, "")), "0");
        EXPECT_EQ(value(plugin().VerifySignData(cert, type, other, signature, "")), "218116118");
    }
    EXPECT_EQ(value(plugin().CancelSign(user, "1001", testPin, "")), "0");
    // Seal 2001 belongs to ceshi, so this subject can't cancel with it, even with the right pin.
    EXPECT_EQ(value(plugin().CancelSign(user, "2001", testPin, "")), "2502");
    EXPECT_EQ(value(plugin().CancelSign(user, "1001", "wrong pin", "")), "218116116");
}

TEST(SealSignPlugin, enciphersForACertificate)
{
    const Text data = QByteArray("合同").toBase64();
    // The envelope is made for ceshi's encryption certificate, while DecryptData is given only the
    // envelope and a pin, no subject. The text is Base64 on the way in and on the way out.
    const Text envelope = value(
        plugin().EncryptData(data, "", value(plugin().GetCertList("ceshi"), "encryptCertB64"), ""));
    EXPECT_EQ(value(plugin().DecryptData(envelope, testPin)), data);
    EXPECT_EQ(value(plugin().DecryptData(envelope, "wrong pin")), "code 218116116");
}

TEST(SealSignPlugin, changesAPin)
{
    EXPECT_EQ(value(plugin().UpdatePin("ceshi", "wrong pin", "654321", 2)), "218116116");
    // The current pin is right here, so the refusal is about the new one, which has five
    // characters.
    EXPECT_EQ(value(plugin().UpdatePin("ceshi", testPin, "short", 2)), "218116101");
    EXPECT_EQ(value(plugin().UpdatePin("ceshi", testPin, "654321", 2)), "0");
    EXPECT_EQ(value(plugin().VerifyPin("ceshi", testPin)), "false");
    // Other tests use ceshi with testPin, so the old pin has to be put back.
    EXPECT_EQ(value(plugin().UpdatePin("ceshi", "654321", testPin, 2)), "0");
    EXPECT_EQ(value(plugin().VerifyPin("ceshi", testPin)), "true");
}
