#include <thread>

#include <sys/stat.h>

#include <QDomDocument>
#include <QFile>
#include <QSettings>
#include <gtest/gtest.h>

#include "base/IKWConfigManager.h"
#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/IKWThemeManager.h"
#include "base/ILog.h"
#include "base/KWLog.h"

static QByteArray readFile(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

static void writeFile(const QString &path, const QByteArray &bytes)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(bytes);
}

TEST(Services, recentFilesAreKeptNewestFirst)
{
    IKWRecentFileManager *recent = kwGlobal()->recentFileManager();
    for (int i = 0; i < 25; ++i)
        recent->addRecentFile("a.ofd", QString("/tmp/%1/<a>&.ofd").arg(i), "ofd");
    recent->addRecentFile("a.ofd", "/tmp/10/<a>&.ofd", "ofd");
    QList<stRecentFile> files = recent->recentFiles();
    ASSERT_EQ(files.size(), 20) << "one name in two folders: both stay";
    EXPECT_EQ(files[0].path, "/tmp/10/<a>&.ofd");
    EXPECT_EQ(files[1].path, "/tmp/24/<a>&.ofd");
    recent->removeRecentFile("/tmp/24/<a>&.ofd");
    EXPECT_EQ(recent->recentFiles().size(), 19);

    const QString path = kwGlobal()->userHistoryFile("historydocs.xml");
    writeFile(path, "<historydocs><doc name=\"b.pdf\" path=\"/b.pdf\" suffix=\"pdf\" time=\"\"/><doc nam");
    recent->addRecentFile("c.ofd", "/c.ofd", "ofd");
    files = recent->recentFiles();
    ASSERT_EQ(files.size(), 2) << "what could be read goes on";
    EXPECT_EQ(files[1].path, "/b.pdf");
    EXPECT_TRUE(readFile(path + ".broken").endsWith("<doc nam"));
    recent->removeRecentFile("a.ofd");
}

TEST(Services, configurationPrefersTheUsersCopy)
{
    IKWConfigManager *config = kwGlobal()->configManager();
    EXPECT_EQ(config->value("Product", "Name"), "岫云办公套件");
    EXPECT_EQ(config->value("Product", "None", "x"), "x");
    EXPECT_TRUE(config->setValue("Product", "Name", "测试"));
    EXPECT_EQ(config->value("Product", "Name"), "测试");
    EXPECT_EQ(config->value("Ribbon", "ofd"), "ribbon/ribbon_ofd_all.xml");
    const QString copy = kwGlobal()->userConfigFile("/MainCfg.xml");
    writeFile(copy, "no xml");
    EXPECT_EQ(config->value("Product", "Name"), "岫云办公套件") << "a broken copy is not fatal";
    QFile::remove(copy);
}

TEST(Services, foldersAndTheme)
{
    IKWGlobalManager *global = kwGlobal();
    for (const QString &folder :
        { global->userConfigPath(), global->userHistoryPath(), global->userLogPath() }) {
        struct stat info;
        ASSERT_EQ(stat(QFile::encodeName(folder).constData(), &info), 0) << folder.toStdString();
        EXPECT_EQ(info.st_mode & 077, 0u);
    }
    global->setLastOpenFilePath("/tmp/文档");
    EXPECT_EQ(global->lastOpenFilePath(), "/tmp/文档");
    QSettings file(global->userConfigFile("deflautCfg.ini"), QSettings::IniFormat);
    file.setIniCodec("UTF-8");
    EXPECT_EQ(file.value("DefSysCfg/lastOpenFilePath"), "/tmp/文档");
    IKWTheme *theme = global->themeManager()->currentTheme();
    EXPECT_EQ(theme->intValue("KWRibbonBar.Height"), 131);
    EXPECT_TRUE(QFile::exists(theme->resourceFile("qss/qtmenu.qss")));
    EXPECT_EQ(global->themeManager()->loadTheme("none"), 1);
    EXPECT_TRUE(QFile::exists(theme->resourceFile("qss/qtmenu.qss"))) << "the old theme stays";
}

TEST(Services, logRecordsAreOneLineEachFromEveryThread)
{
    const QString path = kwGlobal()->log()->filePath();
    const int before = readFile(path).count('\n');
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([] {
            for (int i = 0; i < 50; ++i)
                KW_INFO(KWLogCommon, "打开 <a>&\n\x01\"b\"");
        });
    for (std::thread &thread : threads)
        thread.join();
    KW_DEBUG(KWLogCommon, "off at start");
    const QList<QByteArray> lines = readFile(path).split('\n').mid(before);
    ASSERT_EQ(lines.size(), 201);
    for (const QByteArray &line : lines.mid(0, 200)) {
        QDomDocument record;
        ASSERT_TRUE(record.setContent(line)) << line.constData();
        EXPECT_TRUE(record.documentElement().text().startsWith("Info [services_test.cpp:"))
            << line.constData();
        EXPECT_TRUE(record.documentElement().text().endsWith("]打开 <a>&\n\uFFFD\"b\"")) << line.constData();
    }
    KW_INFO(KWLogCommon, "open(http://me:secret@a.cn/b?id=secret) HTTPS://a.cn/b?header=secret");
    const QByteArray address = readFile(path).split('\n').at(before + 200);
    EXPECT_TRUE(address.contains("open(http://a.cn/b? HTTPS://a.cn/b?<")) << address.constData();
    struct stat info;
    ASSERT_EQ(stat(QFile::encodeName(path).constData(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600u);
}
