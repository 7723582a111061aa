// The tests of the seal platform: one process with a store of its own.
#include <QGuiApplication>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "platform/pictures/StoreMaker.h"
#include "tests/platform/provider.h"

// Qt keeps what it made for its screens.
extern "C" KW_EXPORT const char *__lsan_default_suppressions();
const char *__lsan_default_suppressions() { return "leak:libQt5Core\nleak:libQt5Gui\nleak:libqoffscreen\n"; }

int main(int argc, char **argv)
{
    QTemporaryDir folder;
    qputenv("SOFTSEAL_STORE", (folder.path() + "/印章库").toUtf8());
    testing::InitGoogleTest(&argc, argv);
    QGuiApplication app(argc, argv);
    QStringList lines;
    QString error;
    if (!makeStore({ qEnvironmentVariable("SOFTSEAL_STORE"), {}, {}, testPin }, &lines, &error)) {
        fprintf(stderr, "%s\n", qUtf8Printable(error));
        return 1;
    }
    return RUN_ALL_TESTS();
}
