/*
 * Runs the requests of one connection against one object and sends back a reply for each. A
 * received message joins m_waiting, goOn() takes out the next one as soon as mayBegin() allows,
 * and carryOut() wraps answer() and sends what it returns. A call that opens a dialog runs an
 * event loop of its own, so goOn() can be entered again inside carryOut(); m_running counts this
 * nesting and m_openBefore goes with its innermost level. When the connection closes, end()
 * repeats until the nesting has unwound, and only then is the session deleted.
 */
#include "automation/component/KWComponentSession.h"

#include <unistd.h>

#include <QJsonArray>
#include <QThread>
#include <QTimer>

#include "automation/component/LibraryObject.h"
#include "automation/component/SignalRelay.h"
#include "base/KWMethodCall.h"

// Each takes room on the stack.
static const int MaxWaitingCalls = 100;
// In milliseconds, but PatientEndings is a count: the first attempt comes at once and the others
// 100 ms apart, so the 51st, which exceeds it, comes about 5 s after the user has gone.
static const int EndingMs = 100, PatientEndings = 50, LookMs = 50;

static QJsonObject failure(const QString &why) { return { { "error", why } }; }

KWComponentSession::KWComponentSession(QLocalSocket *socket, const KWComponentFactory &factory)
    : m_channel(socket)
    , m_factory(factory)
{
    connect(&m_channel, &KWComponentChannel::received, this, &KWComponentSession::onMessage);
    connect(&m_channel, &KWComponentChannel::closed, this, &KWComponentSession::end);
    connect(&m_look, &QTimer::timeout, this, &KWComponentSession::goOn);
    // A connection that closed before the connects above told nobody. deleteLater() takes effect
    // only in the event loop, so the creator can still connect to destroyed().
    if (!m_channel.isOpen())
        end();
}

// Nothing that the channel signals during the destruction may reach a session that is half gone.
// Members go in reverse order: m_window before m_object, whose widget its destructor still uses.
KWComponentSession::~KWComponentSession() { m_channel.disconnect(this); }

// The window keeps up with its host's whatever the documents do.
void KWComponentSession::onMessage(const QJsonObject &message)
{
    // While "create" still runs, m_window is null and the message queues like any other. With
    // nothing running it queues too and keeps its place.
    if (m_running > 0 && m_window && message.contains(QLatin1String("window")))
        return carryOut(message);
    m_waiting.enqueue(message);
    goOn();
}

// One request an event: what the one before has posted comes first.
void KWComponentSession::goOn()
{
    if (!m_waiting.isEmpty() && mayBegin()) {
        // carryOut() may not return for a long time, and no signal tells that a dialog has opened
        // in it. So the timer calls goOn() again from the dialog's own event loop.
        m_look.start(LookMs); // again, for what waits: this one may ask after a while
        carryOut(m_waiting.dequeue());
    }
    // With nothing running the next request follows after one pass through the event loop;
    // otherwise mayBegin() is asked again every 50 ms.
    if (m_waiting.isEmpty())
        m_look.stop();
    else
        m_look.start(m_running > 0 ? LookMs : 0);
}

bool KWComponentSession::mayBegin()
{
    // Only a dialog that the latest call opened itself counts. If A waits in dialog D and B then
    // begins, m_openBefore holds D, so C has to wait until B returns or opens a modal dialog too.
    return m_running == 0
        || (m_object && (m_object->asksElsewhere() || asksBeside(m_openBefore, m_object.get())));
}

void KWComponentSession::carryOut(const QJsonObject &request)
{
    // Kept on the stack, one copy for each nested call. Once this call has returned, the dialog of
    // the one around it counts as new again.
    const auto openBefore = m_openBefore;
    if (m_object)
        m_openBefore = openQuestions(m_object.get());
    ++m_running;
    // The 100th nested call is still carried out; the 101st fails at once and so adds no further
    // depth.
    QJsonObject reply = m_running > MaxWaitingCalls
        ? failure(QStringLiteral("too many calls wait for the user"))
        : answer(request);
    --m_running;
    m_openBefore = openBefore;
    // Replies can overtake each other: while A waits in a dialog, B is answered first. The id,
    // given back unchanged, tells them apart.
    if (request.contains(QLatin1String("id")))
        reply.insert(QStringLiteral("id"), request.value(QLatin1String("id")));
    m_channel.send(reply);
}

// The object goes when nothing runs in it any more, be it a call or what its user has begun in the window.
// What waits for an answer to a dialog gets "cancelled": nobody is left who could want it.
void KWComponentSession::end()
{
    // Level 1 is the loop of the application itself. A higher one belongs to a dialog or menu
    // whose code still has to return into the object, even when no call runs.
    if (m_running == 0 && QThread::currentThread()->loopLevel() <= 1)
        return deleteLater();
    // From here on only the timer below calls end(), so there is one chain of attempts.
    m_channel.disconnect(this);
    m_waiting.clear();
    if (m_object) {
        m_object->seenBy = [] { return false; }; // some ask whether they may close
        m_object->giveUp();
        // Repeated with each attempt, because a call may open its next dialog after the first was
        // cancelled.
        dismissDialogs(m_object.get());
    }
    // Nobody ever saw it, so all that runs is a call whose answer nobody awaits, perhaps for hours.
    if (!m_wasShown && ++m_endings > PatientEndings)
        _exit(0);
    QTimer::singleShot(EndingMs, this, &KWComponentSession::end);
}

QJsonObject KWComponentSession::answer(const QJsonObject &request)
{
    const auto part = [&request](const char *name) { return request.value(QLatin1String(name)); };
    if (request.contains(QLatin1String("create")))
        return create(request);
    if (!m_object)
        return failure(QStringLiteral("no object was created"));
    if (request.contains(QLatin1String("call")))
        return call(part("call"), part("args"));
    if (request.contains(QLatin1String("window"))) {
        // Set whether or not change() succeeds. From then on end() has no limit to its patience.
        m_wasShown = true;
        return { { "result", m_window->change(part("window").toObject()) } };
    }
    return failure(QStringLiteral("neither \"create\", \"call\" nor \"window\""));
}

QJsonObject KWComponentSession::create(const QJsonObject &request)
{
    const QString nameOrClassId = request.value(QLatin1String("create")).toString();
    const bool isServed = nameOrClassId == m_factory.type.name || nameOrClassId == m_factory.type.classId;
    // Once there is an object, another class is refused before findInLibrary() could replace the
    // m_factory that describes it. The same name again makes no second object and just gets the
    // description.
    if (!isServed && (m_object || !findInLibrary(nameOrClassId, m_channel.descriptor(), &m_factory)))
        return failure(QStringLiteral("%1 is not registered; this program serves %2")
                           .arg(nameOrClassId, m_factory.type.name));
    if (!m_object) {
        m_object.reset(m_factory.create());
        if (!m_object)
            return failure(QStringLiteral("%1 cannot be made here").arg(nameOrClassId));
        m_window = std::make_unique<PlacedWindow>(m_object.get(), [this] {
            m_channel.send({ { "event", "entered" }, { "args", QJsonArray() } });
        });
        new SignalRelay(m_object.get(), [this](const QString &name, const QVariantList &arguments) {
            QJsonArray args;
            for (const QVariant &argument : arguments)
                args.append(KWComponentChannel::toJson(argument));
            m_channel.send({ { "event", name }, { "args", args } });
        });
    }
    return { { "result", m_factory.type.toJson() } };
}

// The arguments in their declared types; says what is wrong with them.
static QString readArguments(
    const KWComponentMember &method, const QJsonArray &given, QVariantList *arguments)
{
    const QList<KWComponentParameter> &declared = method.parameters;
    // Of the parameters left out only the first is looked at: with three declared and one given,
    // declared[1] must be optional.
    if (given.size() > declared.size()
        || (given.size() < declared.size() && !declared[given.size()].optional))
        return QStringLiteral("%1 takes %2 parameters").arg(method.name).arg(declared.size());
    for (int i = 0; i < declared.size(); ++i) {
        // A parameter that was left out keeps the default value of its type, such as 0 or an empty
        // text.
        QVariant value(declared[i].type, nullptr);
        if (i < given.size())
            value = KWComponentChannel::toVariant(given[i], declared[i].type);
        if (!convertTo(declared[i].type, &value))
            return QStringLiteral("parameter %1 has the wrong type").arg(i + 1);
        arguments->append(value);
    }
    return {};
}

QJsonObject KWComponentSession::call(const QJsonValue &name, const QJsonValue &given)
{
    // Methods can be asked for by name or by number. What is neither text nor a whole number
    // becomes 0.
    const KWComponentMember *method = name.isString() ? m_factory.type.method(name.toString())
                                                      : m_factory.type.method(name.toInt());
    if (!method)
        return failure(QStringLiteral("no such method"));
    QVariantList arguments;
    const QString fault = readArguments(*method, given.toArray(), &arguments);
    if (!fault.isEmpty())
        return failure(fault);
    QVariant answer = m_object->call(method->name, arguments);
    if (method->result == QMetaType::Void)
        return {};
    // The caller gets the declared type whatever the object returned: an invalid answer or the
    // text "abc" becomes 0 where an int is declared.
    if (!answer.convert(method->result))
        answer = QVariant(method->result, nullptr);
    return { { "result", KWComponentChannel::toJson(answer) } };
}
