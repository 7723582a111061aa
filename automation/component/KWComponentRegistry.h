// The component classes that this user's programs find by name or class id.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTREGISTRY_H
#define AUTOMATION_COMPONENT_KWCOMPONENTREGISTRY_H

#include <QString>
#include <QStringList>

#include "base/KWExport.h"

struct KWComponentRecord {
    QString classId;   // "{F914F684-…}"
    QStringList names; // by which it is found, too; the first is shown
    QString text;      // what it is, for people
    QString program;   // serves the class when started with -embedding; or
    QString library;   // holds it, to be loaded into the caller
};

namespace KWComponentRegistry {

KW_EXPORT bool add(const KWComponentRecord &record);            // replaces the class's older record
KW_EXPORT bool remove(const QString &classId);                  // true, too, when there was none
KW_EXPORT KWComponentRecord find(const QString &nameOrClassId); // empty classId: not registered

} // namespace KWComponentRegistry

#endif
