/*
 * Makes a QObject from a library look like a class that a session can serve. findInLibrary() loads
 * it, describes its methods from the meta-object and leaves a create function in the factory,
 * which wraps the object in a LibraryObject that passes calls on by name. Creating the wrapper
 * also starts a thread that ends the process after the connection has closed, because a call that
 * blocks would keep the main thread from noticing.
 */
#include "automation/component/LibraryObject.h"

#include <fcntl.h>
#include <memory>
#include <poll.h>
#include <thread>
#include <unistd.h>

#include <QMetaMethod>

#include "automation/component/KWComponentLibrary.h"
#include "automation/component/KWComponentRegistry.h"
#include "base/KWMethodCall.h"

namespace {

class LibraryObject : public KWServedObject {
public:
    explicit LibraryObject(std::shared_ptr<QObject> object)
        : m_object(std::move(object))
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
    const std::shared_ptr<QObject> m_object;
};

} // namespace

static QStringList declarationsOf(const QMetaObject &type)
{
    QStringList all;
    // Starts behind the inherited methods and takes only invokable ones, no signals or slots. An
    // entry reads like "int add(int a, int b)".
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
static void endWith(int connection)
{
    // A descriptor of its own stays valid, and means the same connection, after the session has
    // closed its copy.
    std::thread([host = fcntl(connection, F_DUPFD_CLOEXEC, 3)] {
        // With no events asked for, poll() still reports hang-up and error, and leaves incoming
        // requests alone.
        pollfd state{ host, 0, 0 }; // tells only that it has closed
        while (poll(&state, 1, -1) <= 0) { }
        sleep(2); // what does not wait ends by itself
        _exit(0);
    }).detach();
}

bool findInLibrary(const QString &nameOrClassId, int connection, KWComponentFactory *factory)
{
    if (KWComponentRegistry::find(nameOrClassId).library.isEmpty())
        return false;
    const std::shared_ptr<QObject> object(kwLoadComponent(nameOrClassId));
    // A failed load still makes this function return true. Then create() gives null, and the user
    // hears that the object cannot be made rather than that it is not registered.
    if (object)
        factory->type = KWComponentClass::of(*object->metaObject(), declarationsOf(*object->metaObject()));
    // Lets the session recognise the same name when it is asked for again.
    factory->type.name = nameOrClassId;
    factory->create = [object, connection]() -> KWServedObject * {
        if (!object || object->isWidgetType()) // a widget belongs into its user's program
            return nullptr;
        endWith(connection);
        return new LibraryObject(object);
    };
    return true;
}
