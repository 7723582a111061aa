// The tests of the platform's own windows, on the installed tree's platform with a store and settings of
// their own.
#include <gtest/gtest.h>

#include <QApplication>
#include <QLibrary>
#include <QProcess>
#include <QTemporaryDir>

#include "tests/programs/store.h"

int main(int argc, char **argv)
{
    const QTemporaryDir home;
    for (const char *folder : { "XDG_DATA_HOME", "XDG_RUNTIME_DIR" }) // other runs have theirs
        qputenv(folder, home.path().toUtf8());
    qputenv("SOFTSEAL_STORE", home.filePath(QStringLiteral("store")).toUtf8());
    testing::InitGoogleTest(&argc, argv);
    QApplication app(argc, argv);

    const QString installation = qEnvironmentVariable("KW_INST");
    QLibrary core(installation + QStringLiteral("/bin/yPlatformMain"));
    QProcess maker;
    maker.start(installation + QStringLiteral("/bin/softseal"), QStringList());
    maker.write(QByteArray(storePin) + '\n');
    maker.closeWriteChannel();
    if (!core.load() || !maker.waitForFinished() || maker.exitCode() != 0) {
        fprintf(stderr, "no platform in KW_INST: %s\n", qUtf8Printable(core.errorString()));
        return 1;
    }
    return RUN_ALL_TESTS();
}
