/*
 * Starts the program that serves a component class, connects to it and passes calls, answers and
 * events between the two. Requests that need a reply go through ask(), which numbers them and runs
 * an event loop until onMessage() has stored the answer with that number in m_answers. Since
 * events are handled during this wait, a slot may make further calls or even delete the object.
 */
#include "automation/component/KWComponentObject.h"

#include <QEventLoop>
#include <QJsonArray>
#include <QPointer>
#include <QProcess>

#include "automation/component/KWComponentChannel.h"
#include "automation/component/KWComponentRegistry.h"

static const int StartPatienceMs = 30000, ConnectPatienceMs = 5000;

// The socket of the class's server, which runs afterwards.
static QString startServer(const QString &program)
{
    QProcess start;
    start.start(program, { QStringLiteral("-embedding") });
    // The program started here has to print the socket's path and exit with code 0 within 30
    // seconds. If it is still running then, the destructor of QProcess kills it.
    if (!start.waitForFinished(StartPatienceMs) || start.exitStatus() != QProcess::NormalExit
        || start.exitCode() != 0)
        return {};
    return QString::fromLocal8Bit(start.readAllStandardOutput()).trimmed();
}

static std::unique_ptr<KWComponentChannel> connectTo(const QString &path)
{
    auto socket = std::make_unique<QLocalSocket>();
    socket->connectToServer(path);
    if (path.isEmpty() || !socket->waitForConnected(ConnectPatienceMs))
        return nullptr;
    // The channel makes itself the socket's parent, so ownership passes to it with release().
    return std::make_unique<KWComponentChannel>(socket.release());
}

std::unique_ptr<KWComponentObject> KWComponentObject::create(const QString &nameOrClassId, QString *error)
{
    const KWComponentRecord record = KWComponentRegistry::find(nameOrClassId);
    const auto fail = [&](const QString &why) {
        if (error)
            *error = why.arg(nameOrClassId);
        return nullptr;
    };
    // Also true of a class that is registered with a library only; kwLoadComponent() is for those.
    if (record.program.isEmpty())
        return fail(QStringLiteral("%1 is not registered"));
    for (int attempt = 0; attempt < 2; ++attempt) { // the first server may just have been about to end
        std::unique_ptr<KWComponentChannel> channel = connectTo(startServer(record.program));
        if (!channel)
            continue;
        // The constructor is private, so std::make_unique cannot call it.
        std::unique_ptr<KWComponentObject> object(new KWComponentObject(std::move(channel)));
        const QJsonObject answer = object->ask({ { "create", record.classId } });
        object->m_type = KWComponentClass::fromJson(answer.value(QLatin1String("result")).toObject());
        // A closed connection and an error in the answer both leave the description without
        // methods, so this one test covers them.
        if (!object->m_type.methods.isEmpty())
            return object;
    }
    return fail(QStringLiteral("the program of %1 does not answer"));
}

KWComponentObject::KWComponentObject(std::unique_ptr<KWComponentChannel> channel)
    : m_channel(std::move(channel))
{
    connect(m_channel.get(), &KWComponentChannel::received, this, &KWComponentObject::onMessage);
    connect(m_channel.get(), &KWComponentChannel::closed, this, &KWComponentObject::gone);
}

KWComponentObject::~KWComponentObject()
{
    // The channel outlives this object until the event loop deletes it, and must not call into it
    // meanwhile.
    m_channel->disconnect(this);
    m_channel.release()->deleteLater(); // it may be delivering
}

bool KWComponentObject::isAlive() const { return m_channel->isOpen(); }

// JSON does not tell int, uint and double apart, so the declared type decides what the receiver
// gets.
static QVariant valueOf(const QJsonValue &sent, int type)
{
    QVariant value = KWComponentChannel::toVariant(sent, type);
    value.convert(type);
    return value;
}

void KWComponentObject::onMessage(const QJsonObject &message)
{
    const QString name = message.value(QLatin1String("event")).toString();
    if (name == QLatin1String("entered"))
        return emit entered();
    if (name.isEmpty()) {
        // Ids of calls start at 1, so a message without an id lands under 0, where no call looks
        // for its answer.
        m_answers.insert(message.value(QLatin1String("id")).toInt(), message);
        return;
    }
    const KWComponentMember *event = m_type.event(name);
    const QJsonArray given = message.value(QLatin1String("args")).toArray();
    // An event that the class does not declare, or one with another number of arguments, is
    // dropped.
    if (!event || given.size() != event->parameters.size())
        return;
    QVariantList arguments;
    for (int i = 0; i < given.size(); ++i)
        arguments.append(valueOf(given[i], event->parameters[i].type));
    emit raised(name, arguments);
}

QJsonObject KWComponentObject::ask(QJsonObject request)
{
    const int id = ++m_lastCall;
    request.insert(QStringLiteral("id"), id);
    m_channel->send(request);
    const QPointer<KWComponentObject> alive(this); // what happens meanwhile may delete it
    QEventLoop loop;
    // The pointer is tested first, since isAlive() and m_answers belong to an object that may be
    // gone. Calls can nest: if a slot makes call 6 while call 5 waits, the answer to 5 may arrive
    // in the inner loop and stays in m_answers until the outer one goes on.
    while (alive && isAlive() && !m_answers.contains(id))
        loop.processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
    return alive ? m_answers.take(id) : QJsonObject();
}

KWComponentObject::Status KWComponentObject::call(int number, const QVariantList &arguments, QVariant *result)
{
    const KWComponentMember *method = m_type.method(number);
    if (!method)
        return NoMember;
    // Copied before the wait: method points into m_type, and this object may be deleted while
    // ask() runs. Nothing after ask() may touch a member.
    const int type = method->result;
    QJsonArray given;
    for (const QVariant &argument : arguments)
        given.append(KWComponentChannel::toJson(argument));
    const QJsonObject answer = ask({ { "call", number }, { "args", given } });
    // A real answer has at least its id, so an empty object means that the connection or this
    // object ended.
    if (answer.isEmpty())
        return Gone;
    // Any error in the answer is reported this way, whatever its text says.
    if (answer.contains(QLatin1String("error")))
        return BadArguments;
    if (result && type != QMetaType::Void)
        *result = valueOf(answer.value(QLatin1String("result")), type);
    return Done;
}

KWComponentObject::Status KWComponentObject::call(
    const QString &name, const QVariantList &arguments, QVariant *result)
{
    const KWComponentMember *method = m_type.method(name);
    return method ? call(method->number, arguments, result) : NoMember;
}

// Position and size, not two corners: QRect(10, 20, 300, 200) is sent as [10, 20, 300, 200].
static QJsonArray numbers(const QRect &place)
{
    return { place.x(), place.y(), place.width(), place.height() };
}

bool KWComponentObject::window(const QJsonObject &change)
{
    // Without an answer the value is undefined and toBool() gives false, so a lost connection
    // reads as failure.
    return ask({ { "window", change } }).value(QLatin1String("result")).toBool();
}

bool KWComponentObject::showIn(WId parent, const QRect &place)
{
    return window({ { "parent", qint64(parent) }, { "place", numbers(place) } });
}

bool KWComponentObject::hideWindow() { return window({ { "visible", false } }); }

void KWComponentObject::setPlace(const QRect &place)
{
    // Sent without an id and past ask(), so no event loop runs here and no result comes back.
    m_channel->send({ { "window", QJsonObject{ { "place", numbers(place) } } } });
}

void KWComponentObject::focusWindow() { m_channel->send({ { "window", QJsonObject{ { "focus", true } } } }); }
