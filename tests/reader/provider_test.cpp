#include <gtest/gtest.h>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "document/SealRecords.h"

class Providers : public testing::Test {
protected:
    IKWOESManager *manager = kwGlobal()->oesManager();
    stOESInfo *provider = manager->providerByName("ymarkcloud");

    void SetUp() override { ASSERT_NE(provider, nullptr); }
};

TEST_F(Providers, listSealsAndHandThemOut)
{
    EXPECT_EQ(manager->loadProviders(), 0);
    manager->setAppKey("密钥");
    ASSERT_TRUE(manager->loadSealList());
    EXPECT_EQ(manager->getCustomField("AppKey"), "密钥");
    ASSERT_EQ(provider->seals.size(), 2);
    EXPECT_EQ(provider->seals[1].second, "合同章");

    KWOESSealData seal;
    ASSERT_TRUE(manager->getSealDataById("1002", &seal, provider));
    EXPECT_EQ(seal.sealId, "1002");
    EXPECT_EQ(seal.sealName, "合同章");
    EXPECT_EQ(seal.sealData, "seal data");
    EXPECT_TRUE(seal.sealImage.startsWith("\x89PNG")) << "whatever the provider draws";
    EXPECT_EQ(seal.widthMM, 40);
    EXPECT_EQ(seal.heightMM, 30);
    EXPECT_FALSE(manager->getSealDataById("no", &seal, provider));
    EXPECT_EQ(seal.sealId, "1002") << "a failure leaves the record alone";
}

TEST_F(Providers, loginAndMissingEntries)
{
    EXPECT_FALSE(manager->loginProvider("000000"));
    EXPECT_EQ(manager->errorMessage(manager->lastErrorCode(), provider->oesEntries), "密码错误");
    EXPECT_TRUE(manager->loginProvider("123456"));
    manager->logoutProvider();

    EXPECT_EQ(manager->accountList(1, provider), QStringList({ "UK1", "UK2" }));
    EXPECT_EQ(manager->accountList(2, provider), QStringList());
    EXPECT_FALSE(manager->hasCertificates());
    KWOESTexts texts;
    EXPECT_FALSE(manager->handWrite(provider, &texts));
    EXPECT_FALSE(manager->authorizePlatform(nullptr));
    EXPECT_EQ(manager->loadPlatformSeals(provider), 0);
    EXPECT_EQ(manager->providerByName("none"), nullptr);
}

TEST_F(Providers, passwordsOfKeysAreRememberedUntilForgotten)
{
    const QString one = "test:1", other = "test:2";
    EXPECT_TRUE(manager->setRememberedKeyPassword(one, "暗号"));
    EXPECT_EQ(manager->rememberedKeyPassword(one), "暗号");
    EXPECT_EQ(manager->rememberedKeyPassword(other), "");
    EXPECT_TRUE(manager->setRememberedKeyPassword(one, ""));
    EXPECT_EQ(manager->rememberedKeyPassword(one), "");
}
