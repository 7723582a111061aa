/*
 * Checks the classes and pages of the tool against the store of the tests: the seals and
 * certificates of its one key, the change of the PIN, the import of the service's certificate, the
 * recent documents and the choice of pages. The PlatformTools fixture loads the bridge and looks
 * up the key before each of its tests, which then work on that SubjectObj or on pages that reach
 * the same key. The store outlives a single test, so whoever changes the PIN or installs files has
 * to undo it at the end.
 */
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QLabel>
#include <QLineEdit>
#include <QProcess>
#include <QPushButton>
#include <QTemporaryDir>
#include <QtTest>

#include "base/KWPaths.h"
#include "base/PinCache.h"
#include "base/PlatformBridge.h"
#include "programs/yPlatformTools/ChildFrame.h"
#include "programs/yPlatformTools/MainWindow.h"
#include "programs/yPlatformTools/Pages.h"
#include "programs/yPlatformTools/RecentDocuments.h"
#include "programs/yPlatformTools/SubjectObj.h"
#include "programs/yPlatformTools/yMarkCheckUpdateChildFrame.h"
#include "programs/yPlatformTools/yMarkUpdatePINChildFrame.h"
#include "tests/programs/store.h"
#include "ui/widgets/KWMessageBox.h"

static const QString keyId = QStringLiteral("UK00000001");

class PlatformTools : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(LoadPlatformBridge(getInstallPath() + "/bin/yPlatformBridge"));
        PlatformRecords keys;
        ASSERT_EQ(GetSubjectList(&keys), 0);
        ASSERT_EQ(keys.size(), 1);
        ASSERT_EQ(keys[0]["subjectId"], keyId);
        key = FindOrCreateSubject(keys[0]);
    }
    // The argument is not part of the fixture and would otherwise choose the pages of the next
    // test, too.
    void TearDown() override { setPageArgument(QString()); }

    // What a message box says that the action opens.
    static QString messageOf(const std::function<void()> &action)
    {
        // The timer runs on in the box's own event loop, collects the label texts and closes the
        // box, which lets the action return. The result is empty when no box opened.
        QString text;
        QTimer closer;
        QObject::connect(&closer, &QTimer::timeout, [&text] {
            auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
            for (const QLabel *label : box ? box->findChildren<QLabel *>() : QList<QLabel *>())
                text += label->text();
            if (box)
                box->reject();
        });
        closer.start(1);
        action();
        return text;
    }

    SubjectObj *key = nullptr;
};

TEST_F(PlatformTools, readTheSealsOfAKey)
{
    PlatformRecords listed, certificates;
    ASSERT_EQ(key->GetSealList(&listed), 0);
    ASSERT_EQ(listed.size(), 2);
    PlatformRecord seal;
    ASSERT_EQ(key->GetSeal(listed[1]["esID"], &seal), 0); // asked for first, it stays the second
    // After a refresh the index has to follow the order of the list, whichever seal was fetched
    // before.
    ASSERT_EQ(key->RefreshSeals(), 0);
    for (int i = 0; i < listed.size(); ++i) {
        EXPECT_EQ(key->GetSealAt(i, &seal), 0);
        EXPECT_EQ(seal["esID"], listed[i]["esID"]);
        EXPECT_FALSE(QImage::fromData(QByteArray::fromBase64(seal["imageData"].toLatin1())).isNull());
    }
    EXPECT_NE(key->GetSealAt(2, &seal), 0);
    EXPECT_NE(key->GetSeal("1\",\"2", &seal), 0) << "a text stays one parameter";

    QStringList signers;
    PlatformRecord names;
    key->GetSealAt(0, &seal);
    // The seal carries the certificates of its signers, and ParseCert fills the record with the
    // fields named, parted by semicolons. The values must match the first certificate of the key
    // itself.
    EXPECT_EQ(ParseSeal(seal["sealDataB64"], "certList", &signers), 0);
    ASSERT_EQ(signers.size(), 1);
    EXPECT_EQ(ParseCert(signers[0], "SubjectCN;notAfter", &names), 0);
    ASSERT_EQ(key->GetCertList(&certificates), 0);
    EXPECT_EQ(names["SubjectCN"], certificates[0]["certSubjectCn"]);
    EXPECT_EQ(names["notAfter"], certificates[0]["validEnd"]);
    EXPECT_NE(ParseCert("none", "SubjectCN", &names), 0);
    // A failed parse empties the record, which still held the values from above.
    EXPECT_TRUE(names.isEmpty());

    EXPECT_EQ(key->CheckSealStatus(listed[0]["esID"]), 0);
    EXPECT_EQ(key->SaveStampLog(listed[0]["esID"], "1", "a.ofd", "01"), 0);
    EXPECT_NE(key->GetTimeStamp("data"), 0);
}

TEST_F(PlatformTools, changeThePinOfAKey)
{
    // Both PINs contain a quote and a backslash, and the new one Chinese characters as well, so
    // they work only if the bridge passes them on unchanged.
    const QString oldPin = storePin, newPin = "neu\\\"密码";
    yMarkUpdatePINChildFrame page("", "", nullptr);
    page.resize(600, 400);
    page.show();
    const auto change = [&page](const QString &current, const QString &wanted, const QString &again) {
        page.findChild<QLineEdit *>("LineEditCurrentPIN")->setText(current);
        page.findChild<QLineEdit *>("LineEditNewPIN")->setText(wanted);
        page.findChild<QLineEdit *>("LineEditConfirmPIN")->setText(again);
        return messageOf([&page] { page.findChild<QPushButton *>("dlgOK")->click(); });
    };
    EXPECT_EQ(page.findChild<QLineEdit *>("LineEditAccount")->text(), keyId);
    EXPECT_EQ(change("", newPin, newPin), "") << "the page itself says what is missing";
    // An empty result means that the page refused by itself, without a box: here the new PIN of
    // five characters, next a repetition that differs. "wrong!" gets further and is refused with a
    // box.
    EXPECT_EQ(change(oldPin, "12345", "12345"), "");
    EXPECT_EQ(change(oldPin, newPin, newPin + "1"), "");
    EXPECT_EQ(change("wrong!", newPin, newPin), "密码修改失败,原因：密码错误");
    ASSERT_EQ(key->VerifyPin(oldPin), 0);

    savePinCache("provider:the same key", oldPin, 2);
    savePinCache(keyId, oldPin, 0);
    // The cache may keep nothing, so what it returns now decides what is expected after the
    // change: the new PIN, or still nothing.
    const bool remembers = !readPinCache(keyId, 0).isEmpty();
    EXPECT_EQ(change(oldPin, newPin, newPin), "密码修改成功。");
    EXPECT_EQ(readPinCache(keyId, 0), remembers ? newPin : QString());
    EXPECT_EQ(readPinCache("provider:the same key", 2), QString()) << "nobody fills in the old one";
    EXPECT_NE(key->VerifyPin(oldPin), 0);
    PlatformRecord signature;
    EXPECT_EQ(key->VerifyPin(newPin), 0);
    EXPECT_EQ(key->SignData("", "data", 1, &signature), 0);
    EXPECT_FALSE(signature["signValue"].isEmpty());
    // Puts the PIN of the store back, as the fixture hands the same key to the other tests.
    EXPECT_EQ(UpdatePin(keyId, newPin, oldPin, 1), 0);
    clearPinCache();
}

TEST_F(PlatformTools, lookAfterTheCertificateOfTheService)
{
    const QString store = qEnvironmentVariable("SOFTSEAL_STORE");
    const QString certificate = store + "/root.pem", key = store + "/subjects/" + keyId + "/keys.pem";
    // The page is not shown in this test, so isVisible() would be false for its labels; isHidden()
    // asks about the label's own state. The comparison heeds case, which tells two texts apart:
    // SSl begins the one about the lost certificate, SSL the one about its validity.
    const auto shows = [](const QWidget &page, const QString &text) {
        for (const auto *label : page.findChildren<QLabel *>()) {
            if (!label->isHidden() && label->text().startsWith(text))
                return true;
        }
        return false;
    };
    yMarkCheckUpdateChildFrame page("", "", nullptr);
    EXPECT_TRUE(shows(page, "SSl证书丢失,请重新导入证书"));
    // The import first checks the certificate, then the private key, then whether they belong
    // together. Each of these three calls gets one check further than the last, and none of them
    // installs anything.
    EXPECT_EQ(messageOf([&] { page.importCertificate(key, key); }), "所选文件不是证书");
    EXPECT_EQ(messageOf([&] { page.importCertificate(certificate, certificate); }), "所选文件不是私钥");
    EXPECT_EQ(messageOf([&] { page.importCertificate(certificate, key); }), "私钥不属于所选证书");
    EXPECT_TRUE(shows(page, "SSl证书丢失,请重新导入证书"));
    const QTemporaryDir folder;
    const QString own = folder.filePath("service.pem"), ownKey = folder.filePath("service.key");
    ASSERT_EQ(QProcess::execute("openssl",
                  { "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
                      "/CN=service", "-keyout", ownKey, "-out", own }),
        0);
    // Called without messageOf(), because a success opens no box; nobody would close one here.
    EXPECT_TRUE(page.importCertificate(own, ownKey));
    EXPECT_TRUE(shows(page, "SSL证书有效期: "));
    EXPECT_FALSE(shows(page, "SSl证书"));
    // The import writes outside the temporary folder. Files left there would break the first check
    // of this test on its next run, which expects no certificate.
    for (const QString &folder : { getUserDataPath(), getInstallPath() }) {
        QFile::remove(folder + "/ymarkcet.pem");
        QFile::remove(folder + "/ymarkcet.key");
    }
}

TEST(RecentDocuments, keepsTheLastTwentyOnce)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("cfgs/list");
    {
        // Two objects share one file and add by turns, so each has to take over the other's
        // entries. Of the 21 paths 0 to 20 the limit of twenty drops 0; adding 5 again moves it to
        // the front, and removing 7 leaves 19, from 5 and 20 down to 1.
        RecentDocuments documents(file), onAnotherDisplay(file);
        for (int i = 0; i <= 20; ++i)
            (i % 2 ? documents : onAnotherDisplay).add(QString("/a/<%1> & \"b\".ofd").arg(i));
        documents.add("/a/<5> & \"b\".ofd");
        documents.remove("/a/<7> & \"b\".ofd");
    }
    RecentDocuments documents(file);
    ASSERT_EQ(documents.entries().size(), 19);
    EXPECT_EQ(documents.entries()[0].path, "/a/<5> & \"b\".ofd");
    EXPECT_EQ(documents.entries()[1].path, "/a/<20> & \"b\".ofd");
    EXPECT_EQ(documents.entries().last().path, "/a/<1> & \"b\".ofd");
    documents.clear();
    EXPECT_TRUE(RecentDocuments(file).entries().isEmpty());
}

TEST_F(PlatformTools, showOnePageAtATime)
{
    // Without an argument all seven pages come, ymaincfg leaves out the home page, and yseal gives
    // that page alone.
    const struct {
        const char *argument, *pages;
    } cases[] = {
        { "", "ymarkhome ycaassistant yseal yupdatepin ymaincfg yaboutus ycheckversion" },
        { "ymaincfg", "ycaassistant yseal yupdatepin ymaincfg yaboutus ycheckversion" },
        { "yseal", "yseal" },
    };
    for (const auto &row : cases) {
        QStringList names;
        setPageArgument(row.argument);
        for (const ToolPage &page : chosenPages())
            names.append(page.name);
        EXPECT_EQ(names.join(' '), row.pages);
    }
    setPageArgument("CAAssistant");
    MainWindow window;
    window.LoadExtPages(
        QCoreApplication::applicationDirPath() + "/provider"); // another library lies there, too
    window.show();
    // The names of all active pages are joined, so two active at once would show up as two words.
    const auto shown = [&window] {
        QStringList names;
        for (const auto *page : window.findChildren<ChildFrame *>()) {
            if (page->IsActive())
                names.append(page->GetName());
        }
        return names.join(' ');
    };
    EXPECT_EQ(shown(), "ycaassistant");
    for (auto *button : window.findChildren<QPushButton *>()) {
        if (button->text() == "扩展")
            button->click();
    }
    EXPECT_EQ(shown(), "extension");
    // Escape, which closes a plain QDialog, must leave this window open.
    QTest::keyClick(&window, Qt::Key_Escape);
    EXPECT_TRUE(window.isVisible());
}
