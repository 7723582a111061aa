// The tests of base/, and the child program that the channel's tests start: it sends every message back and
// prints what each read answered.
#include <cstdio>
#include <cstring>

#include <QCoreApplication>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "base/SubProcess.h"

static int echoMessages(const char *mode, const char *channel)
{
    SubProcessClient client(mode, channel);
    printf("start %d\n", client.start());
    QByteArray message;
    int length = 0;
    while (length >= 0) {
        length = client.read(&message);
        printf("read %d\n", length);
        fflush(stdout);
        if (length >= 0 && client.write(message) != length)
            return 1;
    }
    return 0;
}

int main(int argc, char **argv)
{
    if (argc == 4 && strcmp(argv[1], "-child") == 0)
        return echoMessages(argv[2], argv[3]);
    const QTemporaryDir data; // other runs have theirs
    qputenv("XDG_DATA_HOME", data.path().toUtf8());
    testing::InitGoogleTest(&argc, argv);
    QCoreApplication app(argc, argv);
    return RUN_ALL_TESTS();
}
