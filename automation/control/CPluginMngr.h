// The reader's server object inside a window of this program.
#ifndef AUTOMATION_CONTROL_CPLUGINMNGR_H
#define AUTOMATION_CONTROL_CPLUGINMNGR_H

#include <QWidget>

#include "automation/component/KWComponentObject.h"

// It makes one object, soon or when it is first asked for something, and another one when that has ended and
// the control shows again. Other code runs while the object is asked, and may delete this.
class CPluginMngr : public QObject {
    Q_OBJECT
public:
    CPluginMngr(QWidget *control, const QString &classId);

    void activate();  // shows the object's window in the control's, where it takes the keyboard
    void showAgain(); // the same, with a new object where the old one has ended
    void deactivate();
    void resize();
    void focus();
    bool isActive() const { return m_active; }

    QString whyMissing() const { return m_error; } // what it should show; empty while that is there or comes
    KWComponentObject::Status invoke(const QString &member, const QVariantList &arguments, QVariant *result);

signals:
    void created();
    void raised(const QString &event, const QVariantList &arguments);
    void activeChanged();
    void gone(); // the object has ended

private:
    void create();
    void setActive(bool active);
    QRect place() const;

    QWidget *const m_control;
    const QString m_classId;
    QString m_error;
    bool m_tried = false;
    std::unique_ptr<KWComponentObject> m_object;
    bool m_active = false;
    QRect m_place; // where the object's window was put last
};

#endif
