// The seal control as a foreign program uses it: found by its name, called by name, on the installed platform
// with a store of its own.
#include <gtest/gtest.h>

#include <memory>

#include <QDir>
#include <QDirIterator>
#include <QImage>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLibrary>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <QThread>

#include "automation/component/KWComponentLibrary.h"
#include "base/KWMethodCall.h"
#include "tests/automation/display.h"
#include "tests/automation/plain_host.h"

// Exercises the installed seal control against a fresh software store, first as an object loaded
// by its registered name and then over the server's socket. SetUp creates the store, registers the
// library and loads the control; tests call it through ask and get the text of the last error from
// reason. Processes take the store, display and Qt platform from the environment they inherit, so
// the variables have to be set before anything is started.
static const char testPin[] = "97\"53\\10";
static const char controlName[] = "YMARKSEALAPI.yMarkSealAPICtrl.1";

// For this user, whose folders are the tests' own.
static bool registerLibrary(bool wanted)
{
    // DllInstall returns 0 for success; if the library or the symbol cannot be found, the result
    // is false.
    QLibrary library(qEnvironmentVariable("KW_INST") + "/bin/libyMarkSealAPI.so");
    const auto install = reinterpret_cast<int (*)(int, const char *)>(library.resolve("DllInstall"));
    return install && install(wanted, "USER") == 0;
}

class SealControl : public testing::Test {
protected:
    QTemporaryDir store;
    // Declared after store, so it is destroyed first, while the store's folder still exists.
    std::unique_ptr<QObject> control;

    void SetUp() override
    {
        // Set before the maker runs and the control loads, so that both use this store.
        qputenv("SOFTSEAL_STORE", store.filePath("store").toUtf8());
        QProcess maker;
        maker.start(qEnvironmentVariable("KW_INST") + "/bin/softseal", QStringList());
        // The PIN goes in on standard input, and closing the channel marks its end. Its quote and
        // backslash also test that it survives the escaping on its way through later calls.
        maker.write(QByteArray(testPin) + '\n');
        maker.closeWriteChannel();
        ASSERT_TRUE(maker.waitForFinished() && maker.exitCode() == 0);
        ASSERT_TRUE(registerLibrary(true));
        QString error;
        control.reset(kwLoadComponent(controlName, nullptr, &error));
        ASSERT_TRUE(control) << error.toStdString();
    }
    void TearDown() override { qunsetenv("SOFTSEAL_STORE"); }
    QVariant ask(const QByteArray &name, const QVariantList &arguments = {})
    {
        QVariant result;
        QString error;
        // Looks the method up by name in the control's meta object, as a caller without its header
        // must.
        EXPECT_TRUE(callMethod(control.get(), *control->metaObject(), name, arguments, &result, &error))
            << name.constData() << ": " << error.toStdString();
        return result;
    }
    // The code is fetched first, as an argument, and then turned into text.
    QString reason() { return ask("GetErrorString", { ask("GetLastErrorCode") }).toString(); }
};

TEST_F(SealControl, tellsOfKeysSealsAndCertificates)
{
    EXPECT_EQ(ask("GetLastErrorCode"), 0);
    const QString key = ask("GetUKeyList").toString();
    EXPECT_EQ(key, "UK00000001");
    const QStringList seals = ask("ReadSealInfo", { "" }).toString().split("|||");
    // An empty key lists the same seals as the store's one key.
    EXPECT_EQ(seals, ask("ReadSealInfo", { key }).toString().split("|||"));
    ASSERT_EQ(seals.size(), 2);
    for (int i = 0; i < seals.size(); ++i) {
        // Seals are separated by "|||", and "@@@" parts number and name from the picture:
        // "1-name@@@base64 of a PNG".
        const QStringList parts = seals[i].split("@@@");
        EXPECT_TRUE(parts[0].startsWith(QString::number(i + 1) + "-测试")) << qPrintable(parts[0]);
        EXPECT_FALSE(QImage::fromData(QByteArray::fromBase64(parts[1].toLatin1()), "PNG").isNull());
    }
    const QString certificate = ask("GetSignCert", { key }).toString();
    EXPECT_NE(certificate, ask("GetEncryptCert", { key }).toString());
    EXPECT_EQ(ask("GetCertSubjectUnit", { certificate }), "测试用户");
    EXPECT_FALSE(ask("GetCertSN", { certificate }).toString().isEmpty());
    EXPECT_FALSE(ask("GetCertIssuerDN", { certificate }).toString().isEmpty());
    EXPECT_EQ(ask("GetSubjectKeyID", { certificate }).toString().size(), 40);
    EXPECT_LT(ask("getCertNotBeforeDate", { certificate }).toString(),
        ask("getCertNotAfterDate", { certificate }).toString());
    EXPECT_EQ(ask("GetCertSN", { "no certificate" }), "");
    EXPECT_EQ(reason(), "没有找到证书");
    const QByteArray network = ask("GetA11NetInfo").toString().toUtf8();
    EXPECT_EQ(QJsonDocument::fromJson(network)["code"], "0") << network.constData();
}

TEST_F(SealControl, signsAndEnciphersForWhoKnowsThePin)
{
    const QString key = "UK00000001", data = QByteArray("合同").toBase64(),
                  other = QByteArray("另").toBase64();
    EXPECT_EQ(ask("VerifyPIN", { key, "wrong1" }), false);
    EXPECT_EQ(reason(), "密码错误");
    EXPECT_EQ(ask("VerifyPIN", { key, testPin }), true);
    // The successful call has replaced the error that the wrong PIN left.
    EXPECT_EQ(ask("GetLastErrorCode"), 0);

    const QString certificate = ask("GetSignCert", { key }).toString();
    const QString signature = ask("SignData", { key, data, 1 }).toString();
    EXPECT_FALSE(signature.isEmpty());
    EXPECT_EQ(ask("VerifySignData", { certificate, data, signature, 1 }), 0);
    EXPECT_EQ(ask("VerifySignDataBySvr", { certificate, data, signature, 1 }), 0);
    // The same signature over other data gives 1 and a reason, not merely a general failure.
    EXPECT_EQ(ask("VerifySignData", { certificate, other, signature, 1 }), 1);
    EXPECT_EQ(reason(), "签章无效，原文已被修改");

    const QString envelope = ask("EncryptData", { data, ask("GetEncryptCert", { key }) }).toString();
    // Decrypting names no key, just the envelope and the PIN.
    EXPECT_EQ(ask("DecryptData", { envelope, testPin }), data);
    EXPECT_EQ(ask("DecryptData", { envelope, "wrong2" }), "");
    EXPECT_EQ(reason(), "密码错误");
    EXPECT_EQ(ask("SignData", { "UK9", data, 1 }), "");
    EXPECT_NE(ask("GetLastErrorCode"), 0);

    // Enough wrong guesses lock the key, after which even the right PIN is refused.
    for (int i = 0; i < 10; ++i)
        ask("VerifyPIN", { key, "guess" + QString::number(i) });
    EXPECT_EQ(ask("VerifyPIN", { key, testPin }), false);
    EXPECT_TRUE(reason().contains("钥匙已被锁定")) << qPrintable(reason());
    // The lock rests on this file in the store; with it removed the right PIN works at once.
    EXPECT_TRUE(QFile::remove(qEnvironmentVariable("SOFTSEAL_STORE") + "/subjects/" + key + "/wrong-pins"));
    EXPECT_EQ(ask("VerifyPIN", { key, testPin }), true);

    // Looks for the PIN in plain form in all files, hidden ones included, that the calls above may
    // have left in either folder.
    for (const QString &folder : { qEnvironmentVariable("XDG_DATA_HOME"), store.path() }) {
        QDirIterator files(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        while (files.hasNext()) {
            QFile file(files.next());
            EXPECT_FALSE(file.open(QIODevice::ReadOnly) && file.readAll().contains(testPin))
                << "a PIN in " << qPrintable(file.fileName());
        }
    }
}

// Programs that know no more than the socket reach it as they do the reader.
TEST_F(SealControl, servesOnASocketToo)
{
    const QByteArray display = qgetenv("DISPLAY");
    qputenv("DISPLAY", ":none"); // a server that runs already knows another store
    // The changed DISPLAY is needed only while the constructor starts the server, and is put back
    // right after.
    PlainHost host;
    qputenv("DISPLAY", display);
    const auto call = [&host](const char *method, const QJsonArray &arguments) -> QJsonValue {
        const QJsonObject request{ { "call", method }, { "args", arguments } };
        return host.ask(QJsonDocument(request).toJson(QJsonDocument::Compact))["result"];
    };
    // What comes before the answer is not lost.
    host.send(R"({"id": 1, "create": "YMARKSEALAPI.yMarkSealAPICtrl.1"})");
    host.send(R"({"id": 2, "call": "GetUKeyList"})");
    const QJsonObject made = host.next();
    EXPECT_EQ(made["id"], 1);
    // The answer to "create" lists the methods with their numbers, which start at 1: entry 17 has
    // number 18.
    const QJsonArray methods = made["result"]["methods"].toArray();
    ASSERT_EQ(methods.size(), 20);
    EXPECT_EQ(methods[17]["name"], "GetSubjectKeyID");
    EXPECT_EQ(methods[17]["number"], 18);
    // This next() reads the answer to request 2, which was sent before the first answer had been
    // read.
    const QString key = host.next()["result"].toString(), data = "5ZCI5ZCM";
    EXPECT_EQ(key, "UK00000001");
    EXPECT_EQ(call("VerifyPIN", { key, "wrong1" }), false);
    EXPECT_EQ(call("VerifyPIN", { key, testPin }), true);
    const QJsonValue signature = call("SignData", { key, data, 1 }),
                     certificate = call("GetSignCert", { key });
    EXPECT_EQ(call("VerifySignData", { certificate, data, signature, 1 }), 0);
    // Shorter data than was signed, so the check must give 1.
    EXPECT_EQ(call("VerifySignData", { certificate, "5ZCI", signature, 1 }), 1);
}

TEST_F(SealControl, isFoundOnlyWhileItIsRegistered)
{
    EXPECT_TRUE(registerLibrary(false));
    QString error;
    // Loading by name fails now, although the control from SetUp is still loaded.
    EXPECT_EQ(kwLoadComponent(controlName, nullptr, &error), nullptr);
    EXPECT_FALSE(error.isEmpty());
}

TEST_F(SealControl, asksNobodyForAPinWhenTheHostHasGone)
{
    const auto serving = [] { return serverProcesses("-connection").size(); };
    // The count below must be exactly 1, so connections left by earlier tests have to end first.
    ASSERT_TRUE(QTest::qWaitFor([&] { return serving() == 0; }, 10000)) << "those of the tests before";
    const TestDisplay shown;
    const QByteArray display = qgetenv("DISPLAY");
    // The server started by PlainHost inherits these two variables and can show its PIN question
    // on the private display; the test's own values follow at once.
    qputenv("DISPLAY", shown.name);
    qputenv("QT_QPA_PLATFORM", "xcb");
    auto host = std::make_unique<PlainHost>();
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("DISPLAY", display);
    host->ask(R"({"create": "YMARKSEALAPI.yMarkSealAPICtrl.1"})");
    // For an unknown key the answer comes without a question, so the silence further down is due
    // to the PIN.
    EXPECT_EQ(host->ask(R"({"call": "SignData", "args": ["nobody", "5ZCI", 1]})")["result"], "")
        << "no PIN opens a key that does not exist";
    host->send(R"({"call": "SignData", "args": ["UK00000001", "5ZCI", 1]})");
    // No answer within 1.5 seconds means that the call is waiting for a PIN.
    EXPECT_FALSE(host->socket.waitForReadyRead(1500)) << "the user has not typed it yet";
    EXPECT_EQ(serving(), 1);
    // Dropping the host closes its socket while the question is open; the process that served it
    // must then end by itself.
    host.reset();
    // Waits at most 100 times 100 ms, so 10 seconds.
    for (int i = 0; i < 100 && serving() > 0; ++i)
        QThread::msleep(100);
    EXPECT_EQ(serving(), 0);
}
