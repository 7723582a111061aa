// A provider that hangs, fails or answers nonsense: the window lives on, and the document stays as it was.
#include <QElapsedTimer>
#include <QPointer>
#include <QPushButton>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocSignatureManager.h"
#include "engine/table/oes_entries.h"
#include "tests/reader/host_seals.h"
#include "tests/ui/longest_event.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/signing/KWSealingFeature.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWBusyMark.h"

// Steers the provider through a file: behave() writes the name of an entry and a manner, such as
// OES_Sign hang, and an empty text brings it back to normal. Calls that wait run the event loop,
// so timers of a test can act in the middle of a sign().
class NastyProvider : public HostSeals {
protected:
    NastyProvider()
    {
        IKWOESManager *manager = kwGlobal()->oesManager();
        // The base has just chosen the last provider; this one stands right before it. The index
        // found first is still kept in the base, whose destructor puts it back.
        manager->setCurrentProviderIndex(manager->providers().size() - 2);
        qputenv("KW_NASTY", folder.filePath("nasty").toUtf8());
        // A user who gives up does so as soon as he can.
        QObject::connect(&impatience, &QTimer::timeout, [this] {
            // The mark is looked for among the widgets of the whole application, and its button is
            // pressed only while givesUp is set. givenUp counts the clicks, so a test can tell a
            // call cancelled by the user from one that failed by itself.
            for (QWidget *each : QApplication::allWidgets()) {
                auto *mark = qobject_cast<KWBusyMark *>(each);
                auto *cancel = mark && mark->isVisible() ? mark->findChild<QPushButton *>() : nullptr;
                if (cancel && cancel->isVisible() && givesUp) {
                    QTest::mouseClick(cancel, Qt::LeftButton);
                    ++givenUp;
                }
            }
        });
        impatience.start(20);
    }
    ~NastyProvider() override
    {
        // Runs before the base closes the window, so the provider answers again by then.
        recover();
        qunsetenv("KW_NASTY");
    }

    void behave(const QByteArray &how)
    {
        QFile file(folder.filePath("nasty"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(how) == how.size());
    }
    void recover()
    {
        behave("");
        const ofd_sign_interface *entries = kwGlobal()->oesManager()->currentProvider()->oesEntries;
        int length = 0; // nobody is asked before the call that hung has come back
        // Asks for the sign method until the answer is 0, with the event loop running meanwhile.
        // The provider asked is the current one, so tests must not leave another one chosen.
        EXPECT_TRUE(QTest::qWaitFor([&] { return entries->OES_GetSignMethod(nullptr, &length) == 0; }));
    }
    // Signs at one fixed position with the string that was fed to softseal. 0 means success, -1 a
    // failure or a cancelled call.
    static int sign(IKWFixedChildFrame *frame)
    {
        return frame->invoke("CreateSignature", { "", "0", "123456", 1, 1, "300*400", "" }).toInt();
    }

    QTimer impatience;
    bool givesUp = false;
    int givenUp = 0;
};

TEST_F(NastyProvider, LeavesWindowAndDocumentAlone)
{
    for (const char *name : { "a.ofd", "a.pdf" }) {
        IKWFixedChildFrame *frame = open(
            name, QByteArray(name).endsWith("pdf") ? pdfOf({ "one" }) : ofdOf({ "one" }));
        ASSERT_TRUE(frame);
        LongestEvent pause;
        for (const char *how : { "OES_Login hang", "OES_GetSealList hang", "OES_GetSealList nonsense",
                 "OES_GetSeal fail", "OES_Sign hang", "OES_Sign fail", "OES_Sign nonsense" }) {
            behave(how);
            const int before = givenUp;
            // The others end by themselves, however busy the machine is.
            givesUp = QByteArray(how).endsWith("hang");
            EXPECT_EQ(sign(frame), -1) << how;
            // Checked in both directions: OES_Sign hang must have been cancelled by a click, and
            // OES_Sign fail must have ended without one.
            EXPECT_EQ(givenUp > before, givesUp) << how;
            EXPECT_EQ(frame->invoke("GetDocSignsCount", {}).toInt(), 0) << how;
            EXPECT_FALSE(frame->getDoc()->isModified()) << how;
            recover();
        }
        EXPECT_LT(pause.milliseconds(), 1500);
        behave("OES_Sign slow");
        givesUp = false;
        EXPECT_EQ(sign(frame), 0) << "slow is no fault";
        behave("");
        EXPECT_TRUE(frame->invoke("SignatureItem", { 0 }).toString().contains("<SignatureVerify>True"));
    }
}

TEST_F(NastyProvider, AsksNoMoreWhenTheUserGivesUp)
{
    IKWFixedChildFrame *frame = open("a.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(frame);
    givesUp = true;
    behave("OES_Sign ask");
    EXPECT_EQ(sign(frame), -1);
    EXPECT_GT(givenUp, 0);
    givesUp = false;
    recover(); // long before its window would end by itself
    EXPECT_EQ(sign(frame), 0);
}

// Nor do the questions of hosts and of the pointer, while the user is asked for his PIN.
TEST_F(NastyProvider, HoldsUpNoQuestion)
{
    for (const char *name : { "a.ofd", "a.pdf" }) {
        const QStringList pages = { "one", "two" };
        IKWFixedChildFrame *frame = open(
            name, QByteArray(name).endsWith("pdf") ? pdfOf(pages) : ofdOf(pages));
        ASSERT_TRUE(frame);
        ASSERT_EQ(sign(frame), 0);
        const QVariant width = frame->invoke("GetPageSize", { 1, 0 });
        const bool mayEdit = frame->getDoc()->grants(KWRight::Edits);
        behave("OES_Sign hang");
        givesUp = false;
        int asked = 0;
        qint64 longest = 0;
        QTimer host;
        QObject::connect(&host, &QTimer::timeout, [&] {
            if (!QFile::exists(folder.filePath("nasty.hangs")))
                return; // on a busy machine the way to the provider is long
            LongestEvent questions;
            EXPECT_EQ(frame->invoke("GetPageSize", { 1, 0 }), width) << name;
            EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 1) << name;
            // Deleting, like the save() below, is refused while the signature is being made;
            // reading goes on.
            EXPECT_EQ(frame->invoke("DeleteSignature", { "", "" }), false) << name;
            stAnnotProp annot;
            frame->getDoc()->annotManager()->annotInfoAt(300, 400, 1, &annot);
            frame->getDoc()->getDocProperty("Title");
            frame->invoke("SignatureItem", { 0 });
            EXPECT_FALSE(frame->getDoc()->save());
            EXPECT_TRUE(frame->getDoc()->lastError().endsWith("正在等待签章插件，请稍后再试")) << name;
            EXPECT_EQ(frame->getDoc()->grants(KWRight::Edits), mayEdit) << name;
            longest = qMax(longest, questions.milliseconds());
            // The fifth round lets impatience press the button, which ends the hanging sign(). The
            // timer first fires at about 700 ms and then each 100 ms, so this is reached after
            // 1100 ms at the earliest.
            givesUp = ++asked >= 5;
        });
        QTimer::singleShot(600, &host, [&host] { host.start(100); });
        EXPECT_EQ(sign(frame), -1) << name;
        host.stop();
        givesUp = false; // on a busy machine signing takes long, too
        EXPECT_GE(asked, 5) << name;
        EXPECT_LT(longest, 2000) << name;
        recover();
        EXPECT_EQ(frame->getDoc()->grants(KWRight::Edits), mayEdit) << name;
        EXPECT_EQ(sign(frame), 0) << "and all is as before: " << name;
    }
}

// A host asks again, and closes the document, while its first call waits.
TEST_F(NastyProvider, LosesNobodyWhoGoesMeanwhile)
{
    for (const char *how :
        { "OES_Login slow", "OES_GetSealList slow", "OES_GetSeal slow", "OES_Sign slow" }) {
        QPointer<IKWFixedChildFrame> frame = open("a.ofd", ofdOf({ "one" }));
        ASSERT_TRUE(frame);
        behave(how);
        int again = 0;
        // Fires inside the event loop of the first sign(), which is held up by the slow entry. The
        // second call must be turned down with -1, and the tab is then asked to close under the
        // first.
        QTimer::singleShot(500, frame, [&] {
            again = sign(frame);
            frame->closeTab();
        });
        const int first = sign(frame);
        EXPECT_EQ(again, -1) << how;
        // Both outcomes are right as long as they agree: the frame lives and the seal was made, or
        // the frame is gone and the call says -1.
        EXPECT_TRUE(frame ? first == 0 : first == -1) << how << ": " << first;
        behave("");
        if (frame)
            frame->closeTab();
        EXPECT_TRUE(QTest::qWaitFor([&] { return frame.isNull(); })) << how;
    }
}

// As a user does who has chosen a seal and thinks better of it.
TEST_F(NastyProvider, GoesWithTheDocumentThatIsToBeSealed)
{
    IKWOESManager *const providers = kwGlobal()->oesManager();
    const int nasty = providers->providers().size() - 2;
    for (const char *how : { "OES_SetFileType slow", "OES_GetSealList slow" })
        for (const char *control :
            { "ribb_btn_stamp_sign", "ribb_btn_stamp_tlkey_sign", "ribb_btn_stamp_digital_sign" }) {
            QPointer<IKWFixedChildFrame> frame = open("a.ofd", ofdOf({ "one" }));
            ASSERT_TRUE(frame);
            providers->setCurrentProviderIndex(nasty); // the platform's own dialog chooses another one
            behave(how);
            // The frame is both context and target: if it is gone before the 500 ms are over, the
            // shot is dropped.
            QTimer::singleShot(500, frame, [frame] { frame->closeTab(); });
            frame->findChild<KWFrameRibbon *>()->click(control);
            EXPECT_TRUE(QTest::qWaitFor([&] { return frame.isNull(); })) << how << ", " << control;
            EXPECT_FALSE(QApplication::activeModalWidget());
            behave("");
        }
    // The fixture's destructor asks the current provider whether it has recovered, so the nasty
    // one is chosen again.
    providers->setCurrentProviderIndex(nasty);
}

TEST_F(NastyProvider, ClosesThePadWhenTheNextCustomerComes)
{
    behave("OES_HandWrite ask");
    for (const bool closes : { false, true }) {
        QPointer<IKWFixedChildFrame> frame = open("a.ofd", ofdOf({ "one" }));
        ASSERT_TRUE(frame);
        // Runs while the handwriting call below waits for the pad. One round closes the tab, the
        // other opens a second document, and either has to end the wait.
        QTimer::singleShot(500, frame, [&] {
            const HostCall call(window.get());
            EXPECT_TRUE(kwGlobal()->oesManager()->asksUser()) << "else the host's calls would wait";
            if (closes)
                frame->closeTab();
            else
                open("b.ofd", ofdOf({ "two" }));
        });
        QElapsedTimer asked;
        asked.start();
        frame->feature<KWSealingFeature>()->triggeredHandWritingSign();
        EXPECT_LT(asked.elapsed(), 30000) << "by itself it stays for a minute";
        EXPECT_FALSE(kwGlobal()->oesManager()->asksUser());
    }
}

TEST_F(NastyProvider, HoldsUpNoCheck)
{
    QPointer<IKWFixedChildFrame> frame = open("a.ofd", ofdOf({ "one", "two" }));
    ASSERT_TRUE(frame);
    ASSERT_EQ(sign(frame), 0);
    IKWDocSignatureManager *signatures = frame->getDoc()->signatureManager();
    // Status 1 stands for a signature found good, 0 for one found wrong. The check does not hold
    // up its caller, so its result has to be waited for.
    const auto isFoundGood = [&] { return signatures->recordAt(0).status == 1; };
    ASSERT_TRUE(QTest::qWaitFor(isFoundGood)) << "after saving";
    QTest::qWait(200);
    behave("OES_Verify slow");
    frame->invoke("autoVerifySign", {});
    // Starting a check drops the earlier result at once, and it comes back when the slow provider
    // has answered.
    EXPECT_FALSE(isFoundGood());
    ASSERT_TRUE(QTest::qWaitFor(isFoundGood));
    QTest::qWait(200);

    bool ended = false;
    QObject::connect(signatures, &IKWDocSignatureManager::batchVerifyEnded, [&] { ended = true; });
    behave("OES_Verify hang");
    frame->invoke("autoVerifySign", {});
    LongestEvent pause;
    // 40 rounds of 20 ms make at least 800 ms of use while the check hangs, and no event in them
    // may take 450 ms.
    for (int i = 0; i < 40; ++i) { // the document can be used meanwhile
        frame->getDoc()->getDocProperty("Title");
        signatures->getSignCount();
        QTest::qWait(20);
    }
    EXPECT_FALSE(ended);
    EXPECT_LT(pause.milliseconds(), 450);
    signatures->stopBatchVerify();
    EXPECT_TRUE(QTest::qWaitFor([&] { return ended; }));
    EXPECT_NE(signatures->recordAt(0).status, 0) << "nobody has found it wrong";

    // The provider still hangs here: closing in the middle of a check must not wait for it.
    frame->invoke("autoVerifySign", {});
    QTest::qWait(400);
    QElapsedTimer closing;
    closing.start();
    EXPECT_EQ(frame->invoke("close", {}), true);
    EXPECT_LT(closing.elapsed(), 1000);
    EXPECT_TRUE(QTest::qWaitFor([&] { return frame.isNull(); }));
}

// The second of two seals fails: the first one goes, too.
TEST_F(NastyProvider, LeavesNoHalfOfTheSeals)
{
    for (const char *name : { "a.ofd", "a.pdf" }) {
        const QStringList pages = { "here", "here" };
        IKWFixedChildFrame *frame = open(
            name, QByteArray(name).endsWith("pdf") ? pdfOf(pages) : ofdOf(pages));
        ASSERT_TRUE(frame);
        const auto sign = [&] {
            // Given a word in place of a position, the call seals each page that has it. This sign
            // hides the fixture's function of that name.
            return frame->invoke("CreateSignature", { "", "0", "123456", 5, 1, "here", "" }).toInt();
        };
        // The signal for the first seal turns the provider to failing, so the second seal fails
        // within the same call.
        const auto failing = QObject::connect(frame->getDoc()->signatureManager(),
            &IKWDocSignatureManager::addSignatureSuccess, [this] { behave("OES_Sign fail"); });
        EXPECT_EQ(sign(), -1) << name;
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 0) << name;
        EXPECT_FALSE(frame->getDoc()->isModified()) << name;
        // Left connected, it would make the next call fail as well; that one must place 2 seals,
        // one for each page that says here.
        QObject::disconnect(failing);
        behave("");
        EXPECT_EQ(sign(), 0) << name;
        EXPECT_EQ(frame->invoke("GetDocSignsCount", {}), 2) << name;
    }
}
