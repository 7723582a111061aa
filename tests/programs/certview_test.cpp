/*
 * Makes a certificate with the openssl command line tool and holds the viewer's reading and rows
 * against what openssl itself gives. The DER bytes that openssl converts are the reference:
 * certificateFrom() must find exactly these in each form offered, and the rows are made from them.
 * The openssl program must be on the PATH.
 */
#include <gtest/gtest.h>

#include <QProcess>
#include <QRegularExpression>

#include "programs/common/CertificateFile.h"
#include "programs/yCertView/CertificateRows.h"
#include "seal/format/yCertificate.h"

static QByteArray openssl(const QStringList &arguments, const QByteArray &input = {})
{
    QProcess process;
    process.start("openssl", arguments);
    process.write(input);
    // Closing the channel shows openssl the end of its input; reading a PEM from standard input
    // would otherwise wait for more.
    process.closeWriteChannel();
    process.waitForFinished();
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().constData();
    return process.readAllStandardOutput();
}

TEST(CertificateViewer, readsEveryFormAndShowsWhatOpenSslDoes)
{
    const QByteArray pem = openssl(
        { "req", "-x509", "-newkey", "rsa:3072", "-nodes", "-keyout", "/dev/null", "-utf8", "-subj",
            "/O=测试单位/CN=张三", "-addext", "subjectAltName=DNS:a.cn", "-addext", "1.2.3=DER:0401ff" });
    const QByteArray der = openssl({ "x509", "-outform", "DER" }, pem);
    QByteArray windowsLines = pem;
    windowsLines.replace("\n", "\r\n");
    for (const QByteArray &form :
        { der, pem, windowsLines, "Certificate:\n  Data:\n" + pem + "more", der.toBase64() })
        EXPECT_EQ(certificateFrom(form), der) << form.left(40).constData();
    // 300 bytes are surely a torn certificate, as the 3072-bit modulus alone takes 384.
    for (const QByteArray &form :
        { QByteArray(), der.left(300), QByteArray("-----BEGIN CERTIFICATE-----"), QByteArray("x") })
        EXPECT_TRUE(certificateFrom(form).isEmpty());

    yCertificate certificate;
    ASSERT_TRUE(certificate.open(der));
    QMap<QString, CertificateRow> rows;
    for (const CertificateRow &row : certificateRows(certificate, der))
        rows.insert(row.label, row);
    EXPECT_EQ(rows["使用者"].value, "张三 , 测试单位...");
    EXPECT_EQ(rows["使用者"].whole, "O=测试单位\nCN=张三");
    EXPECT_EQ(rows["公钥"].value, "RSA(3072 Bits)");
    EXPECT_EQ(rows["使用者可选名称"].value, "DNS Name=a.cn");
    EXPECT_EQ(rows["1.2.3"].value, "04 01 ff");
    // The lookahead leaves the last pair without a colon: A1B2C3 becomes A1:B2:C3.
    EXPECT_EQ(
        "sha1 Fingerprint=" + rows["指纹"].value.toUpper().replace(QRegularExpression("(..)(?=.)"), "\\1:"),
        openssl({ "x509", "-noout", "-fingerprint", "-sha1" }, pem).trimmed());
}
