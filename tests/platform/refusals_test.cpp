// Each thing that can be wrong with a signed value is refused for its own reason.
#include <gtest/gtest.h>

#include <QFile>

#include "platform/softseal/Certificates.h"
#include "platform/softseal/SealMaker.h"
#include "platform/softseal/SignedValue.h"
#include "tests/platform/provider.h"

static const QByteArray digest(32, 'd');

// Everything that goes into one signed value; a case changes some of it.
struct Making {
    int sealDataType;
    Issuer authority, stranger; // the second one is not trusted
    KeyPtr makerKey = newSm2Key(), signerKey = newSm2Key();
    QByteArray maker, signer, listed;
    // Members are initialised in the order of their declaration, so now has to come first: the
    // seal runs from five days before it to five days after, and the signing time is now itself.
    QDateTime now = QDateTime::currentDateTime(), from = now.addDays(-5), to = now.addDays(5), time = now;
    QByteArray asked = digest, otherSeal;
    bool makesSeals = true; // stands on the list of those who may

    explicit Making(int type)
        : sealDataType(type)
        , authority(trusted())
        , stranger(newAuthority())
    {
        // The seal lists the very certificate that signs, and maker and signer have the same
        // trusted authority, so an unchanged Making verifies with 0.
        maker = issue(makerKey, authority);
        signer = listed = issue(signerKey, authority);
    }

    static Issuer newAuthority()
    {
        // The authority has no issuer above it: the issuer handed over has an empty certificate
        // and the same key, so the certificate is signed with its own key.
        const KeyPtr key = newSm2Key();
        return { makeCertificate({ "测试根", "测试", "keyCertSign", true }, key, { {}, key }), key };
    }
    static const Issuer &trusted()
    {
        // Made once for the whole run, so every case shares one trusted root and its file is
        // written a single time.
        static const Issuer authority = [] {
            const Issuer made = newAuthority();
            trust("authority.pem", made.certificate);
            return made;
        }();
        return authority;
    }
    static void trust(const char *name, const QByteArray &certificate)
    {
        // Opening for writing empties an existing file, so a second call with the same name
        // replaces the certificate.
        QFile file(qEnvironmentVariable("SOFTSEAL_STORE") + "/trust/" + name);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(certificateToPem(certificate)) >= 0);
    }
    static QByteArray issue(const KeyPtr &key, const Issuer &issuer)
    {
        return makeCertificate({ "某人", "测试", "digitalSignature" }, key, issuer);
    }

    // Builds the seal, signs with it and returns the provider's verdict. The seal is signed with
    // sealKey, while the certificate inside it stays the maker's, so passing another key makes a
    // seal that its maker did not sign.
    int verify(const KeyPtr &sealKey)
    {
        SoftSealEntry seal;
        seal.esID = "7";
        seal.name = "公章";
        seal.picture = "\x89PNG";
        seal.sealDataType = sealDataType;
        seal.widthMM = 200; // would be negative as one octet
        seal.heightMM = 40;
        seal.from = from;
        seal.to = to;
        EXPECT_TRUE(buildSeal(listed, maker, sealKey, &seal));
        EXPECT_EQ(seal.widthMM, 200);
        const QByteArray value = signWithSeal(seal, { signer, signerKey }, "{}", digest, time);
        // The list is rewritten on each call, with an empty certificate when the maker should not
        // be on it. Otherwise the maker of an earlier case would stay there.
        trust("makers/maker.pem", makesSeals ? maker : QByteArray());
        // The member functions of the same name hide the global one, so the colons are needed.
        const int code = ::verify(otherSeal.isEmpty() ? seal.data : otherSeal, asked, value);
        // The plug-in must agree with the direct call. It isn't handed a seal, so when otherSeal
        // is set it has nothing to object to and must answer that all is well.
        const bool good = callOes("OES_Verify", asked.toBase64(), value.toBase64(), 1)
            == R"({"oes_code":0,"result":0})";
        EXPECT_EQ(good, code == 0 || !otherSeal.isEmpty())
            << "the plug-in knows no other seal than the value's";
        return code;
    }
    int verify() { return verify(makerKey); }
};

class Refusals : public testing::TestWithParam<int> {
protected:
    // Each test gets a new Making, once for seal type 2 and once for type 3, so a change made in
    // one never reaches another.
    Making making{ GetParam() };
};

TEST_P(Refusals, nothingIsWrong) { EXPECT_EQ(making.verify(), 0); }

TEST_P(Refusals, otherData)
{
    making.asked = QByteArray(32, 'x');
    EXPECT_EQ(making.verify(), 0x0D003016);
    // An empty digest is refused like a wrong one and not taken as a wish to skip the comparison.
    making.asked.clear();
    EXPECT_EQ(making.verify(), 0x0D003016);
}

TEST_P(Refusals, otherSeal)
{
    making.otherSeal = sealOf("1001");
    EXPECT_EQ(making.verify(), 0x0D003009);
}

TEST_P(Refusals, signerNotListed)
{
    // The signer is still properly certified, but the seal now names only its maker as someone who
    // may use it.
    making.listed = making.maker;
    EXPECT_EQ(making.verify(), 0x0D003009);
}

TEST_P(Refusals, signedWithAnotherKey)
{
    // The certificate was issued for the first key, so the signature no longer fits the public key
    // in it.
    making.signerKey = newSm2Key();
    EXPECT_EQ(making.verify(), 0x0D003009);
}

TEST_P(Refusals, sealNotYetOrNoLongerValidWhenSigned)
{
    // One second before the seal begins. The signer's certificate isn't valid yet either, but the
    // seal's period is judged first, so the seal's code is the one that comes back.
    making.time = making.from.addSecs(-1);
    EXPECT_EQ(making.verify(), 0x0D003017);
    making.to = making.now.addDays(-1);
    making.time = making.now;
    EXPECT_EQ(making.verify(), 0x0D003017);
}

TEST_P(Refusals, sealHasEndedSinceThenIsNoFault)
{
    // The seal began two hours ago, was used one hour ago and ended half an hour ago. What counts
    // is the signing time, not the time of the check.
    making.from = making.now.addSecs(-7200);
    making.time = making.now.addSecs(-3600);
    making.to = making.now.addSecs(-1800);
    EXPECT_EQ(making.verify(), 0);
}

TEST_P(Refusals, sealSignedByAnotherThanItsMaker) { EXPECT_EQ(making.verify(newSm2Key()), 772); }

TEST_P(Refusals, makerWithoutCertificate)
{
    // These bytes are no certificate at all, which has a code of its own, apart from a maker who
    // is merely not on the list.
    making.maker = "none";
    EXPECT_EQ(making.verify(), 770);
}

TEST_P(Refusals, makerWhoIsOnlySomebodyWithACertificate)
{
    // The maker's certificate still comes from the trusted authority; it is only missing from the
    // list of makers.
    making.makesSeals = false;
    EXPECT_EQ(making.verify(), 771);
}

TEST_P(Refusals, signedTomorrow)
{
    making.time = making.now.addDays(1);
    EXPECT_EQ(making.verify(), 413);
    // Eight hours ahead is let through and a whole day is not, so any limit set here has to stay
    // between the two.
    making.time = making.now.addSecs(8 * 3600); // its program calls the time in Beijing UTC
    EXPECT_EQ(making.verify(), 0);
}

TEST_P(Refusals, unknownAuthority)
{
    // Both are replaced together. With the signer alone changed, the seal would refuse it as not
    // listed before its authority mattered.
    making.signer = making.listed = Making::issue(making.signerKey, making.stranger);
    EXPECT_EQ(making.verify(), 0x0D003023);
}

TEST_P(Refusals, certificateNotValidWhenSigned)
{
    // Three days ago lies within the seal's five, so the certificate's period alone is at fault.
    making.time = making.now.addDays(-3); // it began yesterday
    EXPECT_EQ(making.verify(), 410);
    // An unlisted maker alone would give 771, but the certificate's fault is reported first.
    making.makesSeals = false; // who is unknown here hides no fault
    EXPECT_EQ(making.verify(), 410);
}

INSTANTIATE_TEST_SUITE_P(Kinds, Refusals, testing::Values(2, 3));

TEST(RefusalsOf, plainSignatures)
{
    const Making making(3);
    const QByteArray &real = making.signer;
    QByteArray forged = real; // another name under the same issuer and number
    // Both names are two characters of three bytes each in UTF-8, so the lengths inside the
    // certificate still hold. It can be read as before, but its issuer's signature no longer
    // covers it.
    forged.replace("某人", "董事");
    // The second and fourth rows join two certificates, and a forged one is refused whether it
    // stands before or after the real one. The days shift the signing time, where 0 means now.
    const struct {
        QByteArray certificates;
        int days, code;
    } cases[] = {
        { real, 0, 0 },
        { real + real, 0, 0 },
        { forged + real, 0, 0x0D003009 },
        { real + forged, 0, 0x0D003009 },
        { Making::issue(making.signerKey, making.stranger), 0, 0x0D003023 },
        { makeCertificate({ "某人", "测试", "keyEncipherment" }, making.signerKey, making.authority), 0,
            411 },
        { real, -3, 410 }, // before its certificate
        { real, 1, 413 },
    };
    for (const auto &each : cases) {
        // The key is the same in every row, so only the certificates and the time decide the
        // outcome. A failure prints the index of its row.
        const QByteArray value = signPlainly(
            { each.certificates, making.signerKey }, digest, making.now.addDays(each.days));
        EXPECT_EQ(provider().OESV4_Verify(nullptr, IN(digest), IN(value), 0), each.code) << &each - cases;
    }
}

TEST(RefusalsOf, valuesThatAreNone)
{
    // The character 0 is the byte 0x30, which with a zero length makes an empty DER sequence; the
    // size 2 keeps that zero byte. The last value is well formed, but it is a seal and not a
    // signature.
    for (const QByteArray &value : { QByteArray(), QByteArray("x"), QByteArray("0\0", 2), sealOf("1001") })
        EXPECT_EQ(verify({}, digest, value), 0x0D003010);
}
