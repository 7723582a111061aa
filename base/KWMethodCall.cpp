/*
 * A method is looked up by name in one class, the arguments are turned into its parameter types,
 * and it is called at once in the caller's thread. Number and types are checked before the call.
 * `result` and `error` are written without a test, so neither may be null.
 */
#include "base/KWMethodCall.h"

#include <QMetaMethod>
#include <QVarLengthArray>

bool convertTo(int type, QVariant *value)
{
    static const QStringList flags = { "true", "false", "1", "0" };
    // The comparison minds case: "True" and an empty text are refused.
    if (type == QMetaType::Bool && value->userType() == QMetaType::QString
        && !flags.contains(value->toString()))
        return false; // Qt takes any other text for true
    return value->convert(type);
}

static QMetaMethod methodOf(const QMetaObject &type, const QByteArray &name)
{
    // Starting at methodOffset() leaves out what base classes declare, and the type test leaves
    // out signals and slots. Of overloads the first one declared is found.
    for (int i = type.methodOffset(); i < type.methodCount(); ++i) {
        if (type.method(i).name() == name && type.method(i).methodType() == QMetaMethod::Method)
            return type.method(i);
    }
    return {};
}

bool callMethod(QObject *object, const QMetaObject &type, const QByteArray &name, QVariantList arguments,
    QVariant *result, QString *error)
{
    const QMetaMethod method = methodOf(type, name);
    if (!method.isValid()) {
        *error = QStringLiteral("unknown command");
        return false;
    }
    if (method.parameterCount() != arguments.size()) {
        *error = QStringLiteral("%1 takes %2 parameters")
                     .arg(QString::fromLatin1(name))
                     .arg(method.parameterCount());
        return false;
    }
    // Places that stay empty mark the end of the arguments for invoke().
    QGenericArgument values[10];
    for (int i = 0; i < arguments.size(); ++i) {
        if (!convertTo(method.parameterType(i), &arguments[i])) {
            *error = QStringLiteral("parameter %1 has the wrong type").arg(i + 1);
            return false;
        }
        // This points into `arguments`, which must not change before the call.
        values[i] = QGenericArgument(arguments[i].typeName(), arguments[i].constData());
    }
    // The variant is made with a default value of the return type, and invoke() writes the result
    // into it.
    const bool isVoid = method.returnType() == QMetaType::Void;
    *result = isVoid ? QVariant() : QVariant(method.returnType(), nullptr);
    const QGenericReturnArgument returned(method.typeName(), isVoid ? nullptr : result->data());
    return method.invoke(object, Qt::DirectConnection, returned, values[0], values[1], values[2], values[3],
        values[4], values[5], values[6], values[7], values[8], values[9]);
}
