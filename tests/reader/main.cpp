// The tests of the reader: one process with the global services, in a user's folder of its own.
#include <QApplication>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "reader/mainframe/KWMainFrameApi.h"

int main(int argc, char **argv)
{
    QTemporaryDir data;
    qputenv("XDG_DATA_HOME", data.path().toUtf8());
    qputenv("OESV2_HOME", qgetenv("KW_TEST_PROVIDER"));
    testing::InitGoogleTest(&argc, argv);
    QApplication app(argc, argv);
    if (KWMainFrame_Init("any") != 0)
        return 1;
    return RUN_ALL_TESTS();
}
