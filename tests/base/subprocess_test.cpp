/*
 * Runs each end of the channel against a Python script, so that an error made alike in both C++
 * ends can't cancel itself out. For the child's end the script gets the path of this very program,
 * whose main echoes messages when called with -child. The parent's end is tested in both modes,
 * and failed starts at the end.
 */
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <gtest/gtest.h>

#include "base/SubProcess.h"

// KW_SOURCE must name the source folder in the environment.
static QString script() { return qEnvironmentVariable("KW_SOURCE") + "/tests/base/channel.py"; }

// The process id keeps simultaneous runs apart. Within one run the name is the same each time,
// which the last test uses to make two servers collide.
static QByteArray channelName() { return "server" + QByteArray::number(QCoreApplication::applicationPid()); }

TEST(SubProcess, childEndTalksToAForeignParent)
{
    QProcess python;
    python.setProcessChannelMode(QProcess::MergedChannels);
    python.start("python3", { script(), "parent", QCoreApplication::applicationFilePath() });
    ASSERT_TRUE(python.waitForFinished(60000));
    EXPECT_EQ(python.exitCode(), 0) << python.readAll().constData();
}

class SubProcessServerTest : public testing::TestWithParam<const char *> { };

TEST_P(SubProcessServerTest, parentEndTalksToAForeignChildUntilItEnds)
{
    // Started before the script, which needs an existing channel to connect to.
    SubProcessServer server(GetParam(), channelName());
    ASSERT_TRUE(server.start());
    QProcess python;
    python.setProcessChannelMode(QProcess::ForwardedChannels);
    python.start("python3", { script(), "child", GetParam(), channelName() });
    ASSERT_TRUE(python.waitForStarted());
    server.setChild(python.processId());
    // An empty message is a message: read answers 0, not -1, and must clear the old reply.
    for (int length : { 0, 409592, 409593, 5000000 }) {
        QByteArray text(length, 'a'), reply("old");
        // Marks each 777th byte with the low eight bits of its position, 777 giving 9, so that
        // lost or swapped blocks show.
        for (int i = 0; i < length; i += 777)
            text[i] = char(i);
        ASSERT_EQ(server.write(text), length);
        ASSERT_EQ(server.read(&reply), length);
        EXPECT_TRUE(reply == text) << length;
    }
    python.kill();
    QElapsedTimer timer;
    timer.start();
    QByteArray reply;
    // The read must notice the child's end by itself and soon, not wait for a message that can't
    // come.
    EXPECT_EQ(server.read(&reply), -1);
    EXPECT_LT(timer.elapsed(), 1000);
    python.waitForFinished();
}

INSTANTIATE_TEST_SUITE_P(Modes, SubProcessServerTest, testing::Values("-pipe", "-shm"));

TEST(SubProcess, failedStartLeavesNothingThatCouldWait)
{
    SubProcessClient client("-shm", "there/is/none");
    EXPECT_FALSE(client.start());
    QByteArray message;
    // After a failed start both calls answer -1 at once instead of blocking.
    EXPECT_EQ(client.read(&message), -1);
    EXPECT_EQ(client.write("x"), -1);
    SubProcessServer first("-shm", channelName()), second("-shm", channelName());
    ASSERT_TRUE(first.start());
    EXPECT_FALSE(second.start());
    EXPECT_EQ(second.read(&message), -1);
    SubProcessClient third("-shm", channelName());
    EXPECT_TRUE(third.start()) << "the refused server must not take away the first one's channel";
}
