// Seals are read back as they were built, and picture-only ones from the platform's replies.
#include <memory>

#include <gtest/gtest.h>

#include "base/platform/PlatformHost.h"
#include "base/platform/PluginManager.h"
#include "seal/format/ESealGM.h"
#include "seal/format/SESeal.h"
#include "seal/format/eSealUnKnown.h"

// The time comes from the caller because the two seal versions write years differently.
// signedValue is left out, as it belongs to the second part of the building.
static stSealBuildData description(const char *time)
{
    stSealBuildData data;
    data.esID = "1001";
    data.name = "公章";
    data.createDate = data.validStart = data.validEnd = time;
    data.certList = { "first", "second" };
    data.pictureType = "png";
    // The size is given because the text holds a zero byte, at which a plain literal would end:
    // one byte, three letters, 0 and 1 make 6.
    data.pictureData = std::string("\x89PNG\0\1", 6);
    data.pictureWidth = 40;
    data.pictureHeight = 200;
    data.cert = "maker";
    data.signatureAlgorithm = "1.2.156.10197.1.501";
    return data;
}

// Of the platform that the plug-in serves.
struct Manager : PluginManager {
    int getPlugin(const char *, IPlugin **) override { return 1; }
    int registerPlugin(IPlugin *) override { return 0; }
    int unregisterPlugin(IPlugin *) override { return 0; }
    void writeLog(QString) override { }
    // Kept so that a test can see what verify() reported to the host.
    void setLastError(int code) override { lastError = code; }

    int lastError = 0;
};

// Builds a seal in its two steps, reads the bytes into a new object through ESealGM and compares
// that with the description.
static void expectReadBack(SESeal &&built, const char *time, int kind)
{
    stSealBuildData data = description(time);
    // BuildSealData() needs the part that BuildPreSealData() makes, and answers 1 without it.
    EXPECT_EQ(built.BuildSealData(&data), 1) << "before its first part";
    ASSERT_EQ(built.BuildPreSealData(&data), 0);
    // The signature is set after the first part is built, so the second step must take it from the
    // description it is given.
    data.signedValue = "signature";
    ASSERT_EQ(built.BuildSealData(&data), 0);
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(QByteArray::fromStdString(built.getData())));
    ASSERT_TRUE(seal);
    EXPECT_EQ(seal->getSealDataType(), kind);
    EXPECT_TRUE(seal->isGMSeal());
    // The last of the three is not in the description; the builder puts it in.
    EXPECT_EQ(seal->getEsID() + seal->getName() + seal->getVid(), "1001公章ymarkcloud");
    EXPECT_EQ(seal->getCertList(), QList<std::string>({ "first", "second" }));
    EXPECT_EQ(seal->getPictureData(), data.pictureData);
    EXPECT_EQ(seal->getPictureWidth(), 40);
    EXPECT_EQ(seal->getPictureHeight(), 200);
    // Both spellings of the time that the tests pass mean this moment in UTC.
    EXPECT_EQ(seal->getValidEnd(), QDateTime(QDate(2026, 5, 4), QTime(3, 2, 1), Qt::UTC));
    EXPECT_EQ(seal->getCert() + seal->getSignature(), "makersignature");
    Manager manager;
    setHost(&manager);
    // "maker" is no certificate, so verify() must return this code and also hand it to the host.
    EXPECT_EQ(seal->verify(), eSeal::MakerUnreadable);
    // The manager lives on this function's stack, so the host must let go of it before the
    // function returns.
    setHost(nullptr);
    EXPECT_EQ(manager.lastError, eSeal::MakerUnreadable);
}

TEST(Seals, areReadBackAsTheyWereBuilt)
{
    expectReadBack(eSealGMv2(), "260504030201Z", SEAL_GMT_0031);
    expectReadBack(eSealGMv4(), "20260504030201Z", SEAL_GBT_38540);
}

TEST(Seals, lastIntoThe2050s)
{
    // In a seal a two-digit 55 must mean 2055, although the element reader takes 60 as 1960.
    stSealBuildData data = description("551231000000Z");
    eSealGMv2 seal;
    ASSERT_EQ(seal.BuildPreSealData(&data), 0);
    ASSERT_EQ(seal.BuildSealData(&data), 0);
    EXPECT_EQ(seal.getValidEnd().toUTC().date(), QDate(2055, 12, 31));
}

TEST(Seals, mayHaveTheirNamesInGbk)
{
    stSealBuildData data = description("20260504030201Z");
    // These are the two characters in GBK, two bytes each; getName() must return them in UTF-8.
    data.name = "\xb9\xab\xd5\xc2";
    eSealGMv4 seal;
    ASSERT_EQ(seal.BuildPreSealData(&data), 0);
    ASSERT_EQ(seal.BuildSealData(&data), 0);
    EXPECT_EQ(seal.getName(), "公章");
}

TEST(Seals, ofOtherVersionsAndNamesAreRefused)
{
    stSealBuildData data = description("20260504030201Z");
    eSealGMv4 seal;
    ASSERT_EQ(seal.BuildPreSealData(&data), 0);
    ASSERT_EQ(seal.BuildSealData(&data), 0);
    const QByteArray der = QByteArray::fromStdString(seal.getData());
    // The name "ES" and the version 4, as they stand in the built seal. The search must find them,
    // or the replacements below would change nothing.
    const QByteArray header = QByteArray::fromHex("16024553020104");
    ASSERT_TRUE(der.contains(header));
    // The replacements are as long as the original, so the lengths around them still fit and the
    // refusal comes from the content: versions 5 and 0, and a name in small letters.
    for (const char *other : { "16024553020105", "16024553020100", "16026573020104" }) {
        QByteArray changed = der;
        changed.replace(header, QByteArray::fromHex(other));
        EXPECT_FALSE(ESealGM::createSealByData(changed)) << other;
    }
    EXPECT_FALSE(ESealGM::createSealByData(der + '\0')) << "what stands behind it nobody has signed";
}

TEST(PictureSeals, areFilledFromAReply)
{
    eSealUnKnown seal;
    // The answer is true for a text that is no JSON and for an empty list too, so it does not tell
    // whether a seal was filled.
    EXPECT_TRUE(seal.loadJson("none") && seal.loadJson(R"({"data":[]})"));
    EXPECT_EQ(seal.getSealDataType(), 1);
    // The number 1001 is read as a text and the text "30" as a number.
    EXPECT_TRUE(seal.loadJson(
        R"({"code":"0","data":[{"esID":1001,"name":"签名","imageData":"iVBORwAB","imageType":"png",
        "width":40,"height":"30","createDate":"2021-03-01 08:00:00","validEnd":"2021-03-01","sealDataType":"0"}]})"));
    EXPECT_EQ(seal.getEsID() + seal.getName(), "1001签名");
    EXPECT_EQ(seal.getPictureData(), std::string("\x89PNG\0\1", 6));
    EXPECT_EQ(seal.getPictureWidth() + seal.getPictureHeight(), 70);
    EXPECT_EQ(seal.getCreateDate(), QDateTime(QDate(2021, 3, 1), QTime(8, 0)));
    // A date without a time of day does not count as valid.
    EXPECT_FALSE(seal.getValidEnd().isValid());
    EXPECT_FALSE(seal.isGMSeal());
    // There is no signature here to check, and the answer is 0.
    EXPECT_EQ(seal.verify(), 0);
}
