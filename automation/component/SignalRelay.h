// Hands on signals of an object whose class is known at run time only.
#ifndef AUTOMATION_COMPONENT_SIGNALRELAY_H
#define AUTOMATION_COMPONENT_SIGNALRELAY_H

#include <functional>

#include <QObject>
#include <QVariant>

class SignalRelay : public QObject { // no Q_OBJECT: its slots are numbers beyond those of QObject
public:
    using Handler = std::function<void(const QString &name, const QVariantList &arguments)>;
    // All signals that the object's own class declares, as long as it lives.
    SignalRelay(QObject *source, Handler handler);

    int qt_metacall(QMetaObject::Call call, int slot, void **arguments) override;

private:
    QList<QMetaMethod> m_signals;
    Handler m_handler;
};

#endif
