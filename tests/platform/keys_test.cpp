// Keys and their PINs, in a store with two keys.
#include <thread>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "platform/pictures/StoreMaker.h"
#include "platform/softseal/SoftSeal.h"
#include "seal/format/eSeal.h"
#include "tests/platform/provider.h"

// Each test gets a new store in a temporary folder, where subject A with seal 1 opens with testPin
// and subject B with seal 2 opens with pinOfB. SoftSeal is one instance for the whole process, so
// the fixture locks it before and after each test and puts the old store back into the
// environment.
class Keys : public testing::Test {
protected:
    Keys()
    {
        qputenv("SOFTSEAL_STORE", folder.filePath("store").toUtf8());
        QStringList lines;
        QString error;
        const char description[] = R"({"subjects":[
            {"id":"A","name":"甲公司","seals":[{"esID":"1","name":"甲公司公章"}]},
            {"id":"B","name":"乙公司","seals":[{"esID":"2","name":"乙公司公章"}]}]})";
        EXPECT_TRUE(makeStore({ folder.filePath("store"), description, {}, testPin }, &lines, &error));
        // makeStore gives both subjects testPin; without this change the tests could not tell one
        // key's PIN from the other's.
        EXPECT_EQ(core.changePin("B", testPin, pinOfB), SoftOk);
        core.lock();
    }
    ~Keys() override
    {
        core.lock();
        qputenv("SOFTSEAL_STORE", before);
    }

    QString file(const char *name) const { return folder.filePath("store/subjects/B/") + name; }
    // The size of the file is the count: each wrong PIN that counts adds one byte.
    qint64 wrongPins() const { return QFile(file("wrong-pins")).size(); }
    static int logIn(const QByteArray &seal, const QByteArray &pin)
    {
        return provider().OES_LoginForSeal(IN(seal), IN(pin));
    }

    // Members are initialised before the constructor's body, so this reads the variable before the
    // body overwrites it.
    const QByteArray before = qgetenv("SOFTSEAL_STORE"), pinOfB = "135790";
    const QTemporaryDir folder;
    SoftSeal &core = SoftSeal::instance();
};

TEST_F(Keys, openWithTheirOwnPinAlone)
{
    EXPECT_EQ(logIn("2", testPin), SoftWrongPin) << "another key's";
    // testPin is right for A, but the login asked for a seal of B, so it must open neither.
    EXPECT_FALSE(core.isUnlocked("A") || core.isUnlocked("B"));
    EXPECT_EQ(logIn("2", pinOfB), SoftOk);
    EXPECT_TRUE(core.isUnlocked("B"));
    // No seal has the id 3, and a PIN that is right for B does not change that answer.
    EXPECT_EQ(logIn("3", pinOfB), SoftUnknownSeal);

    // The PINs all differ, because the same wrong one twice in a row counts once. Ten would be
    // enough to lock.
    for (int i = 0; i < 20; ++i)
        logIn("2", "wrong" + QByteArray::number(i));
    EXPECT_EQ(logIn("2", pinOfB), SoftLocked);
    EXPECT_EQ(logIn("1", testPin), SoftOk) << "the other key has nothing to do with it";
}

TEST_F(Keys, ofACopiedStoreAreNobodyElses)
{
    const QString store = folder.filePath("store");
    const auto others = QFile::ReadGroup | QFile::ExeGroup | QFile::ReadOther | QFile::ExeOther;
    ASSERT_TRUE(QFile::setPermissions(store, QFile::permissions(store) | others));
    // Called for its effect alone: reading the subjects takes the rights of group and others away
    // from the folder again.
    core.subjects(0);
    EXPECT_FALSE(QFile::permissions(store) & others);
}

TEST_F(Keys, sayWhenFewTriesAreLeft)
{
    const auto said = [&](const char *pin) { return core.errorText(unsigned(core.unlock("B", pin))); };
    QByteArray last;
    // Ten wrong PINs lock the key. These six leave four tries, which is not yet worth a warning;
    // the seventh leaves three.
    for (const char *pin : { "a", "b", "c", "d", "e", "f" })
        EXPECT_EQ(said(pin), "密码错误");
    EXPECT_EQ(said("g"), "密码错误，再输错 3 次，钥匙将被锁定");
    EXPECT_EQ(said("g"), "密码错误，再输错 3 次，钥匙将被锁定") << "the same one again counts once";
    // The right PIN sets the count back. Otherwise "h" would be the eighth wrong one and the text
    // would speak of two tries.
    EXPECT_EQ(core.unlock("B", pinOfB), SoftOk);
    EXPECT_EQ(said("h"), "密码错误");
}

// No PIN opens them, and none is to blame.
TEST_F(Keys, thatAreMissingOrCutOffNeedTheirBackup)
{
    QFile keys(file("keys.pem"));
    const QString backup = file("backup");
    ASSERT_TRUE(keys.copy(backup));
    // A file cut in half, then an empty one. The right and the wrong PIN get the same answer, and
    // neither is counted, as the check of wrongPins below shows.
    for (const qint64 size : { keys.size() / 2, qint64(0) }) {
        ASSERT_TRUE(keys.resize(size));
        for (const QByteArray &pin : { pinOfB, QByteArray("wrong") })
            EXPECT_EQ(core.unlock("B", pin), SoftKeysDamaged);
    }
    ASSERT_TRUE(keys.remove());
    EXPECT_EQ(core.unlock("B", pinOfB), SoftKeysDamaged);
    ASSERT_TRUE(QFile::copy(backup, keys.fileName()) && keys.open(QIODevice::ReadWrite));
    char letter = 0; // of the first key
    // Reading the letter moves the position on by one, so a second seek is needed to write over
    // that same letter.
    ASSERT_TRUE(keys.seek(300) && keys.getChar(&letter) && keys.seek(300));
    ASSERT_TRUE(keys.putChar(letter == 'A' ? 'B' : 'A') && keys.flush());
    EXPECT_EQ(core.unlock("B", pinOfB), SoftKeysDamaged) << "the others still open";
    // This login names no seal. The damage to B's keys is reported rather than the PIN being wrong
    // for A.
    EXPECT_EQ(provider().OES_Login(IN(pinOfB)), SoftKeysDamaged) << "though it does not open those of A";
    ASSERT_TRUE(keys.remove());
    EXPECT_EQ(core.unlock("A", testPin), SoftOk);
    EXPECT_EQ(wrongPins(), 0);
    ASSERT_TRUE(QFile::copy(backup, keys.fileName()));
    EXPECT_EQ(core.unlock("B", pinOfB), SoftOk);
}

// The subject has come from a store with a maker of its own.
TEST_F(Keys, ofASecondStoreMakeSealsInTheNameOfTheirMaker)
{
    QStringList lines;
    QString error;
    const QString other = folder.filePath("other"), subject = "/subjects/UK00000001";
    // Without a description the store gets the subject UK00000001, which is then moved into the
    // store under test.
    ASSERT_TRUE(makeStore({ other, {}, {}, testPin }, &lines, &error));
    ASSERT_TRUE(QDir().rename(other + subject, folder.filePath("store") + subject));
    ASSERT_EQ(core.unlock("UK00000001", testPin), SoftOk);
    const QByteArray png = SoftStore().seals("UK00000001").value(0).picture, digest(32, 'd');
    SoftSealEntry made;
    // The subject's key opens, but this store does not know its maker yet. The same call succeeds
    // once the maker's certificate is in trust/makers and its root in trust.
    EXPECT_EQ(core.makeSeal("UK00000001", 3, "签名", png, 30, 20, &made), eSeal::MakerRefused);
    const QString trust = folder.filePath("store/trust/");
    ASSERT_TRUE(QFile::copy(other + "/maker.pem", trust + "makers/other.pem"));
    ASSERT_TRUE(QFile::copy(other + "/root.pem", trust + "other.pem"));
    ASSERT_EQ(core.makeSeal("UK00000001", 3, "签名", png, 30, 20, &made), SoftOk);
    QByteArray value;
    EXPECT_EQ(core.sign(made.esID, "{}", digest, {}, &value), SoftOk);
}

TEST_F(Keys, lockAlsoWhenManyPinsAreTriedAtOneMoment)
{
    std::vector<std::thread> threads;
    std::atomic<int> tried{ 0 };
    for (int i = 0; i < 40; ++i)
        threads.emplace_back(
            [&, i] { tried += core.unlock("B", "wrong" + QByteArray::number(i)) == SoftWrongPin; });
    for (std::thread &thread : threads)
        thread.join();
    // Of the 40 tries nine are told that the PIN is wrong; the tenth and the 30 after it get
    // another answer. Tries on a locked key add nothing, so the count stays at ten.
    EXPECT_EQ(tried, 9) << "the tenth locks";
    EXPECT_EQ(wrongPins(), 10);
    EXPECT_EQ(core.unlock("B", pinOfB), SoftLocked);
}

TEST_F(Keys, ofOlderStoresAreThreeFilesUntilTheirPinChanges)
{
    QFile keys(file("keys.pem"));
    ASSERT_TRUE(keys.open(QIODevice::ReadOnly));
    // keys.pem holds three keys one after the other, each closed by this line. The loop cuts the
    // text behind each such line and writes the pieces in the order sign, encrypt, maker.
    const char end[] = "-----END ENCRYPTED PRIVATE KEY-----\n";
    QByteArray rest = keys.readAll();
    for (const char *name : { "sign.key", "encrypt.key", "maker.key" }) {
        const int length = rest.indexOf(end) + int(strlen(end));
        QFile one(file(name));
        ASSERT_TRUE(one.open(QIODevice::WriteOnly) && one.write(rest.left(length)) == length);
        rest.remove(0, length);
    }
    ASSERT_TRUE(rest.isEmpty() && keys.remove());

    EXPECT_EQ(core.unlock("B", pinOfB), SoftOk);
    // A refused new PIN changes nothing, so the next change still starts from pinOfB.
    EXPECT_EQ(core.changePin("B", pinOfB, "short"), SoftBadArgument);
    EXPECT_EQ(core.changePin("B", pinOfB, "new one"), SoftOk);
    EXPECT_FALSE(QFile::exists(file("sign.key"))) << "the old PIN would still open it";
    EXPECT_EQ(core.unlock("B", pinOfB), SoftWrongPin);
    EXPECT_EQ(core.unlock("B", "new one"), SoftOk);
}

TEST_F(Keys, areNeededToWithdrawASeal)
{
    const QByteArray digest(32, 'd');
    ASSERT_EQ(logIn("2", pinOfB), SoftOk);
    const QByteArray value = signWith("2", digest);
    EXPECT_EQ(provider().OES_CancelSeal(IN(value)), SoftOk);
    provider().OES_Logout();
    EXPECT_EQ(provider().OES_CancelSeal(IN(value)), SoftWrongPin) << "nobody is there to type it";
    ASSERT_EQ(logIn("1", testPin), SoftOk);
    // Seal 2 belongs to B, and only A has logged in since the logout.
    EXPECT_EQ(provider().OES_CancelSeal(IN(value)), SoftWrongPin) << "another key's";
}
