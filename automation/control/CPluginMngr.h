// The reader's server object inside a window of this program.
#ifndef AUTOMATION_CONTROL_CPLUGINMNGR_H
#define AUTOMATION_CONTROL_CPLUGINMNGR_H

#include <QWidget>

#include "automation/component/KWComponentObject.h"

// It makes one object, soon or when it is first asked for something, and never a second. Other code runs
// while the object is asked, and may delete this.
class CPluginMngr : public QObject {
    Q_OBJECT
public:
    CPluginMngr(QWidget *control, const QString &classId);

    void activate(); // shows the object's window in the control's, where it takes the keyboard
    void deactivate();
    void resize();
    void focus();
    bool isActive() const { return m_active; }

    // Nothing is asked when the object lacks the member, or is missing itself: NoMember.
    KWComponentObject::Status invoke(const QString &member, const QVariantList &arguments, QVariant *result);

signals:
    void created();
    void raised(const QString &event, const QVariantList &arguments);
    void activeChanged();

private:
    void create();
    void setActive(bool active);
    QRect place() const;

    QWidget *const m_control;
    QString m_classId; // empty: it was tried
    std::unique_ptr<KWComponentObject> m_object;
    bool m_active = false;
    QRect m_place; // where the object's window was put last
};

#endif
