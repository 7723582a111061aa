/*
 * Checks what programs of one user share on a machine: a port with its listener, the single
 * running instance with the messages sent to it, and PINs held by the kernel. The instance tests
 * point XDG_RUNTIME_DIR to a temporary directory before they create anything and remove the
 * variable at the end, since it applies to the whole process.
 */
#include <thread>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "base/KWPaths.h"
#include "base/LocalPort.h"
#include "base/KWSingleInstance.h"
#include "base/PinCache.h"

// Another user may be faster.
TEST(LocalPort, tellsWhoListens)
{
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // The port in the zeroed address is 0, so the kernel picks a free one, which getsockname then
    // tells.
    ASSERT_EQ(bind(socket, reinterpret_cast<sockaddr *>(&address), size), 0);
    getsockname(socket, reinterpret_cast<sockaddr *>(&address), &size);
    const quint16 port = ntohs(address.sin_port);
    // A socket that is bound but does not listen yet counts as nobody.
    EXPECT_EQ(ownerOfPort(port), PortOwner::Nobody);
    ASSERT_EQ(listen(socket, 1), 0);
    EXPECT_EQ(ownerOfPort(port), PortOwner::ThisUser);
    if (getuid() == 0) {
        // Only the real user id changes. The effective one stays 0, which makes the way back below
        // possible; the answer thus follows the real id.
        ASSERT_EQ(setreuid(65534, 0), 0);
        EXPECT_EQ(ownerOfPort(port), PortOwner::SomebodyElse);
        ASSERT_EQ(setreuid(0, 0), 0);
    }
    close(socket);
}

TEST(SingleInstance, messagesReachTheFirstOne)
{
    QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", QFile::encodeName(runtime.path()));
    const QString identity = "test 中文";
    // On the heap, so that it can be ended in the middle of the test.
    auto *first = new KWSingleInstance(identity);
    EXPECT_FALSE(first->isRunning());
    EXPECT_FALSE(first->sendMessage("x", 100)) << "it is the instance itself";
    QStringList received;
    QObject::connect(
        first, &KWSingleInstance::messageReceived, [&](const QString &text) { received << text; });

    // Too long to count on a single read, so the receiver has to put the parts together.
    const QString sent = "打开 " + QString(300000, 'x');
    // The second start runs in a thread, because the main one must run the event loop in which the
    // first instance receives.
    std::thread sender([&] {
        KWSingleInstance second(identity);
        EXPECT_TRUE(second.isRunning());
        EXPECT_TRUE(second.sendMessage(sent, 5000));
        // An empty message is delivered like any other.
        EXPECT_TRUE(second.sendMessage("", 5000));
        // Queued for the main thread, as quit has to end the loop that runs there.
        QMetaObject::invokeMethod(qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    });
    QCoreApplication::exec();
    sender.join();
    EXPECT_EQ(received, QStringList({ sent, "" }));

    struct stat info;
    // Sockets are listed only with QDir::System.
    QStringList names = QDir(privateRuntimePath()).entryList(QDir::System | QDir::Files);
    EXPECT_GE(names.size(), 2);
    // The added "." checks the directory itself. The mask covers group and others: 0600 passes,
    // while 0644 leaves 044 and fails.
    for (const QString &name : names << ".") {
        ASSERT_EQ(stat(QFile::encodeName(privateRuntimePath() + '/' + name).constData(), &info), 0);
        EXPECT_EQ(info.st_mode & 077, 0u) << name.toStdString();
    }
    delete first;
    // Once the first instance has ended, the next one must not take its remains for a running
    // program.
    EXPECT_FALSE(KWSingleInstance(identity).isRunning());
    // A directory open to everybody is no longer accepted, and another path is used instead.
    chmod(QFile::encodeName(privateRuntimePath()).constData(), 0777);
    EXPECT_FALSE(privateRuntimePath().startsWith(runtime.path()))
        << "others could put their own socket there";
    qunsetenv("XDG_RUNTIME_DIR");
}

TEST(SingleInstance, aHangingOneHoldsUpNoLaterStart)
{
    QTemporaryDir runtime;
    qputenv("XDG_RUNTIME_DIR", QFile::encodeName(runtime.path()));
    const KWSingleInstance first("hangs"); // and never reads, as no event loop runs
    KWSingleInstance later("hangs");
    QElapsedTimer timer;
    timer.start();
    // 25 starts of 20 ms each make half a second. The wide limit only fails if messages that are
    // never read make later starts wait far longer.
    for (int start = 0; start < 25; ++start)
        EXPECT_FALSE(later.sendMessage("x", 20));
    EXPECT_LT(timer.elapsed(), 10000);
    qunsetenv("XDG_RUNTIME_DIR");
}

TEST(PinCache, isSharedByProcessesUntilCleared)
{
    // The process number keeps entries of other runs apart.
    const QString id = "test" + QString::number(QCoreApplication::applicationPid());
    if (!savePinCache(id, "暗号\"1", 1))
        GTEST_SKIP() << "the kernel keeps no keys here";
    EXPECT_EQ(readPinCache(id, 1), "暗号\"1");
    // The number belongs to the key: the same id with 0 has no entry.
    EXPECT_EQ(readPinCache(id, 0), "");
    // Forgets a PIN only if it is the stored one, so a wrong entry does not remove a good PIN.
    forgetRefusedPin(id, "another", 1);
    EXPECT_EQ(readPinCache(id, 1), "暗号\"1");
    forgetRefusedPin(id, "暗号\"1", 1);
    EXPECT_EQ(readPinCache(id, 1), "");
    savePinCache(id, "1", 1);
    // Takes no id, yet the entry saved above is gone afterwards.
    EXPECT_TRUE(clearPinCache());
    EXPECT_EQ(readPinCache(id, 1), "");
}
