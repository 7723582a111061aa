// An object that lives in another program, as its user sees it.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTOBJECT_H
#define AUTOMATION_COMPONENT_KWCOMPONENTOBJECT_H

#include <memory>

#include <QObject>
#include <QRect>
#include <QVariant>
#include <qwindowdefs.h>

#include "automation/component/KWComponentClass.h"
#include "base/KWExport.h"

class KWComponentChannel;

// Belongs to one thread with an event loop. While a call waits for its answer, this loop runs (without clicks
// and keys), so events arrive and further calls may be made in the middle of it. The object carries these out
// afterwards, or while the first one waits for the user.
class KW_EXPORT KWComponentObject : public QObject {
    Q_OBJECT
public:
    enum Status {
        Done,
        NoMember,     // the class has no such method
        BadArguments, // wrong in number, or one that cannot be converted
        Gone,         // the other program has ended
        NoServer,     // the class is not registered, or its program does not start
    };
    Q_ENUM(Status)

    // Makes an object of a registered class; starts the class's program when it doesn't run. Null, and why,
    // when that fails.
    static std::unique_ptr<KWComponentObject> create(const QString &nameOrClassId, QString *error = nullptr);
    ~KWComponentObject() override; // the object ends, too, and drops what was not saved

    const KWComponentClass &type() const { return m_type; }
    bool isAlive() const;

    // Arguments in the order of declaration; each is converted to the declared type. The result has the
    // declared type and stays as it was when the method has none or the call fails.
    Status call(int number, const QVariantList &arguments = {}, QVariant *result = nullptr);
    Status call(const QString &name, const QVariantList &arguments = {}, QVariant *result = nullptr);

    // Shows the object's window inside a window of this program; places are in that window's device pixels.
    bool showIn(WId parent, const QRect &place);
    bool hideWindow();
    // These two don't wait, so that this program's window never hangs with a busy object.
    void setPlace(const QRect &place);
    void focusWindow(); // gives it the keyboard

signals:
    void raised(const QString &event, const QVariantList &arguments);
    void entered(); // the user gave the object's window the keyboard
    void gone();    // the other program has ended, or dropped the object

private:
    explicit KWComponentObject(std::unique_ptr<KWComponentChannel> channel);
    QJsonObject ask(QJsonObject request); // empty when the object is gone
    void onMessage(const QJsonObject &message);
    bool window(const QJsonObject &change);

    std::unique_ptr<KWComponentChannel> m_channel;
    KWComponentClass m_type;
    QHash<int, QJsonObject> m_answers; // to calls that wait
    int m_lastCall = 0;
};

#endif
