// Certificates of all kinds, as the openssl program makes and shows them.
#include <gtest/gtest.h>

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include "seal/format/yCertificate.h"

// Output and errors stay in separate channels, so what is returned holds no warnings, and the
// errors are printed if the exit code is not 0. The output is returned after a failure too.
static QByteArray openssl(const QStringList &arguments)
{
    QProcess process;
    process.start(QStringLiteral("openssl"), arguments);
    process.waitForFinished();
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().constData();
    return process.readAllStandardOutput();
}

// %1 is filled in by make(), so the text must hold no other place marker. The prefix in "1.OU" is
// there because a section can't hold one name twice; openssl drops it and writes a second OU. The
// order of the names here is the order that the tests expect in the subject.
static const char extensions[] = R"(
[req]
distinguished_name = name
string_mask = %1
utf8 = yes
prompt = no
[name]
C = CN
O = 测试单位
OU = 一部
1.OU = 二部
CN = 张三
emailAddress = a@b.cn
[all]
subjectKeyIdentifier = hash
authorityKeyIdentifier = keyid:always, issuer:always
basicConstraints = critical, CA:TRUE, pathlen:0
keyUsage = critical, digitalSignature, nonRepudiation, decipherOnly
extendedKeyUsage = clientAuth, emailProtection
subjectAltName = DNS:a.cn, email:a@b.cn, IP:10.0.0.255, URI:http://a.cn
authorityInfoAccess = OCSP;URI:http://ocsp.cn/, caIssuers;URI:http://ca.cn/a.cer
crlDistributionPoints = URI:http://crl.cn/1.crl, point
certificatePolicies = 1.2.3, @policy
nsCertType = client, email
1.2.3.4 = DER:0403010203
1.3.6.1.4.1.18760.1.14 = ASN1:FORMAT:UTF8,UTF8String:服务号1
[point]
fullname = dirName:place
[place]
C = CN
CN = crl7
[policy]
policyIdentifier = 2.5.29.32.0
CPS.1 = http://cps.cn/
)";

// Its DER, and what openssl shows of it.
static QByteArray make(
    const QString &stringMask, const QStringList &key, const QStringList &signing, QByteArray *shown)
{
    // The folder and its files go when this function returns, so the certificate is read into
    // memory before that.
    const QTemporaryDir folder;
    QFile settings(folder.filePath("settings"));
    EXPECT_TRUE(settings.open(QIODevice::WriteOnly));
    settings.write(QString::fromUtf8(extensions).arg(stringMask).toUtf8());
    // Closing writes out what is buffered; openssl would otherwise find an unfinished file.
    settings.close();
    const QString file = folder.filePath("certificate");
    // "-algorithm" stands last, so the first entry of the key list becomes its value and the
    // others follow as options: "EC" and then "-pkeyopt" with the curve.
    openssl(QStringList{ "genpkey", "-out", folder.filePath("key"), "-algorithm" } + key);
    // The certificate is signed with its own key, so issuer and subject are the same, and the
    // tests can expect the subject's names and key identifier for the issuer as well.
    openssl(
        QStringList{ "req", "-x509", "-key", folder.filePath("key"), "-config", settings.fileName(),
            "-extensions", "all", "-days", "100", "-set_serial", "0xC301", "-outform", "DER", "-out", file }
        + signing);
    *shown = openssl({ "x509", "-inform", "DER", "-in", file, "-noout", "-serial", "-startdate", "-enddate",
        "-text", "-nameopt", "utf8,sep_multiline,sname", "-dateopt", "iso_8601" });
    QFile der(file);
    EXPECT_TRUE(der.open(QIODevice::ReadOnly));
    return der.readAll();
}

// One case: what make() passes to openssl, and then what the certificate must answer.
struct Kind {
    const char *stringMask;
    QStringList key, signing;
    const char *algorithm, *hash, *keyAlgorithm, *curve;
    // The expected size of getSm2Key(): 64 for the SM2 case, and 0 where the key is of another
    // kind.
    int sm2Key;
};

class Certificates : public testing::TestWithParam<Kind> { };

// What differs from run to run, such as dates and key identifiers, is looked up in the output of
// openssl. What the settings fix is compared with literal texts.
TEST_P(Certificates, readLikeOpenSslShowsThem)
{
    const Kind &kind = GetParam();
    QByteArray shown;
    yCertificate certificate;
    // make() fills the shown text before open() runs, so the checks below can search it.
    ASSERT_TRUE(certificate.open(make(kind.stringMask, kind.key, kind.signing, &shown)));
    const auto shows = [&shown](const std::string &text) { return shown.contains(text.c_str()); };
    // This is the form that "-dateopt iso_8601" gives, as in "2026-05-04 03:02:01Z". The
    // conversion to UTC comes first, since the Z would be wrong behind a local time.
    const auto utc = [](const QDateTime &time) {
        return time.toUTC().toString(QStringLiteral("yyyy-MM-dd hh:mm:ss'Z'")).toStdString();
    };
    EXPECT_EQ(certificate.getVersion(), "3");
    // The number 0xC301 starts with a byte whose top bit is set. DER would read that as negative,
    // so 00 goes in front and is shown too.
    EXPECT_EQ(certificate.getSerialNumber(), "00c301") << "with the octet that keeps it positive";
    EXPECT_TRUE(shows("notBefore=" + utc(certificate.getNotBefore()))) << shown.constData();
    EXPECT_TRUE(shows("notAfter=" + utc(certificate.getNotAfter())));
    EXPECT_EQ(certificate.getSignatureAlgorithm(), kind.algorithm);
    EXPECT_EQ(certificate.getSignatureHashAlgorithm(), kind.hash);
    EXPECT_EQ(certificate.getPublicKeyAlgorithm(), kind.keyAlgorithm);
    EXPECT_EQ(certificate.getPublicKeyParameters(), kind.curve);
    EXPECT_EQ(certificate.getSm2Key().size(), kind.sm2Key);
    EXPECT_TRUE(shows("Public-Key: (" + std::to_string(certificate.getPublicKeyBits()) + " bit)"));
    EXPECT_EQ(certificate.getSubjectText(), "C=CN\nO=测试单位\nOU=一部\nOU=二部\nCN=张三\nE=a@b.cn");
    // Of two OU entries the later one is answered, while getSubjectText() lists both.
    EXPECT_EQ(certificate.getSubjectOU(), "二部");
    EXPECT_EQ(certificate.getSubjectE(), "a@b.cn");
    EXPECT_EQ(certificate.getIssuerCN(), "张三");

    // The identifier comes without separators, and openssl shows it in capitals with colons:
    // "0a1b" must be turned into "0A:1B" before the search.
    const std::string keyId = certificate.getSubjectKeyId();
    EXPECT_TRUE(shows(QByteArray::fromHex(keyId.c_str()).toHex(':').toUpper().toStdString()));
    // The issuer is listed from its last name to its first, the reverse of getSubjectText().
    EXPECT_EQ(certificate.getAuthorityKeyId(),
        "KeyID=" + keyId
            + "\nCertificate Issuer:\n    Directory Address:\n     E=a@b.cn\n     CN=张三\n"
              "     OU=二部\n     OU=一部\n     O=测试单位\n     C=CN\nCertificate SerialNumber="
            + certificate.getSerialNumber());
    // Bits count from the top of the first octet: digitalSignature is bit 0 (80) and
    // nonRepudiation bit 1 (40), together C0. decipherOnly is bit 8, the top of the second octet,
    // which gives 80 and so C080.
    EXPECT_EQ(certificate.getKeyUsage(), "Digital Signature,Non-Repudiation,Decipher Only(C080)");
    EXPECT_EQ(certificate.getBasicConstraints(), "Subject Type=CA\nPath Length Constraint=00");
    EXPECT_EQ(certificate.getExtendedKeyUsage(), "Client authentication\nSecure E-mail");
    // The last octet, 255, would come out as -1 if the bytes were taken as signed.
    EXPECT_EQ(certificate.getSubjectAltName(),
        "DNS Name=a.cn\nRFC822 Name=a@b.cn\nIP Address=10.0.0.255\nURL=http://a.cn");
    // The settings name client first. The extension is a set of bits and keeps no such order, so
    // the text has an order of its own.
    EXPECT_EQ(certificate.getNetscapeCertType(), "Email,SSL Client");
    EXPECT_EQ(certificate.getAuthorityInfoAccess(),
        "[1]Authority Info Access\n    Access Method=Online Certificate Status Protocol\n    Alternative "
        "Name:\n"
        "        URL=http://ocsp.cn/\n[2]Authority Info Access\n    Access Method=Certificate authority "
        "issuers\n"
        "    Alternative Name:\n        URL=http://ca.cn/a.cer\n");
    EXPECT_EQ(certificate.getCrlDistributionPoints(),
        "[1]CRL Distribution Point\n    Distribution Point Name:\n        Full "
        "Name:\nURL=http://crl.cn/1.crl\n"
        "[2]CRL Distribution Point\n    Distribution Point Name:\n        Full Name:\n"
        "       Directory Address:\n            CN=crl7\n            C=CN\n");
    // A policy without a known name is shown by its number. In [2,1] the 2 counts the policy and
    // the 1 its qualifier.
    EXPECT_EQ(certificate.getCertificatePolicies(),
        "[1]Certificate Policy:\n    Policy Identifier=1.2.3\n"
        "[2]Certificate Policy:\n    Policy Identifier=All Issuance Policies\n    [2,1]Policy Qualifier "
        "Info:\n"
        "        Policy Qualifier Id=cps\n        Qualifier:\n               http://cps.cn/\n");
    // The extensions with a method of their own are not counted here, so two are left. The check
    // is an ASSERT because the lines below use both indexes.
    ASSERT_EQ(certificate.getExtensionCount(), 2);
    // An unknown extension is shown as the hex of its whole value, with the tag and length 0403 in
    // front.
    EXPECT_EQ(certificate.getExtensionName(0) + " " + certificate.getExtensionValue(0), "1.2.3.4 0403010203");
    EXPECT_EQ(
        certificate.getExtensionName(1) + " " + certificate.getExtensionValue(1), "用户证书服务号 服务号1");
}

static const QStringList sm2Signing{ "-sm3", "-sigopt", "distid:1234567812345678" };

// The two string masks let openssl choose different string types for the names, yet the same texts
// are expected from each kind.
INSTANTIATE_TEST_SUITE_P(Kinds, Certificates,
    testing::Values(Kind{ "utf8only", { "RSA" }, { "-sha256" }, "sha256RSA", "sha256", "RSA", "", 0 },
        Kind{ "pkix", { "EC", "-pkeyopt", "ec_paramgen_curve:P-256" }, { "-sha256" }, "sha256ECDSA", "sha256",
            "ECC", "ECDSA_P256", 0 },
        Kind{ "utf8only", { "SM2" }, sm2Signing, "SM3WithSM2", "SM3", "ECC",
            "SM2 elliptic curve cryptography", 64 }));

// One object opens three inputs in turn, and nothing of an earlier one may show in a later answer.
TEST(Certificate, isReadAnewEachTime)
{
    QByteArray shown;
    yCertificate certificate;
    QByteArray der = make("utf8only", { "SM2" }, sm2Signing, &shown);
    ASSERT_TRUE(certificate.open(der));
    // The four characters take 12 bytes in UTF-8, and so do the six that replace them at two bytes
    // each in GBK. The lengths around the name therefore still fit.
    der.replace("测试单位", QByteArray::fromHex("B2E2CAD4B5A5CEBBD2BBB2BF")); // GBK
    ASSERT_TRUE(certificate.open(der));
    EXPECT_EQ(certificate.getSubjectO(), "测试单位一部");
    EXPECT_FALSE(certificate.open("none"));
    // A failed open() also forgets the certificate read before, and an index without an extension
    // gives an empty text.
    EXPECT_EQ(certificate.getSubjectCN(), "");
    EXPECT_EQ(certificate.getExtensionValue(0), "");
}

TEST(Certificate, isReadWithoutVersionAndExtensions)
{
    const QTemporaryDir folder;
    const QString key = folder.filePath("key"), request = folder.filePath("request"),
                  file = folder.filePath("v1");
    openssl({ "req", "-new", "-nodes", "-newkey", "rsa:2048", "-keyout", key, "-subj", "/OU=v1", "-out",
        request });
    openssl({ "x509", "-req", "-in", request, "-signkey", key, "-outform", "DER", "-out", file });
    QFile der(file);
    ASSERT_TRUE(der.open(QIODevice::ReadOnly));
    yCertificate certificate;
    ASSERT_TRUE(certificate.open(der.readAll()));
    // The version element is optional in X.509, and a certificate without it is of version 1.
    EXPECT_EQ(certificate.getVersion(), "1");
    EXPECT_EQ(certificate.getSubjectText(), "OU=v1");
    EXPECT_EQ(certificate.getSubjectName(), "v1") << "lists need a name";
    EXPECT_EQ(certificate.getKeyUsage(), "");
}
