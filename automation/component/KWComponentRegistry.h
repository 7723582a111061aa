// The component classes that programs find by name or class id: those of the machine, and of its user alone.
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

// Classes are registered for all users of the machine, which only root may do, and removed for all. After
// setUser("user") this program does both for its own user; another text changes nothing.
KW_EXPORT void setUser(const QString &who);
KW_EXPORT bool add(const KWComponentRecord &record);            // replaces the class's older record
KW_EXPORT bool remove(const KWComponentRecord &record);         // true, too, when there was none
KW_EXPORT KWComponentRecord find(const QString &nameOrClassId); // empty classId: not registered

} // namespace KWComponentRegistry

#endif
