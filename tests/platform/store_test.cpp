// The program that makes a store.
#include <gtest/gtest.h>

#include <QDirIterator>
#include <QProcess>
#include <QTemporaryDir>

#include "platform/pictures/SealPicture.h"

// Runs the softseal program as a child process, passes the PIN over standard input and returns the
// exit code with all that was printed, standard output first. The MakingAStore tests give it a
// store path inside a temporary folder, then list that folder too, so leftovers beside the store
// fail them as well. The last test starts no program and looks at single pixels of a drawn seal.
static QPair<int, QByteArray> run(const QStringList &arguments, const QByteArray &input)
{
    QProcess program;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("ASAN_OPTIONS", "detect_leaks=0"); // Qt keeps what it made for its screens
    program.setProcessEnvironment(environment);
    program.start(qEnvironmentVariable("KW_INST") + "/bin/softseal", arguments);
    program.write(input);
    // Gives the child the end of its input; a program that reads on after the PIN would otherwise
    // hang until the wait runs out.
    program.closeWriteChannel();
    program.waitForFinished();
    return { program.exitCode(), program.readAllStandardOutput() + program.readAllStandardError() };
}

TEST(MakingAStore, makesPrivateFilesOnce)
{
    const QTemporaryDir folder;
    const QString store = folder.filePath("库");
    EXPECT_EQ(run({ "--store", store }, "12345\n").first, 1) << "the PIN is too short";
    EXPECT_FALSE(QFile::exists(store));
    const auto [code, output] = run({ "--store", store }, "1234567\n");
    EXPECT_EQ(code, 0) << output.constData();
    EXPECT_TRUE(output.contains("UK00000001"));
    EXPECT_FALSE(output.contains("1234567"));
    QDirIterator files(store, QDir::AllEntries | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        files.next();
        // One common bit is enough to fail: a file of mode 0640 leaves ReadGroup after the mask,
        // while 0600 leaves nothing.
        const QFile::Permissions others = QFile::ReadGroup | QFile::WriteGroup | QFile::ExeGroup
            | QFile::ReadOther | QFile::WriteOther | QFile::ExeOther;
        EXPECT_FALSE(files.fileInfo().permissions() & others) << qPrintable(files.filePath());
    }
    EXPECT_EQ(run({ "--store", store }, "7654321\n").first, 1) << "an existing store is left alone";
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList{ "库" });
}

TEST(MakingAStore, keepsWhomTheUserTrustsAlready)
{
    const QTemporaryDir folder;
    const QString store = folder.filePath("store"), partner = store + "/trust/makers/partner.cer";
    ASSERT_TRUE(QDir().mkpath(store + "/trust/makers"));
    QFile file(partner);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("partner") > 0);
    file.close();
    // The store's folder exists by now but holds only the trust part, and that must not count as
    // an existing store.
    const auto [code, output] = run({ "--store", store }, "1234567\n");
    EXPECT_EQ(code, 0) << output.constData();
    EXPECT_TRUE(QFile::exists(partner) && QFile::exists(store + "/root.pem"));
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList{ "store" });
}

TEST(MakingAStore, leavesNothingWhenTheDescriptionIsWrong)
{
    const QTemporaryDir folder;
    const char *const descriptions[] = { "{", "{}", R"({"subjects":[{"id":"../x","name":"a"}]})",
        R"({"subjects":[{"id":"a","name":"a"},{"id":"a","name":"b"}]})",
        R"({"subjects":[{"id":"a","name":"a","seals":[{"esID":"1","name":"b","image":"none.png"}]}]})",
        R"({"subjects":[{"id":"a","name":"a","seals":[{"esID":"1","name":"b","width":500}]}]})" };
    // Every round uses the same store path and rewrites d.json, so a store left behind by one bad
    // description would show in the listing of that round.
    for (const char *description : descriptions) {
        QFile file(folder.filePath("d.json"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(description) > 0);
        file.close();
        EXPECT_EQ(run({ "--store", folder.filePath("store"), file.fileName() }, "123456\n").first, 1)
            << description;
        EXPECT_EQ(
            QDir(folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList{ "d.json" });
    }
}

TEST(DrawnSeal, keepsItsGroundClear)
{
    const QImage seal = drawSeal("北京华夏科技有限责任公司");
    const int middle = seal.width() / 2;
    EXPECT_EQ(qAlpha(seal.pixel(0, 0)), 0);
    // Alpha 0 is fully clear. For a picture 400 high this looks at row 360 of the middle column.
    EXPECT_EQ(qAlpha(seal.pixel(middle, seal.height() * 9 / 10)), 0) << "below the star, inside the ring";
    EXPECT_GT(qRed(seal.pixel(middle, middle)), 180) << "the star";
}
