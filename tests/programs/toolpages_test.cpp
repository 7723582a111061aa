// The pages of the platform's tool on the store of the tests, over the real bridge.
#include <gtest/gtest.h>

#include <QComboBox>
#include <QFile>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTextDocumentFragment>
#include <QTreeWidget>
#include <QtTest>

#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "base/PlatformBridge.h"
#include "programs/yPlatformTools/ToolSettings.h"
#include "programs/yPlatformTools/ValidityNotice.h"
#include "programs/yPlatformTools/yMarkCAChildFrame.h"
#include "programs/yPlatformTools/yMarkMainCfgChildFrame.h"
#include "programs/yPlatformTools/ySealChildFrame.h"
#include "programs/yPlatformTools/yShowCertList.h"
#include "ui/widgets/KWTools.h"

// Gives each test a window with one page in it. The bridge is loaded once for the suite, and the
// tests reach the widgets by object name, so a widget renamed in a page turns up here as a null
// from findChild.
class ToolPages : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        ASSERT_TRUE(LoadPlatformBridge(getInstallPath() + "/bin/yPlatformBridge"));
    }

    template <class Page> Page *newPage()
    {
        // The window has to be on show first: Qt's isVisible() holds when the widget's ancestors
        // are visible too, and shown() filters the labels by it.
        m_window.resize(640, 440);
        m_window.show();
        auto *page = new Page("", "page", &m_window);
        page->Active(true);
        return page;
    }
    static QStringList shown(const QWidget *page)
    {
        QStringList texts;
        for (const auto *label : page->findChildren<QLabel *>()) {
            if (label->isVisible())
                texts.append(label->text());
        }
        return texts;
    }

    QWidget m_window;
};

TEST_F(ToolPages, showsKeysWithTheirSealsAndCertificates)
{
    auto *page = newPage<ySealChildFrame>();
    auto *tree = page->findChild<QTreeWidget *>("treeWidget");
    // The tree may fill after the page was activated, so the event loop runs until the key is
    // there or the wait times out.
    ASSERT_TRUE(QTest::qWaitFor([&] { return tree->topLevelItemCount() == 1; }));
    QTreeWidgetItem *key = tree->topLevelItem(0);
    ASSERT_EQ(key->childCount(), 2);
    // The first seal is current without a click, hence the texts read next describe a seal and not
    // the key.
    EXPECT_EQ(tree->currentItem(), key->child(0));
    const QStringList seal = shown(page);
    EXPECT_TRUE(seal.contains("1001")) << qPrintable(seal.join('|'));
    EXPECT_TRUE(seal.contains("国密V4") || seal.contains("国密V2"));
    EXPECT_TRUE(seal.contains("4.00(宽)*4.00(高)"));
    EXPECT_EQ(page->findChild<QLabel *>("SealImage")->pixmap(Qt::ReturnByValue).size(),
        QSize(dpiScaled(120), dpiScaled(120)));

    // Selecting the key changes the texts, and shown() returns a copy of one moment, so they are
    // collected anew. contains() compares whole texts: "2" needs a label that reads just 2.
    tree->setCurrentItem(key);
    const QStringList holder = shown(page);
    for (const char *text : { "UK00000001", "测试用户", "测试单位", "正常", "2" })
        EXPECT_TRUE(holder.contains(text)) << text;
    const auto *certificates = page->findChild<QTreeWidget *>("TreeCertList");
    ASSERT_EQ(certificates->topLevelItemCount(), 1);
    ASSERT_EQ(certificates->topLevelItem(0)->childCount(), 2);
    EXPECT_EQ(certificates->topLevelItem(0)->child(1)->text(0), "测试用户 (加密证书)");
}

TEST_F(ToolPages, listsWhoSignsWithASealAndWhoMadeIt)
{
    auto *page = newPage<ySealChildFrame>();
    auto *signers = page->findChild<QPushButton *>("pBSignatureCert");
    ASSERT_TRUE(QTest::qWaitFor([&] { return signers->isVisible(); }));
    const struct {
        const char *link, *title, *name;
    } cases[] = { { "pBSignatureCert", "签章者证书列表", "测试用户" },
        { "PBMakeSealCert", "制章者证书", "软印章制章中心" } };
    for (const auto &row : cases) {
        QString title, name;
        // click() below returns when the modal dialog has closed, so the dialog must be read from
        // within. The timer is queued before the click and fires in the dialog's own event loop;
        // reject() then lets click() return.
        QTimer::singleShot(0, page, [&] {
            auto *dialog = qobject_cast<yShowCertList *>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            // The selected entry should be a certificate below a heading: its parent gives the
            // title, the entry itself the name. Without a selection both stay empty and the
            // comparisons fail instead of crashing.
            const QTreeWidgetItem *current = dialog->findChild<QTreeWidget *>()->currentItem();
            name = current ? current->text(0) : QString();
            title = current && current->parent() ? current->parent()->text(0) : QString();
            dialog->reject();
        });
        page->findChild<QPushButton *>(row.link)->click();
        EXPECT_EQ(title, row.title);
        EXPECT_EQ(name, row.name);
    }
}

TEST_F(ToolPages, tellHowLongACertificateIsValid)
{
    auto *page = newPage<yMarkCAChildFrame>();
    const QStringList texts = shown(page);
    EXPECT_TRUE(texts.contains("测试用户") && texts.contains("软印章根证书")) << qPrintable(texts.join('|'));

    const QDateTime now(QDate(2024, 2, 28), QTime(12, 0));
    // With a limit of 30 days, 31 days left bring no link and 30 do. A started day counts as a
    // whole one, so 60 seconds still read as 1 day, while one second past the end is expired. A
    // certificate that is not valid yet gets no link.
    const struct {
        QDateTime from, to;
        const char *text;
        bool asksToRenew;
    } cases[] = {
        { now.addYears(-1), now.addDays(31), "剩余 31 天", false },
        { now.addYears(-1), now.addDays(30), "剩余 30 天", true },
        { now.addYears(-1), now.addSecs(60), "剩余 1 天", true },
        { now.addYears(-1), now.addSecs(-1), "已过期", true },
        { now.addDays(1), now.addYears(1), "尚未生效", false },
    };
    for (const auto &row : cases) {
        const QString notice = validityNotice(row.from, row.to, now, { 30, "https://ca.test/renew" });
        EXPECT_TRUE(QTextDocumentFragment::fromHtml(notice).toPlainText().contains(row.text)) << row.text;
        EXPECT_EQ(notice.contains("href=\"https://ca.test/renew\""), row.asksToRenew) << row.text;
        EXPECT_FALSE(validityNotice(row.from, row.to, now, { 30, "" }).contains("href")) << row.text;
    }
}

// Adds the settings file of the user and a timer that reads and closes message boxes. m_told keeps
// its text until another box replaces it, so each check looks for words that the box before did
// not say.
class ToolSettingsPage : public ToolPages {
protected:
    const QString m_path = userCfgFile("yMarkMainCfg.dll");
    QString m_told; // by the message boxes, which confirm themselves
    QTimer m_reader;

    void SetUp() override
    {
        qputenv("no_proxy", "127.0.0.1");
        // A box opened by click() holds the test in a nested event loop, where this timer goes on
        // firing every 10 ms: it notes the texts and rejects the box, and click() returns.
        QObject::connect(&m_reader, &QTimer::timeout, &m_window, [this] {
            if (auto *box = qobject_cast<QDialog *>(QApplication::activeModalWidget())) {
                m_told = shown(box).join(' ');
                box->reject();
            }
        });
        m_reader.start(10);
    }
    QString stored() const
    {
        QFile file(m_path);
        return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
    }
};

TEST_F(ToolSettingsPage, changesOnlyWhatTheUserChanges)
{
    const QString settings = QString(R"(<?xml version="1.0" encoding="UTF-8" standalone="yes"?>
<yMark>
    <!-- 管理员的说明 -->
    <Global>
        <Server>https://seal.test:8443</Server>
        <SourceSeal>0</SourceSeal>
        <SourceCert>7</SourceCert>
        <OfAnother unit="a">b</OfAnother>
        <Version>%1</Version>
    </Global>
</yMark>
)")
                                 .arg(installedSetting("Global", "Version"));
    ASSERT_TRUE(replaceFile(m_path, settings.toUtf8()));
    auto *page = newPage<yMarkMainCfgChildFrame>();
    auto *seals = page->findChild<QComboBox *>("QCBSealSource");
    EXPECT_EQ(page->findChild<QLineEdit *>("QLEServiceURL")->text(), "seal.test:8443");
    EXPECT_EQ(page->findChild<QComboBox *>("QCBSevericeURL")->currentText(), "https://");
    EXPECT_EQ(seals->currentText(), "自动");
    EXPECT_EQ(page->findChild<QComboBox *>("QCBCertSource")->currentText(), "UKey");
    EXPECT_EQ(stored(), settings) << "written by looking at it";

    // One step down moves the choice from 0 to 1 and is stored at once. The expected text is the
    // original with that one digit changed, so the comment and the other elements must stay as
    // they were.
    QTest::keyClick(seals, Qt::Key_Down);
    EXPECT_EQ(stored(), QString(settings).replace("<SourceSeal>0", "<SourceSeal>1"));
}

TEST_F(ToolSettingsPage, keepsAServerThatAnswers)
{
    auto *page = newPage<yMarkMainCfgChildFrame>();
    auto *address = page->findChild<QLineEdit *>("QLEServiceURL");
    auto *test = page->findChild<QPushButton *>("MainCfgTestButton");
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    QObject::connect(&server, &QTcpServer::newConnection, &server, [&server] {
        QTcpSocket *caller = server.nextPendingConnection();
        // A 404 is enough, as the page asks whether a server answers and not what. The empty body
        // and the closed connection let the caller finish at once.
        caller->write("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
        caller->disconnectFromHost();
    });
    const QString url = QString("http://127.0.0.1:%1").arg(server.serverPort());

    const QString before = stored();
    address->setText("  ");
    test->click();
    EXPECT_TRUE(m_told.contains("服务器地址不能为空")) << qPrintable(m_told);
    EXPECT_EQ(stored(), before);

    address->setText(url);
    test->click();
    EXPECT_TRUE(m_told.contains("服务器地址测试成功")) << qPrintable(m_told);
    EXPECT_EQ(address->text(), url.mid(7));
    EXPECT_TRUE(stored().contains("<Server>" + url + "</Server>"));

    server.close();
    // An address that fails is not stored: the file keeps the one that answered.
    address->setText("127.0.0.1:1");
    test->click();
    EXPECT_TRUE(m_told.contains("服务器地址测试失败")) << qPrintable(m_told);
    EXPECT_TRUE(stored().contains("<Server>" + url + "</Server>"));
}
