// Calls of methods that are known by name at run time only.
#ifndef BASE_KWMETHODCALL_H
#define BASE_KWMETHODCALL_H

#include <QVariant>

#include "base/KWExport.h"

// As a value of this type; false when it has none. Of texts only "true", "false", "1" and "0" are flags.
KW_EXPORT bool convertTo(int type, QVariant *value);

// Calls what `type` itself declares as Q_INVOKABLE. False, and why, when there is no such method or the
// arguments don't fit; nothing was called then. A method without a result leaves an invalid one.
KW_EXPORT bool callMethod(QObject *object, const QMetaObject &type, const QByteArray &name,
    QVariantList arguments, QVariant *result, QString *error);

#endif
