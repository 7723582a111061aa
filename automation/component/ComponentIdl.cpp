/*
 * Writes a component class as interface definition language text: a library block with one
 * dispinterface for the methods, one for the events, and a coclass that names both. componentIdl
 * builds the frame and has interfaceText fill in each interface, which in turn strings together
 * one memberLine per member. Nothing is kept between calls, so the text depends on the arguments
 * alone.
 */
#include "automation/component/ComponentIdl.h"

static QString typeName(int type)
{
    switch (type) {
    case QMetaType::Bool:
        return QStringLiteral("VARIANT_BOOL");
    case QMetaType::Int:
        return QStringLiteral("int");
    case QMetaType::UInt:
        return QStringLiteral("unsigned int");
    case QMetaType::Double:
        return QStringLiteral("double");
    case QMetaType::QString:
        return QStringLiteral("BSTR");
    case QMetaType::QByteArray:
        return QStringLiteral("SAFEARRAY(unsigned char)");
    default:
        return QStringLiteral("void");
    }
}

static QString memberLine(const KWComponentMember &member)
{
    QStringList parameters;
    // An optional parameter becomes a VARIANT whatever its declared type. Member 1, "bool
    // openFile(QString path, int page = 0)", gives "[id(1)] VARIANT_BOOL openFile([in] BSTR
    // p_path, [in, optional] VARIANT p_page);".
    for (const KWComponentParameter &parameter : member.parameters)
        parameters.append((parameter.optional ? QStringLiteral("[in, optional] VARIANT")
                                              : QStringLiteral("[in] ") + typeName(parameter.type))
            + QStringLiteral(" p_") + parameter.name);
    return QStringLiteral("\t\t[id(%1)] %2 %3(%4);\n")
        .arg(member.number)
        .arg(typeName(member.result), member.name, parameters.join(QStringLiteral(", ")));
}

static QString interfaceText(
    const QString &name, const QString &id, const QString &help, const QList<KWComponentMember> &members)
{
    QString lines;
    for (const KWComponentMember &member : members)
        lines += memberLine(member);
    // Ids are kept in braces, 38 characters long; mid(1, 36) leaves the bare id that uuid() takes.
    return QStringLiteral(
        "\t[uuid(%1), helpstring(\"%2\")]\n\tdispinterface %3 {\n\tproperties:\n\tmethods:\n%4\t};\n\n")
        .arg(id.mid(1, 36), help, name, lines);
}

QString componentIdl(const KWComponentFactory &factory, const QString &version)
{
    const KWComponentClass &type = factory.type;
    // A class named Viewer gets the interfaces IViewer and IViewerEvents; the coclass at the end
    // must name the same two.
    const QString calls = QLatin1Char('I') + type.name, events = calls + QStringLiteral("Events");
    return QStringLiteral("[uuid(%1), version(%2), helpstring(\"%3 %2 Type Library\")]\nlibrary %3Lib {\n"
                          "\timportlib(\"stdole2.tlb\");\n\n")
               .arg(factory.libraryId.mid(1, 36), version, type.name)
        + interfaceText(calls, type.interfaceId, type.name + QStringLiteral(" Interface"), type.methods)
        + interfaceText(events, type.eventsId, type.name + QStringLiteral(" Events Interface"), type.events)
        + QStringLiteral(
            "\t[uuid(%1), helpstring(\"%2 Class\"), control, aggregatable]\n\tcoclass %2 {\n"
            "\t\t[default] dispinterface %3;\n\t\t[default, source] dispinterface %4;\n\t};\n};\n")
              .arg(type.classId.mid(1, 36), type.name, calls, events);
}
