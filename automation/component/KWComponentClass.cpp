/*
 * Builds the description of a component class, turns it into JSON and back, and looks members up
 * in it. KWComponentClass::of() reads a Qt meta-object and a list of method declarations; toJson()
 * and fromJson() take the result to another program, which then finds methods and events by the
 * same names and numbers. Types travel by the names in typeNames, so both directions depend on
 * that one table.
 */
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

// A type that is not in the table gets an empty name, which typeOf() on the other side reads as
// UnknownType.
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

// The result stays void and the number 0; of() numbers the event when it appends it. A signal
// parameter declared without a name still gets an entry, with an empty name, so the count of
// parameters is right.
static KWComponentMember eventOf(const QMetaMethod &raised)
{
    KWComponentMember event;
    event.name = QString::fromLatin1(raised.name());
    const QList<QByteArray> names = raised.parameterNames();
    for (int i = 0; i < names.size(); ++i)
        event.parameters.append({ QString::fromLatin1(names[i]), raised.parameterType(i), false });
    return event;
}

// "int page = 0"
static KWComponentParameter declared(const QString &text)
{
    // "int page = 0" splits into four words and is optional; "QString path" has two and is not.
    // The default value itself is dropped. Type and name must each be one word, with single spaces
    // between them.
    const QStringList words = text.split(QLatin1Char(' '));
    return { words.value(1), QMetaType::type(words[0].toLatin1()), words.size() > 2 };
}

static KWComponentMember methodOf(const QString &declaration)
{
    // For "bool openFile(QString path, int page = 0)" the part before the parenthesis gives result
    // type and name, just as a parameter has type and name. The rest loses its last character, so
    // a declaration must end with the closing parenthesis. Parameters are separated by a comma and
    // one space, and "()" gives none because empty parts are skipped.
    const int open = declaration.indexOf(QLatin1Char('('));
    const KWComponentParameter self = declared(declaration.left(open));
    KWComponentMember method{ 0, self.name, self.type, {} };
    const QString parameters = declaration.mid(open + 1).chopped(1);
    for (const QString &parameter : parameters.split(QStringLiteral(", "), Qt::SkipEmptyParts))
        method.parameters.append(declared(parameter));
    return method;
}

KWComponentClass KWComponentClass::of(const QMetaObject &type, const QStringList &methods)
{
    const auto info = [&type](const char *key) {
        // A key that neither the class nor a base class declares gives an empty string.
        return QString::fromLatin1(type.classInfo(type.indexOfClassInfo(key)).value());
    };
    KWComponentClass found{ QString::fromLatin1(type.className()), info("ClassID"), info("InterfaceID"),
        info("EventsID"), {}, {} };
    const auto append = [](QList<KWComponentMember> &members, KWComponentMember member) {
        // Methods and events are numbered separately, each from 1. The number is the position in
        // the list, so a declaration put in between shifts those behind it for callers that use
        // numbers.
        member.number = members.size() + 1;
        members.append(member);
    };
    for (const QString &declaration : methods)
        append(found.methods, methodOf(declaration));
    // Starting at methodOffset() leaves out inherited signals, such as destroyed() of QObject.
    for (int i = type.methodOffset(); i < type.methodCount(); ++i) {
        if (type.method(i).methodType() == QMetaMethod::Signal)
            append(found.events, eventOf(type.method(i)));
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
            // Written only when true; membersOf() reads a missing entry as false.
            if (parameter.optional)
                entry.insert(QStringLiteral("optional"), true);
            parameters.append(entry);
        }
        list.append(QJsonObject{ { "number", member.number }, { "name", member.name },
            { "result", nameOf(member.result) }, { "parameters", parameters } });
    }
    return list;
}

// Never fails: what is missing or of the wrong kind becomes 0, an empty text, UnknownType or an
// empty list.
static QList<KWComponentMember> membersOf(const QJsonValue &list)
{
    QList<KWComponentMember> members;
    const QJsonArray entries = list.toArray();
    for (const QJsonValue &entry : entries) {
        KWComponentMember member;
        member.number = entry[QLatin1String("number")].toInt();
        member.name = entry[QLatin1String("name")].toString();
        member.result = typeOf(entry[QLatin1String("result")]);
        const QJsonArray parameters = entry[QLatin1String("parameters")].toArray();
        for (const QJsonValue &parameter : parameters)
            member.parameters.append({ parameter[QLatin1String("name")].toString(),
                typeOf(parameter[QLatin1String("type")]), parameter[QLatin1String("optional")].toBool() });
        members.append(member);
    }
    return members;
}

QJsonObject KWComponentClass::toJson() const
{
    // The :: is needed because inside this member function the name toJson means the member, which
    // hides the function for lists.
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

// Gives the first match. The pointer leads into the list itself, so it holds only as long as the
// class description lives and its list is unchanged.
template <class Test> static const KWComponentMember *find(const QList<KWComponentMember> &members, Test test)
{
    const auto found = std::find_if(members.begin(), members.end(), test);
    return found == members.end() ? nullptr : &*found;
}

// Of several methods with the same name this finds the first; the others can be reached by number.
const KWComponentMember *KWComponentClass::method(const QString &name) const
{
    return find(methods, [&](const KWComponentMember &member) { return member.name == name; });
}

const KWComponentMember *KWComponentClass::method(int number) const
{
    // Searched for rather than used as an index, since fromJson() takes numbers as they were sent.
    return find(methods, [=](const KWComponentMember &member) { return member.number == number; });
}

const KWComponentMember *KWComponentClass::event(const QString &name) const
{
    return find(events, [&](const KWComponentMember &member) { return member.name == name; });
}
