// Signatures through the document model: what a window does from the choice of a seal to the list of results.
#include <atomic>
#include <thread>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QImage>
#include <QPixmap>
#include <QPointer>
#include <QTemporaryDir>
#include <QThread>
#include <gtest/gtest.h>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocSignatureManager.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"
#include "tests/engine/seal_maker.h"

namespace {

// A document on the disk, opened, and what its signature manager reports.
struct Signed {
    // Opens the document before it fills the record, because a test may use either as soon as this
    // is done. The record points to the provider's table in the same object, so a Signed must not
    // be copied and its record must not outlive it.
    explicit Signed(const QString &name, const QByteArray &content)
        : path(writeTestFile(name, content))
    {
        open();
        record.oesEntries = &provider.table;
        record.providerName = "测试";
        record.sealData = QByteArray::fromStdString(provider.seal);
        record.sealId = "1001";
        record.sealImage = QByteArray::fromStdString(squarePicture(0, 255, 0));
        // Sizes are in millimetres: at 96 dots per inch 40 mm are 40 / 25.4 * 96, about 151
        // pixels, which is what the tests expect of the seal.
        record.widthMM = record.heightMM = 40;
    }
    // Closes whatever document is current. A test that closes it itself must call open() before it
    // ends.
    ~Signed() { docManager()->close(document); }

    // Every opening gives a new document and a new manager, so the signals are connected again.
    // The log is not cleared, and the path is read anew, so a test may change it in between.
    void open()
    {
        document = docManager()->open(path, nullptr);
        signatures = document->signatureManager();
        QObject::connect(signatures, &IKWDocSignatureManager::addSignatureSuccess,
            [this](const QString &name) { log += "added " + name + ";"; });
        QObject::connect(signatures, &IKWDocSignatureManager::addSignatureFail,
            [this](const QString &reason) { log += "failed " + reason + ";"; });
        QObject::connect(signatures, &IKWDocSignatureManager::deleteSignatureFail,
            [this](const QString &reason) { log += "refused " + reason + ";"; });
        QObject::connect(signatures, &IKWDocSignatureManager::deleteSignatureSuccess,
            [this](const QString &) { log += "deleted;"; });
    }
    // Saving comes first, since closing alone would lose the signatures. Pointers that a test got
    // from the document or its manager are stale afterwards.
    void reopen()
    {
        EXPECT_TRUE(document->save());
        docManager()->close(document);
        open();
    }
    // The name is the same as in record.providerName. A signature is matched with its provider by
    // it, and a table under another name does not serve.
    stOESRefs providers() { return { { &provider.table, "测试" } }; }
    // Status and pages of each.
    QString list()
    {
        // Checks all signatures and gives, for instance, "1:2 1:1,3": two good ones, on page 2 and
        // on pages 1 and 3. The tests below expect 1 for a good one, 2 for one with a reservation,
        // 3 where the document has changed since, 0 where the provider's check says no, and -1
        // before any check.
        signatures->loadAllSign(providers());
        QString text;
        for (int i = 0; i < signatures->recordCount(); ++i)
            text += QString::number(signatures->recordAt(i).status) + ":" + signatures->recordAt(i).pages
                + " ";
        return text.trimmed();
    }

    TestProvider provider;
    QString path, log;
    stSealData record;
    IKWDocument *document = nullptr;
    IKWDocSignatureManager *signatures = nullptr;
};

} // namespace

// Hosts may send the next command while the first one still waits for the user's key.
TEST(Signatures, ACommandDuringAnotherIsRefusedWithAReason)
{
    Signed file("overlap.ofd", ofdOf({ "one" }));
    // Starts as true, so the expectation below fails if the runner is never called.
    bool second = true;
    // The runner stands between the command and its steps. The second command is given before
    // steps() is run, so the first one is still open at that moment.
    file.document->setWorkRunner([&](const QString &, const std::function<void()> &steps, KWProgress *) {
        second = file.signatures->addSignature(1, 50, 50, file.record, 0);
        steps();
    });
    EXPECT_TRUE(file.signatures->addSignature(1, 100, 100, file.record, 0));
    // The runner refers to local variables of this test and must not be called after them.
    file.document->setWorkRunner(nullptr);
    EXPECT_FALSE(second);
    // The refusal comes first in the log, because the first command is finished only after the
    // second has been turned down.
    EXPECT_TRUE(file.log.startsWith("failed 操作没有完成，请稍后再试。;added ")) << file.log.toStdString();
    EXPECT_EQ(file.signatures->getSignCount(), 1);
}

TEST(Signatures, OfdIsSignedListedAndCleared)
{
    Signed file("signed.ofd", ofdOf({ "one", "two", "three" }));
    ASSERT_TRUE(file.signatures);
    EXPECT_TRUE(file.signatures->addSignature(2, 100, 100, file.record, 0));
    // With this placement the pages come from pageRange, so the page argument is 0.
    file.record.placementMode = PlacedOnPages;
    file.record.pageRange = "1,3";
    EXPECT_TRUE(file.signatures->addSignature(0, 0.5, 0.5, file.record, 0));
    // This seal goes over all pages, as its "1,2,3" in the list shows. The digital signature that
    // follows has no seal, and its list of pages is empty.
    file.record.kind = 1;
    EXPECT_TRUE(file.signatures->addSignature(0, 0, 0.5, file.record, 1));
    EXPECT_TRUE(file.signatures->digitalSign(&file.provider.table, "证书"));
    EXPECT_TRUE(file.document->isModified());
    EXPECT_EQ(file.log.count("added"), 4) << file.log.toStdString();
    // The results are read from the stored file, so they do not rest on what the manager still
    // knew.
    file.reopen();
    EXPECT_EQ(file.list(), "1:2 1:1,3 1:1,2,3 1:");

    const stSignInfo info = file.signatures->recordAt(0);
    EXPECT_EQ(info.displayName, "张三");
    EXPECT_EQ(info.stampRect(), QRect(100, 100, 151, 151));
    EXPECT_EQ(info.signTime.size(), 19);
    // The seal covers 100 to 250 in both directions, so (110, 110) hits it.
    EXPECT_EQ(file.signatures->signatureAt(2, 110, 110, nullptr), info.signature);
    EXPECT_EQ(file.signatures->signatureProviderAt(2, 110, 110), "测试");
    EXPECT_EQ(file.signatures->getSignCount(), 4);
    stSignVerifyInfo report;
    EXPECT_TRUE(file.signatures->verifySignatureEx(
        file.signatures->recordAt(3).signature, file.record, false, &report));
    EXPECT_EQ(report.signMethod, "1.2.156.10197.1.501");

    // Each covers those before it, so the last one goes first. Without a provider none goes.
    file.log.clear();
    // The answer is a text, "true" when it is done, so it must be compared and not used as a
    // condition. The count shows that the refusal has removed nothing.
    EXPECT_NE(file.signatures->deleteLastSignature(file.record, false), "true");
    EXPECT_EQ(file.signatures->getSignCount(), 4);
    EXPECT_EQ(file.signatures->deleteLastSignature(file.record, true), "true");
    // With the digital signature gone, the seal over all pages is the last one. It is found by a
    // place on page 3 at the left edge, about half way down a page of some 1122 pixels.
    EXPECT_EQ(file.signatures->deleteSignature(3, 10, 560, file.record, true), "true")
        << file.log.toStdString();
    file.reopen();
    EXPECT_EQ(file.list(), "1:2 1:1,3");
    // The table is the right one, but its name belongs to no signature here, so both stay.
    file.signatures->deleteAllSignature({ { &file.provider.table, "other" } });
    EXPECT_EQ(file.signatures->getSignCount(), 2);
    file.signatures->deleteAllSignature(file.providers());
    EXPECT_EQ(file.list(), "");
}

TEST(Signatures, AStampOnThePageCanBecomeTheSeal)
{
    Signed file("stamped.ofd", ofdOf({ "one", "two" }));
    QPixmap picture(8, 8);
    picture.fill(Qt::green);
    // The stamp is made first and then handed over by its pointer. 120 by 80 pixels are about 31
    // by 21 mm, the size that the signature is given below.
    auto *stamp = file.document->annotManager()->addStampAnnot({ 100, 300 }, 2, picture, 120, 80);
    ASSERT_TRUE(stamp);
    EXPECT_TRUE(file.signatures->addSignatureWithAnnot(2, 100, 300, file.record, stamp, 31, 21));
    file.reopen();
    EXPECT_EQ(file.list(), "1:2");
    // (150, 340) lies inside the stamp's place, which starts at (100, 300), so the seal must have
    // taken over its position.
    EXPECT_TRUE(file.signatures->recordAt(0).stampRect().contains(150, 340));
    EXPECT_EQ(file.signatures->signatureAt(2, 150, 340, nullptr), file.signatures->recordAt(0).signature);
    EXPECT_EQ(file.signatures->deleteLastSignature(file.record, true), "true");
    // Deleting the signature does not bring the stamp back: it was turned into the seal and has
    // not been kept beneath it.
    EXPECT_EQ(file.document->annotManager()->annotAt(150, 340, 2, nullptr, nullptr), nullptr);
}

// The list of signatures goes to the seal, and the page view marks it there.
TEST(Signatures, RecordsFollowTheirPages)
{
    Signed file("moved.ofd", ofdOf({ "one", "two", "three" }));
    ASSERT_TRUE(file.signatures->addSignature(2, 100, 100, file.record, 0));
    file.signatures->loadAllSignV2(file.providers());
    // Fetches the record at each call, because the manager changes it when pages come and go.
    const auto pages = [&] { return file.signatures->recordAt(0).pages; };
    EXPECT_EQ(pages(), "2");
    // Two pages in front move the signed page from 2 to 4; moving it to the front makes it 1. When
    // it is deleted the record remains, but without a page.
    EXPECT_TRUE(file.document->insertPage(1, QSizeF(210, 297)));
    EXPECT_TRUE(file.document->insertPage(1, QSizeF(210, 297)));
    EXPECT_EQ(pages(), "4");
    EXPECT_TRUE(file.document->movePage(4, 1));
    EXPECT_EQ(pages(), "1");
    EXPECT_TRUE(file.document->deletePage(1));
    EXPECT_EQ(pages(), "");
}

// A frame round the whole seal of a label would vouch for the label above it.
TEST(Signatures, ASealLargerThanItsPageStandsOnThatPageAlone)
{
    for (const char *name : { "label.ofd", "label.pdf" }) {
        const QStringList pages = { "one", "two" };
        Signed file(name, QString(name).endsWith("pdf") ? pdfOf(pages) : ofdOf(pages));
        // 400 mm are more than the 297 mm of a page. The frame must end with the page, so its
        // height is that of the page and not of the seal.
        file.record.heightMM = 400;
        ASSERT_TRUE(file.signatures->addSignature(2, 100, 0, file.record, 0)) << file.log.toStdString();
        file.signatures->loadAllSignV2(file.providers());
        const QRect seal = file.signatures->recordAt(0).stampRect();
        EXPECT_EQ(seal.top(), 0) << name;
        EXPECT_EQ(seal.height(), file.document->pageSize(2).height()) << name;
    }
}

TEST(Signatures, RefusalsLeaveTheDocumentAlone)
{
    Signed file("refused.ofd", ofdOf({ "one" }));
    // The record's seal is "1001", so a document bound to "A" has to refuse it.
    file.signatures->setBoundSealId("A");
    EXPECT_FALSE(file.signatures->addSignature(1, 10, 10, file.record, 0));
    file.signatures->setBoundSealId("");
    EXPECT_FALSE(file.signatures->addSignature(1, 10, 10, file.record, 2)); // keywords are for PDF
    file.record.placementMode = 3;                                          // no such place
    EXPECT_FALSE(file.signatures->addSignature(1, 10, 10, file.record, 0));
    file.record.placementMode = PlacedOnce;
    // The refusals before this come from checks of the arguments; now the provider itself fails.
    // One code is passed on as a number, the other one is told as the user's own decision to stop.
    file.provider.failure = 7;
    EXPECT_FALSE(file.signatures->addSignature(1, 10, 10, file.record, 0));
    file.provider.failure = 0x0D003021;
    EXPECT_FALSE(file.signatures->addSignature(1, 10, 10, file.record, 0));
    // Five refusals leave three messages: the last two have one each, so of the first three calls
    // one reports through the signal, and the other two are seen by their result alone.
    EXPECT_EQ(file.log, "failed 不能对当前文档应用该印章！;failed code 7;failed 使用者主动取消;");
    EXPECT_FALSE(file.document->isModified());
    EXPECT_EQ(file.signatures->getSignCount(), 0);
}

TEST(Signatures, ABatchReportsEveryone)
{
    Signed file("batch.ofd", signedOfdOf({ "one" })); // the one it has cannot be read
    for (int i = 0; i < 4; ++i)
        ASSERT_TRUE(file.signatures->addSignature(1, 50 * i, 100, file.record, 0));
    file.signatures->loadAllSignV2(file.providers());
    // One signature was in the sample and four are added. The old one comes first, so index 4 is
    // the newest. Listed but not checked, it has status -1 and already tells its signer.
    ASSERT_EQ(file.signatures->recordCount(), 5);
    EXPECT_EQ(file.signatures->recordAt(4).status, -1);
    EXPECT_EQ(file.signatures->recordAt(4).displayName, "张三");

    QVector<stSignVerifyInfo> reports;
    QVector<int> progress;
    int ends = 0;
    const auto onProgress = [&](int done) { progress.append(done); };
    QObject::connect(file.signatures, &IKWDocSignatureManager::updateProgress, onProgress);
    QObject::connect(file.signatures, &IKWDocSignatureManager::batchVerifyEnded, [&] { ++ends; });
    file.signatures->batchVerifySign("", file.providers(), &reports);
    // The call returns before the first result is there. The manager keeps the address of reports
    // until the batch has ended, so the vector must live that long.
    EXPECT_TRUE(reports.isEmpty());
    ASSERT_TRUE(waitFor([&] { return ends == 1; }));
    // The progress goes up one by one and counts the signature that cannot be read, too: it must
    // not end the batch.
    EXPECT_EQ(progress, QVector<int>({ 1, 2, 3, 4, 5 }));
    ASSERT_EQ(reports.size(), 5);
    EXPECT_NE(reports[0].status, 1);
    EXPECT_FALSE(reports[0].message.isEmpty());
    EXPECT_EQ(reports[4].status, 1) << reports[4].message.toStdString();
    // The results go into the manager's own records as well as into the reports.
    EXPECT_EQ(file.signatures->recordAt(4).status, 1);

    // Closing breaks it off; nobody writes into the reports any more.
    reports.clear();
    file.signatures->batchVerifySign("", file.providers(), &reports);
    // This closes the document but does not delete it, so the destructor of Signed still has
    // something to close.
    file.document->close();
    // Gives late results time to arrive. Which of the conditions ends the wait does not matter;
    // what counts is that reports stays empty.
    waitFor([&] { return ends > 1 || !reports.isEmpty() || !file.document->pageCount(); });
    EXPECT_TRUE(reports.isEmpty());
}

// Some files take minutes to check.
TEST(Signatures, AClosingDocumentDoesNotWaitForItsCheck)
{
    // The table holds plain function pointers, and a lambda converts to one only if it captures
    // nothing. So what it needs is static, and checking is set back in case the test runs more
    // than once.
    static std::atomic_bool checking;
    static decltype(ofd_sign_interface::OES_Verify) verify;
    checking = false;
    Signed file("slow.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(file.signatures->addSignature(1, 50, 100, file.record, 0));
    // The real function is kept before it is replaced, and is called after the delay, so the check
    // would still end with a true result.
    verify = file.provider.table.OES_Verify;
    file.provider.table.OES_Verify = [](auto... arguments) {
        checking = true;
        QThread::sleep(2);
        return verify(arguments...);
    };
    QVector<stSignVerifyInfo> reports;
    file.signatures->batchVerifySign("", file.providers(), &reports);
    // Waits until the check is inside the provider, where it cannot be interrupted. Closing
    // earlier might find nothing to wait for.
    while (!checking)
        QThread::msleep(5);
    // Becomes null when the document is destroyed, so it can be asked after the pointer in file is
    // stale.
    const QPointer<IKWDocument> closed(file.document);
    QElapsedTimer closing;
    closing.start();
    docManager()->close(file.document);
    // The check sleeps for two seconds, so closing in less than one proves that it was not waited
    // for. The document itself may disappear later, which the next line allows for.
    EXPECT_LT(closing.elapsed(), 1000);
    EXPECT_TRUE(waitFor([&] { return !closed; }));
    // The destructor of Signed closes a document, and the former one no longer exists.
    file.open();
}

// ---- PDF ----

static QByteArray contentOf(const QString &path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    return file.readAll();
}

// A later revision of the file, in which the object is another one.
static QByteArray revised(const QByteArray &file, int number, const QByteArray &object)
{
    // "startxref" and its line break are 10 characters, so this is where the offset of the latest
    // table begins. The new trailer names it as /Prev, which keeps the older objects reachable.
    const int before = file.lastIndexOf("startxref") + 10;
    const QByteArray previous = file.mid(before, file.indexOf('\n', before) - before);
    // The old bytes stay as they are and the object follows, so its offset is the old size: a file
    // of 1000 bytes gives "0000001000". The new table starts where body ends. Object 1 must be the
    // catalog, and numbers must stay below 99.
    const QByteArray body = file + QByteArray::number(number) + " 0 obj\n" + object + "\nendobj\n";
    return body + "xref\n" + QByteArray::number(number) + " 1\n"
        + QByteArray::number(file.size()).rightJustified(10, '0')
        + " 00000 n \ntrailer<</Root 1 0 R/Size 99/Prev " + previous + ">>\nstartxref\n"
        + QByteArray::number(body.size()) + "\n%%EOF\n";
}

TEST(Signatures, PdfStaysSignedThroughLaterSignatures)
{
    const QByteArray original = pdfOf({ "one word", "two", "three word word" });
    Signed file("signed.pdf", original);
    // Vouches for every certificate. Without such an answer the tests would see 2 in place of 1,
    // as is shown further down.
    file.provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    ASSERT_TRUE(file.signatures);
    const QImage before = file.document->getPageImage(2, QRectF());
    EXPECT_TRUE(file.signatures->addSignature(2, 100, 100, file.record, 0)) << file.log.toStdString();
    EXPECT_NE(file.document->getPageImage(2, QRectF()), before); // it shows at once
    // "word" stands once on page 1 and twice on page 3. Both pages are odd, but just the first
    // find is sealed, so the list shows page 1 alone.
    file.record.keyword = "word";
    file.record.keywordPages = "odd";
    file.record.firstOnly = 1;
    EXPECT_TRUE(file.signatures->addSignature(0, 0, 0, file.record, 2)) << file.log.toStdString();
    file.record.kind = 1;
    EXPECT_TRUE(file.signatures->addSignature(0, 0, 0.5, file.record, 1)) << file.log.toStdString();
    EXPECT_EQ(file.list(), "1:2 1:1 1:1,2,3");
    file.reopen();
    file.signatures->loadAllSignV2(file.providers()); // without a check it tells who signed, too
    EXPECT_EQ(file.signatures->recordAt(2).displayName, "张三");
    // -1 says that nothing was checked yet; list() then checks and gives the results.
    EXPECT_EQ(file.signatures->recordAt(2).status, -1);
    EXPECT_EQ(file.list(), "1:2 1:1 1:1,2,3");
    // Signatures are appended behind the file as it was. An earlier one covers bytes that must not
    // move, so rewriting the file would break it.
    EXPECT_TRUE(contentOf(file.path).startsWith(original));
    const stSignInfo info = file.signatures->recordAt(0);
    EXPECT_EQ(info.displayName, "张三");
    EXPECT_EQ(info.stampRect(), QRect(100, 100, 151, 151));
    EXPECT_EQ(file.signatures->signatureAt(2, 110, 110, nullptr), info.signature);

    // Without anybody's word for the certificate it is not called good.
    file.provider.table.OES_CheckCertStatus = nullptr;
    EXPECT_EQ(file.list(), "2:2 2:1 2:1,2,3");
    file.provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };

    // A good value under a seal whose maker may not make any.
    auto *const verify = file.provider.table.OES_Verify;
    // The provider now rejects the seal itself, and that outweighs a certificate in order: all
    // become 0.
    file.provider.table.OES_Verify = [](auto...) { return 1; };
    EXPECT_EQ(file.list(), "0:2 0:1 0:1,2,3");
    file.provider.table.OES_Verify = verify;

    EXPECT_EQ(file.signatures->deleteLastSignature(file.record, true), "true");
    file.reopen();
    EXPECT_EQ(file.list(), "1:2 1:1");
}

// Who goes back to an older version and adds a page there has made the newest one.
TEST(Signatures, PagesAppendedToAnOlderVersionShowEverywhere)
{
    // The pages go into newer versions of the file, while the older one stays in it and can be
    // opened by a path with its number.
    const QString more = writeTestFile("more.ofd", ofdOf({ "more" })), copy = testFile("older.pdf");
    Signed file("versions.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(file.signatures->addSignature(1, 100, 100, file.record, 0));
    file.reopen();
    ASSERT_TRUE(file.document->appendDocument(more, QString()));
    // The newest version has three pages after this. The older one that is opened below has to
    // show one page all the same.
    ASSERT_TRUE(file.document->appendDocument(more, QString()));
    EXPECT_TRUE(file.document->save());
    EXPECT_TRUE(file.document->filePath() == file.path);
    docManager()->close(file.document);

    // Keeps the plain path for later comparisons and sets the one with the version for open(),
    // which reads file.path.
    const QString plain = std::exchange(file.path, file.path + "?docIndex=0&docVersion=1");
    file.open();
    ASSERT_EQ(file.document->pageCount(), 1);
    EXPECT_TRUE(file.document->appendDocument(more, QString()));
    // Exports on another thread, as a window would do in the background. The join comes at once,
    // so the document is not changed while the copy is made.
    std::thread([&] { EXPECT_TRUE(file.document->exportToFile(copy, "all")); }).join();
    EXPECT_EQ(docManager()->filePageCount(copy), 2) << "a copy is made from what shows";
    EXPECT_TRUE(file.document->save());
    // Saving an older version adds a new one behind the newest, and the document moves there. Its
    // path must be taken over, or reopen() would load version 1 again.
    file.path = file.document->filePath();
    EXPECT_EQ(file.path.toStdString(), plain.toStdString() + "?docIndex=0&docVersion=3");
    EXPECT_EQ(docManager()->findDocument(file.path), file.document);
    file.reopen();
    EXPECT_EQ(file.document->pageCount(), 2);

    const QString elsewhere = testFile("elsewhere.ofd");
    EXPECT_TRUE(file.document->saveAs(elsewhere, false, true));
    // The versions go along into the new file, so the path keeps its version there.
    EXPECT_TRUE(file.document->filePath() == elsewhere + "?docIndex=0&docVersion=3");
}

TEST(Signatures, SealsAreNoPicturesOfAnOpenDocument)
{
    for (const QByteArray &content : { pdfOf({ "one", "two" }), ofdOf({ "one", "two" }) }) {
        Signed file(content.startsWith("%PDF") ? "sealed.pdf" : "sealed.ofd", content);
        ASSERT_TRUE(file.signatures->addSignature(1, 100, 100, file.record, 0)) << file.log.toStdString();
        const QTemporaryDir out;
        QString reason;
        // The sample pages contain drawings and text but no pictures, so any file in the folder
        // would come from the seal. It runs on this thread and on another one, which have to
        // agree.
        const auto run = [&] { file.document->exportPictures(out.path(), "all", &reason); };
        run();
        std::thread(run).join();
        EXPECT_EQ(reason, QString());
        EXPECT_TRUE(QDir(out.path()).isEmpty()) << file.path.toStdString();
    }
}

TEST(Signatures, PdfShowsWhatWasChangedSince)
{
    Signed file("changed.pdf", pdfOf({ "one", "two" }));
    file.provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    ASSERT_TRUE(file.signatures->addSignature(1, 100, 100, file.record, 0)) << file.log.toStdString();
    ASSERT_TRUE(file.document->save());
    const QByteArray good = contentOf(file.path), content = "<</Length 1>>stream\n \nendstream";
    QByteArray touched = good;
    // The replacement has the same length, so the offsets in the file stay valid, and the signed
    // bytes alone have changed.
    touched.replace("(two)", "(six)");
    // Object 7 is the content of the second page, which becomes blank. Object 60 is used by
    // nothing, so adding it changes no page. Object 3 is the font of all pages: other letters
    // count as a change although no page was touched.
    const QList<QPair<QByteArray, QString>> files = { { good, "1:1" }, { touched, "3:1" },
        { revised(good, 7, content), "3:1" },                                          // another page
        { revised(good, 60, content), "1:1" },                                         // nothing that shows
        { revised(good, 3, "<</Type/Font/Subtype/Type1/BaseFont/Symbol>>"), "3:1" } }; // other letters
    for (const auto &one : files) {
        // The document is closed before its file is replaced, and opened again to read the new
        // one.
        docManager()->close(file.document);
        writeTestFile("changed.pdf", one.first);
        file.open();
        QVector<stSignVerifyInfo> reports;
        // This variant works on the calling thread, so reports is filled when it returns and can
        // explain a mismatch.
        file.signatures->batchVerifySignNoThread("", file.providers(), &reports);
        EXPECT_EQ(file.list(), one.second) << reports.value(0).message.toStdString();
    }
    // A rejected seal gives 0 elsewhere, but a changed document is the graver finding and stays 3.
    file.provider.table.OES_Verify = [](auto...) { return 1; };
    EXPECT_EQ(file.list(), "3:1") << "whoever has sealed it";
}

// Everything that is painted counts, under whatever name; only a good signature may add its picture.
TEST(Signatures, PdfIsNotRepaintedAfterSigning)
{
    // The type is free to choose, so the same drawing can pose as a page or as an attachment.
    const auto drawing = [](const QByteArray &type, const QByteArray &operators) {
        return "<</Type/" + type + "/Subtype/Form/BBox[0 0 500 500]/Length "
            + QByteArray::number(operators.size()) + ">>stream\n" + operators + "\nendstream";
    };
    const QByteArray red = "1 0 0 rg 0 0 99 99 re f", white = "1 1 1 rg 0 0 500 500 re f";
    // Three drawings are in place before anything is signed. The cases replace them later under
    // the same number, so the references in the signed part stay the same and lead to something
    // else.
    QByteArray prepared = revised(pdfOf({ "one", "two" }), 50, drawing("XObject", red));
    prepared = revised(prepared, 51, drawing("Page", red));
    prepared = revised(prepared, 52, drawing("EmbeddedFile", red));
    prepared = revised(prepared, 1,
        "<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(a)<</F(a)/EF<</F 52 0 R>>>>]>>>>>>");
    // Resources of the page's own replace the inherited ones, so the font is listed again. The
    // page names both drawings, and that is enough for them to count as its content.
    prepared = revised(prepared, 4,
        "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</Font<</F 3 0 R>>/XObject<</P 50 0 R/X 51 0 "
        "R>>>>>>");
    Signed file("repainted.pdf", prepared);
    file.provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    ASSERT_TRUE(file.signatures->addSignature(1, 100, 100, file.record, 0)) << file.log.toStdString();
    ASSERT_TRUE(file.document->save());

    const QByteArray good = contentOf(file.path);
    // Looks for the newest signature dictionary and goes back to the start of its object. What
    // lies up to "endobj" is a real value, which a case puts under another field.
    const int type = good.lastIndexOf("/Type/Sig"), start = good.lastIndexOf(" obj", type) + 4;
    const QByteArray value = good.mid(start, good.indexOf("endobj", type) - start);
    ASSERT_GT(type, 0);
    // On the second page, whose dictionary is object 6.
    const auto withField = [&](const QByteArray &entries) {
        // Four revisions follow each other: a white drawing, the copied value, a field with the
        // given entries, and page 2 with that field. Drawing and value are added even when the
        // entries do not use them, so the cases differ in the field alone.
        const QByteArray painted = revised(revised(good, 60, drawing("XObject", white)), 61, value);
        return revised(revised(painted, 62, "<</Type/Annot/FT/Sig/T(new)" + entries + ">>"), 6,
            "<</Type/Page/Parent 2 0 R/Contents 7 0 R/Annots[62 0 R]>>");
    };
    // Covers nearly the whole page, so anything white that is drawn in it would hide the text.
    const QByteArray large = "/Rect[0 0 500 800]";
    const struct {
        const char *name;
        QByteArray file;
        QString list;
    } cases[] = {
        { "a drawing named like a way back", revised(good, 50, drawing("XObject", white)), "3:1" },
        { "a drawing that calls itself a page", revised(good, 51, drawing("Page", white)), "3:1" },
        { "an attachment", revised(good, 52, drawing("EmbeddedFile", white)), "2:1" },
        { "an empty field", withField(large + "/Subtype/Widget"), "1:1" },
        { "a field without a signature", withField(large + "/Subtype/Widget/V 5/AP<</N 60 0 R>>"), "3:1" },
        { "another's signature", withField(large + "/Subtype/Widget/V 61 0 R/AP<</N 60 0 R>>"), "3:1 3:2" },
        { "an unknown signature that shows nothing",
            withField("/Rect[0 0 0 0]/Subtype/Widget/V<</SubFilter/ETSI.RFC3161/Contents<30>>>"), "0: 1:1" },
        { "a text that calls itself a field", withField(large + "/Subtype/FreeText/Contents(1000)"), "3:1" },
    };
    for (const auto &one : cases) {
        docManager()->close(file.document);
        writeTestFile("repainted.pdf", one.file);
        file.open();
        EXPECT_EQ(file.list(), one.list) << one.name;
    }
}

// The looks of a field and its value may differ, and the form says which of them is shown. Of two annotations
// the later one covers the other.
TEST(Signatures, PdfFormsAndAnnotationsStayAsTheyWereSigned)
{
    // The field holds the value 999, but its looks are a blue area. A viewer that makes the looks
    // from the value would show something else.
    const QByteArray looks = "0 0 1 rg 0 0 200 50 re f";
    const auto page = [](int content, const QByteArray &annots) {
        return "<</Type/Page/Parent 2 0 R/Contents " + QByteArray::number(content) + " 0 R/Annots[" + annots
            + "]>>";
    };
    const auto stamp = [](const QByteArray &rect) {
        return "<</Type/Annot/Subtype/Stamp/F 4/Rect[" + rect + "]/AP<</N 51 0 R>>>>";
    };
    QByteArray prepared = pdfOf({ "one", "two" });
    // The two stamps overlap from 200 to 300, so their order on the page can be seen. The form
    // names just the field; pages 1 and 2 get the annotations last.
    const QList<QPair<int, QByteArray>> objects = {
        { 50,
            "<</Type/Annot/Subtype/Widget/FT/Tx/T(sum)/V(999)/Rect[100 300 300 350]/F 4/AP<</N 51 0 R>>>>" },
        { 51,
            "<</Type/XObject/Subtype/Form/BBox[0 0 200 50]/Length " + QByteArray::number(looks.size())
                + ">>stream\n" + looks + "\nendstream" },
        { 52, "<</Fields[50 0 R]/DA(/Helv 12 Tf 0 g)>>" },
        { 53, stamp("100 300 300 350") },
        { 54, stamp("200 300 400 350") },
        { 1, "<</Type/Catalog/Pages 2 0 R/AcroForm 52 0 R>>" },
        { 4, page(5, "50 0 R") },
        { 6, page(7, "53 0 R 54 0 R") },
    };
    // Each object is a revision of its own. A reference may come before the object it names, since
    // the file is read after the last one.
    for (const auto &object : objects)
        prepared = revised(prepared, object.first, object.second);
    Signed file("form.pdf", prepared);
    file.provider.table.OES_CheckCertStatus = [](const char *, const char *) { return 0; };
    ASSERT_TRUE(file.signatures->addSignature(1, 100, 100, file.record, 0)) << file.log.toStdString();
    ASSERT_TRUE(file.document->save());

    const QByteArray good = contentOf(file.path);
    // Signing has written the form again, with /SigFlags in it. So the search runs from the end to
    // get the newest, and skips the 9 characters that it looked for.
    const int start = good.lastIndexOf("\n52 0 obj") + 9;
    const QByteArray form = good.mid(start, good.indexOf("endobj", start) - start).trimmed();
    // Changes one entry of the form as it was signed, so the rest cannot cause a difference.
    const auto withForm = [&](QByteArray from, const QByteArray &to) {
        return revised(good, 52, QByteArray(form).replace(from, to));
    };
    // A field for a signature without a value or looks of its own. It covers nothing although its
    // area is large, and the page has to list it behind the others.
    const QByteArray place = revised(
        good, 60, "<</Type/Annot/Subtype/Widget/FT/Sig/T(new)/F 4/Rect[0 0 500 800]>>");
    const struct {
        const char *name;
        QByteArray file;
        QString list;
    } cases[] = {
        { "as it was", good, "1:1" },
        { "a form with another entry", withForm("/SigFlags", "/Q 0/SigFlags"), "1:1" },
        { "values in place of looks", withForm("/SigFlags", "/NeedAppearances true/SigFlags"), "2:1" },
        { "white text", withForm("0 g", "1 g"), "3:1" },
        { "another order", revised(good, 6, page(7, "54 0 R 53 0 R")), "3:1" },
        { "the lower one once more", revised(good, 6, page(7, "53 0 R 54 0 R 53 0 R")), "2:1" },
        { "a place for a signature", revised(place, 6, page(7, "53 0 R 54 0 R 60 0 R")), "1:1" },
    };
    const QImage before = file.document->getPageImage(2, QRectF());
    for (const auto &one : cases) {
        docManager()->close(file.document);
        writeTestFile("form.pdf", one.file);
        file.open();
        EXPECT_EQ(file.list(), one.list) << one.name;
        const bool asBefore = file.document->getPageImage(2, QRectF()) == before;
        // Ties the verdict to the drawing: where the list says good, page 2 must look as it did
        // when it was signed. Other verdicts may come with either picture.
        EXPECT_TRUE(asBefore || one.list != "1:1") << one.name;
    }
}

// The first annotation of a package changes what the seal covers: that is asked until it is stored, and told
// afterwards.
TEST(Signatures, MasksThatAreStoredBreakTheSealOfAPackage)
{
    Signed file("stored-masks.ofd", ofdOf({ "one" }));
    ASSERT_TRUE(file.signatures->addSignature(1, 300, 300, file.record, 0));
    file.reopen();
    EXPECT_EQ(file.list(), "1:1");
    IKWDocAnnotManager *annots = file.document->annotManager();
    // The number of signatures that a first annotation would affect; it stays the same while the
    // mask exists in memory alone.
    EXPECT_EQ(annots->signaturesOnAnnots(), 1);
    EXPECT_TRUE(annots->addMasks({ { 1, QRectF(20, 20, 99, 40) } }, AnnotDisplayMask));
    EXPECT_EQ(file.list(), "2:1");
    EXPECT_EQ(annots->signaturesOnAnnots(), 1);
    ASSERT_TRUE(file.document->save());
    // The value is not fixed here: it must differ from the reservation before saving, and be the
    // same after opening the file again.
    const QString stored = file.list();
    EXPECT_NE(stored, "2:1");
    file.reopen();
    EXPECT_EQ(file.list(), stored);
}

// Masks of this program hide, and change nothing: the copy shows the seal as the window did.
TEST(Signatures, AHonestSealStaysSoInAMaskedCopy)
{
    // Each source goes into both formats, which makes four copies.
    for (const char *suffix : { "ofd", "pdf" }) {
        const bool pdf = *suffix == 'p';
        Signed file(QStringLiteral("masked.%1").arg(suffix), pdf ? pdfOf({ "one" }) : ofdOf({ "one" }));
        ASSERT_TRUE(file.signatures->addSignature(1, 300, 300, file.record, 0)) << suffix;
        file.reopen();
        // The seal starts at (300, 300) and is 151 wide, so this piece lies well inside it and
        // away from the mask.
        const auto sealed = [](IKWDocument *document) {
            return document->getPageImage(1, QRectF(310, 310, 100, 100));
        };
        // Checks the seal before its picture is taken, so the comparison starts from what is shown
        // after a check.
        file.list();
        const QImage before = sealed(file.document);
        QVector<stDispMask> masks;
        // Masks reach the export in two ways: for PDF as an argument, for OFD as annotations of
        // the document. The latter are seen by a check, which gives 2 until they are stored.
        if (pdf) {
            stDispMask mask;
            mask.page = 1;
            mask.rect = QRectF(20, 20, 99, 40);
            mask.color = Qt::white;
            masks.append(mask);
        } else {
            EXPECT_TRUE(
                file.document->annotManager()->addMasks({ { 1, QRectF(20, 20, 99, 40) } }, AnnotDisplayMask));
            EXPECT_EQ(file.list(), "2:1") << "who asks again hears of the masks";
        }
        for (const char *target : { "ofd", "pdf" }) {
            const QString copy = testFile(QStringLiteral("masked-copy.%1").arg(target));
            // Both sources use the same two names for their copies, so an old one must not pass
            // for the result.
            QFile::remove(copy);
            ASSERT_TRUE(file.document->exportToFile(copy, "all", nullptr, masks)) << suffix << target;
            IKWDocument *made = docManager()->open(copy, nullptr);
            ASSERT_TRUE(made);
            const QImage after = sealed(made);
            int others = 0;
            // Formats do not draw to the exact pixel. Of 10000 pixels fewer than 99 may differ in
            // red by more than 99, which allows for edges but not for a missing seal or a mark
            // across it.
            for (int y = 0; y < before.height(); ++y)
                for (int x = 0; x < before.width(); ++x)
                    others += qAbs(qRed(before.pixel(x, y)) - qRed(after.pixel(x, y))) > 99;
            EXPECT_LT(others, 99) << suffix << target;
            docManager()->close(made);
        }
    }
}
