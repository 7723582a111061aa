// Component classes that run in the programs that use them: each in a library that is found by the class's
// name.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTLIBRARY_H
#define AUTOMATION_COMPONENT_KWCOMPONENTLIBRARY_H

#include <QWidget>

#include "base/KWExport.h"

// A new object of a registered class; a widget belongs into the parent. Null, and why, when that fails.
KW_EXPORT QObject *kwLoadComponent(
    const QString &nameOrClassId, QWidget *parent = nullptr, QString *error = nullptr);

// Adds the class to this user's registry, with the library that holds it; without a text removes it.
KW_EXPORT bool kwRegisterLibrary(
    const QMetaObject &type, const QString &text = {}, const QStringList &names = {});

// What such a library exports: kwCreateComponent for kwLoadComponent, and for those who install it two
// functions that answer 0 when the class is registered, or no longer.
#define KW_COMPONENT_LIBRARY(Class, text, ...)                                                               \
    extern "C" KW_EXPORT QObject *kwCreateComponent(QWidget *parent) { return new Class(parent); }           \
    extern "C" KW_EXPORT int DllRegisterServer()                                                             \
    {                                                                                                        \
        return kwRegisterLibrary(Class::staticMetaObject, text, { __VA_ARGS__ }) ? 0 : 1;                    \
    }                                                                                                        \
    extern "C" KW_EXPORT int DllUnregisterServer()                                                           \
    {                                                                                                        \
        return kwRegisterLibrary(Class::staticMetaObject) ? 0 : 1;                                           \
    }

#endif
