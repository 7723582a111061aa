// A page of the platform tool. The window shows one at a time and makes it as large as its parent.
#ifndef PROGRAMS_YPLATFORMTOOLS_CHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_CHILDFRAME_H

#include <QFrame>

class ChildFrame : public QFrame {
    Q_OBJECT
public:
    // The label stands on the page's button; by the name others find it.
    ChildFrame(const QString &label, const QString &name, QWidget *parent);

    virtual bool Active(bool on); // shows or hides it; answers `on`
    virtual bool IsActive() const { return m_active; }
    virtual QString GetLabel() const { return m_label; }
    virtual QString GetName() const { return m_name; }
    virtual void OnResize(); // the parent has another size

private:
    const QString m_label, m_name;
    bool m_active = false;
};

#endif
