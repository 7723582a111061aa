// What programs ask of the reader control, and which member of the reader's server answers it.
#ifndef AUTOMATION_CONTROL_CONTROLMEMBERS_H
#define AUTOMATION_CONTROL_CONTROLMEMBERS_H

#include <QVariant>

#include "automation/component/KWComponentClass.h"

struct ControlMethod {
    enum Kind { Plain, OpensDocument, Inverted }; // Inverted: 0 is success, 1 failure

    const char *declaration;
    const char *serverMember;
    Kind kind = Plain;
};

struct ControlProperty {
    const char *name;
    int type;
    const char *reader;
    const char *writer; // null: read only; "": takes any value and keeps none
};

QStringList controlDeclarations();
const ControlMethod &controlMethod(int number); // its place among the declarations, from 1
const ControlProperty *controlProperty(const QString &name);

// False: not so many arguments, or not of these types.
bool convertArguments(const KWComponentMember &member, QVariantList *arguments);
// What the server answered, as the control's callers know it; invalid when it gave nothing of that kind.
QVariant controlAnswer(int type, const QVariant &answer, ControlMethod::Kind kind = ControlMethod::Plain);

#endif
