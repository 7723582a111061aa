// Hosts seal and check documents in a window, with the soft seal and a store of its own.
#include <memory>

#include <QApplication>
#include <QBuffer>
#include <QImage>
#include <QPointer>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "tests/document/sample_files.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/window/IKWFixedChildFrame.h"
#include "ui/window/IKWMainWindow.h"

class HostSeals : public testing::Test {
protected:
    HostSeals()
    {
        qputenv("SOFTSEAL_STORE", folder.filePath("store").toUtf8());
        QProcess maker;
        maker.start(qEnvironmentVariable("KW_INST") + "/bin/softseal", QStringList());
        maker.write("123456\n");
        maker.closeWriteChannel();
        EXPECT_TRUE(maker.waitForFinished() && maker.exitCode() == 0) << maker.readAllStandardError().data();

        IKWOESManager *manager = kwGlobal()->oesManager();
        before = manager->providers().indexOf(manager->currentProvider());
        manager->setCurrentProviderIndex(manager->providers().size() - 1);
        IKWMainWindow *made = nullptr;
        KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
        window.reset(made);
        window->show();
        // What a host does wrong is told to the user.
        answering.start(20);
        QObject::connect(&answering, &QTimer::timeout, [this] {
            if (auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget())) {
                ++told;
                box->reject();
            }
        });
    }
    ~HostSeals() override
    {
        window.reset();
        kwGlobal()->oesManager()->setCurrentProviderIndex(before);
        qunsetenv("SOFTSEAL_STORE");
    }

    IKWFixedChildFrame *open(const QString &name, const QByteArray &content)
    {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
        file.close();
        window->openFile(file.fileName());
        QTest::qWait(100);
        return qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    }

    QTemporaryDir folder;
    std::unique_ptr<IKWMainWindow> window;
    QTimer answering;
    int before, told = 0;
};

TEST_F(HostSeals, ByTextPointAndPercentAndAcrossPages)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "alpha contract", "beta contract", "gamma contract" }));
    ASSERT_TRUE(frame);
    const auto sign = [&](const char *pin, int mode, int page, const char *pos) {
        return frame->invoke("CreateSignature", { "", "0", pin, mode, page, pos, "" }).toInt();
    };
    const struct {
        const char *pin;
        int mode, page;
        const char *pos;
        int answer, signatures;
    } cases[] = {
        { "123456", 1, 0, "100*200", -1, 0 }, { "123456", 1, 4, "100*200", -1, 0 },
        { "123456", 1, 1, "100,200", -1, 0 }, { "123456", 9, 1, "100*200", -1, 0 },
        { "123456", 0, 1, "beta", -1, 0 }, // stands on another page
        { "000000", 0, 2, "beta", -1, 0 }, { "123456", 0, 2, "beta", 0, 1 },
        { "123456", 1, 1, "300*400", 0, 2 }, { "123456", 2, 3, "50*50", 0, 3 },
        { "123456", 5, 2, "contract", 0, 5 }, // each from page 2 on
    };
    for (const auto &each : cases) {
        EXPECT_EQ(sign(each.pin, each.mode, each.page, each.pos), each.answer) << each.mode << each.pos;
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}).toInt(), each.signatures) << each.mode << each.pos;
        EXPECT_FALSE(frame->getDoc()->isModified()) << "signed and saved";
    }

    const auto across = [&](int ratioMode, const char *ratios) {
        return frame->invoke("CreateStraddleSignature", { 0, "123456", "0*500", ratioMode, 1, ratios, "" })
            .toInt();
    };
    EXPECT_EQ(across(2, ""), -1);
    EXPECT_EQ(across(1, "30,60"), -1);
    EXPECT_EQ(across(1, "2,98"), -1);
    EXPECT_EQ(across(1, "30,30,40"), 0);
    EXPECT_EQ(frame->invoke("SeriesSignature", { "", "0", "123456", 1, 2, 9, "9*9", "", 1 }), false);
    EXPECT_EQ(frame->invoke("SeriesSignature", { "", "0", "123456", 1, 1, 3, "200*700", "", 0 }), true);

    const QString all = frame->invoke("SignatureItem", { -1 }).toString();
    EXPECT_EQ(all.count("<SignatureVerify>True"), 7) << all.toStdString();
    EXPECT_EQ(frame->invoke("SignatureItem", { 1 }).toString().count("<Item>"), 1);
    EXPECT_TRUE(QTest::qWaitFor([&] { return told == 4; })) << "the wrong PIN and the wrong shares";

    EXPECT_EQ(frame->invoke("AuthSignature", { qlonglong(4711), "" }), false) << "no handle of a signature";
    EXPECT_EQ(frame->invoke("DestroySignature", {}), true);
    EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 0);
}

TEST_F(HostSeals, AWindowClosesInTheMiddleOfTheCheck)
{
    QPointer<IKWFixedChildFrame> frame = open("a.ofd", ofdOf({ "one", "two", "three" }));
    ASSERT_TRUE(frame);
    ASSERT_EQ(frame->invoke("SeriesSignature", { "", "0", "123456", 1, 1, 3, "200*700", "", 0 }), true);
    frame->invoke("autoVerifySign", {});
    EXPECT_EQ(frame->invoke("close", {}), true);
    EXPECT_TRUE(QTest::qWaitFor([&] { return frame.isNull(); }));
}

// A seal is made of the picture, and signs.
TEST_F(HostSeals, WithAPicture)
{
    IKWFixedChildFrame *frame = open("a.pdf", pdfOf({ "one", "two" }));
    ASSERT_TRUE(frame);
    QByteArray png;
    QBuffer buffer(&png);
    QImage picture(40, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    picture.save(&buffer, "PNG");
    const auto sign = [&](const QString &image) {
        return frame
            ->invoke(
                "CreateSignatureByImage", { "UK00000001", "123456", image, 40, 20, 1, 1, 2, "200*300", "" })
            .toInt();
    };
    EXPECT_EQ(sign("no picture"), -1);
    EXPECT_EQ(sign(QString::fromLatin1(png.toBase64())), 0);
    EXPECT_TRUE(frame->invoke("SignatureItem", { 0 }).toString().contains("<SignatureVerify>True"));
}

// The word stands in the middle of the seal, however the page is turned for reading.
TEST_F(HostSeals, HitTheWordOnTurnedPages)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "first\nsecond\nhere" }));
    ASSERT_TRUE(frame);
    frame->getDoc()->setRotate(90);
    const QStringList hit = frame->invoke("SearchText", { "here" }).toString().split('@');
    ASSERT_EQ(hit.size(), 3);
    ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 0, 1, "here", "" }), 0);
    IKWDocSignatureManager *signatures = frame->getDoc()->signatureManager();
    signatures->loadAllSignV2({});
    const QRect seal = signatures->recordAt(0).stampRect;
    EXPECT_NEAR(seal.center().x(), hit[1].toDouble() + 15, 20);
    EXPECT_NEAR(seal.center().y(), hit[2].toDouble() + 8, 10);
}
