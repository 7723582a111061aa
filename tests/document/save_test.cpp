// Saving: what succeeds is whole, what fails leaves the old file and says why.
#include <atomic>
#include <csignal>
#include <sys/resource.h>
#include <thread>

#include <QDir>
#include <QFileInfo>
#include <gtest/gtest.h>

#include "base/KWFile.h"
#include "document/IKWDocComplianceCheck_Ofd.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// A file that is missing or cannot be opened gives the same empty array as an empty file.
static QByteArray contentOf(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

static int pagesIn(const QString &path) { return docManager()->filePageCount(path); }

// Runs each test once for PDF and once for OFD, on a document of three pages whose first has been
// deleted but not saved. So two pages remain, "two" and "three", and there is something to save.
class Saving : public testing::TestWithParam<const char *> {
protected:
    void SetUp() override
    {
        const bool pdf = QLatin1String(GetParam()) == QLatin1String("pdf");
        path = writeTestFile(
            QStringLiteral("own.") + GetParam(), (pdf ? pdfOf : ofdOf)({ "one", "two", "three" }));
        other = testFile(QStringLiteral("other.") + GetParam());
        document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
        ASSERT_TRUE(document->deletePage(1));
        // What the disk holds before a save; tests that expect a file to be left alone compare
        // with this.
        before = contentOf(path);
        // All signals write into one string, so a single comparison checks which ones came, how
        // often and in what order.
        QObject::connect(document, &IKWDocument::documentSaveBefore, [this] { signalled += "before "; });
        QObject::connect(document, &IKWDocument::documentSave, [this] { signalled += "saved "; });
        QObject::connect(document, &IKWDocument::documentSaveAsBefore, [this] { signalled += "beforeAs "; });
        QObject::connect(document, &IKWDocument::documentSaveAs, [this] { signalled += "savedAs "; });
        QObject::connect(document, &IKWDocument::rename, [this] { signalled += "renamed "; });
    }
    void TearDown() override
    {
        docManager()->close(document);
        // Tests with the same suffix share this name, and some expect that no such file exists.
        QFile::remove(other);
    }
    // The state after a save that failed: the edit is still there and unsaved, the reason can be
    // read, and the page can still be drawn, so the document has not lost its source.
    void expectNothingChanged()
    {
        EXPECT_TRUE(document->isModified());
        EXPECT_FALSE(document->lastError().isEmpty());
        EXPECT_EQ(document->filePath(), path);
        EXPECT_EQ(contentOf(path), before);
        EXPECT_EQ(document->pageCount(), 2);
        EXPECT_FALSE(document->getPageImage(1, QRectF()).isNull());
    }

    QString path, other;
    IKWDocument *document = nullptr;
    QByteArray before;
    std::string signalled;
};
INSTANTIATE_TEST_SUITE_P(
    , Saving, testing::Values("pdf", "ofd"), [](const auto &kind) { return kind.param; });

TEST_P(Saving, WritesTheEditsToItsOwnFile)
{
    EXPECT_TRUE(document->save()) << document->lastError().toStdString();
    EXPECT_EQ(signalled, "before saved ");
    EXPECT_FALSE(document->isModified());
    EXPECT_EQ(pagesIn(path), 2);
}

TEST_P(Saving, GoesOnUnderTheNewName)
{
    writeTestFile(QStringLiteral("other.") + GetParam(), "an old file of that name");
    // The last argument decides whether the document moves to the new file; the one before it asks
    // for fonts to be written.
    EXPECT_TRUE(document->saveAs(other, false, true));
    EXPECT_EQ(signalled, "beforeAs savedAs renamed ");
    EXPECT_EQ(document->filePath(), other);
    EXPECT_EQ(docManager()->findDocument(other), document);
    EXPECT_EQ(docManager()->findDocument(path), nullptr);
    EXPECT_EQ(contentOf(path), before);

    // The next save must go to the new file: of its two pages one is left, while the first file
    // keeps its three.
    EXPECT_TRUE(document->deletePage(1));
    EXPECT_TRUE(document->save());
    EXPECT_EQ(pagesIn(other), 1);
    EXPECT_EQ(contentOf(path), before);
}

TEST_P(Saving, WritesACopyAndStaysWithItsFile)
{
    EXPECT_TRUE(document->saveAs(other, false, false));
    EXPECT_EQ(pagesIn(other), 2);
    EXPECT_TRUE(document->isModified()); // its own file lacks the edit still
    EXPECT_EQ(document->filePath(), path);
    // Taken before the document is saved again, to show that the copy is no longer tied to it.
    const QByteArray copy = contentOf(other);
    EXPECT_TRUE(document->deletePage(1));
    EXPECT_TRUE(document->save());
    EXPECT_EQ(pagesIn(path), 1);
    EXPECT_EQ(contentOf(other), copy);
}

TEST_P(Saving, WritesFontsIntoACopy)
{
    EXPECT_TRUE(document->saveAs(other, true, false)) << document->lastError().toStdString();
    EXPECT_EQ(pagesIn(other), 2);
    EXPECT_TRUE(document->isModified());
    // The copy from above is in the way now and is replaced. This time the document moves there,
    // so nothing is left unsaved.
    EXPECT_TRUE(document->saveAs(other, true, true)) << document->lastError().toStdString();
    EXPECT_FALSE(document->isModified());
}

TEST_P(Saving, ExportsOnAnotherThreadWhilePagesAreDrawn)
{
    const QString pictures = testFile("export.pdf");
    // -1 means that the export is still running; its result, the number of pages written, ends the
    // loop.
    std::atomic<int> exported{ -1 };
    std::thread worker([&] { exported = document->exportToFile(pictures, "2"); });
    while (exported < 0)
        EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(2));
    worker.join();
    EXPECT_EQ(exported, 1);
    EXPECT_EQ(pagesIn(pictures), 1);
}

// Two save at the same moment: the one who waits finds a version that nobody has seen.
TEST_P(Saving, LeavesWhatAnotherProgramHasJustWritten)
{
    const KWFolderLock neighbour(QFileInfo(path).path()); // who writes beside it holds up nobody
    // The lock is taken before the thread starts, so save() has to wait for it. The thread writes
    // first and unlocks afterwards; in the other order save() could get in before there is a
    // foreign version.
    auto lock = std::make_unique<KWFileLock>(path);
    std::thread program([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        // The assignment makes expectNothingChanged compare with the other program's content,
        // which must survive the refused save.
        EXPECT_TRUE(replaceFile(path, before = "theirs"));
        lock.reset();
    });
    EXPECT_FALSE(document->save());
    program.join();
    expectNothingChanged();
    EXPECT_FALSE(document->foreignFile().isEmpty()) << "the user will be asked";
    EXPECT_TRUE(document->save()) << "now he knows";
    EXPECT_EQ(pagesIn(path), 2);
}

TEST_P(Saving, MakesNoSecondFileWhenItsOwnWasRenamed)
{
    ASSERT_TRUE(QFile::rename(path, other));
    // The file is gone from its path, and writing there would leave two files. Passing true to
    // save() allows just that.
    EXPECT_FALSE(document->save());
    EXPECT_FALSE(QFile::exists(path));
    EXPECT_TRUE(document->isModified());
    EXPECT_TRUE(document->save(true)) << "a host may have deleted it on purpose";
    EXPECT_EQ(pagesIn(path), 2);
}

TEST_P(Saving, KeepsTheOldFileWhenTheDiskIsFull)
{
    // A limit on file sizes stands in for a full disk.
    signal(SIGXFSZ, SIG_IGN);
    // Going over the limit would end the process by SIGXFSZ; with the signal ignored the write
    // fails with an error instead.
    rlimit old = {}, full = {};
    getrlimit(RLIMIT_FSIZE, &old);
    full = old;
    // Lowering the soft limit alone allows it to be raised again below.
    full.rlim_cur = 100;
    setrlimit(RLIMIT_FSIZE, &full);
    // The results are kept and checked after the limit is lifted, because it holds for whatever
    // the process writes, a test log included. The error is read before saveAs can replace it.
    const bool saved = document->save();
    const QString error = document->lastError();
    const bool savedAs = document->saveAs(other, false, true);
    const bool copied = document->saveAs(other, false, false);
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_FALSE(saved);
    EXPECT_FALSE(savedAs);
    EXPECT_FALSE(copied);
    EXPECT_EQ(error, "文档保存失败：文件过大");
    // Each attempt was announced, and none was reported as done.
    EXPECT_EQ(signalled, "before beforeAs beforeAs ");
    EXPECT_FALSE(QFile::exists(other));
    expectNothingChanged();
    EXPECT_TRUE(document->save()); // once there is room
    EXPECT_EQ(pagesIn(path), 2);
}

// The target lies below the document's own file as if that were a folder, so it cannot be created
// whatever rights the user has.
TEST_P(Saving, StaysWhereItIsWhenTheFolderCannotBeWritten)
{
    // Nobody, not even root, writes below a file.
    EXPECT_FALSE(document->saveAs(path + QStringLiteral("/new.") + GetParam(), false, true));
    expectNothingChanged();
    EXPECT_FALSE(document->saveAs(path + QStringLiteral("/new.") + GetParam(), false, false));
    expectNothingChanged();
}

TEST(UnpackedPackage, IsSavedToAFileButNotInPlace)
{
    const std::unique_ptr<IKWDocComplianceCheck_Ofd> package(docManager()->createComplianceCheck(nullptr));
    ASSERT_TRUE(package->openPackage(writeTestFile("packed.ofd", ofdOf({ "one" }))));
    const QDir folder(testFile("unpacked"));
    ASSERT_TRUE(folder.mkpath("Doc_0/Pages/Page_0"));
    // Copies the parts out of the package one by one, so that the folder holds a document that can
    // be opened by its OFD.xml.
    for (const char *part :
        { "OFD.xml", "Doc_0/Document.xml", "Doc_0/PublicRes.xml", "Doc_0/Pages/Page_0/Content.xml" })
        writeTestFile(QStringLiteral("unpacked/") + part, package->readEntry(part));

    IKWDocument *document = docManager()->open(folder.filePath("OFD.xml"), nullptr);
    ASSERT_TRUE(document && document->insertPage(1, QSizeF(50, 50)));
    EXPECT_FALSE(document->save());
    EXPECT_TRUE(document->lastError().contains("另存为")) << "there is a way out";
    const QString file = testFile("packed.ofd");
    // After saveAs the document belongs to a real package, so the save that was refused above
    // works. Of the page it had and the inserted one, one is left.
    EXPECT_TRUE(document->saveAs(file, false, true) && document->deletePage(1) && document->save());
    EXPECT_EQ(pagesIn(file), 1);
    docManager()->close(document);
}
