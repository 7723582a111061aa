// What a component class offers to other programs: methods and events by name and number.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTCLASS_H
#define AUTOMATION_COMPONENT_KWCOMPONENTCLASS_H

#include <QJsonObject>
#include <QList>
#include <QMetaType>
#include <QStringList>

#include "base/KWExport.h"

struct KWComponentParameter {
    QString name;
    int type = QMetaType::QString; // QString, Bool, Int, UInt, Double or QByteArray
    bool optional = false;
};

struct KWComponentMember {
    int number = 0; // 1, 2, … in the order of declaration
    QString name;
    int result = QMetaType::Void;
    QList<KWComponentParameter> parameters;
};

struct KW_EXPORT KWComponentClass {
    // Of the class that does the work: the signals that it declares itself are the events, and Q_CLASSINFO
    // gives "ClassID", "InterfaceID" and "EventsID". Methods are declared as "bool openFile(QString path, int
    // page = 0)"; a parameter with a default value may be left out, and is then 0, false or empty.
    static KWComponentClass of(const QMetaObject &type, const QStringList &methods);
    static KWComponentClass fromJson(const QJsonObject &description);
    QJsonObject toJson() const;

    // Names are compared exactly. Null: no such member.
    const KWComponentMember *method(const QString &name) const;
    const KWComponentMember *method(int number) const;
    const KWComponentMember *event(const QString &name) const;

    QString name, classId, interfaceId, eventsId;
    QList<KWComponentMember> methods, events;
};

#endif
