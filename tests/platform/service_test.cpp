/*
 * Starts the service in this process and lets a Python script send requests to its two ports. The
 * event loop has to run meanwhile, or the service could not answer. It ends when the service shuts
 * down, when the script fails or after 60 seconds, and the script's exit code decides.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QProcess>
#include <QTimer>

#include "platform/service/PlatformService.h"

TEST(PlatformService, answersOnlyTheUsersOwnPrograms)
{
    PlatformService service;
    ASSERT_TRUE(service.listen(0, 0, 0));
    EXPECT_FALSE(PlatformService().listen(service.commandPort(), 0, 100)) << "the first one has it";
    QProcess python;
    python.setProcessChannelMode(QProcess::MergedChannels);
    python.start("python3",
        { qEnvironmentVariable("KW_SOURCE") + "/tests/platform/service.py",
            QString::number(service.commandPort()), QString::number(service.componentPort()) });
    bool timedOut = false;
    QTimer::singleShot(60000, &service, [&timedOut] {
        timedOut = true;
        QCoreApplication::quit();
    });
    // Only a failure ends the loop here; after a good run the service's own shutdown does.
    QObject::connect(&python, QOverload<int, QProcess::ExitStatus>::of(&QProcess::finished), [](int code) {
        if (code != 0)
            QCoreApplication::quit();
    });
    QCoreApplication::exec(); // until the last request shuts the service down
    EXPECT_FALSE(timedOut);
    python.waitForFinished();
    EXPECT_EQ(python.exitCode(), 0) << python.readAll().constData();
}
