#include <gtest/gtest.h>

#include <QProcess>

TEST(PlatformBridge, servesAForeignCaller)
{
    QProcess python;
    python.setProcessChannelMode(QProcess::MergedChannels);
    python.start("python3",
        { qEnvironmentVariable("KW_SOURCE") + "/tests/platform/bridge.py", qEnvironmentVariable("KW_INST") });
    ASSERT_TRUE(python.waitForFinished(120000));
    EXPECT_EQ(python.exitCode(), 0) << python.readAll().constData();
}
