#include "automation/component/LibraryObject.h"

#include <fcntl.h>
#include <memory>
#include <poll.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <QApplication>
#include <QFile>
#include <QLocalSocket>
#include <QMetaMethod>

#include "automation/component/KWComponentChannel.h"
#include "automation/component/KWComponentLibrary.h"
#include "automation/component/KWComponentSession.h"
#include "base/KWMethodCall.h"

static const int Connection = 3, Sent = 4; // what the new process finds open

bool serveFromLibrary(const QString &nameOrClassId, const QJsonObject &request, KWComponentChannel *channel)
{
    if (KWComponentRegistry::find(nameOrClassId).library.isEmpty())
        return false;
    QFile sent; // no pipe: it may be much, and no argument: there may be a PIN in it
    const QByteArray bytes = channel->takeAll(request);
    if (!sent.open(memfd_create("sent", MFD_CLOEXEC), QIODevice::ReadWrite, QFile::AutoCloseHandle)
        || sent.write(bytes) != bytes.size() || !sent.flush() || !sent.seek(0))
        return false;
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    const int connection = fcntl(channel->descriptor(), F_DUPFD_CLOEXEC, 10);
    const int content = fcntl(sent.handle(), F_DUPFD_CLOEXEC, 10);
    posix_spawn_file_actions_adddup2(&files, connection, Connection);
    posix_spawn_file_actions_adddup2(&files, content, Sent);
    QByteArray program = QCoreApplication::applicationFilePath().toLocal8Bit(), option = "-library",
               name = nameOrClassId.toLocal8Bit();
    char *const arguments[] = { program.data(), option.data(), name.data(), nullptr };
    pid_t process = 0;
    const bool started = posix_spawn(&process, program.constData(), &files, nullptr, arguments, environ) == 0;
    posix_spawn_file_actions_destroy(&files);
    close(connection);
    close(content);
    if (started)
        std::thread([process] { waitpid(process, nullptr, 0); }).detach();
    channel->drop();
    return started;
}

namespace {

class LibraryObject : public KWServedObject {
public:
    explicit LibraryObject(QObject *object)
        : m_object(object)
    {
    }
    QVariant call(const QString &method, const QVariantList &arguments) override
    {
        QVariant result;
        QString error;
        callMethod(m_object.get(), *m_object->metaObject(), method.toLatin1(), arguments, &result, &error);
        return result;
    }

private:
    const std::unique_ptr<QObject> m_object;
};

} // namespace

static QStringList declarationsOf(const QMetaObject &type)
{
    QStringList all;
    for (int i = type.methodOffset(); i < type.methodCount(); ++i) {
        const QMetaMethod method = type.method(i);
        if (method.methodType() != QMetaMethod::Method)
            continue;
        QStringList parameters;
        for (int at = 0; at < method.parameterCount(); ++at)
            parameters.append(
                QString::fromLatin1(method.parameterTypes()[at] + ' ' + method.parameterNames()[at]));
        all.append(QStringLiteral("%1 %2(%3)")
                       .arg(QString::fromLatin1(method.typeName()), QString::fromLatin1(method.name()),
                           parameters.join(QStringLiteral(", "))));
    }
    return all;
}

// A call may be waiting for the platform's user when its host goes. The window that asks him ends with this
// process.
static void endWithHost()
{
    std::thread([connection = fcntl(Connection, F_DUPFD_CLOEXEC, 10)] {
        pollfd host{ connection, 0, 0 }; // tells only that it has closed
        while (poll(&host, 1, -1) <= 0) { }
        sleep(2); // what does not wait ends by itself
        _exit(0);
    }).detach();
}

int libraryMain(int argc, char **argv, const QString &nameOrClassId)
{
    QApplication app(argc, argv);
    app.setQuitOnLastWindowClosed(false);
    endWithHost();
    auto *socket = new QLocalSocket;
    socket->setSocketDescriptor(Connection);
    QFile sent;
    if (!sent.open(Sent, QIODevice::ReadOnly, QFile::AutoCloseHandle))
        return 1;
    // A widget would belong into its user's program.
    std::unique_ptr<QObject> object(kwLoadComponent(nameOrClassId));
    if (object && object->isWidgetType())
        object.reset();
    KWComponentFactory factory;
    if (object)
        factory.type = KWComponentClass::of(*object->metaObject(), declarationsOf(*object->metaObject()));
    factory.type.name = nameOrClassId;
    factory.create = [&object]() -> KWServedObject * {
        return object ? new LibraryObject(object.release()) : nullptr;
    };
    QObject::connect(new KWComponentSession(socket, factory, nullptr, sent.readAll()), &QObject::destroyed,
        &app, &QCoreApplication::quit, Qt::QueuedConnection);
    return app.exec();
}
