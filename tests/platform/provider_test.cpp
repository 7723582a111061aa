// What the seal provider answers besides signatures.
#include <thread>

#include <QFile>
#include <QSize>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "base/KWXmlConfig.h"
#include "platform/softseal/SoftSeal.h"
#include "seal/format/yCertificate.h"
#include "tests/platform/provider.h"

// The provider answers with id and name in turn, a zero byte after each and one more at the end.
// Splitting at the zeros therefore leaves two empty items last: three seals give 3 * 2 + 2 = 8
// items, and no seals give just the two empty ones.
static QList<QByteArray> seals()
{
    return ask([](unsigned char *out, int *length) {
        return provider().OES_GetSealList(out, length);
    }).split('\0');
}

static QByteArray message(unsigned int code)
{
    return ask(
        [code](unsigned char *out, int *length) { return provider().OES_GetErrMessage(code, out, length); });
}

static int choose(const char *account, const char *pin)
{
    return provider().OES_SetUSerLoginMessage(account, pin, "1", "");
}

TEST(Provider, listsTheSealsOfEverybodyOrOfTheChosen)
{
    EXPECT_EQ(seals(),
        QList<QByteArray>(
            { "1001", "测试单位公章", "1002", "测试单位合同专用章", "2001", "测试单位财务专用章", "", "" }));
    // A choice that succeeds narrows the list to the seals of that account.
    EXPECT_EQ(choose("ceshi", testPin), 0);
    EXPECT_EQ(seals(), QList<QByteArray>({ "2001", "测试单位财务专用章", "", "" }));
    // After a failed choice the list is empty; it falls back neither to the account chosen before
    // nor to everybody's seals.
    EXPECT_EQ(choose("ceshi", "wrong pin"), 0x0D003014);
    EXPECT_EQ(seals(), QList<QByteArray>({ "", "" })) << "nobody's until the choice ends";
    // The choice is state of the provider, which the tests of this process share, so it has to be
    // ended before the next one counts seals.
    EXPECT_EQ(provider().OES_SetUSerLoginMessage("", "", "", ""), 0);
    EXPECT_EQ(seals().size(), 8);
}

TEST(Provider, forgetsThePinWithTheLogIn)
{
    // Asks for the pin alone and passes null for every other output. The cast is needed because
    // ask() works with unsigned bytes.
    const auto pin = [] {
        return ask([](unsigned char *out, int *length) {
            return provider().OES_GetUSerLoginMessage(
                nullptr, nullptr, reinterpret_cast<char *>(out), length, nullptr, nullptr, nullptr, nullptr);
        });
    };
    EXPECT_EQ(choose("ceshi", testPin), 0);
    EXPECT_EQ(pin(), testPin);
    provider().OES_Logout();
    EXPECT_EQ(pin(), "");
    EXPECT_EQ(choose("ceshi", testPin), 0);
    // A wrong pin must also wipe the right one remembered from the log-in before it, not only fail
    // itself.
    EXPECT_NE(choose("ceshi", "wrong pin"), 0);
    EXPECT_EQ(pin(), "");
    EXPECT_EQ(choose("", ""), 0);
}

TEST(Provider, showsASeal)
{
    const QByteArray seal = sealOf("1002");
    int width = 0, height = 0;
    const QByteArray picture = ask([&](unsigned char *out, int *length) {
        return provider().OES_GetSealImage(IN(seal), 0, out, length, &width, &height);
    });
    // The escape ends after 89 because P is no hex digit, so this is the byte 0x89 followed by
    // "PNG".
    EXPECT_TRUE(picture.startsWith("\x89PNG"));
    EXPECT_EQ(QSize(width, height), QSize(40, 40));
    // A caller takes what it wants.
    const auto name = [&](unsigned char *out, int *length) {
        return provider().OES_GetSealInfo(IN(seal), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
            nullptr, nullptr, out, length, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
            nullptr, nullptr, nullptr, nullptr, nullptr);
    };
    EXPECT_EQ(ask(name), "测试单位合同专用章");
    // The picture alone is not a seal. It is refused even though no output is asked for, so the
    // data is checked before anything is filled in.
    EXPECT_EQ(provider().OES_GetSealInfo(IN(picture), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                  nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                  nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
        0x0D003009);
}

// Each certificate takes four items, with its id first and its holder second, and two empty items
// end the list as they do for the seals.
static QList<QByteArray> certificates()
{
    return ask([](unsigned char *out, int *length) {
        return provider().OESV4_GetCertList(nullptr, out, length);
    }).split('\0');
}

TEST(Provider, listsWhatComesFromWhereTheUserWantsIt)
{
    const QTemporaryDir home;
    const QByteArray before = qgetenv("XDG_DATA_HOME");
    // The settings are written below a temporary folder, so the ones of the user who runs the
    // tests stay as they are. The old value comes back at the end.
    qputenv("XDG_DATA_HOME", QFile::encodeName(home.path()));
    const QByteArray key = "测试用户", account = "测试账号";
    // Source "1" leaves out seal 2001, and "2" shows the same seals as "0" but names the account's
    // holder first. A value that is none of the known ones works like "0".
    const struct {
        const char *source;
        QByteArrayList seals, holders;
    } cases[] = {
        { "0", { "1001", "1002", "2001" }, { key, account } },
        { "1", { "1001", "1002" }, { key, account } },
        { "2", { "1001", "1002", "2001" }, { account, key } }, // the server has the seals of keys, too
        { "of old", { "1001", "1002", "2001" }, { key, account } },
    };
    // Takes every step-th item from first on and stops at the first empty one, which is the end
    // mark. With 0 and 2 it picks the ids of the seals, with 1 and 4 the holders of the
    // certificates.
    const auto every = [](const QByteArrayList &list, int first, int step) {
        QByteArrayList found;
        for (int i = first; i < list.size() && !list[i].isEmpty(); i += step)
            found += list[i];
        return found;
    };
    for (const auto &row : cases) {
        for (const char *name : { "SourceSeal", "SourceCert" })
            ASSERT_EQ(platformSettings().setValue("Global", name, row.source), KWXmlConfig::NoError);
        EXPECT_EQ(every(seals(), 0, 2), row.seals) << row.source;
        EXPECT_EQ(every(certificates(), 1, 4), row.holders) << row.source; // each has two
    }
    // Source "1" would hide seal 2001, so finding exactly that one below shows that the log-in
    // outranks the setting.
    platformSettings().setValue("Global", "SourceSeal", "1");
    EXPECT_EQ(choose("ceshi", testPin), 0);
    EXPECT_EQ(every(seals(), 0, 2), QByteArrayList{ "2001" }) << "who has logged in goes first";
    EXPECT_EQ(every(certificates(), 1, 4), QByteArrayList{ account });
    EXPECT_EQ(choose("", ""), 0);
    qputenv("XDG_DATA_HOME", before);
}

TEST(Provider, signsPlainlyWithACertificateOfItsList)
{
    const QByteArray digest(32, 'd'), other(32, 'o');
    const QList<QByteArray> list = certificates();
    ASSERT_EQ(list.size(), 4 * 2 + 2) << "two of the key, and two of the account behind them";
    EXPECT_EQ(list[1], "测试用户");
    const QByteArray der = ask([&list](unsigned char *out, int *length) {
        return provider().OESV4_GetCertById(nullptr, IN(list[0]), out, length);
    });
    yCertificate certificate;
    ASSERT_TRUE(certificate.open(der));
    // In X.509 the first two usage bits are digital signature and non-repudiation, 0x80 + 0x40 =
    // 0xC0.
    EXPECT_EQ(certificate.getKeyUsage(), "Digital Signature,Non-Repudiation(C0)");

    logIn();
    const QByteArray value = ask([&](unsigned char *out, int *length) {
        return provider().OESV4_RawSign(nullptr, IN(list[0]), nullptr, 0, IN(digest), out, length);
    });
    EXPECT_EQ(provider().OESV4_Verify(nullptr, IN(digest), IN(value), 0), 0);
    EXPECT_EQ(provider().OESV4_Verify(nullptr, IN(other), IN(value), 0), 0x0D003016);
    // OpenSSL reads the value as DER and finds the object identifier for SM2 signed data, so the
    // value is a message of that standard form and not a bare signature.
    EXPECT_TRUE(openssl("asn1parse -inform DER", value).contains("1.2.156.10197.6.1.4.2.2"));
    EXPECT_EQ(provider().OES_CancelSeal(IN(value)), 0);
    // The same value that could just be cancelled is refused once another subject is current. The
    // null afterwards takes that choice back for the tests that follow.
    provider().OES_SetCurrentUKey("ceshi");
    EXPECT_EQ(provider().OES_CancelSeal(IN(value)), 2502) << "another subject's";
    provider().OES_SetCurrentUKey(nullptr);
}

TEST(Provider, refusesToSignWhileLocked)
{
    const QByteArray digest(32, 'd'), wrong = "111111", id = "1001", unknown = "9";
    // Only the code matters here, so the bytes that ask() returns are dropped.
    const auto sign = [&digest](const QByteArray &seal) {
        int code = 0;
        ask(
            [&](unsigned char *out, int *length) {
                return provider().OESV4_Sign(nullptr, IN(seal), nullptr, 0, IN(digest), out, length);
            },
            &code);
        return code;
    };
    provider().OES_Logout();
    // The wrong pin leaves nobody logged in, and signing with an existing seal then answers with
    // the same code as the failed log-in.
    EXPECT_EQ(provider().OES_Login(IN(wrong)), 0x0D003014);
    EXPECT_EQ(sign(id), 0x0D003014);
    // An id that belongs to no seal gets a code of its own, so the seal is looked up before the
    // log-in is judged.
    EXPECT_EQ(sign(unknown), 0x0D00300D);
}

TEST(Provider, makesNoSignatureThatItWouldRefuse)
{
    const QByteArray digest(32, 'd'), id = "1001", longAgo = "20010101000000Z";
    int length = 0;
    logIn();
    // The output is null, so this is only the question for the length, and it is refused already.
    // The code is the one that verifying gives for a seal used outside its period.
    EXPECT_EQ(provider().OES_Sign(IN(id), nullptr, 0, IN(digest), nullptr, 0, IN(longAgo), nullptr, &length),
        0x0D003017);
}

TEST(Provider, makesASealThatSignsAtOnce)
{
    const QByteArray digest(32, 'd'), seal = sealOf("1001");
    const QByteArray picture = ask([&seal](unsigned char *out, int *length) {
        return provider().OES_GetSealImage(IN(seal), 0, out, length, nullptr, nullptr);
    });
    logIn();
    // The seal contains the picture, so the buffer is the picture's size plus 4096 bytes for the
    // rest. Both buffers are cut to the reported lengths afterwards.
    QByteArray made(picture.size() + 4096, '\0'), id(64, '\0');
    int madeLength = 0, idLength = 0;
    // ask() handles one output, but this entry has two, the seal and its id, so the two calls are
    // made by hand: first with null for the lengths, then with the buffers.
    const auto make = [&](void *out, void *outId) {
        return provider().OES_MakeSealData("签名", IN(picture), 30, 20, "PNG",
            static_cast<unsigned char *>(out), &madeLength, static_cast<unsigned char *>(outId), &idLength);
    };
    ASSERT_EQ(make(nullptr, nullptr), 0);
    ASSERT_EQ(make(made.data(), id.data()), 0);
    made.truncate(madeLength);
    id.truncate(idLength);
    // The new id is used for signing without being stored or listed first.
    EXPECT_EQ(verify(made, digest, signWith(id, digest)), 0);
    EXPECT_FALSE(seals().contains(id)) << "it goes with the process";
}

TEST(Provider, turnsAPictureIntoASealOnce)
{
    SoftSealEntry picture;
    ASSERT_TRUE(SoftSeal::instance().seal("1001", &picture));
    // A copy of seal 1001 under a new id, marked as a plain picture by type 1 and put into the
    // store for the provider to find.
    picture.esID = "3001";
    picture.sealDataType = 1;
    ASSERT_TRUE(SoftStore().writeSeal(picture));
    EXPECT_FALSE(seals().contains("3001"));
    // The same store gives different lists depending on the file type, so the type has to be set
    // back to 0 before going on.
    provider().OES_SetFileType(4);
    EXPECT_TRUE(seals().contains("3001")) << "PDF takes pictures";
    provider().OES_SetFileType(0);

    logIn();
    // Returns the id of the seal made from the picture, not the seal itself; sealOf() fetches that
    // by the id.
    const auto convert = [](const char *id, int *code = nullptr) {
        return ask(
            [id](unsigned char *out, int *length) {
                return provider().OES_CommonSeal2GMSeal(id, reinterpret_cast<char *>(out), length, nullptr,
                    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                    nullptr, nullptr, nullptr);
            },
            code);
    };
    const QByteArray digest(32, 'd'), made = convert("3001");
    // Converting the same picture twice gives the same id, so no second seal is made while the
    // first is still held.
    EXPECT_EQ(convert("3001"), made);
    EXPECT_EQ(verify(sealOf(made), digest, signWith(made, digest)), 0);
    int code = 0;
    convert("1001", &code);
    EXPECT_EQ(code, 0x0D003009) << "it is no picture";

    SoftSealEntry customers;
    // A hundred further seals push out the converted one, because only a limited number of made
    // seals is held.
    for (int i = 0; i < 100; ++i)
        ASSERT_EQ(SoftSeal::instance().makeSeal({}, 3, "签名", picture.picture, 30, 20, &customers), SoftOk);
    EXPECT_FALSE(SoftSeal::instance().seal(made, &picture)) << "a long day would fill the memory";
    // Once its seal has been dropped, the picture is converted anew, and the result signs and
    // verifies like the first.
    const QByteArray again = convert("3001");
    EXPECT_EQ(verify(sealOf(again), digest, signWith(again, digest)), 0);
}

TEST(Provider, digests)
{
    // Returns the digest in hex, or the error code in hex when refused. The two can't be confused:
    // a code such as d003011 has 7 digits, and the shortest digest here, MD5, has 32.
    const auto digest = [](const QByteArray &method) {
        const QByteArray data = "abc";
        int code = 0;
        const QByteArray result = ask(
            [&](unsigned char *out, int *length) {
                return provider().OES_Digest(IN(data), IN(method), out, length);
            },
            &code);
        return code ? QByteArray::number(code, 16) : result.toHex();
    };
    // The method may be given as an object identifier, here the one of SM3, or by name as below,
    // in either case of letters. The expected values are the well-known digests of "abc".
    EXPECT_EQ(
        digest("1.2.156.10197.1.401"), "66c7f0f462eeedd9d1f2d46bdc10e4e24167c4875cf2f7a2297da02b8f4ba8e0");
    EXPECT_EQ(digest("sm3"), digest("SM3"));
    EXPECT_EQ(digest("SHA-1"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(digest("MD5"), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(digest("1.2.3"), "d003011");
}

TEST(Provider, explainsEveryCode)
{
    EXPECT_EQ(message(0x0D003014), "密码错误");
    // This code differs from the one above only in its top digit, and both must give the same
    // text.
    EXPECT_EQ(message(0x1D003014), "密码错误");
    EXPECT_EQ(message(409), "12051_无法确认证书的状态");
    // A code without a text of its own is quoted in the message, so the user has something to pass
    // on.
    EXPECT_TRUE(message(12345).contains("12345"));
}

TEST(Provider, servesThreadsAtOnce)
{
    // The log-in belongs to the provider and not to a thread, so one before the start serves all
    // four.
    logIn();
    std::vector<std::thread> threads;
    // Seal 1001 is given twice so that two threads use the same seal at once, and 2001 brings in a
    // second subject.
    for (const char *id : { "1001", "1002", "1001", "2001" })
        threads.emplace_back([id] {
            for (int i = 0; i < 10; ++i) {
                // The digest changes with each round, from 'a' to 'j', so a value mixed up with
                // that of another round would not verify.
                const QByteArray digest(32, char('a' + i));
                EXPECT_EQ(verify(sealOf(id), digest, signWith(id, digest)), 0);
            }
        });
    for (std::thread &thread : threads)
        thread.join();
}
