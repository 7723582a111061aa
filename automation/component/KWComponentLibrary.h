// Component classes that run in the programs that use them: each in a library that is found by the class's
// name.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTLIBRARY_H
#define AUTOMATION_COMPONENT_KWCOMPONENTLIBRARY_H

#include <QWidget>

#include "automation/component/KWComponentRegistry.h"
#include "base/KWExport.h"

// A new object of a registered class; a widget belongs into the parent. Null, and why, when that fails.
KW_EXPORT QObject *kwLoadComponent(
    const QString &nameOrClassId, QWidget *parent = nullptr, QString *error = nullptr);

// Registers the class, with the library that holds it; without a text removes it.
KW_EXPORT bool kwRegisterLibrary(
    const QMetaObject &type, const QString &text = {}, const QStringList &names = {});

// What such a library exports: kwCreateComponent for kwLoadComponent, and for those who install it functions
// that answer 0 when the class is registered, or no longer. That is for all users of the machine, or after
// DllInstall(…, "user") for this one.
#define KW_COMPONENT_LIBRARY(Class, text, ...)                                                               \
    /* Of its own, since a program may have several such libraries, whose functions have the same names. */  \
    static int kwRegister(bool wanted)                                                                       \
    {                                                                                                        \
        return !kwRegisterLibrary(Class::staticMetaObject, wanted ? text : QString(), { __VA_ARGS__ });      \
    }                                                                                                        \
    extern "C" KW_EXPORT QObject *kwCreateComponent(QWidget *parent) { return new Class(parent); }           \
    extern "C" KW_EXPORT int DllRegisterServer() { return kwRegister(true); }                                \
    extern "C" KW_EXPORT int DllUnregisterServer() { return kwRegister(false); }                             \
    extern "C" KW_EXPORT int DllInstall(int install, const char *who)                                        \
    {                                                                                                        \
        KWComponentRegistry::setUser(QString::fromUtf8(who));                                                \
        return kwRegister(install != 0);                                                                     \
    }

#endif
