#include "automation/component/KWComponentServer.h"

#include <atomic>
#include <cstdio>
#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <QApplication>
#include <QCryptographicHash>
#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QLocalServer>
#include <QLocalSocket>
#include <QTimer>

#include "automation/component/ComponentIdl.h"
#include "automation/component/KWComponentRegistry.h"
#include "automation/component/KWComponentSession.h"
#include "base/KWSingleInstance.h"
#include "base/UnixSocket.h"

static const int StartPatienceMs = 10000;
static const int IdleMs = 5000;  // without users
static const int Connection = 3; // what a user's process finds open

static bool isOption(const QString &argument, const char *name)
{
    return (argument.startsWith(QLatin1Char('-')) || argument.startsWith(QLatin1Char('/')))
        && argument.mid(1) == QLatin1String(name);
}

// One server for each class, for each display, where its windows are, and for each store of keys: what it
// starts finds them as the server does.
static QByteArray identityOf(const KWComponentClass &type)
{
    QByteArray identity = type.classId.toUtf8();
    for (const char *place : { "DISPLAY", "SOFTSEAL_STORE", "OESV2_HOME" })
        identity += ' ' + qgetenv(place);
    return identity;
}

static QByteArray socketOf(const KWComponentClass &type)
{
    const QByteArray hash = QCryptographicHash::hash(identityOf(type), QCryptographicHash::Sha1).toHex();
    return UnixSocket::path("component-" + hash.left(16));
}

static bool answers(const QByteArray &socket)
{
    const int connection = UnixSocket::connectTo(socket, 100);
    if (connection >= 0)
        close(connection);
    return connection >= 0;
}

// Only X11 shows a window inside another program's, also on a Wayland desktop. Hosts without any display,
// such as services, have no use for windows.
static void choosePlatform()
{
    if (qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        return;
    if (!qEnvironmentVariableIsEmpty("DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "xcb");
    else if (qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
}

namespace {

// Each user gets a process of his own. There nobody else's logins are, and a dialog, long work or a crash
// holds up nobody else.
class Users : public QLocalServer {
public:
    bool any() const { return m_count > 0; }

protected:
    void incomingConnection(quintptr connection) override
    {
        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        const int passed = fcntl(int(connection), F_DUPFD_CLOEXEC, Connection + 1);
        ::close(int(connection));
        posix_spawn_file_actions_adddup2(&files, passed, Connection);
        QByteArray program = QCoreApplication::applicationFilePath().toLocal8Bit(), option = "-connection";
        char *const arguments[] = { program.data(), option.data(), nullptr };
        pid_t process = 0;
        if (posix_spawn(&process, program.constData(), &files, nullptr, arguments, environ) == 0) {
            ++m_count;
            std::thread([this, process] {
                waitpid(process, nullptr, 0);
                --m_count;
            }).detach();
        }
        posix_spawn_file_actions_destroy(&files);
        ::close(passed);
    }

private:
    std::atomic<int> m_count{ 0 };
};

} // namespace

// Accepts users until none has been there for a while.
static int acceptUsers(int listener)
{
    static auto *users = new Users; // its threads may outlive main()
    QTimer idle;
    idle.setInterval(IdleMs);
    users->listen(qintptr(listener));
    QObject::connect(&idle, &QTimer::timeout, [] {
        if (!users->any())
            qApp->quit();
    });
    idle.start();
    const int code = qApp->exec();
    users->close();
    return code;
}

static int serveUser(int &argc, char **argv, const KWComponentFactory &factory)
{
    char first;
    if (recv(Connection, &first, 1, MSG_PEEK) <= 0) // only looked whether a server runs
        return 0;
    fcntl(
        Connection, F_SETFD, FD_CLOEXEC); // else what this one starts would keep the user waiting for its end
    choosePlatform();
    QApplication app(argc, argv);
    app.setQuitOnLastWindowClosed(false);
    auto *socket = new QLocalSocket;
    socket->setSocketDescriptor(Connection);
    QObject::connect(new KWComponentSession(socket, factory), &QObject::destroyed, &app,
        &QCoreApplication::quit, Qt::QueuedConnection);
    return app.exec();
}

// Writes where to connect as soon as one can, and then closes the report.
static int serve(int &argc, char **argv, const KWComponentFactory &factory, FILE *report)
{
    choosePlatform();
    QApplication app(argc, argv); // fails here and says why when the display does not answer
    const KWComponentClass &type = factory.type;
    const QByteArray socket = socketOf(type);
    QElapsedTimer time;
    time.start();
    while (!socket.isEmpty() && time.elapsed() < StartPatienceMs) {
        KWSingleInstance instance(QString::fromUtf8(identityOf(type)));
        const int listener = instance.isRunning() ? -1 : UnixSocket::listenAt(socket);
        if (listener >= 0 || answers(socket)) {
            fprintf(report, "%s\n", socket.constData());
            fclose(report);
            return listener >= 0 ? acceptUsers(listener) : 0;
        }
    }
    return 1;
}

// The server outlives the program that started it, which waits until it can connect.
static int serveInBackground(int &argc, char **argv, const KWComponentFactory &factory)
{
    int report[2];
    if (pipe2(report, O_CLOEXEC) != 0)
        return 1;
    const pid_t server = fork();
    if (server == 0) {
        setsid();
        QDir::setCurrent(QDir::homePath());
        const int nowhere = open("/dev/null", O_RDWR);
        for (int standard : { 0, 1, 2 })
            dup2(nowhere, standard);
        const int reportEnd = dup2(report[1], 3);
        closefrom(reportEnd + 1); // the ports, pipes and locks of the program that started it
        return serve(argc, argv, factory, fdopen(reportEnd, "w"));
    }
    close(report[1]);
    char socket[256];
    FILE *said = fdopen(report[0], "r");
    if (server < 0 || !fgets(socket, sizeof socket, said)) {
        fputs("The server did not start. With -activex it says why.\n", stderr);
        return 1;
    }
    fputs(socket, stdout);
    return 0;
}

static int writeIdl(const KWComponentFactory &factory, const QStringList &arguments)
{
    const bool versioned = arguments.size() == 3 && isOption(arguments[1], "version");
    if (arguments.size() != 1 && !versioned) {
        fputs("Wrong commandline syntax: <app> -dumpidl <idl file> [-version <x.y.z>]\n", stderr);
        return 1;
    }
    QFile file(arguments[0]);
    const QByteArray text = componentIdl(factory, arguments.value(2, QStringLiteral("1.0"))).toUtf8();
    return file.open(QIODevice::WriteOnly) && file.write(text) == text.size() && file.flush() ? 0 : 1;
}

int kwComponentMain(int argc, char **argv, const KWComponentFactory &factory)
{
    const KWComponentClass &type = factory.type;
    QStringList arguments;
    for (int i = 1; i < argc; ++i)
        arguments.append(QString::fromLocal8Bit(argv[i]));
    while (!arguments.isEmpty()) {
        const QString option = arguments.takeFirst();
        if (isOption(option, "embedding"))
            return serveInBackground(argc, argv, factory);
        if (isOption(option, "activex"))
            return serve(argc, argv, factory, fdopen(dup(STDOUT_FILENO), "w"));
        if (isOption(option, "connection"))
            return serveUser(argc, argv, factory);
        if (isOption(option, "dumpidl"))
            return writeIdl(factory, arguments);
        const bool adds = isOption(option, "regserver");
        if (adds || isOption(option, "unregserver")) {
            const KWComponentRecord record{ type.classId, { type.name }, factory.text,
                QFileInfo(QStringLiteral("/proc/self/exe")).canonicalFilePath(), {} };
            KWComponentRegistry::setUser(arguments.value(0));
            if (adds ? KWComponentRegistry::add(record) : KWComponentRegistry::remove(record))
                return 0;
            fputs("The registry cannot be written. With \"user\" behind the option it is this user's.\n",
                stderr);
            return 1;
        }
    }
    fputs("options: -embedding, -activex, -regserver, -unregserver, -dumpidl\n", stderr);
    return 1;
}
