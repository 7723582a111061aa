// Signed values: made, checked by OpenSSL, and refused for the right reason when something is wrong.
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "crypto/ses.h"
#include "platform/softseal/SoftSeal.h"
#include "seal/format/yCertificate.h"
#include "tests/platform/provider.h"

static const QByteArray digest(32, 'd');

// The parameter is the id of the seal to sign with. Each test logs in first, since signing is
// refused without it.
class Signing : public testing::TestWithParam<const char *> {
protected:
    void SetUp() override { logIn(); }
};

TEST_P(Signing, VerifiesHereAndWithOpenSsl)
{
    const QByteArray seal = sealOf(GetParam());
    const QByteArray value = signWith(GetParam(), digest, R"({"DocName":"合同 \"甲\".ofd"})");
    EXPECT_EQ(verify(seal, digest, value), 0);
    // This call isn't given the seal, so the one inside the value has to do.
    EXPECT_EQ(provider().OESV4_Verify(nullptr, IN(digest), IN(value), 0), 0);
    // The value contains the seal, so its size is measured against the seal's, with 3072 bytes
    // left for everything else.
    EXPECT_LT(value.size(), seal.size() + 3072);

    ses_signature parts;
    ASSERT_TRUE(ses_read_signature(derOf(value), &parts));
    QTemporaryDir folder;
    const auto write = [&folder](const char *name, const QByteArray &content) {
        QFile file(folder.filePath(QString::fromLatin1(name)));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
        return file.fileName().toUtf8();
    };
    const QByteArray signature = write("signature", QByteArray::fromStdString(parts.signature.text()));
    const QByteArray store = qgetenv("SOFTSEAL_STORE"), signer = store + "/subjects/UK00000001/sign.pem";
    // The public key comes from the signer's certificate in the store and not from the value, so
    // OpenSSL judges independently of what the provider wrote.
    const QByteArray key = write("key.pem", openssl("x509 -noout -pubkey -in " + signer));
    // The distid is the usual SM2 default identity. It goes into the hash, so signer and checker
    // must use the same one.
    EXPECT_EQ(openssl("dgst -sm3 -verify " + key + " -sigopt distid:1234567812345678 -signature " + signature,
                  QByteArray::fromStdString(parts.to_sign.text())),
        "Verified OK\n");
    EXPECT_EQ(openssl("verify -vfyopt distid:1234567812345678 -CAfile " + store + "/root.pem " + signer),
        signer + ": OK\n");
}

TEST_P(Signing, RefusesAValueWithAnyByteChanged)
{
    const QByteArray value = signWith(GetParam(), digest);
    const QByteArray seal = sealOf(GetParam());
    const int head = 100, tail = 150; // where the structures begin and end; between them some bytes will do
    // Within the head and the tail the step is one byte, as from 99 to 100; between them it is
    // 293, as from 100 to 393, which keeps the run short.
    for (int i = 0; i < value.size(); i += i < head || i >= value.size() - tail ? 1 : 293) {
        QByteArray changed = value;
        // Flipping the lowest bit always gives a different byte.
        changed[i] = char(changed[i] ^ 1);
        EXPECT_NE(provider().OESV4_Verify(nullptr, IN(digest), IN(changed), 0), 0) << i;
    }
}

// Nothing speaks against what is signed by a method that is not known here.
TEST_P(Signing, IsInDoubtWithAnotherMethod)
{
    const int unsupported = 0x0D003011;
    const QByteArray method = QByteArray::fromHex("2a811ccf55018375");
    QByteArray value = signWith(GetParam(), digest);
    // Raises the last byte of the last occurrence by one, 0x75 to 0x76. The length stays the same,
    // so the value can still be read and only names another method.
    ++value.data()[value.lastIndexOf(method) + method.size() - 1];
    EXPECT_EQ(verify(sealOf(GetParam()), digest, value), unsupported);
}

INSTANTIATE_TEST_SUITE_P(Kinds, Signing, testing::Values("1001", "1002"));
