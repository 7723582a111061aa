#ifndef AUTOMATION_COMPONENT_COMPONENTIDL_H
#define AUTOMATION_COMPONENT_COMPONENTIDL_H

#include "automation/component/KWComponentServer.h"

// The class as hosts on other systems know it, in the interface definition language.
QString componentIdl(const KWComponentFactory &factory, const QString &version);

#endif
