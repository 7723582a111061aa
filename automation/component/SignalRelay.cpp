#include "automation/component/SignalRelay.h"

#include <QMetaMethod>

SignalRelay::SignalRelay(QObject *source, Handler handler)
    : QObject(source)
    , m_handler(std::move(handler))
{
    const QMetaObject *type = source->metaObject();
    for (int i = type->methodOffset(); i < type->methodCount(); ++i) {
        if (type->method(i).methodType() != QMetaMethod::Signal)
            continue;
        QMetaObject::connect(source, i, this, QObject::staticMetaObject.methodCount() + m_signals.size(),
            Qt::DirectConnection);
        m_signals.append(type->method(i));
    }
}

int SignalRelay::qt_metacall(QMetaObject::Call call, int slot, void **arguments)
{
    slot = QObject::qt_metacall(call, slot, arguments);
    if (slot < 0 || call != QMetaObject::InvokeMetaMethod)
        return slot;
    const QMetaMethod &raised = m_signals[slot];
    QVariantList values;
    for (int i = 0; i < raised.parameterCount(); ++i)
        values.append(QVariant(raised.parameterType(i), arguments[i + 1]));
    m_handler(QString::fromLatin1(raised.name()), values);
    return -1;
}
