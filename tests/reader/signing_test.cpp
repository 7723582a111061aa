// Hosts seal and check documents.
#include <memory>

#include <QBuffer>
#include <QDir>
#include <QImage>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QLabel>
#include <QPointer>
#include <QSettings>
#include <QPushButton>
#include <QRadioButton>
#include <QSignalSpy>

#include "base/KWPaths.h"
#include "base/KWXmlConfig.h"
#include "base/PinCache.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocSignatureManager.h"
#include "tests/engine/signed_pdf.h"
#include "tests/reader/host_seals.h"
#include "tests/ui/painted.h"
#include "ui/signing/CrossPageSettings.h"
#include "ui/signing/KWDocViewSignature.h"
#include "ui/signing/KWProtectionFeature.h"
#include "ui/signing/KWSignatureDlg.h"
#include "ui/widgets/KWPictureStrip.h"
#include "ui/signing/SealProviders.h"
#include "ui/signing/SignatureActions.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"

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
    QSignalSpy saves(frame, &IKWChildFrame::OnSave);
    for (const auto &each : cases) {
        saves.clear();
        EXPECT_EQ(sign(each.pin, each.mode, each.page, each.pos), each.answer) << each.mode << each.pos;
        QCoreApplication::processEvents();
        EXPECT_EQ(saves.size(), each.answer == 0 ? 1 : 0) << each.mode << each.pos;
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}).toInt(), each.signatures) << each.mode << each.pos;
        EXPECT_FALSE(frame->getDoc()->isModified()) << "signed and saved";
    }

    EXPECT_EQ(frame->invoke("CreateSignature", { "", "公章", "123456", 1, 1, "300*400", "" }), -1)
        << "a name is no index, and least of all that of the first seal";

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

TEST_F(HostSeals, AreLeftOutOfOnePrintAlone)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(frame);
    ASSERT_EQ(frame->invoke("SeriesSignature", { "", "0", "123456", 1, 1, 1, "200*700", "", 0 }), true);
    KWPrintPageParams everything;
    everything.flags = PrintEverything;
    const auto printed = [&] { return frame->getDoc()->printPage(1, everything); };
    const QImage sealed = printed();
    const QString out = folder.filePath("out.pdf");
    EXPECT_EQ(frame->invoke("PrintOut", { out, "", -1, 1, R"({"signsatus": 0})" }), true);
    EXPECT_EQ(printed(), sealed);
    frame->getDoc()->signatureManager()->setSignPrintStatus(0);
    EXPECT_NE(printed(), sealed);
}

TEST_F(HostSeals, TheirVerdictIsHeardToo)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(frame);
    ASSERT_EQ(frame->invoke("SeriesSignature", { "", "0", "123456", 1, 1, 1, "200*700", "", 0 }), true);
    frame->invoke("autoVerifySign", {});
    const auto *bar = frame->findChild<QWidget *>("verdictBar");
    ASSERT_TRUE(bar);
    EXPECT_TRUE(QTest::qWaitFor([&] { return bar->accessibleName().contains("有效"); }))
        << qPrintable(bar->accessibleName());

    // Who checks a single one again hears the same above the pages.
    const QString maker = folder.filePath("store/maker.pem"), gone = maker + "_";
    IKWDocSignatureManager *signatures = frame->getDoc()->signatureManager();
    KWDocViewScene *view = frame->getView();
    const QRectF seal = signatures->recordAt(0).stampRect();
    view->gotoPage(1, int(seal.left()), int(seal.top()) - 200);
    QTest::qWait(300);
    Painted painted(view->viewport());
    for (const char *verdict : { "无法确认", "有效" }) {
        ASSERT_TRUE(QFile::exists(maker) ? QFile::rename(maker, gone) : QFile::rename(gone, maker));
        EXPECT_TRUE(signatures->verifySignatureEx(signatures->recordAt(0).signature,
            providerRecord(kwGlobal()->oesManager()->currentProvider()), false, nullptr));
        EXPECT_TRUE(bar->accessibleName().contains(verdict)) << qPrintable(bar->accessibleName());
        QTest::qWait(300);
        EXPECT_TRUE(painted.take().contains(view->pagePointToViewport(1, seal.topLeft()).toPoint()))
            << "its frame";
    }
}

// Who sends a sealed contract in confidence is not told that this would break the seal.
TEST_F(HostSeals, StayValidBelowAProtection)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "one", "two" }));
    ASSERT_TRUE(frame);
    ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, "300*400", "" }), 0);
    for (const char *range : { "", "2" }) {
        QTimer::singleShot(100, [range] {
            QWidget *dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            for (QLineEdit *edit : dialog->findChildren<QLineEdit *>())
                edit->setText(edit->echoMode() == QLineEdit::Password ? "secret" : range);
            for (QRadioButton *button : dialog->findChildren<QRadioButton *>())
                if (*range && button->text() == "页面范围")
                    button->click();
            QTest::keyClick(dialog, Qt::Key_Return);
        });
        frame->feature<KWProtectionFeature>()->on_appmenu_docEncrypt_clicked();
        EXPECT_EQ(frame->getDoc()->encryptManager()->docEncryptArea(), *range ? 2 : 1);
        EXPECT_TRUE(frame->getDoc()->save());
        const QString verdict = frame->invoke("SignatureItem", { -1 }).toString();
        EXPECT_TRUE(verdict.contains("<SignatureVerify>True")) << verdict.toStdString();
    }
    EXPECT_EQ(told, 0);

    // Who gets the file has no password yet: nothing speaks against the seal.
    ASSERT_TRUE(QFile::copy(folder.filePath("a.ofd"), folder.filePath("b.ofd")));
    ASSERT_TRUE(window->openFile(folder.filePath("b.ofd")));
    frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_TRUE(frame && frame->getDoc());
    const auto isSeal = [&](int status) {
        IKWDocSignatureManager *signatures = frame->getDoc()->signatureManager();
        return QTest::qWaitFor([&] { return signatures->recordAt(0).status == status; });
    };
    EXPECT_TRUE(isSeal(SignatureDoubtful));
    EXPECT_TRUE(frame->getDoc()->encryptManager()->openEncryptDoc("admin", "secret"));
    EXPECT_TRUE(isSeal(SignatureValid)) << "checked again by itself";
}

TEST_F(HostSeals, AreOfferedAlsoWhenTheRememberedPinIsOld)
{
    const std::string key = "UK00000001";
    KWXmlConfig(userCfgFile("yMarkMainCfg.dll")).setValue("Global", "CurAccount", key);
    KWXmlConfig(userCfgFile("addons/Quorel.OFDSealKit/OFDSealKitConfig.dll"), "Quorel")
        .setValue("QuorelReaderXML", "SubName", "somebody");
    for (const char *pin : { "123456", "654321" }) {
        ASSERT_TRUE(savePinCache(QString::fromStdString(key), pin, 0));
        EXPECT_EQ(KWSignatureDlg(false, true, false, nullptr).isReady(), pin[0] == '1' ? 2 : 3);
    }
    clearPinCache();
}

static KWPictureStrip *sealsOf(const KWSignatureDlg &dialog) { return dialog.findChild<KWPictureStrip *>(); }

// Another company's may stand in its place by now.
TEST_F(HostSeals, StayChosenByTheirIdentifier)
{
    const struct {
        int place;
        const char *id;
        int chosen;
    } cases[] = { { 0, "1002", 1 }, { 1, "1001", 0 }, { 1, "gone", -1 } };
    QSettings settings(kwGlobal()->userConfigFile("deflautCfg.ini"), QSettings::IniFormat);
    for (const auto &each : cases) {
        settings.setValue("DefSysCfg/sign/SelIndex", each.place);
        settings.setValue("DefSysCfg/sign/SelIndex/id", each.id);
        settings.sync();
        KWSignatureDlg dialog(false, true, true, nullptr);
        dialog.setSignDocument(1);
        dialog.findChild<QLineEdit *>("keyPinEdit")->setText("123456");
        dialog.show();
        sealsOf(dialog)->findChild<QListWidget *>()->setFocus(); // which makes a row the current one
        EXPECT_EQ(sealsOf(dialog)->current(), each.chosen) << each.id;
        dialog.accept();
        EXPECT_EQ(dialog.result(), each.chosen < 0 ? QDialog::Rejected : QDialog::Accepted) << each.id;
    }
    KWSignatureDlg dialog(false, true, true, nullptr);
    sealsOf(dialog)->setCurrent(1);
    dialog.findChild<QLineEdit *>("keyPinEdit")->setText("123456");
    dialog.accept();
    EXPECT_EQ(settings.value("DefSysCfg/sign/SelIndex/id").toString(), "1002");
    settings.remove("DefSysCfg/sign/SelIndex");
}

// It is told that there are no seals, or a provider hangs, while its window goes.
TEST_F(HostSeals, AreOfferedByADialogThatOutlivesItsWindow)
{
    auto window = std::make_unique<QWidget>();
    KWSignatureDlg dialog(false, true, true, window.get());
    window.reset();
    EXPECT_FALSE(dialog.parentWidget());
}

TEST_F(HostSeals, TakeThePinAtOnceAfterAClickOnASeal)
{
    KWSignatureDlg dialog(false, true, true, nullptr);
    dialog.show();
    auto *seals = dialog.findChild<QListWidget *>();
    auto *pin = dialog.findChild<QLineEdit *>("keyPinEdit");
    pin->setText("old");
    seals->setFocus();
    QTest::keyClicks(seals, "1");
    QTest::keyClicks(pin, "23");
    EXPECT_EQ(pin->text(), "123");
}

// Pages that were chosen for another document mean nothing where the place of the seal is known.
TEST_F(HostSeals, AreChosenWithoutPagesWhereTheirPlaceIsKnown)
{
    QSettings settings(kwGlobal()->userConfigFile("deflautCfg.ini"), QSettings::IniFormat);
    settings.setValue("DefSysCfg/sign/MouseSignAct", 1);
    settings.setValue("DefSysCfg/sign/MouseSignAct/param", "5-9");
    settings.sync();
    KWSignatureDlg dialog(false, true, true, nullptr);
    dialog.leaveOutPlaces();
    dialog.findChild<QLineEdit *>("keyPinEdit")->setText("123456");
    dialog.accept();
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
    EXPECT_EQ(dialog.selectedSeal().placementMode, PlacedOnce);
    settings.sync();
    EXPECT_EQ(settings.value("DefSysCfg/sign/MouseSignAct").toInt(), 1)
        << "the next ordinary seal asks again";
    settings.remove("DefSysCfg/sign");
}

TEST_F(HostSeals, AreSetDownOnceByADoubleClick)
{
    IKWFixedChildFrame *frame = open("a.pdf", pdfOf({ "one" }));
    ASSERT_TRUE(frame);
    KWSignatureDlg dialog(false, true, true, nullptr);
    dialog.findChild<QLineEdit *>("keyPinEdit")->setText("123456");
    dialog.accept();
    stSealData seal = dialog.selectedSeal();
    seal.placementMode = PlacedAgain;
    auto *view = frame->findChild<IKWDocViewScene *>();
    view->layer<KWDocViewSignature>()->setSealData(seal);
    view->setMouseMode(SealTool);
    int heard = 0, early = 0;
    QObject::connect(frame, &IKWChildFrame::OnAddSignature, frame, [&] {
        ++heard;
        early += frame->getDoc()->isModified();
    });
    const QPoint spots[] = { { 200, 200 }, { 300, 300 } };
    QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, spots[0]); // still the one that ended the dialog
    EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 0);
    const int later = QApplication::doubleClickInterval() + 100;
    QTest::qWait(later);
    emit qApp->applicationStateChanged(Qt::ApplicationActive);
    QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, spots[0]); // which brought the window back
    EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 0);
    QTest::qWait(later);
    for (const QPoint &spot : spots) {
        QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, spot);
        QTest::mouseDClick(view->viewport(), Qt::LeftButton, {}, spot); // its second press
        QTest::mouseRelease(view->viewport(), Qt::LeftButton, {}, spot);
    }
    EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 2);
    EXPECT_EQ(told, 0) << "each is stored before the next one is made";
    QCoreApplication::processEvents();
    EXPECT_EQ(heard, 2);
    EXPECT_EQ(early, 0) << "a host goes on with the document at once";

    // Who can't have it stored is told so once.
    ASSERT_TRUE(QDir(folder.path()).rename("a.pdf", "b.pdf") && QDir(folder.path()).mkdir("a.pdf"));
    QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, spots[0]);
    QTest::qWait(300);
    EXPECT_EQ(told, 1);
    QSettings(kwGlobal()->userConfigFile("deflautCfg.ini"), QSettings::IniFormat).remove("DefSysCfg/sign");
}

TEST_F(HostSeals, ThatHaveExpiredAskForNoPin)
{
    QFile description(folder.filePath("old.json"));
    ASSERT_TRUE(description.open(QIODevice::WriteOnly));
    description.write(R"({"subjects":[{"id":"UK1","name":"somebody","orgName":"company","type":"1","seals":[
        {"esID":"1","name":"old","from":"2020-01-01 00:00:00","to":"2021-01-01 00:00:00"}]}]})");
    description.close();
    const QString store = folder.filePath("oldstore");
    QProcess maker;
    maker.start(
        qEnvironmentVariable("KW_INST") + "/bin/softseal", { "--store", store, description.fileName() });
    maker.write("123456\n");
    ASSERT_TRUE(maker.waitForFinished() && maker.exitCode() == 0);
    qputenv("SOFTSEAL_STORE", store.toUtf8());
    KWSignatureDlg dialog(false, true, true, nullptr);
    ASSERT_EQ(dialog.isReady(), 1);
    const auto says = [&](const QString &words) {
        const QList<QLabel *> labels = dialog.findChildren<QLabel *>();
        return std::any_of(
            labels.begin(), labels.end(), [&](const QLabel *label) { return label->text() == words; });
    };
    EXPECT_TRUE(says("该印章已于 2021-01-01 过期，不能盖章"));
    dialog.findChild<QLineEdit *>("keyPinEdit")->setText("wrong pin");
    dialog.accept();
    EXPECT_EQ(dialog.result(), QDialog::Rejected);
    EXPECT_TRUE(says("该印章已于 2021-01-01 过期，不能盖章")) << "and the PIN was not tried";
}

// A host that hears -1 tries again: the document would have the seal twice.
TEST_F(HostSeals, LeaveNothingBehindWhenTheyCannotBeSaved)
{
    for (const QString &name : { QString("a.ofd"), QString("a.pdf") }) {
        IKWFixedChildFrame *frame = open(name, name == "a.pdf" ? pdfOf({ "one" }) : ofdOf({ "one" }));
        ASSERT_TRUE(frame);
        const auto sign = [&] {
            return frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, "300*400", "" }).toInt();
        };
        const QString aside = folder.filePath("aside");
        int saves = 0; // a folder takes the place of the file meanwhile
        const auto spoil = QObject::connect(frame, &IKWChildFrame::OnSave, [&] {
            ++saves;
            EXPECT_TRUE(QFile::rename(folder.filePath(name), aside) && QDir(folder.path()).mkdir(name));
        });
        EXPECT_EQ(sign(), -1) << qPrintable(name);
        QObject::disconnect(spoil);
        EXPECT_EQ(saves, 1) << "it was signed";
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 0) << qPrintable(name);
        EXPECT_TRUE(QDir(folder.path()).rmdir(name) && QFile::rename(aside, folder.filePath(name)));
        EXPECT_EQ(sign(), 0) << qPrintable(name);
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 1) << qPrintable(name);
    }
}

TEST_F(HostSeals, TakeSignaturesAway)
{
    for (const QString &name : { QString("a.ofd"), QString("a.pdf") }) {
        IKWFixedChildFrame *frame = open(name, name == "a.pdf" ? pdfOf({ "one" }) : ofdOf({ "one" }));
        ASSERT_TRUE(frame);
        for (const char *place : { "100*200", "300*400", "500*600" })
            ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, place, "" }), 0);
        EXPECT_EQ(frame->invoke("DeleteSignature", { "ceshi", "" }), false) << "another one's key";
        EXPECT_EQ(frame->invoke("DestroySignature", {}), false) << "nobody typed the PIN";
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 3) << qPrintable(name);
        ASSERT_TRUE(kwGlobal()->oesManager()->loginProvider("123456"));
        EXPECT_EQ(frame->invoke("DestroySignature", {}), true) << qPrintable(name);
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 0) << qPrintable(name);
    }
}

// Larger than the page, which shows a part of it.
TEST_F(HostSeals, AskWhereTheyWouldBeCut)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(frame);
    auto *view = frame->findChild<IKWDocViewScene *>();
    answering.stop();
    for (const char *button : { "NoBtn", "YesBtn" }) {
        KWSignatureDlg dialog(false, true, true, nullptr);
        dialog.findChild<QLineEdit *>("keyPinEdit")->setText("123456");
        dialog.accept();
        stSealData seal = dialog.selectedSeal();
        seal.widthMM = seal.heightMM = 400;
        view->layer<KWDocViewSignature>()->setSealData(seal);
        view->setMouseMode(SealTool);
        QTest::qWait(QApplication::doubleClickInterval() + 100);
        QString question;
        QTimer::singleShot(1000, [&] {
            QWidget *box = QApplication::activeModalWidget();
            ASSERT_TRUE(box);
            for (const QLabel *label : box->findChildren<QLabel *>())
                question += label->text();
            QTest::mouseClick(box->findChild<QPushButton *>(button), Qt::LeftButton);
        });
        QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, { 200, 200 });
        EXPECT_TRUE(question.contains("显示不完整")) << qPrintable(question);
        const bool said = button == std::string("YesBtn");
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), said);
        EXPECT_EQ(view->mouseMode(), said ? HandTool : SealTool) << "who says no looks for another place";
    }
    answering.start();
}

// A hasty enter key withdraws nothing.
TEST_F(HostSeals, StayWhereTheUserDoesNotSayYes)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(frame);
    for (const char *place : { "100*200", "300*400" })
        ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, place, "" }), 0);
    IKWDocSignatureManager *signatures = frame->getDoc()->signatureManager();
    signatures->loadAllSignV2({});
    answering.stop();
    QString question;
    bool saidYes = true;
    QTimer::singleShot(200, [&] {
        QWidget *box = QApplication::activeModalWidget();
        for (const QLabel *label : box->findChildren<QLabel *>())
            question += label->text();
        QObject::connect(box->findChild<QPushButton *>("NoBtn"), &QPushButton::clicked, box,
            [&saidYes] { saidYes = false; });
        QTest::keyClick(box, Qt::Key_Return);
    });
    revokeSignature(frame->findChild<IKWDocViewScene *>(), signatures->recordAt(1).signature,
        signatures->recordAt(1).providerName);
    EXPECT_TRUE(question.contains("还剩 1 个签章")) << qPrintable(question);
    EXPECT_FALSE(saidYes);
    EXPECT_EQ(signatures->getSignCount(), 2);
    answering.start();
}

// What cannot be checked is not good, whatever the window calls it.
TEST_F(HostSeals, HearNothingGoodOfAnUnknownFormat)
{
    IKWFixedChildFrame *frame = open("a.pdf", pdfOf({ "one" }));
    ASSERT_TRUE(frame);
    ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, "300*400", "" }), 0);
    EXPECT_EQ(frame->invoke("SignatureItem", { 0 }).toString().count("<SignatureVerify>True"), 1);
    QFile file(folder.filePath("a.pdf"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    frame = open("b.pdf", file.readAll().replace("/GM.sm2seal", "/GM.sm2what"));
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->invoke("SignatureItem", { 0 }).toString().count("<SignatureVerify>False"), 1);
    EXPECT_FALSE(lastUnheard(window.get()).isEmpty()) << "nor why";
}

// A sheet with other text lies over the signed page, as an annotation that the document had left room for.
TEST_F(HostSeals, HearNothingGoodOfACoveredPage)
{
    const QString file = folder.filePath("a.ofd");
    const auto rewrite = [&](const char *change) {
        const QString script
            = "import zipfile\nz = zipfile.ZipFile('%1')\np = {n: z.read(n) for n in z.namelist()}\n"
              "%2\nz = zipfile.ZipFile('%1', 'w')\nfor n in p: z.writestr(n, p[n])\nz.close()";
        return QProcess::execute("python3", { "-c", script.arg(file, QString::fromUtf8(change)) });
    };
    const auto answer = [&] {
        window->openFile(file);
        QTest::qWait(100);
        auto *frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
        const QString items = frame->invoke("SignatureItem", { 0 }).toString();
        frame->invoke("close", {});
        return items.mid(items.indexOf("<SignatureVerify>") + 17, 4).toStdString();
    };
    ASSERT_TRUE(open("a.ofd", ofdOf({ "one" }))->invoke("close", {}).toBool());
    ASSERT_EQ(rewrite("d = 'Doc_0/Document.xml'\np[d] = p[d].replace(b'</ofd:Document>', "
                      "b'<ofd:Annotations>Annots.xml</ofd:Annotations></ofd:Document>')"),
        0);
    window->openFile(file);
    QTest::qWait(100);
    auto *frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, "300*400", "" }), 0);
    ASSERT_TRUE(frame->invoke("close", {}).toBool());
    EXPECT_EQ(answer(), "True");
    ASSERT_EQ(
        rewrite("ns = b' xmlns:ofd=\"http://www.ofdspec.org/2016\"'\n"
                "p['Doc_0/Annots.xml'] = b'<ofd:Annotations' + ns + b'><ofd:Page PageID=\"100\"><ofd:FileLoc>"
                "Sheet.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>'\n"
                "p['Doc_0/Sheet.xml'] = b'<ofd:PageAnnot' + ns + b'><ofd:Annot ID=\"900\" Type=\"Path\">"
                "<ofd:Appearance Boundary=\"0 0 200 200\"/></ofd:Annot></ofd:PageAnnot>'"),
        0);
    EXPECT_EQ(answer(), "Fals");
}

// The seal of somebody whose authority is not known here is no forgery: paper and copies show it whole, with
// the small mark of a doubt.
TEST_F(HostSeals, LeaveWithASmallMarkWhereNobodyVouchesForThem)
{
    const QString pictures = folder.filePath("%1.png");
    const auto differences = [](const QImage &page, const QImage &other) {
        int count = 0;
        for (int y = 0; y < page.height(); ++y)
            for (int x = 0; x < page.width(); ++x)
                count += qAbs(qBlue(page.pixel(x, y)) - qBlue(other.pixel(x, y))) > 60; // more than an edge
        return count;
    };
    for (const QString &name : { QString("a.ofd"), QString("a.pdf") }) {
        IKWFixedChildFrame *frame = open(name, name == "a.pdf" ? pdfOf({ "one" }) : ofdOf({ "one" }));
        ASSERT_TRUE(frame);
        ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, "300*400", "" }), 0);
        ASSERT_TRUE(!frame->getDoc()->isModified() || frame->getDoc()->save());
        const QString file = folder.filePath(name), other = file + (name == "a.pdf" ? ".ofd" : ".pdf");
        const auto convert = [&](const QString &source, const QString &target) {
            EXPECT_EQ(kwGlobal()->docManager()->documentConvert(
                          source, target, "", QFileInfo(target).suffix(), 1, "1", 96),
                0);
            return target;
        };
        const auto copies = [&] {
            KWPrintPageParams paper;
            paper.flags = PrintBody | PrintAnnotations | PrintSeals | PrintUnrotated;
            paper.dpiX = paper.dpiY = 96;
            return QVector<QImage>{ QImage(convert(file, pictures.arg(1))),
                QImage(convert(convert(file, other), pictures.arg(2))),
                frame->getDoc()->printPage(1, paper) };
        };
        const QVector<QImage> good = copies();
        const QByteArray store = qgetenv("SOFTSEAL_STORE");
        qputenv("SOFTSEAL_STORE", folder.filePath("empty").toUtf8());
        frame->getDoc()->changeDocStatus(true); // what was known of it counts no more
        const QVector<QImage> doubtful = copies();
        EXPECT_TRUE(frame->invoke("SignatureItem", { 0 }).toString().contains("<SignatureVerify>False"));
        qputenv("SOFTSEAL_STORE", store);
        for (int i = 0; i < 3; ++i) {
            const int mark = differences(good[i], doubtful[i]);
            EXPECT_TRUE(mark > 30 && mark < 500) << qPrintable(name) << " " << i << ": " << mark;
        }
    }
}

// A PDF document of a program abroad, whose signer's certificate lies among the trusted ones.
TEST_F(HostSeals, CheckPdfSignaturesWithRsa)
{
    const std::string there = folder.path().toStdString();
    ASSERT_EQ(system(("cd '" + there
                  + "' && openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj "
                    "/CN=Signer 2>log")
                         .c_str()),
        0);
    int files = 0;
    const auto verdict = [&](const char *arguments, int days) {
        const time_t when = time(nullptr) + days * 86400;
        const std::string pdf = signedPdf(there, arguments, "adbe.pkcs7.detached", when);
        IKWFixedChildFrame *frame = open(QString::number(++files) + ".pdf", QByteArray::fromStdString(pdf));
        stOESInfo *provider = kwGlobal()->oesManager()->currentProvider();
        QVector<stSignVerifyInfo> reports;
        frame->getDoc()->signatureManager()->batchVerifySignNoThread(
            provider->name, { { provider->oesEntries, provider->name } }, &reports);
        return (QString::number(reports.value(0).status) + " " + reports.value(0).message).toStdString();
    };
    EXPECT_EQ(verdict("-md sha256", 0), "2 签章有效，证书有效性未知");
    ASSERT_TRUE(QFile::copy(folder.filePath("cert.pem"), folder.filePath("store/trust/abroad.pem")));
    EXPECT_EQ(verdict("-md sha256", 0), "1 签章有效，文档未被修改。签章证书由可信任的颁发机构签发。");
    EXPECT_EQ(verdict("-md sha1", 0),
        "2 签章本身有效，但它采用的摘要算法（MD5 或 SHA-1）已不安全，文档内容可能在签章之后被替换。");
    EXPECT_EQ(verdict("-md sha256 -noattr", -9), "0 证书不在有效期内");
    EXPECT_EQ(verdict("-md sha1 -noattr", -9), "0 证书不在有效期内") << "a doubt hides no fault";

    // Its field may show the seal of anybody: that gets no tick, and the verdict names who has signed.
    const std::string pdf = signedPdf(there, "-md sha256", "adbe.pkcs7.detached", time(nullptr));
    IKWFixedChildFrame *frame = open("marked.pdf", QByteArray::fromStdString(pdf));
    ASSERT_TRUE(frame);
    IKWDocSignatureManager *signatures = frame->getDoc()->signatureManager();
    frame->invoke("triggeredBatchVerify", {});
    ASSERT_TRUE(QTest::qWaitFor(
        [&] { return signatures->recordCount() == 1 && signatures->recordAt(0).status == SignatureValid; }));
    auto *view = frame->findChild<IKWDocViewScene *>();
    const QRectF place = signatures->recordAt(0).places.at(0).second;
    const QPoint corner = view->pagePointToViewport(1, place.topRight()).toPoint();
    const QImage around = view->viewport()->grab({ corner - QPoint(6, 6), QSize(12, 12) }).toImage();
    QImage paper = around;
    paper.fill(Qt::white);
    EXPECT_EQ(around, paper);
    const QString said = frame->findChild<QWidget *>("verdictBar")->accessibleName();
    EXPECT_TRUE(said.endsWith("签章者：Signer。")) << qPrintable(said);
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

// The word stands in the middle of the seal, however the page is turned, by itself or for reading.
TEST_F(HostSeals, HitTheWordOnTurnedPages)
{
    const auto hits = [&](IKWFixedChildFrame *frame, const QString &what) {
        const QStringList hit = frame->invoke("SearchText", { "here" }).toString().split('@');
        ASSERT_EQ(hit.size(), 3);
        ASSERT_EQ(frame->invoke("CreateSignature", { "", "0", "123456", 0, 1, "here", "" }), 0);
        IKWDocSignatureManager *signatures = frame->getDoc()->signatureManager();
        signatures->loadAllSignV2({});
        const QRect seal = signatures->recordAt(0).stampRect();
        EXPECT_NEAR(seal.center().x(), hit[1].toDouble() + 15, 30) << qPrintable(what);
        EXPECT_NEAR(seal.center().y(), hit[2].toDouble() + 8, 20) << qPrintable(what);
    };
    for (int degrees : { 90, 180, 270 }) {
        const QString name = QString::number(degrees);
        IKWFixedChildFrame *frame = open(name + ".ofd", ofdOf({ "first\nsecond\nhere" }));
        ASSERT_TRUE(frame);
        frame->getDoc()->setRotate(degrees);
        hits(frame, "turned for reading by " + name);
        frame = open(name + ".pdf", turnedPdfOf({ "first\nsecond\nhere" }, degrees));
        ASSERT_TRUE(frame);
        hits(frame, "turned by itself by " + name);
    }
}

TEST_F(HostSeals, ChooseWhichSealMayAndWhatTheSignatureIsCalled)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(frame);
    const auto sign = [&] {
        return frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, "300*400", "" }).toInt();
    };
    frame->invoke("setSealId", { "1001 " });
    EXPECT_EQ(sign(), -1);
    EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 0);
    frame->invoke("setSealId", { "1001" });
    EXPECT_EQ(frame->invoke("SetDisplaySignName", { "经办人" }), true);
    EXPECT_EQ(sign(), 0);
    EXPECT_EQ(frame->invoke("ShowSignDlg", { 3 }), false);
    EXPECT_EQ(frame->invoke("ShowSignDlg", { 0 }), true) << "says that one page is too few";
    EXPECT_EQ(frame->invoke("DeleteSignature", { "" }), QVariant()) << "an argument is missing";
    EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 1);
}

// The user has said how; another number of pages is no reason to ask him again.
TEST(Sealing, CrossPageSealsAreDividedForEachDocument)
{
    const struct {
        const char *strategy, *first;
        int pages;
        const char *split;
    } cases[] = {
        { "1", "", 3, "1-0.340000,2-0.330000,3-0.330000," },
        { "0", "40", 4, "1-0.400000,2-0.200000,3-0.200000,4-0.200000," },
        { "1", "", 60, "" }, // too narrow to be seen
    };
    KWXmlConfig file = platformSettings();
    for (const auto &each : cases) {
        file.setValue("CrossPage", "OneSide", "1");
        file.setValue("CrossPage", "OneSideStrategy", each.strategy);
        file.setValue("CrossPage", "OneSideStrategy1", each.first);
        file.setValue("CrossPage", "OneSideSplit", "1-0.5,2-0.5,");
        CrossPageSettings settings = CrossPageSettings::read();
        EXPECT_FALSE(settings.fits(each.pages));
        EXPECT_EQ(settings.divideFor(each.pages), *each.split != 0);
        EXPECT_EQ(settings.split, each.split);
    }
    // In the seal's dialog he chooses between the two usual ways alone.
    for (const int pages : { 4, 60 }) {
        CrossPageSettings::choose(true, pages);
        EXPECT_TRUE(CrossPageSettings::read().oneSide);
        EXPECT_TRUE(CrossPageSettings::read().fits(pages)) << pages;
    }
    CrossPageSettings::choose(false, 4);
    EXPECT_EQ(CrossPageSettings::read().split, "0-0.500000,1-0.500000,");
    CrossPageSettings().write();
}
