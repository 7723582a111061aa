// Other programs drive the reader: the tests are such programs, in a user's folders of their own.
#include <QApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

int main(int argc, char **argv)
{
    QTemporaryDir data;
    for (const char *folder : { "XDG_DATA_HOME", "XDG_DATA_DIRS", "XDG_RUNTIME_DIR" }) // the server's, too
        qputenv(folder, data.path().toUtf8());
    testing::InitGoogleTest(&argc, argv);
    QApplication app(argc, argv);
    const QString server = qEnvironmentVariable("KW_INST") + "/quorelreader/QuorelReaderAPI";
    if (QProcess::execute(server, { "-regserver", "user" }) != 0)
        return 1;
    return RUN_ALL_TESTS();
}
