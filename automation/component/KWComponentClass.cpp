#include "automation/component/KWComponentClass.h"

#include <QJsonArray>
#include <QMetaMethod>

// Types as other programs read them.
static const struct {
    int type;
    const char *name;
} typeNames[] = {
    { QMetaType::Void, "void" },
    { QMetaType::Bool, "bool" },
    { QMetaType::Int, "int" },
    { QMetaType::UInt, "uint" },
    { QMetaType::Double, "double" },
    { QMetaType::QString, "string" },
    { QMetaType::QByteArray, "bytes" },
};

static QString nameOf(int type)
{
    for (const auto &known : typeNames) {
        if (known.type == type)
            return QString::fromLatin1(known.name);
    }
    return {};
}

static int typeOf(const QJsonValue &name)
{
    for (const auto &known : typeNames) {
        if (name.toString() == QLatin1String(known.name))
            return known.type;
    }
    return QMetaType::UnknownType;
}

static KWComponentMember memberOf(const QMetaMethod &method, int number)
{
    KWComponentMember member;
    member.number = number;
    member.name = QString::fromLatin1(method.name());
    member.result = method.returnType();
    const QList<QByteArray> names = method.parameterNames();
    for (int i = 0; i < method.parameterCount(); ++i)
        member.parameters.append({ QString::fromLatin1(names[i]), method.parameterType(i), false });
    return member;
}

KWComponentClass KWComponentClass::of(const QMetaObject &type)
{
    const auto info = [&type](const char *key) {
        const int index = type.indexOfClassInfo(key);
        return index < 0 ? QString() : QString::fromLatin1(type.classInfo(index).value());
    };
    KWComponentClass found;
    found.name = QString::fromLatin1(type.className());
    found.classId = info("ClassID");
    found.interfaceId = info("InterfaceID");
    found.eventsId = info("EventsID");
    for (int i = type.methodOffset(); i < type.methodCount(); ++i) {
        const QMetaMethod method = type.method(i);
        const bool isEvent = method.methodType() == QMetaMethod::Signal;
        if (!isEvent && (method.methodType() != QMetaMethod::Slot || method.access() != QMetaMethod::Public))
            continue;
        QList<KWComponentMember> &members = isEvent ? found.events : found.methods;
        if (method.attributes() & QMetaMethod::Cloned) // the one before, without its last parameters
            members.last().parameters[method.parameterCount()].optional = true;
        else
            members.append(memberOf(method, members.size() + 1));
    }
    return found;
}

static QJsonArray toJson(const QList<KWComponentMember> &members)
{
    QJsonArray list;
    for (const KWComponentMember &member : members) {
        QJsonArray parameters;
        for (const KWComponentParameter &parameter : member.parameters) {
            QJsonObject entry{ { "name", parameter.name }, { "type", nameOf(parameter.type) } };
            if (parameter.optional)
                entry.insert(QStringLiteral("optional"), true);
            parameters.append(entry);
        }
        list.append(QJsonObject{ { "number", member.number }, { "name", member.name },
            { "result", nameOf(member.result) }, { "parameters", parameters } });
    }
    return list;
}

static QList<KWComponentMember> membersOf(const QJsonValue &list)
{
    QList<KWComponentMember> members;
    for (const QJsonValue &entry : list.toArray()) {
        KWComponentMember member;
        member.number = entry[QLatin1String("number")].toInt();
        member.name = entry[QLatin1String("name")].toString();
        member.result = typeOf(entry[QLatin1String("result")]);
        for (const QJsonValue &parameter : entry[QLatin1String("parameters")].toArray())
            member.parameters.append({ parameter[QLatin1String("name")].toString(),
                typeOf(parameter[QLatin1String("type")]), parameter[QLatin1String("optional")].toBool() });
        members.append(member);
    }
    return members;
}

QJsonObject KWComponentClass::toJson() const
{
    return { { "name", name }, { "classId", classId }, { "interfaceId", interfaceId },
        { "eventsId", eventsId }, { "methods", ::toJson(methods) }, { "events", ::toJson(events) } };
}

KWComponentClass KWComponentClass::fromJson(const QJsonObject &description)
{
    const auto text = [&](const char *key) { return description.value(QLatin1String(key)).toString(); };
    return { text("name"), text("classId"), text("interfaceId"), text("eventsId"),
        membersOf(description.value(QLatin1String("methods"))),
        membersOf(description.value(QLatin1String("events"))) };
}

template <class Test> static const KWComponentMember *find(const QList<KWComponentMember> &members, Test test)
{
    const auto found = std::find_if(members.begin(), members.end(), test);
    return found == members.end() ? nullptr : &*found;
}

const KWComponentMember *KWComponentClass::method(const QString &name) const
{
    return find(methods, [&](const KWComponentMember &member) { return member.name == name; });
}

const KWComponentMember *KWComponentClass::method(int number) const
{
    return find(methods, [=](const KWComponentMember &member) { return member.number == number; });
}

const KWComponentMember *KWComponentClass::event(const QString &name) const
{
    return find(events, [&](const KWComponentMember &member) { return member.name == name; });
}
