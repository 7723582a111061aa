/*
 * Checks the settings files and the user's copies of them, the replacing of files, the cleaning of
 * names and addresses, and the folders of processes. The tests of settings share a path in a
 * temporary folder, and a second KWXmlConfig on that path shows what has reached the disk. Two
 * plain helpers write and read raw bytes, to plant a damaged file and to see exactly what is left.
 * Several tests change the state of the whole process (environment, file size limit, signal
 * handler), so the order of their steps matters and they can't run in parallel threads.
 */
#include <csignal>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <thread>

#include <gtest/gtest.h>

#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "base/KWText.h"
#include "base/KWXmlConfig.h"
#include "base/ProcessFolder.h"
#include "base/SettingsCopy.h"

// Creates no parent folder, so callers make it first. A failed ASSERT leaves only this helper; the
// calling test goes on. The bytes are flushed when the file object goes out of scope.
static void writeFile(const QString &path, const QByteArray &bytes)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(bytes);
}

// A missing file and an empty one both answer with an empty array.
static QByteArray readFile(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

class Settings : public testing::Test {
protected:
    // Must stay above the path, whose initializer already uses it.
    QTemporaryDir folder;
    // The folder "new" doesn't exist yet, so the first write has to create it.
    QString path = folder.filePath("new/配置.xml");
};

TEST_F(Settings, keepWhatWasWritten)
{
    KWXmlConfig config(path);
    EXPECT_EQ(config.value("Global", "Server"), "");
    // The codes tell the cases apart: 48 when there is no file, 49 when it can't be parsed, 50
    // when the entry isn't in it, 0 for success.
    EXPECT_EQ(config.errorCode(), 48);
    // Markup characters, both kinds of quotes and a line break must come back unchanged.
    const std::string text = "单位 <\"公章\"> & 'x'\n第二行";
    EXPECT_EQ(config.setValue("Global", "Server", "old"), 0);
    EXPECT_EQ(config.setValue("Global", "Server", text), 0);
    EXPECT_EQ(config.setValue("Log", "Info", "all"), 0);
    // A new object has nothing in memory from the writes above, so this value comes from the disk.
    EXPECT_EQ(KWXmlConfig(path).value("Global", "Server"), text);
    EXPECT_EQ(config.value("Global", "Other"), "");
    EXPECT_EQ(config.errorCode(), 50);
    EXPECT_TRUE(readFile(path).startsWith(
        "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\"?>\n<yMark>\n    <"))
        << readFile(path).constData();
}

TEST_F(Settings, childrenAreToldApartByAttribute)
{
    KWXmlConfig config(path, "Quorel");
    EXPECT_EQ(config.setValueByAttribute("Thumbs", "Thumb", "name", "甲", "1"), 0);
    EXPECT_EQ(config.setValueByAttribute("Thumbs", "Thumb", "name", "乙", "2"), 0);
    // Another element name but the same attribute value: the existing child 甲 changes from 1 to 3
    // and no second one appears, which the failing second removal below confirms.
    EXPECT_EQ(config.setValueByAttribute("Thumbs", "Other", "name", "甲", "3"), 0);
    EXPECT_EQ(config.valueByAttribute("Thumbs", "Thumb", "name", "甲"), "3");
    // Two children fit here; the first one answers.
    EXPECT_EQ(config.attributeValue("Thumbs", "Thumb", "name"), "甲");
    EXPECT_EQ(config.removeByAttribute("Thumbs", "Thumb", "name", "甲"), 0);
    EXPECT_EQ(config.removeByAttribute("Thumbs", "Thumb", "name", "甲"), 50);
    EXPECT_EQ(config.valueByAttribute("Thumbs", "Thumb", "name", "乙"), "2");
}

// An editor may save the file in the system's encoding, whatever its first line says.
TEST_F(Settings, areReadAndKeptInGbkToo)
{
    QDir().mkpath(folder.filePath("new"));
    for (const char *encoding : { "UTF-8", "GB2312" }) {
        // Six bytes of GBK, two for each character. In the first round the declaration claims
        // UTF-8, which these bytes are not.
        const QByteArray server = "<Server>\xb7\xfe\xce\xf1\xc6\xf7</Server>";
        writeFile(path,
            QByteArray("<?xml version=\"1.0\" encoding=\"") + encoding + "\"?><yMark><Global>" + server
                + "</Global></yMark>");
        // Merges the installed settings, given last, into the user's: Server has to survive and
        // New has to be added.
        const QByteArray followed = followedSettings(
            readFile(path), {}, "<yMark><Global><New>1</New></Global></yMark>");
        EXPECT_EQ(KWXmlConfig(path).value("Global", "Server"), "服务器");
        writeFile(path, followed);
        EXPECT_EQ(KWXmlConfig(path).value("Global", "Server"), "服务器");
        EXPECT_EQ(KWXmlConfig(path).value("Global", "New"), "1");
    }
}

TEST_F(Settings, brokenFileIsSetAsideByTheNextWrite)
{
    QDir().mkpath(folder.filePath("new"));
    // Neither element is closed, so parsing fails.
    writeFile(path, "<yMark><Global>");
    KWXmlConfig config(path);
    EXPECT_EQ(config.value("Global", "Server"), "");
    EXPECT_EQ(config.errorCode(), 49);
    // The write succeeds by beginning a new file; the damaged bytes move to the name with .broken,
    // where the last check finds them.
    EXPECT_EQ(config.setValue("Global", "Server", "x"), 0);
    EXPECT_EQ(config.value("Global", "Server"), "x");
    EXPECT_EQ(readFile(path + ".broken"), "<yMark><Global>");
}

TEST_F(Settings, writeThatWouldSpoilTheFileIsRefused)
{
    KWXmlConfig config(path);
    ASSERT_EQ(config.setValue("Global", "Server", "x"), 0);
    const QByteArray before = readFile(path);
    // An element name can't begin with a digit or hold a space. Written out, it would make the
    // whole file unreadable, so the call answers 51 and leaves the bytes as they were.
    EXPECT_EQ(config.setValue("Global", "1 key", "y"), 51);
    EXPECT_EQ(readFile(path), before);
}

TEST_F(Settings, changesOfSeveralProgramsAtOnceAllStay)
{
    // Constants known at compile time, which is why the lambda can use "changes" without capturing
    // it.
    const int writers = 4, changes = 25;
    std::vector<std::thread> threads;
    for (int writer = 0; writer < writers; ++writer) {
        // Each change builds its own object, as separate programs would. If two of them read the
        // same state and both wrote it back, one key would be lost and the count below would be
        // under 4 * 25 = 100.
        threads.emplace_back([this, writer] {
            for (int i = 0; i < changes; ++i)
                KWXmlConfig(path).setValue("Writer" + std::to_string(writer), "key" + std::to_string(i), "x");
        });
    }
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(readFile(path).count(">x</key"), writers * changes);
}

TEST(Paths, userCopiesOfSettingsFollowTheInstallation)
{
    QTemporaryDir data;
    qputenv("XDG_DATA_HOME", QFile::encodeName(data.path()));
    const QDir install(getInstallPath());
    // The last two folder names of the installation are kept: /opt/some/bin gives some/bin below
    // the data folder.
    EXPECT_EQ(getUserDataPath(),
        data.path() + '/' + QFileInfo(install.path()).dir().dirName() + '/' + install.dirName());

    const QString name = "yMarkMainCfg.dll", installed = install.filePath("cfgs/" + name);
    KWXmlConfig(installed).setValue("Global", "Version", "1.0.0.1");
    const QString folder = getUserDataPath() + "/cfgs";
    QDir().mkpath(folder);
    // In Qt's flags each hex digit is one class of users: 7 for the owner, 5 for group and others.
    // The mask 0xff below covers the last two, which userCfgFile has to clear.
    QFile::setPermissions(folder, QFile::Permissions(0x7755));
    const QString copy = userCfgFile(name);
    EXPECT_EQ(copy, folder + "/" + name);
    EXPECT_EQ(QFile::permissions(folder) & 0xff, 0) << "handwritten signatures are nobody else's business";
    KWXmlConfig(copy).setValue("Global", "Server", "http://127.0.0.1");
    KWXmlConfig(installed).setValue("Global", "Version", "1.0.0.2");
    // Asking for the file again brings the installed changes into the copy, while the Server that
    // the user set stays.
    EXPECT_EQ(KWXmlConfig(userCfgFile(name)).value("Global", "Version"), "1.0.0.2");
    EXPECT_EQ(KWXmlConfig(copy).value("Global", "Server"), "http://127.0.0.1");

    KWXmlConfig(installed).setValue("Global", "Added", "later");
    EXPECT_EQ(KWXmlConfig(userCfgFile(name)).value("Global", "Added"), "later") << "the copy is older";
    KWXmlConfig(installed).setValue("Global", "Added", "moved");
    EXPECT_EQ(KWXmlConfig(userCfgFile(name)).value("Global", "Added"), "moved") << "he never chose it";
    // An empty value is a choice too and must not be taken for a missing one.
    KWXmlConfig(userCfgFile(name)).setValue("Global", "Added", "");
    KWXmlConfig(installed).setValue("Global", "Added", "again");
    EXPECT_EQ(KWXmlConfig(userCfgFile(name)).value("Global", "Added"), "") << "the user's word holds";

    // A copy that an older version has made doesn't tell what it was made from; the installer has kept that.
    QDir(getUserDataPath() + "/defaults").removeRecursively();
    // The copy's Server equals the one under "former", so it counts as never changed and gives way
    // to the installed value.
    KWXmlConfig(install.filePath("former/cfgs/" + name)).setValue("Global", "Server", "http://moved.test");
    KWXmlConfig(installed).setValue("Global", "Server", "http://seal.test");
    KWXmlConfig(copy).setValue("Global", "Server", "http://moved.test");
    EXPECT_EQ(KWXmlConfig(userCfgFile(name)).value("Global", "Server"), "http://seal.test");
    QDir(install.filePath("former")).removeRecursively();

    // A copy cut off in the middle is set aside and made again from the installed file.
    writeFile(copy, "<yMark><Global><Ser");
    EXPECT_EQ(KWXmlConfig(userCfgFile(name)).value("Global", "Server"), "http://seal.test");
    EXPECT_EQ(readFile(copy + ".broken"), "<yMark><Global><Ser");

    writeFile(install.filePath("cfgs/plain.ini"), "[installed]");
    // The first request makes the copy, which is then overwritten; the second request must not put
    // the installed text back.
    writeFile(userCfgFile("plain.ini"), "[changed]");
    EXPECT_EQ(readFile(userCfgFile("plain.ini")), "[changed]");
    QDir(install.filePath("cfgs")).removeRecursively();
    qunsetenv("XDG_DATA_HOME");

    EXPECT_EQ(getProgramPath("test_base"), install.filePath("test_base"));
    // This path leads to the same existing program, yet a name that holds folders is refused.
    EXPECT_EQ(getProgramPath("../" + install.dirName() + "/test_base"), "");
    EXPECT_EQ(getProgramPath("none"), "");
}

TEST(Files, aFullDiskLeavesTheOldFile)
{
    QTemporaryDir folder;
    const QString path = folder.filePath("a.xml");
    ASSERT_TRUE(replaceFile(path, "old"));
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit drops to 0. A lowered hard limit could not be raised again without
    // privileges.
    const rlimit full = { 0, before.rlim_max };
    // Writing past the limit raises SIGXFSZ, which ends the process by default; ignored, the write
    // just fails with an error.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &full);
    QString error;
    EXPECT_FALSE(replaceFile(path, "new", &error)); // small enough to wait in a buffer until the end
    EXPECT_FALSE(replaceFile(path, QByteArray(100000, 'x')));
    // The limit holds for the whole process, output redirected to a file included, so it is lifted
    // before the results are checked.
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, handler);
    EXPECT_EQ(readFile(path), "old");
    EXPECT_FALSE(error.isEmpty());
    // No temporary file may stay behind either.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList("a.xml"));
}

TEST(Files, whatOthersMayWriteStaysSoWhenItIsPrintedAnew)
{
    QTemporaryDir folder;
    const QString path = folder.filePath("a.pdf"), newFile = folder.filePath("b");
    writeFile(path, "old");
    writeFile(newFile, "new");
    // Set by chmod because the umask takes part in the mode of a newly created file.
    ASSERT_EQ(chmod(QFile::encodeName(path).constData(), 0664), 0);
    ASSERT_EQ(chmod(QFile::encodeName(newFile).constData(), 0600), 0);
    ASSERT_TRUE(replaceFileBy(path, newFile));
    struct stat info;
    ASSERT_EQ(stat(QFile::encodeName(path).constData(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0664u);
    EXPECT_EQ(readFile(path), "new");
}

TEST(Text, addressesInLogsHoldNoSecret)
{
    // Login and header parameter go, the other parameters stay, and a question mark with nothing
    // after it goes too. A plain path is no address and stays whole.
    const std::pair<const char *, const char *> addresses[] = {
        { "http://u:secret@h/a.ofd?id=1&header=Authorization,secret&n=2", "http://h/a.ofd?id=1&n=2" },
        { "https://h/?header=secret", "https://h/" }, { "/tmp/a?header=b@c", "/tmp/a?header=b@c" }
    };
    for (const auto &[from, to] : addresses)
        EXPECT_EQ(withoutLogin(from), QString(to));
}

TEST(Text, fileNamesFromOutsideLeadNowhere)
{
    // Only what follows the last slash or backslash counts; leading dots, outer spaces and control
    // characters are dropped. An empty result means that no usable name was left.
    const std::pair<const char *, const char *> names[] = { { "../../.profile", "profile" },
        { "C:\\a\\合同 1.ofd ", "合同 1.ofd" }, { "a\n\x7f.ofd", "a.ofd" }, { "..", "" }, { "a/", "" } };
    for (const auto &[from, to] : names)
        EXPECT_EQ(safeFileName(from), QString(to)) << from;
    // 99 characters of three bytes and the ending make 301 bytes. The bounds below allow 67 to 75
    // of them: 75 * 3 + 4 = 229.
    const QString cut = safeFileName(QString(99, QChar(0x5408)) + ".pdf"); // a disk takes 255 bytes
    EXPECT_TRUE(cut.endsWith(".pdf") && cut.toUtf8().size() < 230 && cut.size() > 70) << cut.toStdString();
    EXPECT_EQ(textFromUtf8OrGbk("合同"), "合同");
    // 0xBA can't begin a character in UTF-8, so the bytes are read as GBK.
    EXPECT_EQ(textFromUtf8OrGbk("\xBA\xCF\xCD\xAC"), "合同");
}

TEST(Text, base64)
{
    const unsigned char bytes[] = { 0, 255, 7, 0 };
    int length = 0;
    // Eight characters with two of padding give 6 - 2 = 4 bytes. Zeros among them make the length
    // necessary; the caller frees the buffer.
    unsigned char *back = Base64Decode("AP8HAA==", &length);
    ASSERT_EQ(length, 4);
    EXPECT_EQ(memcmp(back, bytes, 4), 0);
    // One zero follows the data and isn't counted in the length.
    EXPECT_EQ(back[4], 0);
    free(back);
    // Too short, a character outside the alphabet, and incomplete padding.
    for (const char *bad : { "AP8", "A*8H", "AP8HAA=" })
        EXPECT_EQ(Base64Decode(bad), nullptr) << bad;
}

TEST(ProcessFolder, goesWithItsProcess)
{
    const QByteArray before = qgetenv("TMPDIR");
    const QTemporaryDir all;
    // Must come before processPath(), so that the cleaning below meets only the folders of this
    // test.
    qputenv("TMPDIR", all.path().toUtf8());
    const QTemporaryDir own(processPath()); // of this process, which lives
    const QDir folder(all.path());
    const QString living = folder.entryList({ "quorelreader-process-*" }).value(0);
    for (const char *name : { "quorelreader-process-killed/folder", "quorelreader-process-new", "other" })
        EXPECT_TRUE(folder.mkpath(name));
    const struct timespec old[2] = { { 1, 0 }, { 1, 0 } };
    // Comes after the folders are made, since creating an entry inside a folder renews its time.
    // The new one keeps the present time.
    for (const QString &name : { living, QString("quorelreader-process-killed"), QString("other") })
        EXPECT_EQ(utimensat(AT_FDCWD, folder.filePath(name).toUtf8().constData(), old, 0), 0);
    removeLeftFolders();
    EXPECT_FALSE(folder.exists("quorelreader-process-killed"));
    // Each is spared for a different reason: its process lives, it is too fresh to judge, or its
    // name is foreign.
    for (const QString &name : { living, QString("quorelreader-process-new"), QString("other") })
        EXPECT_TRUE(folder.exists(name)) << name.toStdString();
    EXPECT_TRUE(QDir(own.path()).exists());
    qputenv("TMPDIR", before);
}
